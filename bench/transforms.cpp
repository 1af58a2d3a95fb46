// One vector at a time, out of place.
#include <cmath>

#include "bench/bench.hpp"
#include "dft_engine/engine.hpp"

namespace orx {
namespace {

// Adding 63 before the division rounds the address up to a multiple of 64: 100 gives 163 / 64 = 2
// and so 128, while 128 stays 128. The vector must have the skipped bytes to spare, 63 at most.
template <class R> R* aligned(std::vector<R>& data) {
    return reinterpret_cast<R*>((uintptr_t(data.data()) + 63) / 64 * 64);
}

// Counts 5 n log2 n operations for complex data and half of that for real data.
template <class R, Kind K> void transform(benchmark::State& state) {
    const int n = int(state.range(0));
    ubx_dft_spec<R>* spec;
    int bytes;
    if (ubx_dft_init_alloc<R, K>(&spec, n, 8, 0) || ubx_dft_get_bufsize<R, K>(spec, &bytes)) {
        return state.SkipWithError("no memory");
    }
    // The 18 spare elements pay for the shift in aligned, which skips at most 15 floats or 7
    // doubles.
    auto x = noise<R>(2 * n + 18), y = x;
    // One byte more keeps the vector from being empty when no work memory is asked for, since
    // data() might then be null.
    std::vector<char> work(bytes + 1);
    const R* src = aligned(x);
    R* dst = aligned(y);
    for (auto _ : state)
        if constexpr (K == Kind::complex) ubx_dft_fwd<R>(src, dst, spec, work.data());
        else ubx_dft_fwd_real_full<R>(src, dst, spec, work.data());
    // A complex double transform of length 1024 counts 51200 operations and 65536 bytes, input and
    // output together.
    report(state, (K == Kind::complex ? 5 : 2.5) * n * std::log2(n), (K == Kind::complex ? 4.0 : 2.0) * n * sizeof(R));
    ubx_dft_free<R, K>(spec);
}

#define LENGTHS                                                                                  \
    ->ArgsProduct({{4,   8,    12,   16,   32,   60,   64,    100,   128,   256,    480,    945, \
                    512, 1000, 1009, 1024, 2048, 4096, 10000, 16384, 65536, 262144, 1048576}})
BENCHMARK(transform<double, Kind::complex>)->Name("zfft") LENGTHS;
BENCHMARK(transform<float, Kind::complex>)->Name("cfft") LENGTHS;
BENCHMARK(transform<double, Kind::real>)->Name("dfft_real") LENGTHS;
BENCHMARK(transform<float, Kind::real>)->Name("sfft_real") LENGTHS;

}  // namespace
}  // namespace orx
