// What bytecode means in the input language.
#include "frontend/bytecode_program.h"
#include "frontend/d3d10/translator.h"

#include "device/compiler.h"
#include "shader/compute_shader.h"
#include "shader/domain_shader.h"
#include "shader/geometry_shader.h"
#include "shader/hull_shader.h"
#include "shader/pixel_shader.h"
#include "shader/vertex_shader.h"
#include "shared/il_text.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using enum OperandType;
using Bytecode::TranslateBytecode;

// Builds small programs token by token, translates them for a shader and compares either the text
// of the resulting instructions or single fields of the program's declarations. Translate takes
// the version from the tokens themselves, creates the shader with the fixture's compiler and
// bindings, and gives null when translation fails. Text builds on it for vertex shaders and turns
// that null into the word "refused", so one comparison covers both outcomes. Tests that look at
// declarations must check the returned pointer first and hold it for as long as they use
// references into its program.
struct BytecodeTranslation : testing::Test
{
    // Both slots show up in expected texts: an operand of the immediate constants reads as cb14
    // and an interface call as cb15. Whoever changes a number here must change those texts too.
    static constexpr uint32_t kImmediateSlot = 14;
    static constexpr uint32_t kCallSlot = 15;

    RefPtr<CShaderCompiler> compiler = CShaderCompiler::Create(
        COMPILER_CLIENT_TYPE::Direct3D10, PlatformOf(RenderCoreFamily::FamB), _SOxaAdapterInfo{}, nullptr);

    template <class Shader>
    RefPtr<Shader> Create(SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V3)
    {
        // The last buffer is 15, so the two special slots, 14 and 15, still count among the
        // buffers of the layout.
        SShaderInputDescriptor bindings = {.hasLayout = true};
        bindings.layout.lastConstantBuffer = 15;
        bindings.layout.immediateConstantSlot = kImmediateSlot;
        bindings.layout.interfaceCallSlot = kCallSlot;
        return Shader::Create(compiler.Get(), bindings, version);
    }
    template <class Shader>
    RefPtr<Shader> Translate(BytecodeProgram& program)
    {
        // The version must come from the program, because the meaning of indices depends on it:
        // under 5.1 the first index names a range, before that it names the register itself.
        RefPtr<Shader> shader = Create<Shader>(Bytecode::Reader(program.Tokens()).Version());
        // A shader that was only partly filled by a failed translation isn't handed out. Callers
        // get null instead and can't look at it by mistake.
        return Ok(TranslateBytecode(program.Tokens(), *shader)) ? shader : nullptr;
    }
    // Without the end of the program, which is always there.
    std::string Text(BytecodeProgram& program)
    {
        // The shader is a vertex shader whatever the program says it is, so a program of another
        // type comes back as "refused".
        const RefPtr<CVertexShader> shader = Translate<CVertexShader>(program);
        if (!shader)
            return "refused";
        std::string text = TextOf(*shader->program->mainProgram);
        const std::string end = "EndProgram\n";
        // The end is checked before its 11 characters are cut off, so that a program without it is
        // reported rather than silently shortened.
        EXPECT_TRUE(text.ends_with(end));
        return text.substr(0, text.size() - end.size());
    }
};

// A mask marks an operand that is written, a swizzle one that is read. Both cover all four
// components here, which is why they print as plain r0 and r1.
const TokenList kR0 = Masked(Temp, 0);
const TokenList kR1 = Swizzled(Temp, 1);
// An index that the program computes: one channel of a temporary register, so RelativeTo(0, 1)
// reads as r0.y. Used within the index list of another operand, it can have a constant beside it.
TokenList RelativeTo(uint32_t reg, uint32_t channel) { return Selected(Temp, reg, channel); }

