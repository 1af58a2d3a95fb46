// Updates of a matrix by one or two products of vectors:
//   ger, gerc, geru            A = alpha x y' + A, with any A
//   syr, her, spr, hpr         A = alpha x x' + A, one triangle of it, dense or packed
//   syr2, her2, spr2, hpr2     A = alpha x y' + conj(alpha) y x' + A
// Each column receives multiples of whole vectors. One whose factors are zero is left alone, so a NaN or an infinity in
// the vectors does not reach it.
#include "blas/contiguous.hpp"
#include "blas/level2/panel.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

// Rows from <= i < to of column += sum of v[k] t[k]
template <class T, size_t N>
ORX_INLINE void add_multiples(const std::array<const T*, N>& v, int from, int to, const T (&t)[N], T* column) {
    Panel<const T, N> vectors;
    std::copy(v.begin(), v.end(), vectors.column);
    vectors.spans[0] = {from, to};
    add_columns(vectors, t, column);
}
template <class T, size_t N>
void add_multiples(const std::array<Vector<const T>, N>& v, int from, int to, const T (&t)[N], T* column) {
    for (size_t k = 0; k < N; ++k)
        for (int i = from; i < to; ++i) column[i] = madd(v[k][i], t[k], column[i]);
}

template <class T> ORX_INLINE void update(int n, T alpha, Vector<const T> x, Vector<const T> y, bool conjugated,
                                          const Dense<T>& a, const char* routine) {
    if (a.rows <= 0 || n <= 0 || is_zero(alpha)) return;
    auto columns = [&](auto x) {
        for (int j = 0; j < n; ++j) {
            if (is_zero(y[j])) continue;
            T t[] = {mul(conjugated ? conj(y[j]) : y[j], alpha)};
            add_multiples(std::array{x}, 0, a.rows, t, a.column(j));
        }
    };
    with_elements(columns, Contiguous<const T>(x, a.rows, routine));
}

// n columns of one triangle, each with so many rows outside the square where they cross the diagonal. These rows lie
// above or below it, and the vectors reach over all of them. The diagonal of a Hermitian matrix becomes real, also
// where nothing is added.
template <class Storage, class T, class... Vectors>
ORX_INLINE void update_triangle(bool upper, int n, int outside, T alpha, const Storage& a, const char* routine,
                                Vectors... vectors) {
    constexpr int rank = sizeof...(Vectors);
    if (n <= 0 || is_zero(alpha)) return;
    auto columns = [&](auto... elements) {
        std::array v{elements...};
        for (int j = 0; j < n; ++j) {
            int diagonal = upper ? outside + j : j;
            T* column = a.column(j);
            T t[rank], own[rank];
            bool active = false;
            for (int k = 0; k < rank; ++k) {
                own[k] = v[k][diagonal];
                active |= !is_zero(own[k]);
            }
            if constexpr (rank == 1) t[0] = mul(conj(own[0]), alpha);
            else {
                t[0] = mul(conj(own[1]), alpha);
                t[1] = conj(mul(own[0], alpha));
            }
            if (active) {
                add_multiples(v, upper ? 0 : diagonal + 1, upper ? diagonal : n + outside, t, column);
                for (int k = 0; k < rank; ++k) column[diagonal] = madd(own[k], t[k], column[diagonal]);
            }
            if constexpr (is_complex<T>) column[diagonal] = column[diagonal].real();
        }
    };
    with_elements(columns, Contiguous<const T>(vectors, n + outside, routine)...);
}

}  // namespace

#define GENERAL(name, routine, T, conjugated)                                                                       \
    ORX_EXPORT void orx_blas_avx512_##name(const int* m, const int* n, const T* alpha, const T* x, const int* incx, \
                                           const T* y, const int* incy, T* a, const int* lda) {                     \
        update<T>(*n, *alpha, blas_vector(x, *m, *incx), blas_vector(y, *n, *incy), conjugated, {a, *m, *lda},      \
                  routine);                                                                                         \
    }
