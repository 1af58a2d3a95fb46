// All operations with a matrix and vectors against one oracle: the matrix written out in long double. Whatever a kernel
// must not read is NaN: the other triangle, the corners of a band, a unit diagonal, a result that beta = 0 replaces.
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/blas_vector.hpp"

namespace orx {
namespace {

// The enumerators index storage_names through int(storage), so both lists must keep the same
// order.
enum class Storage { dense, band, packed };

// An m by n matrix with so many diagonals below and above the main one, which may exclude the main one itself; the
// array has room for what the storage asks for, and all of it that is no element is NaN.
template <class T> class TestMatrix {
  public:
    // below and above count the diagonals on either side of the main one, and -1 on one side takes
    // the main one out as well. With below = -1 and above = 2, column 5 holds rows 3 and 4 only.
    struct Shape {
        Storage storage;
        int m, n, below, above;
        bool upper = true;  // which triangle is packed
    };

    // The leading dimension is larger than the storage needs, so that every column ends in NaN
    // padding: three rows for dense, one for a band. With 2 diagonals below and 1 above, a band
    // column has 4 places and lda is 5. Packed storage has no padding and its lda is not used to
    // find elements.
    TestMatrix(Shape shape, Random& random)
        : shape_(shape),
          lda_(shape.storage == Storage::band ? room_below() + room_above() + 2 : shape.m + 3),
          array_(shape.storage == Storage::packed ? shape.n * (shape.n + 1) / 2 : lda_ * shape.n) {
        // NaN goes everywhere first, and the loops then overwrite the elements alone. A kernel
        // that reads any other place carries the NaN into its result, where the comparison with
        // the oracle fails.
        std::fill(array_.begin(), array_.end(), nan_of<T>());
        for (int j = 0; j < shape.n; ++j)
            for (int i = 0; i < shape.m; ++i)
                if (has(i, j)) at(i, j) = random.number<T>();
    }

    // Only the diagonals are tested here, not the bounds 0 <= i < m and 0 <= j < n, which the
    // callers keep through their loops.
    bool has(int i, int j) const { return j - shape_.above <= i && i <= j + shape_.below; }
    T& at(int i, int j) { return array_[place(i, j)]; }
    const T& at(int i, int j) const { return array_[place(i, j)]; }
    const T* data() const { return array_.data(); }
    T* data() { return array_.data(); }
    const int* lda() const { return &lda_; }

    // True for what triangle() builds, where one side has 0 or -1 diagonals. A general dense
    // matrix has below = m and above = n, so it counts as a triangle only when it is empty.
    bool is_triangle() const { return shape_.below <= 0 || shape_.above <= 0; }

    // Whether all that is no element is still NaN.
    bool rest_survives() const {
        // Marks the places that belong to elements. The mapping differs for each storage, so going
        // through place() lets one loop serve all three.
        std::vector<bool> used(array_.size());
        for (int j = 0; j < shape_.n; ++j)
            for (int i = 0; i < shape_.m; ++i)
                if (has(i, j)) used[place(i, j)] = true;
        // The comparison is by bits because a NaN is unequal to itself. It finds writes into the
        // padding, the other triangle, the corners of a band and a unit diagonal.
        for (size_t p = 0; p < used.size(); ++p)
            if (!used[p] && !same_bits(array_[p], nan_of<T>())) return false;
        return true;
    }
    const Shape& shape() const { return shape_; }

  private:
    // The clamp to 0 matters for a band with a unit diagonal: below or above is -1 there, yet the
    // array keeps the row of the main diagonal, as BLAS lays it out, and that row stays NaN.
    int room_below() const { return std::max(shape_.below, 0); }
    int room_above() const { return std::max(shape_.above, 0); }
    // Maps an element to its index in the array. It is meaningful only where has(i, j) holds;
    // elsewhere a band or packed index can fall on another element or outside the array.
    size_t place(int i, int j) const {
        if (shape_.storage == Storage::dense) return i + size_t(j) * lda_;
        // The main diagonal lies in row room_above() of the band. With 2 diagonals above, element
        // (3, 4) is in row 2 + 3 - 4 = 1 of column 4.
        if (shape_.storage == Storage::band) return room_above() + i - j + size_t(j) * lda_;
        // Packed columns follow each other without gaps. For n = 4, upper (1, 2) is at 1 + 2 * 3 /
        // 2 = 4, and lower (2, 1) is at 2 + 1 * (8 - 1 - 1) / 2 = 5, after the four elements of
        // column 0 and the diagonal of column 1.
        return shape_.upper ? i + j * (j + 1) / 2 : i + j * (2 * shape_.n - j - 1) / 2;
    }

    // The order of these members matters: lda_ is computed from shape_, and the length of array_
    // from lda_, and members are initialised in the order of declaration.
    Shape shape_;
    int lda_;
    Fenced<T> array_;
};

template <class T> struct Scalars { T alpha, beta; };
// Alpha and beta are drawn independently from zero, one and a random number, so the values that
// BLAS kernels commonly treat apart come up often, also together.
template <class T> Scalars<T> any_scalars(Random& random) {
    const T values[] = {T(0), T(1), random.number<T>()};
    return {values[random.whole(0, 2)], values[random.whole(0, 2)]};
}
// Increment 1 has two chances in five. Zero is left out because then all elements share one place,
// which the element by element comparison cannot describe; IncrementZeroGathersInOneElement covers
// it.
int any_increment(Random& random) { return std::array{1, 1, 2, -1, -3}[random.whole(0, 4)]; }

// Whether y is alpha A x + beta y0 up to rounding, where element(i, j) gives A.
template <class T, class Element> void expect_product(const BlasVector<T>& y, T alpha, int columns, Element element,
                                                      const BlasVector<T>& x, T beta, const std::vector<T>& y0) {
    // The places between the elements of a strided result must be untouched, whatever the elements
    // hold.
    EXPECT_TRUE(y.gaps_survive());
    for (int i = 0; i < y.size(); ++i) {
        // With beta zero y0 is not even read. It may be all NaN, and 0 * NaN would spoil the
        // expected value; it may also be empty, as in SymmetricSlices.
        Exact<T> sum = is_zero(beta) ? Exact<T>(0) : exact(beta) * exact(y0[i]);
        // size adds up the magnitudes of all terms. The error is judged against it and not against
        // the sum, because terms that cancel leave a small sum with the rounding error of the
        // large terms.
        long double size = std::abs(sum);
        // With alpha zero the expected value is beta * y0 alone, and neither the matrix nor x
        // takes part.
        for (int j = 0; j < columns && !is_zero(alpha); ++j) {
            Exact<T> term = exact(alpha) * element(i, j) * exact(x[j]);
            sum += term;
            size += std::abs(term);
        }
        // The allowance grows with the number of terms in a row: 6 for one column, 75 for 70. A
        // failed ASSERT leaves only this function, so callers with long loops ask
        // HasFatalFailure() to stop at the first bad case.
        ASSERT_LE(roundings(y[i], sum, size), columns + 5) << "element " << i;
    }
}

// The element of op(A), zero where the matrix has none.
template <class T> auto element_of(const TestMatrix<T>& a, char trans) {
    // The matrix is captured by reference and must outlive the returned function. trans must be
    // the translated letter, N, T or C, and not the one handed to the kernel.
    return [&a, trans](int i, int j) {
        // For a transposed matrix element (i, j) of op(A) is element (j, i) of A, so both has()
        // and at() get the swapped indices.
        if (trans != 'N') std::swap(i, j);
        auto value = a.has(i, j) ? exact(a.at(i, j)) : Exact<T>(0);
        return trans == 'C' ? Exact<T>(conj(value)) : value;
    };
}
// What a letter means: the last letters of each row are odd ones.
const std::pair<char, char> trans_letters[] = {{'N', 'N'}, {'n', 'N'}, {'T', 'T'}, {'t', 'T'}, {'C', 'C'}, {'x', 'C'}};

// The sizes lie on and around the widths of a 512-bit register, which holds 16 floats or 8
// doubles. 17 leaves one float over after a full register, 70 is four registers of floats and 6
// more, and 0 is the empty matrix.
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
                    // For dense storage m and n diagonals cover the whole matrix. For a band the
                    // counts are drawn without regard to m and n, so a band can be wider than the
                    // matrix, such as 5 diagonals below in a single row.
                    int below = band ? random.whole(0, 5) : m, above = band ? random.whole(0, 5) : n;
                    TestMatrix<T> a({band ? Storage::band : Storage::dense, m, n, below, above}, random);
                    auto [alpha, beta] = any_scalars<T>(random);
                    // x is as long as op(A) has columns and y as long as it has rows, so the two
                    // lengths change places when the matrix is transposed.
                    int lenx = trans == 'N' ? n : m, leny = trans == 'N' ? m : n;
                    BlasVector<T> x(random.numbers<T>(lenx), any_increment(random));
                    // With beta zero the old y must not be read, only replaced. Starting from NaN
                    // shows a kernel that multiplies it by zero instead.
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
                    // An empty matrix leaves y alone even when it has elements: with m = 5, n = 0
                    // and letter N, y keeps its 5 values whatever beta is. They are compared by
                    // bits since they are NaN when beta is zero.
                    if (m == 0 || n == 0) {
                        for (int i = 0; i < leny; ++i) EXPECT_TRUE(same_bits(y[i], y0[i]));
                    } else expect_product(y, alpha, lenx, element_of(a, trans), x, beta, y0);
                    if (this->HasFatalFailure()) return;
                }
}

