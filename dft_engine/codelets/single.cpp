/*
 * Instantiates the codelet lookups and the kernels they refer to for float, beside double.cpp.
 */
#include "dft_engine/codelets/instances.hpp"

namespace orx {
template struct Codelet<float>;
template const Codelet<float>* codelet(int length);
template WholeTransform<float>* whole_transform(int length, Direction direction);
template RealLine<float>* real_line(int length, Direction direction);
}  // namespace orx
