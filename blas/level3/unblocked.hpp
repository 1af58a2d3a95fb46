// Every level-3 operation in plain loops, without buffers: for tiny problems, for refused memory, and for triangles
// whose diagonal is too small to be inverted.
//
// Three shapes of loop serve them all: sums of products (GEMM, GEMMT, SYRK, HERK, SYR2K, HER2K), products with a
// symmetric matrix (SYMM, HEMM), and triangles (TRMM, TRSM).
#pragma once

#include "blas/level3/column.hpp"

namespace orx {

// The part of a matrix that is stored or wanted.
enum class Area { whole, upper, lower };

struct Range {
    int from, to;
    int size() const { return to - from; }
};

// The rows of column j that lie in the area, of a matrix with so many rows.
inline Range rows_of(Area area, int j, int rows) {
    return {area == Area::lower ? j : 0, area == Area::upper ? j + 1 : rows};
}

// --- Sums of products

// alpha op(A) op(B), with a real alpha where the operation says so.
template <class T, class Alpha = T> struct Product {
    Alpha alpha;
    const T* a;
    int lda;
    const T* b;
    int ldb;
};

template <class T, class Factor> T times(const T& x, const Factor& factor) {
    if constexpr (std::is_same_v<T, Factor>) return mul(x, factor);
    else return {x.real() * factor, x.imag() * factor};
}

// C = (sum of the products) + beta C on one area of C. A real beta for complex elements means a Hermitian C, whose
// diagonal comes out real. Rank updates ask to skip the steps of k whose factors from B are all zero.
template <class T, class Alpha, class Beta, int Terms> void product(Area area, Op op_a, Op op_b, int m, int n, int k,
                                                                    const Product<T, Alpha> (&terms)[Terms], Beta beta,
                                                                    T* c, int ldc, bool skip_zeros = false) {
    bool nothing = k <= 0 || is_zero(terms[0].alpha);
    if (nothing && is_one(beta)) return;

    auto factor = [=](const Product<T, Alpha>& term, int l, int j) {  // element (l, j) of op(B)
        if (op_b == Op::plain) return term.b[l + j * term.ldb];
        return op_b == Op::transposed ? term.b[j + l * term.ldb] : conj(term.b[j + l * term.ldb]);
    };
    ColumnSum<T> sum;
    auto add_columns = [&](int j, Range rows, T* y) {
        sum.start(rows.size(), y);
        for (int l = 0; l < k; ++l) {
            bool needed = !skip_zeros;
            for (auto& term : terms) needed = needed || !is_zero(factor(term, l, j));
            if (needed)
                for (auto& term : terms)
                    sum.add(times(factor(term, l, j), term.alpha), term.a + rows.from + l * term.lda);
        }
        sum.finish();
    };
    constexpr int depth = 128;
    T column[depth];  // a stretch of a column of op(B), which may lie in a row of B
    auto add_dots = [&](int j, Range rows, T* y) {
        for (auto& term : terms)
            for (int l = 0; l < k; l += depth) {
                int steps = std::min(k - l, depth);
                for (int s = 0; s < steps; ++s) column[s] = factor(term, l + s, j);
                for (int i = 0; i < rows.size(); ++i) {
                    const T* a = term.a + l + (rows.from + i) * term.lda;
                    y[i] = y[i] + times(dot(steps, a, column, op_a == Op::conjugated), term.alpha);
                }
            }
    };
    for (int j = 0; j < n; ++j) {
        Range rows = rows_of(area, j, m);
        T* y = c + rows.from + j * ldc;
        scale(rows.size(), beta, y);
        if (!nothing && op_a == Op::plain) add_columns(j, rows, y);
        else if (!nothing) add_dots(j, rows, y);
        if constexpr (!std::is_same_v<T, Beta>) c[j + j * ldc].imag(0);
    }
}

template <class T> void gemm_small(Op op_a, Op op_b, int m, int n, int k, T alpha, const T* a, int lda, const T* b,
                                   int ldb, T beta, T* c, int ldc) {
    Product<T> terms[] = {{alpha, a, lda, b, ldb}};
    product(Area::whole, op_a, op_b, m, n, k, terms, beta, c, ldc);
}

template <class T> void gemmt_small(Area area, Op op_a, Op op_b, int n, int k, T alpha, const T* a, int lda, const T* b,
                                    int ldb, T beta, T* c, int ldc) {
    Product<T> terms[] = {{alpha, a, lda, b, ldb}};
    product(area, op_a, op_b, n, n, k, terms, beta, c, ldc);
}

// The rank updates multiply by a transposed matrix: the second one when op is plain, else the first one.
template <Op transposed, class T, class Alpha, class Beta, int Terms>
void rank_update(Area area, Op op, int n, int k, const Product<T, Alpha> (&terms)[Terms], Beta beta, T* c, int ldc,
                 bool skip_zeros) {
    bool plain = op == Op::plain;
    product(area, plain ? op : transposed, plain ? transposed : Op::plain, n, n, k, terms, beta, c, ldc, skip_zeros);
}

template <class T>
void syrk_small(Area area, Op op, int n, int k, T alpha, const T* a, int lda, T beta, T* c, int ldc) {
    Product<T> terms[] = {{alpha, a, lda, a, lda}};
    rank_update<Op::transposed>(area, op, n, k, terms, beta, c, ldc, false);
}

template <class T>
void herk_small(Area area, Op op, int n, int k, real_of<T> alpha, const T* a, int lda, real_of<T> beta, T* c, int ldc) {
    Product<T, real_of<T>> terms[] = {{alpha, a, lda, a, lda}};
    rank_update<Op::conjugated>(area, op, n, k, terms, beta, c, ldc, true);
}

template <class T> void syr2k_small(Area area, Op op, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
                                    T beta, T* c, int ldc) {
    Product<T> terms[] = {{alpha, a, lda, b, ldb}, {alpha, b, ldb, a, lda}};
    rank_update<Op::transposed>(area, op, n, k, terms, beta, c, ldc, true);
}

template <class T> void her2k_small(Area area, Op op, int n, int k, T alpha, const T* a, int lda, const T* b, int ldb,
                                    real_of<T> beta, T* c, int ldc) {
    Product<T> terms[] = {{alpha, a, lda, b, ldb}, {conj(alpha), b, ldb, a, lda}};
    rank_update<Op::conjugated>(area, op, n, k, terms, beta, c, ldc, true);
}

// --- Products with a symmetric or Hermitian matrix

// C = alpha A B + beta C, or alpha B A + beta C from the right. Only one triangle of A is stored; each of its elements
// serves both places where it stands, conjugated in the mirrored one of a Hermitian A.
template <class T, bool hermitian = false> void symm_small(bool left, Area stored, int m, int n, T alpha, const T* a,
                                                           int lda, const T* b, int ldb, T beta, T* c, int ldc) {
    auto mirrored = [](const T& x) { return hermitian ? conj(x) : x; };
    auto diagonal = [=](int i) {
        T x = a[i + i * lda];
        return hermitian ? T(std::real(x)) : x;
    };
    bool nothing = is_zero(alpha);
    if (nothing && is_one(beta)) return;
    ColumnSum<T> sum;
    for (int j = 0; j < n; ++j) {
        T* y = c + j * ldc;
        scale(m, beta, y);
        if (nothing) continue;
        if (left)
            for (int i = 0; i < m; ++i) {
                const T *x = b + j * ldb, *column = a + i * lda;
                Range strict = stored == Area::upper ? Range{0, i} : Range{i + 1, m};
                T factor = mul(x[i], alpha);
                add(strict.size(), factor, column + strict.from, y + strict.from);
                T rest = dot(strict.size(), column + strict.from, x + strict.from, hermitian);
                y[i] = madd(diagonal(i), factor, y[i]) + mul(alpha, rest);
            }
        else {
            sum.start(m, y);
            for (int k = 0; k < n; ++k) {
                bool direct = stored == Area::upper ? k < j : k > j;
                T x = k == j ? diagonal(j) : direct ? a[k + j * lda] : mirrored(a[j + k * lda]);
                sum.add(mul(x, alpha), b + k * ldb);
            }
            sum.finish();
        }
    }
}

// --- Triangles

// Columns of a triangle: element i of column c is at columns(c)[i], however the triangle is stored.
template <class T> auto stored_columns(const T* a, int lda) {
    return [=](int c) { return a + c * lda; };
}

// The columns of a packed triangle follow each other without the far triangle.
template <class T> auto packed_columns(Area stored, const T* packed, int order) {
    return [=](int c) { return packed + (stored == Area::upper ? c * (c + 1) / 2 : c * (2 * order - c - 1) / 2); };
}

// B = op(A) B, or B op(A) from the right; solving, B = op(A)^-1 B or B op(A)^-1. The triangle decides only the
// direction in which its columns are taken: a product needs the old values of what comes later, a solution the new ones
// of what came before.
template <bool solving, class T, class Columns>
void triangular_small(bool left, Area stored, Op op, bool unit, int m, int n, Columns columns, T* b, int ldb) {
    bool upper = stored == Area::upper, plain = op == Op::plain, conjugated = op == Op::conjugated;
    bool upwards = ((upper == plain) == left) != solving;
    int order = left ? m : n;
    auto for_columns = [=](auto step) {
        for (int s = 0; s < order; ++s) {
            int c = upwards ? s : order - 1 - s;
            step(c, upper ? Range{0, c} : Range{c + 1, order});  // the rows beside the diagonal
        }
    };
    auto element = [=](int i, int c) { return conjugated ? conj(columns(c)[i]) : columns(c)[i]; };
    auto added = [](const T& x) { return solving ? -x : x; };
    auto finish = [=](T& x, int c) {
        if (!unit) x = solving ? quotient(x, element(c, c)) : mul(element(c, c), x);
    };
    auto finish_column = [=](int c) {
        if (!unit) (solving ? divide<T> : multiply<T>)(m, element(c, c), b + c * ldb);
    };

    ColumnSum<T> sum;
    if (left && plain)
        for (int j = 0; j < n; ++j)
            for_columns([=, x = b + j * ldb](int c, Range rows) {
                if (!solving && !is_complex<T> && is_zero(x[c])) return;  // an infinite element does not reach B then
                if (solving) finish(x[c], c);
                add(rows.size(), added(x[c]), columns(c) + rows.from, x + rows.from);
                if (!solving) finish(x[c], c);
            });
    else if (left)
        for (int j = 0; j < n; ++j)
            for_columns([=, x = b + j * ldb](int c, Range rows) {
                T others = dot(rows.size(), columns(c) + rows.from, x + rows.from, conjugated);
                if (!solving) finish(x[c], c);
                x[c] = x[c] + added(others);
                if (solving) finish(x[c], c);
            });
    else if (plain)
        for_columns([&](int c, Range rows) {
            if (!solving) finish_column(c);
            sum.start(m, b + c * ldb);
            for (int k = rows.from; k < rows.to; ++k) sum.add(added(element(k, c)), b + k * ldb);
            sum.finish();
            if (solving) finish_column(c);
        });
    else
        for_columns([=](int c, Range rows) {
            if (solving) finish_column(c);
            for (int k = rows.from; k < rows.to; ++k) add(m, added(element(k, c)), b + c * ldb, b + k * ldb);
            if (!solving) finish_column(c);
        });
}

// B = alpha B. Says whether anything is left to do.
template <class T> bool scale_matrix(int m, int n, T alpha, T* b, int ldb) {
    if (!is_one(alpha))
        for (int j = 0; j < n; ++j) scale(m, alpha, b + j * ldb);
    return !is_zero(alpha);
}

template <class T>
void trmm_small(bool left, Area stored, Op op, bool unit, int m, int n, T alpha, const T* a, int lda, T* b, int ldb) {
    if (scale_matrix(m, n, alpha, b, ldb))
        triangular_small<false>(left, stored, op, unit, m, n, stored_columns(a, lda), b, ldb);
}

template <class T>
void trsm_small(bool left, Area stored, Op op, bool unit, int m, int n, T alpha, const T* a, int lda, T* b, int ldb) {
    if (scale_matrix(m, n, alpha, b, ldb))
        triangular_small<true>(left, stored, op, unit, m, n, stored_columns(a, lda), b, ldb);
}

}  // namespace orx
