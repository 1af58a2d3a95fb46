// What this machine can do at best, in a 32-bit process and on one thread.
#include <cstring>

#include "bench/bench.hpp"
#include "frame/vector.hpp"

namespace orx {
namespace {

// Chains of dependent multiply-adds in registers; a kernel with a tile of so many accumulators can be no faster.
template <class R, int Chains> void multiply_add_ceiling(benchmark::State& state) {
    using V = vec<R>;
    V sum[Chains] = {}, a = pinned(broadcast<V>(R(0.5)));
    for (auto _ : state)
        for (int step = 0; step < 1000; ++step)
            for (V& s : sum) s = pinned(fma(s, a, a));
    for (V& s : sum) benchmark::DoNotOptimize(s[0]);
    report(state, 2.0 * 1000 * Chains * width<V>, 0);
}
BENCHMARK(multiply_add_ceiling<double, 6>)->Name("ceiling_multiply_add_double_6_chains");
BENCHMARK(multiply_add_ceiling<float, 6>)->Name("ceiling_multiply_add_float_6_chains");

void copy_ceiling(benchmark::State& state) {
    size_t bytes = size_t(state.range(0)) * 1000;
    std::vector<char> from(bytes), to(bytes);
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), bytes);
        benchmark::ClobberMemory();
    }
    report(state, 0, 2.0 * bytes);
}

void read_ceiling(benchmark::State& state) {
    using V = vec<double>;
    size_t count = size_t(state.range(0)) * 125 / width<V> / 4 * width<V> * 4;
    auto data = noise<double>(count);
    for (auto _ : state) {
        V a{}, b{}, c{}, d{};  // neither an array nor kept between iterations: that would put them in memory
        for (const double* p = data.data(); p < data.data() + count; p += 4 * width<V>) {
            a = pinned(a + load<V>(p));
            b = pinned(b + load<V>(p + width<V>));
            c = pinned(c + load<V>(p + 2 * width<V>));
            d = pinned(d + load<V>(p + 3 * width<V>));
        }
        benchmark::DoNotOptimize(fold(a + b + c + d));
    }
    report(state, 0, 8.0 * count);
}

// The argument is the size of an array in kilobytes.
BENCHMARK(copy_ceiling)->Name("ceiling_copy")->ArgsProduct({{8, 80, 800, 8000, 80000}});
BENCHMARK(read_ceiling)->Name("ceiling_read")->ArgsProduct({{8, 80, 800, 8000, 80000}});

}  // namespace
}  // namespace orx
