#include "ir/graph/feature_flags.h"

#include "il_tokens.h"
#include "ir/graph/basic_block.h"

#include <algorithm>
#include <array>
#include <span>

namespace OXA {
namespace {

constexpr bool IsAny(IROpcode opcode, std::initializer_list<IROpcode> opcodes)
{
    return std::ranges::find(opcodes, opcode) != opcodes.end();
}

constexpr bool IsMemoryAtomic(IROpcode opcode)
{
    using enum IROpcode;
    constexpr IROpcode kRanges[][2] = {
        {MemoryAtomicAdd, MemoryAtomicCompareExchange},
        {MemoryAtomicAddLowered, MemoryAtomicCompareExchangeLowered},
        {MemoryAtomicAddAddress64, MemoryAtomicCompareExchangeAddress64},
        {MemoryAtomicFloatCode2, MemoryAtomicCompareExchangeSecondAddress64},
    };
    return std::ranges::any_of(
        kRanges, [opcode](const IROpcode(&range)[2]) { return opcode >= range[0] && opcode <= range[1]; });
}

// The features that an opcode brings along whatever its operands are.
constexpr uint64_t FeaturesOf(IROpcode opcode, IRKind kind)
{
    using enum IROpcode;
    uint64_t features = 0;
    const auto add = [&features](IRFeature feature, bool present) {
        features |= uint64_t{present} << static_cast<uint32_t>(feature);
    };

    const bool isMemory = kind == IRKind::MemoryMessage;
    const bool isSample = kind == IRKind::Sample || kind == IRKind::Vec4Sample;

    add(IRFeature::Vec4Alu, kind == IRKind::Vec4Alu);
    add(IRFeature::AddWithCarry, opcode == ScalarAddCarryFromFlag);
    add(IRFeature::Move,
        IsAny(opcode, {Vec4Move, Vec4MoveF64, Vec4ConditionalMoveF64, ScalarMove, ScalarMoveF64,
                       ScalarConditionalMoveF64, ScalarMoveS64, ScalarConditionalMoveS64}));
    add(IRFeature::Alu, kind == IRKind::Vec4Alu || kind == IRKind::ScalarAlu);
    add(IRFeature::TypedMove, opcode == TypedMove);
    add(IRFeature::SurfaceAccess,
        kind == IRKind::SurfaceRead || kind == IRKind::SurfaceWrite || (isMemory && IsMemoryAtomic(opcode)));
    add(IRFeature::Broadcast, IsAny(opcode, {BroadcastElementAligned, BroadcastElement, BroadcastQuad}));
    add(IRFeature::CombinableLoad, opcode == Vec4LoadTexel);
    add(IRFeature::BatchCandidate, kind == IRKind::Sample || kind == IRKind::RenderTargetWrite);
    add(IRFeature::BatchCandidateToo, kind == IRKind::Sample || kind == IRKind::RenderTargetWrite);
    add(IRFeature::PlaneEquation, opcode == ScalarPlane);
    add(IRFeature::ControlFlow, kind == IRKind::ControlFlow);
    add(IRFeature::Goto, IsAny(opcode, {GotoConditional, Goto, GotoJoin}));
    add(IRFeature::ScatteredRead, IsAny(opcode, {BoundScatteredRead, AddressScatteredRead}));
    add(IRFeature::MovesOrPhis,
        kind == IRKind::Transfer || kind == IRKind::ScalarAlu || isMemory || kind == IRKind::Phi);
    add(IRFeature::LongLatency,
        (isSample && !IsAny(opcode, {FilterType4ToShared, SampleResourceSizeLevelZero})) ||
            kind == IRKind::SurfaceRead ||
            IsAny(opcode,
                  {ScalarMultiplyWideS32, ScalarMultiplyWideU32, ScalarMultiplyAddS32, ScalarMultiplyAddU32,
                   ScalarAddCarryToFlag, ScalarSubtractBorrowToFlag, MemoryReadChannelsLowered,
                   MemoryAtomicFloatCode2, MemoryAtomicFloatCode1, MemoryAtomicCompareExchangeSecond}) ||
            (opcode >= MemoryAtomicAddLowered && opcode <= MemoryAtomicCompareExchangeLowered));
    add(IRFeature::SynchronisedMemory, kind == IRKind::Synchronise);
    add(IRFeature::RequestHeader, IsAny(opcode, {ComputeRequestHeaderAdjust, ComputeRequestHeaderFromZero}));
    add(IRFeature::SubroutineCall, opcode == SubroutineCall);
    return features;
}

constexpr auto kByOpcode = [] {
    std::array<uint64_t, kIROpcodeCount> table{};
#define IR_OPCODE(number, name, kind, ...) table[number] = FeaturesOf(IROpcode::name, IRKind::kind);
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    return table;
}();

// Those that depend on the instruction's operands and fields.
struct Rule
{
    IRFeature feature;
    bool (*applies)(const CIRInstruction& ir);
};

} // namespace

bool MayStayInAccumulator(const CIRInstruction& ir)
{
    return (ir.opcode == IROpcode::ScalarAdd || ir.opcode == IROpcode::ScalarMultiply) &&
           ir.ExtraDestinationCount() == 0 && ir.TiedSourceCount() == 0 && ir.auxiliarySpan == 0 &&
           !ir.HasTypedOperand() && !ir.HasSwizzleMaskConflict();
}

namespace {

bool IsPlainWidth16(const CIRInstruction& ir)
{
    return ir.width == 16 && ir.kind == IRKind::ScalarAlu && ir.ExtraSourceCount() == 0 &&
           ir.ExtraDestinationCount() == 0 && !ir.IsPredicated();
}

bool ReadsSurface(const CIRInstruction& ir)
{
    return ir.IsBufferLoad() || ir.IsAlignableLoad() || ir.IsLoweredRead();
}

bool WritesSurface(const CIRInstruction& ir)
{
    return ir.kind == IRKind::SurfaceWrite || (ir.kind == IRKind::MemoryMessage && !ReadsSurface(ir));
}

bool TouchesSynchronisedMemory(const CIRInstruction& ir)
{
    const auto kind = static_cast<ILRegister>(ir.GetResourceKind());
    return kind == ILRegister::UAV || kind == ILRegister::SharedMemory || kind == ILRegister::Pointer;
}

// Those behind kRulesOfComputations ask for messages and other work that goes beyond the registers.
constexpr Rule kRules[] = {
    {IRFeature::MaskResult,
     [](const CIRInstruction& ir) {
         return ir.kind == IRKind::ScalarCompare && ir.HasFullSpecialDestinations();
     }},
    {IRFeature::TypedOperands, [](const CIRInstruction& ir) { return ir.HasTypedOperand(); }},
    {IRFeature::PlainAdd, MayStayInAccumulator},
    {IRFeature::Width8, [](const CIRInstruction& ir) { return ir.width == 8; }},
    {IRFeature::PlainWidth16, IsPlainWidth16},

    {IRFeature::SurfaceRead, ReadsSurface},
    {IRFeature::SurfaceWrite, WritesSurface},
    {IRFeature::GroupedRead, [](const CIRInstruction& ir) { return ir.IsGroupedRead(); }},
    {IRFeature::LongLatency, [](const CIRInstruction& ir) { return ir.IsAlignableLoad(); }},
    {IRFeature::ComponentRead, [](const CIRInstruction& ir) { return ir.IsComponentRead(); }},
    {IRFeature::Reorderable, [](const CIRInstruction& ir) { return ir.IsReorderable(); }},
    {IRFeature::RemovableRead, [](const CIRInstruction& ir) { return ir.IsBufferLoad() && !ir.MustKeep(); }},
    {IRFeature::SynchronisedMemory, TouchesSynchronisedMemory},
    {IRFeature::MaskedEndOfThread,
     [](const CIRInstruction& ir) {
         return ir.kind == IRKind::RenderTargetWrite && ir.IsEndOfThread() && ir.HasMaskValue();
     }},
};
constexpr std::span kRulesOfComputations(kRules, 5);

// Most instructions: what they are known for is told without asking them.
bool OnlyComputes(const CIRInstruction& ir)
{
    return ir.kind == IRKind::ScalarAlu || ir.kind == IRKind::Vec4Alu || ir.kind == IRKind::ScalarCompare ||
           ir.kind == IRKind::Vec4Compare || ir.kind == IRKind::Phi || ir.opcode == IROpcode::RegisterMove;
}

} // namespace

void CIRFeatures::Record(const CIRInstruction& instruction)
{
    bits_ |= kByOpcode[static_cast<uint32_t>(instruction.opcode)];
    const bool onlyComputes = OnlyComputes(instruction);
    for (const Rule& rule : onlyComputes ? kRulesOfComputations : std::span(kRules))
        if (!Has(rule.feature) && rule.applies(instruction))
            Set(rule.feature);
    if (onlyComputes)
        return;
    instruction.RecordFeatures(*this);
    if (instruction.IsEndOfThread() && instruction.block && instruction.block->ImmediatePostDominator())
        Set(IRFeature::EarlyEndOfThread);
}

} // namespace OXA