TYPED_TEST(Level2, BothProductsAtOnce) {
    using T = TypeParam;
    // One call yields y1 = alpha A x1 + beta y1 and y2 = alpha op(A) x2 + beta y2, where op is the
    // conjugate transpose for complex types and the plain transpose for real ones.
    auto gem2v = layer_function<void(const int*, const int*, const T*, const T*, const int*, const T*, const int*,
                                     const T*, const int*, const T*, T*, const int*, T*, const int*),
                                T>(is_complex<T> ? "orx_blas_avx512_?gem2vc" : "orx_blas_avx512_?gem2vu");
    Random random;
    for (int m : sizes)
        for (int n : sizes) {
            TestMatrix<T> a({Storage::dense, m, n, m, n}, random);
            auto [alpha, beta] = any_scalars<T>(random);
            // x1 is as long as A has columns and x2 as it has rows. x2 is contiguous in every
            // case; the other three vectors get random increments.
            BlasVector<T> x1(random.numbers<T>(n), any_increment(random)), x2(random.numbers<T>(m), 1);
            auto before1 = random.numbers<T>(m), before2 = random.numbers<T>(n);
            BlasVector<T> y1(before1, any_increment(random)), y2(before2, any_increment(random));
            SCOPED_TRACE(testing::Message() << "m " << m << " n " << n << " alpha " << alpha << " beta " << beta);
            gem2v(&m, &n, &alpha, a.data(), a.lda(), x1.data(), x1.increment(), x2.data(), x2.increment(), &beta,
                  y1.data(), y1.increment(), y2.data(), y2.increment());
            // For an empty matrix the call is made, but its results are not compared.
            if (m == 0 || n == 0) continue;
            // Each product is held against its own oracle, as if it had been computed alone. The C
            // in the second one also serves real types, where conjugation changes nothing.
            expect_product(y1, alpha, n, element_of(a, 'N'), x1, beta, before1);
            expect_product(y2, alpha, m, element_of(a, 'C'), x2, beta, before2);
        }
}

