// A matrix as BLAS passes it, for tests: it ends at an unmapped page. Elements that a call may neither read nor write
// stay NaN, and survives tells whether they did.
#pragma once

#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {

template <class T> class BlasMatrix {
  public:
    // All NaN, with some rows to spare below the matrix.
    BlasMatrix(int rows, int columns, int spare = 3)
        : rows_(rows),
          columns_(columns),
          ld_(std::max(rows, 1) + spare),
          array_(rows && columns ? size_t(columns - 1) * ld_ + rows : 0) {
        std::fill(array_.begin(), array_.end(), nan_of<T>());
    }
    // With element(i, j) wherever wanted(i, j).
    template <class Wanted, class Element> BlasMatrix(int rows, int columns, Wanted wanted, Element element)
        : BlasMatrix(rows, columns) {
        for (int j = 0; j < columns; ++j)
            for (int i = 0; i < rows; ++i)
                if (wanted(i, j)) (*this)(i, j) = element(i, j);
    }

    T& operator()(int i, int j) { return array_[i + size_t(j) * ld_]; }
    const T& operator()(int i, int j) const { return array_[i + size_t(j) * ld_]; }
    int rows() const { return rows_; }
    int columns() const { return columns_; }
    const int* ld() const { return &ld_; }
    T* data() { return array_.data(); }

    // Whether all elements except those that may change, by changes(i, j), have the bits of the matrix before.
    template <class Changes> bool survives(const BlasMatrix& before, Changes changes) const {
        for (size_t at = 0; at < array_.size(); ++at) {
            int i = int(at % ld_), j = int(at / ld_);
            if ((i >= rows_ || !changes(i, j)) && !same_bits(array_[at], before.array_[at])) return false;
        }
        return true;
    }

  private:
    int rows_, columns_, ld_;
    Fenced<T> array_;
};

}  // namespace orx
