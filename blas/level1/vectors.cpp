// Level-1 updates of whole vectors:
//   axpy   y = alpha x + y
//   axpby  y = alpha x + beta y
// Unit strides run in vectors; any other stride, zero included, element by element in order.
#include <cstdint>

#include "frame/export.hpp"
#include "frame/lanes.hpp"
#include "frame/view.hpp"

namespace orx {
namespace {

// y[k] = f(x[k], y[k], scalars...), where f takes single elements as well as whole registers.
template <class T, class F, class... Scalars>
ORX_INLINE void update_in_lanes(int n, const T* x, T* y, F f, Scalars... scalars) {
    for_lanes<T>(n, [=](int k, auto live) {
        f(Lanes<T>::load(x + k, live), Lanes<T>::load(y + k, live), scalars...).store(y + k, live);
    });
}

template <class T, class F, class... Scalars>
ORX_INLINE void update(int n, Vector<const T> x, Vector<T> y, F f, Scalars... scalars) {
    if (x.step == 1 && y.step == 1) update_in_lanes(n, x.data, y.data, f, Lanes<T>(scalars)...);
    else
        for (int k = 0; k < n; ++k) y[k] = f(x[k], y[k], scalars...);
}

template <class T> void axpy(int n, T alpha, Vector<const T> x, Vector<T> y) {
    if (n <= 0 || is_zero(alpha)) return;
    auto sum = [](auto x, auto y, auto alpha) { return madd(x, alpha, y); };
    update(n, x, y, sum, alpha);
}

template <class T, class Element> Element weighted_sum(Element alpha, Element x, Element beta, Element y) {
    if constexpr (is_complex<T>) return fma(y, beta, mul(x, alpha));
    else return fma(alpha, x, mul(beta, y));
}

// Whether writing n elements of y leaves count elements of x as they are.
template <class T> bool apart(const T* y, int n, const T* x, int count) {
    auto from = uintptr_t(y), other = uintptr_t(x);
    return other - from >= n * sizeof(T) && from - other >= count * sizeof(T);
}

// Callers may let x, y and the scalars overlap; the result is that of the plain loop, which reads the scalars again for
// each element.
template <class T> void axpby(int n, const T& alpha, Vector<const T> x, const T& beta, Vector<T> y) {
    if (n <= 0 || (is_zero(alpha) && is_one(beta))) return;
    bool in_vectors = x.step == 1 && y.step == 1 && apart(y.data, n, x.data, n) && apart(y.data, n, &alpha, 1) &&
                      apart(y.data, n, &beta, 1);
    auto product = [](auto x, auto, auto alpha) { return mul(x, alpha); };
    auto sum = [](auto x, auto y, auto alpha, auto beta) { return weighted_sum<T>(alpha, x, beta, y); };
    if (!in_vectors)
        for (int k = 0; k < n; ++k) y[k] = is_zero(beta) ? product(x[k], y[k], alpha) : sum(x[k], y[k], alpha, beta);
    else if (is_zero(beta)) update(n, x, y, product, alpha);
    else update(n, x, y, sum, alpha, beta);
}

}  // namespace

#define EXPORT(p, T)                                                                                            \
    ORX_EXPORT void orx_blas_avx512_x##p##axpy(const int* n, const T* alpha, const T* x, const int* incx, T* y, \
                                               const int* incy) {                                               \
        axpy<T>(*n, *alpha, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));                              \
    }                                                                                                           \
    ORX_EXPORT void orx_blas_avx512_x##p##axpby(const int* n, const T* alpha, const T* x, const int* incx,      \
                                                const T* beta, T* y, const int* incy) {                         \
        axpby<T>(*n, *alpha, blas_vector(x, *n, *incx), *beta, blas_vector(y, *n, *incy));                      \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx
