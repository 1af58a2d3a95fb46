// The arrays of a convolution: how callers lay them out, what a request must fulfil, and copies between layouts.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "conv/task.hpp"
#include "frame/memory.hpp"
#include "frame/scalar.hpp"

namespace orx::conv {

// An array with one length and one stride for each dimension. Strides count elements; zero repeats an element.
template <class T> struct Operand {
    T* data;  // where the element with index 0 in every dimension lies
    int shape[max_rank], stride[max_rank];

    T* row(int rank, const int* index) const {
        T* first = data;
        for (int d = 1; d < rank; ++d) first += index[d] * stride[d];
        return first;
    }
};

// An array as callers pass it: the pointer addresses the lowest element used, so that along a negative stride index 0
// lies at the far end.
struct Array {
    void* data;
    const int *shape, *stride;

    template <class T> Operand<T> operand(int rank) const {
        Operand<T> o{static_cast<T*>(data), {}, {}};
        std::copy_n(shape, rank, o.shape);
        std::copy_n(stride, rank, o.stride);
        for (int d = 0; d < rank; ++d)
            if (stride[d] < 0) o.data -= (shape[d] - 1) * stride[d];
        return o;
    }
};

// One execution: z(k) is the sum over j of x(j) y(p - j), or of x(j) y(j + p) in a correlation, at the positions
// p = start + k decimation.
struct Request {
    bool directly, correlation;
    int rank;
    Array x, y, z;
    const int *start, *decimation;
};

// Zero, or the first thing that is wrong. A single dimension is tested array by array; where there are more, the
// pointers come first.
inline int check(const Request& r) {
    const Array arrays[] = {r.x, r.y, r.z};
    if (r.rank < 1 || r.rank > max_rank) return conv_bad_rank;
    if (r.rank > 1)
        for (int i = 0; i < 3; ++i)
            if (!arrays[i].data) return conv_null_x - i;
    for (int d = 0; d < r.rank; ++d) {
        for (int i = 0; i < 3; ++i) {
            if (!arrays[i].data) return conv_null_x - i;
            if (arrays[i].shape[d] < 1) return conv_bad_x_length - i;
        }
        if (r.z.stride[d] == 0) return conv_bad_z_stride;
        int64_t start = r.start[d], step = r.decimation[d];
        int64_t first = r.correlation ? 1 - r.x.shape[d] : 0, last = first + r.x.shape[d] + r.y.shape[d] - 2;
        if (start < first || start > last) return conv_bad_start;
        if (step < 1 || start + (r.z.shape[d] - 1) * step > last) return conv_bad_decimation;
    }
    return 0;
}

// The number of elements. Strides of zero allow more than any memory holds, and more than integers count.
inline double elements(int rank, const int* shape) {
    double count = 1;
    for (int d = 0; d < rank; ++d) count *= shape[d];
    return count;
}

// The strides without gaps, dimension 0 varying fastest. What exceeds an int belongs to no array in memory.
inline void dense_strides(int rank, const int* shape, int* stride) {
    unsigned step = 1;
    for (int d = 0; d < rank; ++d, step *= shape[d - 1]) stride[d] = int(step);
}

template <class T> Operand<T> reversed(int rank, Operand<T> o) {
    for (int d = 0; d < rank; ++d) {
        o.data += (o.shape[d] - 1) * o.stride[d];
        o.stride[d] = -o.stride[d];
    }
    return o;
}

// Copies n elements, widened or narrowed where the types differ.
template <class From, class To> void copy(int n, const From* from, int from_stride, To* to, int to_stride) {
    if constexpr (is_complex<From> && is_complex<To>)
        if (from_stride == 1 && to_stride == 1)
            return copy(2 * n, reinterpret_cast<const real_of<From>*>(from), 1, reinterpret_cast<real_of<To>*>(to), 1);
    if (from_stride == 1 && to_stride == 1)
        for (int i = 0; i < n; ++i) to[i] = To(from[i]);  // in vectors
    else
        for (int i = 0; i < n; ++i) to[i * to_stride] = To(from[i * from_stride]);
}

// The same for as many dimensions as the destination has.
template <class From, class To> void copy(int rank, const Operand<From>& from, const Operand<To>& to) {
    int d = rank - 1;
    if (d == 0) return copy(to.shape[0], from.data, from.stride[0], to.data, to.stride[0]);
    auto source = from;
    auto target = to;
    for (int i = 0; i < to.shape[d]; ++i) {
        copy(d, source, target);
        source.data += from.stride[d], target.data += to.stride[d];
    }
}

// Memory that an operand is moved to when it pays to have it without gaps.
template <class T> class Packing {
  public:
    // Whether the core gave the memory; the operand then lies there.
    bool pack(int rank, Operand<const T>& o) {
        if (!memory_.emplace(int64_t(std::min(elements(rank, o.shape), 1e18)))) return false;
        Operand<T> packed{memory_->data(), {}, {}};
        std::copy_n(o.shape, rank, packed.shape);
        dense_strides(rank, o.shape, packed.stride);
        copy(rank, o, packed);
        o.data = packed.data;
        std::copy_n(packed.stride, rank, o.stride);
        return true;
    }

  private:
    std::optional<Block<T, LastingMemory>> memory_;
};

}  // namespace orx::conv
