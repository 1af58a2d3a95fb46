// Products by generated kernels: handles that callers create, use and destroy, and a cache that makes a kernel for each
// problem it meets, until it is full. What has no kernel goes to the core's plain GEMM.
#include "blas/gemm/generated.hpp"

#include <cstring>

#include "frame/core.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

constexpr int most_kernels = 4096;

// What differs between the precisions.
template <class T> struct Core;
#define CORE(p, T, number, name)                                                   \
    template <> struct Core<T> {                                                   \
        static constexpr auto gemm = orx_blas_##p##gemm;                           \
        static constexpr auto generate = orx_blas_jit_##p##gemm_generate_internal; \
        static constexpr int tag = number;                                         \
        static constexpr const char* routine = name;                               \
    };
CORE(s, float, 0, "SGEMM")
CORE(d, double, 1, "DGEMM")
CORE(c, std::complex<float>, 2, "CGEMM")
CORE(z, std::complex<double>, 3, "ZGEMM")
#undef CORE

// The kernel of a handle that got no generated one.
template <class T> void jit_gemm_fallback(const jit_gemm_handle<T>* handle, const T* a, const T* b, T* c) {
    jit_gemm_handle<T> h = *handle;
    if (option_is(&h.layout, 'R')) std::swap(a, b);
    Core<T>::gemm(&h.transa, &h.transb, &h.m, &h.n, &h.k, &h.alpha, a, &h.lda, b, &h.ldb, &h.beta, c, &h.ldc);
}

template <class T> int create(jit_gemm_handle<T>** handle, char layout, char transa, char transb, int m, int n, int k,
                              const T* alpha, int lda, int ldb, const T* beta, int ldc) {
    return Core<T>::generate(handle, layout, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc, 2,
                             jit_gemm_fallback<T>);
}

template <class T> int destroy(jit_gemm_handle<T>* handle) {
    if (!handle) return 0;
    if (handle->kind < 201 || handle->kind > 204) return 2;
    handle->operations->destroy(handle, 1);
    return 0;
}

// One call of the cached GEMM.
template <class T> struct Problem {
    const char *transa, *transb;
    int m, n, k;
    T alpha, beta;
    int lda, ldb, ldc;

    int bucket() const {
        uint32_t h = uint32_t(m) + 16u * n + 256u * k;
        return (h + (h >> 11)) & 4095;
    }
    int key() const { return bucket() | (*transa & 3) << 12 | (*transb & 3) << 14 | Core<T>::tag << 24; }

    // The kernel of this problem in its bucket, which the caller has locked, or null.
    jit_gemm_kernel<T>* find() const {
        jit_gemm_node* node;
        orx__blas_read_no_lock_jit_hashtable(&node, bucket());
        for (; node; node = node->next)
            if (node->key == key() && node->m == m && node->n == n && node->k == k && node->lda == lda &&
                node->ldb == ldb && node->ldc == ldc && scalar(node->alpha) == alpha && scalar(node->beta) == beta)
                return reinterpret_cast<jit_gemm_kernel<T>*>(node->kernel);
        return nullptr;
    }

    // The locked bucket's new first node, or null when the core has no memory.
    jit_gemm_node* make_node(jit_gemm_handle<T>* handle) const {
        auto node = static_cast<jit_gemm_node*>(orx_serv_malloc(sizeof(jit_gemm_node), 64));
        if (orx_serv_check_ptr_and_warn(node, Core<T>::routine)) return nullptr;
        *node = {key(), m, n, k, lda, ldc, ldb, {}, {}, reinterpret_cast<void*>(handle->kernel), nullptr, handle};
        std::memcpy(node->alpha, &alpha, sizeof(T));
        std::memcpy(node->beta, &beta, sizeof(T));
        orx__blas_read_no_lock_jit_hashtable(&node->next, bucket());
        return node;
    }

  private:
    static T scalar(const unsigned char* bytes) {
        T value;
        std::memcpy(&value, bytes, sizeof(T));
        return value;
    }
};

bool room_for_kernels() {
    orx__blas_lock_total_jits();
    bool room = orx__blas_get_total_jits() < most_kernels;
    orx__blas_unlock_total_jits();
    return room;
}

// Puts the node into the table unless others filled it meanwhile.
bool admit(jit_gemm_node* node, int bucket) {
    orx__blas_lock_total_jits();
    bool room = orx__blas_get_total_jits() < most_kernels;
    if (room) {
        orx__blas_write_jit_hashtable(node, bucket);
        orx__blas_incr_number_jits(bucket);
    }
    orx__blas_unlock_total_jits();
    return room;
}

