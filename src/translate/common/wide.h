// Operations on 64-bit values, for both paths. A register of the program has two: one in components x and y,
// one in z and w. Operands of 32 bits have theirs in x and y; a result of 32 bits goes to the components that
// the program writes, the first value to the first of them and the second to the others.
#pragma once

#include "translate/common/arithmetic.h"

#include <span>

namespace OXA {

constexpr uint8_t kFirstWide = SShaderWriteMask::XY;
constexpr uint8_t kSecondWide = kAllComponents & ~kFirstWide;

// What an operation computes from, by the components that 64-bit sources have there.
inline uint8_t WideComponentsRead(const CShaderInstruction& il, IROpcode opcode)
{
    const uint8_t written = il.GetDestinationRegister(0).writeMask;
    if (Is64Bit(TraitsOf(opcode).resultType))
        return (written & kFirstWide ? kFirstWide : 0) | (written & kSecondWide ? kSecondWide : 0);
    return written & (written - 1) ? kAllComponents : kFirstWide;
}

// Reads the results of 32 bits that stand in components x and y, for those that the program writes.
inline uint8_t NarrowResults(uint8_t written)
{
    uint8_t swizzle = 0;
    for (uint32_t c = 1; c < kChannelCount; ++c)
        if (written & ((1u << c) - 1))
            swizzle |= 1 << 2 * c;
    return swizzle;
}

// Instructions on 64-bit values know no predicate: a move of the components does.
template <class Operation>
void StoreWide(Operation& op, uint32_t result, uint8_t swizzle)
{
    const uint8_t written = op.il.GetDestinationRegister(0).WriteMask();
    if (result != op.ResultTemporary())
        op.ComputeInto({op.ResultTemporary(), written, IRDataType::U32}, IROpcode::Vec4Move)
            .Src({result, swizzle});
    op.Store();
}

// Results of 8 and 16 bits leave the rest of their registers as it was, but the program's integers fill
// theirs.
constexpr IROpcode FillingRegister(IRDataType type)
{
    switch (type) {
    case IRDataType::S16:
        return IROpcode::ScalarS16ToS32;
    case IRDataType::U16:
        return IROpcode::ScalarU16ToU32;
    case IRDataType::S8:
        return IROpcode::ScalarS8ToS32;
    case IRDataType::U8:
        return IROpcode::ScalarU8ToU32;
    default:
        return IROpcode::None;
    }
}

// The instruction that makes the result. Some write a flag beside it.
template <class Operation>
void ComputeWide(Operation& op, IROpcode opcode, std::span<const IRValue> sources, bool writesFlag = false)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    const bool isWide = Is64Bit(traits.resultType), compares = traits.resultType == IRDataType::Bits32;
    IRTarget result = op.UnpredicatedResult(IRDataType::None);
    if (compares && Operation::kIsVec4) // masks have their places, whatever is written
        result = op.NewValue();
    const uint32_t components = result.reg;
    if (isWide)
        result.reg = op.JoinedFor(components);
    {
        auto step = op.Op(opcode, {.writesRegister = compares});
        step.Dst(result).Precise(op.il.GetHeader().precise);
        for (const IRValue& source : sources)
            step.Src(source);
        if (compares)
            step.Condition(op.il.GetHeader().comparison);
        if (compares || writesFlag)
            step.ExtraDst(op.Flag(1));
    }
    if (isWide)
        op.Split(result.reg, components);
    if (const IROpcode filling = FillingRegister(traits.resultType); filling != IROpcode::None)
        op.Op(filling).Dst({components, result.writeMask}).Src(components);
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    // Steps of the scalar path write what the program does.
    const bool isInPlace = isWide || !Operation::kIsVec4;
    const uint8_t swizzle = isInPlace ? kIdentitySwizzle : NarrowResults(destination.writeMask);
    if (compares && destination.kind == ILRegister::Predicate)
        op.StorePredicate({components, swizzle});
    else
        StoreWide(op, components, swizzle);
}

// Whether more than the lowest 64 bits of a source matter.
constexpr bool SeesWholeNumbers(IROpcode opcode)
{
    switch (opcode) {
    case IROpcode::ScalarCompareS64:
    case IROpcode::ScalarMaximumS64:
    case IROpcode::ScalarMinimumS64:
    case IROpcode::ScalarS64ToF32:
    case IROpcode::ScalarS64ToF64:
        return true;
    default:
        return false;
    }
}

// Where a chip applies a sign itself, the opposite of the least number is greater than the largest one.
template <class Operation>
IRValue JoinSource(Operation& op, IROpcode opcode, uint32_t source)
{
    const IRValue joined = op.Join(op.Source(source));
    if (!SeesWholeNumbers(opcode) || (!joined.negate && !joined.absolute))
        return joined;
    const uint32_t opposite = op.JoinedFor(joined.reg);
    op.Op(IROpcode::ScalarMoveS64).Dst(opposite).Src(joined).Precise(true); // stays apart
    return opposite;
}

// One instruction. Sources that stand before the given one are conditions of 32 bits, whose signs make no
// difference, though the others have 64.
template <class Operation>
void ApplyWide(Operation& op, IROpcode opcode, uint32_t firstWide = 0)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    const uint8_t read = WideComponentsRead(op.il, opcode);
    const uint32_t sources = op.SourceCount();
    op.Fetch(sources, read | kFirstWide);
    IRValue values[] = {0, 0, 0};
    op.WithComponents(read | kFirstWide, [&] {
        for (uint32_t i = 0; i < sources; ++i)
            if (i < firstWide)
                values[i] = {op.Source(i).reg, op.Source(i).swizzle};
            else
                values[i] = Is64Bit(traits.sourceType) ? JoinSource(op, opcode, i) : op.SourceFor(opcode, i);
    });
    ComputeWide(op, opcode, {values, sources}, firstWide != 0);
}

template <class Operation>
void TranslateWide(Operation& op)
{
    ApplyWide(op, op.row.opcode);
}

// Source 0 is a condition of 32 bits.
template <class Operation>
void TranslateWideConditionalMove(Operation& op)
{
    ApplyWide(op, op.row.opcode, 1);
}

} // namespace OXA
