#include "translate/scalar/sample_positions.h"

#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/stage/sample_positions.h"
#include "ir/program/scalar_contexts.h"
#include "translate/common/memory_access.h"
#include "translate/scalar/handlers.h"
#include "translate/scalar/sampler_request.h"
#include "translate/translator.h"

namespace OXA {
namespace {

constexpr uint32_t kNibblesInDword = 8;

// Instructions write the table of FamC and FamD: a word for each position.
void ReadTable(ScalarOperation& op, uint32_t place, uint32_t into)
{
    constexpr uint32_t kTableRegisters = 2, kWordBytes = 2;
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4ShiftLeft).Dst(place).Src(place).Src(IRValue::Immediate(1u));
    });
    for (const uint32_t axis : {0, 1}) {
        const uint32_t table = op.context.translated.Take(kTableRegisters);
        op.ir.Op(axis == 0 ? IROpcode::SamplePatternX : IROpcode::SamplePatternY).NoMask().Dst(table);
        for (uint32_t half = 0; half < op.HalfCount(); ++half)
            op.One(IROpcode::RegisterArrayRead, half, {.arrayRegisters = kTableRegisters})
                .Dst(op.RegisterOf(into, axis, half))
                .Src(op.RegisterOf(place, 0, half))
                .Src(table)
                .Set(&CIRTransfer::access, {.elementBytes = kWordBytes});
    }
}

// Eight positions fit into an immediate. The one that is meant goes to its upper end.
void ReadNibble(ScalarOperation& op, uint32_t place, uint32_t into)
{
    const uint32_t distance = op.Scratch(3);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4Not).Dst(distance).Src(place);
        op.Op(IROpcode::Vec4And).Dst(distance).Src(distance).Src(IRValue::Immediate(kNibblesInDword - 1));
        op.Op(IROpcode::Vec4ShiftLeft).Dst(distance).Src(distance).Src(IRValue::Immediate(2u));
    });
    for (const uint32_t axis : {0, 1}) {
        const auto positions = [&](uint32_t dword) {
            return IRValue::Immediate(axis == 0 ? kSamplePositions[dword].x : kSamplePositions[dword].y);
        };
        const IRTarget axisOf(into, static_cast<uint8_t>(1 << axis), IRDataType::U32);
        op.WithComponents(axisOf.writeMask, [&] {
            op.Op(IROpcode::Vec4Move).Dst(axisOf).Src(positions(1));
            op.Compare(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(place).Channel(0),
                       IRValue::Immediate(kNibblesInDword));
            op.Select(axisOf, into, positions(0), op.Flag());
            op.Op(IROpcode::Vec4ShiftLeft).Dst(axisOf).Src(into).Src(IRValue(distance).Channel(0));
        });
    }
}

} // namespace

void FindSamplePosition(ScalarOperation& op, const IRValue& count, const IRValue& sample, uint32_t into)
{
    constexpr float kSixteenth = 0.0625f;
    const bool hasTable = op.setup.generation >= Generation::FamC;
    const uint32_t place = op.Scratch(2);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4AddS32).Dst(place).Src(count).Src(sample);
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::Less, sample, count);
        op.Select({place, SShaderWriteMask::X, IRDataType::U32}, place, IRValue::Immediate(0u), op.Flag());
    });
    hasTable ? ReadTable(op, place, into) : ReadNibble(op, place, into);
    const IRTarget position(into, SShaderWriteMask::XY);
    op.WithComponents(SShaderWriteMask::XY, [&] {
        if (hasTable)
            op.Op(IROpcode::Vec4ShiftLeft).Dst(position).Src(into).Src(IRValue::Immediate(16u));
        op.Op(IROpcode::Vec4ShiftRightSigned)
            .Dst(position)
            .Src(into)
            .Src(IRValue::Immediate(hasTable ? 16u : 28u));
        op.Op(IROpcode::Vec4S32ToF32).Dst(position).Src(into);
        op.Op(IROpcode::Vec4Multiply).Dst(position).Src(into).Src(IRValue::Immediate(kSixteenth));
    });
}

uint32_t AskForSamples(ScalarOperation& op, const MemoryOperand* surface)
{
    const uint32_t layout = op.context.TakeValue();
    const Sampling sampling = surface ? DescribeSampling(op.setup, *surface, ShapeOf(surface->shape), op.il)
                                      : Sampling{.resource = ILRegister::Rasterizer, .stage = op.setup.stage};
    SamplerRequest request(op, surface ? IROpcode::SampleResourceInfo : IROpcode::SampleRasterizerInfo,
                           sampling);
    if (surface)
        request.SetTextureIndex(LoadMemoryIndex(op, *surface));
    request.Send(layout);
    return layout;
}

// Of a resource or the render target, from the centre.
void TranslateSamplePosition(ScalarOperation& op)
{
    const SShaderSourceRegisterToken& surface = op.il.GetSourceRegister(0);
    uint32_t layout;
    if (surface.kind == ILRegister::Rasterizer) {
        layout = AskForSamples(op, nullptr);
    } else {
        const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, 0);
        layout = AskForSamples(op, &memory);
    }
    const uint32_t position = op.Scratch(0);
    FindSamplePosition(op, layout, ReadMemorySource(op, 1), position);
    if (op.stage.CountsLinesFromBelow())
        op.WithComponents(SShaderWriteMask::Y, [&] {
            op.Op(IROpcode::Vec4Move)
                .Dst({position, SShaderWriteMask::Y, IRDataType::F32})
                .Src(-IRValue(position));
        });
    op.WithComponents(SShaderWriteMask::Z | SShaderWriteMask::W, [&] {
        op.Op(IROpcode::Vec4Move)
            .Dst({position, kAllComponents, IRDataType::U32})
            .Src(IRValue::Immediate(0u));
    });
    StoreMemoryResult(op, position, surface.Swizzle());
}

} // namespace OXA
