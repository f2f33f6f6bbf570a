// Points that the client wants round. Pixels outside the circle are discarded, and those on its edge get as
// much less alpha as the circle leaves uncovered.
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"

namespace OXA {
namespace {

constexpr auto kX = SShaderWriteMask::X;

// Squared distances from the circle, positive inside, and where coverage changes between its steps.
struct PointEdge
{
    IRValue radius;    // squared
    IRValue inside;    // covered from here on
    IRValue outside;   // not covered before
    IRValue outerStep; // on the edge
    IRValue innerStep;
};

std::optional<uint32_t> FindPosition(const CShaderInputDecl& inputs)
{
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        if (inputs.IsDeclared(reg) && inputs.GetUsage(reg, SHADER_CHANNEL::X) == SHADER_USAGE::Position)
            return reg;
    return {};
}

PointEdge EdgeFromDriver(const IRValue& parameters)
{
    return {parameters.Element(0), parameters.Element(4), parameters.Element(5), parameters.Element(6),
            parameters.Element(7)};
}

// The vertex shader left the width of the edge and the square of the radius behind the centre.
PointEdge EdgeFromInput(ScalarOperation& op, const IRValue& center)
{
    const auto sum = [&](const IRValue& a, float b) {
        const uint32_t result = op.context.TakeValue();
        op.Op(IROpcode::ScalarAdd).Dst({result, kX}).Src(a).Src(IRValue::Immediate(b));
        return IRValue(result);
    };
    const IRValue width = center.Channel(2);
    const uint32_t half = op.context.TakeValue();
    op.Op(IROpcode::ScalarMultiply).Dst({half, kX}).Src(width).Src(IRValue::Immediate(0.5f));
    return {center.Channel(3), sum(width, -0.25f), sum(-width, -0.25f), sum(-IRValue(half), -0.0625f),
            sum(half, -0.0625f)};
}

} // namespace

void CPixelShaderTranslator::RoundPoints(ScalarOperation& op, bool onlyDiscards)
{
    if (!state_.roundsPoints)
        return;
    const std::optional<uint32_t> position = FindPosition(*setup.program->inputs);
    if (!position)
        return op.Refuse();
    const IRValue center(context_.inputs(setup.program->extraAttributeOutput, 0, 0, 0));
    const PointEdge edge = state_.hasPointSizeInInput
                               ? EdgeFromInput(op, center)
                               : EdgeFromDriver(PayloadRegister(PayloadKind::Pixel19, 0));

    const IRValue offset(context_.TakeValue()), depth(context_.TakeValue());
    op.Op(IROpcode::ScalarAdd)
        .Dst({offset.reg, SShaderWriteMask::XY})
        .Src(context_.inputs(*position, 0, 0, 0))
        .Src(-center);
    if (!shader_.properties->isPositionCenter)
        op.Op(IROpcode::ScalarAdd)
            .Dst({offset.reg, SShaderWriteMask::XY})
            .Src(offset)
            .Src(IRValue::Immediate(0.5f));
    op.Op(IROpcode::ScalarMultiply).Dst({depth.reg, kX}).Src(offset).Src(offset);
    op.Op(IROpcode::ScalarMultiplyAdd)
        .Dst({depth.reg, kX})
        .Src(offset.Channel(1))
        .Src(offset.Channel(1))
        .Src(depth);
    op.Op(IROpcode::ScalarAdd).Dst({depth.reg, kX}).Src(edge.radius).Src(-depth);

    const auto number = [](float value) { return IRValue::Immediate(value); };
    const auto constant = [&](float value) {
        const uint32_t result = context_.TakeValue();
        op.Op(IROpcode::ScalarMove).Dst({result, kX, IRDataType::F32}).Src(number(value));
        return result;
    };
    const auto choose = [&](ILComparison comparison, const IRValue& limit, uint32_t value,
                            const IRValue& otherwise) {
        op.WithComponents(kX, [&] { op.Compare(IROpcode::Vec4Compare, comparison, depth, limit); });
        op.Select({value, kX}, value, otherwise, op.Flag());
        return value;
    };
    op.WithComponents(kX, [&] {
        KeepPixelsWhere(op, IROpcode::Vec4Compare, ILComparison::GreaterEqual, depth, edge.outside);
    });
    if (onlyDiscards)
        return;
    const uint32_t outer = choose(ILComparison::Less, edge.outerStep, constant(0.125f), number(0.375f));
    const uint32_t inner = choose(ILComparison::Less, edge.innerStep, constant(0.625f), number(0.875f));
    choose(ILComparison::Less, number(0.0f), outer, number(0.5f));
    choose(ILComparison::Greater, number(0.0f), inner, outer);
    const uint32_t coverage = choose(ILComparison::GreaterEqual, edge.inside, constant(1.0f), inner);

    for (uint32_t reg = 0; reg < CPixelShader::kOutputs; ++reg) {
        if (!shader_.IsRenderTarget(reg))
            continue;
        const uint32_t color = context_.outputs(reg, 0, 0, 0);
        op.Op(IROpcode::ScalarMultiply)
            .Dst({color, SShaderWriteMask::W})
            .Src(color)
            .Src(IRValue(coverage).Channel(0));
    }
}

} // namespace OXA
