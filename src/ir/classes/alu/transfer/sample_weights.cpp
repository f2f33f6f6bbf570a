// Where samples lie: interpolation weights at one that the run time picks, and tables of positions.
#include "ir/classes/alu/transfer/emitters.h"

namespace OXA {

void EmitBarycentricsAtSample(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 8 || ir.width == 16))
        return;
    if (ir.IsPredicated())
        MoveTiedSources(code);
    const bool isPerspective = ir.opcode == IROpcode::BarycentricsAtSamplePerspective;
    const uint32_t descriptor = code.Descriptors().BuildInterpolationDescriptor(
        {.payload = 1, .response = 2 * ir.width / 8u}, ir.channelGroup / 2 % 2 != 0, ir.width == 16,
        InterpolationMode::Sample, !isPerspective);
    // The source holds the sample where the descriptor has its position.
    code.SetUp(NativeOpcode::Or, NativeType::U32, 1)
        .Dst(code.Address())
        .Src(code.Source(0).Plain().Element(0))
        .Src(Immediate(descriptor));
    NativeStep send = code.Send(MessageTarget::InterpolationWeights, MessageDescriptor::InAddressRegister(),
                                {code.Source(0).reg, 1});
    send.Dst(0, NativeType::U16);
    if (ir.IsPredicated())
        send.Predicated();
}

// In sixteenths of a pixel from its centre, one in each word.
void EmitSamplePattern(EmitContext& code, const CIRTransfer& ir)
{
    // Eight signed nibbles each; x, then y.
    constexpr uint32_t kPositions[][2] = {
        {0x2A6EC400, 0x62EAC400}, // two words unused, 2 samples, 4 samples
        {0x739BD5F1, 0x97F5B13D}, // 8 samples
        {0x352B4DF1, 0xB35EF2D1}, // 16 samples
        {0x9678AC0E, 0x87C04A96},
    };
    const uint32_t first = code.Destination(0).reg;
    for (uint32_t i = 0; i < std::size(kPositions); ++i)
        code.SetUp(NativeOpcode::Move, NativeType::S16, 8)
            .Dst(GeneralRegister(first + i / 2, i % 2 * 8))
            .Src(Immediate(kPositions[i][ir.opcode == IROpcode::SamplePatternY]).As(ImmediateType::PackedS4));
}

} // namespace OXA
