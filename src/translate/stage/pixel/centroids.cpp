// Centroids that the hardware gets wrong, put right in the payload before the first input is computed.
#include "device/hardware_info.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/translator.h"
#include "translate/stage/pixel/weights.h"

namespace OXA {
namespace {

struct CentroidKind
{
    PayloadKind centroid;
    PayloadKind pixel; // the same at the centre
    IROpcode atSample;
};
constexpr CentroidKind kKinds[] = {
    {PayloadKind::PerspectiveCentroid, PayloadKind::PerspectivePixel,
     IROpcode::BarycentricsAtSamplePerspective},
    {PayloadKind::LinearCentroid, PayloadKind::LinearPixel, IROpcode::BarycentricsAtSampleNonPerspective},
};

} // namespace

void CPixelShaderTranslator::CorrectCentroids(ScalarOperation& op)
{
    for (const CentroidKind& kind : kKinds) {
        if (!payload_.HasBarycentrics(kind.centroid))
            continue;
        if (payload_.HasSingle(PayloadKind::CentroidChoice) &&
            setup.hardware.Has(Workaround::CentroidFromPayloadSelection))
            ReplaceUncovered(op, kind.centroid, kind.pixel, kind.atSample);
        if (payload_.HasSingle(PayloadKind::UnpackSelect))
            ComputeCentroids(op, kind.centroid, kind.atSample);
    }
}

// The centroid of a pixel that the primitive misses is nowhere. Such a pixel takes its centre or a sample, so
// that its neighbours can tell differences: the driver chooses by masks that leave out what it doesn't want.
void CPixelShaderTranslator::ReplaceUncovered(ScalarOperation& op, PayloadKind centroid, PayloadKind pixel,
                                              IROpcode atSample)
{
    constexpr uint32_t kSampleMask = 0, kCentreMask = 1, kSample = 2;
    const IRValue choice(PayloadRegister(PayloadKind::CentroidChoice, 0));
    const uint32_t weights = context_.TakeValue(), other = context_.TakeValue();
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t covered = context_.flags(op.Flag(), 0, half);
        const auto replace = [&](uint32_t by, uint32_t mask) {
            op.One(IROpcode::PixelMaskOrToFlag, half)
                .Src(PayloadRegister(PayloadKind::PixelHeader, half))
                .Src(choice.Element(mask))
                .ExtraDst(covered);
            UnpackWeights(op, by, other, half);
            ReplaceWeights(op, weights, other, {covered, true}, half);
        };
        UnpackWeights(op, PayloadRegister(centroid, half), weights, half);
        const uint32_t answer = context_.translated.Take(2 * context_.registersPerValue);
        op.One(atSample, half).Dst(answer).Src(choice.Element(kSample));
        replace(answer, kSampleMask);
        replace(PayloadRegister(pixel, half), kCentreMask);
        PackWeights(op, weights, PayloadRegister(centroid, half), half);
    }
}

// The first covered sample stands for the centroid of a pixel that the primitive covers in part.
void CPixelShaderTranslator::ComputeCentroids(ScalarOperation& op, PayloadKind centroid, IROpcode atSample)
{
    constexpr uint32_t kWhole = 0xFFFF;
    const uint32_t coverage = op.Scratch(0), sample = op.Scratch(1), weights = context_.TakeValue();
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        UnpackWeights(op, PayloadRegister(centroid, half), weights, half);
        op.One(IROpcode::RegisterMove, half).Dst(op.RegisterOf(coverage, 0, half)).Src(*GetCoverage(half));
        op.One(IROpcode::FlagLoadWord, half)
            .Src(IRValue(PayloadRegister(PayloadKind::UnpackSelect, half)).Element(0))
            .ExtraDst(context_.flags(op.Flag(), 0, half));
    }
    OpenConditional(op, {op.Tested(0)});
    op.WithComponents(SShaderWriteMask::X, [&] {
        // Neither none nor all.
        op.Op(IROpcode::Vec4AddS32).Dst(sample).Src(coverage).Src(IRValue::Immediate(~0u));
        op.Test(IROpcode::Vec4CompareU32, ILComparison::Less, sample, IRValue::Immediate(kWhole - 1));
        OpenConditional(op, {op.Tested(0)});
        op.Op(IROpcode::Vec4FirstBitLow).Dst(sample).Src(coverage);
        op.Op(IROpcode::Vec4ShiftLeft).Dst(sample).Src(sample).Src(IRValue::Immediate(4u));
        FindWeightsAtSamples(op, atSample, sample, weights);
        CloseConditional(op);
    });
    CloseConditional(op);
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        PackWeights(op, weights, PayloadRegister(centroid, half), half);
}

} // namespace OXA
