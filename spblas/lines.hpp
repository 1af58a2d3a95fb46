// The arithmetic that the sparse products and solves share. A line is what a format stores of one row: values and the
// columns they stand in. It meets dense operands in two forms:
//
//   vectors   lanes run along the line:                    dot, spread
//   rows      lanes run along the rows of dense matrices:  dot_rows, spread_rows
//
// dot is the direct effect of kind.hpp, the sum of v * x[column]; spread is the mirror effect, y[column] += v * factor.
// Dense matrices stored by columns are turned into rows first, a few columns at a time: by_rows.
//
// All of them number rows and columns as the caller's arrays do, from 0 or from 1: a format shifts the pointer to a
// dense operand once, by minus its base, instead of every column.
#pragma once

#include <cstring>

#include "frame/lanes.hpp"
#include "frame/memory.hpp"
#include "frame/view.hpp"
#include "spblas/kind.hpp"

namespace orx::spblas {

template <class T> struct Line {
    const T* val;
    const int* indx;
    int count;

    Line part(int first, int end) const { return {val + first, indx + first, end - first}; }
    void skip(int elements) { val += elements, indx += elements, count -= elements; }
};

constexpr int long_line = 16;  // elements from which on vectors pay

// Compressed sparse rows. Positions count from where the first row begins, whatever number that is; rows may lie in any
// order and leave gaps.
template <class T> struct Csr {
    const T* val;
    const int *indx, *pntrb, *pntre;
    int base;

    Line<T> row(int i) const {  // from 0
        int from = pntrb[i] - pntrb[0];
        return {val + from, indx + from, pntre[i] - pntrb[i]};
    }
};

// Coordinates: every element tells its row and its column, in any order.
template <class T> struct Coo {
    const T* val;
    const int *rowind, *colind;
    int nnz, base;

    Line<T> elements(int first, int end) const { return {val + first, colind + first, end - first}; }
};

// Which columns of a line take part: all, or an interval, which one unsigned comparison tests. among() looks at as many
// columns as a mask is asked to have bits.
struct All {
    bool has(int) const { return true; }
    template <int N> ORX_INLINE Mask among(const int*) const { return first_lanes(N); }
};
struct Columns {
    unsigned first, count;

