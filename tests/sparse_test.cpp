// One test for all sparse kernels whose name follows the grammar of spblas/kind.hpp. It takes each name from the list
// of exports, reads it letter by letter, and compares the kernel with plain sums over the elements of op(A).
#include <algorithm>
#include <fstream>
#include <functional>
#include <string>

#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {
namespace {

struct Kernel {
    std::string name, format, kind;
    char precision, operation, type, triangle, diagonal, layout;
    int base;

    bool is(const char* letters) const { return std::string{operation, type, triangle, diagonal} == letters; }
    bool general() const { return type == 'g'; }
    bool transposed() const { return (type == 'g' || type == 't') && (operation == 't' || operation == 'c'); }
    // Whether a row of A reaches rows of the result beside its own.
    bool scatters() const { return transposed() || std::string("sha").find(type) != std::string::npos; }
};

// Empty for the names outside the grammar.
std::vector<Kernel> kernel_named(const std::string& name) {
    const std::string prefix = "orx_spblas_avx512_";
    if (name.size() < prefix.size() + 12 || name.compare(prefix.size() + 10, 2, "__") != 0) return {};
    const char* n = name.c_str() + prefix.size();
    return {{name, std::string(n + 1, 3), n + 12, n[0], n[5], n[6], n[7], n[8], n[9], n[4] - '0'}};
}

struct Range {
    int first, end;
    bool has(int i) const { return first <= i && i < end; }
};

template <class V> struct Element {
    int i, j;
    V v;
};
template <class V> using Elements = std::vector<Element<V>>;

// Whether a stored element takes part.
bool counts(const Kernel& kernel, int i, int j) {
    if (kernel.general()) return true;
    if (i == j) return kernel.type != 'a' && kernel.diagonal != 'u';
    return kernel.type != 'd' && (kernel.triangle == 'l') == (j < i);
}

// A matrix with rows of every length that matters to vectors, unsorted, some with a diagonal element and some without.
// Elements that must not take part are NaN.
template <class T> Elements<T> stored_matrix(const Kernel& kernel, int m, int k, Random& random) {
    const int w = 64 / sizeof(T), lengths[] = {w, 0, 3, w + 1, 4 * w + 3, 1, w - 1, 2 * w, 5};
    Elements<T> stored;
    std::vector<int> columns(k);
    for (int i = 0; i < m; ++i) {
        for (int j = 0; j < k; ++j) columns[j] = j;
        for (int j = 0; j < k; ++j) std::swap(columns[j], columns[random.whole(j, k - 1)]);
        for (int p = 0; p < std::min(lengths[i % 9], k); ++p)
            stored.push_back({i, columns[p], counts(kernel, i, columns[p]) ? random.number<T>() : nan_of<T>()});
    }
    return stored;
}

// The elements of op(A) that some rows of A give rise to.
template <class T> Elements<Exact<T>> operation(const Kernel& kernel, const Elements<T>& stored, Range rows) {
    Elements<Exact<T>> all;
    for (auto [i, j, v] : stored) {
        if (!rows.has(i) || !counts(kernel, i, j)) continue;
        Exact<T> a = exact(v), mirrored = kernel.type == 'h' ? exact(conj(v)) : kernel.type == 'a' ? -a : a;
        all.push_back({i, j, a});
        if (i != j && std::string("sha").find(kernel.type) != std::string::npos) all.push_back({j, i, mirrored});
    }
    if (kernel.diagonal == 'u')
        for (int i = rows.first; i < rows.end; ++i) all.push_back({i, i, Exact<T>(1)});
    for (auto& [i, j, v] : all) {
        if (kernel.transposed()) std::swap(i, j);
        // The transpose of a Hermitian matrix is formed by conjugation, its diagonal included.
        if constexpr (is_complex<T>)
            if (kernel.operation == 'c' || kernel.operation == 's' || (kernel.type == 'h' && kernel.operation == 't'))
                v = std::conj(v);
    }
    return all;
}

// A dense matrix that ends at an unmapped page, with NaN between its rows or columns.
template <class T> struct Dense {
    int rows, columns, step;
    bool by_rows;
    Fenced<T> array;

    Dense(int rows, int columns, char layout, int gap, Random& random)
        : rows(rows),
          columns(columns),
          step((layout == 'c' ? columns : rows) + gap),
          by_rows(layout == 'c'),
          array(rows && columns ? place(rows - 1, columns - 1) + 1 : 0) {
        std::fill(array.begin(), array.end(), nan_of<T>());
        for (int i = 0; i < rows; ++i)
            for (int j = 0; j < columns; ++j) (*this)(i, j) = random.number<T>();
    }
    int place(int i, int j) const { return by_rows ? i * step + j : i + j * step; }
    T& operator()(int i, int j) { return array[place(i, j)]; }
    const T& operator()(int i, int j) const { return array[place(i, j)]; }
    T* data() { return array.data(); }
};

// Compares c = beta * before + alpha * op(A) * b where it was to be written; the rest must be as it was.
template <class T> void expect_product(const Dense<T>& c, const Dense<T>& before, T alpha, const Elements<Exact<T>>& a,
                                       const Dense<T>& b, T beta, Range rows, Range columns) {
    std::vector<Exact<T>> sum(c.array.size());
    std::vector<long double> size(c.array.size());
    auto add = [&](int place, Exact<T> term) { sum[place] += term, size[place] += std::abs(term); };
    for (auto [i, j, v] : a)
        for (int q = columns.first; q < columns.end; ++q) add(c.place(i, q), exact(alpha) * v * exact(b(j, q)));
    std::vector<bool> written(c.array.size());
    for (int i = rows.first; i < rows.end; ++i)
        for (int j = columns.first; j < columns.end; ++j) {
            int place = c.place(i, j);
            written[place] = true;
            if (!is_zero(beta)) add(place, exact(beta) * exact(before(i, j)));
            ASSERT_LE(roundings(c(i, j), sum[place], size[place]), 8) << "at " << i << ", " << j;
        }
    for (size_t p = 0; p < written.size(); ++p)
        ASSERT_TRUE(written[p] || same_bits(c.array[p], before.array[p])) << "at position " << p;
}

template <class T> struct CsrArrays {
    Fenced<T> val;
    Fenced<int> indx, pntrb, pntre;

    CsrArrays(const Elements<T>& stored, int m, int base)
        : val(stored.size()), indx(stored.size()), pntrb(m), pntre(m) {
        const int origin = 5;  // positions are relative to the first one
        for (int i = 0, p = 0; i < m; ++i) {
            pntrb[i] = p + origin;
            for (; p < int(stored.size()) && stored[p].i == i; ++p) val[p] = stored[p].v, indx[p] = stored[p].j + base;
            pntre[i] = p + origin;
        }
    }
};

constexpr const int* unread = nullptr;  // for arguments that a kernel must not look at

template <class... Arguments> void call(const Kernel& kernel, Arguments... arguments) {
    layer_function<void(Arguments...)>(kernel.name)(arguments...);
}

// What one call is asked for. The slice counts from 0; vectors are matrices of one column.
template <class T> struct Case {
    int m, k, n;
    Range slice;
    T alpha, beta;
};

template <class T> void csr_product(const Kernel& kernel, const Case<T>& p, Random& random) {
    auto stored = stored_matrix<T>(kernel, p.m, p.k, random);
    CsrArrays<T> a(stored, p.m, kernel.base);
    bool vectors = kernel.kind[1] == 'v';
    int b_rows = kernel.transposed() ? p.m : p.k, c_rows = kernel.transposed() ? p.k : p.m;
    char layout = vectors ? 'f' : kernel.layout;
    Dense<T> b(b_rows, p.n, layout, vectors ? 0 : 3, random), c(c_rows, p.n, layout, vectors ? 0 : 3, random);
    if (is_zero(p.beta)) std::fill(c.array.begin(), c.array.end(), nan_of<T>());
    const Dense<T> before = c;

    int first = p.slice.first + 1, last = p.slice.end;
    const T *alpha = &p.alpha, *beta = &p.beta, *val = a.val.data();
    const int *indx = a.indx.data(), *pntrb = a.pntrb.data(), *pntre = a.pntre.data();
    Range every_row{0, c_rows}, every_column{0, p.n};
    auto expect = [&](Range a_rows, Range rows, Range columns) {
        expect_product(c, before, p.alpha, operation(kernel, stored, a_rows), b, p.beta, rows, columns);
    };
    if (kernel.kind == "mvout_seq") {
        call(kernel, &p.m, &c_rows, alpha, val, indx, pntrb, pntre, b.data(), c.data(), beta);
        expect({0, p.m}, every_row, every_column);
    } else if (kernel.kind == "mvout_par") {
        int skipped = kernel.is("nsun") ? p.slice.first : 0, scaled = c_rows - skipped;  // vectors begin at the slice
        call(kernel, &first, &last, unread, kernel.scatters() ? &scaled : unread, alpha, val, indx, pntrb, pntre,
             b.data() + skipped, c.data() + skipped, beta);
        expect(p.slice, kernel.scatters() ? Range{skipped, c_rows} : p.slice, every_column);
    } else if (kernel.kind == "mmout_seq") {
        call(kernel, &p.m, &p.n, unread, alpha, val, indx, pntrb, pntre, b.data(), &b.step, c.data(), &c.step, beta);
        expect({0, p.m}, every_row, every_column);
    } else {
        bool by_rows = kernel.general() && !kernel.transposed() && kernel.layout == 'c';
        call(kernel, &first, &last, by_rows ? unread : &p.m, by_rows ? &p.n : unread,
             kernel.transposed() ? &p.k : unread, alpha, val, indx, pntrb, pntre, b.data(), &b.step, c.data(), &c.step,
             beta);
        if (by_rows) expect(p.slice, p.slice, every_column);
        else expect({0, p.m}, p.slice.first < p.slice.end ? every_row : Range{0, 0}, p.slice);
    }
}

template <class T> void check(const Kernel& kernel) {
    Random random;
    const int w = 64 / sizeof(T), order = 4 * w + 5, n = kernel.kind[1] == 'v' ? 1 : w + 3;
    const int rows = kernel.general() ? order + 9 : order, sliced = kernel.kind[1] == 'v' ? order : n;
    const T alpha = random.number<T>(), beta = random.number<T>();
    for (const Case<T>& p : std::vector<Case<T>>{{order, order, n, {0, sliced}, alpha, beta},
                                                 {order, rows, n, {1, sliced / 2}, alpha, T(0)},
                                                 {rows, order, n, {0, sliced}, T(0), T(1)},
                                                 {order, order, n, {sliced / 2, sliced}, alpha, T(-0.0)},
                                                 {order, order, n, {2, 2}, alpha, beta},
                                                 {1, 1, 1, {0, 1}, alpha, beta}}) {
        SCOPED_TRACE(testing::Message() << kernel.name << ": " << p.m << " x " << p.k << ", " << p.n
                                        << " columns, slice " << p.slice.first << " to " << p.slice.end << ", alpha "
                                        << p.alpha << ", beta " << p.beta);
        csr_product(kernel, p, random);
        if (testing::Test::HasFailure()) return;
    }
}

TEST(SparseKernels, DoWhatTheirNamesSay) {
    std::ifstream names("exports/spblas.txt");
    int checked = 0;
    for (std::string name; std::getline(names, name);)
        for (const Kernel& kernel : kernel_named(name)) {
            if (kernel.precision == 's') check<float>(kernel);
            if (kernel.precision == 'd') check<double>(kernel);
            if (kernel.precision == 'c') check<std::complex<float>>(kernel);
            if (kernel.precision == 'z') check<std::complex<double>>(kernel);
            if (HasFailure()) return;
            ++checked;
        }
    EXPECT_GT(checked, 0) << "no list of names";
}

}  // namespace
}  // namespace orx
