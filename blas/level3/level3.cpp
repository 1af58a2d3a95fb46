// Level-3 products and solutions with special matrices, of reference BLAS semantics:
//   SYMM, HEMM                  C = alpha A B + beta C, where A is symmetric or Hermitian
//   SYRK, HERK, SYR2K, HER2K    one triangle of C = alpha A A' + beta C, or alpha A B' + alpha B A' + beta C
//   TRMM, TRSM                  B = alpha A B or B = alpha A^-1 B, where A is triangular
// From the right, A and B change places.
#include "blas/gemm/kernel_info.hpp"
#include "blas/level3/packed_trmm.hpp"
#include "frame/core.hpp"

namespace orx {
namespace {

// Any letter but U means lower.
Area stored_in(const char* uplo) { return option_is(uplo, 'U') ? Area::upper : Area::lower; }

// The braces fill Triangle by position, so their order has to follow its fields. Whatever is not L
// means right, and whatever is not N means a unit diagonal.
template <class T> Triangle<T> decode_triangle(const char* side, const char* uplo, const char* transa, const char* diag,
                                               const T* a, int lda) {
    return {option_is(side, 'L') ? Side::left : Side::right,
            stored_in(uplo),
            decode_op<T>(transa),
            !option_is(diag, 'N'),
            a,
            lda};
}

template <class T, bool hermitian> void symm(const char* side, const char* uplo, int m, int n, T alpha, const T* a,
                                             int lda, const T* b, int ldb, T beta, T* c, int ldc) {
    bool left = option_is(side, 'L');
    // Only the order of A counts, since A alone is written out in full on the stack; the other
    // side of B may be of any length. The limit is 64 for real elements and 32 for complex ones.
    if ((left ? m : n) <= compact_order<T>)
        return compact_symm<T, hermitian>(left, stored_in(uplo), m, n, alpha, a, lda, b, ldb, beta, c, ldc);
    auto op = describe(hermitian ? Operation::hemm : Operation::symm, {.side = side, .uplo = uplo}, alpha, beta);
    // A is square, and its order is that of the side of B it meets: m from the left, n from the
    // right.
    int order = op.side_code == 0 ? m : n;
    auto a_desc = describe(a, order, order, lda, nullptr, uplo), b_desc = describe(b, m, n, ldb, nullptr),
         c_desc = describe(c, m, n, ldc, nullptr);
    // The kernels are chosen from the operation and all three matrices, so every descriptor has to
    // be complete before this call.
    auto kinfo = kernel_info(op, a_desc, b_desc, &c_desc);
    kinfo.driver(&op, &a_desc, &b_desc, &c_desc, nullptr, &kinfo);
}

// The letters of op(A) and of the matrix it is multiplied by, which is mirrored.
template <bool hermitian> Letters rank_update_letters(const char* uplo, const char* trans) {
    // With N the product is A A', with any other letter A' A. For a Hermitian C the mirrored
    // factor is always conjugated, so trans = N gives the letters N and C, and any other C and N.
    const char* mirrored = hermitian ? "C" : "T";
    bool plain = option_is(trans, 'N');
    return {.uplo = uplo, .transa = plain ? "N" : mirrored, .transb = plain ? mirrored : "N"};
}

// One triangle of C = alpha op(A) op(A)' + beta C.
template <class T, bool hermitian>
void syrk(const char* uplo, const char* trans, int n, int k, T alpha, const T* a, int lda, T beta, T* c, int ldc) {
    // Without a product there is still work unless beta is one: k = 0 with beta = 2 has to double
    // the triangle. This return also precedes the clearing of imaginary parts on a Hermitian
    // diagonal, so C stays exactly as it was.
    if (n <= 0 || (is_one(beta) && (k <= 0 || is_zero(alpha)))) return;
    // The compact update forms the whole n x n product in a Square, so this limit must not exceed
    // compact_order. With 16 lanes it admits orders up to 31.
    if (n < 2 * Lanes<T>::count)  // beyond that, half of the product would be wasted
        return compact_rank_update<T, hermitian>(false, stored_in(uplo), option_is(trans, 'N'), n, k, alpha, a, lda, a,
                                                 lda, beta, c, ldc);
    auto letters = rank_update_letters<hermitian>(uplo, trans);
    auto op = describe(hermitian ? Operation::herk : Operation::syrk, letters, alpha, beta);
    // The same A is described twice, once for each factor, and the letters alone make one of them
    // the mirror image. The uplo given for C names the triangle to be updated.
    auto left = describe(a, n, k, lda, letters.transa), right = describe(a, n, k, lda, letters.transb),
         c_desc = describe(c, n, n, ldc, "N", uplo);
    auto kinfo = kernel_info(op, left, right, &c_desc);
    const int offset = 0;
    // A result of 2 passes the same descriptors on to small_dispatch; after any other result the
    // update counts as done.
    if (kinfo.syrk_driver(&op, &left, &right, &c_desc, &offset, nullptr, &kinfo) == 2)
        kinfo.small_dispatch(&op, &left, &right, &c_desc);
}

// One triangle of C = alpha op(A) op(B)' + alpha op(B) op(A)' + beta C, the second alpha conjugated for a Hermitian C.
template <class T, bool hermitian> void syr2k(const char* uplo, const char* trans, int n, int k, T alpha, const T* a,
                                              int lda, const T* b, int ldb, T beta, T* c, int ldc) {
    if (n <= 0 || (is_one(beta) && (k <= 0 || is_zero(alpha)))) return;
    // The limit is higher than in syrk because no half is wasted: the second term is the mirror
    // image of the first, so one full product P serves both as P + P'. Beyond compact_order the
    // stack squares have no room for it.
    if (n <= compact_order<T>)
        return compact_rank_update<T, hermitian>(true, stored_in(uplo), option_is(trans, 'N'), n, k, alpha, a, lda, b,
                                                 ldb, beta, c, ldc);
    auto letters = rank_update_letters<hermitian>(uplo, trans);
    auto op = describe(hermitian ? Operation::her2k : Operation::syr2k, letters, alpha, beta);
    // The first pass adds alpha op(A) op(B)' and applies beta to C.
    auto left = describe(a, n, k, lda, letters.transa), right = describe(b, n, k, ldb, letters.transb),
         c_desc = describe(c, n, n, ldc, "N", uplo);
    auto kinfo = kernel_info(op, left, right, &c_desc);
    const int offset = 0;
    // Here op still names the doubled update and no second pass follows, so this one call stands
    // for both terms.
    if (kinfo.syrk_driver(&op, &left, &right, &c_desc, &offset, nullptr, &kinfo) == 2)
        return kinfo.small_dispatch(&op, &left, &right, &c_desc);

    // The second pass exchanges A and B under the same letters, which gives op(B) op(A)'. The
    // kernels chosen for the first pass are kept.
    left = describe(b, n, k, ldb, letters.transa), right = describe(a, n, k, lda, letters.transb);
    // C already holds the first term and has been scaled. Applying beta again would scale it
    // twice, and a beta of zero would erase the first term.
    op.beta = T(1);
    // The second term must be the conjugate mirror image of the first, or C would not be
    // Hermitian. With alpha = 2 + i, this pass uses 2 - i.
    if (hermitian) op.alpha = conj(alpha);
    if (kinfo.syrk_driver(&op, &left, &right, &c_desc, &offset, nullptr, &kinfo) == 2) {
        orx_serv_check_ptr_and_warn(nullptr, hermitian ? "her2k" : "syr2k");
        // Under its former name the operation would cover both terms and add the first one again.
        op.op = hermitian ? Operation::gemmt_nc : Operation::gemmt_nt;  // only this half is missing
        kinfo.small_dispatch(&op, &left, &right, &c_desc);
    }
}

// Products and solutions with a triangle.
template <class T, Operation operation> void trxm(const char* side, const char* uplo, const char* transa,
                                                  const char* diag, int m, int n, T alpha, const T* a, int lda, T* b,
                                                  int ldb) {
    // An empty B leaves nothing to do, and A is not looked at.
    if (m <= 0 || n <= 0) return;
    auto triangle = decode_triangle(side, uplo, transa, diag, a, lda);
    // False means that the order of the triangle exceeds halved_order, 256 for real elements and
    // 128 for complex ones. B is then still untouched and alpha not yet applied, so the driver
    // below takes over from the start.
    if (compact_triangle<T, operation>(triangle, m, n, alpha, b, ldb)) return;
    // These letters go by position, with diag before transa, unlike in the parameter list. All are
    // plain character pointers, so the compiler would not notice an exchange. The fixed one stands
    // where other operations pass beta.
    auto op = describe(operation, {side, uplo, diag, transa}, alpha, T(1));
    int order = op.side_code == 0 ? m : n;
    auto a_desc = describe(a, order, order, lda, transa, uplo, diag), b_desc = describe(b, m, n, ldb, nullptr);
    // There is no third matrix: B is both operand and result, hence the null pointers in its
    // place.
    auto kinfo = kernel_info(op, a_desc, b_desc, nullptr);
    kinfo.driver(&op, &a_desc, &b_desc, nullptr, nullptr, &kinfo);
}

// Applies alpha to B first, so that packed_trmm needs no factor, and stops there if scale_matrix
// returns false. The 0 fills the field lda of the triangle: packed columns differ in length, so no
// single distance leads from one to the next.
template <class T> void ptrmm(const char* side, const char* uplo, const char* transa, const char* diag, int m, int n,
                              T alpha, const T* packed, T* b, int ldb) {
    if (scale_matrix(m, n, alpha, b, ldb))
        packed_trmm(decode_triangle(side, uplo, transa, diag, packed, 0), m, n, b, ldb);
}

}  // namespace

// Each parameter list is written once and shared by the functions of the same shape; the types
// passed in are all that differs.
#define SYMM_ARGUMENTS(T)                                                                                        \
    (const char* side, const char* uplo, const int* m, const int* n, const T* alpha, const T* a, const int* lda, \
     const T* b, const int* ldb, const T* beta, T* c, const int* ldc)
// HERK has real alpha and beta. They become T with a zero imaginary part on the way into syrk, so
// compact_rank_update loses nothing when it scales by beta.real().
#define SYRK_ARGUMENTS(T, Scalar)                                                                                      \
    (const char* uplo, const char* trans, const int* n, const int* k, const Scalar* alpha, const T* a, const int* lda, \
     const Scalar* beta, T* c, const int* ldc)
// Beta has a type of its own because HER2K combines a complex alpha with a real beta.
#define SYR2K_ARGUMENTS(T, Beta)                                                                                  \
    (const char* uplo, const char* trans, const int* n, const int* k, const T* alpha, const T* a, const int* lda, \
     const T* b, const int* ldb, const Beta* beta, T* c, const int* ldc)
// Products and solutions share this list, since both replace B.
#define TRMM_ARGUMENTS(T)                                                                                  \
    (const char* side, const char* uplo, const char* transa, const char* diag, const int* m, const int* n, \
     const T* alpha, const T* a, const int* lda, T* b, const int* ldb)

// One expansion defines five functions for an element type T, with p as part of their names. The
// flag false selects the symmetric variants, which conjugate nothing of their own accord.
#define X(p, T)                                                                               \
    ORX_EXPORT void orx_blas_avx512_x##p##symm SYMM_ARGUMENTS(T) {                            \
        symm<T, false>(side, uplo, *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);         \
    }                                                                                         \
    ORX_EXPORT void orx_blas_avx512_x##p##syrk SYRK_ARGUMENTS(T, T) {                         \
        syrk<T, false>(uplo, trans, *n, *k, *alpha, a, *lda, *beta, c, *ldc);                 \
    }                                                                                         \
    ORX_EXPORT void orx_blas_avx512_x##p##syr2k SYR2K_ARGUMENTS(T, T) {                       \
        syr2k<T, false>(uplo, trans, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);       \
    }                                                                                         \
    ORX_EXPORT void orx_blas_avx512_x##p##trmm TRMM_ARGUMENTS(T) {                            \
        trxm<T, Operation::trmm>(side, uplo, transa, diag, *m, *n, *alpha, a, *lda, b, *ldb); \
    }                                                                                         \
    ORX_EXPORT void orx_blas_avx512_x##p##trsm TRMM_ARGUMENTS(T) {                            \
        trxm<T, Operation::trsm>(side, uplo, transa, diag, *m, *n, *alpha, a, *lda, b, *ldb); \
    }
