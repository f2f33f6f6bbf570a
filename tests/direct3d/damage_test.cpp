// Tokens come from applications. Whatever they are, a compile ends with an answer, and reads nothing behind
// their end. PROGRAMS=100000 tries more of them.
#include "frontend/damaged_bytecode.h"
#include "frontend/direct3d9_client.h"
#include "frontend/direct3d_client.h"
#include "shared/environment.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Builds one shader program for each of four stages, compiles them unchanged on four families and
// expects kernels, then compiles damaged copies of them round after round. The stage builders
// declare their own inputs and outputs, let DeclareCommon and Compute append the shared part, and
// end by using its result. Nothing is expected of a damaged program except that the call returns,
// so a failure there is a crash, a hang or a report from a memory checker. The last test hands
// null pointers to the entry points of the Direct3D 9, 10 and 12 interfaces.
constexpr uint32_t kNonZero = 1 << 18, kPlane = 3 << 11, kFloats = 0x5555, kLinear = 2 << 11;
const TokenList kR0 = Masked(Temp, 0);

// Declares what Compute reads and writes, so it has to be called before it and with the same
// registers in mind. The loop counts from 0 to 3, and the sizes follow from that: constant buffer
// 1 is read at counter + 2, at most row 5 of 8, and the indexable temporary at elements 0 to 3 of
// 4.
void DeclareCommon(BytecodeProgram& program)
{
    program.AddImmediateConstants({0, 1, 2, 3, 4, 5, 6, 7});
    program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 1, 8)}, {1 << 11}); // indexed
    program.Add(Opcode::DclSampler, {MakeOperand(Sampler, 0, {0})});
    program.Add(Opcode::DclResource, {MakeOperand(Resource, 0, {0})}, {kPlane, {}, {kFloats}});
    program.Add(Opcode::DclResourceStructured, {MakeOperand(Resource, 0, {1})}, {.words = {16}});
    // The result, the counter with its condition, and the loaded element.
    program.Add(Opcode::DclTemps, {}, {.words = {3}});
    program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, 4, 4}});
}

// A loop with all kinds of operands. The result is in the first temporary.
void Compute(BytecodeProgram& program)
{
    const TokenList counter = Selected(Temp, 1, 0);
    program.Add(Opcode::Mov, {Masked(Temp, 1), Immediate(0)}).Add(Opcode::Mov, {kR0, Immediate(0)});
    program.Add(Opcode::Loop);
    // The second channel of temporary 1 turns nonzero once the counter is 4. The test stands in
    // front of the body, so the body runs for 0, 1, 2 and 3 and never writes behind the indexable
    // temporary.
    program.Add(Opcode::IGe, {Masked(Temp, 1, 2), counter, Immediate(4)});
    program.Add(Opcode::BreakC, {Selected(Temp, 1, 1)}, {kNonZero});
    program.Add(Opcode::Mov, {Element(IndexableTemp, 0, Index(counter), Mask(15)),
                              Element(ConstantBuffer, 1, Index(counter, 2))});
    program.Add(Opcode::LdStructured, {Masked(Temp, 2), counter, Immediate(0), Swizzled(Resource, 1)});
    // Loaded data chooses the branch, so the compiler has to keep both, and both write the result.
    program.Add(Opcode::If, {Selected(Temp, 2, 0)}, {kNonZero});
    program.Add(Opcode::Mad, {kR0, Modified(Swizzled(Temp, 2), 1), Element(IndexableTemp, 0, 1),
                              MakeOperand(ImmediateConstantBuffer, Swizzle(), {Index(counter)})});
    program.Add(Opcode::Else);
    program.Add(Opcode::SampleL, {kR0, Swizzled(Temp, 2), Swizzled(Resource, 0), MakeOperand(Sampler, 0, {0}),
                                  Selected(Temp, 2, 1)});
    program.Add(Opcode::EndIf);
    program.Add(Opcode::IAdd, {Masked(Temp, 1, 1), counter, Immediate(1)});
    program.Add(Opcode::EndLoop);
}

// Adds the loop's result to the input and writes the sum as the position. Without that use the
// loop would be dead code, and a compiler could drop it with its operands.
BytecodeProgram VertexProgram()
{
    BytecodeProgram program(ProgramType::Vertex);
    program.Add(Opcode::DclInput, {Masked(Input, 0)});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    DeclareCommon(program);
    Compute(program);
    program.Add(Opcode::Add, {Masked(Output, 0), Swizzled(Input, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    return program;
}

BytecodeProgram PixelProgram()
{
    BytecodeProgram program(ProgramType::Pixel);
    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinear});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::DclOutput, {Masked(Output, 1)});
    DeclareCommon(program);
    Compute(program);
    // The fourth channel of the input decides, behind the loop and in front of both outputs.
    program.Add(Opcode::Discard, {Selected(Input, 0, 3)}, {kNonZero});
    program.Add(Opcode::Mov, {Masked(Output, 1), Swizzled(Input, 0)});
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    return program;
}

BytecodeProgram ComputeProgram()
{
    BytecodeProgram program(ProgramType::Compute);
    // One channel, as a structure of this memory is 4 bytes long.
    const TokenList memory = MakeOperand(ThreadGroupSharedMemory, Mask(1), {0});
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
    // The first two channels, as the stores below take their addresses from them.
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadId, Mask(3))});
    program.Add(Opcode::DclTgsmStructured, {MakeOperand(ThreadGroupSharedMemory, 0, {0})}, {.words = {4, 8}});
    DeclareCommon(program);
    program.Add(Opcode::DclThreadGroup, {}, {.words = {8, 2, 1}});
    Compute(program);
    program.Add(Opcode::StoreStructured,
                {memory, MakeOperand(InputThreadId, Select(0)), Immediate(0), Selected(Temp, 0, 0)});
    program.Add(Opcode::StoreRaw,
                {Masked(UnorderedAccessView, 1), MakeOperand(InputThreadId, Select(1)), Swizzled(Temp, 0)});
    program.Add(Opcode::Ret);
    return program;
}

