// The inputs of each pixel, in front of the program.
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/translator.h"

namespace OXA {
namespace {

constexpr uint32_t kPlaneElements = 4;

uint8_t MaskFor(SHADER_CHANNEL channel) { return static_cast<uint8_t>(MaskOf(channel)); }

} // namespace

void CPixelShaderTranslator::SetUpInputs(ScalarOperation& op)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        for (const SHADER_CHANNEL channel : kChannels)
            if (inputs.IsDeclared(reg) && OXA::Contains(inputs.GetMask(reg), channel))
                SetUpChannel(op, reg, channel);
}

void CPixelShaderTranslator::SetUpChannel(ScalarOperation& op, uint32_t reg, SHADER_CHANNEL channel)
{
    const SHADER_USAGE usage = setup.program->inputs->GetUsage(reg, channel);
    const uint32_t into = context_.inputs(reg, 0, 0, 0);
    if (IsInPhase() && (usage == SHADER_USAGE::SampleIndex || usage == SHADER_USAGE::SamplePosition))
        return SetUpSampleOfPhase(op, into, channel, usage);
    switch (usage) {
    case SHADER_USAGE::Position:
        SetUpPosition(op, into, channel);
        if (IsInPhase() && channel <= SHADER_CHANNEL::Y && shader_.properties->isPositionCenter)
            MoveToSample(op, into, channel);
        return;
    case SHADER_USAGE::FrontFacing:
        return SetUpFrontFacing(op, into, channel);
    case SHADER_USAGE::SampleIndex:
        return SetUpSampleIndex(op, into, channel);
    case SHADER_USAGE::SamplePosition:
        return SetUpSamplePosition(op, into, channel);
    case SHADER_USAGE::PixelHeaderValue:
        return SetUpHelperMark(op, into, channel);
    default:
        return SetUpAttribute(op, reg, channel, usage);
    }
}

// The hardware gives each attribute as a plane over the primitive: two channels in a register, with four
// elements each. The last of them is the value where nothing is interpolated.
void CPixelShaderTranslator::Interpolate(ScalarOperation& op, const AttributeChannel& from, uint32_t into,
                                         uint32_t half)
{
    constexpr uint32_t kConstantElement = 3;
    const IRValue setUp(context_.attributeSetup(from.input, from.channel / 2));
    const PayloadKind positions = PositionsOf(from.mode);
    if (positions != PayloadKind::None)
        InterpolateBy(op, PayloadRegister(positions, half), from, into, half);
    else
        op.One(IROpcode::BroadcastElement, half)
            .Dst(into)
            .Src(setUp.Element(from.channel % 2 * kPlaneElements + kConstantElement));
}

void CPixelShaderTranslator::InterpolateBy(ScalarOperation& op, uint32_t weights,
                                           const AttributeChannel& from, uint32_t into, uint32_t half)
{
    const IRValue setUp(context_.attributeSetup(from.input, from.channel / 2));
    op.One(IROpcode::ScalarPlane, half)
        .Dst(into)
        .Src(setUp.Element(from.channel % 2 * kPlaneElements))
        .Src(weights);
}

void CPixelShaderTranslator::SetUpAttribute(ScalarOperation& op, uint32_t reg, SHADER_CHANNEL channel,
                                            SHADER_USAGE usage)
{
    const auto number = static_cast<uint32_t>(channel);
    const AttributeChannel from = {reg, number,
                                   ResolveInterpolation(state_, *setup.program->inputs, reg, channel)};
    const bool isHalved = usage == SHADER_USAGE::PrimitiveID && state_.halvesPrimitiveId &&
                          PositionsOf(from.mode) == PayloadKind::None;
    // Its place for fog is empty: the client's state has the distance.
    const bool isFog = usage == SHADER_USAGE::SecondaryColor && channel == SHADER_CHANNEL::W &&
                       state_.fog.isApplied && setup.client == COMPILER_CLIENT_TYPE::OpenGL;
    op.ForEachRegister(MaskFor(channel), [&](uint32_t, uint32_t half) {
        const uint32_t into = op.RegisterOf(context_.inputs(reg, 0, 0, 0), number, half);
        if (isFog) {
            op.One(IROpcode::ScalarMove, half).Dst(into).Src(IRValue::Immediate(0u));
            return;
        }
        Interpolate(op, from, into, half);
        if (isHalved)
            op.One(IROpcode::ScalarShiftRight, half).Dst(into).Src(into).Src(IRValue::Immediate(1u));
    });
}

