#include "bench/bench.hpp"

namespace orx {
namespace {

constexpr int one = 1;

template <class T> void axpy(benchmark::State& state) {
    auto call =
        layer_function<void(const int*, const T*, const T*, const int*, T*, const int*), T>("orx_blas_avx512_x?axpy");
    int n = int(state.range(0));
    auto x = noise<T>(n), y = x;
    T alpha = real_of<T>(1e-9);
    for (auto _ : state) call(&n, &alpha, x.data(), &one, y.data(), &one);
    report(state, (is_complex<T> ? 8.0 : 2.0) * n, 3.0 * n * sizeof(T));
}

template <class T> void axpby(benchmark::State& state) {
    auto call = layer_function<void(const int*, const T*, const T*, const int*, const T*, T*, const int*), T>(
        "orx_blas_avx512_x?axpby");
    int n = int(state.range(0));
    auto x = noise<T>(n), y = x;
    T alpha = real_of<T>(1e-9), beta = real_of<T>(0.999);
    for (auto _ : state) call(&n, &alpha, x.data(), &one, &beta, y.data(), &one);
    report(state, (is_complex<T> ? 14.0 : 3.0) * n, 3.0 * n * sizeof(T));
}

#define LENGTHS ->Arg(10)->Arg(100)->Arg(1000)->Arg(10000)->Arg(1000000)
#define X(p, T)                                  \
    BENCHMARK(axpy<T>)->Name(#p "axpy") LENGTHS; \
    BENCHMARK(axpby<T>)->Name(#p "axpby") LENGTHS;
FOR_EACH_TYPE(X)

}  // namespace
}  // namespace orx
