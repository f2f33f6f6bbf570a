// Comparisons, and values that are chosen by one. Flag 0 has the program's predicate, so these take
// flag 1.
#include "ir/classes/alu/vec4_compare.h"
#include "translate/vec4/handlers.h"

namespace OXA {

namespace {

using enum IRDataType;

// Of sources 0 and 1, as the program says.
CIRStep CompareSources(Vec4Operation& op, IROpcode opcode, const IRTarget& flag, bool writesRegister = false)
{
    const IRValue a = op.SourceFor(opcode, 0);
    const IRValue b = op.SourceFor(opcode, 1);
    CIRStep step = op.Op(opcode, {.writesRegister = writesRegister});
    step.Set(&CIRVec4Compare::SetComparison, static_cast<Comparison>(op.il.GetHeader().comparison));
    step.Src(a).Src(b).ExtraDst(flag);
    return step;
}

void TranslateSetPredicate(Vec4Operation& op)
{
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    const bool hasPredicate = op.il.GetHeader().hasPredicate;
    for (uint32_t i = 0; i < 2; ++i)
        op.FetchSource(i, destination.writeMask);
    if (hasPredicate || destination.writeMask != kAllComponents)
        op.LoadPredicate(); // which is also the old value
    if (!hasPredicate) {
        CompareSources(op, op.row.opcode, {op.Flag(), destination.WriteMask()});
    } else {
        // No instruction chooses between flags, but masks can be chosen.
        const uint32_t mask = op.ResultTemporary();
        const uint32_t compared = op.ResultTemporary(1);
        op.Op(IROpcode::Vec4Move).Dst({mask, kAllComponents, S32}).Src(IRValue::Immediate(~0u));
        op.Select({mask, kAllComponents, S32}, mask, IRValue::Immediate(0u), 0);
        CompareSources(op, op.row.opcode, op.Flag(1), true).Dst(compared);
        op.Compute(IROpcode::Vec4Move, S32).Src(compared);
        op.Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, mask, IRValue::Immediate(0u));
    }
    op.Store();
}

} // namespace

// The result is a mask for each component, or the program's predicate register.
void TranslateCompare(Vec4Operation& op)
{
    if (op.il.GetDestinationRegister(0).kind == ILRegister::Predicate) {
        TranslateSetPredicate(op);
        return;
    }
    op.Fetch(2);
    // Written for every component that is compared, so the write mask has to wait.
    const IRTarget mask(op.ResultTemporary(1), kAllComponents, S32);
    CompareSources(op, op.row.opcode, op.Flag(1), true).Dst(mask);
    op.StoreFrom(mask);
}

void TranslateSign(Vec4Operation& op)
{
    op.Fetch(1);
    const IRTarget sign = op.UnpredicatedResult(F32);
    const auto setWhere = [&](ILComparison comparison, float value) {
        op.Compare(IROpcode::Vec4Compare, comparison, op.Source(0), IRValue::Immediate(0.0f), 1);
        op.Op(IROpcode::Vec4Move, {.predicated = true})
            .Dst(sign)
            .Src(IRValue::Immediate(value))
            .Predicate(op.Flag(1));
    };
    op.Op(IROpcode::Vec4Move).Dst(sign).Src(IRValue::Immediate(0.0f));
    setWhere(ILComparison::Greater, 1.0f);
    setWhere(ILComparison::Less, -1.0f);
    op.StoreFrom(sign);
}

// The upper bound wins where the bounds cross.
void TranslateClamp(Vec4Operation& op)
{
    op.Fetch(3);
    const IRTarget clamped = op.UnpredicatedResult(op.row.type);
    const auto bound = [&](ILComparison comparison, const IRValue& value, const IRValue& limit) {
        op.Compare(op.row.opcode, comparison, value, limit, 1);
        op.Select(clamped, value, limit, 1);
    };
    const IRValue value = op.SourceFor(op.row.opcode, 0);
    const IRValue lower = op.SourceFor(op.row.opcode, 1);
    const IRValue upper = op.SourceFor(op.row.opcode, 2);
    bound(ILComparison::GreaterEqual, value, lower);
    bound(ILComparison::Less, clamped.reg, upper);
    op.StoreFrom(clamped);
}

void TranslateConditionalMove(Vec4Operation& op)
{
    const ILTest test = op.il.GetHeader().test;
    if (test != ILTest::Zero && test != ILTest::NonZero) {
        op.Refuse();
        return;
    }
    op.Fetch(3);
    const IRTarget chosen = op.UnpredicatedResult(F32);
    const uint32_t taken = test == ILTest::NonZero ? 1 : 2;
    op.Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, op.Source(0), IRValue::Immediate(0u), 1);
    op.Select(chosen, op.Source(taken), op.Source(3 - taken), 1);
    op.StoreFrom(chosen);
}

void TranslateCompareSelect(Vec4Operation& op)
{
    op.Fetch(4);
    const IRTarget chosen = op.UnpredicatedResult(F32);
    CompareSources(op, op.row.opcode, op.Flag(1));
    op.Select(chosen, op.Source(2), op.Source(3), 1);
    op.StoreFrom(chosen);
}

// Every component comes from a source of its own.
void TranslateComponentGather(Vec4Operation& op)
{
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (destination.Writes(c))
            op.FetchSource(c);
    op.Fetch(0);
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        IRTarget component(op.ResultTemporary(), destination, F32);
        component.writeMask = 1 << c;
        if (destination.Writes(c))
            op.ComputeInto(component, IROpcode::Vec4Move).Src(op.Source(c));
    }
    op.Store();
}

void TranslateSwapConditional(Vec4Operation& op)
{
    op.FetchPair(3);
    op.Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, op.Source(0), IRValue::Immediate(0u), 1);
    for (uint32_t i = 0; i < 2; ++i) {
        const uint32_t chosen = op.Scratch(i);
        op.Select({chosen, kAllComponents, F32}, op.Source(2 - i), op.Source(1 + i), 1);
        IRTarget result = op.PairTarget(i);
        result.type = F32;
        op.ComputeInto(result, IROpcode::Vec4Move).Src(chosen);
    }
    op.StorePair();
}

} // namespace OXA
