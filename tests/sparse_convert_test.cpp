// Conversions of sparse matrices: what comes out stands for the same dense matrix, and so does what comes back.
#include <numeric>

#include "tests/sparse_matrix.hpp"

namespace orx {
namespace {

// Adds nothing to SparseMatrices beyond a suite name of its own. The tests below run once for each
// type in AllTypes, which they see as TypeParam.
template <class T> struct SparseConversion : SparseMatrices<T> {};
TYPED_TEST_SUITE(SparseConversion, AllTypes);

using Job = Fenced<int>;

TYPED_TEST(SparseConversion, ColumnsAndBack) {
    using T = TypeParam;
    Random random;
    for (int n : {0, 1, 9, 40})
        for (auto [base, other] : {std::pair(0, 0), {0, 1}, {1, 0}, {1, 1}}) {
            auto a = random_sparse<T>(random, n, n, shuffled, base);
            Sparse<T> columns(n, n, a.entries(), other), back(n, n, a.entries(), base);
            int info = -7;
            // Slot 0 of the job is the direction, 0 for rows to columns and 1 for the way back;
            // slots 1 and 2 are the bases of the two sides. The row arrays come first in both
            // directions. A last slot of 0 leaves the values out, so the final call can pass null
            // for them.
            call<T>("orx_?csrcsc", Job({0, base, other, 0, 0, 1}), n, a.val, a.col, a.start, columns.val, columns.col,
                    columns.start, &info);
            EXPECT_EQ(info, 0);
            EXPECT_EQ(columns.dense(), a.dense().transposed());
            call<T>("orx_?csrcsc", Job({1, base, other, 0, 0, 1}), n, back.val, back.col, back.start, columns.val,
                    columns.col, columns.start, &info);
            EXPECT_EQ(back.dense(), a.dense());
            EXPECT_TRUE(columns.ascends() && back.ascends());
            call<T>("orx_?csrcsc", Job({0, base, other, 0, 0, 0}), n, nullptr, a.col, a.start, nullptr, columns.col,
                    columns.start, &info);
            EXPECT_TRUE(columns.ascends());
        }
}

TYPED_TEST(SparseConversion, CoordinatesAndBack) {
    using T = TypeParam;
    Random random;
    for (int n : {0, 1, 12})
        for (auto [base, other] : {std::pair(0, 1), {1, 0}, {1, 1}}) {
            auto a = random_sparse<T>(random, n, 2 * n, shuffled, base);
            const int entries = a.entries();
            Fenced<T> val(entries);
            Fenced<int> row(entries), col(entries);
            int nnz = -7, info = -7;
            auto convert = [&](Job job, Sparse<T>& a) {
                call<T>("orx_?csrcoo", job, n, a.val, a.col, a.start, &nnz, val, row, col, &info);
                return info;
            };
            // Slot 4 is the room for entries, and one too few gives 1. A last slot of 0 gives 2.
            // In both cases nnz keeps its -7.
            EXPECT_EQ(convert(Job({0, base, other, 0, entries - 1, 3}), a), 1);
            EXPECT_EQ(convert(Job({0, base, other, 0, entries, 0}), a), 2);
            EXPECT_EQ(nnz, -7);
            EXPECT_EQ(convert(Job({0, base, other, 0, entries, 3}), a), 0);
            EXPECT_EQ(nnz, entries);
            Dense<T> sum{n, 2 * n};
            // Adding instead of assigning makes a coordinate that comes twice show up as a wrong
            // sum.
            for (int k = 0; k < nnz; ++k) sum(row[k] - other, col[k] - other) += val[k];
            EXPECT_EQ(sum, a.dense());

            for (int k = 0; k < nnz / 2; ++k) {  // any order will do for the way back
                int from = random.whole(0, nnz - 1);
                std::swap(val[k], val[from]), std::swap(row[k], row[from]), std::swap(col[k], col[from]);
            }
            Sparse<T> back(n, 2 * n, entries, base), pointers(n, 2 * n, 0, base);
            EXPECT_EQ(convert(Job({2, base, other, 0, 0, 0}), back), 0);
            EXPECT_EQ(back.dense(), a.dense());
            EXPECT_TRUE(back.ascends());
            EXPECT_EQ(convert(Job({1, base, other, 0, 0, 0}), back), 0);
            EXPECT_EQ(back.dense(), a.dense());
            // pointers has no room for entries, so a last slot of 1 may write row pointers alone.
            // They match those of a, because shuffling does not change how many entries a row has.
            convert(Job({2, base, other, 0, 0, 1}), pointers);
            EXPECT_TRUE(std::equal(pointers.start.begin(), pointers.start.end(), a.start.begin()));
            // A last slot of 2 fills in columns and values one for one in the order of the
            // coordinates; the base is the one thing that changes.
            convert(Job({2, base, other, 0, 0, 2}), back);  // as they come
            for (int k = 0; k < nnz; ++k) EXPECT_TRUE(back.val[k] == val[k] && back.col[k] - base == col[k] - other);
        }
}

TYPED_TEST(SparseConversion, DiagonalsAndBack) {
    using T = TypeParam;
    Random random;
    for (int m : {0, 1, 5, 20})
        for (auto [base, rest_base] : {std::pair(0, 1), {1, 0}}) {
            auto a = random_sparse<T>(random, m, m, shuffled, base);
            // An m x m matrix has 2m - 1 diagonals, 39 for m = 20. For m = 0 the formula alone
            // would give -1.
            const int most = std::max(0, 2 * m - 1), ld = m + 3;
            Fenced<T> val(std::vector<T>(most * ld, nan_of<T>()));
            Fenced<int> distance(most);
            int count = -7, info = -7;
            Sparse<T> rest(m, m, a.entries(), rest_base), back(m, m, a.entries(), base), none(m, m, 0, rest_base);
            auto convert = [&](Job job, Sparse<T>& a, Sparse<T>& rest) {
                call<T>("orx_?csrdia", job, m, a.val, a.col, a.start, val, ld, distance, &count, rest.val, rest.col,
                        rest.start, &info);
            };
            // With 11 the routine chooses the diagonals itself and keeps no rest. They come with
            // the most entries first and equally full ones by rising distance, which the loop
            // below checks pair by pair.
            convert(Job({0, base, rest_base, 0, 0, 11}), a, none);
            EXPECT_EQ(none.entries(), 0);
            for (int d = 1; d < count; ++d) {
                auto entries = [&](int d) {
                    int found = 0;
                    for (int i = 0; i < m; ++i) {
                        int j = i + distance[d];
                        found += j >= 0 && j < m && a.dense()(i, j) != T(0);
                    }
                    return found;
                };
                EXPECT_TRUE(entries(d) < entries(d - 1) ||
                            (entries(d) == entries(d - 1) && distance[d] > distance[d - 1]));
            }
            convert(Job({1, base, rest_base, 0, 0, 0}), back, none);
            EXPECT_EQ(back.dense(), a.dense());

            if (m < 5) continue;  // some diagonals of the caller's choice, one twice, one outside; the rest stays apart
            distance = std::vector<int>(most), count = 4;
            // The distance is j - i: the main diagonal, the second one below it, the main one
            // again, and one just outside the matrix.
            distance[0] = 0, distance[1] = -2, distance[2] = 0, distance[3] = m;
            // The separate case has to come first: the in-place one replaces rest by a matrix in
            // the other base.
            for (bool in_place : {false, true}) {
                Sparse<T> source = a;
                if (in_place) convert(Job({0, base, base, 0, 0, 1}), source, source), rest = source, rest.base = base;
                else convert(Job({0, base, rest_base, 0, 0, 1}), source, rest);
                auto left = rest.dense();
                for (int i = 0; i < m; ++i)
                    for (int d : {0, 1, 2}) {
                        int j = i + distance[d];
                        // Entries go to the first of two equal diagonals, and the second holds
                        // zeros. Places before the first column are zero as well: for i = 1 and
                        // distance -2, j is -1.
                        T expected = d == 2 || j < 0 ? T(0) : a.dense()(i, j);
                        EXPECT_EQ(val[i + d * ld], expected);
                        // Adding the two diagonals back to the rest has to give a again: no entry
                        // lost, none kept twice.
                        if (d != 2 && j >= 0) left(i, j) += expected;
                    }
                EXPECT_EQ(left, a.dense());
            }
            // The first request for memory is refused, which info has to report as -1.
            orx_core_refuse_memory(1, 1);
            convert(Job({0, base, rest_base, 0, 0, 1}), a, rest);
            EXPECT_EQ(info, -1);
        }
}

TYPED_TEST(SparseConversion, SkylineAndBack) {
    using T = TypeParam;
    Random random;
    for (int m : {0, 1, 4, 15})
        for (int upper : {0, 1})
            for (auto [base, other] : {std::pair(0, 1), {1, 0}}) {
                auto a = random_sparse<T>(random, m, m, shuffled, base);  // the first column may come last
                Dense<T> triangle = a.dense();
                int size = 0;
                for (int k = 0; k < m; ++k) {
                    int first = k;
                    for (int l = 0; l < k; ++l) {
                        (upper ? triangle(k, l) : triangle(l, k)) = T(0);
                        if ((upper ? triangle(l, k) : triangle(k, l)) != T(0)) first = std::min(first, l);
                    }
                    // Row or column k is stored from its first nonzero through the diagonal: first
                    // = 1 and k = 4 take 4 elements. An empty one still takes 1 for the diagonal.
                    size += k - first + 1;
                }
                // Starting from nan shows gaps in the skyline that were not set to zero: they
                // would break the comparison of back with triangle.
                Fenced<T> val(std::vector<T>(size, nan_of<T>()));
                Fenced<int> start(m + 1);
                int info = -7;
                auto convert = [&](Job job, Sparse<T>& a) {
                    call<T>("orx_?csrsky", job, m, a.val, a.col, a.start, val, start, &info);
                };
                convert(Job({0, base, other, upper, 0, 1}), a);
                EXPECT_EQ(start[0], other);
                EXPECT_EQ(start[m] - start[0], size);
                EXPECT_EQ(info, -7);
                convert(Job({0, base, other, upper, size - 1, 0}), a);
                EXPECT_EQ(info, 1);
                convert(Job({0, base, other, upper, size, 0}), a);
                EXPECT_EQ(info, 0);
                Sparse<T> back(m, m, a.entries(), base);
                convert(Job({1, base, other, upper, 0, 0}), back);
                EXPECT_EQ(back.dense(), triangle);
                EXPECT_TRUE(back.ascends());
            }
}

TYPED_TEST(SparseConversion, SkylineTooLongToCountIsRefused) {
    using T = TypeParam;
    const int m = 100000;  // a full first column: 5 10^9 elements
    Sparse<T> a(m, m, m);
    std::fill(a.col.begin(), a.col.end(), 1);
    std::iota(a.start.begin(), a.start.end(), 1);
    Fenced<int> start(m + 1);
    int info = 0;
    call<T>("orx_?csrsky", Job({0, 1, 1, 0, 1000, 0}), m, a.val, a.col, a.start, nullptr, start, &info);
    // Row k needs k elements, together 100000 * 100001 / 2 = 5000050000, more than a 32-bit int
    // can hold. The answer has to be the same 1 as for too little room, with no value written, as
    // val is null.
    EXPECT_EQ(info, 1);
}

TYPED_TEST(SparseConversion, BlocksAndBack) {
    using T = TypeParam;
    Random random;
    for (int m : {0, 1, 6, 17})
        for (int size : {1, 2, 3, 7})
            for (auto [base, other] : {std::pair(0, 1), {1, 0}}) {
                auto a = random_sparse<T>(random, m, m, shuffled, base);
                // Rounded up: m = 17 and size = 3 give 6 block rows, the last one partly outside
                // the matrix. step leaves one unused element behind each block.
                const int rows = (m + size - 1) / size, step = size * size + 1;
                int blocks = -7, info = -7;
                auto convert = [&](Job job, int m, int size, int step, Sparse<T>& a, T* val, int* col, int* start) {
                    call<T>("orx_?csrbsr", job, m, size, step, a.val, a.col, a.start, val, col, start, &info);
                    return info;
                };
                // A block size of 0 gives 1. A step smaller than a block, in the next call size *
                // size - 1, gives 2.
                EXPECT_EQ(convert(Job({0, base, other, 0, 0, 1}), m, 0, 1, a, nullptr, nullptr, nullptr), 1);
                EXPECT_EQ(convert(Job({0, base, other, 0, 0, 1}), m, size, step - 2, a, nullptr, nullptr, nullptr), 2);
                // -1 counts the blocks and puts the number where the pointers would go, so the
                // address of one int is enough.
                EXPECT_EQ(convert(Job({0, base, other, 0, 0, -1}), m, size, step, a, nullptr, nullptr, &blocks), 0);
                Fenced<T> val(std::vector<T>(std::max(0, blocks * step - 1), nan_of<T>()));
                Fenced<int> col(blocks), start(rows + 1), structure(blocks);
                convert(Job({0, base, other, 0, 0, 0}), m, size, step, a, nullptr, structure.data(), start.data());
                EXPECT_EQ(start[rows] - start[0], blocks);
                convert(Job({0, base, other, 0, 0, 1}), m, size, step, a, val.data(), col.data(), start.data());
                EXPECT_TRUE(std::equal(col.begin(), col.end(), structure.begin()));
                // nan here means that the gap behind the block was not written. The last block has
                // no gap, as val ends with it.
                for (int k = 0; k < blocks - 1; ++k) EXPECT_NE(val[k * step + step - 1], val[k * step + step - 1]);

                for (int drop_zeros : {0, 1}) {
                    // Without dropping, all elements of the stored blocks come back, zeros
                    // included; with it, just the entries of a.
                    const int entries = drop_zeros ? a.entries() : blocks * size * size;
                    Sparse<T> back(rows * size, rows * size, entries, base);
                    EXPECT_EQ(convert(Job({1, base, other, drop_zeros, 0, 1}), rows, size, step, back, val.data(),
                                      col.data(), start.data()),
                              0);
                    EXPECT_EQ(back.entries(), entries);
                    // back may be larger than a, 18 x 18 for m = 17 and size = 3, so the
                    // comparison covers the m x m corner they share.
                    auto found = back.dense(), expected = a.dense();
                    for (int i = 0; i < m; ++i)
                        for (int j = 0; j < m; ++j) EXPECT_EQ(found(i, j), expected(i, j));
                }
            }
}

TYPED_TEST(SparseConversion, DenseAndBack) {
    using T = TypeParam;
    Random random;
    for (auto [m, n] : {std::pair(0, 3), {3, 0}, {1, 1}, {5, 12}, {12, 5}})
        for (int by_columns : {0, 1})
            for (int part : {0, 1, 2})
                for (int base : {0, 1}) {
                    SCOPED_TRACE(testing::Message() << m << " x " << n << " part " << part);
                    const int ld = (by_columns ? m : n) + 2;
                    Fenced<T> dense(std::vector<T>(std::max(0, (by_columns ? n : m) * ld - 2), nan_of<T>()));
                    auto at = [&](int i, int j) -> T& { return dense[by_columns ? i + j * ld : i * ld + j]; };
                    // 0 is the lower triangle and 1 the upper one, both with the diagonal; 2 is
                    // the whole matrix.
                    auto inside = [&](int i, int j) { return part == 2 || (part == 0 ? j <= i : j >= i); };
                    auto source = random_sparse<T>(random, m, n).dense();
                    int entries = 0, last = 0, info;
                    for (int i = 0; i < m; ++i)
                        for (int j = 0; j < n; ++j) {
                            // Zeros go in as -0.0 and still have to be taken for zeros, not stored
                            // as entries.
                            at(i, j) = source(i, j) == T(0) ? T(-0.0) : source(i, j);
                            if (source(i, j) != T(0) && inside(i, j)) ++entries, last = i + 1;
                        }
                    Sparse<T> a(m, n, entries, base), counted(m, n, 0, base);
                    auto convert = [&](Job job, Sparse<T>& a) {
                        call<T>("orx_?dnscsr", job, m, n, dense, ld, a.val, a.col, a.start, &info);
                        return info;
                    };
                    EXPECT_EQ(convert(Job({0, by_columns, base, part, 0, 0}), counted), 0);
                    EXPECT_EQ(counted.entries(), entries);
                    if (entries) {
                        // With one entry too few, info names the one-based row of the entry that
                        // did not fit.
                        EXPECT_EQ(convert(Job({0, by_columns, base, part, entries - 1, 1}), a), last);
                    }
                    // Room -1 sets no limit, and entries is the exact fit.
                    for (int room : {-1, entries}) EXPECT_EQ(convert(Job({0, by_columns, base, part, room, 1}), a), 0);
                    EXPECT_TRUE(a.ascends());

                    for (int i = 0; i < m; ++i)
                        for (int j = 0; j < n; ++j) at(i, j) = T(9);
                    EXPECT_EQ(convert(Job({1, by_columns, base, part, 0, 0}), a), 0);
                    // Zeros inside the part are written too, while places outside it keep their 9.
                    for (int i = 0; i < m; ++i)
                        for (int j = 0; j < n; ++j) EXPECT_EQ(at(i, j), inside(i, j) ? source(i, j) : T(9));
                    if (!entries) continue;
                    a.col[entries - 1] = n + base;  // a column that does not exist
                    // Entries lie row by row, so the spoiled one belongs to row last, and info has
                    // to name that row.
                    EXPECT_EQ(convert(Job({1, by_columns, base, part, 0, 0}), a), last);
                }
}

}  // namespace
}  // namespace orx
