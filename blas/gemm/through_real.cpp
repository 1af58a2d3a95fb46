// Complex products by real ones.
//   gemm3m          C = alpha op(A) op(B) + beta C by three real products instead of four
//   dzgemm, scgemm  the same with a real matrix A, by one product with the real and the imaginary part of B side by
//   side
#include "blas/gemm/through_real.hpp"

#include "blas/level3/column.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

// Describes op(X) by its steps down and right, without moving data. With ld = 10, element (2, 3)
// lies at 2 + 3 * 10 = 32 when plain and at 2 * 10 + 3 = 23 when transposed. Conjugation is not
// expressed here: a conjugated operand is only transposed, and the caller has to change the sign
// of the imaginary parts.
template <class T> Matrix<const T> as_op(Op op, const T* data, int ld) {
    return op == Op::plain ? Matrix<const T>{data, 1, ld} : Matrix<const T>{data, ld, 1};
}

// Real parts, imaginary parts, and their sums.
template <class T> auto split(Op op, const T* data, int ld) {
    // Conjugation is done while the parts are taken, so the real products that follow need not
    // know of it. The sign must enter the sum as well: for 3 + 4i conjugated the parts are 3, -4
    // and -1.
    real_of<T> sign = op == Op::conjugated ? -1 : 1;
    return PartsOf(
        as_op(op, data, ld), [](const T& a) { return a.real(); }, [=](const T& a) { return sign * a.imag(); },
        [=](const T& a) { return a.real() + sign * a.imag(); });
}

// C = beta C. Unlike other scalings this one multiplies by one too, which shows in what it makes of an infinity.
template <class T> void mscale(int m, int n, T beta, T* c, int ldc) {
    // A zero beta clears the column instead of multiplying, since 0 times a NaN or an infinity
    // would leave a NaN in C.
    for (int j = 0; j < n; ++j, c += ldc)
        if (is_zero(beta)) clear(m, c);
        else multiply(m, beta, c);
}

// The whole block of C from blocks of the real and the imaginary part of the product, in columns of m.
template <class T, class Element> void merge(int m, int n, T beta, T* c, int ldc, Element element) {
    // The product lies in columns of m without gaps, while C has columns ldc apart. With m = 4,
    // element (1, 2) of the product has index 1 + 2 * 4 = 9.
    for (int j = 0; j < n; ++j, c += ldc)
        for (int i = 0; i < m; ++i) {
            T product = element(i + j * m);
            // With a zero beta the old c[i] is not read, so C may hold anything on entry.
            c[i] = is_zero(beta) ? product : madd(c[i], beta, product);
        }
}

// For large sizes the operands are split into real parts, imaginary parts and sums, multiplied as
// three real products and put together again by `combine`. Small sizes, and calls that get no work
// space, take the usual complex product.
template <class T> void gemm3m(const char* routine, const char* transa, const char* transb, int m, int n, int k,
                               T alpha, const T* a, int lda, const T* b, int ldb, T beta, T* c, int ldc) {
    using Real = real_of<T>;
    if (m <= 0 || n <= 0) return;
    // A and B are not read here. Even a beta of one goes through the multiplication, unlike in
    // real_by_complex.
    if (k == 0 || is_zero(alpha)) return mscale(m, n, beta, c, ldc);
    auto known = [](const char* letter) {
        return option_is(letter, 'N') || option_is(letter, 'T') || option_is(letter, 'C');
    };
    Op op_a = decode_op<T>(transa), op_b = decode_op<T>(transb);
    // One short dimension is enough: m = 8 with n = k = 1000 still counts as small.
    bool small = m <= 8 || n <= 8 || k <= 8;
    // The letters are checked only for large sizes. There a letter other than N, T or C ends the
    // call with C unchanged, while a small call goes on with what decode_op returns.
    if (!small && !(known(transa) && known(transb))) return;

    auto plain = [=] { gemm(op_a, op_b, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); };
    if (small) return plain();
    BlockSizes sizes = usual_blocks(m, n, k);
    Block<Real> space(sizes.reals(3, 3));
    // Without work space the plain product still delivers C, so lack of memory costs speed and not
    // the result.
    if (space.refused(routine)) return plain();
    // Beta is applied on every call, so each block of C must come here once, with its products
    // already summed over the whole depth k.
    auto combine = [=](int i, int j, int rows, int columns, const Real* p1) {
        // The three products follow one another without gaps, each rows * columns long: real by
        // real, imaginary by imaginary, sum by sum.
        const Real *p2 = p1 + rows * columns, *p3 = p2 + rows * columns;
        // The real part is p1 - p2 and the imaginary part p3 - p1 - p2. For (1 + 2i)(3 + 4i) the
        // products are 3, 8 and 3 * 7 = 21, which gives -5 + 10i. Alpha comes last, because the
        // split operands do not contain it.
        merge(rows, columns, beta, c + i + j * ldc, ldc,
              [=](int e) { return mul(T(p1[e] - p2[e], p3[e] - p1[e] - p2[e]), alpha); });
    };
    through_real(sizes, space.data(), m, n, k, split(op_a, a, lda), split(op_b, b, ldb), combine);
}

