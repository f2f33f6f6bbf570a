// Structured control flow: conditional blocks and loops; for both paths. Every place that a jump can reach
// has a label. A jump names two: where the channels that take it go on, and before that the end of the
// innermost block, where execution goes when no channel is left in it.
#pragma once

#include "ir/classes/control/control_flow.h"
#include "translate/calls.h"
#include "translate/register_index.h"
#include "translate/stage_services.h"
#include "translate/translate_by_row.h"

#include <bit>

namespace OXA {

// What decides about a branch, for all components of an object.
struct BranchCondition
{
    IRValue flag;
    bool inverse = false;
};

inline IRValue Target(uint32_t label) { return IRValue::Immediate(label); }

// --- Conditional blocks

template <class Operation>
void OpenConditional(Operation& op, const BranchCondition& condition)
{
    CLabelStacks& labels = op.stage.labels;
    op.ir.Check(labels.PushBranchLabel());
    const uint32_t outer = labels.GetBranchLabel();
    op.ir.Check(labels.PushBranchLabel());
    op.Branch(IROpcode::If)
        .Src(Target(labels.GetBranchLabel()))
        .Src(Target(outer))
        .Predicate(condition.flag, condition.inverse);
}

template <class Operation>
void CloseConditional(Operation& op)
{
    CLabelStacks& labels = op.stage.labels;
    for (uint32_t i = 0; i < 2; ++i) {
        op.ir.Label(labels.GetBranchLabel());
        op.ir.Check(labels.PopBranchLabel());
    }
    // Where no block is around it, the next instruction stands for the end of one.
    const bool isOutermost = labels.IsBranchLabelStackEmpty();
    if (isOutermost)
        op.ir.Check(labels.PushBranchLabel());
    const uint32_t next = labels.GetBranchLabel();
    op.Branch(IROpcode::EndIf).Src(Target(next));
    if (isOutermost) {
        op.ir.Label(next);
        op.ir.Check(labels.PopBranchLabel());
    }
}

// --- Loops

template <class Operation>
void EmitLoopBegin(Operation& op, bool singlePass)
{
    op.ir.Check(op.stage.labels.AllocateLoopLabels()).Check(op.stage.labels.PushBranchLabel());
    if (CIRInstruction* loop = op.Branch(IROpcode::LoopStart).Get())
        loop->singlePass = singlePass;
    op.ir.Label(op.stage.labels.GetLoopHeadLabel());
}

template <class Operation>
void PlaceLoopEndLabels(Operation& op)
{
    op.ir.Label(op.stage.labels.GetBranchLabel());
    op.ir.Label(op.stage.labels.GetContinueLabel());
}

template <class Operation>
void LeaveLoop(Operation& op)
{
    op.ir.Label(op.stage.labels.GetBreakLabel());
    op.ir.Check(op.stage.labels.PopBranchLabel()).Check(op.stage.labels.ReleaseLoopLabels());
}

template <class Operation>
void EmitLoopEnd(Operation& op)
{
    PlaceLoopEndLabels(op);
    op.Branch(IROpcode::LoopEnd).Src(Target(op.stage.labels.GetLoopHeadLabel()));
    LeaveLoop(op);
}

// Without channels execution goes on where others may wait for the next round.
template <class Operation>
CIRStep JumpOut(Operation& op, IROpcode opcode, uint32_t label)
{
    const CLabelStacks& labels = op.stage.labels;
    return op.Branch(opcode)
        .Src(Target(op.translator.constructs.IsInnermostLoop() ? labels.GetContinueLabel()
                                                               : labels.GetBranchLabel()))
        .Src(Target(label));
}

template <class Operation>
void EmitBreak(Operation& op)
{
    JumpOut(op, IROpcode::LoopBreak, op.stage.labels.GetBreakLabel());
}

template <class Operation>
void EmitContinue(Operation& op)
{
    JumpOut(op, IROpcode::LoopContinue, op.stage.labels.GetContinueLabel());
}

// Whether source 0 passes the test.
template <class Operation>
BranchCondition LoadCondition(Operation& op, ILTest test)
{
    if (test != ILTest::Zero && test != ILTest::NonZero)
        op.Refuse();
    const uint8_t swizzle = op.il.GetSourceRegister(0).Swizzle();
    if (op.il.GetSourceRegister(0).kind == ILRegister::Predicate) {
        op.LoadSourcePredicate(0);
        return {op.Tested(swizzle), test == ILTest::Zero};
    }
    op.FetchSource(0);
    // No modifier makes a zero of another number.
    op.Test(IROpcode::Vec4CompareS32, test == ILTest::Zero ? ILComparison::Equal : ILComparison::NotEqual,
            {op.Source(0).reg, swizzle}, IRValue::Immediate(0u));
    return {op.Tested(swizzle)};
}

// --- Operations of the program

template <class Operation>
void TranslateConditionalBranch(Operation& op)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    if (header.opcode == ILOpcode::If)
        return OpenConditional(op, LoadCondition(op, header.test));
    if (!op.translator.constructs.IsInLoop())
        return op.Refuse();
    const BranchCondition condition = LoadCondition(op, header.test);
    const bool isBreak = header.opcode == ILOpcode::BreakConditional;
    JumpOut(op, isBreak ? IROpcode::LoopBreakConditional : IROpcode::LoopContinueConditional,
            isBreak ? op.stage.labels.GetBreakLabel() : op.stage.labels.GetContinueLabel())
        .Predicate(condition.flag, condition.inverse);
}

