// One short real vector, with everything between its loads and stores in registers. Even lengths go as half as many
// pairs x[2j] + i x[2j+1], odd ones as complex numbers.
#pragma once

#include "dft_engine/codelets/kernels.hpp"

namespace orx {

// Turns the results of the pairs into twice those of the whole vector, all but the two real ones, which stand in y[0];
// or such a spectrum into twice what the inverse transform of the pairs starts from.
template <class R, int N, Direction D> ORX_INLINE void recombine_short(One<R> (&y)[N / 2]) {
    constexpr int half = N / 2;
    const auto mirror = conjugation<One<R>>().v;
    unroll<(half - 1) / 2>([&](auto i) {
        constexpr int k = i + 1;
        constexpr R sine = R(roots<N>[k].sine);
        constexpr R cosine = R(D == Direction::forward ? roots<N>[k].cosine : -roots<N>[k].cosine);
        One<R>&a = y[k], &b = y[half - k];
        One<R> sum = {fma(b.v, mirror, a.v)}, difference = {fma(b.v, -mirror, a.v)};
        a = add_turned(fma(-sine, difference, sum), cosine, difference);
        b = {add_turned(fma(sine, difference, sum), -cosine, difference).v * mirror};
    });
    if constexpr (half % 2 == 0) y[half / 2] = {y[half / 2].v * (mirror + mirror)};
    y[0] = {fma(odd_of_pairs(y[0].v), mirror, even_of_pairs(y[0].v))};
    if (D == Direction::forward) y[0] = y[0] + y[0];
}

template <class R, int N> void forward_line(const R* src, R* dst, const R* scale) {
    const R factor = scale ? *scale : 1;
    if constexpr (N % 2) {
        network<N>([&](int j) { return One<R>{load_first<typename One<R>::Reals, 1>(src + j)}; },
                   [&](int k, const One<R>& y) {
                       if (k == 0) dst[0] = factor * y.v[0];
                       else if (2 * k < N) store_one(dst + 2 * k - 1, factor * y);
                   });
    } else {
        One<R> y[N / 2];
        network<N / 2>([&](int j) { return load_one(src + 2 * j); },
                       [&](int k, const One<R>& result) { y[k] = result; });
        recombine_short<R, N, Direction::forward>(y);
        unroll<N / 2>([&](int k) { store_one(dst + 2 * k, factor / 2 * y[k]); });
    }
}

template <class R, int N> void backward_line(const R* src, R* dst, const R* scale) {
    const R factor = scale ? *scale : 1;
    constexpr auto place = [](int k, int n) { return (n - k) % n; };
    if constexpr (N % 2) {
        const auto mirror = conjugation<One<R>>().v;
        network<N>(
            [&](int j) {
                if (j == 0) return One<R>{load_first<typename One<R>::Reals, 1>(src)};
                if (2 * j < N) return load_one(src + 2 * j - 1);
                return One<R>{load_one(src + 2 * (N - j) - 1).v * mirror};
            },
            [&](int k, const One<R>& y) { dst[place(k, N)] = factor * y.v[0]; });
    } else {
        One<R> y[N / 2];
        unroll<N / 2>([&](int k) { y[k] = load_one(src + 2 * k); });
        recombine_short<R, N, Direction::backward>(y);
        network<N / 2>([&](int j) { return y[j]; },
                       [&](int k, const One<R>& x) { store_one(dst + 2 * place(k, N / 2), factor * x); });
    }
}

}  // namespace orx
