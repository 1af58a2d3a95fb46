// y = alpha A x + beta y, where one triangle stands for a symmetric or, of complex numbers, Hermitian matrix: dense
// (symv, hemv), banded (sbmv, hbmv) or packed (spmv, hpmv). One pass over the triangle serves both halves of A.
#include "blas/contiguous.hpp"
#include "blas/level2/panel.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

// What columns first to last - 1 of the triangle add, each element for itself and for its mirror image.
template <bool upper, class Storage, class T, class X, class Y>
ORX_INLINE void add_product(const Storage& a, int first, int last, T alpha, X x, Y y) {
    for_panels<panel_width<T, Y>>(first, last, [&](int j, auto width) ORX_INLINE_LAMBDA {
        auto panel = columns<width>(a, j);
        // t holds the factors of the stored columns, s the dot products for their mirror images,
        // and own what the square on the diagonal adds to its own rows.
        T t[width], s[width], own[width];
        for (int k = 0; k < width; ++k) t[k] = mul(x[j + k], alpha);
        // Dense and packed storage report all rows as stored, so the panel must be cut to one side
        // of the square, or the kernel would read the other triangle. Rows j to j + width - 1 of y
        // stay untouched here.
        add_and_dot_columns(panel.outside_square(j, upper), t, y, is_complex<T>, x, s);
        // The diagonal has no mirror image and counts once. Of a Hermitian matrix only its real
        // part is used, whatever the imaginary part holds.
        for (int k = 0; k < width; ++k) own[k] = t[k] * std::real(panel.column[k][j + k]);
        // Each pair i < k names one element off the diagonal of the square: 6 pairs at width 4,
        // one at width 2, none at width 1.
        for (int k = 1; k < width; ++k)
            for (int i = 0; i < k; ++i) {
                int row = upper ? i : k, column = upper ? k : i;
                // A narrow band does not fill the square, and its missing elements share addresses
                // with others. With one diagonal above and lda = 2, (0, 2) would be read from
                // data[3], which holds (1, 1).
                if (!a.stores(j + row, j + column)) continue;
                T element = panel.column[column][j + row];
                // The stored element acts on its row with alpha already in t; its conjugated
                // mirror image joins s, which gets alpha only at the end.
                own[row] = madd(element, t[column], own[row]);
                s[column] = madd(conj(element), x[j + row], s[column]);
            }
        // Alpha is applied to s alone, since own already contains it.
        for (int k = 0; k < width; ++k) y[j + k] += madd(s[k], alpha, own[k]);
    });
}

// Turns the run-time choice of triangle into a template argument, so that the loops over the
// square are compiled separately for each.
template <class Storage, class T, class X, class Y>
ORX_INLINE void add_product(bool upper, const Storage& a, int first, int last, T alpha, X x, Y y) {
    if (upper) add_product<true>(a, first, last, alpha, x, y);
    else add_product<false>(a, first, last, alpha, x, y);
}

template <class Storage, class T> ORX_INLINE void multiply(bool upper, int n, T alpha, const Storage& a,
                                                           Vector<const T> x, T beta, Vector<T> y,
                                                           const char* routine) {
    if (n <= 0 || (is_zero(alpha) && is_one(beta))) return;
    // Must come before the product, which only accumulates into y.
    scale(n, beta, y);
    if (is_zero(alpha)) return;
    // Unlike in a general product, both vectors run along the rows of the columns, x for the
    // mirror images and y for the stored elements, so both go through Contiguous.
    with_elements([&](auto x, auto y) { add_product(upper, a, 0, n, alpha, x, y); }, Contiguous<const T>(x, n, routine),
                  Contiguous<T>(y, n, routine));
}

// One thread's share: columns first to last, counted from 1. It is added to y or replaces the rows it touches.
template <class T> void multiply_slice(const char* uplo, int n, int first, int last, T alpha, const Dense<const T>& a,
                                       const T* x, bool overwrite, T* y) {
    bool upper = option_is(uplo, 'U');
    // An empty range or an uplo that is neither U nor L leaves y as it was, even with overwrite
    // set.
    if (last < first || !(upper || option_is(uplo, 'L'))) return;
    // y is the whole vector, not a slice. With n = 10, first = 4 and last = 6, the upper triangle
    // clears rows 0-5 and the lower one rows 3-9, counted from 0; the other rows keep their
    // contents.
    if (overwrite) std::fill(upper ? y : y + first - 1, upper ? y + last : y + n, T(0));
    // Only first is lowered by one: columns 4 to 6 counted from 1 become the half-open range 3 to
    // 6 counted from 0.
    add_product(upper, a, first - 1, last, alpha, x, y);
}

}  // namespace

#define DENSE(name, routine, T)                                                                                        \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const int* n, const T* alpha, const T* a, const int* lda, \
                                           const T* x, const int* incx, const T* beta, T* y, const int* incy) {        \
        multiply(option_is(uplo, 'U'), *n, *alpha, Dense<const T>{a, *n, *lda}, blas_vector(x, *n, *incx), *beta,      \
                 blas_vector(y, *n, *incy), routine);                                                                  \
    }
// The type decides the kind of matrix: for float and double conjugation changes nothing and A is
// symmetric, while the complex types make it Hermitian.
DENSE(xssymv, "SSYMV", float)
DENSE(xdsymv, "DSYMV", double)
DENSE(chemv, "CHEMV", std::complex<float>)
DENSE(zhemv, "ZHEMV", std::complex<double>)

#define BAND(name, routine, T)                                                                                       \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const int* n, const int* k, const T* alpha, const T* a, \
                                           const int* lda, const T* x, const int* incx, const T* beta, T* y,         \
                                           const int* incy) {                                                        \
        bool upper = option_is(uplo, 'U');                                                                           \
        multiply(upper, *n, *alpha, Band<const T>{a, *n, *lda, upper ? 0 : *k, upper ? *k : 0},                      \
                 blas_vector(x, *n, *incx), *beta, blas_vector(y, *n, *incy), routine);                              \
    }
BAND(ssbmv, "SSBMV", float)
BAND(dsbmv, "DSBMV", double)
BAND(chbmv, "CHBMV", std::complex<float>)
BAND(zhbmv, "ZHBMV", std::complex<double>)

#define PACKED(name, routine, T)                                                                                    \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const int* n, const T* alpha, const T* ap, const T* x, \
                                           const int* incx, const T* beta, T* y, const int* incy) {                 \
        bool upper = option_is(uplo, 'U');                                                                          \
        multiply(upper, *n, *alpha, Packed<const T>{ap, *n, upper}, blas_vector(x, *n, *incx), *beta,               \
                 blas_vector(y, *n, *incy), routine);                                                               \
    }
PACKED(sspmv, "SSPMV", float)
PACKED(dspmv, "DSPMV", double)
PACKED(chpmv, "CHPMV", std::complex<float>)
PACKED(zhpmv, "ZHPMV", std::complex<double>)

#define SLICE(name, T)                                                                                        \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const int* n, const int* first, const int* last, \
                                           const T* alpha, const T* a, const int* lda, const T* x,            \
                                           const int* overwrite, T* y) {                                      \
        multiply_slice<T>(uplo, *n, *first, *last, *alpha, {a, *n, *lda}, x, *overwrite, y);                  \
    }
SLICE(xssymv_kernel, float)
SLICE(xdsymv_kernel, double)

}  // namespace orx
