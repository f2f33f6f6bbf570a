/*
 * Sets up the tools for emitting native code, answers which binding a render target has, and hands
 * finished instructions to the code. AppendNativeInstruction is the gate to the code: it corrects
 * thread control and flag names in the caller's instruction, appends it and then updates what is
 * known about held moves. AppendUnlessHeld stands in front of it and leaves out moves whose result
 * is already there. Initialize has to succeed before instructions are appended, since the decoder
 * and the layout come from it.
 */
#include "native/emitter.h"

#include "native/opcode_table.h"

#include <algorithm>

namespace OXA {

CNativeCodeEmitter::CNativeCodeEmitter(const PLATFORM_STR& platform, const SHardwareFlags& hardware,
                                       const SExecutionLimits& limits)
    : platform_(platform), hardware_(hardware), limits_(limits), descriptors_(GenerationOf(platform)),
      archRegisters_(GenerationOf(platform))
{
}

RefPtr<CNativeCodeEmitter> CreateNativeCodeEmitter(const PLATFORM_STR& platform,
                                                   const SHardwareFlags& hardware,
                                                   const SExecutionLimits& limits)
{
    return Initialized(MakeRef<CNativeCodeEmitter>(platform, hardware, limits));
}

ErrorCode CNativeCodeEmitter::Initialize()
{
    native_ = FindNativeGeneration(platform_.renderCore);
    // Checked before the decoder is made, so that a null decoder below can be reported as a lack
    // of memory.
    if (!native_)
        return Refused();
    decoder_ = CreateNativeDecoder(platform_);
    encoders_[static_cast<size_t>(AccessMode::Align1)] = CreateAlign1Encoder(platform_);
    encoders_[static_cast<size_t>(AccessMode::Align16)] = CreateAlign16Encoder(platform_);
    return SuccessIf(decoder_ && encoders_[0] && encoders_[1], ErrorCode::OutOfMemory);
}

uint32_t CNativeCodeEmitter::RenderTargetBinding(uint32_t target)
{
    // A target that the stage does not have is directed to the null surface, so callers need no
    // check of their own.
    if (!stage.layout || target >= stage.renderTargets)
        return NullSurfaceBinding();
    const uint32_t index = stage.layout->firstRenderTarget + target;
    NoteBinding(index);
    return index;
}

uint32_t CNativeCodeEmitter::NullSurfaceBinding()
{
    const uint32_t index = stage.layout ? stage.layout->defaultIndex : 0;
    NoteBinding(index);
    return index;
}

uint32_t CNativeCodeEmitter::FirstRenderTargetBinding()
{
    // With an OpenGL layout the base is returned without noting a binding; the flag records that
    // it was asked for.
    if (!stage.layout || !stage.isOpenGL)
        return RenderTargetBinding(0);
    asksAboutTargets = true;
    return stage.layout->renderTargetBaseOpenGL;
}

namespace {

// Flow control that the structure of the program decides never waits.
bool IsStructuredFlow(NativeOpcode opcode)
{
    switch (opcode) {
    case NativeOpcode::If:
    case NativeOpcode::Else:
    case NativeOpcode::EndIf:
    case NativeOpcode::LoopEnd:
    case NativeOpcode::LoopBreak:
    case NativeOpcode::LoopContinue:
    case NativeOpcode::Goto:
    case NativeOpcode::GotoJoin:
        return true;
    default:
        return false;
    }
}

bool TouchesControlRegister(const CNativeDecoder& instruction)
{
    const auto isControl = [](RegisterFile file, uint32_t reg) {
        // The upper four bits name the class and the lower four the register within it, so the
        // mask matches any control register.
        return file == RegisterFile::Architecture &&
               (reg & 0xF0) == static_cast<uint32_t>(ArchitectureRegister::Control);
    };
    if (isControl(instruction.GetDstRegFile(), instruction.GetDstRegNumber()))
        return true;
    // An immediate fills the place of sources that the opcode lacks.
    const uint32_t sources = GetOpcodeInfo(instruction.Family(), instruction.Opcode()).SourceCount();
    for (uint32_t source = 0; source < std::min(sources, 2u); ++source)
        if (isControl(instruction.GetSrcRegFile(source), instruction.GetSrcRegNumber(source)))
            return true;
    return false;
}

bool IsDataPort(MessageTarget target, Generation generation)
{
    // The composite surface counts as a data port on FamD alone.
    return target == MessageTarget::Memory || target == MessageTarget::Surface ||
           (target == MessageTarget::CompositeSurface && generation == Generation::FamD);
}

// The second sixteen channels find their flags in the upper half of the register by themselves: the
// instruction names the lower half. Emitters of compares name the upper one, as the IR does.
bool NameLowerFlags(SNativeInstruction& instruction, const CNativeDecoder& decoder,
                    const NativeLayout& layout)
{
    // The value of a 64-bit immediate fills the word where the flag register would stand.
    const bool hasImmediate64 =
        decoder.Opcode() == NativeOpcode::MoveImmediate64 && decoder.Family() <= RenderCoreFamily::FamB;
    // Nothing to rename here, and writing the field would damage the value.
    if (hasImmediate64)
        return true;
    // The lowest bit chooses the half of the flag register: 1 becomes 0 and 3 becomes 2. A compare
    // that already names the lower half breaks the convention, and the caller refuses it.
    const uint32_t flag = decoder.GetFlagRegister();
    if (decoder.Opcode() == NativeOpcode::Compare && (flag & 1) == 0)
        return false;
    (decoder.IsThreeSource() ? layout.threeSource.flagRegister : layout.flagRegister)
        .Write(instruction, flag & ~1u);
    return true;
}

} // namespace

ErrorCode CNativeCodeEmitter::AppendNativeInstruction(SNativeInstruction& instruction,
                                                      const JumpLabels& labels)
{
    if (!code_)
        return Refused();
    const auto opcode = static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction));
    // Three-source operands are general registers and structured flow never waits, so neither
    // needs the search for control registers.
    const bool mayTouchControl = !IsThreeSource(opcode) && !IsStructuredFlow(opcode);
    // Quarters 2 and 3 are the channels from 16 on.
    const bool isOfUpperChannels = NativeFields::kQuarterControl.Read(instruction) >= 2;
    if (mayTouchControl || isOfUpperChannels) {
        // The decoder keeps pointing to the caller's instruction after the return, so later users
        // have to decode their own first.
        decoder_->Decode(instruction);
        if (mayTouchControl && TouchesControlRegister(*decoder_))
            NativeFields::kThreadControl.Write(instruction, static_cast<uint32_t>(ThreadControl::Switch));
        if (isOfUpperChannels && !NameLowerFlags(instruction, *decoder_, *native_->layout))
            return Refused();
    }
    const ErrorCode status = code_->Append(instruction, labels);
    // The decoder can be asked because a send is neither three-source nor structured flow and was
    // therefore decoded above.
    if (Ok(status) && IsSend(opcode) && IsDataPort(decoder_->GetSendTarget(), GetGeneration()))
        sendsToDataPort_ = true;
    if (Ok(status)) {
        // Comes before the note, or a change of run would wipe out the move just noted.
        ForgetOtherRuns();
        if (labels.HasAny())
            heldMoves_.Forget(); // of a move with a label, the distance is still to come
        else
            heldMoves_.Note(instruction);
    }
    return status;
}

void CNativeCodeEmitter::ForgetOtherRuns()
{
    // What a register holds is known within one run of the code; once the run changes, the notes
    // no longer count.
    if (run_ != code_->Runs())
        heldMoves_.Forget();
    run_ = code_->Runs();
}

ErrorCode CNativeCodeEmitter::AppendUnlessHeld(SNativeInstruction& instruction, const JumpLabels& labels,
                                               uint32_t replacedElement)
{
    // Old notes must go before Holds is asked, or a move could be dropped because of a value from
    // another run.
    if (code_)
        ForgetOtherRuns();
    // A move with a label is never dropped, as its value is not final yet. Success does not mean
    // that the code has grown. Without code the call goes on to AppendNativeInstruction, which
    // refuses it.
    return code_ && !labels.HasAny() && heldMoves_.Holds(instruction, replacedElement, *decoder_)
               ? ErrorCode::Success
               : AppendNativeInstruction(instruction, labels);
}

} // namespace OXA