// Has two phases, each with its own output declaration and its own Ret. The common declarations
// follow the start of the fork phase, because the temporaries that Compute uses belong to that
// phase.
BytecodeProgram HullProgram()
{
    BytecodeProgram program(ProgramType::Hull);
    program.DeclarePatches(3, 3);
    program.Add(Opcode::HsControlPointPhase);
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Add(Opcode::Mov, {Masked(Output, 0), Immediate(1)}).Add(Opcode::Ret);
    program.Add(Opcode::HsForkPhase);
    program.Add(Opcode::DclHsForkPhaseInstanceCount, {}, {.words = {2}});
    program.Add(Opcode::DclInput, {MakeOperand(InputForkInstanceId, 0)});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    DeclareCommon(program);
    Compute(program);
    program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
    return program;
}

TEST(Direct3DDamage, DoesNoHarm)
{
    const std::pair<ProgramType, BytecodeProgram> programs[] = {{ProgramType::Vertex, VertexProgram()},
                                                                {ProgramType::Pixel, PixelProgram()},
                                                                {ProgramType::Compute, ComputeProgram()},
                                                                {ProgramType::Hull, HullProgram()}};
    std::vector<std::unique_ptr<Direct3DClient>> clients;
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        clients.push_back(std::make_unique<Direct3DClient>(family));
    // Copies, as the array is const and Tokens sets the length. A program that was refused even
    // unchanged would keep the rounds below from reaching the code behind that refusal.
    for (auto [type, program] : programs)
        for (const auto& client : clients)
            EXPECT_FALSE(CompileAndDelete(*client, type, program.Tokens()).empty())
                << static_cast<uint32_t>(type);

    // The generator yields the same numbers on every platform, and the remainders below do too,
    // which library distributions do not promise. The same FIRST thus repeats a run.
    std::mt19937 random(NumberFrom("FIRST", 0));
    for (uint32_t round = NumberFrom("PROGRAMS", 400); round > 0; --round) {
        // A copy again, so damage does not add up over the rounds: each starts from an intact
        // program and gets one to three changes.
        auto [type, program] = programs[random() % std::size(programs)];
        for (uint32_t changes = 1 + random() % 3; changes > 0; --changes)
            DamageBytecode(program.Words(), random);
        program.Tokens(); // sets the length
        // The compiler gets a copy of the words rather than the builder's storage, which may have
        // spare room behind them that would hide a read past the end.
        const TokenList exact = program.Words();
        CompileAndDelete(*clients[random() % clients.size()], type, exact.data());
    }
}

// Drivers that leave out an argument get an answer, too.
TEST(Direct3DDamage, ArgumentsMayBeMissing)
{
    OpenCompiler10(nullptr);
    OpenCompiler12(nullptr);
    OpenCompiler9(nullptr);
    // The family is set and the rest is zero, so a check of the family alone does not end these
    // calls.
    SOpenCompilerArgs noTable = {};
    noTable.renderCore = RenderCoreFamily::FamC;
    OpenCompiler10(&noTable);
    OpenCompiler12(&noTable);

    const Direct3DClient client(RenderCoreFamily::FamC);
    const SD3D10CompilerFunctions& functions = client.functions;
    const PLATFORM_STR platform = PlatformOf(RenderCoreFamily::FamC);
    const SBindingTableLayout layout = {};
    const _SOxaAdapterInfo adapter = {};
    EXPECT_FALSE(functions.createCompiler(&platform, &layout, &adapter, nullptr));
    functions.deleteCompiler(nullptr);
    functions.deleteVertexOutput(nullptr);
    functions.deletePixelOutput(nullptr, nullptr);
    BytecodeProgram vertex = VertexProgram(), pixel = PixelProgram();
    constexpr OPTIMIZER_LEVEL kLevel = OPTIMIZER_LEVEL::Default;
    // The test above compiles the same two programs on this family, so it is the missing places
    // for the output that have to make these calls fail.
    EXPECT_FALSE(functions.compileVertexShader(client.compiler, vertex.Tokens(), nullptr, nullptr, kLevel,
                                               nullptr, nullptr));
    EXPECT_FALSE(functions.compilePixelShader(client.compiler, pixel.Tokens(), nullptr, nullptr, kLevel,
                                              SIMD_LEVEL::All, nullptr, nullptr, nullptr));
    SCompilerOutputCommon* output = nullptr;
    // The record would bring the tokens, so without it there is no program, although there is a
    // place for the output.
    EXPECT_FALSE(functions.compileGeometryShaderWithStreamOutput(client.compiler, nullptr, nullptr, nullptr,
                                                                 kLevel, &output));

    const Direct3D9Client older(RenderCoreFamily::FamC);
    EXPECT_FALSE(older.functions.createCompiler(&platform, &layout, &adapter, 2, nullptr));
    older.functions.deleteCompiler(nullptr);
    older.functions.deletePixelShader(nullptr);
    SD3D9ShaderInfo* info = nullptr;
    EXPECT_FALSE(older.functions.compileVertexShader(nullptr, kLevel, 0, nullptr, nullptr, nullptr, &output,
                                                     &info, nullptr));
}

} // namespace
} // namespace OXA::TestTools
