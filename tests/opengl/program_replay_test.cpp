// What a builder collects, as the compiler sees it.
#include "frontend/glcl/program_replay.h"

#include "frontend/glcl/texture_input.h"
#include "frontend/vertex_client.h"
#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"
#include "shared/test_shader.h"

namespace OXA {
namespace {

using testing::ElementsAre;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Holds a builder and the shader that it is replayed into. A test declares things through
// `builder`, calls Run, and then looks at shader->program or at the listing that Text gives. Each
// instance has a pair of its own, so one test can put two programs side by side.
struct Replay
{
    Replay()
        : shader(TestTools::TestShader::Create(
              {.client = COMPILER_CLIENT_TYPE::OpenGL,
               .bindings = {true, TestTools::PlainLayout()[SHADER_TYPE::Vertex]}}))
    {
        EXPECT_EQ(CVertexShaderIfc::Create(SHADER_VERSION_TYPE::V4, builder), ErrorCode::Success);
    }
    ~Replay()
    {
        // The builder is a raw pointer, so it is freed by hand, through its base type. The shader
        // needs nothing here: members are destroyed after this body, so its RefPtr lets go of it
        // last.
        s_shader* record = builder;
        FreeShaderOpenGL(record);
    }

    ErrorCode Run() { return ReplayProgram(*builder, *shader); }
    std::string Text() const { return TestTools::TextOf(*shader->program->mainProgram); }

    CVertexShaderIfc* builder = nullptr;
    RefPtr<TestTools::TestShader> shader;
};

TEST(ProgramReplay, DeclaresWhatTheBuilderHolds)
{
    Replay replay;
    CVertexShaderIfc& builder = *replay.builder;
    builder.DeclareInput(0, Usage::Position, Mask::XYZW);
    builder.DeclareInput(3, Usage::Normal, Mask::X | Mask::Y);
    builder.DeclareIndexedInput(3, 3);
    builder.DeclareInput(5, Usage::Tangent, Mask::X);
    // Register 5 now has two usages. Tangent in X counts as an input, while VertexID is found by
    // its channels in vertexId. Registers 0, 3 and 5 make the count of 3 below.
    builder.DeclareInput(5, Usage::VertexID, Mask::Y);
    builder.DeclareOutput(1, Usage::PointSize, 0, Mask::X);
    // A second declaration of register 1 adds to the first: the masks join to X and Z and the
    // count stays 1, but usage and index are overwritten for the whole register.
    builder.DeclareOutput(1, Usage::Color, 2, Mask::Z);
    builder.SetOutputInvariant(1);
    // Goes to extraInputs rather than inputs, so register 4 doesn't raise the input count.
    builder.DeclareInputSignature(4, Usage::Tangent, Mask::W);
    builder.DeclareTemporaryRegisters(3);
    builder.DeclareIndexedTemporaryArray(2, 9);
    builder.DeclareConstantRegister(7);
    builder.DeclareConstantBuffer(5);
    // The array dies at the end of this statement and its numbers are looked at only after Run, so
    // the builder can't just keep the pointer.
    builder.DeclareImmConstantBuffer(4, std::array<uint32_t, 4>{1, 2, 3, 4}.data());
    builder.DeclareResource(6, SHADER_RESOURCE_TYPE::TextureCube, SHADER_RESOURCE_RETURN_TYPE::Float);
    builder.DeclareUAVRaw(1, true);
    builder.DeclareUAVTyped(2, SHADER_RESOURCE_TYPE::Texture2D, static_cast<SURFACE_FORMAT>(8), {},
                            SHADER_RESOURCE_RETURN_TYPE::SignedInteger, false);
    builder.DeclareSampler(3, static_cast<SHADER_SAMPLER_TYPE>(4));
    builder.DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Double, OXA_FLOAT_DENORM_MODE::Keep);
    builder.SetHashCode(77);
    ASSERT_EQ(replay.Run(), ErrorCode::Success);

