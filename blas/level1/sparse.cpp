// Level 1 between a sparse vector and a dense one. The sparse vector is a list of values x and their places in y, which
// count from 1 and may repeat:
//   gthr   x = y at the places          axpyi  y = a x + y
//   gthrz  the same, then zeros there   doti   sum of x y, of conj(x) y
//   sctr   y = x at the places          roti   x = c x + s y,  y = c y - s x
// Every entry sees what the entries before it did.
#include <algorithm>

#include "blas/level1/sums.hpp"
#include "frame/export.hpp"
#include "frame/view.hpp"

namespace orx {
namespace {

// The elements of a dense vector that the list names.
template <class T> struct Places {
    T* dense;
    const int* place;

    T& operator[](int i) const { return dense[place[i] - 1]; }
};

// A register full of them from entry i on, or `live` ones.
template <class T, class N> ORX_INLINE Lanes<T> take(Places<const T> y, int i, N live) {
    return Lanes<T>::collect([=](int l) { return &y[i + l]; }, live_in<T>(live));
}

template <class T> void gather(int count, Places<const T> y, T* x) {
    for (int i = 0; i < count; ++i) x[i] = y[i];
}

template <class T> void gather_and_zero(int count, Places<T> y, T* x) {
    for (int i = 0; i < count; ++i) {
        x[i] = y[i];
        y[i] = 0;
    }
}

template <class T> void scatter(int count, const T* x, Places<T> y) {
    for (int i = 0; i < count; ++i) y[i] = x[i];
}

template <class T> void axpy(int count, T a, const T* x, Places<T> y) {
    if (is_zero(a)) return;
    for (int i = 0; i < count; ++i) y[i] += mul(x[i], a);
}

template <class R> void rotate(int count, R* x, Places<R> y, R c, R s) {
    if (c == 1 && s == 0) return;
    for (int i = 0; i < count; ++i) {
        R old = x[i];
        x[i] = fma(c, old, s * y[i]);
        y[i] = fma(-old, s, c * y[i]);
    }
}

template <class R> R dot(int count, Vector<const R> x, Places<const R> y) {
    constexpr int sums = std::is_same_v<R, float> ? 2 : 4;
    return sum(add_up_first<Lanes<R>, sums>(
        count, [=](auto& sum, int i, auto live) { return fma(take(y, i, live), take<Lanes<R>>(x, i, live), sum); }));
}

template <bool Conj, class T> T complex_dot(int count, Vector<const T> x, Places<const T> y) {
    auto term = [](const auto& x, const auto& y) { return Conj ? mul(y, conj(x)) : mul(x, y); };
    int in_lanes = sizeof(T) == 8 ? count : count / 8 * 8;  // the rest of a double one is added entry by entry
    T result = sum(add_up_first<Lanes<T>, 1>(in_lanes, [=](auto& sum, int i, auto live) {
        return sum + term(take<Lanes<T>>(x, i, live), take(y, i, live));
    }));
    for (int i = std::max(in_lanes, 0); i < count; ++i) result += term(x[i], y[i]);
    return result;
}

}  // namespace

#define EXPORT(p, T)                                                                                           \
    ORX_EXPORT void orx_blas_avx512_##p##gthr(const int* nz, const T* y, T* x, const int* indx) {              \
        gather<T>(*nz, {y, indx}, x);                                                                          \
    }                                                                                                          \
    ORX_EXPORT void orx_blas_avx512_##p##gthrz(const int* nz, T* y, T* x, const int* indx) {                   \
        gather_and_zero<T>(*nz, {y, indx}, x);                                                                 \
    }                                                                                                          \
    ORX_EXPORT void orx_blas_avx512_##p##sctr(const int* nz, const T* x, const int* indx, T* y) {              \
        scatter<T>(*nz, x, {y, indx});                                                                         \
    }                                                                                                          \
    ORX_EXPORT void orx_blas_avx512_##p##axpyi(const int* nz, const T* a, const T* x, const int* indx, T* y) { \
        axpy<T>(*nz, *a, x, {y, indx});                                                                        \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, R)                                                                                                \
    ORX_EXPORT R orx_blas_avx512_##p##doti(const int* nz, const R* x, const int* indx, const R* y) {                \
        return dot<R>(*nz, {x, 1}, {y, indx});                                                                      \
    }                                                                                                               \
    ORX_EXPORT void orx_blas_avx512_##p##roti(const int* nz, R* x, const int* indx, R* y, const R* c, const R* s) { \
        rotate<R>(*nz, x, {y, indx}, *c, *s);                                                                       \
    }
FOR_EACH_REAL(EXPORT)
#undef EXPORT

#define DOT(name, T, Conj)                                                                                    \
    ORX_EXPORT T* orx_blas_avx512_##name(T* result, const int* nz, const T* x, const int* indx, const T* y) { \
        *result = complex_dot<Conj, T>(*nz, {x, 1}, {y, indx});                                               \
        return result;                                                                                        \
    }
#define EXPORT(p, T) DOT(p##dotci, T, true) DOT(p##dotui, T, false)
FOR_EACH_COMPLEX(EXPORT)
#undef EXPORT

}  // namespace orx
