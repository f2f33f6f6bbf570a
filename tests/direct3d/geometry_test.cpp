// Geometry shaders as the drivers of Direct3D 10 and 11 meet them.
#include "direct3d/geometry_program.h"
#include "frontend/direct3d12_client.h"
#include "shared/allocation_failure.h"

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

// Emits the corners from the last to the first, each with input 1 of the one before it.
BytecodeProgram TurnedTriangle()
{
    // The program emits three vertices, so the count passed here has to cover three runs of the
    // loop below.
    BytecodeProgram program = BeginGeometry(kTriangleStrip, 3);
    // Input operands take the vertex first and the register second, the reverse of
    // GeometryThread::Input, which takes the register, then the vertex, then the object.
    const auto input = [](uint32_t vertex, uint32_t reg) {
        return MakeOperand(OperandType::Input, Swizzle(), {vertex, reg});
    };
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {3u, 1u})});
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 1, 15)});
    // Starting at vertex 2 turns the winding around, so a compiler that kept the input order would
    // be noticed.
    for (const uint32_t vertex : {2, 1, 0}) {
        program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15), input(vertex, 0)});
        // Adding 2 modulo 3 steps one vertex back without going below zero: vertex 2 takes input 1
        // of vertex 1, vertex 1 that of vertex 0, and vertex 0 wraps around to vertex 2.
        program.Add(Opcode::Mov, {Masked(OperandType::Output, 1, 15), input((vertex + 2) % 3, 1)});
        program.Add(Opcode::Emit);
    }
    program.Add(Opcode::Ret);
    return program;
}

// Runs the compiled kernel and compares each emitted vertex with what TurnedTriangle asks for. Its
// fatal assertions leave only this function, so a caller still goes on to delete the output.
void ExpectTurnedTriangle(RenderCoreFamily family, const SCompilerOutputCommon& output)
{
    // The record is read through the FamA type whichever family was compiled for, as the other
    // tests here do too.
    const auto& record = reinterpret_cast<const SCompilerOutputGeometryShader_FamA&>(output);
    for (const bool runsFirst : {false, true}) {
        GeometryThread thread(family, record, 3);
        thread.runsFirstProgram = runsFirst;
        // Later families are checked only with runsFirst false.
        if (runsFirst && thread.IsLater())
            continue;
        const std::vector<Emitted> objects = thread.Run();
        for (uint32_t object = 0; object < thread.objects; ++object) {
            ASSERT_EQ(objects[object].size(), 3u);
            for (uint32_t i = 0; i < 3; ++i) {
                const EmittedVertex& vertex = objects[object][i];
                // The program counts vertices down, so the one emitted at place i is input vertex
                // 2 - i.
                const Vec4 position = thread.Input(0, 2 - i, object);
                // With vertex = 2 - i, the program's (vertex + 2) % 3 becomes (4 - i) % 3, which
                // gives vertices 1, 0 and 2 for i = 0, 1 and 2.
                EXPECT_THAT(vertex.outputs,
                            testing::ElementsAre(position, thread.Input(1, (4 - i) % 3, object)));
                // The header has two rows, and the position stands in the second. The first
                // program writes none, so an empty header is expected of it, while the outputs
                // must be the same in both cases.
                const std::vector<Vec4> header = {Vec4{}, position};
                EXPECT_EQ(vertex.header, runsFirst ? std::vector<Vec4>() : header);
            }
        }
    }
}

// Where no stage reads positions, threads of FamA and FamB run a program that leaves them out.
TEST(Direct3DGeometry, VerticesLeaveWithAndWithoutPosition)
{
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        Direct3DClient client(family);
        SCompilerOutputCommon* output = nullptr;
        ASSERT_TRUE(client.functions.compileGeometryShader(
            client.compiler, TurnedTriangle().Tokens(), nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output));
        ExpectTurnedTriangle(family, *output);
        // The function takes the address of the pointer and must clear it, which the next line
        // checks.
        client.functions.deleteGeometryOutput(&output);
        EXPECT_FALSE(output);
    }
}

TEST(Direct3DGeometry, KernelsAreWholeOrRefused)
{
    // One program serves both families and each round, so the kernels differ only in the family
    // and in the allocation that fails.
    BytecodeProgram program = TurnedTriangle();
    for (const RenderCoreFamily family : {FamA, FamC}) {
        Direct3DClient client(family);
        // The count is taken once the client exists, so that only what a compilation leaves behind
        // can change it.
        const uint32_t pages = ThreadPagesInUse();
        bool isRefused = true;
        // Each round lets one more allocation succeed than the last, so the failure moves through
        // the whole compilation. The loop ends after the first round in which no allocation
        // failed. Checking HasFailure as well stops it at the first broken expectation instead of
        // repeating that for each later round.
        for (uint64_t allowed = 0; isRefused && !testing::Test::HasFailure(); ++allowed) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << allowed);
            SCompilerOutputCommon* output = nullptr;
            bool isCompiled = false;
            {
                // The failure lives only in this block, so that the checks below, which allocate
                // memory themselves, run without it.
                const FailAllocation failure(allowed);
                isCompiled = client.functions.compileGeometryShader(
                    client.compiler, program.Tokens(), nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output);
                // This has to be asked before the block ends and takes the failure object with it.
                // It says that an allocation failed, not that the compiler gave up: isCompiled may
                // be true as well.
                isRefused = failure.Happened();
            }
            // Some allocations only save time or space.
            EXPECT_EQ(isCompiled, output != nullptr);
            // A kernel that was delivered has to be complete even if an allocation failed on the
            // way. If there is none, a failed allocation must be the reason, so the last round,
            // which has no failure, must compile.
            if (isCompiled)
                ExpectTurnedTriangle(family, *output);
            else
                EXPECT_TRUE(isRefused);
            // This also runs after a refused compilation, when output is null, so deleting nothing
            // has to work.
            client.functions.deleteGeometryOutput(&output);
            // Whether the round compiled or not, the thread must hold as many pages as before it,
            // or a failure path has kept some.
            EXPECT_EQ(ThreadPagesInUse(), pages);
        }
    }
}

