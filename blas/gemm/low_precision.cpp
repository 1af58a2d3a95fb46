// Products of matrices of 8- and 16-bit elements. They run through the real GEMMs: integers, exactly, in double, 16-bit
// floating-point numbers in single. Matrix-vector products read the matrix once, where it lies.
#include "blas/gemm/half.hpp"
#include "blas/gemm/through_real.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

// Converts small elements on the way into a real GEMM and converts the results on the way out. For
// matrix products, operand describes op(X) by its strides, PartsOf attaches the conversion of an
// element, and through_real hands the product back in blocks to a callback that applies alpha,
// beta and offsets and stores into C. byte_gemv and narrow_gemv do without that and sum directly
// from the matrix. The packing functions at the end write op(X) out as an ordinary matrix by
// columns and tell how many bytes to reserve for it.
template <class T> Matrix<const T> operand(const char* trans, const T* data, int ld) {
    bool transposed = option_is(trans, 'T') || option_is(trans, 'C');
    // Transposing only exchanges the steps between rows and between columns; nothing is copied.
    // Letters other than T and C count as plain.
    return transposed ? Matrix<const T>{data, ld, 1} : Matrix<const T>{data, 1, ld};
}

// The nearest integer, halves away from zero, ends of the range for what lies beyond it, the lowest one for a NaN.
int32_t to_int32(double w) {
    // The cast cuts towards zero, so 2.5 becomes 3.0 and then 3, and -2.5 becomes -3. Clamping
    // must come before the cast, which is undefined for values out of range. A NaN fails both
    // comparisons and ends at INT32_MIN.
    if (w >= 0) return int32_t(std::min(w + 0.5, 2147483647.0));
    return w < 0 ? int32_t(std::max(w - 0.5, -2147483648.0)) : INT32_MIN;
}

// C = alpha (op(A) + ao) (op(B) + bo) + beta C + co, where co is one number, one for each row or one for each column.
template <class A, class B, class OffsetB>
void integer_gemm(const char* routine, const char* transa, const char* transb, const char* offsetc, int m, int n, int k,
                  double alpha, const A* a, int lda, A ao, const B* b, int ldb, OffsetB bo, double beta, int32_t* c,
                  int ldc, const int32_t* co) {
    // These serve as factors of the index into co: with R, the element in row 3 and column 5 takes
    // co[5], with C it takes co[3], and with another letter co[0].
    int by_row = option_is(offsetc, 'C'), by_column = option_is(offsetc, 'R');
    // The offset is added after widening, so 127 + 1 gives 128 instead of wrapping in a byte. Even
    // 16-bit elements with offsets stay within 65536 in size, their products within 2^32, and sums
    // of up to 2^21 such products within the 2^53 that a double holds exactly.
    PartsOf left(operand(transa, a, lda), [=](A e) { return double(e) + ao; });
    PartsOf right(operand(transb, b, ldb), [=](B e) { return double(e) + bo; });
    through_real<double>(routine, m, n, k, left, right,
                         [=](int i0, int j0, int rows, int columns, const double* product) {
                             // The product comes by columns without gaps, so one running pointer
                             // follows both loops. The old C is scaled here, hence each element
                             // may be visited only once.
                             for (int j = j0; j < j0 + columns; ++j)
                                 for (int i = i0; i < i0 + rows; ++i) {
                                     int32_t& element = c[i + j * ldc];
                                     double value = alpha * *product++;
                                     if (beta != 0) value += beta * element;
                                     // Rounding happens once, after the offset: with alpha 0.5, a
                                     // product of 7, beta 0 and an offset of 1, the value 4.5 is
                                     // stored as 5.
                                     element = to_int32(value + co[i * by_row + j * by_column]);
                                 }
                         });
}