    bool has(int column) const { return unsigned(column) - first < count; }
    template <int N> ORX_INLINE Mask among(const int* columns) const {
        auto some = vec<unsigned, N>(load<vec<int, N>>(columns));
        return mask_of(some - first < count);
    }
};

// Those below or above one column: the cheapest test, for loops that know the side.
template <bool Below> struct Beside {
    int column;

    bool has(int other) const { return Below ? other < column : other > column; }
    template <int N> ORX_INLINE Mask among(const int* columns) const {
        auto some = load<vec<int, N>>(columns);
        return Below ? mask_of(some < column) : mask_of(some > column);
    }
};

// The columns of a row that count in a triangle, with or without its diagonal.
inline Columns columns_of(Keep keep, int row, bool with_diagonal) {
    constexpr unsigned lowest = 1u << 31;
    if (keep == Keep::lower) return {lowest, unsigned(row) - lowest + with_diagonal};
    if (keep == Keep::upper) return {unsigned(row) + !with_diagonal, lowest - (unsigned(row) + !with_diagonal)};
    return {unsigned(row), 1};  // the diagonal alone
}

// A single complex number in a small register, where both of its parts are worked on at once. A real one is itself.
template <class T> struct SmallRegister {
    using Reals = vec<real_of<T>, 16 / sizeof(real_of<T>)>;
    Reals reals;

    SmallRegister() = default;
    ORX_INLINE SmallRegister(const Reals& reals) : reals(reals) {}
    ORX_INLINE SmallRegister(const T& a) : reals{a.real(), a.imag()} {}
    ORX_INLINE operator T() const { return {reals[0], reals[1]}; }

    friend ORX_INLINE SmallRegister operator+(const SmallRegister& a, const SmallRegister& b) {
        return a.reals + b.reals;
    }
    friend ORX_INLINE SmallRegister operator-(const SmallRegister& a, const SmallRegister& b) {
        return a.reals - b.reals;
    }
    friend ORX_INLINE SmallRegister operator-(const SmallRegister& a) { return -a.reals; }
};
template <class T> using Single = std::conditional_t<is_complex<T>, SmallRegister<T>, T>;

template <class T> ORX_INLINE Single<T> load_single(const T* p) {
    if constexpr (sizeof(T) == 8 && is_complex<T>) {
        double both;  // one load for two floats
        std::memcpy(&both, p, sizeof both);
        return vec<float, 4>(vec<double, 2>{both});
    } else if constexpr (is_complex<T>) return load<vec<double, 2>>(reinterpret_cast<const double*>(p));
    else return *p;
}
template <class T> ORX_INLINE void store_single(T* p, const Single<T>& a) {
    if constexpr (sizeof(T) == 8 && is_complex<T>) {
        double both = vec<double, 2>(a.reals)[0];
        std::memcpy(static_cast<void*>(p), &both, sizeof both);
    } else if constexpr (is_complex<T>) store(reinterpret_cast<double*>(p), a.reals);
    else *p = a;
}

// i * a
template <class C> ORX_INLINE C quarter_turn(const C& a) {
    using Reals = decltype(a.reals);
    return swap_pairs(a.reals) * each_lane<std::remove_cv_t<Reals>>([](int i) { return i % 2 ? 1 : -1; });
}

template <class R> ORX_INLINE std::complex<R> quarter_turn(const std::complex<R>& a) { return {-a.imag(), a.real()}; }

// r * a + c for a real r; with lanes it may be a different one for each element.
ORX_INLINE float add_scaled(float r, float a, float c) { return fma(r, a, c); }
ORX_INLINE double add_scaled(double r, double a, double c) { return fma(r, a, c); }
template <class R>
ORX_INLINE std::complex<R> add_scaled(const R& r, const std::complex<R>& a, const std::complex<R>& c) {
    return {fma(r, a.real(), c.real()), fma(r, a.imag(), c.imag())};
}
template <class R, class C> ORX_INLINE C add_scaled(const R& r, const C& a, const C& c) {
    if constexpr (std::is_arithmetic_v<R>)
        return fma(broadcast<std::remove_cv_t<decltype(a.reals)>>(r), a.reals, c.reals);
    else return fma(r, a.reals, c.reals);
}

template <class T> ORX_INLINE auto real_part(const T& v) { return std::real(v); }
template <class T> ORX_INLINE auto imaginary_part(const T& v) { return std::imag(v); }
template <class T> ORX_INLINE auto real_part(const Lanes<T>& v) {
    if constexpr (is_complex<T>) return even_of_pairs(v.reals);
    else return v.reals;
}
template <class T> ORX_INLINE auto imaginary_part(const Lanes<T>& v) { return odd_of_pairs(v.reals); }

// A sum of products term(v) * x. The real and the imaginary parts of v are summed apart, each times x: loops need no
// shuffles, and the term costs nothing until the end. E is T, Single<T> or Lanes<T>.
template <class T, class E> struct ProductSum {
    E by_real{}, by_imaginary{};

    template <class V> ORX_INLINE void add(const V& v, const E& x) {
        by_real = add_scaled(real_part(v), x, by_real);
        if constexpr (is_complex<T>) by_imaginary = add_scaled(imaginary_part(v), x, by_imaginary);
    }
    ORX_INLINE void join(const ProductSum& other) {
        by_real = by_real + other.by_real;
        if constexpr (is_complex<T>) by_imaginary = by_imaginary + other.by_imaginary;
    }
    ORX_INLINE void fold(const ProductSum<T, Lanes<T>>& lanes) {
        by_real = by_real + Single<T>(sum(lanes.by_real));
        if constexpr (is_complex<T>) by_imaginary = by_imaginary + Single<T>(sum(lanes.by_imaginary));
    }
    ORX_INLINE E value(Term term) const {
        E sum = by_real;
        if constexpr (is_complex<T>) {
            bool conjugated = term == Term::conj || term == Term::minus_conj;
            sum = conjugated ? sum - quarter_turn(by_imaginary) : sum + quarter_turn(by_imaginary);
        }
        return term == Term::minus || term == Term::minus_conj ? -sum : sum;
    }
};

// The other factor of products term(v) * f, with the term folded into it: the product is v's real part times by_real
// plus its imaginary part times by_imaginary.
template <class T, class E> struct Factor {
    E by_real, by_imaginary;

    ORX_INLINE Factor(const E& f, Term term) : by_real(term == Term::minus || term == Term::minus_conj ? -f : f) {
        if constexpr (is_complex<T>) {
            E turned = quarter_turn(by_real);
            by_imaginary = term == Term::conj || term == Term::minus_conj ? -turned : turned;
        }
    }
    // sum + term(v) * f
    ORX_INLINE E add_to(const E& sum, const T& v) const {
        E more = add_scaled(real_part(v), by_real, sum);
        if constexpr (is_complex<T>) more = add_scaled(imaginary_part(v), by_imaginary, more);
        return more;
    }
};

// alpha * s + beta * y; a zero beta does not read y. A complex result is stored in one piece, as it may soon be loaded.
template <class T> ORX_INLINE void combine(const T& alpha, const T& s, const T& beta, T& y) {
    T result = mul(s, alpha);
    if (!is_zero(beta)) {
        if constexpr (is_complex<T>) result += mul(y, beta);
        else result = fma(beta, y, result);
    }
    store_single(&y, Single<T>(result));
}

// y = beta * y for count elements; a zero beta does not read them.
template <class T> void scale(int count, const T& beta, T* y) {
    if (is_zero(beta)) {
        for_lanes<T>(count, [=](int k, auto live) { Lanes<T>(typename Lanes<T>::Reals{}).store(y + k, live); });
    } else {
        Lanes<T> factor(beta);
        for_lanes<T>(count, [=](int k, auto live) { mul(Lanes<T>::load(y + k, live), factor).store(y + k, live); });
    }
}

// A dense matrix by rows: row i begins at data + i * step.
template <class T> struct Rows {
    T* data;
    int step;

    T* operator[](int i) const { return data + i * step; }
    operator Rows<const T>() const { return {data, step}; }
};

// --- lanes along the line ---

// The sum of term(v) * x[column] over the elements of the line whose column counts.
template <class T, class Kept> ORX_INLINE T dot(Line<T> a, Kept kept, Term term, const T* x) {
    constexpr int width = Lanes<T>::count;
    ProductSum<T, Single<T>> sum;
    if (a.count >= long_line) {
        ProductSum<T, Lanes<T>> lanes;
        do {
            Mask here = kept.template among<width>(a.indx);
            if (here == first_lanes(width))
                lanes.add(Lanes<T>::load(a.val, typename Lanes<T>::All()), Lanes<T>::gather(x, a.indx));
            else
                for (; here; here &= here - 1) {
                    int p = __builtin_ctz(here);
                    sum.add(a.val[p], load_single(x + a.indx[p]));
                }
            a.skip(width);
        } while (a.count >= width);
        sum.fold(lanes);
    }
    for (; a.count > 0; a.skip(1))
        if (kept.has(*a.indx)) sum.add(*a.val, load_single(x + *a.indx));
    return sum.value(term);
}

// y[column] += term(v) * f for the elements of the line whose column counts, one after the other: a column may repeat.
template <class T, class Kept> ORX_INLINE void spread(const Line<T>& a, Kept kept, Term term, const T& f, T* y) {
    Factor<T, Single<T>> factor(f, term);
    for (int p = 0; p < a.count; ++p)
        if (T* to = y + a.indx[p]; kept.has(a.indx[p])) store_single(to, factor.add_to(load_single(to), a.val[p]));
}

// Both for the off-diagonal elements of row i that count, and the sum alone for those on the diagonal.
template <class T, class Kept>
ORX_INLINE T dot_and_spread(const Line<T>& a, int i, Use use, Kept kept, const T* x, const T& f, T* y) {
    Factor<T, Single<T>> factor(f, use.mirror);
    ProductSum<T, Single<T>> even, odd;  // a single sum would have to wait for itself
    auto add = [&](int p, auto& sum) __attribute__((always_inline)) {
        int j = a.indx[p];
        if (kept.has(j)) {
            sum.add(a.val[p], load_single(x + j));
            store_single(y + j, factor.add_to(load_single(y + j), a.val[p]));
        } else if (j == i && use.on_diagonal != Term::none) sum.add(a.val[p], load_single(x + j));
    };
    int p = 0;
    for (; p + 1 < a.count; p += 2) add(p, even), add(p + 1, odd);
    if (p < a.count) add(p, even);
    even.join(odd);
    return even.value(use.direct);
}

// --- lanes along the rows of dense matrices ---

// Calls step(j, strip, live) for strips of a row of n elements: strip registers from element j on, of which live
// elements exist (Lanes<T>::All or, in the last register, a number).
template <class T, class Step> ORX_INLINE void for_strips(int n, Step step) {
    constexpr int width = Lanes<T>::count;
    constexpr std::integral_constant<int, is_complex<T> ? 1 : 2> wide;  // two sums for each fit the registers
    int j = 0;
    for (; j + wide * width <= n; j += wide * width) step(j, wide, typename Lanes<T>::All());
    if (wide > 1 && j + width <= n) {
        step(j, std::integral_constant<int, 1>(), typename Lanes<T>::All());
        j += width;
    }
    if (j < n) step(j, std::integral_constant<int, 1>(), n - j);
}

// The sum of term(v) * b[column][0..n) over the elements of the line whose column counts. It arrives in pieces:
// take(j, live, sum) gets the elements from j on. Even and odd elements are summed apart, since a sum alone would have
// to wait for itself, and so for any n: the bits of a column do not depend on its neighbours.
template <class T, class Kept, class Take>
void dot_rows(const Line<T>& a, Kept kept, Term term, Rows<const T> b, int n, Take take) {
    for_strips<T>(n, [&](int j, auto strip, auto live) {
        ProductSum<T, Lanes<T>> even[strip], odd[strip];
        auto add = [&](int p, auto& sum) __attribute__((always_inline)) {
            if (!kept.has(a.indx[p])) return;
            const T* row = b[a.indx[p]] + j;
            for (int s = 0; s < strip; ++s) sum[s].add(a.val[p], Lanes<T>::load(row + s * Lanes<T>::count, live));
        };
        int p = 0;
        for (; p + 1 < a.count; p += 2) add(p, even), add(p + 1, odd);
        if (p < a.count) add(p, even);
        for (int s = 0; s < strip; ++s) {
            even[s].join(odd[s]);
            take(j + s * Lanes<T>::count, live, even[s].value(term));
        }
    });
}

// c[column][0..n) += term(v) * (f * row[0..n)) for the elements of the line whose column counts, one after the other.
template <class T, class Kept>
void spread_rows(const Line<T>& a, Kept kept, Term term, const T& f, const T* row, Rows<T> c, int n) {
    for_lanes<T>(n, [&](int j, auto live) {
        Factor<T, Lanes<T>> factor(mul(Lanes<T>::load(row + j, live), Lanes<T>(f)), term);
        for (int p = 0; p < a.count; ++p) {
            if (!kept.has(a.indx[p])) continue;
            T* target = c[a.indx[p]] + j;
            factor.add_to(Lanes<T>::load(target, live), a.val[p]).store(target, live);
        }
    });
}

// --- products ---

// y = alpha op(A) x + beta y, line by line. The mirror effect needs y scaled before the first line: scaled().
template <class T> struct VectorProduct {
    T alpha, beta;
    const T* x;
    T* y;

    VectorProduct scaled(int first, int count) const {
        scale(count, beta, y + first);
        return {alpha, T(1), x, y};
    }
    template <class Kept> ORX_INLINE void direct(int i, const Line<T>& a, Kept kept, Term term) const {
        combine(alpha, dot(a, kept, term, x), beta, y[i]);
    }
    template <class Kept> ORX_INLINE void mirror(int i, const Line<T>& a, Kept kept, Term term) const {
        spread(a, kept, term, mul(x[i], alpha), y);
    }
    template <class Kept> ORX_INLINE void both(int i, const Line<T>& a, Kept kept, Use use) const {
        T sum = dot_and_spread(a, i, use, kept, x, mul(x[i], alpha), y);
        combine(alpha, sum, beta, y[i]);
    }
    ORX_INLINE void unit(int i) const { y[i] = madd(x[i], alpha, y[i]); }
};

// C = alpha op(A) B + beta C for n columns of dense matrices by rows, line by line.
template <class T> struct RowsProduct {
    T alpha, beta;
    Rows<const T> b;
    Rows<T> c;
    int n;

    RowsProduct scaled(int first, int count) const {
        for (int i = first; i < first + count; ++i) scale(n, beta, c[i]);
        return {alpha, T(1), b, c, n};
    }
    template <class Kept> void direct(int i, const Line<T>& a, Kept kept, Term term) const {
        T* row = c[i];
        Lanes<T> by(alpha), weight(beta);
        bool fresh = is_zero(beta);
        dot_rows(a, kept, term, b, n, [&](int j, auto live, const Lanes<T>& sum) {
            Lanes<T> product = mul(sum, by);
            if (!fresh) product = madd(Lanes<T>::load(row + j, live), weight, product);
            product.store(row + j, live);
        });
    }
    template <class Kept> void mirror(int i, const Line<T>& a, Kept kept, Term term) const {
        spread_rows(a, kept, term, alpha, b[i], c, n);
    }
    template <class Kept> void both(int i, const Line<T>& a, Kept, Use use) const {
        mirror(i, a, columns_of(use.keep, i, false), use.mirror);
        direct(i, a, columns_of(use.keep, i, use.on_diagonal != Term::none), use.direct);
    }
    void unit(int i) const {
        Lanes<T> by(alpha);
        for_lanes<T>(n, [&](int j, auto live) {
            madd(Lanes<T>::load(b[i] + j, live), by, Lanes<T>::load(c[i] + j, live)).store(c[i] + j, live);
        });
    }
};

template <bool Lower, class Product, class ForLines> void add_triangle(Use use, Product product, ForLines for_lines) {
    const int diagonal = use.on_diagonal == Term::none ? 0 : Lower ? 1 : -1;  // moves the border beyond it
    if (use.direct == Term::none)
        for_lines([=](int i, const auto& a) { product.mirror(i, a, Beside<Lower>{i + diagonal}, use.mirror); });
    else if (use.mirror == Term::none)
        for_lines([=](int i, const auto& a) { product.direct(i, a, Beside<Lower>{i + diagonal}, use.direct); });
    else for_lines([=](int i, const auto& a) { product.both(i, a, Beside<Lower>{i}, use); });
}

// What stored elements do to a product, a diagonal of ones excepted. for_lines calls its argument with the row number
// of every line and the line; which effects they have is decided once, before the loop.
template <class Product, class ForLines> void add_lines(Use use, Product product, ForLines for_lines) {
    if (use.keep == Keep::lower) return add_triangle<true>(use, product, for_lines);
    if (use.keep == Keep::upper) return add_triangle<false>(use, product, for_lines);
    if (use.keep == Keep::diagonal) {
        if (use.on_diagonal == Term::none) return;
        for_lines([=](int i, const auto& a) { product.mirror(i, a, columns_of(use.keep, i, true), use.on_diagonal); });
    } else if (use.direct == Term::none)
        for_lines([=](int i, const auto& a) { product.mirror(i, a, All(), use.mirror); });
    else for_lines([=](int i, const auto& a) { product.direct(i, a, All(), use.direct); });
}

// --- dense matrices by columns ---

// Columns `first` and on, counted from 1, of a matrix that lies by rows in kernels of base 0 and by columns in the
// others.
template <class T> Matrix<T> columns_from(int first, T* c, int ldc, int base) {
    return base ? Matrix<T>{c + (first - 1) * ldc, 1, ldc} : Matrix<T>{c + first - 1, ldc, 1};
}

// A few columns of a matrix turned into rows: as many as a register has elements, the missing ones zero.
template <class T> class Panel {
  public:
    static constexpr int width = Lanes<T>::count;

    explicit Panel(int rows) : rows_(rows), block_(int64_t(rows) * width) {}
    explicit operator bool() const { return bool(block_); }
    Rows<T> rows() const { return {block_.data(), width}; }

    void take(Matrix<const T> columns, int count) const {
        for_lanes<T>(rows_, [&](int i, auto live) {
            Reals square[width];
            for (int j = 0; j < width; ++j)
                square[j] = j < count ? Lanes<T>::load(&columns(i, j), live).reals : Reals{};
            transpose<Lanes<T>::parts>(square);
            for (int k = 0; k < live; ++k) Lanes<T>(square[k]).store(rows()[i + k], whole);
        });
    }
    void give_back(Matrix<T> columns, int count) const {
        for_lanes<T>(rows_, [&](int i, auto live) {
            Reals square[width];
            for (int k = 0; k < width; ++k) square[k] = k < live ? Lanes<T>::load(rows()[i + k], whole).reals : Reals{};
            transpose<Lanes<T>::parts>(square);
            for (int j = 0; j < count; ++j) Lanes<T>(square[j]).store(&columns(i, j), live);
        });
    }

  private:
    using Reals = typename Lanes<T>::Reals;
    static constexpr typename Lanes<T>::All whole{};

    int rows_;
    Block<T> block_;
};

// Calls product(b, c, n) with rows until all n columns have been served. Matrices by rows go through as they are; of
// those by columns a panel is turned into rows and back. Without memory for that, and for columns that lie on each
// other, it is one column at a time, which is a matrix of rows of one element. A column's result is the same each way.
template <class T, class Product>
void by_rows(Matrix<const T> b, int b_rows, Matrix<T> c, int c_rows, int n, Product product, bool reads_c = true) {
    if (b.right == 1 && c.right == 1) return product(Rows<const T>{b.data, b.down}, Rows<T>{c.data, c.down}, n);
    bool worthwhile = n > 1 && c.right != 0;
    Panel<T> operand(worthwhile ? b_rows : 0), result(worthwhile ? c_rows : 0);
    int width = worthwhile && operand && result ? Panel<T>::width : 1;
    for (int j = 0; j < n; j += width) {
        if (width == 1) {
            product(Rows<const T>{&b(0, j), b.down}, Rows<T>{&c(0, j), c.down}, 1);
            continue;
        }
        int count = n - j < width ? n - j : width;
        operand.take(b.block(0, j), count);
        if (reads_c) result.take(c.block(0, j), count);
        product(Rows<const T>(operand.rows()), result.rows(), width);
        result.give_back(c.block(0, j), count);
    }
}

}  // namespace orx::spblas