// One vertex is no triangle, but what the program writes into memory stays.
TEST(Direct3DGeometry, ProgramsWithoutPrimitivesWriteMemory)
{
    // The strip may have one vertex only, two short of its first triangle.
    BytecodeProgram program = BeginGeometry(kTriangleStrip, 1);
    const TokenList view = Masked(OperandType::UnorderedAccessView, 0, 1);
    program.Add(Opcode::DclUavRaw, {view});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15), Immediate(0)}).Add(Opcode::Emit);
    // The store comes after the vertex was emitted, and its address is in bytes: 4 is the second
    // dword of the view.
    program.Add(Opcode::StoreRaw, {view, Immediate(4), Immediate(77)}).Add(Opcode::Ret);
    for (const RenderCoreFamily family : {FamC, FamD}) {
        Direct3DClient client(family);
        RunProgram({client, program}, [&](GeometryThread& thread) {
            // Eight bytes make two dwords. The first has to stay 0, which shows that the store
            // went to byte 4 and nowhere else.
            thread.surfaces[kFirstView] = Surface::Zeros(8);
            for (const Emitted& vertices : thread.Run())
                EXPECT_TRUE(vertices.empty());
            // The surface is read after the run, since the kernel writes into it. Each object
            // stores the same number at the same place, so their order doesn't matter.
            EXPECT_THAT(thread.surfaces[kFirstView].Dwords(), testing::ElementsAre(0, 77));
        });
    }
}

// With this offset, the bits of input 1 of vertex 2 come to 1 in the first object.
const TokenList kLastInput = MakeOperand(OperandType::Input, Select(0), {2u, 1u});
// The subtraction is meant to wrap. The bits of 211.0f are 0x43530000, so the offset is
// 0xBCAD0001, and adding the two in 32 bits gives exactly 1.
const uint32_t kOffset = 1 - std::bit_cast<uint32_t>(211.0f);

TEST(Direct3DGeometry, InputsOfAnyVertexChoose)
{
    // The parameter is an Index and not a number, so the same lambda names a fixed vertex or one
    // that is computed from a register.
    const auto input = [](const Index& vertex) {
        return MakeOperand(OperandType::Input, Swizzle(), {vertex, 0u});
    };
    // The index chooses either among the elements of an array that holds a copy of the three
    // inputs, or directly among the vertices. Both ways must give the same result.
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const bool isElement : {false, true}) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << isElement);
            Direct3DClient client(family);
            BytecodeProgram program = BeginGeometry(kPoints, 1);
            program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {3u, 1u})});
            // The words are the number of the array, its three elements and their four channels,
            // one element for each vertex of the triangle.
            program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, 3, 4}});
            for (const uint32_t i : {0, 1, 2})
                program.Add(Opcode::Mov, {Element(OperandType::IndexableTemp, 0, i, Mask(15)), input(i)});
            program.Add(Opcode::Mov,
                        {Masked(OperandType::Output, 0, 15),
                         isElement ? Element(OperandType::IndexableTemp, 0, Index(kLastInput, kOffset))
                                   : input(Index(kLastInput, kOffset))});
            program.Add(Opcode::Emit).Add(Opcode::Ret);
            RunProgram({client, program}, [&](GeometryThread& thread) {
                const std::vector<Emitted> objects = thread.Run();
                // Only the first object is looked at, because the offset brings the index to 1 for
                // its inputs alone. Others may compute an index beyond the three vertices.
                ASSERT_EQ(objects[0].size(), 1u);
                // The index is 1, so input 0 of vertex 1 must arrive, whether it came through the
                // array or not.
                EXPECT_EQ(objects[0][0].outputs[0], thread.Input(0, 1, 0));
            });
        }
}

