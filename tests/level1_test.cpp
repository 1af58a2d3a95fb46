/*
 * Checks vector updates, copies, exchanges, scalings, rotations and sparse operations, each
 * fetched by name through layer_function. Inputs are kept aside, since calls overwrite their
 * operands. The expected values are then formed in higher precision and compared within a few
 * roundings, or the numbers are chosen so that results are exact and must be equal. BlasVector
 * lays a vector out with its increment and tells afterwards whether the gaps between its elements
 * survived. NaN marks whatever a call must not read, and overlap, increment zero and repeated
 * places test that elements are handled in order.
 */
#include <array>

#include "core/layer.hpp"
#include "tests/blas_vector.hpp"

namespace orx {
namespace {

template <class T> using Axpy = void(const int*, const T*, const T*, const int*, T*, const int*);
template <class T> using Axpby = void(const int*, const T*, const T*, const int*, const T*, T*, const int*);

template <class T> void axpy(T alpha, BlasVector<T>& x, BlasVector<T>& y) {
    // The length comes from y alone, so x must have as many elements.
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
    // Lengths around 8 and 16 and their multiples, where whole blocks give way to a rest, and an
    // empty vector.
    for (int n : {0, 1, 3, 7, 8, 9, 15, 16, 17, 33, 70})
        for (auto [incx, incy] : {std::pair(1, 1), {2, 1}, {1, 3}, {-1, 1}, {-2, -3}, {0, 1}}) {
            SCOPED_TRACE(testing::Message() << "n " << n << " incx " << incx << " incy " << incy);
            auto before = random.numbers<T>(n);
            // sum and weighted start from the same numbers, so both can be checked against before.
            BlasVector<T> x(random.numbers<T>(n), incx), sum(before, incy), weighted(before, incy);
            BlasVector<T> product(std::vector<T>(n, nan_of<T>()), incy);
            axpy(alpha, x, sum);
            axpby(alpha, x, beta, weighted);
            axpby(alpha, x, T(-0.0), product);  // must not read y, else the NaN stays
            for (int k = 0; k < n; ++k) {
                Exact<T> ax = exact(alpha) * exact(x[k]), y = exact(before[k]);
                // The distance is measured against the sizes of both terms, so cancellation does
                // not count as an error. The weighted sum is allowed one rounding more, for its
                // second product.
                EXPECT_LE(roundings(sum[k], ax + y, std::abs(ax) + std::abs(y)), 2);
                EXPECT_LE(roundings(weighted[k], ax + exact(beta) * y, std::abs(ax) + std::abs(y)), 3);
                EXPECT_LE(roundings(product[k], ax, std::abs(ax)), 2);
            }
            EXPECT_TRUE(sum.gaps_survive() && weighted.gaps_survive() && product.gaps_survive());
        }
}

TYPED_TEST(VectorUpdate, IncrementZeroGathersInOneElement) {
    using T = TypeParam;
    // weighted is copied here, before axpy changes sum.
    BlasVector<T> x({T(1), T(2), T(3), T(4), T(5)}, 1), sum(std::vector<T>(5, T(1)), 0), weighted = sum;
    axpy(T(2), x, sum);
    // Each step must see what the one before stored: 1 + 2 * 15 = 31. Loading y once for several
    // elements would lose additions.
    EXPECT_EQ(sum[0], T(1 + 2 * (1 + 2 + 3 + 4 + 5)));
    axpby(T(1), x, T(2), weighted);
    // y becomes 2 * y + x[k] five times: 1, 3, 8, 19, 42, 89. Beta applies at every step, not
    // once.
    EXPECT_EQ(weighted[0], T(32 + 16 * 1 + 8 * 2 + 4 * 3 + 2 * 4 + 5));
}

TYPED_TEST(VectorUpdate, OnlyNamedScalarsEndACallEarly) {
    using T = TypeParam;
    // x is all NaN, so a call that uses it leaves a mark in y.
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
        // y begins one element after x, so each result is the next input. Taking several elements
        // at once would read old ones.
        call(&n, &two, &a[0], &one, &beta, &a[1], &one);
        T expected = 1;
        // With beta 0 the values double: 2, 4, 8 and so on. With beta 3 they run 5, 13, 29. They
        // stay exact even in float, so equality can be asked for.
        for (int k = 1; k <= n; ++k) EXPECT_EQ(a[k], expected = two * expected + beta) << k;
    }
    // The scalar itself lies in y: it doubles when its turn comes.
    const T zero = 0;
    std::vector<T> x(n, T(2)), y(n, T(3));
    // Up to and including y[5] the scalar is 3 and the results are 6. From then on it reads as 6,
    // so y[6] is 12. A scalar copied at the start would give 6 there too.
    call(&n, &y[5], x.data(), &one, &zero, y.data(), &one);
    EXPECT_EQ(y[4], T(6));
    EXPECT_EQ(y[5], T(6));
    EXPECT_EQ(y[6], T(12));
}

TYPED_TEST(VectorUpdate, LongVectorsBeginAtAnyAddress) {
    using T = TypeParam;
    const int n = 700, one = 1;
    std::vector<T> x(n, T(1)), room(n + 70);
    auto call = layer_function<Axpy<T>, T>("orx_blas_avx512_x?axpy");
    // One round for each position an element can have within 64 bytes. The vector starts at start
    // + 1, so there is always an element before it to watch.
    for (int start = 0; start < int(64 / sizeof(T)); ++start) {
        std::fill(room.begin(), room.end(), T(1));
        const T alpha = 2;
        call(&n, &alpha, x.data(), &one, &room[start + 1], &one);
        // 1 + 2 * 1 = 3 exactly n times: no element was left out, updated twice or written past
        // the end.
        EXPECT_EQ(std::count(room.begin(), room.end(), T(3)), n);
        EXPECT_EQ(room[start], T(1));
        EXPECT_EQ(room[start + 1], T(3));
    }
}

// Shared by the tests below. Increment zero is missing because their checks need every element to
// have its own place.
constexpr std::pair<int, int> increments[] = {{1, 1}, {2, 1}, {1, -1}, {-2, -3}, {-1, -1}};
constexpr int lengths[] = {-1, 0, 1, 2, 3, 5, 7, 8, 9, 15, 16, 17, 31, 33, 70};

TYPED_TEST(VectorUpdate, CopyAndSwap) {
    using T = TypeParam;
    using Copy = void(const int*, const T*, const int*, T*, const int*);
    using Swap = void(const int*, T*, const int*, T*, const int*);
    auto copy = layer_function<Copy, T>("orx_blas_avx512_x?copy");
    auto swap = layer_function<Swap, T>("orx_blas_avx512_x?swap");
    Random random;
    for (int n : lengths)
        for (auto [incx, incy] : increments) {
            SCOPED_TRACE(testing::Message() << "n " << n << " incx " << incx << " incy " << incy);
            auto a = random.numbers<T>(std::max(n, 0)), b = random.numbers<T>(std::max(n, 0));
            BlasVector<T> x(a, incx), y(b, incy), copied(b, incy);
            // The copy goes first, as the exchange changes x.
            copy(&n, x.data(), x.increment(), copied.data(), copied.increment());
            swap(&n, x.data(), x.increment(), y.data(), y.increment());
            // copied began with the numbers of b, so finding those of a proves that every element
            // was written.
            for (int k = 0; k < n; ++k) {
                EXPECT_EQ(copied[k], a[k]);
                EXPECT_EQ(x[k], b[k]);
                EXPECT_EQ(y[k], a[k]);
            }
            EXPECT_TRUE(copied.gaps_survive() && x.gaps_survive() && y.gaps_survive());
        }
    // One place on both sides: three exchanges are one, two are none, and the last element copied stays.
    const int three = 3, two = 2, zero = 0, one = 1;
    T x[] = {1, 2, 3}, y[] = {4};
    swap(&two, x, &zero, y, &zero);
    EXPECT_EQ(x[0], T(1));
    swap(&three, x, &zero, y, &zero);
    EXPECT_EQ(x[0], T(4));
    // After the exchanges x is {4, 2, 3}; all three go to the one place, and the 3 stays.
    copy(&three, x, &one, y, &zero);
    EXPECT_EQ(y[0], T(3));
}

template <class T, class S> void scales(const std::string& name) {
    // The name comes with its precision letters, because csscal and zdscal scale complex vectors
    // by a real number and one letter could not tell them apart.
    auto scale = layer_function<void(const int*, const S*, T*, const int*)>("orx_blas_avx512_x" + name);
    Random random;
    const S alpha = random.number<S>();
    for (int n : lengths)
        for (int inc : {1, 2, -1, -3}) {
            SCOPED_TRACE(testing::Message() << name << " n " << n << " inc " << inc);
            auto before = random.numbers<T>(std::max(n, 0));
            BlasVector<T> x(before, inc);
            scale(&n, &alpha, x.data(), &inc);
            for (int k = 0; k < n; ++k) {
                Exact<T> product = exact(before[k]) * exact(alpha);
                EXPECT_LE(roundings(x[k], product, std::abs(product)), 2);
            }
            EXPECT_TRUE(x.gaps_survive());
        }
    const int three = 3, zero = 0;
    const S two = 2, nothing = 0;
    T x[] = {1, 1, nan_of<T>()};
    // Increment zero scales the same element three times: 1 * 2 * 2 * 2 = 8.
    scale(&three, &two, x, &zero);
    EXPECT_EQ(x[0], T(8));
    // The temporary array lives until the call has returned. A scalar of zero has to multiply and
    // not just fill with zeros, or the NaN in x[2] would vanish.
    scale(&three, &nothing, x, std::array{1}.data());
    EXPECT_EQ(x[1], T(0));
    EXPECT_NE(x[2], x[2]);  // zero times NaN
}
TEST(Scale, EveryPrecision) {
    scales<float, float>("sscal");
    scales<double, double>("dscal");
    scales<std::complex<float>, std::complex<float>>("cscal");
    scales<std::complex<double>, std::complex<double>>("zscal");
    scales<std::complex<float>, float>("csscal");
    scales<std::complex<double>, double>("zdscal");
}

template <class T, class S> void rotates(const std::string& name) {
    using R = real_of<T>;
    auto rotate = layer_function<void(const int*, T*, const int*, T*, const int*, const R*, const S*)>(
        "orx_blas_avx512_x" + name);
    Random random;
    const R c = R(0.6);
    // c and s need not form a true rotation; the check holds the call only to its formula, with
    // any s.
    const S s = S(0.8) * random.number<S>();
    for (int n : lengths)
        for (auto [incx, incy] : increments) {
            SCOPED_TRACE(testing::Message() << name << " n " << n << " incx " << incx << " incy " << incy);
            auto a = random.numbers<T>(std::max(n, 0)), b = random.numbers<T>(std::max(n, 0));
            BlasVector<T> x(a, incx), y(b, incy);
            rotate(&n, x.data(), x.increment(), y.data(), y.increment(), &c, &s);
            for (int k = 0; k < n; ++k) {
                // x becomes c * x + s * y, and y becomes c * y - conj(s) * x with the old x. The
                // outer Exact<T> turns a real s into a complex number, so that one formula serves
                // csrot and zdrot too.
                Exact<T> turned = exact(c) * exact(a[k]) + Exact<T>(exact(s)) * exact(b[k]);
                Exact<T> other = exact(c) * exact(b[k]) - Exact<T>(exact(conj(s))) * exact(a[k]);
                EXPECT_LE(roundings(x[k], turned, std::abs(a[k]) + std::abs(b[k])), 2);
                EXPECT_LE(roundings(y[k], other, std::abs(a[k]) + std::abs(b[k])), 2);
            }
            EXPECT_TRUE(x.gaps_survive() && y.gaps_survive());
        }
    if constexpr (is_complex<T>) {  // the real c meets each part by itself
        const R infinite = std::numeric_limits<R>::infinity();
        const int one = 1;
        const S none = 0;
        // Only the imaginary part of y is infinite. With c widened to a complex number, the real
        // part would take in 0 * infinity and become NaN; part by part it is 0.6 * 1.
        T x(1, 1), y(1, infinite);
        rotate(&one, &x, &one, &y, &one, &c, &none);
        EXPECT_EQ(y.real(), c);
    }
}
TEST(Rotate, EveryPrecision) {
    rotates<float, float>("srot");
    rotates<double, double>("drot");
    rotates<std::complex<float>, std::complex<float>>("crot");
    rotates<std::complex<double>, std::complex<double>>("zrot");
    rotates<std::complex<float>, float>("csrot");
    rotates<std::complex<double>, double>("zdrot");
}

template <class T> struct SparseVector : testing::Test {};
TYPED_TEST_SUITE(SparseVector, AllTypes);

TYPED_TEST(SparseVector, MovesAndUpdatesEntriesInOrder) {
    using T = TypeParam;
    auto gather = layer_function<void(const int*, const T*, T*, const int*), T>("orx_blas_avx512_?gthr");
    auto gather_and_zero = layer_function<void(const int*, T*, T*, const int*), T>("orx_blas_avx512_?gthrz");
    auto scatter = layer_function<void(const int*, const T*, const int*, T*), T>("orx_blas_avx512_?sctr");
    auto update = layer_function<void(const int*, const T*, const T*, const int*, T*), T>("orx_blas_avx512_?axpyi");
    for (int n : {-1, 0, 1, 5, 16, 37}) {
        const int size = 20;
        Fenced<int> place(std::max(n, 0));
        // 7 and 20 have no common factor, so the first 20 entries reach every place once, and
        // entry i + 20 meets entry i again.
        for (int i = 0; i < n; ++i) place[i] = i * 7 % size + 1;  // entries 0 and 20 meet, and so on
        Fenced<T> x(place.size()), y(size), moved(place.size()), scattered(size), updated(size);
        for (int i = 0; i < n; ++i) x[i] = T(100 + i);
        // Place p holds the value p, so a gathered entry must equal its own place number.
        for (int k = 0; k < size; ++k) y[k] = T(k + 1);

        gather(&n, y.data(), moved.data(), place.data());
        for (int i = 0; i < n; ++i) EXPECT_EQ(moved[i], T(place[i]));

        std::vector<T> last(size), sum(y.begin(), y.end());
        // The plain loops set the rule for repeated places: scattering keeps the last entry,
        // updating adds them all.
        for (int i = 0; i < n; ++i) last[place[i] - 1] = x[i], sum[place[i] - 1] += T(2) * x[i];
        const T two = 2, zero = real_of<T>(-0.0);
        // The update works on a copy, since y must still hold its first values for
        // gather_and_zero.
        updated = y;
        update(&n, &two, x.data(), place.data(), updated.data());
        scatter(&n, x.data(), place.data(), scattered.data());
        for (int k = 0; k < size; ++k) {
            EXPECT_EQ(scattered[k], last[k]);
            EXPECT_EQ(updated[k], sum[k]);
        }

        // Every place must be zeroed as soon as it is read, so entries from the 20th on find zero.
        gather_and_zero(&n, y.data(), moved.data(), place.data());
        for (int i = 0; i < n; ++i) {
            EXPECT_EQ(moved[i], i < size ? T(place[i]) : T(0)) << "a place that repeats gives its value once";
            EXPECT_EQ(y[place[i] - 1], T(0));
        }
        // With a scalar of minus zero x must not be read: the NaN would spoil the zeros just made.
        std::fill(x.begin(), x.end(), nan_of<T>());
        update(&n, &zero, x.data(), place.data(), y.data());
        // Each of the first 20 entries zeroed another place, so the count is n, held between 0 and
        // 20.
        EXPECT_EQ(std::count(y.begin(), y.end(), T(0)), std::clamp(n, 0, size));
    }
}

TEST(SparseRotation, SeesWhatEarlierEntriesDid) {
    auto rotate = layer_function<void(const int*, double*, const int*, double*, const double*, const double*)>(
        "orx_blas_avx512_droti");
    // Entries 0 and 2 share place 2. The first turns y[1] from 20 into 2 * 20 - 3 * 1 = 37, and
    // the third must start from that: x[2] is 6 + 111 = 117 and y[1] ends as 74 - 9 = 65.
    // Gathering all of y beforehand would use 20 twice.
    const int n = 3, place[] = {2, 1, 2};
    double x[] = {1, 2, 3}, y[] = {10, 20}, c = 2, s = 3;
    rotate(&n, x, place, y, &c, &s);
    EXPECT_EQ(x[0], 2 * 1 + 3 * 20);
    EXPECT_EQ(x[1], 2 * 2 + 3 * 10);
    EXPECT_EQ(x[2], 2 * 3 + 3 * (2 * 20 - 3 * 1));
    EXPECT_EQ(y[0], 2 * 10 - 3 * 2);
    EXPECT_EQ(y[1], 2 * (2 * 20 - 3 * 1) - 3 * 3);
    // c one and s minus zero leave everything as it is, and x must not be read, or y[1] would
    // become NaN.
    c = 1, s = -0.0, x[0] = nan_of<double>();
    rotate(&n, x, place, y, &c, &s);
    EXPECT_EQ(y[1], 65);
}

template <class R> struct ModifiedRotation : testing::Test {};
TYPED_TEST_SUITE(ModifiedRotation, AllReals);

TYPED_TEST(ModifiedRotation, TheFlagSaysWhichEntriesCount) {
    using R = TypeParam;
    const R nan = nan_of<R>();
    auto call = layer_function<void(const int*, R*, const int*, R*, const int*, const R*), R>("orx_blas_avx512_x?rotm");
    struct Case {
        // param stores the matrix by columns, matrix by rows, so h21 and h12 change places between
        // them.
        R param[5], matrix[4];  // flag, h11, h21, h12, h22; then h11, h12, h21, h22 in effect
    };
    // Entries that the flag makes fixed are NaN, so using them shows. Flag -2 means the identity,
    // -1 all four entries, 0 a diagonal of ones, and 1 means h12 = 1 and h21 = -1. A NaN flag acts
    // like 1.
    for (const Case& c : {Case{{-2, nan, nan, nan, nan}, {1, 0, 0, 1}}, Case{{-1, 2, 3, 4, 5}, {2, 4, 3, 5}},
                          Case{{0, nan, 3, 4, nan}, {1, 4, 3, 1}}, Case{{1, 2, nan, nan, 5}, {2, 1, -1, 5}},
                          Case{{nan, 2, nan, nan, 5}, {2, 1, -1, 5}}})
        for (int n : {1, 8, 23})
            for (auto [incx, incy] : increments) {
                std::vector<R> a(n), b(n);
                // Small whole numbers keep every product and sum exact, so equality can be asked
                // for.
                for (int k = 0; k < n; ++k) a[k] = R(k), b[k] = R(2 * k + 1);
                BlasVector<R> x(a, incx), y(b, incy);
                call(&n, x.data(), x.increment(), y.data(), y.increment(), c.param);
                for (int k = 0; k < n; ++k) {
                    EXPECT_EQ(x[k], c.matrix[0] * a[k] + c.matrix[1] * b[k]) << "flag " << c.param[0];
                    EXPECT_EQ(y[k], c.matrix[2] * a[k] + c.matrix[3] * b[k]) << "flag " << c.param[0];
                }
            }
}

TYPED_TEST(ModifiedRotation, MakesTheSecondComponentZero) {
    using R = TypeParam;
    auto call = layer_function<void(R*, R*, R*, const R*, R*), R>("orx_blas_avx512_?rotmg");
    Random random;
    for (int round = 0; round < 1000; ++round) {
        R d1 = std::exp2(random.number<R>() * 40), d2 = std::exp2(random.number<R>() * 40);
        R x = random.number<R>(), y = random.number<R>(), param[5] = {};
        long double size = d1 * exact(x) * x + d2 * exact(y) * y;  // of the pair, which a rotation keeps
        R old_x = x;
        call(&d1, &d2, &x, &y, param);
        long double h11 = param[1], h21 = param[2], h12 = param[3], h22 = param[4];
        // Fixed entries are not stored in param, so they are filled in here, as the flag says,
        // before the matrix is used.
        if (param[0] == 0) h11 = h22 = 1;
        if (param[0] == 1) h12 = 1, h21 = -1;
        EXPECT_LE(roundings(x, h11 * old_x + h12 * y, std::abs(h11 * old_x) + std::abs(h12 * y)), 8);
        // The two terms must cancel up to a few roundings of one of them; this is what the
        // rotation is made for.
        EXPECT_LE(std::abs(h21 * old_x + h22 * y), 8 * std::numeric_limits<R>::epsilon() * std::abs(h22 * y));
        EXPECT_LE(roundings(R(d1 * x * x / size), 1, 1), sizeof(R) == 4 ? 100 : 1e7);  // 2^-12 and 2^-24 are inexact
        // The scaling must keep both weights between about 2^-24 and 2^24.
        EXPECT_TRUE(d1 > 5.9e-8 && d1 < 16777216 && d2 > 5.9e-8 && d2 < 16777216);
    }
}

TYPED_TEST(ModifiedRotation, SpecialPairs) {
    using R = TypeParam;
    auto call = layer_function<void(R*, R*, R*, const R*, R*), R>("orx_blas_avx512_?rotmg");
    const R big = std::numeric_limits<R>::max(), infinite = std::numeric_limits<R>::infinity();
    struct Case {
        R d1, d2, x, y, flag;
    };
    for (auto [d1, d2, x, y, flag] : {Case{-1, 1, 1, 1, -1}, Case{1, 0, 1, 1, -2}, Case{1, 1, 1, 0, -2},
                                      Case{1, 1, 1, 1, 1}, Case{1, -2, 1, 1, -1}}) {
        R param[5] = {7, 7, 7, 7, 7}, new_d1 = d1, new_d2 = d2, new_x = x;
        call(&new_d1, &new_d2, &new_x, &y, param);
        EXPECT_EQ(param[0], flag);
        // Each line checks only the cases with its flag. Flag -2 must leave all as it was, even
        // param[1]. Flag -1 here comes from a negative weight and clears everything.
        EXPECT_TRUE(flag != -2 || (new_d1 == d1 && new_d2 == d2 && new_x == x && param[1] == 7));
        EXPECT_TRUE(flag != -1 || (new_d1 == 0 && new_d2 == 0 && new_x == 0 && param[1] == 0 && param[4] == 0));
        // For two equal pairs d1 becomes 1/2 and x becomes 1 + 1 = 2, which keeps d1 * x * x + d2
        // * y * y = 2. h21 and h12 are fixed by the flag, so their 7 stays.
        EXPECT_TRUE(flag != 1 || (new_d1 == 0.5 && new_x == 2 && param[1] == 1 && param[2] == 7 && param[3] == 7));
    }
    // No power brings these into range; the call must still return.
    for (R d2 : {infinite, big, nan_of<R>(), -R(1) + std::numeric_limits<R>::epsilon(), -R(1)})
        for (R d1 : {R(1), big, infinite}) {
            R param[5], a = d1, b = d2, x = 1, y = 1;
            call(&a, &b, &x, &y, param);
            // param starts uninitialised, so the flag must be written whatever the input; a NaN
            // would fail both comparisons.
            EXPECT_TRUE(param[0] >= -2 && param[0] <= 1);
        }
}

TYPED_TEST(ModifiedRotation, ScalesByPowersOf4096) {
    using R = TypeParam;
    // Before scaling h21 is -1e-5, h12 is 1e8 * 1e-5 = 1000, and the divisor is 1 + 0.01. d2 is
    // then about 9.9e7, above 2^24, so it is divided by 4096 twice while h21 and h22 are
    // multiplied by 4096 once. d1 and x need no scaling, but the flag -1 makes h11 explicit.
    R d1 = 1, d2 = R(1e8), x = 1, y = R(1e-5), param[5];
    layer_function<void(R*, R*, R*, const R*, R*), R>("orx_blas_avx512_?rotmg")(&d1, &d2, &x, &y, param);
    const R tolerance = R(1e-5);
    EXPECT_EQ(param[0], -1);
    EXPECT_EQ(param[1], 1);
    EXPECT_NEAR(param[2], -0.04096, tolerance);
    EXPECT_NEAR(param[3], 1000, 1000 * tolerance);
    EXPECT_EQ(param[4], 4096);
    EXPECT_NEAR(d1, 0.990099, tolerance);
    EXPECT_NEAR(d2, 5.90145, tolerance);
    EXPECT_NEAR(x, 1.01, tolerance);
}

TYPED_TEST(ModifiedRotation, PlainRotationsAreMadeToo) {
    using R = TypeParam;
    auto call = layer_function<void(R*, R*, R*, R*), R>("orx_blas_avx512_?rotg");
    // a * a + b * b would overflow, while the root, about 1.41 times this value, still fits.
    const R huge = std::numeric_limits<R>::max() / 4;
    struct Case {
        R a, b, r, c, s, z;
    };
    // r takes the sign of the larger operand: 3 and -4 give -5. The last value, left in b, is s
    // when a is larger, else 1 / c, and 1 when c is zero: for 3 and -4 it is 1 / -0.6 = -5/3.
    for (auto [a, b, r, c, s, z] :
         {Case{0, 0, 0, 1, 0, 0}, Case{0, 5, 5, 0, 1, 1}, Case{-3, 0, -3, 1, 0, 0},
          Case{3, -4, -5, R(-0.6), R(0.8), -R(5) / 3}, Case{4, 3, 5, R(0.8), R(0.6), R(0.6)},
          Case{huge, huge, R(std::sqrt(2.L) * huge), R(std::sqrt(0.5L)), R(std::sqrt(0.5L)), R(std::sqrt(2.L))}}) {
        R new_c, new_s, new_a = a, new_b = b;
        call(&new_a, &new_b, &new_c, &new_s);
        EXPECT_LE(roundings(new_a, exact(r), std::abs(r)), 2) << a << " " << b;
        EXPECT_LE(roundings(new_b, exact(z), 2), 2) << a << " " << b;
        EXPECT_LE(roundings(new_c, exact(c), 1), 2) << a << " " << b;
        EXPECT_LE(roundings(new_s, exact(s), 1), 2) << a << " " << b;
    }
}

TYPED_TEST(ModifiedRotation, ComplexRotationsOfAnySize) {
    using R = TypeParam;
    using T = std::complex<R>;
    auto call = layer_function<void(T*, const T*, R*, T*), T>("orx_blas_avx512_?rotg");
    Random random;
    // Three powers below the limit leave room for sums, while squares at either end leave the
    // range of R.
    const int range = std::numeric_limits<R>::max_exponent - 3;
    for (int exponent : {0, range, -range})
        for (int difference : {0, 30, -30}) {
            R size_a = std::ldexp(R(1), exponent),
              size_b = std::ldexp(R(1), std::clamp(exponent + difference, -range, range));
            T a = random.number<T>() * size_a, b = random.number<T>() * size_b, r = a, s;
            R c;
            call(&r, &b, &c, &s);
            // r must equal c * a + s * b, and c * b - conj(s) * a must vanish, each measured
            // against the sizes of a and b together.
            Exact<T> exact_c = c, exact_s = exact(s);
            long double size = std::abs(exact(a)) + std::abs(exact(b));
            EXPECT_LE(roundings(r, exact_c * exact(a) + exact_s * exact(b), size), 4) << exponent << " " << difference;
            EXPECT_LE(std::abs(exact_c * exact(b) - std::conj(exact_s) * exact(a)),
                      4 * size * std::numeric_limits<R>::epsilon());
        }
    // With a zero many pairs would do, such as r = 5 with a turned s. The one asked for is c = 0
    // and s = 1, which leaves r equal to b.
    T a = 0, b(3, 4), s;
    R c;
    call(&a, &b, &c, &s);
    EXPECT_EQ(c, 0);
    EXPECT_EQ(s, T(1));
    EXPECT_EQ(a, b);
}

}  // namespace
}  // namespace orx