template <class Operation>
void TranslateCompareBranch(Operation& op)
{
    op.FetchSource(0);
    op.FetchSource(1);
    const IRValue a = op.SourceFor(op.row.opcode, 0);
    const IRValue b = op.SourceFor(op.row.opcode, 1);
    op.Test(op.row.opcode, op.il.GetHeader().comparison, a, b);
    const IRValue flag = op.Tested(op.il.GetSourceRegister(0).Swizzle());
    if (op.il.GetHeader().opcode != ILOpcode::BreakCompareFloat)
        return OpenConditional(op, {flag});
    if (!op.translator.constructs.IsInLoop())
        return op.Refuse();
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(flag);
}

template <class Operation>
void TranslateElse(Operation& op)
{
    CLabelStacks& labels = op.stage.labels;
    const uint32_t otherwise = labels.GetBranchLabel();
    op.ir.Check(labels.PopBranchLabel()).Check(labels.PushBranchLabel());
    op.Branch(IROpcode::Else).Src(Target(labels.GetBranchLabel()));
    op.ir.Label(otherwise);
}
template <class Operation>
void TranslateEndIf(Operation& op)
{
    CloseConditional(op);
}
template <class Operation>
void TranslateLoop(Operation& op)
{
    EmitLoopBegin(op, op.il.GetIsSinglePassLoop());
}
template <class Operation>
void TranslateEndLoop(Operation& op)
{
    EmitLoopEnd(op);
}
template <class Operation>
void TranslateContinue(Operation& op)
{
    op.translator.constructs.IsInLoop() ? EmitContinue(op) : op.Refuse();
}
template <class Operation>
void TranslateBreak(Operation& op)
{
    op.translator.constructs.IsInLoop() ? EmitBreak(op) : op.Refuse();
}

// The loop ends for the channels whose condition passes the test.
template <class Operation>
void TranslateConditionalLoopEnd(Operation& op)
{
    const ILTest test = op.il.GetHeader().test;
    const ILTest opposite = test == ILTest::Zero      ? ILTest::NonZero
                            : test == ILTest::NonZero ? ILTest::Zero
                                                      : ILTest::None;
    const BranchCondition condition = LoadCondition(op, opposite);
    PlaceLoopEndLabels(op);
    op.Branch(IROpcode::LoopEndConditional)
        .Src(Target(op.stage.labels.GetLoopHeadLabel()))
        .Predicate(condition.flag, condition.inverse);
    LeaveLoop(op);
}

template <class Operation>
void TranslateWhileLoopBegin(Operation& op)
{
    EmitLoopBegin(op, op.il.GetIsSinglePassLoop());
    const BranchCondition condition = LoadCondition(op, op.il.GetHeader().test);
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel())
        .Predicate(condition.flag, !condition.inverse);
}

// Destination 0 counts from source 0 in steps of source 2 as long as it is below source 1: each is one
// number. Components of the counter count each for itself, and the first one decides. It takes a step at the
// head of each round, where a continue arrives as well, so it starts one step early.
template <class Operation>
void TranslateCountedLoopBegin(Operation& op)
{
    const uint8_t mask = op.il.GetDestinationRegister(0).writeMask;
    const uint32_t count = op.ResultTemporary();
    if (op.il.GetHeader().hasPredicate)
        op.Refuse();
    const IRValue counter = IRValue(count).Channel(mask ? std::countr_zero(mask) : 0);
    const auto fetch = [&](uint32_t source) {
        op.FetchSource(source, SShaderWriteMask::X);
        return op.Source(source).Channel(0);
    };
    const auto step = [&](const IRValue& from, const IRValue& by) {
        op.Op(IROpcode::Vec4AddS32).Dst({count, mask}).Src(from).Src(by);
        op.Store();
    };
    const IRValue start = fetch(0), stepBack = -fetch(2);
    op.PrepareDestination();
    op.KeepResult();
    step(start, stepBack);

    EmitLoopBegin(op, op.il.GetIsSinglePassLoop());
    op.LoadDestination();
    const IRValue limit = fetch(1);
    step(count, fetch(2));
    op.Test(IROpcode::Vec4CompareS32, ILComparison::Less, counter, limit);
    const IRValue flag = op.Tested(counter.swizzle);
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(flag, true);
}

// --- Functions

template <class Operation>
void TranslateCall(Operation& op)
{
    EmitCall(op.context, op.stage, op.il, op.ir);
}
template <class Operation>
void TranslateFunctionEntry(Operation& op)
{
    EmitFunctionEntry(op.stage, op.il, op.ir);
}
template <class Operation>
void TranslateReturn(Operation& op)
{
    EmitReturn(op.context, op.stage, op.il, op.ir);
}

template <class Operation>
void TranslateInterfaceCall(Operation& op)
{
    const uint32_t variant = op.translator.setup.callVariant;
    op.FetchSource(0, static_cast<uint8_t>(1u << variant));
    // Channels that took another way may have chosen another interface.
    const bool mayDiffer = op.il.GetSourceRegister(0).kind != ILRegister::ConstantBuffer ||
                           RegisterIndex::OfSource(op.il, 0).addressing;
    EmitInterfaceCall(op.stage, op.il, op.ir, op.ComponentForAll(0, variant, mayDiffer), Operation::kIsVec4);
}
template <class Operation>
void TranslateLabeledMarker(Operation& op)
{
    EmitInterfaceBody(op.il, op.ir);
}
template <class Operation>
void TranslateInterfaceReturn(Operation& op)
{
    EmitInterfaceReturn(op.ir);
}

} // namespace OXA
