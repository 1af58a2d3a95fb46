// Completes a level-3 call from its records without buffers.
#pragma once

#include "blas/gemm/records.hpp"
#include "blas/level3/unblocked.hpp"

namespace orx {

// The record is decoded once, then the operation selects the routine. TRMM and TRSM write their
// result over B, so for them c may be null; the other operations read sizes from c and need it.
template <class T> void gemm_small_dispatch(const gemm_op_desc<T>* op, const gemm_matrix_desc* a,
                                            const gemm_matrix_desc* b, const gemm_matrix_desc* c) {
    auto decode = [](const char* letter) { return letter ? decode_op<T>(letter) : Op::plain; };
    Op op_a = decode(op->transa), op_b = decode(op->transb);
    // Code 0 is the first letter of its pair, U or L. Any other code, also that of an absent
    // option, means lower or right. For the diagonal it is the reverse: only code 1, the letter N,
    // makes it non-unit.
    Area area = op->uplo_code == 0 ? Area::upper : Area::lower;
    bool left = op->side_code == 0, unit = op->diag_code != 1;
    T alpha = op->alpha, beta = op->beta;
    auto pa = a->data<const T>(), pb = b->data<const T>();
    auto* pc = c ? c->data<T>() : nullptr;
    // The descriptor holds the sizes of op(A), so its columns are the depth of the product however
    // A is stored.
    int k = a->cols, lda = a->ld, ldb = b->ld, ldc = c ? c->ld : 0;

    // One of the two products that make up a rank-2k update.
    auto half = [&](Op transposed, const gemm_matrix_desc* first, const gemm_matrix_desc* second) {
        // A plain op_a gives first * op(second), any other gives op(first) * second. Exchanging a
        // and b yields the other half.
        bool plain = op_a == Op::plain;
        gemmt_small(area, plain ? Op::plain : transposed, plain ? transposed : Op::plain, c->rows, k, alpha,
                    first->data<const T>(), first->ld, second->data<const T>(), second->ld, beta, pc, ldc);
        // The step ldc + 1 runs down the diagonal: with ldc = 10 it visits 0, 11, 22. In a
        // Hermitian update the imaginary parts of the two halves cancel there, so each half can
        // drop its own.
        if constexpr (is_complex<T>)
            for (int i = 0; transposed == Op::conjugated && i < c->rows; ++i) pc[i * (ldc + 1)].imag(0);
    };

    switch (op->op) {
        case Operation::symm: return symm_small(left, area, c->rows, c->cols, alpha, pa, lda, pb, ldb, beta, pc, ldc);
        case Operation::syrk: return syrk_small(area, op_a, c->rows, k, alpha, pa, lda, beta, pc, ldc);
        case Operation::syr2k: return syr2k_small(area, op_a, c->rows, k, alpha, pa, lda, pb, ldb, beta, pc, ldc);
        case Operation::trmm:
            return trmm_small(left, area, op_a, unit, b->rows, b->cols, alpha, pa, lda, b->data<T>(), ldb);
        case Operation::trsm:
            return trsm_small(left, area, op_a, unit, b->rows, b->cols, alpha, pa, lda, b->data<T>(), ldb);
        case Operation::gemmt: return gemmt_small(area, op_a, op_b, c->rows, k, alpha, pa, lda, pb, ldb, beta, pc, ldc);
        case Operation::gemmt_nt: return half(Op::transposed, a, b);
        case Operation::gemmt_nt_exchanged: return half(Op::transposed, b, a);
        default: break;
    }
    // These calls take the real part of alpha or beta, or conjugate, and compile for complex types
    // only. HERK uses both factors as reals; HER2K keeps a complex alpha.
    if constexpr (is_complex<T>) switch (op->op) {
            case Operation::hemm:
                return symm_small<T, true>(left, area, c->rows, c->cols, alpha, pa, lda, pb, ldb, beta, pc, ldc);
            case Operation::herk:
                return herk_small(area, op_a, c->rows, k, alpha.real(), pa, lda, beta.real(), pc, ldc);
            case Operation::her2k:
                return her2k_small(area, op_a, c->rows, k, alpha, pa, lda, pb, ldb, beta.real(), pc, ldc);
            case Operation::gemmt_nc: return half(Op::conjugated, a, b);
            case Operation::gemmt_nc_exchanged: return half(Op::conjugated, b, a);
            default: break;
        }
    // GEMM has no case above and arrives here.
    gemm_small(op_a, op_b, c->rows, c->cols, k, alpha, pa, lda, pb, ldb, beta, pc, ldc);
}

}  // namespace orx
