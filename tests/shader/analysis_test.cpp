/*
 * Runs single instructions through a shader's two passes: ValidateInstruction, which accepts or
 * rejects them, and RecordInstructionUsage, which notes in program->use what they need. A
 * StockedShader supplies a known set of declared registers, so a case is valid or not depending on
 * the number, stage or version that it picks. Make assembles the instruction from tokens that
 * Indirect, Offset, Access and With have altered. What is recorded adds up within one shader, so
 * tests that expect an exact result start with a new one. The last test takes the whole route
 * through AddInstruction and PrepareStage.
 */
#include "il/declarations_indexed_temp.h"
#include "il/opcode_table.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>

namespace OXA {
namespace {

using namespace TestTools;
using enum ILRegister;
using Source = SShaderSourceRegisterToken;
using Destination = SShaderDestinationRegisterToken;
using enum SHADER_VERSION_TYPE;

// A shader that has one of everything, register 1 of each kind.
class StockedShader : public TestShader
{
public:
    // The numbers declared here are what the tables below rely on: a case that names temporary 2,
    // input 2 or constant buffer 2 expects it to be missing. Declaring more registers here would
    // turn such rejections into acceptances.
    explicit StockedShader(const TestShaderSetup& setup) : TestShader(setup, CreateCompiler(setup))
    {
        // A constructor cannot use ASSERT_TRUE, which returns from the function, so a failure is
        // reported here and the declarations still run.
        EXPECT_TRUE(Ok(Initialize()));
        DeclareInput(1, SHADER_USAGE::Normal, SHADER_MASK::XYZW);
        DeclareOutput(1, SHADER_USAGE::Position, SHADER_MASK::XYZW);
        program->temporaries->Declare(1);
        // The array has number 4, away from plain temporary 1, so a test can tell an indexed read
        // of an array from an indexed read of a register that is not one.
        program->indexedTemporaries->Declare(4);
        program->indexedTemporaries->SetArraySize(4, 8);
        program->DeclareResource(1, {SHADER_RESOURCE_TYPE::Texture2D});
        program->DeclareUAV(1, SResourceProperties::Raw());
        program->DeclareSampler(1, SHADER_SAMPLER_TYPE::Default);
        program->DeclareConstantBuffer(1);
        program->constantRegisters->Declare(1);
    }