// The element type of the matrix is real while alpha, beta and both vectors are complex, so these
// kernels need a fixture over the real types only.
template <class R> struct RealMatrix : testing::Test {};
TYPED_TEST_SUITE(RealMatrix, AllReals);

TYPED_TEST(RealMatrix, TimesComplexVector) {
    using R = TypeParam;
    using T = std::complex<R>;
    // Two types take part, so the full name is chosen by the size of R: scgemv for float, dzgemv
    // for double.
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
                // This takes the place of element_of, which would give real numbers where
                // expect_product needs complex ones. The conjugate of a real matrix is the matrix
                // itself, so T and C need no distinction and one flag is enough.
                auto element = [&, plain = trans == 'N'](int i, int j) {
                    return Exact<T>(exact(plain ? a.at(i, j) : a.at(j, i)));
                };
                if (m && n) expect_product(y, alpha, lenx, element, x, beta, before);
            }
}

// One triangle of an n by n matrix in each of the storages. With a unit diagonal the main one is missing.
template <class T>
TestMatrix<T> triangle(Storage storage, int n, int diagonals, bool upper, bool unit, Random& random) {
    // inner is the side that the triangle lacks and outer the side it has. An upper band with 2
    // diagonals and a unit diagonal gets below = -1 and above = 2. For dense and packed storage
    // diagonals is ignored, and n covers the full triangle.
    int inner = unit ? -1 : 0, outer = storage == Storage::band ? diagonals : n;
    return TestMatrix<T>({storage, n, n, upper ? inner : outer, upper ? outer : inner, upper}, random);
}
constexpr Storage storages[] = {Storage::dense, Storage::band, Storage::packed};
const char* const storage_names[] = {"dense", "band", "packed"};
const std::pair<char, bool> uplo_letters[] = {{'U', true}, {'u', true}, {'L', false}, {'x', false}};

// The stored triangle and its mirror image.
template <class T> auto symmetric_element_of(const TestMatrix<T>& a) {
    // Captures the matrix by reference, as element_of does. The storage makes no difference here
    // because at() and has() hide it.
    return [&a](int i, int j) {
        // The diagonal of a Hermitian matrix is real by definition, so its stored imaginary part
        // is dropped. SymmetricProducts puts NaN there.
        if (i == j) return Exact<T>(std::real(exact(a.at(i, i))));
        if (a.has(i, j)) return exact(a.at(i, j));
        // The mirrored element is conjugated, which does nothing for real types. Where neither (i,
        // j) nor (j, i) is stored, the place is outside the band and counts as zero.
        return a.has(j, i) ? Exact<T>(conj(exact(a.at(j, i)))) : Exact<T>(0);
    };
}

TYPED_TEST(Level2, SymmetricProducts) {
    using T = TypeParam;
    // Complex types run the Hermitian kernels and real ones the symmetric kernels, with the same
    // argument lists, so one test body serves both.
    constexpr bool hermitian = is_complex<T>;
    auto dense = layer_function<void(const char*, const int*, const T*, const T*, const int*, const T*, const int*,
                                     const T*, T*, const int*),
                                T>(hermitian ? "orx_blas_avx512_?hemv" : "orx_blas_avx512_x?symv");
    auto band = layer_function<void(const char*, const int*, const int*, const T*, const T*, const int*, const T*,
                                    const int*, const T*, T*, const int*),
                               T>(hermitian ? "orx_blas_avx512_?hbmv" : "orx_blas_avx512_?sbmv");
    auto packed = layer_function<
        void(const char*, const int*, const T*, const T*, const T*, const int*, const T*, T*, const int*), T>(
        hermitian ? "orx_blas_avx512_?hpmv" : "orx_blas_avx512_?spmv");
    Random random;
    for (int n : sizes)
        for (Storage storage : storages)
            for (auto [letter, upper] : uplo_letters)
                for (int k : {0, 1, 3, n + 2}) {
                    // k shapes only the band, where n + 2 asks for more diagonals than the matrix
                    // has. For dense and packed storage the four values of k are four rounds with
                    // fresh numbers, scalars and increments.
                    auto a = triangle<T>(storage, n, k, upper, false, random);
                    // A Hermitian kernel must ignore the imaginary parts of the diagonal. If it
                    // reads one, NaN spreads into the result.
                    if constexpr (hermitian)
                        for (int i = 0; i < n; ++i) a.at(i, i).imag(NAN);
                    auto [alpha, beta] = any_scalars<T>(random);
                    BlasVector<T> x(random.numbers<T>(n), any_increment(random));
                    auto before = is_zero(beta) ? std::vector<T>(n, nan_of<T>()) : random.numbers<T>(n);
                    BlasVector<T> y(before, any_increment(random));
                    SCOPED_TRACE(testing::Message() << storage_names[int(storage)] << letter << " n " << n << " k " << k
                                                    << " alpha " << alpha << " beta " << beta << " incx "
                                                    << *x.increment() << " incy " << *y.increment());
                    if (storage == Storage::dense)
                        dense(&letter, &n, &alpha, a.data(), a.lda(), x.data(), x.increment(), &beta, y.data(),
                              y.increment());
                    else if (storage == Storage::band)
                        band(&letter, &n, &k, &alpha, a.data(), a.lda(), x.data(), x.increment(), &beta, y.data(),
                             y.increment());
                    else packed(&letter, &n, &alpha, a.data(), x.data(), x.increment(), &beta, y.data(), y.increment());
                    expect_product(y, alpha, n, symmetric_element_of(a), x, beta, before);
                    if (this->HasFatalFailure()) return;
                }
}

