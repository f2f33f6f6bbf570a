// Compiles vertex shaders and runs their kernels:
//
//     VertexCompile vertex(RenderCoreFamily::FamA, COMPILER_CLIENT_TYPE::OpenGL);
//     vertex.shader->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     vertex.shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     vertex.Add(ILOpcode::Move, {ILRegister::Output, 0}, {{ILRegister::Input, 0}});
//     ASSERT_EQ(vertex.Compile(), ErrorCode::Success);
//     vertex.SetPayload(1, {1, 2, 3, 4}, {5, 6, 7, 8});
//     const Vertices vertices = vertex.Run();
#pragma once

#include "compiler/compiler.h"
#include "shader/vertex_compile_state.h"
#include "shader/vertex_output.h"
#include "shader/vertex_shader.h"
#include "shared/kernel/targets.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {

using Vec4 = std::array<float, 4>;

class VertexCompile
{
public:
    explicit VertexCompile(RenderCoreFamily family,
                           COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::OpenGL,
                           SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4)
        : family(family)
    {
        PLATFORM_STR platform = {};
        platform.renderCore = family;
        platform.product = family == RenderCoreFamily::FamA ? ProductFamily::Product13 : ProductFamily::KRT;
        compiler = MakeRef<CShaderCompiler>(client, platform);
        EXPECT_TRUE(Ok(DescribeHardware(platform, {}, compiler->flags, compiler->hardware)));
        shader = CVertexShader::Create(compiler.Get(), {}, version);
    }
    ~VertexCompile() { DeleteVertexOutput(output); }

    const RenderCoreFamily family;
    RefPtr<CShaderCompiler> compiler;
    RefPtr<CVertexShader> shader;
    SVertexCompileState state;
    SCompilerOutputVertexShader_FamA* output = nullptr;

    void Add(ILOpcode opcode, const SShaderDestinationRegisterToken& destination,
             const std::vector<SShaderSourceRegisterToken>& sources)
    {
        CShaderInstruction il;
        il.SetHeader(opcode);
        il.SetDestinationRegister(0, destination);
        for (uint32_t i = 0; i < sources.size(); ++i)
            il.SetSourceRegister(i, sources[i]);
        EXPECT_TRUE(Ok(shader->AddInstruction(il)));
    }
    ErrorCode Compile(OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        DeleteVertexOutput(output);
        return shader->Compile(level, state, output);
    }

    std::span<const uint8_t> Kernel() const
    {
        return {static_cast<const uint8_t*>(output->kernel), output->kernelBytes};
    }
};

} // namespace OXA::TestTools
