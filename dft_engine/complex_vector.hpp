// Vectors of complex numbers with the few operations that transforms are made of, in two layouts: real and imaginary
// parts side by side, or each in a vector of its own.
#pragma once

#include "frame/vector.hpp"

namespace orx {

// The widest register there is. Emulated ones would make the networks, which are unrolled, endless.
#ifdef __AVX512F__
template <class R> using Register = vec<R, 64 / sizeof(R)>;
#else
template <class R> using Register = vec<R, 16 / sizeof(R)>;
#endif

// count complex numbers in a register, real part first.
template <class R, class Vector = Register<R>> struct Interleaved {
    using Real = R;
    using Reals = Vector;
    static constexpr int count = width<Reals> / 2;

    Reals v;

    friend ORX_INLINE Interleaved operator+(const Interleaved& a, const Interleaved& b) { return {a.v + b.v}; }
    friend ORX_INLINE Interleaved operator-(const Interleaved& a, const Interleaved& b) { return {a.v - b.v}; }
    friend ORX_INLINE Interleaved operator*(R c, const Interleaved& a) { return {broadcast<Reals>(c) * a.v}; }

    // c * a + b with one rounding.
    friend ORX_INLINE Interleaved fma(R c, const Interleaved& a, const Interleaved& b) {
        return {orx::fma(a.v, broadcast<Reals>(c), b.v)};
    }
    // b - i * s * a with one rounding.
    friend ORX_INLINE Interleaved add_turned(const Interleaved& b, R s, const Interleaved& a) {
        auto turn = each_lane<Reals>([=](int i) { return i % 2 ? -s : s; });
        return {orx::fma(swap_pairs(a.v), turn, b.v)};
    }
};

// What conjugates numbers when it multiplies their parts, and numbers in reverse order with it.
template <class V> ORX_INLINE V conjugation() {
    return {each_lane<typename V::Reals>([](int i) { return typename V::Real(i % 2 ? -1 : 1); })};
}
template <class V> ORX_INLINE V turned_back(const V& a, const V& mirror) {
    return {permute(a.v, a.v, [](int i) { return 2 * (V::count - 1 - i / 2) + i % 2; }) * mirror.v};
}

// count complex numbers in two registers.
template <class R> struct Split {
    using Real = R;
    using Reals = Register<R>;
    static constexpr int count = width<Reals>;

    Reals re, im;

    friend ORX_INLINE Split operator+(const Split& a, const Split& b) { return {a.re + b.re, a.im + b.im}; }
    friend ORX_INLINE Split operator-(const Split& a, const Split& b) { return {a.re - b.re, a.im - b.im}; }
    friend ORX_INLINE Split operator*(R c, const Split& a) {
        return {broadcast<Reals>(c) * a.re, broadcast<Reals>(c) * a.im};
    }
    friend ORX_INLINE Split fma(R c, const Split& a, const Split& b) {
        return {orx::fma(a.re, broadcast<Reals>(c), b.re), orx::fma(a.im, broadcast<Reals>(c), b.im)};
    }
    friend ORX_INLINE Split add_turned(const Split& b, R s, const Split& a) {
        return {orx::fma(a.im, broadcast<Reals>(s), b.re), orx::fma(a.re, broadcast<Reals>(-s), b.im)};
    }
};

}  // namespace orx
