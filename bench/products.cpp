// Products beside the plain GEMM: complex ones by real products, 8- and 16-bit elements, rank one.
#include "bench/bench.hpp"

namespace orx {
namespace {

constexpr int one = 1;

// A has a type of its own, so that a real matrix can multiply a complex one. The scalars, B and C
// share T.
template <class A, class T> void gemm(benchmark::State& state, const char* name) {
    auto call = layer_function<void(const char*, const char*, const int*, const int*, const int*, const T*, const A*,
                                    const int*, const T*, const int*, const T*, T*, const int*)>(name);
    int n = int(state.range(0));
    auto a = noise<A>(n * n);
    auto b = noise<T>(n * n), c = b;
    const T alpha = 1, beta = 0;
    // Beta is zero, so C is replaced in each call.
    for (auto _ : state) call("N", "N", &n, &n, &n, &alpha, a.data(), &n, b.data(), &n, &beta, c.data(), &n);
    // Real times complex costs 2 multiplications and 2 additions, or 4,000,000 operations for n =
    // 100. The 3m routines are credited with the 8 of the ordinary definition, whatever they
    // really execute, so their rates compare directly with plain GEMM.
    report(state, (is_complex<A> ? 8.0 : 4.0) * n * n * n, 0);
}
// The name serves twice, as the benchmark function and as the end of the routine's name, so it
// must be spelled as the routine is.
#define GEMM(name, A, T)                                                                 \
    void name(benchmark::State& state) { gemm<A, T>(state, "orx_blas_avx512_x" #name); } \
    BENCHMARK(name)->Arg(100)->Arg(1000);
GEMM(zgemm3m, std::complex<double>, std::complex<double>)
GEMM(cgemm3m, std::complex<float>, std::complex<float>)
GEMM(dzgemm, double, std::complex<double>)
GEMM(scgemm, float, std::complex<float>)

void integer_gemm(benchmark::State& state) {
    auto call =
        layer_function<void(const char*, const char*, const char*, const int*, const int*, const int*, const float*,
                            const int8_t*, const int*, const int8_t*, const uint8_t*, const int*, const int8_t*,
                            const float*, int*, const int*, const int*)>("orx_blas_avx512_xgemm_s8u8s32");
    int n = int(state.range(0)), offset = 0;
    // With constant inputs and zero offsets an element of C is 3 * 5 * n, or 15,000 for n = 1000,
    // far inside the range of int.
    std::vector<int8_t> a(n * n, 3);
    std::vector<uint8_t> b(n * n, 5);
    std::vector<int> c(n * n);
    // One zero byte serves as the offset of both A and B.
    const int8_t none = 0;
    const float alpha = 1, beta = 0;
    for (auto _ : state)
        call("N", "N", "F", &n, &n, &n, &alpha, a.data(), &n, &none, b.data(), &n, &none, &beta, c.data(), &n, &offset);
    report(state, 2.0 * n * n * n, 0);
}
BENCHMARK(integer_gemm)->Name("gemm_s8u8s32")->Arg(100)->Arg(1000);

void byte_gemv(benchmark::State& state) {
    auto call = layer_function<void(const void*, const void*, const int*, const int*, const float*, const void*,
                                    const int*, const void*, const void*, const void*, const void*, const float*, int*,
                                    const int*, const void*, int)>("orx_blas_avx512_xgemv_s8u8s32");
    int n = int(state.range(0));
    // An element of y comes to 15 n, 60,000 for the largest size, which a signed 16-bit number
    // could not hold.
    std::vector<int8_t> a(n * n, 3), x(n, 5);
    std::vector<int> y(n);
    const float alpha = 1, beta = 0;
    for (auto _ : state)
        call(nullptr, nullptr, &n, &n, &alpha, a.data(), &n, nullptr, x.data(), nullptr, nullptr, &beta, y.data(), &one,
             nullptr, 0);
    // One byte for each matrix element; the vectors are left out as small.
    report(state, 2.0 * n * n, 1.0 * n * n);
}
BENCHMARK(byte_gemv)->Name("gemv_s8u8s32")->Arg(100)->Arg(1000)->Arg(4000);

template <class T> void gemmger(benchmark::State& state) {
    auto call = layer_function<void(const char*, const char*, const int*, const int*, const T*, const T*, const int*,
                                    const T*, const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_x?gemmger");
    int n = int(state.range(0));
    // x acts as an n by 1 matrix and y as a 1 by n one, so C has n * n elements.
    auto x = noise<T>(n), y = noise<T>(n), c = noise<T>(n * n);
    // Beta is 1, so C accumulates over the iterations and the tiny alpha keeps its drift small.
    const T alpha = real_of<T>(1e-9), beta = 1;
    for (auto _ : state) call("N", "N", &n, &n, &alpha, x.data(), &one, y.data(), &one, &beta, c.data(), &n);
    // C is read and written: 160,000 bytes for n = 100 in double.
    report(state, (is_complex<T> ? 8.0 : 2.0) * n * n, 2.0 * n * n * sizeof(T));
}
#define X(p, T) BENCHMARK(gemmger<T>)->Name(#p "gemmger")->Arg(8)->Arg(100)->Arg(1000);
FOR_EACH_TYPE(X)

}  // namespace
}  // namespace orx
