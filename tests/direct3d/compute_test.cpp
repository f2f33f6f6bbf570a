// Compute shaders from bytecode to what their groups of threads write.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d12_client.h"
#include "frontend/direct3d_client.h"
#include "frontend/interface_methods.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Compiles compute programs through the client's functions, runs the result group by group and
// compares the dwords left in surfaces with values computed here. Each test builds its bytecode,
// puts the surfaces into the shared units, compiles, runs, and gives the output back through the
// client that made it. The fixture's units last for a whole test, so groups that run one after
// another can fill one surface, and a case that needs fresh memory must replace it. A second
// fixture adds methods that the client chooses after compiling. Tests of Direct3D 12 use a client
// of their own and return at once for the families that it isn't meant for.
class Direct3DCompute : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    // The family is known here already, as googletest sets the parameter before it constructs the
    // fixture.
    Direct3DClient client{GetParam()};
    SharedUnits units;

    // Along x only. Tells how lanes are laid out.
    void RunProgram(BytecodeProgram& program, uint32_t groups, uint32_t* firstDimension = nullptr)
    {
        // The end of the program is added here, so callers leave it out. Tests that call the
        // compiler themselves must add it.
        program.Add(Opcode::Ret);
        SCompilerOutputCommon* output = nullptr;
        // A failed assertion leaves only this method. The caller goes on and compares surfaces
        // that no thread has written.
        ASSERT_TRUE(client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr,
                                                          OPTIMIZER_LEVEL::Default, &output));
        // The record is read through the type of FamA whatever the family is. The same holds
        // wherever an output is run in these tests.
        const auto& record = *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output);
        for (uint32_t group = 0; group < groups; ++group)
            RunThreadGroup(PlatformOf(GetParam()), record, {}, {group, 0, 0}, units);
        // The value must be copied before the output is deleted, because the record is part of it.
        // Deleting also resets the pointer to null, which is checked below.
        if (firstDimension)
            *firstDimension = record.firstDimension;
        client.functions.deleteComputeOutput(&output);
        EXPECT_FALSE(output);
    }
};

constexpr uint32_t kLanes = 32, kGroups = 2;

// The lanes of a group hand each other their numbers, in the other direction.
BytecodeProgram SharingProgram()
{
    // In the first half each lane leaves its number in shared memory, and in the second it fetches
    // the number of the lane opposite. Register r0.x holds first the index and then the fetched
    // number, r0.y the byte address of the result.
    constexpr uint32_t kBarrier = 0b0011 << 11; // of the threads, and their memory
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    const TokenList memory = MakeOperand(ThreadGroupSharedMemory, Mask(1), {0});
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadId, Mask(1))});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    // One element of 4 bytes for each lane of a group. The memory belongs to the group, so both
    // groups use the same indices without meeting.
    program.Add(Opcode::DclTgsmStructured, {MakeOperand(ThreadGroupSharedMemory, 0, {0})},
                {.words = {4, kLanes}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    // The index is the number within the group, the value is the number among all groups. Lane 3
    // of group 1 stores 35 in element 3.
    program.Add(Opcode::StoreStructured, {memory, lane, Immediate(0), MakeOperand(InputThreadId, Select(0))});
    // Without the barrier a lane could load an element that its owner hasn't stored yet.
    program.Add(Opcode::Sync, {}, {kBarrier});
    // The second argument of Modified negates, so this is 31 minus the lane: lane 3 reads element
    // 28, which holds 60 in group 1.
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 1), Immediate(kLanes - 1), Modified(lane, 1)});
    program.Add(Opcode::LdStructured, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), Immediate(0),
                                       MakeOperand(ThreadGroupSharedMemory, Swizzle(0), {0})});
    // Results are placed by the number among all groups, 4 bytes each. With the number in the
    // group, group 1 would write over what group 0 left.
    program.Add(Opcode::IShl, {Masked(Temp, 0, 2), MakeOperand(InputThreadId, Select(0)), Immediate(2)});
    program.Add(Opcode::StoreRaw,
                {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 0, 1), Selected(Temp, 0, 0)});
    return program;
}

// The second read comes later, and the upper half hasn't begun to count.
TEST_P(Direct3DCompute, ReadsTheTime)
{
    // This is the negated first reading, so that adding it to a later reading gives the time that
    // has passed.
    const TokenList minusFirst = Modified(Selected(Temp, 0, 0), 1);
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
    program.Add(Opcode::DclInput, {MakeOperand(CycleCounter, Mask(3))});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {1, 1, 1}});
    // The swizzle puts the lower half of the counter into r0.x and the upper half into r0.y. The
    // next instruction replaces r0.x alone, and both are stored together.
    program.Add(Opcode::Mov, {Masked(Temp, 0, 3), MakeOperand(CycleCounter, Swizzle(0b0100))});
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 1), MakeOperand(CycleCounter, Select(0)), minusFirst});
    program.Add(Opcode::StoreRaw,
                {MakeOperand(UnorderedAccessView, Mask(3), {1}), Immediate(0), Swizzled(Temp, 0)});
    units.surfaces[kFirstView + 1] = Surface::Zeros(8);
    RunProgram(program, 1);
    // More than 0 means that the counter was really read twice. Had the two reads been merged into
    // one, the difference would be 0.
    EXPECT_GT(units.surfaces[kFirstView + 1].Dword(0), 0u);
    EXPECT_LT(units.surfaces[kFirstView + 1].Dword(0), 100u);
    EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(1), 0u);
}

// Lanes that don't know a number would otherwise read another one in its place.
TEST_P(Direct3DCompute, LanesDeclareWhichNumbersTheyKnow)
{
    for (const OperandType declared : {InputThreadId, InputThreadIdInGroup}) {
        BytecodeProgram program(ProgramType::Compute);
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInput, {MakeOperand(declared, Mask(1))});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
        // What is read is InputThreadId in both rounds; only the declaration changes. The program
        // that declares the number within the group must therefore be refused, even though it
        // declares some number.
        program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {1}), Immediate(0),
                                       MakeOperand(InputThreadId, Select(0))});
        program.Add(Opcode::Ret);
        SCompilerOutputCommon* output = nullptr;
        EXPECT_EQ(client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr,
                                                        OPTIMIZER_LEVEL::Default, &output),
                  declared == InputThreadId);
        client.functions.deleteComputeOutput(&output);
    }
}

