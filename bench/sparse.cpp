// Sparse products beside the plain loops that everybody writes first, compiled with the same flags. The ceilings say
// what streaming the matrix could give: build/linux/benchmarks --benchmark_filter='dcsr|ceiling_read'
#include <algorithm>

#include "bench/bench.hpp"

namespace orx {
namespace {

// Rows of one length with columns in ascending order, spread over a band of a few thousand.
template <class T> struct Matrix {
    // Row i owns the entries from i * length up to (i + 1) * length, and columns count from 0. m
    // is declared before the arrays because their sizes use it.
    int m, length;
    std::vector<T> val;
    std::vector<int> indx, pntr;

    // There are at least as many rows as entries in a row, so that a row fits. 10000 entries at 5
    // a row give 2000 rows, but at 300 a row they would give 33, so m becomes 300 and 90,000
    // entries are stored.
    Matrix(int length, int entries, bool lower = false)
        : m(std::max(entries / length, length)),
          length(length),
          val(noise<T>(m * length)),
          indx(m * length),
          pntr(m + 1) {
        std::mt19937 random(1);
        // No wider than the matrix, which keeps the upper bound m - band of the clamp from going
        // below zero.
        const int band = std::min(m, 2000);
        std::vector<int> choice(band);
        for (int i = 0; i <= m; ++i) pntr[i] = i * length;
        for (int i = 0; i < m; ++i) {
            int* row = &indx[i * length];
            // The band is centred on the diagonal and pushed inwards at the edges; for a lower
            // matrix it ends at the diagonal. With m = 2,000,000, row 5000 starts at column 4000,
            // or at 3001 when lower.
            int start = lower ? std::max(0, i - band + 1) : std::clamp(i - band / 2, 0, m - band);
            // The first rows of a lower matrix have too few columns up to the diagonal, so they
            // reach past it: with length 5, row 0 holds columns 0 to 4.
            int width = lower ? std::max(i + 1 - start, length) : band;
            // Cuts the band into length equal slots and picks a place in each, so the columns do
            // not run backwards. With 5 entries over 2000 columns a slot is 400 wide, and entry 2
            // lies 800 to 1199 after the start.
            for (int p = 0; p < length; ++p) row[p] = start + int((p + random() % 1000 / 1000.0) * width / length);
            // Moves the last entry onto the diagonal. Earlier rows hold columns 0 to length - 1
            // and so have theirs already.
            if (lower && i >= length) row[length - 1] = i;
        }
    }
    double flops(int effects) const { return (is_complex<T> ? 8.0 : 2.0) * effects * m * length; }
    // A value and its 4-byte column index, 12 bytes for a double; row pointers and vectors are not
    // counted.
    double bytes() const { return double(m) * length * (sizeof(T) + 4); }
};

// Written out because the library's complex product may add checks for NaN and infinity, which
// would slow the plain loops.
template <class T> T times(T a, T b) {
    if constexpr (is_complex<T>)
        return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
    else return a * b;
}

template <class T> void plain_general(const Matrix<T>& a, const T* x, T* y) {
    for (int i = 0; i < a.m; ++i) {
        // A local sum spares a store to y for each entry, which possible aliasing could otherwise
        // force.
        T sum = 0;
        for (int p = a.pntr[i]; p < a.pntr[i + 1]; ++p) sum += times(a.val[p], x[a.indx[p]]);
        y[i] = sum;
    }
}
// Scatters x[i] along row i into the places its columns name, so y has to be cleared beforehand.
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
            // Only the first rows, which reach past the diagonal, have such entries; the symmetric
            // product takes the lower half alone.
            if (j > i) continue;
            sum += times(a.val[p], x[j]);
            // The mirrored element, without conjugation for complex types. The diagonal is left
            // out, or it would count twice.
            if (j < i) y[j] += times(a.val[p], x[i]);
        }
        // Mirrored terms for y[i] come from later rows only, so here it still holds the zero of
        // the fill.
        y[i] += sum;
    }
}

template <class T> using Product = void(const int*, const int*, const int*, const int*, const T*, const T*, const int*,
                                        const int*, const int*, const T*, T*, const T*);

// One effect for each stored element, or two for a symmetric matrix of which the lower half is stored.
template <class T> struct Subject {
    // The code goes into the middle of the routine's name: "ng__c" leads to csr0ng__c__mvout_par.
    const char *name, *code;
    int effects;
    void (*plain)(const Matrix<T>&, const T*, T*);
};

template <class T> void mv(benchmark::State& state, const Subject<T>& subject, bool plain) {
    // Two effects also ask for a lower matrix, so the count and the pattern belong together.
    Matrix<T> a(int(state.range(0)), int(state.range(1)), subject.effects == 2);
    auto x = noise<T>(a.m), y = x;
    const T one = 1, zero = 0;
    const int first = 1;
    // Row starts and row ends are passed as two arrays, which are the same pntr one element apart.
    auto ours = layer_function<Product<T>, T>(std::string("orx_spblas_avx512_?csr0") + subject.code + "__mvout_par");
    for (auto _ : state) {
        if (plain) subject.plain(a, x.data(), y.data());
        else
            ours(&first, &a.m, &a.m, &a.m, &one, a.val.data(), a.indx.data(), &a.pntr[0], &a.pntr[1], x.data(),
                 y.data(), &zero);
        // Makes the compiler assume y is read, or it could drop stores of the inlined plain loop.
        benchmark::ClobberMemory();
    }
    report(state, a.flops(subject.effects), a.bytes());
}

