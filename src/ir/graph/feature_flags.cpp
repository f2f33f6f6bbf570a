/*
 * Condenses the instructions of a program into a 64-bit set with one bit for each feature. Two
 * tables are built at compile time: one gives each opcode its fixed features and those that depend
 * on the instruction, the other gives the test that decides each dependent feature. At run time
 * Record adds the fixed bits first and then runs just the tests whose bits are still open.
 * Recording only ever adds bits, so a feature stays set after the instruction that brought it is
 * gone, until Set or Clear takes it away.
 */
#include "ir/graph/feature_flags.h"

#include "il_tokens.h"
#include "ir/graph/basic_block.h"
#include "ir/memory_effects.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>

namespace OXA {
namespace {

constexpr bool IsAny(IROpcode opcode, std::initializer_list<IROpcode> opcodes)
{
    return std::ranges::find(opcodes, opcode) != opcodes.end();
}

// Serves both the Move feature and the RegisterCopy rule, so an opcode added here changes both.
// RegisterMove is not among them.
constexpr bool IsDataMove(IROpcode opcode)
{
    using enum IROpcode;
    return IsAny(opcode, {Vec4Move, Vec4MoveF64, Vec4ConditionalMoveF64, ScalarMove, ScalarMoveF64,
                          ScalarConditionalMoveF64, ScalarMoveS64, ScalarConditionalMoveS64});
}

// The features that an opcode brings along whatever its operands are.
constexpr uint64_t FeaturesOf(IROpcode opcode, IRKind kind)
{
    using enum IROpcode;
    uint64_t features = 0;
    // A feature that is not present adds a zero and so cannot undo an earlier bit. The widening to
    // 64 bits comes before the shift because some features have numbers from 32 up.
    const auto add = [&features](IRFeature feature, bool present) {
        features |= uint64_t{present} << static_cast<uint32_t>(feature);
    };

    const bool isMemory = kind == IRKind::MemoryMessage;
    const bool isSample = kind == IRKind::Sample || kind == IRKind::Vec4Sample;

    add(IRFeature::Vec4Alu, kind == IRKind::Vec4Alu);
    add(IRFeature::AddWithCarry, opcode == ScalarAddCarryFromFlag);
    add(IRFeature::Move, IsDataMove(opcode));
    add(IRFeature::Alu, kind == IRKind::Vec4Alu || kind == IRKind::ScalarAlu);
    add(IRFeature::TypedMove, opcode == TypedMove);
    add(IRFeature::SurfaceAccess, kind == IRKind::SurfaceRead || kind == IRKind::SurfaceWrite);
    add(IRFeature::Broadcast, IsAny(opcode, {BroadcastElement, BroadcastQuad}));
    add(IRFeature::CombinableLoad, opcode == Vec4LoadTexel);
    add(IRFeature::BatchCandidate, kind == IRKind::Sample || kind == IRKind::RenderTargetWrite);
    add(IRFeature::PlaneEquation, opcode == ScalarPlane);
    add(IRFeature::ControlFlow, kind == IRKind::ControlFlow);
    add(IRFeature::Goto, IsAny(opcode, {GotoConditional, Goto, GotoJoin}));
    add(IRFeature::ScatteredRead, IsAny(opcode, {BoundScatteredRead, AddressScatteredRead}));
    add(IRFeature::MovesOrPhis,
        kind == IRKind::Transfer || kind == IRKind::ScalarAlu || isMemory || kind == IRKind::Phi);
    // The last condition is a range over opcode values: it relies on the atomics standing together
    // in the enumeration, and an opcode inserted between the two ends gets this feature too.
    // FilterType4ToShared is left out although it may have a sample kind.
    add(IRFeature::LongLatency,
        (isSample && opcode != FilterType4ToShared) || kind == IRKind::SurfaceRead ||
            IsAny(opcode,
                  {ScalarMultiplyWideS32, ScalarMultiplyWideU32, ScalarMultiplyAddS32, ScalarMultiplyAddU32,
                   ScalarAddCarryToFlag, ScalarSubtractBorrowToFlag, MemoryReadChannelsLowered,
                   MemoryAtomicFloatCode2, MemoryAtomicFloatCode1, MemoryAtomicCompareExchangeSecond}) ||
            (opcode >= MemoryAtomicAddLowered && opcode <= MemoryAtomicCompareExchangeLowered));
    add(IRFeature::SynchronisedMemory, kind == IRKind::Synchronise);
    add(IRFeature::RequestHeader, IsAny(opcode, {ComputeRequestHeaderAdjust, ComputeRequestHeaderFromZero}));
    add(IRFeature::SubroutineCall, opcode == SubroutineCall);
    add(IRFeature::SplitOrJoin, kind == IRKind::RegisterSplit || opcode == RegisterJoin);
    add(IRFeature::WidePair, opcode == ScalarPack64);
    add(IRFeature::SpareResult,
        isMemory || kind == IRKind::Sample || kind == IRKind::SurfaceRead ||
            IsAny(opcode, {ScalarMultiplyWideS32, ScalarMultiplyWideU32, ScalarMultiplyAddS32,
                           ScalarMultiplyAddU32, ScalarAddCarryToFlag, ScalarSubtractBorrowToFlag}));
    return features;
}

} // namespace

// Any further destination, tied source, auxiliary span, typed operand or conflict between swizzle
// and mask rules the instruction out. Only the instruction itself is looked at here; whether its
// readers are suitable is left to the caller.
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

// A memory message counts as a write unless ReadsSurface recognises it, so a new kind of message
// is taken for a write until one of the read predicates covers it.
bool WritesSurface(const CIRInstruction& ir)
{
    return ir.kind == IRKind::SurfaceWrite || (ir.kind == IRKind::MemoryMessage && !ReadsSurface(ir));
}

bool TouchesSynchronisedMemory(const CIRInstruction& ir)
{
    const ILRegister kind = ir.GetResourceKind();
    return kind == ILRegister::UAV || kind == ILRegister::SharedMemory || kind == ILRegister::Pointer;
}

// Whether an opcode may stand for messages and other work that goes beyond the registers.
constexpr bool LeavesRegisters(IROpcode opcode, IRKind kind)
{
    using enum IROpcode;
    // The list names what stays within registers, so a kind that is missing from it is treated as
    // leaving them. That costs extra tests in Record but loses no feature.
    constexpr IRKind kComputations[] = {IRKind::ScalarAlu,   IRKind::Vec4Alu,    IRKind::ScalarCompare,
                                        IRKind::Vec4Compare, IRKind::Phi,        IRKind::ControlFlow,
                                        IRKind::Label,       IRKind::Declaration};
    return std::ranges::find(kComputations, kind) == std::end(kComputations) &&
           !IsAny(opcode, {RegisterMove, TypedMove, BroadcastElement, BroadcastQuad});
}
constexpr bool IsAnything(IROpcode, IRKind) { return true; }

// Features that depend on the instruction's operands and fields, and which opcodes may have them.
struct Rule
{
    IRFeature feature;
    // Evaluated at compile time for each opcode, to spare Record the tests that cannot succeed. It
    // must accept every opcode for which applies may return true, or the feature goes unnoticed.
    bool (*concerns)(IROpcode opcode, IRKind kind);
    // Runs on the actual instruction, and only if concerns accepted its opcode.
    bool (*applies)(const CIRInstruction& ir);
};

// A feature may have one rule at most, because kAppliesByFeature keeps one test for each and a
// later rule would replace an earlier one. A rule may share its feature with FeaturesOf, as
// LongLatency does: the opcode settles some cases and the rule the others.
constexpr Rule kRules[] = {
    {IRFeature::TypedOperands, IsAnything, [](const CIRInstruction& ir) { return ir.HasTypedOperand(); }},
    {IRFeature::PlainAdd,
     [](IROpcode opcode, IRKind) {
         return IsAny(opcode, {IROpcode::ScalarAdd, IROpcode::ScalarMultiply});
     },
     MayStayInAccumulator},
    {IRFeature::RegisterCopy, [](IROpcode opcode, IRKind) { return IsDataMove(opcode); },
     [](const CIRInstruction& ir) { return ir.Source(0).IsRegister(); }},
    {IRFeature::Width8, IsAnything, [](const CIRInstruction& ir) { return ir.width == 8; }},
    {IRFeature::PlainWidth16, [](IROpcode, IRKind kind) { return kind == IRKind::ScalarAlu; },
     IsPlainWidth16},

    {IRFeature::SurfaceAccess, [](IROpcode, IRKind kind) { return kind == IRKind::MemoryMessage; },
     [](const CIRInstruction& ir) { return EffectOf(ir.opcode) == MemoryEffect::Updates; }},
    {IRFeature::SurfaceRead, LeavesRegisters, ReadsSurface},
    {IRFeature::SurfaceWrite, LeavesRegisters, WritesSurface},
    {IRFeature::GroupedRead, LeavesRegisters, [](const CIRInstruction& ir) { return ir.IsGroupedRead(); }},
    {IRFeature::LongLatency, LeavesRegisters, [](const CIRInstruction& ir) { return ir.IsAlignableLoad(); }},
    {IRFeature::ComponentRead, LeavesRegisters,
     [](const CIRInstruction& ir) { return ir.IsComponentRead(); }},
    {IRFeature::Reorderable, LeavesRegisters, [](const CIRInstruction& ir) { return ir.IsReorderable(); }},
    {IRFeature::RemovableRead, LeavesRegisters,
     [](const CIRInstruction& ir) { return ir.IsBufferLoad() && !ir.MustKeep(); }},
    {IRFeature::SynchronisedMemory, LeavesRegisters, TouchesSynchronisedMemory},
    {IRFeature::MaskedEndOfThread, [](IROpcode, IRKind kind) { return kind == IRKind::RenderTargetWrite; },
     [](const CIRInstruction& ir) { return ir.IsEndOfThread() && ir.HasMaskValue(); }},
    {IRFeature::EarlyEndOfThread, LeavesRegisters,
     [](const CIRInstruction& ir) {
         // The block is tested first, so an instruction that is in no block does not count as an
         // early end.
         return ir.IsEndOfThread() && ir.block && ir.block->ImmediatePostDominator();
     }},
};

struct OpcodeFeatures
{
    uint64_t always = 0;
    uint64_t sometimes = 0; // those that the rules tell
    bool leavesRegisters = false;

