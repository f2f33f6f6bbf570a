// Structured control flow: conditional blocks and loops. Every place that a jump can reach has a label.
// A jump names two: where the channels that take it go on, and before that the end of the innermost
// block, where execution goes when no channel is left in it.
#include "il_instruction.h"
#include "ir/classes/control/control_flow.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

#include <bit>

namespace OXA {
namespace {

IRValue Target(uint32_t label) { return IRValue::Immediate(label); }

} // namespace

CIRStep CVec4Translator::Branch(IR ir, IROpcode opcode)
{
    CIRStep step = ir.Op(opcode);
    step.Set(&CIRControlFlow::isVec4, true);
    return step;
}

// --- Conditional blocks

void CVec4Translator::OpenConditional(IR ir, uint8_t swizzle, bool inverse)
{
    CLabelStacks& labels = stage.labels;
    ir.Check(labels.PushBranchLabel());
    const uint32_t outer = labels.GetBranchLabel();
    ir.Check(labels.PushBranchLabel());
    Branch(ir, IROpcode::If)
        .Src(Target(labels.GetBranchLabel()))
        .Src(Target(outer))
        .Predicate({FlagRegister(), swizzle}, inverse);
}

void CVec4Translator::EmitElse(IR ir)
{
    CLabelStacks& labels = stage.labels;
    const uint32_t otherwise = labels.GetBranchLabel();
    ir.Check(labels.PopBranchLabel()).Check(labels.PushBranchLabel());
    Branch(ir, IROpcode::Else).Src(Target(labels.GetBranchLabel()));
    ir.Label(otherwise);
}

void CVec4Translator::CloseConditional(IR ir)
{
    CLabelStacks& labels = stage.labels;
    for (uint32_t i = 0; i < 2; ++i) {
        ir.Label(labels.GetBranchLabel());
        ir.Check(labels.PopBranchLabel());
    }
    // Where no block is around it, the next instruction stands for the end of one.
    const bool isOutermost = labels.IsBranchLabelStackEmpty();
    if (isOutermost)
        ir.Check(labels.PushBranchLabel());
    const uint32_t next = labels.GetBranchLabel();
    Branch(ir, IROpcode::EndIf).Src(Target(next));
    if (isOutermost) {
        ir.Label(next);
        ir.Check(labels.PopBranchLabel());
    }
}

void CVec4Translator::EmitCompareImmediate(IR ir, IROpcode compare, ILComparison comparison,
                                           const IRValue& value, uint32_t immediate)
{
    Compare(ir, compare, comparison, value, IRValue::Immediate(immediate));
    OpenConditional(ir, value.swizzle, false);
}

// --- Loops

void CVec4Translator::EmitLoopBegin(IR ir, bool singlePass)
{
    ir.Check(stage.labels.AllocateLoopLabels()).Check(stage.labels.PushBranchLabel());
    if (CIRInstruction* loop = Branch(ir, IROpcode::LoopStart).Get())
        loop->singlePass = singlePass;
    ir.Label(stage.labels.GetLoopHeadLabel());
}

void CVec4Translator::EmitLoopEnd(IR ir)
{
    PlaceLoopEndLabels(ir);
    Branch(ir, IROpcode::LoopEnd).Src(Target(stage.labels.GetLoopHeadLabel()));
    LeaveLoop(ir);
}

void CVec4Translator::PlaceLoopEndLabels(IR ir)
{
    ir.Label(stage.labels.GetBranchLabel());
    ir.Label(stage.labels.GetContinueLabel());
}

void CVec4Translator::LeaveLoop(IR ir)
{
    ir.Label(stage.labels.GetBreakLabel());
    ir.Check(stage.labels.PopBranchLabel()).Check(stage.labels.ReleaseLoopLabels());
}

CIRStep CVec4Translator::JumpOut(IR ir, IROpcode opcode, uint32_t label)
{
    return Branch(ir, opcode)
        .Src(Target(IsInnermostLoop() ? label : stage.labels.GetBranchLabel()))
        .Src(Target(label));
}

void CVec4Translator::EmitBreak(IR ir) { JumpOut(ir, IROpcode::LoopBreak, stage.labels.GetBreakLabel()); }

void CVec4Translator::EmitContinue(IR ir)
{
    JumpOut(ir, IROpcode::LoopContinue, stage.labels.GetContinueLabel());
}

void CVec4Translator::EmitJump(IR ir, uint32_t label, bool useBreakLabel)
{
    Branch(ir, IROpcode::LoopBreak)
        .Src(Target(stage.labels.GetBranchLabel()))
        .Src(Target(useBreakLabel ? stage.labels.GetBreakLabel() : label));
}

void CVec4Translator::PlaceLabel(IR ir, uint32_t label, bool plain)
{
    ir.Label(label);
    if (!plain && setup.hardware.Has(Workaround::NopAtGeometryLabel))
        ir.Op(IROpcode::NoOperation);
}

// --- Operations of the program

// Whether source 0 passes the test goes into flag 0, or its opposite: then the answer is true.
bool CVec4Translator::LoadCondition(IL il, IR ir, ILTest test)
{
    if (test == ILTest::None)
        ir.Refuse();
    if (il.GetSourceRegister(0).kind == ILRegister::Predicate) {
        LoadSourcePredicate(il, ir, 0);
        return test == ILTest::Zero;
    }
    FetchSourceOperand(il, ir, 0);
    // No modifier makes a zero of another number.
    Compare(ir, IROpcode::Vec4CompareS32, test == ILTest::Zero ? ILComparison::Equal : ILComparison::NotEqual,
            {SourceTemporary(0), il.GetSourceRegister(0).Swizzle()}, IRValue::Immediate(0u));
    return false;
}

void CVec4Translator::TranslateConditionalBranch(IL il, IR ir)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    const uint8_t swizzle = il.GetSourceRegister(0).Swizzle();
    if (header.opcode == ILOpcode::If)
        return OpenConditional(ir, swizzle, LoadCondition(il, ir, header.test));
    if (!IsInLoop())
        return ir.Refuse();
    const bool inverse = LoadCondition(il, ir, header.test);
    const bool isBreak = header.opcode == ILOpcode::BreakConditional;
    JumpOut(ir, isBreak ? IROpcode::LoopBreakConditional : IROpcode::LoopContinueConditional,
            isBreak ? stage.labels.GetBreakLabel() : stage.labels.GetContinueLabel())
        .Predicate({FlagRegister(), swizzle}, inverse);
}

