/*
 * Builds small vertex shaders, runs PrepareStage and checks where the vertex and instance numbers
 * end up among the inputs. The fixture creates compiler and shader, adds moves and compares three
 * things that have to agree: the recorded place of a value, the operand that reads it and the mask
 * of the input register. Further tests cover shaders that only write to resources and the register
 * limits of the versions. Declarations and instructions must be complete before PrepareStage, as
 * it rewrites both.
 */
#include "shader/vertex_shader.h"

#include "il/opcode_table.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using Client = COMPILER_CLIENT_TYPE;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;
using enum ILRegister;

class VertexShader : public testing::Test
{
protected:
    // Replaces compiler and shader, so a test may call it repeatedly to start afresh.
    void Create(RenderCoreFamily family = RenderCoreFamily::FamC, Client client = Client::Direct3D10)
    {
        compiler = TestTools::TestShader::CreateCompiler({.client = client, .family = family});
        shader = CVertexShader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V4);
    }
    void Move(const SShaderDestinationRegisterToken& destination, const SShaderSourceRegisterToken& source)
    {
        CShaderInstruction il;
        il.SetHeader(ILOpcode::Move);
        il.SetDestinationRegister(0, destination);
        il.SetSourceRegister(0, source);
        // A failed ASSERT leaves only this helper, and the test that called it goes on.
        ASSERT_TRUE(Ok(shader->AddInstruction(il)));
    }
    SShaderSourceRegisterToken SourceOf(uint32_t instruction) const
    {
        return shader->program->mainProgram->GetInstruction(instruction)->GetSourceRegister(0);
    }
    // Looks at the value from all sides. The instruction must read the register and channel that
    // are recorded for the value, and the input declaration must contain that channel, or the
    // shader would read something that is never fetched.
    void ExpectPlace(const SSystemValueInput& value, uint32_t reg, Mask channel, uint32_t instruction)
    {
        EXPECT_EQ(value.reg, reg);
        EXPECT_EQ(value.channels, channel);
        EXPECT_EQ(SourceOf(instruction).number, reg);
        EXPECT_EQ(MaskOf(static_cast<SHADER_CHANNEL>(SourceOf(instruction).Selector(0))), channel);
        EXPECT_TRUE(Contains(shader->program->inputs->GetMask(reg),
                             static_cast<SHADER_CHANNEL>(SourceOf(instruction).Selector(0))));
    }

    RefPtr<CShaderCompiler> compiler;
    RefPtr<CVertexShader> shader;
};

TEST_F(VertexShader, PacksSystemValuesIntoOtherInputs)
{
    struct Case
    {
        RenderCoreFamily family;
        Client client;
        Mask free; // beside what input 0 has
        uint32_t instanceInput;
        Mask instanceChannel;
        uint32_t vertexInput;
        Mask vertexChannel;
    };
    using enum RenderCoreFamily;
    // In the first case, input 0 leaves only W free. The instance number takes it, and the vertex
    // number has to open input 1. In the second, Z and W are free and both values fit into input
    // 0. The last two cases differ from the first in family or client, and there the values stay
    // in inputs 5 and 6.
    for (const Case& c : {Case{FamC, Client::Direct3D10, Mask::W, 0, Mask::W, 1, Mask::X},
                          Case{FamD, Client::Direct3D12, Mask::Z | Mask::W, 0, Mask::Z, 0, Mask::W},
                          Case{FamB, Client::Direct3D10, Mask::W, 5, Mask::X, 6, Mask::X},
                          Case{FamC, Client::OpenGL, Mask::W, 5, Mask::X, 6, Mask::X}}) {
        SCOPED_TRACE(static_cast<uint32_t>(c.family));
        Create(c.family, c.client);
        // Input 0 gets all four channels except the free ones: with W free, it has X, Y and Z.
        shader->DeclareInput(0, Usage::Position, static_cast<Mask>(15 & ~static_cast<uint32_t>(c.free)));
        shader->DeclareInput(5, Usage::InstanceID, Mask::X);
        shader->DeclareInput(6, Usage::VertexID, Mask::X);
        shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
        Move({Output, 0}, {Input, 5, SShaderSwizzle::XXXX});
        Move({Output, 0}, {Input, 6});
        Move({Output, 0}, {Input, 0});
        ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
        ExpectPlace(shader->program->instanceId, c.instanceInput, c.instanceChannel, 0);
        ExpectPlace(shader->program->vertexId, c.vertexInput, c.vertexChannel, 1);
        // The read of the ordinary input must not be touched by the packing.
        EXPECT_EQ(SourceOf(2), SShaderSourceRegisterToken(Input, 0));
        // A value that moved away takes the declaration of its old register with it.
        EXPECT_EQ(shader->program->inputs->IsDeclared(5), c.instanceInput == 5);
    }
}

