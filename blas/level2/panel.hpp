// The kernel of the matrix-vector products and solves: one pass over the rows of a few neighbouring columns. Many
// columns share each element of the vectors, and a column is read once for all that is wanted of it.
#pragma once

#include <cstdint>

#include "blas/level2/matrix.hpp"
#include "blas/level2/sums.hpp"
#include "frame/view.hpp"

namespace orx {

// P neighbouring columns. Element i of column k is column[k][i]; rows from[k] <= i < to[k] take part, and neither bound
// falls from one column to the next.
template <class M, int P> struct Panel {
    M* column[P];
    int from[P], to[P];

    // The rows above or below the square where the columns cross the diagonal; its first row is j.
    ORX_INLINE Panel outside_square(int j, bool upper) const {
        Panel rest = *this;
        for (int k = 0; k < P; ++k) {
            if (upper) rest.to[k] = std::min(to[k], j);
            else rest.from[k] = std::max(from[k], j + P);
        }
        return rest;
    }
};

template <int P, class Storage> ORX_INLINE auto columns(const Storage& a, int j) {
    Panel<std::remove_pointer_t<decltype(a.column(j))>, P> panel;
    for (int k = 0; k < P; ++k) {
        panel.column[k] = k ? panel.column[k - 1] + a.next(j + k - 1) : a.column(j);
        panel.from[k] = a.stored(j + k).from;
        panel.to[k] = a.stored(j + k).to;
    }
    return panel;
}

// Calls f(j, width) for panels of columns from begin to end, in this direction or from the end on. The width, known at
// compile time, is P, and less for the last columns.
template <int P, class F> ORX_INLINE void for_panels(int begin, int end, bool ascending, F f) {
    int whole = begin + (end - begin) / P * P;
    auto rest = [&] {
        if constexpr (P > 1) for_panels<P / 2>(whole, end, ascending, f);
    };
    std::integral_constant<int, P> width;
    if (ascending) {
        for (int j = begin; j < whole; j += P) f(j, width);
        rest();
    } else {
        rest();
        for (int j = whole - P; j >= begin; j -= P) f(j, width);
    }
}

// Calls step(i, rows, live) for register after register of rows from row i on: rows are those of any column, live[k]
// those of column k. Registers begin where the first column is aligned: reads across two cache lines take twice as
// long.
template <class T, class M, int P, class Step> ORX_INLINE void for_rows(const Panel<M, P>& a, Step step) {
    constexpr int count = Lanes<T>::count;
    int i = a.from[0];
    if (a.to[0] - i > 4 * count) i -= int(uintptr_t(a.column[0] + i) / sizeof(M) % count);
    auto ragged_until = [&](int end) ORX_INLINE_LAMBDA {
        for (; i < end; i += count) {
            Span live[P];
            for (int k = 0; k < P; ++k) live[k] = {a.from[k] - i, a.to[k] - i};
            step(i, Span{live[0].from, live[P - 1].to}, live);
        }
    };
    ragged_until(std::min(a.from[P - 1], a.to[P - 1]));
    typename Lanes<T>::All all, live[P];
    for (; i <= a.to[0] - count; i += count) step(i, all, live);
    ragged_until(a.to[P - 1]);
}

// y += sum of column[k] t[k]
template <class M, int P, class T> ORX_INLINE void add_columns(const Panel<M, P>& a, const T (&t)[P], T* y) {
    using Element = std::remove_const_t<M>;
    auto factor = listed<P>([&](int k) { return Factor<Element, T>(t[k]); });
    for_rows<T>(a, [&](int i, auto rows, auto& live) ORX_INLINE_LAMBDA {
        RowSums<Element, T> sums(Lanes<T>::load(y + i, rows));
        for (int k = 0; k < P; ++k) sums.add(live[k], load_column<T>(a.column[k] + i, live[k]), factor[k]);
        sums.total().store(y + i, rows);
    });
}

// s[k] = sum of column[k] x, each column conjugated if wanted.
template <class M, int P, class T>
ORX_INLINE void dot_columns(const Panel<M, P>& a, bool conjugated, const T* x, T (&s)[P]) {
    using Element = std::remove_const_t<M>;
    DotSums<Element, T> dots;
    for_rows<T>(a, [&](int i, auto rows, auto& live) ORX_INLINE_LAMBDA {
        Lanes<T> xi = pinned(Lanes<T>::load(x + i, rows).reals);
        for (int k = 0; k < P; ++k) dots.add(k, live[k], load_column<T>(a.column[k] + i, live[k]), xi);
    });
    dots.totals(conjugated, s);
}

// Both in one pass.
template <class M, int P, class T> ORX_INLINE void add_and_dot_columns(const Panel<M, P>& a, const T (&t)[P], T* y,
                                                                       bool conjugated, const T* x, T (&s)[P]) {
    using Element = std::remove_const_t<M>;
    auto factor = listed<P>([&](int k) { return Factor<Element, T>(t[k]); });
    DotSums<Element, T> dots;
    for_rows<T>(a, [&](int i, auto rows, auto& live) ORX_INLINE_LAMBDA {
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
template <class M, int P, class T> void add_columns(const Panel<M, P>& a, const T (&t)[P], Vector<T> y) {
    for (int k = 0; k < P; ++k)
        for (int i = a.from[k]; i < a.to[k]; ++i) y[i] = madd(T(a.column[k][i]), t[k], y[i]);
}
template <class M, int P, class T, class X>
void dot_columns(const Panel<M, P>& a, bool conjugated, Vector<X> x, T (&s)[P]) {
    for (int k = 0; k < P; ++k) {
        s[k] = T(0);
        for (int i = a.from[k]; i < a.to[k]; ++i)
            s[k] = madd(T(conjugated ? conj(a.column[k][i]) : a.column[k][i]), x[i], s[k]);
    }
}
template <class M, int P, class T> void add_and_dot_columns(const Panel<M, P>& a, const T (&t)[P], Vector<T> y,
                                                            bool conjugated, Vector<const T> x, T (&s)[P]) {
    add_columns(a, t, y);
    dot_columns(a, conjugated, x, s);
}

}  // namespace orx
