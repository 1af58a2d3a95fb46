// A convolution or correlation that is described once and executed many times.
#pragma once

#include <cstddef>

namespace orx {

constexpr int max_rank = 7;

// What every operation on a task answers. An edit or execution leaves it in the task too, and a task that holds a
// failure can only be deleted.
enum conv_exec_status {
    conv_success = 0,
    conv_no_task_memory = -4,
    conv_null_argument = -5,
    conv_bad_precision = -2000,
    conv_no_memory = -2001,
    conv_bad_edit = -2211,
    conv_unsupported_edit = -2212,
    conv_copy_failed = -2230,
    conv_release_failed = -2240,
    conv_bad_rank = -2301,
    conv_bad_start = -2302,
    conv_bad_decimation = -2303,
    conv_bad_x_length = -2311,  // those of y and z follow downwards
    conv_bad_z_stride = -2323,
    conv_null_x = -2331,  // y and z likewise
    conv_transform_failed = -2800,
};

// The order of the fields is fixed: whoever owns a task may attach data of his own through the last three.
struct conv_task {
    int status;
    int kind;  // 1 convolution, else correlation
    int tag;   // the caller's; so is code4_value
    int mode;  // 1 direct sums, else transforms
    int code4_value;
    const int *start, *decimation;       // null or the stores below, as are all arrays here
    int domain;                          // 2 complex, else real
    int data_precision, work_precision;  // 1 single, else double
    int rank;
    const int *xshape, *yshape, *zshape, *xstride;
    const void* x;  // the caller's
    int start_store[max_rank], decimation_store[max_rank];
    int xshape_store[max_rank], yshape_store[max_rank], zshape_store[max_rank], xstride_store[max_rank];
    int committed;
    void* internal_data;
    int (*release_hook)(conv_task* task, void* internal_data);
    int (*copy_hook)(conv_task* copy, void** copied_data, void* internal_data);
};
static_assert(sizeof(void*) != 4 || (offsetof(conv_task, internal_data) == 236 && sizeof(conv_task) == 248));

inline int conv_task_get_status(const conv_task* task) { return task->status; }

// Stores the status and returns the one before.
inline int conv_task_set_status(conv_task* task, int status) {
    int before = task->status;
    task->status = status;
    return before;
}

inline int conv_task_commit(conv_task* task) {
    if (task->status == 0) task->committed = 1;
    return task->status;
}

}  // namespace orx
