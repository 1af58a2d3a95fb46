// The kernels that multiply by a triangle or solve with it, on packed panels. On the left the triangle is the panel of
// A, on the right that of B; the other panel holds the rows or columns that it is applied to.
//
// Each tile of C meets the triangle in a rectangle, which is a general product, and in the square around the diagonal,
// where a step of k reaches the elements on one side only. What the triangle holds on the other side is anybody's.
// `high` says that the rectangle lies after the square, else before it: it does for an upper triangle on the left and
// for a lower one on the right.
#pragma once

#include "blas/gemm/tile.hpp"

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

// The products in the square of a tile whose strip or group starts at a and b. On the left each step reaches some rows
// of every column, on the right every row of some columns.
template <class T, Side side, bool high, int N, class Height>
ORX_INLINE void multiply_square(vec<real_of<T>> (&sum)[N], const T* a, Height height, const T* b) {
    constexpr int parts = Lanes<T>::parts, columns = N / parts;
    auto reals = reinterpret_cast<const real_of<T>*>(b);
    auto product = [&](int j, const Lanes<T>& rows) {
        return fma(rows.reals, broadcast<vec<real_of<T>>>(reals[j]), sum[j]);
    };
    if constexpr (side == Side::left)
        for (int t = 0; t < height; ++t, a += height, reals += N) {
            auto rows = Lanes<T>::load(a, height);
            Mask reached = high ? first_lanes((t + 1) * parts) : ~first_lanes(t * parts);
            for (int j = 0; j < N; ++j) sum[j] = select(reached, product(j, rows), sum[j]);
        }
    else {
#pragma GCC unroll 6
        for (int t = 0; t < columns; ++t, a += height, reals += N) {
            auto rows = Lanes<T>::load(a, height);
#pragma GCC unroll 6
            for (int j = 0; j < N; ++j)
                if (high ? j / parts <= t : j / parts >= t) sum[j] = product(j, rows);
        }
    }
}

// Solves with the square of a tile, row by row on the left and column by column on the right. A diagonal element holds
// the factor that stands for the division by it. The solution enters the other panel too, where the next tiles find it.
template <class T, Side side, bool high, int Columns, class Height>
ORX_INLINE void solve_square(Lanes<T> (&c)[Columns], T* a, Height height, T* b) {
    constexpr int parts = Lanes<T>::parts;
    if constexpr (side == Side::left)
        for (int s = 0; s < height; ++s) {
            int t = high ? height - 1 - s : s;
            auto rows = Lanes<T>::load(a + t * height, height), factor = Lanes<T>(a[t * height + t]);
            Mask above = first_lanes(t * parts), with_row = first_lanes((t + 1) * parts);
            for (int j = 0; j < Columns; ++j) {
                Lanes<T> solved = mul(factor, Lanes<T>(spread<parts>(c[j].reals, t * parts)));
                solved.store(b + t * Columns + j, std::integral_constant<int, 1>());
                c[j] = select(with_row & ~above, solved.reals, c[j].reals);
                c[j] = select(high ? above : ~with_row, madd(rows, solved, c[j]).reals, c[j].reals);
            }
        }
    else {
#pragma GCC unroll 6
        for (int s = 0; s < Columns; ++s) {
            int t = high ? Columns - 1 - s : s;
            c[t] = mul(Lanes<T>(b[t * Columns + t]), c[t]);
            c[t].store(a + t * height, height);
#pragma GCC unroll 6
            for (int j = 0; j < Columns; ++j)
                if (high ? j < t : j > t) c[j] = madd(c[t], Lanes<T>(b[t * Columns + j]), c[j]);
        }
    }
}

// C = triangle B or A triangle for trmm; for trsm, C is solved with the triangle after the products with what the other
// panel holds of earlier solutions. The offset is the step of the first diagonal element; when solving from the end,
// the number of steps after the last one.
template <class T, Operation op, Side side, bool high>
void tri_kernel(int m, int n, int k, T* a, T* b, T* c, int ldc, int offset) {
    constexpr bool solving = op == Operation::trsm, left = side == Side::left, backwards = solving && high;
    int first = backwards ? k - offset - (left ? m : n) : offset;
    auto tile = [=](int i, int j, auto height, auto width) {
        T *strip = a + i * k, *group = b + j * k, *tile = c + i + j * ldc;
        int square = first + (left ? i : j), after = square + (left ? int(height) : int(width));
        int from = high ? after : 0, to = high ? k : square;
        vec<real_of<T>> sum[width * Lanes<T>::parts] = {};
        accumulate(sum, to - from, strip + from * height, height, group + from * width);
        strip += square * height, group += square * width;
        if constexpr (solving) {
            Lanes<T> column[width];
            for (int l = 0; l < width; ++l) column[l] = Lanes<T>::load(tile + l * ldc, height) + orx::column<T>(sum, l);
            solve_square<T, side, high>(column, strip, height, group);
            for (int l = 0; l < width; ++l) column[l].store(tile + l * ldc, height);
        } else {
            multiply_square<T, side, high>(sum, strip, height, group);
            finish<T, Area::whole, false>(sum, height, tile, ldc, 0, Store());
        }
    };
    walk_pieces<Tile<T>::mr>(m, left && backwards, [=](int i, int height) {
        walk_pieces<Tile<T>::nr>(n, !left && backwards, [=](int j, int width) {
            with_constant<Tile<T>::nr>(width, [=](auto width) {
                if (height == Tile<T>::mr) tile(i, j, typename Lanes<T>::All(), width);
                else tile(i, j, height, width);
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
