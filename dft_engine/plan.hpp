// What a transform of any length is prepared from: its factors, tables of twiddle factors, and the memory they lie in.
#pragma once

#include <cstdint>

#include "dft_engine/codelets/codelets.hpp"
#include "frame/memory.hpp"

namespace orx {

struct EngineMemory {
    static void* take(uint32_t bytes, uint32_t) { return orx_dft_ubxMalloc(bytes); }
    static void give_back(void* block) { orx_dft_ubxFree(block); }
};

// Hands out aligned pieces of a block. Without a block it only counts, so that the same code measures and builds.
class Arena {
  public:
    explicit Arena(void* block) : next_(block ? (uintptr_t(block) + 63) / 64 * 64 : 0), building_(block) {}

    // Room for count values of T; null while measuring.
    template <class T> T* take(int64_t count) {
        T* piece = building_ ? reinterpret_cast<T*>(next_) : nullptr;
        int64_t size = (count * int64_t(sizeof(T)) + 63) / 64 * 64;
        next_ += uintptr_t(size);
        bytes_ += size;
        return piece;
    }
    int64_t bytes() const { return bytes_; }

  private:
    uintptr_t next_;
    bool building_;
    int64_t bytes_ = 0;
};

// e^(-2 pi i m/n) as two reals at w, for 0 <= m < n.
template <class R> void unit_root(int64_t m, int64_t n, R* w);

// The factors between a pass of length n and the passes before it, whose lengths multiply to blocks: entry j of the row
// of block b = 1 ... blocks-1 is e^(-2 pi i bj / (blocks n)).
template <class R> const R* twiddle_rows(int n, int blocks, Arena& arena);

// Columns of a length that is a product of codelet lengths.
template <class R> struct ColumnPlan {
    struct Pass {
        const Codelet<R>* codelet;
        const R* twiddles;
    };
    int length = 1, passes = 0;
    Pass pass[16];
};

// The factors of n that take the least time, none if a prime factor has no codelet. With rows, the last one is for them
// and the others for columns of as many neighbours. For odd real vectors the last one is for the first pass.
struct Factors {
    int count = 0, factor[16];
};
template <class R> Factors factors_of_columns(int n);
template <class R> Factors factors_of_line(int n);
template <class R> Factors factors_of_odd_real(int n);

template <class R> ColumnPlan<R> plan_columns(const Factors& factors, int count, Arena& arena);

}  // namespace orx
