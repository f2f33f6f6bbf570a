// Steps of divisions and roots on FamC and FamD. They keep more of a value than its register holds: the rest
// lies in one of eight places beside the registers.
#pragma once

#include "native/operand.h"

namespace OXA {

constexpr uint8_t kNotExact = 8; // the register is all there is

// The native instructions name the place where others have a write mask or a swizzle.
constexpr NativeOperand AtExactPlace(const NativeOperand& value, uint8_t place)
{
    NativeOperand operand = value;
    operand.swizzle = operand.writeMask = place;
    return operand;
}

} // namespace OXA
