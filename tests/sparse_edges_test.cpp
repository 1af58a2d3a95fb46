// What single sparse kernels do at their edges; sparse_test.cpp shows that all of them do what their names say.
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {
namespace {

// Passed wherever the kernel is expected to ignore an argument. A kernel that does look at one
// reads through a null pointer and crashes, so the expectation is checked by the call itself.
constexpr const void* unread = nullptr;

template <class T> struct SparseSolve : testing::Test {
    using Vector = void(const int*, const void*, const void*, const T*, const int*, const int*, const int*, const void*,
                        T*);
    using Block = void(const int*, const int*, const int*, const void*, const void*, const T*, const int*, const int*,
                       const int*, T*, const int*);

    // Coordinates of a 3 by 3 matrix, counted from 0; the second diagonal element of row 1 is the one that counts.
    const int m = 3, nnz = 8, row[8] = {2, 0, 1, 0, 2, 1, 1, 2}, col[8] = {1, 0, 0, 2, 0, 1, 1, 2};
    // Together with row and col this gives the rows (2, 0, 7), (1, 4, 0) and (3, 2, 5), where the
    // 4 at row 1 comes after a 9 for the same place. The elements are in no order, so a kernel
    // cannot rely on finding a row in one piece.
    const T val[8] = {2, 2, 1, 7, 3, 9, 4, 5};

    // The kernel solves in place: y goes in as the right-hand side and comes back as the solution.
    // It is taken by value so that the caller's expected and given vectors stay as they are for
    // the next round.
    std::vector<T> solve(const std::string& code, std::vector<T> y) {
        layer_function<Vector, T>("orx_spblas_avx512_?coo0" + code + "c__svout_seq")(&m, unread, unread, val, row, col,
                                                                                     &nnz, unread, y.data());
        return y;
    }
    // The same for each of n columns, between others that stay.
    std::vector<T> solve_block(const std::string& code, const std::vector<T>& y, int n) {
        // The slice counts columns from 1 and includes its last. With n = 1 the step is 3 and
        // first and last are both 2, so the kernel may write the middle column and has to leave
        // one on each side.
        const int ldc = n + 2, first = 2, last = n + 1;
        std::vector<T> c(m * ldc, T(-1));
        for (int i = 0; i < m; ++i)
            for (int j = 1; j <= n; ++j) c[i * ldc + j] = y[i];
        layer_function<Block, T>("orx_spblas_avx512_?coo0" + code + "c__smout_par")(
            &first, &last, &m, unread, unread, val, row, col, &nnz, c.data(), &ldc);
        // The outer columns must still hold -1, and the solved ones must agree exactly, because
        // they started from the same right-hand side. After that the first of them can speak for
        // all in the comparison with the expected solution.
        std::vector<T> x;
        for (int i = 0; i < m; ++i) {
            EXPECT_EQ(c[i * ldc], T(-1));
            EXPECT_EQ(c[i * ldc + n + 1], T(-1));
            for (int j = 2; j <= n; ++j) EXPECT_EQ(c[i * ldc + j], c[i * ldc + 1]);
            x.push_back(c[i * ldc + 1]);
        }
        return x;
    }
};
TYPED_TEST_SUITE(SparseSolve, AllTypes);

TYPED_TEST(SparseSolve, CoordinatesWithAndWithoutMemory) {
    using T = TypeParam;
    using V = std::vector<T>;
    struct Case {
        std::string code;
        V before, after;
    };
    // For ntln, 2 / 2 = 1, then (9 - 1) / 4 = 2, then (27 - 3 - 2 * 2) / 5 = 4. For ntuu the
    // diagonal is taken as ones: 10, then 8, then 16 - 7 * 10 = -54. The pure diagonal nd_n
    // differs in that both elements of row 1 divide: 72 / 9 / 4 = 2.
    for (const Case& c : {Case{"ntln", {2, 9, 27}, {1, 2, 4}}, Case{"ntlu", {2, 9, 27}, {2, 7, 7}},
                          Case{"ntun", {16, 8, 10}, {1, 2, 2}}, Case{"ntuu", {16, 8, 10}, {-54, 8, 10}},
                          Case{"nd_n", {2, 72, 5}, {1, 2, 1}}})
        for (int refused : {0, 1, 2, 3}) {
            // Zero stands for a run without refusals, the others for runs in which memory is
            // denied at different points. It is set again before every solve so that each starts
            // from the same conditions, whatever the previous call used up. The answers must not
            // depend on it.
            orx_core_refuse_memory(refused, refused ? 1 : 0);
            EXPECT_EQ(this->solve(c.code, c.before), c.after) << c.code << refused;
            for (int n : {1, 9}) {
                orx_core_refuse_memory(refused, refused ? 1 : 0);
                EXPECT_EQ(this->solve_block(c.code, c.before, n), c.after) << c.code << refused;
            }
        }
    // The refusal is kept in the core and not in the fixture, so it has to be lifted here or it
    // would reach later tests. The count of live blocks then shows that the paths with refused
    // memory gave back what they had obtained.
    orx_core_refuse_memory(0, 0);
    EXPECT_EQ(orx_core_live_blocks(), 0);
}

// The general product that leaves C alone and works in two arrays of the caller.
TYPED_TEST(SparseSolve, CoordinatesInWorkArrays) {
    using T = TypeParam;
    Random random;
    // Coordinates count from 1 and are unsorted. The place (3, 1) occurs twice and both values
    // have to be added. No row is above 3 and no column above 5, so the same elements fit both
    // shapes below.
    const int nnz = 7, rows[] = {1, 3, 3, 2, 1, 3, 3}, columns[] = {5, 1, 1, 2, 4, 3, 2};
    const std::vector<T> val = random.numbers<T>(nnz);
    const T alpha = random.number<T>();
    for (auto [m, k] : {std::pair(3, 5), {6, 5}})
        for (auto [first, last] : {std::pair(1, 1), {3, 20}, {4, 3}}) {
            const int rest = std::max(m, k), ldb = rest + 1;
            // One element lies between the columns of b, and the one after the last column is left
            // out. For m = 3, k = 5 and last = 20 the step is 6 and 119 elements are made; the
            // last one used is 4 + 19 * 6 = 118, right before the unmapped page.
            const Fenced<T> b(random.numbers<T>(ldb * last - 1));
            Fenced<T> bwork(rest * last), cwork(random.numbers<T>(rest * last));
            const Fenced<T> before = cwork;
            layer_function<void(const int*, const int*, const int*, const int*, const T*, const T*, const int*,
                                const int*, const int*, const T*, const int*, const void*, const void*, T*, T*),
                           T>("orx_spblas_avx512_?coo1ng__c__mmout_par")(&first, &last, &m, &k, &alpha, val.data(),
                                                                         rows, columns, &nnz, b.data(), &ldb, unread,
                                                                         unread, bwork.data(), cwork.data());
            for (int i = 0; i < rest; ++i)
                for (int j = 0; j < last; ++j) {
                    // The product is added to what cwork held. Columns before first get no terms,
                    // so there the expected value is the old one.
                    Exact<T> sum = exact(before[i * last + j]);
                    for (int p = 0; p < nnz && j + 1 >= first; ++p)
                        if (rows[p] == i + 1) sum += exact(alpha) * exact(val[p]) * exact(b[columns[p] - 1 + j * ldb]);
                    EXPECT_LE(roundings(cwork[i * last + j], sum, 10), 4);
                    // At the end bwork holds the transpose of cwork, for all columns up to last
                    // and not just for those of the slice.
                    EXPECT_EQ(bwork[i + j * rest], cwork[i * last + j]);
                }
        }
}

// Diagonals near and far, more of them than are taken at once: a solve undoes the product of the same letters.
TYPED_TEST(SparseSolve, DiagonalsNearAndFar) {
    using T = TypeParam;
    Random random;
    const int m = 500, n = 2, first = 1;
    const T one = 1;
    std::vector<int> distances;
    // Steps of 5 far from the main diagonal and of 1 near it: -500, -495 and so on to -5, then -4
    // to 8, then 13 to 498. That makes 211 diagonals with the main one at position 105. The
    // distance -500 lies wholly outside the matrix and must contribute nothing.
    for (int d = -m; d <= m; d += std::abs(d) < 8 ? 1 : 5) distances.push_back(d);
    const int count = int(distances.size()),
              main = int(std::find(distances.begin(), distances.end(), 0) - distances.begin()) + 1;
    std::vector<T> val = random.numbers<T>(size_t(m) * count);
    // Small elements beside a diagonal near 1 keep the solve from magnifying the roundings of the
    // product, without which the bound of 100 below would mean little.
    for (T& v : val) v *= real_of<T>(0.01);
    for (int i = 0; i < m; ++i) val[(main - 1) * m + i] += T(1);
    for (std::string code : {"ntln", "ntun", "ttln", "ttun", "ntlu", "ttuu"}) {
        const std::vector<T> x = random.numbers<T>(m * n);
        std::vector<T> y(m * n);
        const bool lower = code[2] == 'l';
        // Positions count from 1 and leave out the main diagonal, which is passed separately: 1 to
        // 104 for the lower triangle and 106 to 211 for the upper one.
        const int from = lower ? 1 : main + 1, to = lower ? main - 1 : count;
        layer_function<void(const int*, const int*, const int*, const int*, const T*, const T*, const int*, const int*,
                            const int*, const T*, const int*, const void*, T*, const int*),
                       T>("orx_spblas_avx512_?dia1" + code + "f__mmout_par")(
            &first, &n, &m, &m, &one, val.data(), &m, distances.data(), &count, x.data(), &m, unread, y.data(), &m);
        layer_function<void(const int*, const int*, const int*, const T*, const int*, const int*, const void*, T*,
                            const int*, const int*, const int*, const int*, const int*),
                       T>("orx_spblas_avx512_?dia1" + code + "f__smout_par")(
            &first, &n, &m, val.data(), &m, distances.data(), unread, y.data(), &m, &from, &to, &main, &main);
        for (int i = 0; i < m * n; ++i) ASSERT_LE(roundings(y[i], exact(x[i]), 1), 100) << code << " " << i;
    }
}

TEST(DiagonalRanges, OfEachTriangle) {
    struct Case {
        std::vector<int> distances, ln, lu, un, uu;
    };
    // The first two numbers bound the diagonals beside the main one, counted from 1: for {-3, -1,
    // 0, 2} they are 1 to 2 below and 4 to 4 above. Without lower diagonals, as in {0, 1, 5}, the
    // range is 1 to 0. The fifth is -1 when an n form finds no distance 0, while u forms give 0.
    // The forms can differ otherwise too: for {-4, -2, 0}, un starts at 3 and uu at 4.
    for (const Case& c : {Case{{-3, -1, 0, 2}, {1, 2, 1, 3, 0}, {1, 2, 1, 3, 0}, {4, 4, 3, 4, 0}, {4, 4, 3, 4, 0}},
                          Case{{-3, -1, 2}, {1, 2, 1, 3, -1}, {1, 2, 1, 3, 0}, {3, 3, 3, 3, -1}, {3, 3, 3, 3, 0}},
                          Case{{0, 1, 5}, {1, 0, 1, 1, 0}, {1, 0, 1, 1, 0}, {2, 3, 1, 3, 0}, {2, 3, 1, 3, 0}},
                          Case{{-4, -2, 0}, {1, 2, 1, 3, 0}, {1, 2, 1, 3, 0}, {3, 3, 3, 3, 0}, {4, 3, 3, 3, 0}},
                          Case{{-2, -1}, {1, 2, 1, 3, -1}, {1, 2, 1, 3, 0}, {2, 2, 3, 2, -1}, {3, 2, 3, 2, 0}},
                          Case{{1, 2}, {1, 0, 1, 1, -1}, {1, 0, 1, 1, 0}, {2, 2, 1, 2, -1}, {1, 2, 1, 2, 0}}}) {
        // The array ends at an unmapped page, so a search for a main diagonal that is not in the
        // list faults if it runs past the end.
        const Fenced<int> idiag(c.distances);
        const int ndiag = int(c.distances.size());
        auto find = [&](const std::string& form) {
            std::vector<int> found(5);
            layer_function<void(const int*, const int*, int*, int*, int*, int*, int*)>(
                "orx_spblas_avx512_find_diag_par_" + form)(idiag.data(), &ndiag, &found[0], &found[1], &found[2],
                                                           &found[3], &found[4]);
            return found;
        };
        EXPECT_EQ(find("ln"), c.ln);
        EXPECT_EQ(find("lu"), c.lu);
        EXPECT_EQ(find("un"), c.un);
        EXPECT_EQ(find("uu"), c.uu);
    }
}

// One equation d x = b with compressed rows, for n equal columns.
template <class T> T quotient(const std::string& code, T b, T d, int n) {
    const int m = 1, first = 1, shift = 0, row[] = {0, 1}, col = 0;
    std::vector<T> c(n, b);
    layer_function<void(const int*, const int*, const int*, const void*, const void*, const T*, const int*, const int*,
                        const int*, T*, const int*, const int*),
                   T>("orx_spblas_avx512_?csr0" + code + "c__smout_par")(&first, &n, &m, &n, unread, &d, &col, row,
                                                                         row + 1, c.data(), &n, &shift);
    // Every column has the same equation, so those handled in full vectors and those left over
    // must agree to the last bit, signs of zero and infinity included.
    for (const T& x : c) EXPECT_TRUE(same_bits(x, c[0]));
    return c[0];
}

template <class T> struct ComplexDivision : testing::Test {};
using ComplexTypes = testing::Types<std::complex<float>, std::complex<double>>;
TYPED_TEST_SUITE(ComplexDivision, ComplexTypes);

TYPED_TEST(ComplexDivision, NeitherOverflowsNorLosesInfinities) {
    using T = TypeParam;
    using R = real_of<T>;
    // For float, big is 2^96: its square would overflow, though the quotients below are ordinary
    // numbers. Dividing by |d| squared without scaling would lose them.
    const R big = std::ldexp(R(1), std::numeric_limits<R>::max_exponent * 3 / 4),
            inf = std::numeric_limits<R>::infinity();
    // For float this is 2^-96 / 2^34 = 2^-130, below the normal range, and its inverse 2^130
    // exceeds the largest float. Multiplying by an inverse therefore cannot give the expected 0.5
    // - 0.5i.
    const R tiny = 1 / big / std::ldexp(R(1), std::numeric_limits<R>::max_exponent / 4 + 2);  // its inverse is infinite
    for (int n : {1, 3, 9}) {
        for (std::string code : {"ntln", "ttln"}) {
            EXPECT_EQ(quotient(code, T(big), T(big, big), n), T(0.5, -0.5));
            EXPECT_EQ(quotient(code, T(tiny), T(tiny, tiny), n), T(0.5, -0.5));
            EXPECT_EQ(quotient(code, T(big, -big), T(0, big), n), T(-1, -1));
        }
        // The transpose of a lower triangle is known for the division that recovers infinities.
        EXPECT_EQ(quotient("ttln", T(1, 1), T(0, 0), n), T(inf, inf));
        // The sign of the zero must reach the result: negative zero in the real part turns both
        // infinities around.
        EXPECT_EQ(quotient("ttln", T(1, 1), T(-0.0, 0), n), T(-inf, -inf));
        EXPECT_EQ(quotient("ttln", T(inf, inf), T(2, 0), n), T(inf, inf));
        EXPECT_EQ(quotient("ttln", T(1, 2), T(inf, 0), n), T(0, 0));
        // This form makes no such repair, and the test holds it to NaN in both parts, so a change
        // that unifies the two divisions will show up here.
        T lost = quotient("ntln", T(1, 1), T(0, 0), n);
        EXPECT_TRUE(std::isnan(lost.real()) && std::isnan(lost.imag()));
    }
}

}  // namespace
}  // namespace orx
