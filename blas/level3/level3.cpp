// Level-3 products and solutions with special matrices, of reference BLAS semantics:
//   SYMM, HEMM                  C = alpha A B + beta C, where A is symmetric or Hermitian
//   SYRK, HERK, SYR2K, HER2K    one triangle of C = alpha A A' + beta C, or alpha A B' + alpha B A' + beta C
//   TRMM, TRSM                  B = alpha A B or B = alpha A^-1 B, where A is triangular
// From the right, A and B change places.
#include "blas/level3/unblocked.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

Area stored_in(const char* uplo) { return option_is(uplo, 'U') ? Area::upper : Area::lower; }

template <class T>
void ptrmm(bool left, Area stored, Op op, bool unit, int m, int n, T alpha, const T* packed, T* b, int ldb) {
    auto columns = packed_columns(stored, packed, left ? m : n);
    if (scale_matrix(m, n, alpha, b, ldb)) triangular_small<false>(left, stored, op, unit, m, n, columns, b, ldb);
}

}  // namespace

#define SYMM_ARGUMENTS(T)                                                                                        \
    (const char* side, const char* uplo, const int* m, const int* n, const T* alpha, const T* a, const int* lda, \
     const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
#define SYRK_ARGUMENTS(T, Scalar)                                                                                      \
    (const char* uplo, const char* trans, const int* n, const int* k, const Scalar* alpha, const T* a, const int* lda, \
     const Scalar* beta, T* c, const int* ldc)
#define SYR2K_ARGUMENTS(T, Beta)                                                                                  \
    (const char* uplo, const char* trans, const int* n, const int* k, const T* alpha, const T* a, const int* lda, \
     const T* b, const int* ldb, const Beta* beta, T* c, const int* ldc)
#define TRMM_ARGUMENTS(T)                                                                                  \
    (const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n, \
     const T* alpha, const T* a, const int* lda, T* b, const int* ldb)

#define X(p, T)                                                                                                        \
    ORX_EXPORT void orx_blas_avx512_x##p##symm SYMM_ARGUMENTS(T) {                                                     \
        symm_small<T, false>(option_is(side, 'L'), stored_in(uplo), *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc); \
    }                                                                                                                  \
    ORX_EXPORT void orx_blas_avx512_x##p##syrk SYRK_ARGUMENTS(T, T) {                                                  \
        syrk_small<T>(stored_in(uplo), decode_op<T>(trans), *n, *k, *alpha, a, *lda, *beta, c, *ldc);                  \
    }                                                                                                                  \
    ORX_EXPORT void orx_blas_avx512_x##p##syr2k SYR2K_ARGUMENTS(T, T) {                                                \
        syr2k_small<T>(stored_in(uplo), decode_op<T>(trans), *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);        \
    }                                                                                                                  \
    ORX_EXPORT void orx_blas_avx512_x##p##trmm TRMM_ARGUMENTS(T) {                                                     \
        trmm_small<T>(option_is(side, 'L'), stored_in(uplo), decode_op<T>(transa), !option_is(diag, 'N'), *m, *n,      \
                      *alpha, a, *lda, b, *ldb);                                                                       \
    }                                                                                                                  \
    ORX_EXPORT void orx_blas_avx512_x##p##trsm TRMM_ARGUMENTS(T) {                                                     \
        trsm_small<T>(option_is(side, 'L'), stored_in(uplo), decode_op<T>(transa), !option_is(diag, 'N'), *m, *n,      \
                      *alpha, a, *lda, b, *ldb);                                                                       \
    }
FOR_EACH_TYPE(X)
#undef X
#define X(p, T)                                                                                                       \
    ORX_EXPORT void orx_blas_avx512_x##p##hemm SYMM_ARGUMENTS(T) {                                                    \
        symm_small<T, true>(option_is(side, 'L'), stored_in(uplo), *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc); \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_x##p##herk SYRK_ARGUMENTS(T, real_of<T>) {                                        \
        herk_small<T>(stored_in(uplo), decode_op<T>(trans), *n, *k, *alpha, a, *lda, *beta, c, *ldc);                 \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_x##p##her2k SYR2K_ARGUMENTS(T, real_of<T>) {                                      \
        her2k_small<T>(stored_in(uplo), decode_op<T>(trans), *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);       \
    }
FOR_EACH_COMPLEX(X)
#undef X

#define X(p, T)                                                                                                      \
    ORX_EXPORT void orx_blas_avx512_x##p##ptrmm(const char* side, const char* uplo, const char* transa,              \
                                                const char* diag, const int* m, const int* n, const T* alpha,        \
                                                const T* ap, T* b, const int* ldb) {                                 \
        ptrmm<T>(option_is(side, 'L'), stored_in(uplo), decode_op<T>(transa), !option_is(diag, 'N'), *m, *n, *alpha, \
                 ap, b, *ldb);                                                                                       \
    }
FOR_EACH_REAL(X)
#undef X

}  // namespace orx
