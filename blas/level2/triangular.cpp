// Products and solves with a triangle in place, dense, banded or packed:
//   trmv, tbmv, tpmv  x = op(A) x
//   trsv, tbsv, tpsv  x = the solution of op(A) x = b, which x holds before
// where op(A) is A, its transpose or its conjugate transpose. Panels of columns are taken in the order in which nothing
// is overwritten that a later panel still needs.
#include "blas/level2/product.hpp"
#include "frame/export.hpp"

namespace orx {
namespace {

// The letters of a call, reduced to what the kernels ask for. Only the tested letter selects its
// case: whatever is not U counts as lower, and whatever is not N on the diagonal counts as unit,
// so that the diagonal of A is then never read.
struct Options {
    bool upper, unit;
    Op op;

    template <class T> static Options decode(const char* uplo, const char* trans, const char* diag) {
        return {option_is(uplo, 'U'), !option_is(diag, 'N'), decode_op<T>(trans)};
    }
};

// The square of op(A) where a panel crosses the diagonal.
template <bool plain, class Storage, int P> struct Square {
    // Both references must outlive the Square, which is therefore built anew within each panel.
    // Here i and k count from the diagonal element j, not from the start of the matrix.
    const Storage& a;
    const Panel<const typename Storage::Element, P, Storage::even>& panel;
    int j;
    bool conjugated;

    ORX_INLINE auto operator()(int i, int k) const {
        // The columns of a panel are indexed by the row in the whole matrix. For j = 8, element
        // (1, 3) of op(A) is A(9, 11), or column[3][9], when plain; transposed it is A(11, 9), or
        // column[1][11].
        auto element = plain ? panel.column[k][j + i] : panel.column[i][j + k];
        return conjugated ? conj(element) : element;
    }
    // A narrow band may end inside the square. With one diagonal above the main one, A(j, j + 1)
    // is stored but A(j, j + 2) is not, and its place must not be read as an element. Callers ask
    // here before they read off the diagonal.
    ORX_INLINE bool has(int i, int k) const { return plain ? a.stores(j + i, j + k) : a.stores(j + k, j + i); }
};

// Complex quotients go through the next wider type, whose range holds every square.
template <class T> ORX_INLINE T divide(const T& s, const T& d) {
    if constexpr (is_complex<T>) {
        using Wide = std::conditional_t<sizeof(T) == 8, double, long double>;
        // Multiplies above and below by the conjugate of d. For (1 + 2i) / (3 + 4i), square is 25
        // and the quotient is 11/25 + 2/25 i.
        Wide re = d.real(), im = d.imag(), square = re * re + im * im;
        return {real_of<T>((re * s.real() + im * s.imag()) / square),
                real_of<T>((re * s.imag() - im * s.real()) / square)};
    } else return s / d;
}

// Works panel by panel in place. A plain matrix scatters: the old x of the panel times its columns
// is added to elements whose own squares are done. A transposed one gathers: each column is a row
// of op(A), and its dot product reads elements of x that no panel has replaced yet.
template <bool upper, bool plain, class Storage, class X>
ORX_INLINE void multiply(const Storage& a, int n, bool conjugated, bool unit, X x) {
    using T = typename Storage::Element;
    // Two cases give an upper op(A): upper and plain, or lower and transposed. An upper op(A)
    // needs the elements of x behind the current one, so its panels run from the front; a lower
    // one needs those before it and runs from the back.
    constexpr bool to_the_right = upper == plain;  // of the diagonal lies the triangle of op(A)
    for_panels<panel_width<T, X>, to_the_right>(0, n, [&](int j, auto width) ORX_INLINE_LAMBDA {
        auto panel = columns<width>(a, j);
        Square<plain, Storage, width> square{a, panel, j, conjugated};
        T t[width], s[width] = {};
        // The copy is needed because x[j + i] is replaced row by row below, while later rows of
        // the square still multiply the old values.
        for (int k = 0; k < width; ++k) t[k] = x[j + k];
        if constexpr (plain) add_columns(panel.outside_square(j, upper), t, x);
        else dot_columns(panel.outside_square(j, upper), conjugated, x, s);
        // For the upper matrix with rows (1, 2) and (0, 3) and x = (5, 6), s[0] is 1 * 5 + 2 * 6 =
        // 17 and s[1] is 3 * 6 = 18. The result is assigned, not added, since the old element is
        // already counted through t.
        for (int i = 0; i < width; ++i) {
            s[i] += unit ? t[i] : mul(square(i, i), t[i]);
            // The diagonal is left out, as the line above has dealt with it. In a square of width
            // 4, row 1 takes k = 2 and 3 if the triangle lies to the right, otherwise only k = 0.
            for (int k = to_the_right ? i + 1 : 0; k < (to_the_right ? width : i); ++k)
                if (square.has(i, k)) s[i] = madd(square(i, k), t[k], s[i]);
            x[j + i] = s[i];
        }
    });
}

// Substitution by panels, in the direction opposite to that of the product. A transposed matrix
// first gathers in s what the solved elements contribute to this panel; a plain one subtracts each
// solved panel from all rows still open, so s stays zero there.
template <bool upper, bool plain, class Storage, class X>
ORX_INLINE void solve(const Storage& a, int n, bool conjugated, bool unit, X x) {
    using T = typename Storage::Element;
    // True when op(A) is lower: its first row has one unknown, so solving starts at the top. An
    // upper op(A) starts with the last row.
    constexpr bool downwards = upper != plain;
    for_panels<panel_width<T, X>, downwards>(0, n, [&](int j, auto width) ORX_INLINE_LAMBDA {
        auto panel = columns<width>(a, j);
        Square<plain, Storage, width> square{a, panel, j, conjugated};
        T t[width], s[width] = {};
        if constexpr (!plain) dot_columns(panel.outside_square(j, upper), conjugated, x, s);
        // Maps the order of solving to rows, so that one loop serves both directions. Upwards with
        // width 4, steps 0 to 3 are rows 3, 2, 1, 0.
        auto row = [width](int step) { return downwards ? step : width - 1 - step; };
        for (int step = 0; step < width; ++step) {
            int i = row(step);
            t[i] = x[j + i] - s[i];
            // Only rows solved in earlier steps have a valid t[k]. For the lower matrix with rows
            // (2, 0) and (1, 4) and b = (6, 11), t[0] = 6 / 2 = 3, then t[1] = (11 - 1 * 3) / 4 =
            // 2.
            for (int earlier = 0; earlier < step; ++earlier) {
                int k = row(earlier);
                if (square.has(i, k)) t[i] = madd(-square(i, k), t[k], t[i]);
            }
            if (!unit) t[i] = divide(t[i], square(i, i));
        }
        for (int k = 0; k < width; ++k) {
            x[j + k] = t[k];
            // add_columns can only add, so the solution is negated after it has been stored in x.
            t[k] = -t[k];
        }
        if constexpr (plain) add_columns(panel.outside_square(j, upper), t, x);
    });
}

// Calls f(upper, plain) with both known at compile time.
template <class F> ORX_INLINE void for_case(const Options& options, F f) {
    std::true_type yes;
    std::false_type no;
    bool plain = options.op == Op::plain;
    if (options.upper) plain ? f(yes, yes) : f(yes, no);
    else plain ? f(no, yes) : f(no, no);
}

// Connects the exported functions with the kernel above. The type of x that with_elements passes
// on takes part in choosing the panel width. The Contiguous temporary lives until the whole call
// has ended, and an n of zero or less touches nothing.
template <class Storage, class T>
ORX_INLINE void multiply(const Options& options, int n, const Storage& a, Vector<T> x, const char* routine) {
    auto product = [&](auto x) {
        for_case(options, [&](auto upper, auto plain) {
            multiply<upper, plain>(a, n, options.op == Op::conjugated, options.unit, x);
        });
    };
    if (n > 0) with_elements(product, Contiguous<T>(x, n, routine));
}

template <class Storage, class T>
ORX_INLINE void solve(const Options& options, int n, const Storage& a, Vector<T> x, const char* routine) {
    auto solution = [&](auto x) {
        for_case(options, [&](auto upper, auto plain) {
            solve<upper, plain>(a, n, options.op == Op::conjugated, options.unit, x);
        });
    };
    if (n > 0) with_elements(solution, Contiguous<T>(x, n, routine));
}

// One thread's share of a product: m elements of x. They meet n columns of op(A), of which the triangle takes m and the
// others form a rectangle beside it; w holds what x was before, as far as these columns reach.
template <class T> void multiply_slice(const Options& options, int n, const T* a, int lda, Vector<T> x, int m,
                                       const T* w, const char* routine) {
    if (n <= 0 || m <= 0) return;
    // The triangle comes first among the n columns when op(A) is upper. With n = 10 and m = 4 it
    // then takes columns 0 to 3 and the rectangle 4 to 9; for a lower op(A) the rectangle takes 0
    // to 5 and the triangle 6 to 9.
    bool plain = options.op == Op::plain, triangle_first = options.upper == plain;
    // One column further in op(A) is one column of A when plain, but one row of A when transposed.
    int step = plain ? lda : 1, outside = n - m;
    Dense<const T> triangle{triangle_first ? a : a + outside * step, m, lda};
    Dense<const T> rectangle{triangle_first ? a + m * step : a, plain ? m : outside, lda};
    const T* beside = triangle_first ? w + m : w;
    // This must come first: it replaces x by the product with the triangle, and the rectangle's
    // share is then added. The rectangle reads w, because the elements of x beside this slice may
    // already hold results.
    multiply(options, m, triangle, x, routine);
    if (plain)
        with_elements(
            [&](auto x) {
                add_product(rectangle, outside, T(1), Vector<const T>{beside, 1}, x);
            },
            Contiguous<T>(x, m, routine));
    else add_transposed_product(rectangle, m, options.op == Op::conjugated, T(1), beside, x);
}

}  // namespace

// The arguments arrive as pointers and are read here. The name given as operation resolves to the
// overload that takes Options, and the routine's name is handed down to Contiguous.
#define DENSE(operation, name, routine, type)                                                                   \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const char* trans, const char* diag, const int* n, \
                                           const type* a, const int* lda, type* x, const int* incx) {           \
        operation(Options::decode<type>(uplo, trans, diag), *n, Dense<const type>{a, *n, *lda},                 \
                  blas_vector(x, *n, *incx), routine);                                                          \
    }
