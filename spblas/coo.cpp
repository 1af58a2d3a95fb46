// Products with matrices in coordinates, where every element tells its row and its column, in any order:
//   mv  y += alpha op(A) x
//   mm  C = alpha op(A) B + beta C    for columns first to last
// Neighbouring elements of one row make a line, so that a sorted matrix is as fast as compressed rows.
#include <algorithm>

#include "spblas/lines.hpp"

namespace orx::spblas {
namespace {

template <class T, class Product> void multiply(Use use, Coo<T> a, int m, Product product) {
    add_lines(use, product, [=](auto add) {
        for (int p = 0, end; p < a.nnz; p = end) {
            const int row = a.rowind[p];
            for (end = p + 1; end < a.nnz && a.rowind[end] == row;) ++end;
            add(row, a.elements(p, end));
        }
    });
    if (use.unit)
        for (int i = a.base; i < a.base + m; ++i) product.unit(i);
}

// y += alpha A x for a general matrix. Where rows change quickly nothing but the elements themselves is looked at.
template <class T> void multiply_general(Coo<T> a, T alpha, const T* x, T* y) {
    constexpr int line = 8, some = 4 * line;
    for (int p = 0, end; p < a.nnz; p = end) {
        const int row = a.rowind[p];
        if (p + line <= a.nnz && a.rowind[p + line - 1] == row) {
            for (end = p + 1; end < a.nnz && a.rowind[end] == row;) ++end;
            y[row] = madd(dot(a.elements(p, end), All(), Term::plain, x), alpha, y[row]);
        } else {
            end = std::min(p + some, a.nnz);
            for (int q = p; q < end; ++q) y[a.rowind[q]] = madd(mul(a.val[q], alpha), x[a.colind[q]], y[a.rowind[q]]);
        }
    }
}

template <class T> void mv(Use use, const Coo<T>& a, const int* m, const T* alpha, const T* x, T* y) {
    if (use.keep == Keep::all && use.direct == Term::plain) return multiply_general(a, *alpha, x - a.base, y - a.base);
    multiply(use, a, use.unit ? *m : 0, VectorProduct<T>{*alpha, T(1), x - a.base, y - a.base});
}

// Of the elements from first to last, counted from 1.
template <class T> Coo<T> slice(const Coo<T>& a, int first, int last) {
    return {a.val + first - 1, a.rowind + first - 1, a.colind + first - 1, last - first + 1, a.base};
}

// The number of rows that indices from a base reach into.
int reach(const int* index, int count, int base) {
    int rows = 0;
    for (int p = 0; p < count; ++p) rows = std::max(rows, index[p] + 1 - base);
    return rows;
}

// Beta takes effect on the first `scaled` rows of C.
template <class T> void mm(Use use, const Coo<T>& a, int scaled, int unit, int n, const T& alpha,
                           const Matrix<const T>& b, const T& beta, const Matrix<T>& c) {
    if (n <= 0) return;
    auto product = [&](Rows<const T> b, Rows<T> c, int n) {
        const RowsProduct<T> product{
            alpha, beta, {b.data - a.base * b.step, b.step}, {c.data - a.base * c.step, c.step}, n};
        multiply(use, a, unit, product.scaled(a.base, scaled));
    };
    if (c.right == 1) return product({b.data, b.down}, {c.data, c.down}, n);
    const int rows = reach(a.rowind, a.nnz, a.base), columns = reach(a.colind, a.nnz, a.base);
    const bool mirrors = use.mirror != Term::none;
    by_rows(b, std::max({unit, columns, mirrors ? rows : 0}), c, std::max({scaled, unit, rows, mirrors ? columns : 0}),
            n, product);
}

// --- The general product by way of work arrays ---

template <class T> void copy(int rows, int columns, const Matrix<const T>& from, const Matrix<T>& to) {
    constexpr int some = 16;  // columns at a time, so that neither side jumps at every element
    for (int first = 0; first < columns; first += some)
        for (int i = 0; i < rows; ++i)
            for (int j = first; j < std::min(first + some, columns); ++j) to(i, j) = from(i, j);
}

// Adds to the rows of cwork what the slice of columns gains, and leaves all of it in bwork by columns.
template <class T> void multiply_in_work_arrays(const Coo<T>& a, int rows, int first, int last, const T& alpha,
                                                const Matrix<const T>& b, T* bwork, T* cwork) {
    const Matrix<T> b_rows{bwork, last, 1}, c_rows{cwork, last, 1};
    copy<T>(rows, last, b, b_rows);
    const Rows<const T> operand{&b_rows(-1, first - 1), last};
    if (first <= last)
        multiply(use_of("ng__"), a, 0,
                 RowsProduct<T>{alpha, T(1), operand, {&c_rows(-1, first - 1), last}, last - first + 1});
    copy<T>(rows, last, c_rows, {bwork, 1, rows});
}

}  // namespace

// The kernels of one code, in both bases. Those for vectors count elements from first to last; triangles and, with base
// 0, general matrices take all of them in every call.
#define COO(T) const T *val, const int *rowind, const int *colind, const int *nnz
#define BOTH_BASES(X, code, p, T) X(code, p, T, 0, c) X(code, p, T, 1, f)
#define MV_PAR(code, p, T) BOTH_BASES(MV_PAR_OF, code, p, T)
#define MV_SEQ(code, p, T) BOTH_BASES(MV_SEQ_OF, code, p, T)
#define MM(code, p, T) BOTH_BASES(MM_OF, code, p, T)

#define MV_PAR_OF(code, p, T, base, layout)                                                                       \
    ORX_EXPORT void orx_spblas_avx512_##p##coo##base##code##layout##__mvout_par(                                  \
        const int* first, const int* last, const int* m, const void*, const T* alpha, COO(T), const T* x, T* y) { \
        constexpr char type = #code[1];                                                                           \
        constexpr bool in_slices = type != 't' && (type != 'g' || base == 1);                                     \
        const Coo<T> a{val, rowind, colind, in_slices ? 0 : *nnz, base};                                          \
        mv<T>(use_of(#code), in_slices ? slice(a, *first, *last) : a, m, alpha, x, y);                            \
    }
#define MV_SEQ_OF(code, p, T, base, layout)                                           \
    ORX_EXPORT void orx_spblas_avx512_##p##coo##base##code##layout##__mvout_seq(      \
        const int* m, const void*, const T* alpha, COO(T), const T* x, T* y) {        \
        constexpr Use use = use_of(#code);                                            \
        mv<T>(use, {val, rowind, colind, use.unit ? 0 : *nnz, base}, m, alpha, x, y); \
    }
#define MM_OF(code, p, T, base, layout)                                                                               \
    ORX_EXPORT void orx_spblas_avx512_##p##coo##base##code##layout##__mmout_par(                                      \
        const int* first, const int* last, const int* m, const int* k, const T* alpha, COO(T), const T* b,            \
        const int* ldb, T* c, const int* ldc, const T* beta) {                                                        \
        constexpr Use use = use_of(#code);                                                                            \
        constexpr bool no_elements = use.keep == Keep::diagonal && use.unit;                                          \
        mm<T>(use, {val, rowind, colind, no_elements ? 0 : *nnz, base}, #code[1] == 't' ? *k : *m, use.unit ? *m : 0, \
              *last - *first + 1, *alpha, columns_from(*first, b, *ldb, base), *beta,                                 \
              columns_from(*first, c, *ldc, base));                                                                   \
    }
#define IN_WORK_ARRAYS(p, T)                                                                                \
    ORX_EXPORT void orx_spblas_avx512_##p##coo1ng__c__mmout_par(                                            \
        const int* first, const int* last, const int* m, const int* k, const T* alpha, COO(T), const T* b,  \
        const int* ldb, const void*, const void*, T* bwork, T* cwork) {                                     \
        multiply_in_work_arrays<T>({val, rowind, colind, *nnz, 1}, std::max(*m, *k), *first, *last, *alpha, \
                                   {b, 1, *ldb}, bwork, cwork);                                             \
    }

// clang-format off
#define REAL_KERNELS(p, T)                 \
    MV_PAR(ng__, p, T)                     \
    EACH_TRIANGLE(MV_PAR, ns, p, T)        \
    EACH_TRIANGLE(MV_PAR, nt, p, T)        \
    EACH_STRICT_TRIANGLE(MV_PAR, na, p, T) \
    MV_SEQ(nd_n, p, T)                     \
    MV_SEQ(nd_u, p, T)                     \
    MM(ng__, p, T)                         \
    EACH_TRIANGLE(MM, ns, p, T)            \
    EACH_TRIANGLE(MM, nt, p, T)            \
    EACH_STRICT_TRIANGLE(MM, na, p, T)     \
    MM(nd_n, p, T)                         \
    MM(nd_u, p, T)                         \
    IN_WORK_ARRAYS(p, T)
#define COMPLEX_KERNELS(p, T)              \
    REAL_KERNELS(p, T)                     \
    MV_PAR(sg__, p, T)                     \
    EACH_TRIANGLE(MV_PAR, ss, p, T)        \
    EACH_TRIANGLE(MV_PAR, nh, p, T)        \
    EACH_TRIANGLE(MV_PAR, st, p, T)        \
    EACH_STRICT_TRIANGLE(MV_PAR, sa, p, T) \
    MV_SEQ(sd_n, p, T)                     \
    MM(sg__, p, T)                         \
    EACH_TRIANGLE(MM, ss, p, T)            \
    EACH_TRIANGLE(MM, nh, p, T)            \
    EACH_TRIANGLE(MM, st, p, T)            \
    EACH_STRICT_TRIANGLE(MM, sa, p, T)     \
    MM(sd_n, p, T)
// clang-format on
FOR_EACH_REAL(REAL_KERNELS)
FOR_EACH_COMPLEX(COMPLEX_KERNELS)

}  // namespace orx::spblas
