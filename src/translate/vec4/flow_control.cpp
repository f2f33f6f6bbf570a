// Structured control flow: conditional blocks and loops. Every place that a jump can reach has a label.
// A jump names two: where the channels that take it go on, and before that the end of the innermost
// block, where execution goes when no channel is left in it.
#include "ir/classes/control/control_flow.h"
#include "ir/program/vec4_contexts.h"
#include "translate/calls.h"
#include "translate/vec4/handlers.h"
#include "translate/vec4/translator.h"

#include <bit>

namespace OXA {
namespace {

IRValue Target(uint32_t label) { return IRValue::Immediate(label); }

CIRStep Branch(Vec4Operation& op, IROpcode opcode)
{
    CIRStep step = op.Op(opcode);
    // The jumps of this file are all made here, so that each one carries the vec4 mark.
    step.Set(&CIRControlFlow::isVec4, true);
    return step;
}

// --- Conditional blocks

void OpenConditional(Vec4Operation& op, uint8_t swizzle, bool inverse)
{
    // A block holds two labels on the stack: its end, and above it the place for channels that
    // fail the condition. With 7 and 8, the If names 8 and then 7. An Else replaces 8 by 9, and
    // the end of the block places 9 and 7.
    CLabelStacks& labels = op.stage.labels;
    op.ir.Check(labels.PushBranchLabel());
    const uint32_t outer = labels.GetBranchLabel();
    op.ir.Check(labels.PushBranchLabel());
    Branch(op, IROpcode::If)
        .Src(Target(labels.GetBranchLabel()))
        .Src(Target(outer))
        .Predicate({op.Flag(), swizzle}, inverse);
}

void EmitElse(Vec4Operation& op)
{
    CLabelStacks& labels = op.stage.labels;
    // The label that the If named has to be read before it is popped. The new one takes its place,
    // so the stack keeps the two labels that CloseConditional removes.
    const uint32_t otherwise = labels.GetBranchLabel();
    op.ir.Check(labels.PopBranchLabel()).Check(labels.PushBranchLabel());
    Branch(op, IROpcode::Else).Src(Target(labels.GetBranchLabel()));
    // Placed behind the Else instruction, so that channels which failed the condition start with
    // the other branch.
    op.ir.Label(otherwise);
}

void CloseConditional(Vec4Operation& op)
{
    CLabelStacks& labels = op.stage.labels;
    // Places and removes both labels of the block. Without an Else, the failing channels arrive
    // here too.
    for (uint32_t i = 0; i < 2; ++i) {
        op.ir.Label(labels.GetBranchLabel());
        op.ir.Check(labels.PopBranchLabel());
    }
    // Where no block is around it, the next instruction stands for the end of one.
    const bool isOutermost = labels.IsBranchLabelStackEmpty();
    if (isOutermost)
        op.ir.Check(labels.PushBranchLabel());
    // With its own labels gone, the top of the stack is the end of the block or loop around this
    // one. The outermost block gets a label just for this jump, placed directly behind the EndIf.
    const uint32_t next = labels.GetBranchLabel();
    Branch(op, IROpcode::EndIf).Src(Target(next));
    if (isOutermost) {
        op.ir.Label(next);
        op.ir.Check(labels.PopBranchLabel());
    }
}

// --- Loops

void EmitLoopBegin(Vec4Operation& op, bool singlePass)
{
    // Besides its own labels a loop gets a branch label, which stands for the end of its body.
    // Blocks inside the loop therefore find a surrounding end on the stack.
    op.ir.Check(op.stage.labels.AllocateLoopLabels()).Check(op.stage.labels.PushBranchLabel());
    if (CIRInstruction* loop = Branch(op, IROpcode::LoopStart).Get())
        loop->singlePass = singlePass;
    // The head lies behind the LoopStart, so that further rounds don't execute that instruction
    // again.
    op.ir.Label(op.stage.labels.GetLoopHeadLabel());
}

void PlaceLoopEndLabels(Vec4Operation& op)
{
    // Both labels lie in front of the instruction that closes the loop: a channel that continues
    // still has to reach the jump back to the head.
    op.ir.Label(op.stage.labels.GetBranchLabel());
    op.ir.Label(op.stage.labels.GetContinueLabel());
}

void LeaveLoop(Vec4Operation& op)
{
    // A break goes on behind the closing instruction. The label has to be placed before the loop's
    // labels are released.
    op.ir.Label(op.stage.labels.GetBreakLabel());
    op.ir.Check(op.stage.labels.PopBranchLabel()).Check(op.stage.labels.ReleaseLoopLabels());
}

void EmitLoopEnd(Vec4Operation& op)
{
    PlaceLoopEndLabels(op);
    Branch(op, IROpcode::LoopEnd).Src(Target(op.stage.labels.GetLoopHeadLabel()));
    LeaveLoop(op);
}

CIRStep JumpOut(Vec4Operation& op, IROpcode opcode, uint32_t label)
{
    // Directly in a loop both targets are the same. Inside a conditional block the first one is
    // the end of that block, because channels that did not enter it may still be waiting there.
    return Branch(op, opcode)
        .Src(Target(op.translator.constructs.IsInnermostLoop() ? label : op.stage.labels.GetBranchLabel()))
        .Src(Target(label));
}

void EmitBreak(Vec4Operation& op) { JumpOut(op, IROpcode::LoopBreak, op.stage.labels.GetBreakLabel()); }

void EmitContinue(Vec4Operation& op)
{
    JumpOut(op, IROpcode::LoopContinue, op.stage.labels.GetContinueLabel());
}

// Whether source 0 passes the test goes into flag 0, or its opposite: then the answer is true.
bool LoadCondition(Vec4Operation& op, ILTest test)
{
    if (test != ILTest::Zero && test != ILTest::NonZero)
        op.Refuse();
    // A predicate is a flag already and is loaded as it is. A test for zero then needs the
    // opposite, which the caller gets by inverting the jump's predicate. Other values are compared
    // to suit the test, and the answer is false.
    if (op.il.GetSourceRegister(0).kind == ILRegister::Predicate) {
        op.LoadSourcePredicate(0);
        return test == ILTest::Zero;
    }
    op.FetchSource(0);
    // No modifier makes a zero of another number.
    op.Compare(IROpcode::Vec4CompareS32, test == ILTest::Zero ? ILComparison::Equal : ILComparison::NotEqual,
               {op.SourceTemporary(0), op.il.GetSourceRegister(0).Swizzle()}, IRValue::Immediate(0u));
    return false;
}

} // namespace

// --- Operations of the program

void TranslateConditionalBranch(Vec4Operation& op)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const uint8_t swizzle = op.il.GetSourceRegister(0).Swizzle();
    if (header.opcode == ILOpcode::If)
        return OpenConditional(op, swizzle, LoadCondition(op, header.test));
    // Checked before anything is emitted, since outside a loop there are no labels to jump to.
    if (!op.translator.constructs.IsInLoop())
        return op.Refuse();
    const bool inverse = LoadCondition(op, header.test);
    const bool isBreak = header.opcode == ILOpcode::BreakConditional;
    JumpOut(op, isBreak ? IROpcode::LoopBreakConditional : IROpcode::LoopContinueConditional,
            isBreak ? op.stage.labels.GetBreakLabel() : op.stage.labels.GetContinueLabel())
        .Predicate({op.Flag(), swizzle}, inverse);
}

