// Small services around the sparse routines:
//   matcopy                B = alpha B + A, or B = A
//   ones neones zerocheck  a scalar set to one, negated, compared with zero
//   zeros                  an array cleared
//   split                  what several threads have added up apart, gathered in one vector
//   spmalloc spfree        memory that outlives a call
#include <algorithm>

#include "frame/core.hpp"
#include "frame/export.hpp"
#include "frame/lanes.hpp"
#include "frame/view.hpp"

namespace orx::spblas {
namespace {

// Works column by column, so the leading dimensions of a and b may differ and what lies below row
// m is not touched. With m or n not positive nothing happens.
template <class T> void scale_and_add(int m, int n, const T& alpha, const Matrix<T>& b, const Matrix<const T>& a) {
    const Lanes<T> factor(alpha);
    for (int j = 0; j < n && m > 0; ++j) {
        T* to = &b(0, j);
        const T* from = &a(0, j);
        // With alpha zero b is only written. Multiplying instead would let a NaN or infinity in
        // the old b through, as zero times either is NaN.
        if (is_zero(alpha)) std::copy_n(from, m, to);
        else
            for_lanes<T>(m, [=](int i, auto live) {
                madd(Lanes<T>::load(to + i, live), factor, Lanes<T>::load(from + i, live)).store(to + i, live);
            });
    }
}

// y += part(0) + part(1) + ..., one after the other.
template <class T, class Part> void gather_parts(int n, int parts, T* y, Part part) {
    // Goes over the positions outside and the parts inside, so y is loaded and stored once per
    // position however many parts there are. The additions keep the order y, part 0, part 1 and so
    // on; another order could round differently. Without parts y keeps its values.
    for_lanes<T>(n, [&](int i, auto live) {
        auto sum = Lanes<T>::load(y + i, live);
        for (int k = 0; k < parts; ++k) sum = sum + Lanes<T>::load(part(k) + i, live);
        sum.store(y + i, live);
    });
}

}  // namespace

// A request for zero bytes gives null without asking the allocator. The caller owns the block
// until it is passed to spfree.
ORX_EXPORT void* orx_spblas_avx512_spmalloc(const unsigned* bytes) {
    return *bytes ? orx_serv_malloc(*bytes, 128) : nullptr;
}
// Takes the address of the caller's pointer but does not clear it, so that pointer must not be
// used afterwards.
ORX_EXPORT void orx_spblas_avx512_spfree(void** block) { orx_serv_free(*block); }

// In split_par, parts counts y itself, so parts - 1 lie in work. With first = 5, last = 8, parts =
// 3 and ld = 100, y[4..7] receives work[4..7] and work[104..107]. In split_syml_par, first = 3,
// end = 6 and n = 10 add elements 20 to 29 of list[2], list[3] and list[4] to y[0..9]. In
// split_symu_par the offset falls as k rises: 3 parts with segment 10 start at 20 in list[1], at
// 10 in list[2] and at 0 in list[3].
#define EXPORT(p, T)                                                                                                   \
    ORX_EXPORT void orx_spblas_avx512_##p##matcopy(const int* m, const int* n, T* b, const int* ldb, const T* a,       \
                                                   const int* lda, const T* alpha) {                                   \
        scale_and_add<T>(*m, *n, *alpha, {b, 1, *ldb}, {a, 1, *lda});                                                  \
    }                                                                                                                  \
    ORX_EXPORT void orx_spblas_avx512_##p##ones(T* x) { *x = 1; }                                                      \
    ORX_EXPORT void orx_spblas_avx512_##p##neones(T* x) { *x = -*x; }                                                  \
    ORX_EXPORT void orx_spblas_avx512_##p##zerocheck(const T* x, int* flag) { *flag = !is_zero(*x); }                  \
    ORX_EXPORT void orx_spblas_avx512_##p##zeros(T* x, const int* n) { std::fill_n(x, *n, T()); }                      \
    ORX_EXPORT void orx_spblas_avx512_##p##split_par(const int* first, const int* last, const int* parts,              \
                                                     const int* ld, const T* work, T* y) {                             \
        const T* from = work + *first - 1;                                                                             \
        const int step = *ld;                                                                                          \
        gather_parts(*last - *first + 1, *parts - 1, y + *first - 1, [=](int k) { return from + k * step; });          \
    }                                                                                                                  \
    ORX_EXPORT void orx_spblas_avx512_##p##split_syml_par(const int* end, const int* n, const int* first, const void*, \
                                                          const T* const* list, T* y) {                                \
        const int from = *first - 1, segment = from * *n;                                                              \
        gather_parts(*n, *end - 1 - from, y, [=](int k) { return list[from + k] + segment; });                         \
    }                                                                                                                  \
    ORX_EXPORT void orx_spblas_avx512_##p##split_symu_par(const int* n, const int* segment, const int* parts,          \
                                                          const void*, const T* const* list, T* y) {                   \
        const int count = *parts, length = *segment;                                                                   \
        gather_parts(*n, count, y, [=](int k) { return list[k + 1] + (count - 1 - k) * length; });                     \
    }
// Makes one set of functions per type, with p in their names. The flag of zerocheck is 1 for a
// value that is not zero and 0 for zero.
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx::spblas
