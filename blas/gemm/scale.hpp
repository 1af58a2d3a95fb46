// C = beta C, on the whole of a matrix or on one triangle, before products are added to it.
#pragma once

#include "blas/gemm/records.hpp"
#include "blas/level3/unblocked.hpp"

namespace orx {

// The rows of column j of a block that lie in the area, when the block starts `offset` rows below the diagonal.
inline Range rows_of_block(Area area, int j, int rows, int offset) {
    auto [from, to] = rows_of(area, j - offset, rows);
    return {std::clamp(from, 0, rows), std::clamp(to, 0, rows)};
}

// The first row of C lies `offset` rows below the diagonal in the first column. The diagonal of a Hermitian C comes out
// real.
template <class T> void scale(Area area, bool hermitian, int m, int n, T beta, T* c, int ldc, int offset) {
    for (int j = 0; j < n; ++j, c += ldc) {
        Range rows = rows_of_block(area, j, m, offset);
        scale(rows.size(), beta, c + rows.from);
        if constexpr (is_complex<T>)
            if (hermitian && j >= offset && j - offset < m) c[j - offset].imag(0);
    }
}

template <class T> void gemm_scale_c(const gemm_matrix_desc* c, const T* beta) {
    scale(Area::whole, false, c->rows, c->cols, *beta, c->data<T>(), c->ld, 0);
}

template <class T, bool hermitian> void syrk_scale_c(const gemm_matrix_desc* c, const T* beta, const int* offset) {
    scale(c->flags & flag::upper ? Area::upper : Area::lower, hermitian, c->rows, c->cols, *beta, c->data<T>(), c->ld,
          *offset);
}

}  // namespace orx