void CVec4Translator::TranslateCompareBranch(IL il, IR ir, Operation operation)
{
    FetchSourceOperand(il, ir, 0);
    FetchSourceOperand(il, ir, 1);
    const IRValue a = SourceFor(operation.opcode, il, ir, 0);
    const IRValue b = SourceFor(operation.opcode, il, ir, 1);
    Compare(ir, operation.opcode, il.GetHeader().comparison, a, b);
    if (il.GetHeader().opcode != ILOpcode::BreakCompareFloat)
        return OpenConditional(ir, il.GetSourceRegister(0).Swizzle(), false);
    if (!IsInLoop())
        return ir.Refuse();
    JumpOut(ir, IROpcode::LoopBreakConditional, stage.labels.GetBreakLabel()).Predicate(FlagRegister());
}

void CVec4Translator::TranslateElse(IL, IR ir)
{
    constructs_.Top() == Vec4Construct::If ? EmitElse(ir) : ir.Refuse();
}
void CVec4Translator::TranslateEndIf(IL, IR ir) { CloseConditional(ir); }
void CVec4Translator::TranslateLoop(IL il, IR ir) { EmitLoopBegin(ir, il.GetIsSinglePassLoop()); }
void CVec4Translator::TranslateEndLoop(IL, IR ir) { EmitLoopEnd(ir); }
void CVec4Translator::TranslateContinue(IL, IR ir) { IsInLoop() ? EmitContinue(ir) : ir.Refuse(); }
void CVec4Translator::TranslateBreak(IL, IR ir) { IsInLoop() ? EmitBreak(ir) : ir.Refuse(); }

// The loop ends for the channels whose condition passes the test.
void CVec4Translator::TranslateConditionalLoopEnd(IL il, IR ir)
{
    const ILTest test = il.GetHeader().test;
    const ILTest opposite = test == ILTest::None   ? ILTest::None
                            : test == ILTest::Zero ? ILTest::NonZero
                                                   : ILTest::Zero;
    const bool inverse = LoadCondition(il, ir, opposite);
    PlaceLoopEndLabels(ir);
    Branch(ir, IROpcode::LoopEndConditional)
        .Src(Target(stage.labels.GetLoopHeadLabel()))
        .Predicate({FlagRegister(), il.GetSourceRegister(0).Swizzle()}, inverse);
    LeaveLoop(ir);
}

void CVec4Translator::TranslateWhileLoopBegin(IL il, IR ir)
{
    EmitLoopBegin(ir, il.GetIsSinglePassLoop());
    const bool inverse = LoadCondition(il, ir, il.GetHeader().test);
    JumpOut(ir, IROpcode::LoopBreakConditional, stage.labels.GetBreakLabel())
        .Predicate({FlagRegister(), il.GetSourceRegister(0).Swizzle()}, !inverse);
}

// Destination 0 counts from source 0 in steps of source 2 as long as it is below source 1. It takes a
// step at the head of each round, where a continue arrives as well, so it starts one step early.
void CVec4Translator::TranslateCountedLoopBegin(IL il, IR ir)
{
    const uint8_t mask = il.GetDestinationRegister(0).writeMask;
    const uint32_t count = ResultTemporary();
    const IRValue counter(count, mask ? ReplicateSwizzle(std::bit_width(mask) - 1u) : kIdentitySwizzle);
    const auto step = [&](const IRValue& from, const IRValue& by) {
        ir.Op(IROpcode::Vec4AddS32).Dst({count, mask}).Src(from).Src(by);
        StoreDestinationOperand(il, ir, 0);
    };
    FetchSourceOperand(il, ir, 0, mask);
    FetchSourceOperand(il, ir, 2, mask);
    PrepareDestinationOperand(il, ir, 0);
    step(Source(il, 0), -Source(il, 2));

    EmitLoopBegin(ir, il.GetIsSinglePassLoop());
    PrepareDestinationOperand(il, ir, 0);
    FetchSourceOperand(il, ir, 1, mask);
    FetchSourceOperand(il, ir, 2, mask);
    step(counter, Source(il, 2));
    const IRValue limit = SourceFor(IROpcode::Vec4CompareS32, il, ir, 1);
    Compare(ir, IROpcode::Vec4CompareS32, ILComparison::Less, counter, limit);
    JumpOut(ir, IROpcode::LoopBreakConditional, stage.labels.GetBreakLabel())
        .Predicate({FlagRegister(), counter.swizzle}, true);
}

} // namespace OXA
