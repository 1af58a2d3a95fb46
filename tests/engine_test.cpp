/*
 * Runs the discrete Fourier transforms behind the ubx_dft functions and compares their results
 * with sums taken from the definition in long double. Spec owns a descriptor for one length and
 * kind, and Engine holds the random source and the judge that the typed tests share. A test makes
 * the descriptor, takes a work buffer of the size it asks for, transforms fenced arrays and judges
 * one result by the definition. Other call forms are then compared with that result bit for bit,
 * which is far cheaper. The last two tests cover status codes and refused memory.
 */
#include "dft_engine/engine.hpp"

#include "core/controls.hpp"
#include "tests/dft_oracle.hpp"
#include "tests/fenced.hpp"

namespace orx {
namespace {

// Every short length, then one at least for each way that longer ones go: products of all primes, large primes, powers
// on both sides of the caches.
std::vector<int> lengths() {
    std::vector<int> all(260);
    // Gives 1 to 260 without a gap; the list below starts above 260, so no length comes twice.
    for (int i = 0; i < 260; ++i) all[i] = i + 1;
    // 289 is 17 squared and 2187 is 3 to the seventh; 15015 is 3 * 5 * 7 * 11 * 13; 4093, 4099 and
    // 65521 are primes; 1048576 is 2 to the twentieth.
    for (int n : {289,  500,  1000,  1156,  1458,  1920,  2187,  4093,  4096,   4099,
                  5000, 6000, 15015, 16384, 30030, 65521, 65536, 98304, 262144, 1048576})
        all.push_back(n);
    return all;
}

// Owns one descriptor from construction to the end of the scope. R and K must be the same in all
// three calls, because a descriptor of another kind is refused.
template <class R, Kind K> struct Spec {
    ubx_dft_spec<R>* spec = nullptr;

    // Uses EXPECT, as ASSERT returns from its function and cannot stand in a constructor. The
    // default flag 8 scales neither direction, so results compare directly with the plain sums.
    explicit Spec(int n, int flag = 8) { EXPECT_EQ((ubx_dft_init_alloc<R, K>(&spec, n, flag, 0)), ubx_status_ok) << n; }
    // A copy would hold the same pointer, and the second destructor would free it again.
    Spec(const Spec&) = delete;
    ~Spec() { EXPECT_EQ((ubx_dft_free<R, K>(spec)), ubx_status_ok); }
    operator const ubx_dft_spec<R>*() const { return spec; }

    // Ends at an unmapped page and begins between two boundaries.
    Fenced<char> work() const {
        int bytes = 0;
        EXPECT_EQ((ubx_dft_get_bufsize<R, K>(spec, &bytes)), ubx_status_ok);
        return Fenced<char>(bytes);
    }
};

template <class R> struct Engine : testing::Test {
    using C = std::complex<R>;
    Random random;
    // Forward roots of the length judged last. They are kept between calls because both directions
    // and several results need the same ones.
    std::vector<Wide> roots;

    // Judges all results of short transforms and some of long ones, in roundings of their usual size.
    void judge(const std::vector<C>& x, const C* result, Direction direction, int last = 1 << 30) {
        const int n = int(x.size());
        // The root of the summed squares of the input is the root mean square size of the results
        // (Parseval), so errors are measured against a typical result and not against one that
        // happens to be near zero.
        long double size = 0;
        for (const C& a : x) size += std::norm(exact(a));
        size = std::sqrt(size);
        // The length alone decides whether the table is still good, since it depends on nothing
        // else; backward sums read the same forward roots.
        if (int(roots.size()) != n) {
            roots.resize(n);
            for (int m = 0; m < n; ++m) roots[m] = root_of_unity(m, n, Direction::forward);
        }
        // Below 300 each result is checked. For n = 1000 the step is 1 + 1000 / 7 = 143, which
        // gives the seven results 0, 143, ... 858; for 1048576 it is 524289, which gives two. Each
        // check costs n products, so checking all of a long transform would take n squared.
        for (int k = 0; k < std::min(n, last + 1); k += n < 300 ? 1 : 1 + n / (n < 100000 ? 7 : 2)) {
            // The backward root for k is the forward root for n - k, so stepping by n - k walks
            // the forward table in the other direction.
            const int step = direction == Direction::forward || k == 0 ? k : n - k;
            Wide sum = 0;
            // m is j * step modulo n, kept in range by one subtraction. The product itself would
            // not fit an int for the longest lengths.
            for (int j = 0, m = 0; j < n; ++j, m = m + step < n ? m + step : m + step - n) sum += Wide(x[j]) * roots[m];
            // The bound grows with the logarithm of n: 3 for n = 1 and 23 for n = 1024. A failure
            // returns from judge alone, so callers have to ask HasFatalFailure.
            ASSERT_LE(roundings(result[k], sum, size), 3 + 2 * std::log2(n)) << n << " at " << k;
        }
    }
};
TYPED_TEST_SUITE(Engine, AllReals);

// The out-of-place complex result is judged by the definition; the in-place and the split results
// must then equal it to the last bit.
TYPED_TEST(Engine, ComplexAndSplitDataFollowTheDefinition) {
    using R = TypeParam;
    using C = std::complex<R>;
    for (int n : lengths()) {
        Spec<R, Kind::complex> spec(n);
        Spec<R, Kind::split> split(n);
        auto x = this->random.template numbers<C>(n);
        Fenced<C> src(x), dst(n);
        Fenced<R> re(n), im(n);
        auto work = spec.work(), split_work = split.work();
        // std::complex<R> is laid out as two adjacent R, real part first, so the same memory can
        // be passed as interleaved reals.
        auto reals = [](Fenced<C>& data) { return reinterpret_cast<R*>(data.data()); };
        for (Direction direction : {Direction::forward, Direction::backward}) {
            bool forward = direction == Direction::forward;
            auto run = forward ? ubx_dft_fwd<R> : ubx_dft_inv<R>;
            auto run_split = forward ? ubx_dft_fwd_split<R> : ubx_dft_inv_split<R>;
            ASSERT_EQ(run(reals(src), reals(dst), spec, work.data(), nullptr), ubx_status_ok);
            this->judge(x, dst.data(), direction);
            // The transform must leave its input as it was; x still has the original values to
            // compare with.
            ASSERT_TRUE(same_bits(src, Fenced<C>(x), 0, n)) << n;
            // A new copy for each direction, because the call overwrites it.
            Fenced<C> in_place(x);
            // Without a work buffer the engine has to find its own memory, and that must not
            // change a bit.
            ASSERT_EQ(run(reals(in_place), reals(in_place), spec, nullptr, nullptr), ubx_status_ok);
            ASSERT_TRUE(same_bits(in_place, dst, 0, n)) << n;
            // The split transform below writes over re and im, so they are filled again for the
            // second direction.
            for (int j = 0; j < n; ++j) re[j] = x[j].real(), im[j] = x[j].imag();
            ASSERT_EQ(run_split(re.data(), im.data(), re.data(), im.data(), split, split_work.data(), nullptr),
                      ubx_status_ok);
            for (int k = 0; k < n; ++k) ASSERT_TRUE(same_bits(C(re[k], im[k]), dst[k])) << n << " at " << k;
        }
        // Stops after the first bad length, also when the failure happened inside judge, which
        // could not end this test itself.
        if (this->HasFatalFailure()) return;
    }
}

// Takes the full spectrum as the reference, rebuilds the two shorter orders from it and then goes
// back from two of the three to the input.
TYPED_TEST(Engine, RealSpectraComeInThreeOrders) {
    using R = TypeParam;
    using C = std::complex<R>;
    for (int n : lengths()) {
        Spec<R, Kind::real> spec(n);
        auto work = spec.work();
        auto x = this->random.template numbers<R>(n);
        // The full form has n / 2 + 1 complex numbers: 6 reals for n = 4 and also 6 for n = 5. The
        // other two orders fit in n reals.
        Fenced<R> src(x), packed(n), nyqlast(n), full(n % 2 ? n + 1 : n + 2), back(n);
        ASSERT_EQ(ubx_dft_fwd_real<R>(src.data(), full.data(), spec, work.data()), ubx_status_ok);
        ASSERT_EQ(ubx_dft_fwd_real_full<R>(src.data(), full.data(), spec, work.data()), ubx_status_ok);
        ASSERT_EQ(ubx_dft_fwd_real<R>(src.data(), packed.data(), spec, nullptr), ubx_status_ok);
        ASSERT_EQ(ubx_dft_fwd_real_nyqlast<R>(src.data(), nyqlast.data(), spec, work.data()), ubx_status_ok);
        ASSERT_TRUE(same_bits(src, Fenced<R>(x), 0, n)) << n;

        auto spectrum = reinterpret_cast<C*>(full.data());
        // Judges results 0 to n / 2 only; the upper half of a real input's spectrum is the
        // conjugate of the lower and is not stored.
        this->judge(std::vector<C>(x.begin(), x.end()), spectrum, Direction::forward, n / 2);
        ASSERT_EQ(spectrum[0].imag(), 0);
        if (n % 2 == 0) {
            ASSERT_EQ(spectrum[n / 2].imag(), 0);
        }
        // Drops the zero imaginary part of result 0 and, for even n, the one of result n / 2. For
        // n = 4 the full r0 0 r1 i1 r2 0 becomes r0 r1 i1 r2.
        std::vector<R> expected = {full[0]};
        expected.insert(expected.end(), full.begin() + 2, full.begin() + 1 + n);
        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), nyqlast.begin())) << n;
        // Packed order has the middle result second, so the last element moves there: r0 r1 i1 r2
        // becomes r0 r2 r1 i1. Odd lengths have no middle result, and both orders agree.
        if (n % 2 == 0) std::rotate(expected.begin() + 1, expected.end() - 1, expected.end());
        ASSERT_TRUE(std::equal(expected.begin(), expected.end(), packed.begin())) << n;

