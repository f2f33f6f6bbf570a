// Where the stages keep what their clients declare.
#include "device/compiler.h"
#include "shader/domain_shader.h"
#include "shader/geometry_shader.h"
#include "shader/hull_shader.h"
#include "shared/il_text.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

struct StageDeclarations : testing::Test
{
    // Built anew for each test. The shaders that Create makes use it.
    RefPtr<CShaderCompiler> compiler = CShaderCompiler::Create(
        COMPILER_CLIENT_TYPE::Direct3D10, PlatformOf(RenderCoreFamily::FamB), _SOxaAdapterInfo{}, nullptr);

    template <class Shader>
    RefPtr<Shader> Create()
    {
        return Shader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V3);
    }
};

// Parses the text into a list of its own first and then hands over one instruction at a time.
// Parsing straight into a program of the shader would bypass AddInstruction, which chooses the
// program that an instruction belongs to.
void Add(CShader& shader, const std::string& text)
{
    const auto program = CShaderInstructionList::Create(shader.version);
    ParseIL(text, *program);
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i)
        EXPECT_EQ(shader.AddInstruction(*program->GetInstruction(i)), ErrorCode::Success);
}

TEST_F(StageDeclarations, EachHullPhaseHasAProgramAndAllShareTheirSubroutines)
{
    const RefPtr<CHullShader> shader = Create<CHullShader>();
    ASSERT_TRUE(shader);
    using enum SHullPhase::Kind;
    ASSERT_EQ(shader->BeginPhase(ControlPoints), ErrorCode::Success);
    Add(*shader, "Move r0 = r1\nEndProgram");
    ASSERT_EQ(shader->BeginPhase(Fork), ErrorCode::Success);
    shader->DeclareOutput(3, SHADER_USAGE::None, SHADER_MASK::X);
    // The first return stands in a branch, so that the body goes on.
    Add(*shader, "Move r0 = r2\nLabel #7\nIf.Zero r0.x\nReturn\nEndIf\nMove r0 = r3\nReturn\nMove r0 = r4");

    const auto& phases = shader->properties->phases;
    ASSERT_EQ(phases.Size(), 2);
    // The end of the program isn't kept as an instruction.
    EXPECT_EQ(TextOf(*phases[0]->program->mainProgram), "Move r0 = r1\n");
    // The label starts a subroutine, and the return outside the branch ends it. What follows
    // belongs to the phase again, so both moves stand side by side here.
    EXPECT_EQ(TextOf(*phases[1]->program->mainProgram), "Move r0 = r2\nMove r0 = r4\n");
    // Label, If, Return, EndIf, Move and Return make 6.
    EXPECT_EQ(shader->properties->subroutines->GetInstructionCount(), 6);
    // An output belongs to the phase that was current when it was declared.
    EXPECT_FALSE(phases[0]->program->outputs->IsDeclared(3));
    EXPECT_TRUE(phases[1]->program->outputs->IsDeclared(3));
}

} // namespace
} // namespace OXA::TestTools
