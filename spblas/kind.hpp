// What the names of the kernels say.
//
//   orx_spblas_avx512_ <precision> <format> <base> <code> <layout> __ <kind>         such as   d csr 1 nslu f
//   __mvout_par
//
// The base is the number of the first row and column in the caller's arrays, 0 or 1. The layout tells how dense
// matrices lie, by rows (c) or by columns (f). The code has four letters:
//
//   operation   n  the matrix   t  its transpose   c  its conjugate transpose   s  its conjugate
//   type        g general   s symmetric   h Hermitian   a anti-symmetric   t triangular   d diagonal
//   triangle    l lower   u upper: only these elements count, whatever else is stored
//   diagonal    n as stored   u ones, whatever is stored
//
// Behind all of them is one structure. A product visits the stored elements v at (i, j) and gives each that counts at
// most two effects:
//
//   direct   row i of the result gains  v * row j of the operand
//   mirror   row j of the result gains  v * row i of the operand
//
// A transposed matrix has the mirror effect only, a symmetric one has both; with each effect goes the term in which v
// takes part. So the code becomes a small value, Use, which a format's one product follows. A format decodes the codes
// that it exports at compile time:
//
//   #define PRODUCT(code, p, T) ORX_EXPORT void ...##p##coo1##code##f##...(...) { multiply<T>(use_of(#code), ...); }
//   EACH_TRIANGLE(PRODUCT, ns, d, double)       exports nsln, nslu, nsun and nsuu
#pragma once

#include "frame/export.hpp"
#include "frame/scalar.hpp"

namespace orx::spblas {

enum class Keep : char { all, lower, upper, diagonal };
enum class Term : char { none, plain, conj, minus, minus_conj };

struct Use {
    Keep keep;            // of the elements off the diagonal
    Term direct, mirror;  // off the diagonal
    Term on_diagonal;     // how a stored diagonal element takes part, once; none where it does not count
    bool unit = false;    // the diagonal is one
};

consteval Use use_of(const char (&code)[5]) {
    const char operation = code[0], type = code[1];
    const bool conjugated = operation == 'c' || operation == 's', transposed = operation == 't' || operation == 'c';
    const Term v = conjugated ? Term::conj : Term::plain, minus_v = conjugated ? Term::minus_conj : Term::minus;
    const Keep triangle = code[2] == 'l' ? Keep::lower : code[2] == 'u' ? Keep::upper : Keep::all;
    const bool unit = code[3] == 'u';
    const Term diagonal = unit ? Term::none : v;
    switch (type) {
        case 'g': return {triangle, transposed ? Term::none : v, transposed ? v : Term::none, v};
        case 't': return {triangle, transposed ? Term::none : v, transposed ? v : Term::none, diagonal, unit};
        case 's': return {triangle, v, v, diagonal, unit};
        case 'h':  // the transpose is the conjugate
            return {triangle, transposed ? Term::conj : Term::plain, transposed ? Term::plain : Term::conj,
                    unit         ? Term::none
                    : transposed ? Term::conj
                                 : Term::plain,
                    unit};
        case 'a':  // c conjugates only; t names the triangle of the transpose
            if (operation != 't') return {triangle, v, minus_v, Term::none};
            return {triangle == Keep::lower ? Keep::upper : Keep::lower, minus_v, v, Term::none};
        case 'd': return {Keep::diagonal, Term::none, Term::none, diagonal, unit};
    }
    __builtin_trap();  // no such type: the compiler stops here
}

// X(code, ...) for every triangle and diagonal of an operation and a type, or for every triangle alone.
#define EACH_TRIANGLE(X, ot, ...) \
    X(ot##ln, __VA_ARGS__) X(ot##lu, __VA_ARGS__) X(ot##un, __VA_ARGS__) X(ot##uu, __VA_ARGS__)
#define EACH_STRICT_TRIANGLE(X, ot, ...) X(ot##l_, __VA_ARGS__) X(ot##u_, __VA_ARGS__)

}  // namespace orx::spblas
