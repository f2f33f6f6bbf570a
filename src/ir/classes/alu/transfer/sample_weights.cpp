// Where samples lie: interpolation weights at one that the run time picks, and tables of positions.
#include "ir/classes/alu/transfer/emitters.h"
#include "ir/classes/stage/sample_positions.h"

namespace OXA {

void EmitBarycentricsAtSample(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 8 || ir.width == 16))
        return;
    const bool isPerspective = ir.opcode == IROpcode::BarycentricsAtSamplePerspective;
    const uint32_t descriptor = code.Descriptors().BuildInterpolationDescriptor(
        {.payload = 1, .response = 2 * ir.width / 8u}, ir.channelGroup / 2 % 2 != 0, ir.width == 16,
        InterpolationMode::Sample, !isPerspective);
    // The source holds the sample where the descriptor has its position.
    code.SetUp(NativeOpcode::Or, NativeType::U32, 1)
        .Dst(code.Address())
        .Src(code.Source(0).Plain().Element(0))
        .Src(Immediate(descriptor));
    code.Send(MessageTarget::InterpolationWeights, MessageDescriptor::InAddressRegister(),
              {code.Source(0).reg, 1})
        .Dst(0, NativeType::U16);
}

// One position in each word.
void EmitSamplePattern(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width >= 8))
        return;
    const bool isY = ir.opcode == IROpcode::SamplePatternY;
    const uint32_t first = code.Destination(0).reg;
    for (uint32_t i = 0; i < std::size(kSamplePositions); ++i)
        code.SetUp(NativeOpcode::Move, NativeType::S16, 8)
            .Dst(GeneralRegister(first + i / 2, i % 2 * 8))
            .Src(Immediate(isY ? kSamplePositions[i].y : kSamplePositions[i].x).As(ImmediateType::PackedS4));
}

} // namespace OXA
