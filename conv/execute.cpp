// Runs a task on the caller's arrays: fills in what the task leaves open and chooses the arithmetic.
#include "conv/direct.hpp"
#include "conv/spectral.hpp"
#include "frame/export.hpp"

namespace orx::conv {
namespace {

// check comes first because the code after it divides by the decimation and walks the shapes,
// which must be valid by then. What returns before the last line went through transforms; the rest
// is summed directly.
template <class Data, class Work> int run(const Request& r) {
    if (int status = check(r)) return status;
    if (!r.directly && r.rank > 1) return conv_fft_nd<Data, Work>(r);
    // Only rank 1 may get this far: sums_pay and conv_fft_1d look at dimension 0 alone.
    if (!r.directly && !sums_pay<Work>(r)) return conv_fft_1d<Data, Work>(r);
    return r.correlation ? corr_direct<Data, Work>(r) : conv_direct<Data, Work>(r);
}

template <template <class> class Element> int run_in_precision(const conv_task& task, const Request& r) {
    using Single = typename Element<float>::type;
    using Double = typename Element<double>::type;
    if (task.data_precision == 1) return task.work_precision == 1 ? run<Single, Single>(r) : run<Single, Double>(r);
    // Double data with single work is refused in one dimension, before check sees the arrays; with
    // more dimensions it is computed in double.
    if (task.work_precision == 1 && task.rank == 1) return conv_bad_precision;
    return run<Double, Double>(r);
}

template <class R> struct Real { using type = R; };
template <class R> struct Complex { using type = std::complex<R>; };

int execute(const conv_task& task, const void* x, const int* xstride, const void* y, const int* ystride, void* z,
            const int* zstride) {
    // Negative ranks count as zero for the loops here, while the request keeps the rank as given,
    // so that check still reports it.
    int rank = std::max(0, task.rank);
    int x_dense[max_rank], y_dense[max_rank], z_dense[max_rank], start[max_rank] = {}, every[max_rank];
    // The Array only points at its strides, so the dense ones must live in this frame until the
    // run ends.
    auto array = [&](const void* data, const int* shape, const int* stride, int* dense) {
        if (!stride) dense_strides(rank, shape, dense);
        return Array{const_cast<void*>(data), shape, stride ? stride : dense};
    };
    // With 4 elements in x and 3 in y, the lags run from -3 to 2, and start becomes 1 - 4 = -3. A
    // convolution starts at 0.
    if (task.kind == 2)  // from the first lag on
        for (int d = 0; d < rank; ++d) start[d] = 1 - task.xshape[d];
    std::fill_n(every, max_rank, 1);
    Request r{task.mode == 1,
              task.kind != 1,
              task.rank,
              array(x, task.xshape, xstride, x_dense),
              array(y, task.yshape, ystride, y_dense),
              array(z, task.zshape, zstride, z_dense),
              task.start ? task.start : start,
              task.decimation ? task.decimation : every};
    return task.domain == 2 ? run_in_precision<Complex>(task, r) : run_in_precision<Real>(task, r);
}

}  // namespace

ORX_EXPORT int orx_conv_avx512_exec(conv_task* task, const void* x, const int* xstride, const void* y,
                                    const int* ystride, void* z, const int* zstride) {
    if (!task) return conv_null_argument;
    // A task that already carries an error returns it and computes nothing.
    if (int status = conv_task_get_status(task)) return status;
    if (!task->committed) conv_task_commit(task);
    conv_task_set_status(task, execute(*task, x, xstride, y, ystride, z, zstride));
    return conv_task_get_status(task);
}

ORX_EXPORT int orx_conv_avx512_execx(conv_task* task, const void* y, const int* ystride, void* z, const int* zstride) {
    // Tested here too, since the call below reads x and its stride from the task.
    if (!task) return conv_null_argument;
    return orx_conv_avx512_exec(task, task->x, task->xstride, y, ystride, z, zstride);
}

}  // namespace orx::conv