        // Forward and back without scaling gives n times the input. The comparison is negated so
        // that a NaN counts as a failure.
        auto restored = [&](const R* y) {
            for (int j = 0; j < n; ++j)
                if (!(roundings(y[j], exact(x[j]) * n, n) <= 4 + 4 * std::log2(n))) return false;
            return true;
        };
        ASSERT_EQ(ubx_dft_inv_real<R>(packed.data(), back.data(), spec, work.data()), ubx_status_ok);
        ASSERT_TRUE(restored(back.data())) << n;
        ASSERT_EQ(ubx_dft_inv_real<R>(packed.data(), packed.data(), spec, work.data()), ubx_status_ok);
        ASSERT_TRUE(same_bits(packed, back, 0, n)) << n;
        // If it were read, the NaN would spread into the results and the comparison with back
        // would fail.
        if (n > 1) full[1] = nan_of<R>();  // is not read
        ASSERT_EQ(ubx_dft_inv_real_full<R>(full.data(), full.data(), spec, work.data()), ubx_status_ok);
        ASSERT_TRUE(same_bits(full, back, 0, n)) << n;
        if (this->HasFatalFailure()) return;
    }
}

// A round trip gives n times the input under flag 8 and the input itself under 1, 2 and 4. Each
// direction's share is not looked at, only their product.
TYPED_TEST(Engine, FlagsScale) {
    using R = TypeParam;
    using C = std::complex<R>;
    for (int n : {1, 15, 64, 100, 675, 1009, 100000})
        for (int flag : {1, 2, 4, 8}) {
            Spec<R, Kind::complex> spec(n, flag);
            auto x = this->random.template numbers<C>(n), y = x;
            auto data = reinterpret_cast<R*>(y.data());
            ubx_dft_fwd<R>(data, data, spec, nullptr);
            ubx_dft_inv<R>(data, data, spec, nullptr);
            Exact<R> factor = flag == 8 ? n : 1;
            // Looks at no more than about fifty places: for n = 100000 the step is 2001.
            for (int j = 0; j < n; j += 1 + n / 50)
                ASSERT_LE(roundings(y[j], exact(x[j]) * factor, factor), 4 + 4 * std::log2(n)) << n << " flag " << flag;
            Spec<R, Kind::real> real(n, flag);
            auto reals = this->random.template numbers<R>(n), turned = reals;
            ubx_dft_fwd_real<R>(turned.data(), turned.data(), real, nullptr);
            ubx_dft_inv_real<R>(turned.data(), turned.data(), real, nullptr);
            for (int j = 0; j < n; j += 1 + n / 50)
                ASSERT_LE(roundings(turned[j], exact(reals[j]) * factor, factor), 4 + 4 * std::log2(n)) << n;
            // A factor passed by pointer must win for each of the four flags, so the expected
            // value does not depend on flag.
            R third = R(1) / 3;  // takes the place of the flag's
            auto z = x;
            // The plus turns the Spec into its raw pointer. R is deduced from the arguments here,
            // and deduction does not look through a conversion operator.
            ubx_dft_fwd(reinterpret_cast<R*>(x.data()), reinterpret_cast<R*>(z.data()), +spec, nullptr, &third);
            // Result 0 is the plain sum of the input, because all its roots are one; this checks
            // the factor without a full transform.
            Wide sum = 0;
            for (C a : x) sum += exact(a);
            ASSERT_LE(roundings(z[0], sum / 3.0L, std::sqrt((long double)n)), 4 + 2 * std::log2(n)) << n;
        }
}

