/*
 * Compares the codelets, whole transforms, real lines and networks with a reference transform on
 * random data, within an error limit that grows with the logarithm of the length. A typical test
 * lays its input out with gaps of NaN, runs the routine, reads the results back, compares them
 * with dft and finally asks whether the gaps survived. That last step depends on the reading
 * before it, because Field learns which elements are results from the accesses made to them. Other
 * tests compare bits between two runs instead, to show that placement or overlap makes no
 * difference.
 */
#include "dft_engine/codelets/codelets.hpp"

#include "dft_engine/network.hpp"
#include "tests/dft_oracle.hpp"
#include "tests/fenced.hpp"

namespace orx {
namespace {

constexpr Direction directions[] = {Direction::forward, Direction::backward};

// Data whose gaps are poisoned: whoever reads one spoils a result, whoever writes one is found out.
template <class R> struct Field {
    using C = std::complex<R>;
    Fenced<C> data;
    // Marks what has been accessed by index; the rest counts as a gap.
    std::vector<bool> used;

    explicit Field(size_t size) : data(size), used(size) { std::fill(data.begin(), data.end(), nan_of<C>()); }
    // Reading marks an element as well as writing does. A test therefore indexes only elements
    // that belong to the data, and reads all results before it calls gaps_survive.
    C& operator[](size_t i) {
        used[i] = true;
        return data[i];
    }
    // Access through this pointer marks nothing, so what a routine writes into a gap is still
    // found.
    R* reals() { return reinterpret_cast<R*>(data.data()); }
    bool gaps_survive() const {
        // Bits are compared because a NaN is not equal to itself.
        for (size_t i = 0; i < data.size(); ++i)
            if (!used[i] && !same_bits(data[i], nan_of<C>())) return false;
        return true;
    }
};

template <class R> struct Codelets : testing::Test {
    using C = std::complex<R>;
    Random random;

    // Lengths without a codelet give null and are left out. A codelet longer than 80 would escape
    // the tests unless this bound grows.
    std::vector<const Codelet<R>*> all() {
        std::vector<const Codelet<R>*> found;
        for (int n = 1; n <= 80; ++n)
            if (auto one = codelet<R>(n)) found.push_back(one);
        return found;
    }

    // x times a row of factors, the first of which is left out.
    std::vector<Wide> twiddled(const std::vector<C>& x, const std::vector<C>& w, int row, Direction direction) {
        std::vector<Wide> product(x.begin(), x.end());
        // Row 0 has no factors, so the table starts with row 1: for 4 elements, element 3 of row 2
        // takes w[7]. Backward transforms use the conjugate of the same table.
        for (size_t j = 1; row > 0 && j < x.size(); ++j) {
            Wide factor(w[(row - 1) * x.size() + j]);
            product[j] *= direction == Direction::forward ? factor : std::conj(factor);
        }
        return product;
    }
    std::vector<C> factors(int n, int rows) {
        auto w = random.numbers<C>(n * rows);
        // The first factor of a row is not meant to be used. As a NaN it spoils the results of a
        // codelet that multiplies by it.
        for (int row = 0; row < rows; ++row) w[row * n] = nan_of<C>();
        return w;
    }
    // The limit is 3 for length 1 and 27 for length 64.
    double allowed(int n) { return 3 + 4 * std::log2(n); }
};
TYPED_TEST_SUITE(Codelets, AllReals);

TYPED_TEST(Codelets, LengthsAreThoseThatPlansAreMadeOf) {
    std::vector<int> lengths, whole;
    for (auto one : this->all()) lengths.push_back(one->length);
    for (int n = 1; n <= 2000; ++n)
        if (whole_transform<TypeParam>(n, Direction::forward)) whole.push_back(n);
    // Both lists are exact: adding or dropping a length in the library means changing them here.
    // The search for whole transforms goes on to 2000, so a new one between 1024 and there is
    // noticed too.
    EXPECT_EQ(lengths, (std::vector{1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21,
                                    22, 23, 24, 25, 27, 29, 31, 32, 37, 41, 43, 47, 49, 53, 59, 61, 64, 67, 71, 73}));
    EXPECT_EQ(whole, (std::vector{1,  2,  3,  4,  5,  6,  7,  8,  9,  10,  11,  12,  13,  14,  15,  16,  24,
                                  30, 32, 36, 48, 50, 60, 64, 72, 96, 100, 108, 128, 256, 480, 512, 1024}));
}

TYPED_TEST(Codelets, ColumnsFollowTheDefinition) {
    using R = TypeParam;
    using C = std::complex<R>;
    // W is 8 for float and 4 for double. The column counts below lie at, just below and beyond it,
    // so that incomplete groups of columns are met as well.
    constexpr int W = 32 / sizeof(R);
    const R half = 0.5;
    for (auto one : this->all())
        for (Direction direction : directions)
            for (auto [columns, count, first, scale] :
                 {std::tuple(1, 3, 0, &half), {W, 1, 0, nullptr}, {W - 1, 2, 3, nullptr}, {2 * W + 1, 3, 0, nullptr}}) {
                // Source lines are two elements longer than the columns need, destination lines
                // one, so mixing up the two strides shows.
                const int n = one->length, in = columns + 2, out = columns + 1;
                SCOPED_TRACE(testing::Message() << n << (int(direction) ? " backward, " : " forward, ") << columns);
                auto w = this->factors(n, first + count);
                // The gap after the last line is cut off, which puts the last element at the end
                // of the array. With n = 4, count = 1 and 4 columns, src has 4 * 6 - 2 = 22
                // elements, the last of them at 3 * 6 + 3 = 21.
                Field<R> src(size_t(count) * n * in - 2), dst(size_t(count) * n * out - 1);
                auto x = this->random.template numbers<C>(n);
                // Column c holds x rotated by c places, so a result delivered to the wrong column
                // differs from the expected one.
                for (int b = 0; b < count; ++b)
                    for (int c = 0; c < columns; ++c)
                        for (int j = 0; j < n; ++j) src[(b * n + j) * in + c] = x[(j + c) % n];
                // Strides count reals, hence twice the number of complex elements.
                ColumnPass<R> pass{src.reals(), dst.reals(), 2 * in, 2 * out, columns, count, 2 * n * in, 2 * n * out};
                // Block b takes the factors of row first + b: with first = 3 and two blocks, rows
                // 3 and 4. This checks a pass that starts in the middle of the table.
                pass.first = first;
                pass.scale = scale;
                // The cases with one block have first = 0, and row 0 needs no factors.
                if (count > 1) pass.twiddles = reinterpret_cast<R*>(w.data());
                one->columns(pass, direction);
                for (int b = 0; b < count; ++b)
                    for (int c = 0; c < columns; ++c) {
                        std::vector<C> column(n), result(n);
                        for (int j = 0; j < n; ++j) column[j] = x[(j + c) % n], result[j] = dst[(b * n + j) * out + c];
                        // The factors apply before the transform and the scale after it.
                        auto expected = dft(this->twiddled(column, w, first + b, direction), direction);
                        for (Wide& e : expected) e *= scale ? *scale : 1;
                        ASSERT_LE(worst_error(result, expected), this->allowed(n)) << b << " " << c;
                    }
                ASSERT_TRUE(dst.gaps_survive());
            }
}

TYPED_TEST(Codelets, RowsFollowTheDefinition) {
    using R = TypeParam;
    using C = std::complex<R>;
    constexpr int W = 32 / sizeof(R);
    for (auto one : this->all())
        for (Direction direction : directions)
            for (int count : {1, W, 2 * W + 1, 130}) {
                // Input row r is contiguous from r * n, while its result k goes to r + k * stride,
                // so the output is transposed. One element per line is left as a gap.
                const int n = one->length, stride = count + 1;
                SCOPED_TRACE(testing::Message() << n << (int(direction) ? " backward, " : " forward, ") << count);
                auto w = this->factors(n, count - 1);
                // The table has count - 1 rows and no more, as row 0 takes none; reading past it
                // would leave the array.
                Fenced<C> fenced_w(w);
                auto all = this->random.template numbers<C>(n * count);
                Fenced<C> src(all);
                Field<R> dst(size_t(n) * stride - 1);
                one->rows({reinterpret_cast<R*>(src.data()), dst.reals(), stride, count,
                           reinterpret_cast<R*>(fenced_w.data())},
                          direction);
                for (int r = 0; r < count; ++r) {
                    std::vector<C> row(&all[r * n], &all[r * n] + n), result(n);
                    for (int k = 0; k < n; ++k) result[k] = dst[r + k * stride];
                    // Only rows 0 and 1 of each seven, and the last, are compared, to save
                    // reference transforms. The copy above must still run for all rows, since it
                    // marks their elements as used.
                    if (r % 7 > 1 && r != count - 1) continue;
                    ASSERT_LE(worst_error(result, dft(this->twiddled(row, w, r, direction), direction)),
                              this->allowed(n))
                        << r;
                }
                ASSERT_TRUE(dst.gaps_survive());
            }
}

TYPED_TEST(Codelets, WholeTransformsWorkInPlaceToo) {
    using R = TypeParam;
    using C = std::complex<R>;
    constexpr int W = 32 / sizeof(R);
    const R half = 0.5;
    for (int n = 1; n <= 1024; ++n)
        for (Direction direction : directions) {
            auto transform = whole_transform<R>(n, direction);
            for (auto [count, scale] :
                 {std::pair<int, const R*>(1, nullptr), {1, &half}, {2, &half}, {2 * W + 1, nullptr}}) {
                // Most lengths have no whole transform.
                if (!transform) continue;
                SCOPED_TRACE(testing::Message() << n << (int(direction) ? " backward, " : " forward, ") << count);
                // Lines are n + 1 apart in the source and n + 3 in the destination, without a gap
                // after the last line.
                Field<R> src(size_t(count) * (n + 1) - 1), dst(size_t(count) * (n + 3) - 3);
                auto x = this->random.template numbers<C>(n * count);
                for (int i = 0; i < n * count; ++i) src[i / n * (n + 1) + i % n] = x[i];
                // The separate destination comes first, because the run in place overwrites the
                // source.
                transform(src.reals(), dst.reals(), count, 2 * (n + 1), 2 * (n + 3), scale);
                transform(src.reals(), src.reals(), count, 2 * (n + 1), 2 * (n + 1), scale);
                for (int t = 0; t < count; ++t) {
                    std::vector<C> line(&x[t * n], &x[t * n] + n), result(n), in_place(n);
                    for (int k = 0; k < n; ++k) result[k] = dst[t * (n + 3) + k], in_place[k] = src[t * (n + 1) + k];
                    ASSERT_TRUE(same_bits(result, in_place, 0, n)) << t;
                    // For long lines the reference is computed for the last line only. The
                    // comparison of bits above still covers all of them.
                    if (n > 128 && t < count - 1) continue;
                    auto expected = dft(line, direction);
                    for (Wide& e : expected) e *= scale ? *scale : 1;
                    ASSERT_LE(worst_error(result, expected), this->allowed(n)) << t;
                }
                ASSERT_TRUE(src.gaps_survive() && dst.gaps_survive());
            }
        }
}

TYPED_TEST(Codelets, RealLinesMayOverlapTheirSource) {
    using R = TypeParam;
    for (int n = 1; n <= 40; ++n) {
        auto forward = real_line<R>(n, Direction::forward), backward = real_line<R>(n, Direction::backward);
        // Real lines exist for lengths 1 to 16 and for 32.
        ASSERT_EQ(forward != nullptr, n <= 16 || n == 32);
        if (!forward) continue;
        auto x = this->random.template numbers<R>(n);
        // The spare element lets the same data be shifted by one place below.
        Fenced<R> data(n + 1), packed(n), back(n);
        std::copy(x.begin(), x.end(), data.begin());
        forward(data.data(), packed.data(), nullptr);
        auto spectrum = dft(x, Direction::forward);
        std::vector<std::complex<R>> result(n / 2 + 1);
        for (int k = 0; k <= n / 2; ++k) {
            bool whole = k == 0 || 2 * k == n;
            // The spectrum is packed into n reals: element 0 first, then for even n the real
            // element n / 2, then pairs. With n = 6, k = 1 is at 2 and k = 3 at 1; with n = 5, k =
            // 1 is at 1 and k = 2 at 3.
            const R* at = &packed[k == 0 ? 0 : 2 * k == n ? 1 : 2 * k - n % 2];
            result[k] = {at[0], whole ? 0 : at[1]};
        }
        ASSERT_LE(worst_error(result, spectrum), this->allowed(n)) << n;
        backward(packed.data(), back.data(), nullptr);
        // Forward and backward without a scale multiply the data by n.
        for (int j = 0; j < n; ++j) ASSERT_LE(roundings(back[j], exact(x[j]) * n, n), this->allowed(n)) << n;
        // Here the output lies one place to the right of the input, and in the backward call one
        // to the left, so both directions of overlap are tried. The second call takes its input
        // from the first.
        forward(data.data(), data.data() + 1, nullptr);
        ASSERT_TRUE(std::equal(packed.begin(), packed.end(), data.begin() + 1)) << n;
        backward(data.data() + 1, data.data(), nullptr);
        ASSERT_TRUE(std::equal(back.begin(), back.end(), data.begin())) << n;
    }
}

// Callers cut their columns as they like, among threads for example: the cut must not show, nor a NaN next door.
TYPED_TEST(Codelets, AColumnHasTheSameBitsWhereverItStands) {
    using R = TypeParam;
    using C = std::complex<R>;
    // This makes 17 columns for float and 9 for double.
    constexpr int columns = 2 * 32 / sizeof(R) + 1;
    for (auto one : this->all()) {
        const int n = one->length;
        auto x = this->random.template numbers<C>(n);
        std::vector<C> alone = x, all(n * columns, nan_of<C>());
        auto run = [&](std::vector<C>& data, int width) {
            auto reals = reinterpret_cast<R*>(data.data());
            one->columns({reals, reals, 2 * width, 2 * width, width}, Direction::backward);
        };
        run(alone, 1);
        for (int c = 0; c < columns; ++c) {
            // Refilled for each position, since the run in place has overwritten everything. The
            // neighbours are NaN, so a value leaking from one column to another shows.
            std::fill(all.begin(), all.end(), nan_of<C>());
            for (int j = 0; j < n; ++j) all[j * columns + c] = x[j];
            run(all, columns);
            for (int k = 0; k < n; ++k) ASSERT_TRUE(same_bits(all[k * columns + c], alone[k])) << n << " " << c;
        }
    }
}

template <class R, int N> void compare_layouts() {
    Random random;
    auto re = random.numbers<R>(N * Split<R>::count), im = random.numbers<R>(N * Split<R>::count);
    std::vector<std::complex<R>> x(N), result(N);
    // The reference takes only the first lane of each vector, which is also the lane kept from the
    // results.
    for (int j = 0; j < N; ++j) x[j] = {re[j * Split<R>::count], im[j * Split<R>::count]};
    // The network is given a way to load element j and a way to store element k, so the same code
    // runs on vectors whose real and imaginary parts are separate.
    network<N>(
        [&](int j) {
            using Reals = typename Split<R>::Reals;
            return Split<R>{load<Reals>(&re[j * Split<R>::count]), load<Reals>(&im[j * Split<R>::count])};
        },
        [&](int k, const Split<R>& y) {
            result[k] = {y.re[0], y.im[0]};
        });
    EXPECT_LE(worst_error(result, dft(x, Direction::forward)), 3 + 4 * std::log2(N)) << N;
}

TYPED_TEST(Codelets, NetworksRunOnSeparatePartsToo) {
    compare_layouts<TypeParam, 8>();
    compare_layouts<TypeParam, 15>();
    compare_layouts<TypeParam, 16>();
}

}  // namespace
}  // namespace orx
