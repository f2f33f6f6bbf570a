// The 8-byte forms of native instructions. Most fields have few values that code really uses; the short
// form names them by their place in a table.
#pragma once

#include "native/instruction_format.h"

#include <optional>

namespace OXA {

constexpr uint32_t kCompactedBytes = 8;

struct CompactedLayout;

class CInstructionCompactor
{
public:
    explicit CInstructionCompactor(const PLATFORM_STR& platform);

    // The short form stands in the first two words. Empty for an instruction that has none.
    std::optional<SNativeInstruction> Compact(const SNativeInstruction& instruction) const;
    // The 16 bytes of a short form; other instructions as they are.
    SNativeInstruction Expand(const SNativeInstruction& instruction) const;

private:
    const CompactedLayout* LayoutOf(NativeOpcode opcode) const;

    const NativeLayout& native_;
    const CompactedLayout& twoSource_;
    const CompactedLayout* threeSource_;
    bool isOld_; // FamA and FamB
};

} // namespace OXA
