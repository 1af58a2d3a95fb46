/*
 * Instantiates the codelet lookups and the kernels they refer to for double, so callers elsewhere
 * can link.
 */
#include "dft_engine/codelets/instances.hpp"

namespace orx {
template struct Codelet<double>;
template const Codelet<double>* codelet(int length);
template WholeTransform<double>* whole_transform(int length, Direction direction);
template RealLine<double>* real_line(int length, Direction direction);
}  // namespace orx