void CPixelShaderTranslator::SetUpPosition(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel)
{
    const auto number = static_cast<uint32_t>(channel);
    const bool isOpenGL = setup.client == COMPILER_CLIENT_TYPE::OpenGL;
    op.ForEachRegister(MaskFor(channel), [&](uint32_t, uint32_t half) {
        const uint32_t result = op.RegisterOf(into, number, half);
        // Only the last operand may be a number.
        const auto add = [&](const IRValue& value) {
            op.One(IROpcode::ScalarAdd, half).Dst(result).Src(result).Src(value);
        };
        switch (channel) {
        case SHADER_CHANNEL::Z:
            op.One(IROpcode::RegisterMove, half)
                .Dst(result)
                .Src(PayloadRegister(PayloadKind::SourceDepth, half));
            return;
        case SHADER_CHANNEL::W:
            op.One(isOpenGL ? IROpcode::ScalarReciprocal : IROpcode::RegisterMove, half)
                .Dst(result)
                .Src(PayloadRegister(PayloadKind::SourceW, half));
            return;
        default:
            break;
        }
        const bool isY = channel == SHADER_CHANNEL::Y;
        op.One(isY ? IROpcode::PixelPositionY : IROpcode::PixelPositionX, half)
            .Dst(result)
            .Dst(context_.translated.Take(1))
            .Src(PayloadRegister(PayloadKind::PixelHeader, half));
        if (isY && TurnsPositions()) {
            const IRValue height(PayloadRegister(PayloadKind::PositionCoverage, half));
            op.One(IROpcode::ScalarAdd, half).Dst(result).Src(height.Element(0)).Src(-IRValue(result));
        }
        if (!shader_.properties->isPositionCenter)
            return;
        if (payload_.positionOffset == PixelPlace::Center || IsInPhase()) // whose samples have their own
            return add(IRValue::Immediate(0.5f));
        const uint32_t offset = context_.translated.Take(context_.registersPerValue);
        op.One(isY ? IROpcode::PixelSampleOffsetY : IROpcode::PixelSampleOffsetX, half)
            .Dst(offset)
            .Src(PayloadRegister(PayloadKind::PositionOffset, half));
        const bool isTurned = isY && TurnsPositions();
        add(isTurned ? -IRValue(offset) : offset);
        if (isTurned)
            add(IRValue::Immediate(1.0f));
    });
}

void CPixelShaderTranslator::SetUpFrontFacing(ScalarOperation& op, uint32_t into, SHADER_CHANNEL channel)
{
    const bool isSign = setup.client == COMPILER_CLIENT_TYPE::Direct3D9;
    const IRDataType type = isSign ? IRDataType::F32 : IRDataType::U32;
    const IRValue front = isSign ? IRValue::Immediate(1.0f) : IRValue::Immediate(~0u);
    const IRValue back = isSign ? IRValue::Immediate(-1.0f) : IRValue::Immediate(0u);
    op.ForEachRegister(MaskFor(channel), [&](uint32_t, uint32_t half) {
        const IRTarget result(op.RegisterOf(into, static_cast<uint32_t>(channel), half), kAllComponents,
                              type);
        const uint32_t flag = context_.frontFacing(half, 0);
        op.One(IROpcode::PixelFrontFacing, half).Src(context_.threadHeader()).ExtraDst(flag);
        op.One(IROpcode::ScalarMove, half).Dst(result).Src(front);
        op.One(IROpcode::ScalarSelect, half).Dst(result).Src(result.reg).Src(back).ExtraSrc(flag);
    });
}

} // namespace OXA
