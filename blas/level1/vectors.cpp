// Level-1 updates of whole vectors:
//   axpy   y = alpha x + y             copy   y = x
//   axpby  y = alpha x + beta y        swap   x and y change places
//   scal   x = alpha x
//   rot    x = c x + s y,  y = c y - conj(s) x
//   rotm   x = h11 x + h12 y,  y = h21 x + h22 y
// Unit strides run in vectors; any other stride, zero included, element by element in order.
#include <cstdlib>

#include "frame/export.hpp"
#include "frame/lanes.hpp"
#include "frame/view.hpp"

namespace orx {
namespace {

// Calls change(x[k], y[k], scalars...) for every k. It gets references to single elements or to whole registers. Both
// ways are functions of their own: together they would need a frame, which short vectors notice.
template <class X, class T, class F, class... Scalars>
__attribute__((noinline)) void update_in_lanes(int n, X* x, T* y, F change, Scalars... single) {
    auto some = [&, ... scalars = Lanes<T>(single)](int k, auto live) {
        auto a = Lanes<T>::load(x + k, live), b = Lanes<T>::load(y + k, live);
        change(a, b, scalars...);
        if constexpr (!std::is_const_v<X>) a.store(x + k, live);
        b.store(y + k, live);
    };
    if (int before = before_next_line(n, y)) {
        some(0, before);
        n -= before, x += before, y += before;
    }
    for_stored_lanes<T>(n, some);
}

template <class X, class T, class F, class... Scalars>
__attribute__((noinline)) void update_one_by_one(int n, Vector<X> x, Vector<T> y, F change, Scalars... scalars) {
    for (int k = 0; k < n; ++k) change(x[k], y[k], scalars...);
}

template <class X, class T, class F, class... Scalars>
ORX_INLINE void update(int n, Vector<X> x, Vector<T> y, F change, Scalars... scalars) {
    if (n <= 0) return;
    if (x.step == 1 && y.step == 1) update_in_lanes(n, x.data, y.data, change, scalars...);
    else update_one_by_one(n, x, y, change, scalars...);
}

template <class T> void axpy(int n, T alpha, Vector<const T> x, Vector<T> y) {
    if (is_zero(alpha)) return;
    auto sum = [](auto& x, auto& y, auto& alpha) { y = madd(x, alpha, y); };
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
    if (is_zero(alpha) && is_one(beta)) return;
    bool in_vectors = x.step == 1 && y.step == 1 && apart(y.data, n, x.data, n) && apart(y.data, n, &alpha, 1) &&
                      apart(y.data, n, &beta, 1);
    auto product = [](auto& x, auto& y, auto& alpha) { y = mul(x, alpha); };
    auto sum = [](auto& x, auto& y, auto& alpha, auto& beta) { y = weighted_sum<T>(alpha, x, beta, y); };
    if (!in_vectors)
        for (int k = 0; k < n; ++k)
            if (is_zero(beta)) product(x[k], y[k], alpha);
            else sum(x[k], y[k], alpha, beta);
    else if (is_zero(beta)) update(n, x, y, product, alpha);
    else update(n, x, y, sum, alpha, beta);
}

template <class T> void copy(int n, Vector<const T> x, Vector<T> y) {
    update(n, x, y, [](auto& x, auto& y) { y = x; });
}

template <class T> void swap(int n, Vector<T> x, Vector<T> y) {
    update(n, x, y, [](auto& x, auto& y) {
        auto old = x;
        x = y;
        y = old;
    });
}

template <class T> void scale(int n, T alpha, Vector<T> x) {
    auto product = [](auto& x, auto& y, auto& alpha) { y = mul(x, alpha); };
    update(n, Vector<const T>(x), x, product, alpha);
}

// param holds a flag, then h11, h21, h12, h22. The flag tells which of them are 1 or -1 and not to be read.
template <class R> void rotm(int n, Vector<R> x, Vector<R> y, const R* param) {
    R flag = param[0];
    auto full = [](auto& x, auto& y, auto& h11, auto& h21, auto& h12, auto& h22) {
        auto old = x;
        x = fma(h12, y, mul(h11, x));
        y = fma(h22, y, mul(h21, old));
    };
    auto unit_diagonal = [](auto& x, auto& y, auto& h21, auto& h12) {
        auto old = x;
        x = fma(h12, y, x);
        y = fma(h21, old, y);
    };
    auto unit_corners = [](auto& x, auto& y, auto& h11, auto& h22) {
        auto old = x;
        x = fma(h11, x, y);
        y = fma(h22, y, -old);
    };
    if (flag == -2) return;
    if (flag < 0) update(n, x, y, full, param[1], param[2], param[3], param[4]);
    else if (flag == 0) update(n, x, y, unit_diagonal, param[2], param[3]);
    else update(n, x, y, unit_corners, param[1], param[4]);
}

template <class R> void rotate(int n, Vector<R> x, Vector<R> y, R c, R s) {
    const R matrix[] = {-1, c, -s, s, c};
    rotm(n, x, y, matrix);
}

template <class R>
void rotate(int n, Vector<std::complex<R>> x, Vector<std::complex<R>> y, R c, const std::complex<R>& s) {
    auto turn = [](auto& x, auto& y, auto& c, auto& s) {
        auto t = mul(x, conj(s));
        x = fma_by_parts(c, x, mul(y, s));
        y = fma_by_parts(c, y, -t);
    };
    update(n, x, y, turn, std::complex<R>(c, c), s);
}

// Real scalars treat both parts of a complex number alike: apply(n, reals...) gets vectors of them.
template <class Apply, class... Vectors> void by_parts(int n, Apply apply, Vectors... x) {
    if ((... && (x.step == 1))) apply(2 * n, Vector{parts_of(x, 0).data, 1}...);
    else
        for (int which : {0, 1}) apply(n, parts_of(x, which)...);
}

template <class R> void scale(int n, R alpha, Vector<std::complex<R>> x) {
    auto scale_reals = [=](int n, auto x) { scale(n, alpha, x); };
    by_parts(n, scale_reals, x);
}

template <class R> void rotate(int n, Vector<std::complex<R>> x, Vector<std::complex<R>> y, R c, R s) {
    auto rotate_reals = [=](int n, auto x, auto y) { rotate(n, x, y, c, s); };
    by_parts(n, rotate_reals, x, y);
}

}  // namespace

#define EXPORT(p, T)                                                                                               \
    ORX_EXPORT void orx_blas_avx512_x##p##axpy(const int* n, const T* alpha, const T* x, const int* incx, T* y,    \
                                               const int* incy) {                                                  \
        axpy<T>(*n, *alpha, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));                                 \
    }                                                                                                              \
    ORX_EXPORT void orx_blas_avx512_x##p##axpby(const int* n, const T* alpha, const T* x, const int* incx,         \
                                                const T* beta, T* y, const int* incy) {                            \
        axpby<T>(*n, *alpha, blas_vector(x, *n, *incx), *beta, blas_vector(y, *n, *incy));                         \
    }                                                                                                              \
    ORX_EXPORT void orx_blas_avx512_x##p##copy(const int* n, const T* x, const int* incx, T* y, const int* incy) { \
        copy<T>(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));                                         \
    }                                                                                                              \
    ORX_EXPORT void orx_blas_avx512_x##p##swap(const int* n, T* x, const int* incx, T* y, const int* incy) {       \
        swap(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));                                            \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

