// Vertex shaders from bytecode to what their kernels compute, through the tables that drivers get.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/interface_methods.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Output register n of a program is therefore found in row kHeaderRows + n of a vertex's
// registers: o0 in row 2, o1 in row 3.
constexpr uint32_t kHeaderRows = 2; // in front of a vertex's outputs

// Runs each test once per generation. A test takes the program from Begin, appends its own
// instructions and hands it to RunProgram, which ends, compiles and runs it and returns o1. Tests
// that run one kernel several times, look at both vertices or put method bodies behind the main
// program add the last Ret themselves and call the client directly.
class Direct3DVertex : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    // Holds the compiler, the latest output and the memory that kernels read. Inputs, buffers and
    // surfaces have to be filled before Run.
    Direct3DClient client{GetParam()};

    // A position, and one more output with what the test looks at.
    static BytecodeProgram Begin()
    {
        // The declarations cover v0, v1, o0, o1 and the three temporaries r0 to r2. A test that
        // needs buffers, arrays or other inputs declares them behind this.
        BytecodeProgram program(ProgramType::Vertex, 4);
        program.Add(Opcode::DclInput, {Masked(Input, 0)}).Add(Opcode::DclInput, {Masked(Input, 1)});
        program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
        program.Add(Opcode::DclOutput, {Masked(Output, 1)});
        program.Add(Opcode::DclTemps, {}, {.words = {3}});
        // Copying v0 to the position gives RunProgram a known value to check, whatever the rest of
        // the program does.
        program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Input, 0)});
        return program;
    }
    // Of the first vertex.
    Vec4 RunProgram(BytecodeProgram& program)
    {
        // Callers leave out the last Ret because of this one. Where subroutines follow the main
        // program, it ends the last subroutine, and the main program needs a Ret of its own in
        // front of the first label.
        program.Add(Opcode::Ret);
        if (!client.CompileVertexShader(program.Tokens())) {
            // ASSERT macros return nothing and so can't be used in a function with a result. The
            // failure is recorded, and the caller goes on with an empty vector.
            ADD_FAILURE() << "doesn't compile";
            return {};
        }
        const Vertices vertices = client.Run();
        // Checked in every run, so that a program whose o1 is right but whose position was
        // overwritten or moved still fails.
        EXPECT_EQ(vertices.registers[0].at(kHeaderRows), (Vec4{1, 2, 3, 4}));
        return vertices.registers[0].at(kHeaderRows + 1);
    }

    void SetUp() override
    {
        // The first index is the input register, the second the vertex: v0 is {1, 2, 3, 4} for the
        // first vertex and {5, 6, 7, 8} for the second. Tests replace v1 where the vertices have
        // to differ in another way.
        client.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 8}};
        client.inputs[1] = {Vec4{0.5f, -2, 8, 0}, Vec4{}};
    }
};

const TokenList kR0 = Masked(Temp, 0);
const TokenList kO1 = Masked(Output, 1);

TEST_P(Direct3DVertex, ReadsBuffersAndConstantsOfItsOwn)
{
    // Row 0 stays zero, so that a lost index shows in the sum: the result would lack the 10, 20,
    // 30 and 40.
    client.buffers[2] = {Vec4{}, Vec4{10, 20, 30, 40}};
    BytecodeProgram program = Begin();
    // The program's own constants are untyped dwords, so floats go in by their bits.
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    program.AddImmediateConstants({0, 0, 0, 0, bits(1), bits(2), bits(3), bits(4)});
    program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 2, 2)});
    // v1.x + 0.5 chooses the second row.
    program.Add(Opcode::Add, {Masked(Temp, 0, 1), Selected(Input, 1, 0), Immediate(bits(0.5f))});
    // An index has to be an integer. 0.5 + 0.5 is 1.0, which becomes 1 here; the bits of 1.0
    // themselves would point far beyond the two rows.
    program.Add(Opcode::FToU, {Masked(Temp, 0, 1), Selected(Temp, 0, 0)});
    // Both buffers are read in one instruction, one with an index from r0.x and one with a fixed
    // row: {1, 2, 3, 4} * 2 + {10, 20, 30, 40} is {12, 24, 36, 48}.
    program.Add(Opcode::Mad, {kO1, MakeOperand(ImmediateConstantBuffer, Swizzle(), {Selected(Temp, 0, 0)}),
                              Immediate({2, 2, 2, 2}), Element(ConstantBuffer, 2, 1)});
    EXPECT_EQ(RunProgram(program), (Vec4{12, 24, 36, 48}));
}

// One after the other, as compilers write them.
TEST_P(Direct3DVertex, ReadsDwordsOfAnElement)
{
    constexpr uint32_t kStride = 16, kSlot = 2;
    BytecodeProgram program = Begin();
    program.Add(Opcode::DclResourceStructured, {MakeOperand(Resource, 0, {kSlot})}, {.words = {kStride}});
    // v0.x chooses the element: 1 for the first vertex, 5 for the second.
    program.Add(Opcode::FToU, {Masked(Temp, 1, 1), Selected(Input, 0, 0)});
    // The loads below write x, y and z only. The 9 in w has to survive them, also if they are
    // joined into one read.
    program.Add(Opcode::Mov, {kR0, Immediate({0, 0, 0, 9})});
    // Each load takes the first dword at its byte offset, 0, 4 or 8, and its mask puts that into
    // x, y or z. The swizzle has to be x throughout, as the destination channel would otherwise
    // choose a dword further on.
    for (uint32_t c = 0; c < 3; ++c)
        program.Add(Opcode::LdStructured, {Masked(Temp, 0, 1 << c), Selected(Temp, 1, 0), Immediate(4 * c),
                                           Swizzled(Resource, kSlot, 0)});
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)});
    std::vector<uint32_t> dwords;
    for (const float number : {0, 0, 0, 0, 10, 11, 12, 13})
        dwords.push_back(std::bit_cast<uint32_t>(number));
    // At 4 dwords an element these are 6 elements, so that element 5 of the second vertex still
    // lies inside. Its values are zero and nobody looks at them.
    dwords.resize(24); // for the second vertex
    // Element 1 starts at byte 16, which is dword 4, so the loads find 10, 11 and 12.
    client.surfaces[kFirstResource + kSlot] = Surface::Structured(dwords, kStride);
    EXPECT_EQ(RunProgram(program), (Vec4{10, 11, 12, 9}));
}

