#pragma once

#include "blas/gemm/records.hpp"

namespace orx {

// Fills the slots that the operation uses. C may be null; blk may be that of the record itself.
template <class T> void gemm_initialize_kernel_info(const gemm_op_desc<T>* op, const gemm_matrix_desc* a,
                                                    const gemm_matrix_desc* b, const gemm_matrix_desc* c,
                                                    const gemm_blk_info* blk, gemm_kernel_info<T>* kinfo);

// The record for a call of this library's own. Nobody else sees its panels, so they may be as wide as the registers
// allow.
template <class T> gemm_kernel_info<T> kernel_info(const gemm_op_desc<T>& op, const gemm_matrix_desc& a,
                                                   const gemm_matrix_desc& b, const gemm_matrix_desc* c);

}  // namespace orx
