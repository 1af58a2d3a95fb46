// The core's GEMM: the public entry, the generator of kernels for one problem, and the table that keeps them.
#include <atomic>
#include <mutex>
#include <shared_mutex>

#include "blas/gemm/generated.hpp"
#include "core/controls.hpp"
#include "core/layer.hpp"
#include "frame/export.hpp"

using namespace orx;

namespace {

std::atomic<void* (*)(const void*)> kernel_source;

template <class T> void destroy(jit_gemm_handle<T>* handle, int release) {
    if (release) delete handle;
}
template <class T> constexpr typename jit_gemm_handle<T>::Operations operations = {destroy<T>};

struct Bucket {
    std::shared_mutex lock;
    jit_gemm_node* first = nullptr;
} buckets[4096];
std::mutex total_lock;
int total;

}  // namespace

ORX_EXPORT void orx_core_generate_kernels(void* (*generate)(const void*)) { kernel_source = generate; }

#define GEMM_SERVICES(p, T)                                                                                           \
    ORX_EXPORT void orx_blas_##p##gemm(const char* transa, const char* transb, const int* m, const int* n,            \
                                       const int* k, const T* alpha, const T* a, const int* lda, const T* b,          \
                                       const int* ldb, const T* beta, T* c, const int* ldc) {                         \
        static auto gemm = layer_function<decltype(orx_blas_##p##gemm)>("orx_blas_avx512_x" #p "gemm");               \
        gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                           \
    }                                                                                                                 \
    ORX_EXPORT int orx_blas_jit_##p##gemm_generate_internal(                                                          \
        jit_gemm_handle<T>** place, int layout, int transa, int transb, int m, int n, int k, const T* alpha, int lda, \
        int ldb, const T* beta, int ldc, int, jit_gemm_kernel<T>* fallback) {                                         \
        auto handle = *place = new jit_gemm_handle<T>{                                                                \
            &operations<T>, {},    201,          fallback,     m,           n, k, lda, ldb, ldc,                      \
            *alpha,         *beta, char(transa), char(transb), char(layout)};                                         \
        if (option_is(&handle->layout, 'R')) {                                                                        \
            std::swap(handle->m, handle->n);                                                                          \
            std::swap(handle->lda, handle->ldb);                                                                      \
            std::swap(handle->transa, handle->transb);                                                                \
        }                                                                                                             \
        auto generate = kernel_source.load();                                                                         \
        void* kernel = generate ? generate(handle) : nullptr;                                                         \
        if (kernel) handle->kernel = reinterpret_cast<jit_gemm_kernel<T>*>(kernel);                                   \
        return kernel ? 0 : 1;                                                                                        \
    }
FOR_EACH_TYPE(GEMM_SERVICES)
#undef GEMM_SERVICES

ORX_EXPORT int orx__blas_read_lock_jit_hashtable(int bucket) { return buckets[bucket].lock.lock_shared(), 0; }
ORX_EXPORT int orx__blas_read_unlock_jit_hashtable(int bucket) { return buckets[bucket].lock.unlock_shared(), 0; }
ORX_EXPORT int orx__blas_write_lock_jit_hashtable(int bucket) { return buckets[bucket].lock.lock(), 0; }
ORX_EXPORT int orx__blas_write_unlock_jit_hashtable(int bucket) { return buckets[bucket].lock.unlock(), 0; }
ORX_EXPORT int orx__blas_read_no_lock_jit_hashtable(jit_gemm_node** first, int bucket) {
    *first = buckets[bucket].first;
    return 0;
}
ORX_EXPORT int orx__blas_write_jit_hashtable(jit_gemm_node* first, int bucket) {
    buckets[bucket].first = first;
    return 0;
}
ORX_EXPORT int orx__blas_lock_total_jits() { return total_lock.lock(), 0; }
ORX_EXPORT int orx__blas_get_total_jits() { return total; }
ORX_EXPORT int orx__blas_incr_number_jits(int) { return ++total; }
ORX_EXPORT int orx__blas_unlock_total_jits() { return total_lock.unlock(), 0; }