// C = alpha op(A) op(B) + beta C in single precision, from 16-bit elements to whatever `to` makes of a float.
template <class T, class C, class To> void narrow_gemm(const char* routine, const char* transa, const char* transb,
                                                       int m, int n, int k, float alpha, const T* a, int lda,
                                                       const T* b, int ldb, float beta, C* c, int ldc, To to) {
    if (m <= 0 || n <= 0) return;
    // Without terms, a NaN or an infinity in A or B cannot reach C, while beta still takes effect.
    if (alpha == 0) k = 0;
    PartsOf left(operand(transa, a, lda), [](T e) { return float(e); });
    PartsOf right(operand(transb, b, ldb), [](T e) { return float(e); });
    through_real<float>(routine, m, n, k, left, right,
                        [=](int i0, int j0, int rows, int columns, const float* product) {
                            for (int j = j0; j < j0 + columns; ++j)
                                for (int i = i0; i < i0 + rows; ++i) {
                                    C& element = c[i + j * ldc];
                                    float value = alpha * *product++;
                                    // With beta zero the old element is not read, so a NaN in it
                                    // does not survive. Otherwise the sum is formed in single
                                    // precision and goes through `to` once.
                                    element = to(beta == 0 ? value : fma(beta, float(element), value));
                                }
                        });
}

// y = alpha A x + beta y, where the rows of A and x are bytes, one side signed and the other not.
template <class A, class X>
void byte_gemv(int m, int n, float alpha, const A* a, int lda, const X* x, float beta, int32_t* y, int incy) {
    // Working through all rows would apply beta to the same element again and again. With 5 rows
    // and lda 8, a moves on by 32 to the last row and m becomes 1; an m of zero or less stays and
    // the loop does nothing.
    if (incy == 0) {  // every row goes to the same place: the last one stays
        a += (m - 1) * lda;
        m = std::min(m, 1);
    }
    for (int i = 0; i < m; ++i, a += lda, y += incy) {
        uint32_t sum = 0;  // wraps
        // One product is at most 255 * 128 = 32640 in size and fits an int. The sum is unsigned
        // because signed overflow would be undefined.
        for (int l = 0; l < n; ++l) sum += int16_t(a[l]) * int16_t(x[l]);
        int32_t s = int32_t(sum);
        // The first two cases stay in integers and wrap; the others go through double and stop at
        // the ends of the range. Adding 1 to a y of 2147483647 thus gives -2147483648 with alpha
        // and beta 1, but with alpha 2 the value stays at 2147483647.
        if (alpha == 1 && beta == 0) *y = s;
        else if (alpha == 1 && beta == 1) *y = int32_t(sum + uint32_t(*y));
        else
            *y = to_int32(beta == 0   ? double(s) * alpha
                          : beta == 1 ? fma(s, double(alpha), *y)
                                      : fma(*y, double(beta), double(s) * alpha));
    }
}

// y = alpha op(A) x + beta y for 16-bit A and x. Row sums stay in single precision until they enter y.
template <class T, class Y, class To> void narrow_gemv(const char* trans, int m, int n, float alpha, const T* a,
                                                       int lda, const T* x, int incx, float beta, Y* y, int incy,
                                                       To to) {
    // Here every letter but N means transposed.
    bool plain = option_is(trans, 'N');
    int outputs = plain ? m : n, terms = plain ? n : m;
    if (outputs <= 0) return;
    auto xs = blas_vector(x, terms, incx);
    auto ys = blas_vector(y, outputs, incy);
    // Scaling comes before the test for an empty sum, since y = beta y is still due then. Beta
    // zero writes zeros without reading y, and beta one leaves it untouched.
    if (beta != 1)
        for (int i = 0; i < outputs; ++i) ys[i] = to(beta == 0 ? 0 : beta * float(ys[i]));
    if (terms <= 0 || alpha == 0) return;

    constexpr int piece = 512;
    float sums[piece];
    // Takes the outputs in slices that fit the array on the stack: 1000 of them go as 512 and 488.
    for (int from = 0; from < outputs; from += piece) {
        int count = std::min(piece, outputs - from);
        std::fill_n(sums, count, 0.0f);
        if (plain)
            for (int l = 0; l < terms; ++l) {
                // In the plain case each column adds to the whole slice of sums, so the matrix is
                // read along its columns. The transposed case does the same by making each sum the
                // dot product of one column with x.
                float factor = xs[l];
                const T* column = a + from + l * lda;
                for (int i = 0; i < count; ++i) sums[i] = fma(float(column[i]), factor, sums[i]);
            }
        else
            for (int i = 0; i < count; ++i) {
                const T* column = a + (from + i) * lda;
                for (int l = 0; l < terms; ++l) sums[i] = fma(float(column[l]), float(xs[l]), sums[i]);
            }
        // Alpha multiplies the finished sum, so a 16-bit y is converted once here, however many
        // terms there were.
        for (int i = 0; i < count; ++i) ys[from + i] = to(fma(alpha, sums[i], float(ys[from + i])));
    }
}

