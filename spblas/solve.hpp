// The solve with a sparse triangle, op(T) x = b in place, whatever format T has. Its rows are taken in the order in
// which the elements of x become known: a plain matrix gathers what is known into the next element, a transposed one
// pushes each element, once known, into those that need it. x is a vector, or several as the rows of a matrix.
#pragma once

#include <algorithm>

#include "spblas/lines.hpp"
#include "spblas/quotient.hpp"

namespace orx::spblas {

template <class T> T with_term(Term term, const T& v) { return term == Term::conj ? conj(v) : v; }

// What a solve needs of a row. Without a diagonal element the matrix is singular, as with a zero.
template <class T> struct Equation {
    Line<T> others;  // on the triangle's side of the diagonal
    T diagonal;
};

template <class T> struct VectorSystem {
    T* x;

    // What was solved last lies next to the diagonal. It is waited for, so it comes last here too.
    void gather(int i, const Line<T>& known, Term term) const {
        const bool above = known.count && known.indx[0] > i;
        const int near = std::min(16, known.count), far = known.count - near, step = above ? -1 : 1;
        T rest = x[i];
        if (far) rest = rest - dot(above ? known.part(near, known.count) : known.part(0, far), All(), term, x);
        for (int k = 0, p = above ? near - 1 : far; k < near; ++k, p += step)
            rest = madd(-with_term(term, known.val[p]), x[known.indx[p]], rest);
        x[i] = rest;
    }
    void push(int i, const Line<T>& open, Term term) const { spread(open, All(), term, -x[i], x); }
    void divide(int i, const T& d) const { x[i] = quotient(x[i], d); }
    void scale(int i, const T& factor) const { x[i] = mul(x[i], factor); }
};

template <class T> struct RowsSystem {
    Rows<T> x;
    int n;
    Division division;

    void gather(int i, const Line<T>& known, Term term) const {
        T* to = x[i];
        dot_rows(known, All(), term, Rows<const T>(x), n, [=](int j, auto live, const Lanes<T>& sum) {
            (Lanes<T>::load(to + j, live) - sum).store(to + j, live);
        });
    }
    void push(int i, const Line<T>& open, Term term) const { spread_rows(open, All(), term, T(-1), x[i], x, n); }
    void scale(int i, const T& factor) const {
        T* row = x[i];
        const Lanes<T> by(factor);
        for_lanes<T>(n, [=](int j, auto live) { mul(Lanes<T>::load(row + j, live), by).store(row + j, live); });
    }
    void divide(int i, const T& d) const { Divisor<T>(d, division).into(x[i], n); }
};

// equation(r) is that of row r, counted from 0 as x is from `base`.
template <class System, class Equations>
void substitute(Use use, int m, int base, const System& x, Equations equation) {
    const bool pushes = use.direct == Term::none, downwards = (use.keep == Keep::lower) != pushes;
    for (int step = 0; step < m; ++step) {
        const int r = downwards ? step : m - 1 - step, i = r + base;
        const auto row = equation(r);
        if (!pushes) x.gather(i, row.others, use.direct);
        if (!use.unit) x.divide(i, with_term(use.on_diagonal, row.diagonal));
        if (pushes) x.push(i, row.others, use.mirror);
    }
}

// Calls solve(rows, n) until all n columns of a matrix have been served. A matrix by columns is turned into rows, some
// columns at a time, or one by one where there is no memory and where columns lie on each other.
template <class T, class Solve> void in_rows(const Matrix<T>& c, int m, int n, Solve solve) {
    if (m <= 0 || n <= 0) return;
    if (c.right == 1) return solve(Rows<T>{c.data, c.down}, n);
    const Panel<T> panel(c.right ? m : 0);
    const int width = c.right && panel ? Panel<T>::width : 1;
    for (int j = 0; j < n; j += width) {
        if (width == 1) {
            solve(Rows<T>{&c(0, j), 1}, 1);
            continue;
        }
        const int count = n - j < width ? n - j : width;
        panel.take(c.block(0, j), count);
        solve(panel.rows(), width);
        panel.give_back(c.block(0, j), count);
    }
}

}  // namespace orx::spblas
