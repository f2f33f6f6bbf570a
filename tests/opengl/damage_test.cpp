// Programs that a driver of OpenGL or OpenCL built wrongly. Whatever is in them, a compile ends with an
// answer. PROGRAMS=100000 tries more of them.
#include "frontend/builder_calls.h"
#include "frontend/compute_client.h"
#include "frontend/geometry_client.h"
#include "frontend/kernel_client.h"
#include "frontend/pixel_client.h"
#include "frontend/tessellation_clients.h"
#include "frontend/vertex_client.h"
#include "shared/damaged_il.h"
#include "shared/random_il.h"
#include "shared/random_programs.h"
#include "shared/test_shader.h"

namespace OXA::TestTools {
namespace {

using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// A program for any stage, as its clients write them.
RefPtr<CShaderInstructionList> ProgramOf(SHADER_TYPE stage, uint32_t seed)
{
    // Inputs of these stages belong to one point of a primitive or patch, so their sources need a
    // second index, which the loop below switches on.
    const bool hasPoints =
        stage == SHADER_TYPE::Geometry || stage == SHADER_TYPE::Hull || stage == SHADER_TYPE::Domain;
    const RefPtr<TestShader> shader = TestShader::Create({.version = SHADER_VERSION_TYPE::V4});
    // The test picks the stage with seed % 6, so the depth comes from seed / 6: seeds 12 to 17
    // reach all six stages with a depth of 2.
    WriteRandomProgram(*shader->program, seed, {.depth = seed / 6 % 4});
    auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    for (uint32_t i = 0; i < shader->program->mainProgram->GetInstructionCount(); ++i) {
        CShaderInstruction il;
        EXPECT_EQ(il.CopyInstruction(*shader->program->mainProgram->GetInstruction(i)), ErrorCode::Success);
        // LoadStructured is dropped at every stage. For compute, a stage without outputs, so is
        // whatever writes to one.
        if (il.GetHeader().opcode == ILOpcode::LoadStructured ||
            (stage == SHADER_TYPE::Compute && il.GetDestinationRegister(0).kind == ILRegister::Output))
            continue;
        for (uint32_t s = 0; s < il.GetNumSources() && hasPoints; ++s)
            if (il.GetSourceRegister(s).kind == ILRegister::Input)
                il.GetSourceRegister(s).hasAccessOffset = true;
        // This comes after the sources have changed, so that the instruction is encoded with its
        // new offsets before the list receives it.
        EXPECT_EQ(il.Compile(SHADER_VERSION_TYPE::V4), ErrorCode::Success);
        EXPECT_EQ(program->AddInstruction(il), ErrorCode::Success);
    }
    return program;
}

// The count of inventions is set before Copy runs. One program in six gets none. Otherwise a
// program of depth 0 gets 10 to 29 and a deeper one 100 to 399.
RefPtr<CShaderInstructionList> DamagedProgram(DamagedIL& damage, SHADER_TYPE stage, uint32_t seed)
{
    auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    damage.inventions =
        damage.Below(6) ? (seed / 6 % 4 ? 100 + damage.Below(300) : 10 + damage.Below(20)) : 0;
    damage.Copy(*ProgramOf(stage, seed), *program, SHADER_VERSION_TYPE::V4);
    return program;
}

// Two overloads let Declare make the same call for builders and kernels. A kernel takes neither
// the index, here 0, nor the interpolation mode.
void DeclareInput(CShaderIfc& builder, uint32_t reg, Usage usage, Mask mask)
{
    builder.DeclareInput(reg, usage, 0, mask, SHADER_INTERPOLATION_MODE::Linear);
}
void DeclareInput(COpenCLKernelIfc& kernel, uint32_t reg, Usage usage, Mask mask)
{
    kernel.DeclareInput(reg, usage, mask);
}

SHADER_TYPE StageOf(const CShaderIfc& builder) { return builder.GetType(); }
SHADER_TYPE StageOf(const COpenCLKernelIfc&) { return SHADER_TYPE::Compute; }

// What the programs use; now and then something is missing, or of another sort.
template <class Builder>
void Declare(Builder& builder, DamagedIL& damage)
{
    // False for one draw in 200. With gaps this rare, a program can still get far into the
    // compiler before a missing declaration matters.
    const auto isThere = [&] { return damage.Below(200) != 0; };
    // One time in 100 the usual usage gives way to a number from 0 to 63, whether or not the
    // enumeration has a name for it.
    const auto usage = [&](Usage usual) {
        return damage.Below(100) ? usual : static_cast<Usage>(damage.Below(64));
    };
    const bool isCompute = StageOf(builder) == SHADER_TYPE::Compute;
    // The odd size runs from 0 to 4999, so an array can be empty or far larger than the usual 4.
    for (uint32_t array = 0; array < 3; ++array)
        if (isThere())
            builder.DeclareIndexedTemporaryArray(array, isThere() ? 4 : damage.Below(5000));
    builder.DeclareTemporaryRegisters(isThere() ? 200 : damage.Below(200));
    for (uint32_t reg = 0; reg < 2; ++reg) {
        if (isThere())
            DeclareInput(builder, reg, usage(isCompute ? Usage::ThreadID : Usage::TextureCoordinate),
                         isCompute ? Mask::X | Mask::Y | Mask::Z : Mask::XYZW);
        if (isThere())
            builder.DeclareConstantRegister(reg);
    }
    // All outputs of a pixel shader are colours. At other stages register 0 is the position and
    // the rest are texture coordinates. That includes compute, though ProgramOf has dropped the
    // writes there.
    for (uint32_t reg = 0; reg < 3; ++reg)
        if (isThere())
            builder.DeclareOutput(reg,
                                  usage(StageOf(builder) == SHADER_TYPE::Pixel ? Usage::Color
                                        : reg == 0                             ? Usage::Position
                                                                               : Usage::TextureCoordinate),
                                  isThere() ? reg : damage.Below(40), Mask::XYZW);
    for (uint32_t view = 0; view < 2; ++view)
        if (isThere())
            builder.DeclareUAVRaw(view, false);
    // These are declared without fail and only their sort varies: one texture in six takes a type
    // from 0 to 11, and samplers take one from 0 to 3.
    for (uint32_t texture = 0; texture < 4; ++texture) {
        builder.DeclareResource(texture,
                                damage.Below(6) ? SHADER_RESOURCE_TYPE::Texture2D
                                                : static_cast<SHADER_RESOURCE_TYPE>(damage.Below(12)),
                                SHADER_RESOURCE_RETURN_TYPE::Float);
        builder.DeclareSampler(texture, static_cast<SHADER_SAMPLER_TYPE>(damage.Below(4)));
        builder.DeclareConstantBuffer(texture);
    }
}

constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default,
                                       OPTIMIZER_LEVEL::Full};

// --- Shaders that the driver has stored. Some of the bits are others when it reads them.

struct Sink final : Serialization::XRLdataSink
{
    std::vector<uint8_t> bytes;

