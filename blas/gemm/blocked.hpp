// Products on packed panels: C = alpha op(A) op(B) + beta C, on the whole of C or on one triangle. Alpha enters A while
// it is packed, beta enters C before the first product.
//
//     for each block of rows, of depth, and of columns:
//         pack B
//         first columns:  strip by strip, pack A and multiply while the strip is in the cache
//         later columns:  multiply all strips at once
//
// Everything goes through the slots of the kernel-info record, since the core may bring a record of its own.
#pragma once

#include <algorithm>

#include "blas/gemm/plan.hpp"
#include "blas/gemm/scale.hpp"
#include "blas/gemm/tile.hpp"
#include "frame/core.hpp"

namespace orx {

template <class T> inline constexpr T one = T(1);

// The operands and the routines of one product in the blocked loops.
template <class T> struct BlockedProduct {
    const gemm_matrix_desc &a, &b, &c;
    T alpha, beta;  // beta is zero or one by now
    int offset;     // of C's first row below the diagonal
    gemm_buffers plan;
    const gemm_kernel_info<T>& kinfo;

    void run() {
        int depth = a.cols;
        for (int i = 0, rows; i < c.rows; i += rows) {
            rows = block_rows(c.rows - i);
            for (int p = 0, steps; p < depth; p += steps) {
                steps = std::min(depth - p, plan.kc);
                for (int j = 0; j < c.cols; j += plan.nc) {
                    int columns = std::min(c.cols - j, plan.nc);
                    auto packed_b = pack_b(p, j, steps, columns);
                    if (j == 0) pack_and_multiply(i, p, rows, steps, packed_b);
                    else multiply(panel_a(0, steps, rows), packed_b, i, j, p == 0 ? beta : one<T>);
                }
            }
        }
    }

    // With op(A) packed before, over its whole depth.
    void run_on_packed_a() {
        for (int j = 0; j < c.cols; j += plan.nc)
            multiply(panel_a(0, a.cols, c.rows), pack_b(0, j, a.cols, std::min(c.cols - j, plan.nc)), 0, j, beta);
    }

  private:
    // Even blocks in place of full ones and a short last one.
    int block_rows(int left) const {
        int even = left / (left / plan.mc + 1), mr = kinfo.blk.mr;
        return left <= plan.mc ? left : std::min(left, (even + mr - 1) / mr * mr);
    }

    gemm_matrix_desc pack_b(int p, int j, int steps, int columns) {
        auto block = b.block(p, j, steps, columns), packed = plan.b_panel;
        packed.rows = steps, packed.cols = columns;
        int offset = p - j;
        kinfo.pack_b(&block, &packed, &one<T>, &offset);
        return packed;
    }

    gemm_matrix_desc panel_a(int row, int steps, int rows) const {
        auto panel = plan.a_panel;
        panel.ptr = panel.elem_addr(0, row, &plan.a_panel);
        panel.rows = steps, panel.cols = rows;
        return panel;
    }

    // With a single block of columns no strip is needed again, so that all of them share one place.
    void pack_and_multiply(int i, int p, int rows, int steps, const gemm_matrix_desc& packed_b) {
        plan.a_panel.rows = steps;
        for (int at = 0, height; at < rows; at += height) {
            height = std::min(rows - at, kinfo.blk.mr);
            auto block = a.block(i + at, p, height, steps);
            auto packed = panel_a(packed_b.cols >= c.cols ? 0 : at, steps, height);
            int offset = p - i - at;
            kinfo.pack_a(&block, &packed, &alpha, &offset);
            multiply(packed, packed_b, i + at, 0, p == 0 ? beta : one<T>);
        }
    }

    void multiply(const gemm_matrix_desc& packed_a, const gemm_matrix_desc& packed_b, int i, int j, T beta) {
        auto block = c.block(i, j, packed_a.cols, packed_b.cols);
        int below = offset + i - j;
        kinfo.kernel_call(&one<T>, &packed_a, &packed_b, &beta, &block, &below);
    }
};

// Settles what needs no product, and beta unless it is zero or one. Whether products remain.
template <class T, class Scale>
bool products_remain(gemm_op_desc<T>* op, const gemm_matrix_desc* c, int k, Scale scale) {
    if (c->rows <= 0 || c->cols <= 0) return false;
    bool remain = k > 0 && !is_zero(op->alpha);
    if (is_one(op->beta) || (remain && is_zero(op->beta))) return remain;
    scale();
    op->beta = one<T>;  // whoever completes the call must not scale again
    return remain;
}

// Runs a product in the memory of the plan, which is obtained here unless the owner has done so. False when there is
// none; it has been reported then.
template <class T, bool packed_a> bool run_in_plan(const gemm_op_desc<T>& op, const gemm_matrix_desc& a,
                                                   const gemm_matrix_desc& b, const gemm_matrix_desc& c, int offset,
                                                   gemm_buffers* plan, const gemm_kernel_info<T>& kinfo,
                                                   const char* routine) {
    if (!packed_a && !plan->base) plan->alloc(plan);
    if (orx_serv_check_ptr_and_warn(plan->base, routine)) return false;
    BlockedProduct<T> product{a, b, c, op.alpha, op.beta, offset, *plan, kinfo};
    if (packed_a) product.run_on_packed_a();
    else product.run();
    return true;
}

// The driver slot of general, symmetric and Hermitian products. With packed_a the plan holds op(A) already.
template <class T, bool packed_a> int gemm_blocked_driver(gemm_op_desc<T>* op, gemm_matrix_desc* a, gemm_matrix_desc* b,
                                                          const gemm_matrix_desc* c, gemm_buffers* plan,
                                                          const gemm_kernel_info<T>* kinfo) {
    auto *left = a, *right = b;
    if (op->op == Operation::symm || op->op == Operation::hemm) {
        if (op->side_code != 0) std::swap(left, right);
        else a->flags |= flag::transposed, a->elem_addr = gemm_elem_addr_trans;
    }
    if (!products_remain(op, c, left->cols, [=] { kinfo->scale_c(c, &op->beta); })) return 0;
    gemm_buffers own;
    if (!plan) gemm_initialize_buffers<T>(left, right, &kinfo->blk, &own);
    if (!run_in_plan<T, packed_a>(*op, *left, *right, *c, 0, plan ? plan : &own, *kinfo,
                                  operation_name<T>(Operation::gemm)))
        kinfo->small_dispatch(op, a, b, c);
    else if (!plan) own.free(&own);
    return 0;
}

// The same for one triangle of C. Answers 2 when there is no memory and the caller has to complete the call. A plan
// that comes without a packed A is released, whoever made it.
template <class T, bool packed_a> int syrk_blocked_driver(gemm_op_desc<T>* op, gemm_matrix_desc* a, gemm_matrix_desc* b,
                                                          const gemm_matrix_desc* c, const int* offset,
                                                          gemm_buffers* plan, const gemm_kernel_info<T>* kinfo) {
    if (!products_remain(op, c, a->cols, [=] { kinfo->tri_scale_c(c, &op->beta, offset); })) return 0;
    gemm_buffers own;
    if (!plan) {
        auto op_b = *b;  // described as n x k in these calls
        std::swap(op_b.rows, op_b.cols);
        gemm_initialize_buffers<T>(a, &op_b, &kinfo->blk, plan = &own);
    }
    if (!run_in_plan<T, packed_a>(*op, *a, *b, *c, *offset, plan, *kinfo, kinfo->op_name)) return 2;
    if (!packed_a) plan->free(plan);
    return 0;
}

// The kernel slots.
template <class T, Area area, bool hermitian, int columns = Tile<T>::nr>
void gemm_kernel_call(const T*, const gemm_matrix_desc* a, const gemm_matrix_desc* b, const T* beta,
                      const gemm_matrix_desc* c, const int* offset) {
    auto multiply = [=](auto update) {
        gemm_kernel<T, area, hermitian, columns>(c->rows, c->cols, a->rows, a->data<const T>(), b->data<const T>(),
                                                 c->data<T>(), c->ld, area == Area::whole ? 0 : *offset, update);
    };
    if (is_zero(*beta)) multiply(Store());
    else multiply(Add());
}

}  // namespace orx
