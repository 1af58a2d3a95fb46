// Extended-precision products against sums in quadruple precision.
#include <array>
#include <string>

#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/blas_vector.hpp"

namespace orx {
namespace {

using Quad = __float128;
Quad size_of(Quad a) { return a < 0 ? -a : a; }

enum { no_trans = 111, trans, conj_trans, upper = 121, lower, single = 211, in_double, indigenous, extra };

// Everything that the entry points of a family take; each takes its own part of it.
template <class T> struct Call {
    int option = no_trans, m = 1, n = 1, kl = 0, ku = 0;
    T alpha = 1;
    const T* a = nullptr;
    int lda = 1;
    const T *x = nullptr, *tail = nullptr;
    int incx = 1;
    T beta = 0;
    T* y = nullptr;
    int incy = 1, prec = extra;
};

// product is "gemv", "hemv2" and so on.
template <class T> void run(const std::string& product, Call<T> c) {
    auto symbol = [&] {
        std::string name = "orx_xblas_avx512_blas_?" + product + "_x";
        return layer_function<void(), T>(name);
    }();
    auto with_vectors = [&](auto... shape) {
        if (product.back() == '2')
            reinterpret_cast<void (*)(decltype(shape)..., const T*, const T*, const int*, const T*, const T*,
                                      const int*, const T*, T*, const int*, const int*)>(symbol)(
                shape..., &c.alpha, c.a, &c.lda, c.x, c.tail, &c.incx, &c.beta, c.y, &c.incy, &c.prec);
        else
            reinterpret_cast<void (*)(decltype(shape)..., const T*, const T*, const int*, const T*, const int*,
                                      const T*, T*, const int*, const int*)>(symbol)(
                shape..., &c.alpha, c.a, &c.lda, c.x, &c.incx, &c.beta, c.y, &c.incy, &c.prec);
    };
    if (product.substr(0, 4) == "gemv") with_vectors(&c.option, &c.m, &c.n);
    else if (product.substr(0, 4) == "gbmv") with_vectors(&c.option, &c.m, &c.n, &c.kl, &c.ku);
    else with_vectors(&c.option, &c.n);
}

// A matrix with NaN wherever a family must not read, and the elements that it stands for.
template <class T> struct Stored {
    Fenced<T> array;
    int lda;
    std::vector<T> dense;  // column by column, as op(A)
    int rows, columns;
};

template <class T> Stored<T> store(const std::string& family, const Call<T>& c, Random& random) {
    bool symmetric = family == "symv" || family == "hemv", banded = family == "gbmv", hermitian = family == "hemv";
    int m = symmetric ? c.n : c.m, n = c.n;
    int lda = banded ? c.kl + c.ku + 2 : m + 1;
    Fenced<T> array(lda * (n - 1) + (banded ? c.kl + c.ku + 1 : m));
    std::fill(array.begin(), array.end(), nan_of<T>());
    std::vector<T> a(m * n);
    for (int j = 0; j < n; ++j)
        for (int i = 0; i < m; ++i) {
            if (banded && (i > j + c.kl || j > i + c.ku)) continue;
            if (symmetric && (c.option == upper ? i > j : i < j)) continue;
            T element = random.number<T>();
            array[banded ? c.ku + i - j + j * lda : i + j * lda] = element;
            if constexpr (is_complex<T>)
                if (hermitian && i == j) {
                    array[i + j * lda] = {element.real(), nan_of<real_of<T>>()};
                    element = element.real();
                }
            a[i + j * m] = element;
            if (symmetric) a[j + i * m] = hermitian && i != j ? conj(element) : element;
        }
    if (symmetric || c.option == no_trans) return {array, lda, a, m, n};
    std::vector<T> op(m * n);
    for (int j = 0; j < n; ++j)
        for (int i = 0; i < m; ++i) op[j + i * n] = c.option == conj_trans ? conj(a[i + j * m]) : a[i + j * m];
    return {array, lda, op, n, m};
}

template <class T> struct Extended : testing::Test {};
TYPED_TEST_SUITE(Extended, AllTypes);

// Adds u v to a sum of its parts, in quadruple precision.
template <class T> void add(Quad (&sum)[2], Quad& size, T u, T v) {
    std::complex<real_of<T>> a = u, b = v;
    Quad ar = a.real(), ai = a.imag(), br = b.real(), bi = b.imag();
    sum[0] += ar * br - ai * bi;
    sum[1] += ar * bi + ai * br;
    size += (size_of(ar) + size_of(ai)) * (size_of(br) + size_of(bi));
}

// Calls one product with several scalars and compares every element with the exact one.
template <class T> void compare(const std::string& family, bool two, Call<T> c, Random& random) {
    using R = real_of<T>;
    auto a = store(family, c, random);
    BlasVector<T> x(random.numbers<T>(a.columns), c.incx), tail = x;
    for (int j = 0; j < a.columns; ++j) tail[j] = random.number<T>() * R(1e-6);
    c.a = a.array.data(), c.lda = a.lda, c.x = x.data(), c.tail = tail.data();
    for (auto [alpha, beta] : {std::pair(0, 0), {0, 3}, {1, 0}, {1, 3}, {5, 0}, {5, 3}, {5, 1}}) {
        auto before = random.numbers<T>(a.rows);
        if (beta == 0) std::fill(before.begin(), before.end(), nan_of<T>());
        BlasVector<T> y(before, c.incy);
        c.alpha = R(alpha), c.beta = R(beta), c.y = y.data();
        run(family + (two ? "2" : ""), c);
        for (int i = 0; i < a.rows; ++i) {
            Quad sum[2] = {}, size = 0;
            for (int j = 0; j < a.columns; ++j) {
                add(sum, size, a.dense[i + j * a.rows], x[j]);
                if (two) add(sum, size, a.dense[i + j * a.rows], tail[j]);
            }
            size *= alpha;
            for (Quad& part : sum) part *= alpha;
            if (beta) add(sum, size, T(R(beta)), before[i]);
            // The rounding of the result is all that may go wrong beside those of the inner precision.
            const Quad last = std::numeric_limits<R>::epsilon();
            const Quad inner = c.prec == extra    ? Quad(0x1p-100)
                               : c.prec == single ? last
                                                  : Quad(std::numeric_limits<double>::epsilon());
            for (int part = 0; part < (is_complex<T> ? 2 : 1); ++part) {
                Quad result = part ? std::imag(y[i]) : std::real(y[i]);
                ASSERT_TRUE(size_of(result - sum[part]) <= last / 2 * size_of(result) + inner * 40 * size)
                    << "row " << i << " alpha " << alpha << " beta " << beta;
            }
        }
        ASSERT_TRUE(y.gaps_survive());
    }
}

TYPED_TEST(Extended, EveryProductInEveryPrecision) {
    using T = TypeParam;
    Random random;
    Call<T> c;
    for (std::string family : {"gemv", "gbmv", "symv", "hemv"})
        for (int option : {0, 1, 2})
            for (auto [m, n, kl, ku] : {std::array{1, 1, 0, 0}, {5, 3, 1, 2}, {19, 6, 3, 5}, {4, 17, 2, 0}})
                for (auto [incx, incy] : {std::pair(1, 1), {-2, 3}})
                    for (int prec : {single, in_double, indigenous, extra})
                        for (bool two : {false, true}) {
                            bool symmetric = family == "symv" || family == "hemv";
                            if ((family == "hemv" && !is_complex<T>) || (symmetric && option == 2)) continue;
                            c.option = symmetric ? upper + option : no_trans + option;
                            c.m = m, c.n = n, c.kl = kl, c.ku = ku, c.incx = incx, c.incy = incy, c.prec = prec;
                            SCOPED_TRACE(testing::Message()
                                         << family << (two ? "2" : "") << " m " << m << " n " << n << " option "
                                         << c.option << " prec " << prec << " incx " << incx);
                            compare(family, two, c, random);
                        }
}

TYPED_TEST(Extended, KeepsWhatCancels) {
    using T = TypeParam;
    const real_of<T> tiny = real_of<T>(1e-20);
    const T a[] = {1, tiny, -1}, x[] = {1, 1, 1}, minus[] = {-1, 0, 0};
    T y = nan_of<T>();
    Call<T> c;
    c.n = 3, c.a = a, c.x = x, c.y = &y;
    run("gemv", c);
    EXPECT_EQ(y, T(tiny));
    c.prec = in_double;
    run("gemv", c);
    EXPECT_EQ(y, T(0));
    c.prec = extra, c.n = 2, c.tail = minus;  // (1, tiny) (1, 1) and (1, tiny) (-1, 0)
    run("gemv2", c);
    EXPECT_EQ(y, T(tiny));
}

TYPED_TEST(Extended, WhoReadsTheMatrixWhenAlphaIsZero) {
    using T = TypeParam;
    const T a[] = {nan_of<T>()}, x[] = {1};
    for (int prec : {single, in_double, extra})
        for (std::string product : {"gemv", "gemv2", "gbmv", "gbmv2", "symv", "symv2"}) {
            T y = 3;
            Call<T> c;
            c.a = a, c.x = c.tail = x, c.y = &y, c.prec = prec, c.alpha = 0;
            c.option = product[0] == 's' ? +upper : +no_trans;
            c.beta = 1;
            run(product, c);
            EXPECT_EQ(y, T(3)) << product;
            c.beta = 2;
            run(product, c);
            bool reads = product != "gemv" && product != "gemv2" && product != "symv";
            EXPECT_EQ(y == T(6), !reads) << product;
        }
}

std::string reports;
void note(const char* routine, int position) { reports += std::string(routine) + " " + std::to_string(position) + ";"; }

TEST(ExtendedProducts, ReportTheFirstWrongArgumentAndLeavesY) {
    using T = std::complex<double>;
    struct Case {
        const char* product;
        void (*spoil)(Call<T>&);
        const char* report;
    };
    const T a[4] = {1, 1, 1, 1}, x[4] = {1, 1, 1, 1};
    for (auto [product, spoil, report] : std::initializer_list<Case>{
             {"gemv", [](Call<T>& c) { c.m = -1; }, "BLAS_zgemv_x 3;"},
             {"gemv", [](Call<T>& c) { c.n = 0; }, "BLAS_zgemv_x 4;"},
             {"gemv", [](Call<T>& c) { c.lda = 1, c.incx = 0; }, "BLAS_zgemv_x 9;"},
             {"gemv", [](Call<T>& c) { c.lda = 1; }, "BLAS_zgemv_x 7;"},
             {"gemv2", [](Call<T>& c) { c.incy = 0; }, "BLAS_zgemv2_x 13;"},
             {"gemv", [](Call<T>& c) { c.m = -1, c.prec = 215; }, ""},
             {"gbmv", [](Call<T>& c) { c.option = 114; }, "BLAS_zgbmv_x 2;"},
             {"gbmv", [](Call<T>& c) { c.kl = 2; }, "BLAS_zgbmv_x 5;"},
             {"gbmv", [](Call<T>& c) { c.ku = -1; }, "BLAS_zgbmv_x 6;"},
             {"gbmv", [](Call<T>& c) { c.kl = c.ku = 1; }, "BLAS_zgbmv_x 9;"},
             {"gbmv2", [](Call<T>& c) { c.incx = 0; }, "BLAS_zgbmv2_x 12;"},
             {"symv", [](Call<T>& c) { c.lda = 1; }, "BLAS_zsymv_x 6;"},
             {"symv2", [](Call<T>& c) { c.incx = 0; }, "BLAS_zsymv2_x 9;"},
             {"symv", [](Call<T>& c) { c.n = 0, c.incx = 0; }, ""},
             {"hemv", [](Call<T>& c) { c.option = 7; }, "BLAS_zhemv 2;"},
             {"hemv", [](Call<T>& c) { c.prec = 215, c.n = 0; }, "BLAS_zhemv 12;"},
             {"hemv2", [](Call<T>& c) { c.prec = 215; }, ""},
             {"hemv2", [](Call<T>& c) { c.incy = 0; }, "BLAS_zhemv2_x 12;"},
         }) {
        T y[2] = {5, 5};
        Call<T> c;
        c.m = c.n = c.lda = 2, c.a = a, c.x = c.tail = x, c.y = y;
        c.option = product[0] == 'g' ? +no_trans : +upper;
        spoil(c);
        reports.clear();
        orx_core_listen(note);
        run(product, c);
        orx_core_listen(nullptr);
        EXPECT_EQ(reports, report) << product;
        EXPECT_TRUE(y[0] == T(5) && y[1] == T(5)) << product;
    }
}

}  // namespace
}  // namespace orx
