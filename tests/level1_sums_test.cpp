// Sums of level 1 promise the order of their additions. Here each order stands once more, as plain loops over single
// numbers, and results must agree to the last bit.
#include "core/layer.hpp"
#include "tests/blas_vector.hpp"

#include <cfenv>

namespace orx {
namespace {

// Lengths at and around multiples of the lane counts, where blocks, half blocks and single
// elements take over from one another. Lengths -1 and 0 must give an empty sum.
constexpr int lengths[] = {-1, 0, 1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 17, 23, 31, 32, 33, 47, 63, 64, 65, 70, 100, 127};
constexpr std::pair<int, int> increments[] = {{1, 1}, {-1, -1}, {2, 1}, {1, -1}, {-2, -3}, {3, 0}};

// Adds the lanes up by halves; the last four as neighbours if asked to.
template <class R> R fold(std::vector<R> lane, bool neighbours = false) {
    for (size_t half = lane.size() / 2; half; half /= 2) {
        if (half == 2 && neighbours) return (lane[0] + lane[1]) + (lane[2] + lane[3]);
        for (size_t i = 0; i < half; ++i) lane[i] += lane[i + half];
    }
    return lane[0];
}

// A sums of L lanes take turns. The rest begins at the first sum, lane by lane; then the sums are added, then the
// lanes.
template <class R, class Add> std::vector<R> add_up_last(int n, int A, int L, Add add) {
    std::vector<std::vector<R>> sum(A, std::vector<R>(L));
    // The largest multiple of A * L that fits into n, and 0 for a negative n.
    int k = 0, turns = std::max(n, 0) / (A * L) * (A * L);
    // With A = 4 and L = 16, element 37 goes to sum 2, lane 5.
    for (; k < turns; ++k) add(sum[k / L % A][k % L], k);
    // Blocks of half the size follow, each at most once and each beginning at the first sum again.
    // For n = 127, A = 4 and L = 16, 64 elements take turns, 32 go to sums 0 and 1, 16 to sum 0,
    // and 15 are left.
    for (int some = A / 2 * L; some >= L; some /= 2)
        if (n - k >= some)
            for (int i = 0; i < some; ++i, ++k) add(sum[i / L][i % L], k);
    // Fewer than L elements are left here, so i stays within the lanes of the first sum.
    for (int i = 0; k < n; ++i, ++k) add(sum[0][i], k);
    // Only two or four sums are provided for; four are added in pairs.
    for (int i = 0; i < L; ++i)
        sum[0][i] = A == 4 ? (sum[0][i] + sum[1][i]) + (sum[2][i] + sum[3][i]) : sum[0][i] + sum[1][i];
    return sum[0];
}

// The same, but the sums are added before their total takes the rest.
template <class R, class Add> std::vector<R> add_up_first(int n, int A, int L, Add add) {
    int turns = std::max(n, 0) / (A * L) * (A * L);
    // A length without remainder makes add_up_last skip its own rest and return just the total of
    // the sums.
    auto sum = add_up_last<R>(turns, A, L, add);
    // turns is a multiple of L, so the rest begins at lane 0. It may be longer than L and then
    // goes round the lanes several times.
    for (int k = turns; k < n; ++k) add(sum[k % L], k);
    return sum;
}

// W sums take turns; they are halved again and again, and take the next elements when so many are left.
template <class R, class Add> R add_up_by_halves(int n, int W, Add add) {
    std::vector<R> sum(W);
    int k = 0;
    for (; k < n / W * W; ++k) add(sum[k % W], k);
    for (int half = W / 2; half; half /= 2) {
        for (int i = 0; i < half; ++i) sum[i] += sum[i + half];
        if (n - k >= half)
            for (int i = 0; i < half; ++i, ++k) add(sum[i], k);
    }
    return sum[0];
}

template <class T> using Dot = T(const int*, const T*, const int*, const T*, const int*);

template <class R> struct RealSums : testing::Test {};
TYPED_TEST_SUITE(RealSums, AllReals);

TYPED_TEST(RealSums, Dot) {
    using R = TypeParam;
    constexpr bool single = sizeof(R) == 4;
    auto call = layer_function<Dot<R>, R>("orx_blas_avx512_x?dot");
    Random random;
    for (int n : lengths)
        for (auto [incx, incy] : increments) {
            SCOPED_TRACE(testing::Message() << "n " << n << " incx " << incx << " incy " << incy);
            size_t size = std::max(n, 0);
            BlasVector<R> x(random.numbers<R>(size), incx), y(random.numbers<R>(size), incy);
            // The product is not rounded before it is added. Separate multiplication and addition
            // would round twice and could differ in the last bit.
            auto add = [&](R& sum, int k) { sum = fma(x[k], y[k], sum); };
            // Only two increments of exactly 1 use the wide order; -1 with -1 goes with the rest,
            // by four sums of single numbers. Single precision alone joins its last four lanes as
            // neighbours.
            R expected = incx == 1 && incy == 1 ? fold(add_up_last<R>(n, 4, single ? 16 : 8, add), single)
                                                : add_up_by_halves<R>(n, 4, add);
            EXPECT_EQ(call(&n, x.data(), &incx, y.data(), &incy), expected);
        }
}

TYPED_TEST(RealSums, AbsoluteSum) {
    using R = TypeParam;
    constexpr bool single = sizeof(R) == 4;
    constexpr int L = single ? 16 : 8;
    using Complex = std::complex<R>;
    auto call = layer_function<R(const int*, const R*, const int*), R>("orx_blas_avx512_x?asum");
    // This name carries two precision letters, one for the result and one for the vector, so it is
    // spelled out for each precision.
    auto complex_call = layer_function<R(const int*, const Complex*, const int*)>(single ? "orx_blas_avx512_xscasum"
                                                                                         : "orx_blas_avx512_xdzasum");
    Random random;
    // Increments -1 and 0 are summed like the others; they do not give zero.
    for (int n : lengths)
        for (int inc : {1, 2, -1, 0}) {
            SCOPED_TRACE(testing::Message() << "n " << n << " inc " << inc);
            size_t size = std::max(n, 0);
            BlasVector<R> x(random.numbers<R>(size), inc);
            BlasVector<Complex> z(random.numbers<Complex>(size), inc);
            auto add = [&](R& sum, int k) { sum += std::abs(x[k]); };
            // With increment 1 a complex vector is read as 2n real numbers: even k is the real
            // part of element k / 2, odd k the imaginary part.
            auto add_part = [&](R& sum, int k) { sum += std::abs(k % 2 ? z[k / 2].imag() : z[k / 2].real()); };
            // With other increments the two sizes are added to each other first and enter one lane
            // together, which rounds differently from two separate additions.
            auto add_both = [&](R& sum, int k) { sum += std::abs(z[k].real()) + std::abs(z[k].imag()); };
            // Increment 1 always has two sums, which take the rest before they are joined. Other
            // increments have two sums in single and four in double precision, joined before the
            // rest.
            R expected = inc == 1 ? fold(add_up_last<R>(n, 2, L, add), single)
                                  : fold(add_up_first<R>(n, single ? 2 : 4, L, add));
            R complex = inc == 1 ? fold(add_up_last<R>(2 * n, 2, L, add_part), single)
                                 : fold(add_up_first<R>(n, single ? 2 : 4, L, add_both));
            EXPECT_EQ(call(&n, x.data(), &inc), expected);
            EXPECT_EQ(complex_call(&n, z.data(), &inc), complex);
        }
}

TYPED_TEST(RealSums, EuclideanNorm) {
    using R = TypeParam;
    constexpr bool single = sizeof(R) == 4;
    using Wide = std::conditional_t<single, double, long double>;
    using Complex = std::complex<R>;
    auto call = layer_function<R(const int*, const R*, const int*), R>("orx_blas_avx512_x?nrm2");
    auto complex_call = layer_function<R(const int*, const Complex*, const int*)>(single ? "orx_blas_avx512_xscnrm2"
                                                                                         : "orx_blas_avx512_xdznrm2");
    Random random;
    for (int n : lengths)
        for (int inc : {1, 2, -1, -2, 0}) {
            SCOPED_TRACE(testing::Message() << "n " << n << " inc " << inc);
            // Always forwards from the first entry of the array.
            std::vector<Complex> z = random.numbers<Complex>(3 * 130);
            auto x = reinterpret_cast<const R*>(z.data());
            // The sign of the increment is dropped. With 0 the first entry is counted n times.
            int step = std::abs(inc);
            // Squares are formed and added in the wider type, where those of any finite R neither
            // overflow nor vanish, so no scaling is needed.
            auto add = [&](Wide& sum, int k) { sum += Wide(x[k * step]) * x[k * step]; };
            auto add_re = [&](Wide& sum, int k) { sum += Wide(x[2 * k * step]) * x[2 * k * step]; };
            auto add_im = [&](Wide& sum, int k) { sum += Wide(x[2 * k * step + 1]) * x[2 * k * step + 1]; };
            // With step 1, 16 sums take turns in single and 4 in double precision; any other step
            // has one running sum.
            int sums = step == 1 ? single ? 16 : 4 : 1;
            // A complex vector with step 1 counts as 2n real numbers. Otherwise the real and the
            // imaginary parts have a running sum each, joined at the end.
            Wide squares = step == 1 ? add_up_by_halves<Wide>(2 * n, sums, add)
                                     : add_up_by_halves<Wide>(n, 1, add_re) + add_up_by_halves<Wide>(n, 1, add_im);
            // The root is taken in the wider type and rounded to R only once, after it.
            EXPECT_EQ(call(&n, x, &inc), R(std::sqrt(add_up_by_halves<Wide>(n, sums, add))));
            EXPECT_EQ(complex_call(&n, z.data(), &inc), R(std::sqrt(squares)));
        }
    const int one = 1, two = 2;
    const R large = std::numeric_limits<R>::max() / 2, tiny = std::numeric_limits<R>::denorm_min();
    const R values[] = {large, -large, tiny};
    // In R itself the square of half the maximum overflows and that of the smallest number is
    // zero, yet both norms can be represented.
    EXPECT_LE(roundings(call(&two, values, &one), std::sqrt(2.L) * large, large), 2);
    EXPECT_EQ(call(&one, values + 2, &one), tiny);
}

// Some hosts let this unit round to 53 bits. The norm must not, and must leave the setting as it was.
TEST(EuclideanNorm, MindsThePrecisionControl) {
    // Bits 8 and 9 of the x87 control word choose the precision: 3 stands for 64 bits, 2 for 53.
    // The test sets 2, calls again, and expects the same norm.
    auto call = layer_function<double(const int*, const double*, const int*)>("orx_blas_avx512_xdnrm2");
    const int n = 1000, one = 1;
    auto x = Random().numbers<double>(n);
    double expected = call(&n, x.data(), &one);
    uint16_t before, reduced, after;
    asm volatile("fnstcw %0" : "=m"(before));
    reduced = (before & ~0x300) | 0x200;
    asm volatile("fldcw %0" : : "m"(reduced));
    double result = call(&n, x.data(), &one);
    asm volatile("fnstcw %0" : "=m"(after));
    // Put back before the checks, so that a failing one cannot leave the reduced precision to
    // later tests.
    asm volatile("fldcw %0" : : "m"(before));
    EXPECT_EQ(result, expected);
    EXPECT_EQ(after, reduced);
}

TEST(Dot, OfFloatsInDouble) {
    auto dsdot = layer_function<double(const int*, const float*, const int*, const float*, const int*)>(
        "orx_blas_avx512_xdsdot");
    auto sdsdot = layer_function<float(const int*, const float*, const float*, const int*, const float*, const int*)>(
        "orx_blas_avx512_xsdsdot");
    Random random;
    const float sb = 0.3f;
    for (int n : lengths)
        for (auto [incx, incy] : increments) {
            SCOPED_TRACE(testing::Message() << "n " << n << " incx " << incx << " incy " << incy);
            size_t size = std::max(n, 0);
            BlasVector<float> x(random.numbers<float>(size), incx), y(random.numbers<float>(size), incy);
            // The product of two floats has at most 48 significant bits and is exact in double, so
            // it does not matter here whether the addition is fused.
            auto add = [&](double& sum, int k) { sum += double(x[k]) * y[k]; };
            auto backwards = [&](double& sum, int k) { add(sum, n - 1 - k); };
            // Two negative increments run through both vectors from the last element to the first,
            // which changes the order of additions. Only 1 with 1 and -1 with -1 count as unit; 1
            // with -1 does not.
            bool both = incx < 0 && incy < 0, unit = std::abs(incx) == 1 && std::abs(incy) == 1 && incx == incy;
            double expected = both ? add_up_by_halves<double>(n, unit ? 8 : 2, backwards)
                                   : add_up_by_halves<double>(n, unit ? 8 : 2, add);
            EXPECT_EQ(dsdot(&n, x.data(), &incx, y.data(), &incy), expected);

            // Here the order is the same for all signs: elements are taken from the first on, even
            // when both increments are negative.
            double sum = fold(add_up_first<double>(n, 4, 8, add));
            if (incx != 1 || incy != 1) {  // two sums of eight lanes take turns to the end
                std::vector<double> lane(16);
                for (int k = 0; k < n; ++k) add(lane[k % 16], k);
                // Folding 16 lanes first adds lane i + 8 to lane i, which joins the two sums
                // before their lanes are added.
                sum = fold(lane);
            }
            // sb comes last, added in double to the finished sum, and the total is rounded to
            // float once.
            EXPECT_EQ(sdsdot(&n, &sb, x.data(), &incx, y.data(), &incy), float(sb + sum));
        }
    const int none = 0, one = 1;
    const float minus = -0.0f;
    // -0 plus an empty sum of +0 is +0, so returning sb unchanged for n = 0 would give the wrong
    // sign. The null vectors must not be read.
    EXPECT_FALSE(std::signbit(sdsdot(&none, &minus, nullptr, &one, nullptr, &one)));
}

template <class T> struct ComplexDot : testing::Test {};
using AllComplex = testing::Types<std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(ComplexDot, AllComplex);

TYPED_TEST(ComplexDot, AddsTheFourRealProductsApart) {
    using T = TypeParam;
    using R = real_of<T>;
    using Call = T*(T*, const int*, const T*, const int*, const T*, const int*);
    auto dotc = layer_function<Call, T>("orx_blas_avx512_x?dotc"),
         dotu = layer_function<Call, T>("orx_blas_avx512_x?dotu");
    Random random;
    for (int n : lengths)
        for (auto [incx, incy] : increments) {
            SCOPED_TRACE(testing::Message() << "n " << n << " incx " << incx << " incy " << incy);
            size_t size = std::max(n, 0);
            BlasVector<T> x(random.numbers<T>(size), incx), y(random.numbers<T>(size), incy);
            // The wide order needs equal increments of 1 or -1.
            bool both = incx < 0 && incy < 0, unit = std::abs(incx) == 1 && incx == incy;
            auto sum = [&](auto factors) {
                auto add = [&](R& sum, int k) {
                    int i = both ? n - 1 - k : k;  // two vectors that run backwards are taken forwards
                    auto [u, v] = factors(x[i], y[i]);
                    sum = fma(u, v, sum);
                };
                // With unit increments there is one sum for each number in 64 bytes: 8 in single,
                // 4 in double complex. Otherwise two take turns.
                return add_up_by_halves<R>(n, unit ? 64 / sizeof(T) : 2, add);
            };
            // Four real sums run separately over the whole length and meet only in the result.
            // Joining the products element by element would round in other places. a and b add the
            // products of like parts, c and d the mixed ones.
            R a = sum([](T x, T y) { return std::pair(x.real(), y.real()); });
            R b = sum([](T x, T y) { return std::pair(x.imag(), y.imag()); });
            R c = sum([](T x, T y) { return std::pair(x.imag(), y.real()); });
            R d = sum([](T x, T y) { return std::pair(x.real(), y.imag()); });
            // The NaN shows whether the result is overwritten, for empty vectors too.
            T result = nan_of<T>();
            EXPECT_EQ(dotc(&result, &n, x.data(), &incx, y.data(), &incy), &result);
            // conj(x) * y has the real part a + b and the imaginary part d - c; without the
            // conjugate they are a - b and c + d.
            EXPECT_EQ(result, T(b + a, d - c));
            EXPECT_EQ(dotu(&result, &n, x.data(), &incx, y.data(), &incy), &result);
            EXPECT_EQ(result, T(a - b, c + d));
        }
}

// Places of a sparse vector, counted from 1; some repeat.
std::vector<int> places(Random& random, int count, int size) {
    std::vector<int> all(std::max(count, 0));
    // Repeated places are harmless, since these tests only read y through them.
    for (int& place : all) place = random.whole(1, size);
    return all;
}

TYPED_TEST(RealSums, SparseDot) {
    using R = TypeParam;
    constexpr bool single = sizeof(R) == 4;
    auto call = layer_function<R(const int*, const R*, const int*, const R*), R>("orx_blas_avx512_?doti");
    Random random;
    for (int n : lengths) {
        Fenced<R> x(random.numbers<R>(std::max(n, 0))), y(random.numbers<R>(50));
        Fenced<int> place(places(random, n, 50));
        // Places count from 1, so each is lowered by one to index y.
        auto add = [&](R& sum, int i) { sum = fma(y[place[i] - 1], x[i], sum); };
        EXPECT_EQ(call(&n, x.data(), place.data(), y.data()),
                  fold(add_up_first<R>(n, single ? 2 : 4, single ? 16 : 8, add)));
    }
}

TYPED_TEST(ComplexDot, Sparse) {
    using T = TypeParam;
    using Call = T*(T*, const int*, const T*, const int*, const T*);
    auto dotci = layer_function<Call, T>("orx_blas_avx512_?dotci"),
         dotui = layer_function<Call, T>("orx_blas_avx512_?dotui");
    Random random;
    for (int n : lengths) {
        Fenced<T> x(random.numbers<T>(std::max(n, 0))), y(random.numbers<T>(50));
        Fenced<int> place(places(random, n, 50));
        auto sum = [&](auto term) {
            // Single complex numbers all go through the lanes. In double complex only whole groups
            // of 8 do, and the rest is added to the folded sum. For n = 15, eight numbers fill
            // four lanes twice and seven follow.
            int in_lanes = sizeof(T) == 8 ? n : n / 8 * 8;
            std::vector<T> lane(64 / sizeof(T));
            for (int i = 0; i < in_lanes; ++i) lane[i % lane.size()] += term(x[i], y[place[i] - 1]);
            T sum = fold(lane);
            // For n = -1 in single precision in_lanes is -1 too; the maximum keeps the index from
            // starting below zero.
            for (int i = std::max(in_lanes, 0); i < n; ++i) sum += term(x[i], y[place[i] - 1]);
            return sum;
        };
        T result = nan_of<T>();
        EXPECT_EQ(dotci(&result, &n, x.data(), place.data(), y.data()), &result);
        EXPECT_EQ(result, sum([](T x, T y) { return mul(y, conj(x)); })) << n;
        EXPECT_EQ(dotui(&result, &n, x.data(), place.data(), y.data()), &result);
        EXPECT_EQ(result, sum([](T x, T y) { return mul(x, y); })) << n;
    }
}

template <class T> struct Extreme : testing::Test {};
TYPED_TEST_SUITE(Extreme, AllTypes);

TYPED_TEST(Extreme, FirstOfTheLargestAndSmallest) {
    using T = TypeParam;
    using Call = int(const int*, const T*, const int*);
    auto amax = layer_function<Call, T>("orx_blas_avx512_xi?amax"),
         amin = layer_function<Call, T>("orx_blas_avx512_xi?amin");
    Random random;
    // Complex numbers are compared by the sum of their parts' absolute values, not by their
    // modulus.
    auto size = [](const T& a) {
        if constexpr (is_complex<T>) return std::abs(a.real()) + std::abs(a.imag());
        else return std::abs(a);
    };
    for (int n : {2, 3, 7, 8, 9, 16, 17, 33, 100, 255, 257, 1025, 3000, 5000})
        for (int inc : {1, 3})
            for (int kind = 0; kind < 4; ++kind) {
                SCOPED_TRACE(testing::Message() << "n " << n << " inc " << inc << " kind " << kind);
                auto all = random.numbers<T>(n);
                if (kind) {  // few different values, so that most extremes are ties; in the last kind, infinity is one
                    T values[] = {T(1), T(-3), T(2),
                                  kind == 3 ? T(-std::numeric_limits<real_of<T>>::infinity()) : T(3)};
                    for (T& a : all) a = values[random.whole(0, 3)];
                }
                // With all elements equal the answer has to be 1 for both functions.
                if (kind == 2) std::fill(all.begin(), all.end(), T(0));
                BlasVector<T> x(all, inc);
                // std::max_element and std::min_element both return the first among equals, which
                // is the tie rule wanted here. Adding one makes the place count from 1.
                auto less = [&](const T& a, const T& b) { return size(a) < size(b); };
                EXPECT_EQ(amax(&n, x.data(), &inc), std::max_element(all.begin(), all.end(), less) - all.begin() + 1);
                EXPECT_EQ(amin(&n, x.data(), &inc), std::min_element(all.begin(), all.end(), less) - all.begin() + 1);

                // second is never before first and may be the same place. Both calls must answer
                // the first NaN, whatever the other values are.
                int first = random.whole(0, n - 1), second = random.whole(first, n - 1);
                x[first] = x[second] = nan_of<T>();
                // Cleared just before the call, so that the flag found afterwards comes from this
                // amax.
                std::feclearexcept(FE_ALL_EXCEPT);
                EXPECT_EQ(amax(&n, x.data(), &inc), first + 1);
                EXPECT_TRUE(std::fetestexcept(FE_INVALID));
                EXPECT_EQ(amin(&n, x.data(), &inc), first + 1);
            }
}

TYPED_TEST(Extreme, NothingToCompare) {
    using T = TypeParam;
    for (auto name : {"orx_blas_avx512_xi?amax", "orx_blas_avx512_xi?amin"}) {
        auto call = layer_function<int(const int*, const T*, const int*), T>(name);
        // A length or increment below 1 gives 0, and a single element gives 1. The null pointer
        // shows that none of these cases may read the vector.
        for (auto [n, inc, expected] : {std::array{0, 1, 0}, {-1, 1, 0}, {5, 0, 0}, {5, -1, 0}, {1, 1, 1}})
            EXPECT_EQ(call(&n, nullptr, &inc), expected);
    }
}

TEST(Magnitude, ComplexMagnitudeIsTheSumOfBothParts) {
    // By parts the sizes are 6 and 7, so the second wins. By modulus they would be 6 and 5, and
    // the first would.
    const std::complex<double> z[] = {{-6, 0}, {3, -4}};
    const std::complex<float> c(3, -4);
    const int two = 2, one = 1;
    EXPECT_EQ(layer_function<int(const int*, const std::complex<double>*, const int*)>("orx_blas_avx512_xizamax")(
                  &two, z, &one),
              2);
    EXPECT_EQ(layer_function<double(const std::complex<double>*)>("orx_blas_avx512_dcabs1")(&z[1]), 7);
    EXPECT_EQ(layer_function<float(const std::complex<float>*)>("orx_blas_avx512_scabs1")(&c), 7);
}

}  // namespace
}  // namespace orx