// Clients may leave it to each program whether its arithmetic changes: a product and a sum that are rounded
// once give another number.
TEST_P(Direct3DVertex, IsRefactoredWhereClientAndProgramAllowIt)
{
    // The exact square of 1 + 2^-12 is 1 + 2^-11 + 2^-24. The last term is half a step of a float
    // at this size and is rounded away to the even neighbour, kRounded. Subtracting kRounded then
    // leaves 0 after two roundings, but 2^-24 after a single one.
    constexpr float kFactor = 1 + 0x1p-12f, kRounded = 1 + 0x1p-11f, kLost = 0x1p-24f;
    constexpr uint32_t kMayRefactor = 1 << 11, kAsksPrograms = 2;
    client.inputs[1].fill({kFactor, kFactor, kFactor, kFactor});
    for (const uint32_t overrides : {0u, kAsksPrograms})
        for (const uint32_t flags : {0u, kMayRefactor}) {
            // The client already has a compiler, and the overrides are given when a compiler is
            // created. The old one is deleted first, because createCompiler writes the new one
            // over the same pointer.
            client.functions.deleteCompiler(&client.compiler);
            const PLATFORM_STR platform = PlatformOf(GetParam());
            _SOxaAdapterInfo adapter = AdapterOf(platform);
            adapter.workaroundOverrides = overrides;
            const SBindingTableLayout layout = Direct3DLayout();
            ASSERT_TRUE(client.functions.createCompiler(&platform, &layout, &adapter, &client.compiler));
            BytecodeProgram program = Begin();
            // The flags are declared even when they are 0, so the two programs differ in nothing
            // but the bit.
            program.Add(Opcode::DclGlobalFlags, {}, {flags});
            program.Add(Opcode::Mul, {kR0, Swizzled(Input, 1), Swizzled(Input, 1)});
            program.Add(Opcode::Add, {kO1, Swizzled(Temp, 0), Immediate({-kRounded, 0, 0, 0})});
            // Zero, the result of two roundings, is expected in one of four cases: the client
            // leaves the choice to programs, and this program doesn't allow the change. Without
            // the override the flag makes no difference, and the product and sum are rounded once.
            EXPECT_EQ(RunProgram(program)[0], overrides != 0 && flags == 0 ? 0 : kLost);
        }
}

TEST_P(Direct3DVertex, ReadsTheTime)
{
    BytecodeProgram program = Begin();
    // The counter has two dwords, x the low one and y the high one.
    program.Add(Opcode::DclInput, {MakeOperand(CycleCounter, Mask(3))});
    // This swizzle reads x, y, x, x, so o1.x gets the low dword and o1.y the high one.
    program.Add(Opcode::Mov, {kO1, MakeOperand(CycleCounter, Swizzle(0b0100))});
    const Vec4 time = RunProgram(program);
    // Mov hands the integer on unchanged, so its bits are compared and not its value as a float,
    // which would be a tiny denormal number. A short kernel ends long before the low dword
    // overflows, hence the zero in the high one.
    EXPECT_GT(std::bit_cast<uint32_t>(time[0]), 0u);
    EXPECT_LT(std::bit_cast<uint32_t>(time[0]), 100u);
    EXPECT_EQ(time[1], 0);
}

// Bodies that several tables list have copies, whose numbers lie behind those of the program.
TEST_P(Direct3DVertex, CallsMethodsBesideAnyNumberOfOthers)
{
    // The number of declared bodies varies, while the tables use just bodies 0 and 1. Results must
    // not depend on how many others are declared.
    for (const uint32_t bodies : {2, 512, 513}) {
        BytecodeProgram program = Begin();
        for (uint32_t body = 0; body < bodies; ++body)
            program.Add(Opcode::DclFunctionBody, {}, {.words = {body}});
        // Each table lists a single body, its number modulo 2. So tables 0 and 2 share body 0, and
        // tables 1 and 3 share body 1.
        for (const uint32_t table : {0, 1, 2, 3})
            program.Add(Opcode::DclFunctionTable, {}, {.words = {table, 1, table % 2}});
        DeclareInterface(program, 0, 1, {0, 1, 2, 3});
        program.Add(Opcode::Mov, {kR0, Swizzled(Input, 1)});
        CallMethod(program);
        program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)}).Add(Opcode::Ret);
        AddMethods(program);
        ASSERT_TRUE(client.CompileVertexShader(program.Tokens())) << bodies;
        for (const uint32_t table : {0, 1, 2, 3}) {
            // Binding another table changes only what the client passes in, so one compiled kernel
            // serves all four.
            ChooseMethods(client, SHADER_TYPE::Vertex, *client.output, {table});
            // The third channel starts as v1.z, which is 8. Body 0 doubles it to 16, body 1
            // squares it to 64.
            EXPECT_EQ(client.Run().registers[0].at(kHeaderRows + 1)[2], table % 2 ? 64 : 16) << bodies;
        }
    }
}

// Of any buffer, and of any register that is chosen.
TEST_P(Direct3DVertex, TakesIndicesFromBuffers)
{
    // The third row holds integers for use as indices: y is 0, z is 1 and w is 2. The 9 in x is
    // not used by any operand; it lies outside both the buffer and the array, so a mixed-up
    // channel would not go unnoticed.
    client.buffers[2] = {Vec4{1, 2, 3, 4}, Vec4{10, 20, 30, 40},
                         std::bit_cast<Vec4>(std::array<uint32_t, 4>{9, 0, 1, 2})};
    BytecodeProgram program = Begin();
    // Of the two rows of own constants, only the last channel of the second holds a usable index,
    // 1. A 7 taken by mistake lies beyond the three rows of the buffer.
    program.AddImmediateConstants({7, 7, 7, 7, 7, 7, 7, 1});
    program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, 2, 3)}, {1 << 11});
    // x0 has four registers with four channels each.
    program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, 4, 4}});
    const auto inBuffer = [](uint32_t channel) {
        return MakeOperand(ConstantBuffer, Select(channel), {2, 2});
    };
    const TokenList inOwnConstants = MakeOperand(ImmediateConstantBuffer, Select(3), {1});
    // All registers of the array are cleared, so that a wrong index adds zeros and not something
    // undefined.
    for (uint32_t i = 0; i < 4; ++i)
        program.Add(Opcode::Mov, {MakeOperand(IndexableTemp, Mask(15), {0, i}), Immediate(0)});
    // The destination is 1 + 2 = 3, with the 1 from z of the buffer's third row. The source row is
    // 1, from the own constants. So x0[3] becomes {10, 20, 30, 40}, with one index for the write
    // and another for the read in a single instruction.
    program.Add(Opcode::Mov, {MakeOperand(IndexableTemp, Mask(15), {0, Index(inBuffer(2), 2)}), // x0[3]
                              Element(ConstantBuffer, 2, Index(inOwnConstants, 0))});
    // w of the third row is 2, and 2 + 1 leads to x0[3] again; y is 0 and leads to row 0. The sum
    // is {10, 20, 30, 40} + {1, 2, 3, 4}.
    program.Add(Opcode::Add, {kO1, Element(IndexableTemp, 0, Index(inBuffer(3), 1)),
                              Element(ConstantBuffer, 2, Index(inBuffer(1), 0))});
    EXPECT_EQ(RunProgram(program), (Vec4{11, 22, 33, 44}));
}

