// What mixes the components of a vector. Each is a register here, so that sums go step by step.
#include "translate/color_conversion.h"
#include "translate/common/arithmetic.h"
#include "translate/scalar/handlers.h"
#include "translate/stage_services.h"

#include <bit>

namespace OXA {
namespace {

// The sum of the first products, in component x of the value.
void SumProducts(ScalarOperation& op, uint32_t sum, const IRValue& a, const IRValue& b, uint32_t count)
{
    op.Intermediate(IROpcode::Vec4Multiply, sum).Src(a.Channel(0)).Src(b.Channel(0));
    for (uint32_t i = 1; i < count; ++i)
        op.Intermediate(IROpcode::Vec4MultiplyAdd, sum).Src(a.Channel(i)).Src(b.Channel(i)).Src(sum);
}

uint32_t ComponentCount(const ScalarOperation& op) { return std::popcount(op.row.components); }

} // namespace

// The homogeneous one has a product less than components: the last one of source 1 counts as it is.
void TranslateDotProduct(ScalarOperation& op)
{
    op.FetchFor(IROpcode::Vec4MultiplyAdd, 2, op.row.components);
    const IRValue a = op.Source(0), b = op.Source(1);
    const uint32_t sum = op.Scratch(0);
    const bool isHomogeneous = op.il.GetHeader().opcode == ILOpcode::DotHomogeneous;
    op.WithComponents(SShaderWriteMask::X, [&] {
        SumProducts(op, sum, a, b, ComponentCount(op) - isHomogeneous);
        if (isHomogeneous)
            op.Intermediate(IROpcode::Vec4Add, sum).Src(b.Channel(3)).Src(sum);
    });
    // Values that are copied as they are get one name, and no pass sees the copies.
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    const bool isPlain = !destination.saturate && destination.precision == ILPrecision::Full;
    op.Compute(isPlain ? IROpcode::RegisterMove : IROpcode::Vec4Move, IRDataType::F32)
        .Src(IRValue(sum).Channel(0));
    op.Store();
}

void TranslateNormalize(ScalarOperation& op)
{
    op.Fetch(1, op.row.components);
    const IRValue vector = op.Source(0);
    const IRValue plain(vector.reg, vector.swizzle);
    const uint32_t length = op.Scratch(0);
    op.WithComponents(SShaderWriteMask::X, [&] {
        SumProducts(op, length, plain, plain, ComponentCount(op));
        op.Intermediate(IROpcode::Vec4Rsqrt, length).Src(length);
    });
    op.Compute(IROpcode::Vec4Multiply).Src(vector).Src(IRValue(length).Channel(0));
    op.Store();
}

// One instruction has no form for operands of less than full precision.
void TranslateLerp(ScalarOperation& op)
{
    bool isReduced = op.il.GetDestinationRegister(0).precision != ILPrecision::Full;
    for (uint32_t i = 0; i < 3; ++i)
        isReduced |= op.il.GetSourceRegister(i).precision != ILPrecision::Full;
    if (!isReduced)
        return TranslateOperation(op);
    op.Fetch(3);
    const uint32_t difference = op.Scratch(0);
    op.Intermediate(IROpcode::Vec4Add, difference).Src(op.Source(1)).Src(-op.Source(2));
    op.Compute(IROpcode::Vec4MultiplyAdd).Src(difference).Src(op.Source(0)).Src(op.Source(2));
    op.Store();
}

void TranslateColorSpaceConversion(ScalarOperation& op)
{
    const SColorConversion* conversion = FindColorConversion(op.il);
    if (!conversion)
        return op.Refuse();
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    op.Fetch(1, SShaderWriteMask::XYZ);
    if (destination.Writes(3))
        op.LoadDestination(); // there is no fourth component in the result

    const bool toLuma = op.il.GetHeader().opcode == ILOpcode::RgbToYuv;
    IRValue color = op.Source(0);
    if (!toLuma) {
        const uint32_t centred = op.Scratch(0);
        for (uint32_t c = 0; c < 3; ++c)
            op.WithComponents(static_cast<uint8_t>(1 << c), [&] {
                op.Intermediate(IROpcode::Vec4Add, centred)
                    .Src(color)
                    .Src(IRValue::Immediate(-conversion->offsets[c]));
            });
        color = centred;
    }
    const uint32_t sum = op.Scratch(1), product = op.Scratch(2);
    for (uint32_t c = 0; c < 3; ++c) {
        if (!destination.Writes(c))
            continue;
        const float(&row)[3] = conversion->rows[c];
        op.WithComponents(SShaderWriteMask::X, [&] {
            op.Intermediate(IROpcode::Vec4Multiply, sum)
                .Src(color.Channel(0))
                .Src(IRValue::Immediate(row[0]));
            for (uint32_t i = 1; i < 3; ++i) {
                op.Intermediate(IROpcode::Vec4Multiply, product)
                    .Src(color.Channel(i))
                    .Src(IRValue::Immediate(row[i]));
                op.Intermediate(IROpcode::Vec4Add, sum).Src(sum).Src(product);
            }
        });
        IRTarget component(op.ResultTemporary(), destination);
        component.writeMask = 1 << c;
        component.saturate = true; // colours lie between 0 and 1
        const IRValue offset = IRValue::Immediate(toLuma ? conversion->offsets[c] : 0.0f);
        op.ComputeInto(component, IROpcode::Vec4Add).Src(IRValue(sum).Channel(0)).Src(offset);
    }
    op.Store();
}

// Some clients count the lines of their images from below.
void TranslateDerivative(ScalarOperation& op)
{
    const bool isVertical = op.row.lastSource == LastSource::Negated;
    op.Fetch(1);
    const IRValue value = op.Source(0);
    op.Compute(op.row.opcode).Src(isVertical && op.stage.CountsLinesFromBelow() ? -value : value);
    op.Store();
}

} // namespace OXA
