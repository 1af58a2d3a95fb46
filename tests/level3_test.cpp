// Every operation is judged by the same plain product in long double; only the elements of its matrices differ. What an
// operation must not read is NaN: the far triangle, a unit diagonal, the imaginary part of a Hermitian one.
#include "blas/gemm/kernel_info.hpp"
#include "blas/gemm/plan.hpp"
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/blas_matrix.hpp"

namespace orx {
namespace {

// --- The oracle

double size(long double a) { return std::abs(double(a)); }
// The sum of both parts stands in for the modulus: 3-4i has size 7. A NaN in either part makes the
// size NaN, so distance() notices it in the imaginary part as well.
double size(const std::complex<long double>& a) { return size(a.real()) + size(a.imag()); }

// Exact values, each with the size of the terms that it was summed from.
template <class T> struct Dense {
    // Column-major without padding: element (i, j) is at i + j * rows in both vectors, which must
    // stay equally long.
    int rows, columns;
    std::vector<Exact<T>> values;
    std::vector<double> sizes;

    // The loops append in storage order, column by column, which is what makes the index i + j *
    // rows hold. A fresh element has its own magnitude as its size.
    template <class Element> Dense(int rows, int columns, Element element) : rows(rows), columns(columns) {
        for (int j = 0; j < columns; ++j)
            for (int i = 0; i < rows; ++i) {
                values.push_back(element(i, j));
                sizes.push_back(size(values.back()));
            }
    }

    // Sizes add up even where values cancel. With 1000 and -1000 the value is 0 but the size is
    // 2000, so the tolerance still allows for the rounding of the terms.
    Dense& operator+=(const Dense& other) {
        for (size_t i = 0; i < values.size(); ++i) values[i] += other.values[i], sizes[i] += other.sizes[i];
        return *this;
    }
};

// The complex product is written out in its four real products, so a NaN in any part of either
// factor makes both parts of the result NaN.
template <class T> Exact<T> times(const Exact<T>& a, const Exact<T>& b) {
    if constexpr (is_complex<T>)
        return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
    else return a * b;
}

// Requires a.columns == b.rows, which is not checked. The sum 2 * 3 + (-6) * 1 has the value 0 and
// the size 12.
template <class T> Dense<T> operator*(const Dense<T>& a, const Dense<T>& b) {
    Dense<T> c(a.rows, b.columns, [](int, int) { return 0; });
    for (int j = 0; j < c.columns; ++j)
        for (int l = 0; l < a.columns; ++l)
            for (int i = 0; i < c.rows; ++i) {
                int to = i + j * c.rows, left = i + l * a.rows, right = l + j * b.rows;
                c.values[to] += times<T>(a.values[left], b.values[right]);
                c.sizes[to] += a.sizes[left] * b.sizes[right];
            }
    return c;
}

// The matrix is taken by value, so scaling leaves the caller's one as it was. The sizes are scaled
// by the size of alpha, never by its sign.
template <class T> Dense<T> operator*(const T& alpha, Dense<T> a) {
    for (auto& x : a.values) x = times<T>(exact(alpha), x);
    for (auto& each : a.sizes) each *= size(exact(alpha));
    return a;
}

// Element (i, j) of the result is element (j, i) of a, hence the index j + i * a.rows. 'T' and 'C'
// differ for complex types only. A transposed result takes its sizes afresh from the values, while
// 'N' keeps those of a; the two agree here because op is applied to matrices that were not yet
// summed.
template <class T> Dense<T> op(char trans, const Dense<T>& a) {
    if (trans == 'N') return a;
    return Dense<T>(a.columns, a.rows, [&](int i, int j) {
        auto x = a.values[j + i * a.rows];
        if constexpr (is_complex<T>) return trans == 'C' ? std::conj(x) : x;
        else return x;
    });
}

// --- Matrices as the caller has them

bool everywhere(int, int) { return true; }
// The diagonal belongs to both triangles. Whatever is not 'U' counts as lower.
auto in_triangle(char uplo) {
    return [=](int i, int j) { return uplo == 'U' ? i <= j : i >= j; };
}

template <class T> BlasMatrix<T> random_matrix(Random& random, int rows, int columns) {
    return {rows, columns, everywhere, [&](int, int) { return random.number<T>(); }};
}
// Elements that the matrix does not hold are converted too, so a comparison of a triangle has to
// tell distance() which elements to look at.
template <class T> Dense<T> dense(const BlasMatrix<T>& a) {
    return Dense<T>(a.rows(), a.columns(), [&](int i, int j) { return exact(a(i, j)); });
}

// A symmetric or Hermitian matrix: its one stored triangle, and the whole as it is meant.
template <class T> struct Symmetric {
    // Must be declared before whole: members are initialised in order of declaration, and whole is
    // computed from the triangle.
    BlasMatrix<T> triangle;
    Dense<T> whole;

    Symmetric(Random& random, int n, char uplo, bool hermitian)
        : triangle(n, n, in_triangle(uplo), [&](int, int) { return random.number<T>(); }),
          whole(n, n, [&](int i, int j) {
              // The diagonal of a Hermitian matrix is real by definition, so only the real part
              // that was drawn counts.
              if (i == j && hermitian) return exact(T(std::real(triangle(i, i))));
              if (in_triangle(uplo)(i, j)) return exact(triangle(i, j));
              // The far element is mirrored from the stored one: with 'U', element (2, 0) comes
              // from (0, 2), conjugated if the matrix is Hermitian.
              return exact(hermitian ? conj(triangle(j, i)) : triangle(j, i));
          }) {
        // Done once whole is complete. An operation that uses this imaginary part carries the NaN
        // into its result, where distance() meets it. For a symmetric matrix the loop ends at once
        // and the part stays a number that counts.
        if constexpr (is_complex<T>)
            for (int i = 0; hermitian && i < n; ++i) triangle(i, i).imag(nan_of<real_of<T>>());
    }
};

// A triangular matrix that can be inverted without trouble, likewise.
template <class T> struct Triangular {
    BlasMatrix<T> triangle;
    Dense<T> whole;

    // Off the diagonal the numbers are divided by n, so that a row's sum of them stays bounded
    // however large the order is. The diagonal is kept away from zero: a drawn -1 gives 1 and a
    // drawn 1 gives 2. With diag 'U' the diagonal is left out of the stored elements, while whole
    // has ones there.
    Triangular(Random& random, int n, char uplo, char diag)
        : triangle(
              n, n, [=](int i, int j) { return in_triangle(uplo)(i, j) && (i != j || diag == 'N'); },
              [&](int i, int j) { return i == j ? T(1.5) + random.number<T>() / T(2) : random.number<T>() / T(n); }),
          whole(n, n, [&](int i, int j) {
              if (i == j && diag == 'U') return exact(T(1));
              // The far triangle is replaced by zero without being looked at; a NaN from there
              // would spread through the oracle's product, since zero times NaN is NaN.
              return exact(in_triangle(uplo)(i, j) ? triangle(i, j) : T(0));
          }) {}
};

// How far two matrices are apart where it matters, in roundings of their terms' sizes. Infinite if there is a NaN.
template <class T, class Wanted> double distance(const Dense<T>& result, const Dense<T>& expected, Wanted wanted) {
    double largest = 0;
    // The position advances with every element, wanted or not, to stay in step with the storage.
    for (int j = 0, at = 0; j < expected.columns; ++j)
        for (int i = 0; i < expected.rows; ++i, ++at)
            if (wanted(i, j)) {
                double error = size(result.values[at] - expected.values[at]);
                // For float, sizes that add up to 2 make a unit of about 2.4e-7, so an error of
                // 4.8e-7 counts as 2.
                double unit = (result.sizes[at] + expected.sizes[at]) * std::numeric_limits<real_of<T>>::epsilon();
                // Comparing by multiplication first avoids 0 / 0 where result and expectation are
                // both zero with no terms. A NaN error fails that comparison and is also unequal
                // to itself, which selects INFINITY.
                largest = error <= largest * unit ? largest : error == error ? error / unit : INFINITY;
            }
    return largest;
}

// The requests for memory that the core refuses in every call.
struct {
    // Zero at first, being a global, so no request is refused until RefusedMemoryChangesNoResult
    // sets it. It is shared by all tests and has to be put back afterwards.
    int from, count;
} refused;

// The refusal is set anew before each call, so every operation meets it from its own first
// request. No block may be left afterwards, which also holds for a call that was refused memory
// halfway.
template <class T, class... Arguments> void call(const std::string& operation, const Arguments&... arguments) {
    orx_core_refuse_memory(refused.from, refused.count);
    call_layer<T>("orx_blas_avx512_x?" + operation, arguments...);
    EXPECT_EQ(orx_core_live_blocks(), 0);
}

// --- Every operation, shape and option

struct Shape {
    // The order is that of the triangular or symmetric matrix, or n of a rank update; other is the
    // free dimension, or k. Thus {10, 200} means a 10 by 200 matrix on the left side, 200 by 10 on
    // the right, and a rank update with n = 10 and k = 200.
    int order, other;
};
// The test bodies are members so that several tests can run them again with other shapes, small
// blocks or refused memory.
template <class T> struct Level3 : testing::Test {
    Random random;
    // These draw from random, which therefore has to be declared first.
    T alpha = random.number<T>(), beta = random.number<T>();
    std::vector<Shape> shapes{{1, 1},  {1, 7},  {3, 4},    {5, 17}, {7, 7},    {9, 9},  {10, 200},
                              {11, 1}, {13, 7}, {17, 400}, {31, 9}, {130, 33}, {270, 3}};

    bool small_blocks = false;  // go straight to the blocked driver, with blocks so small that every loop turns over

    void symmetric_products();
    void rank_updates();
    void triangles();
};
TYPED_TEST_SUITE(Level3, AllTypes);

// BLAS has separate Hermitian routines for complex types only.
template <class T> std::vector<std::string> operations(std::string symmetric, std::string hermitian) {
    if (is_complex<T>) return {symmetric, hermitian};
    return {symmetric};
}

template <class T> void Level3<T>::symmetric_products() {
    for (auto& name : operations<T>("symm", "hemm"))
        for (auto [order, other] : shapes)
            for (char side : {'L', 'R'})
                for (char uplo : {'U', 'L'}) {
                    SCOPED_TRACE(testing::Message() << name << side << uplo << " " << order << " " << other);
                    int m = side == 'L' ? order : other, n = side == 'L' ? other : order;
                    Symmetric<T> a(random, order, uplo, name == "hemm");
                    // The copy is taken before the call overwrites c, to compare with afterwards.
                    auto b = random_matrix<T>(random, m, n), c = random_matrix<T>(random, m, n), before = c;
                    auto product = side == 'L' ? a.whole * dense(b) : dense(b) * a.whole;
                    auto expected = alpha * product;
                    // Has to be computed ahead of the call, as c is both the input and the output.
                    expected += beta * dense(c);
                    call<T>(name, side, uplo, m, n, alpha, a.triangle.data(), *a.triangle.ld(), b.data(), *b.ld(), beta,
                            c.data(), *c.ld());
                    // Each element sums as many products as the order, so the allowance grows with
                    // it: 21 units for order 13.
                    EXPECT_LE(distance(dense(c), expected, everywhere), order + 8);
                    EXPECT_TRUE(c.survives(before, everywhere));
                }
}

template <class T> void Level3<T>::rank_updates() {
    using Real = real_of<T>;
    for (auto& name : operations<T>("syrk", "herk"))
        for (int terms : {1, 2})
            for (auto [n, k] : shapes)
                for (char uplo : {'U', 'L'})
                    for (char trans : {'N', name == "herk" ? 'C' : 'T'}) {
                        SCOPED_TRACE(testing::Message() << name << terms << uplo << trans << " " << n << " " << k);
                        bool hermitian = name == "herk";
                        char mirrored = hermitian ? 'C' : 'T';
                        // op(A) is n by k either way: for n = 5 and k = 17, A itself is 5 by 17
                        // with 'N' and 17 by 5 otherwise.
                        int rows = trans == 'N' ? n : k, columns = trans == 'N' ? k : n;
                        auto a = random_matrix<T>(random, rows, columns);
                        // With one term b equals a, so the same formula below yields op(A) op(A)'.
                        auto b = terms == 2 ? random_matrix<T>(random, rows, columns) : a;
                        BlasMatrix<T> c(n, n, in_triangle(uplo), [&](int, int) { return random.number<T>(); });
                        auto before = c;

                        // op(A) op(B)', then op(B) op(A)' with the other alpha.
                        T alpha = hermitian && terms == 1 ? T(std::real(this->alpha)) : this->alpha;
                        // herk takes both scalars as real numbers, her2k only beta. The locals
                        // hide the members, which keep their imaginary parts for the next round.
                        T beta = hermitian ? T(std::real(this->beta)) : this->beta;
                        auto left = op(trans, dense(a)), right = op(trans, dense(b));
                        auto expected = alpha * (left * op(mirrored, right));
                        // Conjugating alpha makes the second term the conjugate transpose of the
                        // first, so that their sum is Hermitian. With alpha = i and A = B = 1 the
                        // terms are i and -i, and the sum is real.
                        if (terms == 2) expected += (hermitian ? conj(alpha) : alpha) * (right * op(mirrored, left));
                        // The far triangle becomes zero to keep its contents out of the sum. On a
                        // Hermitian diagonal c holds an ordinary imaginary part here, which the
                        // operation has to ignore just as the expectation does.
                        auto old = Dense<T>(n, n, [&](int i, int j) {
                            if (!in_triangle(uplo)(i, j)) return exact(T(0));
                            return exact(hermitian && i == j ? T(std::real(c(i, j))) : c(i, j));
                        });
                        expected += beta * old;

                        int lda = *a.ld(), ldb = *b.ld(), ldc = *c.ld();
                        Real real_alpha = std::real(alpha), real_beta = std::real(beta);
                        if (terms == 1 && !hermitian)
                            call<T>("syrk", uplo, trans, n, k, alpha, a.data(), lda, beta, c.data(), ldc);
                        else if (terms == 1)
                            call<T>("herk", uplo, trans, n, k, real_alpha, a.data(), lda, real_beta, c.data(), ldc);
                        else if (!hermitian)
                            call<T>("syr2k", uplo, trans, n, k, alpha, a.data(), lda, b.data(), ldb, beta, c.data(),
                                    ldc);
                        else
                            call<T>("her2k", uplo, trans, n, k, alpha, a.data(), lda, b.data(), ldb, real_beta,
                                    c.data(), ldc);
                        // An element sums k products per term: two terms with k = 17 allow 42
                        // units.
                        EXPECT_LE(distance(dense(c), expected, in_triangle(uplo)), terms * k + 8);
                        EXPECT_TRUE(c.survives(before, in_triangle(uplo)));
                        // Exactly zero is demanded, since distance() would let a rounding error
                        // pass.
                        for (int i = 0; hermitian && i < n; ++i) EXPECT_EQ(std::imag(c(i, i)), 0) << i;
                    }
}

// Takes the steps to the blocked driver by hand instead of going through call(), so neither the
// refusal of memory nor the count of live blocks applies here. The result overwrites b.
template <class T> void run_in_small_blocks(Operation operation, char side, char uplo, char trans, char diag, T alpha,
                                            BlasMatrix<T>& triangle, BlasMatrix<T>& b) {
    auto op = describe(operation, {&side, &uplo, &diag, &trans}, alpha, T(1));
    auto a_desc = describe(triangle.data(), triangle.rows(), triangle.rows(), *triangle.ld(), &trans, &uplo, &diag),
         b_desc = describe(b.data(), b.rows(), b.columns(), *b.ld(), nullptr);
    gemm_kernel_info<T> kinfo;
    gemm_blk_info_init<T>(&kinfo.blk);
    gemm_initialize_kernel_info(&op, &a_desc, &b_desc, nullptr, &kinfo.blk, &kinfo);
    gemm_buffers plan;
    gemm_initialize_buffers<T>(&a_desc, &a_desc, &kinfo.blk, &plan);
    // The sizes are changed between setting up the plan and running the driver, which receives
    // them through the plan.
    plan.mc = 32, plan.kc = 48, plan.nc = 12;
    kinfo.driver(&op, &a_desc, &b_desc, nullptr, &plan, &kinfo);
    plan.free(&plan);
}

template <class T> void Level3<T>::triangles() {
    for (auto [order, other] : shapes)
        for (char side : {'L', 'R'})
            for (char uplo : {'U', 'L'})
                for (char trans : {'N', 'T', 'C'})
                    for (char diag : {'N', 'U'}) {
                        SCOPED_TRACE(testing::Message()
                                     << side << uplo << trans << diag << " " << order << " " << other);
                        int m = side == 'L' ? order : other, n = side == 'L' ? other : order;
                        Triangular<T> a(random, order, uplo, diag);
                        auto whole = op(trans, a.whole);
                        // b stays untouched as the input of both checks; each operation works in
                        // place on a copy of its own.
                        auto b = random_matrix<T>(random, m, n), product = b, solution = b;
                        auto run = [&](std::string name, BlasMatrix<T>& x) {
                            if (small_blocks)
                                run_in_small_blocks(name == "trsm" ? Operation::trsm : Operation::trmm, side, uplo,
                                                    trans, diag, alpha, a.triangle, x);
                            else
                                call<T>(name, side, uplo, trans, diag, m, n, alpha, a.triangle.data(), *a.triangle.ld(),
                                        x.data(), *x.ld());
                        };
                        run("trmm", product);
                        auto expected = side == 'L' ? whole * dense(b) : dense(b) * whole;
                        EXPECT_LE(distance(dense(product), alpha * expected, everywhere), order + 8);
                        EXPECT_TRUE(product.survives(b, everywhere));

                        // The packed form has the triangle's columns one after another without
                        // gaps: for order 3 and 'U' these are (0,0), (0,1), (1,1), (0,2), (1,2),
                        // (2,2). A unit diagonal keeps its places, so the positions do not depend
                        // on diag.
                        if constexpr (!is_complex<T>) {
                            std::vector<T> packed;
                            for (int j = 0; j < order; ++j)
                                for (int i = 0; i < order; ++i)
                                    if (in_triangle(uplo)(i, j)) packed.push_back(a.triangle(i, j));
                            Fenced<T> triangle(packed);
                            auto from_packed = b;
                            // Passes no leading dimension for the triangle, and always goes
                            // through call(), even when small_blocks is set.
                            call<T>("ptrmm", side, uplo, trans, diag, m, n, alpha, triangle.data(), from_packed.data(),
                                    *b.ld());
                            EXPECT_LE(distance(dense(from_packed), alpha * expected, everywhere), order + 8);
                        }

                        run("trsm", solution);
                        // The solution is judged by multiplying it back, not against a known X:
                        // op(A) X must give alpha B, or X op(A) on the right. The sizes of that
                        // product's terms set the tolerance, so the check needs no estimate of how
                        // much A magnifies errors.
                        auto back = side == 'L' ? whole * dense(solution) : dense(solution) * whole;
                        EXPECT_LE(distance(back, alpha * dense(b), everywhere), order + 8);
                        EXPECT_TRUE(solution.survives(b, everywhere));
                    }
}

TYPED_TEST(Level3, SymmetricProducts) { this->symmetric_products(); }
TYPED_TEST(Level3, RankUpdates) { this->rank_updates(); }
TYPED_TEST(Level3, Triangles) { this->triangles(); }
TYPED_TEST(Level3, TrianglesInSmallBlocks) {
    this->small_blocks = true;
    // Neither dimension is a multiple of the block sizes 32, 48 and 12: 110 is 3 * 32 + 14, 2 * 48
    // + 14 and 9 * 12 + 2, while 50 is 4 * 12 + 2. So there are both full blocks and remainders on
    // either side.
    this->shapes = {{110, 50}};
    this->triangles();
}

// --- What else can happen

std::vector<std::string> reports;

TYPED_TEST(Level3, RefusedMemoryChangesNoResult) {
    // The listener captures nothing, so the names are gathered in a global.
    orx_core_listen([](const char* routine, int) { reports.push_back(routine); });
    // 135 complex numbers take as many bytes as 270 real ones of the same precision.
    this->shapes = {{13, 7}, {is_complex<TypeParam> ? 135 : 270, 2}};
    // First a run of 99 requests from the first on, then the second alone, so that an operation
    // has one block in hand when it is refused the next.
    for (auto [from, count] : {std::pair(1, 99), {2, 1}}) {
        refused = {from, count};
        this->symmetric_products();
        this->rank_updates();
        this->triangles();
    }
    refused = {};
    orx_core_listen(nullptr);
    // The first character, the type's letter, is dropped before comparing: SGEMM counts as GEMM.
    // Each of these names has to turn up at least once, which shows that the refusals were really
    // met; further names do no harm.
    for (std::string name : {"GEMM", "SYRK", "SYR2K", "TRMM", "TRSM"})
        EXPECT_TRUE(std::any_of(reports.begin(), reports.end(), [&](auto& r) { return r.substr(1) == name; })) << name;
    // The next type must not pass on the names gathered for this one.
    reports.clear();
}

// Zero scalars clear what they multiply, whatever it holds; only exact ones leave it alone.
TYPED_TEST(Level3, Scalars) {
    using T = TypeParam;
    using Real = real_of<T>;
    const T nan = nan_of<T>();
    for (int n : {4, 9, 70, 140}) {
        SCOPED_TRACE(n);
        BlasMatrix<T> poison(n, n), c(n, n);
        auto filled = [&](T x) { return BlasMatrix<T>(n, n, everywhere, [=](int, int) { return x; }); };
        // With an uplo, the far triangle must still be NaN; without one, every element must have
        // the value. NaN equals nothing, so it is recognised by x != x.
        auto expect_all = [&](const BlasMatrix<T>& x, T value, char uplo = 0) {
            int wrong = 0;
            for (int j = 0; j < n; ++j)
                for (int i = 0; i < n; ++i) {
                    T wanted = uplo && !in_triangle(uplo)(i, j) ? nan : value;
                    wrong += !(same_bits(wanted, nan) ? x(i, j) != x(i, j) : x(i, j) == wanted);
                }
            EXPECT_EQ(wrong, 0);
        };
        auto a = filled(T(1));
        // This one leading dimension is passed for poison and c too, which relies on matrices of
        // equal shape having equal ones.
        int ld = *a.ld();
        // Negative zero compares equal to zero but has other bits, and must act the same.
        for (T zero : {T(0), T(-0.0)}) {
            c = filled(T(3));
            call<T>("symm", 'L', 'U', n, n, zero, poison.data(), ld, poison.data(), ld, T(2), c.data(), ld);
            expect_all(c, T(6));
            call<T>("symm", 'R', 'L', n, n, T(1), a.data(), ld, a.data(), ld, zero, c.data(), ld);
            // A matrix of ones times another gives n everywhere, exactly: 70 for n = 70. The old c
            // must not show through.
            expect_all(c, T(Real(n)));
            c = poison;
            call<T>("syrk", 'U', 'N', n, n, T(1), a.data(), ld, zero, c.data(), ld);
            expect_all(c, T(Real(n)), 'U');
            c = poison;
            call<T>("syr2k", 'L', 'T', n, n, T(1), a.data(), ld, a.data(), ld, zero, c.data(), ld);
            // Two equal terms of n each, so 18 for n = 9.
            expect_all(c, T(Real(2 * n)), 'L');
            for (auto name : {"trmm", "trsm"}) {
                c = poison;
                // With alpha zero, even trsm must clear its right-hand side without touching the
                // NaN triangle.
                call<T>(name, 'L', 'U', 'N', 'N', n, n, zero, poison.data(), ld, c.data(), ld);
                expect_all(c, T(0));
            }
        }
        // Three calls with nothing to add, by alpha = 0 or k = 0, and with beta = 1. The threes
        // must outlast them all, though the inputs are NaN.
        c = filled(T(3));
        call<T>("syrk", 'U', 'N', n, n, T(0), poison.data(), ld, T(1), c.data(), ld);
        call<T>("syr2k", 'U', 'N', n, 0, T(1), poison.data(), ld, poison.data(), ld, T(1), c.data(), ld);
        call<T>("symm", 'L', 'U', n, n, T(0), poison.data(), ld, poison.data(), ld, T(1), c.data(), ld);
        expect_all(c, T(3));
        // A NaN alpha is not zero, so skipping the product would be wrong: the NaN has to arrive
        // in c.
        call<T>("syrk", 'U', 'N', n, n, nan, a.data(), ld, T(1), c.data(), ld);
        for (int i = 0; i < n; ++i) EXPECT_NE(c(i, i), c(i, i));
    }
}

// Integers and powers of two solve exactly. A diagonal element that is too small to be inverted changes nothing.
TYPED_TEST(Level3, ExactSolutions) {
    using T = TypeParam;
    // Both powers are subnormal yet exact, and their reciprocals, 2^140 and 2^1060, overflow the
    // type. Dividing by such an element works, multiplying by its inverse does not.
    constexpr int tiny = std::is_same_v<real_of<T>, float> ? -140 : -1060;
    for (int n : {1, 5, 40, 150})
        for (int scaled : {-1, 0, n - 1})  // a row (on the right, a column) that is tiny altogether
            for (char side : {'L', 'R'})
                for (char uplo : {'U', 'L'}) {
                    SCOPED_TRACE(testing::Message() << n << " " << scaled << side << uplo);
                    auto scale = [&](int i, int j) { return (side == 'L' ? i : j) == scaled ? tiny : 0; };
                    auto power = [](int exponent) { return T(std::ldexp(real_of<T>(1), exponent)); };
                    auto close = [](int i, int j) { return std::abs(i - j) <= 2; };
                    // At most three elements of a row or column are not zero: a diagonal of 1, 2
                    // or 4 and neighbours of -1, 0 or 1. With x between -5 and 5, sums stay within
                    // 4 * 5 + 5 + 5 = 30, so no step of the substitution has to round.
                    auto a = [&](int i, int j) {
                        if (!in_triangle(uplo)(i, j) || !close(i, j)) return T(0);
                        return i == j ? power(i % 3) : T(real_of<T>((i + j) % 3 - 1));
                    };
                    auto x = [&](int i, int j) { return T(real_of<T>((i * 7 + j * 3) % 11 - 5)); };
                    // The same row, or column on the right, is scaled in the triangle and in b.
                    // That multiplies both sides of one equation by the same power of two and
                    // leaves x as it was.
                    BlasMatrix<T> triangle(n, n, in_triangle(uplo),
                                           [&](int i, int j) { return mul(a(i, j), power(scale(i, j))); });
                    BlasMatrix<T> b(n, n, everywhere, [&](int i, int j) {
                        T sum = 0;
                        for (int l = 0; l < n; ++l) sum += side == 'L' ? mul(a(i, l), x(l, j)) : mul(x(i, l), a(l, j));
                        return mul(sum, power(scale(i, j)));
                    });
                    call<T>("trsm", side, uplo, 'N', 'N', n, n, T(1), triangle.data(), *triangle.ld(), b.data(),
                            *b.ld());
                    int wrong = 0;
                    for (int j = 0; j < n; ++j)
                        for (int i = 0; i < n; ++i) wrong += b(i, j) != x(i, j);
                    EXPECT_EQ(wrong, 0);
                }
}

}  // namespace
}  // namespace orx
