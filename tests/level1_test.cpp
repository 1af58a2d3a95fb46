#include "core/layer.hpp"
#include "tests/blas_vector.hpp"

namespace orx {
namespace {

template <class T> using Axpy = void(const int*, const T*, const T*, const int*, T*, const int*);
template <class T> using Axpby = void(const int*, const T*, const T*, const int*, const T*, T*, const int*);

template <class T> void axpy(T alpha, BlasVector<T>& x, BlasVector<T>& y) {
    int n = y.size();
    layer_function<Axpy<T>, T>("orx_blas_avx512_x?axpy")(&n, &alpha, x.data(), x.increment(), y.data(), y.increment());
}
template <class T> void axpby(T alpha, BlasVector<T>& x, T beta, BlasVector<T>& y) {
    int n = y.size();
    layer_function<Axpby<T>, T>("orx_blas_avx512_x?axpby")(&n, &alpha, x.data(), x.increment(), &beta, y.data(),
                                                           y.increment());
}

template <class T> struct VectorUpdate : testing::Test {};
TYPED_TEST_SUITE(VectorUpdate, AllTypes);

TYPED_TEST(VectorUpdate, EveryLengthAndIncrement) {
    using T = TypeParam;
    Random random;
    T alpha = random.number<T>(), beta = random.number<T>();
    for (int n : {0, 1, 3, 7, 8, 9, 15, 16, 17, 33, 70})
        for (auto [incx, incy] : {std::pair(1, 1), {2, 1}, {1, 3}, {-1, 1}, {-2, -3}, {0, 1}}) {
            SCOPED_TRACE(testing::Message() << "n " << n << " incx " << incx << " incy " << incy);
            auto before = random.numbers<T>(n);
            BlasVector<T> x(random.numbers<T>(n), incx), sum(before, incy), weighted(before, incy);
            BlasVector<T> product(std::vector<T>(n, nan_of<T>()), incy);
            axpy(alpha, x, sum);
            axpby(alpha, x, beta, weighted);
            axpby(alpha, x, T(-0.0), product);  // must not read y, else the NaN stays
            for (int k = 0; k < n; ++k) {
                Exact<T> ax = exact(alpha) * exact(x[k]), y = exact(before[k]);
                EXPECT_LE(roundings(sum[k], ax + y, std::abs(ax) + std::abs(y)), 2);
                EXPECT_LE(roundings(weighted[k], ax + exact(beta) * y, std::abs(ax) + std::abs(y)), 3);
                EXPECT_LE(roundings(product[k], ax, std::abs(ax)), 2);
            }
            EXPECT_TRUE(sum.gaps_survive() && weighted.gaps_survive() && product.gaps_survive());
        }
}

TYPED_TEST(VectorUpdate, IncrementZeroGathersInOneElement) {
    using T = TypeParam;
    BlasVector<T> x({T(1), T(2), T(3), T(4), T(5)}, 1), sum(std::vector<T>(5, T(1)), 0), weighted = sum;
    axpy(T(2), x, sum);
    EXPECT_EQ(sum[0], T(1 + 2 * (1 + 2 + 3 + 4 + 5)));
    axpby(T(1), x, T(2), weighted);
    EXPECT_EQ(weighted[0], T(32 + 16 * 1 + 8 * 2 + 4 * 3 + 2 * 4 + 5));
}

TYPED_TEST(VectorUpdate, OnlyNamedScalarsEndACallEarly) {
    using T = TypeParam;
    BlasVector<T> x(std::vector<T>(20, nan_of<T>()), 1), y(std::vector<T>(20, T(1)), 1);
    axpy(T(-0.0), x, y);
    axpby(T(0), x, T(1), y);
    EXPECT_EQ(y[0], T(1));
    EXPECT_EQ(y[19], T(1));
    axpby(T(0), x, T(2), y);  // x is read for any other beta
    EXPECT_NE(y[0], y[0]);
    EXPECT_NE(y[19], y[19]);
}

TYPED_TEST(VectorUpdate, OverlapGivesTheResultOfThePlainLoop) {
    using T = TypeParam;
    auto call = layer_function<Axpby<T>, T>("orx_blas_avx512_x?axpby");
    const int n = 20, one = 1;
    const T two = 2;
    for (T beta : {T(0), T(3)}) {
        std::vector<T> a(n + 1, T(1));
        call(&n, &two, &a[0], &one, &beta, &a[1], &one);
        T expected = 1;
        for (int k = 1; k <= n; ++k) EXPECT_EQ(a[k], expected = two * expected + beta) << k;
    }
    // The scalar itself lies in y: it doubles when its turn comes.
    const T zero = 0;
    std::vector<T> x(n, T(2)), y(n, T(3));
    call(&n, &y[5], x.data(), &one, &zero, y.data(), &one);
    EXPECT_EQ(y[4], T(6));
    EXPECT_EQ(y[5], T(6));
    EXPECT_EQ(y[6], T(12));
}

}  // namespace
}  // namespace orx
