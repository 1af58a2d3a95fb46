// Products and a solve with a triangle S in skyline form, where row i holds all elements from its first one to the
// diagonal:
//   skymmgk  C += alpha S B,  C += alpha S^T B
//   skymmsk  C += alpha (S + S^T) B, the diagonal once
//   skymmkk  C += alpha (S - S^T) B, without the diagonal
//   skysvk   S x = b,  S^T x = b
// A row lies in one piece and meets one piece of a column: it is a dot product for S, and a multiple of the row for
// S^T.
#include "spblas/lines.hpp"
#include "spblas/quotient.hpp"

namespace orx::spblas {
namespace {

template <class T> struct Skyline {
    const T* val;
    const int* pntr;

    int length(int i) const { return pntr[i + 1] - pntr[i]; }
    int first(int i) const { return i + 1 - length(i); }
    const T* row(int i) const { return val + pntr[i] - pntr[0]; }
    const T& diagonal(int i) const { return row(i)[length(i) - 1]; }
};

template <class T> T dot(int n, const T* a, const T* x) {
    ProductSum<T, Lanes<T>> sum;
    for_lanes<T>(n, [&](int k, auto live) { sum.add(Lanes<T>::load(a + k, live), Lanes<T>::load(x + k, live)); });
    return orx::sum(sum.value(Term::plain));
}

template <class T> void add(int n, const T& factor, const T* a, T* y) {
    const Lanes<T> by(factor);
    for_lanes<T>(n, [=](int k, auto live) {
        madd(Lanes<T>::load(a + k, live), by, Lanes<T>::load(y + k, live)).store(y + k, live);
    });
}

// What a row does to a product: row i of the result gains alpha times its dot product over so many elements, its
// columns gain `mirrored` times the row. -1 stands for no effect, 0 and 1 for a row without and with its diagonal.
enum Effect { none = -1, without_diagonal = 0, with_diagonal = 1 };

template <class T> void multiply(int m, int n, Effect direct, const T& alpha, Effect mirror, const T& mirrored,
                                 const Skyline<T>& s, const Matrix<const T>& b, const Matrix<T>& c) {
    for (int i = 0; i < m; ++i) {
        const int first = s.first(i), off_diagonal = s.length(i) - 1;
        for (int j = 0; j < n; ++j) {
            if (direct != none) c(i, j) = madd(dot(off_diagonal + direct, s.row(i), &b(first, j)), alpha, c(i, j));
            if (mirror != none) add(off_diagonal + mirror, mul(b(i, j), mirrored), s.row(i), &c(first, j));
        }
    }
}

template <class T> void solve(bool transposed, bool divides, int m, const Skyline<T>& s, T* x) {
    for (int i = 0; i < m && !transposed; ++i) {
        x[i] = x[i] - dot(s.length(i) - 1, s.row(i), x + s.first(i));
        if (divides) x[i] = quotient(x[i], s.diagonal(i));
    }
    for (int i = m - 1; i >= 0 && transposed; --i) {
        if (divides) x[i] = quotient(x[i], s.diagonal(i));
        add(s.length(i) - 1, -x[i], s.row(i), x + s.first(i));
    }
}

}  // namespace

// Two flags turn a matrix into its transpose, each by itself: one asks for the transpose, the other tells that the rows
// are the columns of an upper triangle.
#define EXPORT(p, T)                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_##p##skymmgk(                                                                 \
        const int* transpose, const void*, const int* m, const int* n, const int* upper, const int* diagonal,       \
        const T* alpha, const T* val, const int* pntr, const T* b, const int* ldb, T* c, const int* ldc) {          \
        const bool transposed = !*transpose != !*upper;                                                             \
        const Effect effect = *diagonal ? with_diagonal : without_diagonal;                                         \
        multiply<T>(*m, *n, transposed ? none : effect, *alpha, transposed ? effect : none, *alpha, {val, pntr},    \
                    {b, 1, *ldb}, {c, 1, *ldc});                                                                    \
    }                                                                                                               \
    ORX_EXPORT void orx_spblas_avx512_##p##skymmsk(const void*, const int* m, const int* n, const int* diagonal,    \
                                                   const T* alpha, const T* val, const int* pntr, const T* b,       \
                                                   const int* ldb, T* c, const int* ldc) {                          \
        multiply<T>(*m, *n, *diagonal ? with_diagonal : without_diagonal, *alpha, without_diagonal, *alpha,         \
                    {val, pntr}, {b, 1, *ldb}, {c, 1, *ldc});                                                       \
    }                                                                                                               \
    ORX_EXPORT void orx_spblas_avx512_##p##skymmkk(const int* transpose, const void*, const int* m, const int* n,   \
                                                   const int* upper, const T* alpha, const T* val, const int* pntr, \
                                                   const T* b, const int* ldb, T* c, const int* ldc) {              \
        const T factor = !*transpose == !*upper ? *alpha : -*alpha;                                                 \
        multiply<T>(*m, *n, without_diagonal, factor, without_diagonal, -factor, {val, pntr}, {b, 1, *ldb},         \
                    {c, 1, *ldc});                                                                                  \
    }                                                                                                               \
    ORX_EXPORT void orx_spblas_avx512_##p##skysvk(const int* transpose, const void*, const int* upper,              \
                                                  const int* divides, const int* m, const T* val, const int* pntr,  \
                                                  T* x) {                                                           \
        solve<T>(!*transpose != !*upper, *divides != 0, *m, {val, pntr}, x);                                        \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx::spblas