// The band and packed functions further down differ from these only in the storage they build. A
// band has its k diagonals on the side that uplo names and none on the other: an upper one with k
// = 2 passes 0 and 2.
DENSE(multiply, xstrmv, "STRMV", float)
DENSE(multiply, xdtrmv, "DTRMV", double)
DENSE(multiply, xctrmv, "CTRMV", std::complex<float>)
DENSE(multiply, xztrmv, "ZTRMV", std::complex<double>)
DENSE(solve, xstrsv, "STRSV", float)
DENSE(solve, xdtrsv, "DTRSV", double)
DENSE(solve, xctrsv, "CTRSV", std::complex<float>)
DENSE(solve, xztrsv, "ZTRSV", std::complex<double>)

#define BAND(operation, name, routine, type)                                                                        \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const char* trans, const char* diag, const int* n,     \
                                           const int* k, const type* a, const int* lda, type* x, const int* incx) { \
        auto options = Options::decode<type>(uplo, trans, diag);                                                    \
        Band<const type> band{a, *n, *lda, options.upper ? 0 : *k, options.upper ? *k : 0};                         \
        operation(options, *n, band, blas_vector(x, *n, *incx), routine);                                           \
    }
BAND(multiply, stbmv, "STBMV", float)
BAND(multiply, dtbmv, "DTBMV", double)
BAND(multiply, ctbmv, "CTBMV", std::complex<float>)
BAND(multiply, ztbmv, "ZTBMV", std::complex<double>)
BAND(solve, stbsv, "STBSV", float)
BAND(solve, dtbsv, "DTBSV", double)
BAND(solve, ctbsv, "CTBSV", std::complex<float>)
BAND(solve, ztbsv, "ZTBSV", std::complex<double>)