void TranslateCompareBranch(Vec4Operation& op)
{
    op.FetchSource(0);
    op.FetchSource(1);
    const IRValue a = op.SourceFor(op.row.opcode, 0);
    const IRValue b = op.SourceFor(op.row.opcode, 1);
    op.Compare(op.row.opcode, op.il.GetHeader().comparison, a, b);
    // BreakCompareFloat leaves a loop; the other opcodes handled here open a block, with the
    // component of the flag that source 0 selects.
    if (op.il.GetHeader().opcode != ILOpcode::BreakCompareFloat)
        return OpenConditional(op, op.il.GetSourceRegister(0).Swizzle(), false);
    if (!op.translator.constructs.IsInLoop())
        return op.Refuse();
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel()).Predicate(op.Flag());
}

void TranslateElse(Vec4Operation& op)
{
    // An else is accepted only when the innermost construct is an If. Elsewhere it would replace a
    // branch label that belongs to another construct, such as the end of a loop's body.
    op.translator.constructs.Innermost() == Construct::If ? EmitElse(op) : op.Refuse();
}
void TranslateEndIf(Vec4Operation& op) { CloseConditional(op); }
void TranslateLoop(Vec4Operation& op) { EmitLoopBegin(op, op.il.GetIsSinglePassLoop()); }
void TranslateEndLoop(Vec4Operation& op) { EmitLoopEnd(op); }
void TranslateContinue(Vec4Operation& op)
{
    op.translator.constructs.IsInLoop() ? EmitContinue(op) : op.Refuse();
}
void TranslateBreak(Vec4Operation& op) { op.translator.constructs.IsInLoop() ? EmitBreak(op) : op.Refuse(); }