void ExpectSharedNumbers(const Surface& results)
{
    // For index 35 the group begins at 32 and the lane is 3, which gives 32 + 31 - 3 = 60. Index 0
    // expects 31.
    for (uint32_t i = 0; i < kLanes * kGroups; ++i)
        EXPECT_EQ(results.Dword(i), i / kLanes * kLanes + kLanes - 1 - i % kLanes);
}

// They are no floats, which would be rounded.
TEST_P(Direct3DCompute, ChoosesIntegersOfLessPrecision)
{
    // These are the precisions of signed and unsigned integers of fewer bits. Both rounds expect
    // the same results, because no number in the program is negative or above 131.
    constexpr uint32_t kSigned = 4, kUnsigned = 5;
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    for (const uint32_t precision : {kSigned, kUnsigned}) {
        // Writing and reading r1.x need separate operands, and both must carry the precision, or
        // the register would be taken at its full width on one side.
        const TokenList result = Modified(Masked(Temp, 1, 1), 0, precision),
                        value = Modified(Selected(Temp, 1, 0), 0, precision);
        BytecodeProgram program(ProgramType::Compute);
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
        program.Add(Opcode::DclTemps, {}, {.words = {3}});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
        program.Add(Opcode::And, {Masked(Temp, 0, 1), lane, Immediate(1)});
        // Even lanes choose 77 and are done. Odd lanes choose 55, which the block below replaces,
        // so a 55 in the results means that the block was left out.
        program.Add(Opcode::MovC, {result, Selected(Temp, 0, 0), Immediate(55), Immediate(77)});
        program.Add(Opcode::If, {Selected(Temp, 0, 0)}, {.controls = 1 << 18});
        program.Add(Opcode::IAdd, {result, lane, Immediate(100)});
        // The condition is the lane itself, which isn't zero for any odd lane, so the sum is kept
        // and the 3 never appears. Lane 5 goes from 55 to 105 and stays there.
        program.Add(Opcode::MovC, {result, lane, value, Immediate(3)});
        program.Add(Opcode::EndIf);
        // By now r0.x isn't needed as a condition, and it is used again for the byte address.
        program.Add(Opcode::IShl, {Masked(Temp, 0, 1), lane, Immediate(2)});
        program.Add(Opcode::StoreRaw,
                    {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 0, 0), value});
        units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kLanes);
        RunProgram(program, 1);
        for (uint32_t i = 0; i < kLanes; ++i)
            EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(i), i % 2 ? i + 100 : 77);
    }
}

// Of a large array, some components have registers and the others lie in memory.
TEST_P(Direct3DCompute, ElementsReplaceWhatChoseThem)
{
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    // The program uses only elements 0 and 1. The size alone changes how the array is kept, and
    // the results must not depend on it.
    for (const uint32_t size : {4, 15, 50}) {
        SCOPED_TRACE(size);
        BytecodeProgram program(ProgramType::Compute);
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
        program.Add(Opcode::DclTemps, {}, {.words = {2}});
        program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, size, 4}});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
        program.Add(Opcode::And, {Masked(Temp, 0, 15), lane, Immediate(1)});
        // Element 0 begins as 7 and element 1 as the lowest bit of the lane, which is used as an
        // index below.
        program.Add(Opcode::Mov, {Element(IndexableTemp, 0, 0, Mask(15)), Immediate(7)});
        program.Add(Opcode::Mov, {Element(IndexableTemp, 0, 1, Mask(15)), Swizzled(Temp, 0)});
        program.Add(Opcode::IAdd, {Masked(Temp, 0, 15), lane, Immediate(100)});
        // The index comes from element 1 of the array that is being written. In odd lanes it is 1,
        // so the write replaces the very element that chose it, and the index must have been read
        // completely before.
        program.Add(Opcode::Mov,
                    {Element(IndexableTemp, 0, Element(IndexableTemp, 0, 1, Select(0)), Mask(15)),
                     Swizzled(Temp, 0)});
        // Lane 2 wrote to element 0 and gets 102 + 0. Lane 3 wrote to element 1 and gets 7 + 103 =
        // 110.
        program.Add(Opcode::IAdd,
                    {Masked(Temp, 0, 15), Element(IndexableTemp, 0, 0), Element(IndexableTemp, 0, 1)});
        // Each lane stores four dwords, so its place is 16 times its number.
        program.Add(Opcode::IShl, {Masked(Temp, 1, 1), lane, Immediate(4)});
        program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(15), {1}), Selected(Temp, 1, 0),
                                       Swizzled(Temp, 0)});
        units.surfaces[kFirstView + 1] = Surface::Zeros(16 * kLanes);
        RunProgram(program, 1);
        for (uint32_t i = 0; i < 4 * kLanes; ++i)
            EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(i), i / 4 + 100 + (i / 4 % 2 ? 7 : 0)) << i;
    }
}

// Nothing else reads the array, whose elements must be kept all the same.
TEST_P(Direct3DCompute, ChoosesConstantsByElementsOfArrays)
{
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    const TokenList r0x = Selected(Temp, 0, 0), r0y = Selected(Temp, 0, 1);
    BytecodeProgram program(ProgramType::Compute);
    // Four rows, each with its number in x alone. Reading a wrong component would give 0.
    const TokenList constants = {7, 0, 0, 0, 8, 0, 0, 0, 9, 0, 0, 0, 10, 0, 0, 0};
    program.AddImmediateConstants(constants);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {1}}).Add(Opcode::DclIndexableTemp, {}, {.words = {0, 4, 4}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    // Lanes are below 32, so the shift leaves 0, but the index still comes from a register. That
    // keeps the write from naming its element by a constant.
    program.Add(Opcode::UShr, {Masked(Temp, 0, 1), lane, Immediate(5)}); // always 0
    program.Add(Opcode::And, {Masked(Temp, 0, 2), lane, Immediate(3)});
    program.Add(Opcode::Mov, {Element(IndexableTemp, 0, {r0x, 2}, Mask(2)), r0y});
    // The index into the constants is read straight from the array, at the constant place 2, where
    // the write through r0.x+2 has put it. Lane 6 stored 2 there and gets 9.
    program.Add(Opcode::Mov, {Masked(Temp, 0, 1), MakeOperand(ImmediateConstantBuffer, Select(0),
                                                              {Element(IndexableTemp, 0, 2, Select(1))})});
    program.Add(Opcode::IShl, {Masked(Temp, 0, 2), lane, Immediate(2)});
    program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {1}), r0y, r0x});
    // The kernel reads these constants from a buffer in a slot of its own, so the test has to
    // provide the same rows there.
    units.surfaces[kFirstConstantBuffer + kImmediateConstantSlot] = Surface::Buffer(constants);
    units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kLanes);
    RunProgram(program, 1);
    for (uint32_t i = 0; i < kLanes; ++i)
        EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(i), 7 + i % 4);
}