// Later generations get it in a channel that an input leaves free.
TEST_P(Direct3DVertex, ChoosesByItsNumber)
{
    constexpr uint32_t kVertexId = 6, kBuffer = 2;
    client.buffers[kBuffer] = {Vec4{}, Vec4{10, 20, 30, 40}, Vec4{50, 60, 70, 80}};
    BytecodeProgram program(ProgramType::Vertex, 4);
    // Mask 7 takes x, y and z of v0 and leaves w free, which is where the number can go.
    program.Add(Opcode::DclInput, {Masked(Input, 0, 7)});
    program.Add(Opcode::DclInputSgv, {Masked(Input, 1, 1)}, {.words = {kVertexId}});
    program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, kBuffer, 3)});
    program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
    // The row is the vertex's number plus 1: row 1 for vertex 0 and row 2 for vertex 1. Row 0 is
    // zero and would show that the offset was lost.
    program.Add(Opcode::Mov,
                {Masked(Output, 0), Element(ConstantBuffer, kBuffer, {Selected(Input, 1, 0), 1})});
    program.Add(Opcode::Ret);
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
    const bool isMoved = GetParam() >= RenderCoreFamily::FamC;
    const auto number = [](uint32_t value) { return std::bit_cast<float>(value); };
    // From FamC on, the number is expected in the free w of v0, as an integer's bits. Earlier
    // generations read it from v1.x, which is filled below, and get an ordinary 4 here.
    client.inputs[0] = {Vec4{1, 2, 3, isMoved ? number(0) : 4}, Vec4{1, 2, 3, isMoved ? number(1) : 4}};
    client.inputs[1] = {Vec4{number(0)}, Vec4{number(1)}};
    const Vertices vertices = client.Run();
    EXPECT_EQ(vertices.registers[0].at(kHeaderRows), (Vec4{10, 20, 30, 40}));
    // The second vertex is checked too, as a number of 0 for both would pass with the first one
    // alone.
    EXPECT_EQ(vertices.registers[1].at(kHeaderRows), (Vec4{50, 60, 70, 80}));
}

TEST_P(Direct3DVertex, FollowsBranchesAndLoops)
{
    // With this bit a condition holds if its value isn't zero; without it, if the value is zero.
    // The If further down leaves it out and so turns its comparison round.
    constexpr uint32_t kNonZero = 1 << 18;
    BytecodeProgram program = Begin();
    const TokenList r0x = Selected(Temp, 0, 0);
    const TokenList r0y = Selected(Temp, 0, 1);
    // 0 + 1 + 2 + 3 + 4
    program.Add(Opcode::Mov, {kR0, Immediate({0, 0, 0, 0})}).Add(Opcode::Loop);
    // r0.x counts and r0.y sums up. The comparison comes before the addition, so the loop ends
    // with r0.x at 5 and without adding it.
    program.Add(Opcode::IGe, {Masked(Temp, 1, 1), r0x, Immediate(5)});
    program.Add(Opcode::BreakC, {Selected(Temp, 1, 0)}, {kNonZero});
    // The sum has to take the counter before it is raised. The other way round it would be 1 + 2 +
    // 3 + 4 + 5 = 15 and not 10.
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 0b0010), r0x, r0y});
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 0b0001), r0x, Immediate(1)}).Add(Opcode::EndLoop);
    program.Add(Opcode::IToF, {kO1, r0y});
    // v1.y is -2 for the first vertex and 0 for the second, so the two go different ways at the
    // If. The first gets all bits set, fails the test for zero and takes the Else.
    program.Add(Opcode::Lt, {Masked(Temp, 1, 1), Selected(Input, 1, 1), Immediate(0)});
    program.Add(Opcode::If, {Selected(Temp, 1, 0)}); // if not
    program.Add(Opcode::Mov, {kO1, Immediate({1, 1, 1, 1})}).Add(Opcode::Else);
    // Only w is written, 8 * 2 = 16. The other channels keep the 10 from before the branch, which
    // has to survive a partial write within it.
    program.Add(Opcode::Mul, {Masked(Output, 1, 0b1000), Selected(Input, 1, 2), Immediate({2, 2, 2, 2})});
    program.Add(Opcode::EndIf);
    EXPECT_EQ(RunProgram(program), (Vec4{10, 10, 10, 16}));
}

TEST_P(Direct3DVertex, FillsArraysAndCallsSubroutines)
{
    BytecodeProgram program = Begin();
    program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, 4, 4}});
    // Written with a fixed index and read below with one that is computed, 2 + 1, so both ways
    // have to agree where x0[3] lies.
    program.Add(Opcode::Mov, {Element(IndexableTemp, 0, 3, Mask(15)), Swizzled(Input, 0)});
    program.Add(Opcode::Mov, {Masked(Temp, 0, 1), Immediate(2)});
    program.Add(Opcode::Mov, {Masked(Temp, 1), Element(IndexableTemp, 0, {Selected(Temp, 0, 0), 1})});
    // Labels are found by their number, not by their position: 4 is the only one here.
    program.Add(Opcode::Call, {MakeOperand(Label, 0, {4})});
    // The main program ends here with its own Ret. The subroutine has doubled r1 to {2, 4, 6, 8}
    // by then, and the swizzle reverses it to {8, 6, 4, 2}.
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 1, SShaderSwizzle::Of(3, 2, 1, 0))}).Add(Opcode::Ret);
    program.Add(Opcode::Label, {MakeOperand(Label, 0, {4})});
    program.Add(Opcode::Add, {Masked(Temp, 1), Swizzled(Temp, 1), Swizzled(Temp, 1)});
    EXPECT_EQ(RunProgram(program), (Vec4{8, 6, 4, 2}));
}

// More than are worth copying. Each changes all temporaries, which takes no registers of its own.
TEST_P(Direct3DVertex, CallsManySubroutines)
{
    constexpr uint32_t kSubroutines = 250;
    BytecodeProgram program = Begin();
    for (uint32_t reg = 0; reg < 3; ++reg)
        program.Add(Opcode::Mov, {Masked(Temp, reg), Swizzled(Input, 0)});
    // 500 calls, each subroutine twice in a row: 0, 0, 1, 1 and so on up to 249.
    for (uint32_t i = 0; i < 2 * kSubroutines; ++i)
        program.Add(Opcode::Call, {MakeOperand(Label, 0, {i / 2})});
    program.Add(Opcode::Add, {kO1, Swizzled(Temp, 0), Swizzled(Temp, 2)}).Add(Opcode::Ret);
    for (uint32_t i = 0; i < kSubroutines; ++i) {
        program.Add(Opcode::Label, {MakeOperand(Label, 0, {i})});
        // The order matters, since r2 is made from the r0 that was just written. In x and w,
        // offsets {a, b, c} of r0, r1 and r2 become {b + 1, c + 1, b + 2}. From zero that is {1,
        // 1, 2}, then {2, 3, 3}, then {4, 4, 5}, then {5, 6, 6}.
        for (uint32_t reg = 0; reg < 3; ++reg)
            program.Add(Opcode::Add,
                        {Masked(Temp, reg), Swizzled(Temp, (reg + 1) % 3), Immediate({1, 0, 0, 1})});
        // The last subroutine gets its Ret from RunProgram.
        if (i + 1 < kSubroutines)
            program.Add(Opcode::Ret);
    }
    // After n pairs of calls r0 has gained 3n - 1 and r2 has gained 3n, together 6n - 1. For 250
    // pairs that is 1499, added to the doubled input in x and w; y and z only get the doubled
    // input. Floats hold these numbers exactly.
    constexpr float kSum = 6 * kSubroutines - 1; // two calls add 3 to each
    EXPECT_EQ(RunProgram(program), (Vec4{2 + kSum, 4, 6, 8 + kSum}));
}

