// Recognises four common forms of a packed native operand.
#pragma once

#include <cstdint>
#include <optional>

namespace OXA {

struct SPackedOperand
{
    uint32_t word0; // kind in bits 0..5, swizzle in bits 19..26
    uint32_t word1;
};

// Which bits of the second word count.
enum class OperandMatch : uint32_t
{
    Exact = 0x3FFFFF,
    AnyModifiers = 0x07FFFF,
};

// The number of the form, 0 to 3: kinds 0, 2, 8 and 32 with all channels in their own place.
constexpr std::optional<uint32_t> MatchOperandPattern(const SPackedOperand& operand, OperandMatch match)
{
    constexpr uint32_t kKinds[] = {0x00, 0x02, 0x08, 0x20};
    constexpr uint32_t kInPlace0 = 0x0720F000;
    constexpr uint32_t kInPlace1 = 0x0000E4E4;
    if ((operand.word1 & static_cast<uint32_t>(match)) != kInPlace1)
        return {};
    for (uint32_t form = 0; form < 4; ++form)
        if ((operand.word0 & 0x07FFFFFF) == (kInPlace0 | kKinds[form]))
            return form;
    return {};
}

} // namespace OXA
