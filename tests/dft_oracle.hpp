// Transforms by their definition, to judge fast ones.
#pragma once

#include "dft_engine/codelets/codelets.hpp"
#include "tests/numbers.hpp"

namespace orx {

using Wide = std::complex<long double>;

inline Wide root_of_unity(long long m, int n, Direction direction) {
    long double angle = 2 * 3.14159265358979323846264338327950288L * (m % n) / n;
    return {std::cos(angle), direction == Direction::forward ? -std::sin(angle) : std::sin(angle)};
}

template <class T> std::vector<Wide> dft(const std::vector<T>& x, Direction direction) {
    int n = int(x.size());
    std::vector<Wide> roots(n), result(n);
    for (int m = 0; m < n; ++m) roots[m] = root_of_unity(m, n, direction);
    for (int k = 0; k < n; ++k)
        for (int j = 0, m = 0; j < n; ++j, m = (m + k) % n) result[k] += Wide(x[j]) * roots[m];
    return result;
}

// The largest error in units of rounding of the largest result.
template <class T> double worst_error(const std::vector<T>& result, const std::vector<Wide>& expected) {
    long double size = 0;
    double worst = 0;
    for (Wide e : expected) size = std::max(size, std::abs(e));
    for (size_t k = 0; k < result.size(); ++k) {
        double error = roundings(result[k], expected[k], size);
        if (!(error <= worst)) worst = error;  // a NaN stays
    }
    return worst;
}

}  // namespace orx
