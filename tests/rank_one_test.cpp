/*
 * Checks the update C = alpha x y^T + beta C for real and complex types, with either vector
 * conjugated on request. One typed test walks through sizes, increments, factors and letters,
 * works out each element again in long double and allows an error of 4 roundings. Inputs that a
 * factor of 0 rules out hold NaN, which would spread into the result if they were read.
 */
#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {
namespace {

template <class T> struct RankOne : testing::Test {};
TYPED_TEST_SUITE(RankOne, AllTypes);

TYPED_TEST(RankOne, EveryBetaIncrementAndLetter) {
    using T = TypeParam;
    auto gemmger = layer_function<void(const char*, const char*, const int*, const int*, const T*, const T*, const int*,
                                       const T*, const int*, const T*, T*, const int*),
                                  T>("orx_blas_avx512_x?gemmger");
    Random random;
    // y is walked backwards: its three elements are y[4], y[2] and y[0].
    const int n = 3, incy = -2;
    for (int m : {1, 7, 8, 17, 33, 600})
        for (int incx : {1, 3, 0, -1})
            for (T alpha : {T(0), random.number<T>()})
                for (T beta : {T(-0.0), T(1), random.number<T>()})
                    for (const char* letters : {"NC", "tn", "cT", "?X"}) {
                        SCOPED_TRACE(testing::Message()
                                     << m << ' ' << incx << ' ' << alpha << ' ' << beta << ' ' << letters);
                        int ldc = m + 2, first = incx < 0 ? (1 - m) * incx : 0;
                        Fenced<T> x(random.numbers<T>((m - 1) * std::abs(incx) + 1)), y(random.numbers<T>(5));
                        Fenced<T> c((n - 1) * ldc + m);
                        for (T& e : c) e = is_zero(beta) ? nan_of<T>() : random.number<T>();
                        Fenced<T> before = c;
                        if (is_zero(alpha)) std::fill(x.begin(), x.end(), nan_of<T>());  // neither may be read
                        gemmger(&letters[0], &letters[1], &m, &n, &alpha, &x[first], &incx, &y[4], &incy, &beta,
                                c.data(), &ldc);
                        // Any letter other than N, n, T and t conjugates, even ? and X.
                        auto letter = [](char c, T a) { return std::strchr("NnTt", c) ? exact(a) : exact(conj(a)); };
                        for (int j = 0; j < n; ++j)
                            for (int i = 0; i < ldc && j * ldc + i < int(c.size()); ++i) {
                                T result = c[j * ldc + i], old = before[j * ldc + i];
                                // Rows m and m + 1 are the gap between columns and must stay
                                // untouched. They are compared as bits because they hold NaN when
                                // beta is 0, and NaN never equals itself.
                                if (i >= m) {
                                    EXPECT_TRUE(same_bits(result, old));
                                    continue;
                                }
                                // A part whose factor is 0 stays 0 here, as multiplying it out
                                // would give 0 * NaN = NaN.
                                Exact<T> product = 0, rest = 0;
                                if (!is_zero(alpha))
                                    product = exact(alpha) * letter(letters[0], x[first + i * incx]) *
                                              letter(letters[1], y[4 + j * incy]);
                                if (!is_zero(beta)) rest = exact(beta) * exact(old);
                                EXPECT_LE(roundings(result, product + rest, std::abs(product) + std::abs(rest)), 4);
                            }
                    }
}

}  // namespace
}  // namespace orx
