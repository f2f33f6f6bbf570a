// Loops of geometry shaders around what emits vertices.
#include "direct3d/geometry_program.h"

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;

// Threads end with the last vertex that they may emit, and some loops count on that. What a round writes to
// views is there, also behind that vertex.
TEST(Direct3DGeometry, LoopsEndWithTheLastVertex)
{
    // Objects with an odd primitive id break out behind their first vertex. For the others no
    // condition in the program ends the loop, so only the limit of vertices does: id 3 gives one
    // vertex, id 4 gives four.
    constexpr uint32_t kMost = 4;
    const TokenList label = MakeOperand(OperandType::Label, 0, {0});
    const TokenList isOdd = Selected(OperandType::Temp, 0, 0);
    enum Place
    {
        InLoop,
        // The inner loop has no break of its own, so odd objects stay in it up to the limit as
        // well and never reach the break behind it.
        InLoopOfLoop,
        // The loop calls the code that emits, so the thread's end has to be found from inside a
        // call.
        InSubroutine,
    };
    // Three places with seven pairs make 21 programs. FamA takes part without a view only.
    for (const Place place : {InLoop, InLoopOfLoop, InSubroutine})
        for (const auto& [family, hasView] : {std::pair{FamA, false},
                                              {FamB, false},
                                              {FamB, true},
                                              {FamC, false},
                                              {FamC, true},
                                              {FamD, false},
                                              {FamD, true}}) {
            SCOPED_TRACE(testing::Message() << int(place) << " " << int(family) << " " << hasView);
            BytecodeProgram program = BeginGeometry(kTriangleStrip, kMost);
            const TokenList view = MakeOperand(OperandType::UnorderedAccessView, 0, {0});
            if (hasView)
                program.Add(Opcode::DclUavRaw, {view});
            program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputPrimitiveId, 0)});
            program.Add(Opcode::DclTemps, {}, {.words = {2}});
            // Channel 0 of temporary 0 is the lowest bit of the id, 1 for odd objects. Nothing
            // writes it later, so the break sees the same value in each round.
            program.Add(Opcode::And,
                        {Masked(OperandType::Temp, 0, 1),
                         MakeOperand(OperandType::InputPrimitiveId, kOneComponent), Immediate(1)});
            program.Add(Opcode::Mov, {Masked(OperandType::Temp, 1, 15), Immediate(0)}).Add(Opcode::Loop);
            // Appends one round wherever it is called: in the loop, or behind the label for the
            // subroutine.
            const auto emit = [&] {
                // Counts in all four channels from 0, so the first vertex carries 1 and vertex i
                // carries i + 1, which the check of the outputs relies on.
                program.Add(Opcode::Add, {Masked(OperandType::Temp, 1, 15), Swizzled(OperandType::Temp, 1),
                                          Immediate(std::array{1.0f, 1.0f, 1.0f, 1.0f})});
                program.Add(Opcode::Mov,
                            {Masked(OperandType::Output, 0, 15), Swizzled(OperandType::Temp, 1)});
                program.Add(Opcode::Emit);
                // Stands behind the emit on purpose. If the thread ended right at the last vertex,
                // this addition would be lost, and four vertices would count as three.
                if (hasView)
                    program.Add(Opcode::AtomicIAdd, {view, Immediate(0), Immediate(1)});
            };
            if (place == InLoopOfLoop)
                program.Add(Opcode::Loop);
            if (place == InSubroutine)
                program.Add(Opcode::Call, {label});
            else
                emit();
            if (place == InLoopOfLoop)
                program.Add(Opcode::EndLoop);
            program.Add(Opcode::BreakC, {isOdd}, {.controls = kIfNotZero}); // behind its first vertex
            program.Add(Opcode::EndLoop).Add(Opcode::Ret);
            // The body of the subroutine follows the Ret of the main program, and begins with its
            // label.
            if (place == InSubroutine) {
                program.Add(Opcode::Label, {label});
                emit();
                program.Add(Opcode::Loop); // no channel leaves it
                program.Add(Opcode::BreakC, {Selected(OperandType::Temp, 1, 0)}, {.controls = kIfNotZero});
                program.Add(Opcode::EndLoop).Add(Opcode::Ret);
            }
            Direct3DClient client(family);
            RunProgram({client, program}, [&](GeometryThread& thread) {
                // A new counter for the run, since the total below is compared as a whole.
                thread.surfaces[kFirstView] = Surface::Zeros(4);
                const std::vector<Emitted> objects = thread.Run();
                uint32_t counted = 0;
                for (uint32_t object = 0; object < thread.objects; ++object) {
                    // The parity decides only where the break can be reached, so not with the
                    // inner loop.
                    const bool leaves = place != InLoopOfLoop && thread.PrimitiveId(object) % 2 != 0;
                    // Stops here on a wrong size, since the loop below indexes the vertices.
                    ASSERT_EQ(objects[object].size(), leaves ? 1u : kMost);
                    counted += leaves ? 1u : kMost;
                    for (uint32_t i = 0; i < objects[object].size(); ++i)
                        EXPECT_EQ(objects[object][i].outputs[0][3], i + 1);
                }
                // The objects of the thread share one counter. One odd and one even object would
                // make 1 + 4 = 5.
                if (hasView) {
                    EXPECT_EQ(thread.surfaces[kFirstView].Dword(0), counted);
                }
            });
        }
}