// Loops may count beyond the vertices, as long as the program doesn't read them.
TEST(Direct3DGeometry, UnrolledRoundsMayNameMissingVertices)
{
    // It is static because the lambda below captures nothing, yet hands it to macros that take it
    // by reference.
    static constexpr uint32_t kVertices = 3;
    constexpr uint32_t kRounds = 5;
    // Channel x of temp 0 counts the rounds. It serves as a number in the comparisons and as the
    // index of the vertex that is read.
    const TokenList round = Selected(OperandType::Temp, 0, 0);
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        SCOPED_TRACE(int(family));
        Direct3DClient client(family);
        // The constant holds the integer 3 in the bits of a float. The surface below gets the same
        // value, so the kernel finds it whichever way it reads the buffer.
        client.buffers[0] = {Vec4{std::bit_cast<float>(kVertices)}}; // in the payload, or read from memory
        BytecodeProgram program = BeginGeometry(kPoints, kRounds);
        program.Add(Opcode::DclConstantBuffer, {Element(OperandType::ConstantBuffer, 0, 1)});
        program.Add(Opcode::DclTemps, {}, {.words = {2}});
        program.Add(Opcode::Mov, {Masked(OperandType::Temp, 0, 1), Immediate(0)}).Add(Opcode::Loop);
        // The loop ends at five rounds, a number the compiler knows, so it can be unrolled.
        // Comparisons leave all bits set or none, which is why the break tests for nonzero.
        program.Add(Opcode::IGe, {Masked(OperandType::Temp, 1, 1), round, Immediate(kRounds)});
        program.Add(Opcode::BreakC, {Selected(OperandType::Temp, 1, 0)}, {.controls = kIfNotZero});
        // The second bound comes from the buffer, so the compiler can't tell from the program that
        // rounds 3 and 4 stay out of the block.
        program.Add(Opcode::ILt, {Masked(OperandType::Temp, 1, 1), round,
                                  Element(OperandType::ConstantBuffer, 0, 0, Select(0))});
        program.Add(Opcode::If, {Selected(OperandType::Temp, 1, 0)}, {.controls = kIfNotZero});
        // In an unrolled loop this line names vertices 0 to 4 of a triangle that has 0 to 2. The
        // condition around it skips the last two when the kernel runs.
        program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15), Element(OperandType::Input, round, 0)});
        program.Add(Opcode::Emit).Add(Opcode::EndIf);
        // The count goes up outside the condition. Within it, it would stop at 3, and the loop
        // would never reach its end.
        program.Add(Opcode::IAdd, {Masked(OperandType::Temp, 0, 1), round, Immediate(1)});
        program.Add(Opcode::EndLoop).Add(Opcode::Ret);
        RunProgram({client, program}, [](GeometryThread& thread) {
            thread.surfaces[kFirstConstantBuffer] = Surface::Zeros(32);
            // Setting the lowest byte is enough, since the surface is zero otherwise and the
            // number is stored with its low byte first.
            thread.surfaces[kFirstConstantBuffer].bytes[0] = kVertices;
            const std::vector<Emitted> objects = thread.Run();
            // Five rounds run, but only rounds 0, 1 and 2 pass the comparison with the constant,
            // so three vertices are expected.
            ASSERT_EQ(objects[0].size(), kVertices);
            for (uint32_t vertex = 0; vertex < kVertices; ++vertex)
                EXPECT_EQ(objects[0][vertex].outputs[0], thread.Input(0, vertex, 0));
        });
    }
}

// One of two results replaces the element that chose where the other goes, or each of them does.
TEST(Direct3DGeometry, IndicesComeFromBeforeBothResults)
{
    const auto element = [](uint32_t array, const Index& index, uint32_t selection) {
        return Element(OperandType::IndexableTemp, array, index, selection);
    };
    // The first flag says which of the two results goes to the element called choosing, the
    // quotient or the remainder. The second says where the index of that element comes from.
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const auto& [isFirst, replacesBoth] :
             {std::pair(false, false), {true, false}, {false, true}, {true, true}}) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << isFirst << " " << replacesBoth);
            Direct3DClient client(family);
            BytecodeProgram program = BeginGeometry(kPoints, 1);
            program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {3u, 1u})});
            for (const uint32_t array : {0, 1}) {
                // Array 0 is filled with zeros and array 1 with ones. The indices below rely on
                // these values until the division overwrites some of them.
                program.Add(Opcode::DclIndexableTemp, {}, {.words = {array, 3, 4}});
                for (const uint32_t i : {0, 1, 2})
                    program.Add(Opcode::Mov, {element(array, i, Mask(15)), Immediate(array)});
            }
            // This is the element of array 1 that gets a result. With replacesBoth its index is
            // read from array 0 and is 0, otherwise it comes from the input and is 1.
            const uint32_t place = replacesBoth ? 0 : 1;
            // Without replacesBoth this is element 1 of array 1, the very one that holds the index
            // of chosen. If it were written before that index is read, chosen would go to element
            // 3 or 4 of an array of three.
            const TokenList choosing = element(
                1, replacesBoth ? Index(element(0, 1, Select(0))) : Index(kLastInput, kOffset), Mask(1));
            // Element 1 of array 1 still holds 1 before the division, so this is element 1 of
            // array 0. With replacesBoth that one holds the index of choosing, which therefore has
            // to be read before this result is written.
            const TokenList chosen = element(0, element(1, 1, Select(0)), Mask(1));
            program.Add(Opcode::DclTemps, {}, {.words = {1}});
            // The input and kOffset come to 1 in the first object, and 30 more make 31. As it
            // depends on an input, the compiler can't work out the division beforehand.
            program.Add(Opcode::IAdd, {Masked(OperandType::Temp, 0, 1), kLastInput, Immediate(kOffset + 30)});
            // The instruction writes the quotient to its first operand and the remainder to its
            // second: 31 / 9 gives 3 and leaves 4. Swapping the operands lets either result be the
            // one that overwrites an index.
            program.Add(Opcode::UDiv, {isFirst ? choosing : chosen, isFirst ? chosen : choosing,
                                       Selected(OperandType::Temp, 0, 0), Immediate(9)});
            // The mask 1 << i puts element i of array 0 into channel i, so x, y and z show the
            // whole array and a result in the wrong element can be seen.
            for (const uint32_t i : {0, 1, 2})
                program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 1 << i), element(0, i, Select(0))});
            // The last channel shows the element of array 1 that was replaced.
            program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 8), element(1, place, Select(0))});
            program.Add(Opcode::Emit).Add(Opcode::Ret);
            RunProgram({client, program}, [&](GeometryThread& thread) {
                const std::vector<Emitted> objects = thread.Run();
                ASSERT_EQ(objects[0].size(), 1u);
                const uint32_t quotient = 3, remainder = 4;
                // Elements 0 and 2 of array 0 keep their zeros. Element 1 has what chosen got, and
                // the last number is what choosing got. With isFirst that makes 0, 4, 0, 3, and
                // otherwise 0, 3, 0, 4.
                const std::array<uint32_t, 4> expected = {0, isFirst ? remainder : quotient, 0,
                                                          isFirst ? quotient : remainder};
                // The extra parentheses keep the macro from taking the comma between the template
                // arguments for one of its own.
                EXPECT_EQ((std::bit_cast<std::array<uint32_t, 4>>(objects[0][0].outputs[0])), expected);
            });
        }
}

