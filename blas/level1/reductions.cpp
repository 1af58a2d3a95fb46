// Level-1 operations that make one number of a vector:
//   dot           sum of x y, of conj(x) y, of float products in double
//   asum          sum of |re x| + |im x|
//   nrm2          root of the sum of |x|^2
//   amax, amin    number of the first element with the largest, smallest |re x| + |im x|
// No square overflows or underflows in nrm2: its sum has a wider exponent than the elements.
#include <algorithm>
#include <cstdlib>
#include <limits>

#include "blas/level1/sums.hpp"
#include "frame/export.hpp"
#include "frame/view.hpp"

namespace orx {
namespace {

// Reals of any stride from k on.
template <class R, class N> ORX_INLINE Lanes<R> gather(Vector<const R> x, int k, N live) {
    return Lanes<R>::collect([=](int i) { return &x[k + i]; }, live_in<R>(live));
}

// The sum of the lanes. The last four floats are added as neighbours, doubles by halves.
template <class R> R fold_to_neighbours(const Lanes<R>& a) {
    if constexpr (std::is_same_v<R, float>) {
        auto four = fold<4>(a.reals);
        return (four[0] + four[1]) + (four[2] + four[3]);
    } else return fold(a.reals);
}

template <class T> auto products(Vector<const T> x, Vector<const T> y) {
    return [=]<class Sum>(const Sum& sum, int k, auto live) {
        return fma(take<Sum>(x, k, live), take<Sum>(y, k, live), sum);
    };
}

// Apart from the strided way, which would cost a short product more than its arithmetic.
template <class R> __attribute__((noinline)) R dot_in_lanes(int n, const R* x, const R* y) {
    return fold_to_neighbours(add_up_last<Lanes<R>, 4>(n, products<R>({x, 1}, {y, 1})));
}

template <class R> R dot(int n, Vector<const R> x, Vector<const R> y) {
    if (x.step == 1 && y.step == 1) return dot_in_lanes(n, x.data, y.data);
    return add_up_by_halves<R, 4>(n, products(x, y));
}

// Two vectors that both run backwards give the same pairs forwards.
template <class T> void turn_forwards(int n, Vector<const T>& x, Vector<const T>& y) {
    if (x.step < 0 && y.step < 0) x = x.reversed(n), y = y.reversed(n);
}

double dot_in_double(int n, Vector<const float> x, Vector<const float> y) {
    turn_forwards(n, x, y);
    if (x.step == 1 && y.step == 1) return add_up_by_halves<Lanes<double>, 1>(n, products(x, y)).first();
    return add_up_by_halves<double, 2>(n, products(x, y));
}

// Another order of additions than that of dot_in_double.
double dot_for_float(int n, Vector<const float> x, Vector<const float> y) {
    if (x.step == 1 && y.step == 1) return sum(add_up_first<Lanes<double>, 4>(n, products(x, y)));
    Lanes<double> next = {}, other = {};
    for (int k = 0; k < n; k += 8) {
        auto in_double = [=, live = std::min(n - k, 8)](auto x) {
            auto all = each_lane<vec<double>>([=](int i) { return x[k + std::min(i, live - 1)]; });
            return select(first_lanes(live), all, vec<double>{});
        };
        auto sum = fma(in_double(x), in_double(y), next.reals);
        next = other;
        other = sum;
    }
    return sum(next + other);
}

// The four real products of complex numbers, summed apart until the end.
template <class Element> struct Products {
    static constexpr int count = lanes_of<Element>;

    Element alike;    // real by real, imaginary by imaginary
    Element crossed;  // real by imaginary, imaginary by real

    friend ORX_INLINE Products operator+(const Products& a, const Products& b) {
        return {a.alike + b.alike, a.crossed + b.crossed};
    }
};
template <int Distance, class Element> ORX_INLINE Products<Element> moved_down(const Products<Element>& a) {
    return {moved_down<Distance>(a.alike), moved_down<Distance>(a.crossed)};
}

template <class R> std::complex<R> swap_parts(const std::complex<R>& a) { return {a.imag(), a.real()}; }
template <class T> ORX_INLINE Lanes<T> swap_parts(const Lanes<T>& a) { return swap_pairs(a.reals); }
template <class T> T first_of(const Lanes<T>& a) { return a.first(); }
template <class R> std::complex<R> first_of(const std::complex<R>& a) { return a; }

template <bool Conj, class T> T complex_dot(int n, Vector<const T> x, Vector<const T> y) {
    turn_forwards(n, x, y);
    auto add = [=]<class Element>(const Products<Element>& sum, int k, auto live) {
        auto a = take<Element>(x, k, live), b = take<Element>(y, k, live);
        return Products<Element>{fma_by_parts(a, b, sum.alike), fma_by_parts(a, swap_parts(b), sum.crossed)};
    };
    auto combine = [](const auto& sum) -> T {
        T alike = first_of(sum.alike), crossed = first_of(sum.crossed);
        if (Conj) return {alike.imag() + alike.real(), crossed.real() - crossed.imag()};
        return {alike.real() - alike.imag(), crossed.imag() + crossed.real()};
    };
    if (x.step == 1 && y.step == 1) return combine(add_up_by_halves<Products<Lanes<T>>, 1>(n, add));
    return combine(add_up_by_halves<Products<T>, 2>(n, add));
}

template <class T> real_of<T> asum(int n, Vector<const T> x) {
    using R = real_of<T>;
    if (x.step == 1) {
        Vector<const R> reals = {parts_of(x, 0).data, 1};
        return fold_to_neighbours(add_up_last<Lanes<R>, 2>(n * Lanes<T>::parts, [=](auto& sum, int k, auto live) {
            return sum + abs(take<Lanes<R>>(reals, k, live));
        }));
    }
    auto add = [=](auto& sum, int k, auto live) {
        if constexpr (is_complex<T>)
            return sum + (abs(gather(parts_of(x, 0), k, live)) + abs(gather(parts_of(x, 1), k, live)));
        else return sum + abs(gather(x, k, live));
    };
    constexpr int sums = std::is_same_v<R, float> ? 2 : 4;
    return sum(add_up_first<Lanes<R>, sums>(n, add));
}

// The sum of squares of floats in double, of doubles in the extended precision of the old floating-point unit.
template <class R> auto sum_of_squares(int n, Vector<const R> x) {
    auto add = [=]<class Sum>(const Sum& sum, int k, auto live) {
        auto a = take<Sum>(x, k, live);
        return sum + mul(a, a);
    };
    using Wider = std::conditional_t<std::is_same_v<R, float>, double, long double>;
    if (x.step != 1) return add_up_by_halves<Wider, 1>(n, add);
    if constexpr (std::is_same_v<R, float>) return add_up_by_halves<Lanes<double>, 2>(n, add).first();
    else return add_up_by_halves<Wider, 4>(n, add);
}

// Gives that unit 64-bit significands, which some threads do without.
class ExtendedPrecision {
  public:
    ExtendedPrecision() {
        asm volatile("fnstcw %0" : "=m"(before_) : : "memory");
        if ((before_ & full) != full) set(before_ | full);
    }
    ~ExtendedPrecision() {
        if ((before_ & full) != full) set(before_);
    }

