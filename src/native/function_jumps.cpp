#include "native/function_jumps.h"

#include "native/emitter.h"
#include "native/instruction_map.h"

namespace OXA {

namespace {

// A branch relative to the instruction pointer, for whichever channels run.
CNativeEncoder& StartBranch(CNativeCodeEmitter& emitter, NativeOpcode opcode, uint32_t channels,
                            SourceRegion region)
{
    const uint32_t instructionPointer = emitter.ArchRegister(ArchitectureRegister::InstructionPointer);
    CNativeEncoder& branch = emitter.Encoder(AccessMode::Align1);
    branch.ResetToNop();
    branch.SetOpcode(opcode);
    branch.SetExecSize(channels);
    branch.SetMaskControl(MaskControl::AllChannels);
    branch.SetDestination(RegisterFile::Architecture, instructionPointer, 0, NativeType::S32);
    branch.SetDstHorzStride(region.horizontalStride);
    branch.SetSourceOperand(0, RegisterFile::Architecture, instructionPointer, 0, NativeType::S32);
    branch.SetSrcRegion(0, region);
    return branch;
}

// One that belongs to no instruction of the program.
ErrorCode Append(CNativeCodeEmitter& emitter, CNativeEncoder& encoder, const JumpLabels& labels = {})
{
    const ErrorCode status = emitter.AppendNativeInstruction(encoder.Instruction(), labels);
    return Ok(status) && emitter.sourceMap ? emitter.sourceMap->Record(1, CInstructionMapRecorder::kUnknown)
                                           : status;
}

ErrorCode InsertBeforeLast(CNativeCodeEmitter& emitter, const SNativeInstruction& branch,
                           uint32_t label = kNoLabel)
{
    CNativeCode* const code = emitter.Code();
    const ErrorCode status = code->InsertBranchBeforeLast(branch, label);
    if (!Ok(status) || !emitter.sourceMap)
        return status;
    const uint32_t place = code->Count() - 2;
    return emitter.sourceMap->InsertBefore({&place, 1}, place + 1);
}

// The start and the end of a conditional block for both objects of a thread.
CNativeEncoder& StartConditional(CNativeCodeEmitter& emitter, NativeOpcode opcode)
{
    CNativeEncoder& branch = emitter.Encoder(AccessMode::Align1);
    branch.ResetToNop();
    branch.SetOpcode(opcode);
    branch.SetExecSize(8);
    return branch;
}

} // namespace

ErrorCode EmitJumpToLabel(CNativeCodeEmitter& emitter, uint32_t label)
{
    CNativeEncoder& jump = StartBranch(emitter, NativeOpcode::Jump, 1, kScalarRegion);
    jump.SetSourceImmediate(1, 0, ImmediateType::S32);
    return Append(emitter, jump, {.jump = label});
}

ErrorCode EmitSecondObjectWait(CNativeCodeEmitter& emitter, uint32_t& end)
{
    constexpr uint32_t kFirstObject = 0xF;
    CNativeCode* const code = emitter.Code();
    if (!code)
        return Refused();
    CNativeEncoder& flag = emitter.Encoder(AccessMode::Align1);
    flag.ResetToNop();
    flag.SetOpcode(NativeOpcode::Move);
    flag.SetExecSize(1);
    flag.SetMaskControl(MaskControl::AllChannels);
    flag.SetDestination(RegisterFile::Architecture, emitter.ArchRegister(ArchitectureRegister::Flag), 0,
                        NativeType::U16);
    flag.SetImmediateSource(0, kFirstObject, NativeType::U16);
    ErrorCode status = Append(emitter, flag);
    if (!Ok(status))
        return status;

    end = code->NewLabel();
    CNativeEncoder& branch = StartConditional(emitter, NativeOpcode::If);
    branch.SetFlagRegister(0);
    branch.SetPredicateControl(PredicateControl::Normal);
    status = Append(emitter, branch, {.jump = end, .update = end});
    return Ok(status) ? code->EndBlock() : status;
}

ErrorCode InsertSecondObjectReturn(CNativeCodeEmitter& emitter, uint32_t end)
{
    return InsertBeforeLast(emitter, StartConditional(emitter, NativeOpcode::EndIf).Instruction(), end);
}

ErrorCode InsertCallBeforeLast(CNativeCodeEmitter& emitter)
{
    const CNativeCode* const code = emitter.Code();
    if (!code || code->Count() == 0)
        return Refused();
    CNativeEncoder& call = StartBranch(emitter, NativeOpcode::Call, 2, {2, 2, 1});
    if (emitter.Hardware().Has(Workaround::SwitchAtCall))
        call.SetThreadControl(ThreadControl::Switch);
    call.SetSourceImmediate(1, 0, ImmediateType::S32);
    return InsertBeforeLast(emitter, call.Instruction());
}

} // namespace OXA