TEST_F(BytecodeTranslation, OperationsKeepTheirMeaning)
{
    // These bits belong to the first token of an instruction, and what they mean depends on its
    // opcode. Bit 18 turns the test of If and CallC from zero to nonzero, while the number from
    // bit 11 on tells ResInfo which kind of result to give.
    constexpr uint32_t kNonZero = 1 << 18;
    constexpr uint32_t kSaturate = 1 << 13;
    constexpr uint32_t kPrecise = 1 << 20;
    constexpr uint32_t kUInt = 2 << 11;
    const TokenList r2x = Selected(Temp, 2, 0);
    const TokenList t3 = Swizzled(Resource, 3);
    const TokenList s1 = MakeOperand(Sampler, 0, {1});
    const struct
    {
        Opcode opcode;
        // Operands stand in the order of the bytecode, destinations first. LdFeedback has a second
        // destination for its status: a Null operand there leaves an ordinary LoadTexel, a real
        // register makes it LoadTexel.status. The second argument of Modified holds sign bits,
        // where 3 gives -|r1|, and its third a precision, which can change the type of a plain
        // move.
        std::vector<TokenList> operands;
        InstructionOptions options;
        // The line that must result, without its line end. It is empty for instructions that leave
        // nothing behind, as Nop does.
        std::string text;
    } cases[] = {
        {Opcode::Mad,
         {kR0, kR1, kR1, Modified(kR1, 3)},
         {kSaturate | kPrecise},
         "MultiplyAddFloat.precise sat r0 = r1, r1, -|r1|"},
        {Opcode::Eq, {kR0, kR1, kR1}, {}, "CompareFloat.Equal r0 = r1, r1"},
        {Opcode::ULt, {kR0, kR1, kR1}, {}, "CompareUInt.Less r0 = r1, r1"},
        {Opcode::If, {r2x}, {kNonZero}, "If.NonZero r2.x"},
        {Opcode::If, {r2x}, {}, "If.Zero r2.x"},
        {Opcode::MovC, {kR0, r2x, kR1, Immediate(7)}, {}, "ConditionalMove.NonZero r0 = r2.x, r1, 7"},
        {Opcode::CallC, {r2x, MakeOperand(Label, 0, {9})}, {kNonZero}, "CallConditional.NonZero r2.x #9"},
        {Opcode::ResInfo, {kR0, r2x, t3}, {kUInt}, "ResourceInfoUInt r0 = r2.x, t3"},
        {Opcode::SampleL, {kR0, kR1, t3, s1, r2x}, {}, "SampleLevel r0 = r1, t3, s1.x, r2.x"},
        {Opcode::LdFeedback, {kR0, MakeOperand(Null, 0), kR1, t3}, {}, "LoadTexel r0 = r1, t3"},
        {Opcode::LdFeedback, {kR0, Masked(Temp, 2, 1), kR1, t3}, {}, "LoadTexel.status r0, r2.x = r1, t3"},
        {Opcode::Mov, {kR0, Modified(kR1, 0, 5)}, {}, "MoveUInt r0 = half r1"},
        {Opcode::Mov, {kR0, Modified(kR1, 0, 3)}, {}, "Move r0 = r1"},
        {Opcode::Sync, {}, {1 << 14}, ""},
        {Opcode::Nop, {}, {}, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        BytecodeProgram program(ProgramType::Vertex);
        // Five temporaries, r0 to r4, are declared in front of the instruction under test. The
        // declaration itself adds no line to the text.
        program.Add(Opcode::DclTemps, {}, {.words = {5}}).Add(c.opcode, c.operands, c.options);
        EXPECT_EQ(Text(program), c.text.empty() ? "" : c.text + "\n");
    }
}

TEST_F(BytecodeTranslation, OperandsAreFoundWhereTheirIndicesSay)
{
    const struct
    {
        // The first index is the register and the second the place in it, which may be a register
        // plus a constant. The immediate constant buffer has no register of its own in the
        // bytecode, so its number must come from the bindings.
        TokenList source;
        std::string text;
    } cases[] = {
        {Element(ConstantBuffer, 2, 7), "cb2[7]"},
        {Element(ConstantBuffer, 2, {RelativeTo(0, 0), 4}), "cb2[r0.x+4]"},
        {Element(IndexableTemp, 1, {RelativeTo(0, 1), 2}), "x1[r0.y+2]"},
        {MakeOperand(ImmediateConstantBuffer, Swizzle(), {RelativeTo(0, 2)}), "cb14[r0.z]"},
        {Immediate(7), "7"},
        {Immediate({1, 2, 3, 4}), "(1.0, 2.0, 3.0, 4.0)"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        BytecodeProgram program(ProgramType::Vertex);
        program.Add(Opcode::DclTemps, {}, {.words = {5}}).Add(Opcode::Mov, {kR0, c.source});
        EXPECT_EQ(Text(program), "Move r0 = " + c.text + "\n");
    }
}

TEST_F(BytecodeTranslation, SamplesAreMovedByTexels)
{
    // Each offset is a signed number of 4 bits, with u from bit 9, v from bit 13 and w from bit
    // 17. The field 15 therefore means -1, 2 stays 2, and w is 0. Bit 0 marks the token as one
    // that holds such offsets.
    const uint32_t offsets = 1 | 15u << 9 | 2u << 13;
    BytecodeProgram program(ProgramType::Vertex);
    program.Add(Opcode::SampleL,
                {kR0, kR1, Swizzled(Resource, 0), MakeOperand(Sampler, 0, {0}), Immediate(0)},
                {0, {offsets}});
    const RefPtr<CVertexShader> shader = Translate<CVertexShader>(program);
    ASSERT_TRUE(shader);
    const CShaderInstruction& sample = *shader->program->mainProgram->GetInstruction(0);
    EXPECT_EQ(sample.GetSourceAddressOffsetU(), -1);
    EXPECT_EQ(sample.GetSourceAddressOffsetV(), 2);
    EXPECT_EQ(sample.GetSourceAddressOffsetW(), 0);

    // Constants come through a register, with the sign that their numbers have.
    const TokenList constant = Modified(Element(ConstantBuffer, 0, 1), 1);
    BytecodeProgram constants(ProgramType::Vertex);
    // Ld takes whole numbers as its address and SampleL takes floats. The moves in front of them
    // must differ accordingly, since negating the same bits as the wrong type would give another
    // address.
    constants.Add(Opcode::Ld, {kR0, constant, Swizzled(Resource, 0)}, {0, {offsets}});
    constants.Add(Opcode::SampleL,
                  {kR0, constant, Swizzled(Resource, 0), MakeOperand(Sampler, 0, {0}), Immediate(0)},
                  {0, {offsets}});
    EXPECT_EQ(Text(constants), "MoveInt r0 = -cb0[1]\nLoadTexel.offset(-1,2,0) r0 = r0, t0\n"
                               "Move r0 = -cb0[1]\nSampleLevel.offset(-1,2,0) r0 = r0, t0, s0.x, 0\n");
}

// In model 5.1 a register stands for a range, and the next index is the place in it.
TEST_F(BytecodeTranslation, RangesOfRegistersHaveAPlaceOfTheirOwn)
{
    BytecodeProgram program(ProgramType::Vertex, 5, 1);
    // The three indices are the range's own number 1 and its bounds 4 and 9. The words behind them
    // are the size of each buffer, 12, and the register space, 2.
    program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {1, 4, 9})},
                {.words = {12, 2}});
    // Buffer 5 lies within the bounds 4 to 9 of range 1, and 7 is the row in it.
    program.Add(Opcode::Mov, {kR0, MakeOperand(ConstantBuffer, Swizzle(), {1, 5, 7})});
    program.Add(Opcode::LdRaw, {kR0, Immediate(0), Element(Resource, 3, {RelativeTo(2, 0), 1})});
    const RefPtr<CVertexShader> shader = Translate<CVertexShader>(program);
    ASSERT_TRUE(shader);
    const CShaderConstantBufferDecl& buffers = *shader->program->constantBuffers;
    EXPECT_EQ(buffers.GetLBound(1), 4);
    EXPECT_EQ(buffers.GetUBound(1), 9);
    EXPECT_EQ(buffers.GetSize(1), 12);
    EXPECT_EQ(buffers.GetSpace(1), 2);

    const CShaderInstruction& move = *shader->program->mainProgram->GetInstruction(0);
    EXPECT_EQ(move.GetSourceRegister(0).number, 1);
    // The offset keeps the 5 of the bytecode. It isn't turned into a distance from the lower
    // bound, which would be 1.
    EXPECT_EQ(move.GetSourceAccessOffset(0), 5);
    EXPECT_EQ(move.GetSourceIndirectOffset(0), 7);

    const CShaderInstruction& load = *shader->program->mainProgram->GetInstruction(1);
    // Source 0 of the load is the address, so the resource is source 1.
    EXPECT_EQ(load.GetSourceRegister(1).number, 3);
    // For a resource of 5.1 the computed index r2.x+1 chooses a member of the range. It must not
    // be taken for an index into the data of one resource.
    EXPECT_TRUE(load.GetSourceRegister(1).hasAccess && !load.GetSourceRegister(1).hasIndirect);
    EXPECT_EQ(load.GetSourceAccessOffset(1), 1);
    EXPECT_EQ(load.GetSourceAccessRegister(1),
              SShaderSourceRegisterToken(ILRegister::Temporary, 2, SShaderSwizzle::XXXX));
}

