// The engine under all level-3 operations, from the inside: panels and tiles to the last bit, the loops over blocks
// with blocks so small that every loop turns over, and the records as the core uses them.
#include "blas/gemm/kernel_info.hpp"
#include "blas/gemm/pack.hpp"
#include "blas/gemm/plan.hpp"
#include "blas/gemm/tile.hpp"
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/blas_matrix.hpp"

namespace orx {
namespace {

template <class T> struct GemmEngine : testing::Test { Random random; };
TYPED_TEST_SUITE(GemmEngine, AllTypes);

// The piece that holds this lane of a panel with so many.
struct Piece {
    // The piece covers lanes first to first + width - 1.
    int first, width;
};
// Full pieces come first, then the greatest power of two below full, halved until it fits. With
// full = 8 and 13 lanes the pieces are 0 to 7, 8 to 11 and 12. The lane must be less than lanes,
// or the width falls to zero and the loop does not end.
Piece piece_of(int lane, int lanes, int full) {
    for (int at = 0, width = full;; at += width) {
        while (width > lanes - at) width = width == full ? int(std::bit_floor(unsigned(full - 1))) : width / 2;
        if (lane < at + width) return {at, width};
    }
}

// Where element (lane, step) lies in a packed panel.
int place(int lane, int step, int lanes, int steps, int full) {
    // Each piece holds all its steps before the next piece starts. Lane 9, step 2 of 13 lanes and
    // 5 steps with full = 8 lies in the piece at 8 of width 4: 8 * 5 + 2 * 4 + 1 = 49.
    auto [first, width] = piece_of(lane, lanes, full);
    return first * steps + step * width + lane - first;
}

// alpha x with every product rounded; one and minus one are exact.
template <class T> T scaled(T alpha, T x) {
    if constexpr (is_complex<T>) {
        if (alpha.imag() == 0 && std::abs(alpha.real()) == 1) return {alpha.real() * x.real(), alpha.real() * x.imag()};
        // Four products and two sums, each rounded by itself. The packed values are compared for
        // equality, so a fused product in the packing would show up as a difference.
        return {alpha.real() * x.real() - alpha.imag() * x.imag(), alpha.real() * x.imag() + alpha.imag() * x.real()};
    } else return alpha * x;
}

// Packs matrices of many shapes and looks up each element where place says it must be. full is the
// width of a whole piece.
template <int full, class T> void check_packing(Random& random, T alpha) {
    for (int lanes : {1, 2, 3, 7, 13, 31})
        for (int steps : {0, 1, 5, 16, 37})
            for (bool side_by_side : {true, false})
                for (bool conjugated : {false, true}) {
                    auto all = [](int, int) { return true; };
                    auto number = [&](int, int) { return random.number<T>(); };
                    // Side by side, the lanes are rows of x and the steps its columns; otherwise
                    // the lanes are columns. The two strides below change places accordingly.
                    BlasMatrix<T> x(side_by_side ? lanes : steps, side_by_side ? steps : lanes, all, number);
                    // Exactly lanes * steps elements: leftover lanes go into narrower pieces and
                    // are not padded, and writing past them faults.
                    Fenced<T> panel(lanes * steps);
                    pack<full>(steps, lanes, x.data(), side_by_side ? 1 : *x.ld(), side_by_side ? *x.ld() : 1,
                               conjugated, alpha, panel.data());
                    for (int t = 0; t < lanes; ++t)
                        for (int p = 0; p < steps; ++p) {
                            T element = side_by_side ? x(t, p) : x(p, t);
                            EXPECT_EQ(panel[place(t, p, lanes, steps, full)],
                                      scaled(alpha, conjugated ? conj(element) : element));
                        }
                }
}

TYPED_TEST(GemmEngine, PanelsHoldEveryElementInItsPlace) {
    using T = TypeParam;
    // A factor with no short cut: 0.3 for real types, and 0.3 - 1.1i for complex ones. One and
    // minus one are tried apart because they must not round.
    T general(real_of<T>(0.3));
    if constexpr (is_complex<T>) general.imag(real_of<T>(-1.1));
    for (T alpha : {T(1), T(-1), general}) {
        // Panels of a are cut by the tile's rows and panels of b by its columns, so both widths
        // are packed.
        check_packing<Tile<T>::mr>(this->random, alpha);
        check_packing<Tile<T>::nr>(this->random, alpha);
    }
}

// The sum that a tile holds for one element: products enter one by one, in the order of k.
template <class T, class A, class B> T sum_of_products(int k, A a, B b) {
    if constexpr (is_complex<T>) {
        // Four separate sums, named by the parts of a and b they multiply. They meet only at the
        // end; fusing them into two running sums would round in another order and change the last
        // bits.
        real_of<T> rr = 0, ir = 0, ri = 0, ii = 0;
        for (int p = 0; p < k; ++p) {
            rr = fma(a(p).real(), b(p).real(), rr), ir = fma(a(p).imag(), b(p).real(), ir);
            ri = fma(a(p).real(), b(p).imag(), ri), ii = fma(a(p).imag(), b(p).imag(), ii);
        }
        return {rr - ii, ir + ri};
    } else {
        T sum = 0;
        for (int p = 0; p < k; ++p) sum = fma(a(p), b(p), sum);
        return sum;
    }
}

// Runs one kernel on random panels and compares each wanted element of c with a sum taken in the
// same order of rounding.
template <class T, Area area, bool hermitian, class Update> void check_kernel(Random& random, Update update) {
    constexpr bool adds = std::is_same_v<Update, Add>;
    for (int m : {1, 7, 13, 29})
        for (int n : {1, 5, 11})
            for (int k : {0, 1, 13})
                for (int offset : {-40, -9, -3, 0, 1, 5, 12}) {
                    // Random numbers serve directly as packed panels, since place says which of
                    // them belongs to an element; the kernel is tested without pack.
                    Fenced<T> a(random.numbers<T>(m * k)), b(random.numbers<T>(k * n));
                    // The offset shifts the diagonal: element (i, j) lies on it where i + offset
                    // equals j, and the diagonal belongs to both triangles.
                    auto wanted = [=](int i, int j) {
                        return area == Area::whole || (area == Area::upper ? i + offset <= j : i + offset >= j);
                    };
                    // With Store the first function is false everywhere, as the old contents have
                    // no part in the result; with Add it is true just where the kernel should
                    // read.
                    BlasMatrix<T> c(
                        m, n, [=](int i, int j) { return adds && wanted(i, j); },
                        [&](int, int) { return random.number<T>(); });
                    auto before = c;
                    gemm_kernel<T, area, hermitian>(m, n, k, a.data(), b.data(), c.data(), *c.ld(), offset, update);
                    EXPECT_TRUE(c.survives(before, wanted));
                    for (int j = 0; j < n; ++j)
                        for (int i = 0; i < m; ++i)
                            if (wanted(i, j)) {
                                T sum = sum_of_products<T>(
                                    k, [&](int p) { return a[place(i, p, m, k, Tile<T>::mr)]; },
                                    [&](int p) { return b[place(j, p, n, k, Tile<T>::nr)]; });
                                // The products are summed from zero and the old element is added
                                // last, with one rounding. Starting the sum from it would give
                                // other bits.
                                if (adds) sum = before(i, j) + sum;
                                if constexpr (is_complex<T>)
                                    if (hermitian && i + offset == j) sum.imag(0);
                                ASSERT_EQ(c(i, j), sum) << m << ' ' << n << ' ' << k << ' ' << offset;
                            }
                }
}

TYPED_TEST(GemmEngine, KernelsAreExactToTheBit) {
    using T = TypeParam;
    // Area and hermitian cannot be deduced from arguments, hence the calls through template
    // operator().
    auto both = [&]<Area area, bool hermitian>() {
        check_kernel<T, area, hermitian>(this->random, Add());
        check_kernel<T, area, hermitian>(this->random, Store());
    };
    both.template operator()<Area::whole, false>();
    both.template operator()<Area::upper, false>();
    both.template operator()<Area::lower, false>();
    // Hermitian results differ from symmetric ones only for complex types, and are asked for only
    // with a triangle.
    if constexpr (is_complex<T>) {
        both.template operator()<Area::upper, true>();
        both.template operator()<Area::lower, true>();
    }
}

// --- Records, filled through the exported functions as the core does it

template <class T> struct Call {
    gemm_op_desc<T> op;
    gemm_matrix_desc a, b, c;
    gemm_kernel_info<T> kinfo;
    gemm_buffers plan;

    // The parameters hide the members of the same name, so the body writes this->a for the
    // descriptors. k is passed separately because c gives only the rows and columns of the result.
    Call(Operation operation, const Letters& letters, BlasMatrix<T>& a, BlasMatrix<T>& b, BlasMatrix<T>& c, int k,
         int variant = 0)
        : op(describe(operation, letters, T(1), T(0))),
          a(describe(a.data(), c.rows(), k, *a.ld(), letters.transa)),
          b(describe(b.data(), k, c.columns(), *b.ld(), letters.transb)),
          c(describe(c.data(), c.rows(), c.columns(), *c.ld(), "N", letters.uplo)) {
        // The block record comes first, as both functions below take it as input; variant is set
        // after the defaults so that they do not replace it.
        gemm_blk_info_init<T>(&kinfo.blk);
        kinfo.blk.variant = variant;
        using Build = void(const gemm_op_desc<T>*, const gemm_matrix_desc*, const gemm_matrix_desc*,
                           const gemm_matrix_desc*, const gemm_blk_info*, gemm_kernel_info<T>*);
        using Plan = void(const gemm_matrix_desc*, const gemm_matrix_desc*, const gemm_blk_info*, gemm_buffers*);
        // The block record given as input is also a part of the output kinfo, so the function must
        // cope with reading and writing the same memory.
        layer_function<Build, T>("orx_blas_avx512_?gemm_initialize_kernel_info")(&op, &this->a, &this->b, &this->c,
                                                                                 &kinfo.blk, &kinfo);
        layer_function<Plan, T>("orx_blas_avx512_?gemm_initialize_buffers")(&this->a, &this->b, &kinfo.blk, &plan);
    }
};

// Blocks so small that every loop turns over. The depth of a block decides bits, the other sizes do not.
TYPED_TEST(GemmEngine, BlocksOfAnySizeGiveTheSameBits) {
    using T = TypeParam;
    // A depth of 48 cuts k = 120 into blocks of 48, 48 and 24, so both a full and a short last
    // block occur.
    constexpr int n = 100, k = 120, depth = 48;
    auto all = [](int, int) { return true; };
    auto number = [&](int, int) { return this->random.template number<T>(); };
    BlasMatrix<T> a(n, k, all, number), b(n, k, all, number);
    // Sums each block of depth by itself and then adds the block sums, as the driver does. One sum
    // over all 120 products would differ in the last bits. b is read as (j, p) because the call
    // transposes it.
    auto expected = [&](int i, int j) {
        T sum = 0;
        for (int p = 0; p < k; p += depth) {
            T block = sum_of_products<T>(
                std::min(depth, k - p), [&](int l) { return a(i, p + l); }, [&](int l) { return b(j, p + l); });
            sum = p == 0 ? block : sum + block;
        }
        return sum;
    };
    for (const char* uplo : {"", "U", "L"}) {
        BlasMatrix<T> c(n, n);
        bool whole = !*uplo;
        Call<T> call(whole ? Operation::gemm : Operation::gemmt,
                     {.uplo = whole ? nullptr : uplo, .transa = "N", .transb = "T"}, a, b, c, k);
        // Replaces the planned sizes before the driver runs. For n = 100, mc = 32 gives row blocks
        // of 32, 32, 32 and 4, and nc = 12 gives eight full column blocks and one of 4.
        call.plan.mc = 32, call.plan.kc = depth, call.plan.nc = 12;
        int offset = 0;
        // A triangle has its own driver, which also takes the offset of the diagonal; zero means
        // that c starts on it.
        if (!whole) call.kinfo.syrk_driver(&call.op, &call.a, &call.b, &call.c, &offset, &call.plan, &call.kinfo);
        else call.kinfo.driver(&call.op, &call.a, &call.b, &call.c, &call.plan, &call.kinfo);
        // The plan's buffers outlive the driver and are given back here; the count after it covers
        // all live blocks, not just those of this call.
        call.plan.free(&call.plan);
        EXPECT_EQ(orx_core_live_blocks(), 0);
        // Only the triangle named by uplo is compared, with the diagonal in both.
        for (int j = 0; j < n; ++j)
            for (int i = 0; i < n; ++i)
                if (whole || (*uplo == 'U' ? i <= j : i >= j)) {
                    ASSERT_EQ(c(i, j), expected(i, j)) << i << ' ' << j;
                }
    }
}

// One row for every choice that the core may rely on.
TYPED_TEST(GemmEngine, ChoosesRoutinesForTheOperands) {
    using T = TypeParam;
    constexpr bool real = !is_complex<T>;
    // Conjugation does nothing to real numbers, so for them the letter C must choose the plain
    // transposing copy.
    constexpr auto conjugated = real ? Op::transposed : Op::conjugated;
    // The operands' letters and the variant go in; the two packing routines that must come out
    // stand beside them. With variant 16 real types get no packing routine at all, but complex
    // types still do.
    struct Row {
        Operation operation;
        const char *transa, *transb;
        int variant;
        typename gemm_kernel_info<T>::Pack *pack_a, *pack_b;
    } rows[] = {
        {Operation::gemm, "N", "T", 0, gemm_copy<T, Panel::a, Op::plain>, gemm_copy<T, Panel::b, Op::transposed>},
        {Operation::gemm, "c", "N", 4, gemm_copy<T, Panel::a, conjugated>, gemm_copy<T, Panel::b, Op::plain>},
        {Operation::gemm, "T", "C", 16, real ? nullptr : gemm_copy<T, Panel::a, Op::transposed>,
         real ? nullptr : gemm_copy<T, Panel::b, conjugated>},
        {Operation::gemmt, "T", "N", 0, gemm_copy<T, Panel::a, Op::transposed>, gemm_copy<T, Panel::b, Op::plain>},
    };
    for (auto& row : rows) {
        BlasMatrix<T> x = BlasMatrix<T>(5, 5);
        // Cleared at the start, so a null routine below does not depend on what the memory held
        // before.
        gemm_kernel_info<T> kinfo{};
        auto op = describe(row.operation, {.uplo = "L", .transa = row.transa, .transb = row.transb}, T(1), T(0));
        auto a = describe(x.data(), 5, 5, 5, row.transa), b = describe(x.data(), 5, 5, 5, row.transb);
        gemm_blk_info_init<T>(&kinfo.blk);
        kinfo.blk.variant = row.variant;
        kinfo.blk.mr = 7;  // which only the tile itself may be
        gemm_initialize_kernel_info<T>(&op, &a, &b, nullptr, &kinfo.blk, &kinfo);
        EXPECT_EQ(kinfo.pack_a, row.pack_a) << row.transa << row.variant;
        EXPECT_EQ(kinfo.pack_b, row.pack_b) << row.transb << row.variant;
        // Skips the first character of the name, which is the one that may differ between element
        // types.
        EXPECT_STREQ(kinfo.op_name + 1, row.operation == Operation::gemm ? "GEMM" : "GEMMT");
        EXPECT_EQ(kinfo.syrk_driver != nullptr, row.operation == Operation::gemmt);
        EXPECT_EQ(kinfo.blk.mr, Tile<T>::mr);
        EXPECT_EQ(kinfo.blk.loop_order, 4);
        // A variant of 0 is replaced by 2, while 4 and 16 are kept.
        EXPECT_EQ(kinfo.blk.variant, row.variant ? row.variant : 2);
    }
}

TEST(GemmPlan, TakesItsBlocksFromTheSizes) {
    // In these rows mc is m rounded up to a multiple of 8 (9 gives 16), or 4992 for 9000 rows. A
    // depth of 500 is halved to 250 and 767 gives 384, the larger half, rather than leaving a thin
    // last block; 40 still gets 128.
    struct Row {
        int m, n, k, mc, nc, kc;
    } rows[] = {{1000, 1000, 1000, 1000, 192, 384},
                {9, 500, 40, 16, 24, 128},
                {3, 5, 500, 8, 6, 250},
                {9000, 7, 767, 4992, 12, 384},
                {8, 6, 384, 8, 6, 384}};
    for (auto [m, n, k, mc, nc, kc] : rows) {
        // The sizes come from the dimensions alone, so the descriptors need no data.
        double* nothing = nullptr;
        auto a = describe(nothing, m, k, m, "N"), b = describe(nothing, k, n, k, "N");
        gemm_blk_info blk;
        gemm_blk_info_init<double>(&blk);
        gemm_buffers plan;
        gemm_initialize_buffers<double>(&a, &b, &blk, &plan);
        EXPECT_EQ(plan.mc, mc);
        EXPECT_EQ(plan.nc, nc);
        EXPECT_EQ(plan.kc, kc);
        EXPECT_EQ(plan.alloc(&plan), 0);
        EXPECT_EQ(uintptr_t(plan.a_panel.ptr) % 64, 0u);
        // The panel of b comes first and takes nc * kc elements; the panel of a must start behind
        // it, or packing one would overwrite the other.
        EXPECT_GE(plan.a_panel.data<double>(), plan.b_panel.data<double>() + nc * kc);
        plan.free(&plan);
    }
    auto size =
        layer_function<int(const char*, const int*, const int*, const int*)>("orx_blas_avx512_dgemm_pack_get_size");
    // huge squared is 2^40 elements, far beyond an int, and the low 32 bits of that product are
    // zero. A result that was simply cut off would look like an empty panel.
    int one = 1, huge = 1 << 20;
    EXPECT_EQ(size("a", &one, &one, &one), 833280);
    // C names neither operand, and the answer is zero; the lower-case a above is accepted.
    EXPECT_EQ(size("C", &one, &one, &one), 0);
    EXPECT_EQ(size("B", &one, &huge, &huge), INT32_MAX);  // more than there can be, not the rest of it
}

}  // namespace
}  // namespace orx
