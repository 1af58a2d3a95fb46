// One packed A for many products. A caller packs alpha op(A) once, then multiplies it, or bands of its rows, by any
// number of matrices B from several threads: C = op(A) op(B) + beta C. What the packed A does not fit is computed by
// the plain GEMM, so that every call delivers its product.
//
// The team form does the same by groups of threads. All members of a group make the same call; they share out the rows,
// and member 0, the leader, packs B for all. A group of one is the plain form.
#include <atomic>
#include <new>

#include "blas/gemm/gemm.hpp"
#include "blas/gemm/pack.hpp"
#include "blas/gemm/tile.hpp"
#include "frame/memory.hpp"

namespace orx {
namespace {

enum Phase { create, pack_a, compute, reset, destroy, query };
constexpr int done = 0, not_done = 1;

template <class T> struct Product {
    const char *transa, *transb;
    const int *m, *n, *k;
    const T *alpha, *a;
    const int* lda;
    const T* b;
    const int* ldb;
    const T* beta;
    T* c;
    const int* ldc;
};

struct Range {
    int first, count;
};

// A member's share of n items: whole blocks, as even as they go, and what is left for the last member.
Range share(int member, int members, int n, int block) {
    int even = n / (members * block), rest = n % (members * block), longer = rest / block;
    int count = block * (even + (member < longer)) + (member == members - 1 ? rest % block : 0);
    return {block * (even * member + std::min(member, longer)), count};
}

// The meeting point of a group, which the core provides and may look into. Both counters are equal between meetings.
struct gemm_team_barrier {
    alignas(8) uint64_t arrivals;
    alignas(64) uint64_t releases;
};
static_assert(offsetof(gemm_team_barrier, releases) == 64);

class Group {
  public:
    Group(int member, int members, gemm_team_barrier* barrier)
        : member_(member), members_(members), barrier_(barrier) {}

    bool leads() const { return member_ == 0; }
    Range share(int n, int block) const { return orx::share(member_, members_, n, block); }

    // Returns when all members have come here; what each did before, all see after.
    void meet() const {
        if (members_ == 1) return;
        std::atomic_ref arrivals(barrier_->arrivals), releases(barrier_->releases);
        uint64_t all = releases.load() + members_ - 1;
        if (leads()) {
            wait(arrivals, all);
            releases.store(all);
        } else {
            ++arrivals;
            wait(releases, all);
        }
    }

  private:
    static void wait(std::atomic_ref<uint64_t>& counter, uint64_t target) {
        for (int spins = 0; counter.load() < target; ++spins)
            if (spins < 5000) _mm_pause();
            else orx_serv_thread_yield();
    }

    int member_, members_;
    gemm_team_barrier* barrier_;
};

// Any number of groups may compute at a time; to pack or to reset, one has to be alone.
class Guard {
  public:
    void enter_alone() {
        for (orx_serv_lock(&lock_word_); active_calls_; orx_serv_lock(&lock_word_)) {
            orx_serv_unlock(&lock_word_);
            orx_serv_thread_yield();
        }
    }
    void leave_alone() { orx_serv_unlock(&lock_word_); }
    void enter() {
        orx_serv_lock(&lock_word_);
        ++active_calls_;
        orx_serv_unlock(&lock_word_);
    }
    void leave() { --active_calls_; }

