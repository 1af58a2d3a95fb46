// Block sizes from the sizes of a problem, and the memory for its panels: from the core's allocator, or laid into
// memory that the caller sized and provides.
#include "blas/gemm/plan.hpp"

#include <algorithm>
#include <cstring>

#include "frame/memory.hpp"

namespace orx {

// Stands before a panel that a caller keeps between calls; the core reads it.
struct gemm_pack_header {
    // The distance from the header to the first element of the panel, counted in elements of the
    // panel's own type, so a reader needs the type to follow it.
    int panel;  // in elements from here
    int mc, nc, kc;
    int reserved0[6];
    int word10, word11;
    int reserved1[8];
    int word20;
};
// Ten ints stand before word10 and twenty before word20, hence 40 and 80 bytes. A field added or
// resized ahead of them must be taken out of the reserved arrays.
static_assert(offsetof(gemm_pack_header, word10) == 40 && offsetof(gemm_pack_header, word20) == 80);

namespace {

constexpr int page = 4096;

// Panels lie at these distances from the start of a page, so that both of them and C share no cache sets.
constexpr int a_offset = 1664, b_offset = 768;

// What alignment and distances may cost in front of a panel.
constexpr int a_slack = 9856, b_slack = 8960;

// bufs_place may skip up to 127 bytes to reach a multiple of 128, then keeps one page clear for
// the header; this pays for both.
constexpr int header_room = page + 128;  // with its alignment

// bufs_alloc tests a mode against the first and last of these, so the values must stay consecutive
// and a new one must lie between them.
enum Mode { a_only = 1, b_only, a_and_b, b_per_thread, a_per_thread };

// The unit need not be a power of two: 11 in units of 6 gives 12. Zero stays zero, and n must not
// be negative.
constexpr int round_up(int n, int unit) { return (n + unit - 1) / unit * unit; }

// An address that already starts a page stays there. The offset is added after rounding, so the
// result lies exactly that far into a page.
void* page_after(void* p, int offset = 0) {
    return reinterpret_cast<void*>((uintptr_t(p) + page - 1) / page * page + offset);
}

// The first factor is widened before multiplying, so that the product is formed in 64 bits and
// cannot wrap as an int would.
int64_t a_bytes(const gemm_buffers& plan) { return int64_t(plan.mc) * plan.kc * plan.a_panel.elem_size; }
int64_t b_bytes(const gemm_buffers& plan) { return int64_t(plan.nc) * plan.kc * plan.b_panel.elem_size; }

// What no caller can have is asked for in full, never as the rest of it modulo 2^32.
int bytes_or_refusal(int64_t bytes) { return int(std::min<int64_t>(bytes, INT32_MAX)); }

// --- The core's memory

int gemm_get_bufs(gemm_buffers* plan) {
    // Ownership passes from the Block to the plan, and gemm_free_bufs gives the memory back
    // through base. The panel pointers lie inside it and must not be freed themselves.
    auto obtain = [=](int64_t bytes) { plan->base = Block<char>(bytes).release(); };
    // These are references into the plan, so assigning a or b sets the panel's pointer there.
    void *&a = plan->a_panel.ptr, *&b = plan->b_panel.ptr;
    switch (plan->mode) {
        case a_only:
            obtain(a_bytes(*plan) + a_slack);
            a = page_after(plan->base, a_offset);
            return 0;
        case b_only:
            obtain(b_bytes(*plan) + b_slack);
            b = page_after(plan->base, b_offset);
            return 0;
        case a_and_b:
            obtain(a_bytes(*plan) + b_bytes(*plan) + a_slack + b_slack);
            b = page_after(plan->base, b_offset);
            // A follows B in the same memory, so b must be set first. If base starts a page and B
            // takes 10000 bytes, B begins at 768 and ends at 10768; the next page starts at 12288,
            // which puts A at 13952. Both slacks together cover the two roundings and offsets.
            a = page_after(reinterpret_cast<char*>(uintptr_t(b) + uintptr_t(b_bytes(*plan))), a_offset);
            return 0;
        case b_per_thread:
            // Each thread gets a share of B with its own slack. The panel pointer is only the page
            // start of the whole, without b_offset.
            obtain((b_bytes(*plan) + b_slack) * plan->threads + 2 * page);
            b = page_after(plan->base);
            return 0;
        // A panel of A for each thread is not served here: that mode also ends in this refusal,
        // with nothing obtained.
        default: return 1;
    }
}

void gemm_free_bufs(gemm_buffers* plan) {
    // base must be the address that the allocator returned, not a rounded one.
    orx_serv_deallocate(plan->base);
    plan->base = nullptr;
}

// --- Memory of the caller

int bufs_size(gemm_buffers* plan) {
    // Besides giving the size, some modes change the plan: the shared one clears both pointers and
    // those per thread set the alignment. bufs_alloc relies on this call being made first.
    switch (plan->mode) {
        case a_only: return bytes_or_refusal(a_bytes(*plan) + a_slack + header_room);
        case b_only: return bytes_or_refusal(b_bytes(*plan) + b_slack + header_room);
        case a_and_b: plan->a_panel.ptr = plan->b_panel.ptr = nullptr; return 0;
        case b_per_thread:
            plan->b_align = page;
            return bytes_or_refusal((b_bytes(*plan) + b_slack) * plan->threads + 2 * page + 128);
        case a_per_thread:
            plan->a_align = page;
            return bytes_or_refusal((a_bytes(*plan) + a_slack) * plan->threads + 2 * page + 128);
        default: return 0;
    }
}

int bufs_place(void* memory, gemm_buffers* plan) {
    // Memory from bufs_alloc is already a multiple of 128, so there the rounding changes nothing
    // and base remains what gemm_free_bufs has to return.
    auto* start = reinterpret_cast<char*>((uintptr_t(memory) + 127) / 128 * 128);
    plan->base = start;
    auto place = [=](gemm_matrix_desc& panel, int offset) {
        // Going one page on before rounding keeps the header clear of the panel wherever start
        // lies in its page.
        panel.ptr = page_after(start + page, offset);
        plan->header = reinterpret_cast<gemm_pack_header*>(start);
        // Start, pages and both offsets are multiples of 128, so the division leaves no rest for
        // elements of 4, 8 or 16 bytes. With start 128 bytes into a page, A lies 9728 bytes
        // further on, which is 1216 doubles.
        plan->header->panel = int(panel.data<char>() - start) / panel.elem_size;
    };
    switch (plan->mode) {
        case a_only: place(plan->a_panel, a_offset); return 0;
        case b_only: place(plan->b_panel, b_offset); return 0;
        case a_and_b: plan->a_panel.ptr = plan->b_panel.ptr = nullptr; return 0;
        case b_per_thread:
            plan->b_align = page;
            plan->b_panel.ptr = page_after(start);
            return 0;
        case a_per_thread:
            plan->a_align = page;
            plan->a_panel.ptr = page_after(start);
            return 0;
        default: return 1;
    }
}

int bufs_alloc(gemm_buffers* plan) {
    if (plan->mode < a_only || plan->mode > a_per_thread) return 1;
    // This comes before the return for a_and_b because it clears the panel pointers, which is all
    // that mode needs here.
    int bytes = plan->size(plan);
    if (plan->mode == a_and_b) return 0;
    plan->base = orx_serv_allocate(bytes, 128);
    // A failed allocation shows as a null base, not in the return value, and the panel pointers
    // are not placed.
    if (!plan->base) return 0;
    plan->place(plan->base, plan);
    // Only these two modes have a header: bufs_place sets plan->header for no other.
    if (plan->mode == a_only || plan->mode == b_only) {
        auto& header = *plan->header;
        header.mc = plan->mc, header.nc = plan->nc, header.kc = plan->kc;
        header.word10 = 0, header.word11 = -1, header.word20 = 2;
    }
    return 0;
}

// --- Sizes

template <class T>
void fill(gemm_buffers* plan, const gemm_blk_info& blk, bool callers_memory, int mc, int nc, int kc) {
    plan->free = gemm_free_bufs;
    plan->base = nullptr;
    plan->place = callers_memory ? bufs_place : nullptr;
    plan->alloc = callers_memory ? bufs_alloc : gemm_get_bufs;
    // Without the caller's memory this slot keeps what it held; gemm_get_bufs does not use it.
    if (callers_memory) plan->size = bufs_size;
    // Variant 4 needs room for B alone. The modes per thread are not chosen here.
    plan->mode = blk.variant == 4 ? b_only : a_and_b;
    plan->mc = mc, plan->nc = nc, plan->kc = kc;
    // kc may have been rounded to mr or nr after kr, so it need not be a multiple of kr any more.
    int depth = round_up(kc, blk.kr);
    // Both panels are described alike, steps before lanes, whichever operand they hold. The
    // pointer stays null until memory is obtained or placed; width * depth is the size of one full
    // piece.
    auto panel = [&](int lanes, int width) -> gemm_matrix_desc {
        return {nullptr, kc,    lanes,     width * depth, blk.kr,
                width,   depth, sizeof(T), flag::packed,  gemm_packed_elem_addr};
    };
    plan->a_panel = panel(mc, blk.mr), plan->b_panel = panel(nc, blk.nr);
    plan->a_offset = a_offset, plan->b_offset = b_offset;
    plan->a_align = plan->b_align = page;
    // Whoever switches the plan to a mode per thread must also set the count, since the sizes are
    // multiplied by it.
    plan->threads = 1;
}

// Blocks of 384 steps keep a strip of A and a group of B in the first cache; the last two share what is left.
int block_depth(int k, int middle) { return k >= 768 ? 384 : k > 384 ? middle : std::max(k, 128); }

// At least one full piece, and rounded up last, so the result can pass the cap by less than a
// piece: with full = 6 and cap = 50, 3 lanes give 6, 11 give 12 and 100 give 54.
int block_lanes(int n, int full, int cap) { return round_up(std::min(std::max(n, full), cap), full); }

// The room for an operand that stays packed between calls, in one panel of whole multiples of 2048 bytes and some more.
template <class T> int gemm_pack_get_size(const char* identifier, int m, int n, int k) {
    auto padded = [](int64_t n) {
        // Counted in elements: for double the unit is 256, so 100 is padded to 256 + 64 = 320.
        constexpr int unit = 2048 / sizeof(T);
        return (n + unit - 1) / unit * unit + unit / 4;
    };
    // The same slack and header room as in bufs_size, so that bufs_place can lay out memory of
    // this size. An identifier that is neither letter gives 0.
    if (option_is(identifier, 'A')) return bytes_or_refusal(padded(m) * padded(k) * sizeof(T) + a_slack + header_room);
    if (option_is(identifier, 'B')) return bytes_or_refusal(padded(k) * padded(n) * sizeof(T) + b_slack + header_room);
    return 0;
}

// The block sizes of the kind of kernel that the core selects for a thread.
template <class T> int gemm_map_thread_to_kernel(const char* thread_record, gemm_blk_info* blk) {
    int selector;
    // Copied bytewise, because the record comes as plain chars and promises no alignment for an
    // int.
    std::memcpy(&selector, thread_record + 76, sizeof selector);
    gemm_blk_info_init<T>(blk);
    // Selector 1 leads to variant 4, for which fill plans a panel of B only. Selectors not named
    // here, 2 and 4 among them, give 0.
    blk->variant = selector == 0 ? 2 : selector == 1 ? 4 : selector == 3 ? 32 : selector == 5 ? 16 : 0;
    return blk->adjust(blk);
}

}  // namespace

template <class T> void gemm_initialize_buffers(const gemm_matrix_desc* a, const gemm_matrix_desc* b,
                                                const gemm_blk_info* blk, gemm_buffers* plan) {
    int m = a->rows, k = a->cols, n = b->cols;
    // Half of k is rounded up so that two blocks cover a middle depth: 501 steps are cut into 251
    // and 250, where 250 would leave a third block of one step. Below 48 steps kc is still at
    // least 128, but nc is held to about 24 columns.
    fill<T>(plan, *blk, blk->buffer_scheme == 2, block_lanes(m, blk->mr, Tile<T>::mc),
            block_lanes(n, blk->nr, k < 48 ? 24 : Tile<T>::nc), round_up(block_depth(k, (k + 1) / 2), blk->kr));
}

template <class T> void gemm_initialize_trsm_buffers(int side_code, const gemm_matrix_desc* x,
                                                     const gemm_matrix_desc* y, const gemm_blk_info* blk,
                                                     gemm_buffers* plan) {
    int m = x->rows, k = x->cols, n = y->cols;
    // The triangle's own lanes are cut in pieces of mr on the left side and nr on the right, so
    // its blocks must end between pieces. With k = 410, kr = 1 and nr = 6, the half of 205 becomes
    // 210.
    int kc = round_up(round_up(block_depth(k, k / 2), blk->kr), side_code == 0 ? blk->mr : blk->nr);
    // These plans take the core's memory whatever buffer_scheme says.
    fill<T>(plan, *blk, false, block_lanes(m, blk->mr, Tile<T>::mc), block_lanes(n, blk->nr, k < 48 ? kc : Tile<T>::nc),
            kc);
}

#define EXPORT(p, T)                                                                                                   \
    template void gemm_initialize_buffers<T>(const gemm_matrix_desc*, const gemm_matrix_desc*, const gemm_blk_info*,   \
                                             gemm_buffers*);                                                           \
    template void gemm_initialize_trsm_buffers<T>(int, const gemm_matrix_desc*, const gemm_matrix_desc*,               \
                                                  const gemm_blk_info*, gemm_buffers*);                                \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_initialize_buffers(const gemm_matrix_desc* a, const gemm_matrix_desc* b, \
                                                                 const gemm_blk_info* blk, gemm_buffers* plan) {       \
        gemm_initialize_buffers<T>(a, b, blk, plan);                                                                   \
    }                                                                                                                  \
    ORX_EXPORT int orx_blas_avx512_##p##gemm_get_bufs(gemm_buffers* plan) { return gemm_get_bufs(plan); }              \
    ORX_EXPORT int orx_blas_avx512_##p##gemm_map_thread_to_kernel(const char* thread_record, gemm_blk_info* blk) {     \
        return gemm_map_thread_to_kernel<T>(thread_record, blk);                                                       \
    }                                                                                                                  \
    ORX_EXPORT void orx_blas_avx512_##p##gemm_free_bufs(gemm_buffers* plan) { gemm_free_bufs(plan); }
// The header only declares the two templates, so other sources link against the instances made
// here. The exported wrappers give the functions of the unnamed namespace names that the core can
// call.
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

#define EXPORT(p, T)                                                                                           \
    ORX_EXPORT int orx_blas_avx512_##p##gemm_pack_get_size(const char* identifier, const int* m, const int* n, \
                                                           const int* k) {                                     \
        return gemm_pack_get_size<T>(identifier, *m, *n, *k);                                                  \
    }
FOR_EACH_REAL(EXPORT)
#undef EXPORT

}  // namespace orx