// The loop ends for the channels whose condition passes the test.
void TranslateConditionalLoopEnd(Vec4Operation& op)
{
    const ILTest test = op.il.GetHeader().test;
    // The closing instruction jumps back where its predicate holds, so it needs the opposite test.
    // For NonZero, a value of 5 fails the comparison with zero and its channel leaves; a value of
    // 0 goes another round. An unknown test becomes None, which LoadCondition refuses.
    const ILTest opposite = test == ILTest::Zero      ? ILTest::NonZero
                            : test == ILTest::NonZero ? ILTest::Zero
                                                      : ILTest::None;
    const bool inverse = LoadCondition(op, opposite);
    PlaceLoopEndLabels(op);
    Branch(op, IROpcode::LoopEndConditional)
        .Src(Target(op.stage.labels.GetLoopHeadLabel()))
        .Predicate({op.Flag(), op.il.GetSourceRegister(0).Swizzle()}, inverse);
    LeaveLoop(op);
}

void TranslateWhileLoopBegin(Vec4Operation& op)
{
    EmitLoopBegin(op, op.il.GetIsSinglePassLoop());
    // The condition lies behind the head label and is evaluated in each round, the first included.
    // The jump leaves the loop where the test fails, hence the inverted answer: for NonZero, a
    // value of 0 breaks.
    const bool inverse = LoadCondition(op, op.il.GetHeader().test);
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel())
        .Predicate({op.Flag(), op.il.GetSourceRegister(0).Swizzle()}, !inverse);
}

// Destination 0 counts from source 0 in steps of source 2 as long as it is below source 1. It takes a
// step at the head of each round, where a continue arrives as well, so it starts one step early.
void TranslateCountedLoopBegin(Vec4Operation& op)
{
    const uint8_t mask = op.il.GetDestinationRegister(0).writeMask;
    const uint32_t count = op.ResultTemporary();
    // The jump needs one component to decide by, and this picks the highest one written. A mask of
    // 0b0010 has a bit width of 2 and gives component 1, which is y. An empty mask has no such
    // component and gets the identity.
    const IRValue counter(count, mask ? ReplicateSwizzle(std::bit_width(mask) - 1u) : kIdentitySwizzle);
    const auto step = [&](const IRValue& from, const IRValue& by) {
        op.Op(IROpcode::Vec4AddS32).Dst({count, mask}).Src(from).Src(by);
        // Stored at each step, so that the program's own register follows the count.
        op.Store();
    };
    op.FetchSource(0, mask);
    op.FetchSource(2, mask);
    op.PrepareDestination();
    // From 0 in steps of 2 with limit 5, the count starts at -2. The head makes it 0, 2 and 4 for
    // three rounds, then 6, which ends the loop.
    step(op.Source(0), -op.Source(2));

    EmitLoopBegin(op, op.il.GetIsSinglePassLoop());
    op.PrepareDestination();
    // Limit and step are fetched behind the head label, so each round reads them again and sees
    // what the body wrote to them.
    op.FetchSource(1, mask);
    op.FetchSource(2, mask);
    step(counter, op.Source(2));
    const IRValue limit = op.SourceFor(IROpcode::Vec4CompareS32, 1);
    op.Compare(IROpcode::Vec4CompareS32, ILComparison::Less, counter, limit);
    // The predicate is inverted: channels leave where the count is no longer below the limit. With
    // start and limit both 0, the body is not executed at all.
    JumpOut(op, IROpcode::LoopBreakConditional, op.stage.labels.GetBreakLabel())
        .Predicate({op.Flag(), counter.swizzle}, true);
}

// --- Functions

void TranslateCall(Vec4Operation& op) { EmitCall(op.context, op.stage, op.il, op.ir); }
void TranslateFunctionEntry(Vec4Operation& op) { EmitFunctionEntry(op.stage, op.il, op.ir); }
void TranslateReturn(Vec4Operation& op) { EmitReturn(op.context, op.stage, op.il, op.ir); }

void TranslateInterfaceCall(Vec4Operation& op)
{
    // One value selects for the whole instruction, so x is enough. It has to be fetched before the
    // shared emitter reads the temporary.
    op.FetchSource(0, SShaderWriteMask::X);
    EmitInterfaceCall(op.stage, op.il, op.ir, IRValue(op.SourceTemporary(0)).Channel(0), true);
}
void TranslateLabeledMarker(Vec4Operation& op) { EmitInterfaceBody(op.il, op.ir); }
void TranslateInterfaceReturn(Vec4Operation& op) { EmitInterfaceReturn(op.ir); }

} // namespace OXA