// An index so large that the bytes in front of its element begin at 0 again.
TEST_P(Direct3DCompute, ElementsFarBehindTheEndAreNotThere)
{
    // Stores beyond the end are the point of this test, so the units have to let them pass.
    units.forgivesBounds = true;
    for (const uint32_t stride : {16, 12}) {
        // The last dword of an element is written, at byte 12 or 8, because there the sum of
        // element and place wraps around even when the element's start just doesn't.
        const TokenList far = Selected(Temp, 0, 0), place = Immediate(stride - 4);
        BytecodeProgram program(ProgramType::Compute);
        program.Add(Opcode::DclUavStructured, {MakeOperand(UnorderedAccessView, 0, {1})},
                    {.words = {stride}});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
        program.Add(Opcode::DclTemps, {}, {.words = {1}});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {8, 1, 1}});
        // With stride 16, lane 1 gets the index 0x10000000, and 16 times that is 2 to the power of
        // 32, or 0 in 32 bits. With stride 12, lane 0 begins at 4294967292, and 8 bytes more wrap
        // around to 4. Either would hit the front of the buffer.
        program.Add(Opcode::IAdd, {Masked(Temp, 0, 1), MakeOperand(InputThreadIdInGroup, Select(0)),
                                   Immediate(UINT32_MAX / stride)});
        const TokenList view = MakeOperand(UnorderedAccessView, Mask(1), {1});
        program.Add(Opcode::StoreStructured, {view, far, place, Immediate(7)});
        // The same wrap with an index known when compiling: with stride 16 it would lead to
        // element 0.
        program.Add(Opcode::StoreStructured, {view, Immediate(0x10000000), place, Immediate(8)});
        // This one is in range and must arrive, so a kernel that drops every store fails as well.
        program.Add(Opcode::StoreStructured, {view, Immediate(2), place, Immediate(9)});
        Surface& elements = units.surfaces[kFirstView + 1] = Surface::Zeros(size_t{8} * stride);
        // The name refers to the surface within the units, so this still reaches the run. FamD
        // gets a stride of 0 here, unlike the other families.
        elements.stride = GetParam() == RenderCoreFamily::FamD ? 0 : stride;
        RunProgram(program, 1);
        std::vector<uint32_t> expected(2 * stride);
        // The last dword of element 2: with stride 16 that is dword 11, with stride 12 dword 8.
        // All the rest must still be 0.
        expected[3 * stride / 4 - 1] = 9;
        EXPECT_EQ(elements.Dwords(), expected) << stride;
    }
}

TEST_P(Direct3DCompute, SharesMemoryBetweenLanes)
{
    BytecodeProgram program = SharingProgram();
    // One surface holds the results of both groups, 64 dwords, and isn't replaced between them.
    units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kLanes * kGroups);
    RunProgram(program, kGroups);
    ExpectSharedNumbers(units.surfaces[kFirstView + 1]);
}

// The first chips bring two numbers of a lane in one register. Only the second one differs between the lanes
// of these threads.
TEST_P(Direct3DCompute, LanesKnowBothNumbersOfARegister)
{
    constexpr uint32_t kThread = 8;
    // The first direction of each pair has a size of 1, so its number is 0 in every lane. The
    // second runs from 0 to 7.
    for (const auto& [first, second] : {std::pair{0, 1}, {0, 2}, {1, 2}}) {
        SCOPED_TRACE(testing::Message() << "directions " << first << " and " << second);
        const auto number = [](uint32_t direction) {
            return MakeOperand(InputThreadIdInGroup, Select(direction));
        };
        BytecodeProgram program(ProgramType::Compute);
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1 << first | 1 << second))});
        program.Add(Opcode::DclTemps, {}, {.words = {1}});
        // All eight threads lie along the second direction, whichever that is, while the other two
        // stay at 1.
        program.Add(Opcode::DclThreadGroup, {},
                    {.words = {1, second == 1 ? kThread : 1, second == 2 ? kThread : 1}});
        // Adding the first number changes nothing while it is really 0. If the two were confused
        // or read together, the sum and with it the address would be wrong.
        program.Add(Opcode::IAdd, {Masked(Temp, 0, 1), number(first), number(second)});
        program.Add(Opcode::IShl, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), Immediate(2)});
        program.Add(Opcode::Mov, {Masked(Temp, 0, 2), Immediate(7)});
        program.Add(Opcode::And, {Masked(Temp, 0, 4), number(second), Immediate(2)});
        // Without bit 18 the block is entered where r0.z is zero. Lane 5 has 5 & 2 = 0 and gets 9,
        // lane 6 has 2 and keeps its 7.
        program.Add(Opcode::If, {Selected(Temp, 0, 2)}); // if not
        program.Add(Opcode::Mov, {Masked(Temp, 0, 2), Immediate(9)}).Add(Opcode::EndIf);
        program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 0, 0),
                                       Selected(Temp, 0, 1)});
        units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kThread);
        RunProgram(program, 1);
        for (uint32_t i = 0; i < kThread; ++i)
            EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(i), i & 2 ? 7 : 9) << i;
    }
}

