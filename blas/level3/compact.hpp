// Operations with a small matrix of special form: whatever has to be rearranged lies on the stack, and the rest is used
// in place. No records, no memory, however long the other side is.
#pragma once

#include "blas/gemm/gemm.hpp"
#include "blas/gemm/pack_structured.hpp"
#include "blas/level3/tri_kernel.hpp"

namespace orx {

// The largest order of a matrix that is rearranged, and room for it without the zeros that complex arrays begin with.
template <class T> inline constexpr int compact_order = 64 / Lanes<T>::parts;
template <class T> struct Square {
    alignas(64) real_of<T> room[compact_order<T> * compact_order<T> * Lanes<T>::parts];
    T* data() { return reinterpret_cast<T*>(room); }
};

// b(j, i) = a(i, j) for an m x n matrix, in squares that fit the registers.
template <class T> void copy_transposed(int m, int n, const T* a, int lda, T* b, int ldb) {
    constexpr int count = Lanes<T>::count;
    for_lanes<T>(m, [=](int i, auto rows) {
        for_lanes<T>(n, [=](int j, auto columns) {
            typename Lanes<T>::Reals square[count];
            unroll<count>([&](int t) {
                square[t] = Lanes<T>::load(a + i + (j + std::min<int>(t, columns - 1)) * lda, rows).reals;
            });
            transpose<Lanes<T>::parts>(square);
            unroll<count>([&](int t) {
                if (t < rows) Lanes<T>(square[t]).store(b + j + (i + t) * ldb, columns);
            });
        });
    });
}

// --- Triangles

// What a product or a solution does to B: op(A) from one side.
template <class T> struct Triangle {
    Side side;
    Area stored;
    Op op;
    bool unit;
    const T* a;
    int lda;

    bool left() const { return side == Side::left; }
    bool high() const { return left() == ((stored == Area::upper) == (op == Op::plain)); }  // as in tri_kernel.hpp
};

// Solving from the left would wait for one element of a register after the other. With B transposed the elements of a
// register belong to different systems, and the triangle works from the right.
template <class T, bool high> void solve_transposed(int m, int n, T* panel, T* b, int ldb) {
    constexpr int lanes = 4 * Lanes<T>::count;
    alignas(64) real_of<T> room[compact_order<T> * lanes * Lanes<T>::parts];
    T* x = reinterpret_cast<T*>(room);
    for (int j = 0; j < n; j += lanes) {
        int systems = std::min(n - j, lanes);
        copy_transposed(m, systems, b + j * ldb, ldb, x, lanes);
        tri_kernel<T, Operation::trsm, Side::right, high, true>(systems, m, m, x, panel, x, lanes, 0);
        copy_transposed(systems, m, x, lanes, b + j * ldb, ldb);
    }
}

template <class T, Operation operation, Side side, bool high>
void apply_packed(const Triangle<T>& triangle, int m, int n, T* b, int ldb) {
    constexpr bool solving = operation == Operation::trsm, left = side == Side::left;
    constexpr int piece = left && !solving ? Tile<T>::mr : Tile<T>::nr;
    int order = left ? m : n;
    bool side_by_side = left == (triangle.op == Op::plain);
    Square<T> square;
    T* panel = square.data();
    pack_triangle<piece>(high, order, order, triangle.a, side_by_side ? 1 : triangle.lda,
                         side_by_side ? triangle.lda : 1, triangle.op == Op::conjugated, T(solving ? -1 : 1), 0, panel);
    if (triangle.unit) change_diagonal<piece>(high, order, order, panel, 0, [](const T&) { return T(1); });
    else if (solving) change_diagonal<piece>(high, order, order, panel, 0, negative_reciprocal<T>);

    constexpr int columns = 48;  // so few that they stay in the first cache for all strips of the triangle
    if constexpr (!left) tri_kernel<T, operation, side, high, true>(m, n, n, b, panel, b, ldb, 0);
    else if constexpr (solving) solve_transposed<T, high>(m, n, panel, b, ldb);
    else
        for (; n > 0; n -= columns, b += columns * ldb)
            tri_kernel<T, operation, side, high, true>(m, std::min(n, columns), m, panel, b, b, ldb, 0);
}

// A triangle that is too large to be packed is two triangles and a general product, which is most of the work.
template <class T, Operation operation> void apply(const Triangle<T>& triangle, int m, int n, T* b, int ldb) {
    constexpr bool solving = operation == Operation::trsm;
    bool left = triangle.left(), high = triangle.high();
    int order = left ? m : n, lda = triangle.lda;
    if (order <= compact_order<T>) {
        auto run =
            left ? (high ? apply_packed<T, operation, Side::left, true> : apply_packed<T, operation, Side::left, false>)
                 : (high ? apply_packed<T, operation, Side::right, true>
                         : apply_packed<T, operation, Side::right, false>);
        return run(triangle, m, n, b, ldb);
    }
    struct Half {
        int order;
        const T* a;
        T* b;
    };
    constexpr int unit = 2 * Lanes<T>::count;
    int first = (order / 2 + unit - 1) / unit * unit;
    Half source{first, triangle.a, b},
        target{order - first, triangle.a + first * (lda + 1), b + first * (left ? 1 : ldb)};
    if (high) std::swap(source, target);
    auto apply_half = [=](const Half& half) {
        Triangle<T> part = triangle;
        part.a = half.a;
        apply<T, operation>(part, left ? half.order : m, left ? n : half.order, half.b, ldb);
    };
    // What the half that depends on no other contributes to the other half.
    const T* square = triangle.a + first * (triangle.stored == Area::upper ? lda : 1);
    T sign = solving ? -1 : 1;
    apply_half(solving ? source : target);
    if (left)
        gemm(triangle.op, Op::plain, target.order, n, source.order, sign, square, lda, source.b, ldb, T(1), target.b,
             ldb);
    else
        gemm(Op::plain, triangle.op, m, target.order, source.order, sign, source.b, ldb, square, lda, T(1), target.b,
             ldb);
    apply_half(solving ? target : source);
}

// Up to here the products of halves need no memory either, and are faster than panels for the whole.
template <class T> inline constexpr int halved_order = 256 / Lanes<T>::parts;

// B = alpha op(A) B and its kin, unless the triangle is too large.
template <class T, Operation operation>
bool compact_triangle(const Triangle<T>& triangle, int m, int n, T alpha, T* b, int ldb) {
    int order = triangle.left() ? m : n;
    if (order > halved_order<T>) return false;
    if (operation == Operation::trsm && !triangle.unit && has_subnormal_diagonal(order, triangle.a, triangle.lda))
        trsm_small(triangle.left(), triangle.stored, triangle.op, false, m, n, alpha, triangle.a, triangle.lda, b, ldb);
    else if (scale_matrix(m, n, alpha, b, ldb)) apply<T, operation>(triangle, m, n, b, ldb);
    return true;
}

// --- Symmetric matrices

// C = alpha A B + beta C or alpha B A + beta C with a symmetric or Hermitian A, which is written out in full.
template <class T, bool hermitian> void compact_symm(bool left, Area stored, int m, int n, T alpha, const T* a, int lda,
                                                     const T* b, int ldb, T beta, T* c, int ldc) {
    int order = left ? m : n;
    Square<T> square;
    T* full = square.data();
    for (int j = 0; j < order; ++j) {
        Range rows = rows_of(stored, j, order);
        for (int i = rows.from; i < rows.to; ++i) {
            T x = a[i + j * lda];
            full[i + j * order] = x;
            full[j + i * order] = hermitian ? conj(x) : x;
        }
        if (hermitian) full[j + j * order] = std::real(a[j + j * lda]);
    }
    if (left) gemm(Op::plain, Op::plain, m, n, m, alpha, full, m, b, ldb, beta, c, ldc);
    else gemm(Op::plain, Op::plain, m, n, n, alpha, b, ldb, full, n, beta, c, ldc);
}

// One triangle of C = alpha op(A) op(B)' + beta C; doubled, with the mirror image of the product added. The product is
// formed in full.
template <class T, bool hermitian> void compact_rank_update(bool doubled, Area area, bool plain, int n, int k, T alpha,
                                                            const T* a, int lda, const T* b, int ldb, T beta, T* c,
                                                            int ldc) {
    constexpr Op mirrored = hermitian ? Op::conjugated : Op::transposed;
    Square<T> product, mirror;
    T *x = product.data(), *y = mirror.data();
    gemm(plain ? Op::plain : mirrored, plain ? mirrored : Op::plain, n, n, k, alpha, a, lda, b, ldb, T(0), x, n);
    if (doubled) copy_transposed(n, n, x, n, y, n);
    for (int j = 0; j < n; ++j) {
        Range rows = rows_of(area, j, n);
        T* column = c + rows.from + j * ldc;
        if constexpr (hermitian) scale(rows.size(), beta.real(), column);
        else scale(rows.size(), beta, column);
        for_lanes<T>(rows.size(), [=](int i, auto live) {
            int at = rows.from + i + j * n;
            auto sum = Lanes<T>::load(column + i, live) + Lanes<T>::load(x + at, live);
            if (doubled) {
                auto other = Lanes<T>::load(y + at, live);
                sum = sum + (hermitian ? conj(other) : other);
            }
            sum.store(column + i, live);
        });
        if constexpr (hermitian) c[j + j * ldc].imag(0);
    }
}

}  // namespace orx