// The stage before writes them all.
TEST(Direct3DGeometry, ProgramsMayLeaveOutInputs)
{
    BytecodeProgram program = BeginGeometry(kPoints, 1);
    // Register 2 is declared and register 1 is left out, which makes a gap among the inputs.
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {3u, 2u})});
    program.Add(Opcode::Mov,
                {Masked(OperandType::Output, 0, 15), MakeOperand(OperandType::Input, Swizzle(), {1u, 2u})});
    program.Add(Opcode::Emit).Add(Opcode::Ret);
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        SCOPED_TRACE(int(family));
        Direct3DClient client(family);
        RunProgram({client, program}, [&](GeometryThread& thread) {
            // Each register has one bit. The bit of register 1 must be set although the program
            // leaves it out, since the inputs behind it would otherwise be looked for one place
            // too early.
            EXPECT_EQ(thread.record.common.declaredInputs, 0b111u);
            const std::vector<Emitted> objects = thread.Run();
            for (uint32_t object = 0; object < thread.objects; ++object) {
                ASSERT_EQ(objects[object].size(), 1u);
                // Register 2 must come from its own place, not from that of the register that was
                // skipped.
                EXPECT_EQ(objects[object][0].outputs[0], thread.Input(2, 1, object));
            }
        });
    }
}

constexpr uint32_t kRegisters = 5, kClipDistance = 2;

// The kernel reads the last register of large patches, which it finds behind their headers.
void ExpectInputs(Direct3DClient& client, const SD3D10SignatureSet* signatures, bool haveDistances,
                  bool hasStreamOutput = false)
{
    // Patches are counted on from 7 among the primitives, so one of 32 control points has the
    // number 39.
    constexpr uint32_t kPatch32 = 7 + 32, kVertices = 32;
    BytecodeProgram program = BeginGeometry(kPoints, 1);
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kPatch32 << 11});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {kVertices, kRegisters - 1})});
    // Vertex 9 lies well inside the patch, and register 4 is its last, so a wrong size of a header
    // or a vertex would lead to other data.
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15),
                              MakeOperand(OperandType::Input, Swizzle(), {9u, kRegisters - 1})});
    program.Add(Opcode::Emit).Add(Opcode::Ret);
    RunProgram({client, program, kVertices, OPTIMIZER_LEVEL::Default, signatures, hasStreamOutput},
               [&](GeometryThread& thread) {
                   EXPECT_TRUE(thread.record.pullsInputs);
                   // This has to be set before the run, because it tells the thread how to lay out
                   // the vertices in memory. Distances take two more rows, so a kernel that
                   // expects the wrong header reads its input two rows off.
                   thread.headerRows = haveDistances ? 4 : 2;
                   const std::vector<Emitted> objects = thread.Run();
                   for (uint32_t object = 0; object < thread.objects; ++object)
                       EXPECT_EQ(objects[object].at(0).outputs[0], thread.Input(kRegisters - 1, 9, object));
               });
}

// Vertices have them in front of their outputs, whether the shader reads them or not.
TEST(Direct3DGeometry, FindsInputsBehindDistances)
{
    const std::vector<SD3D10SignatureElement> elements = {{0, kRegisters - 1, 15, {}},
                                                          {kClipDistance, 0, 1, {}}};
    // Only the first set of the three is filled, the one for the inputs of the stage.
    const SD3D10SignatureSet signatures = {SignatureOf(elements), {}, {}};
    // Newer interfaces have more to say of each element. Channels and registers aren't usages.
    constexpr uint32_t kNewer = 0xB000F;
    // These have the longer form, with a usage of 0 in each, so no distances are expected from
    // them.
    std::vector<SD3D10SignatureElementEx> longElements;
    for (uint32_t reg = 0; reg < kRegisters; ++reg)
        longElements.push_back({{0, reg, 3, {}}, {}});
    // The address is taken after the last element was added, since a growing vector may move them.
    const SD3D10SignatureSet plain = {{longElements.data(), kRegisters}, {}, {}};
    // A copy is changed here, so that plain goes on pointing at elements without a distance. The
    // two sets then differ in the usage of the last element only.
    std::vector<SD3D10SignatureElementEx> longDistances = longElements;
    longDistances.back().systemValue = kClipDistance;
    const SD3D10SignatureSet distant = {{longDistances.data(), kRegisters}, {}, {}};
    // Neither usage is that of a distance, though the numbers in the other fields are close to it.
    // A reader that took the wrong field or the wrong length for an element could find one here.
    const SD3D10SignatureElementEx few[] = {{{0, 0, 3, {}}, {3, 0}}, {{kPosition, 1, 15, {}}, {3, 0}}};
    const SD3D10SignatureSet undistant = {{few, std::size(few)}, {}, {}};
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        // Without signatures no distances are expected. The first set comes under both versions
        // and must give the same answer each time.
        for (const auto& [version, set, haveDistances] :
             {std::tuple<uint32_t, const SD3D10SignatureSet*, bool>{0, nullptr, false},
              {0, &signatures, true},
              {kNewer, &signatures, true},
              {kNewer, &plain, false},
              {kNewer, &undistant, false},
              {kNewer, &distant, true}}) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << version << " " << haveDistances);
            Direct3DClient client(family, version);
            ExpectInputs(client, set, haveDistances);
        }
    }
}