TEST_F(BytecodeTranslation, RegistersAreDeclaredOnceForEachMeaning)
{
    BytecodeProgram program(ProgramType::Vertex);
    // Register 2 is declared in three pieces: y, then x as the vertex number, then w. The masks
    // add up to 0b1011, while the usage is kept for each channel, so that w doesn't become a
    // vertex number because x is one.
    program.Add(Opcode::DclInput, {Masked(Input, 2, 0b0010)});
    program.Add(Opcode::DclInputSgv, {Masked(Input, 2, 0b0001)}, {.words = {kVertexId}});
    program.Add(Opcode::DclInput, {Masked(Input, 2, 0b1000)});
    program.Add(Opcode::DclInput, {Masked(Input, 0, 0b0011)});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 1)}, {.words = {kPosition}});
    program.Add(Opcode::Ret);
    const RefPtr<CVertexShader> shader = Translate<CVertexShader>(program);
    ASSERT_TRUE(shader);
    const CShaderInputDecl& inputs = *shader->program->inputs;
    EXPECT_EQ(inputs.GetMask(2), static_cast<SHADER_MASK>(0b1011));
    EXPECT_EQ(inputs.GetUsage(2, SHADER_CHANNEL::X), SHADER_USAGE::VertexID);
    EXPECT_EQ(inputs.GetUsage(2, SHADER_CHANNEL::W), SHADER_USAGE::None);
    // The place of the vertex number is kept a second time, outside the declarations of inputs.
    EXPECT_EQ(shader->program->vertexId.channels, SHADER_MASK::X);
    // The register between them is there, and empty.
    EXPECT_TRUE(inputs.IsDeclared(1));
    EXPECT_EQ(inputs.GetMask(1), SHADER_MASK::None);
    EXPECT_EQ(inputs.GetInterpolationMode(1), SHADER_INTERPOLATION_MODE::Constant);
    // Only output 1 was declared. Output 0 in front of it is filled in, as input 1 is between its
    // neighbours.
    EXPECT_TRUE(shader->program->outputs->IsDeclared(0));
}

