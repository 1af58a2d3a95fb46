// Chooses the routines for one level-3 call, from its operation and how its operands are stored. Entry points call it,
// and so does the core.
#include "blas/gemm/kernel_info.hpp"

#include "blas/gemm/blocked.hpp"
#include "blas/gemm/direct.hpp"
#include "blas/gemm/pack_structured.hpp"
#include "blas/gemm/small_dispatch.hpp"
#include "blas/gemm/triangular.hpp"

namespace orx {
namespace {

// Fills a record of function pointers and block sizes through which a level-3 product then runs.
// gemm_initialize_kernel_info copies and adjusts the block sizes, lets select_general choose as if
// both operands were general matrices, and then replaces the slots in which the operation differs,
// so later writes win and the order of the steps matters. kernel_info does this on a record of its
// own and, for real elements, ends by widening the panels of B. The kernel, the packing routine of
// B and blk.nr have to agree on the panel width.
template <class T, Panel panel, int... columns> auto copy_for(const gemm_matrix_desc& operand) {
    // Conjugation changes nothing in a real matrix, so there the conjugated flag picks the
    // transposing copy.
    constexpr Op conjugated = is_complex<T> ? Op::conjugated : Op::transposed;
    if (operand.flags & flag::transposed) return gemm_copy<T, panel, Op::transposed, columns...>;
    if (operand.flags & flag::conjugated) return gemm_copy<T, panel, conjugated, columns...>;
    return gemm_copy<T, panel, Op::plain, columns...>;
}

// Runs for every operation, before its own selector. The two null slots therefore hold for
// whatever is not a triangular product, and the selectors of the other operations write their own
// names.
template <class T> void select_general(const gemm_op_desc<T>& op, const gemm_matrix_desc& a, const gemm_matrix_desc& b,
                                       gemm_kernel_info<T>* kinfo) {
    kinfo->diag_pass = nullptr;
    kinfo->tri_kernel_call = nullptr;
    if (op.op == Operation::gemm) kinfo->op_name = operation_name<T>(op.op);
    kinfo->pack_a = copy_for<T, Panel::a>(a);
    kinfo->pack_b = copy_for<T, Panel::b>(b);
    kinfo->driver = kinfo->blk.variant == 4 ? gemm_blocked_driver<T, true> : gemm_blocked_driver<T, false>;
}

// Products of real matrices without packed panels.
template <class T> void select_direct(gemm_kernel_info<T>* kinfo) {
    kinfo->driver = gemm_direct_driver<T>;
    // select_general has filled both slots already; this driver takes the operands unpacked.
    kinfo->pack_a = kinfo->pack_b = nullptr;
}

// Rank updates and other products that write one triangle of C.
template <class T, bool hermitian> void select_triangle(const gemm_op_desc<T>& op, gemm_kernel_info<T>* kinfo) {
    // The packing routines and the driver of select_general stay, since the operands are general
    // here. Only the way to C changes: a kernel call that is limited to one triangle replaces the
    // one for the whole area.
    kinfo->op_name = operation_name<T>(op.op);
    kinfo->tri_scale_c = syrk_scale_c<T, hermitian>;
    kinfo->syrk_driver = kinfo->blk.variant == 4 ? syrk_blocked_driver<T, true> : syrk_blocked_driver<T, false>;
    kinfo->kernel_call =
        op.uplo_code == 0 ? gemm_kernel_call<T, Area::upper, hermitian> : gemm_kernel_call<T, Area::lower, hermitian>;
}

// Symmetric and Hermitian matrices differ from general ones in how they are packed.
template <class T, Panel panel, bool hermitian>
void select_symmetric(const gemm_matrix_desc& a, gemm_kernel_info<T>* kinfo) {
    auto& pack = panel == Panel::a ? kinfo->pack_a : kinfo->pack_b;
    // With neither flag set, the slot keeps the plain copy that select_symm put there.
    if (a.flags & flag::upper) pack = symm_pack<T, panel, true, hermitian>;
    else if (a.flags & flag::lower) pack = symm_pack<T, panel, false, hermitian>;
}
template <class T, bool hermitian>
void select_symm(const gemm_op_desc<T>& op, const gemm_matrix_desc& a, gemm_kernel_info<T>* kinfo) {
    kinfo->op_name = operation_name<T>(op.op);
    kinfo->driver = gemm_blocked_driver<T, false>;
    // Both slots start again from the plain copy, whatever the flags made select_general choose.
    // The symmetric matrix is described by a on either side; side code 0 sends it to the panels of
    // A, others to those of B.
    kinfo->pack_a = gemm_copy<T, Panel::a, Op::plain>;
    kinfo->pack_b = gemm_copy<T, Panel::b, Op::plain>;
    if (op.side_code == 0) select_symmetric<T, Panel::a, hermitian>(a, kinfo);
    else select_symmetric<T, Panel::b, hermitian>(a, kinfo);
}

// Products and solutions with a triangle.
template <class T, Operation operation, Side side>
void select_triangular(const gemm_matrix_desc& a, gemm_kernel_info<T>* kinfo) {
    constexpr bool solving = operation == Operation::trsm, left = side == Side::left;
    constexpr Panel own = left ? Panel::a : Panel::b;
    kinfo->op_name = operation_name<T>(operation);
    kinfo->driver = triangular_driver<T, operation>;
    kinfo->pack_a = gemm_copy<T, Panel::a, Op::plain>;
    kinfo->pack_b = gemm_copy<T, Panel::b, Op::plain>;
    // True for an upper triangle on the left and for a lower one on the right, false for the other
    // two pairs. Packing, kernel call and diagonal pass all take this same value and must not
    // disagree on it.
    bool high = left == is_upper(a);
    (left ? kinfo->pack_a : kinfo->pack_b) = high ? gemm_pack_tri<T, own, true> : gemm_pack_tri<T, own, false>;
    kinfo->tri_kernel_call =
        high ? tri_kernel_call<T, operation, side, true> : tri_kernel_call<T, operation, side, false>;
    // A product with a triangle that is not unit gets no diagonal pass: the null from
    // select_general remains. A solution has one in either case.
    if (a.flags & flag::unit) kinfo->diag_pass = high ? tri_diag<T, own, true, true> : tri_diag<T, own, false, true>;
    else if (solving) kinfo->diag_pass = high ? tri_diag<T, own, true, false> : tri_diag<T, own, false, false>;
}

// Panels of more columns, wherever B is a general matrix.
template <class T> void widen_panels(const gemm_op_desc<T>& op, const gemm_matrix_desc& b, gemm_kernel_info<T>* kinfo) {
    constexpr int columns = direct_columns<T>;
    switch (op.op) {
        case Operation::symm:
            // On the right, the symmetric matrix itself lies in the panels of B, and symm_pack was
            // chosen for the usual width. Returning here leaves all three slots as they were.
            if (op.side_code != 0) return;
            [[fallthrough]];
        case Operation::gemm: kinfo->kernel_call = gemm_kernel_call<T, Area::whole, false, columns>; break;
        case Operation::syrk:
        case Operation::syr2k:
        case Operation::gemmt:
            kinfo->kernel_call = op.uplo_code == 0 ? gemm_kernel_call<T, Area::upper, false, columns>
                                                   : gemm_kernel_call<T, Area::lower, false, columns>;
            break;
        default: return;
    }
    // Width, kernel call and packing change together or not at all, which is why the cases without
    // a wide kernel return before this point.
    kinfo->blk.nr = columns;
    kinfo->pack_b = copy_for<T, Panel::b, columns>(b);
}

}  // namespace

template <class T> void gemm_initialize_kernel_info(const gemm_op_desc<T>* op, const gemm_matrix_desc* a,
                                                    const gemm_matrix_desc* b, const gemm_matrix_desc*,
                                                    const gemm_blk_info* blk, gemm_kernel_info<T>* kinfo) {
    kinfo->blk = *blk;
    // Works on the copy, and before the selectors, because they read the variant from it.
    kinfo->blk.adjust(&kinfo->blk);
    kinfo->scale_c = gemm_scale_c<T>;
    kinfo->small_dispatch = gemm_small_dispatch<T>;
    kinfo->m_min = std::is_same_v<T, float> ? 12 : Tile<T>::mr;
    kinfo->n_min = Tile<T>::nr;
    kinfo->word2 = 4;
    kinfo->kernel_call = gemm_kernel_call<T, Area::whole, false>;

    // Has to precede the switch, whose selectors overwrite some of these slots and rely on the
    // rest.
    select_general(*op, *a, *b, kinfo);
    bool left = op->side_code == 0;
    switch (op->op) {
        case Operation::gemm:
            if (!is_complex<T> && kinfo->blk.variant == 16) select_direct(kinfo);
            return;
        case Operation::symm: return select_symm<T, false>(*op, *a, kinfo);
        case Operation::hemm:
            // Hermitian routines are instantiated for complex elements only. For real ones the
            // general choice stands.
            if constexpr (is_complex<T>) return select_symm<T, true>(*op, *a, kinfo);
            return;
        case Operation::trmm:
            return (left ? select_triangular<T, Operation::trmm, Side::left>
                         : select_triangular<T, Operation::trmm, Side::right>)(*a, kinfo);
        case Operation::trsm:
            return (left ? select_triangular<T, Operation::trsm, Side::left>
                         : select_triangular<T, Operation::trsm, Side::right>)(*a, kinfo);
        case Operation::syrk:
        case Operation::syr2k:
        case Operation::gemmt: return select_triangle<T, false>(*op, kinfo);
        case Operation::herk:
        case Operation::her2k:
            if constexpr (is_complex<T>) return select_triangle<T, true>(*op, kinfo);
        default: return;
    }
}

template <class T> gemm_kernel_info<T> kernel_info(const gemm_op_desc<T>& op, const gemm_matrix_desc& a,
                                                   const gemm_matrix_desc& b, const gemm_matrix_desc* c) {
    gemm_kernel_info<T> kinfo;
    gemm_blk_info_init<T>(&kinfo.blk);
    // The block sizes are read from the record itself, so they must be initialized first.
    gemm_initialize_kernel_info(&op, &a, &b, c, &kinfo.blk, &kinfo);
    // Comes last, as it replaces the kernel call and the packing of B chosen above. The adjustment
    // of the block sizes is not repeated for the new width.
    if constexpr (!is_complex<T>) widen_panels(op, b, &kinfo);
    return kinfo;
}

// The templates are defined in this file alone, so their instances for each type are made here.
// The exported function leaves out the widening: a record filled for the core keeps the panel
// width of its block sizes.
#define EXPORT(p, T)                                                                                                   \
    template void gemm_initialize_kernel_info<T>(const gemm_op_desc<T>*, const gemm_matrix_desc*,                      \
                                                 const gemm_matrix_desc*, const gemm_matrix_desc*,                     \
                                                 const gemm_blk_info*, gemm_kernel_info<T>*);                          \
    template gemm_kernel_info<T> kernel_info(const gemm_op_desc<T>&, const gemm_matrix_desc&, const gemm_matrix_desc&, \
                                             const gemm_matrix_desc*);                                                 \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_initialize_kernel_info(                                                  \
        const gemm_op_desc<T>* op, const gemm_matrix_desc* a, const gemm_matrix_desc* b, const gemm_matrix_desc* c,    \
        const gemm_blk_info* blk, gemm_kernel_info<T>* kinfo) {                                                        \
        gemm_initialize_kernel_info<T>(op, a, b, c, blk, kinfo);                                                       \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx
