// The thread's own state: which channels are enabled, and how floats are computed.
#include "ir/classes/alu/transfer/emitters.h"
#include "ir/emit/emit_flags.h"

namespace OXA {
namespace {

// In the control register
constexpr uint32_t kRoundingShift = 4;
constexpr uint32_t kRoundingField = 3u << kRoundingShift;
constexpr uint32_t kKeepDenorms[] = {1u << 10, 1u << 7, 1u << 6}; // by precision, in the order of the mask

// By opcode, from RoundingModeTowardZero on.
constexpr uint32_t kRoundingModes[] = {3, 1, 2, 0};

void ChangeControl(EmitContext& code, NativeOpcode opcode, uint32_t bits)
{
    const NativeOperand control = code.Architecture(ArchitectureRegister::Control);
    code.SetUp(opcode, NativeType::U32, 1).Dst(control).Src(control).Src(Immediate(bits));
}

} // namespace

void EmitRoundingMode(EmitContext& code, const CIRTransfer& ir)
{
    const uint32_t mode = kRoundingModes[static_cast<uint32_t>(ir.opcode) -
                                         static_cast<uint32_t>(IROpcode::RoundingModeTowardZero)];
    ChangeControl(code, NativeOpcode::And, ~kRoundingField);
    if (mode != 0)
        ChangeControl(code, NativeOpcode::Or, mode << kRoundingShift);
}

void EmitDenormMode(EmitContext& code, const CIRTransfer& ir)
{
    uint32_t bits = 0;
    for (uint32_t i = 0; i < std::size(kKeepDenorms); ++i)
        if (ir.Source(0).Immediate() >> i & 1)
            bits |= kKeepDenorms[i];
    if (ir.opcode == IROpcode::DenormModeKeep)
        ChangeControl(code, NativeOpcode::Or, bits);
    else
        ChangeControl(code, NativeOpcode::And, ~bits);
}

void EmitControlRegisterMove(EmitContext& code, const CIRTransfer& ir)
{
    const NativeOperand control = code.Architecture(ArchitectureRegister::Control).Element(0);
    const bool isRead = ir.opcode == IROpcode::ControlRegisterRead;
    code.SetUp(NativeOpcode::Move, NativeType::U32, 1)
        .Dst(isRead ? code.Destination(0).Plain() : control)
        .Src(isRead ? control : code.Source(0).Plain().Element(0));
}

void EmitSharedMemoryStateLoad(EmitContext& code, const CIRTransfer&)
{
    code.SetUp(NativeOpcode::Move, NativeType::U16, 1)
        .Thread(ThreadControl::Switch)
        .Dst(code.Architecture(ArchitectureRegister::State, 0, 2))
        .Src(GeneralRegister(0, 1));
}

// Flag register 0 serves as the mask meanwhile, because a compare tells the enabled channels on every
// generation. The result's register keeps what the flags were.
void EmitFirstEnabledChannel(EmitContext& code, const CIRTransfer& ir)
{
    const NativeOperand flags = code.Flag(0).As(NativeType::U32);
    const NativeOperand result = code.Destination(0).Plain();
    const NativeOperand kept = result.At(1), shifted = result.At(2);
    const auto step = [&code](NativeOpcode opcode) { return code.SetUp(opcode, NativeType::U32, 1); };

    step(NativeOpcode::Move).Dst(kept).Src(flags);
    // Where none is enabled, the last one speaks for all: others read what it has.
    const uint32_t last = 8 * ir.channelGroup + ir.width - 1;
    step(NativeOpcode::Move).Dst(flags).Src(Immediate(1u << last));
    SetFlagsOfEnabledChannels(code, ir.channelGroup / 2, true);
    if (ir.channelGroup != 0)
        step(NativeOpcode::ShiftRight).Dst(shifted).Src(flags).Src(Immediate(8 * ir.channelGroup));
    step(NativeOpcode::FirstBitLow).Dst(result).Src(ir.channelGroup != 0 ? shifted : flags);
    step(NativeOpcode::Move).Dst(flags).Src(kept);
}

} // namespace OXA
