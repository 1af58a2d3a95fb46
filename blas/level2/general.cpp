// Products with a general matrix, dense or banded:
//   gemv, gbmv  y = alpha op(A) x + beta y, where op(A) is A, its transpose or its conjugate transpose
//   gem2v       y1 = alpha A x1 + beta y1 and y2 = alpha A' x2 + beta y2 (A' conjugated), with one pass over A
// The matrix may be real and the vectors complex.
#include "blas/contiguous.hpp"
#include "blas/level2/panel.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

// R registers of rows of y += A t: they stay in registers while all columns pass. Rows says how many rows the last one
// has.
template <int R, class M, class T, class Rows>
ORX_INLINE void add_tile(const M* a, int lda, int n, const T* t, T* y, Rows last) {
    typename Lanes<T>::All all;
    auto each_register = [&](auto f) {
        [&]<int... I>(std::integer_sequence<int, I...>) { (f(I, I * Lanes<T>::count, all), ...); }
        (std::make_integer_sequence<int, R - 1>());
        f(R - 1, (R - 1) * Lanes<T>::count, last);
    };
    auto sums = listed<R>([](int) { return RowSums<M, T>(Lanes<T>()); });
    each_register([&](int r, int i, auto rows) { sums[r] = RowSums<M, T>(Lanes<T>::load(y + i, rows)); });
    for (int j = 0; j < n; ++j, a += lda) {
        Factor<M, T> factor(t[j]);
        each_register([&](int r, int i, auto rows) { sums[r].add(all, load_column<T>(a + i, rows), factor); });
    }
    each_register([&](int r, int i, auto rows) { sums[r].total().store(y + i, rows); });
}

// The same for any m below R registers.
template <int R, class M, class T> ORX_INLINE void add_last_tile(int m, const M* a, int lda, int n, const T* t, T* y) {
    constexpr int above = (R - 1) * Lanes<T>::count;
    if constexpr (R > 0) {
        if (m > above) add_tile<R>(a, lda, n, t, y, m - above);
        else add_last_tile<R - 1>(m, a, lda, n, t, y);
    }
}

// y += alpha A x
template <class M, class T>
ORX_INLINE void add_product(const Dense<const M>& a, int n, T alpha, Vector<const T> x, T* y) {
    constexpr int registers = is_complex<M> ? 3 : 6, rows = registers * Lanes<T>::count, at_once = 64;
    Room<T, at_once> t;
    for (int j = 0; j < n; j += at_once) {
        int count = std::min(at_once, n - j), i = 0;
        for (int k = 0; k < count; ++k) t[k] = mul(x[j + k], alpha);
        for (; i <= a.rows - rows; i += rows)
            add_tile<registers>(a.column(j) + i, a.lda, count, t.data(), y + i, typename Lanes<T>::All());
        add_last_tile<registers>(a.rows - i, a.column(j) + i, a.lda, count, t.data(), y + i);
    }
}
template <class Storage, class T, class Elements>
ORX_INLINE void add_product(const Storage& a, int n, T alpha, Vector<const T> x, Elements y) {
    for_panels<panel_width<typename Storage::Element>>(0, n, true, [&](int j, auto width) {
        T t[width];
        for (int k = 0; k < width; ++k) t[k] = mul(x[j + k], alpha);
        add_columns(columns<width>(a, j), t, y);
    });
}

// y += alpha A' x, A conjugated if wanted.
template <class Storage, class T, class Elements>
ORX_INLINE void add_transposed_product(const Storage& a, int n, bool conjugated, T alpha, Elements x, Vector<T> y) {
    for_panels<panel_width<typename Storage::Element>>(0, n, true, [&](int j, auto width) {
        T s[width];
        dot_columns(columns<width>(a, j), conjugated, x, s);
        for (int k = 0; k < width; ++k) y[j + k] = madd(s[k], alpha, y[j + k]);
    });
}

template <class Storage, class T> ORX_INLINE void multiply(const char* trans, int n, T alpha, const Storage& a,
                                                           const T* x, int incx, T beta, T* y, int incy,
                                                           const char* routine) {
    Op op = decode_op<T>(trans);
    int m = a.rows, lenx = op == Op::plain ? n : m, leny = op == Op::plain ? m : n;
    if (m <= 0 || n <= 0 || (is_zero(alpha) && is_one(beta))) return;
    auto across = blas_vector(x, lenx, incx);
    auto down = blas_vector(y, leny, incy);
    scale(leny, beta, down);
    if (is_zero(alpha)) return;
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
    auto product = [&](auto y1, auto x2) {
        for_panels<panel_width<T>>(0, n, true, [&](int j, auto width) {
            T t[width], s[width];
            for (int k = 0; k < width; ++k) t[k] = mul(x1[j + k], alpha);
            add_and_dot_columns(columns<width>(a, j), t, y1, is_complex<T>, x2, s);
            for (int k = 0; k < width; ++k) y2[j + k] = madd(s[k], alpha, y2[j + k]);
        });
    };
    with_elements(product, Contiguous<T>(y1, m, routine), Contiguous<const T>(x2, m, routine));
}

}  // namespace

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
