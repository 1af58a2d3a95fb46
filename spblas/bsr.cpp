// Products with sparse matrices of square blocks:
//   mv  y = alpha A x + beta y   and for symmetric matrices   y += alpha A x
//   mm  C += alpha op(A) B
// The kernels of mm learn the kind of matrix and the operation from integers, in which only the named values mean what
// they say. Those of base 0 have everything by rows, those of base 1 by columns.
#include "spblas/blocks.hpp"

namespace orx::spblas {
namespace {

// Works through the stored blocks of block rows first to end (end excluded) and adds to the result
// without scaling it first. With a mirror term the result also gains in block row j, which may lie
// outside first to end, so ranges run at the same time must not share one result array.
template <class T, class Product> void multiply(Use use, const Bsr<T>& a, int first, int end, const Product& product) {
    const bool direct = use.direct != Term::none, mirror = use.mirror != Term::none;
    // A block on the diagonal holds elements from both sides of the matrix's diagonal, so only its
    // strict triangle on the kept side is used. Its own diagonal is added separately.
    const Part own = use.keep == Keep::lower ? Part::below : Part::above;
    // Transposing a strict triangle moves it to the other side: element (2, 0) counts as below in
    // the block itself and appears at (0, 2), above, in the transposed view. With the same part
    // for both, the mirror step would read the half that is not kept.
    const Part mirrored = use.keep == Keep::lower ? Part::above : Part::below;
    for (int i = first; i < end; ++i) {
        // A diagonal of ones takes nothing from the stored blocks, so for it alone the walk is
        // skipped and add_unit does all the work.
        if (use.keep != Keep::diagonal || !use.unit)
            for (int p = a.begin(i); p < a.end(i); ++p) {
                const int j = a.column(p);
                const Matrix<const T> block = a.block(p);
                // Blocks on the side that is not kept match neither branch and are passed over, so
                // a matrix stored in full gives the same result as its kept triangle.
                if (use.keep == Keep::all || (use.keep == Keep::lower && j < i) || (use.keep == Keep::upper && j > i)) {
                    if (direct) product.add(i, j, block, Part::whole, use.direct);
                    // Stored block (i, j) also stands for position (j, i): it takes block row i of
                    // the operand and adds to block row j of the result.
                    if (mirror) product.add(j, i, block.transposed(), Part::whole, use.mirror);
                } else if (i == j) {
                    if (direct) product.add(i, i, block, own, use.direct);
                    if (mirror) product.add(i, i, block.transposed(), mirrored, use.mirror);
                    // Kept apart from both triangles so that a mirrored matrix counts its diagonal
                    // once, and so that it can be conjugated or dropped independently of them.
                    if (use.on_diagonal != Term::none) product.add(i, i, block, Part::diagonal, use.on_diagonal);
                }
            }
        // Outside the loop over blocks, so the ones are added once per block row even where no
        // diagonal block is stored.
        if (use.unit) product.add_unit(i);
    }
}

// --- General products with a vector: a loop for each shape of block, with its sums in registers ---

// Small blocks are read from end to end, whatever their order: lane l of register R holds element R * width + l and
// meets the element of x in its column. The lanes of a row are added up after the last block.
template <int Order, bool ByRows, class T> struct SmallBlocks {
    // Rounded up to whole registers: order 3 with 8 lanes has 9 elements and takes (9 + 7) / 8 = 2
    // registers.
    static constexpr int size = Order * Order, width = Lanes<T>::count, registers = (size + width - 1) / width;
    static constexpr int parts = Lanes<T>::parts;

    template <int R> ORX_INLINE static void add(const T* block, const Lanes<T>& x, ProductSum<T, Lanes<T>>& sum) {
        constexpr int first = R * width;
        // The last register may be partly filled, and the load must not ask for more than the
        // block has left. For order 3 with 8 lanes, register 1 starts at element 8 and has 9 - 8 =
        // 1 live lane.
        constexpr std::integral_constant<int, (size - first < width ? size - first : width)> live;
        // Puts beside each block element the element of x for its column. In order 3, element 5
        // meets x[5 % 3 = 2] by rows, but x[5 / 3 = 1] by columns. The index counts reals, so the
        // parts of a complex element move together. The remainder by size keeps lanes past the
        // block's end on a valid column.
        const Lanes<T> met = permute(x.reals, x.reals, [](int l) {
            const int element = (R * width + l / parts) % size;
            return (ByRows ? element % Order : element / Order) * parts + l % parts;
        });
        sum.add(Lanes<T>::load(block + first, live), met);
    }

    // Sums over the whole block row before touching y, so y is updated once per element. A block
    // row without blocks still reaches the final combine, where beta is applied. x is the start of
    // the whole vector, y the start of this block row.
    static void multiply(const Bsr<T>& a, int i, const T& alpha, const T* x, const T& beta, T* y) {
        ProductSum<T, Lanes<T>> sum[registers];
        for (int p = a.begin(i); p < a.end(i); ++p) {
            // Loaded once and shared by all registers of the block, which requires Order elements
            // to fit in one register. The limit in block_row_for must respect this.
            const auto piece = Lanes<T>::load(x + a.column(p) * Order, Order);
            // Expands at compile time to one add per register, so each sum has a fixed index and
            // no loop counter is needed.
            [&]<int... R>(std::integer_sequence<int, R...>) { (add<R>(a.val + p * size, piece, sum[R]), ...); }
            (std::make_integer_sequence<int, registers>());
        }
        // Whole registers are stored, so the array may be longer than the block: order 3 with 8
        // lanes fills 16 places, of which the loop below reads the first 9.
        T products[registers * width];
        for (int k = 0; k < registers; ++k)
            sum[k].value(Term::plain).store(products + k * width, typename Lanes<T>::All());
        for (int r = 0; r < Order; ++r) {
            T total = 0;
            // The sums lie in the order of the block's elements. Row 1 of order 3 is at 3, 4, 5 by
            // rows and at 1, 4, 7 by columns.
            for (int s = 0; s < Order; ++s) total += products[ByRows ? r * Order + s : s * Order + r];
            combine(alpha, total, beta, y[r]);
        }
    }
};

// Lanes run down the columns of the blocks.
template <class T> void tall_columns(const Bsr<T>& a, int i, const T& alpha, const T* x, const T& beta, T* y) {
    // The walk over all blocks lies inside the loop over strips, so each strip of rows keeps its
    // sum in registers from the first block to the last, and y is written once.
    for_lanes<T>(a.lb, [&](int r, auto live) {
        ProductSum<T, Lanes<T>> sum;
        for (int p = a.begin(i); p < a.end(i); ++p) {
            const Matrix<const T> block = a.block(p);
            const T* piece = x + a.column(p) * a.lb;
            for (int s = 0; s < a.lb; ++s) sum.add(Lanes<T>::load(&block(r, s), live), Lanes<T>(piece[s]));
        }
        Lanes<T> total = mul(sum.value(Term::plain), Lanes<T>(alpha));
        // With beta zero y is not read at all, so whatever it held before, NaN included, cannot
        // reach the result.
        if (!is_zero(beta)) total = madd(Lanes<T>::load(y + r, live), Lanes<T>(beta), total);
        total.store(y + r, live);
    });
}

// Lanes run along the rows of the blocks, a few rows at a time.
template <int Count, class T>
void long_rows(const Bsr<T>& a, int i, int r, const T& alpha, const T* x, const T& beta, T* y) {
    ProductSum<T, Lanes<T>> sum[Count];
    for (int p = a.begin(i); p < a.end(i); ++p) {
        // Start of row r within block p. With lb 7, p 2 and r 4 this is (14 + 4) * 7 = 126, that
        // is 98 elements of earlier blocks and 28 of earlier rows.
        const T *rows = a.val + (p * a.lb + r) * a.lb, *piece = x + a.column(p) * a.lb;
        for_lanes<T>(a.lb, [&](int s, auto live) {
            // One load of x serves Count rows, which is the gain from taking several rows
            // together.
            const auto part = Lanes<T>::load(piece + s, live);
            for (int k = 0; k < Count; ++k) sum[k].add(Lanes<T>::load(rows + k * a.lb + s, live), part);
        });
    }
    for (int k = 0; k < Count; ++k) {
        ProductSum<T, Single<T>> total;
        total.fold(sum[k]);
        combine(alpha, T(total.value(Term::plain)), beta, y[r + k]);
    }
}
// Covers the rows in groups and then singly, each group walking the whole block row again. For
// real T and lb 7, rows 0 to 3 go together, then 4, 5 and 6 alone.
template <class T> void long_rows(const Bsr<T>& a, int i, const T& alpha, const T* x, const T& beta, T* y) {
    constexpr int several = is_complex<T> ? 2 : 4;
    int r = 0;
    for (; r + several <= a.lb; r += several) long_rows<several>(a, i, r, alpha, x, beta, y);
    for (; r < a.lb; ++r) long_rows<1>(a, i, r, alpha, x, beta, y);
}

// The signature shared by all the loops, so that the choice by order and layout is made once per
// call and not for each block row.
template <class T> using BlockRow = void(const Bsr<T>&, int, const T&, const T*, const T&, T*);

template <class T> BlockRow<T>* block_row_for(const Bsr<T>& a) {
    constexpr int largest = is_complex<T> ? (sizeof(T) == 8 ? 4 : 3) : 6;  // whose sums fit the registers
    // The fallback for orders without a loop of their own, order 1 included. The cast picks the
    // overload of long_rows without a row count, since an overload set has no type of its own
    // here.
    BlockRow<T>* found = a.by_rows ? static_cast<BlockRow<T>*>(long_rows<T>) : tall_columns<T>;
    // Compares the run-time order with each compile-time order from 2 to largest. With largest 3,
    // Less is 0 and 1 and the orders tried are 2 and 3.
    [&]<int... Less>(std::integer_sequence<int, Less...>) {
        auto try_order = [&]<int Order>(std::integral_constant<int, Order>) {
            if (a.lb == Order)
                found = a.by_rows ? SmallBlocks<Order, true, T>::multiply : SmallBlocks<Order, false, T>::multiply;
        };
        (try_order(std::integral_constant<int, Less + 2>()), ...);
    }
    (std::make_integer_sequence<int, largest - 1>());
    return found;
}

// first and last count from 1 and both belong to the slice: 3 and 5 give i = 2, 3, 4. y is the
// start of the whole vector, and each block row writes just its own lb elements, so separate
// slices do not meet in y.
template <class T>
void general_mv(const Bsr<T>& a, int first, int last, const T& alpha, const T* x, const T& beta, T* y) {
    BlockRow<T>* block_row = block_row_for(a);
    for (int i = first - 1; i < last; ++i) block_row(a, i, alpha, x, beta, y + i * a.lb);
}

// Block rows of one slice, counted from 1. x and y begin with the block row `origin`.
template <class T>
void mv(Use use, const Bsr<T>& a, int first, int last, int origin, const T& alpha, const T* x, T* y) {
    // Moves both pointers back so that block numbers of the whole matrix can index them. With
    // origin 2 and lb 3 they move by 6, and block row 2 falls on the first element passed in.
    // Blocks that are used must therefore have no row or column before origin.
    x -= origin * a.lb, y -= origin * a.lb;
    multiply(use, a, first - 1, last, BlocksByColumns<T>{alpha, {x, 1, 0}, {y, 1, 0}, 1, a.lb});
}

// One column, or as many as n says; a single one is contiguous whatever the leading dimensions are.
template <class T>
void mm(Use use, const Bsr<T>& a, int m, int n, const T& alpha, const T* b, const int* ldb, T* c, const int* ldc) {
    // m counts block rows, while n counts single columns of the operands.
    if (n == 1) multiply(use, a, 0, m, BlocksByColumns<T>{alpha, {b, 1, 0}, {c, 1, 0}, 1, a.lb});
    else if (a.by_rows) multiply(use, a, 0, m, BlocksByRows<T>{alpha, {b, *ldb}, {c, *ldc}, n, a.lb});
    else multiply(use, a, 0, m, BlocksByColumns<T>{alpha, {b, 1, *ldb}, {c, 1, *ldc}, n, a.lb});
}

// --- What the integers mean ---

constexpr Use nothing{Keep::diagonal, Term::none, Term::none, Term::none};

// Operation 2 means the same in both bases, but other values differ: 7 acts like 2 in base 1, and
// in base 0 gives a use without terms, so that no block is added.
constexpr Use general(int operation, int base) {
    if (operation == 1) return use_of("ng__");
    if (operation == 0) return use_of("tg__");
    return operation == 2 || base == 1 ? use_of("cg__") : nothing;
}
// Any value but 1 selects the second form. The flags below that are compared with 1 work the same
// way.
constexpr Use diagonal(int stored) { return stored == 1 ? use_of("nd_n") : use_of("nd_u"); }
constexpr Use skew(int lower) { return lower == 1 ? use_of("nal_") : use_of("nau_"); }

// Any operation but 1 takes the second group, so 0 and 2 give the same use.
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
    // Here any nonzero with_diagonal keeps the stored diagonal, unlike the comparison with 1 in
    // triangular. A value of 2 counts as set here and as unset there.
    return {lower == 1 ? Keep::lower : Keep::upper, direct, mirror, with_diagonal ? on_diagonal : Term::none};
}
// Operations 0 and 1 coincide because a symmetric matrix is its own transpose. For 2, conjugating
// both triangles and the diagonal is enough, with no change of positions.
constexpr Use symmetric(int operation, int lower, int with_diagonal) {
    if (operation < 0 || operation > 2) return nothing;
    const Term v = operation == 2 ? Term::conj : Term::plain;
    return both_triangles(lower, with_diagonal, v, v, v);
}
// The transpose takes the diagonal as it is, the conjugate transpose is the matrix itself.
constexpr Use hermitian(int operation, int lower, int with_diagonal) {
    // Direct and mirror terms are opposite in each case, which keeps elements (i, j) and (j, i)
    // conjugate to each other. Here a stored 2 + 3i is used as it is at its own place and as 2 -
    // 3i at the mirrored one.
    if (operation == 0) return both_triangles(lower, with_diagonal, Term::plain, Term::conj, Term::plain);
    if (operation == 1) return both_triangles(lower, with_diagonal, Term::conj, Term::plain, Term::plain);
    if (operation == 2) return both_triangles(lower, with_diagonal, Term::plain, Term::conj, Term::conj);
    return nothing;
}

}  // namespace

// The parameters come in the order of the first members of Bsr, which the kernels fill by
// position. Reordering either one alone could swap the int arrays without a type error.
#define BSR(T) const T *val, const int *indx, const int *pntrb, const int *pntre

#define MV(p, T) MV_OF(p, T, 0, c) MV_OF(p, T, 1, f)
// base serves twice: as the origin of the column numbers, and negated as by_rows. The nsln kernel
// passes origin 0, so its vectors start at block row 0. The nsun kernel passes first - 1, so with
// first 4 its vectors start at block row 3.
#define MV_OF(p, T, base, layout)                                                                                    \
    ORX_EXPORT void orx_spblas_avx512_##p##bsr##base##ng__##layout##__gemvout_par(                                   \
        const int* first, const int* last, const void*, const int* lb, const T* alpha, BSR(T), const T* x,           \
        const T* beta, T* y) {                                                                                       \
        general_mv<T>({val, indx, pntrb, pntre, *lb, base, !base}, *first, *last, *alpha, x, *beta, y);              \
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