// Writes op(A), m x k, or op(B), k x n, by columns.
template <class T, class F>
void pack(const char* identifier, const char* trans, int m, int n, int k, const T* from, int ld, T* to, int ldp, F f) {
    bool a = option_is(identifier, 'A');
    // Transposition is settled here, and the result is op(X) itself with leading dimension ldp.
    // Every letter but N means transposed, and every identifier but A means B.
    auto source = option_is(trans, 'N') ? Matrix<const T>{from, 1, ld} : Matrix<const T>{from, ld, 1};
    transform(a ? m : k, a ? k : n, source, Matrix<T>{to, 1, ldp}, f);
}

// For x not below zero: 1000 becomes (1000 + 1023) / 1024 * 1024 = 1024, 1024 stays, and 0 stays
// 0.
int round_up(int x, int multiple) { return (x + multiple - 1) / multiple * multiple; }
constexpr int packed_header = 4096 + 8320;

}  // namespace

#define INTEGER_GEMM(name, routine, A, B, OffsetB)                                                                     \
    ORX_EXPORT void orx_blas_avx512_x##name(                                                                           \
        const char* transa, const char* transb, const char* offsetc, const int* m, const int* n, const int* k,         \
        const float* alpha, const A* a, const int* lda, const A* ao, const B* b, const int* ldb, const OffsetB* bo,    \
        const float* beta, int32_t* c, const int* ldc, const int32_t* co) {                                            \
        integer_gemm(routine, transa, transb, offsetc, *m, *n, *k, *alpha, a, *lda, *ao, b, *ldb, *bo, *beta, c, *ldc, \
                     co);                                                                                              \
    }
// The offset of B has a type of its own because it is signed although the elements are not: 200
// with an offset of -5 counts as 195.
INTEGER_GEMM(gemm_s8u8s32, "GEMM_S8U8S32", int8_t, uint8_t, int8_t)
INTEGER_GEMM(gemm_s16s16s32, "GEMM_S16S16S32", int16_t, int16_t, int16_t)

#define NARROW_GEMM(name, routine, T)                                                                             \
    ORX_EXPORT void orx_blas_avx512_x##name(const char* transa, const char* transb, const void*, const int* m,    \
                                            const int* n, const int* k, const float* alpha, const T* a,           \
                                            const int* lda, const void*, const T* b, const int* ldb, const void*, \
                                            const float* beta, float* c, const int* ldc, const void*) {           \
        narrow_gemm(routine, transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc,                \
                    [](float f) { return f; });                                                                   \
    }
NARROW_GEMM(gemm_bf16bf16f32, "GEMM_BF16BF16F32", bfloat16)
NARROW_GEMM(gemm_f16f16f32, "GEMM_F16F16F32", half)

ORX_EXPORT void orx_blas_avx512_xhgemm(const char* transa, const char* transb, const int* m, const int* n, const int* k,
                                       const half* alpha, const half* a, const int* lda, const half* b, const int* ldb,
                                       const half* beta, half* c, const int* ldc) {
    // Alpha and beta widen to float in the call. Only the final value of each element is rounded
    // back, to the nearest.
    narrow_gemm("HGEMM", transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc, nearest_half);
}

// The last argument tells which side is unsigned. Six others are for callers with more than this one has use for.
ORX_EXPORT void orx_blas_avx512_xgemv_s8u8s32(const void*, const void*, const int* m, const int* n, const float* alpha,
                                              const void* a, const int* lda, const void*, const void* x, const void*,
                                              const void*, const float* beta, int32_t* y, const int* incy, const void*,
                                              int a_unsigned) {
    // The operands come without a type, and the flag picks one of two instances. The type decides
    // what a byte is worth: 0xFF counts 255 in the unsigned operand and -1 in the signed one.
    auto gemv = [=](auto a, auto x) { byte_gemv(*m, *n, *alpha, a, *lda, x, *beta, y, *incy); };
    if (a_unsigned) gemv(static_cast<const uint8_t*>(a), static_cast<const int8_t*>(x));
    else gemv(static_cast<const int8_t*>(a), static_cast<const uint8_t*>(x));
}