// In a process of its own: where drivers have longer elements, too, those of such channels pass for them.
TEST(Direct3DGeometry, OlderInterfacesHaveShortElements)
{
    // Behind the three is what longer ones would take for a distance.
    constexpr SD3D10SignatureElement kElements[] = {
        {0, 0, 15, {}}, {0, 1, 0, {}}, {0, kRegisters - 1, 15, {}}, {0, kClipDistance, 0, {}}, {1, 0, 0, {}}};
    // Only the child process calls this. It ends that process itself, so nothing after it runs
    // there.
    const auto run = [&] {
        // The count is 3 although the array has five elements. Steps of the longer size would run
        // past the third one into the fourth, whose register has the same number as the usage of a
        // distance.
        const SD3D10SignatureSet signatures = {{kElements, 3}, {}, {}};
        for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
            for (const bool hasStreamOutput : {false, true}) {
                Direct3DClient client(family);
                ExpectInputs(client, &signatures, false, hasStreamOutput);
            }
        // Failed expectations alone don't end a process with an error, so they are turned into its
        // exit code: 0 if there were none and 1 otherwise.
        std::exit(HasFailure());
    };
    // In this style the child starts the test program anew instead of going on from a copy of this
    // process. State left by clients with newer interfaces in other tests therefore can't reach
    // it.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

// Streams have the same registers, and each may call another one its position. The header of a vertex has
// that of the stream which the client rasterizes. The hardware has four buffers for them.
TEST(Direct3DGeometry, HeadersBelongToTheRasterizedStream)
{
    constexpr uint32_t kStreams = 2, kNone = ~0u, kLongRecords = 0xB000A;
    BytecodeProgram program(ProgramType::Geometry);
    // One register is enough as input, since the three vertices already supply different values.
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {3u, 0u})});
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
    for (uint32_t stream = 0; stream < kStreams; ++stream) {
        // What is declared after a stream belongs to it, so this has to come first in each round.
        program.Add(Opcode::DclStream, {MakeOperand(OperandType::Stream, 0, {stream})});
        program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kPoints << 11});
        // Stream 0 has its position in register 0 and stream 1 in register 1. The other register
        // is a plain output in each case.
        program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, stream)}, {.words = {kPosition}});
        program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 1 - stream)});
    }
    // Each stream gets one vertex, and the limit counts them together.
    program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {kStreams}});
    // Both registers are written again for the second stream, because their contents are undefined
    // after an emit. Register 0 gets the input of vertex 0 and register 1 that of vertex 1, so the
    // header shows which of them was taken for the position.
    for (uint32_t stream = 0; stream < kStreams; ++stream) {
        for (const uint32_t reg : {0u, 1u})
            program.Add(Opcode::Mov, {Masked(OperandType::Output, reg),
                                      MakeOperand(OperandType::Input, Swizzle(), {reg, 0u})});
        program.Add(Opcode::EmitStream, {MakeOperand(OperandType::Stream, 0, {stream})});
    }
    program.Add(Opcode::Ret);
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const uint32_t rasterized : {0u, 1u, kNone}) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << rasterized);
            Direct3DClient client(family, kLongRecords);
            // The entries ask for buffers 3 and 4. Counting from 0, the fourth buffer is 3, so
            // only the second entry is out of range.
            SD3D10StreamOutputEntryEx entries[] = {{0, {3, 0, 15, {}}}, {1, {4, 1, 15, {}}}};
            const SD3D10StreamOutputEx record = {.bytecode = program.Tokens(),
                                                 .entries = entries,
                                                 .entryCount = 2,
                                                 .strides = nullptr,
                                                 .strideCount = 0,
                                                 .rasterizedStream = rasterized};
            SCompilerOutputCommon* output = nullptr;
            // It reads the record anew at each call, and the record points at the entries, so a
            // change to them is seen by the next call.
            const auto compile = [&] {
                return client.functions.compileGeometryShaderWithStreamOutput(
                    client.compiler, &record, nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output);
            };
            // Buffer 4 has to be refused. Once that entry names buffer 0, the same record must
            // compile.
            EXPECT_FALSE(compile());
            entries[1].entry.buffer = 0;
            ASSERT_TRUE(compile());
            GeometryThread thread(family,
                                  *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output), 3);
            const std::vector<Emitted> objects = thread.Run();
            ASSERT_EQ(objects[0].size(), kStreams);
            // Vertices of both streams must carry the same position. It is output 1 if stream 1 is
            // rasterized and output 0 if stream 0 is. Without any rasterized stream, output 0 is
            // expected as well.
            for (const EmittedVertex& vertex : objects[0])
                EXPECT_EQ(vertex.header.at(1), vertex.outputs.at(rasterized == 1));
            client.functions.deleteGeometryOutput(&output);
        }
}

