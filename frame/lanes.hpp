// One register of elements of any of the four types, with the arithmetic of single elements (scalar.hpp), so that a
// kernel reads the same for one element and for many.
#pragma once

#include <cstdint>

#include "frame/scalar.hpp"
#include "frame/vector.hpp"

namespace orx {

// Says "those from one place up to another" where a number of elements is expected; both may lie outside the register.
struct Span {
    int from, to;
};

template <class T> struct Lanes {
    using Reals = vec<real_of<T>>;
    static constexpr int count = 64 / sizeof(T);
    static constexpr int parts = is_complex<T> ? 2 : 1;

    struct All {  // says "every element" where a number of elements is expected
        constexpr operator int() const { return count; }
    };

    // The reals that so many elements consist of, or those of a span.
    ORX_INLINE static constexpr Mask mask(int n) { return first_lanes(n * parts); }
    ORX_INLINE static Mask mask(Span span) { return lanes_between<Reals>(span.from * parts, span.to * parts); }

    template <int N> struct First {  // says the same of a power of two known beforehand, which needs no mask
        static constexpr int reals = N * parts;
        constexpr operator int() const { return N; }
    };

    Reals reals;  // complex elements lie interleaved, real part first

    Lanes() = default;
    ORX_INLINE Lanes(const Reals& reals) : reals(reals) {}
    ORX_INLINE explicit Lanes(const T& element) {
        if constexpr (is_complex<T>) {
            auto re = pinned(broadcast<Reals>(element.real())), im = pinned(broadcast<Reals>(element.imag()));
            reals = pinned(permute(re, im, [](int i) { return i % 2 * width<Reals> + i; }));
        } else reals = broadcast<Reals>(element);
    }

    // The first n elements at p; the others are zero and their memory is not touched. With All, every element.
    template <class N> ORX_INLINE static Lanes load(const T* p, N n) {
        auto from = reinterpret_cast<const real_of<T>*>(p);
        if constexpr (std::is_same_v<N, All>) return orx::load<Reals>(from);
        else if constexpr (requires { N::reals; }) return load_first<Reals, N::reals>(from);
        else return orx::load<Reals>(from, mask(n));
    }
    template <class N> ORX_INLINE void store(T* p, N n) const {
        auto to = reinterpret_cast<real_of<T>*>(p);
        if constexpr (std::is_same_v<N, All>) orx::store(to, reals);
        else if constexpr (requires { N::reals; }) store_first<N::reals>(to, reals);
        else orx::store(to, reals, mask(n));
    }

    // Element k is p[index[k]].
    ORX_INLINE static Lanes gather(const T* p, const int* index) {
        return collect([=](int k) { return p + index[k]; }, All());
    }

    // Element k lies at place(k). Each has a load of its own: on some processors their gather takes twice as long. Only
    // the first n places are asked for; the other elements are zero.
    template <class Place, class N> ORX_INLINE static Lanes collect(Place place, N n) {
        if constexpr (std::is_same_v<N, All>) return collect_some<0, count>(place);
        else {
            auto inside = [=](int k) { return place(k < n ? k : n - 1); };
            return select(mask(n), collect_some<0, count>(inside), Reals{});
        }
    }

    ORX_INLINE T first() const {
        if constexpr (is_complex<T>) return {reals[0], reals[1]};
        else return reals[0];
    }

    friend ORX_INLINE Lanes operator+(const Lanes& a, const Lanes& b) { return a.reals + b.reals; }
    friend ORX_INLINE Lanes operator-(const Lanes& a, const Lanes& b) { return a.reals - b.reals; }
    friend ORX_INLINE Lanes operator-(const Lanes& a) { return -a.reals; }

  private:
    // Parts of 128 bits, pinned: else the compiler loads all indexes before the first element and runs out of
    // registers.
    template <int First, int Some, class Place> ORX_INLINE static auto collect_some(Place place) {
        using Element = std::conditional_t<sizeof(T) == 4, float, double>;
        // Not copied as bytes: the compiler would take a double through two integer registers.
        using InMemory [[gnu::may_alias]] = Element;
        using Part = vec<real_of<T>, 16 / sizeof(real_of<T>)>;
        if constexpr (Some * sizeof(T) > 16)
            return join(collect_some<First, Some / 2>(place), collect_some<First + Some / 2, Some / 2>(place));
        else if constexpr (Some == 1) return orx::load<Part>(reinterpret_cast<const real_of<T>*>(place(First)));
        else {
            auto part = each_lane<vec<Element, Some>>(
                [&](int i) { return *reinterpret_cast<const InMemory*>(place(First + i)); });
            asm("" : "+x"(part));
            return Part(part);
        }
    }
};

template <class T> ORX_INLINE Lanes<T> conj(const Lanes<T>& a) {
    if constexpr (is_complex<T>) {
        using Reals = typename Lanes<T>::Reals;
        using Bits = vec<int, 16>;
        return Reals(Bits(a.reals) ^ Bits(Lanes<T>(T(0, -0.0)).reals));
    } else return a;
}

// Clears the sign of every real.
template <class T> ORX_INLINE Lanes<T> abs(const Lanes<T>& a) {
    using Bits = vec<int, 16>;
    return typename Lanes<T>::Reals(Bits(a.reals) & ~Bits(broadcast<typename Lanes<T>::Reals>(real_of<T>(-0.0))));
}

// Element Distance comes first, the others follow; what fills up the end has no meaning.
template <int Distance, class T> ORX_INLINE Lanes<T> moved_down(const Lanes<T>& a) {
    constexpr int reals = width<typename Lanes<T>::Reals>;
    return permute(a.reals, a.reals, [](int i) { return (i + Distance * Lanes<T>::parts) % reals; });
}

template <class T> ORX_INLINE Lanes<T> mul(const Lanes<T>& u, const Lanes<T>& v) {
    if constexpr (is_complex<T>)
        return fma_alternating(even_of_pairs(u.reals), v.reals, odd_of_pairs(u.reals) * swap_pairs(v.reals));
    else return u.reals * v.reals;
}

template <class T> ORX_INLINE Lanes<T> fma(const Lanes<T>& a, const Lanes<T>& b, const Lanes<T>& c) {
    if constexpr (is_complex<T>) {
        auto turned = odd_of_pairs(b.reals) * Lanes<T>(T(-1, 1)).reals;
        return fma(swap_pairs(a.reals), turned, fma(a.reals, even_of_pairs(b.reals), c.reals));
    } else return fma(a.reals, b.reals, c.reals);
}

template <class T> ORX_INLINE Lanes<T> madd(const Lanes<T>& a, const Lanes<T>& t, const Lanes<T>& y) {
    if constexpr (is_complex<T>) return y + mul(a, t);
    else return fma(a, t, y);
}

template <class T> ORX_INLINE Lanes<T> fma_by_parts(const Lanes<T>& a, const Lanes<T>& b, const Lanes<T>& c) {
    return fma(a.reals, b.reals, c.reals);
}

// Adds the upper half of the elements onto the lower half until one is left.
template <class T> ORX_INLINE T sum(const Lanes<T>& a) {
    if constexpr (is_complex<T>) {
        auto pair = fold<2>(a.reals);
        return {pair[0], pair[1]};
    } else return fold(a.reals);
}

// Calls step(k, live) for k = 0, count, 2 count, ...: live is Lanes<T>::All for whole registers, for the last one the
// number of elements left.
template <class T, class Step> ORX_INLINE void for_lanes(int n, Step step) {
    int k = 0;
    for (; k <= n - Lanes<T>::count; k += Lanes<T>::count) step(k, typename Lanes<T>::All());
    if (k < n) step(k, n - k);
}

// The elements of y before its next cache line, if a kernel that writes n of them does well to begin with these alone:
// a store across two lines takes twice the time of one within a line. A short vector gains less than that costs.
template <class T> ORX_INLINE int before_next_line(int n, const T* y) {
    return n < 32 * Lanes<T>::count ? 0 : int(-uintptr_t(y) % 64 / sizeof(T));
}

// for_lanes for a kernel that stores. The last elements come as half a register, a quarter and so on, instead of
// masked: a masked store holds up the loads that follow it, which one notices when vectors are short and used again at
// once.
template <class T, int N = Lanes<T>::count / 2, class Step> ORX_INLINE void for_last_lanes(int n, int k, Step step) {
    if constexpr (N > 0) {
        if (n & N) {
            step(k, typename Lanes<T>::template First<N>());
            k += N;
        }
        for_last_lanes<T, N / 2>(n, k, step);
    }
}
template <class T, class Step> ORX_INLINE void for_stored_lanes(int n, Step step) {
    int k = 0;
    for (; k <= n - Lanes<T>::count; k += Lanes<T>::count) step(k, typename Lanes<T>::All());
    for_last_lanes<T>(n, k, step);
}

}  // namespace orx
