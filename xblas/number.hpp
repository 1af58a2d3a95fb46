// The numbers in which extended-precision products are summed: reals W, double-doubles of them, and complex numbers of
// either. W is float, double or a vector of them, whose lanes then work side by side on as many sums.
//
// product<N>(u, v) and add_product(t, u, v) are all that a sum needs. Their order of operations is fixed for each N, so
// results do not depend on how many sums are under way.
#pragma once

#include "frame/scalar.hpp"
#include "frame/vector.hpp"

namespace orx {

// The exact sum of two reals, the first of which is that sum rounded: twice the digits of W.
template <class W> struct dd {
    W hi, lo;

    friend ORX_INLINE dd operator-(const dd& a) { return {-a.hi, -a.lo}; }
};

// Sum and product without any error, as long as nothing overflows.
template <class W> ORX_INLINE dd<W> two_sum(const W& a, const W& b) {
    W sum = a + b, taken = sum - a;
    return {sum, (b - taken) + (a - (sum - taken))};
}
template <class W> ORX_INLINE dd<W> two_prod(const W& a, const W& b) {
    W product = a * b;
    return {product, fma(a, b, -product)};
}

// The same sum where a is known to be the larger one.
template <class W> ORX_INLINE dd<W> renormalised(const W& a, const W& b) {
    W sum = a + b;
    return {sum, b - (sum - a)};
}

template <class W> ORX_INLINE dd<W> operator+(const dd<W>& a, const dd<W>& b) {
    auto high = two_sum(a.hi, b.hi), low = two_sum(a.lo, b.lo);
    auto sum = renormalised<W>(high.hi, high.lo + low.hi);
    return renormalised<W>(sum.hi, low.lo + sum.lo);
}

template <class W> ORX_INLINE dd<W> operator*(const dd<W>& a, const W& b) {
    auto high = two_prod(a.hi, b);
    auto sum = renormalised<W>(high.hi, a.lo * b);
    return renormalised<W>(sum.hi, sum.lo + high.lo);
}

template <class N> struct Complex {
    N re, im;

    friend ORX_INLINE Complex operator+(const Complex& a, const Complex& b) { return {a.re + b.re, a.im + b.im}; }
};

template <class N> inline constexpr bool is_dd = false;
template <class W> inline constexpr bool is_dd<dd<W>> = true;
template <class N> inline constexpr bool is_pair = false;
template <class N> inline constexpr bool is_pair<Complex<N>> = true;

template <class N, class U, class V> ORX_INLINE N add_product(const N& t, const U& u, const V& v);

// u * v. Of complex factors the first one leads: its real part takes part in the products that are rounded last.
template <class N, class U, class V> ORX_INLINE N product(const U& u, const V& v) {
    if constexpr (is_pair<N>) {
        using Part = decltype(N::re);
        return {add_product<Part>(-product<Part>(u.im, v.im), u.re, v.re),
                add_product<Part>(product<Part>(u.im, v.re), u.re, v.im)};
    } else if constexpr (is_dd<N> && !is_dd<U>) return two_prod(u, v);
    else return u * v;
}

// t + u * v.
template <class N, class U, class V> ORX_INLINE N add_product(const N& t, const U& u, const V& v) {
    if constexpr (is_dd<N> || is_pair<N>) return t + product<N>(u, v);
    else return fma(u, v, t);
}

// The number in one lane, and the number whose lanes are number(0), number(1) ...
template <class N> ORX_INLINE auto number_in(const N& a, int i) {
    if constexpr (is_pair<N>) return Complex{number_in(a.re, i), number_in(a.im, i)};
    else if constexpr (is_dd<N>) return dd{a.hi[i], a.lo[i]};
    else return a[i];
}
template <class N, class Number> ORX_INLINE N numbers_from(Number number) {
    if constexpr (is_pair<N>) {
        using Part = decltype(N::re);
        return {numbers_from<Part>([=](int i) { return number(i).re; }),
                numbers_from<Part>([=](int i) { return number(i).im; })};
    } else if constexpr (is_dd<N>) {
        using Part = decltype(N::hi);
        return {each_lane<Part>([=](int i) { return number(i).hi; }),
                each_lane<Part>([=](int i) { return number(i).lo; })};
    } else return each_lane<N>(number);
}

}  // namespace orx
