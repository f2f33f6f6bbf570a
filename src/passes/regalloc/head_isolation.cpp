#include "passes/regalloc/head_isolation.h"

#include "ir/classes/control/subroutine.h"
#include "ir/flow_roles.h"
#include "passes/base/program_walks.h"
#include "pipeline/translation_context.h"
#include "translate/translator.h"

#include <algorithm>

namespace OXA {
namespace {

// Jumps that start the next round of a loop land on its end, past whatever stands in front of that.
bool IsBareLoopEnd(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    return ClosesLoop(last) && block.FindFirstNonLeadingInstruction(true) == last &&
           !block.HasPredecessor(block);
}

// Under the same channels, and with the same plans for other widths.
void ServeLike(const CIRInstruction& head, CIRInstruction& ir)
{
    ir.blockNumber = head.blockNumber;
    ir.uniformity = head.uniformity;
    ir.widthPlan = head.widthPlan;
    ir.channelGroup = head.channelGroup;
    ir.noMask = head.noMask || head.HasHeadMark();
    if (ir.narrowingClass != kNarrowedToOneRun)
        ir.narrowingClass = head.narrowingClass;
}

} // namespace

void CIsolateHeadsPass::VisitFunction(CIRFunction& function)
{
    // A merge may hand its value on to others, so the marks spread in the order of the code.
    for (CBasicBlock* block : function.flowGraph->ForwardOrder())
        for (CIRKind36Instruction& head : block->Heads())
            if (HoldsSharedData(head))
                head.SetHeadMark(true);
    // More come on the way.
    Array<CIRKind36Instruction*> heads;
    for (CBasicBlock& block : function.flowGraph->Blocks())
        for (CIRKind36Instruction& head : block.Heads())
            Check(heads.PushBack(&head));
    for (CIRKind36Instruction* head : heads)
        if (Ok(Status()))
            Isolate(*head);
    for (CBasicBlock& block : function.flowGraph->Blocks()) {
        for (CIRInstruction& ir : block.Instructions().Reversed()) {
            if (LeavesLoopInParts(ir))
                CopyFlags(ir);
            if (const CIRFunction* callee = FindCallee(program, ir)) {
                IsolateArguments(static_cast<CIRKind5Instruction&>(ir), *callee);
                CopyResults(static_cast<CIRKind5Instruction&>(ir), *callee);
            }
        }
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

// Some flags of a compare come along from the register that held them before, those of all channels at
// once. Channels that have left the loop would lose what they got in an earlier round.
bool CIsolateHeadsPass::LeavesLoopInParts(const CIRInstruction& ir) const
{
    if (ir.TiedExtraSourceCount() == 0 || GetBlockLoopDepth(*ir.block) == 0)
        return false;
    for (const CIRInstruction& user : chains.UsersOf(ir.ExtraDestination(0).reg))
        if (user.block != ir.block)
            return true;
    return false;
}

void CIsolateHeadsPass::CopyFlags(CIRInstruction& ir)
{
    chains.Unregister(ir);
    uint32_t& flags = ir.ExtraDestination(0).reg;
    const uint32_t wanted = std::exchange(flags, program.context->AllocateVirtualRegister());
    Check(chains.Register(ir));
    Check(
        SuccessIf(ir.block->InsertFlagCopyBefore(ir.next, ir.width, wanted, flags), ErrorCode::OutOfMemory));
    CountChange();
}

void CIsolateHeadsPass::Isolate(CIRKind36Instruction& head)
{
    CBasicBlock& block = *head.block;
    const bool isAtEntry = &block == block.graph->entry; // its callers take care of the sources
    if (!isAtEntry &&
        !Check(SuccessIf(head.AllSourceCount() == block.predecessors.Size(), ErrorCode::Failure)))
        return;
    chains.Unregister(head);
    const bool hasCopy = !IsBareLoopEnd(block); // the next merges take the value elsewhere
    const uint32_t result = head.Destination(0).reg;
    if (hasCopy)
        head.Destination(0).reg = program.context->AllocateVirtualRegister();
    for (uint32_t i = 0; i < head.AllSourceCount() && !isAtEntry; ++i)
        if (SIRSource& source = head.Source(i); source.IsRegister()) {
            const uint32_t value = std::exchange(source.reg, program.context->AllocateVirtualRegister());
            CopyAtEnd(head, {block.predecessors[i], source.reg, value});
        }
    Check(chains.Register(head));
    if (hasCopy)
        InsertCopy(head, block, block.FindFirstNonLeadingInstruction(true), result, head.Destination(0).reg);
}

void CIsolateHeadsPass::IsolateArguments(CIRKind5Instruction& call, const CIRFunction& callee)
{
    for (CIRKind36Instruction& head : callee.flowGraph->entry->Heads()) {
        SIRSource& source = head.Source(call.site);
        if (!source.IsRegister())
            continue;
        chains.Unregister(head);
        const uint32_t value = std::exchange(source.reg, program.context->AllocateVirtualRegister());
        InsertCopy(head, *call.block, &call, source.reg, value);
        Check(chains.Register(head));
    }
}

// In place of their declarations, as far as somebody reads them.
void CIsolateHeadsPass::CopyResults(const CIRKind5Instruction& call, const CIRFunction& callee)
{
    uint32_t output = callee.registers.firstOutputName;
    uint32_t result = call.firstResult;
    for ([[maybe_unused]] const uint32_t reg : callee.registers.outputs) {
        CIRInstruction* declaration = chains.Definition(result++);
        CIRInstruction* value = chains.Definition(output++);
        if (!value)
            continue;
        if (value->IsMove() || value->opcode == IROpcode::FlagCopyPerChannel)
            value->precise = false; // kept for the callers until now
        if (!declaration)
            continue;
        const SIRDestination& destination =
            declaration->Destination(declaration->FindRegisterOperand(result - 1));
        CBasicBlock& block = *declaration->block;
        const bool isCopied =
            value->ExtraDestinationCount()
                ? block.InsertFlagCopyBefore(declaration, value->width, destination.reg, output - 1) !=
                      nullptr
                : block.InsertMoveBefore(declaration, value->width, destination, output - 1) != nullptr;
        if (!Check(SuccessIf(isCopied, ErrorCode::OutOfMemory)))
            return;
        block.RemoveInstruction(*declaration);
        CountChange();
    }
}

void CIsolateHeadsPass::CopyAtEnd(const CIRKind36Instruction& head, const SCopy& wanted)
{
    Check(copies_.PushBack(wanted));
    while (Ok(Status()) && !copies_.Empty()) {
        const SCopy copy = copies_.PopBack();
        if (IsBareLoopEnd(*copy.block))
            MergeAtHead(head, copy);
        else
            InsertCopy(head, *copy.block, copy.block->FindEndPlace(), copy.to, copy.from);
    }
}

// Lets the predecessors of a block copy the value, each on its way.
void CIsolateHeadsPass::MergeAtHead(const CIRKind36Instruction& head, const SCopy& copy)
{
    const Array<CBasicBlock*>& predecessors = copy.block->predecessors;
    RefPtr<CIRInstruction> merge = CreateHeadMerge(program.home, head.opcode, predecessors.Size(), 0);
    if (!Check(SuccessIf(bool(merge), ErrorCode::OutOfMemory)))
        return;
    static_cast<CIRKind36Instruction&>(*merge).SetSpan(head.Destination(0).span);
    merge->Destination(0) = head.Destination(0);
    merge->Destination(0).reg = copy.to;
    merge->width = head.width;
    merge->SetHeadMark(head.HasHeadMark());
    ServeLike(head, *merge);

    const CIRInstruction* definition = chains.Definition(copy.from);
    const bool isMergedHere = definition && definition->IsHeadMerge() && definition->block == copy.block;
    for (uint32_t i = 0; i < predecessors.Size(); ++i) {
        const uint32_t reg = program.context->AllocateVirtualRegister();
        merge->Source(i).reg = reg;
        Check(copies_.PushBack({predecessors[i], reg, isMergedHere ? definition->Source(i).reg : copy.from}));
    }
    Check(copy.block->InsertAtHead(std::move(merge)));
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
    SIRDestination destination = head.Destination(0);
    destination.reg = to;
    CIRInstruction* copy = head.opcode == IROpcode::HeadMergeFlag
                               ? block.InsertFlagCopyBefore(place, CopyWidth(head), to, from)
                               : block.InsertMoveBefore(place, CopyWidth(head), destination, from);
    if (!Check(SuccessIf(copy != nullptr, ErrorCode::OutOfMemory)))
        return;
    ServeLike(head, *copy);
    CountChange();
}

} // namespace OXA