// FamA and FamB have a second program, without the position. Long ones are packed before it is translated.
TEST(Direct3DGeometry, LoopsOfLongProgramsEndInBothKernels)
{
    constexpr uint32_t kMost = 4, kLong = 8300; // instructions
    // Here temporary 1 has the flag, and temporary 0 is for the long sum.
    const TokenList isOdd = Selected(OperandType::Temp, 1, 0);
    BytecodeProgram program = BeginGeometry(kTriangleStrip, kMost);
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputPrimitiveId, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::And, {Masked(OperandType::Temp, 1, 1),
                              MakeOperand(OperandType::InputPrimitiveId, kOneComponent), Immediate(1)});
    program.Add(Opcode::Mov, {Masked(OperandType::Temp, 0, 15), Immediate(0)});
    // Each instruction needs the result of the one before and the last one feeds the position, so
    // none can be dropped while the position is wanted. The flag depends on the id alone, so the
    // loop has the same exit in a program without the position.
    for (uint32_t i = 0; i < kLong; ++i)
        program.Add(Opcode::Mad, {Masked(OperandType::Temp, 0, 15), Swizzled(OperandType::Temp, 0),
                                  Immediate(std::array{0.5f, 0.5f, 0.5f, 0.5f}),
                                  MakeOperand(OperandType::Input, Swizzle(), {i % 3, 0u})});
    program.Add(Opcode::Loop);
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15), Swizzled(OperandType::Temp, 0)});
    program.Add(Opcode::Emit);
    program.Add(Opcode::BreakC, {isOdd}, {.controls = kIfNotZero}); // behind its first vertex
    program.Add(Opcode::EndLoop).Add(Opcode::Ret);
    Direct3DClient client(FamB);
    RunProgram({client, program}, [&](GeometryThread& thread) {
        // The same thread runs both kernels, and the counts have to agree: one vertex for odd ids,
        // four for even ones.
        for (const bool runsFirst : {false, true}) {
            thread.runsFirstProgram = runsFirst;
            const std::vector<Emitted> objects = thread.Run();
            for (uint32_t object = 0; object < thread.objects; ++object)
                EXPECT_EQ(objects[object].size(), thread.PrimitiveId(object) % 2 != 0 ? 1u : kMost)
                    << runsFirst;
        }
    });
}

// Those that emit nothing run to their end, however many vertices an object has emitted.
TEST(Direct3DGeometry, LoopsBehindTheLastVertexWriteViews)
{
    constexpr uint32_t kMost = 3;
    const TokenList view = MakeOperand(OperandType::UnorderedAccessView, 0, {0});
    const TokenList isOdd = Selected(OperandType::Temp, 0, 0), rounds = Selected(OperandType::Temp, 1, 0);
    BytecodeProgram program = BeginGeometry(kTriangleStrip, kMost);
    program.Add(Opcode::DclUavRaw, {view});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputPrimitiveId, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {2}});
    program.Add(Opcode::And, {Masked(OperandType::Temp, 0, 1),
                              MakeOperand(OperandType::InputPrimitiveId, kOneComponent), Immediate(1)});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 15), Immediate(0)});
    // Odd objects emit one vertex more, 1 + 3 = 4, which is past the limit of 3. Even ones stop
    // exactly at it. Both have to end up with three vertices and still run the loop below.
    program.Add(Opcode::If, {isOdd}, {.controls = kIfNotZero}).Add(Opcode::Emit).Add(Opcode::EndIf);
    for (uint32_t i = 0; i < kMost; ++i)
        program.Add(Opcode::Emit);
    program.Add(Opcode::Mov, {Masked(OperandType::Temp, 1, 15), Immediate(0)}).Add(Opcode::Loop);
    program.Add(Opcode::AtomicIAdd, {view, Immediate(0), Immediate(1)});
    // The rounds are counted before the comparison. An even object leaves after one round, as 0 <
    // 1. An odd one goes on at 1 < 1 and leaves at 1 < 2, after two.
    program.Add(Opcode::IAdd, {Masked(OperandType::Temp, 1, 1), rounds, Immediate(1)});
    program.Add(Opcode::ULt, {Masked(OperandType::Temp, 1, 2), isOdd, rounds});
    program.Add(Opcode::BreakC, {Selected(OperandType::Temp, 1, 1)}, {.controls = kIfNotZero});
    program.Add(Opcode::EndLoop).Add(Opcode::Ret);
    for (const RenderCoreFamily family : {FamB, FamC, FamD}) {
        SCOPED_TRACE(int(family));
        Direct3DClient client(family);
        RunProgram({client, program}, [&](GeometryThread& thread) {
            thread.surfaces[kFirstView] = Surface::Zeros(4);
            uint32_t expected = 0;
            // This runs the kernel, so it has to come before the counter is read.
            for (const Emitted& vertices : thread.Run())
                EXPECT_EQ(vertices.size(), kMost);
            // One round for even ids and two for odd ones. A thread that ended at its last vertex
            // would leave the counter short of this sum.
            for (uint32_t object = 0; object < thread.objects; ++object)
                expected += 1 + thread.PrimitiveId(object) % 2;
            EXPECT_EQ(thread.surfaces[kFirstView].Dword(0), expected);
        });
    }
}

} // namespace
} // namespace OXA::TestTools
