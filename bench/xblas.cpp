/*
 * Registers timed matrix-vector products with the benchmark library while static objects are
 * initialized, before main runs. Each entry keeps its routine name, option and precision in a
 * closure. When run, the closure looks the routine up by name outside the timed loop, then calls
 * it repeatedly on noise of order 10, 100 or 1000.
 */
#include "bench/bench.hpp"

namespace orx {
namespace {

constexpr int one = 1, column_by_column = 111, upper = 121, in_double = 212, extra = 214;

// y = A x for a square matrix of any family whose options are a code and sizes.
template <class T, class... Sizes> void product(const char* name, int option, int prec, Sizes... sizes) {
    auto measure = [=](benchmark::State& state) {
        using Size = const int*;
        // The values of the extra arguments are not used, only their number: 'm', 'n' becomes two
        // int pointers in the signature and &n twice in the call.
        auto call = layer_function<void(Size, decltype(sizes, Size())..., const T*, const T*, Size, const T*, Size,
                                        const T*, T*, Size, Size)>(std::string("orx_xblas_avx512_blas_") + name);
        int n = int(state.range(0));
        auto a = noise<T>(n * n), x = noise<T>(n), y = x;
        T alpha = 1, beta = 0;
        for (auto _ : state)
            call(&option, (static_cast<void>(sizes), &n)..., &alpha, a.data(), &n, x.data(), &one, &beta, y.data(),
                 &one, &prec);
        report(state, (is_complex<T> ? 8.0 : 2.0) * n * n, 1.0 * n * n * sizeof(T));
    };
    // Option 112 with extra precision yields a name like dgemv_x/extra_t.
    benchmark::RegisterBenchmark(
        (std::string(name) + (prec == extra ? "/extra" : "/double") + (option == 112 ? "_t" : "")).c_str(), measure)
        ->Arg(10)
        ->Arg(100)
        ->Arg(1000);
}

[[maybe_unused]] const bool products = [] {
    for (int prec : {in_double, extra}) {
        for (int option : {column_by_column, 112}) product<double>("dgemv_x", option, prec, 'm', 'n');
        product<float>("sgemv_x", column_by_column, prec, 'm', 'n');
        product<std::complex<double>>("zgemv_x", column_by_column, prec, 'm', 'n');
        product<double>("dsymv_x", upper, prec, 'n');
    }
    return true;
}();

}  // namespace
}  // namespace orx
