#include "passes/regalloc/isolate_phis.h"

#include "ir/classes/control/subroutine.h"
#include "ir/graph/flow_roles.h"
#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {
namespace {

// Under the same channels, and with the same plans for other widths.
void ServeLike(const CIRInstruction& phi, CIRInstruction& ir)
{
    ir.sourceIndex = phi.sourceIndex;
    ir.uniformity = phi.uniformity;
    ir.widthPlan = phi.widthPlan;
    ir.channelGroup = phi.channelGroup;
    ir.noMask = phi.noMask || phi.HasPhiMark();
    if (ir.narrowingClass != kNarrowedToOneRun)
        ir.narrowingClass = phi.narrowingClass;
}

} // namespace

bool IsBareLoopEnd(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    return ClosesLoop(last) && block.FindFirstNonLeadingInstruction(true) == last &&
           !block.HasPredecessor(block);
}

void CIsolatePhisPass::VisitFunction(CIRFunction& function)
{
    // A merge may hand its value on to others, so the marks spread in the order of the code.
    for (CBasicBlock* block : function.flowGraph->ForwardOrder())
        for (CIRPhi& phi : block->Phis())
            if (HoldsSharedData(phi))
                phi.SetPhiMark(true);
    knowsLifetimes_ = program.valid.liveness;
    // More come on the way.
    Array<CIRPhi*> phis;
    for (CBasicBlock& block : function.flowGraph->Blocks())
        for (CIRPhi& phi : block.Phis())
            Check(phis.PushBack(&phi));
    for (CIRPhi* phi : phis)
        if (Ok(Status()))
            Isolate(*phi);
    for (CBasicBlock& block : function.flowGraph->Blocks()) {
        for (CIRInstruction& ir : block.Instructions().Reversed()) {
            if (LeavesLoopInParts(ir))
                CopyFlags(ir);
            if (const CIRFunction* callee = FindCallee(program, ir)) {
                IsolateArguments(static_cast<CIRSubroutine&>(ir), *callee);
                CopyResults(static_cast<CIRSubroutine&>(ir), *callee);
            }
        }
    }
}

// Fields of a message header or words of flags: whether a channel is enabled says nothing about the dword
// that has its number.
bool CIsolatePhisPass::HoldsSharedData(const CIRInstruction& phi) const
{
    return std::ranges::any_of(phi.AllSources(), [this](const SIRSource& source) {
        const CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
        return definition && (definition->kind == IRKind::FieldWrite || definition->HasPhiMark() ||
                              definition->opcode == IROpcode::ScalarMaskWordAnd);
    });
}

// Some flags of a compare come along from the register that held them before, those of all channels at
// once. Channels that have left the loop would lose what they got in an earlier round.
bool CIsolatePhisPass::LeavesLoopInParts(const CIRInstruction& ir) const
{
    if (ir.TiedExtraSourceCount() == 0 || GetBlockLoopDepth(*ir.block) == 0)
        return false;
    for (const CIRInstruction& user : chains.UsersOf(ir.ExtraDestination(0).reg))
        if (user.block != ir.block)
            return true;
    return false;
}

void CIsolatePhisPass::CopyFlags(CIRInstruction& ir)
{
    chains.Unregister(ir);
    uint32_t& flags = ir.ExtraDestination(0).reg;
    const uint32_t wanted = std::exchange(flags, program.NewRegister());
    Check(chains.Register(ir));
    Check(
        SuccessIf(ir.block->InsertFlagCopyBefore(ir.next, ir.width, wanted, flags), ErrorCode::OutOfMemory));
    CountChange();
}

// Whether the result of a merge may be needed in a block. That is so only where the merge dominates it.
bool CIsolatePhisPass::MayNeed(const CIRPhi& phi, const CBasicBlock& at,
                               WordSet SBlockRegisters::*where) const
{
    const uint32_t result = phi.Destination(0).reg;
    const WordSet& alive = at.registers.*where;
    const bool isDominated = !program.valid.dominators || CFlowGraph::Dominates(*phi.block, at);
    return isDominated && (!knowsLifetimes_ || result >= alive.Size() || alive.TestBit(result));
}

