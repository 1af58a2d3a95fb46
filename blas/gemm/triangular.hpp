// Products and solutions with a triangular matrix on packed panels, in place: B = op(A) B or B op(A), and the same with
// the inverse of op(A).
//
//     for each block of the triangle's order:
//         a solution  solves the block, then subtracts what it contributes to the rest of B
//         a product   packs the block of B, adds what it contributes to the rest, then multiplies it by its own
//         triangle
//
// The blocks run towards the rest, or for a product away from it, so that none needs what is overwritten before. Sides
// differ only in whose panel the triangle is.
#pragma once

#include "blas/gemm/blocked.hpp"
#include "blas/level3/tri_kernel.hpp"

namespace orx {

// Whether op(A) is an upper triangle.
inline bool is_upper(const gemm_matrix_desc& a) { return bool(a.flags & flag::upper) == bool(a.flags & flag::plain); }

// Calls step(range) for blocks of n rows or columns, counted from the start even when they are taken from the end.
template <class Step> void for_blocks(Range whole, int n, bool backwards, Step step) {
    int count = (whole.size() + n - 1) / n;
    for (int done = 0; done < count; ++done) {
        int from = whole.from + (backwards ? count - 1 - done : done) * n;
        step(Range{from, std::min(from + n, whole.to)});
    }
}

template <class T, Operation op> struct Triangular {
    static constexpr bool solving = op == Operation::trsm;

    const gemm_matrix_desc &a, &b;
    bool left, high;  // high as in tri_kernel.hpp
    gemm_buffers plan;
    const gemm_kernel_info<T>& kinfo;
    bool backwards = high == solving;

    void run() {
        int order = left ? b.rows : b.cols;
        for_blocks({0, order}, plan.kc, backwards, [=, this](Range block) {
            plan.a_panel.rows = plan.b_panel.rows = block.size();
            Range touched = high ? Range{0, block.to} : Range{block.from, order};
            if (left) run_left(block, touched);
            else run_right(block, touched);
        });
    }

  private:
    // The strips of the triangle are packed once and used for all columns of B.
    void run_left(Range block, Range touched) {
        bool solved = false;
        for_blocks(touched, plan.mc, backwards, [&](Range rows) {
            for_blocks({0, b.cols}, plan.nc, false, [&](Range columns) {
                auto other = lanes(plan.b_panel, 0, columns.size());
                if (!solving || solved) {
                    auto part = b.block(block.from, columns.from, block.size(), columns.size());
                    kinfo.pack_b(&part, &other, &one<T>, nullptr);
                }
                if (columns.from > 0) return apply(block, rows, lanes(plan.a_panel, 0, rows.size()), columns, other);
                for_blocks(rows, kinfo.blk.mr, backwards, [&](Range strip) {
                    int place = columns.to < b.cols ? strip.from - rows.from : 0;
                    auto part = a.block(strip.from, block.from, strip.size(), block.size());
                    auto packed = pack_triangle(kinfo.pack_a, part, lanes(plan.a_panel, place, strip.size()),
                                                strip.from - block.from);
                    apply(block, strip, packed, columns, other);
                });
            });
            solved = true;
        });
    }

    // A solution enters the panel of A by itself.
    void run_right(Range block, Range touched) {
        for_blocks({0, b.rows}, plan.mc, false, [&](Range rows) {
            auto other = lanes(plan.a_panel, 0, rows.size());
            if (!solving) {
                auto part = b.block(rows.from, block.from, rows.size(), block.size());
                kinfo.pack_a(&part, &other, &one<T>, nullptr);
            }
            for_blocks(touched, plan.nc, backwards, [&](Range columns) {
                auto part = a.block(block.from, columns.from, block.size(), columns.size());
                auto packed = pack_triangle(kinfo.pack_b, part, lanes(plan.b_panel, 0, columns.size()),
                                            columns.from - block.from);
                apply(block, columns, packed, rows, other);
            });
        });
    }

    static gemm_matrix_desc lanes(const gemm_matrix_desc& panel, int from, int count) {
        auto part = panel;
        part.ptr = panel.elem_addr(0, from, &panel);
        part.cols = count;
        return part;
    }

    gemm_matrix_desc pack_triangle(typename gemm_kernel_info<T>::Pack pack, const gemm_matrix_desc& part,
                                   gemm_matrix_desc packed, int offset) const {
        T sign = solving ? -one<T> : one<T>;
        pack(&part, &packed, &sign, &offset);
        if (kinfo.diag_pass) kinfo.diag_pass(&packed, offset);
        return packed;
    }

    // Applies packed rows (on the right, columns) of the triangle to so many columns (rows) of B.
    void apply(Range block, Range own, const gemm_matrix_desc& triangle, Range across,
               const gemm_matrix_desc& other) const {
        auto run = [&](auto kernel, Range part, int offset) {
            if (part.size() <= 0) return;
            auto packed = lanes(triangle, part.from - own.from, part.size());
            auto c = left ? b.block(part.from, across.from, part.size(), across.size())
                          : b.block(across.from, part.from, across.size(), part.size());
            kernel(&one<T>, left ? &packed : &other, left ? &other : &packed, &one<T>, &c, &offset);
        };
        Range inside{std::max(own.from, block.from), std::min(own.to, block.to)};
        Range rest = high ? Range{own.from, std::min(own.to, block.from)} : Range{std::max(own.from, block.to), own.to};
        run(kinfo.tri_kernel_call, inside, solving && high ? block.to - inside.to : inside.from - block.from);
        run(kinfo.kernel_call, rest, 0);
    }
};

// The block sizes for multiplying with a triangle: the depth is a whole number of strips or groups, and no larger than
// what a narrow B can make use of.
template <class T> void plan_trmm(bool left, const gemm_matrix_desc& a, const gemm_matrix_desc& b,
                                  const gemm_blk_info& blk, gemm_buffers* plan) {
    gemm_initialize_buffers<T>(left ? &a : &b, left ? &b : &a, &blk, plan);
    int unit = left ? blk.mr : blk.nr, depth = left && b.cols < 24 * blk.mr ? b.cols : plan->kc;
    plan->kc = (depth + unit - 1) / unit * unit;
}

// The driver slot of triangular operations.
template <class T, Operation operation> int triangular_driver(gemm_op_desc<T>* op, gemm_matrix_desc* a,
                                                              gemm_matrix_desc* b, const gemm_matrix_desc*,
                                                              gemm_buffers* plan, const gemm_kernel_info<T>* kinfo) {
    constexpr bool solving = operation == Operation::trsm;
    if (b->rows <= 0 || b->cols <= 0) return 0;
    if (solving && !(a->flags & flag::unit) && has_subnormal_diagonal(a->rows, a->data<const T>(), a->ld)) {
        kinfo->small_dispatch(op, a, b, nullptr);
        return 0;
    }
    bool left = op->side_code == 0;
    gemm_buffers own;
    if (!plan && solving) gemm_initialize_trsm_buffers<T>(op->side_code, left ? a : b, left ? b : a, &kinfo->blk, &own);
    else if (!plan) plan_trmm<T>(left, *a, *b, kinfo->blk, &own);
    gemm_buffers* memory = plan ? plan : &own;
    if (!memory->base) memory->alloc(memory);
    if (orx_serv_check_ptr_and_warn(memory->base, operation_name<T>(operation))) {
        kinfo->small_dispatch(op, a, b, nullptr);
        return 0;
    }
    if (!is_one(op->alpha)) kinfo->scale_c(b, &op->alpha);
    if (!is_zero(op->alpha)) {
        op->alpha = one<T>;
        Triangular<T, operation>{*a, *b, left, left == is_upper(*a), *memory, *kinfo}.run();
    }
    if (!plan) own.free(&own);
    return 0;
}

}  // namespace orx
