// What instructions of a translated program read and write.
#pragma once

#include "il_tokens.h"

#include <bit>
#include <initializer_list>

namespace OXA::Tokens {

// A register with its addressing, or values that are known.
struct Source
{
    SShaderSourceRegisterToken reg;
    SShaderSourceRegisterToken index; // added to its number, or to the row
    uint32_t row = 0;                 // of a constant buffer
    uint32_t values[kChannelCount] = {};

    constexpr Source() = default;
    constexpr Source(ILRegister kind, uint32_t number, SShaderSwizzle swizzle = {})
        : reg(kind, number, swizzle)
    {
    }
    // Bits, as the operation takes them.
    static constexpr Source Immediate(uint32_t x, uint32_t y, uint32_t z, uint32_t w)
    {
        Source source(ILRegister::Immediate, kChannelCount);
        source.values[0] = x;
        source.values[1] = y;
        source.values[2] = z;
        source.values[3] = w;
        return source;
    }
    static constexpr Source Immediate(uint32_t value) { return Immediate(value, value, value, value); }
    static constexpr Source Immediate(float value) { return Immediate(std::bit_cast<uint32_t>(value)); }

    constexpr bool IsImmediate() const { return reg.kind == ILRegister::Immediate; }

    // Reads the channels of this one in another order.
    constexpr Source Select(SShaderSwizzle swizzle) const
    {
        Source source = *this;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            source.values[c] = values[swizzle[c]];
        if (!IsImmediate())
            source.reg.swizzle = SShaderSwizzle::Of(reg.Selector(swizzle[0]), reg.Selector(swizzle[1]),
                                                    reg.Selector(swizzle[2]), reg.Selector(swizzle[3]));
        return source;
    }
    constexpr Source Absolute() const
    {
        Source source = *this;
        for (uint32_t& value : source.values)
            value &= ~kSign;
        source.reg.absolute = !IsImmediate();
        source.reg.negate = false;
        return source;
    }
    constexpr Source operator-() const
    {
        Source source = *this;
        for (uint32_t& value : source.values)
            value ^= kSign;
        source.reg.negate = !IsImmediate() && !reg.negate;
        return source;
    }

private:
    static constexpr uint32_t kSign = 1u << 31;
};

struct Target
{
    SShaderDestinationRegisterToken reg;
    SShaderSourceRegisterToken index;

    constexpr Target() = default;
    constexpr Target(ILRegister kind, uint32_t number, SShaderWriteMask mask = {}) : reg(kind, number, mask)
    {
    }
};

using Sources = std::initializer_list<Source>;

} // namespace OXA::Tokens
