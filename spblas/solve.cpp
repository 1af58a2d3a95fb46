// Solves with triangular and diagonal matrices in compressed rows or coordinates, in place:
//   sv  op(T) x = b for a vector
//   sm  op(T) X = B for columns first to last of a dense matrix
// The rows of T are taken in the order in which the elements of x become known. A plain matrix gathers what is known
// into the next element, a transposed one pushes each element, once known, into those that need it.
#include "spblas/lines.hpp"
#include "spblas/quotient.hpp"
#include "spblas/sparse_rows.hpp"

namespace orx::spblas {
namespace {

template <class T> T apply(Term term, const T& v) { return term == Term::conj ? conj(v) : v; }

// The diagonal element of a row. Without one the matrix is singular, as with a zero.
template <class T> T diagonal(const Line<T>& row, int i, Term term) {
    int p = 0;
    while (p < row.count && row.indx[p] != i) ++p;
    return p < row.count ? apply(term, row.val[p]) : T(0);
}

template <class T> struct VectorSystem {
    T* x;

    void gather(int i, const Line<T>& row, Columns known, Term term) const { x[i] = x[i] - dot(row, known, term, x); }
    void push(int i, const Line<T>& row, Columns open, Term term) const { spread(row, open, term, -x[i], x); }
    void divide(int i, const T& d) const { x[i] = quotient(x[i], d); }
    void scale(int i, const T& factor) const { x[i] = mul(x[i], factor); }
};

template <class T> struct RowsSystem {
    Rows<T> x;
    int n;
    Division division;

    void gather(int i, const Line<T>& row, Columns known, Term term) const {
        T* to = x[i];
        dot_rows(row, known, term, Rows<const T>(x), n, [=](int j, auto live, const Lanes<T>& sum) {
            (Lanes<T>::load(to + j, live) - sum).store(to + j, live);
        });
    }
    void push(int i, const Line<T>& row, Columns open, Term term) const {
        spread_rows(row, open, term, T(-1), x[i], x, n);
    }
    void scale(int i, const T& factor) const {
        T* row = x[i];
        const Lanes<T> by(factor);
        for_lanes<T>(n, [=](int j, auto live) { mul(Lanes<T>::load(row + j, live), by).store(row + j, live); });
    }
    void divide(int i, const T& d) const { Divisor<T>(d, division).into(x[i], n); }
};

// --- Triangles ---

template <class T, class System> void substitute(Use use, const Csr<T>& a, int m, const System& x) {
    const bool pushes = use.direct == Term::none, downwards = (use.keep == Keep::lower) != pushes;
    for (int step = 0; step < m; ++step) {
        const int r = downwards ? step : m - 1 - step, i = r + a.base;
        const Line<T> row = a.row(r);
        const Columns others = columns_of(use.keep, i, false);
        if (!pushes) x.gather(i, row, others, use.direct);
        if (!use.unit) x.divide(i, diagonal(row, i, use.on_diagonal));
        if (pushes) x.push(i, row, others, use.mirror);
    }
}

// Coordinates are put in order first. Without memory for that, every row looks for its elements among all.
template <class T, class System> void substitute(Use use, const Coo<T>& a, int m, const System& x) {
    if (m <= 0) return;
    Block<int> start(m + 1), columns(a.nnz);
    Block<T> values(a.nnz);
    if (start && columns && values) {
        auto last_first = [&](auto visit) {  // of several diagonal elements the last one counts
            for (int p = a.nnz - 1; p >= 0; --p) visit(a.rowind[p] - a.base, p);
        };
        group_by_row(m, start.data(), 0, last_first, [&](int at, int p) {
            columns.data()[at] = a.colind[p];
            values.data()[at] = a.val[p];
        });
        return substitute(use, Csr<T>{values.data(), columns.data(), start.data(), start.data() + 1, a.base}, m, x);
    }
    for (int step = 0; step < m; ++step) {
        const int i = a.base + (use.keep == Keep::lower ? step : m - 1 - step);
        T d(0);
        for (int p = 0; p < a.nnz; ++p)
            if (a.rowind[p] == i) {
                x.gather(i, a.element(p), columns_of(use.keep, i, false), use.direct);
                if (a.colind[p] == i) d = apply(use.on_diagonal, a.val[p]);
            }
        if (!use.unit) x.divide(i, d);
    }
}

// --- Diagonals ---

template <class T, class System> void divide(Use use, const Csr<T>& a, int m, const T& alpha, const System& x) {
    for (int r = 0; r < m; ++r) x.scale(r + a.base, quotient(alpha, diagonal(a.row(r), r + a.base, use.on_diagonal)));
}

// Every diagonal element divides; a row without one stays as it is.
template <class T, class System> void divide(Use use, const Coo<T>& a, const System& x) {
    for (int p = 0; p < a.nnz; ++p)
        if (a.rowind[p] == a.colind[p]) x.divide(a.rowind[p], apply(use.on_diagonal, a.val[p]));
}

// --- Dense matrices ---

// Calls solve(rows, n) until all n columns of a matrix have been served. A matrix by columns is turned into rows, some
// columns at a time, or one by one where there is no memory and where columns lie on each other.
template <class T, class Solve> void in_rows(const Matrix<T>& c, int m, int n, Solve solve) {
    if (m <= 0 || n <= 0) return;
    if (c.right == 1) return solve(Rows<T>{c.data, c.down}, n);
    const Panel<T> panel(c.right ? m : 0);
    const int width = c.right && panel ? Panel<T>::width : 1;
    for (int j = 0; j < n; j += width) {
        if (width == 1) {
            solve(Rows<T>{&c(0, j), 1}, 1);
            continue;
        }
        const int count = n - j < width ? n - j : width;
        panel.take(c.block(0, j), count);
        solve(panel.rows(), width);
        panel.give_back(c.block(0, j), count);
    }
}

// --- Kernels ---

template <class T> void sv(Use use, const Csr<T>& a, int m, const T* alpha, T* y) {
    const VectorSystem<T> x{y - a.base};
    if (use.keep == Keep::diagonal) divide(use, a, m, *alpha, x);
    else substitute(use, a, m, x);
}

template <class T> void sv(Use use, const Coo<T>& a, const int* m, T* y) {
    const VectorSystem<T> x{y - a.base};
    if (use.keep == Keep::diagonal) divide(use, a, x);
    else substitute(use, a, *m, x);
}

template <class T> RowsSystem<T> system(const Rows<T>& x, int n, int base, Division division) {
    return {{x.data - base * x.step, x.step}, n, division};
}

template <class T> void sm(Use use, const Csr<T>& a, int m, const T* alpha, const Matrix<T>& c, int n) {
    const bool pushes_up = use.direct == Term::none && use.keep == Keep::lower;
    in_rows(c, m, n, [&](const Rows<T>& rows, int n) {
        const auto x = system(rows, n, a.base, pushes_up ? Division::scaled : Division::widened);
        if (use.keep == Keep::diagonal) divide(use, a, m, *alpha, x);
        else substitute(use, a, m, x);
    });
}

template <class T> void sm(Use use, const Coo<T>& a, const int* m, const Matrix<T>& c, int n) {
    if (use.keep != Keep::diagonal)
        in_rows(c, *m, n, [&](const Rows<T>& rows, int n) {
            substitute(use, a, *m, system(rows, n, a.base, Division::widened));
        });
    else if (c.right == 1) divide(use, a, system(Rows<T>{c.data, c.down}, n, a.base, Division::scaled));
    else
        for (int j = 0; j < n; ++j) divide(use, a, VectorSystem<T>{&c(0, j) - a.base});
}

// Columns first to last of a dense matrix, by rows in the kernels of base 0 and by columns in those of base 1.
template <class T> Matrix<T> columns_from(int first, T* c, int ldc, int base) {
    return base ? Matrix<T>{c + (first - 1) * ldc, 1, ldc} : Matrix<T>{c + first - 1, ldc, 1};
}

}  // namespace

// The kernels of one code, in both bases.
#define BOTH_BASES(X, code, p, T) X(code, p, T, 0, c) X(code, p, T, 1, f)
#define CSR(code, p, T) BOTH_BASES(CSR_OF, code, p, T)
#define COO_SV(code, p, T) BOTH_BASES(COO_SV_OF, code, p, T)
#define COO_SM(code, p, T) BOTH_BASES(COO_SM_OF, code, p, T)

#define CSR_OF(code, p, T, base, layout)                                                                             \
    ORX_EXPORT void orx_spblas_avx512_##p##csr##base##code##layout##__svout_seq(                                     \
        const int* m, const T* alpha, const T* val, const int* indx, const int* pntrb, const int* pntre, T* y) {     \
        sv<T>(use_of(#code), {val, indx, pntrb, pntre, base}, *m, alpha, y);                                         \
    }                                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_##p##csr##base##code##layout##__smout_par(                                     \
        const int* first, const int* last, const int* m, const void*, const T* alpha, const T* val, const int* indx, \
        const int* pntrb, const int* pntre, T* c, const int* ldc, const int* col_base) {                             \
        const int origin = base ? 1 - *col_base : *col_base; /* the column in indx that stands for the first row */  \
        sm<T>(use_of(#code), {val, indx, pntrb, pntre, origin}, *m, alpha, columns_from(*first, c, *ldc, base),      \
              *last - *first + 1);                                                                                   \
    }
#define COO_SV_OF(code, p, T, base, layout)                                                                         \
    ORX_EXPORT void orx_spblas_avx512_##p##coo##base##code##layout##__svout_seq(                                    \
        const int* m, const void*, const void*, const T* val, const int* rowind, const int* colind, const int* nnz, \
        const void*, T* y) {                                                                                        \
        sv<T>(use_of(#code), {val, rowind, colind, *nnz, base}, m, y);                                              \
    }
#define COO_SM_OF(code, p, T, base, layout)                                                                         \
    ORX_EXPORT void orx_spblas_avx512_##p##coo##base##code##layout##__smout_par(                                    \
        const int* first, const int* last, const int* m, const void*, const void*, const T* val, const int* rowind, \
        const int* colind, const int* nnz, T* c, const int* ldc) {                                                  \
        sm<T>(use_of(#code), {val, rowind, colind, *nnz, base}, m, columns_from(*first, c, *ldc, base),             \
              *last - *first + 1);                                                                                  \
    }

// clang-format off
#define REAL_KERNELS(p, T)          \
    CSR(nd_n, p, T)                 \
    EACH_TRIANGLE(CSR, nt, p, T)    \
    EACH_TRIANGLE(CSR, tt, p, T)    \
    COO_SV(nd_n, p, T)              \
    EACH_TRIANGLE(COO_SV, nt, p, T) \
    COO_SM(nd_n, p, T)              \
    EACH_TRIANGLE(COO_SM, nt, p, T) \
    EACH_TRIANGLE(COO_SM, st, p, T)
#define COMPLEX_KERNELS(p, T)       \
    REAL_KERNELS(p, T)              \
    CSR(cd_n, p, T)                 \
    EACH_TRIANGLE(CSR, st, p, T)    \
    EACH_TRIANGLE(CSR, ct, p, T)    \
    COO_SV(sd_n, p, T)              \
    EACH_TRIANGLE(COO_SV, st, p, T) \
    COO_SM(sd_n, p, T)
// clang-format on
FOR_EACH_REAL(REAL_KERNELS)
FOR_EACH_COMPLEX(COMPLEX_KERNELS)

}  // namespace orx::spblas