TEST_F(VertexShader, SystemValuesStayWhereTheyBelongToOthers)
{
    Create();
    shader->DeclareInput(1, Usage::InstanceID, Mask::X);
    shader->DeclareInput(1, Usage::VertexID, Mask::Y);
    shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
    // One operand can name only one register. If just one of the two values moved, this read
    // couldn't be expressed any more.
    Move({Output, 0}, {Input, 1, SShaderSwizzle::Of(0, 1, 0, 1)}); // reads both
    ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
    EXPECT_EQ(SourceOf(0), SShaderSourceRegisterToken(Input, 1, SShaderSwizzle::Of(0, 1, 0, 1)));
    EXPECT_EQ(shader->program->vertexId.reg, 1u);

    // An input behind them is fetched anyway.
    Create();
    shader->DeclareInput(1, Usage::InstanceID, Mask::X);
    shader->DeclareInput(2, Usage::Position, Mask::X);
    shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
    Move({Output, 0}, {Input, 1});
    ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
    // Input 2 has Y, Z and W free, and still the value stays where it was.
    EXPECT_EQ(shader->program->instanceId.reg, 1u);
}

// The next register counts from 0 when nothing else is declared.
TEST_F(VertexShader, SystemValuesWithoutOtherInputsTakeTheNextRegister)
{
    Create();
    shader->DeclareInput(0, Usage::VertexID, Mask::X);
    shader->DeclareOutput(0, Usage::Position, Mask::XYZW);
    Move({Output, 0}, {Input, 0, SShaderSwizzle::XXXX});
    ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
    // The value moves from register 0 to register 1, and the move that reads it follows.
    ExpectPlace(shader->program->vertexId, 1, Mask::X, 0);
    // Counts the declared registers and not the highest number: register 1 alone is left, as
    // register 0 is no longer declared.
    EXPECT_EQ(shader->program->inputs->GetCount(), 1u);
}

// They have an effect although no vertex leaves.
TEST_F(VertexShader, RunsForItsWritesToResources)
{
    Create();
    shader->program->DeclareUAV(0, SResourceProperties::Raw());
    CShaderInstruction store;
    store.SetHeader(ILOpcode::StoreRaw);
    store.SetDestinationRegister(0, {UAV, 0});
    // The opcode table tells how many sources the store has. All of them read the same input, as
    // their values don't matter here.
    for (uint32_t i = 0; i < GetOpcodeNumSources(store.GetHeader()); ++i)
        store.SetSourceRegister(i, {Input, 0});
    shader->DeclareInput(0, Usage::None, Mask::XYZW);
    ASSERT_TRUE(Ok(shader->AddInstruction(store)));
    ASSERT_EQ(shader->PrepareStage(), ErrorCode::Success);
    ASSERT_EQ(shader->PackDeclarations(), ErrorCode::Success);
    // The shader declared no output, yet one is there after packing.
    EXPECT_EQ(shader->program->outputs->GetCount(), 1u);
}

TEST_F(VertexShader, HasRoomForTheInputsOfItsVersion)
{
    for (const auto& [version, registers] :
         {std::pair{SHADER_VERSION_TYPE::V1, 18u}, {SHADER_VERSION_TYPE::V2, 34u}}) {
        // The register limits depend on the version alone, so this works without a compiler.
        shader = CVertexShader::Create(nullptr, {}, version);
        EXPECT_EQ(shader->program->inputs->GetMaxRegisters(), registers);
        EXPECT_EQ(shader->program->outputs->GetMaxRegisters(), registers);
    }
}

} // namespace
} // namespace OXA