// What the hardware generated may go through both stages.
TEST(Direct3DGeometry, PassesGeneratedValuesOn)
{
    using enum OperandType;
    constexpr uint32_t kVertexId = 6, kPrimitiveId = 7;
    BytecodeProgram program = BeginGeometry(kPoints, 1);
    // The number of the primitive has an operand of its own and belongs to no vertex, while the
    // number of the vertex arrives in a register like other inputs.
    program.Add(Opcode::DclInputSgv, {MakeOperand(InputPrimitiveId, 0)}, {.words = {kPrimitiveId}});
    program.Add(Opcode::DclInputSgv, {MakeOperand(Input, Mask(1), {3u, 1u})}, {.words = {kVertexId}});
    program.Add(Opcode::DclOutputSgv, {Masked(Output, 1, 1)}, {.words = {kPrimitiveId}});
    program.Add(Opcode::DclOutputSgv, {Masked(Output, 2, 1)}, {.words = {kVertexId}});
    program.Add(Opcode::Mov, {Masked(Output, 0), MakeOperand(Input, Swizzle(), {2u, 0u})});
    program.Add(Opcode::Mov, {Masked(Output, 1, 1), MakeOperand(InputPrimitiveId, kOneComponent)});
    // Only channel x was declared for this register, so only that one is read and written.
    program.Add(Opcode::Mov, {Masked(Output, 2, 1), MakeOperand(Input, Select(0), {1u, 1u})});
    program.Add(Opcode::Emit).Add(Opcode::Ret);
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
        SCOPED_TRACE(int(family));
        Direct3DClient client(family);
        RunProgram({client, program}, [&](GeometryThread& thread) {
            const std::vector<Emitted> objects = thread.Run();
            for (uint32_t object = 0; object < thread.objects; ++object) {
                // The reference stays valid because objects outlives it. Unlike an index, at()
                // throws if the kernel emitted nothing.
                const std::vector<Vec4>& outputs = objects[object].at(0).outputs;
                EXPECT_EQ(outputs[0], thread.Input(0, 2, object));
                // The number is an integer that went through a register of floats, so its bits are
                // compared and not its value as a float.
                EXPECT_EQ(std::bit_cast<uint32_t>(outputs[1][0]), GeometryThread::PrimitiveId(object));
                EXPECT_EQ(outputs[2][0], thread.Input(1, 1, object)[0]);
            }
        });
    }
}

// They come with the thread, in a register that programs for one primitive at a time know by its halves.
TEST(Direct3DGeometry, ProgramsReadManyConstants)
{
    constexpr uint32_t kConstants = 8;
    BytecodeProgram program = BeginGeometry(kPoints, 1);
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputPrimitiveId, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    // These name the same channel, x as the place to write and value as the one to read, so each
    // instruction below works on the result of the one before.
    const TokenList x = Masked(OperandType::Temp, 0, 1), value = Selected(OperandType::Temp, 0, 0);
    program.Add(Opcode::Mov, {x, MakeOperand(OperandType::InputPrimitiveId, kOneComponent)});
    // Does in C++ what the program does, and has to change together with it. Starting from 1, the
    // first three steps give (1 + 1000) ^ 1000 = 1, (1 + 1001) ^ 1001 = 3 and (3 + 1002) ^ 1002 =
    // 7.
    const auto compute = [](uint32_t number) {
        for (uint32_t i = 0; i < 3 * kConstants; ++i)
            number = (number + 1000 + i % kConstants) ^ (1000 + i % kConstants);
        return number;
    };
    // The eight constants, 1000 to 1007, come round three times, and each is used twice in a step.
    // The next step needs the result of the last, so none can be left out.
    for (uint32_t i = 0; i < 3 * kConstants; ++i) {
        const TokenList constant = Immediate(1000 + i % kConstants);
        program.Add(Opcode::IAdd, {x, value, constant}).Add(Opcode::Xor, {x, value, constant});
    }
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15), value}).Add(Opcode::Emit).Add(Opcode::Ret);
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const uint16_t revision : {0, 5}) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << revision);
            Direct3DClient client(family, 0, revision);
            RunProgram({client, program, 3, OPTIMIZER_LEVEL::None}, [&](GeometryThread& thread) {
                const std::vector<Emitted> objects = thread.Run();
                for (uint32_t object = 0; object < thread.objects; ++object) {
                    ASSERT_EQ(objects[object].size(), 1u);
                    // The number was copied into each channel of the output, and the last one is
                    // checked.
                    EXPECT_EQ(std::bit_cast<uint32_t>(objects[object][0].outputs[0][3]),
                              compute(thread.PrimitiveId(object)));
                }
            });
        }
}