    // Shared memory is answered with the list of plain temporaries, which makes number 1 the
    // declared one there too. Other kinds go to the base class.
    const CShaderDecl* FindDeclaration(ILRegister kind) const override
    {
        return kind == SharedMemory ? program->temporaries.Get() : CShader::FindDeclaration(kind);
    }
    // Plays the part of a real stage with a single register of its own, PatchConstant 5. An
    // indexed access is granted whatever its number, so PatchConstant 4 is rejected when named
    // directly and accepted through an index.
    bool HasStageRegister(ILRegister kind, uint32_t number, bool isIndexed) const override
    {
        return kind == PatchConstant && (isIndexed || number == 5);
    }
};

// Fills the caller's instruction and returns that same object, so a call can be nested in the one
// that validates or records it. The reference is good for as long as the caller's variable lives.
CShaderInstruction& Make(CShaderInstruction& instruction, SShaderOpcodeToken header, Destination destination,
                         std::initializer_list<Source> sources)
{
    instruction.SetHeader(header);
    instruction.SetDestinationRegister(0, destination);
    uint32_t index = 0;
    for (const Source& source : sources) {
        // Each source gets the declared temporary 1 as its index of both kinds, whether or not its
        // token asks for one. A test that sets just a flag on the token therefore has a valid
        // index already. The number moves on in the last of the three calls, so all three concern
        // the same source.
        instruction.SetSourceIndirectRegister(index, {Temporary, 1});
        instruction.SetSourceAccessRegister(index, {Temporary, 1});
        instruction.SetSourceRegister(index++, source);
    }
    return instruction;
}

// Works on its own copy, so a shared token stays as it was. With a braced token and a lambda the
// type cannot be deduced, which is why callers write With<Destination>.
template <class Token>
Token With(Token token, const std::function<void(Token&)>& change)
{
    change(token);
    return token;
}
// Marks the token as indexed by the register that Make or the test puts in as the indirect one.
// The number in the token remains and says which array or range is meant.
Source Indirect(Source token)
{
    token.hasIndirect = true;
    return token;
}
// The second way to reach into an array, by an offset. It is a flag of its own because usage is
// noted separately: indexesTemporaries for Indirect, offsetsTemporaries for this one.
Source Offset(Source token)
{
    token.hasIndirectOffset = true;
    return token;
}
// Has the access register choose at run time, as with a constant buffer. Constant buffer 9 is not
// declared and is still accepted this way, while constant buffer 2 named directly is rejected.
Source Access(Source token)
{
    token.hasAccess = true;
    return token;
}

// Declared in each StockedShader, so as a destination it gives no cause for rejection and the
// verdict depends on the rest of the instruction.
constexpr Destination kTemporary = {Temporary, 1};

// Varies one source of a Move and keeps the destination fixed. The source, its index and the
// shader's setup together decide the expected verdict.
TEST(ShaderValidation, AcceptsWhatTheShaderHas)
{
    struct Case
    {
        const char* what;
        bool isValid;
        TestShaderSetup setup;
        Source source;
        // Declared by default, so a case names an index just when the index itself is under test.
        Source index = {Temporary, 1};
        // Added to the number of an index that is marked with Offset: input 3 with -2 is input 1,
        // which is declared, and input 1 with 1 is input 2, which is not. In a geometry shader the
        // 3 is the vertex instead and the offset 1 is the input, so that case is valid.
        int32_t indexOffset = 0;
    };
    // An empty setup stands for the defaults, and v4 is used wherever neither stage nor version
    // matters to the case.
    const TestShaderSetup v0 = {.version = V0}, v1 = {.version = V1}, v2 = {.version = V2}, v4 = {};
    const TestShaderSetup openGL = {.client = COMPILER_CLIENT_TYPE::OpenGL};
    const TestShaderSetup geometry = {.stage = SHADER_TYPE::Geometry}, hull = {.stage = SHADER_TYPE::Hull},
                          domain = {.stage = SHADER_TYPE::Domain}, compute = {.stage = SHADER_TYPE::Compute};
    // Several cases come in pairs that differ in one detail, so that a rejection has one cause.
    // The array is accepted with V1 and rejected with V0; the domain point is accepted with V3 and
    // rejected with V2. A new rule is best added as such a pair.
    for (const Case& c : {
             // The first entry has to name its type, since the element type of the list is deduced
             // from it and the bare braces after it cannot supply one.
             Case{"temporary", true, v0, {Temporary, 1}},
             {"undeclared temporary", false, v4, {Temporary, 2}},
             {"array", true, v1, Indirect({Temporary, 4})},
             {"array by offset", true, v1, Offset({Temporary, 4})},
             {"array in the first version", false, v0, Indirect({Temporary, 4})},
             {"declared temporary as array", false, v4, Indirect({Temporary, 1})},
             {"array by an undeclared index", false, v4, Indirect({Temporary, 4}), {Temporary, 2}},
             {"input", true, v0, {Input, 1}},
             {"undeclared input", false, v4, {Input, 2}},
             {"input without an indexed range", false, v4, Indirect({Input, 1})},
             {"output", true, v4, {Output, 1}},
             {"constant buffer", true, v1, {ConstantBuffer, 1}},
             {"constant buffer in the first version", false, v0, {ConstantBuffer, 1}},
             {"undeclared constant buffer", false, v4, {ConstantBuffer, 2}},
             {"constant buffer beyond the layout", false, v4, {ConstantBuffer, 16}},
             {"constant buffer chosen at run time", true, v4, Access({ConstantBuffer, 9})},
             {"constant buffer by an undeclared input", false, v4, Access({ConstantBuffer, 9}), {Input, 2}},
             {"constant buffer by input 1", true, v4, Access({ConstantBuffer, 9}), Offset({Input, 3}), -2},
             {"constant buffer by input 2", false, v4, Access({ConstantBuffer, 9}), Offset({Input, 1}), 1},
             {"constant buffer by an input of vertex 3", true, geometry, Access({ConstantBuffer, 9}),
              Offset({Input, 3}), 1},
             {"constant", true, v0, {Constant, 1}},
             {"undeclared constant", false, v0, {Constant, 2}},
             {"immediate", true, v0, {Immediate, 1}},
             {"primitive ID that nobody asked for", false, v4, {PrimitiveID, 0}},
             {"domain point", true, {.stage = SHADER_TYPE::Domain, .version = V3}, {DomainPoint, 0}},
             {"domain point too early",
              false,
              {.stage = SHADER_TYPE::Domain, .version = V2},
              {DomainPoint, 0}},
             {"domain point of a control point", false, hull, {DomainPoint, 0}},
             {"control point's number", true, hull, {OutputControlPointID, 0}},
             {"control point's number in the domain", false, domain, {OutputControlPointID, 0}},
             {"instance of a phase in the domain", false, domain, {ForkInstanceID, 0}},
             {"thread group's ID, which is input 1", true, compute, {ThreadGroupID, 0}},
             {"thread group's ID too early",
              false,
              {.stage = SHADER_TYPE::Compute, .version = V1},
              {ThreadGroupID, 0}},
             {"thread group's ID of a vertex", false, v4, {ThreadGroupID, 0}},
             {"undeclared thread ID", false, compute, {ThreadID, 0}},
             {"register that the stage has", true, v4, {PatchConstant, 5}},
             {"register that the stage lacks", false, v4, {PatchConstant, 4}},
             {"any register of the stage", true, v4, Indirect({PatchConstant, 4})},
             {"cycle counter that nobody asked for", false, v4, {CycleCounter, 0}},
             {"rasterizer without output 0", false, v4, {Rasterizer, 0}},
             {"rasterizer in OpenGL", true, openGL, {Rasterizer, 0}},
             {"null", false, v4, {Null, 0}},
             {"kind without a meaning", false, v4, {static_cast<ILRegister>(63), 0}},
             {"future version", false, {.version = V6}, {Temporary, 1}},
         }) {
        SCOPED_TRACE(c.what);
        const auto shader = MakeRef<StockedShader>(c.setup);
        CShaderInstruction move;
        Make(move, ILOpcode::Move, kTemporary, {c.source});
        // Replaces the temporary that Make put in. Both kinds of index are set because the flag on
        // the source decides which of them counts.
        move.SetSourceIndirectRegister(0, c.index);
        move.SetSourceAccessRegister(0, c.index);
        move.SetSourceAccessRegisterOffset(0, c.indexOffset);
        // Compares the verdict alone, so a case does not show for which reason an instruction was
        // rejected.
        EXPECT_EQ(Ok(shader->ValidateInstruction(move)), c.isValid);
    }
}

// The mirror of the test above: the source stays at temporary 1 while the destination and the
// stage vary.
TEST(ShaderValidation, ChecksDestinations)
{
    struct Case
    {
        const char* what;
        bool isValid;
        SHADER_TYPE stage;
        Destination destination;
    };
    // Both fields are set together, the precision itself and the flag that the token stores one.
    const auto half = [](Destination& token) {
        token.precision = ILPrecision::Bits16;
        token.storesPrecision = true;
    };
    const auto saturated = [](Destination& token) { token.saturate = true; };
    using enum SHADER_TYPE;
    // Null is accepted here, though the same register is rejected as a source above. The stencil
    // reference passes in a pixel shader with the X channel alone and without saturation; each of
    // its three rejected cases breaks one of these conditions.
    for (const Case& c : {
             Case{"temporary", true, Vertex, {Temporary, 1}},
             {"nothing", true, Vertex, {Null, 0}},
             {"sampler", false, Vertex, {Sampler, 1}},
             {"constant", false, Vertex, {Constant, 1}},
             {"stencil reference", true, Pixel, {StencilReference, 0, SShaderWriteMask::X}},
             {"stencil reference, two channels", false, Pixel, {StencilReference, 0, SShaderWriteMask::XY}},
             {"stencil reference of a vertex", false, Vertex, {StencilReference, 0, SShaderWriteMask::X}},
             {"saturated stencil reference", false, Pixel,
              With<Destination>({StencilReference, 0, SShaderWriteMask::X}, saturated)},
             {"half register", true, Pixel, With<Destination>({Temporary, 1}, half)},
             {"half register of a vertex", false, Vertex, With<Destination>({Temporary, 1}, half)},
         }) {
        SCOPED_TRACE(c.what);
        const auto shader = MakeRef<StockedShader>(TestShaderSetup{.stage = c.stage});
        CShaderInstruction move;
        EXPECT_EQ(
            Ok(shader->ValidateInstruction(Make(move, ILOpcode::Move, c.destination, {{Temporary, 1}}))),
            c.isValid);
    }
}

// Each instruction is validated twice, with V0 and with the default version. The second must
// accept all of them, which shows that a rejection comes from the version and not from a badly
// built instruction.
TEST(ShaderValidation, TheFirstVersionIsStraightLine)
{
    struct Case
    {
        ILOpcode opcode;
        ILComparison comparison;
        bool isPredicated;
        bool isValid;
    };
    using enum ILComparison;
    // Which comparison V0 allows depends on the opcode: CompareSelectFloat takes GreaterEqual but
    // not Less, and DiscardCompareFloat takes Less but not Greater. A predicate alone is enough to
    // turn the valid AddFloat into an invalid one.
    for (const Case& c : {Case{ILOpcode::AddFloat, None, false, true},
                          {ILOpcode::AddFloat, None, true, false},
                          {ILOpcode::CompareSelectFloat, GreaterEqual, false, true},
                          {ILOpcode::CompareSelectFloat, Less, false, false},
                          {ILOpcode::DiscardCompareFloat, Less, false, true},
                          {ILOpcode::DiscardCompareFloat, Greater, false, false},
                          {ILOpcode::ConditionalMove, None, false, false},
                          {ILOpcode::Loop, None, false, false},
                          {ILOpcode::Return, None, false, false}}) {
        SShaderOpcodeToken header = c.opcode;
        header.comparison = c.comparison;
        header.hasPredicate = c.isPredicated;
        const Source temporary = {Temporary, 1};
        CShaderInstruction instruction;
        // The same four sources are set for each opcode, so the table needs no operand count.
        Make(instruction, header, kTemporary, {temporary, temporary, temporary, temporary});
        SCOPED_TRACE(static_cast<uint32_t>(c.opcode));
        EXPECT_EQ(
            Ok(MakeRef<StockedShader>(TestShaderSetup{.version = V0})->ValidateInstruction(instruction)),
            c.isValid);
        EXPECT_TRUE(Ok(MakeRef<StockedShader>(TestShaderSetup{})->ValidateInstruction(instruction)));
    }
}

// --- What the program uses

SProgramUse UseOf(SShaderOpcodeToken header, Destination destination, std::initializer_list<Source> sources,
                  const TestShaderSetup& setup = {})
{
    // Each call has a shader of its own, so nothing noted for one instruction shows up in the
    // result for another. The result is returned by value because the shader may be gone once the
    // function ends.
    const auto shader = MakeRef<StockedShader>(setup);
    CShaderInstruction instruction;
    shader->RecordInstructionUsage(Make(instruction, header, destination, sources));
    return shader->program->use;
}

// Which flag counts as indexing depends on the kind of register. Indirect does for temporaries and
// outputs, whereas an input needs Access and is not noted for Indirect.
TEST(ShaderAnalysis, NotesRegistersThatAreChosenAtRunTime)
{
    const auto useOf = [](const Source& source) { return UseOf(ILOpcode::Move, kTemporary, {source}); };
    EXPECT_TRUE(useOf(Indirect({Temporary, 4})).indexesTemporaries);
    EXPECT_FALSE(useOf(Indirect({Temporary, 4})).offsetsTemporaries);
    EXPECT_TRUE(useOf(Offset({Temporary, 4})).offsetsTemporaries);
    EXPECT_TRUE(useOf(Indirect({Output, 1})).indexesOutputs);
    EXPECT_TRUE(useOf(Access({Input, 1})).indexesInputs);
    EXPECT_FALSE(useOf(Indirect({Input, 1})).indexesInputs);
    EXPECT_TRUE(useOf(Access({ConstantBuffer, 1})).indexesConstantBuffers);
    EXPECT_FALSE(useOf({ConstantBuffer, 1}).indexesConstantBuffers);

    // A destination can be indexed as well, and the source is plain here, so the flag can come
    // from the destination alone.
    Destination array = {Output, 1};
    array.hasIndirect = true;
    EXPECT_TRUE(UseOf(ILOpcode::Move, array, {{Temporary, 1}}).indexesOutputs);
}

// Return is recorded while nothing else has been, so the clear flag is its own result. After the
// If the flag is set, and a later check for false would prove nothing about its instruction.
TEST(ShaderAnalysis, NotesFlowControl)
{
    const auto shader = MakeRef<StockedShader>(TestShaderSetup{});
    CShaderInstruction instruction;
    const auto record = [&](ILOpcode opcode) {
        shader->RecordInstructionUsage(Make(instruction, opcode, {}, {{Temporary, 1}}));
    };
    // A reference, so the checks see what each call adds.
    const SProgramUse& use = shader->program->use;
    record(ILOpcode::Return);
    EXPECT_FALSE(use.hasFlowControl);
    record(ILOpcode::If);
    EXPECT_TRUE(use.hasFlowControl);
}

TEST(ShaderAnalysis, DoublesKeepTheirDenormsUnlessTheProgramSaysOtherwise)
{
    using enum OXA_FLOAT_DENORM_MODE;
    for (OXA_FLOAT_DENORM_MODE asked : {Undeclared, Flush}) {
        const auto shader = MakeRef<StockedShader>(TestShaderSetup{});
        // Entry 2 is the mode for doubles. It has to be set before the instruction is recorded,
        // since recording is what fills in a mode left undeclared.
        shader->program->denormModes[2] = asked;
        CShaderInstruction add;
        const Source temporary = {Temporary, 1};
        shader->RecordInstructionUsage(
            Make(add, ILOpcode::SquareRootDouble, kTemporary, {temporary, temporary}));
        EXPECT_TRUE(shader->program->use.usesDoubles);
        EXPECT_TRUE(shader->program->use.needsDoubleExpansion);
        // Undeclared becomes Keep once a double is used, while a program that asked for Flush
        // still has Flush afterwards.
        EXPECT_EQ(shader->program->denormModes[2], asked == Flush ? Flush : Keep);
    }
}

TEST(ShaderAnalysis, ReportsSamplersModulo32)
{
    const Source address = {Temporary, 1}, texture = {Resource, 1};
    // The mask has 32 bits and the number wraps around: 35 modulo 32 is 3, so both samplers set
    // bit 3, which is 8. Sampler 35 is reported although StockedShader does not declare it.
    for (const uint32_t sampler : {3, 35})
        EXPECT_EQ(UseOf(ILOpcode::Sample, kTemporary, {address, texture, {Sampler, sampler}}).samplers, 8u);
}

TEST(ShaderAnalysis, AnIndexReachesSixteenSamplers)
{
    for (COMPILER_CLIENT_TYPE client : {COMPILER_CLIENT_TYPE::Direct3D10, COMPILER_CLIENT_TYPE::OpenGL}) {
        const auto shader = MakeRef<StockedShader>(TestShaderSetup{.client = client});
        CShaderInstruction sample;
        shader->RecordInstructionUsage(Make(sample, ILOpcode::Sample, kTemporary,
                                            {{Temporary, 1}, {Resource, 1}, Indirect({Sampler, 0})}));
        EXPECT_TRUE(shader->program->use.indexesSamplers);
        // Outside OpenGL the indexed read leaves sixteen samplers declared and bits 0 to 15 set.
        // With OpenGL the count stays at the one that StockedShader declared, and the mask is 3,
        // bits 0 and 1.
        EXPECT_EQ(shader->program->samplers->GetCount(), client == COMPILER_CLIENT_TYPE::OpenGL ? 1u : 16u);
        EXPECT_EQ(shader->program->use.samplers, client == COMPILER_CLIENT_TYPE::OpenGL ? 3u : 0xFFFFu);
    }
}

// Where an index decides, all surfaces that it reaches are bound alike.
TEST(ShaderAnalysis, ReportsSurfacesWithoutAtomicsOnSamples)
{
    // One bit for each surface, set as long as the surface counts as plain. Recording clears bits,
    // so a program without such atomics ends with all 32 set.
    constexpr uint32_t kAll = ~0u;
    const Source place = {Temporary, 1};
    const auto uav = [](uint32_t number, bool hasIndirect = false) {
        Destination destination = {UAV, number};
        destination.hasIndirect = hasIndirect;
        return destination;
    };
    struct Step
    {
        ILOpcode opcode;
        Destination changed;
        Source read;
    };
    struct Case
    {
        const char* what;
        std::vector<Step> steps;
        // The expected mask after all steps. An atomic on surface 3 takes away bit 3, whose value
        // is 8, hence ~8u.
        uint32_t plain;
    };
    const Step atomic = {ILOpcode::AtomicMultisampleOr, uav(3), place};
    // An index alone changes nothing, as the load alone shows, and neither does an atomic beside
    // an indexed raw buffer. An indexed multisample access together with an atomic on surface 3
    // clears the whole mask, because the index might reach 3. The store comes before the atomic
    // and the load after it, so the result must not depend on the order.
    for (const Case& c : {
             Case{"one", {atomic}, ~8u},
             {"one beside a buffer that an index chooses",
              {{ILOpcode::StoreRaw, uav(1, true), place}, atomic},
              ~8u},
             {"one that an index chooses", {{ILOpcode::AtomicMultisampleOr, uav(3, true), place}}, 0},
             {"a store of any", {{ILOpcode::StoreUavMultisample, uav(1, true), place}, atomic}, 0},
             {"a load of any", {atomic, {ILOpcode::LoadUavMultisample, kTemporary, Indirect({UAV, 1})}}, 0},
             {"a load alone", {{ILOpcode::LoadUavMultisample, kTemporary, Indirect({UAV, 1})}}, kAll},
         }) {
        const auto shader = MakeRef<StockedShader>(TestShaderSetup{.family = RenderCoreFamily::FamD});
        for (const Step& step : c.steps) {
            CShaderInstruction instruction;
            // What a step reads goes into the second source, which is where the load expects its
            // surface; the sources around it are filled with a plain temporary.
            Make(instruction, step.opcode, step.changed, {place, step.read, place});
            // An opcode with two destinations gets the same one in both, so the surface is found
            // whichever of them names it.
            if (GetOpcodeNumDestinations(step.opcode) == 2)
                instruction.SetDestinationRegister(1, step.changed);
            shader->RecordInstructionUsage(instruction);
        }
        EXPECT_EQ(shader->program->use.plainUAVs, c.plain) << c.what;
    }
}

TEST(ShaderAnalysis, ReportsResourcesThatAreOnlyGathered)
{
    const auto shader = MakeRef<StockedShader>(TestShaderSetup{});
    // Has to be set before the first instruction is recorded, because the sets checked below are
    // kept for this workaround.
    shader->Hardware().workarounds.Set(Workaround::ReportsSampledResources);
    // A number above 31 shows that these sets are not cut off or wrapped at 32 as the sampler mask
    // is.
    shader->program->DeclareResource(40, {SHADER_RESOURCE_TYPE::Texture2D});
    // The channel to gather is given by the swizzle of the sampler operand: 0 is red and 1 is
    // green.
    const auto record = [&](ILOpcode opcode, const Source& texture, uint32_t channel) {
        CShaderInstruction instruction;
        shader->RecordInstructionUsage(
            Make(instruction, opcode, kTemporary,
                 {{Temporary, 1}, texture, {Sampler, 1, SShaderSwizzle::Replicate(channel)}}));
    };
    const SProgramUse& use = shader->program->use;
    // The checks build on each other. Red leaves resource 1 out of the green set, green puts it
    // in, and the later Sample adds it to notGathered, so the steps cannot be reordered.
    record(ILOpcode::Gather, {Resource, 1}, 0);
    EXPECT_FALSE(use.gatheredFromGreen.Contains(1));
    record(ILOpcode::Gather, {Resource, 1}, 1);
    EXPECT_TRUE(use.gatheredFromGreen.Contains(1));
    EXPECT_FALSE(use.gatheredFromGreen.Contains(40));
    record(ILOpcode::Gather, Indirect({Resource, 0}), 1); // any of those declared
    EXPECT_TRUE(use.gatheredFromGreen.Contains(40));
    EXPECT_FALSE(use.gatheredFromGreen.Contains(0));
    EXPECT_FALSE(use.notGathered.Contains(1));
    record(ILOpcode::Sample, {Resource, 1}, 0);
    EXPECT_TRUE(use.notGathered.Contains(1));
    EXPECT_FALSE(use.compared.Contains(1)); // the other workaround is off
}

// The second Move reads input 2, which is not declared. AddInstruction still takes it, and the
// error appears when PrepareStage goes through the program, so success in adding says nothing
// about validity.
TEST(ShaderAnalysis, StopsAtTheFirstInstructionThatDoesNotFit)
{
    const auto shader = MakeRef<StockedShader>(TestShaderSetup{});
    CShaderInstruction instruction;
    EXPECT_TRUE(Ok(shader->AddInstruction(Make(instruction, ILOpcode::Move, kTemporary, {{Input, 1}}))));
    EXPECT_TRUE(Ok(shader->PrepareStage()));
    EXPECT_TRUE(Ok(shader->AddInstruction(Make(instruction, ILOpcode::Move, kTemporary, {{Input, 2}}))));
    EXPECT_EQ(shader->PrepareStage(), ErrorCode::Failure);
}

} // namespace
} // namespace OXA
