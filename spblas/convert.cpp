// Conversions between compressed rows and the other forms of a sparse matrix, both ways. What they read from `job`:
//   job[0]          0 converts from the form named first, anything else back
//   job[1], job[2]  the index base of the first and of the second form
//   job[3], [4]     a choice among the entries, and the room of an output whose size depends on the data
//   job[5]          how much is written: pointers alone, indices too, or everything
// Each form has a base of its own, so a conversion can also change it.
#include <cstdint>

#include "frame/export.hpp"
#include "frame/memory.hpp"
#include "frame/scalar.hpp"
#include "frame/view.hpp"
#include "spblas/sparse_rows.hpp"

namespace orx::spblas {
namespace {

// Both functions that need scratch space return this before any output array is touched. Their
// other failure codes are positive.
constexpr int no_memory = -1;

// --- Columns: the transpose in compressed rows ---

template <class T> void transpose(int n, const SparseRows<T>& from, const SparseRows<T>& to, bool with_values) {
    // An entry is reported under its column, which is its row in the result. Its old row i becomes
    // the new column and p tells where its value lies.
    auto each_entry = [&](auto visit) {
        for (int i = 0; i < n; ++i)
            for (int p = from.begin(i), end = from.end(i); p < end; ++p) visit(from.column(p), i, p);
    };
    // Transposing twice gives the matrix back, so one function serves both directions and the
    // caller only swaps the arguments. The one n stands for rows and columns alike: the matrix is
    // square. With target base 1, an entry in row 2 and column 0, counted from 0, lands in row 0
    // with the stored index 3.
    group_by_row(n, to.start, to.base, each_entry, [&](int at, int i, int p) {
        to.col[at] = i + to.base;
        if (with_values) to.val[at] = from.val[p];
    });
}

// --- Coordinates: the row and the column of every entry ---

template <class T> struct Coordinates {
    T* val;
    int *row, *col, base;
};

// Returns 0, or 1 if the entries exceed the room in job[4], or 2 if job[5] is not from 1 to 3.
// Both checks precede the first write, so a failed call leaves the outputs and nnz as they were.
template <class T>
int rows_to_coordinates(const int* job, int n, const SparseRows<T>& a, const Coordinates<T>& coo, int* nnz) {
    enum { rows = 1, rows_and_columns = 2, everything = 3 };
    // The base cancels out in the difference: pointers 1, 3, 6 and 0, 2, 5 both give 5 entries.
    const int count = a.start[n] - a.start[0], produced = job[5];
    if (count > job[4]) return 1;
    if (produced < rows || produced > everything) return 2;
    // Entry k keeps its place, so values and columns are copied straight through without regard to
    // rows. This relies on the first row beginning at the front of the arrays.
    if (produced == everything) std::copy_n(a.val, count, coo.val);
    if (produced >= rows_and_columns)
        for (int k = 0; k < count; ++k) coo.col[k] = a.column(k) + coo.base;
    // Row indices are written for every accepted job[5]. An empty row adds nothing, and its number
    // then simply does not occur in coo.row.
    for (int r = 0; r < n; ++r)
        for (int p = a.begin(r), end = a.end(r); p < end; ++p) coo.row[p] = r + coo.base;
    *nnz = count;
    return 0;
}

template <class T>
void coordinates_to_rows(const int* job, int n, const SparseRows<T>& a, const Coordinates<T>& coo, int nnz) {
    // job[5] is 1 for pointers alone and 2 for entries that already stand in row order; any other
    // value builds everything. job[0] == 2 asks for sorted rows on top of that.
    const bool pointers_only = job[5] == 1, in_order_already = job[5] == 2, sorted = job[0] == 2;
    // Moves entry k to position `at` and changes the base on the way: column 3 with base 1 becomes
    // 2 with base 0.
    auto place = [&](int at, int k) {
        a.col[at] = coo.col[k] - coo.base + a.base;
        a.val[at] = coo.val[k];
    };
    // Only columns and values are copied here. Neither the row pointers nor coo.row are touched,
    // so the caller must have the pointers already, and a wish for sorted rows has no effect.
    if (in_order_already) {
        for (int k = 0; k < nnz; ++k) place(k, k);
        return;
    }
    auto each_entry = [&](auto visit) {
        for (int k = 0; k < nnz; ++k) visit(coo.row[k] - coo.base, k);
    };
    // With a placing function that does nothing, the pointers are built while a.col and a.val stay
    // untouched.
    if (pointers_only) return group_by_row(n, a.start, a.base, each_entry, [](int, int) {});
    group_by_row(n, a.start, a.base, each_entry, place);
    // Sorting has to wait until all entries are placed, since the input may list the columns of a
    // row in any order.
    if (sorted) sort_rows(a, 0, n);
}

// --- Diagonals: element i of the one at distance d is that of row i and column i + d ---

template <class T> struct Diagonals {
    // The diagonals lie one after another, ld elements apart, so element i of diagonal number d is
    // val[i + d * ld] and ld must be at least the number of rows. The count is a pointer because a
    // conversion may determine it.
    T* val;
    int ld, *distance, *count;
};

// Lists every diagonal that has entries, the fullest first, of equally full ones the lowest.
template <class T> int choose_diagonals(int m, const SparseRows<T>& a, int* distance, int* population) {
    // Distances run from 1 - m to m - 1 and are shifted by m - 1 to serve as indices. For m = 3
    // there are five counters, and an entry in row 2 and column 0 has distance -2 and counts in
    // the first.
    std::fill_n(population, 2 * m - 1, 0);
    for (int i = 0; i < m; ++i)
        for (int p = a.begin(i), end = a.end(i); p < end; ++p) ++population[a.column(p) - i + m - 1];
    int count = 0;
    for (int d = 1 - m; d < m; ++d)
        if (population[d + m - 1]) distance[count++] = d;
    // Comparing the distances on a tie makes the order unique, which std::sort alone would not.
    // With 2, 3 and 2 entries at distances -1, 0 and 1 the list becomes 0, -1, 1.
    std::sort(distance, distance + count, [=](int d, int e) {
        int more = population[d + m - 1] - population[e + m - 1];
        return more ? more > 0 : d < e;
    });
    // Up to 2m - 1 distances may have been written, so the array needs room for that many.
    return count;
}

// Entries on no listed diagonal go to `rest`, which may lie where the matrix does: it never overtakes the reading.
template <class T> int rows_to_diagonals(const int* job, int m, const SparseRows<T>& a, const Diagonals<T>& dia,
                                         const SparseRows<T>& rest) {
    // The tens of job[5] ask for the diagonals to be chosen here, the units for the remaining
    // entries to be kept. So 11 does both, 10 drops what is on no diagonal, and 1 uses the
    // caller's list and keeps the rest.
    const bool choose = job[5] / 10 != 0, with_rest = job[5] % 10 != 0;
    Block<int> scratch(std::max(1, 2 * m - 1));
    if (!scratch) return no_memory;
    // The scratch array first holds the populations; once the list is made they are no longer
    // needed and it becomes the lookup table below.
    if (choose) *dia.count = m > 0 ? choose_diagonals(m, a, dia.distance, scratch.data()) : 0;

    // Pointing at the middle lets a negative distance be used as an index: for m = 3, which[-2] is
    // the first element of the scratch array.
    int* which = scratch.data() + m - 1;  // for each distance one more than the number of its diagonal, or 0
    std::fill_n(scratch.data(), 2 * m - 1, 0);
    // Going backwards lets the lowest number win if a distance is listed twice. Distances outside
    // the matrix get a diagonal of zeros but no place in the table, which they would overrun.
    for (int d = *dia.count - 1; d >= 0; --d) {
        std::fill_n(dia.val + d * dia.ld, dia.ld, T());
        if (-m < dia.distance[d] && dia.distance[d] < m) which[dia.distance[d]] = d + 1;
    }
    // The end of each row is carried over as the beginning of the next, because rest.start may be
    // the same array as a.start and that pointer has been overwritten by then. The rows must
    // therefore follow each other without gaps.
    int left = 0, end = a.begin(0);
    if (with_rest) rest.start[0] = rest.base;
    for (int i = 0; i < m; ++i) {
        int p = end;
        end = a.end(i);
        for (; p < end; ++p) {
            const int j = a.column(p);
            // Zero means that no listed diagonal has this distance, hence the shift by one when
            // the diagonal is addressed.
            if (int d = which[j - i]) dia.val[i + (d - 1) * dia.ld] = a.val[p];
            else if (with_rest) {
                // `left` grows only with entries set aside while p grows with every one, so left
                // <= p and the write hits nothing unread, even in the same arrays.
                rest.val[left] = a.val[p];
                rest.col[left++] = j + rest.base;
            }
        }
        if (with_rest) rest.start[i + 1] = left + rest.base;
    }
    return 0;
}

// The columns of a row come out in the order of the listed distances, so they ascend only if the
// distances do. Stored zeros are dropped unless job[5] is nonzero.
template <class T> void diagonals_to_rows(const int* job, int m, const SparseRows<T>& a, const Diagonals<T>& dia) {
    const bool keep_zeros = job[5] != 0;
    int count = 0;
    a.start[0] = a.base;
    for (int i = 0; i < m; ++i) {
        for (int d = 0; d < *dia.count; ++d) {
            const int j = i + dia.distance[d];
            // A diagonal's storage also covers rows where it lies outside the matrix: for m = 3
            // and distance 1, row 2 would need column 3. Such places are skipped even when zeros
            // are kept.
            if (j < 0 || j >= m) continue;
            const T& value = dia.val[i + d * dia.ld];
            if (!keep_zeros && is_zero(value)) continue;
            a.val[count] = value;
            a.col[count++] = j + a.base;
        }
        a.start[i + 1] = count + a.base;
    }
}

// --- Skyline: for each row of a lower triangle, or column of an upper one, a profile of all elements from the first
// stored one to the diagonal ---

template <class T> struct Skyline {
    // Profile k occupies positions start[k] to start[k + 1] and ends with the diagonal element, so
    // elements are addressed backwards from the end. With base 1 and pointers 1, 2, 4, profile 1
    // has its diagonal at val[2] and the element before it at val[1].
    T* val;
    int *start, base;
    bool upper;

    // The element `distance` before the diagonal of a profile.
    T& operator()(int profile, int distance) const { return val[start[profile + 1] - base - 1 - distance]; }
};

// Goes over the entries twice: first to find how long each profile is, then, once the pointers are
// known and the room suffices, to fill in the values.
template <class T>
void rows_to_skyline(const int* job, int m, const SparseRows<T>& a, const Skyline<T>& sky, int* info) {
    const int room = job[4];
    const bool pointers_only = job[5] != 0;
    auto each_entry = [&](auto visit) {
        for (int i = 0; i < m; ++i)
            for (int p = a.begin(i), end = a.end(i); p < end; ++p) {
                // Entries of the other triangle have a negative distance and are left out in both
                // passes.
                const int j = a.column(p), distance = sky.upper ? j - i : i - j;
                if (distance >= 0) visit(sky.upper ? j : i, distance, p);
            }
    };
    // Until they are summed up, start[k + 1] holds the length of profile k. It begins at 1 because
    // the diagonal element has a place even where the matrix stores none.
    std::fill_n(sky.start + 1, std::max(0, m), 1);
    each_entry([&](int profile, int distance, int) {
        sky.start[profile + 1] = std::max(sky.start[profile + 1], distance + 1);
    });
    int64_t size = 0;  // of a large matrix it may be more than pointers can tell
    sky.start[0] = sky.base;
    // Turns lengths into pointers in place: with base 1, the lengths 1, 2, 3 become 1, 2, 4, 7.
    for (int k = 0; k < m; ++k) {
        size += sky.start[k + 1];
        sky.start[k + 1] = int(size + sky.base);
    }
    if (pointers_only) return;
    *info = size > room;
    // When the room is too small the pointers are already written, but no value is.
    if (*info) return;
    // A profile has no gaps, so elements the matrix does not store must be present as zeros.
    std::fill_n(sky.val, size, T());
    each_entry([&](int profile, int distance, int p) { sky(profile, distance) = a.val[p]; });
}

template <class T> void skyline_to_rows(int m, const SparseRows<T>& a, const Skyline<T>& sky) {
    // Walks each profile from its far end to the diagonal. In an upper triangle the profiles are
    // columns, so entries of one row are scattered and must be grouped. Zeros are dropped, on the
    // diagonal too.
    auto each_entry = [&](auto visit) {
        for (int k = 0; k < m; ++k)
            for (int distance = sky.start[k + 1] - sky.start[k] - 1; distance >= 0; --distance) {
                const T& value = sky(k, distance);
                if (!is_zero(value)) visit(sky.upper ? k - distance : k, sky.upper ? k : k - distance, &value);
            }
    };
    group_by_row(m, a.start, a.base, each_entry, [&](int at, int column, const T* value) {
        a.val[at] = *value;
        a.col[at] = column + a.base;
    });
}

// --- Square blocks, themselves in compressed rows; with base 0 each is stored by rows, else by columns ---

template <class T> struct Blocks {
    SparseRows<T> rows;
    int size, step;

    // For size 2 and step 4, row 0 and column 1 of block 1 is element 5 when stored by rows and
    // element 6 when stored by columns.
    T& operator()(int block, int r, int c) const {
        return rows.val[block * step + (rows.base == 0 ? r * size + c : c * size + r)];
    }
};

template <class T> int rows_to_blocks(const int* job, int m, const SparseRows<T>& a, const Blocks<T>& b) {
    // -1 only counts the blocks, a positive value writes everything, and the others write pointers
    // and columns without values.
    const bool count_only = job[5] == -1, with_values = job[5] > 0;
    const int size = b.size;
    if (size < 1) return 1;
    // The product is taken in 64 bits, as a size of 50000 would overflow an int. Having passed
    // this check it fits an int, which the clearing of blocks below relies on.
    if (b.step < int64_t(size) * size) return 2;
    // Rounds up without a sum that could overflow: 5 rows in blocks of 2 make 3 block rows, the
    // last one filled up with zeros.
    const int rows = m / size + (m % size > 0);
    Block<int> scratch(rows + 1);
    if (!scratch) return no_memory;

    int* last_block = scratch.data();  // of each block column: its number, counted from 1
    std::fill_n(last_block, rows, 0);
    int blocks = 0;
    b.rows.start[0] = b.rows.base;
    for (int row = 0; row < rows; ++row) {
        const int before = blocks;
        for (int i = row * size, r = 0; r < size && i < m; ++i, ++r)
            for (int p = a.begin(i), end = a.end(i); p < end; ++p) {
                const int column = a.column(p) / size;
                int& block = last_block[column];
                // A number up to `before` belongs to an earlier block row, so the marks need no
                // clearing between rows. With before = 2, a mark of 2 is old and a new block gets
                // number 3. Blocks thus stand in the order in which they are first met, not by
                // column.
                if (block <= before) {
                    block = ++blocks;
                    if (!count_only) b.rows.col[block - 1] = column + b.rows.base;
                    if (with_values) std::fill_n(&b(block - 1, 0, 0), size * size, T());
                }
                if (with_values) b(block - 1, r, a.column(p) - column * size) = a.val[p];
            }
        if (!count_only) b.rows.start[row + 1] = blocks + b.rows.base;
    }
    // When only counting, the result is left in the first pointer, as a plain number without the
    // base.
    if (count_only) b.rows.start[0] = blocks;
    return 0;
}

// Here m counts block rows, whereas in rows_to_blocks it counts single rows. The result has m *
// size rows.
template <class T> void blocks_to_rows(const int* job, int m, const SparseRows<T>& a, const Blocks<T>& b) {
    const bool drop_zeros = job[3] == 1, with_values = job[5] != 0;
    int count = 0;
    a.start[0] = a.base;
    for (int row = 0; row < m; ++row)
        for (int r = 0; r < b.size; ++r) {
            // One row of the result runs across all blocks of its block row, so these are gone
            // through again for each r.
            for (int block = b.rows.begin(row), end = b.rows.end(row); block < end; ++block)
                for (int c = 0; c < b.size; ++c) {
                    const T& value = b(block, r, c);
                    if (drop_zeros && is_zero(value)) continue;
                    if (with_values) a.val[count] = value;
                    a.col[count++] = b.rows.column(block) * b.size + c + a.base;
                }
            a.start[row * b.size + r + 1] = count + a.base;
        }
}

// --- Dense: its lower triangle, upper triangle or the whole ---

enum Part { lower = 0, upper = 1, whole = 2 };

// Columns from first up to, but not including, end; empty if first is not below end.
struct Span {
    int first, end;
};
// With 5 rows and 3 columns, row 4 has all 3 columns in the lower part and the empty span from 4
// to 3 in the upper one. An unknown part is empty as well.
Span part_of_row(int part, int row, int n) {
    if (part == lower) return {0, std::min(row + 1, n)};
    if (part == upper) return {row, n};
    return {0, part == whole ? n : 0};
}

// Returns 0, or the number, counted from 1, of the row in which the room ran out. The rows before
// it are then complete, with their pointers.
template <class T> int dense_to_rows(const int* job, int m, int n, const Matrix<T>& dense, const SparseRows<T>& a) {
    const bool pointers_only = job[5] == 0;
    // As an unsigned number, -1 becomes 4294967295.
    const unsigned room = job[4];  // a negative one sets no limit
    a.start[0] = job[2];
    if (job[3] != lower && job[3] != upper && job[3] != whole) return 0;
    unsigned count = 0;
    for (int i = 0; i < m; ++i) {
        const Span range = part_of_row(job[3], i, n);
        for (int j = range.first; j < range.end; ++j) {
            const T& value = dense(i, j);
            if (is_zero(value)) continue;
            // Counting alone ignores the room, so a first call can find out how much a second one
            // will need.
            if (!pointers_only) {
                if (count >= room) return i + 1;
                a.col[count] = j + a.base;
                a.val[count] = value;
            }
            ++count;
        }
        a.start[i + 1] = count + a.base;
    }
    return 0;
}

// Clears only the part chosen by job[3] but then stores every entry, wherever it lies. Elements
// outside that part keep their old values unless an entry hits them.
template <class T> int rows_to_dense(const int* job, int m, int n, const Matrix<T>& dense, const SparseRows<T>& a) {
    for (int i = 0; i < m; ++i) {
        const Span range = part_of_row(job[3], i, n);
        for (int j = range.first; j < range.end; ++j) dense(i, j) = T();
    }
    for (int i = 0; i < m; ++i)
        for (int p = a.begin(i), end = a.end(i); p < end; ++p) {
            const int j = a.column(p);
            // Stops at the first column outside the matrix and returns its row, counted from 1.
            // Entries before it have already been stored.
            if (j < 0 || j >= n) return i + 1;
            dense(i, j) = a.val[p];
        }
    return 0;
}

}  // namespace

// In the dense conversion job[1] is not a base but the layout: 0 has the dense matrix by rows,
// anything else by columns. There job[0] must be 0 or 1, and other values convert nothing and
// report 0.
#define EXPORT(p, T)                                                                                                 \
    ORX_EXPORT void orx_spblas_avx512_orx_##p##csrcsc(const int* job, const int* n, T* val, int* ja, int* ia,        \
                                                      T* cscval, int* cscrow, int* cscptr, int* info) {              \
        const SparseRows<T> rows{val, ja, ia, job[1]}, columns{cscval, cscrow, cscptr, job[2]};                      \
        transpose(*n, job[0] ? columns : rows, job[0] ? rows : columns, job[5] != 0);                                \
        *info = 0;                                                                                                   \
    }                                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_orx_##p##csrcoo(const int* job, const int* n, T* val, int* ja, int* ia,        \
                                                      int* nnz, T* cooval, int* coorow, int* coocol, int* info) {    \
        const SparseRows<T> rows{val, ja, ia, job[1]};                                                               \
        const Coordinates<T> coo{cooval, coorow, coocol, job[2]};                                                    \
        if (job[0]) coordinates_to_rows(job, *n, rows, coo, *nnz), *info = 0;                                        \
        else *info = rows_to_coordinates(job, *n, rows, coo, nnz);                                                   \
    }                                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_orx_##p##csrdia(const int* job, const int* m, T* val, int* ja, int* ia,        \
                                                      T* diaval, const int* ldiag, int* distance, int* ndiag,        \
                                                      T* remval, int* remja, int* remia, int* info) {                \
        const SparseRows<T> rows{val, ja, ia, job[1]};                                                               \
        const Diagonals<T> dia{diaval, *ldiag, distance, ndiag};                                                     \
        if (job[0]) diagonals_to_rows(job, *m, rows, dia);                                                           \
        else if (int status = rows_to_diagonals(job, *m, rows, dia, {remval, remja, remia, job[2]})) *info = status; \
    }                                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_orx_##p##csrsky(const int* job, const int* m, T* val, int* ja, int* ia,        \
                                                      T* skyval, int* skyptr, int* info) {                           \
        const SparseRows<T> rows{val, ja, ia, job[1]};                                                               \
        const Skyline<T> sky{skyval, skyptr, job[2], job[3] != 0};                                                   \
        if (job[0]) skyline_to_rows(*m, rows, sky);                                                                  \
        else rows_to_skyline(job, *m, rows, sky, info);                                                              \
    }                                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_orx_##p##csrbsr(const int* job, const int* m, const int* bs, const int* bld,   \
                                                      T* val, int* ja, int* ia, T* bsrval, int* bsrcol, int* bsrptr, \
                                                      int* info) {                                                   \
        const SparseRows<T> rows{val, ja, ia, job[1]};                                                               \
        const Blocks<T> blocks{{bsrval, bsrcol, bsrptr, job[2]}, *bs, *bld};                                         \
        *info = 0;                                                                                                   \
        if (job[0]) blocks_to_rows(job, *m, rows, blocks);                                                           \
        else *info = rows_to_blocks(job, *m, rows, blocks);                                                          \
    }                                                                                                                \
    ORX_EXPORT void orx_spblas_avx512_orx_##p##dnscsr(const int* job, const int* m, const int* n, T* a,              \
                                                      const int* lda, T* val, int* ja, int* ia, int* info) {         \
        const SparseRows<T> rows{val, ja, ia, job[2] != 0};                                                          \
        const Matrix<T> dense{a, job[1] ? 1 : *lda, job[1] ? *lda : 1};                                              \
        *info = job[0] == 0   ? dense_to_rows(job, *m, *n, dense, rows)                                              \
                : job[0] == 1 ? rows_to_dense(job, *m, *n, dense, rows)                                              \
                              : 0;                                                                                   \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx::spblas
