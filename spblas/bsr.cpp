// Products with sparse matrices of square blocks:
//   mv  y = alpha A x + beta y   and for symmetric matrices   y += alpha A x
//   mm  C += alpha op(A) B
// The kernels of mm learn the kind of matrix and the operation from integers, in which only the named values mean what
// they say. Those of base 0 have everything by rows, those of base 1 by columns.
#include "spblas/blocks.hpp"

namespace orx::spblas {
namespace {

template <class T, class Product> void multiply(Use use, const Bsr<T>& a, int first, int end, const Product& product) {
    const bool direct = use.direct != Term::none, mirror = use.mirror != Term::none;
    const Part own = use.keep == Keep::lower ? Part::below : Part::above;
    const Part mirrored = use.keep == Keep::lower ? Part::above : Part::below;
    for (int i = first; i < end; ++i) {
        if (use.keep != Keep::diagonal || !use.unit)
            for (int p = a.begin(i); p < a.end(i); ++p) {
                const int j = a.column(p);
                const Matrix<const T> block = a.block(p);
                if (use.keep == Keep::all || (use.keep == Keep::lower && j < i) || (use.keep == Keep::upper && j > i)) {
                    if (direct) product.add(i, j, block, Part::whole, use.direct);
                    if (mirror) product.add(j, i, block.transposed(), Part::whole, use.mirror);
                } else if (i == j) {
                    if (direct) product.add(i, i, block, own, use.direct);
                    if (mirror) product.add(i, i, block.transposed(), mirrored, use.mirror);
                    if (use.on_diagonal != Term::none) product.add(i, i, block, Part::diagonal, use.on_diagonal);
                }
            }
        if (use.unit) product.add_unit(i);
    }
}

// Block rows of one slice, counted from 1. x and y begin with the block row `origin`.
template <class T>
void mv(Use use, const Bsr<T>& a, int first, int last, int origin, const T& alpha, const T* x, T* y) {
    x -= origin * a.lb, y -= origin * a.lb;
    multiply(use, a, first - 1, last, BlocksByColumns<T>{alpha, {x, 1, 0}, {y, 1, 0}, 1, a.lb});
}

// One column, or as many as n says; a single one is contiguous whatever the leading dimensions are.
template <class T>
void mm(Use use, const Bsr<T>& a, int m, int n, const T& alpha, const T* b, const int* ldb, T* c, const int* ldc) {
    if (n == 1) multiply(use, a, 0, m, BlocksByColumns<T>{alpha, {b, 1, 0}, {c, 1, 0}, 1, a.lb});
    else if (a.by_rows) multiply(use, a, 0, m, BlocksByRows<T>{alpha, {b, *ldb}, {c, *ldc}, n, a.lb});
    else multiply(use, a, 0, m, BlocksByColumns<T>{alpha, {b, 1, *ldb}, {c, 1, *ldc}, n, a.lb});
}

// --- What the integers mean ---

constexpr Use nothing{Keep::diagonal, Term::none, Term::none, Term::none};

constexpr Use general(int operation, int base) {
    if (operation == 1) return use_of("ng__");
    if (operation == 0) return use_of("tg__");
    return operation == 2 || base == 1 ? use_of("cg__") : nothing;
}
constexpr Use diagonal(int stored) { return stored == 1 ? use_of("nd_n") : use_of("nd_u"); }
constexpr Use skew(int lower) { return lower == 1 ? use_of("nal_") : use_of("nau_"); }

constexpr Use triangular(int operation, int lower, int stored) {
    if (operation == 1) {
        if (lower == 1) return stored == 1 ? use_of("ntln") : use_of("ntlu");
        return stored == 1 ? use_of("ntun") : use_of("ntuu");
    }
    if (lower == 1) return stored == 1 ? use_of("ttln") : use_of("ttlu");
    return stored == 1 ? use_of("ttun") : use_of("ttuu");
}

// Without its diagonal a symmetric or Hermitian matrix has zeros there, not ones.
constexpr Use both_triangles(int lower, int with_diagonal, Term direct, Term mirror, Term on_diagonal) {
    return {lower == 1 ? Keep::lower : Keep::upper, direct, mirror, with_diagonal ? on_diagonal : Term::none};
}
constexpr Use symmetric(int operation, int lower, int with_diagonal) {
    if (operation < 0 || operation > 2) return nothing;
    const Term v = operation == 2 ? Term::conj : Term::plain;
    return both_triangles(lower, with_diagonal, v, v, v);
}
// The transpose takes the diagonal as it is, the conjugate transpose is the matrix itself.
constexpr Use hermitian(int operation, int lower, int with_diagonal) {
    if (operation == 0) return both_triangles(lower, with_diagonal, Term::plain, Term::conj, Term::plain);
    if (operation == 1) return both_triangles(lower, with_diagonal, Term::conj, Term::plain, Term::plain);
    if (operation == 2) return both_triangles(lower, with_diagonal, Term::plain, Term::conj, Term::conj);
    return nothing;
}

}  // namespace

#define BSR(T) const T *val, const int *indx, const int *pntrb, const int *pntre

#define MV(p, T) MV_OF(p, T, 0, c) MV_OF(p, T, 1, f)
#define MV_OF(p, T, base, layout)                                                                                    \
    ORX_EXPORT void orx_spblas_avx512_##p##bsr##base##ng__##layout##__gemvout_par(                                   \
        const int* first, const int* last, const void*, const int* lb, const T* alpha, BSR(T), const T* x,           \
        const T* beta, T* y) {                                                                                       \
        if (*first > *last) return;                                                                                  \
        scale((*last - *first + 1) * *lb, *beta, y + (*first - 1) * *lb);                                            \
        mv<T>(use_of("ng__"), {val, indx, pntrb, pntre, *lb, base, !base}, *first, *last, 0, *alpha, x, y);          \
    }                                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_##p##bsr##base##nsln##layout##__mvout_par(                                     \
        const int* first, const int* last, const void*, const int* lb, const T* alpha, BSR(T), const T* x, T* y) {   \
        mv<T>(use_of("nsln"), {val, indx, pntrb, pntre, *lb, base, !base}, *first, *last, 0, *alpha, x, y);          \
    }                                                                                                                \
    /* its callers pass the vectors from the slice on */                                                             \
    ORX_EXPORT void orx_spblas_avx512_##p##bsr##base##nsun##layout##__mvout_par(                                     \
        const int* first, const int* last, const void*, const int* lb, const T* alpha, BSR(T), const T* x, T* y) {   \
        mv<T>(use_of("nsun"), {val, indx, pntrb, pntre, *lb, base, !base}, *first, *last, *first - 1, *alpha, x, y); \
    }