// The signatures shared by products and solves. The vector is overwritten in place, so there is
// neither alpha nor beta nor a second vector. The three letters are uplo, trans and diag, in this
// order.
template <class T> struct Triangular {
    using Dense = void(const char*, const char*, const char*, const int*, const T*, const int*, T*, const int*);
    using Band = void(const char*, const char*, const char*, const int*, const int*, const T*, const int*, T*,
                      const int*);
    using Packed = void(const char*, const char*, const char*, const int*, const T*, T*, const int*);
};

TYPED_TEST(Level2, TriangularProductsAndSolves) {
    using T = TypeParam;
    using Call = Triangular<T>;
    Random random;
    for (bool solve : {false, true}) {
        std::string ending = solve ? "sv" : "mv";
        auto dense = layer_function<typename Call::Dense, T>("orx_blas_avx512_x?tr" + ending);
        auto band = layer_function<typename Call::Band, T>("orx_blas_avx512_?tb" + ending);
        auto packed = layer_function<typename Call::Packed, T>("orx_blas_avx512_?tp" + ending);
        for (int n : sizes)
            for (Storage storage : storages)
                for (auto [uplo, upper] : uplo_letters)
                    for (auto [letter, trans] : trans_letters)
                        for (char diag : {'N', 'n', 'U', 'x'}) {
                            // Setting bit 32 turns a capital letter into a small one, so N and n
                            // both mean a stored diagonal. Every other letter, the odd x included,
                            // means a unit diagonal.
                            bool unit = (diag | 32) != 'n';
                            int k = std::array{0, 1, 3, n + 2}[random.whole(0, 3)];
                            auto a = triangle<T>(storage, n, k, upper, unit, random);
                            // Makes the diagonal weigh more than the rest, so that a solve does
                            // not magnify rounding errors beyond the allowance: for n = 70 the up
                            // to 69 other elements of a row together are no larger than one number
                            // as drawn. A unit diagonal is not an element and stays NaN.
                            for (int i = 0; i < n; ++i)
                                for (int j = 0; j < n; ++j)
                                    if (a.has(i, j)) a.at(i, j) = i == j ? a.at(i, j) + T(2) : a.at(i, j) / T(n);
                            auto before = random.numbers<T>(n);
                            BlasVector<T> x(before, any_increment(random));
                            SCOPED_TRACE(testing::Message()
                                         << storage_names[int(storage)] << uplo << letter << diag << " solve " << solve
                                         << " n " << n << " k " << k << " incx " << *x.increment());
                            if (storage == Storage::dense)
                                dense(&uplo, &letter, &diag, &n, a.data(), a.lda(), x.data(), x.increment());
                            else if (storage == Storage::band)
                                band(&uplo, &letter, &diag, &n, &k, a.data(), a.lda(), x.data(), x.increment());
                            else packed(&uplo, &letter, &diag, &n, a.data(), x.data(), x.increment());
                            // With a unit diagonal the matrix has no element at (i, i), and
                            // element_of would return 0 there. The oracle puts in the 1 that the
                            // kernel has to assume.
                            auto element = [&, inner = element_of(a, trans)](int i, int j) {
                                return unit && i == j ? Exact<T>(1) : inner(i, j);
                            };
                            // A solution times the matrix is the right-hand side again.
                            BlasVector<T> factor(before, 1), result = x;
                            // For a solve the roles change: factor becomes the solution, and
                            // result the right-hand side. The swap goes element by element because
                            // the increments differ, and result, a copy of x, keeps the gaps
                            // around its elements for the check in expect_product.
                            for (int i = 0; solve && i < n; ++i) std::swap(factor[i], result[i]);
                            expect_product(result, T(1), n, element, factor, T(0), before);
                            if (this->HasFatalFailure()) return;
                        }
    }
}

// Whether every element of the matrix is what it was plus terms(i, j), a list of products, and nothing else changed.
template <class T, class Terms> void expect_update(const TestMatrix<T>& a, const TestMatrix<T>& before, Terms terms) {
    // Checked apart from the elements, and also for an empty matrix, where the loops below do
    // nothing.
    EXPECT_TRUE(a.rest_survives());
    for (int j = 0; j < a.shape().n; ++j)
        for (int i = 0; i < a.shape().m; ++i) {
            if (!a.has(i, j)) continue;
            Exact<T> sum = exact(before.at(i, j));
            // A Hermitian update treats the old diagonal as real, whatever imaginary part was
            // stored. For real types and for general matrices the old value stands as it is.
            if (i == j && a.is_triangle()) sum = std::real(sum);  // else nothing was Hermitian
            long double size = std::abs(sum);
            for (Exact<T> term : terms(i, j)) {
                sum += term;
                size += std::abs(term);
            }
            // The allowance is constant since an element gets only one or two products here,
            // unlike the long rows in expect_product. As there, size counts magnitudes, so
            // cancellation is not held against the kernel.
            ASSERT_LE(roundings(a.at(i, j), sum, size), 6) << "element " << i << ", " << j;
        }
}

