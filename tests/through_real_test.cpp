// Complex products that run on real ones.
#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"
#include "tests/reports.hpp"

namespace orx {
namespace {

template <class A, class T> using Gemm = void(const char*, const char*, const int*, const int*, const int*, const T*,
                                              const A*, const int*, const T*, const int*, const T*, T*, const int*);

template <class A, class T> void check(Gemm<A, T>* gemm, const char* reported) {
    Random random;
    for (auto [m, n, k] :
         {std::tuple(1, 2, 3), {8, 9, 9}, {9, 9, 9}, {20, 33, 41}, {500, 9, 12}, {9, 500, 10}, {10, 9, 500}})
        for (const char* letters : {"NN", "Tc", "CT", "nC"})
            for (T beta : {T(0), T(1), random.number<T>()})
                for (bool refused : {false, true}) {
                    SCOPED_TRACE(testing::Message() << m << ' ' << n << ' ' << k << ' ' << letters << beta << refused);
                    bool plain_a = option_is(letters, 'N'), plain_b = option_is(letters + 1, 'N');
                    int lda = plain_a ? m : k, ldb = plain_b ? k : n, ldc = m + 1;
                    Fenced<A> a(random.numbers<A>(m * k));
                    Fenced<T> b(random.numbers<T>(k * n)), c(random.numbers<T>(ldc * n)), before = c;
                    if (is_zero(beta)) std::fill(c.begin(), c.end(), nan_of<T>());
                    T alpha = random.number<T>();
                    Reports reports;
                    int held = orx_core_live_blocks();
                    if (refused) orx_core_refuse_memory(1, 1000);
                    gemm(letters, letters + 1, &m, &n, &k, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c.data(),
                         &ldc);
                    orx_core_refuse_memory(0, 0);
                    EXPECT_EQ(orx_core_live_blocks(), held);
                    if (refused && reported && m == 20) EXPECT_EQ(reports.all().at(0), reported);
                    auto op = [](char letter, auto e) { return exact(option_is(&letter, 'C') ? conj(e) : e); };
                    for (int j = 0; j < n; j += 1 + n / 40)
                        for (int i = 0; i < m; i += 1 + m / 40) {
                            Exact<T> sum = 0;
                            long double size = 0;
                            for (int l = 0; l < k; ++l) {
                                Exact<T> term = op(letters[0], a[plain_a ? i + l * lda : l + i * lda]) *
                                                op(letters[1], b[plain_b ? l + j * ldb : j + l * ldb]);
                                sum += term, size += std::abs(term);
                            }
                            Exact<T> old = is_zero(beta) ? 0 : exact(beta) * exact(before[i + j * ldc]);
                            ASSERT_LE(roundings(c[i + j * ldc], exact(alpha) * sum + old, 2 * size + std::abs(old)),
                                      k + 6);
                        }
                }
}

template <class T> struct ThroughReal : testing::Test {};
TYPED_TEST_SUITE(ThroughReal, AllComplex);

TYPED_TEST(ThroughReal, ThreeRealProducts) {
    using T = TypeParam;
    check(layer_function<Gemm<T, T>, T>("orx_blas_avx512_x?gemm3m"), sizeof(T) == 8 ? "CGEMM3M" : "ZGEMM3M");
}

TYPED_TEST(ThroughReal, RealMatrixTimesComplex) {
    using T = TypeParam;
    using R = real_of<T>;
    check(layer_function<Gemm<R, T>>(sizeof(T) == 8 ? "orx_blas_avx512_xscgemm" : "orx_blas_avx512_xdzgemm"), nullptr);
}

// Without a product, C is only scaled: by one too in the first, not in the second.
TYPED_TEST(ThroughReal, NothingToMultiply) {
    using T = TypeParam;
    using R = real_of<T>;
    auto gemm3m = layer_function<Gemm<T, T>, T>("orx_blas_avx512_x?gemm3m");
    auto gemm = layer_function<Gemm<R, T>>(sizeof(T) == 8 ? "orx_blas_avx512_xscgemm" : "orx_blas_avx512_xdzgemm");
    const int one = 1, none = 0;
    const T zero = 0, unit = 1, two = 2;
    T c = R(INFINITY);
    gemm("N", "N", &one, &one, &none, &unit, nullptr, &one, nullptr, &one, &unit, &c, &one);
    EXPECT_EQ(c.imag(), 0);
    gemm3m("N", "N", &one, &one, &one, &zero, nullptr, &one, nullptr, &one, &unit, &c, &one);
    EXPECT_NE(c.imag(), c.imag());
    gemm3m("N", "N", &one, &one, &one, &zero, nullptr, &one, nullptr, &one, &zero, &c, &one);
    EXPECT_EQ(c, zero);
    c = 3;
    gemm("N", "N", &one, &one, &none, &unit, nullptr, &one, nullptr, &one, &two, &c, &one);
    EXPECT_EQ(c, T(6));
}

TEST(WorkSpace, FourPagesOrNothing) {
    auto get = layer_function<void(void*, void*, void*, void**, void**, void**, void**, void**)>(
        "orx_blas_avx512_dzgemm_getbufs");
    auto release = layer_function<void(void*)>("orx_blas_avx512_dzgemm_freebufs");
    void *block, *part[4];
    int held = orx_core_live_blocks();
    get(nullptr, nullptr, nullptr, &block, &part[0], &part[1], &part[2], &part[3]);
    for (void* p : part) EXPECT_EQ(uintptr_t(p) % 4096, 0u);
    EXPECT_GE(uintptr_t(part[1]) - uintptr_t(part[0]), 20000000u);
    EXPECT_GE(uintptr_t(part[3]) - uintptr_t(part[2]), 5120000u);
    release(block);
    orx_core_refuse_memory(1, 1);
    get(nullptr, nullptr, nullptr, &block, &part[0], &part[1], &part[2], &part[3]);
    EXPECT_EQ(block, nullptr);
    EXPECT_EQ(part[3], nullptr);
    release(block);
    EXPECT_EQ(orx_core_live_blocks(), held);
}

}  // namespace
}  // namespace orx
