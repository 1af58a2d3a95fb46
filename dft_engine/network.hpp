// One butterfly network for each length, worked out at compile time:
//   network<N>(in, out)   out(k, sum over j of in(j) e^(-2 pi i jk/N)) for k = 0 ... N-1
// in gives the elements and out takes the results; both are inlined and see constant indices, so they may load,
// multiply by twiddle factors or store, and what lies between stays in registers and on the stack. Every element is
// read before the first result leaves.
#pragma once

#include <array>
#include <numeric>
#include <utility>

#include "dft_engine/complex_vector.hpp"

namespace orx {

// e^(-2 pi i m/n) = cosine - i sine
struct Root {
    long double cosine, sine;
};
constexpr Root root(int m, int n) {
    m %= n;
    if (8 * m > n) {  // from the neighbouring octant, so that 0, 1 and the halves come out exact
        if (2 * m > n) return {root(n - m, n).cosine, -root(n - m, n).sine};
        if (4 * m > n) return {-root(n - 2 * m, 2 * n).cosine, root(n - 2 * m, 2 * n).sine};
        return {root(n - 4 * m, 4 * n).sine, root(n - 4 * m, 4 * n).cosine};
    }
    long double angle = 2 * 3.14159265358979323846264338327950288L * m / n;
    return {__builtin_cosl(angle), __builtin_sinl(angle)};
}

template <int N> inline constexpr auto roots = [] {
    std::array<Root, N> all{};
    for (int m = 0; m < N; ++m) all[m] = root(m, N);
    return all;
}();

// A vector with a constant factor that is still owed. Turning a number by an angle costs one fused step, v - i tan v,
// when the cosine is left to the sums that follow: those are fused with their own constants, and the debt goes along.
template <class V> struct Term {
    using R = typename V::Real;
    V v;
    long double owed = 1;

    ORX_INLINE operator V() const { return owed == 1 ? v : R(owed) * v; }

    friend ORX_INLINE Term operator+(const Term& a, const Term& b) {
        return {a.owed == b.owed ? a.v + b.v : fma(R(b.owed / a.owed), b.v, a.v), a.owed};
    }
    friend ORX_INLINE Term operator-(const Term& a, const Term& b) {
        return {a.owed == b.owed ? a.v - b.v : fma(R(-b.owed / a.owed), b.v, a.v), a.owed};
    }
    friend ORX_INLINE Term fma(long double c, const Term& a, const Term& b) {
        return {fma(R(c * a.owed / b.owed), a.v, b.v), b.owed};
    }
    friend ORX_INLINE Term add_turned(const Term& b, long double s, const Term& a) {
        return {add_turned(b.v, R(s * a.owed / b.owed), a.v), b.owed};
    }
};

// a e^(-2 pi i m/N)
template <int N, class V> ORX_INLINE Term<V> twist(const Term<V>& a, int m) {
    Root w = roots<N>[m];
    if (m == 0) return a;
    if (w.cosine == 0) return {add_turned(V{}, typename V::Real(w.sine), a.v), a.owed};
    Term<V> turned = add_turned(a, w.sine / w.cosine, a);
    return {turned.v, turned.owed * w.cosine};
}

constexpr bool is_prime(int n) {
    for (int d = 2; d * d <= n; ++d)
        if (n % d == 0) return false;
    return n > 1;
}

// The first of the two factors that a composite network is made of.
constexpr int first_factor(int n) {
    for (auto [length, factor] : {std::pair(16, 4), {18, 9}, {22, 11}, {24, 8}, {27, 9}, {32, 4}, {64, 8}})
        if (n == length) return factor;
    for (int factor : {7, 5, 3})
        if (n % factor == 0) return factor;
    return n;
}

// Lengths 1, 2, 4 and 8.
template <int N, class In, class Out> ORX_INLINE void network_of_power(In in, Out out) {
    if constexpr (N == 1) out(0, in(0));
    else if constexpr (N == 2) {
        auto a = in(0), b = in(1);
        out(0, a + b), out(1, a - b);
    } else if constexpr (N == 4) {
        auto a = in(0), b = in(2), c = in(1), d = in(3);
        auto even = a + b, rest = a - b, odd = c + d, turned = c - d;
        out(0, even + odd), out(2, even - odd);
        out(1, add_turned(rest, 1, turned)), out(3, add_turned(rest, -1, turned));
    } else {
        decltype(in(0)) even[4], odd[4];
        network_of_power<4>([&](int j) { return in(2 * j); }, [&](int k, auto x) { even[k] = x; });
        network_of_power<4>([&](int j) { return in(2 * j + 1); }, [&](int k, auto x) { odd[k] = x; });
        unroll<4>([&](auto k) {
            auto turned = twist<8>(odd[k], k);
            out(k, even[k] + turned), out(k + 4, even[k] - turned);
        });
    }
}

// Sums and differences of the elements j and N-j give the cosine and the sine part of the results k and N-k. Each sine
// part is a sum divided by its first sine, which comes back with the last step.
template <int N, class In, class Out> ORX_INLINE void network_of_odd(In in, Out out) {
    constexpr int half = N / 2;
    auto first = in(0), total = first;
    decltype(in(0)) sum[half + 1], difference[half + 1];
    unroll<half>([&](auto i) {
        constexpr int j = i + 1;
        auto a = in(j), b = in(N - j);
        sum[j] = a + b, difference[j] = a - b;
    });
    unroll<half>([&](auto i) { total = total + sum[i + 1]; });
    out(0, total);
    unroll<half>([&](auto i) {
        constexpr int k = i + 1;
        constexpr long double top = roots<N>[k].sine;
        auto cosines = first, sines = difference[1];
        unroll<half>([&](auto i) {
            constexpr int j = i + 1;
            constexpr Root w = roots<N>[j * k % N];
            cosines = fma(w.cosine, sum[j], cosines);
            if constexpr (j > 1) sines = fma(w.sine / top, difference[j], sines);
        });
        out(k, add_turned(cosines, top, sines));
        out(N - k, add_turned(cosines, -top, sines));
    });
}

template <int N, class In, class Out> ORX_INLINE void network_of_product(In in, Out out);

template <int N, class In, class Out> ORX_INLINE void network_of_terms(In in, Out out) {
    if constexpr (N <= 2 || N == 4 || N == 8) network_of_power<N>(in, out);
    else if constexpr (is_prime(N)) network_of_odd<N>(in, out);
    else network_of_product<N>(in, out);
}

// Q transforms of length P, then P of length Q. Factors without a common divisor need no twists between them, only
// other places for the elements.
template <int N, class In, class Out> ORX_INLINE void network_of_product(In in, Out out) {
    constexpr int P = first_factor(N), Q = N / P;
    constexpr bool coprime = std::gcd(P, Q) == 1;
    constexpr auto place = [](int k, int q) {  // leaves k when divided by P and, for coprime factors, q by Q
        int n = k + P * q;
        if (coprime)
            for (n = k; n % Q != q;) n += P;
        return n;
    };
    decltype(in(0)) x[Q][P];
    unroll<Q>([&](auto r) {
        network_of_terms<P>([&](int j) { return in(coprime ? (Q * j + P * r) % N : r + Q * j); },
                            [&](int k, auto a) { x[r][k] = coprime ? a : twist<N>(a, r * k); });
    });
    unroll<P>([&](auto k) {
        network_of_terms<Q>([&](int j) { return x[j][k]; }, [&](int q, auto a) { out(place(k, q), a); });
    });
}

// Primes that would fill pages when unrolled: the same sums in loops.
template <int N, class In, class Out> ORX_INLINE void network_of_large_prime(In in, Out out) {
    using V = decltype(in(0));
    using R = typename V::Real;
    constexpr int half = N / 2;
    static constexpr auto roots = [] {
        std::array<std::array<R, 2>, N> all{};
        for (int m = 0; m < N; ++m) all[m] = {R(root(m, N).cosine), R(root(m, N).sine)};
        return all;
    }();
    V first = in(0), total = first, sum[half], difference[half];
    for (int j = 1; j <= half; ++j) {
        V a = in(j), b = in(N - j);
        sum[j - 1] = a + b, difference[j - 1] = a - b;
        total = total + sum[j - 1];
    }
    out(0, total);
    for (int k = 1; k <= half; ++k) {
        V cosines = first, sines = {};
        for (int j = 0, m = k; j < half; ++j, m = m + k < N ? m + k : m + k - N) {
            cosines = fma(roots[m][0], sum[j], cosines);
            sines = fma(roots[m][1], difference[j], sines);
        }
        out(k, add_turned(cosines, R(1), sines));
        out(N - k, add_turned(cosines, R(-1), sines));
    }
}

template <int N, class In, class Out> ORX_INLINE void network(In in, Out out) {
    using V = decltype(in(0));
    if constexpr (is_prime(N) && N > 16) network_of_large_prime<N>(in, out);
    else network_of_terms<N>([&](int j) { return Term<V>{in(j)}; }, [&](int k, const Term<V>& x) { out(k, V(x)); });
}

}  // namespace orx
