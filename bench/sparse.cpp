// Sparse products beside the plain loops that everybody writes first, compiled with the same flags. The ceilings say
// what streaming the matrix could give: build/linux/benchmarks --benchmark_filter='dcsr|ceiling_read'
#include <algorithm>

#include "bench/bench.hpp"

namespace orx {
namespace {

// Rows of one length with columns in ascending order, spread over a band of a few thousand.
template <class T> struct Matrix {
    int m, length;
    std::vector<T> val;
    std::vector<int> indx, pntr;

    Matrix(int length, int entries, bool lower = false)
        : m(std::max(entries / length, length)),
          length(length),
          val(noise<T>(m * length)),
          indx(m * length),
          pntr(m + 1) {
        std::mt19937 random(1);
        const int band = std::min(m, 2000);
        std::vector<int> choice(band);
        for (int i = 0; i <= m; ++i) pntr[i] = i * length;
        for (int i = 0; i < m; ++i) {
            int* row = &indx[i * length];
            int start = lower ? std::max(0, i - band + 1) : std::clamp(i - band / 2, 0, m - band);
            int width = lower ? std::max(i + 1 - start, length) : band;
            for (int p = 0; p < length; ++p) row[p] = start + int((p + random() % 1000 / 1000.0) * width / length);
            if (lower && i >= length) row[length - 1] = i;
        }
    }
    double flops(int effects) const { return (is_complex<T> ? 8.0 : 2.0) * effects * m * length; }
    double bytes() const { return double(m) * length * (sizeof(T) + 4); }
};

template <class T> T times(T a, T b) {
    if constexpr (is_complex<T>)
        return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
    else return a * b;
}

template <class T> void plain_general(const Matrix<T>& a, const T* x, T* y) {
    for (int i = 0; i < a.m; ++i) {
        T sum = 0;
        for (int p = a.pntr[i]; p < a.pntr[i + 1]; ++p) sum += times(a.val[p], x[a.indx[p]]);
        y[i] = sum;
    }
}
template <class T> void plain_transposed(const Matrix<T>& a, const T* x, T* y) {
    std::fill(y, y + a.m, T(0));
    for (int i = 0; i < a.m; ++i)
        for (int p = a.pntr[i]; p < a.pntr[i + 1]; ++p) y[a.indx[p]] += times(a.val[p], x[i]);
}
template <class T> void plain_symmetric(const Matrix<T>& a, const T* x, T* y) {
    std::fill(y, y + a.m, T(0));
    for (int i = 0; i < a.m; ++i) {
        T sum = 0;
        for (int p = a.pntr[i]; p < a.pntr[i + 1]; ++p) {
            int j = a.indx[p];
            if (j > i) continue;
            sum += times(a.val[p], x[j]);
            if (j < i) y[j] += times(a.val[p], x[i]);
        }
        y[i] += sum;
    }
}

template <class T> using Product = void(const int*, const int*, const int*, const int*, const T*, const T*, const int*,
                                        const int*, const int*, const T*, T*, const T*);

// One effect for each stored element, or two for a symmetric matrix of which the lower half is stored.
template <class T> struct Subject {
    const char *name, *code;
    int effects;
    void (*plain)(const Matrix<T>&, const T*, T*);
};

template <class T> void mv(benchmark::State& state, const Subject<T>& subject, bool plain) {
    Matrix<T> a(int(state.range(0)), int(state.range(1)), subject.effects == 2);
    auto x = noise<T>(a.m), y = x;
    const T one = 1, zero = 0;
    const int first = 1;
    auto ours = layer_function<Product<T>, T>(std::string("orx_spblas_avx512_?csr0") + subject.code + "__mvout_par");
    for (auto _ : state) {
        if (plain) subject.plain(a, x.data(), y.data());
        else
            ours(&first, &a.m, &a.m, &a.m, &one, a.val.data(), a.indx.data(), &a.pntr[0], &a.pntr[1], x.data(),
                 y.data(), &zero);
        benchmark::ClobberMemory();
    }
    report(state, a.flops(subject.effects), a.bytes());
}

template <class T> void add(char precision) {
    for (const Subject<T>& subject : {Subject<T>{"general", "ng__c", 1, plain_general<T>},
                                      Subject<T>{"transposed", "tg__c", 1, plain_transposed<T>},
                                      Subject<T>{"symmetric", "nslnc", 2, plain_symmetric<T>}})
        for (int entries : {10000, 10000000})
            for (int length : {5, 30, 300})
                for (bool plain : {false, true})
                    benchmark::RegisterBenchmark(
                        (precision + std::string("csr_mv_") + subject.name + (plain ? "_plain" : "")).c_str(),
                        [=](benchmark::State& state) { mv<T>(state, subject, plain); })
                        ->Args({length, entries});
}

const bool added = [] {
#define ADD(p, T) add<T>(#p[0]);
    FOR_EACH_TYPE(ADD)
    return true;
}();

}  // namespace
}  // namespace orx