// Runs the problem with a kernel made for it, which stays in the cache if there is room. The bucket is locked for
// writing. False when there is no kernel to be had.
template <class T> bool generate_and_run(const Problem<T>& p, const T* a, const T* b, T* c) {
    if (!room_for_kernels()) return false;
    jit_gemm_handle<T>* handle = nullptr;
    int status = create(&handle, 'C', *p.transa, *p.transb, p.m, p.n, p.k, &p.alpha, p.lda, p.ldb, &p.beta, p.ldc);
    jit_gemm_node* node = status == 0 ? p.make_node(handle) : nullptr;
    if (node) handle->kernel(nullptr, a, b, c);
    bool kept = node && admit(node, p.bucket());
    if (!kept) {
        orx_serv_free(node);
        if (handle && status != 2) handle->operations->destroy(handle, 1);
    }
    return node != nullptr;
}

// Generated kernels are called without a handle: it may belong to another caller's problem.
template <class T> bool run_cached(const Problem<T>& p, const T* a, const T* b, T* c) {
    // A NaN is equal to no scalar in the cache: such calls would fill it.
    if (p.alpha != p.alpha || p.beta != p.beta) return false;
    int bucket = p.bucket();
    orx__blas_read_lock_jit_hashtable(bucket);
    jit_gemm_kernel<T>* kernel = p.find();
    if (kernel) kernel(nullptr, a, b, c);
    orx__blas_read_unlock_jit_hashtable(bucket);
    if (kernel) return true;

    orx__blas_write_lock_jit_hashtable(bucket);
    kernel = p.find();  // another thread may have been faster
    if (kernel) kernel(nullptr, a, b, c);
    bool done = kernel || generate_and_run(p, a, b, c);
    orx__blas_write_unlock_jit_hashtable(bucket);
    return done;
}

}  // namespace

// The letters O, U and V mean row-major matrices with A as it is, transposed, and conjugated too.
#define EXPORT(p, T)                                                                                                  \
    ORX_EXPORT int orx_blas_avx512_jit_create_x##p##gemm(                                                             \
        jit_gemm_handle<T>** handle, const char* layout, const char* transa, const char* transb, const int* m,        \
        const int* n, const int* k, const T* alpha, const int* lda, const int* ldb, const T* beta, const int* ldc) {  \
        return create(handle, *layout, *transa, *transb, *m, *n, *k, alpha, *lda, *ldb, beta, *ldc);                  \
    }                                                                                                                 \
    ORX_EXPORT int orx_blas_avx512_orx_jit_create_##p##gemm(                                                          \
        jit_gemm_handle<T>** handle, const char* layout_and_transa, const char* transb, const int* m, const int* n,   \
        const int* k, const T* alpha, const int* lda, const int* ldb, const T* beta, const int* ldc) {                \
        char letter = *layout_and_transa, layout = 'R';                                                               \
        char transa = letter == 'O' ? 'N' : letter == 'U' ? 'T' : letter == 'V' ? 'C' : (layout = 'C', letter);       \
        return create(handle, layout, transa, *transb, *m, *n, *k, alpha, *lda, *ldb, beta, *ldc);                    \
    }                                                                                                                 \
    ORX_EXPORT jit_gemm_kernel<T>* orx_blas_avx512_orx_jit_get_##p##gemm_ptr(const jit_gemm_handle<T>* handle) {      \
        return handle ? handle->kernel : nullptr;                                                                     \
    }                                                                                                                 \
    ORX_EXPORT void orx_blas_avx512_orx_##p##gemm_jit(                                                                \
        const char* transa, const char* transb, const int* m, const int* n, const int* k, const T* alpha, const T* a, \
        const int* lda, const T* b, const int* ldb, const T* beta, T* c, const int* ldc) {                            \
        Problem<T> problem{transa, transb, *m, *n, *k, *alpha, *beta, *lda, *ldb, *ldc};                              \
        if (!run_cached(problem, a, b, c))                                                                            \
            orx_blas_##p##gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                         \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

// Handles are alike in every precision as far as this looks.
ORX_EXPORT int orx_blas_avx512_orx_jit_destroy(jit_gemm_handle<float>* handle) { return destroy(handle); }

}  // namespace orx
