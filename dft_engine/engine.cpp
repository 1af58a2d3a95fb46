/*
 * Plans and runs transforms of complex, split and real vectors, and reports failures as a status.
 * The same build code runs twice for a spec: first with an arena that has no memory, to learn the
 * size, then inside one block that holds the spec and its tables. A run checks the kind and the
 * pointers, settles the scale, and takes a route that depends on the length, with work memory from
 * the caller or allocated for the call. Split vectors pass through interleaved pairs; real spectra
 * have three orders, which differ in where the purely real values stand.
 */
#include "dft_engine/engine.hpp"

#include <new>

#include "dft_engine/odd_real.hpp"

namespace orx {

// A real spec takes the first route that fits: real_lines, then odd_real for odd lengths, then
// transform. The recombination table lies in the same block as the spec and goes when the spec is
// freed.
template <class R> struct ubx_dft_spec {
    int kind, length;
    int fwd_scaled, inv_scaled;
    R scale;
    // Includes the slack for alignment; 0 means that a run needs no buffer.
    int work_bytes;
    Transform<R> transform;  // of half the length for real vectors of even length
    const R* recombination;  // for those
    OddRealPlan<R> odd_real;
    RealLine<R>* real_lines[2];  // for short real vectors, or null

    // Null stands for a factor of 1. Otherwise the pointer leads into the spec itself, so it is
    // valid only as long as the spec.
    const R* factor(Direction direction) const {
        return (direction == Direction::forward ? fwd_scaled : inv_scaled) ? &scale : nullptr;
    }
};

namespace {

// The offsets 13 and 16 keep the two precisions apart as long as the values of Kind span no more
// than three numbers.
template <class R> constexpr int code(Kind kind) { return (sizeof(R) == 8 ? 16 : 13) + int(kind); }
constexpr int longest_on_stack = 128;  // of split data, which are interleaved on the way

// Blocks from outside begin anywhere: their room includes what is lost before the first boundary of 64 bytes.
int64_t with_slack(int64_t bytes) { return bytes ? (bytes + 63) / 64 * 64 + 64 : 0; }
// At most 63 bytes are skipped, which the extra 64 of with_slack cover: a need of 100 bytes is
// rounded to 128 and becomes 192. Null stays null, because 63 / 64 is 0.
void* aligned(void* block) { return reinterpret_cast<void*>((uintptr_t(block) + 63) / 64 * 64); }

// Flag 1 scales forward by 1/n, 2 scales backward by 1/n, 4 scales both by 1/sqrt(n), 8 neither.
// For length 16, flag 4 gives 0.25 each way and so 1/16 for the round trip. The 0 stored for flag
// 8 is not used, since factor() then returns null.
template <class R> bool decode_flag(int flag, ubx_dft_spec<R>& spec) {
    spec.fwd_scaled = flag == 1 || flag == 4;
    spec.inv_scaled = flag == 2 || flag == 4;
    if (flag == 4) spec.scale = R(1 / std::sqrt(double(spec.length)));
    else spec.scale = flag == 8 ? 0 : 1 / R(spec.length);
    return flag == 1 || flag == 2 || flag == 4 || flag == 8;
}

// Counted in reals, two per complex number. with_pairs must switch from stack to buffer at the
// same length, or it would use room that was not counted here.
int64_t pairs_in_work(int length) { return length > longest_on_stack ? 2 * int64_t(length) : 0; }

template <class R> ubx_status build_real(ubx_dft_spec<R>& spec, int length, Arena& arena, int64_t& work) {
    for (Direction d : {Direction::forward, Direction::backward}) spec.real_lines[int(d)] = real_line<R>(length, d);
    // Both directions come from one table entry, so testing the first is enough. work keeps its 0.
    if (spec.real_lines[0]) return ubx_status_ok;
    if (length % 2) {
        if (plan_odd_real(length, arena, spec.odd_real)) {
            work = spec.odd_real.work();
            return ubx_status_ok;
        }
        // Without an odd plan the vector is widened to complex numbers and transformed at full
        // length, which also needs room for the pairs.
        ubx_status status = plan_transform(length, arena, spec.transform);
        work = spec.transform.work + pairs_in_work(length);
        return status;
    }
    const int count = recombination_factors(length);
    R* factors = arena.take<R>(2 * count);
    // The angle is (4k + n) / 4n = k/n + 1/4 of a full turn, a quarter turn ahead of the usual
    // twiddle; for n = 40 and k = 3 it is 52/160 = 0.325. While measuring, factors is null and
    // nothing is written.
    for (int k = 0; factors && k < count; ++k) unit_root(4 * int64_t(k) + length, 4 * int64_t(length), factors + 2 * k);
    spec.recombination = factors;
    ubx_status status = plan_transform(length / 2, arena, spec.transform);
    work = spec.transform.work;
    return status;
}

// Has to take the same amounts from the arena whether or not it has memory, as the first pass
// decides how large the block for the second is. The flag is judged before the length, and powers
// of two that are too long get a status of their own.
template <class R> ubx_status build(ubx_dft_spec<R>& spec, Kind kind, int length, int flag, Arena& arena) {
    spec.kind = code<R>(kind);
    spec.length = length;
    if (!decode_flag(flag, spec)) return ubx_status_bad_flag;
    if (length > longest_vector<R> && (length & (length - 1)) == 0) return ubx_status_bad_order;
    if (length > longest_vector<R>) return ubx_status_bad_size;
    int64_t work = 0;
    if (kind == Kind::real) {
        if (ubx_status status = build_real(spec, length, arena, work)) return status;
    } else {
        if (ubx_status status = plan_transform(length, arena, spec.transform)) return status;
        work = spec.transform.work + (kind == Kind::split ? pairs_in_work(length) : 0);
    }
    // work counts reals up to here. The interface hands sizes out as int, so larger ones are
    // refused before the cast.
    int64_t bytes = with_slack(work * int64_t(sizeof(R)));
    if (bytes > INT32_MAX) return ubx_status_no_memory;
    spec.work_bytes = int(bytes);
    return ubx_status_ok;
}

// The bytes of a finished spec, found by building one without memory.
template <class R> ubx_status measure(Kind kind, int length, int flag, int& spec_bytes, int& work_bytes) {
    // This spec is a throwaway that supplies sizeof and work_bytes; the outputs are written only
    // on success.
    ubx_dft_spec<R> spec;
    Arena arena(nullptr);
    ubx_status status = build(spec, kind, length, flag, arena);
    int64_t bytes = with_slack(sizeof spec + arena.bytes());
    if (status == ubx_status_ok && bytes > INT32_MAX) status = ubx_status_no_memory;
    if (status == ubx_status_ok) spec_bytes = int(bytes), work_bytes = spec.work_bytes;
    return status;
}

// Runs before any other field is read, since the kind also tells the precision: a spec of the
// other one would have a different layout.
template <class R> ubx_status check(const ubx_dft_spec<R>* spec, Kind kind) {
    if (!spec) return ubx_status_null_pointer;
    return spec->kind == code<R>(kind) ? ubx_status_ok : ubx_status_wrong_spec;
}

// Calls transform(buffer) with the caller's work buffer or one of our own.
template <class R, class F>
__attribute__((noinline)) ubx_status with_work(const ubx_dft_spec<R>& spec, void* work, F transform) {
    // With no buffer given and none needed, transform receives null. A caller's buffer must have
    // the full work_bytes, because its start may be moved up to a boundary.
    if (work || !spec.work_bytes) {
        transform(static_cast<R*>(aligned(work)));
        return ubx_status_ok;
    }
    Block<char, EngineMemory> own(spec.work_bytes);
    // On this return transform has not run, so the outputs are as they were.
    if (!own) return ubx_status_no_memory;
    transform(static_cast<R*>(aligned(own.data())));
    return ubx_status_ok;
}

// The same with room for as many complex numbers as the vector is long; the short ones lie on the stack.
template <class R, class F> ubx_status with_pairs(const ubx_dft_spec<R>& spec, void* work, F transform) {
    return with_work(spec, work, [&](R* buffer) {
        alignas(64) R small[2 * longest_on_stack];
        // In the work buffer the transform's own reals come first and the pairs behind them,
        // matching the sum in build. At length 128 the pairs still fill the stack array; at 129
        // they move to the buffer.
        transform(spec.length > longest_on_stack ? buffer + spec.transform.work : small, buffer);
    });
}

template <class R> ubx_status transform_complex(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work,
                                                const R* scale, Direction direction) {
    if (ubx_status status = check(spec, Kind::complex)) return status;
    if (!src || !dst) return ubx_status_null_pointer;
    // A scale from the caller replaces the one of the spec; the two are not multiplied.
    if (!scale) scale = spec->factor(direction);
    if (auto short_transform = spec->transform.whole_transforms[int(direction)]) {
        // A single vector has no neighbours, hence the distances of 0.
        short_transform(src, dst, 1, 0, 0, scale);
        return ubx_status_ok;
    }
    return with_work(*spec, work, [=](R* buffer) { run(spec->transform, src, dst, buffer, direction, scale); });
}

template <class R> ubx_status transform_split(const R* src_re, const R* src_im, R* dst_re, R* dst_im,
                                              const ubx_dft_spec<R>* spec, void* work, const R* scale,
                                              Direction direction) {
    if (ubx_status status = check(spec, Kind::split)) return status;
    if (!src_re || !src_im || !dst_re || !dst_im) return ubx_status_null_pointer;
    if (!scale) scale = spec->factor(direction);
    // Both inputs are copied into pairs before an output is written, so the arrays may overlap.
    return with_pairs(*spec, work, [&](R* pairs, R* buffer) {
        interleave(src_re, src_im, pairs, spec->length);
        run<R>(spec->transform, pairs, pairs, buffer, direction, scale);
        part(pairs, dst_re, dst_im, spec->length);
    });
}

// For n = 6, packed is R0 R3 R1 I1 R2 I2, nyqlast is R0 R1 I1 R2 I2 R3, and full is R0 0 R1 I1 R2
// I2 R3 0. Full thus takes n + 2 reals for even n and n + 1 for odd n.
enum class Order { packed, nyqlast, full };

// From packed order, in place.
template <class R> void reorder(R* spectrum, int n, Order order) {
    // Odd lengths have no R(n/2) to move, and for n = 2 it is last already.
    if (order == Order::packed || (order == Order::nyqlast && (n % 2 || n == 2))) return;
    if (order == Order::nyqlast) std::rotate(spectrum + 1, spectrum + 2, spectrum + n);
    else if (n % 2) {
        // The values move up by one within the same array, so the copy has to start from the end.
        std::copy_backward(spectrum + 1, spectrum + n, spectrum + n + 1);
        spectrum[1] = 0;
    } else {
        // R(n/2) must be saved from place 1 before the zero overwrites it.
        spectrum[n] = spectrum[1];
        spectrum[1] = spectrum[n + 1] = 0;
    }
}

// From full order, of a short vector.
template <class R> void pack(const R* spectrum, R* packed, int n) {
    // The imaginary parts of R0 and, for even n, of R(n/2) are skipped. For n = 5, places 2 to 5
    // go to 1 to 4; for n = 6, places 2 to 5 stay where they are.
    packed[0] = spectrum[0];
    if (n % 2 == 0) packed[1] = spectrum[n];
    std::copy(spectrum + 2, spectrum + n + n % 2, packed + 2 - n % 2);
}

template <class R>
ubx_status forward_real(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale, Order order) {
    if (ubx_status status = check(spec, Kind::real)) return status;
    if (!src || !dst) return ubx_status_null_pointer;
    if (!scale) scale = spec->factor(Direction::forward);
    const int n = spec->length;
    if (auto line = spec->real_lines[int(Direction::forward)]) {
        line(src, dst, scale);
        reorder(dst, n, order);
        return ubx_status_ok;
    }
    ubx_status status;
    if (spec->odd_real.down) {
        const bool full = order == Order::full;
        return with_work(*spec, work, [&](R* buffer) {
            // The base pointer lies one real further on for full order, which leaves a gap for the
            // imaginary part of R0. The values thus land in their final places, and this route
            // returns without reorder; nyqlast equals packed for odd n.
            forward_odd_real(spec->odd_real, src, dst, dst + full - 1, buffer, scale);
            if (full) dst[1] = 0;
        });
    }
    if (n % 2)
        status = with_pairs(*spec, work, [&](R* pairs, R* buffer) {
            widen(src, pairs, n);
            run<R>(spec->transform, pairs, pairs, buffer, Direction::forward, scale);
            dst[0] = pairs[0];
            // These n - 1 reals are the results 1 to (n - 1) / 2; the others are their conjugates
            // and are dropped.
            std::copy(pairs + 2, pairs + n + 1, dst + 1);
        });
    else
        status = with_work(*spec, work, [&](R* buffer) {
            // Recombination yields twice the spectrum, so the halving is folded into the scale of
            // the transform and costs no further pass.
            const R half = scale ? *scale / 2 : R(0.5);
            run<R>(spec->transform, src, dst, buffer, Direction::forward, &half);
            recombine<Direction::forward>(dst, dst[0], dst[1], dst, n, spec->recombination);
        });
    // After a failed allocation dst holds no spectrum, so it must not be rearranged.
    if (status == ubx_status_ok) reorder(dst, n, order);
    return status;
}

template <class R>
ubx_status inverse_real(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale, Order order) {
    if (ubx_status status = check(spec, Kind::real)) return status;
    if (!src || !dst) return ubx_status_null_pointer;
    if (!scale) scale = spec->factor(Direction::backward);
    const int n = spec->length;
    const bool full = order == Order::full;
    if (auto line = spec->real_lines[int(Direction::backward)]) {
        // Enough for the longest real line, 32. Packing into a copy leaves src unchanged.
        R packed[32];
        if (full) pack(src, packed, n);
        line(full ? packed : src, dst, scale);
        return ubx_status_ok;
    }
    if (spec->odd_real.down)
        return with_work(*spec, work, [&](R* buffer) {
            inverse_odd_real(spec->odd_real, src[0], src + full - 1, dst, buffer, scale);
        });
    if (n % 2)
        return with_pairs(*spec, work, [&](R* pairs, R* buffer) {
            // R1 stands at place 1 in packed order and at place 2 in full order.
            widen_spectrum(src[0], src + 1 + full, pairs, n);
            run<R>(spec->transform, pairs, pairs, buffer, Direction::backward, scale);
            // The widened spectrum is symmetric up to conjugation, so the result is real and the
            // imaginary parts carry only rounding errors.
            for (int j = 0; j < n; ++j) dst[j] = pairs[2 * j];
        });
    return with_work(*spec, work, [&](R* buffer) {
        // For even n the two orders agree from place 2 on, so only the place of R(n/2) differs and
        // no packing is needed.
        recombine<Direction::backward>(src, src[0], src[full ? n : 1], dst, n, spec->recombination);
        // The scale is not halved here: the doubled input makes up for the half length, so an
        // unscaled forward and backward run gives n times the vector.
        run<R>(spec->transform, dst, dst, buffer, Direction::backward, scale);
    });
}

}  // namespace

template <class R, Kind K>
ubx_status ubx_dft_get_size(int length, int flag, int, int* spec_bytes, int* init_bytes, int* work_bytes) {
    if (!spec_bytes || !init_bytes || !work_bytes) return ubx_status_null_pointer;
    if (length < 1) return ubx_status_bad_size;
    *init_bytes = 0;
    // Initialisation needs no buffer of its own, hence the 0 above.
    return measure<R>(K, length, flag, *spec_bytes, *work_bytes);
}

template <class R, Kind K> ubx_status ubx_dft_init_alloc(ubx_dft_spec<R>** out, int length, int flag, int) {
    if (!out) return ubx_status_null_pointer;
    if (length < 1) return ubx_status_bad_size;
    int spec_bytes, work_bytes;
    if (ubx_status status = measure<R>(K, length, flag, spec_bytes, work_bytes)) return status;
    Block<char, EngineMemory> block(spec_bytes);
    if (!block) return ubx_status_no_memory;
    // The parentheses zero the spec before build fills it. Runs test odd_real.down and the
    // function pointers even where build has not set them.
    auto spec = new (block.data()) ubx_dft_spec<R>();
    // The tables follow the spec in one block, so giving back the address of the spec frees
    // everything.
    Arena arena(block.data() + sizeof *spec);
    // On failure the block still owns the memory and returns it, and out is not written; release()
    // hands ownership to the caller only after success.
    if (ubx_status status = build(*spec, K, length, flag, arena)) return status;
    block.release();
    *out = spec;
    return ubx_status_ok;
}

template <class R, Kind K> ubx_status ubx_dft_get_bufsize(const ubx_dft_spec<R>* spec, int* bytes) {
    if (!bytes || !spec) return ubx_status_null_pointer;
    if (ubx_status status = check(spec, K)) return status;
    *bytes = spec->work_bytes;
    return ubx_status_ok;
}

template <class R, Kind K> ubx_status ubx_dft_free(ubx_dft_spec<R>* spec) {
    // A null spec, or one of another kind or precision, is refused and not freed.
    if (ubx_status status = check(spec, K)) return status;
    spec->kind = 0;
    EngineMemory::give_back(spec);
    return ubx_status_ok;
}

template <class R>
ubx_status ubx_dft_fwd(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return transform_complex(src, dst, spec, work, scale, Direction::forward);
}
template <class R>
ubx_status ubx_dft_inv(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return transform_complex(src, dst, spec, work, scale, Direction::backward);
}
template <class R> ubx_status ubx_dft_fwd_split(const R* src_re, const R* src_im, R* dst_re, R* dst_im,
                                                const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return transform_split(src_re, src_im, dst_re, dst_im, spec, work, scale, Direction::forward);
}
template <class R> ubx_status ubx_dft_inv_split(const R* src_re, const R* src_im, R* dst_re, R* dst_im,
                                                const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return transform_split(src_re, src_im, dst_re, dst_im, spec, work, scale, Direction::backward);
}

template <class R>
ubx_status ubx_dft_fwd_real(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return forward_real(src, dst, spec, work, scale, Order::packed);
}
template <class R>
ubx_status ubx_dft_fwd_real_nyqlast(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return forward_real(src, dst, spec, work, scale, Order::nyqlast);
}
template <class R>
ubx_status ubx_dft_fwd_real_full(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return forward_real(src, dst, spec, work, scale, Order::full);
}
template <class R>
ubx_status ubx_dft_inv_real(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return inverse_real(src, dst, spec, work, scale, Order::packed);
}
template <class R>
ubx_status ubx_dft_inv_real_full(const R* src, R* dst, const ubx_dft_spec<R>* spec, void* work, const R* scale) {
    return inverse_real(src, dst, spec, work, scale, Order::full);
}

// The templates are defined in this source file, so callers elsewhere can link only to what is
// instantiated here; a new public function needs an entry in INSTANCES.
#define LIFE_CYCLE(R, K)                                                                  \
    template ubx_status ubx_dft_get_size<R, Kind::K>(int, int, int, int*, int*, int*);    \
    template ubx_status ubx_dft_init_alloc<R, Kind::K>(ubx_dft_spec<R>**, int, int, int); \
    template ubx_status ubx_dft_get_bufsize<R, Kind::K>(const ubx_dft_spec<R>*, int*);    \
    template ubx_status ubx_dft_free<R, Kind::K>(ubx_dft_spec<R>*);
// R is deduced from the parameter types, so the pasted name needs no template arguments.
#define ONE_ARRAY(R, operation) \
    template ubx_status ubx_dft_##operation(const R*, R*, const ubx_dft_spec<R>*, void*, const R*);
#define TWO_ARRAYS(R, operation) \
    template ubx_status ubx_dft_##operation(const R*, const R*, R*, R*, const ubx_dft_spec<R>*, void*, const R*);
#define INSTANCES(letter, R)       \
    LIFE_CYCLE(R, complex)         \
    LIFE_CYCLE(R, split)           \
    LIFE_CYCLE(R, real)            \
    ONE_ARRAY(R, fwd)              \
    ONE_ARRAY(R, inv)              \
    TWO_ARRAYS(R, fwd_split)       \
    TWO_ARRAYS(R, inv_split)       \
    ONE_ARRAY(R, fwd_real)         \
    ONE_ARRAY(R, fwd_real_nyqlast) \
    ONE_ARRAY(R, fwd_real_full)    \
    ONE_ARRAY(R, inv_real)         \
    ONE_ARRAY(R, inv_real_full)
FOR_EACH_REAL(INSTANCES)

}  // namespace orx