// Each lane turns its number below 64 into another one, by what the test declares and calls.
struct Direct3DComputeMethods : Direct3DCompute
{
    // Each case begins with a new program and adds to it in a fixed order: the declarations of
    // methods and interfaces, Begin, the calls, End, and then bodies of its own. Expect compiles
    // what has been gathered.
    BytecodeProgram program{ProgramType::Compute};
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));

    void Begin(uint32_t lanes)
    {
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
        program.Add(Opcode::DclTemps, {}, {.words = {2}});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {lanes, 1, 1}});
        // Methods take their number in r0 as a float and leave their result there. Below 64 all
        // results stay exact: 63 squared, plus 1, squared again is 15760900, which is less than 2
        // to the power of 24.
        program.Add(Opcode::And, {Masked(Temp, 0), lane, Immediate(63)});
        program.Add(Opcode::UToF, {Masked(Temp, 0), Swizzled(Temp, 0)});
    }
    void Add(float more)
    {
        program.Add(Opcode::Add, {Masked(Temp, 0), Swizzled(Temp, 0), Immediate({more, more, more, more})});
    }
    void End()
    {
        // The result becomes an integer again before it is stored, so that it can be compared
        // without any tolerance.
        program.Add(Opcode::FToU, {Masked(Temp, 0), Swizzled(Temp, 0)});
        program.Add(Opcode::IShl, {Masked(Temp, 1, 1), lane, Immediate(2)});
        program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 1, 0),
                                       Selected(Temp, 0, 0)});
        program.Add(Opcode::Ret);
        // Bodies stand behind the return of the main program. A test with further bodies must
        // therefore add them after End.
        AddMethods(program);
    }
    // Method 0 doubles and every other number squares. Tests rely on this when they pass the
    // number of a table whose body squares but which isn't numbered 1.
    static uint32_t Apply(uint32_t method, uint32_t x) { return method ? x * x : 2 * x; }

    // With each choice of the client's tables, and what then becomes of a number.
    struct Choice
    {
        // One table number for each interface, in the order of the interfaces.
        std::vector<uint32_t> tables;
        std::function<uint32_t(uint32_t)> result;
    };
    void Expect(uint32_t lanes, const std::vector<Choice>& choices)
    {
        // The program is compiled once, and all choices use that one output. Methods are chosen
        // afterwards, so the code can't have been made for a single choice.
        SCompilerOutputCommon* output = nullptr;
        ASSERT_TRUE(client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr,
                                                          OPTIMIZER_LEVEL::Default, &output));
        for (const Choice& choice : choices) {
            SCOPED_TRACE(testing::Message()
                         << lanes << " lanes, tables " << testing::PrintToString(choice.tables));
            ChooseMethods(client, SHADER_TYPE::Compute, *output, choice.tables);
            // The constant buffers are put in place again for each choice, after the methods have
            // been chosen and before the threads run.
            client.PutConstantBuffers(*output, units);
            units.surfaces[kFirstView + 1] = Surface::Zeros(4 * lanes);
            RunThreadGroup(PlatformOf(GetParam()),
                           *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output), {}, {0, 0, 0},
                           units, 0, mayCopyUndefined);
            // Begin keeps only the lower six bits of a lane, so lane 64 expects the same as lane
            // 0.
            for (uint32_t i = 0; i < lanes; ++i)
                ASSERT_EQ(units.surfaces[kFirstView + 1].Dword(i), choice.result(i % 64)) << i;
        }
        client.functions.deleteComputeOutput(&output);
    }
    // Passed on to the run. It stays false except in the tests whose methods call other methods,
    // where such a move occurs.
    bool mayCopyUndefined = false; // functions begin with a move that has no result
};

// Kernels of every width find their methods.
TEST_P(Direct3DComputeMethods, AreThoseThatTheClientBinds)
{
    for (const uint32_t lanes : {8, 16, 1024}) {
        program = BytecodeProgram(ProgramType::Compute);
        DeclareMethods(program);
        Begin(lanes);
        CallMethod(program);
        End();
        std::vector<Choice> choices;
        // The lambda keeps its own copy of the table, because it is called only after this loop
        // has ended.
        for (const uint32_t table : {0, 1})
            choices.push_back({{table}, [=](uint32_t x) { return Apply(table, x); }});
        Expect(lanes, choices);
    }
}

// Each call has bodies of its own, but the client's table tells one distance to them.
TEST_P(Direct3DComputeMethods, MayBelongToSeveralInterfaces)
{
    // The lists change the order of the tables, leave one out, and name one twice, so a method's
    // position in the list can't be taken for its number.
    const std::vector<uint32_t> kOthers[] = {{0, 1}, {1, 0}, {1}, {1, 1}}; // tables of the second interface
    for (const uint32_t lanes : {8, 16, 1024})
        for (const std::vector<uint32_t>& tables : kOthers) {
            program = BytecodeProgram(ProgramType::Compute);
            DeclareMethods(program);
            DeclareInterface(program, 1, 1, tables);
            Begin(lanes);
            CallMethod(program);
            // With tables 0 and 1 and the number 3, the first call gives 6, this makes it 7, and
            // the second call gives 49.
            Add(1);
            CallMethod(program, 0, 1);
            End();
            std::vector<Choice> choices;
            for (const uint32_t first : {0, 1})
                for (const uint32_t table : tables)
                    choices.push_back(
                        {{first, table}, [=](uint32_t x) { return Apply(table, Apply(first, x) + 1); }});
            Expect(lanes, choices);
        }
}

// The second method of interface 0 calls the one of interface 1, over a table that both have.
TEST_P(Direct3DComputeMethods, CallOthersOfSharedTables)
{
    // The numbers of tables have a gap: 0, 1 and then 5. Nothing may take them for consecutive.
    constexpr uint32_t kLast = 5;
    mayCopyUndefined = true;
    for (const uint32_t lanes : {8, 16}) {
        program = BytecodeProgram(ProgramType::Compute);
        for (const uint32_t body : {0, 1, 2, 3})
            program.Add(Opcode::DclFunctionBody, {}, {.words = {body}});
        for (const uint32_t table : {0, 1})
            program.Add(Opcode::DclFunctionTable, {}, {.words = {table, 2, table, 2 + table}});
        // Table 5 has body 1 alone, so choosing it squares, just as Apply does for any number but
        // 0.
        program.Add(Opcode::DclFunctionTable, {}, {.words = {kLast, 1, 1}});
        DeclareInterface(program, 0, 1, {0, 1}, 2);
        // Table 0 belongs to both interfaces. For this one only its first body counts, as the
        // interface has one method.
        DeclareInterface(program, 1, 1, {kLast, 0});
        Begin(lanes);
        CallMethod(program);
        Add(1);
        // The last argument asks for the second method of interface 0, which leads to body 2 or 3
        // according to the table chosen.
        CallMethod(program, 0, 0, 1);
        End();
        for (const uint32_t body : {2, 3}) {
            program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {body})});
            CallMethod(program, 0, 1);
            // Each body adds its own number, so the result shows which of the two ran.
            Add(static_cast<float>(body));
            program.Add(Opcode::Ret);
        }
        std::vector<Choice> choices;
        // With tables 1 and 0 and the number 3, the first method gives 9, then 10. Body 3 has it
        // doubled by interface 1 and adds 3, which makes 23.
        for (const uint32_t first : {0u, 1u})
            for (const uint32_t second : {0u, kLast})
                choices.push_back({{first, second}, [=](uint32_t x) {
                                       return Apply(second, Apply(first, x) + 1) + 2 + first;
                                   }});
        Expect(lanes, choices);
    }
}