TEST_F(BytecodeTranslation, PixelOutputsWithoutANumberHavePlacesOfTheirOwn)
{
    BytecodeProgram program(ProgramType::Pixel);
    const uint32_t sampled = 6 << 11; // each sample has its value
    // Both declarations name register 1, which has one interpolation mode for all its channels.
    // The second asks for a value at each sample, and that mode must be the one that remains.
    program.Add(Opcode::DclInputPs, {Masked(Input, 1, 0b0011)}, {2 << 11});
    program.Add(Opcode::DclInputPs, {Masked(Input, 1, 0b1100)}, {sampled});
    program.Add(Opcode::DclOutput, {Masked(Output, 2)});
    // The depth operand carries no register number. It gets o8, the first number behind the eight
    // colour targets 0 to 7, and the move below must be led to the same place.
    program.Add(Opcode::DclOutput, {MakeOperand(OutputDepthLessEqual, kOneComponent)});
    program.Add(Opcode::Mov, {MakeOperand(OutputDepthLessEqual, kOneComponent), Immediate(0)});
    const RefPtr<CPixelShader> shader = Translate<CPixelShader>(program);
    ASSERT_TRUE(shader);
    const SShaderILState& state = *shader->program;
    EXPECT_EQ(state.inputs->GetInterpolationMode(1), SHADER_INTERPOLATION_MODE::LinearSample);
    EXPECT_EQ(state.outputs->GetUsageIndex(2, SHADER_CHANNEL::X), 2);
    EXPECT_EQ(state.outputs->GetUsage(8, SHADER_CHANNEL::X), SHADER_USAGE::DepthLessEqual);
    EXPECT_EQ(TextOf(*state.mainProgram->GetInstruction(0)), "Move o8.x = 0");
}

