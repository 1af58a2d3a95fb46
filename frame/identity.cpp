// The layer's identity: the core reads its processor class before it calls anything else.
#include "frame/export.hpp"

ORX_EXPORT int dll_cpu_version() { return 9; }
