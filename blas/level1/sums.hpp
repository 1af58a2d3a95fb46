// The three ways in which level 1 adds up a vector. They fix the order of the additions, and with it the last bit of a
// sum, whatever the machine and the compiler.
//
// In all three, A partial sums take the elements in turn, each as many at a time as it has lanes. They differ in when
// the partial sums are added up and in where the rest of the vector goes. The caller's add(sum, k, live) adds elements
// from number k on: as many as there are lanes when live is All, else the number that live says.
#pragma once

#include "frame/lanes.hpp"
#include "frame/view.hpp"

namespace orx {

template <class Sum> inline constexpr int lanes_of = [] {
    if constexpr (requires { Sum::count; }) return Sum::count;
    else return 1;
}();

struct All {};

// The same for the registers of T.
template <class T, class N> ORX_INLINE auto live_in(N live) {
    if constexpr (std::is_same_v<N, All>) return typename Lanes<T>::All();
    else return live;
}

// Elements of x from k on, converted to Element: one number, or a register full of contiguous ones.
template <class Element, class T, class N> ORX_INLINE Element take(Vector<const T> x, int k, N live) {
    if constexpr (lanes_of<Element> == 1) return Element(x[k]);
    else if constexpr (std::is_same_v<Element, Lanes<double>> && std::is_same_v<T, float>) {
        using Half = vec<float, 8>;
        if constexpr (std::is_same_v<N, All>) return __builtin_convertvector(load<Half>(x.data + k), vec<double>);
        else return __builtin_convertvector(half<0>(load<vec<float>>(x.data + k, first_lanes(live))), vec<double>);
    } else return Element::load(x.data + k, live_in<std::remove_const_t<T>>(live));
}

// The first A partial sums take one turn. Written out, since a loop would keep them in memory.
template <int A, class Sum, class Add> ORX_INLINE void take_turn(int& k, Sum* sum, Add add) {
    [&]<int... I>(std::integer_sequence<int, I...>) { ((sum[I] = add(sum[I], k + I * lanes_of<Sum>, All())), ...); }
    (std::make_integer_sequence<int, A>());
    k += A * lanes_of<Sum>;
}

// Gives out whole turns and tells how far they reached.
template <class Sum, int A, class Add> ORX_INLINE int take_turns(int n, Sum (&sum)[A], Add add) {
    int k = 0;
    while (k <= n - A * lanes_of<Sum>) take_turn<A>(k, sum, add);
    return k;
}

template <class Sum, int A> ORX_INLINE Sum total(const Sum (&sum)[A]) {
    if constexpr (A == 4) return (sum[0] + sum[1]) + (sum[2] + sum[3]);
    else if constexpr (A == 2) return sum[0] + sum[1];
    else return sum[0];
}

// The rest begins again at the first partial sum; they are added up at the end.
template <class Sum, int A, class Add> ORX_INLINE Sum add_up_last(int n, Add add) {
    Sum sum[A] = {};
    if (n <= 0) return sum[0];
    int k = take_turns(n, sum, add);
    if constexpr (A == 4)
        if (n & 2 * lanes_of<Sum>) take_turn<2>(k, sum, add);
    if (n & lanes_of<Sum>) take_turn<1>(k, sum, add);
    if (k < n) sum[0] = add(sum[0], k, n - k);
    return total(sum);
}

// The partial sums are added up first; their total takes the rest.
template <class Sum, int A, class Add> ORX_INLINE Sum add_up_first(int n, Add add) {
    Sum sum[A] = {};
    int k = take_turns(n, sum, add);
    Sum all[] = {total(sum)};
    while (k <= n - lanes_of<Sum>) take_turn<1>(k, all, add);
    return k < n ? add(all[0], k, n - k) : all[0];
}

// The upper half of the sums is added onto the lower half again and again, first of the partial sums, then of the lanes
// of the last one. After each time those that remain take an element each if the rest of the vector has so many. The
// result is in the first lane.
template <int Half, class Sum, class Add> ORX_INLINE Sum halve_lanes(int n, int k, Sum sum, Add add) {
    if constexpr (Half == 0) return sum;
    else {
        sum = sum + moved_down<Half>(sum);
        if (n & Half) {
            sum = add(sum, k, Half);
            k += Half;
        }
        return halve_lanes<Half / 2>(n, k, sum, add);
    }
}
template <class Sum, int A, class Add> ORX_INLINE Sum add_up_by_halves(int n, Add add) {
    Sum sum[A] = {};
    if (n <= 0) return sum[0];
    int k = take_turns(n, sum, add);
    if constexpr (A == 4) {
        sum[0] = sum[0] + sum[2];
        sum[1] = sum[1] + sum[3];
        if (n & 2 * lanes_of<Sum>) take_turn<2>(k, sum, add);
    }
    if constexpr (A >= 2) {
        sum[0] = sum[0] + sum[1];
        if (n & lanes_of<Sum>) take_turn<1>(k, sum, add);
    }
    return halve_lanes<lanes_of<Sum> / 2>(n, k, sum[0], add);
}

}  // namespace orx
