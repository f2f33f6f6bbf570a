#include "passes/regalloc/head_isolation.h"

#include "ir/classes/control/subroutine.h"
#include "ir/flow_roles.h"
#include "passes/base/program_walks.h"
#include "pipeline/translation_context.h"
#include "translate/translator.h"

#include <algorithm>

namespace OXA {
namespace {

// Behind all that the block computes. Null: at its end.
CIRInstruction* FindClosingJump(const CBasicBlock& block)
{
    CIRInstruction* last = block.Instructions().Last();
    const bool isJump = last && !LeadsBlock(*last) && !last->IsCall() && !last->IsLabelDefinition() &&
                        (last->IsControlFlow() || last->IsSubroutineInstruction());
    return isJump ? last : nullptr;
}

} // namespace

void CIsolateHeadsPass::VisitFunction(CIRFunction& function)
{
    // A merge may hand its value on to others, so the marks spread in the order of the code.
    for (CBasicBlock* block : function.flowGraph->ForwardOrder())
        for (CIRKind36Instruction& head : block->Heads())
            if (HoldsSharedData(head))
                head.SetHeadMark(true);
    for (CBasicBlock& block : function.flowGraph->Blocks()) {
        for (CIRKind36Instruction& head : block.Heads())
            if (Ok(Status()))
                Isolate(head);
        for (CIRInstruction& ir : block.Instructions())
            if (const CIRFunction* callee = FindCallee(program, ir))
                IsolateArguments(static_cast<CIRKind5Instruction&>(ir), *callee);
    }
}

// Fields of a message header or words of flags: whether a channel is enabled says nothing about the dword
// that has its number.
bool CIsolateHeadsPass::HoldsSharedData(const CIRInstruction& head) const
{
    return std::ranges::any_of(head.AllSources(), [this](const SIRSource& source) {
        const CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
        return definition && (definition->kind == IRKind::FieldWrite || definition->HasHeadMark() ||
                              definition->opcode == IROpcode::ScalarMaskWordAnd);
    });
}

void CIsolateHeadsPass::Isolate(CIRKind36Instruction& head)
{
    CBasicBlock& block = *head.block;
    const bool isAtEntry = &block == block.graph->entry; // its callers take care of the sources
    if (!isAtEntry &&
        !Check(SuccessIf(head.AllSourceCount() == block.predecessors.Size(), ErrorCode::Failure)))
        return;
    chains.Unregister(head);
    const uint32_t result = head.Destination(0).reg;
    head.Destination(0).reg = program.context->AllocateVirtualRegister();
    for (uint32_t i = 0; i < head.AllSourceCount() && !isAtEntry; ++i)
        IsolateSource(head, i, *block.predecessors[i], FindClosingJump(*block.predecessors[i]));
    Check(chains.Register(head));
    InsertCopy(head, block, block.FindFirstNonLeadingInstruction(true), result, head.Destination(0).reg);
}

void CIsolateHeadsPass::IsolateArguments(CIRKind5Instruction& call, const CIRFunction& callee)
{
    for (CIRKind36Instruction& head : callee.flowGraph->entry->Heads()) {
        chains.Unregister(head);
        IsolateSource(head, call.site, *call.block, &call);
        Check(chains.Register(head));
    }
}

void CIsolateHeadsPass::IsolateSource(CIRKind36Instruction& head, uint32_t index, CBasicBlock& block,
                                      CIRInstruction* place)
{
    SIRSource& source = head.Source(index);
    if (!source.IsRegister())
        return;
    const uint32_t value = std::exchange(source.reg, program.context->AllocateVirtualRegister());
    InsertCopy(head, block, place, source.reg, value);
}

uint32_t CIsolateHeadsPass::CopyWidth(const CIRInstruction& head) const
{
    constexpr uint32_t kOneRun = 8;
    if (head.narrowingClass == kNarrowedToOneRun || head.widthPlan != WidthPlan::Widen)
        return kOneRun;
    const uint32_t simdMode = program.translator ? program.translator->GetSimdMode() : kOneRun;
    return std::max<uint32_t>(head.width, simdMode);
}

void CIsolateHeadsPass::InsertCopy(const CIRInstruction& head, CBasicBlock& block, CIRInstruction* place,
                                   uint32_t to, uint32_t from)
{
    CIRInstruction* copy = nullptr;
    if (head.opcode == IROpcode::HeadMergeFlag) {
        // Channels that took another way keep their flags.
        RefPtr<CIRInstruction> created =
            CreateInstruction(program.home, IROpcode::FlagCopyPerChannel, CopyWidth(head), {});
        if (!Check(SuccessIf(bool(created), ErrorCode::OutOfMemory)))
            return;
        copy = created.Get();
        copy->Destination(0).reg = program.context->AllocateVirtualRegister(copy->Destination(0).span);
        copy->ExtraDestination(0).reg = to;
        copy->ExtraSource(0).reg = from;
        Check(block.InsertInstructionBefore(place, std::move(created)));
    } else {
        SIRDestination destination = head.Destination(0);
        destination.reg = to;
        copy = block.InsertMoveBefore(place, CopyWidth(head), destination, from);
        if (!Check(SuccessIf(copy != nullptr, ErrorCode::OutOfMemory)))
            return;
    }
    copy->blockNumber = head.blockNumber;
    copy->uniformity = head.uniformity;
    copy->widthPlan = head.widthPlan;
    copy->channelGroup = head.channelGroup;
    copy->noMask = head.noMask || head.HasHeadMark();
    if (copy->narrowingClass != kNarrowedToOneRun)
        copy->narrowingClass = head.narrowingClass;
    CountChange();
}

} // namespace OXA
