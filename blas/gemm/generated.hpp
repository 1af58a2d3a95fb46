// Products by kernels that the core generates for one problem each. These records are shared with the core.
#pragma once

#include <cstddef>
#include <cstdint>

#include "frame/scalar.hpp"

namespace orx {

template <class T> struct jit_gemm_handle;

// c = alpha op(a) op(b) + beta c for the problem of the handle.
template <class T> using jit_gemm_kernel = void(const jit_gemm_handle<T>* handle, const T* a, const T* b, T* c);

// A generated kernel with its problem. One of row-major matrices holds the exchanged problem: that of the transposes.
template <class T> struct jit_gemm_handle {
    struct Operations {
        void (*destroy)(jit_gemm_handle* handle, int release);
    };

    const Operations* operations;
    char generator[640];
    int32_t kind;  // 201 to 204 when a generator made it
    jit_gemm_kernel<T>* kernel;
    int32_t m, n, k, lda, ldb, ldc;
    alignas(sizeof(real_of<T>)) T alpha;
    T beta;
    char transa, transb, layout;
};

static_assert(offsetof(jit_gemm_handle<float>, kind) == 644 && offsetof(jit_gemm_handle<float>, ldc) == 672);
static_assert(offsetof(jit_gemm_handle<float>, transa) == 684);
static_assert(offsetof(jit_gemm_handle<double>, alpha) == 680 && offsetof(jit_gemm_handle<double>, transa) == 696);
static_assert(offsetof(jit_gemm_handle<std::complex<float>>, transa) == 692);
static_assert(offsetof(jit_gemm_handle<std::complex<double>>, transa) == 712);

// A kernel in the cache. The nodes of all precisions share the core's table; their keys tell them apart.
struct jit_gemm_node {
    int32_t key, m, n, k, lda, ldc, ldb;
    alignas(16) unsigned char alpha[16];  // the scalar stands at the beginning
    unsigned char beta[16];
    void* kernel;
    jit_gemm_node* next;
    void* handle;
};

static_assert(offsetof(jit_gemm_node, alpha) == 32 && offsetof(jit_gemm_node, kernel) == 64);
static_assert(offsetof(jit_gemm_node, handle) == 72 && sizeof(jit_gemm_node) == 80);

}  // namespace orx
