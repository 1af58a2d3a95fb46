// Sparse matrices in compressed rows and the dense ones they stand for, to test what the sparse family does with them.
// Values are small whole numbers, so that results are exact and compared as they are.
#pragma once

#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {

template <class A> const void* address(const A& a) {
    if constexpr (std::is_convertible_v<A, const void*>) return a;
    else return &a;
}
template <class A> const void* address(const Fenced<A>& a) { return a.data(); }

// Calls a routine of the family; numbers go by reference, as everything does there.
template <class T, class... Args> void call(const std::string& name, const Args&... args) {
    layer_function<void(decltype(address(args))...), T>("orx_spblas_avx512_" + name)(address(args)...);
}

template <class T> T small_number(Random& random) {
    T a;
    if constexpr (is_complex<T>) a = T(random.whole(-4, 4), random.whole(1, 4));
    else a = T(random.whole(1, 4));
    return random.whole(0, 1) ? a : -a;
}

template <class T> struct Dense {
    int m, n;
    std::vector<T> all = std::vector<T>(size_t(m) * n);

    T& operator()(int i, int j) { return all[size_t(i) * n + j]; }
    T operator()(int i, int j) const { return all[size_t(i) * n + j]; }
    bool operator==(const Dense&) const = default;
    Dense transposed(bool conjugated = false) const {
        Dense t{n, m};
        for (int i = 0; i < m; ++i)
            for (int j = 0; j < n; ++j) t(j, i) = conjugated ? conj((*this)(i, j)) : (*this)(i, j);
        return t;
    }
};

template <class T> Dense<T> sum(const Dense<T>& a, T beta, const Dense<T>& b) {
    Dense<T> c = a;
    for (size_t k = 0; k < c.all.size(); ++k) c.all[k] += beta * b.all[k];
    return c;
}
template <class T> Dense<T> product(const Dense<T>& a, const Dense<T>& b) {
    Dense<T> c{a.m, b.n};
    for (int i = 0; i < a.m; ++i)
        for (int k = 0; k < a.n; ++k)
            for (int j = 0; j < b.n; ++j) c(i, j) += a(i, k) * b(k, j);
    return c;
}

enum Order { ascending, shuffled };

// A matrix in compressed rows whose arrays end at unmapped pages.
template <class T> struct Sparse {
    int m, n, base;
    Fenced<T> val;
    Fenced<int> col, start;

    Sparse(int m, int n, size_t entries, int base = 1)
        : m(m), n(n), base(base), val(entries), col(entries), start(m + 1) {}
    int entries() const { return start[m] - start[0]; }
    bool ascends() const {
        for (int i = 0; i < m; ++i)
            for (int p = start[i] + 1; p < start[i + 1]; ++p)
                if (col[p - base] <= col[p - base - 1]) return false;
        return true;
    }
    Dense<T> dense() const {
        Dense<T> a{m, n};
        for (int i = 0; i < m; ++i)
            for (int p = start[i]; p < start[i + 1]; ++p) a(i, col[p - base] - base) += val[p - base];
        return a;
    }
};

template <class T> Sparse<T> random_sparse(Random& random, int m, int n, Order order = ascending, int base = 1) {
    std::vector<T> val;
    std::vector<int> col, start{base};
    for (int i = 0; i < m; ++i) {
        for (int j = 0, density = random.whole(0, 3); j < n; ++j)
            if (random.whole(0, 3) < density) col.push_back(j + base), val.push_back(small_number<T>(random));
        if (order == shuffled)
            for (int p = start.back() - base, q = int(col.size()) - 1; p < q; ++p, --q) std::swap(col[p], col[q]);
        start.push_back(int(col.size()) + base);
    }
    Sparse<T> a(m, n, col.size(), base);
    a.val = val, a.col = col, a.start = start;
    return a;
}

// A test leaves all memory with the core again.
template <class T> struct SparseMatrices : testing::Test {
    ~SparseMatrices() {
        orx_core_refuse_memory(0, 0);
        EXPECT_EQ(orx_core_live_blocks(), 0);
    }
};

}  // namespace orx
