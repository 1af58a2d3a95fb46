// All operations with a matrix and vectors against one oracle: the matrix written out in long double. Whatever a kernel
// must not read is NaN: the other triangle, the corners of a band, a unit diagonal, a result that beta = 0 replaces.
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/blas_vector.hpp"

namespace orx {
namespace {

enum class Storage { dense, band, packed };

// An m by n matrix with so many diagonals below and above the main one, which may exclude the main one itself; the
// array has room for what the storage asks for, and all of it that is no element is NaN.
template <class T> class TestMatrix {
  public:
    struct Shape {
        Storage storage;
        int m, n, below, above;
        bool upper = true;  // which triangle is packed
    };

    TestMatrix(Shape shape, Random& random)
        : shape_(shape),
          lda_(shape.storage == Storage::band ? room_below() + room_above() + 2 : shape.m + 3),
          array_(shape.storage == Storage::packed ? shape.n * (shape.n + 1) / 2 : lda_ * shape.n) {
        std::fill(array_.begin(), array_.end(), nan_of<T>());
        for (int j = 0; j < shape.n; ++j)
            for (int i = 0; i < shape.m; ++i)
                if (has(i, j)) at(i, j) = random.number<T>();
    }

    bool has(int i, int j) const { return j - shape_.above <= i && i <= j + shape_.below; }
    T& at(int i, int j) { return array_[place(i, j)]; }
    const T& at(int i, int j) const { return array_[place(i, j)]; }
    const T* data() const { return array_.data(); }
    T* data() { return array_.data(); }
    const int* lda() const { return &lda_; }
    const Shape& shape() const { return shape_; }

  private:
    int room_below() const { return std::max(shape_.below, 0); }
    int room_above() const { return std::max(shape_.above, 0); }
    size_t place(int i, int j) const {
        if (shape_.storage == Storage::dense) return i + size_t(j) * lda_;
        if (shape_.storage == Storage::band) return room_above() + i - j + size_t(j) * lda_;
        return shape_.upper ? i + j * (j + 1) / 2 : i + j * (2 * shape_.n - j - 1) / 2;
    }

    Shape shape_;
    int lda_;
    Fenced<T> array_;
};

template <class T> struct Scalars { T alpha, beta; };
template <class T> Scalars<T> any_scalars(Random& random) {
    const T values[] = {T(0), T(1), random.number<T>()};
    return {values[random.whole(0, 2)], values[random.whole(0, 2)]};
}
int any_increment(Random& random) { return std::array{1, 1, 2, -1, -3}[random.whole(0, 4)]; }

// Whether y is alpha A x + beta y0 up to rounding, where element(i, j) gives A.
template <class T, class Element> void expect_product(const BlasVector<T>& y, T alpha, int columns, Element element,
                                                      const BlasVector<T>& x, T beta, const std::vector<T>& y0) {
    EXPECT_TRUE(y.gaps_survive());
    for (int i = 0; i < y.size(); ++i) {
        Exact<T> sum = is_zero(beta) ? Exact<T>(0) : exact(beta) * exact(y0[i]);
        long double size = std::abs(sum);
        for (int j = 0; j < columns && !is_zero(alpha); ++j) {
            Exact<T> term = exact(alpha) * element(i, j) * exact(x[j]);
            sum += term;
            size += std::abs(term);
        }
        ASSERT_LE(roundings(y[i], sum, size), columns + 5) << "element " << i;
    }
}

// The element of op(A), zero where the matrix has none.
template <class T> auto element_of(const TestMatrix<T>& a, char trans) {
    return [&a, trans](int i, int j) {
        if (trans != 'N') std::swap(i, j);
        auto value = a.has(i, j) ? exact(a.at(i, j)) : Exact<T>(0);
        return trans == 'C' ? Exact<T>(conj(value)) : value;
    };
}
// What a letter means: the last letters of each row are odd ones.
const std::pair<char, char> trans_letters[] = {{'N', 'N'}, {'n', 'N'}, {'T', 'T'}, {'t', 'T'}, {'C', 'C'}, {'x', 'C'}};

constexpr int sizes[] = {0, 1, 3, 4, 5, 8, 17, 70};

template <class T> struct Level2 : testing::Test {};
TYPED_TEST_SUITE(Level2, AllTypes);

TYPED_TEST(Level2, GeneralProducts) {
    using T = TypeParam;
    auto gemv = layer_function<void(const char*, const int*, const int*, const T*, const T*, const int*, const T*,
                                    const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_x?gemv");
    auto gbmv = layer_function<void(const char*, const int*, const int*, const int*, const int*, const T*, const T*,
                                    const int*, const T*, const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_?gbmv");
    Random random;
    for (int m : sizes)
        for (int n : sizes)
            for (auto [letter, trans] : trans_letters)
                for (bool band : {false, true}) {
                    int below = band ? random.whole(0, 5) : m, above = band ? random.whole(0, 5) : n;
                    TestMatrix<T> a({band ? Storage::band : Storage::dense, m, n, below, above}, random);
                    auto [alpha, beta] = any_scalars<T>(random);
                    int lenx = trans == 'N' ? n : m, leny = trans == 'N' ? m : n;
                    BlasVector<T> x(random.numbers<T>(lenx), any_increment(random));
                    auto y0 = is_zero(beta) ? std::vector<T>(leny, nan_of<T>()) : random.numbers<T>(leny);
                    BlasVector<T> y(y0, any_increment(random));
                    SCOPED_TRACE(testing::Message()
                                 << letter << " m " << m << " n " << n << " band " << band << " kl " << below << " ku "
                                 << above << " alpha " << alpha << " beta " << beta << " incx " << *x.increment()
                                 << " incy " << *y.increment());
                    if (band)
                        gbmv(&letter, &m, &n, &below, &above, &alpha, a.data(), a.lda(), x.data(), x.increment(), &beta,
                             y.data(), y.increment());
                    else
                        gemv(&letter, &m, &n, &alpha, a.data(), a.lda(), x.data(), x.increment(), &beta, y.data(),
                             y.increment());
                    if (m == 0 || n == 0) {
                        for (int i = 0; i < leny; ++i) EXPECT_TRUE(same_bits(y[i], y0[i]));
                    } else expect_product(y, alpha, lenx, element_of(a, trans), x, beta, y0);
                    if (this->HasFatalFailure()) return;
                }
}

TYPED_TEST(Level2, BothProductsAtOnce) {
    using T = TypeParam;
    auto gem2v = layer_function<void(const int*, const int*, const T*, const T*, const int*, const T*, const int*,
                                     const T*, const int*, const T*, T*, const int*, T*, const int*),
                                T>(is_complex<T> ? "orx_blas_avx512_?gem2vc" : "orx_blas_avx512_?gem2vu");
    Random random;
    for (int m : sizes)
        for (int n : sizes) {
            TestMatrix<T> a({Storage::dense, m, n, m, n}, random);
            auto [alpha, beta] = any_scalars<T>(random);
            BlasVector<T> x1(random.numbers<T>(n), any_increment(random)), x2(random.numbers<T>(m), 1);
            auto before1 = random.numbers<T>(m), before2 = random.numbers<T>(n);
            BlasVector<T> y1(before1, any_increment(random)), y2(before2, any_increment(random));
            SCOPED_TRACE(testing::Message() << "m " << m << " n " << n << " alpha " << alpha << " beta " << beta);
            gem2v(&m, &n, &alpha, a.data(), a.lda(), x1.data(), x1.increment(), x2.data(), x2.increment(), &beta,
                  y1.data(), y1.increment(), y2.data(), y2.increment());
            if (m == 0 || n == 0) continue;
            expect_product(y1, alpha, n, element_of(a, 'N'), x1, beta, before1);
            expect_product(y2, alpha, m, element_of(a, 'C'), x2, beta, before2);
        }
}

template <class R> struct RealMatrix : testing::Test {};
TYPED_TEST_SUITE(RealMatrix, AllReals);

TYPED_TEST(RealMatrix, TimesComplexVector) {
    using R = TypeParam;
    using T = std::complex<R>;
    auto gemv = layer_function<void(const char*, const int*, const int*, const T*, const R*, const int*, const T*,
                                    const int*, const T*, T*, const int*)>(sizeof(R) == 4 ? "orx_blas_avx512_scgemv"
                                                                                          : "orx_blas_avx512_dzgemv");
    Random random;
    for (int m : sizes)
        for (int n : sizes)
            for (auto [letter, trans] : trans_letters) {
                TestMatrix<R> a({Storage::dense, m, n, m, n}, random);
                auto [alpha, beta] = any_scalars<T>(random);
                int lenx = trans == 'N' ? n : m, leny = trans == 'N' ? m : n;
                BlasVector<T> x(random.numbers<T>(lenx), any_increment(random));
                auto before = random.numbers<T>(leny);
                BlasVector<T> y(before, any_increment(random));
                SCOPED_TRACE(testing::Message() << letter << " m " << m << " n " << n << " alpha " << alpha);
                gemv(&letter, &m, &n, &alpha, a.data(), a.lda(), x.data(), x.increment(), &beta, y.data(),
                     y.increment());
                auto element = [&, plain = trans == 'N'](int i, int j) {
                    return Exact<T>(exact(plain ? a.at(i, j) : a.at(j, i)));
                };
                if (m && n) expect_product(y, alpha, lenx, element, x, beta, before);
            }
}

}  // namespace
}  // namespace orx