    const SShaderILState& program = *replay.shader->program;
    EXPECT_EQ(program.inputs->GetCount(), 3u);
    EXPECT_EQ(program.inputs->GetMask(3), Mask::X | Mask::Y);
    EXPECT_TRUE(program.inputs->IsIndexed(3));
    EXPECT_FALSE(program.inputs->IsIndexed(0));
    EXPECT_EQ(program.inputs->GetUsage(5, SHADER_CHANNEL::X), Usage::Tangent);
    EXPECT_EQ(program.vertexId.channels, Mask::Y);
    EXPECT_EQ(program.outputs->GetCount(), 1u);
    EXPECT_EQ(program.outputs->GetMask(1), Mask::X | Mask::Z);
    EXPECT_EQ(program.outputs->GetUsage(1, SHADER_CHANNEL::X), Usage::Color) << "the last channel's, for all";
    EXPECT_EQ(program.outputs->GetUsageIndex(1, SHADER_CHANNEL::X), 2u);
    EXPECT_TRUE(program.hasInvariantOutput);
    EXPECT_EQ(program.extraInputs->GetMask(4), Mask::W);
    EXPECT_EQ(program.temporaries->GetCount(), 3u);
    EXPECT_EQ(program.indexedTemporaries->GetArraySize(2), 9u);
    EXPECT_TRUE(program.constantRegisters->IsDeclared(7));
    // The mask has a bit for each buffer: 5 was declared above; 14 was not, and is set all the
    // same.
    EXPECT_EQ(program.constantBufferMask, 1u << 5 | 1u << 14) << "the second is the client's place";
    EXPECT_THAT(std::vector(program.immediateConstants.begin(), program.immediateConstants.end()),
                ElementsAre(1, 2, 3, 4));
    EXPECT_EQ(program.resources->GetResourceType(6), SHADER_RESOURCE_TYPE::TextureCube);
    EXPECT_EQ(program.uavs->GetReturnType(1), SHADER_RESOURCE_RETURN_TYPE::Raw);
    EXPECT_TRUE(program.uavs->GetAccessCoherency(1));
    EXPECT_EQ(program.uavs->GetReturnType(2), SHADER_RESOURCE_RETURN_TYPE::SignedInteger);
    EXPECT_EQ(program.uavs->GetSurfaceFormat(2), static_cast<SURFACE_FORMAT>(8));
    EXPECT_EQ(program.samplers->GetSamplerType(3), static_cast<SHADER_SAMPLER_TYPE>(4));
    EXPECT_EQ(program.denormModes[2], OXA_FLOAT_DENORM_MODE::Keep);
    EXPECT_EQ(replay.shader->hashCode, 77u);
}

// Vertices have a longer header where they have distances.
TEST(ProgramReplay, RegistersMeanTheSameToTheNextStage)
{
    // Both stages get register 1 with a clip distance in X and then `last` in Y. The later usage
    // decides for the whole register, so with TextureCoordinate neither stage may find distances,
    // and with ClipDistance both must. If they disagreed, the second would expect a header of the
    // wrong length.
    for (const auto& [last, hasDistances] :
         {std::pair{Usage::TextureCoordinate, false}, {Usage::ClipDistance, true}}) {
        Replay first, next;
        next.builder->stage = SHADER_TYPE::Geometry;
        for (const auto& [usage, channel] : {std::pair{Usage::ClipDistance, Mask::X}, {last, Mask::Y}}) {
            first.builder->DeclareOutput(1, usage, 0, channel);
            next.builder->DeclareInput(1, usage, channel);
        }
        ASSERT_EQ(first.Run(), ErrorCode::Success);
        ASSERT_EQ(next.Run(), ErrorCode::Success);
        EXPECT_EQ(first.shader->program->hasClipOutputs, hasDistances);
        EXPECT_EQ(next.shader->program->hasClipInputs, hasDistances);
    }
}

TEST(ProgramReplay, PreciseProgramsKeepTheirRounding)
{
    Replay replay;
    ASSERT_EQ(TestTools::AddProgram(*replay.builder, "AddFloat r0 = v0, v1"), ErrorCode::Success);
    // Set after the instruction was added, so the flag has to hold for instructions that the
    // builder already has.
    replay.builder->SetNeedsPrecise(true);
    ASSERT_EQ(replay.Run(), ErrorCode::Success);
    EXPECT_TRUE(replay.shader->needsPrecise);
    EXPECT_EQ(replay.Text(), "AddFloat.precise r0 = v0, v1\n");
}

// Calls look up in the driver's buffer which function an interface stands for.
TEST(ProgramReplay, InterfaceCallsReadTheCallBuffer)
{
    Replay replay;
    CVertexShaderIfc& builder = *replay.builder;
    for (uint32_t body = 0; body < 4; ++body)
        builder.DeclareFunctionBody(body);
    for (uint32_t table : {0, 1})
        builder.DeclareFunctionTable(table, 2, std::array{2 * table, 2 * table + 1}.data());
    const uint32_t tables[] = {0, 1};
    // Three elements of two methods take rows 0 to 5 of the call buffer, and the interface at 3
    // comes after them in row 6. A row is method * count + element, so element 2, method 1 is 1 *
    // 3 + 2 = 5. That order lets a register be added as the element without being multiplied
    // first.
    builder.DeclareInterface(0, 3, 2, 2, tables); // an array
    builder.DeclareInterface(3, 1, 1, 1, tables);
    ASSERT_EQ(TestTools::AddProgram(builder, R"(
        InterfaceCall 2, 1 #0
        InterfaceCall r1.x, 0 #0
        InterfaceCall x0[3].y, 0 #0
        InterfaceCall 0, 0 #3)"),
              ErrorCode::Success);
    ASSERT_EQ(replay.Run(), ErrorCode::Success);
    EXPECT_EQ(replay.Text(), "InterfaceCall cb15[5], 1 #0\n"
                             "InterfaceCall cb15[r1.x+0], 0 #0\n"
                             "InterfaceCall cb15[x0[3].y+0], 0 #0\n"
                             "InterfaceCall cb15[6], 0 #3\n");
    EXPECT_EQ(replay.shader->program->functionTables->GetCount(), 2u);
    // No constant buffer is declared here; replaying the calls claims buffer 15 itself.
    EXPECT_EQ(replay.shader->program->constantBufferMask, 1u << 15);

    Replay unknown;
    // Adding the call succeeds although nothing declares interface 3: only the replay looks it up,
    // and fails.
    ASSERT_EQ(TestTools::AddProgram(*unknown.builder, "InterfaceCall 0, 0 #3"), ErrorCode::Success);
    EXPECT_EQ(unknown.Run(), ErrorCode::Failure);
}

TEST(TextureInput, ProgramsDoWhatSamplersOfFamACannot)
{
    for (RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamB}) {
        const auto shader =
            TestTools::TestShader::Create({.client = COMPILER_CLIENT_TYPE::OpenGL, .family = family});
        shader->program->DeclareResource(
            2, {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float});
        TestTools::ParseIL("Sample o0 = v0, t2, s0", *shader->program->mainProgram);
        SCompilerInputStateOpenGL state;
        // Three bits for each channel, X lowest: 2, 1, 0 and 3 choose z, y, x and w, which is the
        // .zyxw expected for FamA. There the sample goes to a temporary first and a Move reorders
        // it; for FamB the program stays as it was.
        state.textureSwizzles[2] = 1 << 12 | 3 << 9 | 0 << 6 | 1 << 3 | 2;
        EXPECT_EQ(EmulateTextures(*shader, &state), ErrorCode::Success);
        EXPECT_EQ(TestTools::TextOf(*shader->program->mainProgram),
                  family == RenderCoreFamily::FamA ? "Sample r1 = v0, t2, s0\nMove o0 = r1.zyxw\n"
                                                   : "Sample o0 = v0, t2, s0\n");
    }
}

} // namespace
} // namespace OXA
