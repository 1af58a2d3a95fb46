// Complex transforms of any length on interleaved data. A length takes one of these roads:
//   short     a codelet for whole transforms
//   a line    columns of f1, f2, ... in a work buffer, then rows of fk to the destination
//   a matrix  the same twice, for lines that no cache holds: down groups of neighbouring columns, then along the rows
//   a chirp   for lengths with a large prime factor
#pragma once

#include <algorithm>
#include <cmath>

#include "dft_engine/chirp.hpp"
#include "dft_engine/codelets/kernels.hpp"
#include "dft_engine/plan.hpp"

namespace orx {

// Transforms columns that lie side by side, src to dst, in natural order. Strides and row count reals from one element
// to the next, row in the buffer, which may be dst when their strides are equal.
template <class R> class ColumnTransform {
  public:
    const ColumnPlan<R>& plan;
    int columns, row;
    Direction direction;

    void operator()(const R* src, int in_stride, R* dst, int out_stride, R* buffer, const R* scale) const {
        const int last = plan.passes - 1;
        if (last == 0) {
            plan.pass[0].codelet->columns({src, dst, in_stride, out_stride, columns, 1, 0, 0, 0, nullptr, scale},
                                          direction);
            return;
        }
        first_pass(1, src, in_stride * (plan.length / factor(0)), in_stride * plan.length / factor(0), buffer,
                   factor(0), scale);
        int blocks = factor(0);
        for (int i = 1; i < last; blocks *= factor(i++))
            for (int done = 0; done < plan.length; done += blocks * factor(i))
                pass(i, blocks, buffer + done * row, row, buffer + done * row, row);
        pass(last, blocks, buffer, row, dst, out_stride);
    }

  private:
    int factor(int i) const { return plan.pass[i].codelet->length; }

    // The digits of an element's number, counted by the factors, come out in reverse order, all but the first: the
    // first pass puts each block where its results end up.
    void first_pass(int digit, const R* src, int in_stride, int in_dist, R* dst, int out_rows, const R* scale) const {
        const int count = factor(digit);
        in_dist /= count;
        if (digit + 1 < plan.passes) {
            for (int j = 0; j < count; ++j)
                first_pass(digit + 1, src + j * in_dist, in_stride, in_dist, dst + j * out_rows * row, out_rows * count,
                           scale);
        } else
            plan.pass[0].codelet->columns(
                {src, dst, in_stride, row, columns, count, in_dist, out_rows * row, 0, nullptr, scale}, direction);
    }

    // Results k of block b go to row b + k * blocks.
    void pass(int i, int blocks, const R* src, int in_row, R* dst, int out_row) const {
        plan.pass[i].codelet->columns({src, dst, blocks * in_row, blocks * out_row, columns, blocks, in_row, out_row, 0,
                                       plan.pass[i].twiddles, nullptr},
                                      direction);
    }
};

// Lines above this length run as a matrix.
constexpr int longest_line = 65536;

// A line of n1 * n2 numbers as a matrix, row by row. Groups of neighbouring columns are transformed and multiplied by
// e^(-+2 pi i kj/N); then groups of neighbouring rows, which the first half has left side by side, row k of the first
// group, of the second ... So whole cache lines cross the memory, and each value twice.
template <class R> struct MatrixPlan {
    static constexpr int group = 256 / sizeof(R);  // columns: 512 bytes

    ColumnPlan<R> columns, rows;  // of length n1 and n2
    const R *coarse, *fine;       // factors of row k: for the first column of a group, and from there on

    int groups(int n) const { return (n + group - 1) / group; }
    int64_t line_work() const { return 2 * int64_t(groups(columns.length)) * group * rows.length; }
    int64_t work() const { return line_work() + 2 * group * std::max(columns.length, rows.length); }
};

template <class R> bool plan_matrix(int n, Arena& arena, MatrixPlan<R>& m) {
    int n1 = int(std::sqrt(double(n)));
    while (n % n1) --n1;
    const int n2 = n / n1;
    Factors down = factors_of_columns<R>(n1), along = factors_of_columns<R>(n2);
    if (!down.count || !along.count) return false;
    m.columns = plan_columns<R>(down, down.count, arena);
    m.rows = plan_columns<R>(along, along.count, arena);
    const int groups = m.groups(n2);
    R* coarse = arena.take<R>(2 * int64_t(groups) * n1);
    R* fine = arena.take<R>(2 * int64_t(m.group) * n1);
    if (coarse)
        for (int k = 0; k < n1; ++k) {
            for (int g = 0; g < groups; ++g) unit_root(int64_t(k) * g * m.group, n, coarse + 2 * (g * n1 + k));
            for (int c = 0; c < m.group; ++c) unit_root(int64_t(k) * c, n, fine + 2 * (k * m.group + c));
        }
    m.coarse = coarse, m.fine = fine;
    return true;
}

// Rows of a group of columns times their factors, transposed: neighbouring rows lie side by side in dst.
template <Direction D, class R>
ORX_INLINE void turn_and_transpose(const MatrixPlan<R>& m, const R* src, R* dst, const R* coarse, int columns) {
    using V = Interleaved<R>;
    constexpr int W = V::count, group = MatrixPlan<R>::group;
    const int rows = m.columns.length;
    for (int k = 0; k < rows; k += W)
        for (int c = 0; c < columns; c += W) {
            V x[W];
            unroll<W>([&](int i) {
                const int row = std::min(k + i, rows - 1), place = 2 * (row * group + c);
                const R* w = coarse + 2 * row;
                x[i] = times<D>(times<D>(load_complex<V>(src + place), w), load_complex<V>(m.fine + place));
            });
            transpose_square(x);
            R* to = dst + 2 * group * (k / group * m.rows.length + c) + 2 * (k % group);
            unroll<W>([&](int i) {
                if (c + i < columns) store_complex(to + 2 * group * i, x[i]);
            });
        }
}

template <class R> __attribute__((flatten)) void run_matrix(const MatrixPlan<R>& m, const R* src, R* dst, R* work,
                                                            Direction direction, const R* scale) {
    constexpr int group = MatrixPlan<R>::group;
    const int n1 = m.columns.length, n2 = m.rows.length;
    R* buffer = work + m.line_work();
    for (int c = 0; c < n2; c += group) {
        const int columns = std::min(group, n2 - c);
        ColumnTransform<R>{m.columns, columns, 2 * group, direction}(src + 2 * c, 2 * n2, buffer, 2 * group, buffer,
                                                                     scale);
        const R* coarse = m.coarse + 2 * (c / group * n1);
        if (direction == Direction::forward)
            turn_and_transpose<Direction::forward>(m, buffer, work + 2 * group * c, coarse, columns);
        else turn_and_transpose<Direction::backward>(m, buffer, work + 2 * group * c, coarse, columns);
    }
    for (int r = 0; r < n1; r += group)
        ColumnTransform<R>{m.rows, std::min(group, n1 - r), 2 * group, direction}(work + 2 * r * n2, 2 * group,
                                                                                  dst + 2 * r, 2 * n1, buffer, nullptr);
}

// Separate parts to pairs, and back.
template <class R> void interleave(const R* re, const R* im, R* pairs, int n) {
    using V = vec<R>;
    constexpr int W = width<V>;
    for (int k = 0; k < n; k += W) {
        const int live = std::min(W, n - k);
        V a = load<V>(re + k, first_lanes(live)), b = load<V>(im + k, first_lanes(live));
        V lower = permute(a, b, [](int i) { return i % 2 * W + i / 2; });
        V upper = permute(a, b, [](int i) { return i % 2 * W + i / 2 + W / 2; });
        store(pairs + 2 * k, lower, first_lanes(std::min(W, 2 * live)));
        store(pairs + 2 * k + W, upper, first_lanes(std::max(0, 2 * live - W)));
    }
}
template <class R> void part(const R* pairs, R* re, R* im, int n) {
    using V = vec<R>;
    constexpr int W = width<V>;
    for (int k = 0; k < n; k += W) {
        const int live = std::min(W, n - k);
        V lower = load<V>(pairs + 2 * k, first_lanes(std::min(W, 2 * live)));
        V upper = load<V>(pairs + 2 * k + W, first_lanes(std::max(0, 2 * live - W)));
        store(re + k, permute(lower, upper, [](int i) { return 2 * i; }), first_lanes(live));
        store(im + k, permute(lower, upper, [](int i) { return 2 * i + 1; }), first_lanes(live));
    }
}

// How a length is transformed; the work buffer holds so many reals.
template <class R> struct Transform {
    enum Road { whole, line, matrix, chirp };
    Road road;
    int length;
    int64_t work = 0;
    WholeTransform<R>* whole_transforms[2];
    ColumnPlan<R> columns;  // a line: all factors but the last
    const Codelet<R>* last;
    const R* twiddles;
    MatrixPlan<R> matrix_plan;
    ChirpPlan<R> chirp_plan;
};

template <class R> ubx_status plan_transform(int n, Arena& arena, Transform<R>& t) {
    t.length = n;
    for (Direction d : {Direction::forward, Direction::backward}) t.whole_transforms[int(d)] = whole_transform<R>(n, d);
    t.road = Transform<R>::whole;
    if (t.whole_transforms[0]) return ubx_status_ok;
    if (n > longest_line && plan_matrix(n, arena, t.matrix_plan)) {
        t.road = Transform<R>::matrix;
        t.work = t.matrix_plan.work();
        return ubx_status_ok;
    }
    Factors factors;
    if (n <= longest_line) factors = factors_of_line<R>(n);
    if (!factors.count) {
        t.road = Transform<R>::chirp;
        return plan_chirp(n, arena, t.chirp_plan, t.work);
    }
    t.road = Transform<R>::line;
    t.columns = plan_columns<R>(factors, factors.count - 1, arena);
    t.last = codelet<R>(factors.factor[factors.count - 1]);
    t.twiddles = twiddle_rows<R>(t.last->length, t.columns.length, arena);
    if (factors.count > 1) t.work = 2 * n;
    return ubx_status_ok;
}

template <class R>
void run_line(const Transform<R>& t, const R* src, R* dst, R* work, Direction direction, const R* scale) {
    const int row = t.last->length, rows = t.columns.length;
    if (rows == 1) return t.last->columns({src, dst, 2, 2, 1, 1, 0, 0, 0, nullptr, scale}, direction);
    ColumnTransform<R>{t.columns, row, 2 * row, direction}(src, 2 * row, work, 2 * row, work, scale);
    t.last->rows({work, dst, rows, rows, t.twiddles}, direction);
}

template <class R> void run(const Transform<R>& t, const R* src, R* dst, R* work, Direction direction, const R* scale) {
    using C = std::complex<R>;
    switch (t.road) {
        case Transform<R>::whole: return t.whole_transforms[int(direction)](src, dst, 1, 0, 0, scale);
        case Transform<R>::line: return run_line(t, src, dst, work, direction, scale);
        case Transform<R>::matrix: return run_matrix(t.matrix_plan, src, dst, work, direction, scale);
        case Transform<R>::chirp:
            return run_chirp(t.chirp_plan, reinterpret_cast<const C*>(src), reinterpret_cast<C*>(dst),
                             reinterpret_cast<C*>(work), direction, scale);
    }
}

}  // namespace orx
