// Copies of matrices with a conversion of each element.
#pragma once

#include <utility>

#include "frame/view.hpp"

namespace orx {

// to(i, j) = f(from(i, j)) for m x n elements, along the rows or columns that lie close together in memory.
template <class A, class B, class F> void transform(int m, int n, Matrix<const A> from, Matrix<B> to, F f) {
    if (from.right == 1 && from.down != 1) {
        std::swap(m, n);
        from = from.transposed();
        to = to.transposed();
    }
    for (int j = 0; j < n; ++j) {
        auto source = from.column(j);
        auto target = to.column(j);
        if (source.step == 1 && target.step == 1)
            for (int i = 0; i < m; ++i) target.data[i] = f(source.data[i]);
        else
            for (int i = 0; i < m; ++i) target[i] = f(source[i]);
    }
}

}  // namespace orx
