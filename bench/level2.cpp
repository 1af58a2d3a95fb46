/*
 * Times general and symmetric matrix-vector products, rank-one updates, and triangular products
 * and solves on square matrices stored by columns. One problem object supplies the matrix, the
 * vectors and the scalars to each benchmark, and afterwards turns the share of the matrix that is
 * read into rates. Some routines overwrite their own input, so the values are chosen to let state
 * carry over between iterations.
 */
#include "bench/bench.hpp"

namespace orx {
namespace {

constexpr int one = 1;
constexpr char lower = 'L', non_unit = 'N';

// A square matrix that is nearly the identity: solving and multiplying in place again and again stays finite.
template <class T> struct Problem {
    // Members are initialized in the order of their declaration: n must come before the arrays and
    // x before its copy y.
    explicit Problem(benchmark::State& state)
        : n(int(state.range(0))), a(noise<T>(size_t(n) * n)), x(noise<T>(n)), y(x) {
        // For real elements and n = 4000, the rest of a row adds up to at most 0.0004 beside the
        // diagonal's 1.
        for (T& element : a) element *= real_of<T>(1e-7);
        // A step of n + 1 walks down the diagonal: 0, 9, 18 up to 63 for n = 8.
        for (int j = 0; j < n; ++j) a[size_t(j) * (n + 1)] = 1;
    }
    // For a triangle or the whole, with so many multiply-adds for each element that is read.
    void done(benchmark::State& state, double part, double multiply_adds) {
        // A triangle counts as exactly half, without the extra half diagonal: 32 elements rather
        // than 36 for n = 8.
        double elements = part * n * n;
        report(state, (is_complex<T> ? 8 : 2) * multiply_adds * elements, elements * sizeof(T));
    }

    int n;
    std::vector<T> a, x, y;
    T alpha = 1, beta = 0, tiny = real_of<T>(1e-9);
};

template <class T, char trans> void gemv(benchmark::State& state) {
    // A template argument has no address, so a constant holds the letter.
    const char letter = trans;
    auto call = layer_function<void(const char*, const int*, const int*, const T*, const T*, const int*, const T*,
                                    const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_x?gemv");
    Problem<T> p(state);
    for (auto _ : state)
        call(&letter, &p.n, &p.n, &p.alpha, p.a.data(), &p.n, p.x.data(), &one, &p.beta, p.y.data(), &one);
    p.done(state, 1, 1);
}

template <class T> void symv(benchmark::State& state) {
    // Complex types run the Hermitian routine under the same benchmark name.
    auto call = layer_function<void(const char*, const int*, const T*, const T*, const int*, const T*, const int*,
                                    const T*, T*, const int*),
                               T>(is_complex<T> ? "orx_blas_avx512_?hemv" : "orx_blas_avx512_x?symv");
    Problem<T> p(state);
    for (auto _ : state) call(&lower, &p.n, &p.alpha, p.a.data(), &p.n, p.x.data(), &one, &p.beta, p.y.data(), &one);
    // A stored element off the diagonal also acts as its mirror image, hence two multiply-adds for
    // one read.
    p.done(state, 0.5, 2);
}

template <class T> void ger(benchmark::State& state) {
    auto call = layer_function<
        void(const int*, const int*, const T*, const T*, const int*, const T*, const int*, T*, const int*), T>(
        is_complex<T> ? "orx_blas_avx512_x?geru" : "orx_blas_avx512_x?ger");
    Problem<T> p(state);
    // The matrix is the output here and accumulates, which is why alpha is tiny rather than 1.
    for (auto _ : state) call(&p.n, &p.n, &p.tiny, p.x.data(), &one, p.y.data(), &one, p.a.data(), &p.n);
    p.done(state, 1, 1);
}

template <class T, bool solve, char trans> void triangular(benchmark::State& state) {
    const char letter = trans;
    auto call =
        layer_function<void(const char*, const char*, const char*, const int*, const T*, const int*, T*, const int*),
                       T>(solve ? "orx_blas_avx512_x?trsv" : "orx_blas_avx512_x?trmv");
    Problem<T> p(state);
    // y is operand and result at once, so each call starts from the previous answer.
    for (auto _ : state) call(&lower, &letter, &non_unit, &p.n, p.a.data(), &p.n, p.y.data(), &one);
    p.done(state, 0.5, 1);
}

#define SIZES ->Arg(8)->Arg(32)->Arg(100)->Arg(500)->Arg(1000)->Arg(4000)
#define X(p, T)                                                     \
    BENCHMARK(gemv<T, 'N'>)->Name(#p "gemv_n") SIZES;               \
    BENCHMARK(gemv<T, 'T'>)->Name(#p "gemv_t") SIZES;               \
    BENCHMARK(symv<T>)->Name(#p "symv_l") SIZES;                    \
    BENCHMARK(ger<T>)->Name(#p "ger") SIZES;                        \
    BENCHMARK(triangular<T, false, 'N'>)->Name(#p "trmv_ln") SIZES; \
    BENCHMARK(triangular<T, false, 'T'>)->Name(#p "trmv_lt") SIZES; \
    BENCHMARK(triangular<T, true, 'N'>)->Name(#p "trsv_ln") SIZES;  \
    BENCHMARK(triangular<T, true, 'T'>)->Name(#p "trsv_lt") SIZES;
FOR_EACH_TYPE(X)

}  // namespace
}  // namespace orx
