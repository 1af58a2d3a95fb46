// Real vectors as half as many complex ones: x[2j] + i x[2j+1] is transformed, then each pair of results k and n/2-k
// parted into the spectrum of the even and of the odd elements, which give the results k and n/2-k of the whole.
#pragma once

#include <algorithm>

#include "dft_engine/codelets/kernels.hpp"

namespace orx {

// The number of factors -i e^(-2 pi i k/n), k = 0, 1, ..., that recombine takes.
constexpr int recombination_factors(int n) { return n / 4 + 1; }

// Half the transform of the pairs to the packed spectrum, or a packed spectrum to twice what the inverse transform of
// the pairs starts from. first and middle are the results 0 and n/2; those at src are not read. In place too.
template <Direction D, class R>
__attribute__((flatten, noipa)) void recombine(const R* src, R first, R middle, R* dst, int n, const R* factors) {
    using V = Interleaved<R>;
    using Reals = typename V::Reals;
    constexpr int W = V::count;
    const int half = n / 2;
    const R twice = D == Direction::forward ? 2 : 1;
    const V mirror = conjugation<V>();
    const R centre[2] = {src[half / 2 * 2], src[half / 2 * 2 + 1]};
    for (int k = 1; 2 * k < half; k += W) {
        const int live = std::min(W, (half + 1) / 2 - k), opposite = 2 * (half - k - W + 1);
        const Mask last = first_lanes(2 * live) << 2 * (W - live);
        V a = load_complex<V>(src + 2 * k, live), b = turned_back<V>({load<Reals>(src + opposite, last)}, mirror);
        V sum = a + b, difference = times<D>(a - b, load_complex<V>(factors + 2 * k, live));
        store_complex(dst + 2 * k, sum + difference, live);
        store(dst + opposite, turned_back(sum - difference, mirror).v, last);
    }
    if (half % 2 == 0) dst[half] = 2 * centre[0], dst[half + 1] = -2 * centre[1];
    dst[0] = twice * (first + middle);
    dst[1] = twice * (first - middle);
}

// Short odd lengths, and those with a large prime factor, go as complex numbers: pairs gets n of them. packed points to
// R1, wherever R0 lies.
template <class R> void widen(const R* src, R* pairs, int n) {
    for (int j = 0; j < n; ++j) pairs[2 * j] = src[j], pairs[2 * j + 1] = 0;
}
template <class R> void widen_spectrum(R first, const R* packed, R* pairs, int n) {
    pairs[0] = first, pairs[1] = 0;
    for (int k = 1; 2 * k < n; ++k) {
        const R re = packed[2 * k - 2], im = packed[2 * k - 1];
        pairs[2 * k] = pairs[2 * (n - k)] = re;
        pairs[2 * k + 1] = im, pairs[2 * (n - k) + 1] = -im;
    }
}

}  // namespace orx
