/*
 * Checks the conversions between half and float, then matrix and vector products on 8-bit, 16-bit,
 * half and bfloat16 data. The product checks look a routine up by name, call it, and compare the
 * outcome with a plain loop in double or int, or with constants worked out by hand. The gemm
 * checks keep a copy of C from before the call, since the expected value needs it, and run each
 * case a second time with memory refused, when the results must be just as right.
 */
#include "blas/gemm/half.hpp"
#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"
#include "tests/reports.hpp"

namespace orx {
namespace {

// Runs through all 65536 bit patterns. What a half can hold needs no rounding, so truncating and
// rounding to the nearest must agree here.
TEST(Half, EveryValueSurvivesTheWayThroughFloat) {
    for (int bits = 0; bits < 0x10000; ++bits) {
        half h{uint16_t(bits)};
        float f = h;
        bool nan = (bits & 0x7fff) > 0x7c00;
        EXPECT_EQ(std::isnan(f), nan) << bits;
        // A NaN comes back with its top fraction bit set, so 0x7c01 returns as 0x7e01; any other
        // pattern must return unchanged.
        int expected = nan ? bits | 0x200 : bits;  // quiet
        EXPECT_EQ(float_to_half(f).bits, expected);
        EXPECT_EQ(nearest_half(f).bits, expected);
        // Rebuilds finite values from their fields: normal numbers have an implied 1024 above the
        // ten fraction bits, subnormal ones lack it and share the lowest normal exponent. 0x3c00
        // has exponent 15 and fraction 0, which gives 1024 * 2^-10 = 1, and 0x0001 gives 2^-24.
        if (!nan && (bits & 0x7c00) != 0x7c00) {
            int exponent = bits >> 10 & 31, fraction = bits & 0x3ff;
            EXPECT_EQ(std::abs(f), std::ldexp(exponent ? 1024 + fraction : fraction, std::max(exponent, 1) - 25));
        }
    }
}

TEST(Half, TruncatesOrRoundsToTheNearest) {
    // In the nearest column ties go to the even neighbour: 1 + 2^-11 lies halfway between 0x3c00
    // and 0x3c01 and goes down, 1 + 3 * 2^-11 lies between 0x3c01 and 0x3c02 and goes up. 65520 is
    // halfway from 65504, the largest finite half, to 65536 and becomes infinity, while truncation
    // stays at 0x7bff.
    struct {
        float value;
        int truncated, nearest;
    } cases[] = {{65504, 0x7bff, 0x7bff},    {65519.99f, 0x7bff, 0x7bff},    {65520, 0x7bff, 0x7c00},
                 {65536, 0x7c00, 0x7c00},    {1 + 0x1p-11f, 0x3c00, 0x3c00}, {1 + 0x3p-11f, 0x3c01, 0x3c02},
                 {0x1p-15f, 0x0200, 0x0200}, {0x1p-24f, 0x0001, 0x0001},     {0x1p-25f, 0, 0},
                 {0x1.8p-25f, 0, 1},         {-0x1.7p-24f, 0x8001, 0x8001},  {0x1.ffcp-15f, 0x03ff, 0x0400},
                 {INFINITY, 0x7c00, 0x7c00}, {-1e-30f, 0x8000, 0x8000}};
    for (auto [value, truncated, nearest] : cases) {
        EXPECT_EQ(float_to_half(value).bits, truncated) << value;
        EXPECT_EQ(nearest_half(value).bits, nearest) << value;
    }
}

// Column-major m x n matrix of whole numbers within the range of T, at the end of a page.
template <class T> Fenced<T> whole_matrix(Random& random, int size, int most) {
    Fenced<T> a(size);
    for (T& e : a) e = T(random.whole(std::is_signed_v<T> ? -most : 0, most));
    return a;
}

// Expects C = alpha * (op(A) + ao) * (op(B) + bo) + beta * C + co, rounded to whole numbers. The
// sum is exact in double: with most = 1000 and k = 500 it stays within 1003 * 1005 * 500, about
// 5.04e8, which also fits int32_t.
template <class A, class B, class OffsetB> void check_integer_gemm(const char* name, int most) {
    auto gemm = layer_function<void(const char*, const char*, const char*, const int*, const int*, const int*,
                                    const float*, const A*, const int*, const A*, const B*, const int*, const OffsetB*,
                                    const float*, int32_t*, const int*, const int32_t*)>(name);
    Random random;
    const A ao = -3;
    const OffsetB bo = 5;
    for (auto [m, n, k] : {std::tuple(1, 1, 0), {3, 2, 5}, {17, 40, 33}, {9, 3, 500}, {500, 7, 20}})
        for (const char* letters : {"NNF", "tNr", "NTC", "CcR"})
            for (auto [alpha, beta] : {std::pair(1.0f, 0.0f), {0.5f, 2.0f}})
                for (bool refused : {false, true}) {
                    SCOPED_TRACE(testing::Message() << m << ' ' << n << ' ' << k << ' ' << letters << ' ' << refused);
                    bool plain_a = letters[0] == 'N', plain_b = letters[1] == 'N';
                    int lda = std::max(plain_a ? m : k, 1), ldb = std::max(plain_b ? k : n, 1), ldc = m + 1;
                    auto a = whole_matrix<A>(random, m * k, most);
                    auto b = whole_matrix<B>(random, k * n, most);
                    auto c = whole_matrix<int32_t>(random, ldc * n, 1000), before = c;
                    auto co = whole_matrix<int32_t>(random, std::max(m, n), 100);
                    Reports reports;
                    if (refused) orx_core_refuse_memory(1, 1000);
                    gemm(letters, letters + 1, letters + 2, &m, &n, &k, &alpha, a.data(), &lda, &ao, b.data(), &ldb,
                         &bo, &beta, c.data(), &ldc, co.data());
                    orx_core_refuse_memory(0, 0);
                    for (int j = 0; j < n; ++j)
                        for (int i = 0; i < m; ++i) {
                            double sum = 0;
                            for (int l = 0; l < k; ++l)
                                sum += (a[plain_a ? i + l * lda : l + i * lda] + ao) *
                                       (b[plain_b ? l + j * ldb : j + l * ldb] + bo);
                            // R takes one offset per column, C one per row, and any other letter,
                            // such as F, applies co[0] to the whole matrix.
                            int offset = co[option_is(letters + 2, 'R') ? j : option_is(letters + 2, 'C') ? i : 0];
                            // With alpha = 0.5 an odd sum leaves w ending in .5, which puts the
                            // rounding below to the test: 2.5 must give 3.
                            double w = alpha * sum + (beta == 0 ? 0 : beta * before[i + j * ldc]) + offset;
                            ASSERT_EQ(c[i + j * ldc], std::round(w)) << i << ' ' << j;  // halves away from zero
                        }
                }
}

TEST(IntegerGemm, ExactForEveryLayoutOffsetAndRefusal) {
    check_integer_gemm<int8_t, uint8_t, int8_t>("orx_blas_avx512_xgemm_s8u8s32", 127);
    check_integer_gemm<int16_t, int16_t, int16_t>("orx_blas_avx512_xgemm_s16s16s32", 1000);
}

using ByteGemv = void(const void*, const void*, const int*, const int*, const float*, const void*, const int*,
                      const void*, const void*, const void*, const void*, const float*, int32_t*, const int*,
                      const void*, int);

// Multiplies the single row a by x and returns the new y. a_unsigned decides whether the byte 255
// in a counts as 255 or as -1.
int32_t byte_gemv(std::vector<uint8_t> a, std::vector<uint8_t> x, float alpha, float beta, int32_t y, bool a_unsigned) {
    int m = 1, n = int(a.size()), inc = 1;
    layer_function<ByteGemv>("orx_blas_avx512_xgemv_s8u8s32")(nullptr, nullptr, &m, &n, &alpha, a.data(), &n, nullptr,
                                                              x.data(), nullptr, nullptr, &beta, &y, &inc, nullptr,
                                                              a_unsigned);
    return y;
}

TEST(ByteGemv, SumsAreExactAndResultsSaturate) {
    // 255 * 127 * 2 = 64770 is more than a signed 16-bit sum can hold. The old y of 9 must vanish
    // because beta is 0.
    EXPECT_EQ(byte_gemv({255, 255}, {127, 127}, 1, 0, 9, true), 64770);
    EXPECT_EQ(byte_gemv({255, 255}, {127, 127}, 1, 0, 9, false), -254);
    EXPECT_EQ(byte_gemv({128, 128}, {255, 255}, 1, 0, 9, false), -65280);
    EXPECT_EQ(byte_gemv({1}, {1}, 2.5f, 0, 9, false), 3);
    EXPECT_EQ(byte_gemv({255}, {1}, 2.5f, 0, 9, false), -3);
    // With alpha and beta both 1 the addition wraps, so 1 + INT32_MAX gives INT32_MIN. With alpha
    // = 2, on the next line, the result is held at INT32_MAX instead.
    EXPECT_EQ(byte_gemv({1}, {1}, 1, 1, INT32_MAX, false), INT32_MIN);
    EXPECT_EQ(byte_gemv({1}, {1}, 2, 1, INT32_MAX, false), INT32_MAX);
    EXPECT_EQ(byte_gemv({1}, {1}, NAN, 0, 9, false), INT32_MIN);
    EXPECT_EQ(byte_gemv({}, {}, 3, 2, 10, false), 20);
}

TEST(ByteGemv, RowsLengthsAndIncrements) {
    auto gemv = layer_function<ByteGemv>("orx_blas_avx512_xgemv_s8u8s32");
    Random random;
    const float alpha = 1, beta = 2;
    for (int n : {1, 63, 64, 65, 200})
        for (int incy : {1, 3, 0, -2}) {
            // For a negative incy the first row belongs to the highest address: incy = -2 starts
            // at y[8] and ends at y[0].
            const int m = 5, lda = n + 1, first = incy < 0 ? -(m - 1) * incy : 0;
            auto a = whole_matrix<int8_t>(random, (m - 1) * lda + n, 127);
            auto x = whole_matrix<uint8_t>(random, n, 255);
            auto y = whole_matrix<int32_t>(random, (m - 1) * std::abs(incy) + 1, 1000), before = y;
            gemv(nullptr, nullptr, &m, &n, &alpha, a.data(), &lda, nullptr, x.data(), nullptr, nullptr, &beta,
                 &y[first], &incy, nullptr, 0);
            // With incy = 0 all rows write the same element, so only the last row's result is
            // left, and it must build on the original y, not on an earlier row's result.
            for (int i = incy ? 0 : m - 1; i < m; ++i) {
                int sum = 0;
                for (int l = 0; l < n; ++l) sum += a[i * lda + l] * x[l];
                EXPECT_EQ(y[first + i * incy], sum + 2 * before[first + i * incy]) << n << ' ' << incy << ' ' << i;
            }
        }
}

// The last branch, bfloat16 in these tests, keeps the upper 16 bits of the float and drops the
// rest: 1.0f is 0x3f800000 and becomes 0x3f80.
template <class T> T narrow(float f) {
    if constexpr (std::is_same_v<T, float>) return f;
    else if constexpr (std::is_same_v<T, half>) return nearest_half(f);
    else return {uint16_t(std::bit_cast<uint32_t>(f) >> 16)};
}

template <class T> std::vector<T> narrow_noise(Random& random, int count) {
    std::vector<T> all(count);
    for (T& e : all) e = narrow<T>(random.number<float>());
    return all;
}

// Call gets (transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); unit is the rounding of C.
template <class T, class C, class Call> void check_narrow_gemm(const char* routine, double unit, Call call) {
    Random random;
    for (auto [m, n, k] : {std::tuple(1, 1, 1), {5, 3, 0}, {17, 40, 33}, {9, 3, 500}})
        for (const char* letters : {"NN", "tN", "NC", "TT"})
            for (auto [alpha, beta] : {std::pair(1.0f, 0.0f), {0.5f, 2.0f}, {0.0f, 2.0f}})
                for (bool refused : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << routine << m << ' ' << n << ' ' << k << ' ' << letters << ' ' << refused);
                    bool plain_a = letters[0] == 'N', plain_b = letters[1] == 'N';
                    int lda = std::max(plain_a ? m : k, 1), ldb = std::max(plain_b ? k : n, 1), ldc = m;
                    Fenced<T> a(narrow_noise<T>(random, m * k)), b(narrow_noise<T>(random, k * n));
                    Fenced<C> c(narrow_noise<C>(random, m * n)), before = c;
                    // If the routine reads C although beta is 0, the NaN shows up in the result.
                    if (beta == 0) std::fill(c.begin(), c.end(), narrow<C>(NAN));
                    // The same trap for A when alpha is 0. The reference loop then skips its sum,
                    // as 0 * NaN would be NaN.
                    if (alpha == 0) std::fill(a.begin(), a.end(), narrow<T>(NAN));
                    Reports reports;
                    if (refused) orx_core_refuse_memory(1, 1000);
                    call(letters, letters + 1, m, n, k, alpha, a.data(), lda, b.data(), ldb, beta, c.data(), ldc);
                    orx_core_refuse_memory(0, 0);
                    // Only the shape with k = 500 has to report the refusal; at(0) throws if no
                    // report came. The other shapes may get by without one.
                    if (refused && k == 500 && alpha != 0) EXPECT_EQ(reports.all().at(0), routine);
                    for (int j = 0; j < n; ++j)
                        for (int i = 0; i < m; ++i) {
                            double sum = 0, size = 0;
                            for (int l = 0; l < k && alpha != 0; ++l) {
                                double term = double(float(a[plain_a ? i + l * lda : l + i * lda])) *
                                              float(b[plain_b ? l + j * ldb : j + l * ldb]);
                                sum += term, size += std::abs(term);
                            }
                            double old = beta == 0 ? 0 : beta * float(before[i + j * ldc]);
                            // The first part allows for rounding to C: unit is 2^-11 for half,
                            // about 0.0005 for a result of 1, and 0 for float. The second allows
                            // for errors in the float sums and grows with the sizes of the terms,
                            // not with their sum, since terms may cancel.
                            ASSERT_NEAR(float(c[i + j * ldc]), alpha * sum + old,
                                        unit * (std::abs(alpha * sum + old)) + 1e-6 * (size + 1));
                        }
                }
}

// Gives a routine with float results the signature that check_narrow_gemm calls. The closure
// passes the addresses of its own parameters, which live until the call returns, and null where
// the check has no value to give.
template <class T> auto wide_result(const char* name) {
    using Gemm =
        void(const char*, const char*, const void*, const int*, const int*, const int*, const float*, const T*,
             const int*, const void*, const T*, const int*, const void*, const float*, float*, const int*, const void*);
    auto gemm = layer_function<Gemm>(name);
    return [=](const char* transa, const char* transb, int m, int n, int k, float alpha, const T* a, int lda,
               const T* b, int ldb, float beta, float* c, int ldc) {
        gemm(transa, transb, nullptr, &m, &n, &k, &alpha, a, &lda, nullptr, b, &ldb, nullptr, &beta, c, &ldc, nullptr);
    };
}

TEST(NarrowGemm, EveryFormatLayoutAndRefusal) {
    check_narrow_gemm<bfloat16, float>("GEMM_BF16BF16F32", 0,
                                       wide_result<bfloat16>("orx_blas_avx512_xgemm_bf16bf16f32"));
    check_narrow_gemm<half, float>("GEMM_F16F16F32", 0, wide_result<half>("orx_blas_avx512_xgemm_f16f16f32"));
    auto hgemm = layer_function<void(const char*, const char*, const int*, const int*, const int*, const half*,
                                     const half*, const int*, const half*, const int*, const half*, half*, const int*)>(
        "orx_blas_avx512_xhgemm");
    auto call = [=](const char* transa, const char* transb, int m, int n, int k, float alpha, const half* a, int lda,
                    const half* b, int ldb, float beta, half* c, int ldc) {
        half narrow_alpha = nearest_half(alpha), narrow_beta = nearest_half(beta);
        hgemm(transa, transb, &m, &n, &k, &narrow_alpha, a, &lda, b, &ldb, &narrow_beta, c, &ldc);
    };
    check_narrow_gemm<half, half>("HGEMM", 0x1p-11, call);
}

template <class T, class Y> void check_narrow_gemv(const char* name) {
    auto gemv = layer_function<void(const char*, const int*, const int*, const Y*, const T*, const int*, const T*,
                                    const int*, const Y*, Y*, const int*)>(name);
    Random random;
    const Y alpha = narrow<Y>(0.5f), beta = narrow<Y>(2);
    const int m = 13, n = 6, incx = -2, incy = 3;
    for (const char* trans : {"n", "C"}) {
        bool plain = *trans == 'n';
        int terms = plain ? n : m, outputs = plain ? m : n;
        auto a = narrow_noise<T>(random, m * n), x = narrow_noise<T>(random, 2 * terms - 1);
        auto y = narrow_noise<Y>(random, 3 * outputs - 2), before = y;
        // x is passed at its lowest address although incx is negative, so the routine has to begin
        // at the far end: with 6 terms, term 0 is x[10] and term 5 is x[0].
        gemv(trans, &m, &n, &alpha, a.data(), &m, x.data(), &incx, &beta, y.data(), &incy);
        for (int i = 0; i < outputs; ++i) {
            double sum = 0;
            for (int l = 0; l < terms; ++l)
                sum += double(float(a[plain ? i + l * m : l + i * m])) * float(x[2 * (terms - 1 - l)]);
            // Results stay within 0.5 * 13 + 2 = 8.5, where halves are 2^-7 apart, so rounding
            // costs at most 0.0039.
            EXPECT_NEAR(float(y[3 * i]), 0.5 * sum + 2 * float(before[3 * i]), 4e-3);
        }
        const Y none = narrow<Y>(0);
        // With both factors 0, y must be set without being read, or the NaN would remain.
        for (Y& e : y) e = narrow<Y>(NAN);
        gemv(trans, &m, &n, &none, a.data(), &m, x.data(), &incx, &none, y.data(), &incy);
        EXPECT_EQ(float(y[3]), 0);
    }
}

TEST(NarrowGemv, BothFormats) {
    check_narrow_gemv<bfloat16, float>("orx_blas_avx512_xgemv_bf16bf16f32");
    check_narrow_gemv<half, half>("orx_blas_avx512_xhgemv");
}

TEST(PackedOperands, LayoutAndSizes) {
    auto pack = layer_function<void(const char*, const char*, const int*, const int*, const int*, const half*,
                                    const uint16_t*, const int*, uint16_t*, const int*)>("orx_blas_avx512_xhgemm_pack");
    const int m = 2, n = 3, k = 4, ldp = 5;
    const half one = nearest_half(1), two = nearest_half(2);
    uint16_t from[12], to[20];
    for (int i = 0; i < 12; ++i) from[i] = nearest_half(30000 + 1000 * i).bits;
    std::fill_n(to, 20, 7);
    pack("a", "n", &m, &n, &k, &one, from, &m, to, &ldp);
    // Packing keeps the columns but makes ldp their step: row 1 of column 3 moves from index 7 to
    // index 16.
    EXPECT_EQ(to[1 + 3 * ldp], from[1 + 3 * m]);
    EXPECT_EQ(to[2], 7);
    // B is transposed and multiplied by alpha on the way. Row 3 of column 2 comes from from[11],
    // about 41000, and doubling it passes the largest finite half, so infinity is stored.
    pack("B", "T", &m, &n, &k, &two, from, &n, to, &ldp);
    EXPECT_EQ(to[3 + 2 * ldp], 0x7c00);
    EXPECT_EQ(to[0], nearest_half(60000).bits);

    using Size = int(const char*, const int*, const int*, const int*);
    const int large = 1025;
    auto size = layer_function<Size>("orx_blas_avx512_hgemm_pack_get_size");
    EXPECT_EQ(size("A", &m, &n, &large), 2560 * 2304 + 12416);
    EXPECT_EQ(layer_function<Size>("orx_blas_avx512_gemm_s8u8s32_pack_get_size")("B", &large, &n, &m),
              2560 * 2560 + 12416);
}

}  // namespace
}  // namespace orx
