// Products of square matrices, and of the shapes where one side is thin.
#include "bench/bench.hpp"

namespace orx {
namespace {

template <class T> using Gemm = void(const char*, const char*, const int*, const int*, const int*, const T*, const T*,
                                     const int*, const T*, const int*, const T*, T*, const int*);

template <class T, char trans> void gemm(benchmark::State& state) {
    auto call = layer_function<Gemm<T>, T>("orx_blas_avx512_x?gemm");
    int n = int(state.range(0));
    auto a = noise<T>(n * n), b = a, c = a;
    T one = 1, zero = 0;
    char transa = trans;
    for (auto _ : state) call(&transa, "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n);
    report(state, (is_complex<T> ? 8.0 : 2.0) * n * n * n, 0);
}

#define SIZES ->Arg(4)->Arg(8)->Arg(16)->Arg(32)->Arg(64)->Arg(100)->Arg(200)->Arg(500)->Arg(1000)->Arg(2000)
#define X(p, T)                                        \
    BENCHMARK(gemm<T, 'N'>)->Name(#p "gemm_nn") SIZES; \
    BENCHMARK(gemm<T, 'T'>)->Name(#p "gemm_tn") SIZES;
FOR_EACH_TYPE(X)

}  // namespace
}  // namespace orx
