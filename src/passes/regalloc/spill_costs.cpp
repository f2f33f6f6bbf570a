#include "passes/regalloc/spill_costs.h"

#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/constant_definitions.h"

#include <algorithm>
#include <cmath>

namespace OXA {
namespace {

// The operands of one register file.
template <class Operand>
std::span<const Operand> Part(std::span<const Operand> all, uint32_t ordinary, bool wantsExtra)
{
    return wantsExtra ? all.subspan(ordinary) : all.first(ordinary);
}

template <class Operand, class Visit>
void ForEachRegister(std::span<const Operand> operands, Visit visit)
{
    for (const Operand& operand : operands)
        for (uint32_t i = 0; i < operand.span; ++i)
            visit(operand.reg + i);
}

// What an access costs. Deeper loops cost no more: in dozens of them no value could leave its register, for
// costs would be infinite.
float CostOfAccess(const CBasicBlock& block)
{
    constexpr uint32_t kDeepest = 7;
    return std::pow(10.0f, static_cast<float>(std::min(block.depths.loop, kDeepest)));
}

} // namespace

std::span<const SIRSource> FindFixedSources(const CIRInstruction& ir)
{
    using enum IROpcode;
    constexpr IROpcode kOpcodes[] = {AddressTableBuild, SubroutineCall, FunctionCall, FunctionReturn,
                                     SubroutineReturn};
    if (std::ranges::find(kOpcodes, ir.opcode) != std::end(kOpcodes) || ir.ReadsDeclaredRegisters())
        return ir.AllSources();
    return ir.opcode == RegisterArrayWrite ? std::span(&ir.Source(0), 1) : std::span<const SIRSource>();
}

ErrorCode AddFixedRegisters(const CIRInstruction& ir, const UnionFind& classes, CDynamicBitSet& registers)
{
    ErrorCode status = ErrorCode::Success;
    ForEachRegister(FindFixedSources(ir),
                    [&](uint32_t reg) { Merge(status, registers.Set(classes.Find(reg))); });
    return status;
}

bool FreesRegister(std::span<const SIRSource> sources, const WorkingSet& live)
{
    return std::ranges::any_of(sources, [&live](const SIRSource& source) {
        for (uint32_t i = 0; i < source.span; ++i)
            if (!live.TestBit(source.reg + i))
                return true;
        return false;
    });
}

ErrorCode CSpillCosts::Measure(const CIRProgram& program, CRegisterGroupSet& groups,
                               const CConstantDefinitions* constants, const CDynamicBitSet& settled,
                               bool sharesLoads)
{
    const uint32_t registers = groups.registerCount;
    for (CDynamicBitSet* set : {&unspillable, &scratchResults, &inParts, &charged_})
        Merge(status_, set->Resize(registers));
    Merge(status_, costs_.Resize(registers));
    Merge(status_, data.Resize(registers));
    Merge(status_, waiting_.Initialize(registers));
    if (!Ok(status_))
        return status_;
    // KeepAlive doesn't use the value that it reads: without shared loads, one that is loaded for it will do.
    firstToLeave_ = sharesLoads ? registers : program.context->registers.base;
    isVec4_ = program.path.isVec4;
    Merge(status_, joined_.Initialize(groups.classes));
    flags_.UnionWith(program.extraRegisters);
    ForEachBlock(program, [&](const CBasicBlock& block) { MeasureBlock(program, block); });
    Merge(status_, flags_.Status());
    Merge(status_, live_.Status());
    const CTranslationContext& context = *program.context;
    // A corrected header never leaves: the messages that load values read it themselves.
    if (context.scratchHeader >= context.registers.base && context.scratchHeader < registers)
        data[context.scratchHeader] = ScratchData::Fixed;

    for (uint32_t i = 0; i < groups.GroupCount(); ++i) {
        SRegisterGroup& group = groups.Group(i);
        const bool isLoadedAgain = constants && group.count != 0 && constants->DefinitionOf(group);
        for (uint32_t reg = group.first; reg < group.End(); ++reg) {
            const bool isShort = !charged_.Test(reg) && (sharesLoads || costs_[reg] == 0);
            if (isShort || settled.Test(reg) || data[reg] >= ScratchData::Mixed) {
                Merge(status_, unspillable.Set(reg));
                Merge(status_, scratchResults.ClearBit(reg));
            }
            if (!isLoadedAgain)
                group.cost += 2 * costs_[reg];
        }
    }
    for (uint32_t reg = 0; reg < context.registers.base; ++reg)
        if (context.IsReservedRegister(reg))
            for (uint32_t i = 0; i <= program.path.hasHalfRegisters; ++i)
                Merge(status_, unspillable.Set(reg + i));
    return status_;
}

void CSpillCosts::MeasureBlock(const CIRProgram& program, const CBasicBlock& block)
{
    const float weight = CostOfAccess(block);
    joined_.FillWith(block.registers.liveOut, live_);
    alive_ = live_.CountBeside(flags_);
    pressure = std::max(pressure, alive_);
    for (const CIRInstruction& ir : block.Instructions().Reversed()) {
        ForEachCallResult(program, ir,
                          [this](uint32_t reg) { End(joined_.ClassOf(reg), flags_.TestBit(reg)); });
        Visit(ir, weight);
    }
    ChargeReads(ordinaryReads_, weight);
    ChargeReads(extraReads_, weight);
    if (&block == block.graph->entry)
        live_.ForEachBeside({}, [&](uint32_t reg) { costs_[reg] += weight; });
}

void CSpillCosts::Visit(const CIRInstruction& ir, float weight)
{
    const bool isCharged = ir.kind != IRKind::Declaration && !ir.IsCopyWithinClass(nullptr);
    NoteProperties(ir);
    for (const bool isExtra : {false, true}) {
        CSparseSet& reads = isExtra ? extraReads_ : ordinaryReads_;
        const auto results = Part(ir.AllDestinations(), ir.DestinationCount(), isExtra);
        const auto sources = Part(ir.AllSources(), ir.SourceCount(), isExtra);
        ForEachRegister(results, [&](uint32_t reg) {
            reads.Remove(reg);
            End(reg, isExtra);
        });
        if (isCharged && !reads.Empty() && FreesRegister(sources, live_))
            ChargeReads(reads, weight);
        ForEachRegister(sources, [&](uint32_t reg) {
            Merge(status_, reads.Insert(reg));
            alive_ += !isExtra && !live_.TestBit(reg);
            live_.SetBit(reg);
        });
    }
    if (isCharged)
        ChargeWrites(ir, weight);
    pressure = std::max(pressure, alive_);
}

void CSpillCosts::NoteProperties(const CIRInstruction& ir)
{
    constexpr auto registersOf = [](const auto& operand) { return std::span(&operand, 1); };
    const auto addTo = [this](CDynamicBitSet& set) {
        return [this, &set](uint32_t reg) { Merge(status_, set.Set(reg)); };
    };
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i) {
        const SIRDestination& destination = ir.Destination(i);
        if (ir.IsScratchDestination(i))
            ForEachRegister(registersOf(destination), addTo(scratchResults));
        else
            NoteData(ir, i);
    }
    ForEachRegister(FindFixedSources(ir), [this](uint32_t reg) { data[reg] = ScratchData::Fixed; });
    if (ir.opcode == IROpcode::KeepAlive)
        ForEachRegister(ir.AllSources(), [this](uint32_t reg) {
            if (reg < firstToLeave_)
                Merge(status_, unspillable.Set(reg));
        });
}