// The client binds one of two classes to an interface, without a new compile.
TEST_P(Direct3DVertex, CallsTheMethodsThatTheClientBinds)
{
    BytecodeProgram program = Begin();
    DeclareMethods(program);
    program.Add(Opcode::Mov, {kR0, Swizzled(Input, 0)});
    CallMethod(program);
    // The main program has to end before the bodies that AddMethods appends, as they would
    // otherwise follow it directly.
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)}).Add(Opcode::Ret);
    AddMethods(program);
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
    // Method 0 doubles {1, 2, 3, 4} and method 1 squares it. Both runs use the kernel compiled
    // above.
    for (const auto& [method, expected] : {std::pair{0u, Vec4{2, 4, 6, 8}}, {1u, Vec4{1, 4, 9, 16}}}) {
        ChooseMethod(client, SHADER_TYPE::Vertex, *client.output, method);
        EXPECT_EQ(client.Run().registers[0].at(kHeaderRows + 1), expected) << method;
    }
    uint32_t words = 0, callBuffer[4];
    // A count of 254 interfaces has to be refused before anything is read or written: the arrays
    // passed here have one word, and the call buffer has four.
    EXPECT_FALSE(client.functions.updateCallBuffer[0](client.output, 254, &words, &words, callBuffer));
}

// The same method of two interfaces: each call finds its own.
TEST_P(Direct3DVertex, CallsMethodsOfSeveralInterfaces)
{
    BytecodeProgram program = Begin();
    DeclareMethods(program, 3);
    program.Add(Opcode::Mov, {kR0, Immediate({3, 3, 3, 3})});
    // Interface 1 is called before and after interface 2, so a choice kept from the previous call
    // would give a wrong result.
    for (const uint32_t interface : {1, 2, 1})
        CallMethod(program, interface);
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)}).Add(Opcode::Ret);
    AddMethods(program);
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
    // Interface 1 squares and interface 2 doubles: 3 becomes 9, then 18, then 324. With the first
    // interface's method for every call it would be 24.
    ChooseMethods(client, SHADER_TYPE::Vertex, *client.output, {0, 1, 0});
    EXPECT_EQ(client.Run().registers[0].at(kHeaderRows + 1)[0], 324);
}

// What is left of the bodies are the values that they hand on.
TEST_P(Direct3DVertex, CallsMethodsThatOnlyChooseValues)
{
    BytecodeProgram program = Begin();
    DeclareMethods(program);
    program.Add(Opcode::Mov, {kR0, Immediate({3, 3, 3, 3})});
    program.Add(Opcode::Mov, {Masked(Temp, 1), Immediate({5, 5, 5, 5})});
    CallMethod(program);
    // Changed after the call on purpose. Method 1 has to hand on the 5 that r1 held at the time of
    // the call, while the sum below uses the 7.
    program.Add(Opcode::Mov, {Masked(Temp, 1), Immediate({7, 7, 7, 7})});
    program.Add(Opcode::Add, {kO1, Swizzled(Temp, 0), Swizzled(Temp, 1)}).Add(Opcode::Ret);
    // Body 0 does nothing at all, so r0 keeps its 3 and the sum is 10. Body 1 copies r1 into r0,
    // and the sum is 5 + 7 = 12.
    program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {0})}).Add(Opcode::Ret);
    program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {1})});
    program.Add(Opcode::Mov, {kR0, Swizzled(Temp, 1)}).Add(Opcode::Ret);
    // Compiled without optimization, unlike the other tests of methods.
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens(), OPTIMIZER_LEVEL::None));
    for (const auto& [method, expected] : {std::pair{0u, 10.0f}, {1u, 12.0f}}) {
        ChooseMethod(client, SHADER_TYPE::Vertex, *client.output, method);
        EXPECT_EQ(client.Run().registers[0].at(kHeaderRows + 1)[0], expected);
    }
}

// So that one call behind the first one does for all of them.
TEST_P(Direct3DVertex, CallsMethodsThatEndWithTheSameCall)
{
    constexpr uint32_t kInterfaces = 3;
    BytecodeProgram program = Begin();
    for (uint32_t body = 0; body < 2 * kInterfaces; ++body)
        program.Add(Opcode::DclFunctionBody, {}, {.words = {body}});
    // Table n lists just body n, and interface i may be bound to table 2i or 2i + 1.
    for (uint32_t table = 0; table < 2 * kInterfaces; ++table)
        program.Add(Opcode::DclFunctionTable, {}, {.words = {table, 1, table}});
    for (uint32_t i = 0; i < kInterfaces; ++i)
        DeclareInterface(program, i, 1, {2 * i, 2 * i + 1});
    program.Add(Opcode::Mov, {kR0, Immediate({3, 3, 3, 3})});
    CallMethod(program);
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)}).Add(Opcode::Ret);
    for (uint32_t body = 0; body < 2 * kInterfaces; ++body) {
        program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {body})});
        // Bodies with even numbers add 2 and those with odd numbers multiply by 2. The results
        // depend on the order of the steps, so calls that are swapped show.
        program.Add(body % 2 ? Opcode::Mul : Opcode::Add, {kR0, Swizzled(Temp, 0), Immediate({2, 2, 2, 2})});
        // Bodies 0 and 1 both end with a call of interface 1, and bodies 2 and 3 with one of
        // interface 2. Bodies 4 and 5 call nothing, which ends the chain.
        if (const uint32_t next = body / 2 + 1; next < kInterfaces)
            CallMethod(program, 0, next);
        program.Add(Opcode::Ret);
    }
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
    // Bit i of the choice makes interface i multiply. Choice 1 gives 3 * 2 + 2 + 2 = 10, and
    // choice 4 gives (3 + 2 + 2) * 2 = 14.
    for (uint32_t choice = 0; choice < 1 << kInterfaces; ++choice) {
        std::vector<uint32_t> tables;
        float expected = 3;
        for (uint32_t i = 0; i < kInterfaces; ++i) {
            const bool isProduct = (choice >> i & 1) != 0;
            tables.push_back(2 * i + isProduct);
            expected = isProduct ? expected * 2 : expected + 2;
        }
        ChooseMethods(client, SHADER_TYPE::Vertex, *client.output, tables);
        EXPECT_EQ(client.Run().registers[0].at(kHeaderRows + 1)[0], expected) << choice;
    }
}

