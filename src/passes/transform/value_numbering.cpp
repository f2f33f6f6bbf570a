#include "passes/transform/value_numbering.h"

#include "ir/classes/message/memory_message.h"
#include "ir/type_codes.h"
#include "ir/values/operand_edits.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <bit>
#include <ranges>

namespace OXA {

// --- The table

namespace {

// A value from farther back would keep a register all the way. Long programs have many such values, and would
// run out of registers for no more than one instruction each.
constexpr uint32_t kFarthest = 3000;

} // namespace

ErrorCode CValueTable::Reset(uint32_t instructions)
{
    values_.Clear();
    buckets_.Clear();
    // As many buckets as there are values within reach: in long programs, too, they stay in the cache.
    return buckets_.Resize(std::bit_ceil(std::clamp(instructions, 1u, kFarthest)));
}

ErrorCode CValueTable::Add(CIRInstruction& instruction, uint32_t hash)
{
    const ErrorCode status = values_.PushBack({&instruction, hash, Bucket(hash)});
    if (Ok(status))
        Bucket(hash) = values_.Size();
    return status;
}

CIRInstruction* CValueTable::Find(const CIRInstruction& instruction, uint32_t hash, bool exactTypes) const
{
    for (uint32_t i = Bucket(hash); i != 0 && values_.Size() - i < kFarthest; i = values_[i - 1].older) {
        const Value& value = values_[i - 1];
        if (value.hash == hash && IsSameComputation(instruction, *value.instruction,
                                                    {.exactTypes = exactTypes, .writeMasks = true}))
            return value.instruction;
    }
    return nullptr;
}

void CValueTable::ShrinkTo(uint32_t size)
{
    for (; values_.Size() > size; values_.PopBack())
        Bucket(values_.Back().hash) = values_.Back().older;
}

// --- What is equal

namespace {

// The result holds the bits of source 0.
bool IsPlainMove(const CIRInstruction& ir)
{
    using enum IROpcode;
    if (ir.IsMove())
        return true;
    if (ir.opcode != ScalarMove && ir.opcode != ScalarAnd && ir.opcode != ScalarOr)
        return false;
    const SIRSource& source = ir.Source(0);
    const SIRDestination& result = ir.Destination(0);
    if (ir.TiedSourceCount() != 0 || ir.ExtraSourceCount() != 0 || source.elementSelected ||
        source.elementScaled || source.HasModifier() || result.saturate || source.packing != result.packing)
        return false;
    return ir.opcode == ScalarMove ? result.packing == Packing::Dword && GetDataTypeBytes(result.type) >= 4
                                   : source == ir.Source(1);
}

} // namespace

CValueNumberingPass::CValueNumberingPass(CIRProgram& program, ValueScope scope)
    : CPass(program), scope_(scope),
      exactTypes_(scope == ValueScope::Program && program.features.Has(IRFeature::TypedOperands))
{
}

// Dominators first: the table then holds what was computed on every path to the block.
void CValueNumberingPass::VisitFunction(CIRFunction& function)
{
    const CFlowGraph& graph = *function.flowGraph;
    uint32_t instructions = 0;
    for (const CBasicBlock& block : graph.Blocks())
        instructions += block.Instructions().Count();
    if (!Check(values_.Reset(instructions)) || !Check(valuesAtEnd_.Resize(graph.BlockNumberLimit())) ||
        !Check(sections_.Compute(graph)))
        return;

    // Only the analysis for wide programs tells which phis hold one value.
    if (scope_ == ValueScope::Program && program.simdWidth > 16)
        for (CBasicBlock* block : graph.ForwardOrder())
            if (!Check(MergeCounters(*block)))
                return;

    for (CBasicBlock* block = graph.entry; block && Ok(Status()); block = block->NextInDominatorTree()) {
        const CBasicBlock* dominator = block->ImmediateDominator();
        values_.ShrinkTo(dominator && scope_ == ValueScope::Program ? valuesAtEnd_[dominator->number] : 0);
        VisitBlock(*block);
        valuesAtEnd_[block->number] = values_.Size();
    }
    if (scope_ == ValueScope::Program)
        ReplacePhisOfLoops(graph);
}

bool CValueNumberingPass::Visit(CIRInstruction& ir)
{
    if (scope_ == ValueScope::Program) {
        if (ir.IsPhi() ? ReplacePhi(ir) : IsPlainMove(ir) && ReplaceMove(ir))
            return true;
    } else if (ir.opcode != IROpcode::ScalarMove && ir.opcode != IROpcode::Vec4Move) {
        return false;
    }
    if (ir.AllDestinationCount() == 0 || !ir.IsMovable() ||
        (program.isOpenCL && ir.opcode == IROpcode::ScalarLoadImmediate64))
        return false;
    const uint32_t hash = ComputeValueHash(ir);
    const CIRInstruction* earlier = values_.Find(ir, hash, exactTypes_);
    if (earlier && IsAvailable(*earlier, ir))
        return ReplaceBy(*earlier, ir);
    Check(values_.Add(ir, hash));
    return false;
}

bool CValueNumberingPass::ReplaceMove(CIRInstruction& move)
{
    const SIRSource& source = move.Source(0);
    const SIRDestination& result = move.Destination(0);
    if (move.precise || move.noMask || !source.IsRegister() || source.span != result.span ||
        !move.block->IsOutsideMarkedRegion() || !Rename(result.reg, source.reg))
        return false;
    Remove(move);
    return true;
}

// A phi of one value and unset variables is that value, where it reaches on all ways. What all channels share
// changes with each round of a loop, also for those that have left it.
bool CValueNumberingPass::ReplacePhi(CIRInstruction& phi)
{
    const uint32_t only = FindOnlyValue(phi);
    if (only == 0)
        return false;
    const CIRInstruction& value = *chains.Definition(only);
    // A constant that all ways bring is left to the second round of rewriting, which has its readers folded.
    // That is too late for another phi where a loop begins, and for accesses to memory, which may ask which
    // buffer it names.
    const auto isOnly = [only](const SIRSource& source) { return source.IsRegister(only); };
    const auto canWait = [](const CIRInstruction& reader, uint32_t source) {
        const bool namesBuffer =
            reader.kind == IRKind::MemoryMessage && source == As<CIRMemoryMessage>(reader).BindingSource();
        return !reader.IsPhi() && !namesBuffer;
    };
    if (value.IsImmediateLoad() && std::ranges::all_of(phi.AllSources(), isOnly) &&
        chains.AllReads(phi.AllDestinations()[0].reg, canWait))
        return false;
    const SIRDestination& written = value.Destination(value.FindRegisterOperand(only));
    const SIRDestination& result = phi.AllDestinations()[0];
    if (value.noMask || phi.noMask || written.span != result.span || written.packing != result.packing ||
        !phi.block->IsOutsideMarkedRegion() || !Rename(result.reg, only))
        return false;
    Remove(phi);
    return true;
}

// Where a loop begins, a phi has waited for what the body leaves, and that maybe for loops within it.
void CValueNumberingPass::ReplacePhisOfLoops(const CFlowGraph& graph)
{
    for (CBasicBlock* block : graph.ForwardOrder() | std::views::reverse)
        if (GetBlockLoopDepth(*block) != 0)
            for (CIRPhi& phi : block->Phis())
                if (Ok(Status()))
                    ReplacePhi(phi);
}

bool CValueNumberingPass::ReplaceBy(const CIRInstruction& earlier, CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        const SIRDestination& result = ir.Destination(i);
        const bool isScratch = i < ir.DestinationCount() && ir.IsScratchDestination(i);
        if (result.IsRegister() && !isScratch && !Rename(result.reg, earlier.Destination(i).reg))
            return false;
    }
    Remove(ir);
    return true;
}

