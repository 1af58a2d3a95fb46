// Sparse matrices in coordinates and by diagonals, solves, conversions and products of two, each beside the plain loop
// that everybody writes first. The arguments are the dimensions of a grid and the points along each of them; the matrix
// lets a point depend on all its neighbours.
#include <algorithm>
#include <string>

#include "bench/bench.hpp"

namespace orx {
namespace {

// In every format; numbers count from 1.
struct Grid {
    // below counts the diagonals under the main one, and main is the position of the main one
    // counting from 1: 1 and 2 for a line, 13 and 14 for three dimensions.
    int m = 1, ndiag, nnz, main, below, one = 1;
    std::vector<int> idiag{0}, rows, columns, pntr{1};
    std::vector<double> dia, val;

    Grid(int dimensions, int points) {
        // m is the stride of the current dimension, and each offset gains a copy m lower and one m
        // higher, which triples the diagonals. Three dimensions of 15 points have strides 1, 15
        // and 225 and end with 27 diagonals. Counting l down from the old size keeps the new
        // offsets out of the pass.
        for (; dimensions-- > 0; m *= points)
            for (size_t l = idiag.size(); l-- > 0;) idiag.push_back(idiag[l] - m), idiag.push_back(idiag[l] + m);
        // The offsets are symmetric about 0, so once sorted the main diagonal is in the middle, as
        // below assumes.
        std::sort(idiag.begin(), idiag.end());
        ndiag = int(idiag.size());
        below = ndiag / 2;
        main = below + 1;
        dia = noise<double>(size_t(m) * ndiag);
        for (double& v : dia) v *= 0.01;
        // Each diagonal takes m places in dia. Beside this 1 the others are within 0.01, so 26 of
        // them add up to at most 0.26.
        std::fill_n(&dia[below * m], m, 1.0);
        // Entries come out by ascending row, and by ascending column within it. Places of dia
        // outside the matrix are left unused: 10000 points on a line give 29,998 entries.
        for (int i = 0; i < m; ++i) {
            for (int l = 0; l < ndiag; ++l)
                if (int j = i + idiag[l]; j >= 0 && j < m)
                    rows.push_back(i + 1), columns.push_back(j + 1), val.push_back(dia[l * m + i]);
            pntr.push_back(int(val.size()) + 1);
        }
        nnz = int(val.size());
    }
    // Swaps all three arrays together, so each entry keeps its row, column and value. pntr no
    // longer fits afterwards, so only the coordinate format may be used.
    void shuffle() {
        std::mt19937 random(1);
        for (int p = nnz - 1; p > 0; --p) {
            int q = int(random() % (p + 1));
            std::swap(rows[p], rows[q]), std::swap(columns[p], columns[q]), std::swap(val[p], val[q]);
        }
    }
};

// Adds to y without clearing it, so the sum carries on over the iterations.
void plain_coo(const Grid& a, const double* x, double* y) {
    for (int p = 0; p < a.nnz; ++p) y[a.rows[p] - 1] += a.val[p] * x[a.columns[p] - 1];
}
void plain_dia(const Grid& a, const double* x, double* y) {
    for (int l = 0; l < a.ndiag; ++l)
        for (int i = std::max(0, -a.idiag[l]), end = a.m - std::max(0, a.idiag[l]); i < end; ++i)
            y[i] += a.dia[l * a.m + i] * x[i + a.idiag[l]];
}
// Forward substitution in place: x[j] with j < i is already solved when row i needs it. Entries
// above the diagonal are skipped, and a missing diagonal would count as 1.
void plain_solve(const Grid& a, double* x) {
    for (int i = 0; i < a.m; ++i) {
        double rest = x[i], d = 1;
        for (int p = a.pntr[i] - 1; p < a.pntr[i + 1] - 1; ++p)
            if (a.columns[p] - 1 < i) rest -= a.val[p] * x[a.columns[p] - 1];
            else if (a.columns[p] - 1 == i) d = a.val[p];
        x[i] = rest / d;
    }
}
void plain_transpose(const Grid& a, double* val, int* rows, int* pntr) {
    std::fill_n(pntr, a.m + 1, 0);
    // Columns count from 1, so column j lands in pntr[j], one place up. The running sums then
    // leave at each index the start of that column from 0: columns 1, 1, 2 give 0, 2, 3.
    for (int column : a.columns) ++pntr[column];
    for (int j = 0; j < a.m; ++j) pntr[j + 1] += pntr[j];
    for (int p = 0; p < a.nnz; ++p) {
        // Takes the next free place and moves the start on, so in the end pntr[j] holds the start
        // of the following column.
        const int to = pntr[a.columns[p] - 1]++;
        val[to] = a.val[p], rows[to] = a.rows[p];
    }
    // Shifts the starts back by one place and makes them count from 1; 2, 3, 3 becomes 1, 3, 4.
    // Going downwards reads each value before it is overwritten.
    for (int j = a.m; j > 0; --j) pntr[j] = pntr[j - 1] + 1;
    pntr[0] = 1;
}

// What the benchmarks work on.
struct Subject {
    // Declared first, because the initializers of x, val, indices and pointers read it.
    Grid a;
    static constexpr int columns = 8;
    const int first = 1, last = columns, shift = 0, count = 1, transpose[6] = {0, 1, 1, 0, 0, 1};
    const double alpha = 1e-9, beta = 1;
    // Room for 8 columns of m elements; benchmarks on one vector use the first. val, indices and
    // pointers are separate copies that take results, so the matrix itself stays intact.
    std::vector<double> x = noise<double>(size_t(a.m) * columns), y = x, val = a.val;
    std::vector<int> indices = a.columns, pointers = a.pntr;
    int info = 0;
};

// The function is looked up once for each place that calls it.
#define CALL(name, ...)                                                                                       \
    [](auto... arguments) {                                                                                   \
        static const auto function = layer_function<void(decltype(arguments)...)>("orx_spblas_avx512_" name); \
        function(arguments...);                                                                               \
    }(__VA_ARGS__)

// These lists expect the matrix to be called a where they are used.
#define CSR a.val.data(), a.columns.data(), &a.pntr[0], &a.pntr[1]
#define COO a.val.data(), a.rows.data(), a.columns.data(), &a.nnz
#define DIA a.dia.data(), &a.m, a.idiag.data()
// A typed null, because CALL builds the signature from the argument types and a bare nullptr would
// put std::nullptr_t there.
#define UNREAD static_cast<const int*>(nullptr)

struct Row {
    const char* name;
    // Counted for each entry of the whole matrix. A solve uses about half of them with a
    // multiplication and a subtraction, hence 1. Zero leaves the GFLOP/s out of the report.
    double flops_by_entry;
    // A plain function pointer, so the lambdas cannot capture and get their scalars and outputs
    // from the subject. The grid passed is the subject's own.
    void (*run)(Subject&, const Grid& a, double* x, double* y);
};
const Row table[] = {
    {"dcoo_mv", 2,
     [](Subject& s, const Grid& a, double* x, double* y) {
         CALL("dcoo1ng__f__mvout_par", &s.first, &a.nnz, &a.m, &a.m, &s.alpha, COO, x, y);
     }},
    {"dcoo_mv_plain", 2, [](Subject&, const Grid& a, double* x, double* y) { plain_coo(a, x, y); }},
    {"ddia_mv", 2,
     [](Subject& s, const Grid& a, double* x, double* y) {
         CALL("ddia1ng__f__mvout_par", UNREAD, UNREAD, &a.m, &a.m, &s.alpha, DIA, &a.ndiag, x, y);
     }},
    {"ddia_mv_plain", 2, [](Subject&, const Grid& a, double* x, double* y) { plain_dia(a, x, y); }},
    {"ddia_mv_symmetric", 2,
     [](Subject& s, const Grid& a, double* x, double* y) {
         CALL("ddia1nslnf__mvout_par", UNREAD, UNREAD, &a.m, &a.m, &s.alpha, DIA, &a.ndiag, x, y);
     }},
    {"ddia_mm_8_columns", 2 * Subject::columns,
     [](Subject& s, const Grid& a, double* x, double* y) {
         CALL("ddia1ng__f__mmout_par", &s.first, &s.last, &a.m, &a.m, &s.alpha, DIA, &a.ndiag, x, &a.m, UNREAD, y,
              &a.m);
     }},
    {"dcsr_sv_lower", 1,
     [](Subject& s, const Grid& a, double* x, double*) { CALL("dcsr1ntlnf__svout_seq", &a.m, &s.alpha, CSR, x); }},
    {"dcsr_sv_lower_plain", 1, [](Subject&, const Grid& a, double* x, double*) { plain_solve(a, x); }},
    {"dcsr_sv_upper", 1,
     [](Subject& s, const Grid& a, double* x, double*) { CALL("dcsr1ntunf__svout_seq", &a.m, &s.alpha, CSR, x); }},
    {"dcsr_sv_transposed", 1,
     [](Subject& s, const Grid& a, double* x, double*) { CALL("dcsr1ttlnf__svout_seq", &a.m, &s.alpha, CSR, x); }},
    {"dcsr_sm_8_columns", Subject::columns,
     [](Subject& s, const Grid& a, double* x, double*) {
         // s.last stands both for the end of the column range and for the number of columns.
         CALL("dcsr1ntlnf__smout_par", &s.first, &s.last, &a.m, &s.last, &s.alpha, CSR, x, &a.m, &s.shift);
     }},
    {"dcoo_sv_lower", 1,
     [](Subject&, const Grid& a, double* x, double*) {
         CALL("dcoo1ntlnf__svout_seq", &a.m, UNREAD, UNREAD, COO, UNREAD, x);
     }},
    {"ddia_sv_lower", 1,
     [](Subject& s, const Grid& a, double* x, double*) {
         // Diagonals first to below lie under the main one, and main is passed for the diagonal
         // itself.
         CALL("ddia1ntlnf__svout_seq", &a.m, DIA, x, &s.first, &a.below, &a.main, &a.main);
     }},
    {"ddia_sm_8_columns", Subject::columns,
     [](Subject& s, const Grid& a, double* x, double*) {
         CALL("ddia1ntlnf__smout_par", &s.first, &s.last, &a.m, DIA, &a.ndiag, x, &a.m, &s.first, &a.below, &a.main,
              &a.main);
     }},
    {"dcsrcsc", 0,
     [](Subject& s, const Grid& a, double*, double*) {
         CALL("orx_dcsrcsc", s.transpose, &a.m, a.val.data(), a.columns.data(), a.pntr.data(), s.val.data(),
              s.indices.data(), s.pointers.data(), &s.info);
     }},
    {"dcsrcsc_plain", 0,
     [](Subject& s, const Grid& a, double*, double*) {
         plain_transpose(a, s.val.data(), s.indices.data(), s.pointers.data());
     }},
    {"dmcsr_count", 0,  // entries of A A
     [](Subject& s, const Grid& a, double*, double*) {
         // The matrix is passed twice, as both factors.
         CALL("dmcsr_notr", &s.first, &a.m, &a.m, &s.count, UNREAD, a.val.data(), a.columns.data(), a.pntr.data(),
              a.val.data(), a.columns.data(), a.pntr.data(), s.val.data(), s.indices.data(), s.pointers.data(), UNREAD,
              &s.shift, UNREAD, &s.info);
     }},
};

const bool added = [] {
    for (const Row& row : table)
        for (bool shuffled : {false, true}) {
            // The other formats rely on pntr or dia, which shuffling does not touch, so a shuffled
            // run would mean nothing for them.
            if (shuffled && !std::string(row.name).starts_with("dcoo")) continue;
            benchmark::RegisterBenchmark((row.name + std::string(shuffled ? "_shuffled" : "")).c_str(),
                                         [=](benchmark::State& state) {
                                             // Each run builds a fresh subject outside the timed
                                             // loop; within a run, solves start from the x that
                                             // the previous iteration left.
                                             Subject s{Grid(int(state.range(0)), int(state.range(1)))};
                                             if (shuffled) s.a.shuffle();
                                             for (auto _ : state) {
                                                 row.run(s, s.a, s.x.data(), s.y.data());
                                                 benchmark::ClobberMemory();
                                             }
                                             // 8 bytes of value and 4 of index for an entry in any
                                             // format, so the rates compare across formats:
                                             // 359,976 bytes for the line of 10000 points.
                                             report(state, row.flops_by_entry * s.a.nnz, 12.0 * s.a.nnz);
                                         })
                ->Args({1, 10000})
                ->Args({3, 15})
                ->Args({3, 60});
        }
    return true;
}();

}  // namespace
}  // namespace orx
