// The public transform interface and the threads that the layer computes on. Plain and right rather than fast.
#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <new>
#include <thread>
#include <vector>

#include "core/controls.hpp"
#include "frame/core.hpp"
#include "frame/export.hpp"

namespace {

using Complex = std::complex<double>;
constexpr int success = 0, failure = 7, threads = 4;

struct Descriptor {
    bool single, real;
    int rank, lengths[7];
    double backward_factor = 1;
    bool half_spectrum = false, out_of_place = false, packed = false, committed = false;

    int count() const {
        int n = 1;
        for (int d = 0; d < rank; ++d) n *= lengths[d];
        return n;
    }
};

std::atomic<int> failing_call;

bool fails() { return failing_call > 0 && --failing_call == 0; }

// Element k of the result is the sum over j of in[j * step] roots[j k * turn], turn being the roots' count over n.
void transform(const std::vector<Complex>& roots, int n, const Complex* in, int step, Complex* out, Complex* work) {
    int factor = 2, turn = int(roots.size()) / n;
    while (factor < n && n % factor) ++factor;
    if (n == 1) {
        *out = *in;
        return;
    }
    int part = n / factor;
    for (int r = 0; r < factor; ++r) transform(roots, part, in + r * step, step * factor, out + r * part, work);
    for (int k = 0; k < part; ++k) {
        for (int r = 0; r < factor; ++r) work[r] = out[r * part + k];
        for (int q = k; q < n; q += part) {
            out[q] = 0;
            for (int r = 0; r < factor; ++r) out[q] += orx::mul(work[r], roots[int64_t(r) * q % n * turn]);
        }
    }
}

void transform(const Descriptor& d, std::vector<Complex>& data, int sign) {
    int step = 1;
    for (int dimension = d.rank; dimension-- > 0;) {
        int n = d.lengths[dimension];
        std::vector<Complex> roots(n), line(n), work(n);
        for (int k = 0; k < n; ++k) {
            double sine, cosine;
            orx_serv_libm_sincospi(2.0 * k / n, &sine, &cosine);
            roots[k] = {cosine, sign * sine};
        }
        for (int i = 0; i < int(data.size()); ++i) {
            if (i / step % n) continue;
            transform(roots, n, &data[i], step, line.data(), work.data());
            for (int k = 0; k < n; ++k) data[i + k * step] = line[k];
        }
        step *= n;
    }
}

// The place of the element whose frequencies are the negative ones.
int mirrored(const Descriptor& d, int i) {
    int place = 0;
    for (int dimension = d.rank, step = 1; dimension-- > 0; step *= d.lengths[dimension]) {
        int n = d.lengths[dimension];
        place += (n - i % n) % n * step;
        i /= n;
    }
    return place;
}

// A spectrum of real data keeps the first half of each row, at the places it has in the whole one.
template <class R> void compute(const Descriptor& d, int sign, const void* in, void* out) {
    using C = std::complex<R>;
    int row = d.lengths[d.rank - 1];
    auto kept = [&](int i) { return !d.real || i % row <= row / 2; };
    std::vector<Complex> data(d.count());
    for (int i = 0; i < d.count(); ++i) {
        if (d.real && sign < 0) data[i] = static_cast<const R*>(in)[i];
        else if (kept(i)) data[i] = static_cast<const C*>(in)[i];
        else data[i] = std::conj(Complex(static_cast<const C*>(in)[mirrored(d, i)]));
    }
    transform(d, data, sign);
    for (int i = 0; i < d.count(); ++i) {
        if (sign > 0) data[i] *= d.backward_factor;
        if (d.real && sign > 0) static_cast<R*>(out)[i] = R(data[i].real());
        else if (kept(i)) static_cast<C*>(out)[i] = C(data[i]);
    }
}

int compute(void* descriptor, int sign, void* data, va_list rest) {
    const auto& d = *static_cast<Descriptor*>(descriptor);
    if (fails() || !d.committed) return failure;
    void* out = d.out_of_place ? va_arg(rest, void*) : data;
    d.single ? compute<float>(d, sign, data, out) : compute<double>(d, sign, data, out);
    return success;
}

int create(void** descriptor, bool single, int domain, int rank, const int* lengths) {
    void* place = fails() ? nullptr : orx_serv_malloc(sizeof(Descriptor), alignof(Descriptor));
    if (!place) return failure;
    auto d = new (place) Descriptor{single, domain == 33, rank, {}};
    std::copy_n(lengths, rank, d->lengths);
    *descriptor = d;
    return success;
}

}  // namespace

ORX_EXPORT void orx_core_fail_transform(int call) { failing_call = call; }

ORX_EXPORT void orx_conv_do_parallel(void (*callback)(int, int, void*), void* context) {
    std::vector<std::thread> others;
    for (int t = 1; t < threads; ++t) others.emplace_back(callback, t, threads, context);
    callback(0, threads, context);
    for (auto& thread : others) thread.join();
}

ORX_EXPORT int orx_dft_dfticreatedescriptor_d_md(void** descriptor, int domain, int rank, const int* lengths) {
    return create(descriptor, false, domain, rank, lengths);
}
ORX_EXPORT int orx_dft_dfticreatedescriptor_s_md(void** descriptor, int domain, int rank, const int* lengths) {
    return create(descriptor, true, domain, rank, lengths);
}

ORX_EXPORT int orx_dft_dftisetvalue(void* descriptor, int parameter, ...) {
    if (fails()) return failure;
    auto& d = *static_cast<Descriptor*>(descriptor);
    va_list value;
    va_start(value, parameter);
    bool known = true;
    switch (parameter) {
        case 5: d.backward_factor = va_arg(value, double); break;
        case 10: known = d.half_spectrum = va_arg(value, int) == 39; break;
        case 11: known = d.out_of_place = va_arg(value, int) == 44; break;
        case 21: known = d.packed = va_arg(value, int) == 57; break;
        default: known = false;
    }
    va_end(value);
    d.committed = false;
    return known ? success : failure;
}

// Real data are transformed in this one way of storing them only.
ORX_EXPORT int orx_dft_dfticommitdescriptor(void* descriptor) {
    auto& d = *static_cast<Descriptor*>(descriptor);
    if (fails() || (d.real && !(d.half_spectrum && d.out_of_place && d.packed))) return failure;
    d.committed = true;
    return success;
}

ORX_EXPORT int orx_dft_dfticomputeforward(void* descriptor, void* data, ...) {
    va_list rest;
    va_start(rest, data);
    int status = compute(descriptor, -1, data, rest);
    va_end(rest);
    return status;
}
ORX_EXPORT int orx_dft_dfticomputebackward(void* descriptor, void* data, ...) {
    va_list rest;
    va_start(rest, data);
    int status = compute(descriptor, 1, data, rest);
    va_end(rest);
    return status;
}

ORX_EXPORT int orx_dft_dftifreedescriptor(void** descriptor) {
    orx_serv_free(*descriptor);
    *descriptor = nullptr;
    return fails() ? failure : success;
}

ORX_EXPORT int orx_dft_dftierrorclass(int status, int error_class) { return status == error_class; }
