// The services of the core library. This list is the only one: the layer calls what is declared here, the core's
// sources define the same declarations, and the import library for Windows is made from what the core exports.
#pragma once

#include <cstdint>

#include "frame/scalar.hpp"

namespace orx {
template <class T> struct jit_gemm_handle;
struct jit_gemm_node;
}  // namespace orx

extern "C" {

// Memory: a block of at least so many bytes at such an alignment, or null. Blocks of the first pair serve one call,
// those of the second may outlive it. Releasing null does nothing.
void* orx_serv_allocate(uint32_t bytes, uint32_t alignment);
void orx_serv_deallocate(void* block);
void* orx_serv_malloc(uint32_t bytes, uint32_t alignment);
void orx_serv_free(void* block);
void* orx_dft_ubxMalloc(uint32_t bytes);
void orx_dft_ubxFree(void* block);

// Zero when the pointer is usable; for null the core warns in the name of the routine and answers otherwise.
int orx_serv_check_ptr_and_warn(const void* pointer, const char* routine);
int orx_serv_check_ptr(const void* pointer, const char* routine);

// Reports that argument number *position of the routine is wrong; length is that of the name.
void orx_serv_xerbla(const char* routine, const int* position, int length);

// Mutual exclusion on a word that is zero before its first use.
void orx_serv_lock(int* word);
void orx_serv_unlock(int* word);
void orx_serv_thread_yield();

// Sine and cosine of pi * x.
void orx_serv_libm_sincospi(double x, double* sine, double* cosine);

// Calls back on the core's threads, once for each index below the number of threads, and returns when all are done.
void orx_conv_do_parallel(void (*callback)(int thread, int threads, void* context), void* context);

// Transforms of dense data of any rank, the last of the listed lengths varying fastest. Domain 32 is complex, 33 real.
// Parameter 5 is the factor of the backward transform, a double; 10, 11 and 21 say how real data and their spectrum are
// stored. Computing takes one buffer in place, or an input and an output. The error class 0 of a status is success.
int orx_dft_dfticreatedescriptor_d_md(void** descriptor, int domain, int rank, const int* lengths);
int orx_dft_dfticreatedescriptor_s_md(void** descriptor, int domain, int rank, const int* lengths);
int orx_dft_dftisetvalue(void* descriptor, int parameter, ...);
int orx_dft_dfticommitdescriptor(void* descriptor);
int orx_dft_dfticomputeforward(void* descriptor, void* data, ...);
int orx_dft_dfticomputebackward(void* descriptor, void* data, ...);
int orx_dft_dftifreedescriptor(void** descriptor);
int orx_dft_dftierrorclass(int status, int error_class);

// The library's public GEMM, and the generator of kernels for one problem. The generator answers 0 for a kernel that
// needs no handle when it is called; 2 when there is nothing to destroy; anything else with a handle, perhaps null,
// that the caller destroys. For want of a kernel it stores the fallback.
#define GEMM_SERVICES(p, T)                                                                                        \
    void orx_blas_##p##gemm(const char* transa, const char* transb, const int* m, const int* n, const int* k,      \
                            const T* alpha, const T* a, const int* lda, const T* b, const int* ldb, const T* beta, \
                            T* c, const int* ldc);                                                                 \
    int orx_blas_jit_##p##gemm_generate_internal(                                                                  \
        orx::jit_gemm_handle<T>** handle, int layout, int transa, int transb, int m, int n, int k, const T* alpha, \
        int lda, int ldb, const T* beta, int ldc, int always_2,                                                    \
        void (*fallback)(const orx::jit_gemm_handle<T>*, const T*, const T*, T*));
FOR_EACH_TYPE(GEMM_SERVICES)
#undef GEMM_SERVICES

// The table of generated kernels: 4096 buckets with a lock for readers and writers each, and the number of all kernels
// with a lock of its own.
int orx__blas_read_lock_jit_hashtable(int bucket);
int orx__blas_read_unlock_jit_hashtable(int bucket);
int orx__blas_write_lock_jit_hashtable(int bucket);
int orx__blas_write_unlock_jit_hashtable(int bucket);
int orx__blas_read_no_lock_jit_hashtable(orx::jit_gemm_node** first, int bucket);
int orx__blas_write_jit_hashtable(orx::jit_gemm_node* first, int bucket);
int orx__blas_lock_total_jits();
int orx__blas_get_total_jits();
int orx__blas_incr_number_jits(int bucket);
int orx__blas_unlock_total_jits();
}
