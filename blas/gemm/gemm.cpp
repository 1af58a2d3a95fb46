// General products:
//   gemm   C = alpha op(A) op(B) + beta C
//   gemmt  the same for one triangle of C
#include "blas/gemm/gemm.hpp"

#include "blas/gemm/kernel_info.hpp"
#include "blas/gemm/scale.hpp"

namespace orx {
namespace {

// The letter that stands for op in the records.
const char* letter_of(Op op) { return op == Op::plain ? "N" : op == Op::transposed ? "T" : "C"; }

template <class T> void blocked_gemm(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda, const T* b,
                                     int ldb, T beta, T* c, int ldc) {
    Letters letters{.transa = letter_of(op_a), .transb = letter_of(op_b)};
    auto op = describe(Operation::gemm, letters, alpha, beta);
    auto a_desc = describe(a, m, k, lda, letters.transa), b_desc = describe(b, k, n, ldb, letters.transb),
         c_desc = describe(c, m, n, ldc, nullptr);
    gemm_kernel_info<T> kinfo;
    gemm_blk_info_init<T>(&kinfo.blk);
    gemm_initialize_kernel_info(&op, &a_desc, &b_desc, &c_desc, &kinfo.blk, &kinfo);
    kinfo.driver(&op, &a_desc, &b_desc, &c_desc, nullptr, &kinfo);
}

}  // namespace

template <class T> void gemm(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
                             T beta, T* c, int ldc) {
    if (m <= 0 || n <= 0) return;
    if (k <= 0 || is_zero(alpha)) return scale(Area::whole, false, m, n, beta, c, ldc, 0);
    blocked_gemm(op_a, op_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define EXPORT(p, T)                                                                                                 \
    template void gemm(Op, Op, int, int, int, T, const T*, int, const T*, int, T, T*, int);                          \
    ORX_EXPORT void orx_blas_avx512_x##p##gemm(const char* transa, const char* transb, const int* m, const int* n,   \
                                               const int* k, const T* alpha, const T* a, const int* lda, const T* b, \
                                               const int* ldb, const T* beta, T* c, const int* ldc) {                \
        gemm<T>(decode_op<T>(transa), decode_op<T>(transb), *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);   \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx
