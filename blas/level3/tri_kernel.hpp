// The kernels that multiply by a triangle or solve with it. On the left the triangle is the packed panel of A, on the
// right that of B; the other operand is packed too, or it is C itself, which the result replaces.
//
// Each tile of C meets the triangle in a rectangle, which is a general product, and in the square around the diagonal,
// where a step of k reaches the elements on one side only. What the triangle holds on the other side is anybody's.
// `high` says that the rectangle lies after the square, else before it: it does for an upper triangle on the left and
// for a lower one on the right.
#pragma once

#include "blas/gemm/tile.hpp"
#include "frame/view.hpp"

namespace orx {

enum class Side { left, right };

// The last piece of n rows or columns, as pieces cuts them.
inline int last_piece(int n, int full) {
    int rest = n % full;
    return rest ? rest & -rest : full;
}

// Calls step(at, size) for every piece, from the end when backwards.
template <int Full, class Step> ORX_INLINE void walk_pieces(int n, bool backwards, Step step) {
    for (int done = 0, size; done < n; done += size) {
        size = backwards ? last_piece(n - done, Full) : next_piece(n - done, Full);
        step(backwards ? n - done - size : done, size);
    }
}

// Calls f with the size of a piece as a constant.
template <int Full, class F> ORX_INLINE void with_constant(int size, F f) {
    if (size == Full) return f(std::integral_constant<int, Full>());
    if constexpr (Full > 4)
        if (size == 4) return f(std::integral_constant<int, 4>());
    if constexpr (Full > 2)
        if (size == 2) return f(std::integral_constant<int, 2>());
    f(std::integral_constant<int, 1>());
}

// The two operands of a tile: some rows of A, a vector for every step, and some columns of B, read one real at a time.
template <class T, class Height> struct Strip {
    T* data;
    int step;
    Height height;

    ORX_INLINE T* at(int p) const { return data + p * step; }
    ORX_INLINE Lanes<T> operator()(int p) const { return Lanes<T>::load(at(p), height); }
};
template <class T> struct Group {
    Matrix<T> elements;

    ORX_INLINE T& at(int p, int j) const { return elements(p, j); }
    // Reals count through the parts of complex columns, as the sums of a tile do.
    ORX_INLINE auto operator()(int p, int real) const {
        constexpr int parts = Lanes<T>::parts;
        return broadcast<vec<real_of<T>>>(reinterpret_cast<real_of<T>*>(&at(p, real / parts))[real % parts]);
    }
};

// The products of the steps in a range.
template <class T, int N, class Height>
ORX_INLINE void multiply_rectangle(vec<real_of<T>> (&sum)[N], Range steps, Strip<T, Height> a, Group<T> b) {
    a.data = a.at(steps.from), b.elements = b.elements.block(steps.from, 0);
    for (int left = steps.size(); left > 0; --left, a.data += a.step, b.elements.data += b.elements.down) {
        auto rows = pinned(a(0).reals);
        for (int j = 0; j < N; ++j) sum[j] = fma(rows, b(0, j), sum[j]);
    }
}

// The products in the square that begins at a step. On the left each step reaches some rows of every column, on the
// right every row of some columns.
template <class T, Side side, bool high, int N, class Height>
ORX_INLINE void multiply_square(vec<real_of<T>> (&sum)[N], int first, Strip<T, Height> a, Group<T> b) {
    constexpr int parts = Lanes<T>::parts;
    if constexpr (side == Side::left)
        for (int t = 0; t < a.height; ++t) {
            auto rows = a(first + t).reals;
            Mask reached = high ? first_lanes((t + 1) * parts) : ~first_lanes(t * parts);
#pragma GCC unroll 6
            for (int j = 0; j < N; ++j) sum[j] = select(reached, fma(rows, pinned(b(first + t, j)), sum[j]), sum[j]);
        }
    else {
#pragma GCC unroll 6
        for (int t = 0; t < N / parts; ++t) {
            auto rows = a(first + t).reals;
#pragma GCC unroll 6
            for (int j = 0; j < N; ++j)
                if (high ? j / parts <= t : j / parts >= t) sum[j] = fma(rows, b(first + t, j), sum[j]);
        }
    }
}

// Solves with the square that begins at a step, row by row on the left and column by column on the right. A diagonal
// element holds the factor that stands for the division by it; on the left a step of the square has all of them. The
// solution enters the other operand as well, where the next tiles find it.
template <class T, Side side, bool high, int Columns, class Height>
ORX_INLINE void solve_square(Lanes<T> (&x)[Columns], int first, Strip<T, Height> a, Group<T> b) {
    constexpr int parts = Lanes<T>::parts;
    if constexpr (side == Side::left) {
        for (int s = 0; s < a.height; ++s) {
            int t = high ? a.height - 1 - s : s;
            Lanes<T> factor(a.at(first + t)[t]);
            Mask open = high ? first_lanes(t * parts) : ~first_lanes((t + 1) * parts);
#pragma GCC unroll 6
            for (int j = 0; j < Columns; ++j) {
                Lanes<T> solved = mul(factor, Lanes<T>(spread<parts>(x[j].reals, t * parts)));
                b.at(first + t, j) = solved.first();
                x[j] = select(open, madd(a(first + t), solved, x[j]).reals, x[j].reals);
            }
        }
        Lanes<T> factors = a(first + (high ? 0 : a.height - 1));
#pragma GCC unroll 6
        for (int j = 0; j < Columns; ++j) x[j] = mul(factors, x[j]);
    } else {
#pragma GCC unroll 6
        for (int s = 0; s < Columns; ++s) {
            int t = high ? Columns - 1 - s : s;
            x[t] = mul(Lanes<T>(b.at(first + t, t)), x[t]);
            x[t].store(a.at(first + t), a.height);
#pragma GCC unroll 6
            for (int j = 0; j < Columns; ++j)
                if (high ? j < t : j > t) x[j] = madd(x[t], Lanes<T>(b.at(first + t, j)), x[j]);
        }
    }
}

// One tile of C, whose diagonal begins at step `first` of k.
template <class T, Operation op, Side side, bool high, int Columns, class Height>
ORX_INLINE void tri_tile(int first, int k, Strip<T, Height> a, Group<T> b, T* c, int ldc) {
    vec<real_of<T>> sum[Columns * Lanes<T>::parts] = {};
    int after = first + (side == Side::left ? int(a.height) : Columns);
    multiply_rectangle(sum, high ? Range{after, k} : Range{0, first}, a, b);
    if constexpr (op == Operation::trsm) {
        Lanes<T> x[Columns];
#pragma GCC unroll 6
        for (int j = 0; j < Columns; ++j) x[j] = Lanes<T>::load(c + j * ldc, a.height) + column<T>(sum, j);
        solve_square<T, side, high>(x, first, a, b);
#pragma GCC unroll 6
        for (int j = 0; j < Columns; ++j) x[j].store(c + j * ldc, a.height);
    } else {
        multiply_square<T, side, high>(sum, first, a, b);
#pragma GCC unroll 6
        for (int j = 0; j < Columns; ++j) column<T>(sum, j).store(c + j * ldc, a.height);
    }
}

// C = triangle B or A triangle for trmm; for trsm, C is solved with the triangle after the products with what the other
// operand holds of earlier solutions. The offset is the step of the first diagonal element; when solving from the end,
// the number of steps after the last one.
//
// In place the other operand is C itself, k its rows or columns, and b or a the same as c. The tiles are taken in the
// order in which none overwrites what another needs.
template <class T, Operation op, Side side, bool high, bool in_place = false>
void tri_kernel(int m, int n, int k, T* a, T* b, T* c, int ldc, int offset) {
    constexpr bool solving = op == Operation::trsm, left = side == Side::left, backwards = high == solving;
    constexpr int mr = Tile<T>::mr, nr = Tile<T>::nr;
    int diagonal = solving && high ? k - offset - (left ? m : n) : offset;
    walk_pieces<mr>(m, left && backwards, [=](int i, int height) {
        walk_pieces<nr>(n, !left && backwards, [=](int j, int width) {
            with_constant<nr>(width, [=](auto width) {
                auto tile = [=](auto height) {
                    Strip<T, decltype(height)> strip{a + i * k, height, height};
                    Group<T> group{{b + j * k, width, 1}};
                    if (in_place && left) group = {{b + j * ldc, 1, ldc}};
                    if (in_place && !left) strip.data = a + i, strip.step = ldc;
                    tri_tile<T, op, side, high, width>(diagonal + (left ? i : j), k, strip, group, c + i + j * ldc,
                                                       ldc);
                };
                if (height == mr) tile(typename Lanes<T>::All());
                else tile(height);
            });
        });
    });
}

// The kernel slots of triangular operations.
template <class T, Operation op, Side side, bool high>
void tri_kernel_call(const T*, const gemm_matrix_desc* a, const gemm_matrix_desc* b, const T*,
                     const gemm_matrix_desc* c, const int* offset) {
    tri_kernel<T, op, side, high>(c->rows, c->cols, a->rows, a->data<T>(), b->data<T>(), c->data<T>(), c->ld, *offset);
}

}  // namespace orx
