#include "bench/bench.hpp"

namespace orx {
namespace {

constexpr int one = 1;

// A square matrix that is nearly the identity: solving and multiplying in place again and again stays finite.
template <class T> struct Problem {
    explicit Problem(benchmark::State& state)
        : n(int(state.range(0))), a(noise<T>(size_t(n) * n)), x(noise<T>(n)), y(x) {
        for (T& element : a) element *= real_of<T>(1e-7);
        for (int j = 0; j < n; ++j) a[size_t(j) * (n + 1)] = 1;
    }
    // So many multiply-adds for each element that is read.
    void done(benchmark::State& state, double elements, double multiply_adds) {
        report(state, (is_complex<T> ? 8 : 2) * multiply_adds * elements, elements * sizeof(T));
    }

    int n;
    std::vector<T> a, x, y;
    T alpha = 1, beta = 0;
};

template <class T, char trans> void gemv(benchmark::State& state) {
    auto call = layer_function<void(const char*, const int*, const int*, const T*, const T*, const int*, const T*,
                                    const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_x?gemv");
    Problem<T> p(state);
    const char letter = trans;
    for (auto _ : state)
        call(&letter, &p.n, &p.n, &p.alpha, p.a.data(), &p.n, p.x.data(), &one, &p.beta, p.y.data(), &one);
    p.done(state, double(p.n) * p.n, 1);
}

#define SIZES ->Arg(8)->Arg(32)->Arg(100)->Arg(500)->Arg(1000)->Arg(4000)
#define X(p, T)                                       \
    BENCHMARK(gemv<T, 'N'>)->Name(#p "gemv_n") SIZES; \
    BENCHMARK(gemv<T, 'T'>)->Name(#p "gemv_t") SIZES;
FOR_EACH_TYPE(X)

}  // namespace
}  // namespace orx