// --- Where values may be reused

bool CValueNumberingPass::IsAvailable(const CIRInstruction& earlier, const CIRInstruction& ir) const
{
    if (earlier.block == ir.block)
        return true;
    const auto flags = ir.AllDestinations().subspan(ir.DestinationCount());
    const bool setsUnreadFlags = std::ranges::none_of(
        flags, [this](const SIRDestination& flag) { return flag.IsRegister() && chains.HasUses(flag.reg); });
    return ir.IsMovableWhole(setsUnreadFlags) && sections_.Reaches(*earlier.block, *ir.block) &&
           FindsSameValues(earlier, ir);
}

// --- Loops that count the same thing twice

const CIRInstruction* CValueNumberingPass::FindStep(const CIRPhi& merge, uint32_t loopDepth) const
{
    if (merge.opcode != IROpcode::Phi || merge.narrowingClass != kNarrowedToOneRun ||
        merge.SourceCount() != 2 || merge.WayCount() != 2 || !IsComputedBefore(merge.Source(0), loopDepth))
        return nullptr;
    const CIRInstruction* step = chains.Definition(merge.Source(1).reg);
    const bool adds =
        step && (step->opcode == IROpcode::ScalarAddS32 || step->opcode == IROpcode::ScalarAddS64);
    if (!adds || GetBlockLoopDepth(*step->block) != loopDepth || step->IsPredicated() ||
        !step->Source(0).IsRegister(merge.Destination(0).reg) || HasSourceModifiers(*step) ||
        !IsComputedBefore(step->Source(1), loopDepth))
        return nullptr;
    return step;
}

bool CValueNumberingPass::IsComputedBefore(const SIRSource& source, uint32_t loopDepth) const
{
    const CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
    return !definition || !definition->block || GetBlockLoopDepth(*definition->block) < loopDepth;
}

ErrorCode CValueNumberingPass::MergeCounters(CBasicBlock& header)
{
    struct Counter
    {
        const CIRInstruction* merge;
        const CIRInstruction* step;
    };
    HashMap<uint32_t, Counter> counters; // by the register they start from
    const uint32_t loopDepth = GetBlockLoopDepth(header);
    for (CIRPhi& merge : header.Phis()) {
        const CIRInstruction* step = loopDepth != 0 ? FindStep(merge, loopDepth) : nullptr;
        if (!step)
            continue;
        const uint32_t start = merge.Source(0).reg;
        const Counter* known = counters.Find(start);
        if (!known) {
            if (const ErrorCode status = counters.Insert(start, {&merge, step}); !Ok(status))
                return status;
            continue;
        }
        const bool isSame = known->step->opcode == step->opcode &&
                            known->step->Source(1) == step->Source(1) &&
                            known->step->Destination(0).WritesLike(step->Destination(0)) &&
                            known->merge->Destination(0).span == merge.Destination(0).span;
        if (!isSame)
            continue;
        if (!Rename(merge.Destination(0).reg, known->merge->Destination(0).reg))
            return Status();
        Remove(merge);
    }
    return ErrorCode::Success;
}

} // namespace OXA
