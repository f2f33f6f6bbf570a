// Pipelines of Direct3D 12 for random programs, which find everything where the other clients have it.
#pragma once

#include "frontend/direct3d12_client.h"
#include "frontend/random_shaders.h"

namespace OXA::TestTools::RandomShaders {

inline void BindResources(Direct3D12Client& client)
{
    client.Bind(D3D12RangeType::ShaderResources, SPipelineBinding::Kind::ShaderResources,
                RandomBytecode::kTexture, RandomBytecode::kTextures + RandomBytecode::kBuffers,
                kFirstResource + RandomBytecode::kTexture);
    client.Bind(D3D12RangeType::ShaderResources, SPipelineBinding::Kind::ShaderResources,
                RandomBytecode::kFirstChosen, RandomBytecode::kMostChosen,
                kFirstResource + RandomBytecode::kFirstChosen, 1);
    client.BindSamplers(RandomBytecode::kSamplers);
}
inline void BindEverything(Direct3D12Client& client)
{
    using Kind = SPipelineBinding::Kind;
    client.Bind(D3D12RangeType::ConstantBuffers, Kind::ConstantBuffers, 0, RandomBytecode::kConstantBuffers,
                kFirstConstantBuffer);
    client.Bind(D3D12RangeType::UnorderedAccessViews, Kind::UnorderedAccessViews, RandomBytecode::kView,
                RandomBytecode::kPlaneView, kFirstView + RandomBytecode::kView);
    BindResources(client);
}

// Threads get a register with the place of the samplers, which lie further apart there.
constexpr uint32_t kSamplers = 0x3000, kPipelineStep = 64, kSamplerStep = 16;
constexpr uint32_t kUsualSamplers = kSamplers + RandomBytecode::kSampler * (kPipelineStep - kSamplerStep);

// What threads of the stages before pixels get behind the driver's own values.
inline std::vector<Vec4> PayloadFor(const Target& target, const Direct3DClient& client,
                                    const SCompilerOutputCommon& output)
{
    std::vector<Vec4> rows = RowsOf(client.GatheredConstants(output));
    if (target.hasPipeline)
        rows.insert(rows.end(), {{std::bit_cast<float>(kSamplers)}, {}});
    return rows;
}

// With the function of that stage.
inline bool Compile(Program& program, const Target& target, const Direct3DClient& client,
                    SD3D10CompilerFunctions::Compile SD3D10CompilerFunctions::*compile,
                    SD3D12CompilerFunctions::Compile SD3D12CompilerFunctions::*compileForPipeline,
                    SCompilerOutputCommon*& output)
{
    if (!target.hasPipeline) {
        const SShaderProfilingInfo profiling = ProfilingFor(target);
        return (client.functions.*compile)(client.compiler, program.bytecode.Tokens(), nullptr, &profiling,
                                           target.level, &output);
    }
    Direct3D12Client newer(target.family);
    BindEverything(newer);
    return (newer.functions.*compileForPipeline)(newer.compiler, program.bytecode.Tokens(), newer.Pipeline(),
                                                 nullptr, nullptr, target.level, &output);
}

} // namespace OXA::TestTools::RandomShaders
