// The core's memory. Freed blocks are kept for the next caller: a large block fresh from the system costs more than
// many a computation it is for.
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <vector>

#include "core/controls.hpp"
#include "frame/core.hpp"
#include "frame/export.hpp"

namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr size_t kept_blocks = 0;  // the checker has to see every release
#else
constexpr size_t kept_blocks = 64;
#endif

// Stands in front of every block.
struct Header {
    void* origin;
    uint32_t bytes;
};

std::mutex guard;
std::vector<void*> kept;  // longest kept first
int requests, refused_from, refused_count, live;

Header& header(void* block) { return static_cast<Header*>(block)[-1]; }

void* take_kept(uint32_t bytes, uint32_t alignment) {
    for (size_t i = kept.size(); i-- > 0;) {
        void* block = kept[i];
        uint32_t room = header(block).bytes;
        if (room < bytes || room / 2 > bytes + 4096 || uintptr_t(block) % alignment) continue;
        kept.erase(kept.begin() + i);
        return block;
    }
    return nullptr;
}

void release_oldest() {
    std::free(header(kept.front()).origin);
    kept.erase(kept.begin());
}

void* take_fresh(uint32_t bytes, uint32_t alignment) {
    uint64_t room = uint64_t(bytes) + alignment + sizeof(Header);
    if (room > INT32_MAX) return nullptr;
    void* origin = std::malloc(size_t(room));
    for (; !origin && !kept.empty(); origin = std::malloc(size_t(room))) release_oldest();
    if (!origin) return nullptr;
    uintptr_t first = uintptr_t(origin) + sizeof(Header);
    void* block = reinterpret_cast<void*>((first + alignment - 1) / alignment * alignment);
    header(block) = {origin, bytes};
    if (!kept_blocks) std::memset(block, 0xff, bytes);  // NaN, should anybody take fresh memory for zeros
    return block;
}

void* take(uint32_t bytes, uint32_t alignment) {
    std::lock_guard lock(guard);
    ++requests;
    if (requests >= refused_from && requests < refused_from + refused_count) return nullptr;
    if (alignment < alignof(Header)) alignment = alignof(Header);
    void* block = take_kept(bytes, alignment);
    if (!block) block = take_fresh(bytes, alignment);
    live += block != nullptr;
    return block;
}

void give_back(void* block) {
    if (!block) return;
    std::lock_guard lock(guard);
    --live;
    kept.push_back(block);
    if (kept.size() > kept_blocks) release_oldest();
}

}  // namespace

ORX_EXPORT void* orx_serv_allocate(uint32_t bytes, uint32_t alignment) { return take(bytes, alignment); }
ORX_EXPORT void orx_serv_deallocate(void* block) { give_back(block); }
ORX_EXPORT void* orx_serv_malloc(uint32_t bytes, uint32_t alignment) { return take(bytes, alignment); }
ORX_EXPORT void orx_serv_free(void* block) { give_back(block); }
ORX_EXPORT void* orx_dft_ubxMalloc(uint32_t bytes) { return take(bytes, 16); }
ORX_EXPORT void orx_dft_ubxFree(void* block) { give_back(block); }

ORX_EXPORT void orx_core_refuse_memory(int request, int count) {
    std::lock_guard lock(guard);
    requests = 0;
    refused_from = request;
    refused_count = count;
}
ORX_EXPORT int orx_core_memory_requests() { return requests; }
ORX_EXPORT int orx_core_live_blocks() { return live; }
