/*
 * Times vector routines at unit stride, from updates, copies, rotations and dot products to
 * reductions of one vector. Each benchmark looks up its routine before the loop, calls it on the
 * same noise throughout, and reports the operations and bytes of one call. The first group is
 * registered by a macro for each element type; the reductions are listed by hand, because their
 * names and result types do not follow from one letter.
 */
#include "bench/bench.hpp"

namespace orx {
namespace {

// Increments are passed by address, so the stride needs an object.
constexpr int one = 1;

template <class T> void axpy(benchmark::State& state) {
    auto call =
        layer_function<void(const int*, const T*, const T*, const int*, T*, const int*), T>("orx_blas_avx512_x?axpy");
    int n = int(state.range(0));
    auto x = noise<T>(n), y = x;
    // y is updated in place for the whole run. With x within 1, a real element moves by at most
    // 1e-9 a call, so even a billion calls shift it by about one.
    T alpha = real_of<T>(1e-9);
    for (auto _ : state) call(&n, &alpha, x.data(), &one, y.data(), &one);
    // x is read, y read and written: 1000 doubles make 24,000 bytes.
    report(state, (is_complex<T> ? 8.0 : 2.0) * n, 3.0 * n * sizeof(T));
}

template <class T> void axpby(benchmark::State& state) {
    auto call = layer_function<void(const int*, const T*, const T*, const int*, const T*, T*, const int*), T>(
        "orx_blas_avx512_x?axpby");
    int n = int(state.range(0));
    auto x = noise<T>(n), y = x;
    // y settles near alpha / (1 - beta) = 1e-6 times x, so it neither overflows nor fades into
    // subnormal numbers.
    T alpha = real_of<T>(1e-9), beta = real_of<T>(0.999);
    for (auto _ : state) call(&n, &alpha, x.data(), &one, &beta, y.data(), &one);
    // Two complex products at 6 operations and an addition at 2 make 14.
    report(state, (is_complex<T> ? 14.0 : 3.0) * n, 3.0 * n * sizeof(T));
}

template <class T> void copy(benchmark::State& state) {
    auto call = layer_function<void(const int*, const T*, const int*, T*, const int*), T>("orx_blas_avx512_x?copy");
    int n = int(state.range(0));
    auto x = noise<T>(n), y = x;
    for (auto _ : state) call(&n, x.data(), &one, y.data(), &one);
    report(state, 0, 2.0 * n * sizeof(T));
}

template <class T> void rot(benchmark::State& state) {
    using R = real_of<T>;
    auto call = layer_function<void(const int*, T*, const int*, T*, const int*, const R*, const T*), T>(
        "orx_blas_avx512_x?rot");
    int n = int(state.range(0));
    auto x = noise<T>(n), y = x;
    // 0.36 + 0.64 = 1, so rotating the same vectors repeatedly does not make them grow.
    const R c = R(0.6);
    const T s = R(0.8);
    for (auto _ : state) call(&n, x.data(), &one, y.data(), &one, &c, &s);
    // c is real: c x takes 2 operations, s y takes 6 and their sum 2, hence 10 for each of the two
    // complex results.
    report(state, (is_complex<T> ? 20.0 : 6.0) * n, 4.0 * n * sizeof(T));
}

template <class T> void dot(benchmark::State& state) {
    int n = int(state.range(0));
    auto x = noise<T>(n), y = x;
    if constexpr (is_complex<T>) {
        // The complex routine writes its result through the first argument, while the real one
        // returns it.
        auto call =
            layer_function<T*(T*, const int*, const T*, const int*, const T*, const int*), T>("orx_blas_avx512_x?dotc");
        T result;
        for (auto _ : state) call(&result, &n, x.data(), &one, y.data(), &one);
    } else {
        auto call =
            layer_function<T(const int*, const T*, const int*, const T*, const int*), T>("orx_blas_avx512_x?dot");
        for (auto _ : state) benchmark::DoNotOptimize(call(&n, x.data(), &one, y.data(), &one));
    }
    report(state, (is_complex<T> ? 8.0 : 2.0) * n, 2.0 * n * sizeof(T));
}

#define LENGTHS ->Arg(10)->Arg(100)->Arg(1000)->Arg(10000)->Arg(1000000)
#define X(p, T)                                    \
    BENCHMARK(axpy<T>)->Name(#p "axpy") LENGTHS;   \
    BENCHMARK(axpby<T>)->Name(#p "axpby") LENGTHS; \
    BENCHMARK(copy<T>)->Name(#p "copy") LENGTHS;   \
    BENCHMARK(rot<T>)->Name(#p "rot") LENGTHS;     \
    BENCHMARK(dot<T>)->Name(#p "dot") LENGTHS;
FOR_EACH_TYPE(X)

// What one vector gives: a sum, a norm, the place of an extreme.
template <class T, class Result> void reduction(const char* name, double flops) {
    // Captured by value, since the benchmark runs after this function has returned. The name is
    // kept as a pointer, so it must be a literal or live as long.
    auto measure = [=](benchmark::State& state) {
        auto call = layer_function<Result(const int*, const T*, const int*)>(std::string("orx_blas_avx512_x") + name);
        int n = int(state.range(0));
        auto x = noise<T>(n);
        for (auto _ : state) benchmark::DoNotOptimize(call(&n, x.data(), &one));
        report(state, flops * n, 1.0 * n * sizeof(T));
    };
    benchmark::RegisterBenchmark(name, measure) LENGTHS;
}

[[maybe_unused]] const bool reductions = [] {
    reduction<float, float>("sasum", 1);
    reduction<double, double>("dasum", 1);
    reduction<std::complex<double>, double>("dzasum", 2);
    // A square and an addition for each real number, so a complex element counts 4.
    reduction<float, float>("snrm2", 2);
    reduction<double, double>("dnrm2", 2);
    reduction<std::complex<double>, double>("dznrm2", 4);
    reduction<float, int>("isamax", 1);
    reduction<double, int>("idamax", 1);
    reduction<double, int>("idamin", 1);
    reduction<std::complex<float>, int>("icamax", 2);
    reduction<std::complex<double>, int>("izamax", 2);
    return true;
}();

}  // namespace
}  // namespace orx
