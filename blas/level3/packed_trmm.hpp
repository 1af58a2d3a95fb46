// Products with a packed triangle. Its blocks are unpacked one after the other: most of the work is general products,
// the rest are products with small triangles.
#pragma once

#include <cstring>

#include "blas/gemm/triangular.hpp"
#include "blas/level3/compact.hpp"
#include "frame/memory.hpp"

namespace orx {

// Copies a rectangle, or what lies in the triangle of a square on the diagonal.
template <class T, class Columns> void unpack(Columns columns, Area stored, Range rows, Range cols, T* to) {
    for (int c = cols.from; c < cols.to; ++c, to += rows.size()) {
        int from = stored == Area::lower ? std::max(rows.from, c) : rows.from;
        int end = stored == Area::upper ? std::min(rows.to, c + 1) : rows.to;
        std::memcpy(to + from - rows.from, columns(c) + from, (end - from) * sizeof(T));
    }
}

// B = op(A) B or B op(A), where the triangle is packed.
template <class T> void packed_trmm(const Triangle<T>& triangle, int m, int n, T* b, int ldb) {
    constexpr int width = 128, length = 1024;
    bool left = triangle.left(), high = triangle.high();
    int order = left ? m : n;
    auto columns = packed_columns(triangle.stored, triangle.a, order);
    Block<T> room(std::min(m, n) < 4 ? 0 : width * length);
    if (std::min(m, n) < 4 || !room)
        return triangular_small<false>(left, triangle.stored, triangle.op, triangle.unit, m, n, columns, b, ldb);

    T* a = room.data();
    auto part_of_b = [=](Range part) { return b + part.from * (left ? 1 : ldb); };
    bool rows_are_results = left == (triangle.op == Op::plain);
    auto add_product = [=](Range result, Range block) {
        Range rows = rows_are_results ? result : block;
        unpack(columns, triangle.stored, rows, rows_are_results ? block : result, a);
        if (left)
            gemm(triangle.op, Op::plain, result.size(), n, block.size(), T(1), a, rows.size(), part_of_b(block), ldb,
                 T(1), part_of_b(result), ldb);
        else
            gemm(Op::plain, triangle.op, m, result.size(), block.size(), T(1), part_of_b(block), ldb, a, rows.size(),
                 T(1), part_of_b(result), ldb);
    };
    // A block of B contributes to what was multiplied before, then it is multiplied itself.
    for_blocks({0, order}, width, !high, [=](Range block) {
        Range done = high ? Range{0, block.from} : Range{block.to, order};
        for_blocks(done, length, false, [=](Range result) { add_product(result, block); });
        unpack(columns, triangle.stored, block, block, a);
        Triangle<T> square = triangle;
        square.a = a, square.lda = block.size();
        apply<T, Operation::trmm>(square, left ? block.size() : m, left ? n : block.size(), part_of_b(block), ldb);
    });
}

}  // namespace orx