// Whether the result of a merge may lie where its values arrive: it isn't needed any more when the next ones
// do, and nobody reads what other channels have there.
bool CIsolatePhisPass::MayKeepPlace(const CIRPhi& phi) const
{
    const uint32_t result = phi.Destination(0).reg;
    for (const CIRInstruction& user : chains.UsersOf(result))
        for (const SIRSource& source : user.Sources())
            if (source.IsRegister(result) && (source.elementSelected || source.quadReplicated))
                return false;
    const auto isNeeded = [&](const CBasicBlock* before) {
        return MayNeed(phi, *before, &SBlockRegisters::liveOut);
    };
    return std::ranges::none_of(phi.block->predecessors, [&](const CBasicBlock* before) {
        return isNeeded(before) ||
               (IsBareLoopEnd(*before) && std::ranges::any_of(before->predecessors, isNeeded));
    });
}

// Whether a value may be computed in the register of the merge: nobody else reads it, and it is written for
// the same channels as its copy would be. The result doesn't lie there meanwhile.
bool CIsolatePhisPass::IsMadeForMerge(const CIRPhi& phi, uint32_t index, bool keepsPlace) const
{
    const CBasicBlock* from = phi.block->predecessors[index];
    if (IsBareLoopEnd(*from) && from->predecessors.Size() == 1)
        from = from->predecessors[0];
    const uint32_t value = phi.Source(index).reg;
    const CIRInstruction* definition = chains.Definition(value);
    if (!definition || definition->block != from || from == phi.block || from->successors.Size() != 1 ||
        definition->kind != IRKind::ScalarAlu || chains.HasMoreUsesThan(value, 0) ||
        (keepsPlace && MayNeed(phi, *from, &SBlockRegisters::liveIn)))
        return false;
    const SIRDestination& made = definition->Destination(0);
    const SIRDestination& merged = phi.Destination(0);
    return definition->AllDestinationCount() == 1 && !definition->NeedsTiedSources() && !definition->noMask &&
           !definition->IsWideData() && definition->width == CopyWidth(phi) &&
           definition->channelGroup == phi.channelGroup && made.span == merged.span &&
           made.packing == merged.packing && made.halfStride == merged.halfStride;
}

void CIsolatePhisPass::Isolate(CIRPhi& phi)
{
    CBasicBlock& block = *phi.block;
    const bool isAtEntry = &block == block.graph->entry; // its callers take care of the sources
    if (!isAtEntry &&
        !Check(SuccessIf(phi.AllSourceCount() == block.predecessors.Size(), ErrorCode::Failure)))
        return;
    const bool isPlain = !isAtEntry && phi.opcode == IROpcode::Phi && !phi.noMask && !phi.HasPhiMark();
    // From a loop's end, the next merges take the value elsewhere.
    const bool keepsPlace = IsBareLoopEnd(block) || (isPlain && MayKeepPlace(phi));
    const auto copy = [&](uint32_t i) {
        const uint32_t value = std::exchange(phi.Source(i).reg, program.NewRegister());
        CopyAtEnd(phi, {block.predecessors[i], phi.Source(i).reg, value});
    };
    chains.Unregister(phi);
    madeForMerge_.Clear();
    for (uint32_t i = 0; i < phi.AllSourceCount() && !isAtEntry; ++i) {
        if (!phi.Source(i).IsRegister())
            continue;
        if (isPlain && IsMadeForMerge(phi, i, keepsPlace))
            Check(madeForMerge_.PushBack(i));
        else
            copy(i);
    }
    // The merge may take the same value from elsewhere, where its copy now reads it.
    for (const uint32_t i : madeForMerge_)
        if (chains.HasMoreUsesThan(phi.Source(i).reg, 0))
            copy(i);
    const uint32_t result = phi.Destination(0).reg;
    if (!keepsPlace)
        phi.Destination(0).reg = program.NewRegister();
    Check(chains.Register(phi));
    if (!keepsPlace)
        InsertCopy(phi, block, block.FindFirstNonLeadingInstruction(true), result, phi.Destination(0).reg);
}

