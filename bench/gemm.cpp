// Products of square matrices, and of the shapes where one side is thin.
#include "bench/bench.hpp"

namespace orx {
namespace {

template <class T> using Gemm = void(const char*, const char*, const int*, const int*, const int*, const T*, const T*,
                                     const int*, const T*, const int*, const T*, T*, const int*);

template <class T> void run(benchmark::State& state, char transa, int m, int n, int k) {
    auto call = layer_function<Gemm<T>, T>("orx_blas_avx512_x?gemm");
    auto a = noise<T>(m * k), b = noise<T>(k * n), c = noise<T>(m * n);
    // The leading dimension is the column length of A as stored, which is k by m when transposed:
    // thin passes 1000 for 'N' and 2000 for 'T'.
    int lda = transa == 'N' ? m : k;
    T one = 1, zero = 0;
    // With beta zero C is overwritten, so nothing builds up from one iteration to the next.
    for (auto _ : state) call(&transa, "N", &m, &n, &k, &one, a.data(), &lda, b.data(), &k, &zero, c.data(), &m);
    // The leading double keeps the count out of int: 2000 cubed is 8e9. The bytes take each matrix
    // once.
    report(state, (is_complex<T> ? 8.0 : 2.0) * m * n * k, double(sizeof(T)) * (m * k + k * n + m * n));
}

template <class T, char trans> void square(benchmark::State& state) {
    int n = int(state.range(0));
    run<T>(state, trans, n, n, n);
}

// So few columns that reading A is the work.
template <class T, char trans> void thin(benchmark::State& state) {
    // With two columns A has 2,000,000 elements, B 4000 and C 2000.
    run<T>(state, trans, 1000, int(state.range(0)), 2000);
}

#define SIZES ->Arg(4)->Arg(8)->Arg(16)->Arg(32)->Arg(64)->Arg(100)->Arg(200)->Arg(500)->Arg(1000)->Arg(2000)
#define X(p, T)                                                        \
    BENCHMARK(square<T, 'N'>)->Name(#p "gemm_nn") SIZES;               \
    BENCHMARK(square<T, 'T'>)->Name(#p "gemm_tn") SIZES;               \
    BENCHMARK(thin<T, 'N'>)->Name(#p "gemm_nn_thin")->Arg(2)->Arg(15); \
    BENCHMARK(thin<T, 'T'>)->Name(#p "gemm_tn_thin")->Arg(2)->Arg(15);
FOR_EACH_TYPE(X)

}  // namespace
}  // namespace orx