TYPED_TEST(Engine, ErrorsHaveAnOrder) {
    using R = TypeParam;
    const int limit = longest_vector<R>;
    ubx_dft_spec<R>* none = nullptr;
    int spec, init, work;
    // Rows with two faults fix which one is reported: size 0 with flag 3 is a bad size, and twice
    // the limit with flag 0 is a bad flag before it is a bad order.
    for (auto [status, n, flag] : {std::tuple(ubx_status_bad_size, 0, 3),
                                   {ubx_status_bad_size, -5, 8},
                                   {ubx_status_bad_flag, 16, 3},
                                   {ubx_status_bad_flag, 2 * limit, 0},
                                   {ubx_status_bad_order, 2 * limit, 8},
                                   {ubx_status_bad_size, limit + 1, 8},
                                   {ubx_status_bad_size, limit - 5, 8},  // a large prime factor
                                   {ubx_status_ok, 1, 4}}) {
        EXPECT_EQ((ubx_dft_get_size<R, Kind::complex>(n, flag, 0, &spec, &init, &work)), status) << n;
        // Only failing rows allocate into none, so it must still be null after the loop. The
        // status for success is zero.
        if (status) {
            EXPECT_EQ((ubx_dft_init_alloc<R, Kind::complex>(&none, n, flag, 0)), status) << n;
        }
        // A missing output pointer is reported before a bad size, flag or order, whatever the row
        // holds.
        EXPECT_EQ((ubx_dft_init_alloc<R, Kind::complex>(nullptr, n, flag, 0)), ubx_status_null_pointer);
        EXPECT_EQ((ubx_dft_get_size<R, Kind::complex>(n, flag, 0, &spec, nullptr, &work)), ubx_status_null_pointer);
    }
    EXPECT_EQ(none, nullptr);

    Spec<R, Kind::complex> complex(20);
    Spec<R, Kind::split> split(20);
    R data[40];
    EXPECT_EQ(ubx_dft_fwd<R>(nullptr, data, nullptr, nullptr), ubx_status_null_pointer);
    // The order for a transform is a null descriptor, then a wrong kind, then null data: this call
    // has the last two faults and reports the kind.
    EXPECT_EQ(ubx_dft_fwd<R>(nullptr, data, split, nullptr), ubx_status_wrong_spec);
    EXPECT_EQ(ubx_dft_fwd<R>(nullptr, data, complex, nullptr), ubx_status_null_pointer);
    EXPECT_EQ(ubx_dft_inv<R>(data, nullptr, complex, nullptr), ubx_status_null_pointer);
    EXPECT_EQ(ubx_dft_inv_split<R>(data, data, data, nullptr, complex, nullptr), ubx_status_wrong_spec);
    EXPECT_EQ(ubx_dft_inv_split<R>(data, data, data, nullptr, split, nullptr), ubx_status_null_pointer);
    EXPECT_EQ((ubx_dft_get_bufsize<R, Kind::split>(complex, &work)), ubx_status_wrong_spec);
    // Here a null output comes before the wrong kind.
    EXPECT_EQ((ubx_dft_get_bufsize<R, Kind::split>(complex, nullptr)), ubx_status_null_pointer);
    // The refused call must leave the descriptor alive, since split's own destructor still frees
    // it and expects success.
    EXPECT_EQ((ubx_dft_free<R, Kind::complex>(split.spec)), ubx_status_wrong_spec);
}

