// Names of the places that jumps lead to: one program has each of them once, whatever functions it consists
// of.
#pragma once

#include "ilrewrite/functions.h"
#include "support/hash_map.h"

namespace OXA {

constexpr bool IsJump(ILOpcode opcode)
{
    return opcode == ILOpcode::Jump || opcode == ILOpcode::JumpConditional || opcode == ILOpcode::JumpTarget;
}

// Those that the program does not use.
class FreeLabels
{
public:
    ErrorCode NoteUsed(uint32_t label)
    {
        return used_.Find(label) ? ErrorCode::Success : used_.Insert(label, true);
    }
    bool IsUsed(uint32_t label) const { return used_.Find(label) != nullptr; }
    uint32_t Take()
    {
        while (used_.Find(next_))
            ++next_;
        return next_++;
    }

private:
    HashMap<uint32_t, bool> used_;
    uint32_t next_ = 0;
};

} // namespace OXA