  private:
    static constexpr uint16_t full = 0x300;
    static void set(uint16_t control) { asm volatile("fldcw %0" : : "m"(control) : "memory"); }
    uint16_t before_;
};

template <class T> real_of<T> nrm2(int n, Vector<const T> x) {
    using R = real_of<T>;
    [[maybe_unused]] std::conditional_t<std::is_same_v<R, double>, ExtendedPrecision, int> precision;
    if constexpr (!is_complex<T>) return R(std::sqrt(sum_of_squares(n, x)));
    else if (x.step == 1) return R(std::sqrt(sum_of_squares(2 * n, Vector<const R>{parts_of(x, 0).data, 1})));
    else return R(std::sqrt(sum_of_squares(n, parts_of(x, 0)) + sum_of_squares(n, parts_of(x, 1))));
}

template <class V> ORX_INLINE V larger(const V& a, const V& b) { return a > b ? a : b; }

// Every lane gets the largest of all.
template <int Distance, class V> ORX_INLINE V spread_largest(const V& a) {
    if constexpr (Distance == 0) return a;
    else return spread_largest<Distance / 2>(larger(a, permute(a, a, [](int i) { return i ^ Distance; })));
}

// The search for the first element of the largest or the smallest magnitude compares magnitudes as whole numbers, their
// keys, of which the largest wins. The bits of a positive number are such a key, and infinity less these bits is one
// that makes the smallest number win. A NaN lies above infinity both ways, so the first NaN beats everything.
template <class T> using Keys = vec<std::conditional_t<sizeof(real_of<T>) == 4, uint32_t, uint64_t>>;
template <class T> inline constexpr lane<Keys<T>> infinity = sizeof(real_of<T>) == 4 ? lane<Keys<T>>(0x7f800000)
                                                                                     : 0x7ff0000000000000;

template <bool Smallest, class T, class N> ORX_INLINE Keys<T> keys(const T* x, N live) {
    auto size = abs(Lanes<T>::load(x, live)).reals;
    if constexpr (is_complex<T>) size = size + swap_pairs(size);
    if constexpr (!Smallest) return Keys<T>(size);
    else {
        auto key = infinity<T> - Keys<T>(size);
        if constexpr (!std::is_same_v<N, int>) return key;
        else {  // what lies beyond the vector must not win
            using Words = vec<int, 16>;
            auto element = each_lane<Words>([](int i) { return i * 4 / int(sizeof(T)); });
            return Keys<T>(Words(key) & (element < live));
        }
    }
}

// The largest key, in every lane.
template <bool Smallest, class T> ORX_INLINE Keys<T> largest_key(int n, const T* x) {
    Keys<T> largest = {};
    for_lanes<T>(n, [&](int k, auto live) { largest = larger(largest, keys<Smallest>(x + k, live)); });
    return spread_largest<width<Keys<T>> / 2>(largest);
}

// As comparing a NaN would have done.
inline void raise_invalid_flag() { asm volatile("comisd %0, %0" : : "x"(std::numeric_limits<double>::quiet_NaN())); }

template <bool Smallest, class T> ORX_INLINE int first_of_key(Keys<T> key, int n, const T* x) {
    constexpr int count = Lanes<T>::count;
    if (mask_of(key > infinity<T>)) {
        key = broadcast<Keys<T>>(infinity<T> + 1);  // any NaN
        raise_invalid_flag();
    }
    int k = 0;
    Mask found = 0;
    for (; k <= n - count; k += count)
        if ((found = mask_of(keys<Smallest>(x + k, typename Lanes<T>::All()) >= key))) break;
    if (!found) found = mask_of(keys<Smallest>(x + k, n - k) >= key);
    return k + __builtin_ctz(found) / Lanes<T>::parts;
}

// In one pass over a vector that is long, of which only winning blocks are read again, or strided: its blocks are
// copied.
template <bool Smallest, class T> __attribute__((noinline)) int extreme_by_blocks(int n, Vector<const T> x) {
    constexpr int room = 2048 / sizeof(T);
    alignas(64) real_of<T> copied[room * Lanes<T>::parts];
    const int block = x.step == 1 ? 4 * room : room;
    Keys<T> best = {};
    int winner = 0;
    for (int start = 0; start < n && !mask_of(best > infinity<T>); start += block) {
        int size = std::min(n - start, block);
        const T* elements = x.data + start;
        if (x.step != 1) {
            auto copy = reinterpret_cast<T*>(copied);
            for (int k = 0; k < size; ++k) copy[k] = x[start + k];
            elements = copy;
        }
        auto key = largest_key<Smallest>(size, elements);
        if (start > 0 && !mask_of(key > best)) continue;
        best = key;
        winner = start + first_of_key<Smallest>(key, size, elements);
    }
    return winner + 1;
}

template <bool Smallest, class T> int extreme(int n, Vector<const T> x) {
    if (n <= 0 || x.step <= 0) return 0;
    if (n == 1) return 1;
    if (x.step > 1 || n > int(8192 / sizeof(T))) return extreme_by_blocks<Smallest>(n, x);
    return first_of_key<Smallest>(largest_key<Smallest>(n, x.data), n, x.data) + 1;
}

template <class T> real_of<T> cabs1(const T& a) { return std::abs(a.real()) + std::abs(a.imag()); }

}  // namespace

#define EXPORT(p, R)                                                                                                 \
    ORX_EXPORT R orx_blas_avx512_x##p##dot(const int* n, const R* x, const int* incx, const R* y, const int* incy) { \
        return dot<R>(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));                                     \
    }
