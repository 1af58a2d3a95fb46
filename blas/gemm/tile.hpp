// The register tile under all level-3 operations: one vector of A times six broadcast reals of B, over the steps of k.
// A complex column is two real ones, for the real and the imaginary part of B; the pairs are joined once, at the end.
//
// The bits of an element of C do not depend on the tile that holds it.
#pragma once

#include "blas/gemm/pieces.hpp"
#include "blas/gemm/scale.hpp"

namespace orx {

// sum[j] += a[p] * b[p][j] over k steps of packed panels. A strip of A has `height` elements a step, the group of B as
// many reals as there are sums. The height is a number or Lanes<T>::All.
template <class T, int N, class Height>
ORX_INLINE void accumulate(vec<real_of<T>> (&sum)[N], int k, const T* a, Height height, const T* b) {
    auto columns = reinterpret_cast<const real_of<T>*>(b);
    for (; k > 0; --k, a += height, columns += N) {
        auto rows = pinned(Lanes<T>::load(a, height).reals);  // else GCC loads them again for every column
        for (int j = 0; j < N; ++j) sum[j] = fma(rows, broadcast<vec<real_of<T>>>(columns[j]), sum[j]);
    }
}

// Column j of the product that such sums hold.
template <class T, int N> ORX_INLINE Lanes<T> column(const vec<real_of<T>> (&sum)[N], int j) {
    if constexpr (is_complex<T>)
        return fma_alternating(sum[2 * j], broadcast<vec<real_of<T>>>(1), swap_pairs(sum[2 * j + 1]));
    else return sum[j];
}

// How a product enters C: added to it, or in its place without reading it. c() loads.
struct Add {
    template <class T, class Load> ORX_INLINE Lanes<T> operator()(const Lanes<T>& product, Load c) const {
        return c() + product;
    }
};
struct Store {
    template <class T, class Load> ORX_INLINE Lanes<T> operator()(const Lanes<T>& product, Load) const {
        return product;
    }
};

// Puts the product into the elements of C that lie in the area: so many rows, the first of them `offset` rows below the
// diagonal in the first column. The diagonal of a Hermitian C comes out real.
template <class T, Area area, bool hermitian, int N, class Height, class Update>
ORX_INLINE void finish(const vec<real_of<T>> (&sum)[N], Height height, T* c, int ldc, int offset, Update update) {
#pragma GCC unroll 8  // so that the sums stay in registers
    for (int j = 0; j < N / Lanes<T>::parts; ++j, c += ldc) {
        if constexpr (area == Area::whole)
            update(column<T>(sum, j), [=] { return Lanes<T>::load(c, height); }).store(c, height);
        else {
            auto [from, to] = rows_of_block(area, j, height, offset);
            constexpr int parts = Lanes<T>::parts;
            auto reals = reinterpret_cast<real_of<T>*>(c);
            Mask live = first_lanes(to * parts) & ~first_lanes(from * parts);
            auto load = [=]() -> Lanes<T> { return orx::load<vec<real_of<T>>>(reals, live); };
            store(reals, update(column<T>(sum, j), load).reals, live);
            if (hermitian && j >= offset && j - offset < height) reals[2 * (j - offset) + 1] = 0;
        }
    }
}

// C += A B or C = A B on packed panels, strip by strip, for the elements that lie in the area. B comes in pieces of so
// many columns.
template <class T, Area area = Area::whole, bool hermitian = false, int columns = Tile<T>::nr, class Update>
void gemm_kernel(int m, int n, int k, const T* a, const T* b, T* c, int ldc, int offset, Update update) {
    auto strip = [&](int i, auto height) {
        pieces<columns>(n, [&](int j, auto width) {
            int below = offset + i - j;
            if (area == Area::upper && below >= width) return;
            if (area == Area::lower && below + height <= 0) return;
            for (int t = 0; t < width; ++t) {  // C arrives while the sums are formed
                __builtin_prefetch(c + i + (j + t) * ldc);
                __builtin_prefetch(c + i + (j + t) * ldc + height - 1);
            }
            vec<real_of<T>> sum[width * Lanes<T>::parts] = {};
            accumulate(sum, k, a + i * k, height, b + j * k);
            T* tile = c + i + j * ldc;
            bool clear_of_diagonal = area == Area::lower ? below >= width : below + height <= 0;
            if (clear_of_diagonal) finish<T, Area::whole, false>(sum, height, tile, ldc, below, update);
            else finish<T, area, hermitian>(sum, height, tile, ldc, below, update);
        });
    };
    for (int i = 0, height; i < m; i += height) {
        height = next_piece(m - i, Tile<T>::mr);
        if (height == Tile<T>::mr) strip(i, typename Lanes<T>::All());
        else strip(i, height);
    }
}

}  // namespace orx
