// Centroids that the hardware gets wrong, put right in the payload before the first input is computed.
#include "device/hardware_info.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/scalar/rounds.h"
#include "translate/stage/pixel/translator.h"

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
    const bool isDirect3D =
        setup.client == COMPILER_CLIENT_TYPE::Direct3D10 || setup.client == COMPILER_CLIENT_TYPE::Direct3D12;
    for (const CentroidKind& kind : kKinds) {
        if (!isDirect3D || !payload_.HasBarycentrics(kind.centroid))
            continue;
        if (payload_.HasSingle(PayloadKind::Pixel15) &&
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
    constexpr uint32_t kSampleMask = 0, kCentreMask = 1, kSample = 2, kMostParts = 4;
    const IRValue choice(PayloadRegister(PayloadKind::Pixel15, 0));
    const uint32_t parts = 2 * context_.registersPerValue;
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t into = PayloadRegister(centroid, half), flag = context_.flags(op.Flag(), 0, half);
        const auto findCovered = [&](uint32_t mask) {
            op.One(IROpcode::PixelMaskOrToFlag, half)
                .Src(PayloadRegister(PayloadKind::PixelHeader, half))
                .Src(choice.Element(mask))
                .ExtraDst(flag);
        };
        const auto split = [&](uint32_t from, uint32_t(&to)[kMostParts]) {
            CIRStep step = op.ir.Op(IROpcode::RegisterSplit, {.registers = 1, .parts = parts});
            step.ChannelGroup(op.ChannelGroup(half)).NoMask().Src(from);
            for (uint32_t i = 0; i < parts; ++i)
                step.Dst(to[i] = context_.translated.Take(1));
        };
        findCovered(kSampleMask);
        op.One(atSample, half, {.predicated = true})
            .Dst(into)
            .Src(choice.Element(kSample))
            .Predicate(flag, true);
        uint32_t replaced[kMostParts], centre[kMostParts];
        split(into, replaced);
        split(PayloadRegister(pixel, half), centre);
        findCovered(kCentreMask);
        for (uint32_t i = 0; i < parts; ++i) // two registers for each eight pixels
            op.ir.Op(IROpcode::ScalarMove, 8, {.predicated = true})
                .ChannelGroup(static_cast<uint8_t>(op.ChannelGroup(half) + i / 2))
                .Dst(replaced[i])
                .Src(centre[i])
                .Predicate(flag, true);
        CIRStep join = op.ir.Op(IROpcode::RegisterJoin, {.registers = 1, .parts = parts});
        join.ChannelGroup(op.ChannelGroup(half)).NoMask().Dst(into);
        for (uint32_t i = 0; i < parts; ++i)
            join.Src(replaced[i]);
    }
}

// The first covered sample stands for the centroid of a pixel that the primitive covers in part.
void CPixelShaderTranslator::ComputeCentroids(ScalarOperation& op, PayloadKind centroid, IROpcode atSample)
{
    constexpr uint32_t kWhole = 0xFFFF;
    const uint32_t coverage = op.Scratch(0), sample = op.Scratch(1);
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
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
        ForEachNumber(op, sample, [&](uint32_t number) {
            for (uint32_t half = 0; half < op.HalfCount(); ++half)
                op.One(atSample, half, {.predicated = true})
                    .Dst(PayloadRegister(centroid, half))
                    .Src(IRValue(number).Element(0))
                    .Predicate(context_.flags(op.Flag(), 0, half));
        });
        CloseConditional(op);
    });
    CloseConditional(op);
}

} // namespace OXA