FOR_EACH_TYPE(MV)

// In base 1 some kernels serve one column whatever n says.
#define MM(name, T, base, columns, use)                                                                               \
    ORX_EXPORT void orx_spblas_avx512_##name(const int* flag, const int* m, [[maybe_unused]] const int* n,            \
                                             const int* lb, const T* alpha, BSR(T), const T* b, const int* ldb, T* c, \
                                             const int* ldc, const int* col_offset) {                                 \
        const int origin = base ? 1 - *col_offset : *col_offset;                                                      \
        mm<T>(use, {val, indx, pntrb, pntre, *lb, origin, !base}, *m, columns, *alpha, b, ldb, c, ldc);               \
    }
#define MM_TRIANGLE(name, T, base, columns, use)                                                                     \
    ORX_EXPORT void orx_spblas_avx512_##name(const int* operation, const int* lower, const int* diag, const int* m,  \
                                             [[maybe_unused]] const int* n, const int* lb, const T* alpha, BSR(T),   \
                                             const T* b, const int* ldb, T* c, const int* ldc,                       \
                                             const int* col_offset) {                                                \
        const int origin = base ? 1 - *col_offset : *col_offset;                                                     \
        mm<T>(use(*operation, *lower, *diag), {val, indx, pntrb, pntre, *lb, origin, !base}, *m, columns, *alpha, b, \
              ldb, c, ldc);                                                                                          \
    }

#define KERNELS(p, T)                                       \
    MM(p##bsrmmgen, T, 1, *n, general(*flag, 1))            \
    MM(cspblas_##p##bsrmmgen, T, 0, *n, general(*flag, 0))  \
    MM(p##bsrmmdiag, T, 1, 1, diagonal(*flag))              \
    MM(cspblas_##p##bsrmmdiag, T, 0, *n, diagonal(*flag))   \
    MM(p##bsrmmskew, T, 1, 1, skew(*flag))                  \
    MM(cspblas_##p##bsrmmskew, T, 0, *n, skew(*flag))       \
    MM_TRIANGLE(p##bsrmmtr, T, 1, 1, triangular)            \
    MM_TRIANGLE(cspblas_##p##bsrmmtr, T, 0, *n, triangular) \
    MM_TRIANGLE(p##bsrmmsym, T, 1, *n, symmetric)           \
    MM_TRIANGLE(cspblas_##p##bsrmmsym, T, 0, *n, symmetric)
#define HERMITIAN(p, T)                           \
    MM_TRIANGLE(p##bsrmmher, T, 1, *n, hermitian) \
    MM_TRIANGLE(cspblas_##p##bsrmmher, T, 0, *n, hermitian)
FOR_EACH_TYPE(KERNELS)
FOR_EACH_COMPLEX(HERMITIAN)

}  // namespace orx::spblas
