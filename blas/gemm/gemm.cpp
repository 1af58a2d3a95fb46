// General products:
//   gemm   C = alpha op(A) op(B) + beta C
//   gemmt  the same for one triangle of C
// and the steps of one that the core takes by itself: scaling C, packing operands.
#include "blas/gemm/gemm.hpp"

#include "blas/gemm/blocked.hpp"
#include "blas/gemm/direct.hpp"
#include "blas/gemm/kernel_info.hpp"
#include "blas/gemm/scale.hpp"
#include "frame/transform.hpp"

namespace orx {
namespace {

// The product of a small gemmt lies on the stack, so this bounds the frame: 32 * 32 complex
// doubles take 16 KiB.
constexpr int small_gemmt_order = 32;

// The letter that stands for op in the records.
const char* letter_of(Op op) { return op == Op::plain ? "N" : op == Op::transposed ? "T" : "C"; }

// Describes the operation and its operands in records, has a kernel record chosen for them, and
// leaves the work to the driver in that record.
template <class T> __attribute__((noinline)) void packed_gemm(Op op_a, Op op_b, int m, int n, int k, T alpha,
                                                              const T* a, int lda, const T* b, int ldb, T beta, T* c,
                                                              int ldc) {
    // The records hold pointers to these letters, which stay valid because string literals live as
    // long as the program.
    const char *transa = letter_of(op_a), *transb = letter_of(op_b);
    auto op = describe(Operation::gemm, {.transa = transa, .transb = transb}, alpha, beta);
    // Sizes are those of op(A) and op(B), not of the stored matrices: the blocked driver takes the
    // depth k from the columns of A.
    auto a_desc = describe(a, m, k, lda, transa), b_desc = describe(b, k, n, ldb, transb),
         c_desc = describe(c, m, n, ldc, nullptr);
    auto kinfo = kernel_info(op, a_desc, b_desc, &c_desc);
    // Without a plan the blocked driver sets up its own buffers and frees them. If it gets no
    // memory it turns to small_dispatch itself, so the answer needs no look here, unlike that of
    // syrk_driver in gemmt.
    kinfo.driver(&op, &a_desc, &b_desc, &c_desc, nullptr, &kinfo);
}

// One triangle of a small product. The whole of it costs less than panels do.
template <class T> void small_gemmt(Area area, Op op_a, Op op_b, int n, int k, T alpha, const T* a, int lda, const T* b,
                                    int ldb, T beta, T* c, int ldc) {
    alignas(64) T product[small_gemmt_order * small_gemmt_order];
    // Beta is 0 so that the product replaces what the array holds; the caller's beta is for C
    // alone and follows below. Columns lie n apart, so order 5 fills just the first 25 elements.
    direct_gemm(op_a, op_b, n, n, k, alpha, a, lda, b, ldb, T(0), product, n);
    for (int j = 0; j < n; ++j) {
        // The part of column j inside the triangle: for the lower one with n = 4 and j = 1, rows 1
        // to 3.
        Range rows = rows_of(area, j, n);
        T *from = product + rows.from + j * n, *to = c + rows.from + j * ldc;
        // C has to be scaled before the addition, or beta would multiply the new product too.
        scale(rows.size(), beta, to);
        // The live lanes confine loads and stores to these rows, so that the other triangle of C
        // keeps its values.
        for_lanes<T>(rows.size(), [=](int i, auto live) {
            (Lanes<T>::load(to + i, live) + Lanes<T>::load(from + i, live)).store(to + i, live);
        });
    }
}

// Small orders compute the full square and add one triangle of it; larger ones go through the
// records and the triangular driver. Any uplo other than U means lower in the small case.
template <class T> void gemmt(const char* uplo, const char* transa, const char* transb, int n, int k, T alpha,
                              const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc) {
    // With k = 0 or alpha = 0 there is still work unless beta is 1, since the triangle must be
    // scaled.
    if (n <= 0 || ((k <= 0 || is_zero(alpha)) && is_one(beta))) return;
    if (n <= small_gemmt_order)
        return small_gemmt(option_is(uplo, 'U') ? Area::upper : Area::lower, decode_op<T>(transa), decode_op<T>(transb),
                           n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    auto op = describe(Operation::gemmt, {.uplo = uplo, .transa = transa, .transb = transb}, alpha, beta);
    // B is described as n x k although op(B) is k x n. The triangular driver relies on this and
    // swaps the two sizes in a copy before it plans its buffers.
    auto a_desc = describe(a, n, k, lda, transa), b_desc = describe(b, n, k, ldb, transb),
         c_desc = describe(c, n, n, ldc, "N", uplo);
    auto kinfo = kernel_info(op, a_desc, b_desc, &c_desc);
    // The diagonal starts at the first element of C. The driver adds the position of each block:
    // one at row 96 and column 64 begins 0 + 96 - 64 = 32 rows below the diagonal.
    int offset = 0;
    // An answer of 2 means that there was no memory and no product has been added. The driver may
    // have scaled C by then and set op.beta to one, so the same record must be passed on; a fresh
    // one would scale twice.
    if (kinfo.syrk_driver(&op, &a_desc, &b_desc, &c_desc, &offset, nullptr, &kinfo) == 2)
        kinfo.small_dispatch(&op, &a_desc, &b_desc, &c_desc);
}

// Prepares an operand for later products: to = alpha op(X), where X is the A or the B of an m x k by k x n product.
template <class T>
void gemm_pack(bool is_a, bool transposed, int m, int n, int k, T alpha, const T* x, int ldx, T* to, int ld) {
    // The two numbers are the distances between rows and between columns. With ldx = 10, element
    // (2, 3) of op(X) is x[2 + 30] when plain and x[20 + 3] when transposed.
    Matrix<const T> from{x, transposed ? ldx : 1, transposed ? 1 : ldx};
    // The copy is an ordinary matrix stored by columns, not panels. Alpha enters whichever operand
    // is packed, so packing both A and B with alpha 3 puts a factor of 9 into their product.
    transform(is_a ? m : k, is_a ? k : n, from, Matrix<T>{to, 1, ld}, [=](T element) { return alpha * element; });
}

// An unknown letter means that the operand is used as it is stored.
const char* known_op(const char* letter) { return option_is(letter, 'T') || option_is(letter, 'C') ? letter : "N"; }

}  // namespace

template <class T> void gemm(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
                             T beta, T* c, int ldc) {
    // Both sizes of C must reach 192 before panels are used; 1000 x 191 still goes the direct way.
    // The depth k plays no part in the choice.
    if (m >= 192 && n >= 192) packed_gemm(op_a, op_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    else direct_gemm(op_a, op_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

// The explicit instantiation lets other sources link to gemm, whose body is only here. The entry
// points read every size and factor through its pointer before any test for empty input, so these
// pointers must be valid even when n is 0.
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

#define EXPORT(p, T)                                                                                  \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_mscale(const int* m, const int* n, const T* beta, T* c, \
                                                     const int* ldc) {                                \
        scale(Area::whole, false, *m, *n, *beta, c, *ldc, 0);                                         \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, T)                                                                                         \
    ORX_EXPORT void orx_blas_avx512_x##p##gemm_pack(const char* identifier, const char* trans, const int* m, \
                                                    const int* n, const int* k, const T* alpha, const T* x,  \
                                                    const int* ldx, T* to, const int* ld) {                  \
        gemm_pack(option_is(identifier, 'A'), !option_is(trans, 'N'), *m, *n, *k, *alpha, x, *ldx, to, *ld); \
    }
FOR_EACH_REAL(EXPORT)
#undef EXPORT

#define EXPORT(name, T, panel, op)                                                                                    \
    ORX_EXPORT void orx_blas_avx512_##name(const gemm_matrix_desc* block, gemm_matrix_desc* packed, const T* alpha) { \
        gemm_copy<T, panel, op>(block, packed, alpha, nullptr);                                                       \
    }
EXPORT(dgemm_copyan, double, Panel::a, Op::plain)
EXPORT(dgemm_copyat, double, Panel::a, Op::transposed)
EXPORT(dgemm_copybn, double, Panel::b, Op::plain)
EXPORT(dgemm_copybt, double, Panel::b, Op::transposed)
EXPORT(zgemm_copyan, std::complex<double>, Panel::a, Op::plain)
EXPORT(zgemm_copyat, std::complex<double>, Panel::a, Op::transposed)
EXPORT(zgemm_copyac, std::complex<double>, Panel::a, Op::conjugated)
EXPORT(zgemm_copybn, std::complex<double>, Panel::b, Op::plain)
EXPORT(zgemm_copybt, std::complex<double>, Panel::b, Op::transposed)
EXPORT(zgemm_copybc, std::complex<double>, Panel::b, Op::conjugated)
#undef EXPORT

}  // namespace orx
