// The kernels behind the codelets:
//   columns   transforms that lie side by side: load vectors of neighbours, run the network, store
//   rows      transforms that lie one behind the other: transposed into a buffer, then columns
//   whole     contiguous transforms; the longer ones are columns, a turn of each element, and rows
#pragma once

#include <algorithm>

#include "dft_engine/codelets/codelets.hpp"
#include "dft_engine/network.hpp"

namespace orx {

// The first n numbers at p; the others are zero and their memory is not touched. Whoever needs the vector twice would
// load it twice, were it not pinned.
template <class V> ORX_INLINE V load_complex(const typename V::Real* p, int n = V::count) {
    return {pinned(load<typename V::Reals>(p, first_lanes(2 * n)))};
}
template <class V> ORX_INLINE void store_complex(typename V::Real* p, const V& x, int n = V::count) {
    store(p, x.v, first_lanes(2 * n));
}

// Each number of a times that of w, or times the conjugate for backward transforms.
template <Direction D, class V> ORX_INLINE V times(const V& a, const V& w) {
    auto turned = odd_of_pairs(w.v) * swap_pairs(a.v);
    return {fma_alternating(even_of_pairs(w.v), a.v, D == Direction::forward ? turned : -turned)};
}

// The same with one factor for all.
template <Direction D, class V> ORX_INLINE V times(const V& a, const typename V::Real* w) {
    using Reals = typename V::Reals;
    auto turned = broadcast<Reals>(D == Direction::forward ? w[1] : -w[1]) * swap_pairs(a.v);
    return {fma_alternating(broadcast<Reals>(w[0]), a.v, turned)};
}

// i as a factor of lanes with their pairs swapped, or -i for backward transforms: what the sines of twiddles take.
template <class V> ORX_INLINE V quarter_turn(Direction direction) {
    typename V::Real s = direction == Direction::forward ? 1 : -1;
    return {each_lane<typename V::Reals>([=](int i) { return i % 2 ? s : -s; })};
}

// The backward transform is the forward one with its results in reverse order, all but the first.
template <class R, int N> __attribute__((flatten)) void columns(const ColumnPass<R>& p, Direction direction) {
    using V = Interleaved<R>;
    using Reals = typename V::Reals;
    const bool forward = direction == Direction::forward;
    const int in_stride = p.in_stride, out_stride = forward ? p.out_stride : -p.out_stride;
    const auto turn = quarter_turn<V>(direction).v, scale = broadcast<Reals>(p.scale ? *p.scale : 1);
    const R* w = p.first ? p.twiddles + 2 * N * (p.first - 1) : nullptr;
    for (int b = 0; b < p.count; ++b) {
        const R* src = p.src + b * p.in_dist;
        R* dst = p.dst + b * p.out_dist;
        for (int left = p.columns; left > 0; left -= V::count, src += 2 * V::count, dst += 2 * V::count) {
            const int live = std::min(left, V::count);
            R* end = forward ? dst : dst - N * out_stride;
            auto element = [&](int j) { return load_complex<V>(src + j * in_stride, live); };
            auto twiddled = [&](int j) -> V {
                V x = element(j);
                if (j == 0) return x;
                return {fma(x.v, broadcast<Reals>(w[2 * j]), swap_pairs(x.v) * turn * broadcast<Reals>(w[2 * j + 1]))};
            };
            auto result = [&](int k, const V& y) {
                store_complex(k ? end + k * out_stride : dst, V{y.v * scale}, live);
            };
            if (w) network<N>(twiddled, result);
            else network<N>(element, result);
        }
        if (p.twiddles) w = w ? w + 2 * N : p.twiddles;
    }
}

// Turns a square of elements, one vector from each transform, into vectors of neighbours.
template <class V> ORX_INLINE void transpose_square(V (&x)[V::count]) {
    typename V::Reals square[V::count];
    unroll<V::count>([&](int i) { square[i] = x[i].v; });
    transpose<2>(square);
    unroll<V::count>([&](int i) { x[i].v = square[i]; });
}

// A buffer where transforms that lie one behind the other stand side by side.
template <class R> struct SideBySide {
    using V = Interleaved<R>;
    static constexpr int W = V::count, room = 128;

    const int n, transforms;  // of n elements each
    alignas(64) R data[2 * W * room];

    explicit SideBySide(int n) : n(n), transforms(std::max(1, room / n) * W) {}

    ORX_INLINE R* element(int j, int t) { return data + 2 * (j * transforms + t); }

    // Calls step(t, j, rows, m) for each square of W transforms from t on and W elements from j on. Of these, m
    // elements are there; rows[i] tells where transform t + i begins, dist reals apart. Missing transforms repeat the
    // last one.
    template <class Step> ORX_INLINE void for_squares(int live, int dist, Step step) {
        for (int t = 0; t < live; t += W) {
            int rows[W];
            for (int i = 0; i < W; ++i) rows[i] = std::min(t + i, live - 1) * dist;
            int j = 0;
            for (; j <= n - W; j += W) step(t, j, rows, std::integral_constant<int, W>());
            if (j < n) step(t, j, rows, n - j);
        }
    }

    // read(i, j, place, m) gives m elements of transform t + i, from j on.
    template <class Read> ORX_INLINE void fill(int live, int dist, Read read) {
        for_squares(live, dist, [&](int t, int j, const int* rows, auto m) {
            V x[W];
            unroll<W>([&](auto i) { x[i] = read(t + i, j, rows[i] + 2 * j, m); });
            transpose_square(x);
            unroll<W>([&](int i) {
                if (i < m) store_complex(element(j + i, t), x[i]);
            });
        });
    }
    ORX_INLINE void empty(R* dst, int live, int dist) {
        for_squares(live, dist, [&](int t, int j, const int* rows, auto m) {
            V x[W];
            unroll<W>([&](int i) { x[i] = load_complex<V>(element(i < m ? j + i : j, t)); });
            transpose_square(x);
            unroll<W>([&](int i) {
                if (t + i < live) store_complex(dst + rows[i] + 2 * j, x[i], m);
            });
        });
    }
};

// Elements of rows times their twiddles. The first row has none, and each other leaves its first element alone.
template <Direction D, class R>
ORX_INLINE void fill_twiddled(SideBySide<R>& side, const R* src, const R* w, int live, bool from_start) {
    using V = Interleaved<R>;
    side.fill(live, 2 * side.n, [&](int row, int j, int place, auto m) {
        V x = load_complex<V>(src + place, m);
        if (from_start && (row == 0 || live == 1)) return x;
        V product = times<D>(x, load_complex<V>(w + place, m));
        return V{select(j ? 0 : first_lanes(2), x.v, product.v)};
    });
}

template <class R> __attribute__((flatten)) void Codelet<R>::rows(const RowPass<R>& p, Direction direction) const {
    SideBySide<R> side(length);
    for (int first = 0; first < p.count; first += side.transforms) {
        const int live = std::min(p.count - first, side.transforms);
        const R *src = p.src + 2 * length * first, *w = p.twiddles + 2 * length * (first - 1);
        if (direction == Direction::forward) fill_twiddled<Direction::forward>(side, src, w, live, first == 0);
        else fill_twiddled<Direction::backward>(side, src, w, live, first == 0);
        columns({side.data, p.dst + 2 * first, 2 * side.transforms, 2 * p.out_stride, live}, direction);
    }
}

template <class R> __attribute__((flatten)) void whole_side_by_side(int n,
                                                                    void (*columns)(const ColumnPass<R>&, Direction),
                                                                    Direction d, const R* src, R* dst, int count,
                                                                    int in_dist, int out_dist, const R* scale) {
    using V = Interleaved<R>;
    SideBySide<R> side(n);
    for (int first = 0; first < count; first += side.transforms) {
        const int live = std::min(count - first, side.transforms), stride = 2 * side.transforms;
        side.fill(live, in_dist, [&](int, int, int place, auto m) { return load_complex<V>(src + place, m); });
        columns({side.data, side.data, stride, stride, live, 1, 0, 0, 0, nullptr, scale}, d);
        side.empty(dst, live, out_dist);
        src += live * in_dist, dst += live * out_dist;
    }
}

// A single number, in the smallest register there is: the wide ones would cost more than the transform.
template <class R> using One = Interleaved<R, vec<R, 16 / sizeof(R)>>;
template <class R> ORX_INLINE One<R> load_one(const R* p) { return {load_first<typename One<R>::Reals, 2>(p)}; }
template <class R> ORX_INLINE void store_one(R* p, const One<R>& x) {
    // The compiler would collect plain stores of half a register in a wide one.
    if constexpr (sizeof(R) == 4) _mm_storel_pi(reinterpret_cast<__m64*>(p), x.v);
    else store(p, x.v);
}

// One short transform.
template <class R, int N> ORX_INLINE void single(const R* src, R* dst, Direction direction, const R* scale) {
    const bool forward = direction == Direction::forward;
    const R factor = scale ? *scale : 1;
    R* end = forward ? dst : dst + 2 * N;
    const int step = forward ? 2 : -2;
    network<N>([&](int j) { return load_one(src + 2 * j); },
               [&](int k, const One<R>& y) { store_one(k ? end + k * step : dst, factor * y); });
}

template <class R, int N, Direction D>
void whole(const R* src, R* dst, int count, int in_dist, int out_dist, const R* scale) {
    if (count == 1) single<R, N>(src, dst, D, scale);
    else whole_side_by_side(N, columns<R, N>, D, src, dst, count, in_dist, out_dist, scale);
}

// The factors e^(-+2 pi i kc/PQ) between P-point columns c and Q-point rows k: cosines, and sines for swapped pairs.
template <class R, int P, int Q, Direction D> inline constexpr auto turns = [] {
    constexpr int W = Interleaved<R>::count;
    struct Table {
        alignas(64) R factor[(Q + W - 1) / W][P][2][2 * W];
    } all{};
    for (int c = 0; c < Q; ++c)
        for (int k = 0; k < P; ++k)
            for (int part = 0; part < 2; ++part) {
                Root w = roots<P * Q>[k * c];
                all.factor[c / W][k][0][c % W * 2 + part] = R(w.cosine);
                all.factor[c / W][k][1][c % W * 2 + part] =
                    R((D == Direction::forward) == (part == 0) ? w.sine : -w.sine);
            }
    return all;
}();

template <class R, int P, int Q, Direction D>
__attribute__((flatten)) void whole(const R* src, R* dst, int count, int in_dist, int out_dist, const R* scale) {
    using V = Interleaved<R>;
    using Reals = typename V::Reals;
    constexpr int W = V::count, groups = (Q + W - 1) / W;
    constexpr auto place = [](int k, int n) { return D == Direction::forward ? k : (n - k) % n; };
    for (; count > 0; --count, src += in_dist, dst += out_dist) {
        V buffer[P][groups];
        for (int g = 0; g < groups; ++g) {
            const int live = std::min(W, Q - W * g);
            auto& factor = turns<R, P, Q, D>.factor[g];
            network<P>([&](int j) { return load_complex<V>(src + 2 * (Q * j + W * g), live); },
                       [&](int k, V x) {
                           k = place(k, P);
                           if (k)
                               x.v = fma(x.v, load<Reals>(factor[k][0]), swap_pairs(x.v) * load<Reals>(factor[k][1]));
                           buffer[k][g] = x;
                       });
        }
        if (scale)
            for (auto& row : buffer)
                for (V& x : row) x = *scale * x;
        for (int r = 0; r < P; r += W) {
            const int live = std::min(W, P - r);
            V x[groups][W];
            unroll<groups>([&](int g) {
                unroll<W>([&](int t) { x[g][t] = buffer[std::min(r + t, P - 1)][g]; });
                transpose_square(x[g]);
            });
            network<Q>([&](int j) { return x[j / W][j % W]; },
                       [&](int k, const V& y) { store_complex(dst + 2 * (r + P * place(k, Q)), y, live); });
        }
    }
}

}  // namespace orx
