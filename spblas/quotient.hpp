// Division by diagonal elements. Real numbers divide as the processor does. Complex ones have two forms, which differ
// for zero and infinite divisors:
//   quotient                   in a wider format: no overflow on the way, but a zero divisor gives NaN
//   scaled_complex_quotient    in the format of the elements: zero and infinite divisors give infinities and zeros
// For real elements both are the true division.
#pragma once

#include <cmath>

#include "frame/lanes.hpp"

namespace orx::spblas {

template <class T> T quotient(const T& u, const T& w) {
    if constexpr (is_complex<T>) {
        using R = real_of<T>;
        using Wide = std::conditional_t<std::is_same_v<R, float>, double, long double>;
        Wide ur = u.real(), ui = u.imag(), wr = w.real(), wi = w.imag(), size = wr * wr + wi * wi;
        return {R((ur * wr + ui * wi) / size), R((ui * wr - ur * wi) / size)};
    } else return u / w;
}

// What an infinite or zero operand leaves when the quotient came out as NaN in both parts.
template <class R>
std::complex<R> recovered_quotient(const std::complex<R>& u, const std::complex<R>& w, const std::complex<R>& nan) {
    constexpr R infinity = __builtin_inf(), one = 1;
    R ur = u.real(), ui = u.imag(), wr = w.real(), wi = w.imag();
    auto infinite = [](const std::complex<R>& a) { return std::isinf(a.real()) || std::isinf(a.imag()); };
    auto finite = [](const std::complex<R>& a) { return std::isfinite(a.real()) && std::isfinite(a.imag()); };
    if (wr == 0 && wi == 0 && !(std::isnan(ur) && std::isnan(ui))) {
        R zero_divided = std::copysign(infinity, wr);
        return {zero_divided * ur, zero_divided * ui};
    }
    if (infinite(u) && finite(w)) {
        R sr = std::copysign(one, ur), si = std::copysign(one, ui);
        return {infinity * (sr * wr + si * wi), infinity * (si * wr - sr * wi)};
    }
    if (infinite(w) && finite(u)) return {0, 0};
    return nan;
}

// Whole registers divide; what comes out as NaN in both parts is still to be recovered.
template <class T> ORX_INLINE Lanes<T> scaled_complex_quotients(const Lanes<T>& u, const Lanes<T>& w) {
    using V = typename Lanes<T>::Reals;
    const V exponents = exponent(w.reals), others = swap_pairs(exponents);
    const V larger = exponents > others ? exponents : others, shift = larger - larger == 0 ? -larger : V{};
    const V v = scale_by_power(w.reals, shift), re = even_of_pairs(v), im = odd_of_pairs(v);
    // The cross products are compensated, so that a part in which they cancel keeps its digits.
    const V turned = swap_pairs(u.reals), across = turned * im, lost = fma(turned, im, -across);
    const V product = fma_alternating(u.reals, re, -across) + conj(Lanes<T>(lost)).reals;
    return scale_by_power(product / (re * re + im * im), shift);
}

template <class T> T scaled_complex_quotient(const T& u, const T& w) {
    if constexpr (is_complex<T>) {
        T result;
        scaled_complex_quotients(Lanes<T>::load(&u, 1), Lanes<T>::load(&w, 1)).store(&result, 1);
        bool lost = std::isnan(result.real()) && std::isnan(result.imag());
        return lost ? recovered_quotient(u, w, result) : result;
    } else return u / w;
}

// x[i] = x[i] / d[i], or / conj(d[i])
template <class T> void divide_each(int n, T* x, const T* d, bool conjugated) {
    for_lanes<T>(n, [=](int i, auto live) {
        const auto a = Lanes<T>::load(x + i, live);
        auto by = Lanes<T>::load(d + i, live);
        if constexpr (is_complex<T>) {
            if (conjugated) by = conj(by);
            const auto result = scaled_complex_quotients(a, by);
            if (!mask_of(result.reals != result.reals)) return result.store(x + i, live);
            for (int k = i; k < i + live; ++k) x[k] = scaled_complex_quotient(x[k], conjugated ? conj(d[k]) : d[k]);
        } else Lanes<T>(a.reals / by.reals).store(x + i, live);
    });
}

enum class Division { widened, scaled };

// Divides many elements by one. Complex division is slow, so a single one makes a factor for all of them, the inverse;
// what it leaves without a number, and everything when it is out of range, is divided properly.
template <class T> class Divisor {
  public:
    Divisor(const T& d, Division form) : d_(d), form_(form) {
        if constexpr (is_complex<T>) *this = Divisor(d, form, divide(T(1)));
    }
    Divisor(const T& d, Division form, const T& inverse) : d_(d), inverse_(inverse), form_(form) {
        if constexpr (is_complex<T>)
            in_range_ = std::isnormal(std::fmax(std::abs(inverse.real()), std::abs(inverse.imag())));
    }
    T into(const T& a) const {
        if constexpr (is_complex<T>) {
            const T product = mul(a, inverse_);
            return in_range_ && !std::isnan(product.real()) && !std::isnan(product.imag()) ? product : divide(a);
        } else return a / d_;
    }
    void into(T* row, int n) const {
        for_lanes<T>(n, [=, this](int j, auto live) {
            const auto a = Lanes<T>::load(row + j, live);
            if constexpr (is_complex<T>) {
                const auto product = mul(a, Lanes<T>(inverse_));
                if (in_range_ && !mask_of(product.reals != product.reals)) return product.store(row + j, live);
                for (int k = j; k < j + live; ++k) row[k] = divide(row[k]);
            } else Lanes<T>(a.reals / Lanes<T>(d_).reals).store(row + j, live);
        });
    }

  private:
    T divide(const T& a) const { return form_ == Division::scaled ? scaled_complex_quotient(a, d_) : quotient(a, d_); }

    T d_, inverse_{};
    Division form_;
    bool in_range_ = true;
};

}  // namespace orx::spblas
