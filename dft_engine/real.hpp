// Real vectors as half as many complex ones: x[2j] + i x[2j+1] is transformed, then each pair of results k and n/2-k
// parted into the spectrum of the even and of the odd elements, which give the results k and n/2-k of the whole.
#pragma once

#include <algorithm>

#include "dft_engine/codelets/kernels.hpp"

namespace orx {

// The number of factors -i e^(-2 pi i k/n), k = 0, 1, ..., that recombine takes.
constexpr int recombination_factors(int n) { return n / 4 + 1; }

// What conjugates numbers when it multiplies their parts, and numbers in reverse order with it.
template <class V> ORX_INLINE V conjugation() {
    return {each_lane<typename V::Reals>([](int i) { return typename V::Real(i % 2 ? -1 : 1); })};
}
template <class V> ORX_INLINE V turned_back(const V& a, const V& mirror) {
    return {permute(a.v, a.v, [](int i) { return 2 * (V::count - 1 - i / 2) + i % 2; }) * mirror.v};
}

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
    int k = 1;
    // What was stored number by number just now would reach a vector late.
    for (; half <= 8 && 2 * k < half; ++k) {
        const R *a = src + 2 * k, *b = src + 2 * (half - k), *w = factors + 2 * k;
        const R re = a[0] - b[0], im = a[1] + b[1], sine = D == Direction::forward ? w[1] : -w[1];
        const R sum[2] = {a[0] + b[0], a[1] - b[1]}, difference[2] = {re * w[0] - im * sine, im * w[0] + re * sine};
        dst[2 * k] = sum[0] + difference[0], dst[2 * k + 1] = sum[1] + difference[1];
        dst[2 * (half - k)] = sum[0] - difference[0], dst[2 * (half - k) + 1] = difference[1] - sum[1];
    }
    for (; 2 * k < half; k += W) {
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
