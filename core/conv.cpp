// The public interface of convolution and correlation tasks: the layer does the work.
#include "core/layer.hpp"
#include "frame/export.hpp"

namespace {

constexpr int missing_argument = -5;

template <class... Arguments> int task(const char* operation, Arguments... arguments) {
    auto function = orx::layer_symbol(std::string("orx_conv_avx512_") + operation);
    return function ? reinterpret_cast<int (*)(Arguments...)>(function)(arguments...) : missing_argument;
}

}  // namespace

ORX_EXPORT int orx_conv_avx512_NewTask(void** place, int kind, int tag, int mode, int domain, int precision, int rank,
                                       const int* xshape, const int* yshape, const int* zshape) {
    return task("newtask", place, kind, tag, mode, domain, precision, rank, xshape, yshape, zshape);
}
ORX_EXPORT int orx_conv_avx512_NewTaskX(void** place, int kind, int tag, int mode, int domain, int precision, int rank,
                                        const int* xshape, const int* yshape, const int* zshape, const void* x,
                                        const int* xstride) {
    return task("newtaskx", place, kind, tag, mode, domain, precision, rank, xshape, yshape, zshape, x, xstride);
}
ORX_EXPORT int orx_conv_avx512_CopyTask(void** place, const void* source) { return task("copytask", place, source); }
ORX_EXPORT int orx_conv_avx512_EditTask(void* subject, int code, const int* value) {
    return task("edittask", subject, code, value);
}
ORX_EXPORT int orx_conv_avx512_DeleteTask(void** place) { return task("deletetask", place); }
ORX_EXPORT int orx_conv_avx512_Exec(void* subject, const void* x, const int* xstride, const void* y, const int* ystride,
                                    void* z, const int* zstride) {
    return task("exec", subject, x, xstride, y, ystride, z, zstride);
}
ORX_EXPORT int orx_conv_avx512_ExecX(void* subject, const void* y, const int* ystride, void* z, const int* zstride) {
    return task("execx", subject, y, ystride, z, zstride);
}
