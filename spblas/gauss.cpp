// Sweeps through sparse matrices of square blocks, in place:
//   gauss    solves with the triangle on one side of the diagonal and leaves out the other
//   invdiag  divides every element by the diagonal element of its row
// Blocks in compressed rows gather what is known into the next block of x. Blocks in compressed columns push each block
// of x, once known, into those that need it; in them indx holds block rows.
#include "spblas/blocks.hpp"
#include "spblas/quotient.hpp"

namespace orx::spblas {
namespace {

// x as operand and result of products: adding with alpha = -1 subtracts.
template <class T> BlocksByColumns<T> by_columns(T* x, int ldx, int n, int lb) {
    return {T(-1), {x, 1, ldx}, {x, 1, ldx}, n, lb};
}
template <class T> BlocksByRows<T> by_rows(T* x, int ldx, int n, int lb) { return {T(-1), {x, ldx}, {x, ldx}, n, lb}; }

template <class T> void divide_row(const BlocksByColumns<T>& x, int row, const Divisor<T>& d) {
    for (int q = 0; q < x.n; ++q) x.c(row, q) = d.into(x.c(row, q));
}
template <class T> void divide_row(const BlocksByRows<T>& x, int row, const Divisor<T>& d) { d.into(x.c[row], x.n); }

struct Sweep {
    bool forward, divides;
    Division division;
};

// The triangle of a diagonal block: row by row, each from those already known.
template <class T, class System>
void solve_block(const Sweep& sweep, int i, const Matrix<const T>& block, const System& x) {
    for (int step = 0; step < x.lb; ++step) {
        const int r = sweep.forward ? step : x.lb - 1 - step;
        x.add_row(i, i, block, r, sweep.forward ? Part::below : Part::above, Term::plain);
        if (sweep.divides) divide_row(x, i * x.lb + r, Divisor<T>(block(r, r), sweep.division));
    }
}

template <class T, class System> void gather(const Sweep& sweep, const Bsr<T>& a, int m, const System& x) {
    for (int step = 0; step < m; ++step) {
        const int i = sweep.forward ? step : m - 1 - step, begin = a.begin(i), end = a.end(i);
        int diagonal = begin;
        while (diagonal < end && a.column(diagonal) < i) ++diagonal;
        const int from = sweep.forward ? begin : diagonal + 1, to = sweep.forward ? diagonal : end;
        for (int p = from; p < to; ++p) x.add(i, a.column(p), a.block(p), Part::whole, Term::plain);
        if (diagonal < end) solve_block(sweep, i, a.block(diagonal), x);
    }
}

template <class T, class System> void push(const Sweep& sweep, const Bsr<T>& a, int m, const System& x) {
    for (int step = 0; step < m; ++step) {
        const int j = sweep.forward ? step : m - 1 - step, begin = a.begin(j), end = a.end(j);
        int diagonal = sweep.forward ? begin : end - 1;
        if (sweep.forward)
            while (diagonal < end && a.column(diagonal) < j) ++diagonal;
        else
            while (diagonal >= begin && a.column(diagonal) > j) --diagonal;
        if (diagonal < begin || diagonal >= end) continue;
        solve_block(sweep, j, a.block(diagonal), x);
        const int from = sweep.forward ? diagonal + 1 : begin, to = sweep.forward ? end : diagonal;
        for (int p = from; p < to; ++p) x.add(a.column(p), j, a.block(p), Part::whole, Term::plain);
    }
}

template <class T, class System> void divide_by_diagonal(const Bsr<T>& a, int m, const System& x) {
    for (int i = 0; i < m; ++i) {
        int p = a.begin(i);
        while (p < a.end(i) && a.column(p) != i) ++p;
        if (p >= a.end(i)) continue;
        for (int r = 0; r < x.lb; ++r) divide_row(x, i * x.lb + r, Divisor<T>(a.block(p)(r, r), Division::scaled));
    }
}

// Several right-hand sides lie by rows in base 0 and by columns in base 1; a single one is contiguous.
template <class T, class Solve> void with_right_hand_sides(int base, int n, int lb, T* x, const int* ldx, Solve solve) {
    if (n == 1) solve(by_columns(x, 0, 1, lb), Division::widened);
    else if (base == 1) solve(by_columns(x, *ldx, n, lb), Division::widened);
    else solve(by_rows(x, *ldx, n, lb), Division::scaled);
}

}  // namespace

#define MATRIX(T) const int *lb, const T *val, const int *indx, const int *pntrb, const int *pntre
#define ORIGIN(base) (base ? 1 - *col_offset : *col_offset)

#define GAUSS(name, T, base, by_rows, sweep_through)                                                             \
    ORX_EXPORT void orx_spblas_avx512_##name(const int* forward, const int* divides, const int* m, const int* n, \
                                             MATRIX(T), T* x, const int* ldx, const int* col_offset) {           \
        const Bsr<T> a{val, indx, pntrb, pntre, *lb, ORIGIN(base), by_rows};                                     \
        with_right_hand_sides(base, *n, *lb, x, ldx, [&](const auto& system, Division division) {                \
            sweep_through(Sweep{*forward != 0, *divides != 0, division}, a, *m, system);                         \
        });                                                                                                      \
    }
// In base 1 there is one vector whatever n says, unless it is zero.
#define INVDIAG(name, T, base, count)                                                                     \
    ORX_EXPORT void orx_spblas_avx512_##name(const int* m, const int* n, MATRIX(T), T* y, const int* ldy, \
                                             const int* col_offset) {                                     \
        if (*m <= 0 || *n == 0) return;                                                                   \
        const Bsr<T> a{val, indx, pntrb, pntre, *lb, ORIGIN(base), true};                                 \
        with_right_hand_sides(base, count, *lb, y, ldy,                                                   \
                              [&](const auto& system, Division) { divide_by_diagonal(a, *m, system); });  \
    }
#define KERNELS(p, T)                               \
    GAUSS(p##bsr_gauss, T, 1, false, gather)        \
    GAUSS(p##bsr_cspblas_gauss, T, 0, true, gather) \
    GAUSS(p##bsc_gauss, T, 1, true, push)           \
    GAUSS(p##bsc_cspblas_gauss, T, 0, false, push)  \
    INVDIAG(p##bsr_invdiag, T, 1, 1)                \
    INVDIAG(p##bsr_cspblas_invdiag, T, 0, *n)
FOR_EACH_TYPE(KERNELS)

}  // namespace orx::spblas
