// Numbers for tests: seeded random data, poison, and comparison with exact results in units of rounding.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <cstring>
#include <limits>
#include <random>
#include <type_traits>
#include <vector>

#include "frame/scalar.hpp"

namespace orx {

using AllReals = testing::Types<float, double>;
using AllComplex = testing::Types<std::complex<float>, std::complex<double>>;
using AllTypes = testing::Types<float, double, std::complex<float>, std::complex<double>>;

// What results are computed in to judge those of T.
template <class T> using Exact = std::conditional_t<is_complex<T>, std::complex<long double>, long double>;

template <class T> Exact<T> exact(const T& a) {
    if constexpr (is_complex<T>) return {a.real(), a.imag()};
    else return a;
}

template <class T> inline T nan_of() {
    auto nan = std::numeric_limits<real_of<T>>::quiet_NaN();
    if constexpr (is_complex<T>) return {nan, nan};
    else return nan;
}

class Random {
  public:
    explicit Random(unsigned seed = 1) : engine_(seed) {}

    // Between -1 and 1, each part of a complex number by itself.
    template <class T> T number() {
        if constexpr (is_complex<T>) {
            auto re = number<real_of<T>>();
            return {re, number<real_of<T>>()};
        } else return T(std::uniform_real_distribution<double>(-1, 1)(engine_));
    }
    template <class T> std::vector<T> numbers(size_t count) {
        std::vector<T> all(count);
        for (T& a : all) a = number<T>();
        return all;
    }
    int whole(int from, int to) { return std::uniform_int_distribution<int>(from, to)(engine_); }

  private:
    std::mt19937 engine_;
};

// How far a result is from the exact one, in roundings of a value of the given size (for a sum: of all its terms'
// sizes). NaN unless both are finite, so a comparison such as EXPECT_LE(roundings(...), 4) fails then.
template <class T> double roundings(const T& result, const Exact<T>& expected, long double size) {
    long double error = std::abs(exact(result) - expected);
    long double unit = size * std::numeric_limits<real_of<T>>::epsilon();
    return error == 0 ? 0 : double(error / (unit + std::numeric_limits<real_of<T>>::denorm_min()));
}

template <class T> bool same_bits(const T& a, const T& b) { return std::memcmp(&a, &b, sizeof(T)) == 0; }
template <class List> bool same_bits(const List& a, const List& b, size_t from, size_t to) {
    return std::memcmp(&a[from], &b[from], (to - from) * sizeof(a[0])) == 0;
}

}  // namespace orx
