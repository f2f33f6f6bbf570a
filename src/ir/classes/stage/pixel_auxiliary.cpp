#include "ir/classes/stage/pixel_auxiliary.h"

#include "ir/emit/emit_message.h"
#include "ir/operand_layout.h"
#include "ir/values/replacement.h"
#include "support/opcode_table.h"

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIRSpan kWeights = Values(2);

constexpr SIROperandLayout kOperands[] = {
    {.opcodes = {PixelPositionX, PixelPositionY}, .destinations = {kValue, 1}, .sources = {1}},
    {.opcodes = {PixelSampleOffsetX, PixelSampleOffsetY}, .destinations = {kValue}, .sources = {1}},
    {.opcodes = {PixelFogLinear, PixelFogExponentialSquared},
     .destinations = {kValue},
     .sources = {kValue, 1}},
    {.opcodes = PixelFrontFacing, .sources = {1}, .extraDestinations = {1}},
    {.opcodes = PixelMaskOrToFlag, .sources = {1, 1}, .extraDestinations = {1}},
    {.opcodes = PixelSampleIndex, .destinations = {kValue}, .sources = {1, 1}},
    {.opcodes = PixelEvaluateOffset, .destinations = {kWeights, Values(2)}, .sources = {kValue, kValue}},
    {.opcodes = {PixelEvaluateOffsetImmediate, PixelEvaluateCentroid}, .destinations = {kWeights}},
    {.opcodes = PixelSampleIndexFromHeader, .destinations = {kValue}, .sources = {1}},
};
static_assert(IsOrdered(kOperands));

void EmitEvaluation(EmitContext& code, const CIRPixelAuxiliary& ir)
{
    const bool hasOffsets = ir.opcode == PixelEvaluateOffset;
    if (!code.Require(ir.width == 8 || ir.width == 16))
        return;
    PayloadWriter payload(code, ir);
    if (hasOffsets)
        payload.AddSources(0, 2);

    constexpr InterpolationMode kModes[] = {InterpolationMode::PerPixelOffset, InterpolationMode::PixelOffset,
                                            InterpolationMode::Sample, InterpolationMode::Centroid};
    const uint32_t place = static_cast<uint32_t>(ir.opcode) - static_cast<uint32_t>(PixelEvaluateOffset);
    // Without offsets the unit looks at no payload, but wants one.
    const MessagePayload sent =
        hasOffsets ? payload.Registers() : MessagePayload{code.Register(ir.Destination(0).reg).reg, 1};
    const MessageDescriptor descriptor = code.Descriptors().BuildInterpolationDescriptor(
        {sent.length, ir.Destination(0).span}, ir.channelGroup / 2 % 2 != 0, ir.width == 16, kModes[place],
        ir.samples.isLinear, ir.samples.position);
    code.Send(MessageTarget::InterpolationWeights, descriptor, sent,
              ir.width == 16 ? NativeType::U16 : NativeType::U32)
        .Dst(code.Destination(0).Plain());
}

struct Row
{
    IROpcode opcode;
    PixelEmitter* emit;
    Generation first = Generation::FamA; // that has it
};

constexpr Row kEmitters[] = {
    {PixelPositionX, EmitPixelPosition},
    {PixelPositionY, EmitPixelPosition},
    {PixelSampleOffsetX, EmitPixelSampleOffset},
    {PixelSampleOffsetY, EmitPixelSampleOffset},
    {PixelFogLinear, EmitPixelFogLinear},
    {PixelFogExponential, EmitPixelFogExponential},
    {PixelFogExponentialSquared, EmitPixelFogExponentialSquared},
    {PixelFrontFacing, EmitPixelFrontFacing},
    {PixelMaskOrToFlag, EmitPixelMaskOrToFlag},
    {PixelSampleIndex, EmitPixelSampleIndex},
    {PixelEvaluateOffset, EmitEvaluation},
    {PixelEvaluateOffsetImmediate, EmitEvaluation},
    {PixelEvaluateSample, EmitEvaluation},
    {PixelEvaluateCentroid, EmitEvaluation},
    {PixelSampleIndexFromHeader, EmitPixelSampleIndexFromHeader, Generation::FamC},
};
static_assert(IsSortedByOpcode(kEmitters));

} // namespace

ErrorCode CIRPixelAuxiliary::Initialize(const SIRArguments& arguments)
{
    const Row* row = FindRow<kEmitters>(opcode);
    if (!row || home.generation < row->first)
        return Refused();
    return LayOutOperands(kOperands, arguments.registers, false);
}

RefPtr<CIRInstruction> CIRPixelAuxiliary::Widened() const
{
    RefPtr<CIRInstruction> wide = CreateInstruction(home, opcode, 16, {.registers = 2});
    if (!wide)
        return {};
    RunLike(*wide, *this);
    wide->TakeOperandsOf(*this);
    As<CIRPixelAuxiliary>(*wide).samples = samples;
    return wide;
}

bool CIRPixelAuxiliary::IsEquivalentTo(const CIRInstruction& other) const
{
    return samples == As<CIRPixelAuxiliary>(other).samples;
}

// Positions and samples of all pixels are written, so that their neighbours can tell differences. Weights
// come for eight pixels after the other, and not value by value.
uint32_t CIRPixelAuxiliary::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    switch (opcode) {
    case PixelPositionX:
    case PixelPositionY:
    case PixelSampleIndex:
    case PixelSampleIndexFromHeader:
    case PixelEvaluateOffset:
    case PixelEvaluateOffsetImmediate:
    case PixelEvaluateSample:
    case PixelEvaluateCentroid:
        return Footprint::kWhole;
    default:
        return CIRMessage::GetDestinationFootprint(destination, part);
    }
}

SIRTie CIRPixelAuxiliary::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    const uint32_t registers = Source(0).span;
    return destination == 1 && registers != 0 ? TieToWhole(offset / registers, offset % registers) : SIRTie{};
}

void CIRPixelAuxiliary::Emit(EmitContext& code) { FindRow<kEmitters>(opcode)->emit(code, *this); }

} // namespace OXA
