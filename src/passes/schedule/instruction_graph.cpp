#include "passes/schedule/instruction_graph.h"

#include "ir/values/access_versions.h"

#include <algorithm>

namespace OXA {
namespace {

// Whether no instruction may pass this one. Those that write the accumulator stay together with those that
// read it, and nothing may go behind the return of a function.
bool StaysInPlace(const CIRInstruction& ir)
{
    return ir.IsFlowBoundary() || ir.IsSubroutineInstruction() || ir.kind == IRKind::Label ||
           ir.kind == IRKind::Declaration || ir.HasImplicitDestination() ||
           (ir.SourceCount() != 0 && ir.IsSourceMarked(0));
}

// Copies for phis may share one register, although no operand says so: those that read it come first in the
// block, and those that write it last. And a branch reads flags that are joined right in front of it.
bool StaysWithNeighbour(const CIRInstruction& ir)
{
    return ir.IsMove() || ir.opcode == IROpcode::FlagCopyPerChannel || ir.opcode == IROpcode::FlagJoin;
}

// At the end of a block, constants are loaded into registers of phis where copies would stand.
bool StaysWithEnd(const CIRInstruction& ir)
{
    return StaysWithNeighbour(ir) || ir.opcode == IROpcode::ScalarLoadImmediate;
}

// Whether the instruction keeps its order among others of this kind. So do all that access array elements.
bool HasEffects(const CIRInstruction& ir)
{
    return ir.MustKeep() || ir.IsScratchArrayRead() || ir.Has(IRTrait::VariesByPlace) ||
           ir.ReadsDeclaredRegisters() || ir.kind == IRKind::IndexedArray ||
           ir.kind == IRKind::ArrayElementRead || ir.kind == IRKind::RegisterBlockCopy;
}

} // namespace

ErrorCode CInstructionGraph::Build(const CBasicBlock& block, bool isInLoop)
{
    block_ = &block;
    status_ = ErrorCode::Success;
    nodes.Clear();
    edges_.Clear();
    lastAccess_.Clear();
    lastFlags_ = lastEffect_ = lastPointer_ = kNotNumbered;
    if (!Ok(nodes.Reserve(block.Instructions().Count())))
        return ErrorCode::OutOfMemory;
    for (CIRInstruction& ir : block.Instructions()) {
        ir.position = nodes.Size();
        SScheduleNode node;
        node.ir = &ir;
        node.latency = LatencyOf(ir, isInLoop);
        node.goesFirst = ir.IsReorderable();
        for (const SIRDestination& destination : ir.AllDestinations())
            node.isAliveBehind |=
                destination.IsRegister() && block.registers.liveOut.TestBit(destination.reg);
        Merge(status_, nodes.PushBack(node));
    }
    FindFixedPlaces();
    CountReaders();
    if (!Ok(status_))
        return status_;

    const CAccessVersions* versions = block.graph->function.accessVersions.Get();
    uint32_t barrier = kNotNumbered;
    for (uint32_t i = 0; i < nodes.Size(); ++i) {
        if (isFixed_[i]) {
            for (uint32_t passed = barrier == kNotNumbered ? 0 : barrier; passed < i; ++passed)
                AddEdge(passed, i, false);
            barrier = i;
        } else if (barrier != kNotNumbered) {
            AddEdge(barrier, i, false);
        }
        ConnectValues(i);
        ConnectEffects(i, versions);
    }
    return status_;
}

void CInstructionGraph::FindFixedPlaces()
{
    Merge(status_, isFixed_.Resize(nodes.Size()));
    if (!Ok(status_))
        return;
    bool isFixed = true;
    for (uint32_t i = 0; i < nodes.Size(); ++i)
        isFixed_[i] = isFixed = StaysInPlace(*nodes[i].ir) || (isFixed && StaysWithNeighbour(*nodes[i].ir));
    isFixed = true;
    for (uint32_t i = nodes.Size(); i-- > 0;)
        isFixed_[i] = isFixed = isFixed_[i] || (isFixed && StaysWithEnd(*nodes[i].ir));
}

void CInstructionGraph::CountReaders()
{
    for (const SScheduleNode& node : nodes)
        for (const SIRSource& source : node.ir->AllSources()) {
            if (!source.IsRegister())
                continue;
            const Readers readers = readers_.Get(source.reg);
            Merge(status_, readers_.SetAt(source.reg, {readers.count + 1, node.ir->position}));
        }
}

void CInstructionGraph::EndReads(const CIRInstruction& ir)
{
    for (const SIRSource& source : ir.AllSources())
        if (source.IsRegister())
            --readers_[source.reg].count;
}

bool CInstructionGraph::CompletesAllReaders(const SScheduleNode& node) const
{
    uint32_t edge = node.firstEdge;
    while (edge != kNotNumbered && IsLastOf(edges_[edge]))
        edge = edges_[edge].next;
    return edge == kNotNumbered;
}

void CInstructionGraph::AddEdge(uint32_t from, uint32_t to, bool carriesValue)
{
    SScheduleNode& source = nodes[from];
    SScheduleNode& target = nodes[to];
    // All edges to a target are added together.
    if (source.firstEdge != kNotNumbered && edges_[source.firstEdge].target == to) {
        edges_[source.firstEdge].carriesValue |= carriesValue;
        return;
    }
    Merge(status_, edges_.PushBack({to, source.firstEdge, carriesValue}));
    if (!Ok(status_))
        return;
    source.firstEdge = edges_.Size() - 1;
    ++source.neededBy;
    ++target.needs;
    ++target.waitsFor;
    target.level = std::max(target.level, source.level + 1);
}

void CInstructionGraph::ConnectValues(uint32_t index)
{
    const CIRInstruction& ir = *nodes[index].ir;
    const auto isEarlier = [&](const CIRInstruction* other) {
        return other && other->block == block_ && other->position < index;
    };
    for (const SIRSource& source : ir.AllSources())
        if (source.IsRegister())
            if (const CIRInstruction* definition = program_.chains.Definition(source.reg);
                isEarlier(definition))
                AddEdge(definition->position, index, true);

    // The result overwrites the register of a tied source. Behind all other readers, that needs no copy.
    const auto follow = [&](const SIRSource& tied) {
        if (tied.IsRegister() && readers_[tied.reg].last == index)
            for (const CIRInstruction& reader : program_.chains.UsersOf(tied.reg))
                if (isEarlier(&reader))
                    AddEdge(reader.position, index, false);
    };
    for (uint32_t i = 0; i < ir.TiedSourceCount(); ++i)
        follow(ir.TiedSource(i));
    for (uint32_t i = 0; i < ir.TiedExtraSourceCount(); ++i)
        follow(ir.Source(ir.AllSourceCount() - 1 - i));
}

void CInstructionGraph::KeepInOrder(uint32_t& last, uint32_t index)
{
    if (last != kNotNumbered)
        AddEdge(last, index, false);
    last = index;
}

void CInstructionGraph::ConnectEffects(uint32_t index, const CAccessVersions* versions)
{
    const CIRInstruction& ir = *nodes[index].ir;
    if (HasEffects(ir))
        KeepInOrder(lastEffect_, index);
    // There are few flag registers: no compare moves away from its reader.
    if (ir.ExtraSourceCount() + ir.ExtraDestinationCount() != 0)
        KeepInOrder(lastFlags_, index);
    const uint32_t item = versions ? versions->ItemOf(ir) : CAccessVersions::kUntracked;
    if (item == CAccessVersions::kUntracked)
        return;
    if (CAccessVersions::LeadsAnywhere(ir)) {
        for (uint32_t& last : lastAccess_)
            KeepInOrder(last, index);
        lastAccess_.Clear();
        KeepInOrder(lastPointer_, index);
        return;
    }
    while (lastAccess_.Size() <= item && Ok(status_))
        Merge(status_, lastAccess_.PushBack(lastPointer_));
    if (Ok(status_))
        KeepInOrder(lastAccess_[item], index);
}

uint32_t CInstructionGraph::LatencyOf(const CIRInstruction& ir, bool isInLoop) const
{
    constexpr uint32_t kMessage = 18;
    constexpr uint32_t kMath[2][2] = {{8, 10}, {6, 14}}; // by isInLoop, then whether eight channels run
    constexpr uint32_t kOther = 2;
    if (ir.IsReorderable())
        return kMessage;
    return ir.IsMathFunction() ? kMath[isInLoop][program_.simdWidth == 8] : kOther;
}

} // namespace OXA
