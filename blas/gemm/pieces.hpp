// How rows and columns are cut, in packed panels and in the kernels that read them: into full pieces, then the rest
// into powers of two, widest first. With full pieces of 6, 11 columns are 6, 4 and 1.
#pragma once

#include <bit>
#include <type_traits>

#include "frame/vector.hpp"

namespace orx {

// The size of the next piece when so many rows or columns are left.
inline int next_piece(int left, int full) { return left >= full ? full : int(std::bit_floor(unsigned(left))); }

// Calls f(at, size) for each piece, with the size known at compile time.
template <int Full, class F> ORX_INLINE void pieces(int n, F f) {
    int at = 0;
    for (; at <= n - Full; at += Full) f(at, std::integral_constant<int, Full>());
    auto rest = [&]<int Size>(auto self, std::integral_constant<int, Size> size) {
        if constexpr (Size > 0) {
            if (n - at >= Size) f(at, size), at += Size;
            self(self, std::integral_constant<int, Size / 2>());
        }
    };
    rest(rest, std::integral_constant<int, int(std::bit_floor(unsigned(Full - 1)))>());
}

}  // namespace orx
