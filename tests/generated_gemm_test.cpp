/*
 * Calls the entry points for generated GEMM kernels with a generator under the test's control. Its
 * kernel only adds one to C, so the result tells which road was taken: 10 becomes 11 through the
 * kernel, and the true product otherwise. A counter tells how often the generator was asked. The
 * fixture installs the generator before each test and removes it afterwards, but cached kernels
 * outlive the test. Tests that count or compare such results therefore use problems of their own,
 * and the one that fills the cache has to run last.
 */
#include "blas/gemm/generated.hpp"
#include "core/layer.hpp"
#include "tests/numbers.hpp"
#include "tests/reports.hpp"

namespace orx {
namespace {

template <class T> using Gemm = void(const char*, const char*, const int*, const int*, const int*, const T*, const T*,
                                     const int*, const T*, const int*, const T*, T*, const int*);

// The core's generator makes this kernel, which counts its runs in place of multiplying.
int generated;
// When false, the generator still counts the request but answers null.
bool generator_works;

// Reached through plain GEMM calls, which have no handle to pass, hence the check for null.
template <class T> void counting_kernel(const jit_gemm_handle<T>* handle, const T*, const T*, T* c) {
    EXPECT_EQ(handle, nullptr);
    *c += T(1);
}

template <class T> class GeneratedGemm : public testing::Test {
  protected:
    void SetUp() override {
        generated = 0;
        generator_works = true;
        // The callback is a plain function pointer, so the lambda can capture nothing and its
        // state lives in globals.
        orx_core_generate_kernels([](const void*) {
            ++generated;
            return generator_works ? reinterpret_cast<void*>(counting_kernel<T>) : nullptr;
        });
    }
    void TearDown() override { orx_core_generate_kernels(nullptr); }

    // 1 x 1 matrices of depth k; answers what became of c = 10.
    T run(char trans, int k, T alpha, T beta, int lda = 9) {
        // All of a is 2 and all of b is 3, so the plain product gives 6 * k * alpha + 10 * beta.
        // That holds for any lda, which tests vary just to pose another problem.
        std::vector<T> a(100, T(2)), b(100, T(3));
        T c = 10;
        int one = 1, ld = 9;
        layer_function<Gemm<T>, T>("orx_blas_avx512_orx_?gemm_jit")(&trans, "N", &one, &one, &k, &alpha, a.data(), &lda,
                                                                    b.data(), &ld, &beta, &c, &one);
        return c;
    }
};
TYPED_TEST_SUITE(GeneratedGemm, AllTypes);

constexpr int made_for_it = 11;  // what the counting kernel makes of 10

TYPED_TEST(GeneratedGemm, OneKernelForEachProblem) {
    using T = TypeParam;
    for (int again = 0; again < 3; ++again) {
        EXPECT_EQ(this->run('T', 1, T(2), T(0)), T(made_for_it));
        // A small letter and a minus zero pose the same problem, so six calls need one kernel.
        EXPECT_EQ(this->run('t', 1, T(2), T(-0.0)), T(made_for_it));
    }
    EXPECT_EQ(generated, 1);
    // Each call differs from the first problem in one thing: the letter, alpha, beta or lda. Four
    // more kernels make five.
    this->run('N', 1, T(2), T(0));
    this->run('T', 1, T(3), T(0));
    this->run('T', 1, T(2), T(1));
    this->run('T', 1, T(2), T(0), 8);
    EXPECT_EQ(generated, 5);
}

TYPED_TEST(GeneratedGemm, PlainGemmWithoutKernelOrMemory) {
    using T = TypeParam;
    generator_works = false;
    // 6 * 2 * 1 + 10 * 1 = 22. A failed generation is not remembered, so the second call asks
    // again.
    EXPECT_EQ(this->run('T', 2, T(1), T(1)), T(22));
    EXPECT_EQ(this->run('T', 2, T(1), T(1)), T(22));
    EXPECT_EQ(generated, 2);

    generator_works = true;
    Reports reports;
    int held = orx_core_live_blocks();
    orx_core_refuse_memory(1, 1);
    EXPECT_EQ(this->run('T', 2, T(1), T(1)), T(22));
    // The refused call must not leave a block behind.
    EXPECT_EQ(orx_core_live_blocks(), held);
    ASSERT_EQ(reports.all().size(), 1u);
    // The first letter names the precision and is cut off, so one text serves all four types.
    EXPECT_EQ(reports.all()[0].substr(1), "GEMM");
    // The refusal leaves no trace either: the same problem now gets its kernel.
    EXPECT_EQ(this->run('T', 2, T(1), T(1)), T(made_for_it));
}

TYPED_TEST(GeneratedGemm, NanScalarsStayOutOfTheCache) {
    using T = TypeParam;
    // A NaN equals nothing, itself included, so a kernel stored under it could not be found again
    // by comparison.
    T result = this->run('T', 1, nan_of<T>(), T(0));
    EXPECT_NE(result, result);
    EXPECT_EQ(generated, 0);
}

template <class T> using Create = int(jit_gemm_handle<T>**, const char*, const char*, const int*, const int*,
                                      const int*, const T*, const int*, const int*, const T*, const int*);

TYPED_TEST(GeneratedGemm, HandlesKnowTheirLayout) {
    using T = TypeParam;
    generator_works = false;
    auto create = layer_function<Create<T>, T>("orx_blas_avx512_orx_jit_create_?gemm");
    auto kernel_of =
        layer_function<jit_gemm_kernel<T>*(const jit_gemm_handle<T>*), T>("orx_blas_avx512_orx_jit_get_?gemm_ptr");
    auto destroy = layer_function<int(jit_gemm_handle<T>*)>("orx_blas_avx512_orx_jit_destroy");
    // Six different sizes, so that any two that change places are noticed.
    const int m = 2, n = 3, k = 4, lda = 5, ldb = 6, ldc = 7;
    T alpha = 2, beta = 3;
    struct {
        char letter, layout, transa;
    } cases[] = {{'O', 'R', 'N'}, {'U', 'R', 'T'}, {'V', 'R', 'C'}, {'N', 'C', 'N'}, {'o', 'C', 'o'}};
    // By rows, C = A * B is computed as its transpose by columns, so A and B change places: m
    // holds 3, lda holds 6, and the letter of A stands in transb. 'O', 'U' and 'V' ask for rows
    // and stand for 'N', 'T' and 'C'. A small 'o' does not; it is kept as it is.
    for (auto [letter, layout, transa] : cases) {
        jit_gemm_handle<T>* handle;
        EXPECT_EQ(create(&handle, &letter, "T", &m, &n, &k, &alpha, &lda, &ldb, &beta, &ldc), 1);
        EXPECT_EQ(handle->layout, layout);
        EXPECT_EQ(layout == 'R' ? handle->transb : handle->transa, transa);
        EXPECT_EQ(handle->m, layout == 'R' ? n : m);
        EXPECT_EQ(handle->lda, layout == 'R' ? ldb : lda);
        EXPECT_EQ(destroy(handle), 0);
    }
    EXPECT_EQ(kernel_of(nullptr), nullptr);
    EXPECT_EQ(destroy(nullptr), 0);
    // This handle lies on the stack; destroy must look at its kind and refuse it before freeing
    // anything.
    jit_gemm_handle<T> foreign{};
    foreign.kind = 205;
    EXPECT_EQ(destroy(&foreign), 2);
}

// Without a generated kernel the handle's own computes the product, for matrices by rows too.
TYPED_TEST(GeneratedGemm, FallbackMultipliesInBothLayouts) {
    using T = TypeParam;
    generator_works = false;
    auto create = layer_function<Create<T>, T>("orx_blas_avx512_orx_jit_create_?gemm");
    auto destroy = layer_function<int(jit_gemm_handle<T>*)>("orx_blas_avx512_orx_jit_destroy");
    const int two = 2, three = 3, one = 1;
    T a[] = {1, 2, 3, 4, 5, 6}, b[] = {1, 10, 100}, alpha = 1, beta = 0;
    T by_rows[2], by_columns[2];
    jit_gemm_handle<T>* handle;
    // By rows A is {1, 2, 3}, {4, 5, 6}, giving 1 + 20 + 300 = 321 and 654. By columns the same
    // numbers are {1, 3, 5}, {2, 4, 6}, giving 531 and 642. Beta is zero, so the results may start
    // uninitialised.
    create(&handle, "O", "N", &two, &one, &three, &alpha, &three, &one, &beta, &one);
    handle->kernel(handle, a, b, by_rows);
    destroy(handle);
    create(&handle, "N", "N", &two, &one, &three, &alpha, &two, &three, &beta, &two);
    handle->kernel(handle, a, b, by_columns);
    destroy(handle);
    EXPECT_EQ(by_rows[0], T(321));
    EXPECT_EQ(by_rows[1], T(654));
    EXPECT_EQ(by_columns[0], T(531));
    EXPECT_EQ(by_columns[1], T(642));
}

// The cache never gives a kernel back, so this comes last.
using FullCache = GeneratedGemm<double>;
TEST_F(FullCache, SendsNewProblemsToThePlainGemm) {
    // The total includes kernels from earlier tests, so the loop runs until the count is reached
    // instead of a fixed number of times.
    for (int m = 1; orx__blas_get_total_jits() < 4096; ++m) run('T', 1, m, 7);
    generated = 0;
    // 6 * 2 + 10 * 100 = 1012: a full cache means the plain product, without even asking the
    // generator. Problems already stored keep their kernels.
    EXPECT_EQ(run('T', 1, 2, 100), 1012);
    EXPECT_EQ(generated, 0);
    EXPECT_EQ(run('T', 1, 1, 7), made_for_it);
}

}  // namespace
}  // namespace orx