// As A is real, the real part of the product depends only on the real part of B, and the imaginary
// part only on the imaginary part. A complex alpha would mix the two, so it is multiplied into B
// before the split. With alpha = i, b = 3 + 4i and a = 2, b becomes -4 + 3i and the result -8 +
// 6i.
template <class T> void real_by_complex(const char* transa, const char* transb, int m, int n, int k, T alpha,
                                        const real_of<T>* a, int lda, const T* b, int ldb, T beta, T* c, int ldc) {
    using Real = real_of<T>;
    if (m <= 0 || n <= 0) return;
    if (k == 0 || is_zero(alpha)) {
        // A beta of one leaves C untouched here; mscale would multiply by it.
        if (!is_one(beta)) mscale(m, n, beta, c, ldc);
        return;
    }
    Op op_b = decode_op<T>(transb);
    // B is conjugated first and scaled after, so alpha keeps its sign.
    auto scaled = [=](const T& e) { return mul(op_b == Op::conjugated ? conj(e) : e, alpha); };
    // A real A has nothing to conjugate, so a conjugated A is read just like a transposed one.
    PartsOf real(as_op(decode_op<Real>(transa), a, lda), [](Real e) { return e; });
    PartsOf complex(
        as_op(op_b, b, ldb), [=](const T& e) { return scaled(e).real(); },
        [=](const T& e) { return scaled(e).imag(); });
    through_real<Real>(nullptr, m, n, k, real, complex, [=](int i, int j, int rows, int columns, const Real* re) {
        const Real* im = re + rows * columns;
        // Alpha is already contained in both parts, so they are only joined; beta is applied in
        // merge.
        merge(rows, columns, beta, c + i + j * ldc, ldc, [=](int e) { return T(re[e], im[e]); });
    });
}

// Work space of the core's own driver: the whole block and four parts of it, each at a page.
template <class T> void getbufs(void** block, void** first, void** second, void** third, void** fourth) {
    // Sizes are in bytes. A part takes 5,120,000 for doubles and 2,560,000 for floats. Rounding up
    // to a page loses less than a page for each of the four slots, which the four extra pages
    // cover.
    constexpr uint32_t operand = 20000000, part = 640000 * sizeof(real_of<T>), page = 4096;
    void** slots[] = {first, second, third, fourth};
    // Cleared before the allocation, so that after a failure the caller finds null in each slot.
    for (void** slot : slots) *slot = nullptr;
    *block = orx_serv_allocate(2 * operand + 2 * part + 4 * page, 128);
    if (!*block) return;
    // The slots start at the first page boundary in the block, which may lie above its start.
    // Memory must therefore be given back through *block and not through a slot.
    uintptr_t next = uintptr_t(*block);
    for (void** slot : slots) {
        // Rounds up to a page: 5000 becomes 8192, and 4096 stays.
        next = (next + page - 1) / page * page;
        *slot = reinterpret_cast<void*>(next);
        // The first two slots are followed by the large operand size, the last two by the smaller
        // part.
        next += slot == first || slot == second ? operand : part;
    }
}

}  // namespace