TEST_F(BytecodeTranslation, EachHullPhaseHasItsOwnRegisters)
{
    BytecodeProgram program(ProgramType::Hull);
    // A declaration of control points gives their count first, 3, and then the register, 1. The
    // mask must be found at register 1.
    const TokenList controlPoint = Element(OutputControlPoint, 3, 1, Mask(0b0111));
    program.Add(Opcode::DclTessDomain, {}, {3 << 11}).Add(Opcode::DclTessPartitioning, {}, {4 << 11});
    program.Add(Opcode::DclTessOutputPrimitive, {}, {3 << 11});
    // The greatest factor is stored as the bits of a float, not as a whole number.
    program.Add(Opcode::DclHsMaxTessFactor, {}, {.words = {std::bit_cast<uint32_t>(16.0f)}});
    // Each phase opcode begins a new phase, and the declarations behind it belong to that phase
    // until the next one starts. The two differ in their temporaries, 4 and 6, so that a mix-up
    // shows.
    program.Add(Opcode::HsForkPhase).Add(Opcode::DclInput, {controlPoint});
    program.Add(Opcode::DclTemps, {}, {.words = {4}}).Add(Opcode::Ret);
    program.Add(Opcode::HsJoinPhase).Add(Opcode::DclInput, {Masked(InputPatchConstant, 2, 0b0001)});
    program.Add(Opcode::DclHsJoinPhaseInstanceCount, {}, {.words = {3}});
    program.Add(Opcode::DclTemps, {}, {.words = {6}});
    // The control point is chosen by r1.y, and register 3 is read from it. The computed index
    // becomes the access, the register the indirect offset.
    program.Add(Opcode::Mov, {kR0, Element(InputControlPoint, {RelativeTo(1, 1)}, 3)});
    const RefPtr<CHullShader> shader = Translate<CHullShader>(program);
    ASSERT_TRUE(shader);
    EXPECT_EQ(shader->properties->domain, TESSELLATOR_DOMAIN_TYPE::Quad);
    EXPECT_EQ(shader->properties->partitioning, TESSELLATOR_PARTITIONING_TYPE::FractionalEven);
    EXPECT_EQ(shader->properties->outputPrimitive, TESSELLATOR_OUTPUT_PRIMITIVE_TYPE::TriangleClockwise);
    EXPECT_EQ(shader->properties->mostTessellation, 16);
    // The phases are taken by index below, so a wrong number of them must end the test here.
    ASSERT_EQ(shader->properties->phases.Size(), 2);
    const SHullPhase& fork = *shader->properties->phases[0];
    const SHullPhase& join = *shader->properties->phases[1];
    EXPECT_EQ(fork.controlPoints->GetMask(1), static_cast<SHADER_MASK>(0b0111));
    EXPECT_EQ(fork.program->temporaries->GetMaxNumber(), 4);
    EXPECT_EQ(join.program->temporaries->GetMaxNumber(), 6);
    EXPECT_TRUE(join.patchConstants->IsDeclared(2));
    // An instance count of 3 is kept as a number in the phase and doesn't make three phases of it.
    EXPECT_EQ(join.instances, 3);
    const CShaderInstruction& move = *join.program->mainProgram->GetInstruction(0);
    EXPECT_TRUE(move.GetSourceRegister(0).hasAccess);
    EXPECT_EQ(move.GetSourceIndirectOffset(0), 3);
}