TYPED_TEST(Engine, RefusedMemoryLeavesNothingBehind) {
    using R = TypeParam;
    int live = orx_core_live_blocks();
    for (int n : {1000, 1009}) {
        ubx_dft_spec<R>* spec = nullptr;
        ubx_status status = ubx_status_no_memory;
        // Refuses the first request, then the second and so on, until the number lies past the
        // last request and the call succeeds. Thus each allocation in the set-up fails once.
        for (int request = 1; status; ++request) {
            orx_core_refuse_memory(request, 1);
            status = ubx_dft_init_alloc<R, Kind::complex>(&spec, n, 8, 0);
            ASSERT_TRUE(status == ubx_status_ok || status == ubx_status_no_memory);
            // A failed set-up gives back whatever it had taken, and a finished descriptor is
            // exactly one block.
            ASSERT_EQ(orx_core_live_blocks(), status ? live : live + 1);
        }
        auto x = this->random.template numbers<R>(2 * n), before = x;
        // With no work buffer this length needs memory, so the call must fail before it writes
        // anything to the data, which is both input and output.
        orx_core_refuse_memory(1, 1);
        EXPECT_EQ(ubx_dft_fwd<R>(x.data(), x.data(), spec, nullptr), ubx_status_no_memory);
        EXPECT_EQ(x, before);
        EXPECT_EQ((ubx_dft_free<R, Kind::complex>(spec)), ubx_status_ok);
        EXPECT_EQ(orx_core_live_blocks(), live);
    }
}

}  // namespace
}  // namespace orx
