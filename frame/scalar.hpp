// The four element types and the exact arithmetic on single elements.
//
// Precision letters follow BLAS: s float, d double, c and z the complex numbers of both. FOR_EACH_TYPE(X) writes
// X(letter, type) for each, which is how one template becomes the exports of every precision.
#pragma once

#include <complex>
#include <type_traits>

namespace orx {

#define FOR_EACH_REAL(X) X(s, float) X(d, double)
#define FOR_EACH_COMPLEX(X) X(c, std::complex<float>) X(z, std::complex<double>)
#define FOR_EACH_TYPE(X) \
    FOR_EACH_REAL(X)     \
    FOR_EACH_COMPLEX(X)

template <class T> struct real_part_type { using type = T; };
template <class R> struct real_part_type<std::complex<R>> { using type = R; };
template <class T> using real_of = typename real_part_type<std::remove_cv_t<T>>::type;
template <class T> inline constexpr bool is_complex = !std::is_same_v<std::remove_cv_t<T>, real_of<T>>;

// Exact tests: -0 is zero, a NaN is neither, a complex one is (1, 0) or (1, -0).
template <class T> constexpr bool is_zero(const T& a) { return a == T(0); }
template <class T> constexpr bool is_one(const T& a) { return a == T(1); }

template <class T> constexpr T conj(const T& a) {
    if constexpr (is_complex<T>) return {a.real(), -a.imag()};
    else return a;
}

// a * b + c with one rounding.
inline float fma(float a, float b, float c) { return __builtin_fmaf(a, b, c); }
inline double fma(double a, double b, double c) { return __builtin_fma(a, b, c); }

// For complex numbers each part takes its two products one after the other, the one with a's own part first.
template <class R> std::complex<R> fma(const std::complex<R>& a, const std::complex<R>& b, const std::complex<R>& c) {
    return {fma(-b.imag(), a.imag(), fma(a.real(), b.real(), c.real())),
            fma(a.real(), b.imag(), fma(a.imag(), b.real(), c.imag()))};
}

// u * v. Of a complex product the terms with v's real part and u's real part are fused last:
// (fma(ur, vr, -(ui vi)), fma(ur, vi, ui vr)), so the order of the factors decides one rounding.
// Never operator* of std::complex: it calls a slow routine that mends infinities.
template <class T> T mul(const T& u, const T& v) {
    if constexpr (is_complex<T>)
        return {fma(u.real(), v.real(), -(u.imag() * v.imag())), fma(u.real(), v.imag(), u.imag() * v.real())};
    else return u * v;
}

// y + a * t as every kernel accumulates: one rounding for reals, the rounded product added for complex numbers.
template <class T> T madd(const T& a, const T& t, const T& y) {
    if constexpr (is_complex<T>) return y + mul(a, t);
    else return fma(a, t, y);
}

// a * b + c as if the parts of a complex number were numbers of their own.
template <class T> T fma_by_parts(const T& a, const T& b, const T& c) {
    if constexpr (is_complex<T>) return {fma(a.real(), b.real(), c.real()), fma(a.imag(), b.imag(), c.imag())};
    else return fma(a, b, c);
}

// An option is the first letter of a text, in either case.
inline bool option_is(const char* option, char letter) { return (*option | 32) == (letter | 32); }

// How a matrix takes part: as it is, transposed, or transposed and conjugated.
enum class Op { plain, transposed, conjugated };

// "N" is plain and "T" transposed; any other letter conjugates too, which on real data is the same.
template <class T> Op decode_op(const char* option) {
    if (option_is(option, 'N')) return Op::plain;
    return option_is(option, 'T') || !is_complex<T> ? Op::transposed : Op::conjugated;
}

}  // namespace orx
