// y += alpha op(A) x for a rectangle in any storage.
#pragma once

#include "blas/contiguous.hpp"
#include "blas/level2/panel.hpp"

namespace orx {

// R registers of rows of y += A t: they stay in registers while all columns pass. Rows says how many rows the last one
// has.
template <int R, class M, class T, class Rows>
ORX_INLINE void add_tile(const M* a, int lda, int n, const T* t, T* y, Rows last) {
    typename Lanes<T>::All all;
    auto each_register = [&](auto f) {
        [&]<int... I>(std::integer_sequence<int, I...>) { (f(I, I * Lanes<T>::count, all), ...); }
        (std::make_integer_sequence<int, R - 1>());
        f(R - 1, (R - 1) * Lanes<T>::count, last);
    };
    auto sums = listed<R>([](int) { return RowSums<M, T>(Lanes<T>()); });
    each_register([&](int r, int i, auto rows) { sums[r] = RowSums<M, T>(Lanes<T>::load(y + i, rows)); });
    for (int j = 0; j < n; ++j, a += lda) {
        Factor<M, T> factor(t[j]);
        each_register([&](int r, int i, auto rows) { sums[r].add(all, load_column<T>(a + i, rows), factor); });
    }
    each_register([&](int r, int i, auto rows) { sums[r].total().store(y + i, rows); });
}

// The same for any m below R registers.
template <int R, class M, class T> ORX_INLINE void add_last_tile(int m, const M* a, int lda, int n, const T* t, T* y) {
    constexpr int above = (R - 1) * Lanes<T>::count;
    if constexpr (R > 0) {
        if (m > above) add_tile<R>(a, lda, n, t, y, m - above);
        else add_last_tile<R - 1>(m, a, lda, n, t, y);
    }
}

// y += alpha A x
template <class M, class T>
ORX_INLINE void add_product(const Dense<const M>& a, int n, T alpha, Vector<const T> x, T* y) {
    constexpr int registers = is_complex<M> ? 3 : 6, rows = registers * Lanes<T>::count, at_once = 64;
    Room<T, at_once> t;
    for (int j = 0; j < n; j += at_once) {
        int count = std::min(at_once, n - j), i = 0;
        for (int k = 0; k < count; ++k) t[k] = mul(x[j + k], alpha);
        for (; i <= a.rows - rows; i += rows)
            add_tile<registers>(a.column(j) + i, a.lda, count, t.data(), y + i, typename Lanes<T>::All());
        add_last_tile<registers>(a.rows - i, a.column(j) + i, a.lda, count, t.data(), y + i);
    }
}
template <class Storage, class T, class Elements>
ORX_INLINE void add_product(const Storage& a, int n, T alpha, Vector<const T> x, Elements y) {
    for_panels<panel_width<typename Storage::Element, Elements>>(0, n, [&](int j, auto width) {
        T t[width];
        for (int k = 0; k < width; ++k) t[k] = mul(x[j + k], alpha);
        add_columns(columns<width>(a, j), t, y);
    });
}

// y += alpha A' x, A conjugated if wanted.
template <class Storage, class T, class Elements>
ORX_INLINE void add_transposed_product(const Storage& a, int n, bool conjugated, T alpha, Elements x, Vector<T> y) {
    for_panels<panel_width<typename Storage::Element, Elements>>(0, n, [&](int j, auto width) {
        T s[width];
        dot_columns(columns<width>(a, j), conjugated, x, s);
        for (int k = 0; k < width; ++k) y[j + k] = madd(s[k], alpha, y[j + k]);
    });
}

}  // namespace orx