// The 33rd call within one another does nothing, whether it leads to a function or to a method.
TEST_P(Direct3DVertex, CallsMethodsNoDeeperThanFunctions)
{
    constexpr uint32_t kFunctions = 36, kMostCalls = 32;
    // Reached from function 0, function i is the call numbered i + 1. So function 30 is the 31st
    // and has room for a method as the 32nd, while function 31 is the 32nd itself and has none.
    for (const uint32_t caller : {kMostCalls - 2, kMostCalls - 1}) {
        BytecodeProgram program = Begin();
        DeclareMethods(program);
        program.Add(Opcode::Mov, {kR0, Immediate({1, 1, 1, 1})});
        program.Add(Opcode::Mov, {Masked(Temp, 1), Immediate({0, 0, 0, 0})});
        // The first chain starts at the caller, where its methods are the second call deep and
        // have to work. The second chain starts at function 0 and reaches the same caller near the
        // limit, so the same code must behave in both ways.
        for (const uint32_t first : {caller, 0u}) // with calls to spare, and without
            program.Add(Opcode::Call, {MakeOperand(Label, 0, {first})});
        program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)});
        program.Add(Opcode::Mov, {Masked(Output, 1, 2), Selected(Temp, 1, 0)}).Add(Opcode::Ret);
        for (uint32_t i = 0; i < kFunctions; ++i) {
            program.Add(Opcode::Label, {MakeOperand(Label, 0, {i})});
            // r1 counts the functions that are entered, apart from what the methods do to r0.
            program.Add(Opcode::Add, {Masked(Temp, 1), Swizzled(Temp, 1), Immediate({1, 1, 1, 1})});
            for (uint32_t call = 0; call < 2 && i == caller; ++call)
                CallMethod(program);
            // Each function calls the next, and the last one calls none.
            if (i + 1 < kFunctions)
                program.Add(Opcode::Call, {MakeOperand(Label, 0, {i + 1})});
            program.Add(Opcode::Ret);
        }
        AddMethods(program);
        ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
        ChooseMethod(client, SHADER_TYPE::Vertex, *client.output, 0); // which doubles the number
        const Vec4 result = client.Run().registers[0].at(kHeaderRows + 1);
        // The first chain doubles 1 twice, to 4. The second one doubles it twice more, to 16, only
        // if the caller is function 30.
        EXPECT_EQ(result[0], caller + 2 <= kMostCalls ? 16 : 4);
        // The first chain runs 36 - caller functions, 6 or 5. The second stops after 32 of them,
        // so the count is 38 or 37.
        EXPECT_EQ(result[1], kMostCalls + kFunctions - caller);
    }
}

// The first vertex has enough before the second one, which goes on with the methods that it chooses itself.
TEST_P(Direct3DVertex, CallsMethodsUntilEachVertexHasEnough)
{
    // How many calls each vertex wants: one for the first and three for the second.
    client.inputs[1] = {Vec4{1}, Vec4{3}};
    BytecodeProgram program = Begin();
    DeclareMethods(program, 3);
    program.Add(Opcode::Mov, {kR0, Immediate({3, 3, 3, 3})});
    program.Add(Opcode::FToU, {Masked(Temp, 2, 1), Selected(Input, 1, 0)});
    CallMethodsInTurn(program, Selected(Temp, 2, 0));
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)});
    // x is replaced by the number of calls made, which r1.x holds as an integer. The other
    // channels keep the methods' result.
    program.Add(Opcode::UToF, {Masked(Output, 1, 1), Selected(Temp, 1, 0)}).Add(Opcode::Ret);
    AddMethods(program);
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
    ChooseMethods(client, SHADER_TYPE::Vertex, *client.output, {0, 1, 0});
    const Vertices vertices = client.Run();
    // With the methods double, square, double, the first vertex stops at 3 * 2 = 6. The second one
    // goes on to 36 and 72, and the first one's result must not change with it.
    EXPECT_EQ(vertices.registers[0].at(kHeaderRows + 1), (Vec4{1, 6, 6, 6}));
    EXPECT_EQ(vertices.registers[1].at(kHeaderRows + 1), (Vec4{3, 72, 72, 72}));
}

TEST_P(Direct3DVertex, CallsMethodsThatTheFirstVertexSkips)
{
    client.inputs[1] = {Vec4{1}, Vec4{3}};
    BytecodeProgram program = Begin();
    DeclareMethods(program);
    program.Add(Opcode::Mov, {kR0, Immediate({3, 3, 3, 3})});
    // True for the first vertex, whose 1 is below 2, and false for the second with its 3. As the
    // If tests for zero, only the second vertex makes the call.
    program.Add(Opcode::Lt,
                {Masked(Temp, 1, 1), Selected(Input, 1, 0), Immediate(std::bit_cast<uint32_t>(2.0f))});
    program.Add(Opcode::If, {Selected(Temp, 1, 0)}); // if not
    CallMethod(program);
    program.Add(Opcode::EndIf);
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)}).Add(Opcode::Ret);
    AddMethods(program);
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
    ChooseMethods(client, SHADER_TYPE::Vertex, *client.output, {1});
    const Vertices vertices = client.Run();
    EXPECT_EQ(vertices.registers[0].at(kHeaderRows + 1), (Vec4{3, 3, 3, 3}));
    // The second vertex gets 3 * 3 = 9 although the first one is switched off during the call, so
    // the choice of the method must not depend on the first one taking part.
    EXPECT_EQ(vertices.registers[1].at(kHeaderRows + 1), (Vec4{9, 9, 9, 9}));
}

// The client tells where the data of the class lies that it binds: a buffer with its first row, a texture and
// a sampler.
TEST_P(Direct3DVertex, MethodsFindTheDataOfTheirClass)
{
    constexpr uint32_t kBuffer = 3, kRow = 2, kTexture = 5, kSampler = 1, kTexture2D = 3;
    BytecodeProgram program = Begin();
    DeclareMethods(program);
    for (uint32_t buffer = 0; buffer <= kBuffer; ++buffer) {
        program.Add(Opcode::DclConstantBuffer, {Element(ConstantBuffer, buffer, 8)}, {1 << 11});
        for (uint32_t row = 0; row < 8; ++row) {
            // Each row tells its place: row 3 of buffer 3 holds 33, so the result shows which
            // buffer and row were read.
            const auto value = static_cast<float>(10 * buffer + row);
            client.buffers[buffer].push_back({value, value, value, value});
        }
    }
    for (uint32_t texture = 0; texture <= kTexture; ++texture) {
        program.Add(Opcode::DclResource, {Masked(Resource, texture)}, {kTexture2D << 11, {}, {0x5555}});
        client.textures[texture] = {};
    }
    for (uint32_t sampler = 0; sampler <= kSampler; ++sampler)
        program.Add(Opcode::DclSampler, {Masked(Sampler, sampler)});
    CallMethod(program);
    program.Add(Opcode::Mov, {kO1, Swizzled(Temp, 0)}).Add(Opcode::Ret);
    const auto place = [](uint32_t channel) { return Selected(Temp, 1, channel); };
    program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {0})});
    // The channels of the pointer are the places of the class's data: x the buffer, y its first
    // row, z the texture and w the sampler.
    const auto own = [](uint32_t channel) { return MakeOperand(ThisPointer, Select(channel), {0}); };
    // Reads one row behind the first row of the class, so the buffer is 3 + 0 and the row is 2 +
    // 1.
    program.Add(Opcode::Mov, {kR0, Element(ConstantBuffer, {own(0), 0}, {own(1), 1})}).Add(Opcode::Ret);
    program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {1})});
    // The pointer goes through a temporary here, so that the texture and the sampler are chosen by
    // values in registers and not by the pointer directly.
    program.Add(Opcode::Mov, {Masked(Temp, 1), MakeOperand(ThisPointer, Swizzle(), {0})});
    program.Add(Opcode::SampleL,
                {kR0, Swizzled(Input, 1), MakeOperand(Resource, Swizzle(), {{place(2), 0}}),
                 MakeOperand(Sampler, 0, {{place(3), 0}}), Immediate(0)},
                {.extended = {2 | kTexture2D << 6, 3 | 0x5555 << 6}});
    program.Add(Opcode::Ret);
    ASSERT_TRUE(client.CompileVertexShader(program.Tokens()));
    // Packed into one word, from the top: texture, sampler, buffer and row. With 5, 1, 3 and 2
    // this is 0x513002.
    const uint32_t data = kTexture << 20 | kSampler << 16 | kBuffer << 12 | kRow;
    for (const uint32_t method : {0, 1}) {
        // The call buffer is filled directly and not by ChooseMethod, because the data of the
        // class has to be passed along. It is bound as buffer 15, with 64 rows or 256 words.
        std::vector<Vec4>& rows = client.buffers[15];
        rows.resize(64);
        std::vector<uint32_t> callBuffer(4 * rows.size());
        ASSERT_TRUE(
            client.functions.updateCallBuffer[0](client.output, 1, &method, &data, callBuffer.data()));
        // The words are integers, so they are copied bit by bit and not converted to floats.
        std::memcpy(rows.data(), callBuffer.data(), callBuffer.size() * sizeof(uint32_t));
        const Vec4 value = client.Run().registers[0].at(kHeaderRows + 1);
        if (method == 0) {
            EXPECT_EQ(value, (Vec4{33, 33, 33, 33}));
            continue;
        }
        // What is expected is computed from the request itself: level given, texture 5, sampler 1,
        // and v1.xy, 0.5 and -2, as the coordinates. No picture is needed for that.
        SampleRequest request{SampleOperation::Sample, SampleLevel::Given, kFirstResource + kTexture,
                              kSampler};
        request.Set(SampleParameter::U, 0.5f).Set(SampleParameter::V, -2.0f);
        for (uint32_t c = 0; c < 4; ++c)
            EXPECT_EQ(value[c], std::bit_cast<float>(request.Component(c)));
    }
}

