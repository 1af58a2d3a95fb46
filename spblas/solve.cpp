// Solves with triangular and diagonal matrices in compressed rows or coordinates, in place:
//   sv  op(T) x = b for a vector
//   sm  op(T) X = B for columns first to last of a dense matrix
#include "spblas/solve.hpp"

#include "spblas/sparse_rows.hpp"

namespace orx::spblas {
namespace {

// --- Triangles ---

// The elements left of the diagonal come before it, those right of it follow.
template <class T> Equation<T> equation(Keep side, const Line<T>& row, int i) {
    // The scan needs the row's columns in ascending order, since it stops at the first one that is
    // not below i. Both i and the columns carry the base of the matrix.
    int before = 0;
    while (before < row.count && row.indx[before] < i) ++before;
    // If the diagonal element is absent, after equals before and the diagonal becomes 0. With
    // columns 1, 3, 4, 6 and i = 4, before is 2 and after is 3: the lower side gets 1 and 3, the
    // upper side gets 6, and val[2] is the diagonal.
    const int after = before + (before < row.count && row.indx[before] == i);
    // The max turns a row with a negative count into an empty part: before and after are 0 then,
    // and the range is 0 to 0.
    return {side == Keep::lower ? row.part(0, before) : row.part(after, std::max(after, row.count)),
            before < after ? row.val[before] : T(0)};
}

// Hands each row over as an equation when its turn comes, so nothing is copied or allocated. The
// shared routine in the header counts r from 0, while a row number must match the stored columns,
// hence r + a.base.
template <class T, class System> void substitute(Use use, const Csr<T>& a, int m, const System& x) {
    substitute(use, m, a.base, x, [&](int r) { return equation(use.keep, a.row(r), r + a.base); });
}

// Coordinates are put in order first. Without memory for that, every row looks for its elements among all.
template <class T, class System> void substitute(Use use, const Coo<T>& a, int m, const System& x) {
    // This comes before the blocks are sized, as m + 1 and m would make no sense for a negative m.
    if (m <= 0) return;
    // Elements outside the wanted triangle are passed over, and the diagonal is looked up apart
    // from the others, because it divides instead of being gathered.
    auto counts = [&](int p) { return columns_of(use.keep, a.rowind[p], false).has(a.colind[p]); };
    Block<int> start(m + 1), columns(a.nnz);
    Block<T> values(a.nnz), diagonal(m);
    // If one of the four blocks is missing, the loop at the end does the work with no extra
    // memory, at the price of a pass over all nnz elements for each row.
    if (start && columns && values && diagonal) {
        // A row whose diagonal never turns up keeps this zero, which the division then meets
        // unless the triangle is unit.
        std::fill_n(diagonal.data(), m, T(0));
        for (int p = 0; p < a.nnz; ++p)  // of several diagonal elements the last one counts
            if (a.rowind[p] == a.colind[p]) diagonal.data()[a.rowind[p] - a.base] = a.val[p];
        auto others = [&](auto visit) {
            for (int p = 0; p < a.nnz; ++p)
                if (counts(p)) visit(a.rowind[p] - a.base, p);
        };
        // The pointers are built with base 0 because they index the local blocks, while the copied
        // columns keep the base of the matrix, as x expects. Rows with 2, 0 and 1 elements give
        // start = 0, 2, 2, 3. Within a row the elements stay in the order in which they came.
        group_by_row(m, start.data(), 0, others, [&](int at, int p) {
            columns.data()[at] = a.colind[p];
            values.data()[at] = a.val[p];
        });
        // Row r is cut out of the blocks between two neighbouring pointers. The blocks are
        // captured by reference and stay alive until the solve has returned.
        return substitute(use, m, a.base, x, [&](int r) -> Equation<T> {
            return {Line<T>{values.data(), columns.data(), 0}.part(start.data()[r], start.data()[r + 1]),
                    diagonal.data()[r]};
        });
    }
    // Lower triangles run from the first row to the last, upper ones from the last to the first,
    // so the elements of x that a row gathers are final by then.
    for (int step = 0; step < m; ++step) {
        const int i = a.base + (use.keep == Keep::lower ? step : m - 1 - step);
        T d(0);
        for (int p = 0; p < a.nnz; ++p) {
            if (a.rowind[p] != i) continue;
            // Each element is subtracted from x at once, but the diagonal is only remembered: it
            // may come anywhere among the elements, and dividing must wait until the whole row has
            // been gathered.
            if (a.colind[p] == i) d = a.val[p];
            else if (counts(p)) x.gather(i, a.elements(p, p + 1), use.direct);
        }
        if (!use.unit) x.divide(i, with_term(use.on_diagonal, d));
    }
}

// --- Diagonals ---

template <class T, class System> void divide(Use use, const Csr<T>& a, int m, const T& alpha, const System& x) {
    // Multiplies x by alpha / d, so alpha = 3 and d = 4 scale a row by 0.75. The quotient is
    // formed once per row and then serves all columns. Keep::lower is an arbitrary side here, as
    // only the diagonal of the equation is used.
    for (int r = 0; r < m; ++r) {
        const T d = equation(Keep::lower, a.row(r), r + a.base).diagonal;
        x.scale(r + a.base, quotient(alpha, with_term(use.on_diagonal, d)));
    }
}

// Every diagonal element divides; a row without one stays as it is.
template <class T, class System> void divide(Use use, const Coo<T>& a, const System& x) {
    // Repeated diagonal elements divide in turn: 2 and 4 in the same row divide it by 8, whereas
    // in a triangle the last one alone would count.
    for (int p = 0; p < a.nnz; ++p)
        if (a.rowind[p] == a.colind[p]) x.divide(a.rowind[p], with_term(use.on_diagonal, a.val[p]));
}

// --- Kernels ---

template <class T> void sv(Use use, const Csr<T>& a, int m, const T* alpha, T* y) {
    // Shifted by the base, so that x[a.base] is y[0] and stored columns can index x directly.
    const VectorSystem<T> x{y - a.base};
    // Only the diagonal case reads alpha; a triangular solve leaves it untouched.
    if (use.keep == Keep::diagonal) divide(use, a, m, *alpha, x);
    else substitute(use, a, m, x);
}

// m stays a pointer because the diagonal case goes by the elements alone and does not read it.
template <class T> void sv(Use use, const Coo<T>& a, const int* m, T* y) {
    const VectorSystem<T> x{y - a.base};
    if (use.keep == Keep::diagonal) divide(use, a, x);
    else substitute(use, a, *m, x);
}

// Moves the origin back by base rows, so that row number base is the first row of the data.
template <class T> RowsSystem<T> system(const Rows<T>& x, int n, int base, Division division) {
    return {{x.data - base * x.step, x.step}, n, division};
}

template <class T> void sm(Use use, const Csr<T>& a, int m, const T* alpha, const Matrix<T>& c, int n) {
    // A transposed lower triangle is the case that is solved from the last row upwards, by
    // pushing. The division chosen here matters to triangles only, since the diagonal case scales
    // rows and does not divide them.
    const bool pushes_up = use.direct == Term::none && use.keep == Keep::lower;
    // The inner n is the width of the rows handed over, which can be one column or a panel, and
    // not the number of columns of the whole matrix.
    in_rows(c, m, n, [&](const Rows<T>& rows, int n) {
        const auto x = system(rows, n, a.base, pushes_up ? Division::scaled : Division::widened);
        if (use.keep == Keep::diagonal) divide(use, a, m, *alpha, x);
        else substitute(use, a, m, x);
    });
}

template <class T> void sm(Use use, const Coo<T>& a, const int* m, const Matrix<T>& c, int n) {
    // A triangle goes through in_rows to work on several columns at once. A diagonal needs no such
    // turning: where columns are adjacent it divides whole rows in place, otherwise it takes each
    // column as a vector.
    if (use.keep != Keep::diagonal)
        in_rows(c, *m, n, [&](const Rows<T>& rows, int n) {
            substitute(use, a, *m, system(rows, n, a.base, Division::widened));
        });
    else if (c.right == 1) divide(use, a, system(Rows<T>{c.data, c.down}, n, a.base, Division::scaled));
    else
        for (int j = 0; j < n; ++j) divide(use, a, VectorSystem<T>{&c(0, j) - a.base});
}

}  // namespace

// The kernels of one code, in both bases.
#define BOTH_BASES(X, code, p, T) X(code, p, T, 0, c) X(code, p, T, 1, f)
// These wrappers have the three parameters that EACH_TRIANGLE passes on. CSR(nd_n, p, T) makes the
// kernels csr0nd_nc and csr1nd_nf.
#define CSR(code, p, T) BOTH_BASES(CSR_OF, code, p, T)
#define COO_SV(code, p, T) BOTH_BASES(COO_SV_OF, code, p, T)
#define COO_SM(code, p, T) BOTH_BASES(COO_SM_OF, code, p, T)

// The smout kernels serve columns first to last, counted from 1 with both ends included: 3 to 5
// are 3 columns. The column base enters with opposite signs: 5 in base 0 and -4 in base 1 both
// give origin 5.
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
// Adds to the real set the codes that only complex types get. The st triangles of COO_SM are in
// the real set already; naming them here again would define the same functions twice.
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
