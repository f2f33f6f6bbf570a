// How many samples a surface has, and where in a pixel they lie, for both paths.
#pragma once

#include "ir/classes/stage/sample_positions.h"
#include "translate/common/typed_surfaces.h"

namespace OXA {

// What the answer to a question for samples says in component x. Earlier units tell surfaces with two samples
// by their layout alone, which stands in component w.
template <class Operation>
void CorrectSampleCount(Operation& op, uint32_t layout)
{
    if (op.setup.generation >= Generation::FamC)
        return;
    const SHardwareFlags& hardware = op.setup.hardware;
    const uint32_t first = hardware.Has(Workaround::MultisampleLayoutsFromFour);
    const auto correct = [&](uint32_t component, ILComparison comparison, uint32_t code, uint32_t count) {
        const IRTarget target(layout, SShaderWriteMask::X, IRDataType::U32);
        op.WithComponents(SShaderWriteMask::X, [&] {
            const uint32_t corrected = op.NewValue();
            op.Op(IROpcode::Vec4Move)
                .Dst({corrected, SShaderWriteMask::X, IRDataType::U32})
                .Src(IRValue::Immediate(count));
            op.ForEach([&] {
                op.Compare(IROpcode::Vec4CompareU32, comparison, IRValue(layout).Channel(component),
                           IRValue::Immediate(code));
                op.Select(target, IRValue(corrected).Channel(0), layout, 0);
            });
        });
    };
    if (hardware.Has(Workaround::TwoSamplesReportFour))
        correct(0, ILComparison::Equal, 2, 4);
    correct(3, ILComparison::GreaterEqual, 3 + first, 2);
    if (hardware.Has(Workaround::LayoutWithoutSamples))
        correct(3, ILComparison::Equal, 2 + first, 0);
}

// A value whose component x is the number of samples of the render target.
template <class Operation>
uint32_t CountTargetSamples(Operation& op)
{
    const uint32_t layout = op.NewValue();
    SamplerRequest question(op, IROpcode::SampleRasterizerInfo,
                            Sampling{.resource = ILRegister::Rasterizer, .stage = op.setup.stage});
    question.Send(layout);
    CorrectSampleCount(op, layout);
    return layout;
}

// The same of the surface that source 0 names.
template <class Operation>
uint32_t CountSamples(Operation& op)
{
    if (op.il.GetSourceRegister(0).kind == ILRegister::Rasterizer)
        return CountTargetSamples(op);
    const MemoryOperand memory = FindMemorySource(op.ir, op.setup, op.stage, op.il, 0);
    const uint32_t layout = op.NewValue();
    if (op.ir)
        LoadSampleLayout(op, memory, layout);
    CorrectSampleCount(op, layout);
    return layout;
}

// Eight positions fit into an immediate. The one that is meant goes to its upper end.
template <class Operation>
void ReadPositionNibble(Operation& op, uint32_t place, uint32_t into)
{
    constexpr uint32_t kNibblesInDword = 8;
    // Sixteen samples came later.
    const uint32_t dwords = op.setup.generation >= Generation::FamC ? std::size(kSamplePositions) : 2;
    const uint32_t distance = op.NewValue();
    const IRTarget target(distance, SShaderWriteMask::X);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4Not).Dst(target).Src(IRValue(place).Channel(0));
        op.Op(IROpcode::Vec4And).Dst(target).Src(distance).Src(IRValue::Immediate(kNibblesInDword - 1));
        op.Op(IROpcode::Vec4ShiftLeft).Dst(target).Src(distance).Src(IRValue::Immediate(2u));
    });
    for (const uint32_t axis : {0, 1}) {
        const auto positions = [&](uint32_t dword) {
            return IRValue::Immediate(axis == 0 ? kSamplePositions[dword].x : kSamplePositions[dword].y);
        };
        const IRTarget axisOf(into, static_cast<uint8_t>(1 << axis), IRDataType::U32);
        op.WithComponents(axisOf.writeMask, [&] {
            op.Op(IROpcode::Vec4Move).Dst(axisOf).Src(positions(dwords - 1));
            for (uint32_t dword = dwords - 1; dword-- > 0;) {
                op.Compare(IROpcode::Vec4CompareU32, ILComparison::GreaterEqual, IRValue(place).Channel(0),
                           IRValue::Immediate((dword + 1) * kNibblesInDword));
                op.Select(axisOf, into, positions(dword), 0);
            }
            op.Op(IROpcode::Vec4ShiftLeft).Dst(axisOf).Src(into).Src(IRValue(distance).Channel(0));
        });
    }
}

// Instructions of the scalar path write the table of FamC and FamD: a word for each position.
void ReadPositionTable(ScalarOperation& op, uint32_t place, uint32_t into);

// Writes the place of one of `count` samples, from the pixel's centre and in pixels, to components x and y of
// the value. Of count and sample, the first component is meant. A sample that the pixel lacks lies in the
// centre.
template <class Operation>
void FindSamplePosition(Operation& op, const IRValue& count, const IRValue& sample, uint32_t into)
{
    constexpr float kSixteenth = 0.0625f;
    const uint32_t place = op.NewValue();
    const IRTarget target(place, SShaderWriteMask::X, IRDataType::U32);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4AddS32).Dst(target).Src(count).Src(sample);
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::Less, sample.Channel(0), count.Channel(0));
        op.Select(target, place, IRValue::Immediate(0u), 0);
    });
    uint32_t signBits = 28;
    if constexpr (!Operation::kIsVec4) {
        if (op.setup.generation >= Generation::FamC) {
            signBits = 16;
            ReadPositionTable(op, place, into);
        }
    }
    if (signBits == 28)
        ReadPositionNibble(op, place, into);
    const IRTarget position(into, SShaderWriteMask::XY);
    op.WithComponents(SShaderWriteMask::XY, [&] {
        op.Op(IROpcode::Vec4ShiftRightSigned).Dst(position).Src(into).Src(IRValue::Immediate(signBits));
        op.Op(IROpcode::Vec4S32ToF32).Dst(position).Src(into);
        op.Op(IROpcode::Vec4Multiply).Dst(position).Src(into).Src(IRValue::Immediate(kSixteenth));
    });
}

// Of a resource or the render target, from the centre.
template <class Operation>
void TranslateSamplePosition(Operation& op)
{
    constexpr uint8_t kZW = SShaderWriteMask::Z | SShaderWriteMask::W;
    const uint32_t layout = CountSamples(op), position = op.NewValue();
    FindSamplePosition(op, layout, ReadMemorySource(op, 1), position);
    // Before FamC, they stay as the hardware has them.
    if (op.setup.generation >= Generation::FamC && op.stage.CountsLinesFromBelow())
        op.WithComponents(SShaderWriteMask::Y, [&] {
            op.Op(IROpcode::Vec4Move)
                .Dst({position, SShaderWriteMask::Y, IRDataType::F32})
                .Src(-IRValue(position));
        });
    op.WithComponents(kZW, [&] {
        op.Op(IROpcode::Vec4Move).Dst({position, kZW, IRDataType::U32}).Src(IRValue::Immediate(0u));
    });
    StoreMemoryResult(op, position, op.il.GetSourceRegister(0).Swizzle());
}

} // namespace OXA
