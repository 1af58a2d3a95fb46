// Views on the caller's arrays. Transposing or reversing one changes strides, not code.
#pragma once

#include "frame/scalar.hpp"

namespace orx {

// A vector whose element k lies at data[k * step].
template <class T> struct Vector {
    T* data;
    int step;

    T& operator[](int k) const { return data[k * step]; }
    Vector from(int k) const { return {data + k * step, step}; }
    Vector reversed(int n) const { return {data + (n - 1) * step, -step}; }
    operator Vector<const T>() const { return {data, step}; }
};

// A vector of n elements as BLAS passes it: with a negative increment it starts at the far end of the array.
template <class T> Vector<T> blas_vector(T* array, int n, int increment) {
    return {increment < 0 ? array - (n - 1) * increment : array, increment};
}

// The real parts (0) or the imaginary parts (1) of a complex vector. Those of a contiguous one lie next to each other:
// all of them together are the vector {parts_of(x, 0).data, 1} of twice its length.
template <class T> auto parts_of(Vector<T> x, int which) {
    using R = std::conditional_t<std::is_const_v<T>, const real_of<T>, real_of<T>>;
    return Vector<R>{reinterpret_cast<R*>(x.data) + which, 2 * x.step};
}

// A matrix whose element (i, j) lies at data[i * down + j * right].
template <class T> struct Matrix {
    T* data;
    int down, right;

    T& operator()(int i, int j) const { return data[i * down + j * right]; }
    Vector<T> row(int i) const { return {data + i * down, right}; }
    Vector<T> column(int j) const { return {data + j * right, down}; }
    Matrix block(int i, int j) const { return {data + i * down + j * right, down, right}; }
    Matrix transposed() const { return {data, right, down}; }
    operator Matrix<const T>() const { return {data, down, right}; }
};

}  // namespace orx
