/*
 * Tests sharing a packed copy of A between gemm calls, first from a single thread, then from
 * groups of threads. Create, pack, compute and destroy work on one handle, which the fixture holds
 * and passes by address. Compute answers 0 if the packed A served and something else if not, yet
 * the product must be right either way, so it is checked against Problem in both cases.
 */
#include <thread>

#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"
#include "tests/reports.hpp"

namespace orx {
namespace {

// The library gets these as plain integers, so their order matters; 7, tried below, is none of
// them.
enum Phase { create, pack, compute, reset, destroy, query };

// Each counter has its own 64-byte block, so the struct takes 128 bytes and a thread that writes
// one counter does not disturb the cache line of the other or of a neighbouring barrier.
struct alignas(64) Barrier {
    uint64_t arrivals = 0;
    alignas(64) uint64_t releases = 0;
};

// C = alpha op(A) op(B) + beta C in whole numbers, so that results are exact. Calls may take a band of A's rows.
template <class T> struct Problem {
    int m, n, k;
    char transa = 'N', transb = 'N';
    T alpha = 2, beta = 3;
    int lda, ldb, ldc;
    Fenced<T> a, b;

    Problem(int m, int n, int k, char transa = 'N', char transb = 'N')
        : m(m),
          n(n),
          k(k),
          transa(transa),
          transb(transb),
          lda(transa == 'N' ? m + 1 : k),
          ldb(transb == 'N' ? k : n),
          ldc(m),
          a(lda * (transa == 'N' ? k : m)),
          b(k * n) {
        // A holds -5 to 5 and B -6 to 6, so a sum of up to 17 terms stays within 510 and is exact
        // even in float.
        for (size_t i = 0; i < a.size(); ++i) a[i] = T(real_of<T>(int(i * 7 % 11) - 5));
        for (size_t i = 0; i < b.size(); ++i) b[i] = T(real_of<T>(int(i * 5 % 13) - 6));
    }
    const T* row(int i) const { return a.data() + i * (transa == 'N' ? 1 : lda); }

    // Whether c, which was 1 everywhere, holds the product of rows [first, first + rows).
    void check(const Fenced<T>& c, int first, int rows) const {
        // c holds only the band, so its row index starts at 0 while that of A starts at first.
        for (int j = 0; j < n; ++j)
            for (int i = 0; i < rows; ++i) {
                T sum = 0;
                for (int l = 0; l < k; ++l)
                    sum += a[transa == 'N' ? first + i + l * lda : l + (first + i) * lda] *
                           b[transb == 'N' ? l + j * ldb : j + l * ldb];
                ASSERT_EQ(c[i + j * ldc], alpha * sum + beta) << i << ' ' << j;
            }
    }
};

#define GEMM_TYPES(T)                                                                                       \
    const char*, const char*, const int*, const int*, const int*, const T*, const T*, const int*, const T*, \
        const int*, const T*, T*, const int*

template <class T> struct SharedA : testing::Test {
    void* handle = nullptr;

    // One phase for rows [first, first + rows) of the problem.
    int call(const Problem<T>& p, int phase, int first = 0, int rows = -1, T* c = nullptr) {
        // -1 stands for all rows. A band passes fewer rows as m but keeps the full lda and ldc.
        if (rows < 0) rows = p.m;
        static auto function =
            layer_function<int(GEMM_TYPES(T), const int*, void**), T>("orx_blas_avx512_x?gemm_internal");
        return function(&p.transa, &p.transb, &rows, &p.n, &p.k, &p.alpha, p.row(first), &p.lda, p.b.data(), &p.ldb,
                        &p.beta, c, &p.ldc, &phase, &handle);
    }
    // Computes and checks the result; answers whether the packed A served.
    bool served(const Problem<T>& p, int first, int rows) {
        Fenced<T> c(std::vector<T>(p.ldc * p.n, T(1)));
        int status = call(p, compute, first, rows, c.data());
        p.check(c, first, rows);
        return status == 0;
    }
};
TYPED_TEST_SUITE(SharedA, AllTypes);

TYPED_TEST(SharedA, ServesWholeStripsAndComputesTheRest) {
    using T = TypeParam;
    // A strip is 64 bytes of a column: 16 floats, 8 doubles or 4 double complex numbers. A band is
    // served if it starts on a strip boundary and ends on one or at the last row: for float, rows
    // 16 to 47 are served and rows 16 to 48 are not.
    constexpr int strip = 64 / sizeof(T);
    for (const char* letters : {"NN", "TN", "NT"}) {
        const int m = 5 * strip + 3;
        Problem<T> p(m, 700, 9, letters[0], letters[1]);
        EXPECT_FALSE(this->served(p, 0, m));  // nothing created
        EXPECT_EQ(this->call(p, create), 0);
        EXPECT_FALSE(this->served(p, 0, m));  // nothing packed
        EXPECT_EQ(this->call(p, pack), 0);
        EXPECT_TRUE(this->served(p, 0, m));
        EXPECT_TRUE(this->served(p, strip, m - strip));
        EXPECT_TRUE(this->served(p, strip, 2 * strip));
        EXPECT_FALSE(this->served(p, strip, 2 * strip + 1));  // ends inside a packed strip
        EXPECT_FALSE(this->served(p, 1, strip));
        if (letters[0] == 'T') {  // the same address distance as some row, but shifted along k
            Problem<T> shifted = p;
            // k drops from 9 to 4 while lda and ldb stay, so the product is still well defined,
            // but A was packed for 9 and must not serve.
            shifted.k = 4;
            EXPECT_FALSE(this->served(shifted, 0, m));
        }
        EXPECT_EQ(this->call(p, reset), 0);
        EXPECT_FALSE(this->served(p, 0, m));
        EXPECT_EQ(this->call(p, 7), 1);
        EXPECT_EQ(this->call(p, destroy), 0);
        this->handle = nullptr;
        EXPECT_EQ(this->call(p, destroy), 1);
    }
}

TYPED_TEST(SharedA, RefusesWhatDoesNotFit) {
    using T = TypeParam;
    Problem<T> p(20, 3, 5), larger(40, 3, 9);
    int held = orx_core_live_blocks();
    // Whichever of these two requests fails, creation must give back what it already got and leave
    // the handle null.
    for (int request : {1, 2}) {
        orx_core_refuse_memory(request, 1);
        EXPECT_EQ(this->call(p, create), 1);
        EXPECT_EQ(this->handle, nullptr);
        EXPECT_EQ(orx_core_live_blocks(), held);
    }
    EXPECT_EQ(this->call(p, create), 0);
    EXPECT_EQ(this->call(p, pack), 0);
    // One refused request keeps the packed A from serving this compute, but A survives and serves
    // the next one.
    orx_core_refuse_memory(1, 1);
    EXPECT_FALSE(this->served(p, 0, 20));
    EXPECT_TRUE(this->served(p, 0, 20));
    EXPECT_EQ(this->call(larger, pack), 1);
    EXPECT_FALSE(this->served(p, 0, 20));  // and the older one is forgotten
    this->call(p, destroy);
    EXPECT_EQ(orx_core_live_blocks(), held);
}

template <class T> struct Team : testing::Test {
    void* handle = nullptr;

    int call(const Problem<T>& p, int phase, int record, int slot, int member, int members, Barrier* barrier,
             T* c = nullptr) {
        static auto function = layer_function<int(GEMM_TYPES(T), const int*, void**, const int*, const int*, const int*,
                                                  const int*, const int*, const int*, Barrier*),
                                              T>("orx_blas_avx512_x?gemm_internal_team");
        const int records = 2, slots = 2;
        return function(&p.transa, &p.transb, &p.m, &p.n, &p.k, &p.alpha, p.a.data(), &p.lda, p.b.data(), &p.ldb,
                        &p.beta, c, &p.ldc, &phase, &handle, &record, &records, &slot, &slots, &member, &members,
                        barrier);
    }
};
TYPED_TEST_SUITE(Team, AllTypes);

// Two groups of two threads pack and compute again and again, on a record each and then on the same one, so that one
// group's A is often not what the other expects.
TYPED_TEST(Team, GroupsPackAndComputeSideBySide) {
    using T = TypeParam;
    const Problem<T> problems[] = {{53, 400, 17}, {37, 21, 17, 'T'}};
    Barrier barriers[2];
    ASSERT_EQ(this->call(problems[0], create, 0, 0, 0, 1, barriers), 0);
    for (int shared_record : {0, 1}) {
        Fenced<T> results[2] = {Fenced<T>(0), Fenced<T>(0)};
        std::atomic<int> served[2] = {};
        auto work = [&](int group, int member) {
            const Problem<T>& p = problems[group];
            int record = shared_record ? 0 : group;
            for (int round = 0; round < 30; ++round) {
                if (member == 0) results[group] = Fenced<T>(std::vector<T>(p.ldc * p.n, T(1)));
                // Pack must also hold both members together: member 0 replaces results[group] just
                // before it, and both use the new buffer right after.
                this->call(p, pack, record, group, member, 2, &barriers[group]);
                served[group] +=
                    this->call(p, compute, record, group, member, 2, &barriers[group], results[group].data()) == 0;
                this->call(p, pack, record, group, member, 2, &barriers[group]);  // nobody is still computing after it
                if (member == 0) p.check(results[group], 0, p.m);
            }
        };
        std::thread threads[] = {std::thread(work, 0, 0), std::thread(work, 0, 1), std::thread(work, 1, 0),
                                 std::thread(work, 1, 1)};
        for (auto& thread : threads) thread.join();
        // On separate records all 2 groups * 2 members * 30 rounds = 120 calls must be served. On
        // a shared one the other group may have packed in between, so only the products are
        // checked.
        if (!shared_record) EXPECT_EQ(served[0] + served[1], 2 * 2 * 30);
    }
    EXPECT_EQ(this->call(problems[0], destroy, 0, 0, 1, 2, barriers), 0);  // only the leader's counts
    EXPECT_EQ(this->call(problems[0], destroy, 0, 0, 0, 2, barriers), 0);
}

TYPED_TEST(Team, FailedCreationLeavesNothing) {
    using T = TypeParam;
    Problem<T> p(20, 3, 5);
    Barrier barrier;
    int held = orx_core_live_blocks();
    // Fails each of the first five requests in turn, so that creation has to undo different
    // amounts of finished work.
    for (int request = 1; request <= 5; ++request) {
        orx_core_refuse_memory(request, 1);
        EXPECT_EQ(this->call(p, create, 0, 0, 0, 1, &barrier), 1);
        EXPECT_EQ(this->handle, nullptr);
        EXPECT_EQ(orx_core_live_blocks(), held);
    }
    // No handle exists now, so compute answers 1 and still has to produce C.
    Fenced<T> c(std::vector<T>(p.ldc * p.n, T(1)));
    EXPECT_EQ(this->call(p, compute, 0, 0, 0, 1, &barrier, c.data()), 1);
    p.check(c, 0, p.m);
    // Creation without a barrier must fail too.
    EXPECT_EQ(this->call(p, create, 0, 0, 0, 1, nullptr), 1);
}

}  // namespace
}  // namespace orx
