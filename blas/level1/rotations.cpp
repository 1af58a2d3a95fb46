// Plane rotations that make the second component of a pair zero:
//   rotg   c a + s b = r, and c b - conj(s) a = 0
//   rotmg  the same for a pair with separate scale factors, without square roots
#include <algorithm>
#include <cmath>

#include "frame/export.hpp"
#include "frame/scalar.hpp"

namespace orx {
namespace {

// a becomes r. b becomes a number from which c and s can be built again.
template <class R> void rotg(R& a, R& b, R& c, R& s) {
    R size_a = std::abs(a), size_b = std::abs(b), scale = size_a + size_b;
    if (scale == 0) {
        c = 1;
        s = a = b = 0;
        return;
    }
    R u = a / scale, v = b / scale;
    R r = scale * std::sqrt(fma(u, u, v * v));
    if ((size_a > size_b ? a : b) < 0) r = -r;
    c = a / r;
    s = b / r;
    a = r;
    b = size_a > size_b ? s : c != 0 ? 1 / c : R(1);
}

// The moduli are formed in the next wider type, where no square overflows or vanishes.
template <class R> void rotg(std::complex<R>& a, const std::complex<R>& b, R& c, std::complex<R>& s) {
    using Wide = std::conditional_t<std::is_same_v<R, float>, double, long double>;
    Wide ar = a.real(), ai = a.imag(), br = b.real(), bi = b.imag();
    Wide square_a = ar * ar + ai * ai;
    if (square_a == 0) {
        c = 0;
        s = 1;
        a = b;
        return;
    }
    Wide size_a = std::sqrt(square_a), norm = std::sqrt(square_a + (br * br + bi * bi));
    Wide ur = ar / size_a, ui = ai / size_a;  // the direction of a
    c = R(size_a / norm);
    s = {R((ur * br + ui * bi) / norm), R((ui * br - ur * bi) / norm)};
    a = {R(norm * ur), R(norm * ui)};
}

// param becomes a flag and those of h11, h21, h12, h22 that the flag does not fix. The scale factors are kept within a
// window by powers of 4096^2.
template <class R> void rotmg(R& d1, R& d2, R& x, R y, R* param) {
    constexpr bool single = std::is_same_v<R, float>;
    constexpr R upper = 16777216, lower = single ? 0x1p-24 : 5.960464477539e-8;
    constexpr R up = 4096, down = single ? 2.44141e-4 : 0x1p-12;
    R h11, h21, h12, h22, flag;
    auto give_up = [&] {
        d1 = d2 = x = 0;
        param[0] = -1;
        std::fill_n(param + 1, 4, R(0));
    };

    R p2 = d2 * y, p1 = d1 * x, q1 = p1 * x, q2 = p2 * y;
    if (d1 < 0) return give_up();
    if (p2 == 0) {
        param[0] = -2;
        return;
    }
    if (std::abs(q1) > std::abs(q2)) {
        flag = 0;
        R t = y / p1;
        h21 = -(t * d1);
        h12 = t * d2;
        R u = fma(-h21, h12, R(1)), w = 1 / u;
        x *= u;
        d1 *= w;
        d2 *= w;
    } else {
        if (q2 < 0) return give_up();
        flag = 1;
        R t = x / p2;
        h11 = t * d1;
        h22 = t * d2;
        R u = fma(h22, h11, R(1)), w = 1 / u;
        x = y * u;
        R old = d1;
        d1 = w * d2;
        d2 = w * old;
    }
    if (d1 < 0) return give_up();  // by rounding

    // No number of steps brings an infinite factor into the window.
    auto into_window = [&](R& d, auto&... scaled) {
        R size = std::abs(d);
        if (size == 0 || std::isinf(size) || (size > lower && size < upper)) return;
        if (flag == 0) h11 = h22 = 1;
        if (flag == 1) h12 = 1, h21 = -1;
        flag = -1;
        bool large = size >= upper;
        do {
            d *= large ? lower : upper;
            ((scaled *= large ? up : down), ...);
            size = std::abs(d);
        } while (large ? size >= upper : size <= lower);
    };
    into_window(d1, x, h11, h12);
    into_window(d2, h21, h22);

    param[0] = flag;
    if (flag != 0) param[1] = h11, param[4] = h22;
    if (flag != 1) param[2] = h21, param[3] = h12;
}

}  // namespace

#define EXPORT(p, R)                                                                            \
    ORX_EXPORT void orx_blas_avx512_##p##rotg(R* a, R* b, R* c, R* s) { rotg(*a, *b, *c, *s); } \
    ORX_EXPORT void orx_blas_avx512_##p##rotmg(R* d1, R* d2, R* x1, const R* y1, R* param) {    \
        rotmg(*d1, *d2, *x1, *y1, param);                                                       \
    }
FOR_EACH_REAL(EXPORT)
#undef EXPORT

#define EXPORT(p, T) \
    ORX_EXPORT void orx_blas_avx512_##p##rotg(T* ca, const T* cb, real_of<T>* c, T* s) { rotg(*ca, *cb, *c, *s); }
FOR_EACH_COMPLEX(EXPORT)
#undef EXPORT

}  // namespace orx