// A subroutine that is too long to stand in the place of both its calls. Objects with an odd number leave
// behind the first one, or are alone in it.
void ExpectVerticesOfSubroutine(bool areOddAlone)
{
    constexpr uint32_t kSteps = 150;
    // No object emits more than two of these six vertices, one in each call.
    BytecodeProgram program = BeginGeometry(kTriangleStrip, 6);
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputPrimitiveId, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 1, 3)});

    const TokenList label = MakeOperand(OperandType::Label, 0, {0});
    const auto x = [](uint32_t reg) { return Masked(OperandType::Temp, reg, 1); };
    const auto y = [](uint32_t reg) { return Masked(OperandType::Temp, reg, 2); };
    const auto read = [](uint32_t reg, uint32_t channel) {
        return Selected(OperandType::Temp, reg, channel);
    };
    // The pair starts as 1 and 2. The subroutine changes it in place, so a second call goes on
    // from where the first one stopped.
    program.Add(Opcode::Mov, {x(0), Immediate(1)}).Add(Opcode::Mov, {y(0), Immediate(2)});
    // The lowest bit of the number of the primitive tells odd objects from even ones, so
    // neighbours in one thread take different ways.
    program.Add(Opcode::And, {x(1), MakeOperand(OperandType::InputPrimitiveId, kOneComponent), Immediate(1)});
    // With areOddAlone, odd objects make both calls and even ones only the second. Otherwise all
    // make the first call and odd objects return after it, so that only even ones make the second.
    if (areOddAlone)
        program.Add(Opcode::CallC, {read(1, 0), label}, {.controls = kIfNotZero});
    else
        program.Add(Opcode::Call, {label}).Add(Opcode::RetC, {read(1, 0)}, {.controls = kIfNotZero});
    // This return ends the main program. The subroutine stands behind it and is reached by calls
    // only.
    program.Add(Opcode::Call, {label}).Add(Opcode::Ret);
    program.Add(Opcode::Label, {label});
    for (uint32_t i = 0; i < kSteps; ++i) {
        // The sum is written first, and the next line uses its new value. The first two steps turn
        // 1 and 2 into 3 and 1, then into 4 and 5.
        program.Add(Opcode::IAdd, {x(0), read(0, 0), read(0, 1)});
        program.Add(Opcode::Xor, {y(0), read(0, 1), read(0, 0)});
    }
    program.Add(Opcode::Mov,
                {Masked(OperandType::Output, 0, 15), MakeOperand(OperandType::Input, Swizzle(), {2u, 0u})});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 1, 3), Swizzled(OperandType::Temp, 0)});
    // Each call ends the strip behind its vertex, which the tests below see as a mark of 1.
    program.Add(Opcode::EmitThenCut).Add(Opcode::Ret);

    // Entry 0 is the pair before any call, entry 1 the one after the first call and entry 2 the
    // one after the second.
    std::vector<std::array<uint32_t, 2>> expected = {{1, 2}};
    for (uint32_t call = 0; call < 2; ++call) {
        // This is a copy, since adding to the vector below may move its entries.
        std::array<uint32_t, 2> value = expected.back();
        for (uint32_t i = 0; i < kSteps; ++i) {
            value[0] += value[1];
            value[1] ^= value[0];
        }
        expected.push_back(value);
    }
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const uint16_t revision : {0, 5}) { // the first chip of FamA runs it for one primitive at a time
            SCOPED_TRACE(testing::Message() << int(family) << " " << revision);
            Direct3DClient client(family, 0, revision);
            RunProgram({client, program}, [&](GeometryThread& thread) {
                const std::vector<Emitted> objects = thread.Run();
                for (uint32_t object = 0; object < thread.objects; ++object) {
                    const bool isOdd = thread.PrimitiveId(object) % 2 != 0;
                    // Objects that make both calls emit two vertices: the odd ones if areOddAlone
                    // is set, and the even ones if it isn't.
                    ASSERT_EQ(objects[object].size(), isOdd == areOddAlone ? 2u : 1u);
                    for (uint32_t i = 0; i < objects[object].size(); ++i) {
                        const EmittedVertex& vertex = objects[object][i];
                        EXPECT_EQ(vertex.mark, 1u);
                        EXPECT_EQ(vertex.outputs[0], thread.Input(0, 2, object));
                        // Vertex i was emitted at the end of call i, whose results are in entry i
                        // + 1. An object that skips the first call still starts from 1 and 2, so
                        // its only vertex has entry 1.
                        EXPECT_EQ(std::bit_cast<uint32_t>(vertex.outputs[1][0]), expected[i + 1][0]);
                        EXPECT_EQ(std::bit_cast<uint32_t>(vertex.outputs[1][1]), expected[i + 1][1]);
                    }
                }
            });
        }
}

TEST(Direct3DGeometry, LongSubroutinesEmitVertices)
{
    for (const bool areOddAlone : {false, true})
        ExpectVerticesOfSubroutine(areOddAlone);
}

// One that says nothing of its outputs passes a vertex of zeros on, wherever it returns.
TEST(Direct3DGeometry, ProgramsWithoutOutputsEmitOneVertex)
{
    // The programs declare registers 0 and 2, or no input at all, and never declare an output.
    for (const std::vector<uint32_t>& inputs : {std::vector<uint32_t>{0, 2}, {}}) {
        BytecodeProgram program(ProgramType::Geometry);
        for (const uint32_t reg : inputs)
            program.Add(Opcode::DclInput, {MakeOperand(OperandType::Input, Mask(15), {1u, reg})});
        program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = 1 << 11});
        program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kPoints << 11});
        program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {1}});
        // There is no emit before this return, so the vertex that is expected below has to come
        // from the compiler.
        program.Add(Opcode::Ret);
        for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD}) {
            SCOPED_TRACE(int(family));
            Direct3DClient client(family);
            RunProgram({client, program, 1}, [&](GeometryThread& thread) {
                for (const Emitted& vertices : thread.Run()) {
                    ASSERT_EQ(vertices.size(), 1u);
                    // The zeros are counted by declared inputs, not by the highest register: two
                    // for registers 0 and 2, and one if there are none.
                    EXPECT_EQ(vertices[0].outputs, std::vector<Vec4>(std::max<size_t>(inputs.size(), 1)));
                }
            });
        }
    }
}

