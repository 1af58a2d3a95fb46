// Vectors of reals: what the processor does, under plain names.
//
// vec<R, W> is a GCC vector type, so + - * / and comparisons work on it, and __builtin_shufflevector permutes it. Its
// memory is reached through load and store only: those need no alignment, a pointer to the type itself would.
// Everything is written over the lanes; 512-bit vectors take the instruction where the compiler would not find it.
#pragma once

#include <immintrin.h>

#include <cstring>
#include <type_traits>
#include <utility>

namespace orx {

#define ORX_INLINE __attribute__((always_inline)) inline
#define ORX_INLINE_LAMBDA __attribute__((always_inline))  // stands behind the parameters

template <class R, int W> struct vector_type { typedef R type __attribute__((vector_size(W * sizeof(R)))); };
template <class R, int W = 64 / sizeof(R)> using vec = typename vector_type<R, W>::type;

template <class V> using lane = std::remove_cvref_t<decltype(std::declval<V&>()[0])>;
template <class V> inline constexpr int width = sizeof(V) / sizeof(lane<V>);

#ifdef __AVX512F__
template <class V> inline constexpr bool wide = sizeof(V) == 64;
#else
template <class V> inline constexpr bool wide = false;  // any x86 processor: the plain loops below do
#endif
template <class V> inline constexpr bool wide_double = wide<V>&& std::is_same_v<lane<V>, double>;
template <class V> inline constexpr bool wide_float = wide<V>&& std::is_same_v<lane<V>, float>;

// A mask has one bit for each lane, lane 0 lowest.
using Mask = unsigned;

// The first n lanes, n from 0 to 16.
ORX_INLINE constexpr Mask first_lanes(int n) { return (1u << n) - 1; }

// Calls step(0) ... step(N - 1) with numbers that are constants to the compiler: loops over arrays of registers have to
// vanish, or the arrays stay in memory.
template <int N, class Step> ORX_INLINE void unroll(Step step) {
    [&]<int... I>(std::integer_sequence<int, I...>) __attribute__((always_inline)) {
        (step(std::integral_constant<int, I>()), ...);
    }
    (std::make_integer_sequence<int, N>());
}

template <class V, class F> ORX_INLINE V each_lane(F f) {
    return [&]<int... I>(std::integer_sequence<int, I...>) {
        return V{f(I)...};  // one constructor: the compiler sees a broadcast or a vector instruction in it
    }
    (std::make_integer_sequence<int, width<V>>());
}

template <class V> ORX_INLINE V broadcast(lane<V> x) {
    return each_lane<V>([&](int) { return x; });
}

// The same value in a register that the compiler no longer sees through. Without it GCC may build a broadcast or a
// permutation again and again inside a loop, or load a vector twice, because each looks cheap.
template <class V> ORX_INLINE V pinned(V v) {
    if constexpr (wide<V>) asm("" : "+v"(v));
    return v;
}

template <class V> ORX_INLINE V load(const lane<V>* p) {
    V v;
    std::memcpy(&v, p, sizeof v);
    return v;
}

// Lanes outside the mask are zero; their memory is not touched.
template <class V> ORX_INLINE V load(const lane<V>* p, Mask mask) {
    if constexpr (wide_double<V>) return _mm512_maskz_loadu_pd(__mmask8(mask), p);
    else if constexpr (wide_float<V>) return _mm512_maskz_loadu_ps(__mmask16(mask), p);
    else return each_lane<V>([&](int i) { return mask >> i & 1 ? p[i] : lane<V>(0); });
}

template <class V> ORX_INLINE void store(lane<V>* p, const V& v) { std::memcpy(p, &v, sizeof v); }

template <class V> ORX_INLINE void store(lane<V>* p, const V& v, Mask mask) {
    if constexpr (wide_double<V>) _mm512_mask_storeu_pd(p, __mmask8(mask), v);
    else if constexpr (wide_float<V>) _mm512_mask_storeu_ps(p, __mmask16(mask), v);
    else
        for (int i = 0; i < width<V>; ++i)
            if (mask >> i & 1) p[i] = v[i];
}

// Lane i is p[index[i]]; lanes outside the mask are zero and their memory is not touched.
template <class V>
ORX_INLINE V gather(const lane<V>* p, const vec<int, width<V>>& index, Mask mask = first_lanes(width<V>)) {
    if constexpr (wide_double<V>) return _mm512_mask_i32gather_pd(V{}, __mmask8(mask), (__m256i)index, p, 8);
    else if constexpr (wide_float<V>) return _mm512_mask_i32gather_ps(V{}, __mmask16(mask), (__m512i)index, p, 4);
    else return each_lane<V>([&](int i) { return mask >> i & 1 ? p[index[i]] : lane<V>(0); });
}

// p[index[i]] = lane i, in the order of the lanes: where an index repeats, the last one stays.
template <class V>
ORX_INLINE void scatter(lane<V>* p, const vec<int, width<V>>& index, const V& v, Mask mask = first_lanes(width<V>)) {
    if constexpr (wide_double<V>) _mm512_mask_i32scatter_pd(p, __mmask8(mask), (__m256i)index, v, 8);
    else if constexpr (wide_float<V>) _mm512_mask_i32scatter_ps(p, __mmask16(mask), (__m512i)index, v, 4);
    else
        for (int i = 0; i < width<V>; ++i)
            if (mask >> i & 1) p[index[i]] = v[i];
}

// The mask of the lanes where a comparison of vectors, such as a < b, holds.
template <class V> ORX_INLINE Mask mask_of(const V& comparison) {
    if constexpr (wide<V> && sizeof(lane<V>) == 4) return _mm512_movepi32_mask((__m512i)comparison);
    else if constexpr (wide<V> && sizeof(lane<V>) == 8) return _mm512_movepi64_mask((__m512i)comparison);
#ifdef __AVX512F__
    else if constexpr (sizeof(V) == 32 && sizeof(lane<V>) == 4) return _mm256_movepi32_mask((__m256i)comparison);
    else if constexpr (sizeof(V) == 16 && sizeof(lane<V>) == 4) return _mm_movepi32_mask((__m128i)comparison);
#endif
    else {
        Mask mask = 0;
        for (int i = 0; i < width<V>; ++i) mask |= Mask(comparison[i] != 0) << i;
        return mask;
    }
}

// a in the lanes of the mask, b in the others. The compiler folds it into the arithmetic that made a.
template <class V> ORX_INLINE V select(Mask mask, const V& a, const V& b) {
    if constexpr (wide_double<V>) return _mm512_mask_blend_pd(__mmask8(mask), b, a);
    else if constexpr (wide_float<V>) return _mm512_mask_blend_ps(__mmask16(mask), b, a);
    else return each_lane<V>([&](int i) { return mask >> i & 1 ? a[i] : b[i]; });
}

// The lanes from one place up to another, both of which may lie outside the vector.
template <class V> ORX_INLINE Mask lanes_between(int from, int to) {
    using Places = vec<int, width<V>>;
    auto place = each_lane<Places>([](int i) { return i; });
    if constexpr (wide_double<V>)
        return _mm256_mask_cmplt_epi32_mask(_mm256_cmpge_epi32_mask((__m256i)place, _mm256_set1_epi32(from)),
                                            (__m256i)place, _mm256_set1_epi32(to));
    else if constexpr (wide_float<V>)
        return _mm512_mask_cmplt_epi32_mask(_mm512_cmpge_epi32_mask((__m512i)place, _mm512_set1_epi32(from)),
                                            (__m512i)place, _mm512_set1_epi32(to));
    else return mask_of((place >= from) & (place < to));
}

// a * b + c with one rounding. The compiler folds a sign into it: fma(a, b, -c), fma(-a, b, c).
template <class V> ORX_INLINE V fma(const V& a, const V& b, const V& c) {
    if constexpr (wide_double<V>) return _mm512_fmadd_pd(a, b, c);
    else if constexpr (wide_float<V>) return _mm512_fmadd_ps(a, b, c);
#ifdef __FMA__
    else if constexpr (sizeof(V) == 16 && std::is_same_v<lane<V>, double>) return _mm_fmadd_pd(a, b, c);
    else if constexpr (sizeof(V) == 16 && std::is_same_v<lane<V>, float>) return _mm_fmadd_ps(a, b, c);
#endif
    else if constexpr (std::is_same_v<lane<V>, float>)
        return each_lane<V>([&](int i) { return __builtin_fmaf(a[i], b[i], c[i]); });
    else return each_lane<V>([&](int i) { return __builtin_fma(a[i], b[i], c[i]); });
}

// a * b - c in even lanes, a * b + c in odd ones, with one rounding.
template <class V> ORX_INLINE V fma_alternating(const V& a, const V& b, const V& c) {
    if constexpr (wide_double<V>) return _mm512_fmaddsub_pd(a, b, c);
    else if constexpr (wide_float<V>) return _mm512_fmaddsub_ps(a, b, c);
    else return fma(a, b, each_lane<V>([&](int i) { return i % 2 ? c[i] : -c[i]; }));
}

template <class V> ORX_INLINE V sqrt(const V& a) {
    return each_lane<V>([&](int i) { return lane<V>(__builtin_sqrt(a[i])); });
}

// (With every lane in the mask: GCC takes the plain intrinsics for reads of uninitialised variables.)
// The exponent of each lane as a real number: 3.0 for 8 to 15.99, -infinity for 0.
template <class V> ORX_INLINE V exponent(const V& a) {
    if constexpr (wide_double<V>) return _mm512_maskz_getexp_pd(__mmask8(-1), a);
    else if constexpr (wide_float<V>) return _mm512_maskz_getexp_ps(__mmask16(-1), a);
    else return each_lane<V>([&](int i) { return lane<V>(__builtin_logb(a[i])); });
}

// a * 2^e for whole e, with one rounding.
template <class V> ORX_INLINE V scale_by_power(const V& a, const V& e) {
    if constexpr (wide_double<V>) return _mm512_maskz_scalef_pd(__mmask8(-1), a, e);
    else if constexpr (wide_float<V>) return _mm512_maskz_scalef_ps(__mmask16(-1), a, e);
    else return each_lane<V>([&](int i) { return lane<V>(__builtin_ldexp(a[i], int(e[i]))); });
}

// Lane i of the result is lane index(i) of the pair (a, b), which counts through a first.
template <class V, class Index> ORX_INLINE V permute(const V& a, const V& b, Index index) {
    return [&]<int... I>(std::integer_sequence<int, I...>) {
        return __builtin_shufflevector(a, b, std::integral_constant<int, index(I)>::value...);
    }
    (std::make_integer_sequence<int, width<V>>());
}

// Lane i everywhere; with a unit of 2, lanes i and i + 1 in turn.
template <int Unit = 1, class V> ORX_INLINE V spread(const V& a, int i) {
    using Index = vec<std::conditional_t<sizeof(lane<V>) == 4, int, long long>, width<V>>;
    return __builtin_shuffle(a, each_lane<Index>([=](int l) { return i + l % Unit; }));
}

// Interleaved pairs, such as complex numbers: (a0, a1, ...) becomes (a1, a0, ...), (a0, a0, ...) and (a1, a1, ...).
template <class V> ORX_INLINE V swap_pairs(const V& a) {
    return permute(a, a, [](int i) { return i ^ 1; });
}
template <class V> ORX_INLINE V even_of_pairs(const V& a) {
    return permute(a, a, [](int i) { return i & ~1; });
}
template <class V> ORX_INLINE V odd_of_pairs(const V& a) {
    return permute(a, a, [](int i) { return i | 1; });
}

// The lower and the upper half.
template <int Half, class V> ORX_INLINE vec<lane<V>, width<V> / 2> half(const V& a) {
    return [&]<int... I>(std::integer_sequence<int, I...>) {
        return __builtin_shufflevector(a, a, (Half * width<V> / 2 + I)...);
    }
    (std::make_integer_sequence<int, width<V> / 2>());
}

// The vector with these halves.
template <class V> ORX_INLINE vec<lane<V>, width<V> * 2> join(const V& lower, const V& upper) {
    using Whole = vec<lane<V>, width<V> * 2>;
#ifdef __AVX512F__
    if constexpr (sizeof(V) == 16)
        return (Whole)_mm256_insertf128_pd(_mm256_castpd128_pd256((__m128d)lower), (__m128d)upper, 1);
    else if constexpr (sizeof(V) == 32)
        // the plain form of it warns of an undefined register
        return (Whole)_mm512_maskz_insertf64x4(-1, _mm512_castpd256_pd512((__m256d)lower), (__m256d)upper, 1);
#endif
    return [&]<int... I>(std::integer_sequence<int, I...>) {
        return Whole(__builtin_shufflevector(lower, upper, I...));
    }
    (std::make_integer_sequence<int, width<V> * 2>());
}

// Adds the upper half of the lanes onto the lower half until Rest lanes are left.
template <int Rest = 1, class V> ORX_INLINE auto fold(const V& a) {
    if constexpr (Rest < width<V>) return fold<Rest>(half<0>(a) + half<1>(a));
    else if constexpr (Rest == 1) return a[0];
    else return a;
}

// Quarter k of the result is row k, its quarters added up: cheaper than to fold four vectors one by one.
template <class V> ORX_INLINE V fold_into_quarters(const V& row0, const V& row1, const V& row2, const V& row3) {
    constexpr int half = width<V> / 2, quarter = half / 2;
    auto halves = [](const V& a, const V& b) ORX_INLINE_LAMBDA {
        return permute(a, b, [](int i) { return i < half ? i : i + half; }) +
               permute(a, b, [](int i) { return i < half ? i + half : i + 2 * half; });
    };
    V a = halves(row0, row1), b = halves(row2, row3);
    return permute(a, b, [](int i) { return i / quarter * 2 * quarter + i % quarter; }) +
           permute(a, b, [](int i) { return i / quarter * 2 * quarter + quarter + i % quarter; });
}

// Transposes a square of units, each Unit neighbouring reals: unit j of row i and unit i of row j change places.
// Every step is one shuffle for each row that the processor knows without a table of indices: rows are zipped inside
// blocks of 128 bits, then the blocks are parted.
template <int Unit = 1, class V, int N> ORX_INLINE void transpose(V (&row)[N]) {
    constexpr int block = 16 / sizeof(lane<V>), units = block / Unit;
    static_assert(N * Unit == width<V> && units > 0);
    auto exchange = [&](int distance, auto lower, auto upper) {
        unroll<N / 2>([&](int pair) {
            V &lo = row[pair / distance * 2 * distance + pair % distance], &hi = (&lo)[distance], a = lo, b = hi;
            lo = permute(a, b, lower), hi = permute(a, b, upper);
        });
    };
    constexpr auto zip = [](int l, int from) {
        int unit = l % block / Unit;
        return unit % 2 * width<V> + l / block * block + (unit / 2 + from) * Unit + l % Unit;
    };
    constexpr auto part = [](int l, int from) { return (l / block * 2 + from) * block + l % block; };
    for (int distance = units / 2; distance > 0; distance /= 2)
        exchange(
            distance, [=](int l) { return zip(l, 0); }, [=](int l) { return zip(l, units / 2); });
    for (int distance = units; distance < N; distance *= 2)
        exchange(
            distance, [=](int l) { return part(l, 0); }, [=](int l) { return part(l, 1); });
}

// The first N lanes alone, in memory and as a vector whose other lanes are zero. N is a power of two: no mask is
// needed.
template <class V, int N> ORX_INLINE V load_first(const lane<V>* p) {
    constexpr int bytes = N * sizeof(lane<V>);
    if constexpr (bytes == sizeof(V)) return load<V>(p);
    else if constexpr (sizeof(V) > 16) {
        using Half = vec<lane<V>, width<V> / 2>;
        if constexpr (N == width<Half>) return join(load<Half>(p), Half{});
        else return join(load_first<Half, N>(p), Half{});
    } else {
        std::conditional_t<bytes == 4, float, double> some;
        std::memcpy(&some, p, bytes);
        return V(vec<decltype(some), 16 / bytes>{some});
    }
}
template <int N, class V> ORX_INLINE void store_first(lane<V>* p, const V& v) {
    constexpr int bytes = N * sizeof(lane<V>);
    if constexpr (bytes == sizeof(V)) store(p, v);
    else if constexpr (sizeof(V) > 16) store_first<N>(p, half<0>(v));
    else {
        auto some = vec<std::conditional_t<bytes == 4, float, double>, 16 / bytes>(v)[0];
        std::memcpy(p, &some, bytes);
    }
}

}  // namespace orx
