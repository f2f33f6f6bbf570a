// Fog of the fixed pipeline: mixes the client's colour into the first one of the program, by a distance that
// the state names.
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/outputs.h"

namespace OXA {
namespace {

// By SPixelFog::Formula.
constexpr IROpcode kFormulas[] = {IROpcode::None, IROpcode::PixelFogExponential,
                                  IROpcode::PixelFogExponentialSquared, IROpcode::PixelFogLinear};

// Channels of the translator's fog value.
constexpr uint32_t kInput = 0, kFactor = 1;

IRTarget Saturated(uint32_t reg)
{
    IRTarget target(reg, kAllComponents, IRDataType::F32);
    target.saturate = true;
    return target;
}

} // namespace

// The distance, or the factor itself, may come from the vertices.
void CPixelShaderTranslator::SetUpFog(ScalarOperation& op)
{
    if (!state_.fog.ReadsInput())
        return;
    fog_ = context_.TakeValue();
    const SPixelFog& fog = state_.fog;
    const AttributeChannel from = {fog.input, fog.channel, FogInterpolation(state_, *setup.program->inputs)};
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        Interpolate(op, from, op.RegisterOf(fog_, kInput, half), half);
}

void CPixelShaderTranslator::ApplyFog(ScalarOperation& op, const Outputs& outputs)
{
    const SPixelFog& fog = state_.fog;
    if (!fog.isApplied || !outputs.hasFirstColor)
        return;
    const uint32_t color = *outputs.targets[0].color;
    if (!fog.ReadsInput())
        fog_ = context_.TakeValue();
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t input = op.RegisterOf(fog_, kInput, half), factor = op.RegisterOf(fog_, kFactor, half);
        // The runtime of Direct3D 9 keeps them in the first two constants.
        const IRValue parameters(setup.client == COMPILER_CLIENT_TYPE::Direct3D9
                                     ? context_.constants(0)
                                     : PayloadRegister(PayloadKind::Fog, half));
        uint32_t distance = input;
        if (fog.coordinate == SPixelFog::Coordinate::W)
            distance = PayloadRegister(PayloadKind::SourceW, half);
        else if (fog.coordinate == SPixelFog::Coordinate::Depth)
            distance = outputs.depth ? op.RegisterOf(context_.outputs(outputs.depth->reg, 0, 0, 0),
                                                     outputs.depth->channel, half)
                                     : PayloadRegister(PayloadKind::SourceDepth, half);
        if (fog.formula != SPixelFog::Formula::None)
            op.One(kFormulas[static_cast<uint32_t>(fog.formula)], half)
                .Dst(factor)
                .Src(distance)
                .Src(parameters);
        else
            op.One(IROpcode::ScalarMove, half).Dst(Saturated(factor)).Src(input);
        for (uint32_t channel = 0; channel < 3; ++channel) {
            const uint32_t value = op.RegisterOf(color, channel, half);
            op.One(IROpcode::ScalarInterpolate, half)
                .Dst(value)
                .Src(factor)
                .Src(value)
                .Src(parameters.Element(channel));
        }
    }
}

} // namespace OXA
