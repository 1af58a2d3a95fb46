// Packing of triangular, symmetric and Hermitian operands, of which only one triangle is stored, into the panels of
// general ones.
#pragma once

#include <algorithm>
#include <limits>

#include "blas/gemm/pack.hpp"

namespace orx {

// --- Triangles

// Packs what a triangle holds in this block, in whole pieces: a piece that the diagonal crosses gets the square around
// it with both its sides. The lane j of the panel has its diagonal element at step j + offset; `high` says that its
// elements go from there to the last step, else from the first step to there.
template <int Full, class T> void pack_triangle(bool high, int k, int n, const T* src, int across, int along,
                                                bool conjugate, T alpha, int offset, T* dst) {
    for (int j = 0, width; j < n; j += width) {
        width = next_piece(n - j, Full);
        int diagonal = offset + j;
        int from = high ? std::clamp(diagonal, 0, k) : 0, to = high ? k : std::clamp(diagonal + width, 0, k);
        if (from < to)
            pack<Full>(to - from, width, src + j * across + from * along, across, along, conjugate, alpha,
                       dst + j * k + from * width);
    }
}

// Replaces every packed element on the diagonal by f(element). Where a piece meets the diagonal its square has a step
// without other elements, the last one or, if high, the first: there the kernels find all of them side by side.
template <int Full, class T, class F> void change_diagonal(bool high, int k, int n, T* panel, int offset, F f) {
    for (int j = 0, width; j < n; j += width) {
        width = next_piece(n - j, Full);
        int first = offset + j;
        if (first < 0 || first + width > k) continue;
        T* square = panel + j * k + first * width;
        T* together = square + (high ? 0 : width - 1) * width;
        for (int t = 0; t < width; ++t) together[t] = square[t * width + t] = f(square[t * width + t]);
    }
}

// -1 / a. The triangle of a solution is packed with its sign changed, so that solving only adds; this gives the factor
// that stands for the division by a diagonal element.
template <class T> T negative_reciprocal(T a) {
    if constexpr (std::is_same_v<T, std::complex<float>>) {
        double re = a.real(), im = a.imag(), size = fma(re, re, im * im);
        return {float(-re / size), float(im / size)};
    } else if constexpr (is_complex<T>) {  // without the square of the larger part, which might overflow
        auto re = a.real(), im = a.imag();
        bool upright = std::abs(im) >= std::abs(re);
        auto ratio = upright ? re / im : im / re, size = (upright ? im : re) * fma(ratio, ratio, decltype(ratio)(1));
        return upright ? T(-(ratio / size), 1 / size) : T(-1 / size, ratio / size);
    } else return -1 / a;
}

// Whether a diagonal element is too small for that.
template <class T> bool has_subnormal_diagonal(int n, const T* a, int lda) {
    auto subnormal = [](real_of<T> x) { return x != 0 && std::abs(x) < std::numeric_limits<real_of<T>>::min(); };
    bool found = false;
    for (int i = 0; i < n; ++i, a += lda + 1) found |= subnormal(std::real(*a)) || subnormal(std::imag(*a));
    return found;
}

// The pack slot of a triangular operand.
template <class T, Panel panel, bool high>
void gemm_pack_tri(const gemm_matrix_desc* block, gemm_matrix_desc* packed, const T* alpha, const int* offset) {
    constexpr bool is_a = panel == Panel::a;
    bool plain = block->flags & flag::plain;
    packed->rows = is_a ? block->cols : block->rows;
    packed->cols = is_a ? block->rows : block->cols;
    pack_triangle<is_a ? Tile<T>::mr : Tile<T>::nr>(
        high, packed->rows, packed->cols, block->data<const T>(), is_a == plain ? 1 : block->ld,
        is_a == plain ? block->ld : 1, block->flags & flag::conjugated, *alpha, *offset, packed->data<T>());
}

// The pass over the diagonal of a packed triangle.
template <class T, Panel panel, bool high, bool unit> void tri_diag(const gemm_matrix_desc* packed, int offset) {
    change_diagonal<panel == Panel::a ? Tile<T>::mr : Tile<T>::nr>(
        high, packed->rows, packed->cols, packed->data<T>(), offset,
        [](const T& element) { return unit ? T(1) : negative_reciprocal(element); });
}

// --- Symmetric and Hermitian matrices

// Where the elements of a block of a symmetric matrix are found: on either side of its diagonal, stored or mirrored.
template <class T> struct Stored {
    const T* src;
    int across, along;
    bool conjugate;

    T operator()(int lane, int step) const {
        T x = src[lane * across + step * along];
        return conjugate ? conj(x) : x;
    }
};

// Every piece has steps before, in and after the square that the diagonal crosses. The lane j of the panel has its
// diagonal element at step j - offset.
template <int Full, class T> void pack_symmetric(int k, int n, const Stored<T>& before, const Stored<T>& after,
                                                 bool real_diagonal, T alpha, int offset, T* dst) {
    auto run = [=](const Stored<T>& from, int j, int width, int first, int last) {
        if (first < last)
            pack<Full>(last - first, width, from.src + j * from.across + first * from.along, from.across, from.along,
                       from.conjugate, alpha, dst + j * k + first * width);
    };
    for (int j = 0, width; j < n; j += width) {
        width = next_piece(n - j, Full);
        int first = std::clamp(j - offset, 0, k), last = std::clamp(j + width - offset, 0, k);
        run(before, j, width, 0, first);
        run(after, j, width, last, k);
        T square[Full * Full];
        for (int p = first; p < last; ++p)
            for (int t = 0; t < width; ++t) {
                int beyond = p + offset - j - t;
                T x = beyond < 0 ? before(j + t, p) : after(j + t, p);
                square[(p - first) * width + t] = beyond == 0 && real_diagonal ? T(std::real(x)) : x;
            }
        if (first < last) pack<Full>(last - first, width, square, 1, width, false, alpha, dst + j * k + first * width);
    }
}

// The pack slot of a symmetric or Hermitian operand. Its block starts at the stored element whose row is the first step
// and whose column is the first lane.
template <class T, Panel panel, bool upper, bool hermitian>
void symm_pack(const gemm_matrix_desc* block, gemm_matrix_desc* packed, const T* alpha, const int* offset) {
    constexpr bool is_a = panel == Panel::a;
    packed->rows = is_a ? block->cols : block->rows;
    packed->cols = is_a ? block->rows : block->cols;
    int ld = block->ld, below = offset ? *offset : 0;
    auto src = block->data<const T>();
    Stored<T> steps_down{src, ld, 1, hermitian && is_a};
    Stored<T> steps_right{src + below * (ld - 1), 1, ld, hermitian && !is_a};
    pack_symmetric<is_a ? Tile<T>::mr : Tile<T>::nr>(packed->rows, packed->cols, upper ? steps_down : steps_right,
                                                     upper ? steps_right : steps_down, hermitian, *alpha, below,
                                                     packed->data<T>());
}

}  // namespace orx
