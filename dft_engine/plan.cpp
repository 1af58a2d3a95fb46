/*
 * Chooses the passes that a transform of length n is split into and builds their twiddle factors.
 * Each search tries the table's lengths as the last pass, leaves the quotient to the recursive
 * cheapest_columns and keeps the lowest sum of estimated times; a length that does not split gives
 * no factors. plan_columns then turns such a list, or the first part of it, into passes whose rows
 * unit_root fills.
 */
#include "dft_engine/plan.hpp"

#include <algorithm>

#include "frame/core.hpp"

namespace orx {
namespace {

// Time of a pass in picoseconds for each point in double precision; single precision takes half of it. Eight registers
// are the reason why 8 and 12 beat 16.
struct Cost {
    int length, columns;
};
constexpr Cost costs[] = {{2, 270},   {3, 340},   {4, 300},   {5, 390},   {6, 350},   {7, 500},   {8, 350},
                          {9, 450},   {10, 410},  {11, 770},  {12, 385},  {13, 880},  {14, 550},  {15, 510},
                          {16, 520},  {17, 870},  {18, 570},  {19, 960},  {20, 540},  {21, 670},  {22, 850},
                          {23, 1120}, {24, 560},  {25, 840},  {27, 830},  {29, 1380}, {31, 1410}, {32, 680},
                          {37, 1960}, {41, 2170}, {43, 2380}, {47, 2660}, {49, 1160}, {53, 3070}, {59, 3500},
                          {61, 3830}, {64, 880},  {67, 4460}, {71, 4700}, {73, 4920}};
constexpr int memory = 100, call = 10000;  // of every pass

// What rows cost on top of columns.
constexpr int transposition(int length) { return length < 8 ? 750 : length < 64 ? 280 : 100; }

constexpr int64_t never = INT64_MAX / 4;

struct Choice {
    int64_t cost = never;
    Factors factors;
};

// An impossible choice stays impossible and keeps a count of 0, by which callers recognise it.
void append(Choice& choice, int factor, int64_t cost) {
    if (choice.cost >= never) return;
    choice.factors.factor[choice.factors.count++] = factor;
    choice.cost += cost;
}
void keep_better(Choice& best, const Choice& other) {
    if (other.cost < best.cost) best = other;
}

// Passes over total points whose lengths multiply to n and do not grow.
Choice cheapest_columns(int n, int longest, int64_t total) {
    Choice best;
    if (n == 1) best.cost = 0;
    for (auto [length, cost] : costs)
        if (length <= longest && n % length == 0) {
            // The chosen length also bounds the rest, so each set of factors is tried in one order
            // only. For n = 6 and total 6, 2 then 3 costs 12220 + 12640, a single 6 costs 12700
            // and wins.
            Choice rest = cheapest_columns(n / length, length, total);
            append(rest, length, (cost + memory) * total + call);
            keep_better(best, rest);
        }
    return best;
}

constexpr int padded(int n, int lanes) { return (n + lanes - 1) / lanes * lanes; }

}  // namespace

template <class R> Factors factors_of_columns(int n) { return cheapest_columns(n, 73, n).factors; }

template <class R> Factors factors_of_line(int n) {
    // Complex numbers in a register of 64 bytes: 8 in single precision, 4 in double.
    constexpr int lanes = 32 / sizeof(R);
    // The nearest cache has no room for many elements that lie whole pages apart.
    const int longest = n % 8192 ? 73 : n < 65536 ? 12 : 16;
    Choice best;
    for (auto [length, cost] : costs)
        if (n % length == 0) {
            int rows = n / length;
            // For n = 8192 in single precision, 16 leaves 512 rows, a stride of 4096 bytes, and is
            // skipped; 64 leaves 128 rows, 1024 bytes, and stays.
            if (length > longest && rows * 2 * sizeof(R) % 4096 == 0) continue;
            Choice choice = cheapest_columns(rows, longest, int64_t(rows) * padded(length, lanes));
            append(choice, length,
                   int64_t(cost + memory + transposition(length)) * length * padded(rows, lanes) + call);
            keep_better(best, choice);
        }
    return best.factors;
}

template <class R> Factors factors_of_odd_real(int n) {
    constexpr int lanes = 32 / sizeof(R);
    Choice best;
    for (auto [length, cost] : costs)
        if (length % 2 && n % length == 0 && length < n) {
            // Real input fills registers twice as densely, and symmetry leaves length / 2 + 1
            // results to compute. In single precision n = 45 with length 5 gives row 9, pairs 8,
            // results 8.
            const int row = n / length, pairs = padded(row, 2 * lanes) / 2, results = padded(length / 2 + 1, lanes);
            Choice choice = cheapest_columns(row, 73, int64_t(row) * results);
            append(choice, length,
                   int64_t(cost + memory) * length * pairs + int64_t(transposition(length)) * row * results + call);
            keep_better(best, choice);
        }
    return best.factors;
}

template <class R> void unit_root(int64_t m, int64_t n, R* w) {
    // In quarters of n, brought into the first eighth of the circle: there the cosine and sine are most exact.
    int64_t angle = 4 * m, swapped = 0;
    double cosine_sign = 1, sine_sign = -1, sine, cosine;
    if (angle > 2 * n) angle = 4 * n - angle, sine_sign = 1;
    if (angle > n) angle = 2 * n - angle, cosine_sign = -1;
    // Past an eighth, sine and cosine change places: m = 1, n = 5 starts at 4, becomes 1 and asks
    // for pi / 10, whose sine is the cosine wanted.
    if (2 * angle > n) angle = n - angle, swapped = 1;
    orx_serv_libm_sincospi(double(angle) / (2.0 * double(n)), &sine, &cosine);
    w[0] = R(cosine_sign * (swapped ? sine : cosine));
    w[1] = R(sine_sign * (swapped ? cosine : sine));
}

template <class R> const R* twiddle_rows(int n, int blocks, Arena& arena) {
    // Block 0 has no row because its factors are all 1. While measuring, this still counts the
    // bytes, and the null skips the loops.
    R* rows = arena.take<R>(2 * int64_t(blocks - 1) * n);
    if (rows)
        for (int b = 1; b < blocks; ++b)
            for (int j = 0; j < n; ++j) unit_root(int64_t(b) * j, int64_t(blocks) * n, rows + 2 * ((b - 1) * n + j));
    return rows;
}

template <class R> ColumnPlan<R> plan_columns(const Factors& factors, int count, Arena& arena) {
    ColumnPlan<R> plan;
    for (int i = 0; i < count; ++i) {
        int length = factors.factor[i];
        // plan.length is still the product of the earlier factors here, so it must be read before
        // it grows. Factors 8 and 12 give the second pass 7 rows of 12.
        plan.pass[plan.passes++] = {codelet<R>(length), i ? twiddle_rows<R>(length, plan.length, arena) : nullptr};
        plan.length *= length;
    }
    return plan;
}

#define INSTANCES(R)                                  \
    template Factors factors_of_columns<R>(int);      \
    template Factors factors_of_line<R>(int);         \
    template Factors factors_of_odd_real<R>(int);     \
    template void unit_root(int64_t, int64_t, R*);    \
    template const R* twiddle_rows(int, int, Arena&); \
    template ColumnPlan<R> plan_columns(const Factors& factors, int count, Arena&);
INSTANCES(float)
INSTANCES(double)

}  // namespace orx
