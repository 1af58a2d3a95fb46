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

// x is brought next to a multiple of a quarter turn first: the sine of 1, 2, 3 ... half turns is exactly zero. From
// there the Taylor series reach far enough; what their first terms lose in rounding is added to the others.
ORX_EXPORT void orx_serv_libm_sincospi(double x, double* sine, double* cosine) {
    constexpr double pi = 3.141592653589793, pi_rest = 1.2246467991473532e-16;
    constexpr double half_square = -4.934802200544679, half_square_rest = -3.1326477543698557e-16;  // of pi, negative
    constexpr double sines[] = {-5.16771278004997,      2.5501640398773455,   -0.5992645293207921,
                                0.08214588661112823,    -0.00737043094571435, 4.6630280576761255e-4,
                                -2.1915353447830217e-5, 7.952054001475513e-7};
    constexpr double cosines[] = {4.058712126416768,    -1.3352627688545893,   0.2353306303588935,
                                  -0.02580689139001406, 1.9295743094039230e-3, -1.0463810492484570e-4,
                                  4.303069587032947e-6};
    auto series = [](const auto& terms, double t) {
        double sum = 0;
        for (int i = int(std::size(terms)); i-- > 0;) sum = orx::fma(sum, t, terms[i]);
        return sum;
    };
    double quarters = std::nearbyint(2 * x), r = x - quarters / 2;
    double t = r * r, t_rest = orx::fma(r, r, -t);
    double angle = r * pi, s = angle + (orx::fma(r, pi, -angle) + r * (pi_rest + t * series(sines, t)));
    double drop = t * half_square, near = 1 + drop;
    double rest = orx::fma(t, half_square, -drop) + t_rest * half_square + t * half_square_rest;
    double c = near + ((1 - near + drop) + (rest + t * t * series(cosines, t)));
    switch (int(quarters - 4 * std::floor(quarters / 4))) {
        case 0: *sine = s, *cosine = c; break;
        case 1: *sine = c, *cosine = -s; break;
        case 2: *sine = -s, *cosine = -c; break;
        case 3: *sine = -c, *cosine = s; break;
    }
}
