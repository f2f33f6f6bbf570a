// Interpolation weights at a sample that the run time picks.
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

} // namespace OXA