void CSpillCosts::NoteData(const CIRInstruction& ir, uint32_t index)
{
    const SIRDestination& destination = ir.Destination(index);
    ScratchData written = ScratchData::Dwords;
    // Some results of operations on 64-bit values have 32 bits. In a vector, two of them lie side by side as
    // its four components do.
    const bool isWide =
        Is64Bit(destination.type) || (ir.IsWideData() && Is64Bit(ir.GetDestinationDataType(index)));
    if (isWide && !isVec4_)
        written = destination.span % 2 == 0 ? ScratchData::LowQwords : ScratchData::Mixed;
    else if (destination.halfStride)
        written = ir.width > 8 ? ScratchData::WideWords : ScratchData::Words;
    const bool isInParts = isWide && !ir.noMask && IsNeededElsewhere(*ir.block, destination);
    for (uint32_t i = 0; i < destination.span; ++i) {
        ScratchData& known = data[destination.reg + i];
        const bool isHigh = written == ScratchData::LowQwords && i % 2 != 0;
        const ScratchData here = isHigh ? ScratchData::HighQwords : written;
        if (isInParts)
            Merge(status_, inParts.Set(destination.reg + i));
        if (known != ScratchData::Fixed)
            known = known == ScratchData::Unwritten || known == here ? here : ScratchData::Mixed;
    }
}

// Whether channels that wait while the block runs will read what they have in these registers.
bool CSpillCosts::IsNeededElsewhere(const CBasicBlock& block, const SIRDestination& destination)
{
    Merge(status_, waiting_.MoveTo(block.elsewhere, [this](uint32_t reg) { return joined_.ClassOf(reg); }));
    for (uint32_t i = 0; i < destination.span; ++i)
        if (waiting_.Contains(destination.reg + i))
            return true;
    return false;
}

void CSpillCosts::ChargeWrites(const CIRInstruction& ir, float weight)
{
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        if (i >= ir.DestinationCount() || !ir.IsScratchDestination(i))
            for (uint32_t part = 0; part < ir.Destination(i).span; ++part)
                costs_[ir.Destination(i).reg + part] += weight;
}

void CSpillCosts::ChargeReads(CSparseSet& reads, float weight)
{
    for (const uint32_t reg : reads) {
        costs_[reg] += weight;
        Merge(status_, charged_.Set(reg));
    }
    reads.Clear();
}

} // namespace OXA
