#include "shared/il_textures.h"

#include "shared/kernel/samples.h"

#include <algorithm>

namespace OXA::TestTools {

SHADER_RESOURCE_TYPE TypeOfTexture(uint32_t number)
{
    return number == 0 ? SHADER_RESOURCE_TYPE::Texture2D : SHADER_RESOURCE_TYPE::Texture3D;
}

ILInterpreter::Vector SampleTexture(const CShaderInstruction& il,
                                    const std::vector<ILInterpreter::Vector>& sources)
{
    return SampleTextureAt(sources[1][0], il, sources);
}

ILInterpreter::Vector SampleTextureAt(uint32_t number, const CShaderInstruction& il,
                                      const std::vector<ILInterpreter::Vector>& sources)
{
    using enum SampleOperation;
    using P = SampleParameter;
    struct Row
    {
        ILOpcode opcode;
        SampleOperation operation;
        SampleLevel level;
        std::vector<std::tuple<P, uint32_t, uint32_t>> parameters; // source and component
    };
    static const Row kRows[] = {
        {ILOpcode::LoadTexel, Load, SampleLevel::Given, {{P::Level, 0, 3}}},
        {ILOpcode::Sample, Sample, SampleLevel::Implicit, {}},
        {ILOpcode::SampleBias, Sample, SampleLevel::Biased, {{P::Bias, 3, 0}}},
        {ILOpcode::SampleLevel, Sample, SampleLevel::Given, {{P::Level, 3, 0}}},
        {ILOpcode::SampleCompare, Compare, SampleLevel::Implicit, {{P::Reference, 3, 0}}},
        {ILOpcode::SampleCompareLevel, Compare, SampleLevel::Given, {{P::Reference, 3, 0}, {P::Level, 0, 3}}},
        {ILOpcode::SampleCompareLevelZero, Compare, SampleLevel::Given, {{P::Reference, 3, 0}}},
        {ILOpcode::SampleGradient,
         Sample,
         SampleLevel::Gradients,
         {{P::DuDx, 3, 0},
          {P::DvDx, 3, 1},
          {P::DrDx, 3, 2},
          {P::DuDy, 4, 0},
          {P::DvDy, 4, 1},
          {P::DrDy, 4, 2}}},
        {ILOpcode::Gather, Gather, SampleLevel::Implicit, {}},
        {ILOpcode::GatherCompare, GatherCompare, SampleLevel::Implicit, {{P::Reference, 3, 0}}},
    };
    const Row& row = *std::ranges::find(kRows, il.GetHeader().opcode, &Row::opcode);
    const uint32_t coordinates = sources[1][0] + 2;
    SampleRequest request{row.operation, row.level, kFirstTexture + number};
    const auto set = [&](P parameter, uint32_t value) {
        request[parameter] = row.operation != Load && value == 0x80000000 ? 0 : value;
    };
    if (row.operation != Load)
        request.sampler = sources[2][0];
    if (row.operation == Gather)
        request.gatheredChannel = il.GetSourceRegister(2).Selector(0);
    for (uint32_t c = 0; c < coordinates; ++c)
        set(static_cast<P>(static_cast<uint32_t>(P::U) + c), sources[0][c]);
    for (const auto& [parameter, source, component] : row.parameters)
        if ((parameter != P::DrDx && parameter != P::DrDy) || coordinates > 2)
            set(parameter, sources[source][component]);
    return {request.Component(0), request.Component(1), request.Component(2), request.Component(3)};
}

} // namespace OXA::TestTools
