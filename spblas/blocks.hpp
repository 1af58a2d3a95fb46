// Sparse matrices of square blocks, and what one dense block does to dense operands. Everything a block can do, plain,
// transposed, mirrored or in part, is one sum with other strides:
//
//   add   block row i of the result gains  alpha * term(block) * (block row j of the operand)
//
// Operands lie by columns (vectors are single columns; lanes run along the block) or by rows (lanes run along the
// rows).
#pragma once

#include "spblas/lines.hpp"

namespace orx::spblas {

// Blocks of order lb in compressed rows. Positions count from where the first row begins. Block rows and columns are
// numbered from 0; origin is the index in the caller's array that stands for column 0.
template <class T> struct Bsr {
    const T* val;
    const int *indx, *pntrb, *pntre;
    int lb, origin;
    bool by_rows;  // the elements inside a block

    int begin(int i) const { return pntrb[i] - pntrb[0]; }
    int end(int i) const { return pntre[i] - pntrb[0]; }
    int column(int p) const { return indx[p] - origin; }
    Matrix<const T> block(int p) const {
        const T* first = val + p * lb * lb;
        return by_rows ? Matrix<const T>{first, lb, 1} : Matrix<const T>{first, 1, lb};
    }
};

// The part of a block that takes part, as the columns first to end of its row r.
enum class Part : char { whole, below, above, diagonal };

inline int first_of(Part part, int r) { return part == Part::above ? r + 1 : part == Part::diagonal ? r : 0; }
inline int end_of(Part part, int r, int lb) { return part == Part::below ? r : part == Part::diagonal ? r + 1 : lb; }

template <class T> struct BlocksByColumns {
    T alpha;
    Matrix<const T> b;  // a step down is 1
    Matrix<T> c;
    int n, lb;

    void add(int i, int j, const Matrix<const T>& block, Part part, Term term) const {
        for (int q = 0; q < n; ++q) {
            const T* x = &b(j * lb, q);
            T* y = &c(i * lb, q);
            if (part != Part::whole)
                for (int r = 0; r < lb; ++r) add_part(block, r, part, term, x, y);
            else if (block.right == 1) add_by_rows(block, term, x, y);
            else add_by_columns(block, term, x, y);
        }
    }
    // Row r of the block alone.
    void add_row(int i, int j, const Matrix<const T>& block, int r, Part part, Term term) const {
        for (int q = 0; q < n; ++q) add_part(block, r, part, term, &b(j * lb, q), &c(i * lb, q));
    }
    void add_unit(int i) const {
        for (int q = 0; q < n; ++q)
            for (int r = i * lb; r < (i + 1) * lb; ++r) c(r, q) = madd(b(r, q), alpha, c(r, q));
    }

  private:
    void add_part(const Matrix<const T>& block, int r, Part part, Term term, const T* x, T* y) const {
        ProductSum<T, T> sum;
        for (int s = first_of(part, r); s < end_of(part, r, lb); ++s) sum.add(block(r, s), x[s]);
        y[r] = madd(sum.value(term), alpha, y[r]);
    }
    void add_by_rows(const Matrix<const T>& block, Term term, const T* x, T* y) const {
        for (int r = 0; r < lb; ++r) {
            ProductSum<T, Lanes<T>> lanes;
            for_lanes<T>(lb, [&](int s, auto live) {
                lanes.add(Lanes<T>::load(&block(r, s), live), Lanes<T>::load(x + s, live));
            });
            ProductSum<T, Single<T>> sum;
            sum.fold(lanes);
            y[r] = madd(T(sum.value(term)), alpha, y[r]);
        }
    }
    void add_by_columns(const Matrix<const T>& block, Term term, const T* x, T* y) const {
        for_lanes<T>(lb, [&](int r, auto live) {
            ProductSum<T, Lanes<T>> sum;
            for (int s = 0; s < lb; ++s) sum.add(Lanes<T>::load(&block(r, s), live), Lanes<T>(x[s]));
            madd(sum.value(term), Lanes<T>(alpha), Lanes<T>::load(y + r, live)).store(y + r, live);
        });
    }
};

template <class T> struct BlocksByRows {
    T alpha;
    Rows<const T> b;
    Rows<T> c;
    int n, lb;

    void add(int i, int j, const Matrix<const T>& block, Part part, Term term) const {
        for (int r = 0; r < lb; ++r) add_row(i, j, block, r, part, term);
    }
    // Row r of the block alone.
    void add_row(int i, int j, const Matrix<const T>& block, int r, Part part, Term term) const {
        const int first = first_of(part, r), end = end_of(part, r, lb);
        if (first >= end) return;
        T* row = c[i * lb + r];
        for_strips<T>(n, [&](int q, auto strip, auto live) {
            ProductSum<T, Lanes<T>> sum[strip];
            for (int s = first; s < end; ++s) {
                const T* from = b[j * lb + s] + q;
                for (int k = 0; k < strip; ++k)
                    sum[k].add(block(r, s), Lanes<T>::load(from + k * Lanes<T>::count, live));
            }
            for (int k = 0; k < strip; ++k) {
                T* to = row + q + k * Lanes<T>::count;
                madd(sum[k].value(term), Lanes<T>(alpha), Lanes<T>::load(to, live)).store(to, live);
            }
        });
    }
    void add_unit(int i) const {
        RowsProduct<T> product{alpha, T(1), b, c, n};
        for (int r = i * lb; r < (i + 1) * lb; ++r) product.unit(r);
    }
};

}  // namespace orx::spblas
