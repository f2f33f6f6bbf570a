// Programs that a driver of OpenGL or OpenCL built wrongly. Whatever is in them, a compile ends with an
// answer. PROGRAMS=100000 tries more of them.
#include "frontend/compute_client.h"
#include "frontend/geometry_client.h"
#include "frontend/kernel_client.h"
#include "frontend/pixel_client.h"
#include "frontend/tessellation_clients.h"
#include "frontend/vertex_client.h"
#include "shared/damaged_il.h"
#include "shared/random_il.h"
#include "shared/test_shader.h"

namespace OXA::TestTools {
namespace {

using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// A program for any stage, as its clients write them.
RefPtr<CShaderInstructionList> ProgramOf(SHADER_TYPE stage, uint32_t seed)
{
    // In these stages an input belongs to one point of a primitive or patch, so its register needs
    // a second index, which the loop below marks on each input source.
    const bool hasPoints =
        stage == SHADER_TYPE::Geometry || stage == SHADER_TYPE::Hull || stage == SHADER_TYPE::Domain;
    const RefPtr<TestShader> shader = TestShader::Create({.version = SHADER_VERSION_TYPE::V4});
    // The remainder of the seed by 6 picks the stage, so the depth comes from the quotient: seeds
    // 0 to 5 have depth 0, 6 to 11 have depth 1, and 24 starts again at 0.
    WriteRandomProgram(*shader->program, seed, {.depth = seed / 6 % 4});
    auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    for (uint32_t i = 0; i < shader->program->mainProgram->GetInstructionCount(); ++i) {
        CShaderInstruction il;
        EXPECT_EQ(il.CopyInstruction(*shader->program->mainProgram->GetInstruction(i)), ErrorCode::Success);
        // Structured loads are dropped for every stage, as Declare offers no structured view.
        // Compute shaders have no output registers, so instructions that write one are dropped
        // there.
        if (il.GetHeader().opcode == ILOpcode::LoadStructured ||
            (stage == SHADER_TYPE::Compute && il.GetDestinationRegister(0).kind == ILRegister::Output))
            continue;
        for (uint32_t s = 0; s < il.GetNumSources() && hasPoints; ++s)
            if (il.GetSourceRegister(s).kind == ILRegister::Input)
                il.GetSourceRegister(s).hasAccessOffset = true;
        EXPECT_EQ(il.Compile(SHADER_VERSION_TYPE::V4), ErrorCode::Success);
        EXPECT_EQ(program->AddInstruction(il), ErrorCode::Success);
    }
    return program;
}

RefPtr<CShaderInstructionList> DamagedProgram(DamagedIL& damage, SHADER_TYPE stage, uint32_t seed)
{
    auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    // About one program in six gets no inventions. Otherwise programs of depth 0 get 10 to 29 and
    // deeper ones 100 to 399; seed 13 has depth 2 and so belongs to the latter. The number is set
    // before Copy, which does the damage.
    damage.inventions =
        damage.Below(6) ? (seed / 6 % 4 ? 100 + damage.Below(300) : 10 + damage.Below(20)) : 0;
    damage.Copy(*ProgramOf(stage, seed), *program, SHADER_VERSION_TYPE::V4);
    return program;
}

// What the programs use; now and then something is missing, or of another sort.
template <class Builder>
void Declare(Builder& builder, DamagedIL& damage)
{
    // About one call in 200 says no, which leaves out a declaration or lets a size or index go
    // astray.
    const auto isThere = [&] { return damage.Below(200) != 0; };
    // The cast may yield a number that no enumerator of the usages has.
    const auto usage = [&](Usage usual) {
        return damage.Below(100) ? usual : static_cast<Usage>(damage.Below(64));
    };
    const bool isCompute = builder.GetType() == SHADER_TYPE::Compute;
    // Two separate draws decide whether the array exists and whether it has its usual 4 elements
    // or some number up to 4999.
    for (uint32_t array = 0; array < 3; ++array)
        if (isThere())
            builder.DeclareIndexedTemporaryArray(array, isThere() ? 4 : damage.Below(5000));
    builder.DeclareTemporaryRegisters(isThere() ? 200 : damage.Below(200));
    for (uint32_t reg = 0; reg < 2; ++reg) {
        if (isThere())
            builder.DeclareInput(reg, usage(isCompute ? Usage::ThreadID : Usage::TextureCoordinate), 0,
                                 isCompute ? Mask::X | Mask::Y | Mask::Z : Mask::XYZW,
                                 SHADER_INTERPOLATION_MODE::Linear);
        if (isThere())
            builder.DeclareConstantRegister(reg);
    }
    for (uint32_t reg = 0; reg < 3; ++reg)
        if (isThere())
            builder.DeclareOutput(reg,
                                  usage(builder.GetType() == SHADER_TYPE::Pixel ? Usage::Color
                                        : reg == 0                              ? Usage::Position
                                                                                : Usage::TextureCoordinate),
                                  isThere() ? reg : damage.Below(40), Mask::XYZW);
    for (uint32_t view = 0; view < 2; ++view)
        if (isThere())
            builder.DeclareUAVRaw(view, false);
    // Slots 0 to 3 are declared without asking isThere. What varies is the sort: about one texture
    // in six gets a drawn type, and each sampler gets any of four.
    for (uint32_t texture = 0; texture < 4; ++texture) {
        builder.DeclareResource(texture,
                                damage.Below(6) ? SHADER_RESOURCE_TYPE::Texture2D
                                                : static_cast<SHADER_RESOURCE_TYPE>(damage.Below(12)),
                                SHADER_RESOURCE_RETURN_TYPE::Float);
        builder.DeclareSampler(texture, static_cast<SHADER_SAMPLER_TYPE>(damage.Below(4)));
        builder.DeclareConstantBuffer(texture);
    }
}

// Declarations go in before the instructions that use them. AddProgram stops at the first
// instruction the builder refuses, so the compiler may see only the beginning of a program; the
// status is dropped and the compile goes ahead.
template <class Client>
void Compile(Client& client, DamagedIL& damage, uint32_t seed)
{
    constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default,
                                           OPTIMIZER_LEVEL::Full};
    Declare(*client.program, damage);
    // Builders refuse what no driver may use.
    static_cast<void>(AddProgram(*client.program, *DamagedProgram(damage, client.program->GetType(), seed)));
    const typename Client::InputState state;
    // A refusal is as good an answer as a success, so the result isn't looked at. OpenGLClient
    // itself expects a record exactly when a compile succeeds.
    client.Compile(damage.Below(2) ? &state : nullptr, damage.OneOf(kLevels));
}

TEST(OpenGLDamage, DoesNoHarm)
{
    // Each seed gets its own generator and client, so FIRST=77 with PROGRAMS=1 repeats seed 77
    // alone.
    const uint32_t first = NumberFrom("FIRST", 0), count = NumberFrom("PROGRAMS", 150);
    for (uint32_t seed = first; seed < first + count; ++seed) {
        DamagedIL damage(seed);
        const RenderCoreFamily family = damage.OneOf(kFamilies);
        // The stages take turns, so the usual 150 programs give 25 to each.
        switch (seed % 6) {
        case 0: {
            VertexClient client(family);
            Compile(client, damage, seed);
            break;
        }
        case 1: {
            PixelClient client(family);
            Compile(client, damage, seed);
            break;
        }
        case 2: {
            // The sizes start at 1, so none of them is zero.
            ComputeClient client(family, {1 + damage.Below(64), 1 + damage.Below(4), 1});
            Compile(client, damage, seed);
            break;
        }
        case 3: {
            GeometryClient client(family);
            client.Declare(damage.Below(8) ? GSHADER_INPUT_PRIMITIVE_TYPE::Triangle
                                           : static_cast<GSHADER_INPUT_PRIMITIVE_TYPE>(damage.Below(50)),
                           static_cast<PRIMITIVE_TOPOLOGY_TYPE>(damage.Below(8)), damage.Below(300));
            Compile(client, damage, seed);
            break;
        }
        case 4: {
            HullClient client(family);
            // About one count in twenty is drawn from 0 to 33, which includes 0 and 33 on either
            // side of the 1 to 32 points a patch may have.
            client.program->DeclareInputControlPointCount(damage.Below(20) ? 3 : damage.Below(34));
            client.program->DeclareOutputControlPointCount(damage.Below(20) ? 3 : damage.Below(34));
            // Declare knows nothing of patch constants, so they are added here, before Compile
            // adds the instructions.
            client.program->DeclarePatchConstant(2, Usage::None, Mask::XYZW);
            Compile(client, damage, seed);
            break;
        }
        default: {
            DomainClient client(family);
            client.program->DeclareInputControlPointCount(damage.Below(20) ? 3 : damage.Below(34));
            client.program->DeclareDomain(Mask::XYZW);
            Compile(client, damage, seed);
        }
        }
    }
}

} // namespace
} // namespace OXA::TestTools
