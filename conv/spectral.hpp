// Convolution and correlation through transforms: the spectrum of a convolution is the product of the spectra. Every
// dimension is padded with zeros, so that what a transform carries around its end meets nothing.
#pragma once

#include "conv/operand.hpp"
#include "dft_engine/engine.hpp"
#include "frame/vector.hpp"

namespace orx::conv {

// Calls f(first, last) on the core's threads, each with its share of the numbers below n.
template <class F> void share(int64_t n, F f) {
    struct Work {
        int64_t n;
        F& f;
    } work{n, f};
    auto part = [](int thread, int threads, void* context) {
        auto& [n, f] = *static_cast<Work*>(context);
        f(n * thread / threads, n * (thread + 1) / threads);
    };
    orx_conv_do_parallel(part, &work);
}

// Calls f(index) on the core's threads for every row of the shape: index[0] is zero, the others tell which row.
template <class F> void share_rows(int rank, const int* shape, F f) {
    share(int64_t(elements(rank - 1, shape + 1)), [=](int64_t first, int64_t last) {
        int index[max_rank] = {};
        int64_t rest = first;
        for (int d = 1; d < rank; rest /= shape[d++]) index[d] = int(rest % shape[d]);
        for (; first < last; ++first) {
            f(index);
            for (int d = 1; d < rank && ++index[d] == shape[d]; ++d) index[d] = 0;
        }
    });
}

// The next length that transforms are fast at: 8, 9, 10, 12 or 15 times a power of two, or less than 8.
inline int padded_length(int64_t n) {
    int64_t unit = 1;
    while (8 * unit < n) unit *= 2;
    for (int64_t eighths : {9, 10, 12, 15})
        if (unit > 1 && eighths * unit / 2 >= n) return int(eighths * unit / 2);
    return int(unit > 1 ? 8 * unit : n);
}

// A transform of the core: complex data in place, or real data into the first half of their spectrum elsewhere. Nothing
// is done any more after a call that failed.
template <class R> class BoxTransform {
  public:
    BoxTransform(bool real, int rank, const int* shape) : real_(real) {
        int lengths[max_rank];
        std::reverse_copy(shape, shape + rank, lengths);
        auto create = sizeof(R) == 4 ? orx_dft_dfticreatedescriptor_s_md : orx_dft_dfticreatedescriptor_d_md;
        if (!done(create(&descriptor_, real ? 33 : 32, rank, lengths))) descriptor_ = nullptr;
        if (real) set(11, 44), set(21, 57), set(10, 39);  // elsewhere, as plain complex numbers
        set(5, 1 / elements(rank, shape));
        if (right_) done(orx_dft_dfticommitdescriptor(descriptor_));
    }
    BoxTransform(const BoxTransform&) = delete;
    ~BoxTransform() { release(); }

    bool forward(void* data, void* spectrum) { return compute(orx_dft_dfticomputeforward, data, spectrum); }
    bool backward(void* spectrum, void* data) { return compute(orx_dft_dfticomputebackward, spectrum, data); }

    // Whether everything went well, this included.
    bool release() {
        if (descriptor_) done(orx_dft_dftifreedescriptor(&descriptor_));
        descriptor_ = nullptr;
        return right_;
    }

  private:
    bool done(int status) { return right_ = orx_dft_dftierrorclass(status, 0) != 0 && right_; }
    template <class T> void set(int parameter, T value) {
        if (right_) done(orx_dft_dftisetvalue(descriptor_, parameter, value));
    }
    bool compute(int direction(void*, void*, ...), void* from, void* to) {
        return right_ && done(real_ ? direction(descriptor_, from, to) : direction(descriptor_, from));
    }

    const bool real_;
    bool right_ = true;
    void* descriptor_ = nullptr;
};

// Tasks of rank 2 to 7. Real data lie in real boxes where there are two dimensions, else in the real parts of complex
// ones.
template <class Data, class Work> int conv_fft_nd(const Request& r) {
    using R = real_of<Work>;
    using C = std::complex<R>;
    bool real = !is_complex<Work> && r.rank == 2;
    int shape[max_rank], stride[max_rank];
    for (int d = 0; d < r.rank; ++d) {
        int64_t length = int64_t(r.x.shape[d]) + r.y.shape[d] - 1;
        if (length > INT32_MAX / 2) return conv_no_memory;
        shape[d] = padded_length(length);
    }
    int64_t count = int64_t(std::min(elements(r.rank, shape), 1e18));
    Block<C, LastingMemory> x_spectrum(count);
    if (!x_spectrum) return conv_no_memory;
    Block<C, LastingMemory> y_spectrum(count);
    if (!y_spectrum) return conv_no_memory;
    std::optional<Block<R, LastingMemory>> x_room, y_room;
    if (real && (!x_room.emplace(count) || !y_room.emplace(count))) return conv_no_memory;
    void* x_box = real ? static_cast<void*>(x_room->data()) : x_spectrum.data();
    void* y_box = real ? static_cast<void*>(y_room->data()) : y_spectrum.data();

    dense_strides(r.rank, shape, stride);
    int step = real || is_complex<Work> ? 1 : 2;
    for (int d = 0; d < r.rank; ++d) stride[d] *= step;
    auto fill_row = [&](void* box, const Operand<const Data>& from, const int* index) {
        Work* row = static_cast<Work*>(box);
        bool exists = true;
        for (int d = 1; d < r.rank; ++d) {
            row += index[d] * stride[d];
            exists &= index[d] < from.shape[d];
        }
        std::fill_n(row, shape[0] * step, Work());
        if (exists) copy(from.shape[0], from.row(r.rank, index), from.stride[0], row, step);
    };
    auto x = r.x.operand<const Data>(r.rank), y = r.y.operand<const Data>(r.rank);
    if (r.correlation) x = reversed(r.rank, x);
    share_rows(r.rank, shape, [&](const int* index) {
        fill_row(x_box, x, index);
        fill_row(y_box, y, index);
    });
    BoxTransform<R> transform(real, r.rank, shape);
    if (transform.forward(x_box, x_spectrum.data()) && transform.forward(y_box, y_spectrum.data()))
        share(count, [x = x_spectrum.data(), y = y_spectrum.data()](int64_t first, int64_t last) {
            for (int64_t k = first; k < last; ++k) y[k] = mul(x[k], y[k]);
        });
    transform.backward(y_spectrum.data(), y_box);
    if (!transform.release()) return conv_transform_failed;

    Operand<const Work> window{static_cast<Work*>(y_box), {}, {}};
    for (int d = 0; d < r.rank; ++d) {
        window.data += (r.start[d] + (r.correlation ? r.x.shape[d] - 1 : 0)) * stride[d];
        window.stride[d] = r.decimation[d] * stride[d];
    }
    auto z = r.z.operand<Data>(r.rank);
    share_rows(r.rank, z.shape, [&](const int* index) {
        copy(z.shape[0], window.row(r.rank, index), window.stride[0], z.row(r.rank, index), z.stride[0]);
    });
    return conv_success;
}

// A transform of complex numbers in place.
template <class R> class LineTransform {
  public:
    explicit LineTransform(int length) {
        const int inverse_by_length = 2;
        int bytes = 0;
        if (ubx_dft_init_alloc<R, Kind::complex>(&spec_, length, inverse_by_length, 0) != ubx_status_ok)
            spec_ = nullptr;
        else ubx_dft_get_bufsize<R, Kind::complex>(spec_, &bytes);
        work_.emplace(std::max(bytes, 1));
    }
    LineTransform(const LineTransform&) = delete;
    ~LineTransform() {
        if (spec_) ubx_dft_free<R, Kind::complex>(spec_);
    }
    explicit operator bool() const { return spec_ && *work_; }

    bool forward(std::complex<R>* x) const { return run(ubx_dft_fwd<R>, reinterpret_cast<R*>(x)); }
    bool backward(std::complex<R>* x) const { return run(ubx_dft_inv<R>, reinterpret_cast<R*>(x)); }

  private:
    template <class Direction> bool run(Direction* direction, R* x) const {
        return direction(x, x, spec_, work_->data(), nullptr) == ubx_status_ok;
    }

    ubx_dft_spec<R>* spec_;
    std::optional<Block<char, LastingMemory>> work_;
};

// Whether a task of one dimension is summed sooner than transformed, by measured times: preparing a transform takes
// longer than running it.
template <class Work> bool sums_pay(const Request& r) {
    double nx = r.x.shape[0], ny = r.y.shape[0], results = r.z.shape[0], shorter = std::min(nx, ny);
    double products = std::min(shorter * results, nx * ny) * (is_complex<Work> ? 4 : 1);
    return products / width<vec<real_of<Work>>> < 225 * std::min(4 * shorter, nx + ny) + 20 * results;
}

// Tasks of one dimension. The longer operand passes in blocks, each of which gives as many results as the transform is
// longer than the shorter operand. Real data pass two blocks at a time, one in the real and one in the imaginary parts.
template <class Data, class Work> int conv_fft_1d(const Request& r) {
    using C = std::complex<real_of<Work>>;
    constexpr int together = is_complex<Work> ? 1 : 2;
    auto longer = r.x.operand<const Data>(1), shorter = r.y.operand<const Data>(1);
    auto z = r.z.operand<Data>(1);
    const int64_t decimation = r.decimation[0];
    int64_t first = r.start[0];  // among the results of a convolution
    if (r.correlation) {
        longer = reversed(1, longer);
        first += longer.shape[0] - 1;
    }
    if (longer.shape[0] < shorter.shape[0]) std::swap(longer, shorter);
    const int64_t n = longer.shape[0], behind = shorter.shape[0] - 1;
    const int64_t results = ((z.shape[0] - 1) * decimation + together) / together;  // of a block, if there were no more
    const int64_t enough = std::min({results + behind, n + behind, 4 * (behind + 1)});
    if (enough > INT32_MAX / 2) return conv_no_memory;
    const int length = padded_length(enough);
    const int64_t block_results = n + behind <= length ? length : length - behind;

    Block<C, LastingMemory> filter(length);
    if (!filter) return conv_no_memory;
    Block<C, LastingMemory> blocks(length);
    if (!blocks) return conv_no_memory;
    const LineTransform<real_of<Work>> transform(length);
    auto load = [&](const Operand<const Data>& from, int64_t first, int64_t last, C* to, int part) {
        copy(int(last - first), from.data + first * from.stride[0], from.stride[0], reinterpret_cast<Work*>(to) + part,
             together);
    };
    std::fill_n(filter.data(), length, C());
    load(shorter, 0, behind + 1, filter.data(), 0);
    if (!transform || !transform.forward(filter.data())) return conv_transform_failed;
    const int most = int(std::min<int64_t>(z.shape[0], (block_results - 1) / decimation + 1));
    for (int first_k = 0; first_k < z.shape[0]; first_k += together * most) {
        auto for_blocks = [&](auto f) {  // f(part, its first output, the result that it is, where its data begin)
            for (int part = 0, k = first_k; part < together && k < z.shape[0]; ++part, k += most) {
                int64_t at = first + k * decimation;
                f(part, k, at, std::max<int64_t>(0, at - behind));
            }
        };
        std::fill_n(blocks.data(), length, C());
        for_blocks([&](int part, int, int64_t at, int64_t from) {
            load(longer, from, std::min(n, at + block_results), blocks.data(), part);
        });
        if (!transform.forward(blocks.data())) return conv_transform_failed;
        for (int i = 0; i < length; ++i) blocks.data()[i] = mul(filter.data()[i], blocks.data()[i]);
        if (!transform.backward(blocks.data())) return conv_transform_failed;
        for_blocks([&](int part, int k, int64_t at, int64_t from) {
            auto result = reinterpret_cast<const Work*>(blocks.data()) + (at - from) * together + part;
            copy(std::min(most, z.shape[0] - k), result, int(decimation * together), z.data + k * z.stride[0],
                 z.stride[0]);
        });
    }
    return conv_success;
}

}  // namespace orx::conv
