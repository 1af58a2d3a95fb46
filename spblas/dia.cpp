// Products and solves with matrices stored by diagonals:
//   mv      y += alpha op(A) x
//   mm      C += alpha op(A) B     for columns first to last
//   sv, sm  op(T) x = b            in place, for a vector or for columns
// A stored diagonal at distance d holds the elements (i, i + d), each in the place of its row i. Along it nothing needs
// to be looked up, so whole registers of rows are taken.
#include <algorithm>
#include <cstdlib>

#include "spblas/solve.hpp"

namespace orx::spblas {
namespace {

template <class T> struct Dia {
    const T* val;
    int lval;
    const int* idiag;
    int ndiag;
};

// One effect of a diagonal: row i of the result gains term(val[i]) * x[i + shift], for i from first up to end.
template <class T> struct Band {
    const T* val;
    int shift, first, end;
    Term term;
};

// The direct effect of a diagonal of a matrix of so many rows and columns, and the one it has transposed.
template <class T> Band<T> direct(const T* val, int distance, int rows, int columns, Term term) {
    return {val, distance, std::max(0, -distance), std::min(rows, columns - distance), term};
}
template <class T> Band<T> mirrored(const T* val, int distance, int rows, int columns, Term term) {
    return {val - distance, -distance, std::max(0, distance), std::min(columns, rows + distance), term};
}

// Calls take(band) for all effects of the diagonals that count, those with the same term one after the other.
// op(A) has m rows and k columns.
template <class T, class Take> void for_bands(Use use, const Dia<T>& a, int m, int k, Take take) {
    const bool transposed = use.direct == Term::none && use.keep != Keep::diagonal;
    const int rows = transposed ? k : m, columns = transposed ? m : k;
    auto each = [&](auto counts, auto effect, Term term) {
        for (int l = 0; l < a.ndiag && term != Term::none; ++l) {
            const int d = a.idiag[l];
            if (-rows < d && d < columns && counts(d)) take(effect(a.val + l * a.lval, d, rows, columns, term));
        }
    };
    auto off_diagonal = [=](int d) {
        return d != 0 &&
               (use.keep == Keep::all || (use.keep == Keep::lower && d < 0) || (use.keep == Keep::upper && d > 0));
    };
    each(off_diagonal, direct<T>, use.direct);
    each([](int d) { return d == 0; }, direct<T>, use.on_diagonal);
    each(off_diagonal, mirrored<T>, use.mirror);
}

// Bands that work together, as many as are worth it.
template <class T> struct Bands {
    static constexpr int most = 32;
    Band<T> all[most];
    int count = 0;

    const Band<T>* begin() const { return all; }
    const Band<T>* end() const { return all + count; }
    void add(const Band<T>& band) { all[count++] = band; }
};

// Rows first to end of y += alpha (sum of Count bands) x. With two of them y is loaded and stored half as often; more
// would need more pointers than there are registers.
template <int Count, class T> void add_run(const Band<T>* band, int first, int end, const T& alpha, const T* x, T* y) {
    if (first >= end) return;
    const Lanes<T> by(alpha);
    const Term term = band->term;
    const T *v = band[0].val, *u = x + band[0].shift, *v2 = band[Count - 1].val, *u2 = x + band[Count - 1].shift;
    for_lanes<T>(end - first, [=](int j, auto live) {
        const int i = first + j;
        ProductSum<T, Lanes<T>> sum;
        sum.add(Lanes<T>::load(v + i, live), Lanes<T>::load(u + i, live));
        if constexpr (Count == 2) sum.add(Lanes<T>::load(v2 + i, live), Lanes<T>::load(u2 + i, live));
        madd(sum.value(term), by, Lanes<T>::load(y + i, live)).store(y + i, live);
    });
}

// Two bands of one term take the rows that both have together, the others by themselves.
template <class T> void add_pair(const Band<T>* two, int first, int end, const T& alpha, const T* x, T* y) {
    const int from = std::min(end, std::max({first, two[0].first, two[1].first}));
    const int to = std::max(from, std::min({end, two[0].end, two[1].end}));
    add_run<2>(two, from, to, alpha, x, y);
    for (const Band<T>* band = two; band < two + 2; ++band) {
        add_run<1>(band, std::max(first, band->first), std::min(from, band->end), alpha, x, y);
        add_run<1>(band, std::max(to, band->first), std::min(end, band->end), alpha, x, y);
    }
}

// Rows first to end of C += alpha A B for n columns.
template <class T> void add_bands(const Bands<T>& bands, int first, int end, const T& alpha, const Matrix<const T>& b,
                                  const Matrix<T>& c, int n) {
    constexpr int some = 1024;  // rows that stay in the cache until all bands have seen them
    for (int next; first < end; first = next) {
        next = std::min(end, first + some);
        for (int j = 0; j < n; ++j) {
            const T* x = &b(0, j);
            T* y = &c(0, j);
            const Band<T>*band = bands.begin(), *last = bands.end() - 1;
            for (; band < last; band += 1 + (band[0].term == band[1].term))
                if (band[0].term == band[1].term) add_pair(band, first, next, alpha, x, y);
                else add_run<1>(band, std::max(first, band->first), std::min(next, band->end), alpha, x, y);
            if (band == last) add_run<1>(band, std::max(first, band->first), std::min(next, band->end), alpha, x, y);
        }
    }
}

template <class T> void multiply(Use use, const Dia<T>& a, int m, int k, const T& alpha, const Matrix<const T>& b,
                                 const Matrix<T>& c, int n) {
    if (m <= 0 || k <= 0) return;
    Bands<T> bands;
    auto add = [&] { add_bands(bands, 0, m, alpha, b, c, n); };
    for_bands(use, a, m, k, [&](const Band<T>& band) {
        if (bands.count == bands.most) add(), bands.count = 0;
        bands.add(band);
    });
    add();
    if (use.unit)
        for (int j = 0; j < n; ++j) RowsProduct<T>{alpha, T(1), {&b(0, j), 0}, {&c(0, j), 0}, m}.unit(0);
}

// --- Solves ---

// Everything divides that lies on the main diagonal, one after the other.
template <class T> void divide(Use use, const Dia<T>& a, int m, const Matrix<T>& x, int n) {
    for (int l = 0; l < a.ndiag; ++l)
        for (int j = 0; j < n && a.idiag[l] == 0; ++j)
            divide_each(m, &x(0, j), a.val + l * a.lval, use.on_diagonal == Term::conj);
}

// Rows are taken in blocks no longer than the reach of the far diagonals. These find all that they need solved and work
// on a block as in a product; then the near ones, and the main one, go through it row by row. The main diagonal lies
// apart from the others.
template <class T> void solve(Use use, const Dia<T>& a, const T* diagonal, int m, T* x) {
    constexpr int near = Bands<T>::most, longest = 8 * near;
    const Term term = use.direct == Term::none ? use.mirror : use.direct;
    const bool downwards = (use.keep == Keep::lower) == (use.mirror == Term::none);
    const Matrix<T> column{x, 1, 0};
    Bands<T> close;
    int block = longest;
    T inverses[longest];
    use.on_diagonal = Term::none;
    for_bands(use, a, m, m, [&](const Band<T>& band) {
        if (std::abs(band.shift) >= near) block = std::min(block, std::abs(band.shift));
        else if (close.count < close.most) close.add(band);
    });
    if (use.keep == Keep::upper) std::reverse(close.all, close.all + close.count);  // what was solved last comes last

    for (int done = 0; done < m; done += block) {
        const int rows = std::min(block, m - done), first = downwards ? done : m - done - rows, end = first + rows;
        Bands<T> far;
        auto add = [&] { add_bands<T>(far, first, end, T(-1), column, column, 1); };
        for_bands(use, a, m, m, [&](const Band<T>& band) {
            if (std::abs(band.shift) < near) return;
            if (far.count == far.most) add(), far.count = 0;
            far.add(band);
        });
        add();
        std::fill_n(inverses, rows, T(1));
        if (is_complex<T> && diagonal) divide_each(rows, inverses, diagonal + first, term == Term::conj);
        for (int step = 0; step < rows; ++step) {
            const int i = downwards ? first + step : end - 1 - step;
            T rest = x[i];
            for (const Band<T>& band : close)
                if (band.first <= i && i < band.end)
                    rest = madd(-with_term(term, band.val[i]), x[i + band.shift], rest);
            if (diagonal)
                rest = Divisor<T>(with_term(term, diagonal[i]), Division::scaled, inverses[i - first]).into(rest);
            x[i] = rest;
        }
    }
}

// Several columns are solved together, so each row is put together first.
template <class T> void solve(Use use, const Dia<T>& a, const T* diagonal, int m, const Matrix<T>& x, int n) {
    const bool transposed = use.direct == Term::none;
    const Term term = transposed ? use.mirror : use.direct;
    const Block<int> columns(a.ndiag + 1);
    const Block<T> values(a.ndiag + 1);
    if (!columns || !values) {
        for (int j = 0; j < n; ++j) solve(use, a, diagonal, m, &x(0, j));
        return;
    }
    // Row by row the transpose of a lower triangle is an upper one.
    use = {(use.keep == Keep::lower) != transposed ? Keep::lower : Keep::upper, term, Term::none, term, use.unit};
    in_rows(x, m, n, [&](const Rows<T>& rows, int n) {
        substitute(use, m, 0, RowsSystem<T>{rows, n, Division::scaled}, [&](int i) -> Equation<T> {
            int count = 0;
            for (int l = 0; l < a.ndiag; ++l) {
                const int j = transposed ? i - a.idiag[l] : i + a.idiag[l];
                if (unsigned(j) >= unsigned(m)) continue;
                columns.data()[count] = j;
                values.data()[count++] = a.val[l * a.lval + (transposed ? j : i)];
            }
            return {{values.data(), columns.data(), count}, diagonal ? diagonal[i] : T(1)};
        });
    });
}

// What the solves get to know about their diagonals: the numbers, from 1, of the first and the last one of the strict
// triangle, then those with the main diagonal included, and -1 where this is needed and missing.
struct Ranges {
    int *first, *last, *first_with_main, *last_with_main, *missing;
};
void find_diagonals(const int* idiag, int ndiag, bool lower, bool unit, const Ranges& found) {
    int main = 1;
    while (main <= ndiag && idiag[main - 1] < 0) ++main;
    const bool stored = main <= ndiag && idiag[main - 1] == 0;
    *found.first = lower ? 1 : unit ? main + stored : std::min(main + 1, ndiag);
    *found.last = lower ? main - 1 : ndiag;
    *found.first_with_main = lower ? 1 : main;
    *found.last_with_main = lower ? main : ndiag;
    *found.missing = stored || unit ? 0 : -1;
}

// The diagonals from first to last, counted from 1. When there are none, first is 0 or names the main diagonal.
template <class T> Dia<T> strict_triangle(const Dia<T>& a, int first, int last) {
    if (first < 1 || first > last || a.idiag[first - 1] == 0) return {a.val, a.lval, a.idiag, 0};
    return {a.val + (first - 1) * a.lval, a.lval, a.idiag + first - 1, last - first + 1};
}

// A stored diagonal is its own transpose here, even where a Hermitian matrix should have it real.
consteval Use use_in_dia(const char (&code)[5]) {
    Use use = use_of(code);
    if (code[1] == 'h' && !use.unit) use.on_diagonal = Term::plain;
    return use;
}

}  // namespace

#define MV(code, p, T)                                                                                             \
    ORX_EXPORT void orx_spblas_avx512_##p##dia1##code##f__mvout_par(                                               \
        const void*, const void*, const int* m, const int* k, const T* alpha, const T* val, const int* lval,       \
        const int* idiag, const int* ndiag, const T* x, T* y) {                                                    \
        constexpr Use use = use_in_dia(#code);                                                                     \
        multiply<T>(use, {val, *lval, idiag, *ndiag}, *m, use.keep == Keep::diagonal ? *m : *k, *alpha, {x, 1, 0}, \
                    {y, 1, 0}, 1);                                                                                 \
    }
#define MM(code, p, T)                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_##p##dia1##code##f__mmout_par(                                                  \
        const int* first, const int* last, const int* m, const int* k, const T* alpha, const T* val, const int* lval, \
        const int* idiag, const int* ndiag, const T* b, const int* ldb, const void*, T* c, const int* ldc) {          \
        constexpr Use use = use_in_dia(#code);                                                                        \
        multiply<T>(use, {val, *lval, idiag, *ndiag}, *m, use.keep == Keep::diagonal ? *m : *k, *alpha,               \
                    columns_from(*first, b, *ldb, 1), columns_from(*first, c, *ldc, 1), *last - *first + 1);          \
    }
#define MV_MM(code, p, T) MV(code, p, T) MM(code, p, T)
#define DIVIDE(code, p, T)                                                                                       \
    ORX_EXPORT void orx_spblas_avx512_##p##dia1##code##f__svout_seq(const int* m, const T* val, const int* lval, \
                                                                    const int* idiag, const int* ndiag, T* y) {  \
        divide<T>(use_of(#code), {val, *lval, idiag, *ndiag}, *m, {y, 1, 0}, 1);                                 \
    }                                                                                                            \
    ORX_EXPORT void orx_spblas_avx512_##p##dia1##code##f__smout_seq(const int* m, const int* n, const T* val,    \
                                                                    const int* lval, const int* idiag,           \
                                                                    const int* ndiag, T* x, const int* ldx) {    \
        divide<T>(use_of(#code), {val, *lval, idiag, *ndiag}, *m, {x, 1, *ldx}, *n);                             \
    }
#define SOLVE(code, p, T)                                                                                              \
    ORX_EXPORT void orx_spblas_avx512_##p##dia1##code##f__svout_seq(                                                   \
        const int* m, const T* val, const int* lval, const int* idiag, T* y, const int* first, const int* last,        \
        const int* upper_main, const int* lower_main) {                                                                \
        constexpr Use use = use_of(#code);                                                                             \
        const int* main = use.keep == Keep::upper ? upper_main : lower_main;                                           \
        solve<T>(use, strict_triangle<T>({val, *lval, idiag, 0}, *first, *last),                                       \
                 use.unit ? nullptr : val + (*main - 1) * *lval, *m, y);                                               \
    }                                                                                                                  \
    ORX_EXPORT void orx_spblas_avx512_##p##dia1##code##f__smout_par(                                                   \
        const int* first_column, const int* last_column, const int* m, const T* val, const int* lval,                  \
        const int* idiag, const void*, T* x, const int* ldx, const int* first, const int* last, const int* upper_main, \
        const int* lower_main) {                                                                                       \
        constexpr Use use = use_of(#code);                                                                             \
        const int* main = use.keep == Keep::upper ? upper_main : lower_main;                                           \
        solve<T>(use, strict_triangle<T>({val, *lval, idiag, 0}, *first, *last),                                       \
                 use.unit ? nullptr : val + (*main - 1) * *lval, *m, columns_from(*first_column, x, *ldx, 1),          \
                 *last_column - *first_column + 1);                                                                    \
    }

// clang-format off
#define REAL_KERNELS(p, T)                \
    MV_MM(ng__, p, T)                     \
    MV_MM(tg__, p, T)                     \
    MV_MM(nd_n, p, T)                     \
    EACH_TRIANGLE(MV_MM, ns, p, T)        \
    EACH_TRIANGLE(MV_MM, nt, p, T)        \
    EACH_TRIANGLE(MV_MM, tt, p, T)        \
    EACH_STRICT_TRIANGLE(MV_MM, na, p, T) \
    EACH_STRICT_TRIANGLE(MM, ta, p, T)    \
    DIVIDE(nd_n, p, T)                    \
    EACH_TRIANGLE(SOLVE, nt, p, T)        \
    EACH_TRIANGLE(SOLVE, tt, p, T)
#define COMPLEX_KERNELS(p, T)             \
    REAL_KERNELS(p, T)                    \
    MV_MM(cg__, p, T)                     \
    MV_MM(cd_n, p, T)                     \
    EACH_TRIANGLE(MV_MM, cs, p, T)        \
    EACH_TRIANGLE(MV_MM, nh, p, T)        \
    EACH_TRIANGLE(MV_MM, th, p, T)        \
    EACH_TRIANGLE(MV_MM, ct, p, T)        \
    EACH_STRICT_TRIANGLE(MV_MM, ca, p, T) \
    DIVIDE(cd_n, p, T)                    \
    EACH_TRIANGLE(SOLVE, ct, p, T)
// clang-format on
FOR_EACH_REAL(REAL_KERNELS)
FOR_EACH_COMPLEX(COMPLEX_KERNELS)

#define FIND(form, lower, unit)                                                                                       \
    ORX_EXPORT void orx_spblas_avx512_find_diag_par_##form(const int* idiag, const int* ndiag, int* first, int* last, \
                                                           int* first_with_main, int* last_with_main, int* missing) { \
        find_diagonals(idiag, *ndiag, lower, unit, {first, last, first_with_main, last_with_main, missing});          \
    }
FIND(ln, true, false)
FIND(lu, true, true)
FIND(un, false, false)
FIND(uu, false, true)

}  // namespace orx::spblas
