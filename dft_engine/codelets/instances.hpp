// The lengths that have codelets, compiled once for each precision.
#pragma once

#include "dft_engine/codelets/kernels.hpp"
#include "dft_engine/real.hpp"

namespace orx {

template <class R, int... N> const Codelet<R>* find_codelet(int length, std::integer_sequence<int, N...>) {
    static constexpr Codelet<R> all[] = {{N, columns<R, N>}...};
    for (auto& one : all)
        if (one.length == length) return &one;
    return nullptr;
}

template <class R> const Codelet<R>* codelet(int length) {
    return find_codelet<R>(
        length,
        std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 18, 20, 21, 22, 24, 25, 27,
                              32, 49, 64, 17, 19, 23, 29, 31, 37, 41, 43, 47, 53, 59, 61, 67, 71, 73>());
}

template <class R> struct WholeTransforms {
    int length;
    WholeTransform<R>* directions[2];
};
template <class R, int N>
inline constexpr WholeTransforms<R> one_step = {N, {whole<R, N, Direction::forward>, whole<R, N, Direction::backward>}};
template <class R, int P, int Q> inline constexpr WholeTransforms<R> two_steps = {
    P* Q, {whole<R, P, Q, Direction::forward>, whole<R, P, Q, Direction::backward>}};

template <class R> WholeTransform<R>* whole_transform(int length, Direction direction) {
    static constexpr WholeTransforms<R> all[] = {
        one_step<R, 1>,       one_step<R, 2>,
        one_step<R, 3>,       one_step<R, 4>,
        one_step<R, 5>,       one_step<R, 6>,
        one_step<R, 7>,       sizeof(R) == 8 ? two_steps<R, 2, 4> : one_step<R, 8>,
        one_step<R, 9>,       one_step<R, 10>,
        one_step<R, 11>,      two_steps<R, 3, 4>,
        one_step<R, 13>,      one_step<R, 14>,
        one_step<R, 15>,      two_steps<R, 4, 4>,
        two_steps<R, 4, 6>,   two_steps<R, 8, 4>,
        two_steps<R, 4, 9>,   two_steps<R, 6, 8>,
        two_steps<R, 15, 4>,  two_steps<R, 8, 8>,
        two_steps<R, 9, 8>,   two_steps<R, 12, 8>,
        two_steps<R, 20, 5>,  two_steps<R, 9, 12>,
        two_steps<R, 16, 8>,  two_steps<R, 16, 16>,
        two_steps<R, 24, 20>, two_steps<R, 32, 16>,
        two_steps<R, 32, 32>,
    };
    for (auto& one : all)
        if (one.length == length) return one.directions[int(direction)];
    return nullptr;
}

template <class R, int N> inline constexpr auto recombination = [] {
    std::array<R, 2 * recombination_factors(N)> factors{};
    for (int k = 0; k < recombination_factors(N); ++k) {
        factors[2 * k] = R(-roots<N>[k].sine);
        factors[2 * k + 1] = R(-roots<N>[k].cosine);
    }
    return factors;
}();

template <class R, int N, Direction D> void real_line_of(const R* src, R* dst) {
    constexpr bool forward = D == Direction::forward;
    R line[2 * N];
    if constexpr (N % 2) {
        if (forward) widen(src, line, N);
        else widen_spectrum(src[0], src + 1, line, N);
        whole<R, N, D>(line, line, 1, 0, 0, nullptr);
        dst[0] = line[0];
        for (int k = 1; k < N; ++k) dst[k] = line[forward ? k + 1 : 2 * k];
    } else {
        const R half = 0.5;
        const R* factors = recombination<R, N>.data();
        auto transform = [](const R* src, R* dst, const R* scale) {
            if constexpr (N == 32) whole<R, 4, 4, D>(src, dst, 1, 0, 0, scale);
            else whole<R, N / 2, D>(src, dst, 1, 0, 0, scale);
        };
        if (forward) {
            transform(src, line, &half);
            recombine<D>(line, line[0], line[1], dst, N, factors);
        } else {
            recombine<D>(src, src[0], src[1], line, N, factors);
            transform(line, dst, nullptr);
        }
    }
}

template <class R> struct RealLines {
    int length;
    RealLine<R>* directions[2];
};

template <class R, int... N> RealLine<R>* find_line(int length, int direction, std::integer_sequence<int, N...>) {
    static constexpr RealLines<R> all[] = {
        {N, {real_line_of<R, N, Direction::forward>, real_line_of<R, N, Direction::backward>}}...};
    for (auto& one : all)
        if (one.length == length) return one.directions[direction];
    return nullptr;
}

template <class R> RealLine<R>* real_line(int length, Direction direction) {
    return find_line<R>(length, int(direction),
                        std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32>());
}

}  // namespace orx
