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

template <class T> gemm_kernel_info<T> kernel_info(const gemm_op_desc<T>& op, const gemm_matrix_desc& a,
                                                   const gemm_matrix_desc& b, const gemm_matrix_desc& c) {
    gemm_kernel_info<T> kinfo;
    gemm_blk_info_init<T>(&kinfo.blk);
    gemm_initialize_kernel_info(&op, &a, &b, &c, &kinfo.blk, &kinfo);
    return kinfo;
}

template <class T> void packed_gemm(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda, const T* b,
                                    int ldb, T beta, T* c, int ldc) {
    const char *transa = letter_of(op_a), *transb = letter_of(op_b);
    auto op = describe(Operation::gemm, {.transa = transa, .transb = transb}, alpha, beta);
    auto a_desc = describe(a, m, k, lda, transa), b_desc = describe(b, k, n, ldb, transb),
         c_desc = describe(c, m, n, ldc, nullptr);
    auto kinfo = kernel_info(op, a_desc, b_desc, c_desc);
    kinfo.driver(&op, &a_desc, &b_desc, &c_desc, nullptr, &kinfo);
}

template <class T> void gemmt(const char* uplo, const char* transa, const char* transb, int n, int k, T alpha,
                              const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc) {
    if (n <= 0 || ((k <= 0 || is_zero(alpha)) && is_one(beta))) return;
    auto op = describe(Operation::gemmt, {.uplo = uplo, .transa = transa, .transb = transb}, alpha, beta);
    auto a_desc = describe(a, n, k, lda, transa), b_desc = describe(b, n, k, ldb, transb),
         c_desc = describe(c, n, n, ldc, "N", uplo);
    auto kinfo = kernel_info(op, a_desc, b_desc, c_desc);
    int offset = 0;
    if (kinfo.syrk_driver(&op, &a_desc, &b_desc, &c_desc, &offset, nullptr, &kinfo) == 2)
        kinfo.small_dispatch(&op, &a_desc, &b_desc, &c_desc);
}

// An unknown letter means that the operand is used as it is stored.
const char* known_op(const char* letter) { return option_is(letter, 'T') || option_is(letter, 'C') ? letter : "N"; }

}  // namespace

template <class T> void gemm(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
                             T beta, T* c, int ldc) {
    if (m <= 0 || n <= 0) return;
    if (k <= 0 || is_zero(alpha)) return scale(Area::whole, false, m, n, beta, c, ldc, 0);
    packed_gemm(op_a, op_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define EXPORT(p, T)                                                                                                 \
    template void gemm(Op, Op, int, int, int, T, const T*, int, const T*, int, T, T*, int);                          \
    ORX_EXPORT void orx_blas_avx512_x##p##gemm(const char* transa, const char* transb, const int* m, const int* n,   \
                                               const int* k, const T* alpha, const T* a, const int* lda, const T* b, \
                                               const int* ldb, const T* beta, T* c, const int* ldc) {                \
        gemm<T>(decode_op<T>(transa), decode_op<T>(transb), *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);   \
    }                                                                                                                \
    ORX_EXPORT void orx_blas_avx512_x##p##gemmt(                                                                     \
        const char* uplo, const char* transa, const char* transb, const int* n, const int* k, const T* alpha,        \
        const T* a, const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc) {               \
        gemmt<T>(uplo, known_op(transa), known_op(transb), *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);        \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx
