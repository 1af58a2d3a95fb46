// A host of the library: loads it by name, as any program would, computes something with each family, checks the answer
// and prints the speed.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <vector>

#include "core/layer.hpp"

namespace {

// Raised by show for each wrong answer and read once, at the end of main, so one failed check does
// not keep the later ones from running.
int failures = 0;

// Runs the computation for a tenth of a second and prints one line: what it is, whether it is right, how fast.
template <class Compute> void show(const char* what, bool right, double operations, Compute compute) {
    using clock = std::chrono::steady_clock;
    long calls = 0;
    auto start = clock::now();
    double seconds = 0;
    // The clock is read once per ten calls, which keeps its own cost out of short computations. As
    // seconds starts at 0, at least one batch runs, and on leaving the loop it is at least 0.1, so
    // the division below is sound.
    for (; seconds < 0.1; seconds = std::chrono::duration<double>(clock::now() - start).count())
        for (int i = 0; i < 10; ++i, ++calls) compute();
    // The operations are those of a single call. They come as a double, so the product with calls
    // does not overflow an integer.
    std::printf("%-60s %-7s %8.2f GFLOP/s\n", what, right ? "right" : "WRONG", operations * calls / seconds * 1e-9);
    failures += !right;
}

void vectors() {
    auto axpy = orx::layer_function<void(const int*, const double*, const double*, const int*, double*, const int*)>(
        "orx_blas_avx512_xdaxpy");
    const int n = 10000, step = 1;
    const double alpha = 2;
    std::vector<double> x(n), y(n, 1.0);
    for (int k = 0; k < n; ++k) x[k] = k;
    axpy(&n, &alpha, x.data(), &step, y.data(), &step);
    bool right = true;
    // Exact comparison is justified: all values are whole numbers up to 19999, which a double
    // holds without rounding. For k = 3 the result is 2 * 3 + 1 = 7.
    for (int k = 0; k < n; ++k) right &= y[k] == 2.0 * k + 1;
    // The timed calls keep adding to the same y. With this factor a call adds less than 1e-5 to an
    // element, so y stays small however many calls fit in; its check is already done.
    const double tiny = 1e-9;
    show("vectors: y += a x for 10000 elements", right, 2.0 * n,
         [&] { axpy(&n, &tiny, x.data(), &step, y.data(), &step); });

    auto dot = orx::layer_function<double(const int*, const double*, const int*, const double*, const int*)>(
        "orx_blas_avx512_xddot");
    std::fill(y.begin(), y.end(), 0.5);
    volatile double sum = 0;
    auto add_up = [&] { sum = dot(&n, x.data(), &step, y.data(), &step); };
    add_up();
    // Half the sum of 0 to n - 1 is n (n - 1) / 4, here 24997500. Every partial sum is a multiple
    // of 0.5 and far below 2^53, so the order in which the kernel adds cannot change the result.
    show("vectors: sum of x y for 10000 elements", sum == 0.25 * n * (n - 1), 2.0 * n, add_up);
}

void matrices() {
    using Size = const int*;
    auto multiply =
        orx::layer_function<void(const char*, const char*, Size, Size, Size, const double*, const double*, Size,
                                 const double*, Size, const double*, double*, Size)>("orx_blas_avx512_xdgemm");
    const int n = 500;
    const double one = 1, zero = 0;
    std::vector<double> a(n * n), b(n * n, 2.0), c(n * n);
    for (int i = 0; i < n * n; ++i) a[i] = i % n;  // row i is full of i
    auto run = [&] { multiply("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n); };
    run();
    bool right = true;
    // Storage is by columns, so i % n is the row. Row 3 gives 500 products of 3 * 2, that is 3000.
    for (int i = 0; i < n * n; ++i) right &= c[i] == 2.0 * n * (i % n);
    show("matrices: C = A B of order 500", right, 2.0 * n * n * n, run);
}

void extended_precision() {
    using Size = const int*;
    auto multiply = orx::layer_function<void(Size, Size, Size, const double*, const double*, Size, const double*, Size,
                                             const double*, double*, Size, Size)>("orx_xblas_avx512_blas_dgemv_x");
    // The codes 111 and 214 are blas_no_trans and blas_prec_extra in xblas/products.cpp; the two
    // must stay in step.
    const int n = 300, step = 1, plain = 111, double_double = 214;
    const double one = 1, zero = 0;
    // Every row is (1, 1e-20, 0, ..., 0, -1): its sum is 1e-20, of which a sum in double keeps nothing.
    std::vector<double> a(n * n), x(n, 1.0), y(n);
    // Columns 0, 1 and n - 1 are filled. The order matters: 1 + 1e-20 rounds to 1 in double, and
    // the final -1 then leaves 0, while a double-double keeps 1e-20 in its low part.
    for (int i = 0; i < n; ++i) a[i] = 1, a[i + n] = 1e-20, a[i + n * (n - 1)] = -1;
    auto run = [&] {
        multiply(&plain, &n, &n, &one, a.data(), &n, x.data(), &step, &zero, y.data(), &step, &double_double);
    };
    run();
    show("extended precision: y = A x where sums cancel, order 300", std::count(y.begin(), y.end(), 1e-20) == n,
         2.0 * n * n, run);
}

void matrix_and_vector() {
    auto solve = orx::layer_function<void(const char*, const char*, const char*, const int*, const double*, const int*,
                                          double*, const int*)>("orx_blas_avx512_xdtrsv");
    const char lower = 'L', plain = 'N', unit = 'U';
    const int n = 500, step = 1;
    // The whole square is filled, but the options passed below select the lower triangle and take
    // its diagonal as ones.
    std::vector<double> running(n * n, -1.0), b(n, 0.0);  // x[i] - x[0] - ... - x[i - 1] = b[i]
    b[0] = 1e-300;
    auto x = b;
    solve(&lower, &plain, &unit, &n, running.data(), &n, x.data(), &step);
    bool right = true;
    // From x[1] = x[0] on, each element is the sum of all before it: 1, 1, 2, 4 times b[0].
    // Doubling changes only the exponent, so equality is exact. x[0] does not follow the formula,
    // hence the start at 1.
    for (int i = 1; i < n; ++i) right &= x[i] == std::ldexp(b[0], i - 1);
    show("matrix and vector: a triangle of order 500 solved", right, 1.0 * n * n, [&] {
        // The solution replaces the right-hand side, so each run needs a fresh copy. Its cost is
        // part of the measured time.
        x = b;
        solve(&lower, &plain, &unit, &n, running.data(), &n, x.data(), &step);
    });
}

void convolutions() {
    auto create = orx::layer_function<int(void**, int, int, int, int, int, int, const int*, const int*, const int*)>(
        "orx_conv_avx512_newtask");
    auto run = orx::layer_function<int(void*, const void*, const int*, const void*, const int*, void*, const int*)>(
        "orx_conv_avx512_exec");
    // Every position where filter and signal overlap at all: 64 + 10000 - 1 = 10063.
    const int taps = 64, samples = 10000, results = taps + samples - 1;
    std::vector<double> filter(taps, 1.0), signal(samples, 2.0), smoothed(results);
    void* task = nullptr;
    const int convolution = 1, direct = 1, real = 1, in_double = 2;
    create(&task, convolution, 0, direct, real, in_double, 1, &taps, &samples, &results);
    auto filter_signal = [&] { run(task, filter.data(), nullptr, signal.data(), nullptr, smoothed.data(), nullptr); };
    filter_signal();
    bool right = true;
    // Each result is 2 times the number of overlapping taps: 2 at k = 0, 128 from k = 63 on, and
    // back to 2 at the last one.
    for (int k = 0; k < results; ++k) right &= smoothed[k] == 2.0 * std::min({k + 1, taps, results - k});
    show("convolution: a filter of 64 taps over 10000 samples", right, 2.0 * taps * samples, filter_signal);
    // Deleted only here because the timed runs inside show still use the task.
    orx::layer_function<int(void**)>("orx_conv_avx512_deletetask")(&task);
}

void sparse_products() {
    auto multiply =
        orx::layer_function<void(const int*, const int*, const int*, const int*, const double*, const double*,
                                 const int*, const int*, const int*, const double*, double*, const double*)>(
            "orx_spblas_avx512_dcsr0ng__c__mvout_par");
    // Every point of a grid takes four times its own value less those of its neighbours.
    const int side = 100, points = side * side, first = 1;
    std::vector<double> values, x(points), y(points);
    // Row r occupies places starts[r] up to, but not including, starts[r + 1]. The leading 0 opens
    // the first row, and each point appends the end of its own.
    std::vector<int> columns, starts{0};
    for (int point = 0; point < points; ++point) {
        const int i = point / side, j = point % side;
        auto add = [&](bool exists, int column, double value) {
            if (exists) columns.push_back(column), values.push_back(value);
        };
        // Neighbours are added in ascending column order: above, left, itself, right, below. Point
        // 0 has only columns 0, 1 and 100, so starts[1] becomes 3.
        add(i > 0, point - side, -1), add(j > 0, point - 1, -1), add(true, point, 4);
        add(j < side - 1, point + 1, -1), add(i < side - 1, point + side, -1);
        starts.push_back(int(columns.size()));
        x[point] = (i + 1) * (j + 1);
    }
    const double one = 1, zero = 0;
    auto run = [&] {
        // The same array serves twice, shifted by one: as the beginnings of the rows and as their
        // ends.
        multiply(&first, &points, &points, &points, &one, values.data(), columns.data(), &starts[0], &starts[1],
                 x.data(), y.data(), &zero);
    };
    run();
    bool right = true;  // such a surface is level on the inside; at the far edges its missing neighbours stand out
    for (int i = 1; i <= side; ++i)
        for (int j = 1; j <= side; ++j)
            right &= y[(i - 1) * side + j - 1] == (side + 1) * ((i == side ? j : 0) + (j == side ? i : 0));
    show("sparse matrices: five points of a grid of 100 x 100", right, 2.0 * values.size(), run);
}

}  // namespace

int main() {
    int version = orx::layer_function<int()>("dll_cpu_version")();
    std::printf("Kernel layer for processor class %d\n", version);
    vectors();
    matrices();
    matrix_and_vector();
    extended_precision();
    convolutions();
    sparse_products();
    // The status is 0 when every check held and 1 otherwise, whatever the number of failures.
    return failures != 0;
}
