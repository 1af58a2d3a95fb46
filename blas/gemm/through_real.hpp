// Products whose operands become real matrices first: block by block the parts of op(A) and op(B) are converted,
// multiplied by the real GEMM, and the sums over k leave for C. Work space is bounded by the blocks, not by the
// problem.
#pragma once

#include <algorithm>
#include <tuple>

#include "blas/gemm/gemm.hpp"
#include "frame/memory.hpp"
#include "frame/transform.hpp"

namespace orx {

// One side of such a product: the matrix as op() makes it, and a function from its elements to each real part.
template <class T, class... Parts> struct PartsOf {
    static constexpr int count = sizeof...(Parts);

    Matrix<const T> matrix;
    std::tuple<Parts...> parts;

    PartsOf(Matrix<const T> matrix, Parts... parts) : matrix(matrix), parts(parts...) {}

    // The parts of the m x n block at (i, j), one after the other, by columns.
    template <class Real> void load(int i, int j, int m, int n, Real* to) const {
        std::apply(
            [&](auto... part) {
                (transform(m, n, matrix.block(i, j), Matrix<Real>{std::exchange(to, to + m * n), 1, m}, part), ...);
            },
            parts);
    }
};

struct BlockSizes {
    int m, n, k;

    constexpr int64_t reals(int a_parts, int b_parts) const {
        return int64_t(m) * k * a_parts + int64_t(k) * n * b_parts + int64_t(m) * n * std::max(a_parts, b_parts);
    }
};
constexpr BlockSizes small_blocks{16, 16, 32};
inline BlockSizes usual_blocks(int m, int n, int k) { return {std::min(m, 480), std::min(n, 480), std::min(k, 240)}; }

// Calls store(i, j, m, n, products) for each block of C, the products one after the other, by columns. Equal numbers of
// parts multiply one by one; a single part of A multiplies each part of B.
template <class Real, class A, class B, class Store>
void through_real(const BlockSizes& most, Real* space, int m, int n, int k, const A& a, const B& b, Store store) {
    static_assert(A::count == 1 || A::count == B::count);
    for (int j = 0; j < n; j += most.n)
        for (int i = 0; i < m; i += most.m) {
            int rows = std::min(most.m, m - i), columns = std::min(most.n, n - j);
            Real *products = space, *a_parts = products + rows * columns * B::count;
            std::fill_n(products, rows * columns * B::count, Real(0));
            for (int l = 0; l < k; l += most.k) {
                int depth = std::min(most.k, k - l), at_once = A::count == 1 ? B::count : 1;
                Real* b_parts = a_parts + rows * depth * A::count;
                a.load(i, l, rows, depth, a_parts);
                b.load(l, j, depth, columns, b_parts);
                for (int part = 0; part < A::count; ++part)
                    gemm<Real>(Op::plain, Op::plain, rows, columns * at_once, depth, 1, a_parts + part * rows * depth,
                               rows, b_parts + part * depth * columns, depth, 1, products + part * rows * columns,
                               rows);
            }
            store(i, j, rows, columns, products);
        }
}

// The same with blocks that fit the problem; small ones, and all when the core has no memory, lie on the stack. The
// core is told about it in the name of the routine, if there is one.
template <class Real, class A, class B, class Store>
void through_real(const char* routine, int m, int n, int k, const A& a, const B& b, Store store) {
    if (m > small_blocks.m || n > small_blocks.n || k > small_blocks.k) {
        BlockSizes sizes = usual_blocks(m, n, k);
        Block<Real> space(sizes.reals(A::count, B::count));
        if (space) return through_real(sizes, space.data(), m, n, k, a, b, store);
        if (routine) space.refused(routine);
    }
    Real space[small_blocks.reals(A::count, B::count)];
    through_real(small_blocks, space, m, n, k, a, b, store);
}

}  // namespace orx
