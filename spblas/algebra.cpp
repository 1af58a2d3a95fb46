// Sums and products of sparse matrices in compressed rows:
//   sortrow       the entries of each row in ascending order of columns
//   mcsradd       C = A + beta B,  C = A + beta B^T
//   mcsr_notr     C = A B
//   multcsr       C = A^T B, with every entry (trom), or with those that are not zero, in order (tr)
//   csrmultd_ker  C = A B and C = A^T B into a dense matrix
// Indices count from 1 throughout. A caller may have everything written as far as there is room, or first ask how many
// entries the rows will have, make room, and then have them written.
#include <climits>

#include "frame/export.hpp"
#include "frame/memory.hpp"
#include "frame/scalar.hpp"
#include "frame/view.hpp"
#include "spblas/sparse_rows.hpp"

namespace orx::spblas {
namespace {

// Forms each result row by merging or accumulating the rows of its operands, after building an
// explicit transpose where a sparse routine needs one. The request decides what happens to
// c.start: write_all fills it while entries are appended within the room, count_only stores entry
// counts in it, and write_counted reads row positions from it and trusts the space. Sparse results
// go through Output, whose positions count from 1 and carry on from row to row. The dense products
// need no request and accumulate straight into the cleared matrix.
enum Request { write_all = 0, count_only = 1, write_counted = 2 };
bool known(int request) { return request >= write_all && request <= write_counted; }

// Negative, so that they cannot be mistaken for the number of a row without room, which counts
// from 1, or for 0, which means success.
constexpr int no_memory = -1, no_memory_for_values = -3;

// Entries are appended as long as there is room.
template <class T> struct Output {
    T* val;
    // next is the position of the next free entry, counted from 1, and room is the last position
    // that may be written.
    int *col, next, room;

    bool append(int column, const T& value) {
        // With room 3, positions 1, 2 and 3 are filled and the fourth append fails. Nothing is
        // written on failure and next stays put, so the entries before it remain valid.
        if (next > room) return false;
        col[next - 1] = column;
        val[next++ - 1] = value;
        return true;
    }
};

// Turns the counts in start[1] to start[n] into row positions in place: counts 2, 0, 3 become 1,
// 3, 3, 6. An empty row starts where the next one does.
void add_up(int n, int* start) {
    start[0] = 1;
    for (int r = 0; r < n; ++r) start[r + 1] += start[r];
}

// The transpose of a matrix, in memory of its own.
template <class T> class Transposed {
  public:
    // rows and columns describe the matrix as given, so the result has `columns` rows. Without
    // values val_ is a single unused element, which is enough for counting.
    Transposed(int rows, int columns, const SparseRows<T>& a, bool with_values, bool conjugated)
        : start_(columns + 1), col_(entries(rows, a)), val_(with_values ? entries(rows, a) : 1) {
        // A block that was refused has no memory to fill; callers have to ask status() before they
        // use rows().
        if (status()) return;
        auto each_entry = [&](auto visit) {
            for (int i = 0; i < rows; ++i)
                for (int p = a.begin(i); p < a.end(i); ++p)
                    if (unsigned(a.column(p)) < unsigned(columns)) visit(a.column(p), i, p);
        };
        group_by_row(columns, start_.data(), 1, each_entry, [&](int at, int i, int p) {
            // The old row number becomes the column, stored from 1 like the columns of the
            // caller's matrices.
            col_.data()[at] = i + 1;
            if (with_values) val_.data()[at] = conjugated ? conj(a.val[p]) : a.val[p];
        });
    }
    // The structure is tested first, so no_memory_for_values means that only the values were
    // refused.
    int status() const { return !start_ || !col_ ? no_memory : !val_ ? no_memory_for_values : 0; }
    // The view borrows the blocks and must not be used after this object is gone.
    SparseRows<T> rows() const { return {val_.data(), col_.data(), start_.data(), 1}; }

  private:
    static int entries(int rows, const SparseRows<T>& a) {
        // At least 1, so that an empty matrix does not ask for a block of zero size, whose null
        // pointer could look like a refusal.
        return std::max(1, a.start[std::max(0, rows)] - a.start[0]);
    }

    Block<int> start_, col_;
    Block<T> val_;
};

// --- Sums ---

// Calls step(column, p, q) for every column of either row, in ascending order, while it answers true. p and q are the
// entries of that column, or -1.
template <class T, class Step> bool merge_rows(const SparseRows<T>& a, const SparseRows<T>& b, int r, Step step) {
    // Both rows must have ascending columns, or a column they share may come out twice. For
    // columns 1, 4 in a and 2, 4 in b, with positions from 0, the steps are (1, 0, -1), (2, -1, 0)
    // and (4, 1, 1).
    int p = a.begin(r), q = b.begin(r);
    const int a_end = a.end(r), b_end = b.end(r);
    while (p < a_end || q < b_end) {
        // A row that has run out reports INT_MAX, so the other one supplies the smaller column
        // until it ends too.
        int i = p < a_end ? a.col[p] : INT_MAX, j = q < b_end ? b.col[q] : INT_MAX;
        // Equal columns advance both rows in one step. i and j were read beforehand, so moving p
        // and q cannot change the choice.
        if (!step(std::min(i, j), i <= j ? p++ : -1, j <= i ? q++ : -1)) return false;
    }
    return true;
}

// Rows of C = A + beta B. Answers the number of the row for which there was no room, or 0.
template <class T> int add(int rows, int request, const SparseRows<T>& a, const T& beta, const SparseRows<T>& b,
                           const SparseRows<T>& c, int room) {
    // Only write_all is bound by the caller's room; write_counted relies on the positions made
    // from an earlier count.
    Output<T> out{c.val, c.col, 1, request == write_all ? room : INT_MAX};
    auto append = [&](int column, int p, int q) {
        // A column of one row alone keeps its own value or beta times it. Sums that come out zero
        // are kept as well, because the count sees only the pattern and both passes must agree.
        return out.append(column, q < 0 ? a.val[p] : p < 0 ? mul(beta, b.val[q]) : madd(beta, b.val[q], a.val[p]));
    };
    if (request == write_all) c.start[0] = 1;
    for (int r = 0; r < rows && known(request); ++r) {
        if (request == count_only) {
            int count = 0;
            merge_rows(a, b, r, [&](int, int, int) { return ++count > 0; });
            // The bare count of the row, not a position: the counts have to be summed into
            // positions that start from 1 before write_counted reads them.
            c.start[r + 1] = count;
        } else {
            // Each row starts at its own given position, whatever the row before it has written.
            if (request == write_counted) out.next = c.start[r];
            if (!merge_rows(a, b, r, append)) return r + 1;
            if (request == write_all) c.start[r + 1] = out.next;
        }
    }
    return 0;
}

// option 1 sorts A, 2 sorts B, 3 both. What has been counted is sorted already.
template <class T>
void sort_operands(int request, int option, const SparseRows<T>& a, int a_rows, const SparseRows<T>& b, int b_rows) {
    if (request != write_all && request != count_only) return;
    // merge_rows depends on ascending columns, so operands that are not in order have to be sorted
    // here before the sum.
    if (option == 1 || option == 3) sort_rows(a, 0, a_rows);
    if (option == 2 || option == 3) sort_rows(b, 0, b_rows);
}

template <class T> int add_transposed(bool conjugated, int m, int n, int request, const SparseRows<T>& a, const T& beta,
                                      const SparseRows<T>& b, const SparseRows<T>& c, int room) {
    // B has n rows and m columns, so its transpose has the m rows of A. Counting needs no values,
    // and a refusal of either kind is answered as no_memory.
    Transposed<T> across(n, m, b, request != count_only, conjugated);
    return across.status() ? no_memory : add(m, request, a, beta, across.rows(), c, room);
}

// --- Products ---

// Row r of A B, its columns in the order in which they are met. place holds a zero for each column, before and after.
template <class T>
bool multiply_row(const SparseRows<T>& a, int r, const SparseRows<T>& b, Output<T>& out, int* place) {
    // For each column met in this row, place holds the output position of its entry. Take factors
    // 2 and 5 for rows of B holding (column 4: 10) and (column 4: 1, column 2: 3): column 4 is
    // appended with 20 and then raised to 25, and column 2 follows with 15.
    const int first = out.next;
    for (int p = a.begin(r); p < a.end(r); ++p) {
        const T factor = a.val[p];
        const int k = a.column(p);
        for (int q = b.begin(k), end = b.end(k); q < end; ++q) {
            int& met = place[b.column(q)];
            if (met) out.val[met - 1] = madd(factor, b.val[q], out.val[met - 1]);
            else {
                // The position is noted before append moves next on. If append fails, place stays
                // marked, so it must not be used for another row.
                met = out.next;
                if (!out.append(b.col[q], mul(factor, b.val[q]))) return false;
            }
        }
    }
    // Clears only the columns this row has written, which costs as much as the row is long and not
    // n steps.
    for (int at = first; at < out.next; ++at) place[out.col[at - 1] - 1] = 0;
    return true;
}

// The number of entries of row r of A B. seen remembers for each column the last row that has it.
template <class T> int count_row(const SparseRows<T>& a, int r, const SparseRows<T>& b, int* seen) {
    int count = 0;
    for (int p = a.begin(r); p < a.end(r); ++p)
        for (int k = a.column(p), q = b.begin(k), end = b.end(k); q < end; ++q)
            count += std::exchange(seen[b.column(q)], r + 1) != r + 1;
    return count;
}

// Rows first to last - 1 of C = A B, from position `next` on. Answers the number of the row for which there was no
// room, or 0.
template <class T> int multiply(int first, int last, int n, int request, const SparseRows<T>& a, const SparseRows<T>& b,
                                const SparseRows<T>& c, int next, int room, bool sorted) {
    // One entry per column of B, used as place when writing and as seen when counting; both need
    // it to start at zero.
    Block<int> place(std::max(1, n));
    if (!place) return no_memory;
    std::fill_n(place.data(), std::max(0, n), 0);
    Output<T> out{c.val, c.col, next, request == write_all ? room : INT_MAX};
    if (request == write_all) c.start[0] = next;
    for (int r = first; r < last; ++r) {
        if (request == count_only) {
            c.start[r + 1] = count_row(a, r, b, place.data());
        } else {
            // Any request but write_all and count_only takes the row's position from c.start.
            if (request != write_all) out.next = c.start[r];
            int from = out.next;
            if (!multiply_row(a, r, b, out, place.data())) return r + 1;
            // The bounds are array indices with the last one included: a row at positions 5 to 7
            // has from 5 and next 8, which gives 4 and 6. An empty row is passed over.
            if (sorted && from < out.next) sort_entries(c.col, c.val, from - 1, out.next - 2);
            if (request == write_all) c.start[r + 1] = out.next;
        }
    }
    return 0;
}

template <class T> int multiply_transposed(bool conjugated, int m, int k, int n, int request, const SparseRows<T>& a,
                                           const SparseRows<T>& b, const SparseRows<T>& c, int room, bool sorted) {
    c.start[0] = 1;
    if (!known(request)) return 0;
    // A is m by k, so the transpose has k rows, one for each row of C, and its columns select rows
    // of B.
    Transposed<T> across(m, k, a, request != count_only, conjugated);
    if (across.status()) return across.status();
    int status = multiply(0, k, n, request, across.rows(), b, c, 1, room, sorted);
    // The counts become positions here, so that write_counted can follow directly, which add and
    // multiply leave to their caller.
    if (request == count_only && !status) add_up(k, c.start);
    return status;
}

// The same product without the entries that came out zero, and with ascending columns: each row is formed aside.
template <class T> int multiply_transposed_nonzero(bool conjugated, int m, int k, int n, int request,
                                                   const SparseRows<T>& a, const SparseRows<T>& b,
                                                   const SparseRows<T>& c, int room) {
    // Counting looks at the pattern only and includes entries that may later come out zero. The
    // count is therefore an upper bound, and the writing pass cannot need more.
    if (request != write_all && request != write_counted)
        return multiply_transposed(conjugated, m, k, n, count_only, a, b, c, 0, false);
    Transposed<T> across(m, k, a, true, conjugated);
    Block<int> place(std::max(1, n)), columns(std::max(1, n));
    Block<T> values(std::max(1, n));
    if (across.status() || !place || !columns || !values) return no_memory;
    std::fill_n(place.data(), std::max(0, n), 0);
    Output<T> out{c.val, c.col, 1, request == write_all ? room : INT_MAX};
    c.start[0] = 1;
    for (int r = 0; r < k; ++r) {
        // A row has at most one entry for each of the n columns, so this buffer is large enough
        // and the answer of multiply_row can be ignored.
        Output<T> row{values.data(), columns.data(), 1, n};
        multiply_row(across.rows(), r, b, row, place.data());
        sort_entries(row.col, row.val, 0, row.next - 2);
        for (int at = 0; at < row.next - 1; ++at)
            if (!is_zero(row.val[at]) && !out.append(row.col[at], row.val[at])) return r + 1;
        // Rewritten after write_counted too, since dropped zeros let the rows move up: counted
        // starts 1, 4, 6 become 1, 3, 5 when the first row loses one entry.
        c.start[r + 1] = out.next;
    }
    return 0;
}

// --- Dense results ---

// Row i of C += factor times row r of B.
template <class T> void add_row(const T& factor, const SparseRows<T>& b, int r, const Matrix<T>& c, int i) {
    // b.column(q) selects the column of C, and repeated columns simply add up there.
    for (int q = b.begin(r), end = b.end(r); q < end; ++q) {
        T& target = c(i, b.column(q));
        target = madd(factor, b.val[q], target);
    }
}

template <class T> void clear(const Matrix<T>& c, int first, int last, int n) {
    // Each column is filled as one run of memory, so c.down must be 1. The test of first against
    // last keeps an empty or reversed range from reaching std::fill.
    for (int j = 0; j < n && first < last; ++j) std::fill(&c(first, j), &c(last, j), T());
}

// Writes rows first to last - 1 of C and no others, with r counting the same rows in A and C.
template <class T> void multiply_dense(bool conjugated, int first, int last, int n, const SparseRows<T>& a,
                                       const SparseRows<T>& b, const Matrix<T>& c) {
    clear(c, first, last, n);
    for (int r = first; r < last; ++r)
        for (int p = a.begin(r); p < a.end(r); ++p)
            add_row(conjugated ? conj(a.val[p]) : a.val[p], b, a.column(p), c, r);
}

// Here k is the number of rows of A and B, and m that of C. An entry of A in row i and column j
// adds its multiple of row i of B to row j of C, so any row of A may reach any row of C and all of
// C is cleared first.
template <class T> void multiply_transposed_dense(bool conjugated, int k, int m, int n, const SparseRows<T>& a,
                                                  const SparseRows<T>& b, const Matrix<T>& c) {
    clear(c, 0, m, n);
    for (int i = 0; i < k; ++i)
        for (int p = a.begin(i); p < a.end(i); ++p)
            add_row(conjugated ? conj(a.val[p]) : a.val[p], b, i, c, a.column(p));
}

}  // namespace

// Values, columns and starts, in the order in which SparseRows is then filled from them.
#define ROWS(T, name) T *name, int *j##name, int *i##name
// Ranges arrive as first and last counted from 1, both included; taking 1 from first alone gives a
// half-open range from 0, so 3 to 5 becomes rows 2, 3 and 4. mcsradd_notr uses them only for the
// number of rows and starts at the row its pointers name. In the sparse products a null nzmax
// counts as no room, which matters to write_all alone.
#define EXPORT(p, T)                                                                                                  \
    ORX_EXPORT void orx_spblas_avx512_##p##sortrow(const int* first, const int* last, int* ia, int* ja, T* a) {       \
        sort_rows<T>({a, ja, ia, *ia != 0}, *first - 1, *last);                                                       \
    }                                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_##p##mcsradd_notr(const int* first, const int* last, const int* request,        \
                                                        const int* sort, ROWS(T, a), const T* beta, ROWS(T, b),       \
                                                        ROWS(T, c), const int* nzmax, int* info) {                    \
        int rows = *last - *first + 1;                                                                                \
        sort_operands<T>(*request, *sort, {a, ja, ia}, rows, {b, jb, ib}, rows);                                      \
        *info = add<T>(rows, *request, {a, ja, ia}, *beta, {b, jb, ib}, {c, jc, ic}, *nzmax);                         \
    }                                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_##p##mcsradd_tr(                                                                \
        const int* conjugate, const int* m, const int* n, const int* request, const int* sort, ROWS(T, a),            \
        const T* beta, ROWS(T, b), ROWS(T, c), const int* nzmax, const int*, int* info) {                             \
        sort_operands<T>(*request, *sort, {a, ja, ia}, *m, {b, jb, ib}, *n);                                          \
        *info = add_transposed<T>(*conjugate != 0, *m, *n, *request, {a, ja, ia}, *beta, {b, jb, ib}, {c, jc, ic},    \
                                  *nzmax);                                                                            \
    }                                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_##p##mcsr_notr(                                                                 \
        const int* first, const int* last, const int* n, const int* request, const void*, ROWS(T, a), ROWS(T, b),     \
        ROWS(T, c), const int* nzmax, const int* offset, const void*, int* info) {                                    \
        *info = multiply<T>(*first - 1, *last, *n, *request, {a, ja, ia}, {b, jb, ib}, {c, jc, ic}, *offset + 1,      \
                            nzmax ? *nzmax : 0, false);                                                               \
    }                                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_##p##multcsr_trom(                                                              \
        const int* conjugate, const int* m, const int* k, const int* n, const int* request, const int* sort,          \
        const int* block, ROWS(T, a), ROWS(T, b), ROWS(T, c), const int* nzmax, int* blocks, int* info) {             \
        *blocks = std::min(*blocks, *k / *block);                                                                     \
        *info = multiply_transposed<T>(*conjugate == 1, *m, *k, *n, *request, {a, ja, ia}, {b, jb, ib}, {c, jc, ic},  \
                                       nzmax ? *nzmax : 0, *sort >= 0 && *sort <= 3);                                 \
    }                                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_##p##multcsr_tr(const int* conjugate, const int* m, const int* k, const int* n, \
                                                      const int* request, const int*, ROWS(T, a), ROWS(T, b),         \
                                                      ROWS(T, c), const int* nzmax, int* info) {                      \
        *info = multiply_transposed_nonzero<T>(*conjugate != 0, *m, *k, *n, *request, {a, ja, ia}, {b, jb, ib},       \
                                               {c, jc, ic}, nzmax ? *nzmax : 0);                                      \
    }                                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_##p##csrmultd_ker(const int* conjugate, const int* first, const int* last,      \
                                                        const int* n, ROWS(T, a), ROWS(T, b), T* c, const int* ldc) { \
        multiply_dense<T>(*conjugate != 0, *first - 1, *last, *n, {a, ja, ia}, {b, jb, ib}, {c, 1, *ldc});            \
    }                                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_##p##csrmultd_ker_t(const int* conjugate, const int* k, const int* m,           \
                                                          const int* n, ROWS(T, a), ROWS(T, b), T* c,                 \
                                                          const int* ldc) {                                           \
        multiply_transposed_dense<T>(*conjugate != 0, *k, *m, *n, {a, ja, ia}, {b, jb, ib}, {c, 1, *ldc});            \
    }
// For s and d conj returns its argument, so the conjugate flag changes nothing there.
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx::spblas
