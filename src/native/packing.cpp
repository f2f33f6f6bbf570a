/*
 * Turns 32-bit floats into 16-bit and restricted 8-bit ones by shifting their bit fields, and the
 * 8-bit ones back again.
 */
#include "native/packing.h"

#include "support/half_floats.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace OXA {

namespace {

// How a 32-bit float's sign and exponent turn into a 16-bit one: what to start from, and how far
// the mantissa moves down.
struct HalfStep
{
    uint16_t base;
    // 24 drops all 23 bits of the mantissa.
    uint8_t shift;
};

constexpr HalfStep StepOfExponent(int exponent)
{
    if (exponent < -24)
        return {0, 24}; // too small
    // These become subnormal, so base must hold the leading one that a float leaves unwritten. For
    // exponent -15 it is 0x0400 >> 1 = 0x0200, and a shift of 14 puts the mantissa below it.
    if (exponent < -14)
        return {static_cast<uint16_t>(0x0400 >> (-exponent - 14)), static_cast<uint8_t>(-exponent - 1)};
    if (exponent <= 15)
        return {static_cast<uint16_t>((exponent + 15) << 10), 13};
    if (exponent < 128)
        return {0x7c00, 24}; // too large: infinity
    return {0x7c00, 13};     // infinities stay, and so does the top of a NaN's mantissa
}

} // namespace

uint16_t FloatBitsToHalf(uint32_t bits)
{
    const HalfStep step = StepOfExponent(static_cast<int>(bits >> 23 & 0xff) - 127);
    // 1.5f is 0x3fc00000: base 0x3c00 plus 0x400000 >> 13 = 0x200 gives 0x3e00.
    return static_cast<uint16_t>((bits >> 16 & 0x8000) | (step.base + ((bits & 0x7fffff) >> step.shift)));
}

uint16_t NearestHalf(uint32_t bits)
{
    constexpr uint16_t kNan = 0x7fff;
    const float value = std::bit_cast<float>(bits);
    return std::isnan(value) ? kNan : FloatBitsToHalf(std::bit_cast<uint32_t>(RoundToHalf(value)));
}

constexpr uint32_t kLowestVectorExponent = 124;

bool EncodeVectorFloat8(float value, uint8_t& encoded)
{
    const uint32_t bits = std::bit_cast<uint32_t>(value);
    const uint32_t sign = bits >> 31 << 7;
    if ((bits & 0x7fffffff) == 0) {
        encoded = static_cast<uint8_t>(sign);
        return true;
    }
    // Exponents below 124 wrap around to huge numbers, so the one test against 7 refuses both
    // ends.
    const uint32_t exponent = (bits >> 23 & 0xff) - kLowestVectorExponent;
    const uint32_t mantissa = bits & 0x7fffff;
    // 0.125 would encode as 0, which already means zero.
    const bool meansZero = exponent == 0 && mantissa == 0;
    if (exponent > 7 || (mantissa & 0x7ffff) || meansZero)
        return false;
    encoded = static_cast<uint8_t>(sign | exponent << 4 | mantissa >> 19);
    return true;
}

float DecodeVectorFloat8(uint8_t encoded)
{
    const uint32_t magnitude = encoded & 0x7f;
    // Exponent and mantissa move as one: 0x30 adds 3 to exponent 124, which makes 127, or 1.0.
    const uint32_t bits = magnitude ? (kLowestVectorExponent << 23) + (magnitude << 19) : 0;
    return std::bit_cast<float>(bits | static_cast<uint32_t>(encoded >> 7) << 31);
}

bool PackVectorFloat4(const float (&values)[4], uint32_t& packed)
{
    uint32_t result = 0;
    for (uint32_t i = 0; i < 4; ++i) {
        uint8_t encoded;
        if (!EncodeVectorFloat8(values[i], encoded))
            return false;
        result |= static_cast<uint32_t>(encoded) << (8 * i);
    }
    // Written only once all four fit, so a failure leaves packed as it was.
    packed = result;
    return true;
}

} // namespace OXA
