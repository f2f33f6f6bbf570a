#include "passes/late/clean_jumps.h"

#include "ir/classes/control/control_flow.h"
#include "ir/classes/control/label.h"
#include "ir/graph/flow_roles.h"

namespace OXA {
namespace {

using enum IROpcode;

// The first instruction that does something; null when only labels are left, or joins that the caller doesn't
// count.
CIRInstruction* FindCode(const CBasicBlock& block, bool countsJoins)
{
    for (CIRInstruction& ir : block.Instructions())
        if (ir.kind != IRKind::Label && (countsJoins || ir.opcode != GotoJoin))
            return &ir;
    return nullptr;
}

CIRInstruction* FindJump(const CBasicBlock& block)
{
    CIRInstruction* last = block.Instructions().Last();
    return RoleOf(last) == FlowRole::Goto ? last : nullptr;
}

} // namespace

void CCleanJumpsPass::VisitFunction(CIRFunction& function)
{
    CFlowGraph& graph = *function.flowGraph;
    if (!graph.hasGotos || !Check(IndexBlocks(graph)))
        return;
    RemoveIdleJumps();
    if (Check(RemoveIdleJoins())) {
        RemoveRepeatedJoins();
        Check(graph.ResolveJoinTargets());
    }
}

ErrorCode CCleanJumpsPass::IndexBlocks(const CFlowGraph& graph)
{
    ErrorCode status = ErrorCode::Success;
    blocks_.Clear();
    labels_.Clear();
    for (CBasicBlock& block : graph.Blocks()) {
        for (CIRInstruction& ir : block.Instructions()) {
            const CIRLabel* label = AsLabel(&ir);
            if (!label)
                break;
            Merge(status, labels_.Insert(label->Identifier(), blocks_.Size()));
        }
        Merge(status, blocks_.PushBack(&block));
    }
    return status;
}

void CCleanJumpsPass::Remove(CIRInstruction& ir)
{
    ir.block->RemoveInstruction(ir);
    CountChange();
}

// From the end, for a jump may go once those behind it are gone.
void CCleanJumpsPass::RemoveIdleJumps()
{
    uint32_t nextCode = blocks_.Size(); // the first block behind this one that has any
    for (uint32_t i = blocks_.Size(); i-- > 0;) {
        CIRInstruction* jump = FindJump(*blocks_[i]);
        const uint32_t* target =
            jump && !JumpsBack(*jump) ? labels_.Find(jump->Source(1).Immediate()) : nullptr;
        if (target && *target > i && *target <= nextCode)
            Remove(*jump);
        if (FindCode(*blocks_[i], false))
            nextCode = i;
    }
}

// Joins at the head of a block stay where jumps lead, and behind jumps backwards.
ErrorCode CCleanJumpsPass::RemoveIdleJoins()
{
    constexpr uint32_t kNowhere = ~0u;
    Array<uint32_t> nextCode; // of each block: the first one from there on that has code, joins included
    Array<bool> isNeeded;
    ErrorCode status = nextCode.Resize(blocks_.Size());
    Merge(status, isNeeded.Resize(blocks_.Size()));
    if (!Ok(status))
        return status;
    for (uint32_t i = blocks_.Size(), next = kNowhere; i-- > 0;) {
        if (FindCode(*blocks_[i], true))
            next = i;
        nextCode[i] = next;
        isNeeded[i] = false;
    }
    for (uint32_t i = 0; i < blocks_.Size(); ++i) {
        const CIRInstruction* jump = FindJump(*blocks_[i]);
        const uint32_t* target = jump ? labels_.Find(jump->Source(1).Immediate()) : nullptr;
        const uint32_t arrival = jump && JumpsBack(*jump) ? i + 1 : target ? *target : blocks_.Size();
        if (arrival < blocks_.Size() && nextCode[arrival] != kNowhere)
            isNeeded[nextCode[arrival]] = true;
    }
    for (uint32_t i = 0; i < blocks_.Size(); ++i)
        if (CIRInstruction* first = FindCode(*blocks_[i], true);
            first && first->opcode == GotoJoin && !isNeeded[i])
            Remove(*first);
    return status;
}

void CCleanJumpsPass::RemoveRepeatedJoins()
{
    const CIRInstruction* next = nullptr; // code behind the block
    for (uint32_t i = blocks_.Size(); i-- > 0;) {
        CIRInstruction* last = blocks_[i]->Instructions().Last();
        if (last && last->opcode == GotoJoin && next && next->opcode == GotoJoin)
            Remove(*last);
        if (const CIRInstruction* first = FindCode(*blocks_[i], true))
            next = first;
    }
}

} // namespace OXA
