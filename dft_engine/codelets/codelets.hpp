// Unscaled complex transforms of fixed length n, forward with e^(-2 pi i jk/n) and backward with e^(+2 pi i jk/n), in
// natural order: the steps of which every longer and every multi-dimensional transform is made.
//
// Data are interleaved: a complex value is two neighbouring reals. All elements of a group of transforms are read
// before any is written. Nothing outside the transforms is touched, and one never influences another.
#pragma once

namespace orx {

enum class Direction { forward, backward };

// count blocks of neighbouring columns, each column a transform. In place the strides and distances must be equal.
template <class R> struct ColumnPass {
    const R* src;  // element 0 of the first column of the first block
    R* dst;
    int in_stride, out_stride;                 // reals from one element of a column to the next
    int columns;                               // one complex value apart
    int count = 1, in_dist = 0, out_dist = 0;  // reals from block to block
    int first = 0;                             // number of the first block, for a thread's share of a pass
    const R* twiddles = nullptr;  // rows of n factors for the blocks 1, 2, ...; entry 0 of a row is not read
    const R* scale = nullptr;     // null means 1
};

// count transforms of n contiguous complex values each, one behind the other. Result k of transform r goes to
// dst + 2 * (r + k * out_stride). Never in place.
template <class R> struct RowPass {
    const R* src;
    R* dst;
    int out_stride, count;  // complex values
    const R* twiddles;      // rows of n factors for the transforms 1, 2, ...
};

// Backward transforms multiply by the conjugate of the twiddles.
template <class R> struct Codelet {
    int length;
    void (*columns)(const ColumnPass<R>&, Direction);
    void rows(const RowPass<R>&, Direction) const;
};

// For lengths 1 to 16, 18, 20, 21, 22, 24, 25, 27, 32, 49, 64 and the primes from 17 to 73; else null.
template <class R> const Codelet<R>* codelet(int length);

// count whole transforms of contiguous data, in place too. The distances from one to the next count reals.
template <class R>
using WholeTransform = void(const R* src, R* dst, int count, int in_dist, int out_dist, const R* scale);

// For lengths 1 to 16, 24, 30, 32, 36, 48, 50, 60, 64, 72, 96, 100, 108, 128, 256, 480, 512 and 1024; else null.
template <class R> WholeTransform<R>* whole_transform(int length, Direction direction);

// One real vector: forward to its packed spectrum, backward from there. Packed are R0, R(n/2), R1, I1, R2, I2, ... for
// even n and R0, R1, I1, ... for odd n. The arrays may overlap in any way.
template <class R> using RealLine = void(const R* src, R* dst, const R* scale);

// For lengths 1 to 16 and 32; else null.
template <class R> RealLine<R>* real_line(int length, Direction direction);

}  // namespace orx
