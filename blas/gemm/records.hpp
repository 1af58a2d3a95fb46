// The records that describe a level-3 call: the operation, its operands, the block sizes, the routines to run it with,
// and the memory for packed panels. The core fills and reads them too, so their layout is fixed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/export.hpp"
#include "frame/lanes.hpp"

namespace orx {

// GEMMT in plain loops knows four forms more, for updates that run as two products.
enum class Operation : int {
    gemm,
    symm,
    hemm,
    syrk,
    herk,
    syr2k,
    her2k,
    trmm,
    trsm,
    gemmt,
    gemmt_nt = 12,
    gemmt_nt_exchanged,
    gemmt_nc,
    gemmt_nc_exchanged
};

// What the engine is tuned to in each precision: the tile of C that the registers hold, in elements, and the largest
// panels of A and B, in bytes. A tile is one register high.
template <class T> struct Tile {
    static constexpr int mr = Lanes<T>::count, nr = 6 / Lanes<T>::parts, kr = 1;
    static constexpr int mc = 39936 / sizeof(T), nc = 1536 / sizeof(T);
};

// A double in a record lies on a multiple of 8 bytes on every system.
template <class T> inline constexpr size_t scalar_alignment = sizeof(real_of<T>);

// The caller's options, null where the operation has none.
struct Letters {
    const char *side = nullptr, *uplo = nullptr, *diag = nullptr, *transa = nullptr, *transb = nullptr;
};

template <class T> struct gemm_op_desc : Letters {
    alignas(scalar_alignment<T>) T alpha;
    alignas(scalar_alignment<T>) T beta;
    int side_code, uplo_code, diag_code, transa_code, transb_code;
    Operation op;
};
static_assert(sizeof(void*) != 4 ||
              (sizeof(gemm_op_desc<float>) == 52 && sizeof(gemm_op_desc<double>) == 64 &&
               sizeof(gemm_op_desc<std::complex<float>>) == 60 && sizeof(gemm_op_desc<std::complex<double>>) == 80));

// The bits of gemm_matrix_desc::flags.
namespace flag {
enum { plain = 1, transposed = 2, conjugated = 4, lower = 8, upper = 16, non_unit = 32, unit = 64, packed = 128 };
}

// One operand, a block of it, or a packed panel. Sizes are those of op(X), whatever its storage; a panel has its depth
// as rows.
struct gemm_matrix_desc {
    void* ptr;
    int rows, cols, ld;
    int k_unroll, panel_width, rows_padded;
    int elem_size;
    int flags;
    void* (*elem_addr)(int i, int j, const gemm_matrix_desc* desc);  // where element (i, j) of op(X) lies

    template <class T> T* data() const { return static_cast<T*>(ptr); }