TYPED_TEST(Level2, GeneralUpdates) {
    using T = TypeParam;
    Random random;
    for (bool conjugated : {false, true}) {
        // Real types have a single ger, so the second round would only repeat the first.
        if (conjugated && !is_complex<T>) break;
        auto ger = layer_function<
            void(const int*, const int*, const T*, const T*, const int*, const T*, const int*, T*, const int*), T>(
            !is_complex<T> ? "orx_blas_avx512_x?ger"
            : conjugated   ? "orx_blas_avx512_x?gerc"
                           : "orx_blas_avx512_x?geru");
        for (int m : sizes)
            for (int n : sizes) {
                // before is copied after the matrix has been filled and before the update runs; it
                // is the only record of the old elements.
                TestMatrix<T> a({Storage::dense, m, n, m, n}, random), before = a;
                BlasVector<T> x(random.numbers<T>(m), any_increment(random));
                BlasVector<T> y(random.numbers<T>(n), any_increment(random));
                T alpha = random.number<T>();
                SCOPED_TRACE(testing::Message() << "m " << m << " n " << n << " conjugated " << conjugated);
                ger(&m, &n, &alpha, x.data(), x.increment(), y.data(), y.increment(), a.data(), a.lda());
                expect_update(a, before, [&](int i, int j) {
                    auto yj = conjugated ? conj(exact(y[j])) : exact(y[j]);
                    return std::array{Exact<T>(exact(alpha) * exact(x[i]) * yj)};
                });
                if (this->HasFatalFailure()) return;
            }
    }
}

TYPED_TEST(Level2, TriangleUpdates) {
    using T = TypeParam;
    using R = real_of<T>;
    constexpr bool hermitian = is_complex<T>;
    // The Hermitian update with one vector takes a real alpha, since a complex one would make the
    // diagonal complex. The update with two vectors takes a complex one. For real types R and T
    // are the same.
    auto one = layer_function<void(const char*, const int*, const R*, const T*, const int*, T*, const int*), T>(
        hermitian ? "orx_blas_avx512_?her" : "orx_blas_avx512_x?syr");
    auto one_packed = layer_function<void(const char*, const int*, const R*, const T*, const int*, T*), T>(
        hermitian ? "orx_blas_avx512_?hpr" : "orx_blas_avx512_?spr");
    auto two = layer_function<
        void(const char*, const int*, const T*, const T*, const int*, const T*, const int*, T*, const int*), T>(
        hermitian ? "orx_blas_avx512_?her2" : "orx_blas_avx512_x?syr2");
    auto two_packed =
        layer_function<void(const char*, const int*, const T*, const T*, const int*, const T*, const int*, T*), T>(
            hermitian ? "orx_blas_avx512_?hpr2" : "orx_blas_avx512_?spr2");
    Random random;
    for (int n : sizes)
        for (bool packed : {false, true})
            for (auto [letter, upper] : uplo_letters) {
                auto a = triangle<T>(packed ? Storage::packed : Storage::dense, n, 0, upper, false, random);
                // The two updates start from the same matrix but work on separate copies, so an
                // error in one does not show up in the other.
                auto before = a, both = a;
                BlasVector<T> x(random.numbers<T>(n), any_increment(random));
                BlasVector<T> y(random.numbers<T>(n), any_increment(random));
                R alpha = random.number<R>();
                T beta = random.number<T>();
                SCOPED_TRACE(testing::Message() << letter << " n " << n << " packed " << packed);
                if (packed) {
                    one_packed(&letter, &n, &alpha, x.data(), x.increment(), a.data());
                    two_packed(&letter, &n, &beta, x.data(), x.increment(), y.data(), y.increment(), both.data());
                } else {
                    one(&letter, &n, &alpha, x.data(), x.increment(), a.data(), a.lda());
                    two(&letter, &n, &beta, x.data(), x.increment(), y.data(), y.increment(), both.data(), a.lda());
                }
                expect_update(a, before, [&](int i, int j) {
                    return std::array{Exact<T>(exact(alpha) * exact(x[i]) * conj(exact(x[j])))};
                });
                // The second product is the conjugate transpose of the first, with the factor
                // conjugated too; their sum is therefore Hermitian and its diagonal real. For real
                // types this is the symmetric update.
                expect_update(both, before, [&](int i, int j) {
                    return std::array{Exact<T>(exact(beta) * exact(x[i]) * conj(exact(y[j]))),
                                      Exact<T>(conj(exact(beta)) * exact(y[i]) * conj(exact(x[j])))};
                });
                if (this->HasFatalFailure()) return;
            }
}

TYPED_TEST(Level2, ZeroFactorsLeaveColumnsAlone) {
    using T = TypeParam;
    const int n = 20, one = 1;
    const T alpha = 1;
    Random random;
    // Every column but number 3 has a zero factor in y, while x is infinite in every row but that
    // one. Multiplying instead of skipping would give infinity * 0 = NaN in the columns that must
    // not change.
    std::vector<T> x(n, std::numeric_limits<real_of<T>>::infinity()), y(n, T(0)), zero = y;
    y[3] = 1;
    x[3] = 0;
    TestMatrix<T> a({Storage::dense, n, n, n, n}, random), before = a;
    layer_function<void(const int*, const int*, const T*, const T*, const int*, const T*, const int*, T*, const int*),
                   T>(is_complex<T> ? "orx_blas_avx512_x?geru" : "orx_blas_avx512_x?ger")(
        &n, &n, &alpha, x.data(), &one, y.data(), &one, a.data(), a.lda());
    // Row 0 stands for its column: it keeps its bits for j != 3, and in column 3 it must change
    // because infinity * 1 is added.
    for (int j = 0; j < n; ++j) EXPECT_EQ(same_bits(a.at(0, j), before.at(0, j)), j != 3);

    for (char uplo : {'U', 'L'}) {
        // Despite its name this is a copy of the full square matrix, so both triangles hold
        // numbers and either letter can be used on it.
        auto triangle = before;
        // The vector x now gives both factors, so column 3, where x is 0, is the one to skip. The
        // cast passes the real part of alpha, which lies first in a std::complex, to the Hermitian
        // kernel that wants a real number.
        layer_function<void(const char*, const int*, const real_of<T>*, const T*, const int*, T*, const int*), T>(
            is_complex<T> ? "orx_blas_avx512_?her" : "orx_blas_avx512_x?syr")(
            &uplo, &n, reinterpret_cast<const real_of<T>*>(&alpha), x.data(), &one, triangle.data(), triangle.lda());
        // A row of column 3 that lies inside the updated triangle, off the diagonal: row 0 for
        // upper, row 19 for lower. The infinite factor of that row would turn it into NaN if the
        // column were not skipped.
        int other = uplo == 'U' ? 0 : n - 1;
        EXPECT_TRUE(same_bits(triangle.at(other, 3), before.at(other, 3)));
        // Even in a skipped column the diagonal loses its imaginary part. Element (4, 4) after it
        // proves that the update ran at all.
        EXPECT_EQ(triangle.at(3, 3), T(std::real(before.at(3, 3))));
        EXPECT_NE(triangle.at(4, 4), before.at(4, 4));
    }
}

