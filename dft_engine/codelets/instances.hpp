// The lengths that have codelets, compiled once for each precision.
#pragma once

#include "dft_engine/codelets/real_line.hpp"

namespace orx {

// Maps a length to functions compiled for exactly that length, or to null when there are none.
// Three constant tables, for codelets, whole transforms and real lines, are laid out at compile
// time from the lists of lengths; the lookups scan them from the front and, where an entry holds a
// pair, pick by direction. Naming a length in a list is what instantiates its kernels, so a longer
// list means more code in each precision.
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

// Indexed by int(direction): the forward function must stand first, as forward does in the
// enumeration.
template <class R> struct WholeTransforms {
    int length;
    WholeTransform<R>* directions[2];
};
template <class R, int N>
inline constexpr WholeTransforms<R> one_step = {N, {whole<R, N, Direction::forward>, whole<R, N, Direction::backward>}};
template <class R, int P, int Q> inline constexpr WholeTransforms<R> two_steps = {
    P* Q, {whole<R, P, Q, Direction::forward>, whole<R, P, Q, Direction::backward>}};

// Only 8, 12 and 16 depend on the precision: two steps for 8-byte reals, one for others. The first
// factor is the column length, so 15 and 4 make 60 from 15-point columns followed by 4-point rows.
template <class R> WholeTransform<R>* whole_transform(int length, Direction direction) {
    static constexpr WholeTransforms<R> all[] = {
        one_step<R, 1>,       one_step<R, 2>,
        one_step<R, 3>,       one_step<R, 4>,
        one_step<R, 5>,       one_step<R, 6>,
        one_step<R, 7>,       sizeof(R) == 8 ? two_steps<R, 2, 4> : one_step<R, 8>,
        one_step<R, 9>,       one_step<R, 10>,
        one_step<R, 11>,      sizeof(R) == 8 ? two_steps<R, 3, 4> : one_step<R, 12>,
        one_step<R, 13>,      one_step<R, 14>,
        one_step<R, 15>,      sizeof(R) == 8 ? two_steps<R, 4, 4> : one_step<R, 16>,
        two_steps<R, 4, 6>,   two_steps<R, 6, 5>,
        two_steps<R, 8, 4>,   two_steps<R, 10, 5>,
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

template <class R> struct RealLines {
    int length;
    RealLine<R>* directions[2];
};

template <class R, int... N> RealLine<R>* find_line(int length, int direction, std::integer_sequence<int, N...>) {
    static constexpr RealLines<R> all[] = {{N, {forward_line<R, N>, backward_line<R, N>}}...};
    for (auto& one : all)
        if (one.length == length) return one.directions[direction];
    return nullptr;
}

// The longest line here is 32, and inverse_real in engine.cpp has a packed array of just that
// size; a longer entry needs a larger array there.
template <class R> RealLine<R>* real_line(int length, Direction direction) {
    return find_line<R>(length, int(direction),
                        std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 32>());
}

}  // namespace orx
