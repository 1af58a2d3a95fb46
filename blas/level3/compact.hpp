// Products and solutions with a small triangle: its panel lies on the stack, and the kernels work on B in place. No
// records, no memory, whatever the size of B.
#pragma once

#include "blas/gemm/gemm.hpp"
#include "blas/gemm/pack_structured.hpp"
#include "blas/level3/tri_kernel.hpp"

namespace orx {

// The largest order of a triangle whose panel fits.
template <class T> inline constexpr int compact_order = 64 / Lanes<T>::parts;

// b(j, i) = a(i, j) for an m x n matrix, in squares that fit the registers.
template <class T> void copy_transposed(int m, int n, const T* a, int lda, T* b, int ldb) {
    constexpr int count = Lanes<T>::count;
    for_lanes<T>(m, [=](int i, auto rows) {
        for_lanes<T>(n, [=](int j, auto columns) {
            typename Lanes<T>::Reals square[count];
            for (int t = 0; t < count; ++t)
                square[t] = Lanes<T>::load(a + i + (j + std::min<int>(t, columns - 1)) * lda, rows).reals;
            transpose<Lanes<T>::parts>(square);
            for (int t = 0; t < count; ++t)
                if (t < rows) Lanes<T>(square[t]).store(b + j + (i + t) * ldb, columns);
        });
    });
}

// Solving from the left would wait for one element of a register after the other. With B transposed the elements of a
// register belong to different systems, and the triangle works from the right.
template <class T, bool high> void solve_transposed(int m, int n, T* panel, T* b, int ldb) {
    constexpr int lanes = 4 * Lanes<T>::count;
    alignas(64) real_of<T> room[compact_order<T> * lanes * Lanes<T>::parts];
    T* x = reinterpret_cast<T*>(room);
    for (int j = 0; j < n; j += lanes) {
        int systems = std::min(n - j, lanes);
        copy_transposed(m, systems, b + j * ldb, ldb, x, lanes);
        tri_kernel<T, Operation::trsm, Side::right, high, true>(systems, m, m, x, panel, x, lanes, 0);
        copy_transposed(systems, m, x, lanes, b + j * ldb, ldb);
    }
}

template <class T, Operation op, Side side, bool high>
void compact_triangle(int m, int n, const T* a, int across, int along, bool conjugate, bool unit, T* b, int ldb) {
    constexpr bool solving = op == Operation::trsm, left = side == Side::left;
    constexpr int piece = left && !solving ? Tile<T>::mr : Tile<T>::nr;
    int order = left ? m : n;
    alignas(64) real_of<T> room[compact_order<T> * compact_order<T> * Lanes<T>::parts];
    T* panel = reinterpret_cast<T*>(room);
    pack_triangle<piece>(high, order, order, a, across, along, conjugate, T(solving ? -1 : 1), 0, panel);
    if (unit) change_diagonal<piece>(high, order, order, panel, 0, [](const T&) { return T(1); });
    else if (solving) change_diagonal<piece>(high, order, order, panel, 0, negative_reciprocal<T>);
    if constexpr (left && solving) solve_transposed<T, high>(m, n, panel, b, ldb);
    else if constexpr (left)
        for (int j = 0; j < n; j += 48)  // a few columns, so that they stay in the first cache for all strips
            tri_kernel<T, op, side, high, true>(m, std::min(n - j, 48), m, panel, b + j * ldb, b + j * ldb, ldb, 0);
    else tri_kernel<T, op, side, high, true>(m, n, n, b, panel, b, ldb, 0);
}

// B = alpha op(A) B and its kin. Says whether the triangle was small enough.
template <class T, Operation op> bool compact_triangle(bool left, bool upper, Op op_a, bool unit, int m, int n, T alpha,
                                                       const T* a, int lda, T* b, int ldb) {
    if ((left ? m : n) > compact_order<T>) return false;
    Area stored = upper ? Area::upper : Area::lower;
    if (op == Operation::trsm && !unit && has_subnormal_diagonal(left ? m : n, a, lda)) {
        trsm_small(left, stored, op_a, unit, m, n, alpha, a, lda, b, ldb);
        return true;
    }
    if (!scale_matrix(m, n, alpha, b, ldb)) return true;
    bool plain = op_a == Op::plain, high = left == (upper == plain), side_by_side = left == plain;
    auto run = left ? (high ? compact_triangle<T, op, Side::left, true> : compact_triangle<T, op, Side::left, false>)
                    : (high ? compact_triangle<T, op, Side::right, true> : compact_triangle<T, op, Side::right, false>);
    run(m, n, a, side_by_side ? 1 : lda, side_by_side ? lda : 1, op_a == Op::conjugated, unit, b, ldb);
    return true;
}

}  // namespace orx