// Rows of the result gain multiples of rows of the operand.
void plain_rows(const Matrix<double>& a, int n, const double* b, double* c) {
    // Both dense matrices lie by rows of n, so the inner loop runs over adjacent elements.
    for (int i = 0; i < a.m; ++i) {
        double* row = c + i * n;
        std::fill(row, row + n, 0.0);
        for (int p = a.pntr[i]; p < a.pntr[i + 1]; ++p)
            for (int j = 0; j < n; ++j) row[j] += a.val[p] * b[a.indx[p] * n + j];
    }
}

void mm(benchmark::State& state, char layout) {
    // 10000 entries give 2000 rows of 5 or 333 rows of 30.
    Matrix<double> a(int(state.range(0)), 10000);
    // For 'f' the range from first to last covers the n columns, for 'c' the rows of the matrix,
    // and the leading dimension follows the layout. A layout of 0 selects the plain loop.
    const int n = int(state.range(1)), first = 1, ld = layout == 'f' ? a.m : n, last = layout == 'f' ? n : a.m;
    auto b = noise<double>(a.m * n), c = b;
    const double one = 1, zero = 0;
    auto ours = layer_function<void(const int*, const int*, const int*, const int*, const int*, const double*,
                                    const double*, const int*, const int*, const int*, const double*, const int*,
                                    double*, const int*, const double*)>(
        layout == 'f' ? "orx_spblas_avx512_dcsr0ng__f__mmout_par" : "orx_spblas_avx512_dcsr0ng__c__mmout_par");
    for (auto _ : state) {
        if (!layout) plain_rows(a, n, b.data(), c.data());
        else
            ours(&first, &last, &a.m, &n, &a.m, &one, a.val.data(), a.indx.data(), &a.pntr[0], &a.pntr[1], b.data(),
                 &ld, c.data(), &ld, &zero);
        benchmark::ClobberMemory();
    }
    report(state, a.flops(1) * n, 0);
}
BENCHMARK_CAPTURE(mm, by_rows, 'c')->Name("dcsr_mm_by_rows")->ArgsProduct({{5, 30}, {1, 4, 8, 32, 33, 200}});
BENCHMARK_CAPTURE(mm, by_columns, 'f')->Name("dcsr_mm_by_columns")->ArgsProduct({{5, 30}, {1, 4, 8, 32, 33, 200}});
BENCHMARK_CAPTURE(mm, plain, 0)->Name("dcsr_mm_plain")->ArgsProduct({{5, 30}, {1, 4, 8, 32, 33, 200}});

// Seven blocks in every block row; layout says how the elements of a block lie.
void block_mv(benchmark::State& state, char layout, bool plain) {
    // The column layout goes with indices from 1 and the row layout with indices from 0, so base
    // also picks the routine.
    const int order = int(state.range(0)), size = order * order, blocks = 7, first = 1, base = layout == 'f';
    // Supplies the block pattern only; the values come from val. Order 2 gives 714 block rows and
    // 19,992 values, order 16 gives 14 block rows and 25,088.
    Matrix<double> a(blocks, std::max(20000 / size, 100));
    auto val = noise<double>(a.indx.size() * size), x = noise<double>(a.m * order), y = x;
    // Only the columns are shifted. pntr still counts from 0, and the plain loop takes base off
    // again.
    for (int& j : a.indx) j += base;
    const double one = 1, zero = 0;
    auto ours = layer_function<void(const int*, const int*, const int*, const int*, const double*, const double*,
                                    const int*, const int*, const int*, const double*, const double*, double*)>(
        base ? "orx_spblas_avx512_dbsr1ng__f__gemvout_par" : "orx_spblas_avx512_dbsr0ng__c__gemvout_par");
    for (auto _ : state) {
        if (!plain)
            ours(&first, &a.m, nullptr, &order, &one, val.data(), a.indx.data(), &a.pntr[0], &a.pntr[1], x.data(),
                 &zero, y.data());
        else
            for (int i = 0; i < a.m; ++i) {
                double* to = &y[i * order];
                std::fill(to, to + order, 0.0);
                for (int p = a.pntr[i]; p < a.pntr[i + 1]; ++p) {
                    const double *block = &val[p * size], *from = &x[(a.indx[p] - base) * order];
                    // By columns, element q * order + k is row k of column q and adds to to[k]; by
                    // rows it is column k of row q and adds to to[q].
                    for (int q = 0; q < order; ++q)
                        for (int k = 0; k < order; ++k)
                            base ? to[k] += block[q * order + k] * from[q] : to[q] += block[q * order + k] * from[k];
                }
            }
        benchmark::ClobberMemory();
    }
    // A multiply-add and 8 bytes for each block element, leaving out the few indices.
    report(state, 2.0 * val.size(), 8.0 * val.size());
}
#define ORDERS ->Arg(2)->Arg(3)->Arg(4)->Arg(5)->Arg(8)->Arg(16)
BENCHMARK_CAPTURE(block_mv, rows, 'c', false)->Name("dbsr_mv_rows") ORDERS;
BENCHMARK_CAPTURE(block_mv, rows_plain, 'c', true)->Name("dbsr_mv_rows_plain") ORDERS;
BENCHMARK_CAPTURE(block_mv, columns, 'f', false)->Name("dbsr_mv_columns") ORDERS;
BENCHMARK_CAPTURE(block_mv, columns_plain, 'f', true)->Name("dbsr_mv_columns_plain") ORDERS;

template <class T> void add(char precision) {
    // The lambda below copies the subject, as this list is gone by the time the benchmarks run.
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

// Initializing this constant registers the benchmarks; #p[0] takes the type's letter from its
// spelling as a string.
const bool added = [] {
#define ADD(p, T) add<T>(#p[0]);
    FOR_EACH_TYPE(ADD)
    return true;
}();

}  // namespace
}  // namespace orx
