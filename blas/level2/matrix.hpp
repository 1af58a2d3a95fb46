// The three storages of a matrix. In each, what is stored of a column is one run of neighbouring rows:
//   column(j)[i]  element (i, j)
//   next(j)       how much further column j + 1 begins
//   stored(j)     the rows that the array holds of column j, among them both triangles of a full matrix
//   stores(i, j)  whether (i, j) is one of them
//   even          whether stored(j) is the same for all columns
#pragma once

#include <algorithm>
#include <type_traits>

#include "frame/lanes.hpp"

namespace orx {

template <class M> struct Dense {
    using Element = std::remove_const_t<M>;
    static constexpr bool even = true;

    M* data;
    int rows, lda;

    M* column(int j) const { return data + j * lda; }
    int next(int) const { return lda; }
    Span stored(int) const { return {0, rows}; }
    static constexpr bool stores(int, int) { return true; }
};

// So many diagonals below and above the main one; each is a row of the array, the topmost first.
template <class M> struct Band {
    using Element = std::remove_const_t<M>;
    static constexpr bool even = false;

    M* data;
    int rows, lda, below, above;

    M* column(int j) const { return data + (j * lda + above - j); }
    int next(int) const { return lda - 1; }
    Span stored(int j) const { return {std::max(0, j - above), std::min(rows, j + below + 1)}; }
    bool stores(int i, int j) const { return j - above <= i && i <= j + below; }
};

// A triangle, column after column without gaps.
template <class M> struct Packed {
    using Element = std::remove_const_t<M>;
    static constexpr bool even = true;

    M* data;
    int rows;
    bool upper;

    M* column(int j) const { return data + (upper ? j * (j + 1) / 2 : j * (2 * rows - j - 1) / 2); }
    int next(int j) const { return upper ? j + 1 : rows - j - 1; }
    Span stored(int) const { return {0, rows}; }
    static constexpr bool stores(int, int) { return true; }
};

}  // namespace orx
