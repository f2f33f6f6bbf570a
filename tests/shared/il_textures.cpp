#include "shared/il_textures.h"

#include "il/opcode_table.h"
#include "shared/kernel/samples.h"

#include <algorithm>
#include <bit>

namespace OXA::TestTools {

namespace {

using P = SampleParameter;

struct ParameterSource
{
    P parameter;
    uint32_t source, component = 0;
};
struct Row
{
    ILOpcode opcode;
    SampleOperation operation;
    SampleLevel level;
    std::vector<ParameterSource> parameters;
    bool isProjected = false;
};

const std::vector<Row>& Rows()
{
    using Il = ILOpcode;
    using Op = SampleOperation;
    using Level = SampleLevel;
    static const std::vector<ParameterSource> kGradients = {
        {P::DuDx, 3, 0}, {P::DvDx, 3, 1}, {P::DrDx, 3, 2}, {P::DuDy, 4, 0}, {P::DvDy, 4, 1}, {P::DrDy, 4, 2}};
    const auto gradientsAnd = [](P parameter) {
        std::vector<ParameterSource> parameters = kGradients;
        parameters.push_back({parameter, 5});
        return parameters;
    };
    static const std::vector<Row> kRows = {
        {Il::LoadTexel, Op::Load, Level::Given, {{P::Level, 0, 3}}},
        {Il::Sample, Op::Sample, Level::Implicit, {}},
        {Il::SampleClamp, Op::Sample, Level::Implicit, {{P::Clamp, 3}}},
        {Il::SampleBias, Op::Sample, Level::Biased, {{P::Bias, 3}}},
        {Il::SampleBiasClamp, Op::Sample, Level::Biased, {{P::Bias, 3}, {P::Clamp, 4}}},
        {Il::SampleLevel, Op::Sample, Level::Given, {{P::Level, 3}}},
        {Il::SampleGradient, Op::Sample, Level::Gradients, kGradients},
        {Il::SampleGradientClamp, Op::Sample, Level::Gradients, gradientsAnd(P::Clamp)},
        {Il::SampleProjected, Op::Sample, Level::Implicit, {}, true},
        {Il::SampleBiasProjected, Op::Sample, Level::Biased, {{P::Bias, 3}}, true},
        {Il::SampleLevelProjected, Op::Sample, Level::Given, {{P::Level, 3}}, true},
        {Il::SampleCompare, Op::Compare, Level::Implicit, {{P::Reference, 3}}},
        {Il::SampleCompareClamp, Op::Compare, Level::Implicit, {{P::Reference, 3}, {P::Clamp, 4}}},
        {Il::SampleCompareBias, Op::Compare, Level::Biased, {{P::Reference, 3}, {P::Bias, 0, 3}}},
        {Il::SampleCompareLevel, Op::Compare, Level::Given, {{P::Reference, 3}, {P::Level, 0, 3}}},
        {Il::SampleCompareLevelZero, Op::Compare, Level::Given, {{P::Reference, 3}}},
        {Il::SampleCompareProjected, Op::Compare, Level::Implicit, {{P::Reference, 3}}, true},
        {Il::SampleCompareBiasProjected, Op::Compare, Level::Biased, {{P::Bias, 3}, {P::Reference, 4}}, true},
        {Il::SampleCompareLevelProjected,
         Op::Compare,
         Level::Given,
         {{P::Level, 3}, {P::Reference, 4}},
         true},
        {Il::Gather, Op::Gather, Level::Implicit, {}},
        {Il::GatherCompare, Op::GatherCompare, Level::Implicit, {{P::Reference, 3}}},
        {Il::GatherOffset, Op::Gather, Level::Implicit, {{P::OffsetU, 1, 0}, {P::OffsetV, 1, 1}}},
        {Il::GatherOffsetCompare,
         Op::GatherCompare,
         Level::Implicit,
         {{P::OffsetU, 1, 0}, {P::OffsetV, 1, 1}, {P::Reference, 4}}},
    };
    return kRows;
}

// Of gathers, these bits count.
uint32_t OffsetIn(uint32_t value) { return static_cast<uint32_t>(static_cast<int32_t>(value << 26) >> 26); }

} // namespace

ILInterpreter::Vector SampleTexture(const CShaderInstruction& il,
                                    const std::vector<ILInterpreter::Vector>& sources)
{
    return SampleTextureAt(sources[GetOpcodeResourceSourceIndex(il.GetHeader())][0], il, sources);
}

ILInterpreter::Vector SampleTextureAt(uint32_t number, const CShaderInstruction& il,
                                      const std::vector<ILInterpreter::Vector>& sources)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    const Row& row = *std::ranges::find(Rows(), header.opcode, &Row::opcode);
    const SampledShape& shape = kTextureShapes[sources[GetOpcodeResourceSourceIndex(header)][0]];
    const uint32_t samplerSource = GetOpcodeSamplerSourceIndex(header), directions = shape.Directions();
    SampleRequest request{row.operation, row.level, kFirstTexture + number};
    const auto divided = [&](uint32_t value) {
        return std::bit_cast<uint32_t>(std::bit_cast<float>(value) *
                                       (1 / std::bit_cast<float>(sources[0][3])));
    };
    const auto set = [&](P parameter, uint32_t value) {
        request[parameter] = row.operation != SampleOperation::Load && value == 0x80000000 ? 0 : value;
    };
    if (samplerSource != 0)
        request.sampler = sources[samplerSource][0];
    if (row.operation == SampleOperation::Gather)
        request.gatheredChannel = il.GetSourceRegister(samplerSource).Selector(0);
    const int32_t offsets[] = {il.GetSourceAddressOffsetU(), il.GetSourceAddressOffsetV(),
                               il.GetSourceAddressOffsetW()};
    for (uint32_t c = 0; c < shape.coordinates; ++c) {
        const bool isDivided = row.isProjected && c < directions;
        set(static_cast<P>(static_cast<uint32_t>(P::U) + c),
            isDivided ? divided(sources[0][c]) : sources[0][c]);
        if (c < directions && il.GetSourceRegister(0).hasAddressOffsets)
            request.Set(static_cast<P>(static_cast<uint32_t>(P::OffsetU) + c), offsets[c]);
    }
    for (const auto& [parameter, source, component] : row.parameters) {
        const uint32_t value = sources[source][component];
        const bool isV = parameter == P::DvDx || parameter == P::DvDy,
                   isR = parameter == P::DrDx || parameter == P::DrDy;
        if (parameter == P::OffsetU || parameter == P::OffsetV)
            request[parameter] = OffsetIn(value);
        else if (!(isV && directions < 2) && !(isR && directions < 3))
            set(parameter, parameter == P::Reference && row.isProjected ? divided(value) : value);
    }
    return request.Components();
}

} // namespace OXA::TestTools