TEST_F(BytecodeTranslation, GeometryAndDomainShadersSayWhatTheyWorkOn)
{
    BytecodeProgram geometry(ProgramType::Geometry);
    geometry.Add(Opcode::DclGsInputPrimitive, {}, {9 << 11}); // a patch of two control points
    geometry.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {5 << 11});
    geometry.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {12}});
    // As with control points, the number of vertices comes first, here 2, and the register second,
    // here 5.
    geometry.Add(Opcode::DclInput, {Element(Input, 2, 5, Mask(0b1111))});
    geometry.Add(Opcode::DclInput, {MakeOperand(InputPrimitiveId, 0)});
    // The stream number 3 comes as a word behind the operand and must arrive in the emitting
    // instruction.
    geometry.Add(Opcode::EmitStream, {MakeOperand(Stream, 0)}, {.words = {3}});
    const RefPtr<CGeometryShader> g = Translate<CGeometryShader>(geometry);
    ASSERT_TRUE(g);
    // The bytecode says 9 for this patch, while the translated type has the number 8.
    EXPECT_EQ(static_cast<uint32_t>(g->properties->inputPrimitive), 8);
    EXPECT_EQ(g->properties->outputTopology, PRIMITIVE_TOPOLOGY_TYPE::TriangleStrip);
    EXPECT_EQ(g->properties->mostVertices, 12);
    EXPECT_TRUE(g->program->usesPrimitiveId && g->program->inputs->IsDeclared(5));
    EXPECT_EQ(g->program->mainProgram->GetInstruction(0)->GetAddressableStreamOutNo(), 3);

    BytecodeProgram domain(ProgramType::Domain);
    domain.Add(Opcode::DclTessDomain, {}, {1 << 11}).Add(Opcode::DclInputControlPointCount, {}, {3 << 11});
    domain.Add(Opcode::DclInput, {MakeOperand(InputDomainPoint, Mask(0b0011))});
    domain.Add(Opcode::DclInputSiv, {Masked(InputPatchConstant, 1, 0b0001)}, {.words = {11}});
    domain.Add(Opcode::Ret);
    const RefPtr<CDomainShader> d = Translate<CDomainShader>(domain);
    ASSERT_TRUE(d);
    EXPECT_EQ(d->properties->domain, TESSELLATOR_DOMAIN_TYPE::Isoline);
    EXPECT_EQ(d->properties->inputControlPoints, 3);
    // For a domain shader the patch constants are declared in its properties, apart from the
    // ordinary inputs of the program.
    EXPECT_TRUE(d->properties->patchConstants->IsDeclared(1));
}

TEST_F(BytecodeTranslation, ComputeShadersKnowTheirThreads)
{
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadId, Mask(0b0101))});
    program.Add(Opcode::DclTgsmStructured, {MakeOperand(ThreadGroupSharedMemory, 0, {1})},
                {.words = {16, 64}});
    program.Add(Opcode::Sync, {}, {0b0011 << 11});
    const RefPtr<CComputeShader> shader = Translate<CComputeShader>(program);
    ASSERT_TRUE(shader);
    // The thread number has no register in the bytecode and is found at input 0. Its mask has a
    // gap, x and z without y, and must keep it.
    EXPECT_EQ(shader->program->inputs->GetMask(0), static_cast<SHADER_MASK>(0b0101));
    EXPECT_EQ(shader->properties->sharedMemory->GetResourceStride(1), 16);
    EXPECT_EQ(shader->properties->sharedMemory->GetByteOrStructCount(1), 64);
    EXPECT_EQ(shader->program->mainProgram->GetInstruction(0)->GetHeader().scope,
              ILScope::ThreadsInGroup | ILScope::SharedMemory);

    BytecodeProgram foreign(ProgramType::Compute);
    // A primitive number means nothing to a compute shader, and this one declaration is enough to
    // refuse the whole program.
    foreign.Add(Opcode::DclInput, {MakeOperand(InputPrimitiveId, 0)});
    EXPECT_FALSE(Translate<CComputeShader>(foreign));
}

