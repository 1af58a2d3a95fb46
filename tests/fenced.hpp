// Arrays that end, or begin, exactly at an unmapped page: an access one element too far stops the test.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>
#include <vector>

#ifdef _WIN32
#include <windows.h>
#else
#include <sys/mman.h>
#endif

namespace orx {

enum class Fence { after, before };

template <class T> class Fenced {
  public:
    explicit Fenced(size_t size, Fence fence = Fence::after) : size_(size) {
        // Rounds the data up to whole pages and adds a guard page at each end: 800 bytes take 4096
        // + 2 * 4096 = 12288. Size 0 leaves just the two guards, so touching any element faults.
        room_ = (size * sizeof(T) + page - 1) / page * page + 2 * page;
        pages_ = map(room_);
        uint8_t* first = pages_ + page;
        uint8_t* end = pages_ + room_ - page;
        forbid(pages_, page);
        forbid(end, page);
        // Only one end can touch its guard exactly; at the other, up to a page less one byte may
        // lie between.
        data_ = reinterpret_cast<T*>(fence == Fence::before ? first : end - size * sizeof(T));
        // Elements are constructed here but never destroyed, so T should need no destructor.
        std::uninitialized_fill(begin(), this->end(), T());
    }
    Fenced(const std::vector<T>& values, Fence fence = Fence::after) : Fenced(values.size(), fence) {
        std::copy(values.begin(), values.end(), begin());
    }
    // The copy goes through a vector and always has its fence after the data, even if the original
    // had it before.
    Fenced(const Fenced& other) : Fenced(std::vector<T>(other.begin(), other.end())) {}
    // Clearing pages_ is what hands over ownership. The source keeps its size and data pointer but
    // must not be read again.
    Fenced(Fenced&& other) noexcept
        : size_(other.size_), room_(other.room_), pages_(std::exchange(other.pages_, nullptr)), data_(other.data_) {}
    // The parameter is already a copy or a moved value, so swapping suffices; the old pages go
    // with it.
    Fenced& operator=(Fenced other) {
        std::swap(size_, other.size_), std::swap(room_, other.room_);
        std::swap(pages_, other.pages_), std::swap(data_, other.data_);
        return *this;
    }
    ~Fenced() {
        if (pages_) unmap();
    }

    T* data() { return data_; }
    const T* data() const { return data_; }
    size_t size() const { return size_; }
    T* begin() { return data_; }
    T* end() { return data_ + size_; }
    const T* begin() const { return data_; }
    const T* end() const { return data_ + size_; }
    T& operator[](size_t i) { return data_[i]; }
    const T& operator[](size_t i) const { return data_[i]; }

  private:
    // Protection works on whole pages, so the guards' addresses and lengths must be multiples of
    // the system's page.
    static constexpr size_t page = 4096;

#ifdef _WIN32
    static uint8_t* map(size_t bytes) {
        void* pages = VirtualAlloc(nullptr, bytes, MEM_RESERVE | MEM_COMMIT, PAGE_READWRITE);
        if (!pages) throw std::bad_alloc();
        return static_cast<uint8_t*>(pages);
    }
    static void forbid(uint8_t* start, size_t bytes) {
        DWORD before;
        VirtualProtect(start, bytes, PAGE_NOACCESS, &before);
    }
    // MEM_RELEASE demands size 0 and the address that VirtualAlloc returned.
    void unmap() { VirtualFree(pages_, 0, MEM_RELEASE); }
#else
    static uint8_t* map(size_t bytes) {
        void* pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (pages == MAP_FAILED) throw std::bad_alloc();
        return static_cast<uint8_t*>(pages);
    }
    static void forbid(uint8_t* start, size_t bytes) { mprotect(start, bytes, PROT_NONE); }
    void unmap() { munmap(pages_, room_); }
#endif

    size_t size_, room_;
    uint8_t* pages_;
    T* data_;
};

}  // namespace orx
