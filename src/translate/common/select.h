// Values that are chosen by a comparison; for both paths. Flag 0 has the program's predicate, so these take
// flag 1.
#pragma once

#include "translate/common/arithmetic.h"

namespace OXA {

// Emits results that are picked per component by a comparison, a minimum or a plain choice of
// source. The translators fetch their sources, compute into a result that carries no predicate of
// the program, and store it at the end, where the program's own predicate can take effect. Where a
// flag decides, the comparison that sets flag 1 and the select or predicated move that reads it
// stand in the same ForEach step, so nothing else may write flag 1 between them. The clamp and the
// component gather need no flag.
template <class Operation>
void TranslateSign(Operation& op)
{
    op.Fetch(1);
    const IRTarget sign = op.UnpredicatedResult(IRDataType::F32);
    // Overwrites the result just where the comparison holds. The move of 0 has to come first,
    // because an input for which neither comparison holds, such as 0, keeps it.
    const auto setWhere = [&](ILComparison comparison, float value) {
        op.Compare(IROpcode::Vec4Compare, comparison, op.Source(0), IRValue::Immediate(0.0f), 1);
        op.Op(IROpcode::Vec4Move, {.predicated = true})
            .Dst(sign)
            .Src(IRValue::Immediate(value))
            .Predicate(op.Flag(1));
    };
    op.ForEach([&] {
        op.Op(IROpcode::Vec4Move).Dst(sign).Src(IRValue::Immediate(0.0f));
        setWhere(ILComparison::Greater, 1.0f);
        setWhere(ILComparison::Less, -1.0f);
    });
    op.StoreFrom(sign);
}

// The upper bound wins where the bounds cross.
template <class Operation>
void TranslateClamp(Operation& op)
{
    // The row's opcode joins the value with the lower bound, and this one then applies the upper
    // bound. With bounds 8 and 3, an intermediate of 8 ends as 3.
    const IROpcode upper = op.row.type == IRDataType::F32   ? IROpcode::Vec4Minimum
                           : op.row.type == IRDataType::S32 ? IROpcode::Vec4MinimumS32
                                                            : IROpcode::Vec4MinimumU32;
    op.FetchFor(op.row.opcode, 3);
    const IRValue value = op.SourceFor(op.row.opcode, 0), lowest = op.SourceFor(op.row.opcode, 1);
    const IRValue highest = op.SourceFor(upper, 2);
    const uint32_t bounded = op.Scratch(0);
    op.Intermediate(op.row.opcode, bounded).Src(value).Src(lowest);
    const IRTarget clamped = op.UnpredicatedResult(op.row.type);
    op.Op(upper).Dst(clamped).Src(bounded).Src(highest).Precise(op.il.GetHeader().precise);
    op.StoreFrom(clamped);
}

template <class Operation>
void TranslateConditionalMove(Operation& op)
{
    const ILTest test = op.il.GetHeader().test;
    if (test != ILTest::Zero && test != ILTest::NonZero) {
        op.Refuse();
        return;
    }
    op.FetchFor(IROpcode::Vec4Select, 3);
    const IRTarget chosen = op.UnpredicatedResult(IRDataType::F32);
    // For NonZero, source 1 is taken where the condition has a bit set and source 2 elsewhere. For
    // Zero the two change places: taken is 2 and 3 - taken is 1.
    const uint32_t taken = test == ILTest::NonZero ? 1 : 2;
    op.ForEach([&] {
        // Compares as integers, so a condition with the bits of -0.0 counts as set.
        op.Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, op.Source(0), IRValue::Immediate(0u), 1);
        op.Select(chosen, op.Source(taken), op.Source(3 - taken), 1);
    });
    op.StoreFrom(chosen);
}

template <class Operation>
void TranslateCompareSelect(Operation& op)
{
    op.FetchFor(IROpcode::Vec4Select, 4);
    const IRTarget chosen = op.UnpredicatedResult(IRDataType::F32);
    const IRValue a = op.SourceFor(op.row.opcode, 0);
    const IRValue b = op.SourceFor(op.row.opcode, 1);
    op.ForEach([&] {
        op.Compare(op.row.opcode, op.il.GetHeader().comparison, a, b, 1);
        op.Select(chosen, op.Source(2), op.Source(3), 1);
    });
    op.StoreFrom(chosen);
}

// Every component comes from a source of its own. Pixel and compute programs take the first one that the
// source names. Others may take either path, by the state of the client, and the vec4 path can only choose
// the same component. Front ends name one for all.
template <class Operation>
void TranslateComponentGather(Operation& op)
{
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    const bool takesFirst = op.setup.stage == SHADER_TYPE::Pixel || op.setup.stage == SHADER_TYPE::Compute;
    const auto componentFor = [takesFirst](uint32_t c) { return takesFirst ? 0 : c; };
    // A write mask of x and z fetches sources 0 and 2 alone.
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (destination.Writes(c))
            op.FetchSource(c, Operation::kIsVec4 ? kAllComponents : 1 << componentFor(c));
    op.Fetch(0);
    for (uint32_t c = 0; c < kChannelCount; ++c) {
        IRTarget component(op.ResultTemporary(), destination, IRDataType::F32);
        component.writeMask = 1 << c;
        if (destination.Writes(c))
            op.ComputeInto(component, IROpcode::Vec4Move)
                .Src(Operation::kIsVec4 ? op.Source(c) : op.Source(c).Channel(componentFor(c)));
    }
    op.Store();
}

template <class Operation>
void TranslateSwapConditional(Operation& op)
{
    op.FetchPair(3);
    op.ForEach([&] {
        op.Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, op.Source(0), IRValue::Immediate(0u), 1);
        // Result 0 takes source 2 where the condition is set, else source 1. Result 1 takes them
        // the other way round.
        for (uint32_t i = 0; i < 2; ++i) {
            const uint32_t chosen = op.Scratch(i);
            op.Select({chosen, kAllComponents, IRDataType::F32}, op.Source(2 - i), op.Source(1 + i), 1);
            IRTarget result = op.PairTarget(i);
            result.type = IRDataType::F32;
            op.ComputeInto(result, IROpcode::Vec4Move).Src(chosen);
        }
    });
    op.StorePair();
}

} // namespace OXA