#define PACKED(operation, name, routine, type)                                                                  \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const char* trans, const char* diag, const int* n, \
                                           const type* ap, type* x, const int* incx) {                          \
        auto options = Options::decode<type>(uplo, trans, diag);                                                \
        operation(options, *n, Packed<const type>{ap, *n, options.upper}, blas_vector(x, *n, *incx), routine);  \
    }
PACKED(multiply, stpmv, "STPMV", float)
PACKED(multiply, dtpmv, "DTPMV", double)
PACKED(multiply, ctpmv, "CTPMV", std::complex<float>)
PACKED(multiply, ztpmv, "ZTPMV", std::complex<double>)
PACKED(solve, stpsv, "STPSV", float)
PACKED(solve, dtpsv, "DTPSV", double)
PACKED(solve, ctpsv, "CTPSV", std::complex<float>)
PACKED(solve, ztpsv, "ZTPSV", std::complex<double>)

#define SLICE(name, routine, type)                                                                                \
    ORX_EXPORT void orx_blas_avx512_##name(const char* uplo, const char* trans, const char* diag, const int* n,   \
                                           const type* a, const int* lda, type* x, const int* incx, const int* m, \
                                           const type* w) {                                                       \
        multiply_slice(Options::decode<type>(uplo, trans, diag), *n, a, *lda, blas_vector(x, *m, *incx), *m, w,   \
                       routine);                                                                                  \
    }
SLICE(xstrmv_in_thread, "STRMV", float)
SLICE(xdtrmv_in_thread, "DTRMV", double)
SLICE(xctrmv_in_thread, "CTRMV", std::complex<float>)
SLICE(xztrmv_in_thread, "ZTRMV", std::complex<double>)

}  // namespace orx
