// Registers of the payload that no interpolation is needed for.
#include "ir/classes/stage/pixel_auxiliary.h"
#include "ir/emit/emit_helpers.h"

namespace OXA {
namespace {

constexpr uint32_t kMaskWord = 14; // the pixels of the thread, behind the header

NativeOperand Payload(const EmitContext& code, uint32_t source, NativeType type, uint32_t element = 0)
{
    return GeneralRegister(code.Source(source).reg, element).As(type);
}

constexpr uint32_t kSixteenth = 0x3D800000; // as a float

} // namespace

// Four pixels form a square, and the payload has the place of each square's first one: x and y by turns.
void EmitPixelPosition(EmitContext& code, const CIRPixelAuxiliary& ir)
{
    constexpr uint32_t kFirstWord = 4;
    const bool isY = ir.opcode == IROpcode::PixelPositionY;
    const NativeOperand places = GeneralRegister(code.Destination(1).reg).As(NativeType::U16);
    code.SetUp(NativeOpcode::Add, NativeType::U16, ir.width)
        .Dst(places)
        .Src(Payload(code, 0, NativeType::U16, kFirstWord + isY).Rows(2, 4, 0))
        .Src(Immediate(isY ? 0x11001100 : 0x10101010).As(ImmediateType::PackedS4));
    code.SetUp(NativeOpcode::Move, NativeType::F32, ir.width).Dst(0).Src(places);
}

// Signed bytes, in sixteenths of a pixel: x and y by turns.
void EmitPixelSampleOffset(EmitContext& code, const CIRPixelAuxiliary& ir)
{
    const bool isY = ir.opcode == IROpcode::PixelSampleOffsetY;
    code.Op(NativeOpcode::Move, NativeType::F32)
        .Dst(0)
        .Src(Payload(code, 0, NativeType::S8, isY).Rows(16, 8, 2));
    code.Op(NativeOpcode::Multiply, NativeType::F32)
        .Dst(0)
        .Src(code.Destination(0))
        .Src(Immediate(kSixteenth));
}

// The sign of the first word tells for all pixels. Chips that compare only eight channels at a time right may
// take sixteen here, for both halves get the same flags.
void EmitPixelFrontFacing(EmitContext& code, const CIRPixelAuxiliary&)
{
    code.Op(NativeOpcode::Compare, NativeType::S16)
        .Condition(ConditionModifier::GreaterEqual)
        .Dst(code.Null())
        .Src(Payload(code, 0, NativeType::S16).Element(0))
        .Src(Immediate(0));
}

void EmitPixelMaskOrToFlag(EmitContext& code, const CIRPixelAuxiliary& ir)
{
    code.SetUp(NativeOpcode::Or, NativeType::U16, 1)
        .Dst(code.Flag(ir.ExtraDestination(0).reg))
        .Src(Payload(code, 0, NativeType::U16).Element(kMaskWord))
        .Src(Payload(code, 1, NativeType::U16).Element(2 * ir.Source(1).element));
}

// Source 0 has a byte with the sample of every four pixels of the dispatch, source 1 is the thread's header:
// a thread that does not cover all samples begins with the pair that the header names.
void EmitPixelSampleIndex(EmitContext& code, const CIRPixelAuxiliary& ir)
{
    const NativeOperand result = code.Destination(0).Plain();
    const NativeOperand first = result.Element(0);
    if (!ir.samples.areAll) {
        // Bits 6 and 7 count pairs.
        code.SetUp(NativeOpcode::And, NativeType::U32, 1)
            .Dst(first)
            .Src(code.Source(1).Plain().Element(0))
            .Src(Immediate(0xC0));
        code.SetUp(NativeOpcode::ShiftRight, NativeType::U32, 1).Dst(first).Src(first).Src(Immediate(5));
    }
    // The first register holds that sample, so it comes last.
    for (uint32_t i = ir.width / 8; i-- > 0;) {
        const NativeOperand samples =
            Payload(code, 0, NativeType::U8, 2 * (ir.channelGroup + i)).Rows(1, 4, 0);
        NativeStep step =
            code.SetUp(ir.samples.areAll ? NativeOpcode::Move : NativeOpcode::Add, NativeType::U32, 8);
        step.Dst(result.Next(i)).Src(samples);
        if (!ir.samples.areAll)
            step.Src(first);
    }
}

// The header has the sample of every four pixels in a nibble.
void EmitPixelSampleIndexFromHeader(EmitContext& code, const CIRPixelAuxiliary& ir)
{
    // One nibble in the low part of each dword.
    const NativeOperand result = code.Destination(0).Plain();
    code.SetUp(NativeOpcode::ShiftRight, NativeType::U16, 8)
        .Dst(GeneralRegister(result.reg))
        .Src(Payload(code, 0, NativeType::U16).Element(0))
        .Src(Immediate(0x0C080400).As(ImmediateType::PackedU4));
    for (uint32_t i = ir.width / 8; i-- > 0;)
        code.SetUp(NativeOpcode::And, NativeType::U32, 8)
            .Dst(result.Next(i))
            .Src(result.At(2 * i).Rows(1, 4, 0))
            .Src(Immediate(15));
}

} // namespace OXA
