// C = alpha op(A) op(B) + beta C, for every routine of the layer that needs a product.
#pragma once

#include "frame/scalar.hpp"

namespace orx {

template <class T> void gemm(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
                             T beta, T* c, int ldc);

}  // namespace orx