// An infinity meets the elements of its column and row, and no zeros that stand in for others.
TYPED_TEST(Level2, InfinityStaysInfinite) {
    using T = TypeParam;
    if (is_complex<T>) return;  // there infinity times (1, 0) is NaN in part
    const int n = 21, one = 1;
    const T alpha = 1, beta = 0;
    // With a matrix of ones each result is 20 ones plus infinity, which is infinity. A kernel that
    // fills up a block with zeros and multiplies them by x gets infinity * 0 = NaN, and NaN equals
    // nothing.
    std::vector<T> a(n * n, T(1)), y(n);
    for (char uplo : {'U', 'L'})
        for (int place = 0; place < n; ++place) {
            std::vector<T> x(n, T(1));
            x[place] = std::numeric_limits<real_of<T>>::infinity();
            layer_function<void(const char*, const int*, const T*, const T*, const int*, const T*, const int*, const T*,
                                T*, const int*),
                           T>(is_complex<T> ? "orx_blas_avx512_?hemv" : "orx_blas_avx512_x?symv")(
                &uplo, &n, &alpha, a.data(), &n, x.data(), &one, &beta, y.data(), &one);
            for (int i = 0; i < n; ++i) EXPECT_EQ(y[i], x[place]) << uplo << place << " " << i;
        }
}

