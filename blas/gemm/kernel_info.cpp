// Chooses the routines for one level-3 call, from its operation and how its operands are stored. Entry points call it,
// and so does the core.
#include "blas/gemm/kernel_info.hpp"

#include "blas/gemm/blocked.hpp"
#include "blas/gemm/pack.hpp"
#include "blas/gemm/small_dispatch.hpp"

namespace orx {
namespace {

template <class T, Panel panel> auto copy_for(const gemm_matrix_desc& operand) {
    if (operand.flags & flag::transposed) return gemm_copy<T, panel, Op::transposed>;
    if (operand.flags & flag::conjugated) return gemm_copy<T, panel, Op::conjugated>;
    return gemm_copy<T, panel, Op::plain>;
}

template <class T> void select_general(const gemm_op_desc<T>& op, const gemm_matrix_desc& a, const gemm_matrix_desc& b,
                                       gemm_kernel_info<T>* kinfo) {
    kinfo->diag_pass = nullptr;
    kinfo->tri_kernel_call = nullptr;
    if (op.op == Operation::gemm) kinfo->op_name = operation_name<T>(op.op);
    kinfo->pack_a = copy_for<T, Panel::a>(a);
    kinfo->pack_b = copy_for<T, Panel::b>(b);
    kinfo->driver = kinfo->blk.variant == 4 ? gemm_blocked_driver<T, true> : gemm_blocked_driver<T, false>;
}

// Rank updates and other products that write one triangle of C.
template <class T, bool hermitian> void select_triangle(const gemm_op_desc<T>& op, gemm_kernel_info<T>* kinfo) {
    kinfo->op_name = operation_name<T>(op.op);
    kinfo->tri_scale_c = syrk_scale_c<T, hermitian>;
    kinfo->syrk_driver = kinfo->blk.variant == 4 ? syrk_blocked_driver<T, true> : syrk_blocked_driver<T, false>;
    kinfo->kernel_call =
        op.uplo_code == 0 ? gemm_kernel_call<T, Area::upper, hermitian> : gemm_kernel_call<T, Area::lower, hermitian>;
}

}  // namespace

template <class T> void gemm_initialize_kernel_info(const gemm_op_desc<T>* op, const gemm_matrix_desc* a,
                                                    const gemm_matrix_desc* b, const gemm_matrix_desc*,
                                                    const gemm_blk_info* blk, gemm_kernel_info<T>* kinfo) {
    kinfo->blk = *blk;
    kinfo->blk.adjust(&kinfo->blk);
    kinfo->scale_c = gemm_scale_c<T>;
    kinfo->small_dispatch = gemm_small_dispatch<T>;
    kinfo->m_min = std::is_same_v<T, float> ? 12 : Tile<T>::mr;
    kinfo->n_min = Tile<T>::nr;
    kinfo->word2 = 4;
    kinfo->kernel_call = gemm_kernel_call<T, Area::whole, false>;

    select_general(*op, *a, *b, kinfo);
    switch (op->op) {
        case Operation::syrk:
        case Operation::syr2k:
        case Operation::gemmt: return select_triangle<T, false>(*op, kinfo);
        case Operation::herk:
        case Operation::her2k:
            if constexpr (is_complex<T>) return select_triangle<T, true>(*op, kinfo);
        default: return;
    }
}

#define EXPORT(p, T)                                                                                                \
    template void gemm_initialize_kernel_info<T>(const gemm_op_desc<T>*, const gemm_matrix_desc*,                   \
                                                 const gemm_matrix_desc*, const gemm_matrix_desc*,                  \
                                                 const gemm_blk_info*, gemm_kernel_info<T>*);                       \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_initialize_kernel_info(                                               \
        const gemm_op_desc<T>* op, const gemm_matrix_desc* a, const gemm_matrix_desc* b, const gemm_matrix_desc* c, \
        const gemm_blk_info* blk, gemm_kernel_info<T>* kinfo) {                                                     \
        gemm_initialize_kernel_info<T>(op, a, b, c, blk, kinfo);                                                    \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx
