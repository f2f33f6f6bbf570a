/*
 * Drives the shader builders through their calls and then reads their public tables, flags and
 * byte stream directly, so a change in layout or growth shows here. An owning wrapper creates a
 * builder for a test and frees it through the exported function. A shared helper feeds builders
 * the same short program, which lets streams and hash codes be compared across builders. The other
 * tests cover declarations, the extra phase of pixel shaders and the answers derived from inputs
 * and outputs. The last one repeats a builder's whole life under failing allocations.
 */
#include "builder.h"

#include "il/program.h"
#include "shared/allocation_failure.h"
#include "shared/il_program.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace OXA {
namespace {

using namespace TestTools;
using Usage = SHADER_USAGE;
using Mode = SHADER_INTERPOLATION_MODE;

// Builders, instruction lists and the stream reader get the same version, since a stream is read
// back under the version given to the reader.
constexpr auto kVersion = SHADER_VERSION_TYPE::V3;
constexpr SHADER_MASK kX = SHADER_MASK::X, kXZ = SHADER_MASK::X | SHADER_MASK::Z, kW = SHADER_MASK::W,
                      kAll = SHADER_MASK::XYZW;

// Holds one builder for the length of a scope. Tests declare it const and still change the
// builder, because constness covers the pointer and not what it points to.
template <class Builder>
class Owned
{
public:
    // A constructor can't use ASSERT, which returns from the function, so after a failed creation
    // the test goes on and the pointer may be null.
    Owned() { EXPECT_EQ(Builder::Create(kVersion, builder_), ErrorCode::Success); }
    ~Owned()
    {
        // The function frees through a reference to a base pointer and clears it. A Builder* can't
        // bind to that reference, hence the local copy; builder_ itself keeps its old value, which
        // is harmless only because the owner ends here.
        s_shader* shader = builder_;
        FreeShaderOpenGL(shader);
        EXPECT_EQ(shader, nullptr);
    }
    // A copy would free the same builder a second time.
    Owned(const Owned&) = delete;
    Builder* operator->() const { return builder_; }
    Builder& operator*() const { return *builder_; }

private:
    Builder* builder_ = nullptr;
};

// Adds the shared program behind whatever the builder already has, so a second call makes the
// stream longer instead of replacing it.
void AddProgram(CShaderIfc& builder)
{
    for (const MakeInstruction make : kProgram) {
        CShaderInstruction instruction;
        make(instruction);
        EXPECT_EQ(builder.AddInstruction(instruction), ErrorCode::Success);
    }
}

// Copies the bytes in use, not the whole capacity: two streams compare equal by content, whatever
// lies behind their ends.
std::vector<uint8_t> Stream(const CShaderIfc& builder)
{
    return {builder.stream, builder.stream + builder.streamBytes};
}

TEST(Builder, StoresAProgramThatReadsBackTheSame)
{
    const Owned<CVertexShaderIfc> first, second;
    // Asking an empty builder gives 0 and doesn't settle the code: the same builder answers with
    // another value once it has instructions.
    EXPECT_EQ(first->HashCode(), 0u);
    AddProgram(*first);
    EXPECT_EQ(first->GetInstructionCount(), 3u);
    EXPECT_EQ(first->streamBytes, 80u);
    // 128 is the smallest power of two that holds the 80 bytes.
    EXPECT_EQ(first->streamCapacity, 128u);

    const RefPtr<CShaderInstructionList> program = CShaderInstructionList::Create(kVersion);
    // The loop has no step of its own; the length of the instruction just read moves it on. A
    // failed read must therefore end the test at once, as the length would mean nothing and the
    // loop might not end.
    for (uint32_t position = 0; position < first->streamBytes;) {
        CShaderInstruction instruction;
        ASSERT_EQ(
            instruction.ReadFromStream(first->stream + position, first->streamBytes - position, kVersion),
            ErrorCode::Success);
        // GetLength counts bytes here, the unit of streamBytes.
        position += instruction.GetLength();
        ASSERT_EQ(program->AddInstruction(instruction), ErrorCode::Success);
    }
    // Packing and unpacking puts the list's own storage into the round trip too, so the second
    // builder gets instructions that went through both forms.
    ASSERT_EQ(program->Pack(), ErrorCode::Success);
    ASSERT_EQ(program->Unpack(), ErrorCode::Success);
    for (uint32_t index = 0; index < program->GetInstructionCount(); ++index)
        ASSERT_EQ(second->AddInstruction(*program->GetInstruction(index)), ErrorCode::Success);
    EXPECT_EQ(Stream(*second), Stream(*first));
    EXPECT_EQ(second->HashCode(), first->HashCode());
    EXPECT_EQ(first->HashCode(), 0x629A1E0770370BE6u); // drivers store it: it must never change

    // The code stays what it was when it was first asked for, or what the driver stores.
    AddProgram(*second);
    // The second builder now has six instructions but still answers with the code of its first
    // three.
    EXPECT_EQ(second->HashCode(), first->HashCode());
    second->SetHashCode(5);
    EXPECT_EQ(second->HashCode(), 5u);

    // The flag is set before the code is first asked for. The instructions are the same as in the
    // first builder, so the difference can come only from the flag.
    const Owned<CVertexShaderIfc> precise;
    precise->SetNeedsPrecise(true);
    AddProgram(*precise);
    EXPECT_NE(precise->HashCode(), first->HashCode());
}

// An instruction that is refused must leave the count as it was.
TEST(Builder, RefusesInstructionsItCannotStore)
{
    const Owned<CVertexShaderIfc> builder;
    CShaderInstruction call;
    call.SetHeader(ILOpcode::InterfaceCall);
    // Source 1 is valid and stays the same, which leaves source 0 to decide each case.
    call.SetSourceRegister(1, {ILRegister::Immediate, 1});
    // The selector has to be a single value. A temporary passes with one channel repeated, as in
    // yyyy, but not with four different ones; a constant buffer fails even with xxxx; an immediate
    // passes.
    const struct
    {
        SShaderSourceRegisterToken source;
        ErrorCode status;
    } kSelectors[] = {
        {{ILRegister::Temporary, 2, SShaderSwizzle::Of(3, 2, 1, 0)}, ErrorCode::Failure},
        {{ILRegister::ConstantBuffer, 2, SShaderSwizzle::XXXX}, ErrorCode::Failure},
        {{ILRegister::Temporary, 2, SShaderSwizzle::YYYY}, ErrorCode::Success},
        {{ILRegister::Immediate, 1}, ErrorCode::Success},
    };
    for (const auto& [source, status] : kSelectors) {
        call.SetSourceRegister(0, source);
        EXPECT_EQ(builder->AddInstruction(call), status);
    }
    // An otherwise ordinary move whose destination is an input register, which programs can't
    // write.
    CShaderInstruction unwritable;
    MakeMove(unwritable);
    unwritable.SetDestinationRegister(0, {ILRegister::Input, 0});
    EXPECT_EQ(builder->AddInstruction(unwritable), ErrorCode::Failure);
    // The two accepted calls; the two refused ones and the move don't count.
    EXPECT_EQ(builder->GetInstructionCount(), 2u);
}

// Register n needs n + 1 places, so 5 fits into 8 but 8 needs 16. The count is one of
// declarations, not of different registers: declaring 5 twice gives 2.
TEST(Builder, TablesGrowToThePowerOfTwoAboveTheRegister)
{
    const Owned<CVertexShaderIfc> builder;
    const CShaderTemporaryDeclIfc& table = *builder->GetTemporaryRegisterDeclarations();
    const struct
    {
        // The register to declare, then what the table must show afterwards. The steps build on
        // each other, so their order matters: the last one declares 0 and must leave the highest
        // register at 8.
        uint32_t number, capacity, count, highest;
    } kSteps[] = {{5, 8, 1, 5}, {5, 8, 2, 5}, {8, 16, 3, 8}, {0, 16, 4, 8}};
    for (const auto& [number, capacity, count, highest] : kSteps) {
        builder->DeclareTemporaryRegister(number);
        EXPECT_EQ(table.capacity, capacity);
        EXPECT_EQ(table.GetCount(), count);
        EXPECT_EQ(table.highest, highest);
    }
    // None are added for 0. Then 17 more make 4 + 17 = 21, and the capacity doubles from 16 to 32.
    builder->DeclareTemporaryRegisters(0);
    builder->DeclareTemporaryRegisters(17);
    EXPECT_EQ(table.capacity, 32u);
    EXPECT_EQ(table.GetCount(), 21u);
    EXPECT_FALSE(builder->isIncomplete);

    // Senseless numbers would take gigabytes.
    for (uint32_t number : {~0u, 1u << 20}) {
        // Each number gets a new builder, because the flag of an earlier refusal would hide a
        // missing one. For ~0u, adding 1 to get the size would wrap to 0.
        const Owned<CVertexShaderIfc> refusing;
        refusing->DeclareTemporaryRegister(number);
        EXPECT_TRUE(refusing->isIncomplete);
        refusing->DeclareTemporaryRegisters(~0u);
        // The flag was set before the second call, so only the capacity shows that this call
        // allocated nothing either.
        EXPECT_EQ(refusing->temporaries.capacity, 0u);
    }
    const Owned<CVertexShaderIfc> arrays;
    // 0xFFFF is the largest length that fits 16 bits. Cut to 16 bits, 0x10004 would become 4 and
    // pass for a small array.
    arrays->DeclareIndexedTemporaryArray(0, 0xFFFF);
    EXPECT_FALSE(arrays->isIncomplete);
    arrays->DeclareIndexedTemporaryArray(1, 0x10004); // not one of four registers
    EXPECT_TRUE(arrays->isIncomplete);
}

// Lookups must answer for registers and channels that nobody declared, with false, None or 0,
// instead of reading past the table.
TEST(Builder, ShowsItsDeclarations)
{
    const Owned<CVertexShaderIfc> builder;
    // A reference into the builder, so it shows the declarations made later.
    const CShaderInOutDeclIfc& inputs = *builder->GetInputRegisterDeclarations();
    EXPECT_FALSE(inputs.IsDeclared(0));
    builder->DeclareInput(3, Usage::TextureCoordinate, 2, kXZ, Mode::Linear);
    EXPECT_EQ(inputs.count, 1u);
    EXPECT_TRUE(inputs.IsDeclared(3));
    EXPECT_FALSE(inputs.IsDeclared(2));
    EXPECT_EQ(inputs.GetMask(3), kXZ);
    // Usages are kept by channel: the mask xz gives z the usage, while y between them has none.
    EXPECT_EQ(inputs.GetUsage(3, SHADER_CHANNEL::Z), Usage::TextureCoordinate);
    EXPECT_EQ(inputs.GetUsage(3, SHADER_CHANNEL::Y), Usage::None);
    EXPECT_EQ(inputs.GetUsageIndex(3, SHADER_CHANNEL::Z), 2u);
    // Channels end at 3, and register 64 lies beyond the table.
    EXPECT_EQ(inputs.GetUsageIndex(3, static_cast<SHADER_CHANNEL>(4)), 0u);
    EXPECT_EQ(inputs.GetUsage(64, SHADER_CHANNEL::X), Usage::None);

    // The range reaches to the largest number, yet it has to mark register 3 without growing the
    // table to match or wrapping around.
    builder->DeclareIndexedInput(0, ~0u);
    EXPECT_TRUE(inputs.entries[3]->channels[0].indexed);

    EXPECT_FALSE(builder->HasClipCullDistances());
    builder->DeclareOutput(1, Usage::ClipDistance, 0, kW);
    EXPECT_TRUE(builder->HasClipCullDistances());
    builder->SetOutputInvariant(1);
    // Register 9 has no declaration, and the call must bear that.
    builder->SetOutputInvariant(9);
    // Channel x joins the register after it was made invariant, when only w was declared, and must
    // be invariant as well.
    builder->DeclareOutput(1, Usage::CullDistance, 0, kX);
    EXPECT_TRUE(builder->outputs.entries[1]->channels[0].invariant);

    builder->DeclareConstantBuffer(2);
    EXPECT_TRUE(builder->GetConstantBufferDeclarations()->IsDeclared(2));
    EXPECT_FALSE(builder->GetConstantBufferDeclarations()->IsDeclared(3));
    EXPECT_EQ(builder->GetConstantBufferDeclarations()->GetMaxNumber(), 2u);
    builder->DeclareUAVRaw(1, true);
    builder->DeclareUAVRaw(1, false); // in place of the first
    const SShaderIfcResourceRecord& view = *builder->views.entries[1];
    EXPECT_EQ(view.type, SHADER_RESOURCE_TYPE::Buffer);
    EXPECT_EQ(view.returnType, SHADER_RESOURCE_RETURN_TYPE::Raw);
    EXPECT_FALSE(view.coherent);
    // Both declarations of view 1 count, although the second replaced the first.
    EXPECT_EQ(builder->views.count, 2u);
    EXPECT_FALSE(builder->GetSamplerDeclarations()->IsDeclared(0));
}

TEST(Builder, CopiesTheListsItIsGiven)
{
    const Owned<CComputeShaderIfc> builder;
    std::vector<uint32_t> numbers = {4, 5, 6};
    builder->DeclareImmConstantBuffer(3, numbers.data());
    // A second immediate buffer doesn't replace the first: the count stays 3 and the first value
    // 4, not 1 and 6.
    builder->DeclareImmConstantBuffer(1, &numbers[2]);
    builder->DeclareFunctionTable(1, 3, numbers.data());
    // For function tables the later list wins, so table 1 ends with two bodies.
    builder->DeclareFunctionTable(1, 2, numbers.data());
    builder->DeclareFunctionTable(2, 0, nullptr);
    // Claims one body but has no list to read it from.
    builder->DeclareFunctionTable(3, 1, nullptr);
    builder->DeclareInterface(0, 2, 3, 1, &numbers[1]);
    // Overwrites the source in place, as three values fit the vector's storage. A builder that
    // kept the pointers would now show zeros.
    numbers.assign(3, 0);

    EXPECT_EQ(builder->immediateConstantCount, 3u);
    EXPECT_EQ(builder->immediateConstants[0], 4u);
    EXPECT_EQ(builder->functionTables.count, 2u);
    EXPECT_EQ(builder->functionTables.entries[1].bodyCount, 2u);
    EXPECT_EQ(builder->functionTables.entries[1].bodies[1], 5u);
    EXPECT_EQ(builder->interfaces.entries[0].methodCount, 3u);
    EXPECT_EQ(builder->interfaces.entries[0].tables[0], 5u);
}

// The output that is only a flag lies where other stages keep their own properties.
TEST(Builder, StencilOutputIsAFlagOfPixelShaders)
{
    const Owned<CPixelShaderIfc> pixel;
    pixel->DeclareOutput(0, Usage::Stencil, 0, kX);
    EXPECT_TRUE(pixel->pixel.writesStencil);
    EXPECT_FALSE(pixel->GetOutputRegisterDeclarations()->IsDeclared(0));

    const Owned<CDomainShaderIfc> domain;
    // The mask goes in first, so that a flag written by the stencil output would damage it
    // visibly.
    domain->DeclareDomain(kXZ);
    domain->DeclareOutput(0, Usage::Stencil, 0, kX);
    EXPECT_EQ(domain->domain.domainMask, kXZ);
}

TEST(Builder, CreatesEveryStage)
{
    // The temporary lives until the end of the full expression, so the builder is freed only after
    // its type was compared.
    EXPECT_EQ(Owned<CVertexShaderIfc>()->GetType(), SHADER_TYPE::Vertex);
    EXPECT_EQ(Owned<CHullShaderIfc>()->GetType(), SHADER_TYPE::Hull);
    EXPECT_EQ(Owned<CDomainShaderIfc>()->GetType(), SHADER_TYPE::Domain);
    EXPECT_EQ(Owned<CGeometryShaderIfc>()->GetType(), SHADER_TYPE::Geometry);
    EXPECT_EQ(Owned<CPixelShaderIfc>()->GetType(), SHADER_TYPE::Pixel);
    EXPECT_EQ(Owned<CComputeShaderIfc>()->GetType(), SHADER_TYPE::Compute);
    // Left uninitialized on purpose: a failing Create has to write null itself.
    CStreamOutputIfc* none;
    EXPECT_EQ(CStreamOutputIfc::Create(kVersion, none), ErrorCode::Failure);
    EXPECT_EQ(none, nullptr);
}

// The phase is a second builder that hangs on the shader. Only the shader is freed here, and the
// phase goes with it.
TEST(PixelBuilder, OwnsItsShadingPhase)
{
    // Two rates that only have to differ.
    constexpr auto kRate = static_cast<OXA_SHADING_RATE>(3), kOther = static_cast<OXA_SHADING_RATE>(4);
    const Owned<CPixelShaderIfc> shader;
    CPixelShaderIfc *phase, *found;
    // Both settings come before the phase exists, and the phase must start with them.
    shader->SetIsPositionCenter(false);
    shader->SetClearShaderType(CLEAR_PS::Form2);
    // Has no effect on the shader itself; the same call on the phase further down declares two
    // registers.
    shader->DeclarePixelToSampleRegisters(2);
    EXPECT_EQ(shader->pixelToSampleRegisters.count, 0u);
    // Phases need the multi-rate mark first, and a phase can't take that mark itself.
    EXPECT_EQ(shader->CreateShadingPhase(kRate, phase), ErrorCode::Failure);
    EXPECT_EQ(shader->GetShadingPhase(kRate, found), ErrorCode::Failure);

    ASSERT_EQ(shader->SetIsMultiRateShader(), ErrorCode::Success);
    ASSERT_EQ(shader->CreateShadingPhase(kRate, phase), ErrorCode::Success);
    EXPECT_EQ(shader->GetShadingPhase(kRate, found), ErrorCode::Success);
    EXPECT_EQ(found, phase);
    EXPECT_FALSE(shader->HasShadingPhase(kOther));
    EXPECT_FALSE(phase->pixel.positionIsPixelCenter);
    EXPECT_EQ(phase->pixel.clearShaderType, CLEAR_PS::Form2);
    EXPECT_EQ(phase->SetIsMultiRateShader(), ErrorCode::Failure);
    phase->DeclarePixelToSampleRegisters(2);
    EXPECT_EQ(phase->pixelToSampleRegisters.count, 2u);

    // The record has room for one.
    EXPECT_EQ(shader->CreateShadingPhase(kOther, found), ErrorCode::Failure);
    // It pointed to the existing phase until now, so the failed call must have cleared it.
    EXPECT_EQ(found, nullptr);
    EXPECT_EQ(shader->GetNumShadingPhases(), 1u);
}

// An input counts as default only while its mode leaves the interpolation open: a color declared
// linear or a texture coordinate declared constant drops out of the default answers.
TEST(PixelBuilder, TellsWhatTheClientsStateDecides)
{
    // The order of the members is that of the queries below. Comparing whole structs also catches
    // an input that turns up in an answer where it doesn't belong.
    struct Answers
    {
        bool position, color, fog, texture;
        uint32_t constantMask, colorMask, textureMask, fogMask;
        bool operator==(const Answers&) const = default;
    };
    // Flags and masks needn't agree: a back color sets the color flag without a mask bit. The w of
    // a secondary color counts as fog, its x as color.
    const struct
    {
        const char* what;
        Usage usage;
        SHADER_MASK mask;
        Mode mode;
        Answers answers;
    } kInputs[] = {
        {"position", Usage::Position, kAll, Mode::Default, {true, false, false, false, 0, 0, 0, 0}},
        {"sample index", Usage::SampleIndex, kX, Mode::Constant, {false, false, false, false, 0, 0, 0, 0}},
        {"color", Usage::Color, kAll, Mode::Default, {false, true, false, false, 0, 2, 0, 0}},
        {"linear color", Usage::Color, kAll, Mode::Linear, {false, false, false, false, 0, 0, 0, 0}},
        {"back color", Usage::BackColor, kW, Mode::Default, {false, true, false, false, 0, 0, 0, 0}},
        {"secondary", Usage::SecondaryColor, kX, Mode::Default, {false, true, false, false, 0, 2, 0, 0}},
        {"its fog", Usage::SecondaryColor, kW, Mode::Default, {false, false, true, false, 0, 0, 0, 0}},
        {"fog", Usage::FogFactor, kX, Mode::Default, {false, false, true, false, 0, 0, 0, 2}},
        {"its distance", Usage::FogCoordinate, kX, Mode::Default, {false, false, true, false, 0, 0, 0, 2}},
        {"texture", Usage::TextureCoordinate, kX, Mode::Default, {false, false, false, true, 0, 0, 2, 0}},
        {"flat", Usage::TextureCoordinate, kX, Mode::Constant, {false, false, false, false, 2, 0, 0, 0}},
    };
    for (const auto& [what, usage, mask, mode, answers] : kInputs) {
        SCOPED_TRACE(what);
        const Owned<CPixelShaderIfc> shader;
        shader->DeclareInput(1, Usage::None, kX); // takes the first bit of the masks
        // Mask bits follow the order of declared inputs, not register numbers: register 4 comes
        // second and gets bit 1, value 2, where its number would give 16.
        shader->DeclareInput(4, usage, 0, mask, mode);
        // The outer parentheses keep the macro from splitting the braced list at its commas.
        EXPECT_EQ(
            (Answers{shader->DeclaresInputPosition(), shader->UsesDefaultColorInterpolation(),
                     shader->UsesDefaultFogInterpolation(),
                     shader->UsesDefaultTextureCoordinateInterpolation(),
                     shader->GetConstantInterpolationMask(), shader->GetDefaultColorInterpolationMask(),
                     shader->GetDefaultTextureInterpolationMask(), shader->GetDefaultFogInterpolationMask()}),
            answers);
    }
}

// Counting, the highest index and activity follow different rules. Targets 0, 2, 3 and 10 count,
// and depth doesn't; but 3 lacks x and isn't active, and neither is 10, though it gives the
// highest index.
TEST(PixelBuilder, CountsRenderTargets)
{
    const Owned<CPixelShaderIfc> shader;
    EXPECT_EQ(shader->GetRenderTargetCount(), 0u);
    for (const uint32_t number : {0u, 2u, 10u})
        shader->DeclareOutput(number, Usage::Color, number, kAll);
    shader->DeclareOutput(1, Usage::Depth, 0, kX);
    shader->DeclareOutput(3, Usage::Color, 3, kW); // without channel x
    EXPECT_EQ(shader->GetRenderTargetCount(), 4u);
    EXPECT_EQ(shader->GetMaxRenderTargetIndex(), 10u);
    // One character per target, so a failure shows the whole pattern at once.
    std::string active;
    for (uint32_t index = 0; index < 12; ++index)
        active += shader->GetRenderTargetActive(index) ? '1' : '0';
    EXPECT_EQ(active, "101000000000");
}

TEST(Builder, SurvivesEveryFailedAllocation)
{
    const uint64_t failures = ForEachAllocationFailure([] {
        CPixelShaderIfc* builder = nullptr;
        // With no builder there is nothing to free, and the pointer must say so.
        if (!Ok(CPixelShaderIfc::Create(kVersion, builder))) {
            ASSERT_EQ(builder, nullptr);
            return;
        }
        const uint32_t numbers[] = {1, 2};
        builder->DeclareInput(1, Usage::Color, kAll);
        builder->DeclareOutput(1, Usage::Color, 0, kAll);
        builder->DeclareTemporaryRegisters(3);
        builder->DeclareIndexedTemporaryArray(2, 9);
        builder->DeclareResource(1, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
        builder->DeclareUAVRaw(0, false);
        builder->DeclareSampler(1, SHADER_SAMPLER_TYPE::Default);
        builder->DeclareImmConstantBuffer(2, numbers);
        builder->DeclareFunctionTable(0, 2, numbers);
        builder->DeclareInterface(0, 1, 1, 2, numbers);
        // The declarations report no status, so a lost one has to show in isIncomplete. The flag
        // must be set exactly when something is missing: neither a silent loss nor a false alarm
        // passes.
        const bool hasAll = builder->inputs.count && builder->outputs.count && builder->temporaries.count &&
                            builder->indexedTemporaryArrays.count && builder->resources.count &&
                            builder->views.count && builder->samplers.count && builder->immediateConstants &&
                            builder->functionTables.count && builder->interfaces.count;
        EXPECT_NE(builder->isIncomplete, hasAll);
        // Counts the successes, so an instruction that failed for lack of memory must not be
        // counted by the builder, while later ones may still succeed.
        uint32_t added = 0;
        for (const MakeInstruction make : kProgram) {
            CShaderInstruction instruction;
            make(instruction);
            added += Ok(builder->AddInstruction(instruction));
        }
        EXPECT_EQ(builder->GetInstructionCount(), added);
        // Uninitialized, so the call has to write it on failure too: null goes with OutOfMemory, a
        // phase with Success.
        CPixelShaderIfc* phase;
        EXPECT_EQ(builder->SetIsMultiRateShader(), ErrorCode::Success);
        const ErrorCode status = builder->CreateShadingPhase(OXA_SHADING_RATE::Undeclared, phase);
        EXPECT_EQ(status, phase ? ErrorCode::Success : ErrorCode::OutOfMemory);
        s_shader* shader = builder;
        // Freeing must also work for a builder whose tables are partly missing.
        FreeShaderOpenGL(shader);
    });
    // Guards against a run that passes because hardly any allocation was made to fail.
    EXPECT_GT(failures, 20u);
}

} // namespace
} // namespace OXA
