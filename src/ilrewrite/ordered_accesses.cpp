/*
 * Gives the Ordered scope to memory accesses that have no scope yet, in place, without adding or
 * moving instructions. The entry points differ in what they go by: a stretch of one block, an
 * ordering instruction earlier in the block, or the declaration of the UAV that an instruction
 * names. The first two follow the block depth by summing nesting changes; the last needs no depth.
 */
#include "ilrewrite/ordered_accesses.h"

#include "il/nesting.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"

namespace OXA {
namespace {

// What is marked already keeps its mark.
template <class IsWanted>
void Mark(CShaderInstruction& il, IsWanted isWanted)
{
    if (!IsOrderable(il.GetHeader().opcode) || il.GetHeader().scope != 0)
        return;
    bool isOrdered = false;
    ForEachRegister(il, [&](const auto& token, int32_t) {
        isOrdered |= token.kind == ILRegister::UAV && isWanted(token.number);
    });
    if (isOrdered)
        il.GetHeader().scope = ILScope::Ordered;
}

void MarkAny(CShaderInstruction& il)
{
    if (IsOrderable(il.GetHeader().opcode) && il.GetHeader().scope == 0)
        il.GetHeader().scope = ILScope::Ordered;
}

int32_t NestingChange(const CShaderInstruction& il) { return NestingOf(il.GetHeader().opcode).All(); }

} // namespace

ErrorCode MarkMemoryAccesses(CShaderInstructionList& program, uint32_t begin, std::optional<uint32_t> uav)
{
    // The block around begin counts as 1, so that its end brings the sum to 0 and stops the walk.
    // Without such an end, the walk stops with the program.
    int32_t depth = 1;
    for (uint32_t i = begin; i < program.GetInstructionCount() && depth != 0; ++i) {
        CShaderInstruction* il = program.GetInstruction(i);
        if (!il)
            return CShaderInstructionList::kNoInstruction;
        depth += NestingChange(*il);
        if (uav)
            Mark(*il, [&](uint32_t number) { return number == *uav; });
        else
            MarkAny(*il);
    }
    return ErrorCode::Success;
}

ErrorCode MarkAccessesAfterOrderingBegin(SShaderILState& program)
{
    return ForEachFunction(program, [](CShaderILFunction& function) {
        int32_t depth = 0; // of the innermost block, above the outermost one with an ordering
        bool isOrdered = false;
        return ForEachInstruction(function, [&](CShaderInstruction& il) {
            // From 0 at the begin, a nested If leads to 1, its EndIf to 0, and the end of the
            // block around the begin to -1, which ends the ordering. A further begin in between
            // must not reset the depth, or marking would stop with the inner block.
            depth += isOrdered ? NestingChange(il) : 0;
            isOrdered &= depth >= 0;
            if (il.GetHeader().opcode == ILOpcode::OrderedAccessBegin && !isOrdered) {
                isOrdered = true;
                depth = 0;
            }
            if (isOrdered)
                MarkAny(il);
            return ErrorCode::Success;
        });
    });
}

ErrorCode MarkRasterizerOrderedAccesses(SShaderILState& program)
{
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](CShaderInstruction& il) {
            Mark(il, [&](uint32_t uav) {
                return program.uavs->IsDeclared(uav) && program.uavs->GetRasterizerOrdered(uav);
            });
            return ErrorCode::Success;
        });
    });
}

} // namespace OXA
