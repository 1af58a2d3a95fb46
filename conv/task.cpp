// The life of a task: creation, copies, edits, deletion.
#include "conv/task.hpp"

#include <algorithm>
#include <utility>

#include "frame/export.hpp"
#include "frame/memory.hpp"

namespace orx {
namespace {

using TaskMemory = Block<conv_task, LastingMemory>;
constexpr int page = 4096;

// Copies the entries that the rank uses, or none for no array; what the task then points to is its own.
const int* keep(int rank, const int* values, int* store) {
    if (!values) return nullptr;
    std::copy_n(values, rank, store);
    return store;
}

int edit(conv_task& task, int code, const int* value) {
    if (!value) return conv_null_argument;
    if (code < 1 || code > 19) return conv_bad_edit;
    switch (code) {
        case 3: task.mode = *value; break;
        case 4: task.code4_value = *value; break;
        case 5: task.start = keep(task.rank, value, task.start_store); break;
        case 6: task.decimation = keep(task.rank, value, task.decimation_store); break;
        case 9: task.work_precision = *value; break;
        default: return conv_unsupported_edit;
    }
    return conv_success;
}

}  // namespace

ORX_EXPORT int orx_conv_avx512_newtaskx(conv_task** place, int kind, int tag, int mode, int domain, int precision,
                                        int rank, const int* xshape, const int* yshape, const int* zshape,
                                        const void* x, const int* xstride) {
    if (!place || !xshape || !yshape || !zshape) return conv_null_argument;
    if (rank > max_rank) return conv_bad_rank;
    TaskMemory memory(1, page);
    if (!memory) return conv_no_task_memory;
    conv_task& task = *memory.data();
    task.status = conv_success;
    task.kind = kind;
    task.tag = tag;
    task.mode = mode;
    task.code4_value = 0;
    task.start = task.decimation = nullptr;
    task.domain = domain;
    task.data_precision = task.work_precision = precision;
    task.rank = rank;
    task.xshape = keep(rank, xshape, task.xshape_store);
    task.yshape = keep(rank, yshape, task.yshape_store);
    task.zshape = keep(rank, zshape, task.zshape_store);
    task.xstride = keep(rank, xstride, task.xstride_store);
    task.x = x;
    task.committed = 0;
    task.internal_data = nullptr;
    task.release_hook = nullptr;
    task.copy_hook = nullptr;
    *place = memory.release();
    return conv_success;
}

ORX_EXPORT int orx_conv_avx512_newtask(conv_task** place, int kind, int tag, int mode, int domain, int precision,
                                       int rank, const int* xshape, const int* yshape, const int* zshape) {
    return orx_conv_avx512_newtaskx(place, kind, tag, mode, domain, precision, rank, xshape, yshape, zshape, nullptr,
                                    nullptr);
}

ORX_EXPORT int orx_conv_avx512_copytask(conv_task** place, const conv_task* source) {
    if (!place || !source) return conv_null_argument;
    if (int status = conv_task_get_status(source)) return status;
    TaskMemory memory(1, page);
    if (!memory) return conv_no_task_memory;
    conv_task& task = *memory.data();
    task = *source;
    task.start = keep(task.rank, source->start, task.start_store);
    task.decimation = keep(task.rank, source->decimation, task.decimation_store);
    task.xshape = keep(task.rank, source->xshape, task.xshape_store);
    task.yshape = keep(task.rank, source->yshape, task.yshape_store);
    task.zshape = keep(task.rank, source->zshape, task.zshape_store);
    task.xstride = keep(task.rank, source->xstride, task.xstride_store);
    if (source->internal_data &&
        (!task.copy_hook || task.copy_hook(&task, &task.internal_data, source->internal_data) != 0))
        return conv_copy_failed;
    *place = memory.release();
    return conv_success;
}

ORX_EXPORT int orx_conv_avx512_edittask(conv_task* task, int code, const int* value) {
    if (!task) return conv_null_argument;
    if (int status = conv_task_get_status(task)) return status;
    task->committed = 0;
    conv_task_set_status(task, edit(*task, code, value));
    return conv_task_get_status(task);
}

ORX_EXPORT int orx_conv_avx512_deletetask(conv_task** place) {
    if (!place) return conv_null_argument;
    conv_task* task = std::exchange(*place, nullptr);
    if (!task) return conv_success;
    int status = conv_success;
    if (void* data = task->internal_data) {
        if (!task->release_hook || task->release_hook(task, data) != 0) status = conv_release_failed;
        orx_serv_free(data);
    }
    orx_serv_free(task);
    return status;
}

}  // namespace orx
