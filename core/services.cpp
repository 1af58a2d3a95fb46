// The core's small services: reports, locks and elementary functions.
#include <atomic>
#include <cmath>
#include <cstdio>
#include <thread>

#include "core/controls.hpp"
#include "frame/core.hpp"
#include "frame/export.hpp"

namespace {

void print(const char* routine, int position) {
    if (position) std::fprintf(stderr, "orx: %s: argument %d is wrong\n", routine, position);
    else std::fprintf(stderr, "orx: %s: not enough memory\n", routine);
}

std::atomic<void (*)(const char*, int)> listener = print;

}  // namespace

ORX_EXPORT void orx_core_listen(void (*wanted)(const char*, int)) { listener = wanted ? wanted : print; }

ORX_EXPORT int orx_serv_check_ptr(const void* pointer, const char* routine) {
    if (pointer) return 0;
    listener.load()(routine, 0);
    return 1;
}
ORX_EXPORT int orx_serv_check_ptr_and_warn(const void* pointer, const char* routine) {
    return orx_serv_check_ptr(pointer, routine);
}

// The name need not end after its length.
ORX_EXPORT void orx_serv_xerbla(const char* routine, const int* position, int length) {
    char name[32];
    std::snprintf(name, sizeof name, "%.*s", length, routine);
    listener.load()(name, *position);
}

ORX_EXPORT void orx_serv_lock(int* word) {
    std::atomic_ref held(*word);
    while (held.exchange(1, std::memory_order_acquire)) std::this_thread::yield();
}
ORX_EXPORT void orx_serv_unlock(int* word) { std::atomic_ref(*word).store(0, std::memory_order_release); }
ORX_EXPORT void orx_serv_thread_yield() { std::this_thread::yield(); }

// x is brought next to a multiple of a quarter turn first: the sine of 1, 2, 3 ... half turns is exactly zero.
ORX_EXPORT void orx_serv_libm_sincospi(double x, double* sine, double* cosine) {
    double quarters = std::nearbyint(2 * x);
    long double angle = (x - quarters / 2) * 3.14159265358979323846264338327950288L;
    double s = double(sinl(angle)), c = double(cosl(angle));
    switch (int(std::fmod(quarters, 4) + 4) % 4) {
        case 0: *sine = s, *cosine = c; break;
        case 1: *sine = c, *cosine = -s; break;
        case 2: *sine = -s, *cosine = -c; break;
        case 3: *sine = -c, *cosine = s; break;
    }
}
