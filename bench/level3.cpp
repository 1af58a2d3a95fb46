/*
 * Times symmetric products, rank-k and rank-2k updates, and triangular products and solves on
 * square matrices. Each benchmark prepares its matrices and passes a routine name, a count of
 * multiply-adds and the argument list to one helper, which does the lookup, the loop and the
 * report.
 */
#include "bench/bench.hpp"

namespace orx {
namespace {

// Calls a member of the family again and again. Looking it up every time would cost more than small problems do.
template <class T, class... Arguments>
void repeat(benchmark::State& state, const char* operation, double products, const Arguments&... arguments) {
    // The signature is built from the arguments given, so their C++ types must match the routine:
    // a scalar has to be T(1), not 1.
    auto function = layer_function<void(decltype(by_reference(arguments))...), T>(operation);
    for (auto _ : state) function(by_reference(arguments)...);
    report(state, (is_complex<T> ? 8.0 : 2.0) * products, 0);
}

template <class T> void symm(benchmark::State& state) {
    int n = int(state.range(0));
    auto a = noise<T>(n * n), b = a, c = a;
    // The leading 1.0 makes the count a double before n * n * n could overflow int, as it would at
    // 2000.
    repeat<T>(state, "orx_blas_avx512_x?symm", 1.0 * n * n * n, 'L', 'L', n, n, T(1), a.data(), n, b.data(), n, T(0),
              c.data(), n);
}

template <class T> void syrk(benchmark::State& state) {
    int n = int(state.range(0));
    auto a = noise<T>(n * n), c = a;
    // Only one triangle of C is computed: n = 100 counts 500,000 multiply-adds.
    repeat<T>(state, "orx_blas_avx512_x?syrk", 0.5 * n * n * n, 'L', 'N', n, n, T(1), a.data(), n, T(0), c.data(), n);
}

template <class T> void syr2k(benchmark::State& state) {
    int n = int(state.range(0));
    auto a = noise<T>(n * n), b = a, c = a;
    // Two products for half of C add up to the count of one full product.
    repeat<T>(state, "orx_blas_avx512_x?syr2k", 1.0 * n * n * n, 'L', 'N', n, n, T(1), a.data(), n, b.data(), n, T(0),
              c.data(), n);
}

// Nearly the identity, so that multiplying or solving in place again and again stays finite.
template <class T> std::vector<T> mild_triangle(int n) {
    auto a = noise<T>(n * n);
    for (T& x : a) x *= real_of<T>(1e-7);
    // Column j of the matrix starts at j * n, so a step of n + 1 stays on the diagonal.
    for (int i = 0; i < n; ++i) a[i * (n + 1)] = 1;
    return a;
}

template <class T, bool solving, char side, char trans> void triangular(benchmark::State& state) {
    int n = int(state.range(0));
    auto a = mild_triangle<T>(n), b = noise<T>(n * n);
    // b is overwritten with the result and becomes the next operand. The matrix is n by n on
    // either side, so one count serves both.
    repeat<T>(state, solving ? "orx_blas_avx512_x?trsm" : "orx_blas_avx512_x?trmm", 0.5 * n * n * n, side, 'L', trans,
              'N', n, n, T(1), a.data(), n, b.data(), n);
}

#define SIZES ->Arg(4)->Arg(8)->Arg(16)->Arg(32)->Arg(64)->Arg(100)->Arg(200)->Arg(500)->Arg(1000)->Arg(2000)
#define X(p, T)                                                           \
    BENCHMARK(symm<T>)->Name(#p "symm_ll") SIZES;                         \
    BENCHMARK(syrk<T>)->Name(#p "syrk_ln") SIZES;                         \
    BENCHMARK(syr2k<T>)->Name(#p "syr2k_ln") SIZES;                       \
    BENCHMARK(triangular<T, true, 'L', 'N'>)->Name(#p "trsm_lln") SIZES;  \
    BENCHMARK(triangular<T, true, 'R', 'T'>)->Name(#p "trsm_rlt") SIZES;  \
    BENCHMARK(triangular<T, false, 'L', 'N'>)->Name(#p "trmm_lln") SIZES; \
    BENCHMARK(triangular<T, false, 'R', 'T'>)->Name(#p "trmm_rlt") SIZES;
FOR_EACH_TYPE(X)
#undef X

}  // namespace
}  // namespace orx
