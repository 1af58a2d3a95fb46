// Transforms of one vector of any length: complex data, interleaved or in separate parts, and real data.
//
//     ubx_dft_spec<double>* spec;
//     ubx_dft_init_alloc<double, Kind::complex>(&spec, n, 8, 0);
//     ubx_dft_fwd(x, y, spec, nullptr);  // any number of times, on any number of threads
//     ubx_dft_free<double, Kind::complex>(spec);
//
// Forward is the sum over j of x[j] e^(-2 pi i jk/n), inverse the same with +. Source and destination may be the same.
// The flag of a spec says which result is scaled: 1 forward by 1/n, 2 inverse by 1/n, 4 both by 1/sqrt(n), 8 none; a
// transform may be given another factor instead. Without a work buffer, of the bytes that ubx_dft_get_bufsize tells, it
// allocates one.
#pragma once

namespace orx {

enum ubx_status {
    ubx_status_ok = 0,
    ubx_status_bad_size = -6,
    ubx_status_null_pointer = -8,
    ubx_status_no_memory = -9,
    ubx_status_wrong_spec = -13,
    ubx_status_bad_order = -17,
    ubx_status_bad_flag = -18,
};

// Longer vectors are refused.
template <class R> inline constexpr int longest_vector = sizeof(R) == 8 ? 1 << 26 : 1 << 27;

enum class Kind { complex, split, real };

template <class R> struct ubx_dft_spec;

// The hint does nothing. No init buffer is needed: its size is 0.
template <class R, Kind K>
ubx_status ubx_dft_get_size(int length, int flag, int hint, int* spec_bytes, int* init_bytes, int* work_bytes);
template <class R, Kind K> ubx_status ubx_dft_init_alloc(ubx_dft_spec<R>** spec, int length, int flag, int hint);
template <class R, Kind K> ubx_status ubx_dft_get_bufsize(const ubx_dft_spec<R>* spec, int* bytes);
template <class R, Kind K> ubx_status ubx_dft_free(ubx_dft_spec<R>* spec);

template <class R>
ubx_status ubx_dft_fwd(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale = nullptr);
template <class R>
ubx_status ubx_dft_inv(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale = nullptr);

template <class R> ubx_status ubx_dft_fwd_split(const R* src_re, const R* src_im, R* dst_re, R* dst_im,
                                                const ubx_dft_spec<R>* spec, void* work, const R* scale = nullptr);
template <class R> ubx_status ubx_dft_inv_split(const R* src_re, const R* src_im, R* dst_re, R* dst_im,
                                                const ubx_dft_spec<R>* spec, void* work, const R* scale = nullptr);

// The spectrum of n reals x, of which the results above n/2 are the conjugates of those below, in three orders:
//            even n                              odd n
//   packed   R0, R(n/2), R1, I1, R2, I2, ...     R0, R1, I1, R2, I2, ...     n reals
//   nyqlast  R0, R1, I1, R2, I2, ..., R(n/2)     as packed                   n reals
//   full     R0, 0, R1, I1, ..., R(n/2), 0       R0, 0, R1, I1, ...          n + 2 or n + 1 reals
template <class R>
ubx_status ubx_dft_fwd_real(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale = nullptr);
template <class R> ubx_status ubx_dft_fwd_real_nyqlast(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work,
                                                       const R* scale = nullptr);
template <class R> ubx_status ubx_dft_fwd_real_full(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work,
                                                    const R* scale = nullptr);
template <class R>
ubx_status ubx_dft_inv_real(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale = nullptr);
template <class R> ubx_status ubx_dft_inv_real_full(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work,
                                                    const R* scale = nullptr);

}  // namespace orx
