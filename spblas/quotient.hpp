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

template <class T> T scaled_complex_quotient(const T& u, const T& w) {
    if constexpr (is_complex<T>) {
        using R = real_of<T>;
        R exponent = std::fmax(std::logb(w.real()), std::logb(w.imag()));
        int shift = std::isfinite(exponent) ? -int(exponent) : 0;
        R ur = u.real(), ui = u.imag(), wr = std::scalbn(w.real(), shift), wi = std::scalbn(w.imag(), shift);
        R size = wr * wr + wi * wi;
        // The cross products are compensated, so that a part in which they cancel keeps its digits.
        R across = ui * wi, back = ur * wi;
        R re = fma(ur, wr, across) + fma(ui, wi, -across), im = fma(ui, wr, -back) - fma(ur, wi, -back);
        T result(std::scalbn(re / size, shift), std::scalbn(im / size, shift));
        bool lost = std::isnan(result.real()) && std::isnan(result.imag());
        return lost ? recovered_quotient(u, w, result) : result;
    } else return u / w;
}

enum class Division { widened, scaled };

// Divides many elements by one. Complex division is slow, so a single one makes a factor for all of them; what it
// leaves without a number, and everything when it is out of range, is divided properly.
template <class T> class Divisor {
  public:
    Divisor(const T& d, Division form) : d_(d), form_(form) {
        if constexpr (is_complex<T>) {
            factor_ = divide(T(1));
            in_range_ = std::isnormal(std::fmax(std::abs(factor_.real()), std::abs(factor_.imag())));
        }
    }
    T into(const T& a) const {
        if constexpr (is_complex<T>) {
            const T product = mul(a, factor_);
            return in_range_ && !std::isnan(product.real()) && !std::isnan(product.imag()) ? product : divide(a);
        } else return a / d_;
    }
    void into(T* row, int n) const {
        for_lanes<T>(n, [=, this](int j, auto live) {
            const auto a = Lanes<T>::load(row + j, live);
            if constexpr (is_complex<T>) {
                const auto product = mul(a, Lanes<T>(factor_));
                if (in_range_ && !mask_of(product.reals != product.reals)) return product.store(row + j, live);
                for (int k = j; k < j + live; ++k) row[k] = divide(row[k]);
            } else Lanes<T>(a.reals / Lanes<T>(d_).reals).store(row + j, live);
        });
    }

  private:
    T divide(const T& a) const { return form_ == Division::scaled ? scaled_complex_quotient(a, d_) : quotient(a, d_); }

    T d_, factor_{};
    Division form_;
    bool in_range_ = true;
};

}  // namespace orx::spblas