// Both calls lead to the same method, and one stands among the bodies of the other.
TEST_P(Direct3DComputeMethods, CallOthersInAnyOrderOfTables)
{
    // Body and table 2 are the ones that call on. The name kLanes hides the constant of 32 lanes
    // within this test.
    constexpr uint32_t kLanes = 8, kCaller = 2;
    for (const std::vector<uint32_t>& tables : {std::vector<uint32_t>{kCaller, 1}, {1, kCaller}}) {
        program = BytecodeProgram(ProgramType::Compute);
        // These come in addition to the usual two methods, whose declarations follow. Body 2
        // itself is added behind End.
        program.Add(Opcode::DclFunctionBody, {}, {.words = {kCaller}});
        program.Add(Opcode::DclFunctionTable, {}, {.words = {kCaller, 1, kCaller}});
        DeclareMethods(program);
        DeclareInterface(program, 1, 1, tables);
        Begin(kLanes);
        // Interface 1 is the only one that the main program calls. Interface 0 is reached through
        // body 2 alone.
        CallMethod(program, 0, 1);
        End();
        program.Add(Opcode::Label, {MakeOperand(FunctionBody, 0, {kCaller})});
        CallMethod(program);
        Add(3);
        program.Add(Opcode::Ret);
        std::vector<Choice> choices;
        // With inner table 0, outer table 2 and the number 5, the result is 10 + 3 = 13. With
        // outer table 1 it is 25, and the inner choice must have no effect.
        for (const uint32_t inner : {0, 1})
            for (const uint32_t outer : tables)
                choices.push_back({{inner, outer}, [=](uint32_t x) {
                                       return outer == kCaller ? Apply(inner, x) + 3 : Apply(outer, x);
                                   }});
        Expect(kLanes, choices);
    }
}

// Those that have left the loop keep their count, and it chooses no method for the others.
TEST_P(Direct3DCompute, CallsMethodsUntilEachLaneHasEnough)
{
    constexpr uint32_t kLanes = 16;
    // The start is 3, and the index is the number of calls a lane makes: none leaves 3, then 6,
    // then 6 squared, then 72.
    constexpr uint32_t kExpected[] = {3, 6, 36, 72}; // doubled, squared, doubled
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    BytecodeProgram program(ProgramType::Compute);
    DeclareMethods(program, 3);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {3}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    program.Add(Opcode::Mov, {Masked(Temp, 0), Immediate({3, 3, 3, 3})});
    // Each lane makes between 0 and 3 calls, so neighbours leave the loop at different times.
    program.Add(Opcode::And, {Masked(Temp, 2, 1), lane, Immediate(3)});
    CallMethodsInTurn(program, Selected(Temp, 2, 0));
    program.Add(Opcode::FToU, {Masked(Temp, 1, 2), Selected(Temp, 0, 0)});
    program.Add(Opcode::IShl, {Masked(Temp, 2, 1), lane, Immediate(3)});
    // Two dwords for each lane: the count in r1.x and the converted result in r1.y. The count
    // shows that no lane went on after it had enough.
    program.Add(Opcode::StoreRaw,
                {MakeOperand(UnorderedAccessView, Mask(3), {1}), Selected(Temp, 2, 0), Swizzled(Temp, 1)});
    program.Add(Opcode::Ret);
    AddMethods(program);
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(client.functions.compileComputeShader(client.compiler, program.Tokens(), nullptr, nullptr,
                                                      OPTIMIZER_LEVEL::Default, &output));
    // One table for each of the three places: doubling, squaring, doubling again. The order
    // matters, as doubling twice and then squaring 3 would give 144.
    ChooseMethods(client, SHADER_TYPE::Compute, *output, {0, 1, 0});
    client.PutConstantBuffers(*output, units);
    Surface& results = units.surfaces[kFirstView + 1] = Surface::Zeros(8 * kLanes);
    RunThreadGroup(PlatformOf(GetParam()),
                   *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output), {}, {0, 0, 0}, units);
    for (uint32_t i = 0; i < kLanes; ++i) {
        EXPECT_EQ(results.Dword(2 * i), i % 4) << i;
        EXPECT_EQ(results.Dword(2 * i + 1), kExpected[i % 4]) << i;
    }
    client.functions.deleteComputeOutput(&output);
}

TEST_P(Direct3DCompute, FindsMemoryWherePipelinesSay)
{
    if (GetParam() == RenderCoreFamily::FamA || GetParam() == RenderCoreFamily::FamD)
        return; // Direct3D 12 is not for them
    Direct3D12Client newer(GetParam());
    newer.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 1, 1,
               kFirstView + 1);
    BytecodeProgram program = SharingProgram();
    program.Add(Opcode::Ret);
    SCompilerOutputCommon* output = nullptr;
    const auto compile = [&](const std::array<uint32_t, 5>& offsets) {
        // The offsets are written into the description before each compilation, so every call sees
        // its own. Output is shared between the calls, and it must be given back before the next
        // one fills it.
        std::ranges::copy(offsets, newer.description.computeOffsets);
        return newer.functions.compileComputeShader(newer.compiler, program.Tokens(), newer.Pipeline(),
                                                    nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output);
    };
    // This set and the accepted one below differ in the fourth offset alone.
    EXPECT_FALSE(compile({0, 0, 0, 32, 32}));
    ASSERT_TRUE(compile({0, 0, 0, 0, 32}));
    newer.functions.deleteComputeOutput(&output);
    // All five offsets are 0 here, and this is the output that is run.
    ASSERT_TRUE(compile({}));
    const auto& record = *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output);
    const std::vector<uint8_t> prepared(32);
    units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kLanes * kGroups);
    for (uint32_t group = 0; group < kGroups; ++group)
        RunThreadGroup(PlatformOf(GetParam()), record, prepared, {group, 0, 0}, units, 1);
    ExpectSharedNumbers(units.surfaces[kFirstView + 1]);
    newer.functions.deleteComputeOutput(&output);
}

