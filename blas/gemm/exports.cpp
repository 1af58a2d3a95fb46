// Entry points of the GEMM interface that hold no arithmetic: what it supports, and the parts of it that this layer has
// no use for. The core finds those by name and may call them; they do nothing.
#include "frame/export.hpp"

#define NOTHING(name) \
    ORX_EXPORT void orx_blas_avx512_##name() {}
#define NOTHING_FOR_KERNELS(family)          \
    NOTHING(family##_initialize_buffers)     \
    NOTHING(family##_initialize_kernel_info) \
    NOTHING(family##_map_thread_to_kernel)
#define NOTHING_FOR_SELECTION(p)        \
    NOTHING(p##gemm_get_blks_size)      \
    NOTHING(p##gemm_get_bufs_size)      \
    NOTHING(p##gemm_get_kernel)         \
    NOTHING(p##gemm_get_optimal_kernel) \
    NOTHING(p##gemm_num_kernels)        \
    NOTHING(p##gemm_set_blks_size)      \
    NOTHING(p##gemm_zero_desc)          \
    NOTHING(x##p##gemm_par)             \
    ORX_EXPORT int orx_blas_avx512_##p##gemm_api_support() { return 4; }

NOTHING_FOR_SELECTION(s)
NOTHING_FOR_SELECTION(d)
NOTHING_FOR_SELECTION(c)
NOTHING_FOR_SELECTION(z)

NOTHING_FOR_KERNELS(gemm_bf16bf16f32)
NOTHING_FOR_KERNELS(gemm_f16f16f32)
NOTHING_FOR_KERNELS(gemm_s16s16s32)
NOTHING_FOR_KERNELS(gemm_s8u8s32)
NOTHING_FOR_KERNELS(hgemm)

NOTHING(sgemm_blk_info_bdz)
NOTHING(cgemm_blk_info_bdz)
NOTHING(zgemm_blk_info_bdz)
NOTHING(xsgemm_bdz)
NOTHING(xcgemm_bdz)
NOTHING(xzgemm_bdz)
NOTHING(hsum_all_matrices)
NOTHING(hsum_and_scale_matrices)
