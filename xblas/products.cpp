// Matrix-vector products whose sums run in a precision that the caller chooses:
//   gemv, gbmv, symv, hemv       y = alpha A x + beta y, A general, banded, symmetric, Hermitian
//   gemv2, gbmv2, symv2, hemv2   the same for a vector that is given as a sum of two, x + tail
// Every element of y is one sum along a row of A, in the order of the columns. It is rounded when it is complete.
#include <cstring>
#include <initializer_list>

#include "frame/core.hpp"
#include "frame/export.hpp"
#include "frame/view.hpp"
#include "xblas/number.hpp"

namespace orx {
namespace {

enum Code {
    blas_no_trans = 111,
    blas_trans,
    blas_conj_trans,
    blas_upper = 121,
    blas_lower,
    blas_prec_single = 211,
    blas_prec_double,
    blas_prec_indigenous,  // of the data itself: double, and for single data double too
    blas_prec_extra,       // double-double
};

enum class Form { general, banded, symmetric };

// What all products are called with. The tail counts in the two-vector forms only.
template <class T> struct Operands {
    const char* routine;
    T alpha;
    const T *x, *tail;
    int incx;
    T beta;
    T* y;
    int incy, prec;
    bool two;
};

// Elements are converted to reals W, or to complex numbers of them. When W is a vector, its lanes are as many rows.
template <class W> inline constexpr int rows_in = [] {
    if constexpr (std::is_floating_point_v<W>) return 1;
    else return width<W>;
}();

template <class W, class T> ORX_INLINE auto widened(const T& a) {
    auto real = [](auto part) {
        if constexpr (rows_in<W> == 1) return W(part);
        else return broadcast<W>(lane<W>(part));
    };
    if constexpr (is_complex<T>) return Complex<W>{real(a.real()), real(a.imag())};
    else return real(a);
}

// Element a(0, j) and those of the rows below it.
template <class W, class T> ORX_INLINE auto widened_rows(Matrix<const T> a, int j) {
    if constexpr (rows_in<W> == 1) return widened<W>(a(0, j));
    else if constexpr (is_complex<T>)
        return Complex<W>{each_lane<W>([&](int i) { return lane<W>(a(i, j).real()); }),
                          each_lane<W>([&](int i) { return lane<W>(a(i, j).imag()); })};
    else if (a.down == 1) return __builtin_convertvector(load<vec<T, width<W>>>(&a(0, j)), W);
    else return each_lane<W>([&](int i) { return lane<W>(a(i, j)); });
}

// The number of one row, rounded to the type of the data.
template <class T, class N> ORX_INLINE T rounded(const N& a, [[maybe_unused]] int row) {
    if constexpr (is_complex<T>) return {rounded<real_of<T>>(a.re, row), rounded<real_of<T>>(a.im, row)};
    else if constexpr (is_dd<N>) return rounded<T>(a.hi, row);
    else if constexpr (rows_in<N> == 1) return T(a);
    else return T(a[row]);
}

// Adds the first count elements of a row of a, each times its element of x.
template <class W, class N, class T>
ORX_INLINE void add_row(N& sum, Matrix<const T> a, bool conjugated, Vector<const T> x, int count) {
    for (int j = 0; j < count; ++j) {
        auto element = widened_rows<W>(a, j);
        if constexpr (is_complex<T>) element.im = conjugated ? -element.im : element.im;
        sum = add_product(sum, element, widened<W>(x[j]));
    }
}

// op(A) of a matrix that has elements only from `below` places left of the diagonal to `above` right of it.
template <class T> struct General {
    Matrix<const T> a;
    bool conjugated;
    int columns, below, above;

    template <class W, class N> ORX_INLINE N row_times(int i, Vector<const T> x) const {
        int first = std::max(0, i - below), last = above < columns - i ? i + above + 1 : columns;
        N sum = {};
        add_row<W>(sum, a.block(i, first), conjugated, x.from(first), last - first);
        return sum;
    }
};

// A symmetric or Hermitian matrix. Element (i, j) with i <= j lies at upper(i, j).
template <class T> struct Symmetric {
    Matrix<const T> upper;
    bool hermitian, was_lower;
    int columns;

    template <class W, class N> ORX_INLINE N row_times(int i, Vector<const T> x) const {
        N sum = {};
        if constexpr (rows_in<W> == 1) add_columns<W>(sum, i, 0, columns, x);
        else {  // where these rows cross the diagonal, each goes by itself
            constexpr int rows = rows_in<W>;
            add_left<W>(sum, i, 0, i, x);
            decltype(number_in(sum, 0)) single[rows];
            for (int row = 0; row < rows; ++row) {
                single[row] = number_in(sum, row);
                add_columns<lane<W>>(single[row], i + row, i, i + rows, x);
            }
            sum = numbers_from<N>([&](int row) { return single[row]; });
            add_right<W>(sum, i, i + rows, columns, x);
        }
        return sum;
    }

  private:
    // Columns up to `to`, all of them left or all of them right of the diagonal.
    template <class W, class N> ORX_INLINE void add_left(N& sum, int i, int from, int to, Vector<const T> x) const {
        add_row<W>(sum, upper.transposed().block(i, from), hermitian && !was_lower, x.from(from), to - from);
    }
    template <class W, class N> ORX_INLINE void add_right(N& sum, int i, int from, int to, Vector<const T> x) const {
        add_row<W>(sum, upper.block(i, from), hermitian && was_lower, x.from(from), to - from);
    }

    template <class W, class N> ORX_INLINE void add_columns(N& sum, int i, int from, int to, Vector<const T> x) const {
        add_left<W>(sum, i, from, i, x);
        if constexpr (is_complex<T>)
            if (hermitian) {  // the diagonal is real, whatever stands beside it
                W diagonal = upper(i, i).real();
                auto element = widened<W>(x[i]);
                sum = {add_product(sum.re, diagonal, element.re), add_product(sum.im, diagonal, element.im)};
                return add_right<W>(sum, i, i + 1, to, x);
            }
        add_right<W>(sum, i, i, to, x);
    }
};

// What becomes of y when the sums of a row with x and with the tail are known. The forms differ in their roundings.
template <Form form, class W, class N, class T>
ORX_INLINE N finished(const N& sum, const N& tail, const Operands<T>& o, Vector<T> y) {
    auto alpha = widened<W>(o.alpha), beta = widened<W>(o.beta);
    auto old = [&] { return widened_rows<W>(Matrix<const T>{y.data, y.step, 0}, 0); };
    if (o.two && form != Form::symmetric) {
        N all = is_one(o.alpha) ? sum + tail : add_product(product<N>(tail, alpha), sum, alpha);
        if (is_zero(o.beta)) return all;
        return form == Form::banded ? add_product(all, beta, old()) : add_product(all, old(), beta);
    }
    N all = o.two ? sum + tail : sum;
    if (is_zero(o.beta)) return is_one(o.alpha) ? all : product<N>(all, alpha);
    if (form == Form::symmetric && !o.two && is_one(o.alpha)) return add_product(all, old(), beta);
    return add_product(form == Form::banded ? product<N>(beta, old()) : product<N>(old(), beta), all, alpha);
}

// Rows from i on, as many at a time as W has lanes. Returns the first one left over.
template <Form form, class W, class N, class T, class Matrix>
int multiply_rows(int i, int rows, const Matrix& a, const Operands<T>& o) {
    auto x = blas_vector(o.x, a.columns, o.incx), tail = blas_vector(o.tail, a.columns, o.incx);
    auto y = blas_vector(o.y, rows, o.incy);
    for (; i <= rows - rows_in<W>; i += rows_in<W>) {
        N sum = a.template row_times<W, N>(i, x), rest = o.two ? a.template row_times<W, N>(i, tail) : N{};
        N result = finished<form, W>(sum, rest, o, y.from(i));
        for (int row = 0; row < rows_in<W>; ++row) y[i + row] = rounded<T>(result, row);
    }
    return i;
}

template <class T, class R> using Number = std::conditional_t<is_complex<T>, Complex<R>, R>;

template <Form form, class W, bool extra, class T, class Matrix>
void multiply_in(int rows, const Matrix& a, const Operands<T>& o) {
    using V = vec<W>;
    using One = Number<T, std::conditional_t<extra, dd<W>, W>>;
    using Many = Number<T, std::conditional_t<extra, dd<V>, V>>;
    if (is_zero(o.alpha) && (form == Form::general || (form == Form::symmetric && !o.two))) {
        auto y = blas_vector(o.y, rows, o.incy);
        for (int i = 0; i < rows; ++i)
            y[i] = is_zero(o.beta) ? T(0) : rounded<T>(product<One>(widened<W>(y[i]), widened<W>(o.beta)), 0);
        return;
    }
    int i = 0;
    if constexpr (form != Form::banded) i = multiply_rows<form, V, Many>(i, rows, a, o);
    multiply_rows<form, W, One>(i, rows, a, o);
}

template <Form form, class T, class Matrix> void multiply(int rows, const Matrix& a, const Operands<T>& o) {
    if (o.prec == blas_prec_extra) multiply_in<form, double, true>(rows, a, o);
    else if (o.prec == blas_prec_single) multiply_in<form, real_of<T>, false>(rows, a, o);
    else multiply_in<form, double, false>(rows, a, o);
}

template <class T> bool knows_precision(const Operands<T>& o) {
    return o.prec >= blas_prec_single && o.prec <= blas_prec_extra;
}

// Reports the first wrong argument. Arguments are counted as in the interface for C, which has the storage order first.
struct Check {
    bool wrong;
    int position;
};
bool refuses(const char* routine, std::initializer_list<Check> checks) {
    for (auto [wrong, position] : checks)
        if (wrong) {
            orx_serv_xerbla(routine, &position, int(std::strlen(routine)));
            return true;
        }
    return false;
}

template <class T> void gemv(int trans, int m, int n, const T* a, int lda, const Operands<T>& o) {
    if (!knows_precision(o)) return;
    if (refuses(o.routine,
                {{m < 0, 3}, {n <= 0, 4}, {o.incx == 0, 9 + o.two}, {o.incy == 0, 12 + o.two}, {lda < m, 7}}))
        return;
    Matrix<const T> whole = {a, 1, lda};
    if (trans == blas_no_trans) multiply<Form::general>(m, General<T>{whole, false, n, m, n}, o);
    else multiply<Form::general>(n, General<T>{whole.transposed(), trans == blas_conj_trans, m, n, m}, o);
}

template <class T> void gbmv(int trans, int m, int n, int kl, int ku, const T* a, int lda, const Operands<T>& o) {
    if (!knows_precision(o)) return;
    if (refuses(o.routine, {{trans < blas_no_trans || trans > blas_conj_trans, 2},
                            {m < 0, 3},
                            {n < 0, 4},
                            {kl < 0 || kl >= m, 5},
                            {ku < 0 || ku >= n, 6},
                            {lda <= int64_t(kl) + ku, 9},
                            {o.incx == 0, 11 + o.two},
                            {o.incy == 0, 14 + o.two}}))
        return;
    if (is_zero(o.alpha) && is_one(o.beta)) return;
    Matrix<const T> band = {a + ku, 1, lda - 1};  // a column down is one to the right and one up
    if (trans == blas_no_trans) multiply<Form::banded>(m, General<T>{band, false, n, kl, ku}, o);
    else multiply<Form::banded>(n, General<T>{band.transposed(), trans == blas_conj_trans, m, ku, kl}, o);
}

template <class T> void symmetric(bool hermitian, int uplo, int n, const T* a, int lda, const Operands<T>& o) {
    bool strict = hermitian && !o.two;  // this one form checks its options
    if (!knows_precision(o)) {
        refuses(o.routine, {{strict, 12}});
        return;
    }
    if (n <= 0 || (is_zero(o.alpha) && is_one(o.beta))) return;
    if (refuses(o.routine, {{strict && uplo != blas_upper && uplo != blas_lower, 2},
                            {lda < n, 6},
                            {o.incx == 0, 8 + o.two},
                            {o.incy == 0, 11 + o.two}}))
        return;
    Matrix<const T> whole = {a, 1, lda};
    bool upper = uplo == blas_upper;
    multiply<Form::symmetric>(n, Symmetric<T>{upper ? whole : whole.transposed(), hermitian, !upper, n}, o);
}

template <class T> void symv(int uplo, int n, const T* a, int lda, const Operands<T>& o) {
    symmetric(false, uplo, n, a, lda, o);
}
template <class T> void hemv(int uplo, int n, const T* a, int lda, const Operands<T>& o) {
    symmetric(true, uplo, n, a, lda, o);
}

}  // namespace

// Both forms of a product. The shape is what precedes alpha in its argument list, the values what they hold.
#define EXPORT(p, T, product, routine, shape, values)                                                                \
    ORX_EXPORT void orx_xblas_avx512_blas_##p##product##_x(shape, const T* alpha, const T* a, const int* lda,        \
                                                           const T* x, const int* incx, const T* beta, T* y,         \
                                                           const int* incy, const int* prec) {                       \
        product<T>(values, a, *lda, {routine, *alpha, x, x, *incx, *beta, y, *incy, *prec, false});                  \
    }                                                                                                                \
    ORX_EXPORT void orx_xblas_avx512_blas_##p##product##2_x(shape, const T* alpha, const T* a, const int* lda,       \
                                                            const T* head_x, const T* tail_x, const int* incx,       \
                                                            const T* beta, T* y, const int* incy, const int* prec) { \
        product<T>(values, a, *lda,                                                                                  \
                   {"BLAS_" #p #product "2_x", *alpha, head_x, tail_x, *incx, *beta, y, *incy, *prec, true});        \
    }

#define GENERAL_SHAPE const int *trans, const int *m, const int *n
#define GENERAL_VALUES *trans, *m, *n
#define BANDED_SHAPE const int *trans, const int *m, const int *n, const int *kl, const int *ku
#define BANDED_VALUES *trans, *m, *n, *kl, *ku
#define SYMMETRIC_SHAPE const int *uplo, const int *n
#define SYMMETRIC_VALUES *uplo, *n

#define ANY(p, T)                                                          \
    EXPORT(p, T, gemv, "BLAS_" #p "gemv_x", GENERAL_SHAPE, GENERAL_VALUES) \
    EXPORT(p, T, gbmv, "BLAS_" #p "gbmv_x", BANDED_SHAPE, BANDED_VALUES)   \
    EXPORT(p, T, symv, "BLAS_" #p "symv_x", SYMMETRIC_SHAPE, SYMMETRIC_VALUES)
#define COMPLEX(p, T) EXPORT(p, T, hemv, "BLAS_" #p "hemv", SYMMETRIC_SHAPE, SYMMETRIC_VALUES)
FOR_EACH_TYPE(ANY)
FOR_EACH_COMPLEX(COMPLEX)

}  // namespace orx
