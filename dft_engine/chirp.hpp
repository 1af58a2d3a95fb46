// Transforms of lengths with a large prime factor. Since 2jk = j^2 + k^2 - (k-j)^2, the sum over j is a convolution
// with the chirp e^(+pi i m^2/N) between two products with its conjugate; it runs through transforms of a good length.
#pragma once

#include <algorithm>

#include "dft_engine/engine.hpp"
#include "dft_engine/plan.hpp"
#include "frame/lanes.hpp"

namespace orx {

// The next length that transforms are fast at: a power of two times 1, 9/8, 5/4, 3/2 or 25/16.
constexpr int64_t good_length(int64_t n) {
    int64_t power = 16;
    while (power < n) power *= 2;
    for (int sixteenths : {18, 20, 24, 25})
        if (power / 32 * sixteenths >= n) return power / 32 * sixteenths;
    return power;
}

template <class R> struct Transform;
template <class R> ubx_status plan_transform(int n, Arena& arena, Transform<R>& t);
template <class R> void run(const Transform<R>& t, const R* src, R* dst, R* work, Direction direction, const R* scale);

template <class R> struct ChirpPlan {
    using C = std::complex<R>;
    int length, padded;
    const C* chirp;     // e^(-pi i k^2/N)
    const C* spectrum;  // of its conjugate, divided by the padded length
    const Transform<R>* transform;
};

template <class R> ubx_status plan_chirp(int n, Arena& arena, ChirpPlan<R>& p, int64_t& work) {
    using C = std::complex<R>;
    if (n >= longest_vector<R> / 2) return ubx_status_bad_size;
    const int padded = int(good_length(2 * int64_t(n) - 1));
    Transform<R> transform;
    if (ubx_status status = plan_transform(padded, arena, transform)) return status;
    work = 2 * int64_t(padded) + transform.work;
    auto kept = arena.take<Transform<R>>(1);
    C *chirp = arena.take<C>(n), *spectrum = arena.take<C>(padded);
    if (kept) {
        Block<R, EngineMemory> scratch(transform.work);
        if (!scratch) return ubx_status_no_memory;
        *kept = transform;
        std::fill(spectrum, spectrum + padded, C());
        for (int64_t k = 0; k < n; ++k) {
            unit_root(k * k % (2 * n), 2 * int64_t(n), reinterpret_cast<R*>(chirp + k));
            spectrum[k] = spectrum[k ? padded - k : 0] = conj(chirp[k]) / R(padded);
        }
        R* reals = reinterpret_cast<R*>(spectrum);
        run<R>(transform, reals, reals, scratch.data(), Direction::forward, nullptr);
    }
    p = {n, padded, chirp, spectrum, kept};
    return ubx_status_ok;
}

template <class R> void run_chirp(const ChirpPlan<R>& p, const std::complex<R>* src, std::complex<R>* dst,
                                  std::complex<R>* work, Direction direction, const R* scale) {
    using C = std::complex<R>;
    using L = Lanes<C>;
    auto multiply = [](int n, const C* a, const C* b, C* product) {
        for_lanes<C>(
            n, [=](int k, auto live) { mul(L::load(a + k, live), L::load(b + k, live)).store(product + k, live); });
    };
    R *reals = reinterpret_cast<R*>(work), *rest = reals + 2 * p.padded;
    multiply(p.length, p.chirp, src, work);
    std::fill(work + p.length, work + p.padded, C());
    run<R>(*p.transform, reals, reals, rest, Direction::forward, nullptr);
    multiply(p.padded, p.spectrum, work, work);
    run<R>(*p.transform, reals, reals, rest, Direction::backward, scale);
    multiply(p.length, p.chirp, work, dst);
    if (direction == Direction::backward) std::reverse(dst + 1, dst + p.length);
}

}  // namespace orx