// The list macro expands whatever X is at this point, so X has to be undefined before each new
// definition. The Hermitian functions below exist only for complex types, the packed products only
// for real ones.
FOR_EACH_TYPE(X)
#undef X

#define X(p, T)                                                                        \
    ORX_EXPORT void orx_blas_avx512_x##p##hemm SYMM_ARGUMENTS(T) {                     \
        symm<T, true>(side, uplo, *m, *n, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);   \
    }                                                                                  \
    ORX_EXPORT void orx_blas_avx512_x##p##herk SYRK_ARGUMENTS(T, real_of<T>) {         \
        syrk<T, true>(uplo, trans, *n, *k, *alpha, a, *lda, *beta, c, *ldc);           \
    }                                                                                  \
    ORX_EXPORT void orx_blas_avx512_x##p##her2k SYR2K_ARGUMENTS(T, real_of<T>) {       \
        syr2k<T, true>(uplo, trans, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc); \
    }
FOR_EACH_COMPLEX(X)
#undef X

#define X(p, T)                                                                                               \
    ORX_EXPORT void orx_blas_avx512_x##p##ptrmm(const char* side, const char* uplo, const char* transa,       \
                                                const char* diag, const int* m, const int* n, const T* alpha, \
                                                const T* ap, T* b, const int* ldb) {                          \
        ptrmm<T>(side, uplo, transa, diag, *m, *n, *alpha, ap, b, *ldb);                                      \
    }
FOR_EACH_REAL(X)
#undef X

}  // namespace orx
