/*
 * Lays out the operands of structured branches, gotos and subroutine calls, and turns each into
 * native code. Initialize picks the operands from a table by opcode; Emit later relies on that
 * layout, reading labels from the first sources and, for a call, the return register from source
 * 2. Plain branches find their native opcode in a second table, indexed by the distance from If.
 * Subroutine entries and calls go separate ways, and both end in a return point.
 */
#include "ir/classes/control/control_flow.h"

#include "ir/classes/control/subroutine.h"
#include "ir/emit/emit_helpers.h"
#include "ir/graph/flow_roles.h"
#include "ir/operand_layout.h"

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIRSpans kOneLabel = SIRSpans::Same(1, kNoRegister);
constexpr SIRSpans kTwoLabels = SIRSpans::Same(2, kNoRegister);

// clang-format off
constexpr SIROperandLayout kOperands[] = {
    {If,                      {}, kTwoLabels, PredicateSource::Always},
    {{Else, EndIf},           {}, kOneLabel},
    {LoopStart},
    {LoopEnd,                 {}, kOneLabel},
    {LoopContinue,            {}, kTwoLabels},
    {LoopContinueConditional, {}, kTwoLabels, PredicateSource::Always},
    {LoopBreak,               {}, kTwoLabels},
    {LoopBreakConditional,    {}, kTwoLabels, PredicateSource::Always},
    {LoopEndConditional,      {}, kOneLabel,  PredicateSource::Always},
    {GotoConditional,         {}, kTwoLabels, PredicateSource::Always},
    {Goto,                    {}, kTwoLabels},
    {GotoJoin,                {}, kOneLabel},
    {SubroutineEntry,         {}, kOneLabel},
    {SubroutineCall,          {}, {kNoRegister, kNoRegister, kReturnStack}},
};
// clang-format on
static_assert(IsOrdered(kOperands));

// From If on.
constexpr NativeOpcode kNativeBranches[] = {
    NativeOpcode::If,           NativeOpcode::Else,        NativeOpcode::EndIf,
    NativeOpcode::NoOperation,  NativeOpcode::LoopEnd,     NativeOpcode::LoopContinue,
    NativeOpcode::LoopContinue, NativeOpcode::LoopBreak,   NativeOpcode::LoopBreak,
    NativeOpcode::LoopEnd,      NativeOpcode::NoOperation, NativeOpcode::NoOperation,
    NativeOpcode::Goto,         NativeOpcode::Goto,        NativeOpcode::GotoJoin,
};
// The index into the table is the opcode minus If, so an opcode added in this range needs an entry
// at the same position. LoopStart, at index 3, has one just to keep the others in place.
static_assert(std::size(kNativeBranches) == static_cast<size_t>(GotoJoin) - static_cast<size_t>(If) + 1);

} // namespace

ErrorCode CIRControlFlow::Initialize(const SIRArguments&)
{
    if (IsGoto(opcode) && home.generation < Generation::FamC)
        return Refused();
    const ErrorCode status = LayOutOperands(kOperands, ReturnStackUnits(width), false);
    // The predicate takes one bit per channel: 16 channels fit one flag register, 32 need two.
    if (Ok(status) && ExtraSourceCount() != 0 && width == 32)
        ExtraSource(0).span = 2; // a flag register has 16 bits
    return status;
}

void CIRControlFlow::Emit(EmitContext& code)
{
    if (opcode == LoopStart)
        return;
    if (opcode == SubroutineEntry)
        EmitReturnPoint(code);
    else if (opcode == SubroutineCall)
        EmitCall(code);
    else
        EmitBranch(code);
}

void CIRControlFlow::EmitBranch(EmitContext& code) const
{
    const NativeOpcode native =
        kNativeBranches[static_cast<uint32_t>(opcode) - static_cast<uint32_t>(IROpcode::If)];
    NativeStep branch = isVec4 ? code.Vec4Op(native, NativeType::U32) : code.Op(native, NativeType::U32);
    branch.Jump(Source(0).Immediate());
    // With two labels the second is where channels that take the branch go on. With one label
    // there is no such target, and the field is cleared instead.
    if (SourceCount() == 2)
        branch.Update(Source(1).Immediate());
    else
        branch.Encoder().SetUpdateTargetField(0); // vec4 instructions start with other bits there
    if (ExtraSourceCount() != 0)
        branch.Predicated();

    // Gotos are finished here: they carry their channel quarter and direction, and none of the
    // settings below.
    if (IsGoto(opcode)) {
        branch.Quarter(channelGroup).Encoder().SetBranchControl(jumpsBack);
        return;
    }
    branch.NoMask(false);
    if (opcode == Else && uniformity == kUniform)
        branch.Encoder().SetMarker(true);
    // Testing the native opcode covers the plain and the conditional form at once, since both map
    // to the same one.
    const bool leavesBlocks = native == NativeOpcode::LoopBreak || native == NativeOpcode::LoopContinue;
    if (leavesBlocks && home.generation < Generation::FamC)
        branch.Src(code.Architecture(ArchitectureRegister::InstructionPointer).Rows(0, 1, 0))
            .Src(Immediate(0).As(ImmediateType::S32));
}

void CIRControlFlow::EmitCall(EmitContext& code) const
{
    // The function was given no place for its return address.
    if (!code.Require(Source(1).Immediate() != kOnReturnStack))
        return;
    // The return point has to follow the call directly, as execution comes back right behind it.
    EmitCallThroughRegister(code, code.Source(2).Plain(), Source(0).Immediate());
    EmitReturnPoint(code);
}

bool JumpsBack(const CIRInstruction& jump) { return As<CIRControlFlow>(jump).jumpsBack; }

} // namespace OXA
