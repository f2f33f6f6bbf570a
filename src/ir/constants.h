// Constants that folding moves between operands.
#pragma once

#include "ir/operand.h"

#include <optional>

namespace OXA {

enum class Comparison : uint8_t;

// The largest float below 1: fractions are limited to it where the hardware may round them up.
inline constexpr float kLargestFraction = 0x1.fffffep-1f;

struct SIRConstant
{
    uint32_t value = 0;
    bool isFloat = false;
    Packing packing = Packing::Dword; // how the value was stored

    bool operator==(const SIRConstant&) const = default;
};

// What the destination holds when the constant arrives there: its type, packing and saturation applied.
SIRConstant ConvertConstantForDestination(const SIRDestination& destination, SIRConstant constant);

// Whether a comparison of two numbers of a type holds.
bool CompareConstants(IRDataType type, uint32_t a, uint32_t b, Comparison comparison);
// The same before the program runs. Empty where it matters whether the hardware takes denormal numbers for
// zeros.
std::optional<bool> DecideComparison(IRDataType type, uint32_t a, uint32_t b, Comparison comparison);

// An integer as 32 bits, of which its register holds the lowest ones: extended as its type says.
uint32_t ExtendConstant(uint32_t value, IRDataType type, Packing packing);

// The value under a source's absolute and negate flags. None for the negative of an unsigned integer
// or of the lowest one, and for denormal floats: hardware that applies the flags may make zeros of them.
std::optional<uint32_t> ModifyConstant(uint32_t value, IRDataType type, bool absolute, bool negate);

// Exact for every half, not-a-numbers included.
uint32_t HalfToFloat(uint16_t half);
// Whether a float loses nothing in 16 bits.
bool FitsHalf(uint32_t value);
// Keeps denormals; everything that is no positive number becomes zero.
float SaturateFloat(float value);

} // namespace OXA
