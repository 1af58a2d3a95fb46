/*
 * Checks convolution and correlation, in one to four dimensions, against plain sums of their
 * definition. The tests drive a task through the layer's functions: create, edit, execute, copy,
 * delete. One typed test instead calls the one-dimensional routines directly. Random shapes,
 * strides and windows feed the numeric tests, and the arrays hold NaN between their elements so
 * that stray writes show. The remaining tests pin the exact status of each fault, what a task
 * copies and owns, and that a refused allocation or failing transform leaves the output untouched
 * and no block allocated.
 */
#include <functional>
#include <numeric>

#include "conv/direct.hpp"
#include "conv/spectral.hpp"
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx::conv {
namespace {

using Ints = std::vector<int>;
// The kinds differ in which y element meets x[j] at position p: y[p - j] for a convolution, y[j +
// p] for a correlation. The two correlations differ in the lag at which they begin when no start
// is set.
enum Kind { convolution = 1, correlation = 2, correlation_from_zero = 3 };
enum Mode { transforms = 0, direct = 1 };

// Pastes the name onto the prefix, so newtask is looked up as "orx_conv_avx512_newtask". The
// pointers are constants filled during static initialisation, and the types listed here must match
// the exported functions, since a lookup by string cannot check them.
#define EXPORT(name, ...) int (*const name)(__VA_ARGS__) = layer_function<int(__VA_ARGS__)>("orx_conv_avx512_" #name);
EXPORT(newtask, conv_task**, int, int, int, int, int, int, const int*, const int*, const int*)
EXPORT(newtaskx, conv_task**, int, int, int, int, int, int, const int*, const int*, const int*, const void*, const int*)
EXPORT(copytask, conv_task**, const conv_task*)
EXPORT(edittask, conv_task*, int, const int*)
EXPORT(deletetask, conv_task**)
EXPORT(exec, conv_task*, const void*, const int*, const void*, const int*, void*, const int*)
EXPORT(execx, conv_task*, const void*, const int*, void*, const int*)
#undef EXPORT

// A task that ends with its test.
struct Task {
    conv_task* task = nullptr;

    // The rank is taken from x alone, so y and z must hold as many lengths as x. Bad lengths are
    // accepted here; the error tests rely on exec being the one to report them.
    Task(int kind, int mode, int domain, int precision, Ints x, Ints y, Ints z) {
        EXPECT_EQ(newtask(&task, kind, 0, mode, domain, precision, int(x.size()), x.data(), y.data(), z.data()), 0);
    }
    // A copy would hold the same pointer, and two destructors would then delete one task.
    Task(const Task&) = delete;
    ~Task() { deletetask(&task); }
    operator conv_task*() const { return task; }
    // The values are in a temporary that dies when this returns, so the task has to take its own
    // copy of them.
    void edit(int code, Ints value) { EXPECT_EQ(edittask(task, code, value.data()), 0); }
};

// An empty shape counts as one element, because the product starts at 1.
int count(const Ints& shape) { return std::accumulate(shape.begin(), shape.end(), 1, std::multiplies()); }

// An array of any rank whose memory ends at an unmapped page. The elements are numbered with dimension 0 fastest.
template <class T> class Strided {
  public:
    // The members are initialised in the order of their declaration, and room() reads shape_ and
    // stride_, so memory_ must stay declared last. Everything is NaN first, then the elements are
    // written in order; where a stride is 0 several indices share a place and the last value
    // written stays.
    Strided(Ints shape, Ints stride, std::function<T()> value) : shape_(shape), stride_(stride), memory_(room()) {
        std::fill(memory_.begin(), memory_.end(), nan_of<T>());
        for (int i = 0; i < count(shape); ++i) (*this)[i] = value();
    }
    T& operator[](int i) { return memory_[place(i)]; }
    // This is the lowest address even for a negative stride, not the address of element 0. With
    // length 4 and stride -3, element 0 lies at place 9 and element 3 at place 0.
    T* data() { return memory_.data(); }
    const Ints& shape() const { return shape_; }
    const int* stride() const { return stride_.data(); }
    // An element repeated by a stride of 0 counts once for each index, as it does in the sums.
    long double norm() {
        long double squares = 0;
        for (int i = 0; i < count(shape_); ++i) squares += std::norm(exact((*this)[i]));
        return std::sqrt(squares);
    }
    // Marks the places that belong to elements and wants the NaN pattern intact in the others. The
    // bits are compared because a NaN is unequal even to itself.
    bool gaps_survive() {
        std::vector<bool> used(memory_.size());
        for (int i = 0; i < count(shape_); ++i) used[place(i)] = true;
        for (size_t i = 0; i < memory_.size(); ++i)
            if (!used[i] && !same_bits(memory_[i], nan_of<T>())) return false;
        return true;
    }

  private:
    // The distance between the lowest and the highest element, plus one. Lengths 3 and 2 with
    // strides 2 and -7 give 2 * 2 + 1 * 7 + 1 = 12. The lengths must be at least 1.
    size_t room() const {
        size_t last = 0;
        for (size_t d = 0; d < shape_.size(); ++d) last += (shape_[d] - 1) * std::abs(stride_[d]);
        return last + 1;
    }
    // Splits i into one index per dimension by remainder and division, dimension 0 first. A
    // backward dimension counts down from its far end. With lengths 3 and 2 and strides 2 and -7,
    // element 1 is index (1, 0) and lies at 2 + 7 = 9, while element 4 is (1, 1) and lies at 2.
    size_t place(int i) const {
        size_t at = 0;
        for (size_t d = 0; d < shape_.size(); i /= shape_[d++]) {
            int k = i % shape_[d];
            at += stride_[d] < 0 ? (shape_[d] - 1 - k) * -stride_[d] : k * stride_[d];
        }
        return at;
    }

    Ints shape_, stride_;
    Fenced<T> memory_;
};

// Calls f with every index of the shape, in the order of the elements.
template <class F> void each_index(const Ints& shape, F f) {
    Ints k(shape.size());
    for (int i = 0; i < count(shape); ++i) {
        f(i, k);
        // Counts like an odometer: a digit that reaches its length falls back to 0 and carries
        // into the next, and the first that does not stops the loop. Shape {2, 3} gives (0, 0),
        // (1, 0), (0, 1) and so on.
        for (size_t d = 0; d < k.size() && ++k[d] == shape[d]; ++d) k[d] = 0;
    }
}

// Output k of a dimension stands for position start + k * decimation.
struct Window {
    Ints start, decimation;
};

// The definition, for every output.
template <class T> struct Expected {
    std::vector<Exact<T>> sum;

    // Visits every pair of an output and an x element, so the time grows with the product of their
    // counts. The sums are appended in the element order of z, which lets sum[i] be compared with
    // z[i].
    Expected(bool correlate, Strided<T>& x, Strided<T>& y, const Ints& zshape, const Window& window) {
        each_index(zshape, [&](int, const Ints& k) {
            Exact<T> total = 0;
            each_index(x.shape(), [&](int i, const Ints& j) {
                int other = 0, step = 1;
                for (size_t d = 0; d < k.size(); step *= y.shape()[d++]) {
                    // At position 4 of a convolution x[2] meets y[2]; at lag -2 of a correlation
                    // x[2] meets y[0].
                    int p = window.start[d] + k[d] * window.decimation[d], at = correlate ? j[d] + p : p - j[d];
                    // Leaves the inner lambda only: this x element has no partner in y and adds
                    // nothing, and the sum goes on with the next.
                    if (at < 0 || at >= y.shape()[d]) return;
                    // step is the product of the y lengths already passed, so other becomes the
                    // element number that y's operator[] expects. Strides play no part here.
                    other += at * step;
                }
                total += exact(x[i]) * exact(y[other]);
            });
            sum.push_back(total);
        });
    }
};

class Shapes {
  public:
    explicit Shapes(Random& random) : random_(random) {}

    // The upper bound is itself drawn at random, which favours short lengths. The rank must lie
    // between 1 and 4, as it indexes the table below.
    Ints shape(int rank) {
        Ints n(rank);
        const int longest[] = {0, 400, 30, 9, 5};
        for (int d = 0; d < rank; ++d) n[d] = random_.whole(1, random_.whole(1, longest[rank]));
        // Now and then the first dimension is made much longer than the table allows: up to 75, 50
        // or 37 for ranks 2, 3 and 4, or exactly 3000 for rank 1.
        if (rank > 1 && random_.whole(0, 2) == 0) n[0] = random_.whole(1, 150 / rank);
        if (rank == 1 && random_.whole(0, 9) == 0) n[0] = 3000;
        return n;
    }
    // Dense, with gaps, backwards or, for inputs, constant along a dimension.
    Ints stride(const Ints& shape, bool input) {
        Ints stride(shape.size());
        bool dense = random_.whole(0, 1);
        int step = dense ? 1 : random_.whole(1, 3);
        // The next dimension steps over the full extent of this one, plus a possible gap, so
        // distinct indices get distinct places. Length 4 at step 2 leads to a next step of 8 to
        // 10.
        for (size_t d = 0; d < shape.size(); step = step * shape[d++] + (dense ? 0 : random_.whole(0, 2))) {
            stride[d] = !dense && random_.whole(0, 2) == 0 ? -step : step;
            // Outputs are excluded, since a stride of 0 would make several results share one
            // place.
            if (input && random_.whole(0, 9) == 0) stride[d] = 0;
        }
        return stride;
    }
    // Picks a start, a decimation and output lengths that stay inside the full result. z is
    // overwritten; w is first filled from x merely to get its rank.
    Window window(bool correlate, const Ints& x, const Ints& y, Ints& z) {
        Window w{x, x};
        z = x;
        for (size_t d = 0; d < x.size(); ++d) {
            // The full result has x + y - 1 positions: 0 to x + y - 2 for a convolution, 1 - x to
            // y - 1 for a correlation.
            int first = correlate ? 1 - x[d] : 0, last = first + x[d] + y[d] - 2;
            bool whole = random_.whole(0, 2) == 0;
            w.start[d] = whole ? first : random_.whole(first, last);
            w.decimation[d] = whole || random_.whole(0, 1) ? 1 : random_.whole(1, 12);
            // The number of outputs that fit from start on. With last 7, start 2 and decimation 3
            // it is 5 / 3 + 1 = 2, at positions 2 and 5. It is at least 1 because start does not
            // pass last.
            int most = (last - w.start[d]) / w.decimation[d] + 1;
            // The cap keeps x times z within 100000 in this dimension, which bounds the work of
            // Expected.
            z[d] = std::min(whole ? most : random_.whole(1, most), 100000 / x[d]);
        }
        return w;
    }

  private:
    Random& random_;
};

template <class D, class W> struct Types {
    using Data = D;
    using Work = W;
};
// Turns the pair of types into the codes a task takes: domain 2 for complex data, precision 1 for
// four-byte reals and 2 otherwise. Data is the type of the arrays, Work the one the sums are made
// in.
template <class T> struct Convolution : testing::Test {
    using Data = typename T::Data;
    using Work = typename T::Work;
    static constexpr int domain = is_complex<Data> ? 2 : 1;
    static constexpr int data_precision = sizeof(real_of<Data>) == 4 ? 1 : 2;
    static constexpr int work_precision = sizeof(real_of<Work>) == 4 ? 1 : 2;
};
using AllPairs =
    testing::Types<Types<double, double>, Types<float, double>, Types<float, float>,
                   Types<std::complex<double>, std::complex<double>>, Types<std::complex<float>, std::complex<double>>,
                   Types<std::complex<float>, std::complex<float>>>;
TYPED_TEST_SUITE(Convolution, AllPairs);

// Small whole numbers: their sums are exact, so a direct sum of the right terms is exactly right. Through transforms
// every result bears the roundings of all.
TYPED_TEST(Convolution, IsTheSumOfItsDefinition) {
    using T = typename TestFixture::Data;
    Random random;
    Shapes shapes(random);
    auto value = [&] {
        if constexpr (is_complex<T>) return T(random.whole(-9, 9), random.whole(-9, 9));
        else return T(random.whole(-9, 9));
    };
    for (int round = 0; round < 600; ++round) {
        // The cycles of 4 ranks and 5 modes share no factor, so each rank meets transforms in 30
        // of the 600 rounds.
        int rank = round % 4 + 1, kind = random.whole(1, 2), mode = round % 5 ? direct : transforms;
        Ints xshape = shapes.shape(rank), yshape = shapes.shape(rank), zshape;
        Window window = shapes.window(kind != 1, xshape, yshape, zshape);
        SCOPED_TRACE(testing::Message() << "kind " << kind << " mode " << mode << " x "
                                        << testing::PrintToString(xshape) << " y " << testing::PrintToString(yshape)
                                        << " z " << testing::PrintToString(zshape) << " start "
                                        << testing::PrintToString(window.start) << " decimation "
                                        << testing::PrintToString(window.decimation));
        Strided<T> x(xshape, shapes.stride(xshape, true), value), y(yshape, shapes.stride(yshape, true), value);
        // The outputs start as NaN too, so one that is left unwritten cannot equal its expected
        // sum.
        Strided<T> z(zshape, shapes.stride(zshape, false), nan_of<T>);
        Task task(kind, mode, this->domain, this->data_precision, xshape, yshape, zshape);
        task.edit(5, window.start);
        task.edit(6, window.decimation);
        task.edit(9, {this->work_precision});
        ASSERT_EQ(exec(task, x.data(), x.stride(), y.data(), y.stride(), z.data(), z.stride()), 0);
        Expected<T> expected(kind != 1, x, y, zshape, window);
        for (int i = 0; i < count(zshape); ++i) {
            // An output has at most 37 * 5 * 5 * 5 = 4625 terms, each no larger than 162 in its
            // real or imaginary part. That stays below 750000 and so below 2^24, where float still
            // holds whole numbers exactly. For transforms the scale is the product of the norms,
            // which bounds the size of each output by Cauchy-Schwarz; an output may itself be near
            // 0.
            if (mode == direct) ASSERT_EQ(exact(z[i]), expected.sum[i]) << i;
            else ASSERT_LE(roundings(z[i], expected.sum[i], x.norm() * y.norm()), 4) << i;
        }
        ASSERT_TRUE(z.gaps_survive());
    }
}

// One transform for everything, or blocks of the longer operand, whichever is longer; windows that need a part of them.
TYPED_TEST(Convolution, OfOneDimensionAgreesThroughTransforms) {
    using T = typename TestFixture::Data;
    using Work = typename TestFixture::Work;
    Random random;
    auto value = [&] { return random.number<T>(); };
    for (auto [nx, ny] : {std::pair(1, 1), {300, 300}, {900, 300}, {30, 5000}, {7000, 400}})
        for (bool correlate : {false, true})
            for (auto [skip, decimation] : {std::pair(0, 1), {137, 1}, {299, 3}, {40, 700}}) {
                // skip counts from the first position of the full result, whichever the operation.
                // For lengths 900 and 300, skip 299 and decimation 3 there are (1198 - 299) / 3 +
                // 1 = 300 outputs, and the correlation starts at lag 299 - 899 = -600.
                int last = nx + ny - 2, nz = (last - skip) / decimation + 1, start = skip - (correlate ? nx - 1 : 0);
                // Must come before the arrays are made, since nz is not positive when skip lies
                // well past the end: lengths 1 and 1 with skip 137 give -136.
                if (skip > last) continue;
                SCOPED_TRACE(testing::Message() << nx << " " << ny << " " << correlate << " " << skip);
                Strided<T> x({nx}, {2}, value), y({ny}, {1}, value), z({nz}, {-3}, value), summed({nz}, {1}, value);
                // The result points into the array's own shape and stride, so the Strided objects
                // must outlive the request.
                auto array = [](Strided<T>& a) { return Array{a.data(), a.shape().data(), a.stride()}; };
                Request r{false, correlate, 1, array(x), array(y), array(z), &start, &decimation};
                ASSERT_EQ((conv_fft_1d<T, Work>(r)), 0);
                // The same request runs again through the direct routine with another output, and
                // that result serves as the reference.
                r.z = array(summed);
                ASSERT_EQ((correlate ? corr_direct<T, Work>(r) : conv_direct<T, Work>(r)), 0);
                for (int k = 0; k < nz; ++k) ASSERT_LE(roundings(z[k], exact(summed[k]), x.norm() * y.norm()), 4) << k;
                ASSERT_TRUE(z.gaps_survive());
            }
}

// An element that is infinite reaches the outputs whose sums it belongs to, and no others.
TYPED_TEST(Convolution, KeepsInfinitiesToTheirOwnSums) {
    using T = typename TestFixture::Data;
    const T infinite = std::numeric_limits<real_of<T>>::infinity();
    for (auto [nx, ny] : {std::pair(5, 40), {40, 5}, {90, 90}, {300, 20}})
        for (int bad_x : {-1, 0, nx - 1})
            for (int bad_y : {-1, 0, ny / 2}) {
                // An index of -1 means that this operand holds no infinity.
                std::vector<T> x(nx, T(1)), y(ny, T(2)), z(nx + ny - 1);
                if (bad_x >= 0) x[bad_x] = infinite;
                if (bad_y >= 0) y[bad_y] = infinite;
                Task task(convolution, direct, this->domain, this->data_precision, {nx}, {ny}, {nx + ny - 1});
                task.edit(9, {this->work_precision});
                ASSERT_EQ(exec(task, x.data(), nullptr, y.data(), nullptr, z.data(), nullptr), 0);
                for (int k = 0; k < nx + ny - 1; ++k) {
                    // x[bad_x] is a term of output k when y has an element k - bad_x. With lengths
                    // 5 and 40 and bad_x = 4, outputs 0 to 3 must stay finite and 4 to 43 must
                    // not.
                    bool x_meets = bad_x >= 0 && bad_x <= k && k - bad_x < ny;
                    bool y_meets = bad_y >= 0 && bad_y <= k && k - bad_y < nx;
                    // The absolute value covers complex results, where infinity times a zero part
                    // makes a NaN: it is finite only if both parts are.
                    ASSERT_EQ(std::isfinite(std::abs(z[k])), !x_meets && !y_meets)
                        << nx << " " << ny << " " << bad_x << " " << bad_y << " " << k;
                }
            }
}

// What is wrong with a request, in the order of the tests.
struct Call {
    const char* what;
    int status;
    // Naming the struct here also declares it, ahead of its definition below.
    std::function<void(struct Arguments&)> spoil;
};
struct Arguments {
    Ints x, y, z, start, decimation, zstride;
    double data[100] = {};
    // Copying an Arguments copies these pointers, which then still point into the original's data.
    // The original must therefore outlive the copy, as it does in expect_statuses.
    double *xdata = data, *ydata = data + 1, *zdata = data + 50;
};

// Begins with a faultless request and adds the faults from the last to the first without undoing
// them. Each run must report the fault just added although the later ones are still present, which
// proves the order of the checks.
void expect_statuses(int kind, Arguments good, std::vector<Call> calls) {
    for (int mode : {direct, transforms}) {
        Arguments bad = good;
        // i runs from calls.size(), where nothing is wrong yet, down to 0. The fault for the next
        // round is applied at the end of this one.
        for (size_t i = calls.size() + 1; i-- > 0;) {  // each fault hides those below it
            // A new task for each run, because a failed one keeps returning its first status.
            Task task(kind, mode, 1, 2, bad.x, bad.y, bad.z);
            task.edit(5, bad.start);
            task.edit(6, bad.decimation);
            int expected = i == calls.size() ? 0 : calls[i].status;
            EXPECT_EQ(exec(task, bad.xdata, nullptr, bad.ydata, nullptr, bad.zdata, bad.zstride.data()), expected)
                << (i == calls.size() ? "nothing" : calls[i].what) << ", kind " << kind << ", mode " << mode;
            if (i > 0) calls[i - 1].spoil(bad);
        }
    }
}

TEST(ConvolutionErrors, OfOneDimensionGoArrayByArray) {
    // With start 1 and three outputs the end is 1 + 2 * 2147483647 = 4294967295, which wraps to -1
    // in 32 bits and would look like a position before the end.
    const int most = std::numeric_limits<int>::max();
    // Lengths 4 and 3 give positions 0 to 5. Start 6 is thus the first one too late, and two
    // outputs from 1 at decimation 5 would end at 6.
    Arguments good{{4}, {3}, {2}, {1}, {1}, {1}};
    expect_statuses(convolution, good,
                    {{"x", -2331, [](auto& a) { a.xdata = nullptr; }},
                     {"length of x", -2311, [](auto& a) { a.x[0] = 0; }},
                     {"y", -2332, [](auto& a) { a.ydata = nullptr; }},
                     {"length of y", -2312, [](auto& a) { a.y[0] = -1; }},
                     {"z", -2333, [](auto& a) { a.zdata = nullptr; }},
                     {"length of z", -2313, [](auto& a) { a.z[0] = 0; }},
                     {"stride of z", -2323, [](auto& a) { a.zstride[0] = 0; }},
                     {"start", -2302, [](auto& a) { a.start[0] = 6; }},
                     {"decimation", -2303, [](auto& a) { a.decimation[0] = 0; }},
                     {"end that wraps", -2303, [=](auto& a) { a.decimation[0] = most, a.z[0] = 3; }},
                     {"end", -2303, [](auto& a) { a.decimation[0] = 5; }}});
    // The lags run from -3 to 2, and two outputs from -3 at decimation 5 end exactly on 2.
    // Starting at -2 moves the end to 3.
    expect_statuses(correlation, {{4}, {3}, {2}, {-3}, {5}, {1}},
                    {{"start", -2302, [](auto& a) { a.start[0] = -4; }},
                     {"late start", -2302, [](auto& a) { a.start[0] = 3; }},
                     {"end", -2303, [](auto& a) { a.start[0] = -2; }}});
}

TEST(ConvolutionErrors, OfMoreDimensionsGoDimensionByDimension) {
    // The full result is 3 by 3. The three pointers come first, then the checks of the first
    // dimension, and only then those of the second; decimation 2 would end at position 4, past 2.
    Arguments good{{2, 2}, {2, 2}, {3, 3}, {0, 0}, {1, 1}, {1, 3}};
    expect_statuses(convolution, good,
                    {{"x", -2331, [](auto& a) { a.xdata = nullptr; }},
                     {"y", -2332, [](auto& a) { a.ydata = nullptr; }},
                     {"z", -2333, [](auto& a) { a.zdata = nullptr; }},
                     {"length of z", -2313, [](auto& a) { a.z[0] = 0; }},
                     {"stride of z", -2323, [](auto& a) { a.zstride[0] = 0; }},
                     {"start", -2302, [](auto& a) { a.start[0] = -1; }},
                     {"decimation", -2303, [](auto& a) { a.decimation[0] = 2; }},
                     {"second length of x", -2311, [](auto& a) { a.x[1] = 0; }},
                     {"second length of y", -2312, [](auto& a) { a.y[1] = 0; }},
                     {"second start", -2302, [](auto& a) { a.start[1] = 3; }}});
}

TEST(ConvolutionErrors, RanksAndPrecisions) {
    double x = 2, y = 3, z = 0;
    const Ints one(8, 1);
    for (int mode : {direct, transforms}) {
        conv_task* none = nullptr;
        // Rank 0 passes creation and is refused by exec, whereas rank 8 below already fails at
        // creation and must leave neither a task nor a block.
        ASSERT_EQ(newtask(&none, 1, 0, mode, 1, 2, 0, one.data(), one.data(), one.data()), 0);
        EXPECT_EQ(exec(none, &x, nullptr, &y, nullptr, &z, nullptr), -2301);
        deletetask(&none);
        Task line(convolution, mode, 1, 2, {1}, {1}, {1}), plane(convolution, mode, 1, 2, {1, 1}, {1, 1}, {1, 1});
        // Double data with single working precision is refused for one dimension but accepted for
        // two, where the result is 2 * 3 = 6.
        line.edit(9, {1});
        plane.edit(9, {1});
        EXPECT_EQ(exec(line, &x, nullptr, &y, nullptr, &z, nullptr), -2000);
        EXPECT_EQ(exec(plane, &x, nullptr, &y, nullptr, &z, nullptr), 0);
        EXPECT_EQ(z, 6);
    }
    conv_task* task = nullptr;
    int before = orx_core_live_blocks();
    EXPECT_EQ(newtask(&task, 1, 0, 1, 1, 2, 8, one.data(), one.data(), one.data()), -2301);
    EXPECT_EQ(task, nullptr);
    EXPECT_EQ(orx_core_live_blocks(), before);
}

TEST(ConvolutionTask, KeepsWhatItWasGiven) {
    Ints x{4, 1}, y{2, 1}, z{5, 1}, stride{2, 8}, start{1, 0};
    // With stride 2 the x elements are 1, 2, 3 and 4. The filter {1, 10} gives 1, 2 + 10, 3 + 20,
    // 4 + 30 and 40.
    double data[8] = {1, 0, 2, 0, 3, 0, 4}, filter[2] = {1, 10}, result[5] = {};
    conv_task *task = nullptr, *copy = nullptr;
    ASSERT_EQ(newtaskx(&task, convolution, 7, direct, 1, 2, 2, x.data(), y.data(), z.data(), data, stride.data()), 0);
    EXPECT_EQ(task->start, nullptr);
    EXPECT_EQ(task->decimation, nullptr);
    ASSERT_EQ(edittask(task, 4, &x[0]), 0);
    ASSERT_EQ(copytask(&copy, task), 0);
    // Overwrites the caller's lengths and strides after the task and its copy exist; both must go
    // on with their own. The x data is not copied over here and stays in place.
    x = y = z = stride = {0, 0};
    ASSERT_EQ(execx(task, filter, nullptr, result, nullptr), 0);
    EXPECT_EQ(std::vector(result, result + 5), (std::vector<double>{1, 12, 23, 34, 40}));
    ASSERT_EQ(deletetask(&task), 0);
    EXPECT_EQ(task, nullptr);

    EXPECT_EQ(copy->tag, 7);
    EXPECT_EQ(copy->code4_value, 4);
    // The pointer must lead into the copy's own store. The original has been deleted by now, so a
    // pointer carried over would dangle.
    EXPECT_EQ(copy->xshape, copy->xshape_store);
    z = {4, 1};
    ASSERT_EQ(edittask(copy, 5, start.data()), 0);
    // Changed after the edit, to show that the task stored the value and not the pointer.
    start[0] = 3;
    EXPECT_EQ(copy->start[0], 1);
    EXPECT_EQ(execx(copy, filter, nullptr, result, nullptr), -2303);  // five results from index 1 on are too many
    ASSERT_EQ(deletetask(&copy), 0);
    // The first deletion set the pointer to null, and deleting a null task succeeds. A null
    // address is an error.
    EXPECT_EQ(deletetask(&copy), 0);
    EXPECT_EQ(deletetask(nullptr), -5);
}

// The first lag of a correlation is 1 - nx, but only for its proper kind.
TEST(ConvolutionTask, StartsWhereItsKindSays) {
    // The first outputs are 1 * 3 = 3, then 2 * 3 = 6 at lag -1, then 1 * 3 + 2 * 4 = 11 at lag 0.
    double x[] = {1, 2}, y[] = {3, 4}, z[] = {0, 0, 0};
    for (auto [kind, first] :
         {std::pair(int(convolution), 3), {int(correlation), 6}, {int(correlation_from_zero), 11}}) {
        Task task(kind, direct, 1, 2, {2}, {2}, {1});
        EXPECT_EQ(exec(task, x, nullptr, y, nullptr, z, nullptr), 0);
        EXPECT_EQ(z[0], first);
    }
}

TEST(ConvolutionTask, HoldsItsFailure) {
    const int value = 1;
    const std::pair<int, int> edits[] = {{0, -2211}, {20, -2211}, {1, -2212}, {2, -2212}, {7, -2212}, {19, -2212}};
    double x = 0;
    // After a failure, a further edit, a copy and an execution all answer with the first status,
    // and the copy stays null.
    auto expect_failed = [&](conv_task* task, int status) {
        conv_task* copy = nullptr;
        EXPECT_EQ(edittask(task, 3, &value), status);
        EXPECT_EQ(copytask(&copy, task), status);
        EXPECT_EQ(copy, nullptr);
        EXPECT_EQ(exec(task, &x, nullptr, &x, nullptr, &x, nullptr), status);
    };
    for (auto [code, status] : edits) {
        Task task(convolution, direct, 1, 2, {1}, {1}, {1});
        EXPECT_EQ(edittask(task, code, &value), status);
        expect_failed(task, status);
    }
    Task unedited(convolution, direct, 1, 2, {1}, {1}, {1}), run(convolution, direct, 1, 2, {1}, {1}, {1});
    EXPECT_EQ(edittask(unedited, 3, nullptr), -5);
    expect_failed(unedited, -5);
    // The task was made by newtask and so has no x bound to it; execx reports that as a null x.
    EXPECT_EQ(execx(run, &x, nullptr, &x, nullptr), -2331);
    expect_failed(run, -2331);
    EXPECT_EQ(edittask(nullptr, 3, &value), -5);
    EXPECT_EQ(exec(nullptr, &x, nullptr, &x, nullptr, &x, nullptr), -5);
    EXPECT_EQ(execx(nullptr, &x, nullptr, &x, nullptr), -5);
}

TEST(ConvolutionTask, CarriesItsOwnersData) {
    int before = orx_core_live_blocks();
    auto fail = [](conv_task*, void*) { return 1; };
    auto release = [](conv_task*, void*) { return 0; };
    // Stores the value plus one in a new block, so 6 in the copy proves that the hook ran and the
    // pointer was not simply shared.
    auto share = [](conv_task*, void** copied, void* data) {
        *copied = orx_serv_malloc(4, 16);
        *static_cast<int*>(*copied) = *static_cast<int*>(data) + 1;
        return 0;
    };
    auto refuse = [](conv_task*, void**, void*) { return 1; };
    const int one = 1;
    conv_task *task = nullptr, *copy = nullptr;
    ASSERT_EQ(newtask(&task, 1, 0, 1, 1, 2, 1, &one, &one, &one), 0);
    task->internal_data = orx_serv_malloc(4, 16);
    *static_cast<int*>(task->internal_data) = 5;
    // Owner's data without a copy hook cannot be copied, nor can it when the hook refuses. Unlike
    // a failed edit, neither outcome spoils the task: the third attempt succeeds.
    EXPECT_EQ(copytask(&copy, task), -2230);
    task->copy_hook = refuse;
    EXPECT_EQ(copytask(&copy, task), -2230);
    task->copy_hook = share;
    task->release_hook = release;
    ASSERT_EQ(copytask(&copy, task), 0);
    EXPECT_EQ(*static_cast<int*>(copy->internal_data), 6);
    EXPECT_EQ(deletetask(&task), 0);
    copy->release_hook = fail;
    // A failing release hook is reported, yet the task is gone and the pointer null. Neither
    // release hook frees the block itself, and the count of live blocks must still return to where
    // it began.
    EXPECT_EQ(deletetask(&copy), -2240);
    EXPECT_EQ(copy, nullptr);
    EXPECT_EQ(orx_core_live_blocks(), before);
}

// Which operands are moved shows in the memory that is asked for. Whichever request is refused, nothing is written and
// nothing stays allocated.
TEST(ConvolutionTask, AsksForMemoryAndBearsARefusal) {
    struct {
        // buffers is the number of memory requests one execution makes. Neighbouring cases lie on
        // either side of a choice: a correlation of 4 by 8 with both strides 2 asks for two
        // buffers for 4 outputs and for none for 3.
        int kind, nx, ny, nz, xstride, ystride, buffers;
    } cases[] = {
        {convolution, 9, 9, 17, 1, 1, 1},  {convolution, 9, 9, 17, 2, 2, 2}, {convolution, 2, 9, 9, 1, 2, 1},
        {convolution, 2, 9, 10, 1, 2, 2},  {correlation, 9, 9, 17, 1, 1, 0}, {correlation, 9, 9, 17, 2, 1, 1},
        {correlation, 9, 9, 17, 2, -2, 2}, {correlation, 9, 9, 1, 2, 2, 0},  {correlation, 4, 8, 4, 2, 2, 2},
        {correlation, 4, 8, 3, 2, 2, 0},   {convolution, 1, 1, 1, 0, 0, 1},
    };
    std::vector<double> x(20, 1.0), y(20, 1.0);
    for (auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        int before = orx_core_live_blocks();
        for (int refused = c.buffers; refused >= 0; --refused) {  // the last request first, then none
            Task task(c.kind, direct, 1, 2, {c.nx}, {c.ny}, {c.nz});
            std::vector<double> z(20, -1.0);
            // Set after the task is made, so that request 1 is the first one of exec. A refused of
            // 0 refuses nothing.
            orx_core_refuse_memory(refused, refused > 0);
            EXPECT_EQ(exec(task, x.data(), &c.xstride, y.data(), &c.ystride, z.data(), nullptr), refused ? -2001 : 0);
            // Nothing more may be requested once a request has been refused.
            EXPECT_EQ(orx_core_memory_requests(), refused ? refused : c.buffers);
            EXPECT_EQ(z[0] == -1, refused > 0);
            // The one block above the earlier count is the task itself, which is still alive here.
            EXPECT_EQ(orx_core_live_blocks(), before + 1);
        }
    }
    const int one = 1;
    conv_task* task = nullptr;
    orx_core_refuse_memory(1, 1);
    EXPECT_EQ(newtask(&task, 1, 0, 1, 1, 2, 1, &one, &one, &one), -4);
    EXPECT_EQ(task, nullptr);
}

// Whatever fails on the way through transforms, memory or one of their calls, leaves nothing behind.
TEST(ConvolutionTask, BearsFailingTransforms) {
    for (int rank : {2, 3}) {
        const Ints shape(rank, 3);
        // The transform calls and the buffers of one execution. The loops below go one step past
        // these counts and expect success there, so the counts must be exact.
        const int calls = rank == 2 ? 10 : 7, buffers = rank == 2 ? 4 : 2;
        std::vector<double> x(27, 1.0), z(27);
        // The task is made inside, so its allocation counts as the first request. before is taken
        // after that and covers the execution alone.
        auto run = [&] {
            Task task(convolution, transforms, 1, 2, shape, shape, shape);
            std::fill(z.begin(), z.end(), -1);
            int before = orx_core_live_blocks();
            int status = exec(task, x.data(), nullptr, x.data(), nullptr, z.data(), nullptr);
            EXPECT_EQ(orx_core_live_blocks(), before);
            EXPECT_EQ(z[0] == -1, status != 0);
            return status;
        };
        for (int call = 1; call <= calls + 1; ++call) {
            orx_core_fail_transform(call);
            EXPECT_EQ(run(), call <= calls ? -2800 : 0) << call;
        }
        orx_core_fail_transform(0);
        // For rank 2, requests 2 to 5 are the buffers and give -2001, request 6 fails within the
        // transform and gives -2800, and 7 is never reached, so the run succeeds.
        for (int request = 2; request <= buffers + 3; ++request) {  // the first is the task, the last the transform
            orx_core_refuse_memory(request, 1);
            EXPECT_EQ(run(), request <= buffers + 1 ? -2001 : request == buffers + 2 ? -2800 : 0) << request;
        }
        orx_core_refuse_memory(0, 0);
    }
}

TEST(ConvolutionTask, BearsRefusedMemoryOnALongLine) {
    const int n = 3000;
    std::vector<std::complex<double>> x(n, 1.0), z(n);
    int status = -1;
    // Refuses the first request, then the second and so on, until a run needs fewer requests than
    // that and succeeds. This way the number of requests need not be known.
    for (int request = 1; status != 0; ++request) {
        Task task(convolution, transforms, 2, 2, {n}, {n}, {n});
        z[0] = -1;
        int before = orx_core_live_blocks();
        orx_core_refuse_memory(request, 1);
        status = exec(task, x.data(), nullptr, x.data(), nullptr, z.data(), nullptr);
        // Must be read before the refusal is switched off on the next line.
        bool refused = orx_core_memory_requests() >= request;
        orx_core_refuse_memory(0, 0);
        EXPECT_EQ(status, !refused ? 0 : request <= 2 ? -2001 : -2800) << request;
        EXPECT_EQ(orx_core_live_blocks(), before);
        // On success output n - 1 is looked at, where the operands overlap fully and n ones add up
        // to 3000.
        if (refused) EXPECT_EQ(z[0], -1.0);
        else EXPECT_NEAR(std::abs(z[n - 1] - double(n)), 0, 1e-9);
        // Ends the loop if no run succeeds.
        ASSERT_LT(request, 20);
    }
}

TEST(ConvolutionTask, PadsToGoodLengths) {
    for (int n = 1; n < 3000; ++n) {
        int length = padded_length(n), rest = length;
        for (int factor : {2, 3, 5, 7})
            while (rest % factor == 0) rest /= factor;
        EXPECT_EQ(rest, 1);
        EXPECT_GE(length, n);
        EXPECT_LE(length, n * 1.25);
    }
}

// A repeated element may count for more than any memory could hold.
TEST(ConvolutionTask, RefusesCopiesBeyondTheAddressSpace) {
    const int repeat = 0, most = std::numeric_limits<int>::max();
    double x = 2, y = 3, z = -1;
    Task long_sum(convolution, direct, 1, 2, {most}, {most}, {1});
    EXPECT_EQ(exec(long_sum, &x, &repeat, &y, &repeat, &z, nullptr), -2001);
    EXPECT_EQ(z, -1);
    Task short_sum(convolution, direct, 1, 2, {most}, {1}, {1});
    short_sum.edit(5, {most - 1});
    EXPECT_EQ(exec(short_sum, &x, &repeat, &y, &repeat, &z, nullptr), 0);
    EXPECT_EQ(z, 6);
}

}  // namespace
}  // namespace orx::conv
