// The services of the core library. This list is the only one: the layer calls what is declared here, the core's
// sources define the same declarations, and the import library for Windows is made from what the core exports.
#pragma once

#include <cstdint>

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
}