FOR_EACH_REAL(EXPORT)
#undef EXPORT

ORX_EXPORT double orx_blas_avx512_xdsdot(const int* n, const float* x, const int* incx, const float* y,
                                         const int* incy) {
    return dot_in_double(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));
}
ORX_EXPORT float orx_blas_avx512_xsdsdot(const int* n, const float* sb, const float* x, const int* incx, const float* y,
                                         const int* incy) {
    return float(*sb + dot_for_float(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy)));
}

#define DOT(name, T, Conj)                                                                                  \
    ORX_EXPORT T* orx_blas_avx512_x##name(T* result, const int* n, const T* x, const int* incx, const T* y, \
                                          const int* incy) {                                                \
        *result = complex_dot<Conj, T>(*n, blas_vector(x, *n, *incx), blas_vector(y, *n, *incy));           \
        return result;                                                                                      \
    }
#define EXPORT(p, T) DOT(p##dotc, T, true) DOT(p##dotu, T, false)
FOR_EACH_COMPLEX(EXPORT)
#undef EXPORT

#define EXPORT(name, T)                                                                              \
    ORX_EXPORT real_of<T> orx_blas_avx512_x##name##asum(const int* n, const T* x, const int* incx) { \
        return asum<T>(*n, blas_vector(x, *n, *incx));                                               \
    }                                                                                                \
    ORX_EXPORT real_of<T> orx_blas_avx512_x##name##nrm2(const int* n, const T* x, const int* incx) { \
        return nrm2<T>(*n, {x, std::abs(*incx)});                                                    \
    }
EXPORT(s, float)
EXPORT(d, double)
EXPORT(sc, std::complex<float>)
EXPORT(dz, std::complex<double>)
#undef EXPORT

#define EXPORT(p, T)                                                                        \
    ORX_EXPORT int orx_blas_avx512_xi##p##amax(const int* n, const T* x, const int* incx) { \
        return extreme<false, T>(*n, {x, *incx});                                           \
    }                                                                                       \
    ORX_EXPORT int orx_blas_avx512_xi##p##amin(const int* n, const T* x, const int* incx) { \
        return extreme<true, T>(*n, {x, *incx});                                            \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

ORX_EXPORT float orx_blas_avx512_scabs1(const std::complex<float>* c) { return cabs1(*c); }
ORX_EXPORT double orx_blas_avx512_dcabs1(const std::complex<double>* z) { return cabs1(*z); }

}  // namespace orx