#define GEMM3M(p, T, name)                                                                                             \
    ORX_EXPORT void orx_blas_avx512_x##p##gemm3m(const char* transa, const char* transb, const int* m, const int* n,   \
                                                 const int* k, const T* alpha, const T* a, const int* lda, const T* b, \
                                                 const int* ldb, const T* beta, T* c, const int* ldc) {                \
        gemm3m(name, transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                            \
    }
GEMM3M(c, std::complex<float>, "CGEMM3M")
GEMM3M(z, std::complex<double>, "ZGEMM3M")

// The parts of a block of op(X) that starts at (row, column).
#define SPLIT(p, T, side, letter, op)                                                                          \
    ORX_EXPORT void orx_blas_avx512_##p##gemm3m_copy##side##letter(int rows, int columns, const T* x, int ldx, \
                                                                   int row, int column, real_of<T>* re,        \
                                                                   real_of<T>* im, real_of<T>* sum) {          \
        auto parts = split(op, x, ldx);                                                                        \
        auto block = parts.matrix.block(row, column);                                                          \
        transform(rows, columns, block, Matrix<real_of<T>>{re, 1, rows}, std::get<0>(parts.parts));            \
        transform(rows, columns, block, Matrix<real_of<T>>{im, 1, rows}, std::get<1>(parts.parts));            \
        transform(rows, columns, block, Matrix<real_of<T>>{sum, 1, rows}, std::get<2>(parts.parts));           \
    }
#define SPLITS(p, T)                                                                                 \
    SPLIT(p, T, a, n, Op::plain)                                                                     \
    SPLIT(p, T, a, t, Op::transposed) SPLIT(p, T, a, c, Op::conjugated) SPLIT(p, T, b, n, Op::plain) \
        SPLIT(p, T, b, t, Op::transposed) SPLIT(p, T, b, c, Op::conjugated)
FOR_EACH_COMPLEX(SPLITS)

#define REAL_BY_COMPLEX(p, T)                                                                                         \
    ORX_EXPORT void orx_blas_avx512_x##p##gemm(const char* transa, const char* transb, const int* m, const int* n,    \
                                               const int* k, const T* alpha, const real_of<T>* a, const int* lda,     \
                                               const T* b, const int* ldb, const T* beta, T* c, const int* ldc) {     \
        real_by_complex(transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc);                        \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_mscale(const int* m, const int* n, const T* beta, T* c,                 \
                                                     const int* ldc) {                                                \
        mscale(*m, *n, *beta, c, *ldc);                                                                               \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_copyc_fwd(const int* m, const int* n, const T* c, const int* ldc,       \
                                                        real_of<T>* re, real_of<T>* im, const int* ldo) {             \
        Matrix<const T> from{c, 1, *ldc};                                                                             \
        transform(*m, *n, from, Matrix<real_of<T>>{re, 1, *ldo}, [](const T& e) { return e.real(); });                \
        transform(*m, *n, from, Matrix<real_of<T>>{im, 1, *ldo}, [](const T& e) { return e.imag(); });                \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_copyc_bwd(const int* m, const int* n, T* c, const int* ldc,             \
                                                        const real_of<T>* re, const real_of<T>* im, const int* ldo) { \
        for (int j = 0; j < *n; ++j)                                                                                  \
            for (int i = 0; i < *m; ++i) c[i + j * *ldc] = T(re[i + j * *ldo], im[i + j * *ldo]);                     \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_getbufs(const void*, const void*, const void*, void** block,            \
                                                      void** first, void** second, void** third, void** fourth) {     \
        getbufs<T>(block, first, second, third, fourth);                                                              \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_freebufs(void* block) { orx_serv_deallocate(block); }
REAL_BY_COMPLEX(dz, std::complex<double>)
REAL_BY_COMPLEX(sc, std::complex<float>)

// The parts of alpha op(B); an alpha of one copies them as they are.
ORX_EXPORT void orx_blas_avx512_dzgemm_copyb(const char* trans, const int* k, const int* n,
                                             const std::complex<double>* b, const int* ldb, double* re, double* im,
                                             const int* ldo, const std::complex<double>* alpha) {
    using T = std::complex<double>;
    Op op = decode_op<T>(trans);
    // Conjugation precedes alpha, as in real_by_complex. The test for one is more than a shortcut:
    // multiplying out an infinite element by 1 + 0i forms infinity times 0, which puts a NaN into
    // the other part.
    auto scaled = [=, factor = *alpha](const T& e) {
        T value = op == Op::conjugated ? conj(e) : e;
        return is_one(factor) ? value : mul(value, factor);
    };
    // The outputs hold op(B) as k by n in columns ldo apart, so whoever reads them needs neither
    // the letter nor alpha again. Each element is scaled twice, once for each part.
    auto from = as_op(op, b, *ldb);
    transform(*k, *n, from, Matrix<double>{re, 1, *ldo}, [=](const T& e) { return scaled(e).real(); });
    transform(*k, *n, from, Matrix<double>{im, 1, *ldo}, [=](const T& e) { return scaled(e).imag(); });
}

}  // namespace orx
