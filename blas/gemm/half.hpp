// The two 16-bit floating-point formats, one branch-free step for each conversion so that loops of them run in vectors.
#pragma once

#include <bit>
#include <cstdint>

namespace orx {

constexpr uint32_t half_sign = 0x8000, float_infinity = 0x7f800000;

// The upper half of a float.
struct bfloat16 {
    uint16_t bits;
    operator float() const { return std::bit_cast<float>(uint32_t(bits) << 16); }
};

// IEEE 754 binary16.
struct half {
    uint16_t bits;
    operator float() const;
};

inline float half_to_float(half h) {
    // The exponent is 112 too small after the shift; multiplying mends it, for subnormal numbers too.
    uint32_t shifted = (h.bits & 0x7fffu) << 13;
    uint32_t finite = std::bit_cast<uint32_t>(std::bit_cast<float>(shifted) * 0x1p112f);
    uint32_t quiet = shifted & 0x7fffff ? 0x400000 : 0;
    uint32_t magnitude = shifted >= 0x0f800000 ? shifted | float_infinity | quiet : finite;
    return std::bit_cast<float>(magnitude | (h.bits & half_sign) << 16);
}
inline half::operator float() const { return half_to_float(*this); }

// Puts the sign, and a NaN in its place, around the bits of a converted magnitude.
inline half complete_half(float f, uint32_t magnitude) {
    uint32_t bits = std::bit_cast<uint32_t>(f), size = bits & 0x7fffffff;
    if (size > float_infinity) magnitude = 0x7e00 | (size >> 13 & 0x3ff);
    return {uint16_t(magnitude | (bits >> 16 & half_sign))};
}

// Drops the bits below the last one of the result.
inline half float_to_half(float f) {
    uint32_t size = std::bit_cast<uint32_t>(f) & 0x7fffffff, exponent = size >> 23;
    uint32_t shift = exponent < 103 ? 24 : 126 - exponent;
    uint32_t subnormal = ((size & 0x7fffff) | 0x800000) >> (shift & 31);
    uint32_t magnitude = exponent >= 143 ? 0x7c00 : exponent >= 113 ? (size >> 13) - (112 << 10) : subnormal;
    return complete_half(f, magnitude);
}

// Rounds to the nearest, to even between two.
inline half nearest_half(float f) {
    uint32_t size = std::bit_cast<uint32_t>(f) & 0x7fffffff;
    uint32_t normal = (size - (112u << 23) + 0xfff + (size >> 13 & 1)) >> 13;
    uint32_t subnormal =
        std::bit_cast<uint32_t>(std::bit_cast<float>(size) + 0.5f) - 0x3f000000;  // 0.5 ends at the same bit
    return complete_half(f, size >= 0x477ff000 ? 0x7c00 : size < 0x38800000 ? subnormal : normal);
}

}  // namespace orx
