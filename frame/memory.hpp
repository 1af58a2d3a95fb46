// Blocks of the core's memory that release themselves.
#pragma once

#include <cstdint>

#include "frame/core.hpp"

namespace orx {

// Where blocks come from: memory for one call, and memory that may outlive it.
struct CallMemory {
    static void* take(uint32_t bytes, uint32_t alignment) { return orx_serv_allocate(bytes, alignment); }
    static void give_back(void* block) { orx_serv_deallocate(block); }
};
struct LastingMemory {
    static void* take(uint32_t bytes, uint32_t alignment) { return orx_serv_malloc(bytes, alignment); }
    static void give_back(void* block) { orx_serv_free(block); }
};

// Room for count values of T, uninitialised, or nothing when the core refuses. The size is computed in 64 bits: what
// no 32-bit address space can hold counts as refused, never as a small block.
template <class T, class Source = CallMemory> class Block {
  public:
    explicit Block(int64_t count, uint32_t alignment = 128) {
        uint64_t bytes = uint64_t(count) * sizeof(T);
        if (uint64_t(count) <= UINT32_MAX / sizeof(T))
            data_ = static_cast<T*>(Source::take(uint32_t(bytes), alignment));
    }
    ~Block() {
        if (data_) Source::give_back(data_);
    }
    Block(Block&& other) : data_(other.release()) {}
    Block& operator=(Block&&) = delete;

    T* data() const { return data_; }
    explicit operator bool() const { return data_ != nullptr; }

    // Whether the core refused; if so, it warns in the name of the routine.
    bool refused(const char* routine) const { return orx_serv_check_ptr_and_warn(data_, routine) != 0; }

    // Hands the block to an owner that outlives this one.
    T* release() {
        T* data = data_;
        data_ = nullptr;
        return data;
    }

  private:
    T* data_ = nullptr;
};

}  // namespace orx
