// What level 2 does with its vectors before the matrix has its turn.
#pragma once

#include <type_traits>

#include "frame/lanes.hpp"
#include "frame/memory.hpp"
#include "frame/view.hpp"

namespace orx {

// Room for N elements that nobody sets to zero first.
template <class T, int N> class Room {
  public:
    T* data() { return reinterpret_cast<T*>(bytes_); }
    T& operator[](int k) { return data()[k]; }

  private:
    alignas(64) char bytes_[N * sizeof(T)];
};

// A strided vector as a copy whose elements lie side by side, which reads a matrix two to three times as fast. Unless T
// is const, the elements return to their places in the end. Should the core refuse the memory, there is no copy; nor is
// there for increment 0, where all elements are one.
template <class T> class Contiguous {
  public:
    ORX_INLINE Contiguous(Vector<T> original, int n, const char* routine)
        : original_(original), n_(n), elements_(original.step == 1 ? original.data : nullptr) {
        if (original.step != 1 && original.step != 0) copy(routine);
    }
    ORX_INLINE ~Contiguous() {
        if (elements_ != original_.data) put_back();
    }
    Contiguous(const Contiguous&) = delete;

    // The elements side by side, or null.
    T* elements() const { return elements_; }
    Vector<T> view() const { return elements_ ? Vector<T>{elements_, 1} : original_; }

  private:
    using Element = std::remove_const_t<T>;
    static constexpr int local = 2048 / sizeof(T);  // enough for most calls

    [[gnu::noinline]] void copy(const char* routine) {
        if (n_ > local) {
            block_ = Block<Element>(n_).release();
            if (orx_serv_check_ptr_and_warn(block_, routine)) return;
        }
        Element* copy = block_ ? block_ : local_.data();
        for (int k = 0; k < n_; ++k) copy[k] = original_[k];
        elements_ = copy;
    }
    [[gnu::noinline]] void put_back() {
        if constexpr (!std::is_const_v<T>)
            for (int k = 0; elements_ && k < n_; ++k) original_[k] = elements_[k];
        CallMemory::give_back(block_);
    }

    Vector<T> original_;
    int n_;
    T* elements_;
    Element* block_ = nullptr;
    Room<Element, local> local_;
};

// Calls f with the elements of the vectors, or with strided views where one of them has no copy.
template <class F, class... T> ORX_INLINE void with_elements(F f, const Contiguous<T>&... vectors) {
    if ((vectors.elements() && ...)) f(vectors.elements()...);
    else f(vectors.view()...);
}

// y = beta y, where 0 does not read y.
template <class T> void scale(int n, T beta, Vector<T> y) {
    if (is_one(beta)) return;
    if (y.step != 1)
        for (int k = 0; k < n; ++k) y[k] = is_zero(beta) ? T(0) : mul(y[k], beta);
    else if (is_zero(beta)) std::fill_n(y.data, n, T(0));
    else {
        Lanes<T> factor(beta);
        for_lanes<T>(n,
                     [&](int k, auto live) { mul(Lanes<T>::load(y.data + k, live), factor).store(y.data + k, live); });
    }
}

}  // namespace orx