ORX_EXPORT void orx_blas_avx512_xgemv_bf16bf16f32(const char* trans, const int* m, const int* n, const float* alpha,
                                                  const bfloat16* a, const int* lda, const bfloat16* x, const int* incx,
                                                  const float* beta, float* y, const int* incy) {
    narrow_gemv(trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy, [](float f) { return f; });
}
ORX_EXPORT void orx_blas_avx512_xhgemv(const char* trans, const int* m, const int* n, const half* alpha, const half* a,
                                       const int* lda, const half* x, const int* incx, const half* beta, half* y,
                                       const int* incy) {
    // Results are cut, not rounded as in the matrix product: 1 + 0.75 * 2^-10 becomes 1 here,
    // where nearest_half would give 1 + 2^-10.
    narrow_gemv(trans, *m, *n, *alpha, a, *lda, x, *incx, *beta, y, *incy, float_to_half);
}

// Elements are copied bit for bit, so only their size matters, and one unsigned type serves signed
// bytes and floating-point formats too. The unnamed argument is not read: no scale enters these
// packed matrices.
#define PACK(name, T)                                                                                       \
    ORX_EXPORT void orx_blas_avx512_x##name##_pack(const char* identifier, const char* trans, const int* m, \
                                                   const int* n, const int* k, const void*, const T* from,  \
                                                   const int* ld, T* to, const int* ldp) {                  \
        pack(identifier, trans, *m, *n, *k, from, *ld, to, *ldp, [](T e) { return e; });                    \
    }
PACK(gemm_s8u8s32, uint8_t)
PACK(gemm_s16s16s32, uint16_t)
PACK(gemm_bf16bf16f32, uint16_t)
PACK(gemm_f16f16f32, uint16_t)

ORX_EXPORT void orx_blas_avx512_xhgemm_pack(const char* identifier, const char* trans, const int* m, const int* n,
                                            const int* k, const half* alpha, const half* from, const int* ld, half* to,
                                            const int* ldp) {
    float factor = *alpha;
    // The factor goes into whichever operand is packed, A or B. A factor of one copies the bits;
    // others cut each product to 16 bits, so 3 * (1 + 2^-10) is stored as 3 + 2^-9.
    if (factor == 1) pack(identifier, trans, *m, *n, *k, from, *ld, to, *ldp, [](half e) { return e; });
    else pack(identifier, trans, *m, *n, *k, from, *ld, to, *ldp, [=](half e) { return float_to_half(factor * e); });
}

// Bytes of a packed operand: what its side of the product takes, rounded up as the core places it.
#define PACK_SIZE(name)                                                                                       \
    ORX_EXPORT int orx_blas_avx512_##name##_pack_get_size(const char* identifier, const int* m, const int* n, \
                                                          const int* k) {                                     \
        int side = option_is(identifier, 'A') ? *m : *n;                                                      \
        return (2 * round_up(side, 1024) + 512) * (round_up(*k, 1024) + 256) + packed_header;                 \
    }
// These four have elements of two bytes, hence the factor 2. For A with m = 100 and k = 50 the
// size is (2 * 1024 + 512) * (1024 + 256) + 12416 = 3289216 bytes.
PACK_SIZE(gemm_bf16bf16f32)
PACK_SIZE(gemm_f16f16f32)
PACK_SIZE(gemm_s16s16s32)
PACK_SIZE(hgemm)
ORX_EXPORT int orx_blas_avx512_gemm_s8u8s32_pack_get_size(const char* identifier, const int* m, const int* n,
                                                          const int* k) {
    int side = option_is(identifier, 'A') ? *m : *n;
    // Elements of one byte, in coarser steps: m = 100 and k = 50 give (2048 + 512) * (2048 + 512)
    // + 12416 = 6566016 bytes.
    return (round_up(side, 2048) + 512) * (round_up(*k, 2048) + 512) + packed_header;
}

// Versions of the interfaces above, which the core asks for.
#define VERSION(name, version) \
    ORX_EXPORT int orx_blas_avx512_get_##name##_api_version() { return version; }
VERSION(kernel, 2)
VERSION(bkernel, 1)
VERSION(fkernel, 1)
VERSION(hkernel, 1)
VERSION(ikernel, 1)

}  // namespace orx
