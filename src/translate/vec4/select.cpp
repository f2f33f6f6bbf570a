// Comparisons, and values that are chosen by one. Flag 0 has the program's predicate, so these take
// flag 1.
#include "il_instruction.h"
#include "ir/classes/alu/vec4_compare.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {

using enum IRDataType;

CIRStep CVec4Translator::CompareSources(IL il, IR ir, IROpcode opcode, const IRTarget& flag,
                                        bool writesRegister)
{
    const IRValue a = SourceFor(opcode, il, ir, 0);
    const IRValue b = SourceFor(opcode, il, ir, 1);
    CIRStep step = ir.Op(opcode, {.writesRegister = writesRegister});
    step.Set(&CIRVec4Compare::SetComparison, static_cast<Comparison>(il.GetHeader().comparison));
    step.Src(a).Src(b).ExtraDst(flag);
    return step;
}

// The result is a mask for each component, or the program's predicate register.
void CVec4Translator::TranslateCompare(IL il, IR ir, Operation operation)
{
    if (il.GetDestinationRegister(0).kind == ILRegister::Predicate) {
        TranslateSetPredicate(il, ir, operation);
        return;
    }
    FetchOperands(il, ir, 2);
    // Written for every component that is compared, so the write mask has to wait.
    const IRTarget mask(ResultTemporary(1), kAllComponents, S32);
    CompareSources(il, ir, operation.opcode, FlagRegister(1), true).Dst(mask);
    StoreFrom(il, ir, mask);
}

void CVec4Translator::TranslateSetPredicate(IL il, IR ir, Operation operation)
{
    const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
    const bool hasPredicate = il.GetHeader().hasPredicate;
    for (uint32_t i = 0; i < 2; ++i)
        FetchSourceOperand(il, ir, i, destination.writeMask);
    if (hasPredicate || destination.writeMask != kAllComponents)
        LoadInstructionPredicate(il, ir); // which is also the old value
    if (!hasPredicate) {
        CompareSources(il, ir, operation.opcode, {FlagRegister(), destination.WriteMask()});
    } else {
        // No instruction chooses between flags, but masks can be chosen.
        const uint32_t mask = ResultTemporary();
        const uint32_t compared = ResultTemporary(1);
        ir.Op(IROpcode::Vec4Move).Dst({mask, kAllComponents, S32}).Src(IRValue::Immediate(~0u));
        Select(ir, {mask, kAllComponents, S32}, mask, IRValue::Immediate(0u), 0);
        CompareSources(il, ir, operation.opcode, FlagRegister(1), true).Dst(compared);
        Compute(il, ir, IROpcode::Vec4Move, S32).Src(compared);
        Compare(ir, IROpcode::Vec4CompareS32, ILComparison::NotEqual, mask, IRValue::Immediate(0u));
    }
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateSign(IL il, IR ir)
{
    FetchOperands(il, ir, 1);
    const IRTarget sign = UnpredicatedResult(il, F32);
    const auto setWhere = [&](ILComparison comparison, float value) {
        Compare(ir, IROpcode::Vec4Compare, comparison, Source(il, 0), IRValue::Immediate(0.0f), 1);
        ir.Op(IROpcode::Vec4Move, {.predicated = true})
            .Dst(sign)
            .Src(IRValue::Immediate(value))
            .Predicate(FlagRegister(1));
    };
    ir.Op(IROpcode::Vec4Move).Dst(sign).Src(IRValue::Immediate(0.0f));
    setWhere(ILComparison::Greater, 1.0f);
    setWhere(ILComparison::Less, -1.0f);
    StoreFrom(il, ir, sign);
}

// The upper bound wins where the bounds cross.
void CVec4Translator::TranslateClamp(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, 3);
    const IRTarget clamped = UnpredicatedResult(il, operation.type);
    const auto bound = [&](ILComparison comparison, const IRValue& value, const IRValue& limit) {
        Compare(ir, operation.opcode, comparison, value, limit, 1);
        Select(ir, clamped, value, limit, 1);
    };
    const IRValue value = SourceFor(operation.opcode, il, ir, 0);
    const IRValue lower = SourceFor(operation.opcode, il, ir, 1);
    const IRValue upper = SourceFor(operation.opcode, il, ir, 2);
    bound(ILComparison::GreaterEqual, value, lower);
    bound(ILComparison::Less, clamped.reg, upper);
    StoreFrom(il, ir, clamped);
}

void CVec4Translator::TranslateConditionalMove(IL il, IR ir)
{
    const ILTest test = il.GetHeader().test;
    if (test != ILTest::Zero && test != ILTest::NonZero) {
        ir.Refuse();
        return;
    }
    FetchOperands(il, ir, 3);
    const IRTarget chosen = UnpredicatedResult(il, F32);
    const uint32_t taken = test == ILTest::NonZero ? 1 : 2;
    Compare(ir, IROpcode::Vec4CompareS32, ILComparison::NotEqual, Source(il, 0), IRValue::Immediate(0u), 1);
    Select(ir, chosen, Source(il, taken), Source(il, 3 - taken), 1);
    StoreFrom(il, ir, chosen);
}

void CVec4Translator::TranslateCompareSelect(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, 4);
    const IRTarget chosen = UnpredicatedResult(il, F32);
    CompareSources(il, ir, operation.opcode, FlagRegister(1));
    Select(ir, chosen, Source(il, 2), Source(il, 3), 1);
    StoreFrom(il, ir, chosen);
}

// Every component comes from a source of its own.
void CVec4Translator::TranslateComponentGather(IL il, IR ir)
{
    const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (destination.Writes(c))
            FetchSourceOperand(il, ir, c);
    FetchOperands(il, ir, 0);
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        IRTarget component(ResultTemporary(), destination, F32);
        component.writeMask = 1 << c;
        if (destination.Writes(c))
            ComputeInto(component, il, ir, IROpcode::Vec4Move).Src(Source(il, c));
    }
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateSwapConditional(IL il, IR ir)
{
    FetchPairOperands(il, ir, 3);
    Compare(ir, IROpcode::Vec4CompareS32, ILComparison::NotEqual, Source(il, 0), IRValue::Immediate(0u), 1);
    for (uint32_t i = 0; i < 2; ++i) {
        const uint32_t chosen = AddressRegister(i);
        Select(ir, {chosen, kAllComponents, F32}, Source(il, 2 - i), Source(il, 1 + i), 1);
        IRTarget result = PairTarget(il, i);
        result.type = F32;
        ComputeInto(result, il, ir, IROpcode::Vec4Move).Src(chosen);
    }
    StorePair(il, ir);
}

} // namespace OXA
