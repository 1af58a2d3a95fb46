// What the benchmarks share. All of them are one program, so that the machine's own limits stand beside the results:
//   build/linux/benchmarks --benchmark_filter='axpy|ceiling'
#pragma once

#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "core/layer.hpp"

namespace orx {

// Values between -1 and 1, the same in every run.
template <class T> std::vector<T> noise(size_t count) {
    std::mt19937 engine(1);
    std::uniform_real_distribution<real_of<T>> value(-1, 1);
    std::vector<T> all(count);
    for (T& a : all) {
        if constexpr (is_complex<T>) a = {value(engine), value(engine)};
        else a = value(engine);
    }
    return all;
}

// Prints GFLOP/s and GB/s for the operations and the bytes of one iteration.
inline void report(benchmark::State& state, double flops, double bytes) {
    using benchmark::Counter;
    if (flops) state.counters["GFLOP/s"] = Counter(flops * 1e-9, Counter::kIsIterationInvariantRate);
    if (bytes) state.counters["GB/s"] = Counter(bytes * 1e-9, Counter::kIsIterationInvariantRate);
}

}  // namespace orx
