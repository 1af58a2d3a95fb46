// A vector as BLAS passes it, for tests: it ends at an unmapped page, and the gaps between its elements must survive.
#pragma once

#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {

template <class T> class BlasVector {
  public:
    BlasVector(const std::vector<T>& elements, int increment)
        : size_(int(elements.size())), increment_(increment), array_(room(size_, increment)) {
        std::fill(array_.begin(), array_.end(), nan_of<T>());
        for (int k = 0; k < size_; ++k) (*this)[k] = elements[k];
    }

    T& operator[](int k) { return array_[place(k)]; }
    const T& operator[](int k) const { return array_[place(k)]; }
    int size() const { return size_; }
    const int* increment() const { return &increment_; }
    T* data() { return array_.data(); }

    // Whether everything between the elements is as it was made.
    bool gaps_survive() const {
        std::vector<bool> used(array_.size());
        for (int k = 0; k < size_; ++k) used[place(k)] = true;
        for (size_t i = 0; i < array_.size(); ++i)
            if (!used[i] && !same_bits(array_[i], nan_of<T>())) return false;
        return true;
    }

  private:
    static size_t room(int size, int increment) { return size ? size_t(size - 1) * std::abs(increment) + 1 : 0; }
    size_t place(int k) const { return increment_ < 0 ? (k - size_ + 1) * increment_ : k * increment_; }

    int size_, increment_;
    Fenced<T> array_;
};

}  // namespace orx