    void Reserved() override {}
    void Write(const uint8_t* from, uint32_t count) override
    {
        bytes.insert(bytes.end(), from, from + count);
    }
    bool IsGood() override { return true; }
};

// CompileStored picks a row by the number of the SHADER_TYPE, so the rows must stand in the order
// of that enumeration.
constexpr struct StoredStage
{
    int (*read)(const uint8_t* bytes, uint32_t size, void* compiler, void*& shader);
    void (*remove)(void*& shader);
} kStoredStages[] = {
    {CreateFromStreamVertexShaderOpenGL, DeleteVertexShaderOpenGL},
    {CreateFromStreamGeometryShaderOpenGL, DeleteGeometryShaderOpenGL},
    {CreateFromStreamPixelShaderOpenGL, DeletePixelShaderOpenGL},
    {CreateFromStreamHullShaderOpenGL, DeleteHullShaderOpenGL},
    {CreateFromStreamDomainShaderOpenGL, DeleteDomainShaderOpenGL},
    {CreateFromStreamComputeShaderOpenGL, DeleteComputeShaderOpenGL},
};

template <class Client>
void CompileStored(Client& client, DamagedIL& damage)
{
    const SHADER_TYPE stage = client.program->GetType();
    const StoredStage& functions = kStoredStages[static_cast<uint32_t>(stage)];
    Sink sink;
    if (!WriteToStreamShaderOpenGL(client.shader, stage, sink))
        return;
    // One to three flips, each of a single bit, as in 0x12 ^ (1 << 4) = 0x02. Two that meet on the
    // same bit cancel each other.
    for (uint32_t changes = 1 + damage.Below(3); changes > 0; --changes)
        sink.bytes[damage.Below(static_cast<uint32_t>(sink.bytes.size()))] ^= 1u << damage.Below(8);
    void* stored = nullptr;
    if (!functions.read(sink.bytes.data(), static_cast<uint32_t>(sink.bytes.size()), client.compiler, stored))
        return;
    // The shader that was read takes the client's place for one compile only. The second swap puts
    // the client's own back, so that remove gets the one that read made.
    std::swap(client.shader, stored);
    client.Compile(nullptr, damage.OneOf(kLevels));
    std::swap(client.shader, stored);
    functions.remove(stored);
}

template <class Client>
void Compile(Client& client, DamagedIL& damage, uint32_t seed)
{
    Declare(*client.program, damage);
    CallAnything(*client.program, damage);
    // Builders refuse what no driver may use.
    static_cast<void>(AddProgram(*client.program, *DamagedProgram(damage, client.program->GetType(), seed)));
    typename Client::InputState state;
    // Two separate draws: the state is changed in half of the cases and handed over in half, so
    // about a quarter compile with a changed one.
    if (damage.Below(2))
        damage.Change(state);
    client.Compile(damage.Below(2) ? &state : nullptr, damage.OneOf(kLevels));
    CompileStored(client, damage);
}

// Unlike Compile, this adds the instructions one by one and ignores each answer, so the rest still
// follow after one that the kernel refuses.
void CompileKernel(RenderCoreFamily family, DamagedIL& damage, uint32_t seed)
{
    KernelClient client(family);
    COpenCLKernelIfc& kernel = *client.kernel;
    kernel.DeclareThreadGroupSize(1 + damage.Below(64), 1 + damage.Below(4), 1);
    constexpr uint32_t kWidths[] = {0, 8, 16, 32};
    kernel.SetRequiredSimdWidth(damage.Below(20) ? damage.OneOf(kWidths) : damage.Number());
    for (uint32_t reg = 0; reg < 3; ++reg) {
        kernel.DeclarePointer(reg);
        // The shared and the private memory of a register get the same size and alignment. Each of
        // the two numbers is arbitrary one time in ten.
        const uint32_t bytes = damage.Below(10) ? 64 : damage.Number();
        const uint32_t alignment = damage.Below(10) ? 4 : damage.Number();
        kernel.DeclareRawSharedMemory(reg, bytes, alignment);
        kernel.DeclareRawPrivateMemory(reg, bytes, alignment);
    }
    Declare(kernel, damage);
    const auto program = DamagedProgram(damage, SHADER_TYPE::Compute, seed);
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i)
        static_cast<void>(kernel.AddInstruction(*program->GetInstruction(i), 0, 0));
    CallAnything(kernel, damage);
    if (damage.Below(4) == 0)
        damage.Change(client.input);
    // The second round compiles the same kernel once more, after CallAnything has had another go
    // at it.
    for (uint32_t compiles = 0; compiles < 2; ++compiles) {
        const ErrorCode status = client.Compile();
        // A record exists exactly when the compile succeeded. In the second round this also means
        // that a refusal may not leave the first round's record behind.
        EXPECT_EQ(Ok(status), client.recordA || client.recordC);
        CallAnything(kernel, damage);
    }
}

// The seed decides family, stage and damage, so a seed that fails can be run again alone. One in
// seven becomes a kernel, and the others go to the stage that seed % 6 names.
TEST(OpenGLDamage, DoesNoHarm)
{
    for (const uint32_t seed : Seeds(150)) {
        DamagedIL damage(seed);
        const RenderCoreFamily family = damage.OneOf(kFamilies);
        if (damage.Below(7) == 0) {
            CompileKernel(family, damage, seed);
            continue;
        }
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
            // Nineteen patches in twenty have three points. The others have 0 to 33, which takes
            // in the empty patch.
            client.program->DeclareInputControlPointCount(damage.Below(20) ? 3 : damage.Below(34));
            client.program->DeclareOutputControlPointCount(damage.Below(20) ? 3 : damage.Below(34));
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
