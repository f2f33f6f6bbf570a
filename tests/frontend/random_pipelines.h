// Pipelines of Direct3D 12 for random programs, which find everything where the other clients have it.
#pragma once

#include "frontend/direct3d12_client.h"
#include "frontend/random_shaders.h"

namespace OXA::TestTools::RandomShaders {

inline void BindResources(Direct3D12Client& client)
{
    client.description.driverSurfaces[0] = kThreadRecords;
    client.description.driverSurfaces[1] = kRecordCount;
    client.Bind(D3D12RangeType::ShaderResources, SPipelineBinding::Kind::ShaderResources,
                RandomBytecode::kTexture, RandomBytecode::kTextures + RandomBytecode::kBuffers,
                kFirstResource + RandomBytecode::kTexture);
    client.Bind(D3D12RangeType::ShaderResources, SPipelineBinding::Kind::ShaderResources,
                RandomBytecode::kFirstChosen, RandomBytecode::kMostChosen,
                kFirstResource + RandomBytecode::kFirstChosen, 1);
    client.BindSamplers(RandomBytecode::kSamplers);
}
// With the first constant buffer in the payload, behind so many dwords of another one.
inline void BindEverything(Direct3D12Client& client, std::optional<uint32_t> passed = {})
{
    using Kind = SPipelineBinding::Kind;
    constexpr uint32_t kOther = RandomBytecode::kConstantBuffers;
    const uint32_t first = passed ? 1 : 0;
    client.Bind(D3D12RangeType::ConstantBuffers, Kind::ConstantBuffers, first, kOther - first,
                kFirstConstantBuffer + first);
    if (passed) {
        client.BindConstants(kOther, *passed);
        client.BindConstants(0, 4 * RandomBytecode::kRows);
    }
    client.Bind(D3D12RangeType::UnorderedAccessViews, Kind::UnorderedAccessViews, RandomBytecode::kView,
                RandomBytecode::kPlaneView, kFirstView + RandomBytecode::kView);
    BindResources(client);
}

// Threads get a register with the place of the samplers, which lie further apart there.
constexpr uint32_t kSamplers = 0x3000, kPipelineStep = 64, kSamplerStep = 16;
constexpr uint32_t kUsualSamplers = kSamplers + RandomBytecode::kSampler * (kPipelineStep - kSamplerStep);

// --- Stages before pixels

// Programs may not choose among values of the payload.
inline std::optional<uint32_t> FindRootConstants(const Program& program)
{
    return program.choosesRows ? std::nullopt : std::optional(program.statements % 8);
}

// What the pipeline puts behind the driver's own values.
inline std::vector<uint32_t> PreparedFor(const Program& program)
{
    constexpr size_t kRegister = 8;
    std::vector<uint32_t> values;
    if (const std::optional<uint32_t> passed = FindRootConstants(program)) {
        values.resize(*passed);
        for (uint32_t row = 0; row < RandomBytecode::kRows; ++row)
            std::ranges::copy(RandomBytecode::ConstantOf(row), std::back_inserter(values));
        values.resize((values.size() + kRegister - 1) / kRegister * kRegister);
    }
    values.push_back(kSamplers);
    values.resize(values.size() + kRegister - 1);
    return values;
}

inline std::vector<Vec4> PayloadFor(const Program& program, const Target& target,
                                    const Direct3DClient& client, const SCompilerOutputCommon& output)
{
    std::vector<float> values = client.GatheredConstants(output);
    if (target.hasPipeline)
        for (const uint32_t value : PreparedFor(program))
            values.push_back(std::bit_cast<float>(value));
    return RowsOf(values);
}

// With the function of that stage.
inline bool Compile(Program& program, const Target& target, const Direct3DClient& client,
                    SD3D10CompilerFunctions::Compile SD3D10CompilerFunctions::*compile,
                    SD3D12CompilerFunctions::Compile SD3D12CompilerFunctions::*compileForPipeline,
                    SCompilerOutputCommon*& output)
{
    LimitRegisters(program, *client.compiler);
    if (!target.hasPipeline)
        return (client.functions.*compile)(client.compiler, program.bytecode.Tokens(), nullptr,
                                           &program.profiling, target.level, &output);
    Direct3D12Client newer(target.family);
    LimitRegisters(program, *newer.compiler);
    BindEverything(newer, FindRootConstants(program));
    return (newer.functions.*compileForPipeline)(newer.compiler, program.bytecode.Tokens(), newer.Pipeline(),
                                                 nullptr, &program.profiling, target.level, &output);
}

} // namespace OXA::TestTools::RandomShaders
