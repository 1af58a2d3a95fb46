// Sparse matrices in compressed rows, as the algebra and the converters take them, and the two ways of sorting them:
// the entries of each row by column, and loose entries into rows.
#pragma once

#include <algorithm>
#include <functional>
#include <utility>

namespace orx::spblas {

// Row r, counted from 0, holds the entries from begin(r) up to end(r) of col and val. Pointers and columns are stored
// with a base.
template <class T> struct SparseRows {
    T* val;
    int *col, *start, base = 1;

    int begin(int r) const { return start[r] - base; }
    int end(int r) const { return start[r + 1] - base; }
    int column(int entry) const { return col[entry] - base; }
};

// Puts the entries first to last in ascending order of their columns. Where columns repeat, callers know the order of
// their values as the one of this very procedure, so it has to stay.
template <class T> void sort_entries(int* col, T* val, int first, int last) {
    while (first < last) {
        int pivot = col[first + (last - first) / 2], i = first, j = last;
        for (;; ++i, --j) {
            while (col[i] < pivot) ++i;
            while (pivot < col[j]) --j;
            if (i >= j) break;
            std::swap(col[i], col[j]);
            std::swap(val[i], val[j]);
        }
        if (i - first < last - j) {  // recursion takes the shorter part: it stays shallow whatever the order
            sort_entries(col, val, first, i - 1);
            first = j + 1;
        } else {
            sort_entries(col, val, j + 1, last);
            last = i - 1;
        }
    }
}

template <class T> void sort_rows(const SparseRows<T>& a, int first, int last) {
    for (int r = first; r < last; ++r) {
        int from = a.begin(r), to = a.end(r);
        bool ascends = std::adjacent_find(a.col + from, a.col + std::max(from, to), std::greater_equal()) == a.col + to;
        if (!ascends) sort_entries(a.col, a.val, from, to - 1);
    }
}

// Groups entries by row, in the order in which they come, and sets the row pointers. entries(visit) calls
// visit(row, what...) for each of them, twice the same; place(position, what...) puts one where it belongs.
template <class Entries, class Place> void group_by_row(int rows, int* start, int base, Entries entries, Place place) {
    if (rows > 0) {
        std::fill_n(start, rows, 0);
        entries([&](int row, auto...) { ++start[row]; });
        for (int r = 0, position = 0; r < rows; ++r) position += std::exchange(start[r], position);
        entries([&](int row, auto... what) { place(start[row]++, what...); });
        for (int r = rows; r > 0; --r) start[r] = start[r - 1] + base;  // each had moved on to the start of the next
    }
    start[0] = base;
}

}  // namespace orx::spblas
