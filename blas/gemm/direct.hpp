// Products without panels: the operands are read where they lie, so that small problems pay for nothing but the
// arithmetic.
#pragma once

#include "blas/gemm/pack.hpp"
#include "blas/gemm/tile.hpp"

namespace orx {

// Seven sums hide the latency of the additions best; the eighth register holds the rows of A. Panels have only six
// columns, since the core knows them.
template <class T> inline constexpr int direct_columns = 7 / Lanes<T>::parts;

// sum[j] += a[p] * op(b)[p][j] over k steps, `step` elements apart in A. Columns of B lie `ldb` apart, or side by side
// when it is transposed. Their addresses take two pointers and two distances: more do not fit into the registers.
template <class T, bool transposed_b, int N, class Height>
ORX_INLINE void accumulate(vec<real_of<T>> (&sum)[N], int k, const T* a, int step, Height height, const T* b, int ldb) {
    using Real = real_of<T>;
    constexpr int parts = Lanes<T>::parts;
    int right = transposed_b ? sizeof(T) : ldb * sizeof(T), down = transposed_b ? ldb * sizeof(T) : sizeof(T);
    int right3 = 3 * right;
    auto at = reinterpret_cast<const char*>(b);
    for (auto end = at + k * down; at != end; a += step, at += down) {  // a counter in memory would be slow
        auto rows = pinned(Lanes<T>::load(a, height).reals);
        if (!transposed_b) asm("" : "+r"(right));
        auto at3 = at + right3;
        if (!transposed_b) asm("" : "+r"(at3));
        for (int j = 0; j < N; ++j) {
            int column = j / parts;
            auto element = column < 3 ? at + column * right : column < 6 ? at3 + (column - 3) * right : at3 + right3;
            sum[j] = fma(rows, broadcast<vec<Real>>(reinterpret_cast<const Real*>(element)[j % parts]), sum[j]);
        }
    }
}

// A op(B) for strips of A. Strips read it from here: copied arguments would cost a small problem as much as the
// arithmetic.
template <class T> struct DirectProduct {
    int n, k;
    const T* b;
    int ldb;
    bool conjugated_b;
    int ldc;
};

// One strip of A, whose columns lie `step` elements apart, with all columns of B.
template <class T, bool transposed_b, class Update, class Height>
__attribute__((noinline)) void direct_strip(const DirectProduct<T>& p, const T* a, int step, Height height, T* c) {
    pieces<direct_columns<T>>(
        p.n, [&](int j, auto width) __attribute__((always_inline)) {
            vec<real_of<T>> sum[width * Lanes<T>::parts] = {};
            accumulate<T, transposed_b>(sum, p.k, a, step, height, p.b + (transposed_b ? j : j * p.ldb), p.ldb);
            if (is_complex<T> && p.conjugated_b)
                for (int part = 1; part < width * Lanes<T>::parts; part += 2) sum[part] = -sum[part];
            finish<T, Area::whole, false>(sum, height, c + j * p.ldc, p.ldc, 0, Update());
        });
}

// With each strip of A, times alpha, copied to the stack first. Blocks of depth and of columns keep the strip in the
// first cache and B in the second.
template <class T, bool transposed_b> void direct_gemm_by_strips(Op op_a, int m, T alpha, const T* a, int lda,
                                                                 const DirectProduct<T>& whole, bool stores, T* c) {
    constexpr int full = Lanes<T>::count, depth = 384, columns = Tile<T>::nc;
    alignas(64) T strip[full * depth];
    bool plain = op_a == Op::plain;
    int across = plain ? 1 : lda, along = plain ? lda : 1;
    int b_along = transposed_b ? whole.ldb : 1, b_across = transposed_b ? 1 : whole.ldb;
    auto block = whole;
    for (int p = 0; p < whole.k; p += depth, stores = false)
        for (int j = 0; j < whole.n; j += columns) {
            block.k = std::min(whole.k - p, depth);
            block.n = std::min(whole.n - j, columns);
            block.b = whole.b + p * b_along + j * b_across;
            for_lanes<T>(m, [&](int i, auto height) {
                with_factor(alpha, op_a == Op::conjugated, [&](auto multiply) {
                    pack_piece<full>(block.k, a + i * across + p * along, height, across, along, multiply, strip);
                });
                T* to = c + i + j * whole.ldc;
                if (stores) direct_strip<T, transposed_b, Store>(block, strip, full, height, to);
                else direct_strip<T, transposed_b, Add>(block, strip, full, height, to);
            });
        }
}

// C = alpha op(A) op(B), or that added to C. A strip of A is read in place unless it is transposed, needs a factor, or
// is read so often that it pays to copy it.
template <class T, bool transposed_b> ORX_INLINE void direct_gemm(Op op_a, int m, T alpha, const T* a, int lda,
                                                                  const DirectProduct<T>& product, bool stores, T* c) {
    if (op_a != Op::plain || !is_one(alpha) || product.n >= 48 || product.k > 384)
        direct_gemm_by_strips<T, transposed_b>(op_a, m, alpha, a, lda, product, stores, c);
    else if (stores)
        for_lanes<T>(
            m, [&](int i, auto height) { direct_strip<T, transposed_b, Store>(product, a + i, lda, height, c + i); });
    else
        for_lanes<T>(
            m, [&](int i, auto height) { direct_strip<T, transposed_b, Add>(product, a + i, lda, height, c + i); });
}

// C = alpha op(A) op(B) + beta C for any sizes, without memory.
template <class T> ORX_INLINE void direct_gemm(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda,
                                               const T* b, int ldb, T beta, T* c, int ldc) {
    if (m <= 0 || n <= 0) return;
    bool nothing = k <= 0 || is_zero(alpha), stores = is_zero(beta);
    if (nothing || !(stores || is_one(beta))) scale(Area::whole, false, m, n, beta, c, ldc, 0);
    if (nothing) return;
    DirectProduct<T> product{n, k, b, ldb, op_b == Op::conjugated, ldc};
    if (op_b == Op::plain) direct_gemm<T, false>(op_a, m, alpha, a, lda, product, stores, c);
    else direct_gemm<T, true>(op_a, m, alpha, a, lda, product, stores, c);
}

// The same as a driver slot.
template <class T> int gemm_direct_driver(gemm_op_desc<T>* op, gemm_matrix_desc* a, gemm_matrix_desc* b,
                                          const gemm_matrix_desc* c, gemm_buffers*, const gemm_kernel_info<T>*) {
    auto transposed = [](const char* letter) { return option_is(letter, 'T') || option_is(letter, 'C'); };
    direct_gemm(transposed(op->transa) ? Op::transposed : Op::plain,
                transposed(op->transb) ? Op::transposed : Op::plain, c->rows, c->cols, a->cols, op->alpha,
                a->data<const T>(), a->ld, b->data<const T>(), b->ld, op->beta, c->data<T>(), c->ld);
    return 0;
}

}  // namespace orx
