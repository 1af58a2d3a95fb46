// Packing: copies a block of op(A) or op(B) into the order in which the kernels read it, times alpha.
//
// A panel is a row of pieces (pieces.hpp) across the lanes: rows of A or columns of B. A piece of w lanes that starts
// at lane j holds w elements for each step of k: element (j + t, p) lies at j k + p w + t, with no room in between.
// Pieces, and steps of a piece, may be packed by calls of their own.
#pragma once

#include "blas/gemm/pieces.hpp"
#include "blas/gemm/records.hpp"

namespace orx {

// Multiplies by alpha, after conjugation where wanted. One and minus one are exact for whatever they meet.
template <class T> class PackFactor {
    using Reals = typename Lanes<T>::Reals;

  public:
    PackFactor(T alpha, bool conjugate) {
        if constexpr (is_complex<T>) {
            auto re = alpha.real(), im = alpha.imag(), sign = real_of<T>(conjugate ? -1 : 1);
            own_ = Lanes<T>(T(re, sign * re)).reals;
            crossed_ = Lanes<T>(T(-sign * im, im)).reals;
            is_real_ = im == 0 && (re == 1 || re == -1);
        } else own_ = broadcast<Reals>(alpha);
    }
    // Whether elements may be multiplied part by part.
    bool by_parts() const { return is_real_; }
    ORX_INLINE Reals part_by_part(const Reals& x) const { return x * own_; }
    ORX_INLINE Reals whole(const Reals& x) const { return x * own_ + swap_pairs(x) * crossed_; }

  private:
    Reals own_, crossed_;
    bool is_real_ = true;
};

// Calls f(multiply), where multiply does to a register of elements what packing does to them.
template <class T, class F> ORX_INLINE void with_factor(T alpha, bool conjugate, F f) {
    using Reals = typename Lanes<T>::Reals;
    PackFactor<T> factor(alpha, conjugate);
    if (!is_complex<T> || factor.by_parts()) f([factor](const Reals& x) { return factor.part_by_part(x); });
    else if constexpr (is_complex<T>) f([factor](const Reals& x) { return factor.whole(x); });
}

// Brings an element of the next piece into the second cache: no processor foresees where it lies.
template <class T> ORX_INLINE void fetch_ahead(const T* p) { __builtin_prefetch(p, 0, 2); }

// One piece of Width lanes, `across` elements apart; its steps are `along` elements apart. One of the two is one. Only
// the first `lanes` are read and written.
template <int Width, class T, class Live, class Multiply>
ORX_INLINE void pack_piece(int k, const T* src, Live lanes, int across, int along, Multiply multiply, T* dst) {
    using Lanes = orx::Lanes<T>;
    if (across == 1)
        for (int p = 0; p < k; ++p, src += along, dst += Width) {
            fetch_ahead(src + 2 * Width - 1);
            Lanes(multiply(Lanes::load(src, lanes).reals)).store(dst, lanes);
        }
    else
        for_lanes<T>(k, [&](int p, auto steps) {
            typename Lanes::Reals square[Lanes::count] = {};
#pragma GCC unroll 16
            for (int t = 0; t < Width; ++t)
                if (t < lanes) {
                    fetch_ahead(src + p + (t + Width) * across);
                    square[t] = multiply(Lanes::load(src + p + t * across, steps).reals);
                }
            transpose<Lanes::parts>(square);
            for (int s = 0; s < steps; ++s) Lanes(square[s]).store(dst + (p + s) * Width, lanes);
        });
}

// n lanes in pieces of Full.
template <int Full, class T>
void pack(int k, int n, const T* src, int across, int along, bool conjugate, T alpha, T* dst) {
    with_factor(alpha, conjugate, [&](auto multiply) {
        pieces<Full>(n, [&](int j, auto width) {
            using Live = std::conditional_t<width == Lanes<T>::count, typename Lanes<T>::All, decltype(width)>;
            pack_piece<width>(k, src + j * across, Live(), across, along, multiply, dst + j * k);
        });
    });
}

enum class Panel { a, b };

// The pack slots of general operands.
template <class T, Panel panel, Op op, int full = panel == Panel::a ? Tile<T>::mr : Tile<T>::nr>
void gemm_copy(const gemm_matrix_desc* block, gemm_matrix_desc* packed, const T* alpha, const int*) {
    constexpr bool is_a = panel == Panel::a, lanes_lie_side_by_side = is_a == (op == Op::plain);
    packed->rows = is_a ? block->cols : block->rows;
    packed->cols = is_a ? block->rows : block->cols;
    pack<full>(packed->rows, packed->cols, block->data<const T>(), lanes_lie_side_by_side ? 1 : block->ld,
               lanes_lie_side_by_side ? block->ld : 1, op == Op::conjugated, *alpha, packed->data<T>());
}

}  // namespace orx