// All but the last one are read in front of the instruction.
TEST_P(Direct3DCompute, ComputesWithSeveralBuffersThatItChooses)
{
    if (GetParam() == RenderCoreFamily::FamA || GetParam() == RenderCoreFamily::FamD)
        return;
    constexpr uint32_t kBuffers = 3, kEntry = 20;
    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    // The component serves twice: it picks the channel of r0 that chooses the buffer, and the
    // channel that is read from row 1 of that buffer.
    const auto constant = [](uint32_t component) { // of row 1
        return MakeOperand(OperandType::ConstantBuffer, Select(component),
                           {0, Selected(Temp, 0, component), 1});
    };
    BytecodeProgram program(ProgramType::Compute, 5, 1);
    // Range 0 covers buffers 0 to 2, each with 8 rows, in space 0.
    program.Add(Opcode::DclConstantBuffer,
                {MakeOperand(OperandType::ConstantBuffer, Swizzle(), {0, 0, kBuffers - 1})},
                {.words = {8, 0}});
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, Swizzle(), {0, 1, 1})}, {.words = {0}});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    program.Add(Opcode::And, {Masked(Temp, 0, 1), lane, Immediate(1)});
    // The second index is one more than the first. The two reads below thus need different buffers
    // in each lane, and lanes differ among themselves.
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 2), Selected(Temp, 0, 0), Immediate(1)});
    program.Add(Opcode::IAdd, {Masked(Temp, 1, 1), constant(0), constant(1)});
    program.Add(Opcode::IShl, {Masked(Temp, 0, 1), lane, Immediate(2)});
    program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {0, 1}), Selected(Temp, 0, 0),
                                   Selected(Temp, 1, 0)});
    program.Add(Opcode::Ret);
    Direct3D12Client newer(GetParam());
    newer.Bind(D3D12RangeType::ConstantBuffers, SPipelineBinding::Kind::ConstantBuffers, 0, kBuffers, kEntry);
    newer.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 1, 1,
               kFirstView + 1);
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(newer.functions.compileComputeShader(newer.compiler, program.Tokens(), newer.Pipeline(),
                                                     nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output));
    for (uint32_t i = 0; i < kBuffers; ++i) {
        std::vector<uint32_t> values(4 * 8);
        // Dwords 4 and 5 are x and y of row 1. The hundreds tell the buffer and the units tell the
        // component.
        values[4] = 100 * i + 1;
        values[5] = 100 * i + 2;
        units.surfaces[kEntry + i] = Surface::Buffer(values);
    }
    units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kLanes);
    RunThreadGroup(PlatformOf(GetParam()),
                   *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output),
                   std::vector<uint8_t>(32), {0, 0, 0}, units, 1);
    newer.functions.deleteComputeOutput(&output);
    // Even lanes read 1 from buffer 0 and 102 from buffer 1, which makes 103. Odd lanes read 101
    // and 202, which makes 303.
    for (uint32_t i = 0; i < kLanes; ++i)
        EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(i), 200 * (i % 2) + 103) << i;
}

// Buffers in no table: the payload has their addresses.
TEST_P(Direct3DCompute, ReachesBuffersByTheirAddress)
{
    if (GetParam() == RenderCoreFamily::FamA || GetParam() == RenderCoreFamily::FamD)
        return;
    using enum SD3D12RootParameter::Type;
    // Places in the units' memory, where the test puts the buffers itself. No surface describes
    // them.
    constexpr uint32_t kOutput = 0x20040, kInput = 0x31010, kConstants = 0x40800;
    constexpr uint32_t kStride = 8, kTotal = 4 * kLanes; // behind a dword for each lane

    const TokenList lane = MakeOperand(InputThreadIdInGroup, Select(0));
    const TokenList output = MakeOperand(OperandType::UnorderedAccessView, 0, {1});
    BytecodeProgram program(ProgramType::Compute);
    program.Add(Opcode::DclConstantBuffer, {Element(OperandType::ConstantBuffer, 3, kLanes)});
    program.Add(Opcode::DclUavRaw, {output});
    program.Add(Opcode::DclResourceStructured, {MakeOperand(Resource, 0, {2})}, {.words = {kStride}});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadIdInGroup, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {kLanes, 1, 1}});
    // The second dword of each element of 8 bytes. Lane 2 reads dword 5, which holds 15.
    program.Add(Opcode::LdStructured, {Masked(Temp, 0, 1), lane, Immediate(4), Swizzled(Resource, 2)});
    program.Add(Opcode::Mov, {Masked(Temp, 1, 1), lane});
    // Each lane reads its own row here: lane 2 gets dword 9 of the constants, which is 900.
    program.Add(Opcode::IAdd,
                {Masked(Temp, 0, 1), Selected(Temp, 0, 0),
                 MakeOperand(OperandType::ConstantBuffer, Select(1), {3, Index(Selected(Temp, 1, 0))})});
    // All lanes read row 1 at an index that the program finds there.
    const auto constant = [&](uint32_t component) {
        return MakeOperand(OperandType::ConstantBuffer, Select(component),
                           {3, Index(Selected(Temp, 1, 1), 1)});
    };
    // The first constant is 0, so the index of the next two reads is row 0 + 1. The compiler can't
    // know that, though the value is the same for all lanes.
    program.Add(Opcode::Mov,
                {Masked(Temp, 1, 2), MakeOperand(OperandType::ConstantBuffer, Select(0), {3, 0})});
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), constant(2)});
    program.Add(Opcode::IAdd, {Masked(Temp, 0, 1), Selected(Temp, 0, 0), constant(3)});
    program.Add(Opcode::IShl, {Masked(Temp, 1, 1), lane, Immediate(2)});
    program.Add(Opcode::StoreRaw, {MakeOperand(OperandType::UnorderedAccessView, Mask(1), {1}),
                                   Selected(Temp, 1, 0), Selected(Temp, 0, 0)});
    // All lanes add their numbers to one dword behind the results, which must end as 0 + 1 + ... +
    // 31 = 496. A lost addition would show.
    program.Add(Opcode::AtomicIAdd, {output, Immediate(kTotal), lane});
    program.Add(Opcode::Ret);
    // Dword i gets i times the factor. The factor 0 clears the output, which each run needs, since
    // the atomic sum would otherwise grow from one run to the next.
    const auto fill = [&](uint32_t address, uint32_t dwords, uint32_t factor) {
        std::vector<uint32_t> values(dwords);
        for (uint32_t i = 0; i < dwords; ++i)
            values[i] = factor * i;
        units.memory[address] = Surface::Buffer(values).bytes;
    };
    const auto run = [&](const PLATFORM_STR& platform, OPTIMIZER_LEVEL level) {
        Direct3D12Client newer(platform);
        newer.BindAddress(UnorderedAccessView, 1);
        newer.BindAddress(ShaderResource, 2);
        newer.BindAddress(SD3D12RootParameter::Type::ConstantBuffer, 3);
        fill(kOutput, kLanes + 1, 0);
        fill(kInput, 2 * kLanes, 3);
        fill(kConstants, 4 * kLanes, 100);
        SCompilerOutputCommon* result = nullptr;
        ASSERT_TRUE(newer.functions.compileComputeShader(newer.compiler, program.Tokens(), newer.Pipeline(),
                                                         nullptr, nullptr, level, &result));
        const auto& record = *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(result);
        // A wide address takes two dwords, and its upper half stays 0 for these places. The three
        // addresses follow each other in the order in which they were bound.
        const uint32_t step = HasWideAddresses(platform) ? 2 : 1;
        std::vector<uint32_t> prepared(16);
        prepared[0] = kOutput;
        prepared[step] = kInput;
        prepared[2 * step] = kConstants;
        RunThreadGroup(platform, record, Surface::Buffer(prepared).bytes, {0, 0, 0}, units, 2);
        newer.functions.deleteComputeOutput(&result);
        Surface written;
        written.bytes = units.memory[kOutput];
        for (uint32_t i = 0; i < kLanes; ++i)
            EXPECT_EQ(written.Dword(i), 3 * (2 * i + 1) + 100 * (4 * i + 1) + 100 * (6 + 7)) << i;
        EXPECT_EQ(written.Dword(kLanes), kLanes * (kLanes - 1) / 2);
    };
    // Both levels must reach the same buffers, so the results can't depend on the optimizer's work
    // on the addresses.
    for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
        run(PlatformOf(GetParam()), level);
        if (GetParam() == RenderCoreFamily::FamC) // only the first chips have longer addresses
            run(Platform(GetParam(), ProductFamily::TUL), level);
    }
}