void CIsolatePhisPass::IsolateArguments(CIRSubroutine& call, const CIRFunction& callee)
{
    for (CIRPhi& phi : callee.flowGraph->entry->Phis()) {
        SIRSource& source = phi.Source(call.site);
        if (!source.IsRegister())
            continue;
        chains.Unregister(phi);
        const uint32_t value = std::exchange(source.reg, program.NewRegister());
        InsertCopy(phi, *call.block, &call, source.reg, value);
        Check(chains.Register(phi));
    }
}

// In place of their declarations, as far as somebody reads them.
void CIsolatePhisPass::CopyResults(const CIRSubroutine& call, const CIRFunction& callee)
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
        CIRInstruction* copy =
            value->ExtraDestinationCount()
                ? block.InsertFlagCopyBefore(declaration, value->width, destination.reg, output - 1)
                : block.InsertMoveBefore(declaration, value->width, destination, output - 1);
        if (!Check(SuccessIf(copy, ErrorCode::OutOfMemory)))
            return;
        copy->channelGroup = value->channelGroup;
        block.RemoveInstruction(*declaration);
        CountChange();
    }
}

void CIsolatePhisPass::CopyAtEnd(const CIRPhi& phi, const SCopy& wanted)
{
    Check(copies_.PushBack(wanted));
    while (Ok(Status()) && !copies_.Empty()) {
        const SCopy copy = copies_.PopBack();
        if (IsBareLoopEnd(*copy.block))
            MergeAtPhi(phi, copy);
        else
            InsertCopy(phi, *copy.block, copy.block->FindEndPlace(), copy.to, copy.from);
    }
}

// Lets the predecessors of a block copy the value, each on its way.
void CIsolatePhisPass::MergeAtPhi(const CIRPhi& phi, const SCopy& copy)
{
    const Array<CBasicBlock*>& predecessors = copy.block->predecessors;
    const CIRInstruction* definition = chains.Definition(copy.from);
    const bool isMergedHere = definition && definition->IsPhi() && definition->block == copy.block;
    const auto arrivingFrom = [&](uint32_t i) {
        return isMergedHere ? definition->Source(i).reg : copy.from;
    };
    if (predecessors.Size() == 1) {
        Check(copies_.PushBack({predecessors[0], copy.to, arrivingFrom(0)}));
        return;
    }
    RefPtr<CIRInstruction> merge = CreatePhi(program.home, phi.opcode, predecessors.Size(), 0);
    if (!Check(SuccessIf(bool(merge), ErrorCode::OutOfMemory)))
        return;
    static_cast<CIRPhi&>(*merge).SetSpan(phi.Destination(0).span);
    merge->Destination(0) = phi.Destination(0);
    merge->Destination(0).reg = copy.to;
    merge->width = phi.width;
    merge->SetPhiMark(phi.HasPhiMark());
    ServeLike(phi, *merge);

    for (uint32_t i = 0; i < predecessors.Size(); ++i) {
        const uint32_t reg = program.NewRegister();
        merge->Source(i).reg = reg;
        Check(copies_.PushBack({predecessors[i], reg, arrivingFrom(i)}));
    }
    Check(copy.block->InsertAtHead(std::move(merge)));
}

uint32_t CIsolatePhisPass::CopyWidth(const CIRInstruction& phi) const
{
    constexpr uint32_t kOneRun = 8;
    if (phi.narrowingClass == kNarrowedToOneRun || phi.widthPlan != WidthPlan::Widen)
        return kOneRun;
    return std::max<uint32_t>(phi.width, program.path.simdMode);
}

void CIsolatePhisPass::InsertCopy(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place,
                                  uint32_t to, uint32_t from)
{
    SIRDestination destination = phi.Destination(0);
    destination.reg = to;
    CIRInstruction* copy = phi.opcode == IROpcode::PhiFlag
                               ? block.InsertFlagCopyBefore(place, CopyWidth(phi), to, from)
                               : block.InsertMoveBefore(place, CopyWidth(phi), destination, from);
    if (!Check(SuccessIf(copy != nullptr, ErrorCode::OutOfMemory)))
        return;
    ServeLike(phi, *copy);
    CountChange();
}

} // namespace OXA
