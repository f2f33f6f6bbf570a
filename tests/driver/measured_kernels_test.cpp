// Clients measure the threads of any stage that pass their filters. The others run a kernel of their own.
#include "device/compiler.h"
#include "driver/domain_output.h"
#include "driver/geometry_output.h"
#include "shader/domain_shader.h"
#include "shader/geometry_shader.h"
#include "shader/vertex_compile_state.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// Keeps a shader together with the compiler it was created from. For one family and client, two of
// these differ in the profiling mode alone, so a difference in code size comes from measuring.
template <class Shader>
struct MeasuredShader
{
    MeasuredShader(RenderCoreFamily family, COMPILER_CLIENT_TYPE client, bool isMeasured)
        : compiler(MakeRef<CShaderCompiler>(client, TestTools::PlatformOf(family)))
    {
        EXPECT_TRUE(Ok(DescribeHardware(compiler->platform, {}, compiler->flags, compiler->hardware)));
        shader = Shader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V4);
        shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
        // A plain shader keeps the mode it was created with, while the filter below goes to both
        // kinds.
        if (isMeasured)
            shader->profiling.mode = ProfilingMode::ComputeThreads;
        shader->profiling.filters = 1;
    }
    // Declared ahead of the shader and so destroyed after it, since Create was handed the bare
    // pointer.
    const RefPtr<CShaderCompiler> compiler;
    RefPtr<Shader> shader;
};

// Move is the one opcode that gets operands here: it copies output 0 to itself, so the program
// needs no inputs. Other opcodes go in with their header alone.
ErrorCode AddInstruction(CShader& shader, ILOpcode opcode)
{
    CShaderInstruction il;
    il.SetHeader(opcode);
    if (opcode == ILOpcode::Move) {
        il.SetDestinationRegister(0, {ILRegister::Output, 0});
        il.SetSourceRegister(0, {ILRegister::Output, 0});
    }
    return shader.AddInstruction(il);
}

// Of both programs.
std::array<uint32_t, 2> GeometryBytes(RenderCoreFamily family, bool isMeasured)
{
    const MeasuredShader<CGeometryShader> measured(family, COMPILER_CLIENT_TYPE::Direct3D10, isMeasured);
    const RefPtr<CGeometryShader>& shader = measured.shader;
    // Has to cover the single EmitVertex that follows.
    shader->properties->mostVertices = 1;
    EXPECT_TRUE(Ok(AddInstruction(*shader, ILOpcode::EmitVertex)));
    std::array<uint32_t, 2> bytes = {};
    // The argument is a null pointer whose type picks the layout of the record, so one lambda
    // serves both layouts. Sizes are copied out before the record is deleted, and stay zero if
    // there is no record.
    const auto compile = [&](auto* output, auto read) {
        EXPECT_EQ(shader->Compile(OPTIMIZER_LEVEL::Default, {}, output), ErrorCode::Success);
        if (output)
            bytes = read(*output);
        DeleteGeometryOutput(output);
    };
    using Bytes = std::array<uint32_t, 2>;
    if (family <= RenderCoreFamily::FamB)
        compile(static_cast<SCompilerOutputGeometryShader_FamA*>(nullptr), [](const auto& record) {
            return Bytes{record.mainBytes, record.prefixBytes};
        });
    else
        compile(static_cast<SCompilerOutputGeometryShader_FamC*>(nullptr), [](const auto& record) {
            // This layout has one size for its code. The 0 fills the second place, so plain and
            // measured shaders tie there.
            return Bytes{record.codeBytes, 0};
        });
    return bytes;
}

uint32_t DomainBytes(RenderCoreFamily family, bool isMeasured)
{
    const MeasuredShader<CDomainShader> measured(family, COMPILER_CLIENT_TYPE::OpenGL, isMeasured);
    const RefPtr<CDomainShader>& shader = measured.shader;
    EXPECT_TRUE(Ok(AddInstruction(*shader, ILOpcode::Move)));
    uint32_t bytes = 0;
    // Both layouts name their size kernelBytes, so no reader has to be passed in as for geometry.
    const auto compile = [&](auto* output) {
        EXPECT_EQ(shader->Compile(OPTIMIZER_LEVEL::Default, {}, output), ErrorCode::Success);
        bytes = output ? output->kernelBytes : 0;
        DeleteDomainOutput(output);
    };
    if (family <= RenderCoreFamily::FamB)
        compile(static_cast<SCompilerOutputDomainShader_FamA*>(nullptr));
    else
        compile(static_cast<SCompilerOutputDomainShader_FamC*>(nullptr));
    return bytes;
}

TEST(MeasuredKernels, PlainOnesStandBehindThem)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC}) {
        SCOPED_TRACE(static_cast<uint32_t>(family));
        const auto plain = GeometryBytes(family, false), measured = GeometryBytes(family, true);
        EXPECT_GT(measured[0], plain[0]);
        // On FamA and FamB the second size has to grow too. On FamC it is 0 for both shaders, and
        // 0 > 0 is as false as the comparison of families.
        EXPECT_EQ(measured[1] > plain[1], family <= RenderCoreFamily::FamB);
        EXPECT_GT(DomainBytes(family, true), DomainBytes(family, false));
    }
}

} // namespace
} // namespace OXA
