// Samples, gathers and texel loads.
#include "il/opcode_table.h"
#include "ir/program/scalar_contexts.h"
#include "translate/operand_location.h"
#include "translate/scalar/handlers.h"
#include "translate/scalar/operands.h"
#include "translate/scalar/sampler_request.h"
#include "translate/textures.h"
#include "translate/translator.h"

namespace OXA {
namespace {

constexpr uint8_t kW = SShaderWriteMask::W;

// The sources of one operation, without their modifiers.
class SampleSources
{
public:
    SampleSources(ScalarOperation& op, const TextureOperand& texture, const SampleOperands& operands,
                  IRDataType type)
        : op_(op)
    {
        uint8_t components[kSources] = {static_cast<uint8_t>((1 << texture.shape.coordinates) - 1)};
        if (operands.isProjected)
            components[0] |= kW;
        for (const SampledSource& source : operands.sources)
            if (texture.sampling.HasParameter(source.parameter))
                components[source.source] |= static_cast<uint8_t>(1 << source.component);
        for (uint32_t i = 0; i < kSources; ++i)
            if (components[i] != 0)
                values_[i] = Read(i, components[i], type);
    }
    const IRValue& operator[](uint32_t source) const { return values_[source]; }

private:
    static constexpr uint32_t kSources = 6;

    IRValue Read(uint32_t source, uint8_t components, IRDataType type)
    {
        op_.FetchSource(source, components);
        const IRValue value = op_.Source(source);
        if (!value.negate && !value.absolute)
            return value;
        const uint32_t plain = op_.SourceTemporary(source);
        op_.WithComponents(components, [&] {
            op_.Op(IROpcode::ScalarMove).Dst({plain, components, type}).Src(value);
        });
        return plain;
    }

    ScalarOperation& op_;
    IRValue values_[kSources] = {0, 0, 0, 0, 0, 0};
};

std::optional<uint32_t> ReadIndexOf(ScalarOperation& op, uint32_t source)
{
    if (!op.il.GetSourceRegister(source).hasAccess)
        return {};
    const uint32_t index = op.FetchedSource(source);
    ReadTableIndex(op, source, index);
    return index;
}

void StoreTexel(ScalarOperation& op, uint32_t texel, const SShaderSourceRegisterToken& texture)
{
    const IRDataType type = op.il.GetDestinationRegister(0).saturate ? IRDataType::F32 : IRDataType::None;
    op.Compute(IROpcode::Vec4Move, type).Src(IRValue(texel, texture.Swizzle()));
    op.Store();
}

} // namespace

void TranslateSample(ScalarOperation& op)
{
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const uint32_t resource = GetOpcodeResourceSourceIndex(header);
    const uint32_t sampler = GetOpcodeSamplerSourceIndex(header);
    TextureOperand texture = FindTexture(op.ir, op.setup, op.stage, op.il, resource);
    SRegisterBinding samplerPlace;
    op.ir.Check(GetSourceOperandLocation(op.stage, op.il, sampler, samplerPlace));
    texture.sampling.sampler = samplerPlace.number;

    const SampleOperands operands = OperandsOfSample(header.opcode);
    for (const SampledSource& source : operands.sources)
        texture.sampling.hasClamp |= source.parameter == SamplerParameter::Clamp;
    const SampleSources sources(op, texture, operands, IRDataType::F32);

    SamplerRequest request(op, op.row.opcode, texture.sampling);
    request.SetCoordinates(sources[0]);
    for (const SampledSource& source : operands.sources)
        request.Set(source.parameter, sources[source.source].Channel(source.component));
    request.SetIndices(ReadIndexOf(op, resource), ReadIndexOf(op, sampler));
    const uint32_t texel = op.Scratch(0);
    request.Send(texel);
    StoreTexel(op, texel, op.il.GetSourceRegister(resource));
}

} // namespace OXA
