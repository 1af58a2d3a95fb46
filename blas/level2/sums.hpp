// Sums of products of matrix and vector elements in registers. M is the type of the matrix, T that of the vectors.
//
// Products of unlike parts of complex numbers are kept apart until the end: a term then costs two multiply-adds and no
// shuffle.
#pragma once

#include <array>

#include "frame/lanes.hpp"

namespace orx {

// As many columns as the eight vector registers bear at once: each takes one sum, a complex one two.
// Vectors that are strided views meet single columns: they are rare, and every width is code.
template <class M, class Vector = M*> constexpr int panel_width = !std::is_pointer_v<Vector> ? 1
                                                                  : is_complex<M>            ? 2
                                                                                             : 4;

// An array of f(0), f(1) ... that the compiler takes apart into registers.
template <int N, class F> ORX_INLINE auto listed(F f) {
    return [&]<int... I>(std::integer_sequence<int, I...>) { return std::array{f(I)...}; }
    (std::make_integer_sequence<int, N>());
}

// Registers of a column of M whose elements face those of a vector of T: a real one stands before both parts.
template <class T, class M, class Rows> ORX_INLINE auto load_column(const M* p, Rows rows) {
    if constexpr (is_complex<T> == is_complex<M>) return Lanes<T>::load(p, rows).reals;
    else {
        constexpr bool all = std::is_same_v<Rows, typename Lanes<T>::All>;
        auto reals = Lanes<M>::load(p, std::conditional_t<all, int, Rows>(rows)).reals;
        return permute(reals, reals, [](int i) { return i / 2; });
    }
}

// c + a b in these rows, c in the others whatever a and b hold there.
template <class T, class Rows, class Reals>
ORX_INLINE Reals fma_in(Rows rows, const Reals& a, const Reals& b, const Reals& c) {
    if constexpr (std::is_same_v<Rows, typename Lanes<T>::All>) return fma(a, b, c);
    else return select(Lanes<T>::mask(rows), fma(a, b, c), c);
}

struct Nothing {};
template <class M, class T> using Crossed = std::conditional_t<is_complex<M>, typename Lanes<T>::Reals, Nothing>;

// One number for a whole column.
template <class M, class T> struct Factor {
    typename Lanes<T>::Reals straight;
    [[no_unique_address]] Crossed<M, T> crossed;

    ORX_INLINE explicit Factor(const T& t) {
        if constexpr (is_complex<M>) {
            straight = broadcast<decltype(straight)>(t.real());
            crossed = broadcast<decltype(crossed)>(t.imag());
        } else straight = Lanes<T>(t).reals;
    }
};

// Rows of y + sum of column factor.
template <class M, class T> struct RowSums {
    using Reals = typename Lanes<T>::Reals;
    Reals straight;
    [[no_unique_address]] Crossed<M, T> crossed = {};

    ORX_INLINE explicit RowSums(const Lanes<T>& y) : straight(y.reals) {}

    template <class Rows> ORX_INLINE void add(Rows rows, const Reals& column, const Factor<M, T>& factor) {
        straight = fma_in<T>(rows, column, factor.straight, straight);
        if constexpr (is_complex<M>) crossed = fma_in<T>(rows, column, factor.crossed, crossed);
    }
    ORX_INLINE Lanes<T> total() const {
        if constexpr (is_complex<M>) return fma_alternating(straight, broadcast<Reals>(1), swap_pairs(crossed));
        else return straight;
    }
};

// The products of up to panel_width columns with x.
template <class M, class T> struct DotSums {
    using Reals = typename Lanes<T>::Reals;
    Reals row[4] = {};  // of complex columns the last two hold what is crossed

    template <class Rows> ORX_INLINE void add(int k, Rows rows, const Reals& column, const Lanes<T>& x) {
        row[k] = fma_in<T>(rows, column, x.reals, row[k]);
        if constexpr (is_complex<M>) row[k + 2] = fma_in<T>(rows, column, swap_pairs(x.reals), row[k + 2]);
    }

    // s[k] = the sum for column k, which may be conjugated.
    template <int P> ORX_INLINE void totals(bool conjugated, T (&s)[P]) const {
        constexpr int quarter = width<Reals> / 4, parts = Lanes<T>::parts;
        Reals sums = fold_into_quarters(row[0], row[1], row[2], row[3]);
        if constexpr (quarter / 2 >= parts) sums += permute(sums, sums, [](int i) { return i ^ quarter / 2; });
        if constexpr (quarter / 4 >= parts) sums += permute(sums, sums, [](int i) { return i ^ quarter / 4; });
        for (int k = 0; k < P; ++k) {
            const int like = k * quarter, unlike = like + 2 * quarter;
            if constexpr (!is_complex<T>) s[k] = sums[like];
            else if constexpr (!is_complex<M>) s[k] = {sums[like], sums[like + 1]};
            else if (conjugated) s[k] = {sums[like] + sums[like + 1], sums[unlike] - sums[unlike + 1]};
            else s[k] = {sums[like] - sums[like + 1], sums[unlike] + sums[unlike + 1]};
        }
    }
};

}  // namespace orx
