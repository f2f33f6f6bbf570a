// Steps of divisions and roots on FamC and FamD. They keep more of a value than its register holds: the rest
// lies in one of eight places beside the registers.
#pragma once

#include "native/operand.h"

namespace OXA {

constexpr uint8_t kNotExact = 8; // the register is all there is

// The places of a result and of its three sources, in this order.
class ExactPlaces
{
public:
    constexpr ExactPlaces() : ExactPlaces(kNotExact, kNotExact, kNotExact, kNotExact) {}
    constexpr ExactPlaces(uint32_t result, uint32_t source0, uint32_t source1, uint32_t source2)
        : pairs_{Pair(result, source0), Pair(source1, source2)}
    {
    }
    constexpr uint8_t operator[](uint32_t index) const { return pairs_[index / 2] >> index % 2 * 4 & 15; }
    bool operator==(const ExactPlaces&) const = default;

private:
    static constexpr uint8_t Pair(uint32_t low, uint32_t high)
    {
        return static_cast<uint8_t>(low | high << 4);
    }

    uint8_t pairs_[2];
};

// The native instructions name the place where others have a write mask or a swizzle.
constexpr NativeOperand AtExactPlace(const NativeOperand& value, uint8_t place)
{
    NativeOperand operand = value;
    operand.swizzle = operand.writeMask = place;
    return operand;
}

} // namespace OXA
