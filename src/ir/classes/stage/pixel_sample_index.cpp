#include "ir/classes/stage/pixel_sample_index.h"

#include "ir/emit/emit_helpers.h"

namespace OXA {

void EmitPixelSampleIndex(EmitContext& code, bool coversAllSamples)
{
    const CIRInstruction& ir = code.ir;
    if (!code.Require(ir.width == 8 || ir.width == 16))
        return;
    const NativeOperand result = code.Destination(0).Plain();
    const NativeOperand first = result.Element(0);
    if (!coversAllSamples) {
        // Bits 6 and 7 count pairs.
        code.SetUp(NativeOpcode::And, NativeType::U32, 1)
            .Dst(first)
            .Src(code.Source(1).Plain().Element(0))
            .Src(Immediate(0xC0));
        code.SetUp(NativeOpcode::ShiftRight, NativeType::U32, 1).Dst(first).Src(first).Src(Immediate(5));
    }
    // The first register holds that sample, so it comes last.
    for (uint32_t i = ir.width / 8; i-- > 0;) {
        const NativeOperand samples = GeneralRegister(code.Source(0).reg, 2 * (ir.channelGroup + i));
        NativeStep step =
            code.SetUp(coversAllSamples ? NativeOpcode::Move : NativeOpcode::Add, NativeType::U32, 8);
        step.Dst(result.Next(i)).Src(samples.As(NativeType::U8).Rows(1, 4, 0));
        if (!coversAllSamples)
            step.Src(first);
    }
}

} // namespace OXA
