/*
 * Runs full convolutions of real and complex noise through one task interface: a task is made for
 * a pair of shapes and a mode, executed again and again on the same arrays, and deleted after the
 * loop. The table of shapes becomes registered benchmarks while static objects are initialized,
 * since each constant made by the macro calls the registering function.
 */
#include "bench/bench.hpp"

namespace orx {
namespace {

using Ints = std::vector<int>;
using NewTask = int(void**, int, int, int, int, int, int, const int*, const int*, const int*);
using Exec = int(void*, const void*, const int*, const void*, const int*, void*, const int*);

// The whole convolution of x and y. Counts the products that it is defined by, whatever the method.
template <class T> void convolve(benchmark::State& state, int mode, Ints x, Ints y) {
    auto exec = layer_function<Exec>("orx_conv_avx512_exec");
    Ints z = x;
    double products = 1, elements = 1;
    for (size_t d = 0; d < x.size(); ++d) {
        // A full result has x + y - 1 elements along a dimension: 5 and 20 give 24, and 5x5 on
        // 512x512 gives 516x516.
        z[d] += y[d] - 1;
        products *= 1.0 * x[d] * y[d];
        elements *= z[d];
    }
    void* task = nullptr;
    // Made before the loop, so the time excludes the setup.
    layer_function<NewTask>("orx_conv_avx512_newtask")(&task, 1, 0, mode, is_complex<T> ? 2 : 1,
                                                       sizeof(real_of<T>) == 4 ? 1 : 2, int(x.size()), x.data(),
                                                       y.data(), z.data());
    auto a = noise<T>(size_t(elements)), b = a, c = a;
    for (auto _ : state) exec(task, a.data(), nullptr, b.data(), nullptr, c.data(), nullptr);
    layer_function<int(void**)>("orx_conv_avx512_deletetask")(&task);
    // A complex multiply-add takes 8 real operations. The real 5x20 counts 100 products, thus 200
    // operations, in the FFT mode too.
    report(state, (is_complex<T> ? 8 : 2) * products, 0);
}

struct Shapes {
    const char* name;
    Ints x, y;
};
const Shapes problems[] = {{"5x20", {5}, {20}},           {"64x10000", {64}, {10000}},
                           {"300x300", {300}, {300}},     {"1000x100000", {1000}, {100000}},
                           {"5000x5000", {5000}, {5000}}, {"5x5_on_512x512", {5, 5}, {512, 512}}};

// Lines only go through transforms of this layer; more dimensions would measure those of the core.
template <class T> int benchmarks(std::string letter) {
    for (auto& [shapes, x, y] : problems) {
        benchmark::RegisterBenchmark(("conv_direct_" + letter + shapes).c_str(), convolve<T>, 1, x, y);
        if (x.size() == 1) benchmark::RegisterBenchmark(("conv_fft_" + letter + shapes).c_str(), convolve<T>, 0, x, y);
    }
    return 0;
}
#define X(p, T) const int p##_benchmarks = benchmarks<T>(#p "_");
FOR_EACH_TYPE(X)

}  // namespace
}  // namespace orx
