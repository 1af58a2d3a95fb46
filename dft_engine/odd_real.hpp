// Real vectors of odd length N = r M, for about half of what complex ones take. They are r rows of M numbers. Down the
// columns go transforms of length r, two neighbours as one complex column, parted afterwards: results k and r-k of a
// real column are conjugates, so rows 0 ... r/2 hold everything. Their transforms of length M run side by side:
//   X(k + r q) = sum over b of e^(-2 pi i bq/M) e^(-2 pi i bk/N) Y_k(b)
// Those above the middle are the conjugates of the missing ones below. The inverse goes the same way backwards.
#pragma once

#include "dft_engine/real.hpp"
#include "dft_engine/transform.hpp"

namespace orx {

template <class R> struct OddRealPlan {
    static constexpr int W = Interleaved<R>::count;

    const Codelet<R>* down = nullptr;  // of length r; null if N takes another road
    ColumnPlan<R> along;               // of length M
    const R* twiddles;                 // e^(-2 pi i bk/N), in rows of all k

    // In reals: one row of the vector, one row of all k, and room for either kind.
    int row() const { return (along.length + 2 * W - 1) / (2 * W) * 2 * W; }
    int results() const { return (down->length / 2 + W) / W * 2 * W; }
    int64_t room() const { return std::max(int64_t(down->length) * row(), int64_t(along.length) * results()); }
    int64_t work() const { return 2 * room(); }
};

template <class R> bool plan_odd_real(int n, Arena& arena, OddRealPlan<R>& p) {
    if (n * int(sizeof(R)) < 200) return false;  // faster as complex numbers
    Factors factors = factors_of_odd_real<R>(n);
    if (!factors.count) return false;
    p.down = codelet<R>(factors.factor[factors.count - 1]);
    p.along = plan_columns<R>(factors, factors.count - 1, arena);
    const int results = p.results() / 2;
    R* twiddles = arena.take<R>(int64_t(p.along.length) * p.results());
    for (int b = 0; twiddles && b < p.along.length; ++b)
        for (int k = 0; k < results; ++k) unit_root(int64_t(b) * k % n, n, twiddles + 2 * (b * results + k));
    p.twiddles = twiddles;
    return true;
}

// Complex columns, parted and multiplied by their twiddles, to rows of all k.
template <class R> __attribute__((flatten, noipa)) void part_columns(const OddRealPlan<R>& p, const R* pairs, R* dst) {
    using V = Interleaved<R>;
    constexpr int W = V::count;
    const int r = p.down->length, columns = p.along.length, row = p.row(), results = p.results();
    const auto mirror = conjugation<V>().v;
    for (int b = 0; b < columns; b += 2 * W)
        for (int k = 0; k <= r / 2; k += W) {
            V parted[2][W];
            unroll<W>([&](int i) {
                const int above = std::min(k + i, r / 2), below = above ? r - above : 0;
                V x = load_complex<V>(pairs + above * row + b), y = load_complex<V>(pairs + below * row + b);
                parted[0][i] = {fma(y.v, mirror, x.v)};
                parted[1][i] = {swap_pairs(fma(y.v, -mirror, x.v)) * mirror};
            });
            transpose_square(parted[0]), transpose_square(parted[1]);
            unroll<2 * W>([&](int i) {
                const int place = (b + i) * results + 2 * k;
                if (b + i < columns)
                    store_complex(dst + place,
                                  times<Direction::forward>(parted[i % 2][i / 2], load_complex<V>(p.twiddles + place)));
            });
        }
}

// The same backwards.
template <class R> __attribute__((flatten, noipa)) void join_columns(const OddRealPlan<R>& p, const R* src, R* pairs) {
    using V = Interleaved<R>;
    constexpr int W = V::count;
    const int r = p.down->length, columns = p.along.length, row = p.row(), results = p.results();
    const auto mirror = conjugation<V>().v;
    for (int b = 0; b < columns; b += 2 * W)
        for (int k = 0; k <= r / 2; k += W) {
            V parted[2][W];
            unroll<2 * W>([&](int i) {
                const int place = std::min(b + i, columns - 1) * results + 2 * k;
                parted[i % 2][i / 2] =
                    times<Direction::backward>(load_complex<V>(src + place), load_complex<V>(p.twiddles + place));
            });
            transpose_square(parted[0]), transpose_square(parted[1]);
            unroll<W>([&](int i) {
                if (k + i > r / 2) return;
                auto x = parted[0][i].v, turned = swap_pairs(parted[1][i].v) * mirror;
                if (k + i) store_complex(pairs + (r - k - i) * row + b, V{(x + turned) * mirror});
                store_complex(pairs + (k + i) * row + b, V{x - turned});
            });
        }
}

// Calls step(place, at, live, mirrored) for vectors of neighbours at a place in the rows of all k that lie at another
// in the spectrum, mirrored ones in reverse order and conjugated. The mask leaves out result 0.
template <class R, class Step> ORX_INLINE void for_spectrum(const OddRealPlan<R>& p, Step step) {
    constexpr int W = OddRealPlan<R>::W;
    const int r = p.down->length, m = p.along.length, results = p.results();
    for (int q = 0; q <= m / 2; ++q)
        for (int k = 0; k <= r / 2; k += W) {
            const int live = std::min(W, r / 2 + 1 - k);
            const Mask all = first_lanes(2 * live);
            if (q) step((m - q) * results + 2 * k, 2 * (r * q - k - W + 1), all << 2 * (W - live), true);
            step(q * results + 2 * k, 2 * (r * q + k), q + k ? all : all & ~3u, false);
        }
}

// Result 1 of the spectrum lies at rest + 2 and result 0, which is real, at first.
template <class R> __attribute__((flatten)) void forward_odd_real(const OddRealPlan<R>& p, const R* src, R* first,
                                                                  R* rest, R* work, const R* scale) {
    using V = Interleaved<R>;
    const int m = p.along.length, row = p.row(), results = p.results();
    R *pairs = work, *rows = work + p.room();
    for (int j = 0; j < p.down->length; ++j)
        for (int b = 0; b < m; b += 2 * V::count)
            store(pairs + j * row + b,
                  load<typename V::Reals>(src + j * m + b, first_lanes(std::min(m - b, 2 * V::count))));
    const R half = scale ? *scale / 2 : R(0.5);
    p.down->columns({pairs, pairs, row, row, row / 2, 1, 0, 0, 0, nullptr, &half}, Direction::forward);
    part_columns(p, pairs, rows);
    ColumnTransform<R>{p.along, results / 2, results, Direction::forward}(rows, results, pairs, results, pairs,
                                                                          nullptr);
    const V mirror = conjugation<V>();
    for_spectrum(p, [&](int place, int at, Mask live, bool mirrored) {
        V x = load_complex<V>(pairs + place);
        store(rest + at, mirrored ? turned_back(x, mirror).v : x.v, live);
    });
    *first = pairs[0];
}

template <class R> __attribute__((flatten)) void inverse_odd_real(const OddRealPlan<R>& p, R first, const R* rest,
                                                                  R* dst, R* work, const R* scale) {
    using V = Interleaved<R>;
    const int m = p.along.length, row = p.row(), results = p.results();
    R *pairs = work, *rows = work + p.room();
    const V mirror = conjugation<V>();
    for_spectrum(p, [&](int place, int at, Mask live, bool mirrored) {
        V x = {load<typename V::Reals>(rest + at, live)};
        store_complex(rows + place, mirrored ? turned_back(x, mirror) : x);
    });
    rows[0] = first;
    ColumnTransform<R>{p.along, results / 2, results, Direction::backward}(rows, results, pairs, results, pairs, scale);
    join_columns(p, pairs, rows);
    p.down->columns({rows, rows, row, row, row / 2}, Direction::backward);
    for (int j = 0; j < p.down->length; ++j)
        for (int b = 0; b < m; b += 2 * V::count)
            store(dst + j * m + b, load<typename V::Reals>(rows + j * row + b),
                  first_lanes(std::min(m - b, 2 * V::count)));
}

}  // namespace orx
