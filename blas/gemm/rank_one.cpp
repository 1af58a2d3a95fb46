// C = alpha x y^T + beta C for vectors x and y, each conjugated or not.
#include <algorithm>

#include "blas/level3/column.hpp"
#include "frame/export.hpp"
#include "frame/view.hpp"

namespace orx {
namespace {

// One column: c = a x + beta c. A zero beta does not read c.
template <class T> void gemmger_column(int m, T a, const T* x, T beta, T* c) {
    // The row loop is written once for three forms of the update. `result` receives the address c
    // + i instead of loaded lanes, which is what lets the form for a zero beta leave c unread, so
    // a NaN there cannot reach the output.
    auto update = [=](auto result) {
        for_lanes<T>(m, [=](int i, auto live) { result(Lanes<T>::load(x + i, live), c + i, live).store(c + i, live); });
    };
    Lanes<T> factor(a), scale(beta);
    // With x = 3, a = 2 and c = 5, a beta of 0 gives 6, a beta of 1 gives 6 + 5 = 11 without a
    // second multiplication, and a beta of 10 gives 50 + 6 = 56.
    if (is_zero(beta)) update([=](auto x, const T*, auto) { return mul(x, factor); });
    else if (is_one(beta))
        update([=](auto x, const T* c, auto live) { return madd(x, factor, Lanes<T>::load(c, live)); });
    else update([=](auto x, const T* c, auto live) { return madd(Lanes<T>::load(c, live), scale, mul(x, factor)); });
}

// Column j of the product is x times the single number alpha y[j], so each column is one scaled
// addition. The pieces of rows do not overlap, hence beta reaches each element of C once.
template <class T> void gemmger(bool conj_x, bool conj_y, int m, int n, T alpha, Vector<const T> x, Vector<const T> y,
                                T beta, T* c, int ldc) {
    // All columns use the same piece of x: it is brought together once.
    constexpr int piece = 512;
    T copy[piece];
    // For m = 1200 the pieces have 512, 512 and 176 rows. The loop over columns lies inside, so
    // one copy of a piece serves all n columns.
    for (int i = 0; i < m; i += piece) {
        int rows = std::min(piece, m - i);
        const T* part = &x[i];
        // The lanes load neighbouring elements and do not conjugate. An x with step 1 that needs
        // no conjugation is read where it lies.
        if (x.step != 1 || conj_x) {
            for (int r = 0; r < rows; ++r) copy[r] = conj_x ? conj(x[i + r]) : x[i + r];
            part = copy;
        }
        // y[j] is conjugated before alpha is multiplied in; alpha itself is not conjugated.
        for (int j = 0; j < n; ++j)
            gemmger_column(rows, mul(conj_y ? conj(y[j]) : y[j], alpha), part, beta, c + i + j * ldc);
    }
}

// Any letter but N and T conjugates.
template <class T> bool conjugates(const char* letter) { return decode_op<T>(letter) == Op::conjugated; }

}  // namespace

// With an empty C nothing is touched. A zero alpha only scales the columns of C, and x and y are
// not read.
#define EXPORT(p, T)                                                                                                   \
    ORX_EXPORT void orx_blas_avx512_x##p##gemmger(const char* transa, const char* transb, const int* m, const int* n,  \
                                                  const T* alpha, const T* x, const int* incx, const T* y,             \
                                                  const int* incy, const T* beta, T* c, const int* ldc) {              \
        if (*m < 1 || *n < 1) return;                                                                                  \
        if (is_zero(*alpha))                                                                                           \
            for (int j = 0; j < *n; ++j) scale(*m, *beta, c + j * *ldc);                                               \
        else                                                                                                           \
            gemmger<T>(conjugates<T>(transa), conjugates<T>(transb), *m, *n, *alpha, {x, *incx}, {y, *incy}, *beta, c, \
                       *ldc);                                                                                          \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx
