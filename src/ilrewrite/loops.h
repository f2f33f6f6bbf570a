// Where the loops of a function stand, for rewrites that must know their ends before they begin.
#pragma once

#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"

namespace OXA {

struct ILLoop
{
    uint32_t begin = 0; // the places of its first and last instruction
    uint32_t end = 0;
    ILOpcode closing = {};
    // Not counting loops within:
    bool hasContinue = false;
    uint32_t exits = 0;  // breaks and continues
    uint32_t length = 0; // instructions
};

// In the order of their begins.
inline ErrorCode FindLoops(CShaderILFunction& function, Array<ILLoop>& loops)
{
    Array<uint32_t> open;
    uint32_t at = 0;
    return ForEachInstruction(function, [&](const CShaderInstruction& il) {
        const ILOpcode opcode = il.GetHeader().opcode;
        const int32_t change = NestingOf(opcode).Loops();
        ErrorCode status = ErrorCode::Success;
        if (change > 0) {
            status = open.PushBack(loops.Size());
            Merge(status, loops.PushBack({.begin = at}));
        } else if (change < 0 && !open.Empty()) {
            ILLoop& loop = loops[open.PopBack()];
            loop.end = at;
            loop.closing = opcode;
        } else if (!open.Empty()) {
            ILLoop& loop = loops[open.Back()];
            loop.hasContinue |= IsContinue(opcode);
            loop.exits += IsContinue(opcode) || IsBreak(opcode);
            ++loop.length;
        }
        ++at;
        return status;
    });
}

} // namespace OXA
