// Arithmetic on columns of matrices, as the unblocked routines need it. Whole columns run in vectors, the rest under a
// mask.
#pragma once

#include <algorithm>

#include "frame/lanes.hpp"

namespace orx {

template <class T> void clear(int n, T* y) { std::fill_n(y, std::max(n, 0), T(0)); }

// y = a y
template <class T> void multiply(int n, T a, T* y) {
    Lanes<T> factor(a);
    for_lanes<T>(n, [=](int i, auto live) { mul(Lanes<T>::load(y + i, live), factor).store(y + i, live); });
}

// y = beta y, where zero clears whatever y holds and one leaves it alone. A real beta scales the parts of complex
// elements.
template <class T, class Beta> void scale(int n, Beta beta, T* y) {
    if (is_zero(beta)) clear(n, y);
    else if constexpr (!std::is_same_v<T, Beta>) scale(2 * n, beta, reinterpret_cast<Beta*>(y));
    else if (!is_one(beta)) multiply(n, beta, y);
}

// y = y + a x + b z + ...: gathers such terms and adds them in their order, so that y is loaded and stored once for
// many of them.
template <class T> class ColumnSum {
  public:
    void start(int n, T* y) { n_ = n, y_ = y; }
    void add(T a, const T* x) {
        if (count_ == room) finish();
        terms_[count_++] = {x, a};
    }
    void finish() {
        for_lanes<T>(n_, [this](int i, auto live) {
            auto sum = Lanes<T>::load(y_ + i, live);
            for (const Term *term = terms_, *end = terms_ + count_; term < end; ++term)
                sum = madd(Lanes<T>::load(term->x + i, live), Lanes<T>(term->a), sum);
            sum.store(y_ + i, live);
        });
        count_ = 0;
    }

  private:
    static constexpr int room = 32;
    struct Term {
        const T* x;
        T a;
    };

    int n_, count_ = 0;
    T* y_;
    Term terms_[room];
};

// y = y + a x
template <class T> void add(int n, T a, const T* x, T* y) {
    Lanes<T> factor(a);
    for_lanes<T>(n, [=](int i, auto live) {
        madd(Lanes<T>::load(x + i, live), factor, Lanes<T>::load(y + i, live)).store(y + i, live);
    });
}

// The sum of x[i] y[i], or of conj(x[i]) y[i]. Several chains hide the latency of the additions.
template <class T> T dot(int n, const T* x, const T* y, bool conjugated = false) {
    constexpr int chains = is_complex<T> ? 2 : 4, count = Lanes<T>::count;
    auto sum_of = [=](auto part) {
        Lanes<T> sums[chains];
        for (auto& sum : sums) sum = Lanes<T>(T(0));
        auto step = [&](int i, Lanes<T>& sum, auto live) {
            sum = madd(Lanes<T>::load(y + i, live), part(Lanes<T>::load(x + i, live)), sum);
        };
        int i = 0;
        for (; i <= n - chains * count; i += chains * count)
            for (int c = 0; c < chains; ++c) step(i + c * count, sums[c], typename Lanes<T>::All());
        for_lanes<T>(n - i, [&](int rest, auto live) { step(i + rest, sums[0], live); });
        for (int c = chains; c > 1; c /= 2)
            for (int low = 0; low < c / 2; ++low) sums[low] = sums[low] + sums[low + c / 2];
        return sum(sums[0]);
    };
    if (is_complex<T> && conjugated) return sum_of([](const Lanes<T>& a) { return conj(a); });
    return sum_of([](const Lanes<T>& a) { return a; });
}

// a / b. Complex quotients are formed in the next wider type, where no square overflows or vanishes.
template <class T> T quotient(const T& a, const T& b) {
    if constexpr (is_complex<T>) {
        using Wide = std::conditional_t<std::is_same_v<real_of<T>, float>, double, long double>;
        Wide ar = a.real(), ai = a.imag(), br = b.real(), bi = b.imag(), size = br * br + bi * bi;
        return {real_of<T>((ar * br + ai * bi) / size), real_of<T>((ai * br - ar * bi) / size)};
    } else return a / b;
}

// y = y / a
template <class T> void divide(int n, T a, T* y) {
    if constexpr (is_complex<T>)
        for (int i = 0; i < n; ++i) y[i] = quotient(y[i], a);
    else {
        Lanes<T> divisor(a);
        for_lanes<T>(n, [=](int i, auto live) {
            Lanes<T>(Lanes<T>::load(y + i, live).reals / divisor.reals).store(y + i, live);
        });
    }
}

}  // namespace orx
