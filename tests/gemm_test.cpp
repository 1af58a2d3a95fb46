// General products against the plain sums in long double: every way that a product may be computed, at the sizes where
// one gives way to the next.
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/blas_matrix.hpp"

namespace orx {
namespace {

template <class T> struct Gemm : testing::Test {};
TYPED_TEST_SUITE(Gemm, AllTypes);

double size(long double a) { return double(std::abs(a)); }
double size(const std::complex<long double>& a) { return size(a.real()) + size(a.imag()); }

long double times(long double a, long double b) { return a * b; }
std::complex<long double> times(const std::complex<long double>& a, const std::complex<long double>& b) {
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

// One problem: C starts random, or as NaN where beta is zero.
template <class T> struct Product {
    char transa, transb;
    int m, n, k;
    T alpha, beta;
    BlasMatrix<T> a = stored(transa, m, k), b = stored(transb, k, n), c = noise(m, n);

    static BlasMatrix<T> noise(int rows, int columns) {
        static Random random;
        auto all = [](int, int) { return true; };
        return {rows, columns, all, [](int, int) { return random.number<T>(); }};
    }
    static BlasMatrix<T> stored(char trans, int rows, int columns) {
        return trans == 'N' ? noise(rows, columns) : noise(columns, rows);
    }
    static Exact<T> element(char trans, const BlasMatrix<T>& x, int i, int j) {
        T value = trans == 'N' ? x(i, j) : x(j, i);
        return exact(trans == 'C' ? conj(value) : value);
    }

    void run() {
        using Call = void(const char*, const char*, const int*, const int*, const int*, const T*, const T*, const int*,
                          const T*, const int*, const T*, T*, const int*);
        static auto call = layer_function<Call, T>("orx_blas_avx512_x?gemm");
        call(&transa, &transb, &m, &n, &k, &alpha, a.data(), a.ld(), b.data(), b.ld(), &beta, c.data(), c.ld());
    }

    // Runs it and says how far the worst element is off, in roundings of the sum of its terms' sizes.
    double worst_error() {
        if (is_zero(beta)) c = BlasMatrix<T>(m, n);
        auto before = c;
        run();
        EXPECT_TRUE(c.survives(before, [](int, int) { return true; }));
        double worst = 0;
        for (int j = 0; j < n; ++j)
            for (int i = 0; i < m; ++i) {
                Exact<T> sum = is_zero(beta) ? Exact<T>(0) : times(exact(beta), exact(before(i, j)));
                long double scale = size(sum);
                for (int l = 0; l < k; ++l) {
                    auto term = times(exact(alpha), times(element(transa, a, i, l), element(transb, b, l, j)));
                    sum += term;
                    scale += size(term);
                }
                double error = roundings(c(i, j), sum, scale);
                if (!(error <= worst)) worst = error;
            }
        return worst;
    }
};

TYPED_TEST(Gemm, EveryRoad) {
    using T = TypeParam;
    struct Shape {
        int m, n, k;
        const char* road;
    } shapes[] = {
        {1, 1, 1, "smallest"},
        {7, 5, 3, "one short tile"},
        {17, 7, 9, "a full tile and short ones"},
        {100, 50, 30, "no panels"},
        {200, 195, 20, "panels"},
        {33, 400, 5, "several blocks of columns"},
        {70, 40, 800, "several blocks of depth"},
    };
    for (auto [m, n, k, road] : shapes)
        for (char transa : {'N', 'T', 'C'})
            for (char transb : {'N', 'T', 'C'}) {
                Product<T> product{transa, transb, m, n, k, T(1), T(0)};
                EXPECT_LE(product.worst_error(), 4 + k / 16.0) << road << ' ' << transa << transb;
            }
}

TYPED_TEST(Gemm, Scalars) {
    using T = TypeParam;
    for (T alpha : {T(1), T(-1), T(0.7)})
        for (T beta : {T(0), T(-0.0), T(1), T(-1.3)})
            for (int size : {5, 20, 210})
                EXPECT_LE((Product<T>{'N', 'T', size, size, 10, alpha, beta}.worst_error()), 8)
                    << alpha << beta << size;
}

}  // namespace
}  // namespace orx
