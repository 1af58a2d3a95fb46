// General products, on the whole of C or on one triangle, against the plain sums in long double: every way that a
// product may be computed, at the sizes where one gives way to the next.
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/blas_matrix.hpp"

namespace orx {
namespace {

template <class T> struct Gemm : testing::Test {};
TYPED_TEST_SUITE(Gemm, AllTypes);

// Sizes weigh errors and need only bound a value. A complex one counts both parts, so 3-4i has
// size 7; that is never below the modulus and needs no root.
double size(long double a) { return double(std::abs(a)); }
double size(const std::complex<long double>& a) { return size(a.real()) + size(a.imag()); }

// Products are written out by parts because the multiplication of std::complex may turn a NaN
// result into an infinity.
long double times(long double a, long double b) { return a * b; }
std::complex<long double> times(const std::complex<long double>& a, const std::complex<long double>& b) {
    return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

// The generator is static and goes on from call to call; a fresh one each time could fill a, b and
// c with the same numbers.
template <class T> BlasMatrix<T> noise(int rows, int columns) {
    static Random random;
    return {rows, columns, [](int, int) { return true; }, [](int, int) { return random.number<T>(); }};
}

// The shape of b rests on this: a lower-case 'n' must match 'N' here, or b would be built n by k
// instead of k by n.
bool is(char option, char letter) { return option_is(&option, letter); }

// One call with random operands.
template <class T> struct Product {
    // The order of the members matters. Tests fill them as an aggregate, and the initialisers of
    // a, b and c read the letters and sizes declared before them. With transa 'T', m 17 and k 9, a
    // becomes 9 by 17.
    char transa, transb;
    int m, n, k;
    T alpha, beta;
    char uplo = 0;  // "U" or "L" for GEMMT
    BlasMatrix<T> a = is(transa, 'N') ? noise<T>(m, k) : noise<T>(k, m);
    BlasMatrix<T> b = is(transb, 'N') ? noise<T>(k, n) : noise<T>(n, k);
    BlasMatrix<T> c = noise<T>(m, n);

    // Without uplo all of C is wanted. The letter is compared as it stands, so tests must pass a
    // capital.
    bool wanted(int i, int j) const { return uplo == 'U' ? i <= j : uplo == 'L' ? i >= j : true; }

    void run() {
        // The types of the arguments make up the function's type, so each must be passed just as
        // BLAS takes it: by address, with int for sizes.
        auto call = [&](const char* name, auto... arguments) {
            layer_function<void(decltype(arguments)...), T>(name)(arguments...);
        };
        // The triangular call takes no m, so such a product needs m equal to n, or the loops in
        // error() would not fit C.
        if (uplo)
            call("orx_blas_avx512_x?gemmt", &uplo, &transa, &transb, &n, &k, &alpha, a.data(), a.ld(), b.data(), b.ld(),
                 &beta, c.data(), c.ld());
        else
            call("orx_blas_avx512_x?gemm", &transa, &transb, &m, &n, &k, &alpha, a.data(), a.ld(), b.data(), b.ld(),
                 &beta, c.data(), c.ld());
    }

    // Runs the call and says how far the worst element is off, in roundings of the sum of its terms' sizes. With beta
    // zero C holds NaN before.
    double error() {
        if (is_zero(beta)) c = BlasMatrix<T>(m, n);
        // Copied only after the NaN are in place: both the check of untouched elements and the
        // expected sums need C as the call found it.
        auto before = c;
        run();
        EXPECT_TRUE(c.survives(before, [this](int i, int j) { return wanted(i, j); }));
        double worst = 0;
        for (int j = 0; j < n; ++j)
            for (int i = 0; i < m; ++i)
                if (wanted(i, j)) worst = std::max(worst, error_at(i, j, before(i, j)));
        return worst;
    }

  private:
    // Element (i, j) of op(X): 'T' and 'C' both swap the indices, and 'C' conjugates as well.
    static Exact<T> element(char trans, const BlasMatrix<T>& x, int i, int j) {
        T value = is(trans, 'N') ? x(i, j) : x(j, i);
        return exact(is(trans, 'C') ? conj(value) : value);
    }
    // The scale adds up the sizes of the terms, not of the sum. Terms 1 and -1 cancel to 0 but
    // leave a scale of 2, so cancellation does not make the demand impossible. With k zero only
    // beta times C remains.
    double error_at(int i, int j, T before) const {
        Exact<T> sum = is_zero(beta) ? Exact<T>(0) : times(exact(beta), exact(before));
        long double scale = size(sum);
        for (int l = 0; l < k; ++l) {
            auto term = times(exact(alpha), times(element(transa, a, i, l), element(transb, b, l, j)));
            sum += term;
            scale += size(term);
        }
        double error = roundings(c(i, j), sum, scale);
        // std::max(worst, NaN) would keep worst and hide the failure; infinity exceeds any bound.
        return std::isnan(error) ? INFINITY : error;
    }
};

// The bound grows slowly with the number of terms: about 5.1 for k = 1, and 55 for k = 800.
double allowed(int k) { return 5 + k / 16.0; }

TYPED_TEST(Gemm, EveryRoadWithEveryLetter) {
    using T = TypeParam;
    struct Shape {
        int m, n, k;
        const char* road;
    } shapes[] = {
        {1, 1, 1, "a single element"},
        {7, 5, 3, "one short tile"},
        {17, 7, 9, "a full tile and short ones"},
        {60, 50, 30, "no panels"},
        {200, 195, 20, "panels"},
        {33, 400, 5, "several blocks of columns"},
        {70, 40, 800, "several blocks of depth"},
    };
    // Capitals for transa and small letters for transb test both cases of each letter. Beta is
    // zero, so C starts as NaN and every element has to be written.
    for (auto [m, n, k, road] : shapes)
        for (char transa : {'N', 'T', 'C'})
            for (char transb : {'n', 't', 'c'})
                EXPECT_LE((Product<T>{transa, transb, m, n, k, T(1), T(0)}.error()), allowed(k))
                    << road << ' ' << transa << transb;
}

TYPED_TEST(Gemm, OneTriangle) {
    using T = TypeParam;
    for (int n : {1, 6, 23, 70, 210})
        for (char uplo : {'U', 'L'})
            for (char trans : {'N', 'C'})
                for (T beta : {T(0), T(0.5)})
                    EXPECT_LE((Product<T>{trans, 'T', n, n, 13, T(2), beta, uplo}.error()), allowed(13))
                        << n << uplo << trans << beta;
}

TYPED_TEST(Gemm, EveryKindOfScalar) {
    using T = TypeParam;
    // Minus zero equals zero, so it too must overwrite the NaN in C; an alpha of zero must leave
    // beta times C.
    for (T alpha : {T(1), T(-1), T(0.7), T(0)})
        for (T beta : {T(0), T(-0.0), T(1), T(-1.3)})
            for (int size : {5, 20, 210})
                EXPECT_LE((Product<T>{'N', 'T', size, size, 10, alpha, beta}.error()), allowed(10))
                    << alpha << beta << size;
}

// What BLAS promises not to look at.
TYPED_TEST(Gemm, ReadsNothingInVain) {
    using T = TypeParam;
    for (char uplo : {'\0', 'U'})
        for (int size : {4, 30, 210})
            for (int k : {0, 5}) {
                // The product is empty either way: k is zero with alpha one, or k is 5 with alpha
                // zero.
                Product<T> product{'N', 'N', size, size, k, k ? T(0) : T(1), T(2), uplo};
                product.a = product.b = BlasMatrix<T>(size, size);  // NaN
                auto before = product.c;
                product.run();
                // Element (1, 2) lies above the diagonal, so both the whole and the upper product
                // must scale it. Doubling is exact, hence the plain equality.
                EXPECT_EQ(product.c(1, 2), T(2) * before(1, 2));
                before = product.c;
                // With beta one as well there is nothing to do, and no element may change.
                product.beta = T(1);
                product.run();
                EXPECT_TRUE(product.c.survives(before, [](int, int) { return false; }));
            }
    Product<T> empty{'N', 'N', 0, 0, 3, T(1), T(0)};
    empty.run();
}

TYPED_TEST(Gemm, NanScalarsReachEveryElement) {
    using T = TypeParam;
    for (int size : {4, 30, 210})
        for (bool in_alpha : {false, true}) {
            T one(1), nan = nan_of<T>();
            Product<T> product{'N', 'N', size, size, 3, in_alpha ? nan : one, in_alpha ? one : nan};
            product.run();
            // Two elements far apart are sampled, the second in the last row.
            EXPECT_TRUE(std::isnan(std::real(product.c(0, 0))) && std::isnan(std::real(product.c(size - 1, 2))));
        }
}

TYPED_TEST(Gemm, NeedsNoMemory) {
    using T = TypeParam;
    orx_core_listen([](const char*, int) {});
    for (char uplo : {'\0', 'L'})
        for (T beta : {T(0), T(3)}) {
            // Set again in every round, since each round expects exactly one request. The call has
            // to go on without the block and still meet the usual bound.
            orx_core_refuse_memory(1, 1);
            EXPECT_LE((Product<T>{'N', 'T', 210, 210, 20, T(0.7), beta, uplo}.error()), allowed(20));
            EXPECT_EQ(orx_core_memory_requests(), 1);
            EXPECT_EQ(orx_core_live_blocks(), 0);
        }
    // Both settings outlast the test, so they are put back for those that follow.
    orx_core_refuse_memory(0, 0);
    orx_core_listen(nullptr);
}

}  // namespace
}  // namespace orx