// An index that leaves its range doesn't reach what lies behind it, which may be all of memory.
TEST_P(Direct3DCompute, ChoosesNoBufferBehindItsRange)
{
    if (GetParam() == RenderCoreFamily::FamA || GetParam() == RenderCoreFamily::FamD)
        return;
    constexpr uint32_t kEntry = 20, kAddress = 0x20040, kFirst = 4, kEndless = 0xFFFFFFFF;
    const TokenList group = MakeOperand(InputThreadGroupId, Select(0));
    const TokenList view = MakeOperand(UnorderedAccessView, Mask(1), {0, 1});
    BytecodeProgram program(ProgramType::Compute, 5, 1);
    program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, Swizzle(), {0, 1, 1})}, {.words = {0}});
    // The range begins at register 4 and has no upper bound, so the program itself doesn't tell
    // where the buffers end. Only the pipeline knows.
    program.Add(Opcode::DclResourceRaw, {MakeOperand(Resource, Swizzle(), {0, kFirst, kEndless})},
                {.words = {0}});
    program.Add(Opcode::DclInput, {MakeOperand(InputThreadGroupId, Mask(1))});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::DclThreadGroup, {}, {.words = {1, 1, 1}});
    // The number of the group is the index, so one compiled program can be run with any index by
    // starting another group.
    program.Add(Opcode::Mov, {Masked(Temp, 0, 1), group});
    // The index counts from the start of the range, and the 4 has to be added to get the register.
    program.Add(Opcode::LdRaw, {Masked(Temp, 1, 1), Immediate(0),
                                MakeOperand(Resource, Swizzle(), {0, Index(Selected(Temp, 0, 0), kFirst)})});
    program.Add(Opcode::StoreRaw, {view, Immediate(0), Selected(Temp, 1, 0)});
    program.Add(Opcode::Ret);
    for (const uint32_t buffers : {3, 1, 0}) { // in a table; the last one has an address only
        Direct3D12Client newer(GetParam());
        if (buffers != 0)
            newer.Bind(D3D12RangeType::ShaderResources, SPipelineBinding::Kind::ShaderResources, kFirst,
                       buffers, kEntry);
        else
            newer.BindAddress(SD3D12RootParameter::Type::ShaderResource, kFirst);
        newer.Bind(D3D12RangeType::UnorderedAccessViews, SPipelineBinding::Kind::UnorderedAccessViews, 1, 1,
                   kFirstView + 1);
        SCompilerOutputCommon* output = nullptr;
        ASSERT_TRUE(newer.functions.compileComputeShader(newer.compiler, program.Tokens(), newer.Pipeline(),
                                                         nullptr, nullptr, OPTIMIZER_LEVEL::Default,
                                                         &output));
        // Three buffers are there in every round, even when the table has only one. A kernel that
        // goes beyond its table therefore reads 101 or 102 instead of failing unnoticed.
        for (uint32_t i = 0; i < 3; ++i)
            units.surfaces[kEntry + i] = Surface::Buffer({100 + i});
        units.memory[kAddress] = Surface::Buffer({100}).bytes;
        std::vector<uint32_t> prepared(8);
        // This matters only in the last round, where the buffer has an address and no entry in a
        // table.
        prepared[0] = kAddress;
        // The indices lie within the table, just behind it and far beyond it. The last doesn't fit
        // into 16 bits, so cutting it short would show.
        for (const uint32_t chosen : {0u, 2u, 3u, 233u, 235u, 70000u}) {
            units.surfaces[kFirstView + 1] = Surface::Zeros(4);
            RunThreadGroup(PlatformOf(GetParam()),
                           *reinterpret_cast<const SCompilerOutputComputeShader_FamA*>(output),
                           Surface::Buffer(prepared).bytes, {chosen, 0, 0}, units, 1);
            // An index that is too large leads to the last buffer. With three buffers the index
            // 233 reads 102, with one it reads 100.
            EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(0),
                      100 + std::min(chosen, std::max(buffers, 1u) - 1))
                << buffers << " buffers, " << chosen;
        }
        newer.functions.deleteComputeOutput(&output);
    }
}

