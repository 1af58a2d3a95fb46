// Completes a level-3 call from its records without buffers.
#pragma once

#include "blas/gemm/records.hpp"
#include "blas/level3/unblocked.hpp"

namespace orx {

template <class T> void gemm_small_dispatch(const gemm_op_desc<T>* op, const gemm_matrix_desc* a,
                                            const gemm_matrix_desc* b, const gemm_matrix_desc* c) {
    Op op_a = decode_op<T>(op->transa), op_b = decode_op<T>(op->transb);
    switch (op->op) {
        case Operation::gemmt:
            return gemmt_small(op->uplo_code == 0 ? Area::upper : Area::lower, op_a, op_b, c->rows, a->cols, op->alpha,
                               a->data<const T>(), a->ld, b->data<const T>(), b->ld, op->beta, c->data<T>(), c->ld);
        default:
            return gemm_small(op_a, op_b, c->rows, c->cols, a->cols, op->alpha, a->data<const T>(), a->ld,
                              b->data<const T>(), b->ld, op->beta, c->data<T>(), c->ld);
    }
}

}  // namespace orx
