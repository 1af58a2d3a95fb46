// One test for all sparse kernels whose names follow the grammar of spblas/kind.hpp. It takes each name from the list
// of exports, reads it letter by letter, and judges what the kernel does by plain sums over the elements of op(A).
#include <algorithm>
#include <fstream>
#include <string>

#include "core/controls.hpp"
#include "core/layer.hpp"
#include "tests/fenced.hpp"
#include "tests/numbers.hpp"

namespace orx {
namespace {

// A kernel name taken apart into the letters that decide its operands and its meaning. In
// orx_spblas_avx512_dcsr0ntlnc__svout_seq the precision is d, the format csr, the base 0, then
// operation n, type t, triangle l, diagonal n, layout c, and the kind is svout_seq. Kernels
// without such names are described by hand in the block tests below.
struct Kernel {
    std::string name, format, kind;
    char precision, operation, type, triangle, diagonal, layout;
    int base;

    bool is(const char* letters) const { return std::string{operation, type, triangle, diagonal} == letters; }
    // Symmetric, Hermitian and anti-symmetric matrices store one triangle that stands for both, so
    // each element off the diagonal acts at two places.
    bool mirrors() const { return type == 's' || type == 'h' || type == 'a'; }
    // Tells whether the sizes of b and c change places. Mirrored matrices are square and handle
    // their operation letter in operation().
    bool transposes() const { return !mirrors() && (operation == 't' || operation == 'c'); }
    // For a Hermitian matrix the adjoint differs from the matrix itself just on the diagonal, and
    // there only when the diagonal is not real, which the random elements allow.
    bool is_adjoint() const { return type == 'h' && operation == 'c'; }
    bool solves() const { return kind[0] == 's'; }
    bool on_vectors() const { return kind[1] == 'v' || kind[0] == 'g'; }
    // The transpose of an anti-symmetric matrix is named after its own triangle.
    bool uses_lower() const { return (triangle == 'l') != (type == 'a' && operation == 't'); }
};

// Empty for names outside the grammar.
std::vector<Kernel> kernel_named(const std::string& name) {
    const std::string prefix = "orx_spblas_avx512_";
    // The length is checked first so that the letters at positions 0 to 9 and the two underscores
    // after them can be read. Returning a vector of none or one lets the caller loop over the
    // result without a separate test.
    if (name.size() < prefix.size() + 12 || name.compare(prefix.size() + 10, 2, "__") != 0) return {};
    const char* n = name.c_str() + prefix.size();
    return {{name, std::string(n + 1, 3), n + 12, n[0], n[5], n[6], n[7], n[8], n[9], n[4] - '0'}};
}

// Counts from 0 and leaves out its end, unlike the first and last that kernels receive. {2, 2} is
// empty.
struct Range {
    int first, end;
    bool has(int i) const { return first <= i && i < end; }
};

// One matrix element with its row and column from 0. A list may be in any order and may name a
// place twice; the checks add up whatever it holds.
template <class V> struct Element {
    int i, j;
    V v;
};
template <class V> using Elements = std::vector<Element<V>>;

// Whether a stored element takes part.
bool counts(const Kernel& kernel, int i, int j) {
    // Any diagonal letter other than n takes the stored diagonal out of the matrix: for u,
    // operation() puts ones in its place, otherwise it counts as zeros.
    if (kernel.type == 'g') return true;
    if (i == j) return kernel.diagonal == 'n';
    return kernel.type != 'd' && kernel.uses_lower() == (j < i);
}

// Elements that take no part are NaN. The diagonal is large enough to divide by.
template <class T> Element<T> element(const Kernel& kernel, int i, int j, Random& random) {
    // A NaN that enters the arithmetic spoils the result, so a kernel that uses an element outside
    // its triangle is caught by the ordinary comparison. Elements on a diagonal that counts get 2
    // added.
    T v = random.number<T>();
    return {i, j, counts(kernel, i, j) ? i == j ? v + T(2) : v : nan_of<T>()};
}

// Rows of every length that matters to vectors. Products get them unsorted and with gaps in the diagonal.
template <class T> Elements<T> scattered_elements(const Kernel& kernel, int m, int k, Random& random) {
    // For float w is 16, so the row lengths repeat as 16, 0, 3, 17, 67, 1, 15, 32, 5: empty rows,
    // whole vectors, and one element more or less than that. Shorter matrices cap them at k.
    const int w = 64 / sizeof(T), lengths[] = {w, 0, 3, w + 1, 4 * w + 3, 1, w - 1, 2 * w, 5};
    Elements<T> stored;
    std::vector<int> columns(k);
    for (int i = 0; i < m; ++i) {
        int count = std::min(lengths[i % 9], k);
        for (int j = 0; j < k; ++j) columns[j] = j;
        // Each position swaps with one at or after it, so the first count columns are a random
        // choice without repeats.
        for (int j = 0; j < k; ++j) std::swap(columns[j], columns[random.whole(j, k - 1)]);
        if (kernel.solves()) {
            // A solve needs its diagonal element in every row. If the choice missed it, it is
            // appended. There is room for that, since a row that already holds all k columns
            // cannot lack it. Solves then get their columns in ascending order.
            if (std::find(&columns[0], &columns[0] + count, i) == &columns[0] + count) columns[count++] = i;
            std::sort(&columns[0], &columns[0] + count);
        }
        for (int p = 0; p < count; ++p) stored.push_back(element<T>(kernel, i, columns[p], random));
    }
    return stored;
}

// op(A) from some of its stored elements; a diagonal of ones is added for the given rows.
template <class T> Elements<Exact<T>> operation(const Kernel& kernel, const Elements<T>& stored, Range unit) {
    Elements<Exact<T>> all;
    for (auto [i, j, v] : stored) {
        if (!counts(kernel, i, j)) continue;
        // What an element becomes on the other side of the diagonal: its conjugate, its negative
        // or itself. Diagonal elements are not mirrored, or they would count twice.
        Exact<T> a = exact(v), mirrored = kernel.type == 'h' ? exact(conj(v)) : kernel.type == 'a' ? -a : a;
        all.push_back({i, j, a});
        if (i != j && kernel.mirrors()) all.push_back({j, i, mirrored});
    }
    // The ones belong to the given rows and not to the whole matrix, because a kernel that works
    // on a slice of rows adds them for its own rows alone.
    if (kernel.diagonal == 'u')
        for (int i = unit.first; i < unit.end; ++i) all.push_back({i, i, Exact<T>(1)});
    // With rows, the transpose of a Hermitian matrix is its conjugate, even where the diagonal is not real.
    bool by_conjugation = kernel.type == 'h' && kernel.format == "csr";
    for (auto& [i, j, v] : all) {
        // Swapping and conjugating are separate steps. The letter s conjugates without swapping.
        // For a Hermitian adjoint both happen, which puts each mirrored pair back as it was and
        // leaves a conjugated diagonal.
        if (kernel.transposes() || (kernel.operation == 't' && !by_conjugation) || kernel.is_adjoint()) std::swap(i, j);
        if constexpr (is_complex<T>)
            if (kernel.operation == 'c' || kernel.operation == 's' || (kernel.operation == 't' && by_conjugation))
                v = std::conj(v);
    }
    return all;
}

// A dense matrix that ends at an unmapped page, with NaN between its rows or columns.
template <class T> struct Dense {
    // The array is sized by place(), which uses step and by_rows, so these have to stay declared
    // before it: members are initialized in the order of their declaration.
    int rows, columns, step;
    bool by_rows;
    Fenced<T> array;

    Dense(int rows, int columns, char layout, int gap, Random& random)
        : rows(rows),
          columns(columns),
          step((layout == 'c' ? columns : rows) + gap),
          by_rows(layout == 'c'),
          array(place(rows - 1, columns - 1) + 1) {
        // The gaps stay NaN. Read by mistake they spoil a result, and written by mistake they
        // differ in expect_rest. The gap after the last row or column does not exist, so the array
        // ends with the last element.
        std::fill(array.begin(), array.end(), nan_of<T>());
        for (int i = 0; i < rows; ++i)
            for (int j = 0; j < columns; ++j) array[place(i, j)] = random.number<T>();
    }
    int place(int i, int j) const { return by_rows ? i * step + j : i + j * step; }
    const T& operator()(int i, int j) const { return array[place(i, j)]; }
    T* data() { return array.data(); }
};

// What one call is asked for. A is m by k; the slice counts from 0.
template <class T> struct Case {
    // Depending on the kernel, the slice means rows of A, columns of the dense operands, stored
    // elements or block rows. The check for each format decides which.
    int m, k, n;
    Range slice;
    T alpha, beta;
};

constexpr const int* unread = nullptr;  // for arguments that a kernel must not look at

// One call of a kernel: its dense operands, and how they are judged afterwards. Vectors are matrices of one column.
template <class T> struct Trial : Case<T> {
    // The order of members matters here as well: the sizes and the layout of b and c are worked
    // out from kernel and from the base class. The kernel is held by reference and must outlive
    // the trial.
    const Kernel& kernel;
    // The slice as kernels take it, from 1 and with its last included: {1, 3} becomes 2 and 3, and
    // the empty {2, 2} becomes 3 and 2. Both are fixed on construction, so changing the slice
    // later would not move them.
    int b_rows, c_rows, first, last;
    Dense<T> b, c, before;

    Trial(const Kernel& kernel, const Case<T>& asked, Random& random)
        : Case<T>(asked),
          kernel(kernel),
          b_rows(kernel.transposes() ? this->m : this->k),
          c_rows(kernel.transposes() ? this->k : this->m),
          first(this->slice.first + 1),
          last(this->slice.end),
          b(b_rows, this->n, layout(), gap(), random),
          c(c_rows, this->n, layout(), gap(), random),
          before(c) {}

    char layout() const { return kernel.on_vectors() ? 'f' : kernel.layout; }
    // Vectors are passed without a step, so their elements must lie side by side. With m = 1 the
    // steps are the smallest that the sizes allow.
    int gap() const { return kernel.on_vectors() || this->m == 1 ? 0 : 3; }
    Range whole() const { return {0, kernel.on_vectors() ? 1 : this->n}; }

    // With beta zero the old result must not be read.
    void scales() {
        // Must run before the call, and not for solves, whose right-hand side is in c. The copy is
        // renewed so that untouched NaNs compare equal afterwards.
        if (is_zero(this->beta)) std::fill(c.array.begin(), c.array.end(), nan_of<T>());
        before = c;
    }
    template <class... Arguments> void call(Arguments... arguments) {
        // The function type is built from the arguments given, so their number, order and pointer
        // types must be those of the kernel. A null pointer that stands for a number therefore
        // needs the type of that argument.
        layer_function<void(Arguments...)>(kernel.name)(arguments...);
    }

    // c = alpha * a * b + beta * before in these rows and columns, everything else as it was.
    void expect_product(const Elements<Exact<T>>& a, Range rows, Range columns) {
        // Beside each sum runs the sum of the magnitudes of its terms, against which the error is
        // measured. Where large terms cancel, a small result may thus be off by more than its own
        // last bits.
        std::vector<Exact<T>> sum(c.array.size());
        std::vector<long double> size(c.array.size());
        auto add = [&](int place, Exact<T> term) { sum[place] += term, size[place] += std::abs(term); };
        for (auto [i, j, v] : a)
            for (int q = columns.first; q < columns.end; ++q)
                add(c.place(i, q), exact(this->alpha) * v * exact(b(j, q)));
        for (int i = rows.first; i < rows.end; ++i)
            for (int j = columns.first; j < columns.end; ++j) {
                int place = c.place(i, j);
                // With beta zero, before may be filled with NaN, and NaN times zero is still NaN,
                // so the term has to be left out and not merely multiplied.
                if (!is_zero(this->beta)) add(place, exact(this->beta) * exact(before(i, j)));
                ASSERT_LE(roundings(c(i, j), sum[place], size[place]), 8) << "at " << i << ", " << j;
            }
        expect_rest(rows, columns);
    }

    // a * c = alpha * before in these columns, everything else as it was.
    void expect_solution(const Elements<Exact<T>>& a, const T& alpha, Range columns) {
        // The solution is put back into the equation and the remainder compared with zero. That
        // judges the solve without a second solver, and random triangles that magnify errors do
        // not make it fail, because the magnitudes of the terms grow along with the solution.
        for (int q = columns.first; q < columns.end; ++q) {
            std::vector<Exact<T>> rest(c_rows);
            std::vector<long double> size(c_rows);
            auto add = [&](int i, Exact<T> term) { rest[i] += term, size[i] += std::abs(term); };
            for (int i = 0; i < c_rows; ++i) add(i, -exact(alpha) * exact(before(i, q)));
            for (auto [i, j, v] : a) add(i, v * exact(c(j, q)));
            for (int i = 0; i < c_rows; ++i) ASSERT_LE(roundings(T(0), rest[i], size[i]), 8) << "at " << i << ", " << q;
        }
        expect_rest({0, c_rows}, columns);
    }

    // Goes over the whole array, gaps included. Bits are compared because NaN is unequal to itself
    // and a rewritten zero could change its sign.
    void expect_rest(Range rows, Range columns) {
        std::vector<bool> written(c.array.size());
        for (int i = rows.first; i < rows.end; ++i)
            for (int j = columns.first; j < columns.end; ++j) written[c.place(i, j)] = true;
        for (size_t p = 0; p < written.size(); ++p)
            ASSERT_TRUE(written[p] || same_bits(c.array[p], before.array[p])) << "written at position " << p;
    }
};

// Lays the elements out in compressed rows and calls the kernel with the argument list of its
// kind. The trial comes by value, and the pointers taken below point into this copy, so the
// expectations must use the same t.
template <class T> void check_csr(Trial<T> t, Random& random) {
    const Kernel& kernel = t.kernel;
    auto stored = scattered_elements<T>(kernel, t.m, t.k, random);
    Fenced<T> values(stored.size());
    Fenced<int> columns(stored.size()), begins(t.m), ends(t.m);
    const int origin = 5;  // positions are relative to the first one
    for (int i = 0, p = 0; i < t.m; ++i) {
        // With rows of 16, 0 and 3 elements the bounds are 5 to 21, 21 to 21 and 21 to 24. An
        // empty row has equal bounds.
        begins[i] = p + origin;
        for (; p < int(stored.size()) && stored[p].i == i; ++p)
            values[p] = stored[p].v, columns[p] = stored[p].j + kernel.base;
        ends[i] = p + origin;
    }
    const T *alpha = &t.alpha, *beta = &t.beta, *val = values.data();
    const int *first = &t.first, *last = &t.last, *m = &t.m, *n = &t.n, *ldb = &t.b.step, *ldc = &t.c.step;
    const int *indx = columns.data(), *pntrb = begins.data(), *pntre = ends.data();
    T *b = t.b.data(), *c = t.c.data();
    Range a_rows{0, t.m}, c_rows{0, t.c_rows};
    // Here a stored row also writes to rows of c other than its own, so a slice of rows can change
    // all of c.
    bool scatters = kernel.mirrors() || kernel.transposes();
    if (!kernel.solves()) t.scales();

    if (kernel.kind == "mvout_seq") {
        t.call(m, &t.c_rows, alpha, val, indx, pntrb, pntre, b, c, beta);
        t.expect_product(operation(kernel, stored, a_rows), c_rows, t.whole());
    } else if (kernel.kind == "mvout_par") {
        // An upper symmetric slice touches no row before its first. With 69 rows and the slice
        // {34, 69}, both vectors are passed from element 34 on and 35 elements are scaled.
        int skipped = kernel.is("nsun") ? t.slice.first : 0, scaled = t.c_rows - skipped;  // vectors begin at the slice
        t.call(first, last, unread, scatters ? &scaled : unread, alpha, val, indx, pntrb, pntre, b + skipped,
               c + skipped, beta);
        // The slice is one of rows of A, so only its elements are expected to take part. If the
        // kernel scatters, the rest of c is still scaled by beta; if not, rows outside the slice
        // must stay as they were.
        std::erase_if(stored, [&](auto& e) { return !t.slice.has(e.i); });
        t.expect_product(operation(kernel, stored, t.slice), scatters ? Range{skipped, t.c_rows} : t.slice, t.whole());
    } else if (kernel.kind == "gemvout_par") {
        Fenced<int> pntr(t.m + 1);  // each row ends where the next one begins
        std::copy(begins.begin(), begins.end(), pntr.begin());
        pntr[t.m] = ends[t.m - 1];
        // This kind takes neither alpha nor beta and overwrites its result, so the expectation is
        // set to 1 and 0 after scales() has already run.
        t.alpha = T(1), t.beta = T(0);
        t.call(first, last, unread, unread, (const T*)nullptr, val, indx, pntr.data(), unread, b, c);
        std::erase_if(stored, [&](auto& e) { return !t.slice.has(e.i); });
        t.expect_product(operation(kernel, stored, t.slice), t.slice, t.whole());
    } else if (kernel.kind == "mmout_seq") {
        t.call(m, n, unread, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta);
        t.expect_product(operation(kernel, stored, a_rows), c_rows, t.whole());
    } else if (kernel.kind == "mmout_par") {
        // A plain product with operands by rows is shared out by rows of A. Every other one is
        // shared out by columns of b and c, with the whole of A in use. The sizes that a form has
        // no need for are passed as unread.
        bool by_rows = kernel.type == 'g' && !scatters && kernel.layout == 'c';
        t.call(first, last, by_rows ? unread : m, by_rows ? n : unread, kernel.transposes() ? &t.k : unread, alpha, val,
               indx, pntrb, pntre, b, ldb, c, ldc, beta);
        if (by_rows) std::erase_if(stored, [&](auto& e) { return !t.slice.has(e.i); });
        auto a = operation(kernel, stored, a_rows);
        if (by_rows) t.expect_product(a, t.slice, t.whole());
        else t.expect_product(a, c_rows, t.slice);
    } else if (kernel.kind == "svout_seq") {
        // Only the diagonal solve scales its right-hand side. The triangular ones get a null alpha
        // and are judged with 1.
        t.call(m, kernel.type == 'd' ? alpha : nullptr, val, indx, pntrb, pntre, c);
        t.expect_solution(operation(kernel, stored, a_rows), kernel.type == 'd' ? t.alpha : T(1), t.whole());
    } else if (kernel.kind == "smout_par") {
        int col_base = random.whole(-2, 2);
        // The shift has opposite signs in the two bases. For column 4 and a shift of 2, a kernel
        // that counts from 1 finds 5 - 2 = 3 and one that counts from 0 finds 4 + 2 = 6. The
        // columns change in place, so indx already points to the shifted ones.
        for (int& column : columns) column += kernel.base ? -col_base : col_base;
        t.call(first, last, m, n, kernel.type == 'd' ? alpha : nullptr, val, indx, pntrb, pntre, c, ldc, &col_base);
        t.expect_solution(operation(kernel, stored, a_rows), kernel.type == 'd' ? t.alpha : T(1), t.slice);
    } else ADD_FAILURE() << "unknown kind";
}

template <class T> void check_coo(Trial<T> t, Random& random) {
    const Kernel& kernel = t.kernel;
    auto stored = scattered_elements<T>(kernel, t.m, t.k, random);
    // Each element swaps with one at or before it, which leaves the whole list in random order.
    // Coordinates promise no order, not even for solves.
    for (size_t p = 1; p < stored.size(); ++p) std::swap(stored[p], stored[random.whole(0, int(p))]);
    const int nnz = int(stored.size());
    Fenced<T> values(nnz);
    Fenced<int> rows(nnz), columns(nnz);
    for (int p = 0; p < nnz; ++p)
        values[p] = stored[p].v, rows[p] = stored[p].i + kernel.base, columns[p] = stored[p].j + kernel.base;
    const T *alpha = &t.alpha, *beta = &t.beta, *val = values.data(), *no_alpha = nullptr;
    const int *first = &t.first, *last = &t.last, *m = &t.m, *ldb = &t.b.step, *ldc = &t.c.step;
    const int *rowind = rows.data(), *colind = columns.data();
    // The number of rows is needed for a unit diagonal, for a solve and for matrix operands. Other
    // products get by with the coordinates, so a kernel that still reads it fails.
    const int* size = kernel.diagonal == 'u' || kernel.solves() || kernel.kind[1] == 'm' ? m : unread;
    T *b = t.b.data(), *c = t.c.data();
    Range every_row{0, t.m};
    // Of the products here, mmout_par alone takes a beta. The others add to c, which the
    // expectation expresses as beta 1.
    if (kernel.kind == "mmout_par") t.scales();
    else if (!kernel.solves()) t.beta = T(1);

    if (kernel.kind == "mvout_par") {
        bool slices = kernel.mirrors() || (kernel.type == 'g' && kernel.base == 1);  // by elements
        t.call(slices ? first : unread, slices ? last : unread, size, unread, alpha, val, rowind, colind,
               slices ? unread : &nnz, b, c);
        // These kernels share out the stored elements themselves. The slice {34, 69} means the
        // 35th to the 69th element in their shuffled order, whatever rows they are in.
        if (slices) stored = Elements<T>(&stored[0] + t.slice.first, &stored[0] + t.slice.end);
        t.expect_product(operation(kernel, stored, every_row), every_row, t.whole());
    } else if (kernel.kind == "mvout_seq") {
        t.call(size, unread, alpha, val, rowind, colind, &nnz, b, c);
        t.expect_product(operation(kernel, stored, every_row), every_row, t.whole());
    } else if (kernel.kind == "mmout_par" && kernel.base == 1 && kernel.layout == 'c') {
        return;  // the form with work arrays has a test of its own
    } else if (kernel.kind == "mmout_par") {
        t.call(first, last, m, kernel.type == 't' ? &t.k : unread, alpha, val, rowind, colind, &nnz, b, ldb, c, ldc,
               beta);
        t.expect_product(operation(kernel, stored, every_row), every_row, t.slice);
    } else if (kernel.kind == "svout_seq") {
        t.call(m, unread, no_alpha, val, rowind, colind, &nnz, unread, c);
        t.expect_solution(operation(kernel, stored, every_row), T(1), t.whole());
    } else if (kernel.kind == "smout_par") {
        t.call(first, last, m, unread, no_alpha, val, rowind, colind, &nnz, c, ldc);
        t.expect_solution(operation(kernel, stored, every_row), T(1), t.slice);
    } else ADD_FAILURE() << "unknown kind";
}

template <class T> void check_dia(Trial<T> t, Random& random) {
    const Kernel& kernel = t.kernel;
    // Sizes are those of op(A); some diagonals lie outside of a small matrix.
    std::vector<int> distances{-t.m + 1, -9, -8, 0, 7, 11, t.k - 1};
    // With m = 1 the list above would hold 0 more than once and be out of order, so a short one
    // with a single diagonal inside the matrix takes its place.
    if (t.m == 1) distances = {-3, 0, 2};
    const int ndiag = int(distances.size()), lval = t.m + 2;
    Elements<T> stored;
    // Each diagonal takes m + 2 places, but the last one ends after m so that it meets the
    // unmapped page. Seven diagonals of 69 rows take 6 * 71 + 69 = 495 places.
    Fenced<T> values((ndiag - 1) * lval + t.m);
    std::fill(values.begin(), values.end(), nan_of<T>());
    for (int d = 0; d < ndiag; ++d)
        for (int i = 0; i < t.m; ++i)
            if (int j = i + distances[d]; j >= 0 && j < t.k) {
                stored.push_back(element<T>(kernel, i, j, random));
                values[d * lval + i] = stored.back().v;
            }
    Fenced<int> idiag(distances);
    // The diagonals of the triangle that a solve uses, and the main one, counted from 1.
    const int main = int(std::find(distances.begin(), distances.end(), 0) - distances.begin()) + 1;
    const int from = kernel.uses_lower() ? 1 : main + 1, to = kernel.uses_lower() ? main - 1 : ndiag;
    // The position of the main diagonal goes into the argument for its own triangle. The other
    // one, and both for a unit diagonal, are unread.
    const int* upper_main = kernel.diagonal == 'n' && !kernel.uses_lower() ? &main : unread;
    const int* lower_main = kernel.diagonal == 'n' && kernel.uses_lower() ? &main : unread;

    const T *alpha = &t.alpha, *val = values.data(), *no_beta = nullptr;
    const int *first = &t.first, *last = &t.last, *ldb = &t.b.step, *ldc = &t.c.step, *n = &t.n;
    const int *m = &t.c_rows, *k = &t.b_rows;
    T *b = t.b.data(), *c = t.c.data();
    auto a = operation(kernel, stored, {0, t.m});
    Range rows{0, t.c_rows};
    t.beta = T(1);

    if (kernel.kind == "mvout_par") {
        t.call(unread, unread, m, k, alpha, val, &lval, idiag.data(), &ndiag, b, c);
        t.expect_product(a, rows, t.whole());
    } else if (kernel.kind == "mmout_par") {
        t.call(first, last, m, k, alpha, val, &lval, idiag.data(), &ndiag, b, ldb, no_beta, c, ldc);
        t.expect_product(a, rows, t.slice);
    } else if (kernel.kind == "svout_seq") {
        // The diagonal solve has an argument list of its own: it gets the number of diagonals,
        // whereas a triangular one gets the range from and to and the position of the main
        // diagonal.
        if (kernel.type == 'd') t.call(m, val, &lval, idiag.data(), &ndiag, c);
        else t.call(m, val, &lval, idiag.data(), c, &from, &to, upper_main, lower_main);
        t.expect_solution(a, T(1), t.whole());
    } else if (kernel.kind == "smout_par") {
        t.call(first, last, m, val, &lval, idiag.data(), &ndiag, c, ldc, &from, &to, upper_main, lower_main);
        t.expect_solution(a, T(1), t.slice);
    } else if (kernel.kind == "smout_seq") {
        t.call(m, n, val, &lval, idiag.data(), &ndiag, c, ldc);
        t.expect_solution(a, T(1), t.whole());
    } else ADD_FAILURE() << "unknown kind";
}

// Some blocks of every block row, the diagonal one always, in ascending order.
template <class T> struct Blocks {
    // The same matrix twice: stored lists its elements at their true places for the expectation,
    // while the arrays hold it as a kernel reads it.
    Elements<T> stored;
    Fenced<T> val;
    Fenced<int> indx, pntrb, pntre;

    // index(j) is what stands in indx for block column j.
    template <class Index> Blocks(const Kernel& kernel, int rows, int columns, int lb, bool by_rows, Index index,
                                  Random& random, bool in_columns = false)
        : val(0), indx(0), pntrb(rows), pntre(rows) {
        std::vector<T> values;
        std::vector<int> places;
        // Block positions start from 3, so a kernel must subtract the first of pntrb before it
        // uses them.
        const int origin = 3;
        for (int i = 0; i < rows; ++i) {
            pntrb[i] = int(places.size()) + origin;
            for (int j = 0; j < columns; ++j) {
                // In block row 1, for instance, 2 + 1 is divisible by 3 but the diagonal block
                // stays, while block 4 is left out since 2 + 4 is divisible too.
                if (i != j && (2 * i + j) % 3 == 0) continue;
                places.push_back(index(j));
                for (int q = 0; q < lb * lb; ++q) {
                    // With blocks of 2, the second value is row 0, column 1 when blocks are stored
                    // by rows, and row 1, column 0 when by columns. With in_columns the outer loop
                    // runs over block columns, so i and j change roles in the true place.
                    int r = by_rows ? q / lb : q % lb, s = by_rows ? q % lb : q / lb;
                    int row = (in_columns ? j : i) * lb + r, column = (in_columns ? i : j) * lb + s;
                    stored.push_back(element<T>(kernel, row, column, random));
                    values.push_back(stored.back().v);
                }
            }
            pntre[i] = int(places.size()) + origin;
        }
        val = Fenced<T>(values), indx = Fenced<int>(places);
    }
};

template <class T> void check_bsr(const Kernel& kernel) {
    Random random;
    const T alpha = random.number<T>(), beta = random.number<T>();
    const int base = kernel.base;
    for (int lb : {1, 2, 3, 4, 5, 6, 7, 8, 10, 14, 17, 18})
        for (Range slice : {Range{0, 5}, {1, 3}, {2, 2}}) {
            SCOPED_TRACE(testing::Message() << kernel.name << ": blocks of " << lb << ", slice from " << slice.first);
            bool general = kernel.kind == "gemvout_par";
            // The general product gets more block columns than block rows, so that exchanged sizes
            // show. The other types need a square matrix.
            const int k = general ? 7 : 5;
            Blocks<T> a(
                kernel, 5, k, lb, !base, [=](int j) { return j + base; }, random);
            // For the general product even block sizes test beta zero and odd ones a random beta,
            // so both cases occur on small and large blocks.
            Trial<T> t(kernel, {5 * lb, k * lb, 1, slice, alpha, lb % 2 || !general ? beta : T(0)}, random);
            int skipped = kernel.is("nsun") ? slice.first * lb : 0;
            // The slice counts block rows, while the expectation needs rows of elements: for
            // blocks of 3, {1, 3} becomes {3, 9}.
            Range rows{slice.first * lb, slice.end * lb};
            if (general) {
                t.scales();
                t.call(&t.first, &t.last, unread, &lb, &t.alpha, a.val.data(), a.indx.data(), a.pntrb.data(),
                       a.pntre.data(), t.b.data(), &t.beta, t.c.data());
            } else {
                t.beta = T(1);
                t.call(&t.first, &t.last, unread, &lb, &t.alpha, a.val.data(), a.indx.data(), a.pntrb.data(),
                       a.pntre.data(), t.b.data() + skipped, t.c.data() + skipped);
            }
            std::erase_if(a.stored, [&](auto& e) { return !rows.has(e.i); });
            t.expect_product(operation(kernel, a.stored, rows), general ? rows : Range{0, t.c_rows}, t.whole());
            if (testing::Test::HasFailure()) return;
        }
}

template <class T> void check(const Kernel& kernel) {
    Random random;
    // For float w is 16, so the order is 69, enough for the longest row of 67, and there are 19
    // columns, a full vector and three more.
    const int w = 64 / sizeof(T), order = 4 * w + 5, n = kernel.on_vectors() ? 1 : w + 3;
    const int other = kernel.type == 'g' ? order + 9 : order, sliced = kernel.on_vectors() ? order : n;
    // With a single row of A there is just one thing to share out when slices are rows or
    // elements. Where slices are columns, a part of them that starts after the first is taken.
    const Range one_row =
        kernel.on_vectors() || (kernel.type == 'g' && kernel.layout == 'c') ? Range{0, 1} : Range{1, n / 2};
    const T alpha = random.number<T>(), beta = random.number<T>();
    // Besides ordinary numbers the cases cover both signs of zero for beta, alpha zero with beta
    // 1, an empty slice, slices that begin or end inside, and a matrix of one element. General
    // matrices are also taken wider than high and higher than wide.
    for (const Case<T>& asked : std::vector<Case<T>>{{order, order, n, {0, sliced}, alpha, beta},
                                                     {order, other, n, {1, sliced / 2}, alpha, T(0)},
                                                     {other, order, n, {0, sliced}, T(0), T(1)},
                                                     {order, order, n, {sliced / 2, sliced}, alpha, T(-0.0)},
                                                     {order, order, n, {2, 2}, alpha, beta},
                                                     {1, 1, 1, {0, 1}, alpha, beta},
                                                     {1, 1, n, one_row, alpha, beta}}) {
        SCOPED_TRACE(testing::Message() << kernel.name << ": " << asked.m << " x " << asked.k << ", " << asked.n
                                        << " columns, slice " << asked.slice.first << " to " << asked.slice.end
                                        << ", alpha " << asked.alpha << ", beta " << asked.beta);
        Trial<T> trial(kernel, asked, random);
        if (kernel.format == "csr") check_csr(trial, random);
        else if (kernel.format == "coo") check_coo(trial, random);
        else if (kernel.format == "dia") check_dia(trial, random);
        else ADD_FAILURE() << "unknown format";
        // A failed ASSERT leaves only the function it stands in, so failures have to be looked for
        // here to stop at the first case that goes wrong.
        if (testing::Test::HasFailure()) return;
    }
}

TEST(SparseKernels, DoWhatTheirNamesSay) {
    // The path is relative to the working directory. If the list cannot be opened the loop does
    // not run, and the count at the end turns that into a failure.
    std::ifstream names("exports/spblas.txt");
    int checked = 0;
    for (std::string name; std::getline(names, name);)
        for (const Kernel& kernel : kernel_named(name)) {
            // The argument serves only to carry the element type that the precision letter
            // selects.
            auto check_as = [&](auto t) {
                if (kernel.format == "bsr") check_bsr<decltype(t)>(kernel);
                else check<decltype(t)>(kernel);
            };
            if (kernel.precision == 's') check_as(float());
            if (kernel.precision == 'd') check_as(double());
            if (kernel.precision == 'c') check_as(std::complex<float>());
            if (kernel.precision == 'z') check_as(std::complex<double>());
            if (HasFailure()) return;
            ++checked;
        }
    EXPECT_GT(checked, 0) << "no list of names";
}

// Threads share a product by slices: whichever they take, the result is the same to the last bit, with memory and
// without.
TEST(SparseKernels, SlicesAddUpToTheWhole) {
    using T = std::complex<float>;
    Random random;
    const int m = 40, n = 27;
    for (const char* code : {"ng__c", "ng__f", "tg__c", "tg__f", "nslnf", "nhuuc", "stunf"}) {
        const Kernel kernel = kernel_named(std::string("orx_spblas_avx512_ccsr0") + code + "__mmout_par").at(0);
        auto stored = scattered_elements<T>(kernel, m, m, random);
        std::vector<T> val;
        std::vector<int> indx, pntr{0};
        // One array serves for both bounds: the call passes it from element 0 for the beginnings
        // and from element 1 for the ends. The row's end is appended in the step of the loop,
        // after its elements.
        for (int i = 0, p = 0; i < m; ++i, pntr.push_back(p))
            for (; p < int(stored.size()) && stored[p].i == i; ++p)
                val.push_back(stored[p].v), indx.push_back(stored[p].j);
        // Of these codes only ng__c is sliced by the 40 rows; the others are sliced by the 27
        // columns.
        const bool by_rows = std::string(code) == "ng__c";
        const Dense<T> b(m, n, kernel.layout, 0, random), before(m, n, kernel.layout, 0, random);
        const T alpha = random.number<T>(), beta = random.number<T>();
        Dense<T> whole = before, pieces = before;
        auto multiply = [&](Dense<T>& c, int first, int last) {
            layer_function<void(const int*, const int*, const int*, const int*, const int*, const T*, const T*,
                                const int*, const int*, const int*, const T*, const int*, T*, const int*, const T*)>(
                kernel.name)(&first, &last, &m, &n, &m, &alpha, val.data(), indx.data(), &pntr[0], &pntr[1],
                             b.array.data(), &b.step, c.data(), &c.step, &beta);
        };
        const int end = by_rows ? m : n;
        multiply(whole, 1, end);
        // The pieces have 1, 10 and the remaining rows or columns, so that vectors fall
        // differently than in the whole. Since beta is neither 0 nor 1 in general, a piece that
        // scaled beyond its own part would show.
        multiply(pieces, 1, 1), multiply(pieces, 2, 11), multiply(pieces, 12, end);
        EXPECT_TRUE(same_bits(whole.array, pieces.array, 0, whole.array.size())) << code;
        for (int request : {1, 2}) {
            Dense<T> refused = before;
            // The kernel must then do without the memory it asked for. Equal bits are required
            // because threads that were refused memory and threads that were not may work on the
            // same product.
            orx_core_refuse_memory(request, 1);
            multiply(refused, 1, end);
            EXPECT_TRUE(same_bits(whole.array, refused.array, 0, whole.array.size())) << code;
        }
        orx_core_refuse_memory(0, 0);
    }
}

// Columns in ascending order, the diagonal element at one end of the row or missing.
TEST(SparseKernels, AddASymmetricProductByOneTriangle) {
    auto call = layer_function<void(const int*, const int*, const double*, const int*, const int*, const double*,
                                    double*, const void*, const int*)>("orx_spblas_avx512_dcsrsymmvs");
    Random random;
    const int n = 45;
    for (int lower : {0, 1})
        for (int base : {0, 1}) {
            std::vector<double> val, x = random.numbers<double>(n), y = random.numbers<double>(n);
            // The kernel adds to y, so the expected sums begin with its old values and collect the
            // products in higher precision.
            std::vector<long double> expected(y.begin(), y.end());
            std::vector<int> indx, pntr{0};
            for (int i = 0; i < n; ++i) {
                for (int j = lower ? 0 : i; j < (lower ? i + 1 : n); ++j) {
                    if ((i * j + i) % 3 == 1) continue;
                    val.push_back(random.number<double>());
                    indx.push_back(j + base);
                    // An element off the diagonal is used for its own row and, mirrored, for the
                    // row of its column. The diagonal is used once.
                    expected[i] += (long double)val.back() * x[j];
                    if (i != j) expected[j] += (long double)val.back() * x[i];
                }
                // Row bounds count from 0 for either base; the base shifts the column indices
                // alone.
                pntr.push_back(int(val.size()));
            }
            call(&lower, &n, val.data(), indx.data(), pntr.data(), x.data(), y.data(), nullptr, &base);
            for (int i = 0; i < n; ++i) EXPECT_LE(roundings(y[i], expected[i], n), 2) << i;
        }
}

// --- Block kernels that learn from integers what to do ---

template <class T> struct BlockKernels : testing::Test {};
TYPED_TEST_SUITE(BlockKernels, AllTypes);

// A kernel and the code that says what it should do for one choice of integers. "0" for the diagonal is zeros.
struct Choice {
    // The flags are the leading integers of the call, one or three of them. An empty code means
    // that the kernel should do nothing for these integers and leave c as it was.
    const char *name, *code;
    std::vector<int> flags;
};

template <class T> std::string precise(const char* name) {
    std::string exported = std::string("orx_spblas_avx512_") + name;
    // The type is told by its size: 8 bytes is c among complex numbers, 4 bytes is s among real
    // ones. A name without a question mark makes at() throw.
    exported.at(exported.find('?')) = is_complex<T> ? (sizeof(T) == 8 ? 'c' : 'z') : (sizeof(T) == 4 ? 's' : 'd');
    return exported;
}

TYPED_TEST(BlockKernels, MultiplyAsTheirFlagsSay) {
    using T = TypeParam;
    Random random;
    // A single flag of 1 means the plain product and 0 the transpose. For other values the general
    // forms take the conjugate transpose, except that the cspblas one does nothing for 7.
    std::vector<Choice> choices{
        {"?bsrmmgen", "ng__", {1}},          {"?bsrmmgen", "tg__", {0}},          {"?bsrmmgen", "cg__", {2}},
        {"?bsrmmgen", "cg__", {7}},          {"cspblas_?bsrmmgen", "ng__", {1}},  {"cspblas_?bsrmmgen", "tg__", {0}},
        {"cspblas_?bsrmmgen", "cg__", {2}},  {"cspblas_?bsrmmgen", "", {7}},      {"?bsrmmdiag", "nd_n", {1}},
        {"?bsrmmdiag", "nd_u", {0}},         {"cspblas_?bsrmmdiag", "nd_n", {1}}, {"cspblas_?bsrmmdiag", "nd_u", {2}},
        {"?bsrmmskew", "nal_", {1}},         {"?bsrmmskew", "nau_", {0}},         {"cspblas_?bsrmmskew", "nal_", {1}},
        {"cspblas_?bsrmmskew", "nau_", {-1}}};
    // The flags are operation, triangle and diagonal. In each, 1 selects plain, lower or stored,
    // and other numbers select the opposite, which is why 0, 2 and 7 are all tried.
    for (const char* name : {"?bsrmmtr", "cspblas_?bsrmmtr"})
        for (auto [code, flags] : std::vector<std::pair<const char*, std::vector<int>>>{{"ntln", {1, 1, 1}},
                                                                                        {"ntlu", {1, 1, 0}},
                                                                                        {"ntun", {1, 0, 1}},
                                                                                        {"ntuu", {1, 2, 2}},
                                                                                        {"ttln", {0, 1, 1}},
                                                                                        {"ttlu", {2, 1, 0}},
                                                                                        {"ttun", {7, 0, 1}},
                                                                                        {"ttuu", {0, 0, 0}}})
            choices.push_back({name, code, flags});
    // Here the operation counts differently: 0 and 1 both give the plain product, 2 the conjugated
    // one and 3 none. For the diagonal, 1 takes the stored elements, 2 ones and 0 zeros.
    for (const char* name : {"?bsrmmsym", "cspblas_?bsrmmsym"})
        for (auto [code, flags] : std::vector<std::pair<const char*, std::vector<int>>>{
                 {"nsln", {0, 1, 1}}, {"nsun", {1, 0, 2}}, {"csl0", {2, 1, 0}}, {"csun", {2, 2, 1}}, {"", {3, 1, 1}}})
            choices.push_back({name, code, flags});
    if (is_complex<T>)
        for (const char* name : {"?bsrmmher", "cspblas_?bsrmmher"})
            for (auto [code, flags] : std::vector<std::pair<const char*, std::vector<int>>>{{"nhln", {0, 1, 1}},
                                                                                            {"thun", {1, 0, 1}},
                                                                                            {"chln", {2, 1, 2}},
                                                                                            {"nhu0", {0, 0, 0}},
                                                                                            {"", {-1, 1, 1}}})
                choices.push_back({name, code, flags});

    for (const Choice& choice : choices)
        for (int lb : {1, 2, 3, 5, 8, 17})
            for (int n : {1, 3, 19}) {
                const int base = choice.name[0] == '?', kind = int(std::string(choice.name).find("bsrmm")) + 5;
                const std::string type = choice.name + kind;
                // In these three families the forms that count from 1 work on one vector and take
                // no number of columns, so larger n does not apply to them.
                if (base && n > 1 && (type == "diag" || type == "skew" || type == "tr")) continue;
                SCOPED_TRACE(testing::Message() << choice.name << " " << choice.flags[0] << ", blocks of " << lb << ", "
                                                << n << " columns");
                const std::string code = *choice.code ? choice.code : "ng__";
                const Kernel kernel{precise<T>(choice.name), "bsr", "mm", 0, code[0], code[1], code[2], code[3],
                                    base ? 'f' : 'c',        base};
                // Block columns are shifted in opposite directions by base: block 0 is stored as 0
                // + 1 - 2 = -1 when counting from 1, and as 0 + 2 = 2 when counting from 0.
                const int blocks = 4, shift = 2;
                Blocks<T> a(
                    kernel, blocks, blocks, lb, !base, [=](int j) { return base ? j + 1 - shift : j + shift; }, random);
                Trial<T> t(kernel, {blocks * lb, blocks * lb, n, {0, n}, random.number<T>(), T(1)}, random);
                // A single column is passed without a step. In the layout by rows its elements
                // would be separated by gaps, so it is replaced by a dense vector, and before has
                // to follow for the comparison.
                if (n == 1 && !base) t.b = t.c = Dense<T>(blocks * lb, 1, 'f', 0, random), t.before = t.c;
                const int *flag = choice.flags.data(), *ldb = n == 1 ? unread : &t.b.step,
                          *ldc = n == 1 ? unread : &t.c.step;
                const int* columns = base && (type == "diag" || type == "skew" || type == "tr") ? unread : &n;
                if (choice.flags.size() == 1)
                    t.call(flag, &blocks, columns, &lb, &t.alpha, a.val.data(), a.indx.data(), a.pntrb.data(),
                           a.pntre.data(), t.b.data(), ldb, t.c.data(), ldc, &shift);
                else
                    t.call(flag, flag + 1, flag + 2, &blocks, columns, &lb, &t.alpha, a.val.data(), a.indx.data(),
                           a.pntrb.data(), a.pntre.data(), t.b.data(), ldb, t.c.data(), ldc, &shift);
                auto expected = operation(kernel, a.stored, Range{0, blocks * lb});
                if (!*choice.code) expected.clear();
                t.expect_product(expected, {0, blocks * lb}, {0, n});
                if (testing::Test::HasFailure()) return;
            }
}

TYPED_TEST(BlockKernels, SweepAndScaleByTheDiagonal) {
    using T = TypeParam;
    Random random;
    for (const char* name : {"?bsr_gauss", "?bsr_cspblas_gauss", "?bsc_gauss", "?bsc_cspblas_gauss", "?bsr_invdiag",
                             "?bsr_cspblas_invdiag"})
        for (const char* code : {"ntln", "ntlu", "ntun", "ntuu"})
            for (int lb : {1, 2, 3, 5, 8, 17})
                for (int n : {1, 3, 19}) {
                    const std::string which = name;
                    const int base = which.find("cspblas") == which.npos, blocks = 4, shift = 1;
                    const bool in_columns = which[3] == 'c', scales = which.find("invdiag") != which.npos;
                    const int forward = code[2] == 'l', divides = code[3] == 'n';
                    // Dividing by the diagonal involves no triangle, so one of the four codes is
                    // enough, and the form that counts from 1 takes a single vector.
                    if (scales && (!forward || !divides || (base && n > 1))) continue;
                    SCOPED_TRACE(testing::Message()
                                 << name << " " << code << ", blocks of " << lb << ", " << n << " columns");
                    const Kernel kernel{precise<T>(name),
                                        "bsr",
                                        "sm",
                                        0,
                                        'n',
                                        scales ? 'd' : 't',
                                        scales ? '_' : code[2],
                                        code[3],
                                        base && n > 1 ? 'f'
                                        : n > 1       ? 'c'
                                                      : 'f',
                                        base};
                    Blocks<T> a(
                        kernel, blocks, blocks, lb, base == in_columns,
                        [=](int j) { return base ? j + 1 - shift : j + shift; }, random, in_columns);
                    Trial<T> t(kernel, {blocks * lb, blocks * lb, n, {0, n}, T(1), T(1)}, random);
                    const int* ldx = n == 1 ? unread : &t.c.step;
                    if (scales)
                        t.call(&blocks, &n, &lb, a.val.data(), a.indx.data(), a.pntrb.data(), a.pntre.data(),
                               t.c.data(), ldx, &shift);
                    else
                        t.call(&forward, &divides, &blocks, &n, &lb, a.val.data(), a.indx.data(), a.pntrb.data(),
                               a.pntre.data(), t.c.data(), ldx, &shift);
                    // The sweep runs in place, so the old c is the right-hand side and the check
                    // is the same as for a named solve. Elements are listed at their true places,
                    // hence compressed columns need no special treatment here.
                    t.expect_solution(operation(kernel, a.stored, Range{0, blocks * lb}), T(1), {0, n});
                    if (testing::Test::HasFailure()) return;
                }
}

}  // namespace
}  // namespace orx
