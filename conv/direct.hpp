// Convolution and correlation as direct sums:
//   z(k) = sum over j of a(j) b(j + start + k decimation)
// over every j for which both elements exist. A convolution is the correlation with one operand reversed.
//
// A row of outputs is computed in blocks. Where a row has enough of them, the lanes of a register are neighbouring
// outputs, and each element of a meets registers of b; else the lanes are the terms of one output. Only shapes decide,
// so equal data give equal results whatever their strides.
#pragma once

#include "conv/operand.hpp"
#include "frame/lanes.hpp"

namespace orx::conv {

// What a kernel sums over: the elements of rows without gaps, and where neighbouring rows lie.
template <class T> struct Terms {
    int rows, n;
    const T *a, *b;
    int a_row, b_row;
};

// Calls f with the constants 0 ... N - 1: arrays indexed by them live in registers.
template <int N, class F> ORX_INLINE void unrolled(F f) {
    [&]<int... I>(std::integer_sequence<int, I...>) { (f(std::integral_constant<int, I>()), ...); }
    (std::make_integer_sequence<int, N>());
}

// An int that the compiler takes for unknown, so that it neither unrolls a loop up to it nor merges it with others.
ORX_INLINE int opaque(int n) {
    asm("" : "+r"(n));
    return n;
}

// Seven registers of sums and one for b. A complex sum takes two: the products with the real parts of a, and with the
// imaginary parts.
template <class T> inline constexpr int most_groups = 7 / Lanes<T>::parts;

// Adds the sum over j of a(j) b(k + j) to outputs k and the next ones, as many as fill the registers of the groups.
template <class T, int Groups> void add_products(const Terms<T>& t, int k, T* outputs) {
    using R = real_of<T>;
    using V = vec<R>;
    constexpr int parts = Lanes<T>::parts, lanes = width<V>;
    constexpr int ways = most_groups<T> / Groups;  // few groups take several terms at once
    V sum[ways][Groups][parts];
    auto each_sum = [&](auto f) {
        unrolled<ways>(
            [&](auto way) { unrolled<Groups>([&](auto g) { unrolled<parts>([&](auto part) { f(way, g, part); }); }); });
    };
    V zero = pinned(V{});
    each_sum([&](auto way, auto g, auto part) { sum[way][g][part] = zero; });

    auto a = reinterpret_cast<const R*>(t.a), b = reinterpret_cast<const R*>(t.b + k);
    const int n = t.n * parts;
    for (int rows = t.rows; rows > 0; --rows, a += parts * t.a_row, b += parts * t.b_row) {
        int j = 0;
        if (ways == 1 && n >= (Groups - 1) * lanes) {
            // A register of b serves every group, each with its own element of a: group g is g registers behind. Near
            // the start the later groups take the end of the row instead, where they would be left over.
            auto meet = [&](auto from, auto to, const R* a, const R* b) {
                V x = pinned(load<V>(b));
                unrolled<to - from>([&](auto i) {
                    constexpr int g = from + i;
                    unrolled<parts>([&](auto part) {
                        sum[0][g][part] = fma(broadcast<V>(a[part - g * lanes]), x, sum[0][g][part]);
                    });
                });
            };
            std::integral_constant<int, 0> none;
            std::integral_constant<int, Groups> all;
            unrolled<Groups - 1>([&](auto g) {
                std::integral_constant<int, g + 1> started;
                for (int end = opaque(started * lanes); j < end; j += parts) {
                    meet(none, started, a + j, b + j);
                    meet(started, all, a + n + j, b + n + j);
                }
            });
            for (; j < n; j += parts) meet(none, all, a + j, b + j);
        } else {
            auto step = [&](auto way, int j) {
                unrolled<Groups>([&](auto g) {
                    V x = load<V>(b + j + g * lanes);
                    if constexpr (parts == 2) x = pinned(x);
                    unrolled<parts>(
                        [&](auto part) { sum[way][g][part] = fma(broadcast<V>(a[j + part]), x, sum[way][g][part]); });
                });
            };
            const int end = opaque(n);
            for (; j <= end - ways * parts; j += ways * parts)
                unrolled<ways>([&](auto way) { step(way, j + way * parts); });
            if (ways > 1)
                for (; j < end; j += parts) step(std::integral_constant<int, 0>(), j);
        }
    }

    each_sum([&](auto way, auto g, auto part) {
        if constexpr (way > 0) sum[0][g][part] += sum[way][g][part];
    });
    unrolled<Groups>([&](auto g) {
        auto to = reinterpret_cast<R*>(outputs + k) + g * lanes;
        V s = sum[0][g][0];
        if constexpr (parts == 2) s = fma_alternating(broadcast<V>(R(1)), s, swap_pairs(sum[0][g][1]));
        store(to, load<V>(to) + s);
    });
}

template <class T> void add_products(const Terms<T>& t, int count, T* outputs) {
    constexpr int most = most_groups<T>, lanes = Lanes<T>::count;
    int k = 0;
    for (; k <= count - most * lanes; k += most * lanes) add_products<T, most>(t, k, outputs);
    unrolled<most>([&](auto g) {
        if (count - k > g * lanes && count - k <= (g + 1) * lanes) add_products<T, g + 1>(t, k, outputs);
    });
}

// The same where b exists only from first to last: nothing else may meet the elements of a.
template <class T> void add_existing_products(const Terms<T>& t, int first, int last, int count, T* outputs) {
    for (int row = 0; row < t.rows; ++row)
        for (int j = 0; j < t.n; ++j) {
            const T a = t.a[row * t.a_row + j], *b = t.b + row * t.b_row + j;
            for (int k = std::max(0, first - j); k < std::min(count, last - j); ++k)
                outputs[k] = fma(a, b[k], outputs[k]);
        }
}

// The sum over j of a(j) b(j).
template <class T> T dot(const Terms<T>& t) {
    using L = Lanes<T>;
    constexpr int ways = 3;
    typename L::Reals straight[ways] = {}, crossed[ways] = {};
    auto step = [&](int way, const T* a, const T* b, auto live) {
        auto x = L::load(a, live).reals, y = L::load(b, live).reals;
        straight[way] = fma(x, y, straight[way]);
        if constexpr (is_complex<T>) crossed[way] = fma(x, swap_pairs(y), crossed[way]);
    };
    for (int row = 0; row < t.rows; ++row) {
        const T *a = t.a + row * t.a_row, *b = t.b + row * t.b_row;
        int j = 0;
        for (; j <= t.n - ways * L::count; j += ways * L::count)
            unrolled<ways>(
                [&](auto way) { step(way, a + j + way * L::count, b + j + way * L::count, typename L::All()); });
        for_lanes<T>(t.n - j, [&](int i, auto live) { step(0, a + j + i, b + j + i, live); });
    }
    T products = sum(L(straight[0] + straight[1] + straight[2]));
    if constexpr (is_complex<T>) {
        T others = sum(L(crossed[0] + crossed[1] + crossed[2]));
        return {products.real() - products.imag(), others.real() + others.imag()};
    } else return products;
}

// Whether no element of a is infinite or NaN.
template <class T> bool finite(const Terms<T>& t) {
    using L = Lanes<T>;
    typename L::Reals zero = {};
    Mask others = 0;
    for (int row = 0; row < t.rows; ++row)
        for_lanes<T>(t.n, [&](int j, auto live) {
            others |= mask_of(L::load(t.a + row * t.a_row + j, live).reals * zero != zero);
        });
    return others == 0;
}

template <class Data> struct Correlation {
    int rank;
    Operand<const Data> a, b;
    Operand<Data> z;
    int start[max_rank], decimation[max_rank];
};

// The terms j of n whose partners j + position lie in a row of the given length.
struct Range {
    int first, last;
};
inline Range overlap(int n, int length, int64_t position) {
    return {int(std::max<int64_t>(0, -position)), int(std::min<int64_t>(n, length - position))};
}

// Copies the elements from first to last of n; the others are zero. May write up to a register more.
template <class T> void copy_existing(const T* from, int first, int last, int n, T* to) {
    using V = typename Lanes<T>::Reals;
    constexpr int parts = Lanes<T>::parts, lanes = width<V>;
    auto before = [&](int end) { return first_lanes(std::clamp(end, 0, lanes)); };
    for (int i = 0; i < n * parts; i += lanes) {
        Mask existing = before(last * parts - i) & ~before(first * parts - i);
        store(reinterpret_cast<real_of<T>*>(to) + i, load<V>(reinterpret_cast<const real_of<T>*>(from) + i, existing));
    }
}

template <class Work, class Data> class Summation {
  public:
    explicit Summation(const Correlation<Data>& c)
        : c_(c),
          na_(c.a.shape[0]),
          nb_(c.b.shape[0]),
          nz_(c.z.shape[0]),
          decimation_(c.decimation[0]),
          a_row_(c.rank > 1 ? c.a.stride[1] : 0),
          b_row_(c.rank > 1 ? c.b.stride[1] : 0),
          in_lanes_(2 * nz_ >= lanes && std::min(decimation_, na_) <= 8),
          in_place_(same_type && c.a.stride[0] * decimation_ == 1 && c.b.stride[0] * decimation_ == 1) {}

    void run() { each_output_row(c_.rank - 1, c_.a.data, c_.b.data, c_.z.data); }

  private:
    static constexpr bool same_type = std::is_same_v<Data, Work>;
    static constexpr int lanes = Lanes<Work>::count, block = most_groups<Work> * lanes;
    static constexpr int stage_size = 2048, longest_sum = 256;  // longer ones would lose precision in a register

    // Fixes the position in dimension d and then in those below; a and b move on to the first terms that exist.
    void each_output_row(int d, const Data* a, const Data* b, Data* z) {
        if (d == 0) return sum_output_row(a, b, z);
        for (int k = 0; k < c_.z.shape[d]; ++k) {
            int position = c_.start[d] + k * c_.decimation[d];
            auto [first, last] = overlap(c_.a.shape[d], c_.b.shape[d], position);
            terms_in_[d] = last - first;
            each_output_row(d - 1, a + first * c_.a.stride[d], b + (first + position) * c_.b.stride[d],
                            z + k * c_.z.stride[d]);
        }
    }

    void sum_output_row(const Data* a, const Data* b, Data* z) {
        for (int k = 0; k < nz_; k += count_) {
            position_ = c_.start[0] + k * decimation_;
            count_ = block_size(nz_ - k);
            outputs_ = output_room_.data();
            Data* to = z + k * c_.z.stride[0];
            if constexpr (same_type)
                if (c_.z.stride[0] == 1 && count_ % lanes == 0) outputs_ = to;
            for (int i = 0; i < count_; i += lanes)
                Lanes<Work>(Work()).store(outputs_ + i, typename Lanes<Work>::All());
            sum_block(a, b);
            if (outputs_ == output_room_.data()) copy(count_, outputs_, 1, to, c_.z.stride[0]);
        }
    }

    // How many outputs to sum at once: many where every term exists, for then they need no copies of the rows.
    int block_size(int left) const {
        if (!in_lanes_) return std::min(left, lanes);
        int spare = nb_ - na_ - position_;
        if (left <= block || spare < 0) return std::min(left, block);
        if (position_ < 0) return std::min(block, (decimation_ - position_ - 1) / decimation_);
        return std::max(block, std::min({left, spare / decimation_ + 1, in_place_ ? 8 * block : 0}) / lanes * lanes);
    }

    void sum_block(const Data* a, const Data* b) {
        int first = overlap(na_, nb_, position_ + (count_ - 1) * decimation_).first;
        int last = overlap(na_, nb_, position_).last;
        int n = last - first, longest = in_lanes_ ? longest_sum : stage_size, rows = 1;
        if (n > longest) n = (n - 1) / ((n - 1) / longest + 1) + 1;
        if (c_.rank > 1) rows = std::max(1, std::min(longest_sum / n, stage_size / (n + std::min(count_, block))));
        each_term_row(c_.rank - 1, a, b, rows, [&](const Data* a, const Data* b) {
            for (int j = first; j < last; j += n) {
                if (in_lanes_) add_in_lanes(a, b, j, std::min(n, last - j));
                else add_in_turn(a, b, j, std::min(n, last - j));
            }
        });
    }

    // Calls f with the first of some neighbouring rows, at most so many, until every row of terms had its turn.
    template <class F> void each_term_row(int d, const Data* a, const Data* b, int most, const F& f) {
        terms_.rows = 1;
        if (d == 0) return f(a, b);
        for (int i = 0; i < terms_in_[d]; i += terms_.rows) {
            const Data *a_row = a + i * c_.a.stride[d], *b_row = b + i * c_.b.stride[d];
            if (d == 1) {
                terms_.rows = std::min(most, terms_in_[1] - i);
                f(a_row, b_row);
            } else {
                each_term_row(d - 1, a_row, b_row, most, f);
                terms_.rows = 1;
            }
        }
    }

    // Adds the terms from j on, n in each row, to neighbouring outputs. A decimated row is as many plain ones, woven
    // into each other.
    void add_in_lanes(const Data* a, const Data* b, int j, int n) {
        for (int strand = j; strand < j + std::min(n, decimation_); ++strand) {
            int from = strand + position_;
            auto before = [&](int end, int most) {  // partners that lie before this element of b
                return end <= from ? 0 : int(std::min<unsigned>(most, (unsigned(end) - from - 1) / decimation_ + 1));
            };
            terms_.n = (j + n - strand - 1) / decimation_ + 1;
            int partners = terms_.n + (count_ + lanes - 1) / lanes * lanes - 1;
            int first = before(0, partners), last = before(nb_, partners);
            place_a(a + strand * c_.a.stride[0], decimation_);
            place_b(b + from * c_.b.stride[0], decimation_, first, last, partners);
            if ((first > 0 || last < partners) && !finite(terms_))
                add_existing_products(terms_, first, last, count_, outputs_);
            else add_products(terms_, count_, outputs_);
        }
    }

    // The same for a few outputs or distant ones, each by itself.
    void add_in_turn(const Data* a, const Data* b, int j, int n) {
        for (int k = 0; k < count_; ++k) {
            int position = position_ + k * decimation_;
            auto [first, last] = overlap(n, nb_, int64_t(j) + position);
            if (first >= last) continue;
            terms_.n = last - first;
            place_a(a + (j + first) * c_.a.stride[0], 1);
            place_b(b + (j + first + position) * c_.b.stride[0], 1, 0, terms_.n, terms_.n);
            outputs_[k] += dot(terms_);
        }
    }

    // Kernels read rows where they lie if possible, else copies.
    void place_a(const Data* a, int decimation) {
        if constexpr (same_type)
            if (c_.a.stride[0] * decimation == 1) {
                terms_.a = a, terms_.a_row = a_row_;
                return;
            }
        for (int row = 0; row < terms_.rows; ++row)
            copy(terms_.n, a + row * a_row_, c_.a.stride[0] * decimation, a_room_.data() + row * terms_.n, 1);
        terms_.a = a_room_.data(), terms_.a_row = terms_.n;
    }

    // What lies outside of first and last does not exist and becomes zero.
    void place_b(const Data* b, int decimation, int first, int last, int n) {
        int stride = c_.b.stride[0] * decimation;
        if constexpr (same_type)
            if (stride == 1 && first == 0 && last == n) {
                terms_.b = b, terms_.b_row = b_row_;
                return;
            }
        for (int row = 0; row < terms_.rows; ++row) {
            Work* to = b_room_.data() + row * n;
            if constexpr (same_type)
                if (stride == 1) {
                    copy_existing(b + row * b_row_, first, last, n, to);
                    continue;
                }
            std::fill(to, to + first, Work());
            copy(last - first, b + row * b_row_ + first * stride, stride, to + first, 1);
            std::fill(to + last, to + n, Work());
        }
        terms_.b = b_room_.data(), terms_.b_row = n;
    }

    const Correlation<Data>& c_;
    const int na_, nb_, nz_, decimation_, a_row_, b_row_;
    const bool in_lanes_, in_place_;
    int terms_in_[max_rank];  // dimensions above 0, for the row of outputs at hand
    int position_, count_;    // of the block at hand
    Work* outputs_;
    Terms<Work> terms_;
    // Plain reals, since an array of complex numbers would be cleared.
    struct Room {
        real_of<Work> reals[(stage_size + lanes) * Lanes<Work>::parts];
        Work* data() { return reinterpret_cast<Work*>(reals); }
    } a_room_, b_room_, output_room_;
};

// Every sum runs over the operand that is shorter along axis 0. Exchanging the two turns the outputs around.
template <class Work, class Data> void correlate(Correlation<Data> c) {
    if (c.a.shape[0] > c.b.shape[0]) {
        std::swap(c.a, c.b);
        for (int d = 0; d < c.rank; ++d) c.start[d] = -(c.start[d] + (c.z.shape[d] - 1) * c.decimation[d]);
        c.z = reversed(c.rank, c.z);
    }
    Summation<Work, Data>(c).run();
}

// Whether an operand is worth a copy without gaps, the terms permitting.
inline bool scattered(int rank, const int* shape, const int* stride) {
    if (rank == 1) return stride[0] != 1;
    int dense[max_rank];
    dense_strides(rank, shape, dense);
    return !std::equal(dense + 1, dense + rank, stride + 1);
}

template <class Data> Correlation<Data> correlation_of(const Request& r) {
    Correlation<Data> c{
        r.rank, r.x.operand<const Data>(r.rank), r.y.operand<const Data>(r.rank), r.z.operand<Data>(r.rank), {}, {}};
    std::copy_n(r.start, r.rank, c.start);
    std::copy_n(r.decimation, r.rank, c.decimation);
    return c;
}

template <class Data, class Work> int corr_direct(const Request& r) {
    auto c = correlation_of<Data>(r);
    double nx = elements(r.rank, r.x.shape), ny = elements(r.rank, r.y.shape), nz = elements(r.rank, r.z.shape);
    bool many = 2 * ny <= nx * nz && 2 * nx <= ny * nz;
    Packing<Data> x, y;
    if (many && scattered(r.rank, r.x.shape, r.x.stride) && !x.pack(r.rank, c.a)) return conv_no_memory;
    if (many && scattered(r.rank, r.y.shape, r.y.stride) && !y.pack(r.rank, c.b)) return conv_no_memory;
    correlate<Work>(c);
    return conv_success;
}

template <class Data, class Work> int conv_direct(const Request& r) {
    auto c = correlation_of<Data>(r);
    Array other = r.y;
    if (elements(r.rank, r.x.shape) > elements(r.rank, r.y.shape)) {
        std::swap(c.a, c.b);
        other = r.x;
    }
    Packing<Data> turned, plain;
    c.a = reversed(r.rank, c.a);
    if (!turned.pack(r.rank, c.a)) return conv_no_memory;
    for (int d = 0; d < r.rank; ++d) c.start[d] -= c.a.shape[d] - 1;
    double na = elements(r.rank, c.a.shape), nb = elements(r.rank, other.shape), nz = elements(r.rank, r.z.shape);
    if (na * nz > 2 * nb && scattered(r.rank, other.shape, other.stride) && !plain.pack(r.rank, c.b))
        return conv_no_memory;
    correlate<Work>(c);
    return conv_success;
}

}  // namespace orx::conv
