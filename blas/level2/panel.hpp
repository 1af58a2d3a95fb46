// The kernel of the matrix-vector products and solves: one pass over the rows of a few neighbouring columns. Many
// columns share each element of the vectors, and a column is read once for all that is wanted of it.
#pragma once

#include <array>
#include <cstdint>

#include "blas/level2/matrix.hpp"
#include "blas/level2/sums.hpp"
#include "frame/view.hpp"

namespace orx {

// P neighbouring columns. Element i of column k is column[k][i], and rows(k) take part. Even columns all have the same
// rows; else neither bound falls from one column to the next.
template <class M, int P, bool even = true> struct Panel {
    M* column[P];
    Span spans[even ? 1 : P];

    ORX_INLINE Span rows(int k) const { return spans[even ? 0 : k]; }

    // The rows above or below the square where the columns cross the diagonal; its first row is j.
    ORX_INLINE Panel outside_square(int j, bool upper) const {
        Panel rest = *this;
        for (Span& span : rest.spans) {
            if (upper) span.to = std::min(span.to, j);
            else span.from = std::max(span.from, j + P);
        }
        return rest;
    }
};

template <int P, class Storage> ORX_INLINE auto columns(const Storage& a, int j) {
    Panel<std::remove_pointer_t<decltype(a.column(j))>, P, Storage::even> panel;
    for (int k = 0; k < P; ++k) panel.column[k] = k ? panel.column[k - 1] + a.next(j + k - 1) : a.column(j);
    for (int k = 0; k < (Storage::even ? 1 : P); ++k) panel.spans[k] = a.stored(j + k);
    return panel;
}

// Calls f(j, width) for panels of columns from begin to end, in this direction or from the end on. The width, known at
// compile time, is P, and less for the last columns.
template <int P, bool ascending = true, class F> ORX_INLINE void for_panels(int begin, int end, F f) {
    int whole = begin + (end - begin) / P * P;
    auto rest = [&]() ORX_INLINE_LAMBDA {
        if constexpr (P > 1) for_panels<P / 2, ascending>(whole, end, f);
    };
    std::integral_constant<int, P> width;
    if constexpr (!ascending) rest();
    for (int step = 0; step < whole - begin; step += P) f(ascending ? begin + step : whole - P - step, width);
    if constexpr (ascending) rest();
}

// The same rows for every column.
template <class Rows> struct Each {
    Rows rows;
    ORX_INLINE Rows operator[](int) const { return rows; }
};

// Calls step(i, rows, live) for register after register of rows from row i on: rows are those of any column, live[k]
// those of column k. In long columns registers begin where the first one is aligned: reads across two cache lines take
// twice as long.
template <class T, class M, int P, bool even, class Step>
ORX_INLINE void for_rows(const Panel<M, P, even>& a, Step step) {
    constexpr int count = Lanes<T>::count;
    Span first = a.rows(0), last = a.rows(P - 1);
    int i = first.from;
    if (first.to - i > 4 * count) i -= int(uintptr_t(a.column[0] + i) / sizeof(M) % count);
    auto ragged_until = [&](int end) ORX_INLINE_LAMBDA {
        for (; i < end; i += count) {
            Span any{first.from - i, last.to - i};
            if constexpr (even) step(i, any, Each<Span>{any});
            else {
                std::array<Span, P> live;
                for (int k = 0; k < P; ++k) live[k] = {a.rows(k).from - i, a.rows(k).to - i};
                step(i, any, live);
            }
        }
    };
    ragged_until(std::min(last.from, last.to));
    typename Lanes<T>::All all;
    for (; i <= first.to - count; i += count) step(i, all, Each<decltype(all)>{all});
    ragged_until(last.to);
}

// y += sum of column[k] t[k]
template <class M, int P, bool even, class T>
ORX_INLINE void add_columns(const Panel<M, P, even>& a, const T (&t)[P], T* y) {
    using Element = std::remove_const_t<M>;
    auto factor = listed<P>([&](int k) { return Factor<Element, T>(t[k]); });
    for_rows<T>(a, [&](int i, auto rows, const auto& live) ORX_INLINE_LAMBDA {
        RowSums<Element, T> sums(Lanes<T>::load(y + i, rows));
        for (int k = 0; k < P; ++k) sums.add(live[k], load_column<T>(a.column[k] + i, live[k]), factor[k]);
        sums.total().store(y + i, rows);
    });
}

// s[k] = sum of column[k] x, each column conjugated if wanted.
template <class M, int P, bool even, class T>
ORX_INLINE void dot_columns(const Panel<M, P, even>& a, bool conjugated, const T* x, T (&s)[P]) {
    using Element = std::remove_const_t<M>;
    DotSums<Element, T> dots;
    for_rows<T>(a, [&](int i, auto rows, const auto& live) ORX_INLINE_LAMBDA {
        Lanes<T> xi = pinned(Lanes<T>::load(x + i, rows).reals);
        for (int k = 0; k < P; ++k) dots.add(k, live[k], load_column<T>(a.column[k] + i, live[k]), xi);
    });
    dots.totals(conjugated, s);
}

// Both in one pass.
template <class M, int P, bool even, class T>
ORX_INLINE void add_and_dot_columns(const Panel<M, P, even>& a, const T (&t)[P], T* y, bool conjugated, const T* x,
                                    T (&s)[P]) {
    using Element = std::remove_const_t<M>;
    auto factor = listed<P>([&](int k) { return Factor<Element, T>(t[k]); });
    DotSums<Element, T> dots;
    for_rows<T>(a, [&](int i, auto rows, const auto& live) ORX_INLINE_LAMBDA {
        Lanes<T> xi = pinned(Lanes<T>::load(x + i, rows).reals);
        RowSums<Element, T> sums(Lanes<T>::load(y + i, rows));
        for (int k = 0; k < P; ++k) {
            auto column = pinned(load_column<T>(a.column[k] + i, live[k]));
            sums.add(live[k], column, factor[k]);
            dots.add(k, live[k], column, xi);
        }
        sums.total().store(y + i, rows);
    });
    dots.totals(conjugated, s);
}

// The same on strided vectors, element by element: what is left to do when there is no memory for a copy.
template <class M, int P, bool even, class T>
void add_columns(const Panel<M, P, even>& a, const T (&t)[P], Vector<T> y) {
    for (int k = 0; k < P; ++k)
        for (int i = a.rows(k).from; i < a.rows(k).to; ++i) y[i] = madd(T(a.column[k][i]), t[k], y[i]);
}
template <class M, int P, bool even, class T, class X>
void dot_columns(const Panel<M, P, even>& a, bool conjugated, Vector<X> x, T (&s)[P]) {
    for (int k = 0; k < P; ++k) {
        s[k] = T(0);
        for (int i = a.rows(k).from; i < a.rows(k).to; ++i)
            s[k] = madd(T(conjugated ? conj(a.column[k][i]) : a.column[k][i]), x[i], s[k]);
    }
}
template <class M, int P, bool even, class T> void add_and_dot_columns(const Panel<M, P, even>& a, const T (&t)[P],
                                                                       Vector<T> y, bool conjugated, Vector<const T> x,
                                                                       T (&s)[P]) {
    add_columns(a, t, y);
    dot_columns(a, conjugated, x, s);
}

}  // namespace orx