    // Lets the table start out empty: a number that no opcode takes keeps no features and no
    // tests.
    constexpr OpcodeFeatures() = default;
    constexpr OpcodeFeatures(IROpcode opcode, IRKind kind)
        : always(FeaturesOf(opcode, kind)), leavesRegisters(LeavesRegisters(opcode, kind))
    {
        for (const Rule& rule : kRules)
            sometimes |= uint64_t{rule.concerns(opcode, kind)} << static_cast<uint32_t>(rule.feature);
    }
};

constexpr auto kByOpcode = [] {
    std::array<OpcodeFeatures, kIROpcodeCount> table{};
// The number has to be the value of the enumerator, since Record finds the entry by casting the
// opcode.
#define IR_OPCODE(number, name, kind, ...) table[number] = {IROpcode::name, IRKind::kind};
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    return table;
}();

// Features without a rule keep a null pointer. Record never calls one, because the bits in
// sometimes come from the same rules that fill this table.
constexpr auto kAppliesByFeature = [] {
    std::array<decltype(Rule::applies), 64> table{};
    for (const Rule& rule : kRules)
        table[static_cast<uint32_t>(rule.feature)] = rule.applies;
    return table;
}();

} // namespace

void CIRFeatures::Record(const CIRInstruction& instruction)
{
    if (!enabled)
        return;
    const OpcodeFeatures& features = kByOpcode[static_cast<uint32_t>(instruction.opcode)];
    // Going first, the fixed bits also close tests: a Sample sets LongLatency here, and
    // IsAlignableLoad is then not asked for that feature.
    bits_ |= features.always;
    // Visits the open features from the lowest bit up. If unknown is binary 10010, the first round
    // tests feature 1 and clears its bit, the second tests feature 4, and the loop ends at zero. A
    // test that fails leaves its feature open for the next instruction.
    for (uint64_t unknown = features.sometimes & ~bits_; unknown != 0; unknown &= unknown - 1) {
        const auto feature = static_cast<uint32_t>(std::countr_zero(unknown));
        bits_ |= uint64_t{kAppliesByFeature[feature](instruction)} << feature;
    }
    // Runs even if every rule's bit is already set, as the instruction may add features of its
    // own.
    if (features.leavesRegisters)
        instruction.RecordFeatures(*this);
}

} // namespace OXA