// Increment 0: beta multiplies the one element once for each that it stands for, and it gathers all terms.
TYPED_TEST(Level2, IncrementZeroGathersInOneElement) {
    using T = TypeParam;
    auto gemv = layer_function<void(const char*, const int*, const int*, const T*, const T*, const int*, const T*,
                                    const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_x?gemv");
    const int n = 5, zero = 0, one = 1;
    const T alpha = 1, beta = 2;
    std::vector<T> a(n * n, T(1)), x(n, T(3));
    for (char trans : {'N', 'T'}) {
        T y = 1;
        gemv(&trans, &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, &y, &zero);
        // The five scalings by 2 come before any term is added: 1 * 2^5 = 32, then 25 products of
        // 1 and 3 give 75, together 107. Scaling between the rows would double terms added
        // earlier.
        EXPECT_EQ(y, T(32 + 3 * n * n)) << trans;
    }
}

// Without memory for copies of strided vectors the results are the same, and the core hears who lacked it.
TYPED_TEST(Level2, RefusedMemoryChangesNothing) {
    using T = TypeParam;
    // The listener is a plain function pointer, so the lambda cannot capture anything and needs a
    // static list. It is emptied first because it outlives a run of the test.
    static std::vector<std::string> reports;
    reports.clear();
    orx_core_listen([](const char* routine, int) { reports.push_back(routine); });
    const int n = 600, two = 2, minus = -2, k = 3;
    const T alpha = 2, beta = T(0.5);
    const char upper = 'U', plain = 'N', transposed = 'T';
    Random random;
    auto a = random.numbers<T>(n * n), x = random.numbers<T>(2 * n), y = random.numbers<T>(2 * n);
    // The diagonal gets 2 added and everything is divided by n before that, as in the triangular
    // tests, so that trsv stays accurate over 600 rows.
    for (T& element : a) element /= real_of<T>(n);
    for (int i = 0; i < n; ++i) a[i * (n + 1)] += T(2);
    // Runs a kernel twice from the same y, under two different settings of orx_core_refuse_memory,
    // and compares the outcomes with each other and not with an oracle.
    auto call = [&](auto function) {
        std::vector<T> results[2];
        for (auto& result : results) {
            result = y;
            orx_core_refuse_memory(1, &result == results ? 0 : 9);
            function(result.data());
        }
        orx_core_refuse_memory(0, 0);
        // No block may remain allocated after the two runs, whether or not memory was refused on
        // the way.
        EXPECT_EQ(orx_core_live_blocks(), 0);
        // All 2n places are compared, the gaps between the strided elements included. Rounding
        // differences are allowed because the two runs may add in a different order.
        for (int i = 0; i < 2 * n; ++i) ASSERT_LE(roundings(results[0][i], exact(results[1][i]), 3), 40) << i;
        // Without this, a kernel that did nothing in both runs would pass.
        ASSERT_NE(results[0], y);
    };
    std::string symv = is_complex<T> ? "orx_blas_avx512_?hemv" : "orx_blas_avx512_x?symv";
    auto gemv = layer_function<void(const char*, const int*, const int*, const T*, const T*, const int*, const T*,
                                    const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_x?gemv");
    auto gbmv = layer_function<void(const char*, const int*, const int*, const int*, const int*, const T*, const T*,
                                    const int*, const T*, const int*, const T*, T*, const int*),
                               T>("orx_blas_avx512_?gbmv");
    call([&](T* y) { gemv(&plain, &n, &n, &alpha, a.data(), &n, x.data(), &two, &beta, y, &minus); });
    call([&](T* y) { gemv(&transposed, &n, &n, &alpha, a.data(), &n, x.data(), &two, &beta, y, &minus); });
    // The dense array is read here as a band: the first k + k + 1 = 7 rows of each column are the
    // diagonals, and n is a valid lda. It is another matrix than in the calls before, which does
    // not matter as only the two runs are compared.
    call([&](T* y) { gbmv(&plain, &n, &n, &k, &k, &alpha, a.data(), &n, x.data(), &two, &beta, y, &minus); });
    call([&](T* y) {
        layer_function<void(const char*, const int*, const T*, const T*, const int*, const T*, const int*, const T*, T*,
                            const int*),
                       T>(symv)(&upper, &n, &alpha, a.data(), &n, x.data(), &two, &beta, y, &minus);
    });
    // These overwrite the vector, so y is input and output at once. The letter N in plain serves
    // twice, as trans and as the diag that means a stored diagonal.
    for (const char* triangular : {"orx_blas_avx512_x?trmv", "orx_blas_avx512_x?trsv"})
        for (const char* trans : {&plain, &transposed})
            call([&](T* y) {
                layer_function<typename Triangular<T>::Dense, T>(triangular)(&upper, trans, &plain, &n, a.data(), &n, y,
                                                                             &minus);
            });
    orx_core_listen(nullptr);
    const char letter = is_complex<T> ? (sizeof(T) == 8 ? 'C' : 'Z') : sizeof(T) == 4 ? 'S' : 'D';
    // The names follow the order of the calls above, so moving a call means moving its name. The
    // single symv call appears twice; the others appear once per call, with two calls each for
    // gemv, trmv and trsv.
    std::vector<std::string> expected = {"GEMV", "GEMV", "GBMV", "SYMV", "SYMV", "TRMV", "TRMV", "TRSV", "TRSV"};
    if (is_complex<T>) expected[3] = expected[4] = "HEMV";
    for (auto& name : expected) name = letter + name;
    EXPECT_EQ(reports, expected);
}

// The shares of several threads, one after the other, make the whole.
TYPED_TEST(Level2, SlicesOfTriangularProducts) {
    using T = TypeParam;
    auto slice = layer_function<void(const char*, const char*, const char*, const int*, const T*, const int*, T*,
                                     const int*, const int*, const T*),
                                T>("orx_blas_avx512_x?trmv_in_thread");
    // The four slices have 5, 1, 16 and 15 rows, so a single row and uneven remainders both occur.
    const int n = 37, bounds[] = {0, 5, 6, 22, n};
    Random random;
    for (auto [uplo, upper] : uplo_letters)
        for (auto [letter, trans] : trans_letters)
            for (int increment : {1, 2, -3})
                for (char diag : {'N', 'U'}) {
                    auto a = triangle<T>(Storage::dense, n, 0, upper, diag == 'U', random);
                    auto before = random.numbers<T>(n);
                    // x is overwritten slice by slice, and a later slice may need elements that an
                    // earlier one has replaced. The kernel therefore reads the old values from the
                    // contiguous before and uses x for the results only.
                    BlasVector<T> x(before, increment), factor(before, 1);
                    for (int s = 0; s < 4; ++s) {
                        int from = bounds[s], to = bounds[s + 1], m = to - from;
                        // True for upper without and for lower with transposition. Otherwise the
                        // rows run from the first column to the diagonal.
                        bool onwards = upper == (trans == 'N');  // the rows of op(A) run from the diagonal to the end
                        // For the slice of rows 6 to 21, a row that runs onwards spans columns 6
                        // to 36, so extent is 31 and first is 6. In the other case it spans 0 to
                        // 21, with extent 22 and first 0.
                        int extent = onwards ? n - from : to, first = onwards ? from : 0;
                        // The corner of the slice in A itself. Transposition swaps the two, since
                        // the rows of op(A) are then columns of A.
                        int row = trans == 'N' ? from : first, column = trans == 'N' ? first : from;
                        // The kernel gets the lowest address of its part. With a negative
                        // increment that is the last element, to - 1, because the vector runs
                        // backwards in memory.
                        T* lowest = &x[increment > 0 ? from : to - 1];
                        slice(&uplo, &letter, &diag, &extent, a.data() + row + column * *a.lda(), a.lda(), lowest,
                              &increment, &m, before.data() + first);
                    }
                    SCOPED_TRACE(testing::Message() << uplo << letter << diag << " incx " << increment);
                    auto element = [&, inner = element_of(a, trans)](int i, int j) {
                        return diag == 'U' && i == j ? Exact<T>(1) : inner(i, j);
                    };
                    expect_product(x, T(1), n, element, factor, T(0), before);
                }
}

template <class R> struct SymmetricSlices : testing::Test {};
TYPED_TEST_SUITE(SymmetricSlices, AllReals);

TYPED_TEST(SymmetricSlices, OfProducts) {
    using T = TypeParam;
    auto slice = layer_function<void(const char*, const int*, const int*, const int*, const T*, const T*, const int*,
                                     const T*, const int*, T*),
                                T>("orx_blas_avx512_x?symv_kernel");
    // The bounds repeat 6 to include an empty slice, which must neither write nor add anything.
    const int n = 37, bounds[] = {0, 5, 6, 6, 22, n}, add = 0, overwrite = 1;
    Random random;
    T alpha = random.number<T>();
    for (auto [uplo, upper] : uplo_letters) {
        auto a = triangle<T>(Storage::dense, n, 0, upper, false, random);
        BlasVector<T> x(random.numbers<T>(n), 1), sum(std::vector<T>(n, T(0)), 1);
        for (int s = 0; s < 5; ++s) {
            // The kernel counts columns from 1 and includes the last. Bounds 5 and 6 give first =
            // last = 6, and the empty slice gives first = 7 and last = 6.
            int first = bounds[s] + 1, last = bounds[s + 1];
            std::vector<T> own(n, nan_of<T>());
            slice(&uplo, &n, &first, &last, &alpha, a.data(), a.lda(), x.data(), &overwrite, own.data());
            for (int i = 0; i < n; ++i) {
                // A slice of columns reaches, by symmetry, every row of its stored part: rows 0 to
                // last - 1 for upper, first - 1 to the end for lower. Unlike the other kernels,
                // this one does nothing for the odd letter x.
                bool covered = (uplo | 32) != 'x' && last >= first && (upper ? i < last : i >= first - 1);
                // own starts as NaN, and only a NaN differs from itself, so the comparison tells
                // which elements were written.
                EXPECT_EQ(own[i] == own[i], covered) << uplo << s << " " << i;
            }
            slice(&uplo, &n, &first, &last, &alpha, a.data(), a.lda(), x.data(), &add, sum.data());
        }
        // sum started from zeros and gathered every slice, so it must equal the whole product.
        // With beta zero the empty list for y0 is never read.
        if ((uplo | 32) != 'x') expect_product(sum, alpha, n, symmetric_element_of(a), x, T(0), {});
    }
}

TYPED_TEST(SymmetricSlices, OfUpdates) {
    using T = TypeParam;
    auto one =
        layer_function<void(const char*, const int*, const T*, const T*, const int*, T*, const int*, const int*), T>(
            "orx_blas_avx512_x?syr_in_thread");
    auto two = layer_function<void(const char*, const int*, const T*, const T*, const int*, const T*, const int*, T*,
                                   const int*, const int*),
                              T>("orx_blas_avx512_x?syr2_in_thread");
    const int n = 37, bounds[] = {0, 5, 6, 22, n};
    Random random;
    T alpha = random.number<T>();
    for (auto [uplo, upper] : uplo_letters)
        for (int increment : {1, 2, -3}) {
            auto a = triangle<T>(Storage::dense, n, 0, upper, false, random);
            auto before = a, both = a;
            BlasVector<T> x(random.numbers<T>(n), increment), y(random.numbers<T>(n), increment);
            for (int s = 0; s < 4; ++s) {
                // outer counts the rows of the slice outside its diagonal block: those above it
                // for upper, those below it for lower. For columns 6 to 21 of 37 that is 6 or 15.
                int from = bounds[s], to = bounds[s + 1], columns = to - from, outer = upper ? from : n - to;
                int first = upper ? 0 : from, last = upper ? to : n;  // the rows, and the part of the vectors
                // The slice starts at the top of its stored part: at row 0 of column from for
                // upper, at the diagonal for lower.
                size_t place = first + size_t(from) * *a.lda();
                // Hands over the lowest address of the part of the vector that matches the rows,
                // which is its last element when the increment is negative.
                auto part = [&](BlasVector<T>& v) { return &v[increment > 0 ? first : last - 1]; };
                one(&uplo, &columns, &alpha, part(x), &increment, a.data() + place, a.lda(), &outer);
                two(&uplo, &columns, &alpha, part(x), &increment, part(y), &increment, both.data() + place, a.lda(),
                    &outer);
            }
            SCOPED_TRACE(testing::Message() << uplo << " incx " << increment);
            // Each column belongs to exactly one slice, so it must have received the update
            // exactly once. expect_update also finds a slice that wrote into the other triangle.
            expect_update(a, before,
                          [&](int i, int j) { return std::array{Exact<T>(exact(alpha) * exact(x[i]) * exact(x[j]))}; });
            expect_update(both, before, [&](int i, int j) {
                return std::array{Exact<T>(exact(alpha) * exact(x[i]) * exact(y[j])),
                                  Exact<T>(exact(alpha) * exact(y[i]) * exact(x[j]))};
            });
        }
}

// A column whose factor is zero stays as it is, in a slice as in the whole update, whatever the other factors are.
TYPED_TEST(SymmetricSlices, SkipZeroFactors) {
    using T = TypeParam;
    auto update =
        layer_function<void(const char*, const int*, const T*, const T*, const int*, T*, const int*, const int*), T>(
            "orx_blas_avx512_x?syr_in_thread");
    const int one = 1;
    // One column of two rows. For upper its diagonal is the second row, for lower the first, and
    // in both vectors the zero sits there, so the column's factor is 0 and the other row's is
    // infinite.
    const T alpha = 1, infinity = INFINITY, upper_x[] = {infinity, 0}, lower_x[] = {0, infinity};
    T column[] = {3, 4};
    update("U", &one, &alpha, upper_x, &one, column, &one, &one);
    update("L", &one, &alpha, lower_x, &one, column, &one, &one);
    EXPECT_EQ(column[0], 3);
    EXPECT_EQ(column[1], 4);
    // Now the diagonal comes first and its factor is infinite, so the column must not be skipped:
    // 3 + infinity is infinity. The second element becomes infinity * 0 = NaN and is not checked.
    update("L", &one, &alpha, upper_x, &one, column, &one, &one);
    EXPECT_EQ(column[0], infinity);
}

}  // namespace
}  // namespace orx