TEST_P(Direct3DCompute, LearnsTheSizesOfTextures)
{
    using Size = std::array<float, 4>; // three directions, and the number of levels
    // The return type says how ResInfo gives its numbers: as floats, as floats with the sizes
    // inverted, or as integers.
    constexpr uint32_t kFloat = 0 << 11, kReciprocal = 1 << 11, kUInt = 2 << 11;
    constexpr uint32_t kPlane = 3 << 11, kLayers = 8 << 11; // dimensions of a declaration
    // The third size of a plane is set but isn't part of it, so the result must have 0 in that
    // place.
    const Texture plane = {.size = {64, 32, 9}, .levels = 7};
    const Texture layers = {.coordinates = 3, .isArray = true, .size = {16, 8, 5}, .levels = 3};
    const struct
    {
        uint32_t returnType, dimension, level;
        Texture texture;
        Size expected;
    } cases[] = {
        {kFloat, kPlane, 0, plane, {64, 32, 0, 7}},
        {kUInt, kPlane, 2, plane, {16, 8, 0, 7}},
        {kUInt, kLayers, 1, layers, {8, 4, 5, 3}},
        {kReciprocal, kLayers, 1, layers, {1.0f / 8, 1.0f / 4, 5, 3}},
    };
    for (const auto& c : cases) {
        BytecodeProgram program(ProgramType::Compute);
        program.Add(Opcode::DclThreadGroup, {}, {.words = {1, 1, 1}})
            .Add(Opcode::DclTemps, {}, {.words = {1}});
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {0})});
        program.Add(Opcode::DclResource, {MakeOperand(Resource, 0, {2})}, {c.dimension, {}, {0x5555}});
        program.Add(Opcode::ResInfo, {Masked(Temp, 0), Immediate(c.level), Swizzled(Resource, 2)},
                    {c.returnType});
        // Integer results are converted in the program, so that one comparison of floats serves
        // all cases.
        if (c.returnType == kUInt)
            program.Add(Opcode::UToF, {Masked(Temp, 0), Swizzled(Temp, 0)});
        program.Add(Opcode::StoreRaw, {Masked(UnorderedAccessView, 0), Immediate(0), Swizzled(Temp, 0)});
        units.surfaces[kFirstView] = Surface::Zeros(16);
        units.textures[kFirstResource + 2] = c.texture;
        RunProgram(program, 1);
        for (uint32_t i = 0; i < 4; ++i)
            EXPECT_EQ(std::bit_cast<float>(units.surfaces[kFirstView].Dword(i)), c.expected[i]) << i;
    }
}

// Texels that are told by x alone.
TEST_P(Direct3DCompute, LaysLanesAlongYForTexelsOfX)
{
    constexpr uint32_t kPlane = 3 << 11, kUInts = 0x4444, kSide = 16;
    // Two bits choose each component: the first pattern gives x and then y, the second gives x for
    // both.
    constexpr uint32_t kXY = 0b0100, kXX = 0b0000; // swizzles
    const auto place = [](uint32_t swizzle) { return MakeOperand(InputThreadId, Swizzle(swizzle)); };
    for (const uint32_t swizzle : {kXY, kXX}) {
        BytecodeProgram program(ProgramType::Compute);
        program.Add(Opcode::DclUavTyped, {MakeOperand(UnorderedAccessView, 0, {0})}, {kPlane, {}, {kUInts}});
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {1})});
        program.Add(Opcode::DclInput, {MakeOperand(InputThreadId, Mask(3))});
        program.Add(Opcode::DclTemps, {}, {.words = {1}});
        program.Add(Opcode::DclThreadGroup, {}, {.words = {kSide, kSide, 1}});
        program.Add(Opcode::IAdd, {Masked(Temp, 0), place(kXX), Immediate(1)});
        // With the second swizzle a whole column of threads writes to one texel on the diagonal.
        // They all write x + 1, so their order doesn't matter.
        program.Add(Opcode::StoreUavTyped,
                    {Masked(UnorderedAccessView, 0), place(swizzle), Swizzled(Temp, 0)});
        // The number of the thread in its group, y * 16 + x, goes to the raw buffer. It must come
        // out right whichever way the lanes are laid out.
        program.Add(Opcode::IMad, {Masked(Temp, 0, 1), MakeOperand(InputThreadId, Select(1)),
                                   Immediate(kSide), MakeOperand(InputThreadId, Select(0))});
        program.Add(Opcode::IShl, {Masked(Temp, 0, 2), Selected(Temp, 0, 0), Immediate(2)});
        program.Add(Opcode::StoreRaw, {MakeOperand(UnorderedAccessView, Mask(1), {1}), Selected(Temp, 0, 1),
                                       Selected(Temp, 0, 0)});
        units.surfaces[kFirstView] = Surface::Typed({kSide, kSide});
        units.surfaces[kFirstView + 1] = Surface::Zeros(4 * kSide * kSide);
        uint32_t dimension = 0;
        RunProgram(program, 1, &dimension);
        // The first chips pack the numbers of lanes, which hides them.
        EXPECT_EQ(dimension, swizzle == kXX && !client.compiler->flags.Has(Workaround::PackedThreadIds));
        for (uint32_t i = 0; i < kSide * kSide; ++i) {
            const uint32_t x = i % kSide, y = i / kSide;
            EXPECT_EQ(units.surfaces[kFirstView + 1].Dword(i), i);
            // A texel has four dwords, and the first is compared. With the second swizzle thread
            // (5, 9) writes 6 to texel (5, 5), and everything off the diagonal stays 0.
            EXPECT_EQ(units.surfaces[kFirstView].Dword(4 * i), swizzle == kXY || x == y ? x + 1 : 0) << i;
        }
    }
}

// Each fixture needs an instantiation of its own, or its tests would have no family to run for.
// That goes for the derived one too, which doesn't take over that of its base.
INSTANTIATE_TEST_SUITE_P(Generations, Direct3DCompute, testing::ValuesIn(kFamilies));
INSTANTIATE_TEST_SUITE_P(Generations, Direct3DComputeMethods, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
