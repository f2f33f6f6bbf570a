// Operand tokens as the front ends and the rewrites of the input language build and test them.
#pragma once

#include "il_tokens.h"

namespace OXA {

struct SImmediateSourceOperand
{
    SShaderSourceRegisterToken token;
    uint32_t values[kChannelCount];
};
static_assert(sizeof(SImmediateSourceOperand) == 24);

// One value for all channels.
constexpr SImmediateSourceOperand MakeImmediateSourceOperand(uint32_t value)
{
    return {{ILRegister::Immediate, 1, SShaderSwizzle::XXXX}, {value, value, value, value}};
}

// A register read as it is: no sign changes, no addressing beyond its number.
constexpr bool SourceTokenHasNoModifiers(const SShaderSourceRegisterToken& token)
{
    return !token.negate && !token.absolute && !token.hasAddressOffsets && !token.hasIndirect &&
           !token.hasIndirectOffset && !token.hasAccess && !token.hasAccessOffset;
}

} // namespace OXA
