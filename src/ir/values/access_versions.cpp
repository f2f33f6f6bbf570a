#include "ir/values/access_versions.h"

#include "il_tokens.h"
#include "ir/classes/message/synchronise.h"
#include "ir/memory_effects.h"
#include "ir/message.h"
#include "ir/program/ir_program.h"

#include <algorithm>

namespace OXA {
namespace {

// Variables of the group beyond these share an item.
constexpr uint32_t kMostVariables = 128;

bool IsBehind(const CBasicBlock& from, const CBasicBlock& block) { return from.order >= block.order; }

// What others write comes into sight behind it: what an atomic operation finds may say that they have
// written. Those of OpenCL, which are memory messages, order nothing else.
bool RunsOthers(const CIRInstruction& ir)
{
    const bool findsValue = EffectOf(ir.opcode) == MemoryEffect::Updates &&
                            (ir.kind == IRKind::SurfaceRead || ir.kind == IRKind::Vec4SurfaceRead);
    return findsValue || ir.kind == IRKind::Synchronise || ir.IsCall() ||
           ir.opcode == IROpcode::SubroutineCall;
}

// Whether what was written comes into sight by way of all bindings, those for reading as well.
bool ShowsWrites(const CIRInstruction& ir)
{
    if (ir.opcode != IROpcode::MemoryFence)
        return ir.IsCall() || ir.opcode == IROpcode::SubroutineCall;
    const Fence& fence = As<CIRSynchronise>(ir).fence;
    return fence.coversMemory || fence.coversTexels;
}

} // namespace

CAccessVersions::Memory CAccessVersions::MemoryOf(const CIRInstruction& ir)
{
    if (EffectOf(ir.opcode) == MemoryEffect::NoAccess)
        return None;
    if (constexpr KindSet kStageKinds = {IRKind::Vec4StageMessage, IRKind::ScalarStageMessage};
        kStageKinds.Has(ir.kind))
        return StageData;
    if (ir.IsOutputTargetRead() || ir.kind == IRKind::RenderTargetWrite)
        return OutputTargets;
    switch (ir.GetResourceKind()) {
    case ILRegister::UAV: // one that is chosen at run time is as good as a pointer
        return As<CIRMessage>(ir).HasDynamicDescriptor() ? Pointers : UnorderedAccess;
    case ILRegister::SharedMemory:
        return Shared;
    case ILRegister::Pointer:
        return Pointers;
    case ILRegister::Resource: // no other memory than views, where they may share it
        return ir.block && ir.block->graph->program.mayWriteResources ? UnorderedAccess : Resources;
    default:
        return None;
    }
}

uint32_t CAccessVersions::ItemOf(const CIRInstruction& ir) const
{
    const Memory memory = MemoryOf(ir);
    if (!IsTracked(memory))
        return kUntracked;
    const uint32_t variable = memory == Shared ? std::min(ir.GetResourceIndex(), kMostVariables - 1) : 0;
    return firstItems_[memory] + variable;
}

bool CAccessVersions::MayMeet(const CIRInstruction& a, const CIRInstruction& b)
{
    const Memory first = MemoryOf(a), second = MemoryOf(b);
    if (first == Pointers || second == Pointers)
        return std::max(first, second) <= Pointers;
    return first < Resources && first == second &&
           (first != Shared || a.GetResourceIndex() == b.GetResourceIndex());
}

// With whatever else may change memory. These are few of all instructions, so that each round goes over them
// only.
ErrorCode CAccessVersions::Find(CInstructionIndex& accesses)
{
    const auto maySynchronise = [](const CBasicBlock& block) {
        return block.kinds.Has(IRKind::Synchronise) || block.holdsCall || block.holdsSubroutineCall;
    };
    // What a program only reads, other threads may write, but for Direct3D.
    const CIRProgram& program = graph_.program;
    if (program.subject.client >= COMPILER_CLIENT_TYPE::OpenGL && !program.mayWriteResources &&
        program.features.Has(IRFeature::SynchronisedMemory))
        for (const CBasicBlock& block : graph_.Blocks())
            resourcesChange_ |=
                maySynchronise(block) && std::ranges::any_of(block.Instructions(), ShowsWrites);

    ErrorCode status = accesses.Reset(graph_);
    for (const CBasicBlock& block : graph_.Blocks()) {
        if (!Ok(status))
            break;
        if (!block.kinds.HasAnyOf(kMemoryKinds) && !maySynchronise(block)) // no need to look at each
            continue;
        for (CIRInstruction& ir : block.Instructions())
            if (IsTracked(MemoryOf(ir)) || RunsOthers(ir))
                Merge(status, accesses.Add(ir));
    }
    return status;
}

ErrorCode CAccessVersions::NumberItems(const CInstructionIndex& accesses)
{
    uint32_t items[MemoryCount] = {};
    for (const CIRInstruction* ir : accesses.All())
        if (const Memory memory = MemoryOf(*ir); IsTracked(memory)) // the first items are still 0
            items[memory] = std::max(items[memory], ItemOf(*ir) + 1);
    for (uint32_t memory = 0; memory < MemoryCount; ++memory)
        firstItems_[memory + 1] = firstItems_[memory] + items[memory];
    itemCount_ = firstItems_[MemoryCount];
    return versions_.Resize(graph_.BlockNumberLimit() * itemCount_);
}

ErrorCode CAccessVersions::Compute()
{
    CInstructionIndex accesses;
    ErrorCode status = Find(accesses);
    if (Ok(status))
        status = NumberItems(accesses);
    if (!Ok(status) || itemCount_ == 0)
        return status;
    do {
        for (CBasicBlock* block : graph_.ForwardOrder()) {
            EnterBlock(*block);
            NumberAccesses(accesses, *block);
        }
    } while (FindLoopWrites());
    return status;
}

void CAccessVersions::EnterBlock(const CBasicBlock& block)
{
    for (uint32_t item = 0; item < itemCount_; ++item) {
        Version& version = At(block, item);
        version.atStart = 0;
        for (const CBasicBlock* from : block.predecessors)
            if (!IsBehind(*from, block))
                version.atStart = std::max(version.atStart, At(*from, item).atEnd);
        version.atStart += version.loopWrites;
        version.atEnd = version.atStart;
    }
}

void CAccessVersions::NumberAccesses(const CInstructionIndex& accesses, const CBasicBlock& block)
{
    for (CIRInstruction* ir : accesses.Of(block)) {
        const bool writes = ir->MustKeep();
        const Memory memory = MemoryOf(*ir);
        if (RunsOthers(*ir) || (memory == Pointers && writes)) {
            // Anything may have changed but what belongs to the pixel alone.
            for (uint32_t item = 0; item < firstItems_[OutputTargets]; ++item)
                ++At(block, item).atEnd;
        } else if (IsTracked(memory) && writes) {
            ++At(block, ItemOf(*ir)).atEnd;
            if (memory <= Shared && firstItems_[Pointers] != firstItems_[Pointers + 1])
                ++At(block, firstItems_[Pointers]).atEnd; // which may lead there
        }
        if (firstItems_[Resources] != firstItems_[Resources + 1] && ShowsWrites(*ir))
            ++At(block, firstItems_[Resources]).atEnd;
        if (IsTracked(memory))
            ir->SetAccessVersion(At(block, ItemOf(*ir)).atEnd);
    }
}

// No program can say that others write the memory of its group, or what a pointer leads to. So a loop may
// wait for that.
bool CAccessVersions::FindLoopWrites()
{
    const auto mayWait = [this](uint32_t item) {
        return item >= firstItems_[Shared] && item < firstItems_[Pointers + 1];
    };
    bool found = false;
    for (const CBasicBlock* block : graph_.ForwardOrder())
        for (const CBasicBlock* from : block->predecessors)
            for (uint32_t item = 0; IsBehind(*from, *block) && item < itemCount_; ++item)
                if (Version& version = At(*block, item);
                    !version.loopWrites && (mayWait(item) || At(*from, item).atEnd > version.atStart))
                    version.loopWrites = found = true;
    return found;
}

} // namespace OXA