INSTANTIATE_TEST_SUITE_P(Generations, Direct3DVertex,
                         testing::Values(RenderCoreFamily::FamA, RenderCoreFamily::FamB,
                                         RenderCoreFamily::FamC, RenderCoreFamily::FamD));

// --- Pipelines of Direct3D 12

// They lie in the payload without gaps, in front of where the program's own constants are found.
TEST(Direct3D12Vertex, ReadsRootConstants)
{
    constexpr uint32_t kOwnConstants = 0x20000;
    TokenList own;
    for (const float value : {5.0f, 6.0f, 7.0f, 8.0f})
        own.push_back(std::bit_cast<uint32_t>(value));
    // Only these two generations are used with Direct3D 12; DependOnTheGenerationAndTheInterface
    // checks that the other two of the fixture's four get no functions.
    for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC})
        for (const uint32_t passed : {0, 1, 2, 3, 4, 6}) {
            SCOPED_TRACE(testing::Message()
                         << "generation " << static_cast<uint32_t>(family) << ", behind " << passed);
            BytecodeProgram program(ProgramType::Vertex, 5, 1);
            program.AddImmediateConstants(own);
            program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {0, 0, 0})},
                        {.words = {1, 0}});
            program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
            program.Add(Opcode::DclOutput, {Masked(Output, 1)});
            program.Add(Opcode::DclOutput, {Masked(Output, 2)});
            const TokenList constant = MakeOperand(ConstantBuffer, Swizzle(), {0, 0, 0});
            program.Add(Opcode::Mov, {Masked(Output, 0), constant});
            program.Add(Opcode::Mov,
                        {Masked(Output, 1), MakeOperand(ImmediateConstantBuffer, Swizzle(), {0})});
            // Reads the constant a second time, beside the copy to the position, and gives {2, 4,
            // 6, 8}.
            program.Add(Opcode::Add, {Masked(Output, 2), constant, constant});
            program.Add(Opcode::Ret);

            Direct3DClient client(family); // for its way to run kernels
            Direct3D12Client newer(family);
            // These constants belong to register 9, which the program doesn't declare. They are
            // there to push those of register 0 further back in the payload, by 0 to 6 dwords.
            if (passed)
                newer.BindConstants(9, passed);
            newer.BindConstants(0, 4);
            // The output goes to the other client, so that its Run takes the kernel that this
            // compiler made.
            ASSERT_TRUE(newer.functions.compileVertexShader(newer.compiler, program.Tokens(),
                                                            newer.Pipeline(), nullptr, nullptr,
                                                            OPTIMIZER_LEVEL::Default, &client.output));
            client.memory[kOwnConstants].resize(64); // reads take whole blocks
            std::memcpy(client.memory[kOwnConstants].data(), own.data(), own.size() * sizeof(uint32_t));
            // Root constants fill whole blocks of 8 dwords, and one more block follows. With 4 in
            // front they just fit into one block, 16 dwords in all; with 6 in front they take
            // dwords 6 to 9, cross into a second block and make it 24.
            client.prepared.assign(passed + 4 > 8 ? 24 : 16, 0);
            for (uint32_t i = 0; i < 4; ++i)
                client.prepared[passed + i] = std::bit_cast<uint32_t>(static_cast<float>(i + 1));
            // The address of the program's own constants stands at the start of the last block: at
            // dword 8, or at dword 16 if the root constants take two blocks.
            client.prepared[client.prepared.size() - 8] = kOwnConstants;
            const Vertices vertices = client.Run();
            EXPECT_EQ(vertices.registers[0].at(kHeaderRows), (Vec4{1, 2, 3, 4}));
            EXPECT_EQ(vertices.registers[0].at(kHeaderRows + 1), (Vec4{5, 6, 7, 8}));
            EXPECT_EQ(vertices.registers[0].at(kHeaderRows + 2), (Vec4{2, 4, 6, 8}));
        }
}