TEST_F(BytecodeTranslation, InterfaceCallsFindTheClientsChoice)
{
    BytecodeProgram program(ProgramType::Vertex);
    // Bodies 0 and 1 are declared first, then table 0 with both of them, then interface 0 with two
    // methods and that one table.
    program.Add(Opcode::DclFunctionBody, {}, {.words = {0}}).Add(Opcode::DclFunctionBody, {}, {.words = {1}});
    program.Add(Opcode::DclFunctionTable, {}, {.words = {0, 2, 0, 1}});
    program.Add(Opcode::DclInterface, {}, {.words = {0, 2, 1u << 16 | 1, 0}});
    // The second method of the only interface: behind its data and the first method.
    Append(program.Words(), {static_cast<uint32_t>(Opcode::InterfaceCall) | 5 << 24, 1});
    // The call is put together by hand because the number of the method stands in front of the
    // operand, while Add puts words behind the operands. The length 5 counts the opcode, the
    // method, and the three tokens of the operand with its two indices.
    Append(program.Words(), Element(Interface, 0, 0, 0));
    program.Add(Opcode::Ret);
    program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {1})}).Add(Opcode::Ret);
    // Row 2 of the call slot follows from one row of data and one for method 0. A return within a
    // body is told apart from the return of the main program.
    EXPECT_EQ(Text(program),
              "InterfaceCall cb15[2], 1 #0\nReturn\nInterfaceBodyLabel #1\nInterfaceBodyReturn\n");
}

TEST_F(BytecodeTranslation, WhatMakesNoSenseIsRefused)
{
    // The program is taken by value because Text needs one that it can change, and the arguments
    // below are temporaries that end with their statement.
    const auto isRefused = [&](BytecodeProgram program) { return Text(program) == "refused"; };
    const auto vertex = [] { return BytecodeProgram(ProgramType::Vertex); };
    EXPECT_TRUE(isRefused(BytecodeProgram(ProgramType::Pixel).Add(Opcode::Ret)));
    EXPECT_TRUE(isRefused(vertex().Add(static_cast<Opcode>(300))));
    // Input registers run from 0 to 31, so 32 is the first that doesn't exist.
    EXPECT_TRUE(isRefused(vertex().Add(Opcode::DclInput, {Masked(Input, 32)})));
    EXPECT_TRUE(isRefused(vertex().Add(Opcode::DclTemps, {}, {.words = {0xFFFFFFFF}})));
    // The table claims more bodies than the program has tokens, so the count has to be compared
    // with what is left before it is used.
    EXPECT_TRUE(isRefused(vertex().Add(Opcode::DclFunctionTable, {}, {.words = {0, 0xFFFFFFFF}})));
    EXPECT_TRUE(isRefused(vertex().Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {1})})));

    // Cut anywhere within an instruction, and with a length that leads beyond the end.
    BytecodeProgram whole(ProgramType::Vertex);
    whole.Add(Opcode::Mov, {kR0, Element(ConstantBuffer, 2, {RelativeTo(0, 0), 4})});
    // One shader serves all lengths of the loop, so what a refused attempt left in it must not
    // spoil the next attempt.
    const RefPtr<CVertexShader> shader = Create<CVertexShader>();
    for (uint32_t length = 0; length < whole.Words().size(); ++length) {
        // Two tokens are always there, the version and the length, since the length has to be
        // written even when it says 0 or 1. From 2 on, the copy has exactly as many tokens as it
        // claims. Only length 2 is accepted, being a program without instructions.
        TokenList cut(whole.Words().begin(), whole.Words().begin() + std::max(length, 2u));
        cut[1] = length;
        EXPECT_EQ(Ok(TranslateBytecode(cut.data(), *shader)), length == 2) << length;
    }
    // The length of an instruction begins at bit 24 of its first token. One more makes this last
    // instruction reach a token past the end of the program.
    whole.Words()[2] += 1 << 24;
    EXPECT_TRUE(isRefused(whole));
}

} // namespace
} // namespace OXA::TestTools