    // The block of so many rows and columns whose first element is (i, j).
    gemm_matrix_desc block(int i, int j, int block_rows, int block_cols) const {
        gemm_matrix_desc part = *this;
        part.ptr = elem_addr(i, j, this);
        part.rows = block_rows;
        part.cols = block_cols;
        return part;
    }
};

struct gemm_blk_info {
    int word0, variant, loop_order, buffer_scheme, reserved[3];
    int mr, nr, kr, mr_vec, nr_vec, kr_vec, vec_len;
    int (*adjust)(gemm_blk_info* blk);
};

struct gemm_pack_header;

// Where packed panels lie, how large they are and who provides their memory.
struct gemm_buffers {
    void* base;
    gemm_pack_header* header;
    gemm_matrix_desc a_panel, b_panel;
    int mode, mc, nc, kc;
    int a_offset, a_align, b_offset, b_align, threads;
    int (*alloc)(gemm_buffers* plan);
    int (*size)(gemm_buffers* plan);
    int (*place)(void* memory, gemm_buffers* plan);
    void (*free)(gemm_buffers* plan);
};

// The routines chosen for one call. Slots that its operation does not use keep whatever they held.
template <class T> struct gemm_kernel_info {
    using Pack = void(const gemm_matrix_desc* block, gemm_matrix_desc* packed, const T* alpha, const int* offset);
    using Kernel = void(const T* one, const gemm_matrix_desc* a, const gemm_matrix_desc* b, const T* beta,
                        const gemm_matrix_desc* c, const int* offset);

    int m_min, n_min, word2;
    const char* op_name;
    void (*scale_c)(const gemm_matrix_desc* c, const T* beta);
    Pack *pack_a, *pack_b;
    void (*diag_pass)(const gemm_matrix_desc* packed, int offset);
    Kernel *kernel_call, *tri_kernel_call;
    int (*driver)(gemm_op_desc<T>* op, gemm_matrix_desc* a, gemm_matrix_desc* b, const gemm_matrix_desc* c,
                  gemm_buffers* plan, const gemm_kernel_info* kinfo);
    void (*small_dispatch)(const gemm_op_desc<T>* op, const gemm_matrix_desc* a, const gemm_matrix_desc* b,
                           const gemm_matrix_desc* c);
    void (*tri_scale_c)(const gemm_matrix_desc* c, const T* beta, const int* offset);
    int (*syrk_driver)(gemm_op_desc<T>* op, gemm_matrix_desc* a, gemm_matrix_desc* b, const gemm_matrix_desc* c,
                       const int* offset, gemm_buffers* plan, const gemm_kernel_info* kinfo);
    gemm_blk_info blk;
};
static_assert(sizeof(void*) != 4 || (sizeof(gemm_matrix_desc) == 40 && sizeof(gemm_blk_info) == 60 &&
                                     sizeof(gemm_buffers) == 140 && sizeof(gemm_kernel_info<double>) == 116));

// --- Filling them

// The place of a letter among those known, -1 for any other; a text that is not there has a code of its own.
inline int option_code(const char* option, const char* letters, int absent) {
    if (!option) return absent;
    for (int code = 0; letters[code]; ++code)
        if (option_is(option, letters[code])) return code;
    return -1;
}

// The name that reports give an operation, such as DGEMM.
template <class T> const char* operation_name(Operation op) {
#define ORX_NAMES(p) \
    { p "GEMM", p "SYMM", p "HEMM", p "SYRK", p "HERK", p "SYR2K", p "HER2K", p "TRMM", p "TRSM", p "GEMMT" }
    static constexpr const char* names[4][10] = {ORX_NAMES("S"), ORX_NAMES("D"), ORX_NAMES("C"), ORX_NAMES("Z")};
#undef ORX_NAMES
    constexpr int type = 2 * is_complex<T> + std::is_same_v<real_of<T>, double>;
    return names[type][int(op)];
}

template <class T> gemm_op_desc<T> describe(Operation op, const Letters& letters, T alpha, T beta) {
    int side = option_code(letters.side, "LR", 2), uplo = option_code(letters.uplo, "UL", 2);
    int diag = option_code(letters.diag, "UN", 2);
    int transa = option_code(letters.transa, "NTC", 3), transb = option_code(letters.transb, "NTC", 3);
    return {letters, alpha, beta, side, uplo, diag, transa, transb, op};
}

// Addresses wrap as all addresses do, so they are computed without sign.
inline void* element(const gemm_matrix_desc* desc, int down, int right) {
    return reinterpret_cast<void*>(uintptr_t(desc->ptr) +
                                   (uintptr_t(down) + uintptr_t(right) * uintptr_t(desc->ld)) * desc->elem_size);
}
inline void* gemm_elem_addr(int i, int j, const gemm_matrix_desc* desc) { return element(desc, i, j); }
inline void* gemm_elem_addr_trans(int i, int j, const gemm_matrix_desc* desc) { return element(desc, j, i); }

// The start of step i of the piece of a panel that begins at lane j.
inline void* gemm_packed_elem_addr(int i, int j, const gemm_matrix_desc* panel) {
    int depth = (panel->rows + panel->k_unroll - 1) / panel->k_unroll * panel->k_unroll;
    return reinterpret_cast<void*>(uintptr_t(panel->ptr) +
                                   (uintptr_t(i) * panel->panel_width + uintptr_t(j) * depth) * panel->elem_size);
}

// An operand of the caller with the letters that concern it; op(X) has so many rows and columns.
template <class T> gemm_matrix_desc describe(const T* x, int rows, int cols, int ld, const char* trans,
                                             const char* uplo = nullptr, const char* diag = nullptr) {
    int trans_code = option_code(trans, "NTC", 3), uplo_code = option_code(uplo, "UL", 2),
        diag_code = option_code(diag, "UN", 2), flags = 0;
    if (trans && trans_code >= 0) flags |= flag::plain << trans_code;
    if (uplo && uplo_code >= 0) flags |= flag::upper >> uplo_code;
    if (diag && diag_code >= 0) flags |= flag::unit >> diag_code;
    bool as_stored = !trans || trans_code == 0;
    return {const_cast<T*>(x),
            rows,
            cols,
            ld,
            0,
            0,
            rows,
            sizeof(T),
            flags,
            as_stored ? gemm_elem_addr : gemm_elem_addr_trans};
}

template <class T> int gemm_blk_info_adjust(gemm_blk_info* blk) {
    int *tile[] = {&blk->mr, &blk->nr, &blk->kr}, *rounded[] = {&blk->mr_vec, &blk->nr_vec, &blk->kr_vec};
    constexpr int sizes[] = {Tile<T>::mr, Tile<T>::nr, Tile<T>::kr}, lanes = Lanes<T>::count;
    int kept = 1;
    for (int i = 0; i < 3; ++i) {
        kept &= *tile[i] == sizes[i];
        *tile[i] = sizes[i];
        *rounded[i] = (sizes[i] + lanes - 1) / lanes * lanes;
    }
    if (blk->variant == 0) blk->variant = 2;
    if (blk->variant == 16) blk->word0 = 4;
    else if (blk->word0 == 0) blk->word0 = 2;
    if (blk->loop_order == 0) blk->loop_order = 4;
    return kept;
}

// Leaves the rounded sizes to the adjust callback.
template <class T> void gemm_blk_info_init(gemm_blk_info* blk) {
    blk->word0 = blk->variant = blk->loop_order = blk->buffer_scheme = 0;
    for (int& word : blk->reserved) word = 0;
    blk->mr = Tile<T>::mr, blk->nr = Tile<T>::nr, blk->kr = Tile<T>::kr;
    blk->vec_len = Lanes<T>::count;
    blk->adjust = gemm_blk_info_adjust<T>;
}

}  // namespace orx
