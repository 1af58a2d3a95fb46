// Products with a general matrix, dense or banded:
//   gemv, gbmv  y = alpha op(A) x + beta y, where op(A) is A, its transpose or its conjugate transpose
//   gem2v       y1 = alpha A x1 + beta y1 and y2 = alpha A' x2 + beta y2 (A' conjugated), with one pass over A
// The matrix may be real and the vectors complex.
#include "blas/level2/product.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

// Both directions walk A by columns. The vector of length m faces the rows of the columns, so it
// goes to the kernel through Contiguous; the one of length n gives or takes a single element per
// column and keeps its stride.
template <class Storage, class T> ORX_INLINE void multiply(const char* trans, int n, T alpha, const Storage& a,
                                                           const T* x, int incx, T beta, T* y, int incy,
                                                           const char* routine) {
    Op op = decode_op<T>(trans);
    // Only the untransposed product reads n elements and writes m. With m = 5 and n = 3 it takes 3
    // of x into 5 of y, while either transposed form takes 5 of x into 3 of y.
    int m = a.rows, lenx = op == Op::plain ? n : m, leny = op == Op::plain ? m : n;
    // An empty matrix leaves y untouched, even where beta is not one.
    if (m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta))) return;
    auto across = blas_vector(x, lenx, incx);
    auto down = blas_vector(y, leny, incy);
    // The kernels only add to y, so beta has to be applied before them, and exactly once.
    scale(leny, beta, down);
    if (is_zero(alpha)) return;
    // A pointer y with dense storage picks the tiled add_product; a band, or a strided view of y,
    // goes through panels of columns.
    if (op == Op::plain)
        with_elements([&](auto y) { add_product(a, n, alpha, across, y); }, Contiguous<T>(down, m, routine));
    else
        with_elements([&](auto x) { add_transposed_product(a, n, op == Op::conjugated, alpha, x, down); },
                      Contiguous<const T>(across, m, routine));
}

template <class T> ORX_INLINE void multiply_both(int n, T alpha, const Dense<const T>& a, Vector<const T> x1,
                                                 Vector<const T> x2, T beta, Vector<T> y1, Vector<T> y2,
                                                 const char* routine) {
    int m = a.rows;
    if (m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta))) return;
    scale(m, beta, y1);
    scale(n, beta, y2);
    if (is_zero(alpha)) return;
    // The parameters hide the outer y1 and x2: these two have m elements and arrive as pointers or
    // as strided views, while x1 and y2, met once per column, stay views.
    auto product = [&](auto y1, auto x2) {
        // With pointers and real T the panels are 4 wide, then 2 and 1 for the rest: n = 7 gives
        // columns 0-3, 4-5 and 6. The width is a compile-time constant, so it can size the arrays.
        for_panels<panel_width<T, decltype(y1)>>(0, n, [&](int j, auto width) {
            T t[width], s[width];
            for (int k = 0; k < width; ++k) t[k] = mul(x1[j + k], alpha);
            // This sets s afresh rather than adding to it. Alpha is already in t but not yet in s,
            // hence the multiplication below.
            add_and_dot_columns(columns<width>(a, j), t, y1, is_complex<T>, x2, s);
            for (int k = 0; k < width; ++k) y2[j + k] = madd(s[k], alpha, y2[j + k]);
        });
    };
    with_elements(product, Contiguous<T>(y1, m, routine), Contiguous<const T>(x2, m, routine));
}

}  // namespace

// The row count m travels inside the matrix as a.rows, so only n is passed on its own.
#define GEMV(name, routine, M, T)                                                                                     \
    ORX_EXPORT void orx_blas_avx512_##name(const char* trans, const int* m, const int* n, const T* alpha, const M* a, \
                                           const int* lda, const T* x, const int* incx, const T* beta, T* y,          \
                                           const int* incy) {                                                         \
        multiply(trans, *n, *alpha, Dense<const M>{a, *m, *lda}, x, *incx, *beta, y, *incy, routine);                 \
    }
GEMV(xsgemv, "SGEMV", float, float)
GEMV(xdgemv, "DGEMV", double, double)
GEMV(xcgemv, "CGEMV", std::complex<float>, std::complex<float>)
GEMV(xzgemv, "ZGEMV", std::complex<double>, std::complex<double>)
GEMV(scgemv, "SCGEMV", float, std::complex<float>)
GEMV(dzgemv, "DZGEMV", double, std::complex<double>)

#define GBMV(name, routine, T)                                                                                    \
    ORX_EXPORT void orx_blas_avx512_##name(const char* trans, const int* m, const int* n, const int* kl,          \
                                           const int* ku, const T* alpha, const T* a, const int* lda, const T* x, \
                                           const int* incx, const T* beta, T* y, const int* incy) {               \
        multiply(trans, *n, *alpha, Band<const T>{a, *m, *lda, *kl, *ku}, x, *incx, *beta, y, *incy, routine);    \
    }
GBMV(sgbmv, "SGBMV", float)
GBMV(dgbmv, "DGBMV", double)
GBMV(cgbmv, "CGBMV", std::complex<float>)
GBMV(zgbmv, "ZGBMV", std::complex<double>)

#define GEM2V(name, routine, T)                                                                                      \
    ORX_EXPORT void orx_blas_avx512_##name(const int* m, const int* n, const T* alpha, const T* a, const int* lda,   \
                                           const T* x1, const int* incx1, const T* x2, const int* incx2,             \
                                           const T* beta, T* y1, const int* incy1, T* y2, const int* incy2) {        \
        multiply_both<T>(*n, *alpha, {a, *m, *lda}, blas_vector(x1, *n, *incx1), blas_vector(x2, *m, *incx2), *beta, \
                         blas_vector(y1, *m, *incy1), blas_vector(y2, *n, *incy2), routine);                         \
    }
GEM2V(sgem2vu, "SGEM2VU", float)
GEM2V(dgem2vu, "DGEM2VU", double)
GEM2V(cgem2vc, "CGEM2VC", std::complex<float>)
GEM2V(zgem2vc, "ZGEM2VC", std::complex<double>)

}  // namespace orx
