/*
 * Writes shaders to bytes, reads them back into fresh ones and compares the two. Store and Restore
 * are the helpers for both directions, and MakeShader supplies a shader with many kinds of
 * declarations and a short program. Restoring needs a target of the same stage and version as the
 * source. The last test checks that other targets and shortened streams are refused.
 */
#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"
#include "shader/geometry_shader.h"
#include "shader/pixel_shader.h"
#include "shared/il_text.h"
#include "shared/test_shader.h"
#include "support/byte_stream.h"

#include <gtest/gtest.h>

#include <vector>

namespace OXA::TestTools {
namespace {

using Bytes = std::vector<uint8_t>;

// Storing takes two passes: a writer without a buffer only counts the bytes, and the second one
// writes into a buffer of just that size. Both passes have to need the same number, or the first
// can't be relied on for the size.
Bytes Store(const CShader& shader)
{
    ByteWriter measure;
    EXPECT_TRUE(Ok(shader.Store(measure)));
    Bytes bytes(measure.Needed());
    ByteWriter writer(bytes.data(), bytes.size());
    EXPECT_TRUE(Ok(shader.Store(writer)));
    EXPECT_EQ(writer.Needed(), bytes.size());
    return bytes;
}

ErrorCode Restore(CShader& shader, const Bytes& bytes, size_t size)
{
    // The part gets memory of its own, so that a read past its end leaves the allocation and
    // doesn't quietly find the rest of the stream. The size must not exceed that of bytes.
    const Bytes part(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size));
    ByteReader reader(part.data(), part.size());
    return shader.Restore(reader);
}

// Sets up declarations, flags, constants, an option and instructions, so that a value lost on the
// way shows up in the comparison.
RefPtr<TestShader> MakeShader()
{
    const RefPtr<TestShader> shader = TestShader::Create({.version = SHADER_VERSION_TYPE::V5});
    SShaderILState& program = *shader->program;
    program.DeclareInput(1, SHADER_USAGE::VertexID, SHADER_MASK::Y | SHADER_MASK::Z);
    program.DeclareIndexedInputs(1, 2);
    program.DeclareOutput(0, SHADER_USAGE::PointSize, SHADER_MASK::X);
    program.DeclareOutput(2, SHADER_USAGE::Color, SHADER_MASK::Y, 3);
    program.SetOutputInvariant(2);
    program.DeclareExtraInput(4, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    program.DeclareExtraOutput(5, SHADER_USAGE::Color, SHADER_MASK::Z);
    program.hasClipInputs = true; // which the stage before has, and the program doesn't read
    program.temporaries->Declare(3);
    program.temporaries->Declare(6);
    program.indexedTemporaries->Declare(2);
    program.indexedTemporaries->SetArraySize(2, 9);
    program.indexedTemporaries->SetExcluded(2);
    program.indexedTemporaries->SetKindFlag(2);
    // The UAV, the sampler and the constant buffer share this range of registers 4 to 8, while
    // their own numbers 7, 5 and 3 differ from one another.
    const SRegisterRange range = {4, 8, 2};
    program.DeclareResource(3, SResourceProperties::Raw());
    program.DeclareUAV(7, SResourceProperties::Structured(12), &range);
    program.DeclareSampler(5, SHADER_SAMPLER_TYPE::Default, &range);
    program.DeclareConstantBuffer(3, range, 40);
    program.functionBodies->Declare(5);
    // Both entries of the table name function body 5, so a body that is used twice has to survive
    // as well.
    const uint32_t bodies[] = {5, 5}, tables[] = {0};
    program.DeclareFunctionTable(0, 2, bodies);
    program.DeclareInterface(1, 2, 2, 1, tables);
    program.ReserveInterfaceData();
    program.consumedOutputs[1] = 0xFFFFFFFB;
    program.keptOutputs = 1;
    program.hasClipOutputs = true;
    program.denormModes[1] = OXA_FLOAT_DENORM_MODE::Keep;
    const uint32_t constants[] = {1, 2, 3, 4};
    EXPECT_TRUE(Ok(program.AppendImmediateConstants(4, constants)));
    EXPECT_TRUE(Ok(shader->SetCompileOption(17, 3)));
    ParseIL("Move r3 = r6.yxzw\nMove r6.x = r3", *program.mainProgram);
    return shader;
}

TEST(ShaderStream, RestoresWhatAShaderDeclaresAndItsProgram)
{
    const RefPtr<TestShader> from = MakeShader();
    const Bytes stored = Store(*from);
    const RefPtr<TestShader> to = TestShader::Create({.version = SHADER_VERSION_TYPE::V5});
    ASSERT_TRUE(Ok(Restore(*to, stored, stored.size())));
    // Equal bytes show that what is stored came back. A value that neither Store nor Restore
    // handles would go unnoticed here, which is why single values are checked below.
    EXPECT_EQ(Store(*to), stored);

    const SShaderILState& program = *to->program;
    EXPECT_EQ(TextOf(*program.mainProgram), TextOf(*from->program->mainProgram));
    EXPECT_EQ(program.vertexId.channels, SHADER_MASK::Y | SHADER_MASK::Z);
    // Nobody sets this flag directly in MakeShader. It follows from making output 2 invariant.
    EXPECT_TRUE(program.hasInvariantOutput);
    EXPECT_EQ(program.consumedOutputs[1], 0xFFFFFFFB);
    EXPECT_EQ(program.keptOutputs, 1u);
    EXPECT_TRUE(program.hasClipOutputs);
    EXPECT_TRUE(program.hasClipInputs);
    EXPECT_EQ(program.extraInputs->GetUsage(4, SHADER_CHANNEL::W), SHADER_USAGE::Position);
    EXPECT_EQ(program.extraOutputs->GetMask(5), SHADER_MASK::Z);
    EXPECT_TRUE(program.indexedTemporaries->IsExcluded(2));
    EXPECT_TRUE(program.indexedTemporaries->GetKindFlag(2));
    // Temporaries 3 and 6 were declared, so the smallest number is 3.
    EXPECT_EQ(program.temporaries->GetMinNumber(), 3u);
    EXPECT_EQ(program.uavs->GetResourceStride(7), 12u);
    EXPECT_EQ(program.samplers->GetUBound(5), 8u);
    // The slot is compared with that of the original shader, so the test doesn't depend on how
    // slots are laid out.
    EXPECT_EQ(program.FindInterfaceSlot(2, 1), from->program->FindInterfaceSlot(2, 1));
    EXPECT_EQ(program.immediateConstants.Size(), 4u);
    SCompileOptions options;
    to->FillOptions(false, options);
    EXPECT_EQ(options.values[17], 3u);
}

TEST(ShaderStream, RestoresWhatAStageHas)
{
    const RefPtr<CShaderCompiler> compiler = TestShader::CreateCompiler({});
    // Works for each stage class: it creates a second shader of the same class, restores into it
    // and hands it back for checks of single properties.
    const auto restore = [&]<class Shader>(const Shader& from) {
        const RefPtr<Shader> to = Shader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V5);
        const Bytes stored = Store(from);
        EXPECT_TRUE(Ok(Restore(*to, stored, stored.size())));
        EXPECT_EQ(Store(*to), stored);
        return to;
    };
    const auto geometry = CGeometryShader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V5);
    geometry->properties->inputPrimitive = GSHADER_INPUT_PRIMITIVE_TYPE::Triangle;
    geometry->properties->mostVertices = 4;
    // The number of vertices isn't set anywhere but follows from the restored primitive: a
    // triangle has 3.
    EXPECT_EQ(restore(*geometry)->VerticesOfInput(), 3u);
    EXPECT_EQ(restore(*geometry)->properties->mostVertices, 4u);
    const auto pixel = CPixelShader::Create(compiler.Get(), {}, SHADER_VERSION_TYPE::V5);
    pixel->properties->earlyDepthStencil = 2;
    EXPECT_EQ(restore(*pixel)->properties->earlyDepthStencil, 2u);
}

TEST(ShaderStream, RefusesOtherShadersAndWhatIsCutOff)
{
    const Bytes stored = Store(*MakeShader());
    // The first differs from the stored shader in its version, the other two have its version but
    // name a stage of their own.
    const TestShaderSetup others[] = {{.version = SHADER_VERSION_TYPE::V4},
                                      {.stage = SHADER_TYPE::Pixel, .version = SHADER_VERSION_TYPE::V5},
                                      {.stage = SHADER_TYPE::Hull, .version = SHADER_VERSION_TYPE::V5}};
    for (const TestShaderSetup& setup : others)
        EXPECT_FALSE(Ok(Restore(*TestShader::Create(setup), stored, stored.size())));
    // Short lengths are tried one by one, longer ones in growing steps: from 16 the next is 18,
    // and from 160 it is 171. This keeps the number of restores small for a long stream. The full
    // length is left out, as it has to succeed.
    for (size_t size = 0; size < stored.size(); size += 1 + size / 16)
        EXPECT_FALSE(Ok(Restore(*TestShader::Create({.version = SHADER_VERSION_TYPE::V5}), stored, size)))
            << size;
}

} // namespace
} // namespace OXA::TestTools
