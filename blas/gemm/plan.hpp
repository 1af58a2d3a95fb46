// Block sizes and memory for packed panels. The core builds plans with the same functions.
#pragma once

#include "blas/gemm/records.hpp"

namespace orx {

// For C = A B, from the sizes of both operands.
template <class T> void gemm_initialize_buffers(const gemm_matrix_desc* a, const gemm_matrix_desc* b,
                                                const gemm_blk_info* blk, gemm_buffers* plan);

// For solving with a triangle: the operands in the order in which they are multiplied, triangle first on the left side.
template <class T> void gemm_initialize_trsm_buffers(int side_code, const gemm_matrix_desc* x,
                                                     const gemm_matrix_desc* y, const gemm_blk_info* blk,
                                                     gemm_buffers* plan);

}  // namespace orx
