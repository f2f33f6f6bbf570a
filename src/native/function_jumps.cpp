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

} // namespace

ErrorCode EmitJumpToLabel(CNativeCodeEmitter& emitter, uint32_t label)
{
    CNativeEncoder& jump = StartBranch(emitter, NativeOpcode::Jump, 1, kScalarRegion);
    jump.SetSourceImmediate(1, 0, ImmediateType::S32);
    const ErrorCode status = emitter.AppendNativeInstruction(jump.Instruction(), {.jump = label});
    return Ok(status) && emitter.sourceMap ? emitter.sourceMap->Record(1, CInstructionMapRecorder::kUnknown)
                                           : status;
}

ErrorCode InsertCallBeforeLast(CNativeCodeEmitter& emitter)
{
    CNativeCode* code = emitter.Code();
    if (!code || code->Count() == 0)
        return ErrorCode::Failure;
    CNativeEncoder& call = StartBranch(emitter, NativeOpcode::Call, 2, {2, 2, 1});
    if (emitter.Hardware().Has(Workaround::SwitchAtCall))
        call.SetThreadControl(ThreadControl::Switch);
    call.SetSourceImmediate(1, 0, ImmediateType::S32);
    const ErrorCode status = code->InsertCallBeforeLast(call.Instruction());
    if (!Ok(status) || !emitter.sourceMap)
        return status;
    const uint32_t place = code->Count() - 2;
    return emitter.sourceMap->InsertBefore({&place, 1}, place + 1);
}

} // namespace OXA