// Constants decide for all of them. What stands at the end of a block that all have left doesn't run.
TEST(Direct3DGeometry, ObjectsLeaveBlocksTogether)
{
    BytecodeProgram program = BeginGeometry(kTriangleStrip, 8);
    program.Add(Opcode::DclConstantBuffer, {Element(OperandType::ConstantBuffer, 0, 1)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    for (const uint32_t output : {1, 2})
        program.Add(Opcode::DclOutput, {Masked(OperandType::Output, output, 15)});
    const auto constant = [](uint32_t channel) { return Selected(OperandType::Temp, 0, channel); };
    // Writes the number to all three outputs and then emits. They are written each time, because
    // an emit leaves them undefined.
    const auto emit = [&program](float number, Opcode opcode = Opcode::Emit) {
        for (const uint32_t output : {0, 1, 2})
            program.Add(Opcode::Mov, {Masked(OperandType::Output, output, 15),
                                      Immediate(std::array{number, number, number, number})});
        program.Add(opcode);
    };
    // The constants go through a temp, whose channels then decide at the switch and at both
    // conditions.
    program.Add(Opcode::Mov, {Masked(OperandType::Temp, 0, 15), Element(OperandType::ConstantBuffer, 0, 0)});
    // The constant is 0, so this case is taken. It emits 1 and leaves the switch.
    program.Add(Opcode::Switch, {constant(0)}).Add(Opcode::Case, {Immediate(0u)});
    emit(1);
    program.Add(Opcode::Break).Add(Opcode::Case, {Immediate(1u)});
    // This case isn't taken. Its return would leave out the vertices 2, 3 and 4 if objects got
    // here by mistake.
    program.Add(Opcode::If, {constant(1)}, {.controls = kIfNotZero}).Add(Opcode::Ret).Add(Opcode::EndIf);
    // Without kIfNotZero the condition holds for zero, so the objects enter the block that emits 2
    // and 3.
    program.Add(Opcode::Break).Add(Opcode::EndSwitch).Add(Opcode::If, {constant(2)});
    emit(2);
    emit(3, Opcode::EmitThenCut);
    program.Add(Opcode::EndIf);
    emit(4);
    program.Add(Opcode::Ret);

    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full}) {
            SCOPED_TRACE(testing::Message() << int(family) << " " << int(level));
            Direct3DClient client(family);
            // The client knows the constants as zeros, and the surface below has the same in
            // memory, so both ways of reading them lead through the same blocks.
            client.buffers[0] = {Vec4{}};
            RunProgram({client, program, 3, level}, [&](GeometryThread& thread) {
                thread.surfaces[kFirstConstantBuffer] = Surface::Zeros(2 * sizeof(Vec4));
                for (const Emitted& vertices : thread.Run()) {
                    std::vector<float> numbers;
                    for (const EmittedVertex& vertex : vertices)
                        numbers.push_back(vertex.outputs[1][0]);
                    // The numbers must come in the order of the program, each exactly once: 1 from
                    // the switch, 2 and 3 from the block, and 4 from behind it.
                    EXPECT_THAT(numbers, testing::ElementsAre(1, 2, 3, 4));
                }
            });
        }
}

// A thread that works on one large patch finds two vectors in each register of the payload.
TEST(Direct3D12Geometry, ReadsRootConstantsOfOnePatch)
{
    // The patch has 17 control points, which makes its primitive number 7 + 17 = 24.
    constexpr uint32_t kPoints17 = 7 + 17, kPassed = 3;
    BytecodeProgram program(ProgramType::Geometry, 5, 1);
    // In version 5.1 the operand holds the number of the range and its first and last register,
    // all 0 here. The words are its size, two vectors, and its space.
    program.Add(Opcode::DclConstantBuffer,
                {MakeOperand(OperandType::ConstantBuffer, Swizzle(), {0u, 0u, 0u})}, {.words = {2, 0}});
    program.Add(Opcode::DclInputSiv, {MakeOperand(OperandType::Input, Mask(15), {17u, 0u})},
                {.words = {kPosition}});
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kPoints17 << 11});
    program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = kPoints << 11});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0, 15)}, {.words = {kPosition}});
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, 1, 15)});
    program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {1}});
    // The second index is the register in the range and the third is the vector. This reads all of
    // vector 0, and the next instruction spreads the first channel of vector 1.
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15),
                              MakeOperand(OperandType::ConstantBuffer, Swizzle(), {0u, 0u, 0u})});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 1, 15),
                              MakeOperand(OperandType::ConstantBuffer, Swizzle(0), {0u, 0u, 1u})});
    program.Add(Opcode::Emit).Add(Opcode::Ret);

    Direct3D12Client client(RenderCoreFamily::FamB);
    // Three constants for another register come first, so those of register 0 start at the fourth
    // channel of the payload and not at the beginning of a vector.
    client.BindConstants(9, kPassed);
    client.BindConstants(0, 5);
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(client.functions.compileGeometryShader(client.compiler, program.Tokens(), client.Pipeline(),
                                                       nullptr, nullptr, OPTIMIZER_LEVEL::Default, &output));
    GeometryThread thread(RenderCoreFamily::FamB,
                          *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output), 17);
    // The three zeros belong to register 9. The five constants of register 0 follow as 1 to 5,
    // with 1 at the end of the first vector and the rest in the second.
    thread.constants = {Vec4{0, 0, 0, 1}, Vec4{2, 3, 4, 5}};
    const std::vector<Emitted> objects = thread.Run();
    // With a patch this large, the thread must have one object only.
    EXPECT_EQ(objects.size(), 1u);
    ASSERT_EQ(objects[0].size(), 1u);
    // Vector 0 is put together from both vectors of the payload, as 1 and then 2, 3, 4. The 5 is
    // the first channel of vector 1, and it fills the second output.
    EXPECT_THAT(objects[0][0].outputs, testing::ElementsAre(Vec4{1, 2, 3, 4}, Vec4{5, 5, 5, 5}));
    client.functions.deleteGeometryOutput(&output);
}

} // namespace
} // namespace OXA::TestTools