// Vectors of every type with scalars of the same, and complex ones with real scalars.
#define FOR_EACH_SCALAR(X)                           \
    X(s, float, float)                               \
    X(d, double, double)                             \
    X(c, std::complex<float>, std::complex<float>)   \
    X(z, std::complex<double>, std::complex<double>) \
    X(cs, std::complex<float>, float)                \
    X(zd, std::complex<double>, double)

// The order of the elements does not matter here, so a negative increment need not start at the far end.
#define EXPORT(name, T, S)                                                                               \
    ORX_EXPORT void orx_blas_avx512_x##name##scal(const int* n, const S* alpha, T* x, const int* incx) { \
        scale(*n, *alpha, Vector<T>{x, std::abs(*incx)});                                                \
    }
FOR_EACH_SCALAR(EXPORT)
#undef EXPORT

#define EXPORT(name, T, S)                                                                                   \
    ORX_EXPORT void orx_blas_avx512_x##name##rot(const int* n, T* x, const int* incx, T* y, const int* incy, \
                                                 const real_of<T>* c, const S* s) {                          \
        rotate(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy), *c, *s);                            \
    }
FOR_EACH_SCALAR(EXPORT)
#undef EXPORT

#define EXPORT(p, R)                                                                                       \
    ORX_EXPORT void orx_blas_avx512_x##p##rotm(const int* n, R* x, const int* incx, R* y, const int* incy, \
                                               const R* param) {                                           \
        rotm(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy), param);                             \
    }
FOR_EACH_REAL(EXPORT)
#undef EXPORT

}  // namespace orx