GENERAL(xsger, "SGER", float, false)
GENERAL(xdger, "DGER", double, false)
GENERAL(xcgerc, "CGERC", std::complex<float>, true)
GENERAL(xcgeru, "CGERU", std::complex<float>, false)
GENERAL(xzgerc, "ZGERC", std::complex<double>, true)
GENERAL(xzgeru, "ZGERU", std::complex<double>, false)

// For one vector, alpha is real.
#define DENSE(name1, name2, routine1, routine2, T)                                                                \
    ORX_EXPORT void orx_blas_avx512_##name1(const char* uplo, const int* n, const real_of<T>* alpha, const T* x,  \
                                            const int* incx, T* a, const int* lda) {                              \
        update_triangle(option_is(uplo, 'U'), *n, 0, T(*alpha), Dense<T>{a, *n, *lda}, routine1,                  \
                        blas_vector(x, *n, *incx));                                                               \
    }                                                                                                             \
    ORX_EXPORT void orx_blas_avx512_##name2(const char* uplo, const int* n, const T* alpha, const T* x,           \
                                            const int* incx, const T* y, const int* incy, T* a, const int* lda) { \
        update_triangle(option_is(uplo, 'U'), *n, 0, *alpha, Dense<T>{a, *n, *lda}, routine2,                     \
                        blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));                                    \
    }
DENSE(xssyr, xssyr2, "SSYR", "SSYR2", float)
DENSE(xdsyr, xdsyr2, "DSYR", "DSYR2", double)
DENSE(cher, cher2, "CHER", "CHER2", std::complex<float>)
DENSE(zher, zher2, "ZHER", "ZHER2", std::complex<double>)

#define PACKED(name1, name2, routine1, routine2, T)                                                              \
    ORX_EXPORT void orx_blas_avx512_##name1(const char* uplo, const int* n, const real_of<T>* alpha, const T* x, \
                                            const int* incx, T* ap) {                                            \
        bool upper = option_is(uplo, 'U');                                                                       \
        update_triangle(upper, *n, 0, T(*alpha), Packed<T>{ap, *n, upper}, routine1, blas_vector(x, *n, *incx)); \
    }                                                                                                            \
    ORX_EXPORT void orx_blas_avx512_##name2(const char* uplo, const int* n, const T* alpha, const T* x,          \
                                            const int* incx, const T* y, const int* incy, T* ap) {               \
        bool upper = option_is(uplo, 'U');                                                                       \
        update_triangle(upper, *n, 0, *alpha, Packed<T>{ap, *n, upper}, routine2, blas_vector(x, *n, *incx),     \
                        blas_vector(y, *n, *incy));                                                              \
    }
PACKED(sspr, sspr2, "SSPR", "SSPR2", float)
PACKED(dspr, dspr2, "DSPR", "DSPR2", double)
PACKED(chpr, chpr2, "CHPR", "CHPR2", std::complex<float>)
PACKED(zhpr, zhpr2, "ZHPR", "ZHPR2", std::complex<double>)

// One thread's share: n columns, and how many rows lie outside their square.
#define SLICE(name1, name2, routine1, routine2, T)                                                              \
    ORX_EXPORT void orx_blas_avx512_##name1(const char* uplo, const int* n, const T* alpha, const T* x,         \
                                            const int* incx, T* a, const int* lda, const int* outer) {          \
        update_triangle(option_is(uplo, 'U'), *n, *outer, *alpha, Dense<T>{a, *n + *outer, *lda}, routine1,     \
                        blas_vector(x, *n + *outer, *incx));                                                    \
    }                                                                                                           \
    ORX_EXPORT void orx_blas_avx512_##name2(const char* uplo, const int* n, const T* alpha, const T* x,         \
                                            const int* incx, const T* y, const int* incy, T* a, const int* lda, \
                                            const int* outer) {                                                 \
        update_triangle(option_is(uplo, 'U'), *n, *outer, *alpha, Dense<T>{a, *n + *outer, *lda}, routine2,     \
                        blas_vector(x, *n + *outer, *incx), blas_vector(y, *n + *outer, *incy));                \
    }
SLICE(xssyr_in_thread, xssyr2_in_thread, "SSYR", "SSYR2", float)
SLICE(xdsyr_in_thread, xdsyr2_in_thread, "DSYR", "DSYR2", double)

}  // namespace orx