// Programs number their buffers as they like, and may have constants of their own.
TEST(Direct3D12Vertex, FindsItsBuffersWhereThePipelineSays)
{
    constexpr uint32_t kSpace = 3, kEntry = 30, kOwnConstants = 0x20000;
    TokenList own;
    for (const float value : {5.0f, 6.0f, 7.0f, 8.0f})
        own.push_back(std::bit_cast<uint32_t>(value));
    for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC})
        for (const uint32_t number : {0, 16, 20}) {
            SCOPED_TRACE(testing::Message()
                         << "generation " << static_cast<uint32_t>(family) << ", buffer " << number);
            // The second register of a range of two.
            BytecodeProgram program(ProgramType::Vertex, 5, 1);
            program.AddImmediateConstants(own);
            // The operand names the buffer by the program's number and gives the range, registers
            // 4 to 5. The space is declared beside the size, and both range and space have to
            // match what the pipeline binds.
            program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {number, 4, 5})},
                        {.words = {8, kSpace}});
            program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
            program.Add(Opcode::DclOutput, {Masked(Output, 1)});
            // Register 5, row 1: the register counts from the start of the space and not from that
            // of the range.
            program.Add(Opcode::Mov,
                        {Masked(Output, 0), MakeOperand(ConstantBuffer, Swizzle(), {number, 5, 1})});
            program.Add(Opcode::Mov,
                        {Masked(Output, 1), MakeOperand(ImmediateConstantBuffer, Swizzle(), {0})});
            program.Add(Opcode::Ret);

            Direct3DClient client(family); // for its way to run kernels
            Direct3D12Client newer(family);
            // Registers 4 and 5 of space 3 are bound to table entries 30 and 31.
            newer.Bind(D3D12RangeType::ConstantBuffers, SPipelineBinding::Kind::ConstantBuffers, 4, 2, kEntry,
                       kSpace);
            const auto compile = [&](const SPipelineLayoutDesc* description) {
                return newer.functions.compileVertexShader(newer.compiler, program.Tokens(), description,
                                                           nullptr, nullptr, OPTIMIZER_LEVEL::Default,
                                                           &client.output);
            };
            // Without a description nobody says where the buffers are, so the compile has to fail
            // and not assume a place.
            EXPECT_FALSE(compile(nullptr));
            newer.description.firstConstantBlocks[0] = 64; // beyond the block
            EXPECT_FALSE(compile(newer.Pipeline()));
            newer.description.firstConstantBlocks[0] = number; // where the block has the constants' address
            ASSERT_TRUE(compile(newer.Pipeline()));
            // Register 5 is the second of its range and lies in entry 31. The client numbers its
            // buffers from kFirstConstantBuffer, which is taken off.
            client.buffers[kEntry + 1 - kFirstConstantBuffer] = {Vec4{}, Vec4{1, 2, 3, 4}};
            client.memory[kOwnConstants].resize(64); // reads take whole blocks
            std::memcpy(client.memory[kOwnConstants].data(), own.data(), own.size() * sizeof(uint32_t));
            client.prepared.assign(8, 0);
            // The pipeline gives the place in bytes while the payload is filled by dwords: byte 16
            // is dword 4, and byte 20 is dword 5. The loop's number serves as both the buffer's
            // number and this place.
            client.prepared[number / 4] = kOwnConstants;
            const Vertices vertices = client.Run();
            EXPECT_EQ(vertices.registers[0].at(kHeaderRows), (Vec4{1, 2, 3, 4}));
            EXPECT_EQ(vertices.registers[0].at(kHeaderRows + 1), (Vec4{5, 6, 7, 8}));
        }
}

// What chooses a register may lie in a buffer itself, which has a place in its range.
TEST(Direct3D12Vertex, TakesIndicesFromItsBuffers)
{
    constexpr uint32_t kEntry = 20, kOwnConstants = 0x20000;
    const TokenList own = {7, 7, 7, 7, 7, 7, 7, 1};
    for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC}) {
        SCOPED_TRACE(testing::Message() << "generation " << static_cast<uint32_t>(family));
        BytecodeProgram program(ProgramType::Vertex, 5, 1);
        program.AddImmediateConstants(own);
        program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {1, 3, 3})},
                    {.words = {8, 0}});
        program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
        program.Add(Opcode::DclOutput, {Masked(Output, 1)});
        program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, 4, 4}});
        // Reads row 2 of register 3, the row with the integers. The operand has one more index
        // than in older programs: the buffer's number comes first.
        const auto inBuffer = [](uint32_t reg, uint32_t channel) {
            return MakeOperand(ConstantBuffer, Select(channel), {1, reg, 2});
        };
        const TokenList inOwnConstants = MakeOperand(ImmediateConstantBuffer, Select(3), {1});
        const auto row = [](const Index& index) {
            return MakeOperand(ConstantBuffer, Swizzle(), {1, 3, index});
        };
        for (uint32_t i = 0; i < 4; ++i)
            program.Add(Opcode::Mov, {MakeOperand(IndexableTemp, Mask(15), {0, i}), Immediate(0)});
        // As in the older form: 1 + 2 leads to x0[3], and the own constants choose row 1, {10, 20,
        // 30, 40}.
        program.Add(Opcode::Mov,
                    {MakeOperand(IndexableTemp, Mask(15), {0, Index(inBuffer(3, 2), 2)}), // x0[3]
                     row(Index(inOwnConstants, 0))});
        program.Add(Opcode::Mov, {Masked(Output, 0), Immediate({1, 2, 3, 4})});
        // x0[2 + 1] plus row 0 gives {11, 22, 33, 44}. Both indices come from the buffer that is
        // itself the source.
        program.Add(Opcode::Add, {Masked(Output, 1), Element(IndexableTemp, 0, Index(inBuffer(3, 3), 1)),
                                  row(Index(inBuffer(3, 1)))});
        program.Add(Opcode::Ret);

        Direct3DClient client(family); // for its way to run kernels
        Direct3D12Client newer(family);
        newer.Bind(D3D12RangeType::ConstantBuffers, SPipelineBinding::Kind::ConstantBuffers, 0, 4, kEntry);
        ASSERT_TRUE(newer.functions.compileVertexShader(newer.compiler, program.Tokens(), newer.Pipeline(),
                                                        nullptr, nullptr, OPTIMIZER_LEVEL::Default,
                                                        &client.output));
        // The range starts at register 0, so register 3 lies three entries behind kEntry.
        client.buffers[kEntry + 3 - kFirstConstantBuffer] = {
            Vec4{1, 2, 3, 4}, Vec4{10, 20, 30, 40}, std::bit_cast<Vec4>(std::array<uint32_t, 4>{9, 0, 1, 2})};
        client.memory[kOwnConstants].resize(64); // reads take whole blocks
        std::memcpy(client.memory[kOwnConstants].data(), own.data(), own.size() * sizeof(uint32_t));
        client.prepared = {kOwnConstants, 0, 0, 0, 0, 0, 0, 0};
        EXPECT_EQ(client.Run().registers[0].at(kHeaderRows + 1), (Vec4{11, 22, 33, 44}));
    }
}

