// Sums, products and skylines of sparse matrices, and the small services around them.
#include <numeric>

#include "tests/sparse_matrix.hpp"

namespace orx {
namespace {

// Adds nothing to SparseMatrices; the separate name gives this suite its own registration. Each
// test body runs once for each type in AllTypes and sees it as TypeParam.
template <class T> struct SparseAlgebra : SparseMatrices<T> {};
TYPED_TEST_SUITE(SparseAlgebra, AllTypes);

// --- Sorting ---

TYPED_TEST(SparseAlgebra, SortKeepsTheKnownOrderOfEqualColumns) {
    using T = TypeParam;
    struct Case {
        std::vector<int> before, after, places;
    };
    // The sort is not stable, and its exact order is checked too: in {2, 1, 2, 1} the two 1s stand
    // at places 2 and 4 and come out as 4, 2, while the two 2s keep their order 1, 3.
    for (const Case& c : {Case{{3, 2, 1}, {1, 2, 3}, {3, 2, 1}}, Case{{2, 1, 2, 1}, {1, 1, 2, 2}, {4, 2, 1, 3}},
                          Case{{5, 5}, {5, 5}, {2, 1}}, Case{{5, 5, 5}, {5, 5, 5}, {3, 2, 1}},
                          Case{{1, 4, 6}, {1, 4, 6}, {1, 2, 3}}, Case{{7}, {7}, {1}}}) {
        int n = int(c.before.size());
        Fenced<int> start(std::vector<int>{1, n + 1}), col(c.before);
        Fenced<T> val(n);
        for (int k = 0; k < n; ++k) val[k] = T(k + 1);
        call<T>("?sortrow", 1, 1, start, col, val);
        for (int k = 0; k < n; ++k) {
            EXPECT_EQ(col[k], c.after[k]);
            EXPECT_EQ(val[k], T(c.places[k]));
        }
    }
}

TYPED_TEST(SparseAlgebra, SortTouchesTheNamedRowsInEitherBase) {
    using T = TypeParam;
    // The pointers move with the base, but the row number 2 in the call does not: rows are
    // numbered from 1 in both cases.
    for (int base : {0, 1}) {
        Fenced<int> start(std::vector<int>{base, base + 3, base + 5, base + 7}), col({9, 8, 7, 6, 5, 4, 3});
        Fenced<T> val(std::vector<T>{1, 2, 3, 4, 5, 6, 7});
        call<T>("?sortrow", 2, 2, start, col, val);
        EXPECT_EQ(std::vector<int>(col.begin(), col.end()), (std::vector<int>{9, 8, 7, 5, 6, 4, 3}));
        EXPECT_EQ(std::vector<T>(val.begin(), val.end()), (std::vector<T>{1, 2, 3, 5, 4, 6, 7}));
    }
}

TYPED_TEST(SparseAlgebra, SortTakesLongRowsInAnyOrder) {
    using T = TypeParam;
    const int n = 50000;
    std::vector<int> up(n), pipe(n), mixed(n);
    std::iota(up.begin(), up.end(), 1);
    for (int k = 0; k < n; ++k) pipe[k] = k < n / 2 ? 2 * k + 1 : 2 * (n - k);
    // 7919 shares no factor with 50000, so the remainders run through 0 to 49999 once each. A new
    // n or factor has to stay coprime, or columns repeat.
    for (int k = 0; k < n; ++k) mixed[k] = int(k * 7919ll % n) + 1;
    std::vector<int> down(up.rbegin(), up.rend());
    for (auto& order : {up, down, pipe, mixed}) {
        Fenced<int> start(std::vector<int>{1, n + 1}), col(order);
        Fenced<T> val(n);
        for (int k = 0; k < n; ++k) val[k] = T(col[k]);
        call<T>("?sortrow", 1, 1, start, col, val);
        for (int k = 0; k < n; ++k) ASSERT_TRUE(col[k] == k + 1 && val[k] == T(k + 1)) << k;
    }
}

// --- Results in compressed rows ---

enum Request { everything, count, fill };

// Runs an operation in all its stages. run(request, c, room, info) calls it; the answer is the finished matrix.
template <class T, class Run> Sparse<T> in_all_stages(int m, int n, int most_entries, Run run, bool counts_are_rows) {
    // The count sizes the later matrices, and the run with ample room is the reference. The fill
    // on counted pointers and the run with exact room are compared with it. The enumerators reach
    // the routine as the numbers 0, 1 and 2, so their order matters.
    Sparse<T> counted(m, n, 0), all(m, n, most_entries);
    int info = -7;
    run(count, counted, 0, info);
    EXPECT_EQ(info, 0);
    if (counts_are_rows) {
        // The count leaves the number of entries of row i in start[i + 1]. Putting 1 in front and
        // adding up in rising order makes one-based pointers: counts 2, 0, 3 become 1, 3, 3, 6.
        counted.start[0] = 1;
        for (int i = 0; i < m; ++i) counted.start[i + 1] += counted.start[i];
    }
    const int entries = counted.entries();
    EXPECT_LE(entries, most_entries);
    // The assignment yields info itself, so it is reset and passed by reference in one go. An info
    // left unwritten stays -7 and is noticed.
    run(everything, all, most_entries, info = -7);
    EXPECT_EQ(info, 0);

    Sparse<T> filled(m, n, entries), exact(m, n, entries), tight(m, n, std::max(0, entries - 1));
    // The fill works on the row pointers from the count. It is given room 0, and success is
    // expected all the same.
    filled.start = counted.start;
    run(fill, filled, 0, info = -7);
    EXPECT_EQ(info, 0);
    run(everything, exact, entries, info = -7);
    EXPECT_EQ(info, 0);
    for (const Sparse<T>* same : {&filled, &exact}) {
        EXPECT_TRUE(std::equal(all.start.begin(), all.start.end(), same->start.begin()));
        EXPECT_TRUE(std::equal(same->col.begin(), same->col.end(), all.col.begin()));
        EXPECT_TRUE(std::equal(same->val.begin(), same->val.end(), all.val.begin()));
    }
    if (entries) {  // one entry too few is noticed in the last row that has any, and nothing is written beyond the room
        run(everything, tight, entries - 1, info = -7);
        // Finds the one-based number of the last row with entries. With m = 3 and pointers 1, 3,
        // 3, 3 it steps back over rows 3 and 2 and stops at 1. Since entries is not zero, it
        // cannot run below row 1.
        int last = m;
        while (all.start[last - 1] == all.start[last]) --last;
        EXPECT_EQ(info, last);
        EXPECT_TRUE(std::equal(all.start.begin(), all.start.begin() + last, tight.start.begin()));
    }
    return exact;
}

TYPED_TEST(SparseAlgebra, Sums) {
    using T = TypeParam;
    Random random;
    const T beta = small_number<T>(random);
    for (auto [m, n] : {std::pair(1, 1), {5, 9}, {9, 5}, {20, 20}, {0, 3}})
        for (Order order : {ascending, shuffled}) {
            SCOPED_TRACE(testing::Message() << m << " x " << n << " order " << order);
            // Shuffled operands go with 3, which sorts the rows of both operands in place: the
            // check further down finds a and b ascending after the calls.
            const int sort = order == shuffled ? 3 : 0;
            auto a = random_sparse<T>(random, m, n, order), b = random_sparse<T>(random, m, n, order);
            auto bt = random_sparse<T>(random, n, m, order);
            auto c = in_all_stages<T>(
                m, n, m * n,
                [&](int request, Sparse<T>& c, int room, int& info) {
                    call<T>("?mcsradd_notr", 1, m, request, sort, a.val, a.col, a.start, beta, b.val, b.col, b.start,
                            c.val, c.col, c.start, room, &info);
                },
                true);
            EXPECT_EQ(c.dense(), sum(a.dense(), beta, b.dense()));
            EXPECT_TRUE(c.ascends() && a.ascends() && b.ascends());
            for (int conjugate : {0, 1})
                for (int block : {1, 3, 100}) {
                    auto c = in_all_stages<T>(
                        m, n, m * n,
                        [&](int request, Sparse<T>& c, int room, int& info) {
                            call<T>("?mcsradd_tr", conjugate, m, n, request, sort, a.val, a.col, a.start, beta, bt.val,
                                    bt.col, bt.start, c.val, c.col, c.start, room, block, &info);
                        },
                        true);
                    EXPECT_EQ(c.dense(), sum(a.dense(), beta, bt.dense().transposed(conjugate)));
                    EXPECT_TRUE(c.ascends());
                }
        }
}

TYPED_TEST(SparseAlgebra, Products) {
    using T = TypeParam;
    Random random;
    for (auto [m, k, n] : {std::tuple(1, 1, 1), {6, 10, 13}, {20, 3, 7}, {7, 30, 2}, {4, 0, 3}, {0, 4, 3}}) {
        SCOPED_TRACE(testing::Message() << m << " " << k << " " << n);
        auto a = random_sparse<T>(random, m, k), b = random_sparse<T>(random, k, n, shuffled);
        auto c = in_all_stages<T>(
            m, n, m * n,
            [&](int request, Sparse<T>& c, int room, int& info) {
                call<T>("?mcsr_notr", 1, m, n, request, 0, a.val, a.col, a.start, b.val, b.col, b.start, c.val, c.col,
                        c.start, room, 0, 0, &info);
            },
            true);
        EXPECT_EQ(c.dense(), product(a.dense(), b.dense()));

        auto right = random_sparse<T>(random, m, n, shuffled);
        for (int conjugate : {0, 1, 2})
            for (int block : {1, 4, 50}) {
                // For ?multcsr_trom 1 conjugates and 2 is a plain transpose. ?multcsr_tr further
                // down conjugates for both, so with complex types 2 tells the two routines apart.
                auto expected = product(a.dense().transposed(conjugate == 1), right.dense());
                // Read and written by the routine. It is not reset between calls, so a lowered
                // value goes back in with the next stage and the next sort.
                int blocks = 7;
                // 0 and 3 have to give ascending rows. -1 and 4 lie outside that range, and for
                // them the order of columns is left open.
                for (int sort : {-1, 0, 3, 4}) {
                    // The count of this routine already delivers finished row pointers, hence
                    // false: adding them up again would spoil them.
                    auto c = in_all_stages<T>(
                        k, n, k * n,
                        [&](int request, Sparse<T>& c, int room, int& info) {
                            call<T>("?multcsr_trom", conjugate, m, k, n, request, sort, block, a.val, a.col, a.start,
                                    right.val, right.col, right.start, c.val, c.col, c.start, room, &blocks, &info);
                        },
                        false);
                    EXPECT_EQ(c.dense(), expected);
                    EXPECT_TRUE(c.ascends() || sort < 0 || sort > 3);
                }
                // The number is capped by the whole blocks that fit into k: k = 10 with block 4
                // lowers 7 to 2, k = 30 with block 1 keeps 7, and k = 1 with block 4 gives 0.
                EXPECT_EQ(blocks, std::min(7, k / block));

                Sparse<T> c(k, n, k * n);
                int info = -7;
                call<T>("?multcsr_tr", conjugate, m, k, n, 0, block, a.val, a.col, a.start, right.val, right.col,
                        right.start, c.val, c.col, c.start, k * n, &info);
                EXPECT_EQ(info, 0);
                EXPECT_EQ(c.dense(), product(a.dense().transposed(conjugate != 0), right.dense()));
                EXPECT_TRUE(c.ascends());
            }
    }
}

TYPED_TEST(SparseAlgebra, ProductsOfSingleRowRanges) {
    using T = TypeParam;
    Random random;
    const int m = 9, n = 8;
    auto a = random_sparse<T>(random, m, 7), b = random_sparse<T>(random, 7, n);
    Sparse<T> whole(m, n, m * n);
    int info;
    call<T>("?mcsr_notr", 1, m, n, 1, 0, a.val, a.col, a.start, b.val, b.col, b.start, nullptr, nullptr, whole.start,
            nullptr, 0, 0, &info);
    whole.start[0] = 1;
    for (int i = 0; i < m; ++i) whole.start[i + 1] += whole.start[i];
    // With finished pointers for the whole matrix each range finds its own place, so separate
    // calls can fill the ranges in any order. The first three cover rows 1 to 9 once each; {4, 3}
    // is empty and must change nothing.
    for (auto [first, last] : {std::pair(6, 9), {1, 2}, {3, 5}, {4, 3}})
        call<T>("?mcsr_notr", first, last, n, 2, 0, a.val, a.col, a.start, b.val, b.col, b.start, whole.val, whole.col,
                whole.start, nullptr, 0, 0, &info);
    EXPECT_EQ(whole.dense(), product(a.dense(), b.dense()));
}

TYPED_TEST(SparseAlgebra, ProductLeavesOutWhatCancels) {
    using T = TypeParam;
    // (1 1)^T (1 2; -1 nan): the first entry cancels, the second is no number.
    Fenced<T> a(std::vector<T>{1, 1}), b(std::vector<T>{1, 2, -1, nan_of<T>()}), c(2);
    Fenced<int> ja({1, 1}), ia({1, 2, 3}), jb({1, 2, 1, 2}), ib({1, 3, 5}), jc(2), ic(2);
    int info;
    auto run = [&](int request, const void* room) {
        call<T>("?multcsr_tr", 0, 2, 1, 2, request, 1, a, ja, ia, b, jb, ib, c, jc, ic, room, &info);
    };
    run(1, nullptr);
    EXPECT_EQ(ic[1], 3);  // the count goes by the structure
    // 2 comes first because it works on the pointers the count has left in ic. It lowers ic[1]
    // from 3 to 2, as the cancelled entry is dropped. Room for one entry is therefore enough,
    // although the structure has two.
    for (int request : {2, 0}) {
        int room = 1;
        run(request, &room);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(ic[1], 2);
        EXPECT_EQ(jc[0], 2);
        EXPECT_NE(c[0], c[0]);
    }
    run(0, nullptr);  // no room at all
    EXPECT_EQ(info, 1);
}

TYPED_TEST(SparseAlgebra, DenseProducts) {
    using T = TypeParam;
    Random random;
    const int m = 20, k = 17, n = 33, ld = m + 2;
    auto a = random_sparse<T>(random, m, k, shuffled), b = random_sparse<T>(random, k, n, shuffled);
    auto at = random_sparse<T>(random, k, m, shuffled);
    for (int conjugate : {0, 2})
        for (bool transposed : {false, true}) {
            auto expected = transposed
                                ? product(at.dense().transposed(conjugate), b.dense())
                                : product(conjugate ? a.dense().transposed(true).transposed() : a.dense(), b.dense());
            // Starting from nan shows that the rows asked for are overwritten, not added to, and
            // that the others stay untouched. The array ends with row m of the last column,
            // without the padding.
            Fenced<T> c(std::vector<T>(ld * n - 2, nan_of<T>()));
            const int first = transposed ? 1 : 4, last = transposed ? m : 18;
            if (transposed)
                call<T>("?csrmultd_ker_t", conjugate, k, m, n, at.val, at.col, at.start, b.val, b.col, b.start, c, ld);
            else
                call<T>("?csrmultd_ker", conjugate, first, last, n, a.val, a.col, a.start, b.val, b.col, b.start, c,
                        ld);
            for (int j = 0; j < n; ++j)
                for (int i = 0; i < ld && i + j * ld < ld * n - 2; ++i)
                    if (i + 1 >= first && i + 1 <= last) EXPECT_EQ(c[i + j * ld], expected(i, j));
                    else EXPECT_NE(c[i + j * ld], c[i + j * ld]);  // outside the rows asked for
        }
}

TYPED_TEST(SparseAlgebra, RefusedMemoryIsReported) {
    using T = TypeParam;
    Random random;
    const int n = 6;
    auto a = random_sparse<T>(random, n, n);
    Sparse<T> c(n, n, n * n);
    const T beta = 1;
    int blocks = 1, info;
    // Lets the first request for memory fail, then the second, and so on, with a fresh run each
    // time. If a routine makes three requests, runs 1 to 3 have to report a negative info and run
    // 4 goes through.
    auto refused = [&](auto run) {
        for (int request = 1;; ++request) {
            info = 0;
            orx_core_refuse_memory(request, 1);
            run();
            // Fewer requests than the number to refuse: nothing was refused, and the info of this
            // complete run is checked after the loop.
            if (orx_core_memory_requests() < request) break;
            EXPECT_LT(info, 0) << request;
        }
        EXPECT_EQ(info, 0);
    };
    refused([&] {
        call<T>("?mcsradd_tr", 0, n, n, 0, 0, a.val, a.col, a.start, beta, a.val, a.col, a.start, c.val, c.col, c.start,
                n * n, n, &info);
    });
    refused([&] {
        call<T>("?multcsr_trom", 0, n, n, n, 0, 0, n, a.val, a.col, a.start, a.val, a.col, a.start, c.val, c.col,
                c.start, n * n, &blocks, &info);
    });
    refused([&] {
        call<T>("?multcsr_tr", 0, n, n, n, 0, n, a.val, a.col, a.start, a.val, a.col, a.start, c.val, c.col, c.start,
                n * n, &info);
    });
}

// --- Skylines ---

TYPED_TEST(SparseAlgebra, SkylineProductsAndSolves) {
    using T = TypeParam;
    Random random;
    for (auto [m, n, base] : {std::tuple(1, 2, 0), {40, 3, 1}}) {
        const int ld = m + 1;
        const T alpha = small_number<T>(random);
        Dense<T> s{m, m}, strict = s, b{m, n}, x{m, 1};
        std::vector<T> packed;
        Fenced<int> start(m + 1);
        // Row i is stored without gaps from a random first column through the diagonal, so the
        // diagonal is the last element of its row. The solves below rely on that.
        for (int i = 0; i < m; ++i) {
            start[i] = base + int(packed.size());
            for (int j = random.whole(0, i); j <= i; ++j) packed.push_back(s(i, j) = small_number<T>(random));
        }
        start[m] = base + int(packed.size());
        strict = s;
        for (int i = 0; i < m; ++i) strict(i, i) = T(0);
        for (T& value : b.all) value = small_number<T>(random);
        for (T& value : x.all) value = small_number<T>(random);
        const Dense<T> strict_t = strict.transposed(), s_t = s.transposed();
        const Fenced<T> val(packed);

        Fenced<T> operand(ld * n - 1), c(ld * n - 1);
        // Runs one routine and expects alpha * a * b + 1. Starting c from 1 shows that the product
        // is added to what c already holds.
        auto expect = [&](const Dense<T>& a, auto run) {
            for (int i = 0; i < m; ++i)
                for (int j = 0; j < n; ++j) operand[i + j * ld] = b(i, j), c[i + j * ld] = T(1);
            run();
            const Dense<T> ab = product(a, b);
            for (int i = 0; i < m; ++i)
                for (int j = 0; j < n; ++j) EXPECT_EQ(c[i + j * ld], alpha * ab(i, j) + T(1)) << i << " " << j;
        };
        // Both triangles come from the one that is stored. The diagonal enters through s alone, as
        // strict_t has none, so it is not counted twice.
        for (int diagonal : {0, 1})
            expect(sum(diagonal ? s : strict, T(1), strict_t),
                   [&] { call<T>("?skymmsk", nullptr, m, n, diagonal, alpha, val, start, operand, ld, c, ld); });
        for (auto [t, upper] : {std::pair(0, 0), {0, 1}, {2, 0}, {1, 2}}) {
            // The stored rows are the lower triangle s; read as columns of an upper triangle they
            // are s_t. Transposing swaps the two, so setting both t and upper leads back to s,
            // while setting one of them gives s_t. Here 1 and 2 both count as set.
            const bool across = !t != !upper;
            expect(across ? s_t : s, [&, t = t, upper = upper] {
                call<T>("?skymmgk", t, nullptr, m, n, upper, 1, alpha, val, start, operand, ld, c, ld);
            });
            expect(across ? strict_t : strict, [&, t = t, upper = upper] {
                call<T>("?skymmgk", t, nullptr, m, n, upper, 0, alpha, val, start, operand, ld, c, ld);
            });
            expect(sum(across ? strict_t : strict, T(-1), across ? strict : strict_t), [&, t = t, upper = upper] {
                call<T>("?skymmkk", t, nullptr, m, n, upper, alpha, val, start, operand, ld, c, ld);
            });
            for (int divides : {0, 1}) {  // a power of two on the diagonal keeps every step exact
                Fenced<T> triangle = val;
                Dense<T> a = across ? strict_t : strict;
                for (int i = 0; i < m; ++i) {
                    a(i, i) = T(divides ? 4 : 1);
                    // start[i + 1] - base is one past row i, so one less is its diagonal. Without
                    // division the matrix counts as having ones there, and the stored nan would
                    // spoil the solution if it were read.
                    triangle[start[i + 1] - base - 1] = divides ? T(4) : nan_of<T>();
                }
                Fenced<T> y(product(a, x).all);
                call<T>("?skysvk", t, nullptr, upper, divides, m, triangle, start, y);
                for (int i = 0; i < m; ++i) EXPECT_EQ(y[i], x(i, 0));
            }
        }
    }
}

// --- Services ---

TYPED_TEST(SparseAlgebra, MatrixUpdate) {
    using T = TypeParam;
    Random random;
    const int m = 19, n = 3, lda = 21, ldb = 20;
    // Expected is alpha * b + a. For a zero alpha, negative zero included, b must not be read: it
    // starts as nan, which would carry over into the result.
    for (T alpha : {T(-0.0), T(1), small_number<T>(random)}) {
        Fenced<T> a(lda * n - 2), b(ldb * n - 1);
        for (T& x : a) x = small_number<T>(random);
        for (T& x : b) x = is_zero(alpha) ? nan_of<T>() : small_number<T>(random);
        const Fenced<T> before = b;
        call<T>("?matcopy", m, n, b, ldb, a, lda, alpha);
        for (int j = 0; j < n; ++j) {
            for (int i = 0; i < m; ++i)
                EXPECT_EQ(b[i + j * ldb],
                          is_zero(alpha) ? a[i + j * lda] : alpha * before[i + j * ldb] + a[i + j * lda]);
            // The element below the column must keep its bits; they are compared as bits because
            // it may be nan. The last column has none, since b ends with its last row.
            if (j < n - 1) {
                EXPECT_TRUE(same_bits(b[m + j * ldb], before[m + j * ldb]));
            }
        }
        call<T>("?matcopy", -1, n, b, ldb, a, lda, alpha);
        call<T>("?matcopy", m, 0, b, ldb, a, lda, alpha);
    }
}

TYPED_TEST(SparseAlgebra, Scalars) {
    using T = TypeParam;
    T x = nan_of<T>();
    int flag = -7;
    call<T>("?zerocheck", &x, &flag);
    EXPECT_EQ(flag, 1);
    call<T>("?ones", &x);
    EXPECT_EQ(x, T(1));
    // Changes the sign, as the call on a zero further down shows: 1 becomes -1 here, and 0 becomes
    // -0.0 there, which still counts as zero.
    call<T>("?neones", &x);
    EXPECT_EQ(x, T(-1));
    Fenced<T> zeros(std::vector<T>(5, T(3)));
    call<T>("?zeros", zeros, 0);
    EXPECT_EQ(zeros[0], T(3));
    call<T>("?zeros", zeros, 4);
    EXPECT_TRUE(same_bits(zeros[3], T()));
    EXPECT_EQ(zeros[4], T(3));
    call<T>("?neones", zeros);
    EXPECT_TRUE(std::signbit(std::real(zeros[0])));
    call<T>("?zerocheck", zeros, &flag);
    EXPECT_EQ(flag, 0);
}

TYPED_TEST(SparseAlgebra, PartialSums) {
    using T = TypeParam;
    Random random;
    for (int n : {1, 3, 17, 99, 103}) {
        const int parts = 4, segments = 5;
        std::vector<Fenced<T>> arrays;
        for (int k = 0; k < parts; ++k) {
            arrays.emplace_back(size_t(segments * n));
            for (T& x : arrays.back()) x = small_number<T>(random);
        }
        std::vector<const T*> list;
        for (auto& array : arrays) list.push_back(array.data());
        Fenced<T> y(n);
        // The third argument is one more than the number of segments added: segments + 1 = 6 takes
        // all five, 2 takes one and 1 takes none.
        call<T>("?split_par", 1, n, segments + 1, n, arrays[0], y);
        for (int i = 0; i < n; ++i)
            EXPECT_EQ(y[i], arrays[0][i] + arrays[0][i + n] + arrays[0][i + 2 * n] + arrays[0][i + 3 * n] +
                                arrays[0][i + 4 * n]);
        call<T>("?split_par", n, n, 2, n, arrays[1], y);  // the last entry only
        call<T>("?split_par", 1, n, 1, n, arrays[1], y);  // nothing
        const Fenced<T> before = y;
        call<T>("?split_syml_par", parts, n, 2, nullptr, list.data(), y);  // the second to the one before the last
        for (int i = 0; i < n; ++i) EXPECT_EQ(y[i], before[i] + arrays[1][n + i] + arrays[2][n + i]);
        const Fenced<T> between = y;
        // The segment number goes down as the array number goes up: arrays[1] gives segment 3 at
        // offset 2n, arrays[2] segment 2 at n, arrays[3] segment 1 at 0.
        call<T>("?split_symu_par", n, n, 3, nullptr, list.data(), y);  // segments fall, the first array is left out
        for (int i = 0; i < n; ++i)
            EXPECT_EQ(y[i], between[i] + arrays[1][2 * n + i] + arrays[2][n + i] + arrays[3][i]);
    }
}

TEST(SparseMemory, GivesNothingForNothing) {
    orx_core_refuse_memory(0, 0);
    auto take = layer_function<void*(const unsigned*)>("orx_spblas_avx512_spmalloc");
    auto give_back = layer_function<void(void**)>("orx_spblas_avx512_spfree");
    unsigned none = 0, some = 100;
    EXPECT_EQ(take(&none), nullptr);
    EXPECT_EQ(orx_core_memory_requests(), 0);
    void* block = take(&some);
    EXPECT_EQ(uintptr_t(block) % 128, 0u);
    give_back(&block);
    // The release takes the address of the pointer but leaves the pointer as it is, so block
    // dangles from here on and must not be used.
    EXPECT_NE(block, nullptr);
    EXPECT_EQ(orx_core_live_blocks(), 0);
}

}  // namespace
}  // namespace orx
