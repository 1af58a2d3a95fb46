/*
 * Tests the small building blocks under the numeric code: vectors and their masks, lanes, strided
 * views, memory blocks, a lock and the sine and cosine of half turns. The vector and lane tests
 * run once per element type. Most expected values are small whole numbers that can be worked out
 * by hand; lanes are compared with the same operation on single elements, and the sines with long
 * double.
 */
#include <thread>

#include "core/controls.hpp"
#include "frame/lanes.hpp"
#include "frame/memory.hpp"
#include "frame/view.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {
namespace {

template <class R> struct VectorOf : testing::Test {};
TYPED_TEST_SUITE(VectorOf, AllReals);

TYPED_TEST(VectorOf, MaskedMemoryStopsAtTheMask) {
    using V = vec<TypeParam>;
    constexpr int w = width<V>;
    // For n = 0 both arrays are empty and begin at the unmapped page, so even one masked-out
    // access that really happens stops the test.
    for (int n = 0; n <= w; ++n) {
        Fenced<TypeParam> from(n), to(n);
        std::fill(from.begin(), from.end(), TypeParam(n));
        V v = load<V>(from.data(), first_lanes(n));
        store(to.data(), v, first_lanes(n));
        // n lanes of value n add up to n * n only if the lanes outside the mask are zero.
        EXPECT_EQ(fold(v), n * n);
        EXPECT_EQ(std::count(to.begin(), to.end(), TypeParam(n)), n);
    }
}

TYPED_TEST(VectorOf, GathersAndScattersInLaneOrder) {
    using V = vec<TypeParam>;
    using Index = vec<int, width<V>>;
    // Indexes go up in threes, so 64 elements suffice for up to 22 lanes.
    TypeParam from[64], to[64] = {};
    for (int i = 0; i < 64; ++i) from[i] = TypeParam(i);
    Index index = each_lane<Index>([](int i) { return 3 * i; });
    // The mask leaves out lane 1, which must be zero instead of from[3]; lane 2 reads from[6].
    V v = gather<V>(from, index, ~2u & first_lanes(width<V>));
    EXPECT_EQ(v[1], 0);
    EXPECT_EQ(v[2], 6);
    scatter(to, index, v);
    EXPECT_EQ(to[6], 6);
    scatter(to, Index{}, v);  // every lane to one place: the last one stays
    EXPECT_EQ(to[0], v[width<V> - 1]);
    // Indexes 0, 3 and 6 are below 7, which sets bits 0 to 2; in the next line only lane 2 holds
    // 6, which sets bit 2.
    EXPECT_EQ(mask_of(index < 7), 7u);
    EXPECT_EQ(mask_of(v == 6), 4u);
}

TYPED_TEST(VectorOf, Arithmetic) {
    using V = vec<TypeParam>;
    V a = each_lane<V>([](int i) { return TypeParam(i + 1); });
    // Lane i holds i + 1, so lane 2 gives 3 * 3 - 3 = 6.
    EXPECT_EQ(fma(a, a, -a)[2], 6);
    // Even lanes subtract the last operand and odd lanes add it: 9 - 3 = 6 in lane 2 and 16 + 4 =
    // 20 in lane 3.
    EXPECT_EQ(fma_alternating(a, a, a)[2], 6);
    EXPECT_EQ(fma_alternating(a, a, a)[3], 20);
    EXPECT_EQ(sqrt(a)[3], 2);
    // Lane 4 holds 5, which lies between 2^2 and 2^3; the next line is 3 * 2^3 = 24.
    EXPECT_EQ(exponent(a)[4], 2);
    EXPECT_EQ(scale_by_power(a, a)[2], 24);
    EXPECT_EQ(swap_pairs(a)[2], 4);
    EXPECT_EQ(fold<2>(a)[0] + fold<2>(a)[1], fold(a));
}

// Treats each run of Unit lanes as one element of a square matrix, so a Unit of 2 keeps pairs
// together.
template <int Unit, class R> void transposes() {
    constexpr int w = width<vec<R>>, n = w / Unit;
    vec<R> rows[n];
    // Each lane gets a distinct number that tells its row and place. With w = 8 and Unit = 2, lane
    // 5 of row 1 must end as 2 * 8 + 1 * 2 + 1 = 19, formerly lane 3 of row 2.
    for (int i = 0; i < n; ++i) rows[i] = each_lane<vec<R>>([=](int l) { return R(i * w + l); });
    transpose<Unit>(rows);
    for (int i = 0; i < n; ++i)
        for (int l = 0; l < w; ++l) EXPECT_EQ(rows[i][l], l / Unit * w + i * Unit + l % Unit);
}

TYPED_TEST(VectorOf, Transposes) {
    transposes<1, TypeParam>();
    transposes<2, TypeParam>();
}

template <class T> struct LanesOf : testing::Test {};
TYPED_TEST_SUITE(LanesOf, AllTypes);

// Lanes and single elements are the same arithmetic, to the last bit.
TYPED_TEST(LanesOf, AgreeWithSingleElements) {
    using T = TypeParam;
    using L = Lanes<T>;
    Random random;
    auto a = random.numbers<T>(L::count), b = random.numbers<T>(L::count), c = random.numbers<T>(L::count);
    // Calls the same generic f once on whole lanes and once per element, so the two sides cannot
    // drift apart in what they compute.
    auto in_lanes = [&](auto f) {
        typename L::All all;
        std::vector<T> result(L::count);
        f(L::load(a.data(), all), L::load(b.data(), all), L::load(c.data(), all)).store(result.data(), all);
        for (int k = 0; k < L::count; ++k) EXPECT_TRUE(same_bits(result[k], f(a[k], b[k], c[k]))) << k;
    };
    in_lanes([](auto a, auto b, auto c) { return mul(a, b) - c; });
    in_lanes([](auto a, auto b, auto c) { return madd(a, b, c); });
    in_lanes([](auto a, auto b, auto c) { return fma(a, b, c); });
    in_lanes([](auto a, auto, auto) { return conj(a); });
    // Makes the operand type from a constant: on lanes this must put the same value in each one.
    in_lanes([](auto a, auto, auto) { return decltype(a)(T(0.1)); });
}

TYPED_TEST(LanesOf, GatherThroughIndexes) {
    using T = TypeParam;
    constexpr int n = Lanes<T>::count;
    auto from = Random().numbers<T>(5 * n);
    std::vector<int> index(n);
    // Runs backwards by threes from the very last element; the lowest index is 2 * n + 2, so all
    // stay inside.
    for (int k = 0; k < n; ++k) index[k] = 5 * n - 1 - 3 * k;
    std::vector<T> to(n);
    Lanes<T>::gather(from.data(), index.data()).store(to.data(), typename Lanes<T>::All());
    for (int k = 0; k < n; ++k) EXPECT_EQ(to[k], from[index[k]]) << k;
}

TEST(Views, TransposeAndReverseByStrides) {
    int a[12];
    for (int i = 0; i < 12; ++i) a[i] = i;
    // Steps of 1 between rows and 4 between columns: m(2, 1) is a[2 + 4]. The block from (1, 1)
    // has m(2, 2) = 10 at its own (1, 1).
    Matrix<int> m{a, 1, 4};  // 4 x 3, by columns
    EXPECT_EQ(m(2, 1), 6);
    EXPECT_EQ(m.transposed()(1, 2), 6);
    EXPECT_EQ(m.block(1, 1).row(1)[1], 10);
    EXPECT_EQ(m.column(2).reversed(4)[0], 11);
    // With a negative step, BLAS vectors start at the far end: element 0 is a[3 * 2] and element 3
    // is a[0].
    EXPECT_EQ(blas_vector(a, 4, -2)[0], 6);
    EXPECT_EQ(blas_vector(a, 4, -2)[3], 0);
}

TEST(Memory, RefusedAndImpossibleBlocksAreEmpty) {
    int before = orx_core_live_blocks();
    {
        Block<double> first(100), kept(std::move(first));
        EXPECT_TRUE(kept && !first);
        EXPECT_EQ(uintptr_t(kept.data()) % 128, 0u);
        EXPECT_FALSE(Block<double>(int64_t(1) << 29));  // 2^32 bytes
        EXPECT_FALSE(Block<double>(-1));
        // Lets one request pass and refuses the next one. The blocks below are temporaries, freed
        // at once, so only kept still counts at the end.
        orx_core_refuse_memory(2, 1);
        EXPECT_TRUE(Block<float>(1));
        EXPECT_FALSE(Block<float>(1));
        EXPECT_TRUE(Block<float>(1));
        EXPECT_EQ(orx_core_live_blocks(), before + 1);
    }
    EXPECT_EQ(orx_core_live_blocks(), before);
}

TEST(Core, LockExcludesOtherThreads) {
    int word = 0, count = 0;
    auto work = [&] {
        for (int i = 0; i < 10000; ++i) {
            orx_serv_lock(&word);
            // A plain increment on purpose: without exclusion, two threads could read the same
            // value and the total would fall short.
            ++count;
            orx_serv_unlock(&word);
        }
    };
    std::thread a(work), b(work);
    a.join(), b.join();
    EXPECT_EQ(count, 20000);
}

TEST(Core, SineAndCosineOfHalfTurnsAreExact) {
    for (int quarters = -9; quarters <= 9; ++quarters) {
        double s, c;
        orx_serv_libm_sincospi(quarters / 2.0, &s, &c);
        // The remainder of a negative number is negative in C++, so 4 is added: -9 gives -1, then
        // 3, where the sine is -1.
        int turn = (quarters % 4 + 4) % 4;
        EXPECT_EQ(s, turn == 1 ? 1 : turn == 3 ? -1 : 0);
        EXPECT_EQ(c, turn == 0 ? 1 : turn == 2 ? -1 : 0);
    }
    double s, c;
    orx_serv_libm_sincospi(1.0 / 6, &s, &c);
    EXPECT_NEAR(s, 0.5, 1e-16);
    EXPECT_NEAR(c, std::sqrt(0.75), 2e-16);
    for (int i = 1; i < 10000; ++i) {
        orx_serv_libm_sincospi(i / 20000.0, &s, &c);
        // Uses the same rounded quotient as the call, so the error of the division is not charged
        // to the function.
        long double angle = i / 20000.0 * std::acos(-1.0L);
        // The size is the value itself, so the bound is relative even for the smallest sines.
        EXPECT_LE(roundings(s, sinl(angle), sinl(angle)), 1);
        EXPECT_LE(roundings(c, cosl(angle), cosl(angle)), 1);
    }
}

}  // namespace
}  // namespace orx