// Which buffer decides may itself be known at run time only.
TEST(Direct3D12Vertex, BranchesByABufferThatItChooses)
{
    constexpr uint32_t kEntry = 20, kTestsNonZero = 1 << 18;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC})
        for (const uint32_t chosen : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message()
                         << "generation " << static_cast<uint32_t>(family) << ", buffer " << chosen);
            BytecodeProgram program(ProgramType::Vertex, 5, 1);
            // The range of three registers from which the program chooses. The second buffer,
            // register 3, holds the choice, so it has to be read first.
            program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {0, 0, 2})},
                        {.words = {8, 0}});
            program.Add(Opcode::DclConstantBuffer, {MakeOperand(ConstantBuffer, Swizzle(), {1, 3, 3})},
                        {.words = {8, 0}});
            program.Add(Opcode::DclOutputSiv, {Masked(Output, 0)}, {.words = {kPosition}});
            program.Add(Opcode::DclOutput, {Masked(Output, 1)});
            program.Add(Opcode::DclTemps, {}, {.words = {2}});
            // Component of row 1 in the buffer that r0.x chooses. It is used directly as the
            // condition of If, Switch and BreakC, with no Mov to a temporary before it.
            const auto of = [](uint32_t component) {
                return MakeOperand(ConstantBuffer, Select(component), {0, Selected(Temp, 0, 0), 1});
            };
            // Each path adds a number with its own decimal place to r1.x, so the sum tells which
            // way each of the three constructs went.
            const auto add = [&program](float value) {
                program.Add(Opcode::Add, {Masked(Temp, 1), Swizzled(Temp, 1), Immediate({value, 0, 0, 0})});
            };
            program.Add(Opcode::Mov, {Masked(Temp, 0), MakeOperand(ConstantBuffer, Swizzle(), {1, 3, 0})});
            program.Add(Opcode::Mov, {Masked(Temp, 1), Immediate({0, 0, 0, 0})});
            program.Add(Opcode::If, {of(0)}, {.controls = kTestsNonZero});
            add(1);
            program.Add(Opcode::Else);
            add(2);
            program.Add(Opcode::EndIf);
            program.Add(Opcode::Switch, {of(1)});
            program.Add(Opcode::Case, {Immediate(7)});
            add(10);
            program.Add(Opcode::Break);
            program.Add(Opcode::Default);
            add(20);
            program.Add(Opcode::Break);
            program.Add(Opcode::EndSwitch);
            program.Add(Opcode::Loop);
            add(100);
            program.Add(Opcode::BreakC, {of(0)}, {.controls = kTestsNonZero});
            add(200);
            // Ends the loop in its first round even if the condition above didn't, so that it
            // can't run forever: 100 if the condition breaks, 300 if not.
            program.Add(Opcode::Break);
            program.Add(Opcode::EndLoop);
            program.Add(Opcode::Mov, {Masked(Output, 0), Immediate({1, 2, 3, 4})});
            program.Add(Opcode::Mov, {Masked(Output, 1), Swizzled(Temp, 1)});
            program.Add(Opcode::Ret);

            Direct3DClient client(family); // for its way to run kernels
            Direct3D12Client newer(family);
            newer.Bind(D3D12RangeType::ConstantBuffers, SPipelineBinding::Kind::ConstantBuffers, 0, 4,
                       kEntry);
            ASSERT_TRUE(newer.functions.compileVertexShader(newer.compiler, program.Tokens(),
                                                            newer.Pipeline(), nullptr, nullptr,
                                                            OPTIMIZER_LEVEL::Default, &client.output));
            const auto bits = [](uint32_t value) { return std::bit_cast<float>(value); };
            const uint32_t first = kEntry - kFirstConstantBuffer;
            // Integers, as their bits are tested. Buffer 0 fails the tests for nonzero but matches
            // the case 7, buffer 1 does the opposite, and buffer 2 passes both.
            client.buffers[first] = {Vec4{}, Vec4{0, bits(7), 0, 0}};
            client.buffers[first + 1] = {Vec4{}, Vec4{bits(1), 0, 0, 0}};
            client.buffers[first + 2] = {Vec4{}, Vec4{bits(5), bits(7), 0, 0}};
            client.buffers[first + 3] = {Vec4{bits(chosen), 0, 0, 0}, Vec4{}};
            client.prepared.assign(8, 0);
            // Buffer 0 takes the Else, the case and the whole round: 312. Buffer 1 takes the If,
            // the default and the early break: 121. Buffer 2 takes the If, the case and the early
            // break: 111.
            const float expected[] = {2 + 10 + 300, 1 + 20 + 100, 1 + 10 + 100};
            EXPECT_EQ(client.Run().registers[0].at(kHeaderRows + 1)[0], expected[chosen]);
        }
}

// --- The tables

using Table = std::array<void*, 23>;
Table Open10(RenderCoreFamily family, uint32_t version)
{
    // Starts with null pointers, so a generation that isn't served gives a table equal to an empty
    // one.
    Table table = {};
    SOpenCompilerArgs arguments = {};
    arguments.interfaceVersion = version;
    arguments.renderCore = family;
    arguments.functions = table.data();
    OpenCompiler10(&arguments);
    return table;
}

TEST(Direct3DTables, DependOnTheGenerationAndTheInterface)
{
    using enum RenderCoreFamily;
    // Lists the slots whose function differs from the table for version 0 of the same generation.
    // An empty list means that the version makes no difference there.
    const auto changes = [](RenderCoreFamily family, uint32_t version) {
        const Table plain = Open10(family, 0);
        const Table table = Open10(family, version);
        std::vector<size_t> slots;
        for (size_t slot = 0; slot < table.size(); ++slot)
            if (table[slot] != plain[slot])
                slots.push_back(slot);
        return slots;
    };
    const std::vector<size_t> all = {2, 5, 7, 9, 11};
    // The same version may change one slot, five or none, depending on the generation: 0xB0020
    // changes five for FamC and none for FamD, where 0xC0002 still does and 0xC0003 no longer
    // does.
    EXPECT_EQ(changes(FamA, 0xB000A), std::vector<size_t>{5});
    EXPECT_EQ(changes(FamC, 0xB000F), all);
    EXPECT_EQ(changes(FamC, 0xB0020), all);
    EXPECT_EQ(changes(FamD, 0xB0020), std::vector<size_t>());
    EXPECT_EQ(changes(FamD, 0xC0002), all);
    EXPECT_EQ(changes(FamD, 0xC0003), std::vector<size_t>());

    EXPECT_EQ(Open10(FamA, 0), Open10(FamB, 0));
    EXPECT_EQ(Open10(FamD, 0), Open10(Next, 0));
    // A number without a generation behind it has to leave the table untouched.
    EXPECT_EQ(Open10(RenderCoreFamily{13}, 0), Table());
    // Callers use these pointers without a test, so no slot may stay empty for a generation that
    // is served.
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD, Next})
        for (void* const function : Open10(family, 0))
            EXPECT_TRUE(function);

    for (const auto& [family, isServed] :
         {std::pair{FamA, false}, {FamB, true}, {FamC, true}, {FamD, false}}) {
        // Cleared first, since an unserved generation is recognized by the pointer that stays
        // null.
        SD3D12CompilerFunctions functions = {};
        SOpenCompilerArgs arguments = {};
        arguments.renderCore = family;
        arguments.functions = &functions;
        OpenCompiler12(&arguments);
        EXPECT_EQ(functions.compileVertexShader != nullptr, isServed);
    }
}

TEST(Direct3DTables, FailedCallsLeaveNothingBehind)
{
    Direct3DClient client(RenderCoreFamily::FamC);
    CShaderCompiler* none = nullptr;
    const PLATFORM_STR platform = PlatformOf(RenderCoreFamily::FamC);
    SBindingTableLayout layout = Direct3DLayout();
    const _SOxaAdapterInfo adapter = {};
    // Fails for want of an adapter; the next attempt has one but a layout whose first UAV is out
    // of range. Neither may write a compiler to the pointer, as the caller would not know to
    // delete it.
    EXPECT_FALSE(client.functions.createCompiler(&platform, &layout, nullptr, &none));
    layout.stages[3].firstUAV = 200;
    EXPECT_FALSE(client.functions.createCompiler(&platform, &layout, &adapter, &none));
    EXPECT_FALSE(none);

    EXPECT_FALSE(client.CompileVertexShader(nullptr));
    // Nothing to compile is no failure where shaders are there for their outputs.
    const SD3D10StreamOutput streamOutput = {};
    SCompilerOutputCommon* output = nullptr;
    // Succeeds without bytecode and leaves the output null, so callers have to expect a null
    // output even after success.
    EXPECT_TRUE(client.functions.compileGeometryShaderWithStreamOutput(
        client.compiler, &streamOutput, nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output));
    EXPECT_FALSE(output);
}

} // namespace
} // namespace OXA::TestTools