  private:
    int lock_word_ = 0;
    std::atomic<int> active_calls_ = 0;
};

// Room for a packed A, and what it holds.
template <class T> class PackedA {
  public:
    PackedA(int m, int k) : room_(int64_t(std::max(m, 1)) * std::max(k, 1)), packed_(room_) {}
    explicit operator bool() const { return bool(packed_); }
    const T* data() const { return packed_.data(); }

    int pack(const Product<T>& p, const Group& group) {
        if (group.leads()) guard_.enter_alone();
        group.meet();
        bool fits = *p.m >= 0 && *p.k >= 0 && int64_t(*p.m) * *p.k <= room_;
        if (fits) {
            auto [first, rows] = group.share(*p.m, Tile<T>::mr);
            Op op = decode_op<T>(p.transa);
            int down = op == Op::plain ? 1 : *p.lda, right = op == Op::plain ? *p.lda : 1;
            orx::pack<Tile<T>::mr>(*p.k, rows, p.a + first * down, down, right, op == Op::conjugated, *p.alpha,
                                   packed_.data() + first * *p.k);
        }
        group.meet();
        if (group.leads()) {
            held_ = fits ? Held{p.a, *p.m, *p.k, *p.lda, decode_op<T>(p.transa)} : Held();
            guard_.leave_alone();
        }
        return fits ? done : not_done;
    }

    // With room for a panel of B for the group, or null.
    int compute(const Product<T>& p, const Group& group, T* panel) {
        if (group.leads()) guard_.enter();
        group.meet();
        int row = panel ? first_row(p) : nowhere;
        if (row == nowhere) plain_share(p, group);
        else multiply(p, group, row, panel);
        group.meet();  // the leader's entry holds for all members
        if (group.leads()) guard_.leave();
        return row == nowhere ? not_done : done;
    }

    void reset() {
        guard_.enter_alone();
        held_ = Held();
        guard_.leave_alone();
    }

    // The computation without a packed A: each member takes its share of the rows.
    static void plain_share(const Product<T>& p, const Group& group) {
        auto [first, rows] = group.share(*p.m, 1);
        Op op = decode_op<T>(p.transa);
        gemm(op, decode_op<T>(p.transb), rows, *p.n, *p.k, *p.alpha, p.a + first * (op == Op::plain ? 1 : *p.lda),
             *p.lda, p.b, *p.ldb, *p.beta, p.c + first, *p.ldc);
    }

    static int64_t panel_size(int n, int k) { return int64_t(std::clamp(n, 1, Tile<T>::nc)) * std::max(k, 1); }

  private:
    static constexpr int nowhere = -1;
    struct Held {
        const T* from = nullptr;
        int m = -1, k = -1, lda = -1;
        Op op = Op::plain;
    };

    // The packed row with which the A of the call begins, if the call can use what is packed: whole strips of it, or
    // its rows to the end.
    int first_row(const Product<T>& p) const {
        if (!held_.from || *p.k != held_.k || *p.lda != held_.lda || decode_op<T>(p.transa) != held_.op) return nowhere;
        uintptr_t step = sizeof(T) * (held_.op == Op::plain ? 1 : held_.lda),
                  distance = uintptr_t(p.a) - uintptr_t(held_.from);
        if (p.a < held_.from || distance % step || distance / step > unsigned(held_.m)) return nowhere;
        int row = int(distance / step), end = row + *p.m;
        bool whole_strips = row % Tile<T>::mr == 0 && (end == held_.m || *p.m % Tile<T>::mr == 0);
        return whole_strips && *p.m <= held_.m - row ? row : nowhere;
    }

    void multiply(const Product<T>& p, const Group& group, int row, T* panel) const {
        auto [first, rows] = group.share(*p.m, Tile<T>::mr);
        Op op = decode_op<T>(p.transb);
        int down = op == Op::plain ? 1 : *p.ldb, right = op == Op::plain ? *p.ldb : 1, k = *p.k;
        const T* a = packed_.data() + (row + first) * k;
        for (int j = 0; j < *p.n; j += Tile<T>::nc) {
            int columns = std::min(*p.n - j, Tile<T>::nc);
            T* c = p.c + first + j * *p.ldc;
            if (group.leads())
                orx::pack<Tile<T>::nr>(k, columns, p.b + j * right, right, down, op == Op::conjugated, T(1), panel);
            group.meet();
            if (is_zero(*p.beta)) gemm_kernel<T>(rows, columns, k, a, panel, c, *p.ldc, 0, Store());
            else {
                scale(Area::whole, false, rows, columns, *p.beta, c, *p.ldc, 0);
                gemm_kernel<T>(rows, columns, k, a, panel, c, *p.ldc, 0, Add());
            }
            group.meet();
        }
    }

    int64_t room_;
    Block<T> packed_;
    Guard guard_;
    Held held_;
};

// Objects in the core's memory, or null.
template <class Object, class... Arguments> Object* make(Arguments... arguments) {
    void* place = orx_serv_allocate(sizeof(Object), 128);
    if (!place) return nullptr;
    auto object = new (place) Object(arguments...);
    if (*object) return object;
    discard(object);
    return nullptr;
}
template <class Object> void discard(Object* object) {
    object->~Object();
    orx_serv_deallocate(object);
}

template <class T> int shared_a(const Product<T>& p, int phase, PackedA<T>** handle) {
    const Group alone(0, 1, nullptr);
    if (phase == create) {
        *handle = make<PackedA<T>>(*p.m, *p.k);
        return *handle ? done : not_done;
    }
    PackedA<T>* packed = handle ? *handle : nullptr;
    if (phase == compute) {
        Block<T> panel(packed ? PackedA<T>::panel_size(*p.n, *p.k) : 0);
        if (packed) return packed->compute(p, alone, panel.data());
        PackedA<T>::plain_share(p, alone);
        return not_done;
    }
    if (!packed) return not_done;
    switch (phase) {
        case pack_a: return packed->pack(p, alone);
        case reset: return packed->reset(), done;
        case destroy: return discard(packed), done;
    }
    return not_done;
}

// Several packed matrices, and a panel of B for each group that may compute at a time.
template <class T> class Team {
  public:
    Team(int records, int panels, const Product<T>& p)
        : panel_size_((PackedA<T>::panel_size(*p.n, *p.k) * sizeof(T) + 4095) / 4096 * 4096 / sizeof(T)),
          panels_(panel_size_ * panels, 4096),
          records_(records) {
        bool complete = panels_ && records_;
        while (complete && count_ < records) complete = bool(*new (&records_.data()[count_++]) PackedA<T>(*p.m, *p.k));
        complete_ = complete;
    }
    ~Team() {
        while (count_ > 0) records_.data()[--count_].~PackedA<T>();
    }
    explicit operator bool() const { return complete_; }

    PackedA<T>& record(int i) { return records_.data()[i]; }
    // A panel for a product as deep as those of the creation, else null.
    T* panel(int i, const Product<T>& p) {
        return PackedA<T>::panel_size(*p.n, *p.k) <= panel_size_ ? panels_.data() + i * panel_size_ : nullptr;
    }

  private:
    int64_t panel_size_;
    Block<T> panels_;
    Block<PackedA<T>> records_;
    int count_ = 0;
    bool complete_;
};

template <class T> int shared_a_team(const Product<T>& p, int phase, Team<T>** handle, int record, int records,
                                     int panel, int panels, const Group& group) {
    Team<T>* team = handle ? *handle : nullptr;
    if (phase == create) {
        if (!group.leads()) return done;
        if (record != 0 && team) discard(team);
        *handle = make<Team<T>>(records, panels, p);
        return *handle ? done : not_done;
    }
    if (phase == compute) {
        if (team) return team->record(record).compute(p, group, team->panel(panel, p));
        PackedA<T>::plain_share(p, group);
        return not_done;
    }
    if ((phase == reset || phase == destroy) && !group.leads()) return done;
    if (!team) return not_done;
    switch (phase) {
        case pack_a: return team->record(record).pack(p, group);
        case reset: return team->record(record).reset(), done;
        case destroy: return discard(team), done;
        case query:
            // Callers of the double member also want to know where the packed matrix lies, as a number.
            if constexpr (std::is_same_v<T, double>)
                *const_cast<double*>(p.a) = double(intptr_t(team->record(record).data()));
            return done;
    }
    return not_done;
}

}  // namespace

#define PRODUCT(T)                                                                                                \
    const char *transa, const char *transb, const int *m, const int *n, const int *k, const T *alpha, const T *a, \
        const int *lda, const T *b, const int *ldb, const T *beta, T *c, const int *ldc
#define EXPORT(p, T)                                                                                              \
    ORX_EXPORT int orx_blas_avx512_x##p##gemm_internal(PRODUCT(T), const int* phase, PackedA<T>** handle) {       \
        return shared_a<T>({transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, *phase, handle);       \
    }                                                                                                             \
    ORX_EXPORT int orx_blas_avx512_x##p##gemm_internal_team(                                                      \
        PRODUCT(T), const int* phase, Team<T>** handle, const int* record, const int* records, const int* b_slot, \
        const int* b_slots, const int* member, const int* members, gemm_team_barrier* barrier) {                  \
        if (!member || !members || !barrier) return not_done;                                                     \
        return shared_a_team<T>({transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, *phase, handle,   \
                                *record, *records, *b_slot, *b_slots, Group(*member, *members, barrier));         \
    }
FOR_EACH_TYPE(EXPORT)
#undef EXPORT

}  // namespace orx
