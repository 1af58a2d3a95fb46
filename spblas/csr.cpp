// Products with matrices in compressed sparse rows:
//   mv  y = alpha op(A) x + beta y
//   mm  C = alpha op(A) B + beta C
// A row is a line; what it does to the result follows from the kernel's code. A _par kernel serves one slice, counted
// from 1: rows of A for vectors, columns of C for matrices, and rows again where a general product is by rows.
#include "spblas/lines.hpp"

namespace orx::spblas {
namespace {

constexpr bool transposes(Use use) { return use.direct == Term::none && use.keep != Keep::diagonal; }
constexpr bool writes_own_rows_only(Use use) { return use.direct != Term::none && use.mirror == Term::none; }

// Rows of few and of many elements have loops of their own, and so has each effect: eight registers have room for
// little else. This one serves rows of one sort from row i on and returns the number of the next row. Rows mostly
// follow each other in memory, so each begins where the last one ended.
template <bool Long, class T, class Add>
__attribute__((noinline)) int rows_alike(const Csr<T>& a, int i, int end, Add add) {
    const int *pntrb = a.pntrb, *pntre = a.pntre, base = a.base;
    Line<T> row = a.row(i);
    int position = pntrb[i];
    for (; i < end; ++i) {
        if (pntrb[i] != position) row = a.row(i), position = pntrb[i];
        row.count = pntre[i] - position;
        if ((row.count >= long_line) != Long) break;
        add(i + base, row);
        row.skip(row.count);
        position = pntre[i];
    }
    return i;
}

template <class T, class Add> void for_rows(const Csr<T>& a, int first, int end, Add add) {
    for (int i = first; i < end;) {
        i = rows_alike<false>(a, i, end, add);
        if (i < end) i = rows_alike<true>(a, i, end, add);
    }
}

template <class T, class Product> void multiply(Use use, Csr<T> a, int first_row, int end_row, Product product) {
    add_lines(use, product, [=](auto add) { for_rows(a, first_row, end_row, add); });
    if (use.unit)
        for (int i = first_row; i < end_row; ++i) product.unit(i + a.base);
}

// x and y begin with the element of row `origin`. Sizes are read only where the result depends on them.
template <class T> void mv(Use use, const Csr<T>& a, int first_row, int end_row, int origin, const int* k,
                           const T* alpha, const T* x, const T* beta, T* y) {
    int shift = origin + a.base;
    VectorProduct<T> product{*alpha, *beta, x - shift, y - shift};
    if (!writes_own_rows_only(use)) product = product.scaled(shift, *k);
    multiply(use, a, first_row, end_row, product);
}

// The number of rows of B that the first m rows of A use.
template <class T> int reach(const Csr<T>& a, int m) {
    int highest = a.base - 1;
    for (int i = 0; i < m; ++i) {
        Line<T> row = a.row(i);
        for (int p = 0; p < row.count; ++p) highest = row.indx[p] > highest ? row.indx[p] : highest;
    }
    return highest + 1 - a.base;
}

template <class T> Matrix<T> dense(T* data, int step, char layout) {
    return layout == 'c' ? Matrix<T>{data, step, 1} : Matrix<T>{data, 1, step};
}

// Columns first to end of C, or rows of it where a general product has dense matrices by rows.
template <class T> void mm(Use use, const Csr<T>& a, int first, int end, const int* m, const int* n, const int* k,
                           const T* alpha, const T* b, int ldb, const T* beta, T* c, int ldc, char layout) {
    if (first >= end) return;
    const bool general = use.keep == Keep::all && !transposes(use), by_slice_of_rows = general && layout == 'c';
    auto product = [&](Rows<const T> b, Rows<T> c, int n) {
        RowsProduct<T> product{
            *alpha, *beta, {b.data - a.base * b.step, b.step}, {c.data - a.base * c.step, c.step}, n};
        if (!writes_own_rows_only(use)) product = product.scaled(a.base, transposes(use) ? *k : *m);
        multiply(use, a, by_slice_of_rows ? first : 0, by_slice_of_rows ? end : *m, product);
    };
    if (by_slice_of_rows) return product({b, ldb}, {c, ldc}, *n);
    const auto operand = dense(b, ldb, layout);
    const auto result = dense(c, ldc, layout);
    int b_rows = general ? reach(a, *m) : *m, c_rows = transposes(use) ? *k : *m;
    by_rows(operand.block(0, first), b_rows, result.block(0, first), c_rows, end - first, product, !is_zero(*beta));
}

// y = A x, where each row ends at the beginning of the next.
void plain_mv(int first, int last, Csr<double> a, const double* x, double* y) {
    a.pntre = a.pntrb + 1;
    multiply(use_of("ng__"), a, first - 1, last, VectorProduct<double>{1, 0, x - a.base, y - a.base});
}

// y += A x for a symmetric matrix of which one triangle is stored, each row with its diagonal element, if it has one,
// last in a lower triangle and first in an upper one. Positions count from 0.
void symmetric_mv(bool lower, int n, const double* val, const int* indx, const int* pntr, const double* x, double* y,
                  int base) {
    x -= base, y -= base;
    for (int r = 0; r < n; ++r) {
        Line<double> row{val + pntr[r], indx + pntr[r], pntr[r + 1] - pntr[r]};
        double sum = 0;
        int i = r + base, end = lower ? row.count - 1 : 0;
        if (row.count > 0 && row.indx[end] == i) {
            sum = row.val[end] * x[i];
            if (lower) --row.count;
            else row.skip(1);
        }
        spread(row, All(), Term::plain, x[i], y);
        y[i] += sum + dot(row, All(), Term::plain, x);
    }
}

constexpr bool same(const char* a, const char* b) { return *a == *b && (!*a || same(a + 1, b + 1)); }

}  // namespace

// The kernels of one code, in both bases.
#define CSR(T) const T *val, const int *indx, const int *pntrb, const int *pntre
#define MV_PAR(code, p, T) MV_PAR_OF(code, p, T, 0, c) MV_PAR_OF(code, p, T, 1, f)
#define MV_SEQ(code, p, T) MV_SEQ_OF(code, p, T, 0, c) MV_SEQ_OF(code, p, T, 1, f)
#define MM_PAR(code, p, T) \
    MM_PAR_OF(code, p, T, 0, c) MM_PAR_OF(code, p, T, 0, f) MM_PAR_OF(code, p, T, 1, c) MM_PAR_OF(code, p, T, 1, f)
#define MM_SEQ(code, p, T) \
    MM_SEQ_OF(code, p, T, 0, c) MM_SEQ_OF(code, p, T, 0, f) MM_SEQ_OF(code, p, T, 1, c) MM_SEQ_OF(code, p, T, 1, f)

#define MV_PAR_OF(code, p, T, base, layout)                                                                     \
    ORX_EXPORT void orx_spblas_avx512_##p##csr##base##code##layout##__mvout_par(                                \
        const int* first, const int* last, const int*, const int* k, const T* alpha, CSR(T), const T* x, T* y,  \
        const T* beta) {                                                                                        \
        int origin = same(#code, "nsun") ? *first - 1 : 0; /* its callers pass the vectors from the slice on */ \
        mv<T>(use_of(#code), {val, indx, pntrb, pntre, base}, *first - 1, *last, origin, k, alpha, x, beta, y); \
    }
#define MV_SEQ_OF(code, p, T, base, layout)                                                    \
    ORX_EXPORT void orx_spblas_avx512_##p##csr##base##code##layout##__mvout_seq(               \
        const int* m, const int* k, const T* alpha, CSR(T), const T* x, T* y, const T* beta) { \
        mv<T>(use_of(#code), {val, indx, pntrb, pntre, base}, 0, *m, 0, k, alpha, x, beta, y); \
    }
#define MM_PAR_OF(code, p, T, base, layout)                                                                        \
    ORX_EXPORT void orx_spblas_avx512_##p##csr##base##code##layout##__mmout_par(                                   \
        const int* first, const int* last, const int* m, const int* n, const int* k, const T* alpha, CSR(T),       \
        const T* b, const int* ldb, T* c, const int* ldc, const T* beta) {                                         \
        mm<T>(use_of(#code), {val, indx, pntrb, pntre, base}, *first - 1, *last, m, n, k, alpha, b, *ldb, beta, c, \
              *ldc, *#layout);                                                                                     \
    }
#define MM_SEQ_OF(code, p, T, base, layout)                                                                  \
    ORX_EXPORT void orx_spblas_avx512_##p##csr##base##code##layout##__mmout_seq(                             \
        const int* m, const int* n, const int* k, const T* alpha, CSR(T), const T* b, const int* ldb, T* c,  \
        const int* ldc, const T* beta) {                                                                     \
        mm<T>(use_of(#code), {val, indx, pntrb, pntre, base}, 0, *n, m, n, k, alpha, b, *ldb, beta, c, *ldc, \
              *#layout);                                                                                     \
    }

ORX_EXPORT void orx_spblas_avx512_dcsr1ng__f__gemvout_par(const int* first, const int* last, const int*, const int*,
                                                          const double*, const double* val, const int* indx,
                                                          const int* pntrb, const int*, const double* x, double* y) {
    plain_mv(*first, *last, {val, indx, pntrb, nullptr, 1}, x, y);
}
ORX_EXPORT void orx_spblas_avx512_dcsrsymmvs(const int* lower, const int* n, const double* val, const int* indx,
                                             const int* pntr, const double* x, double* y, const void*,
                                             const int* base) {
    symmetric_mv(*lower, *n, val, indx, pntr, x, y, *base);
}

// clang-format off
#define REAL_KERNELS(p, T)                 \
    MV_PAR(ng__, p, T)                     \
    MV_PAR(tg__, p, T)                     \
    EACH_TRIANGLE(MV_PAR, ns, p, T)        \
    EACH_TRIANGLE(MV_PAR, nt, p, T)        \
    EACH_STRICT_TRIANGLE(MV_PAR, na, p, T) \
    EACH_TRIANGLE(MV_SEQ, tt, p, T)        \
    MV_SEQ(nd_n, p, T)                     \
    MV_SEQ(nd_u, p, T)                     \
    MM_PAR(ng__, p, T)                     \
    MM_PAR(tg__, p, T)                     \
    EACH_TRIANGLE(MM_PAR, ns, p, T)        \
    EACH_TRIANGLE(MM_PAR, nt, p, T)        \
    EACH_TRIANGLE(MM_PAR, tt, p, T)        \
    EACH_STRICT_TRIANGLE(MM_PAR, na, p, T) \
    MM_SEQ(nd_n, p, T)                     \
    MM_SEQ(nd_u, p, T)
#define COMPLEX_KERNELS(p, T)              \
    REAL_KERNELS(p, T)                     \
    MV_PAR(sg__, p, T)                     \
    MV_PAR(cg__, p, T)                     \
    EACH_TRIANGLE(MV_PAR, cs, p, T)        \
    EACH_TRIANGLE(MV_PAR, nh, p, T)        \
    EACH_TRIANGLE(MV_PAR, th, p, T)        \
    EACH_TRIANGLE(MV_PAR, st, p, T)        \
    EACH_STRICT_TRIANGLE(MV_PAR, ca, p, T) \
    EACH_TRIANGLE(MV_SEQ, ct, p, T)        \
    MV_SEQ(cd_n, p, T)                     \
    MM_PAR(sg__, p, T)                     \
    MM_PAR(cg__, p, T)                     \
    EACH_TRIANGLE(MM_PAR, cs, p, T)        \
    EACH_TRIANGLE(MM_PAR, nh, p, T)        \
    EACH_TRIANGLE(MM_PAR, th, p, T)        \
    EACH_TRIANGLE(MM_PAR, st, p, T)        \
    EACH_TRIANGLE(MM_PAR, ct, p, T)        \
    EACH_STRICT_TRIANGLE(MM_PAR, ca, p, T) \
    MM_SEQ(cd_n, p, T)
// clang-format on
FOR_EACH_REAL(REAL_KERNELS)
FOR_EACH_COMPLEX(COMPLEX_KERNELS)

}  // namespace orx::spblas
