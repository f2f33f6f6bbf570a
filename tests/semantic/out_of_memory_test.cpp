// Wherever memory ends during a compile, its client gets a status, and everything back.
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/allocation_failure.h"
#include "shared/platform.h"
#include "shared/random_programs.h"
#include "shared/vertex_compile.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::VertexCompile;

// Allocation counts are tried one by one from 0, until a compile ends without having been refused
// memory, so each point at which it can run out gets its turn.
TEST(OutOfMemory, EndsCompilesCleanly)
{
    // The And keeps r4.x within 0 to 3, which bounds both the loop and the index into x0: from 3,
    // the passes write x0[2], x0[1] and x0[0] at most, and then the loop breaks.
    const TestTools::ShaderProgram program(
        R"(
        And r4 = r4, 3
        Loop
            BreakConditional.Zero r4.x
            AddInt r4.x = r4.x, -1
            MultiplyAddFloat r0 = r0, c0, r1.wzyx
            If.NonZero p0.y
                Move x0[r4.x] = r0
                Call #1
            Else
                Dot4 r1.xy = r0, r1
            EndIf
        EndLoop
        (p0) Move r0 = x0[1]
        Label #1
        Sine r2 = r1
        Return)",
        [](const TestTools::ILInterpreter::Register& reg, uint32_t vertex) {
            return RandomValues(TestTools::kOperations[0], reg, {7, vertex});
        });
    ASSERT_EQ(program.mistakes, "");
    for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Full}) {
        // Taken before any compile exists, to compare with once all of them are destroyed.
        const uint32_t pages = ThreadPagesInUse();
        bool isRefused = true;
        for (uint64_t allowed = 0; isRefused && !HasFailure(); ++allowed) {
            SCOPED_TRACE(allowed);
            // A new compile for each count, set up before the limit applies, so that only
            // Compile() meets it.
            VertexCompile vertex(RenderCoreFamily::FamB, COMPILER_CLIENT_TYPE::Direct3D10);
            program.Write(vertex);
            ErrorCode status;
            {
                // The limit has to end with this block, as ExpectKernel() below isn't meant to run
                // short of memory.
                const TestTools::FailAllocation failure(allowed);
                status = vertex.Compile(level);
                isRefused = failure.Happened();
            }
            // Some allocations only save time or space.
            if (Ok(status))
                program.ExpectKernel(vertex, 2);
            else
                EXPECT_TRUE(isRefused);
        }
        EXPECT_EQ(ThreadPagesInUse(), pages);
    }
}

// Longer ones, whose lists grow on the way. FIRST=300 begins with that program, PROGRAMS=5000 tries more.
TEST(OutOfMemory, EndsCompilesOfRandomProgramsCleanly)
{
    for (const uint32_t seed : TestTools::Seeds(16)) {
        const TestTools::ShaderProgram program(
            ToText(TestTools::ProgramGenerator(seed).Program()),
            [seed](const TestTools::ILInterpreter::Register& reg, uint32_t vertex) {
                return RandomValues(TestTools::kOperations[0], reg, {seed, vertex});
            });
        bool isRefused = true;
        // Steps grow with the count to keep long compiles affordable: by 1 below 32, then 32 to
        // 34, and 64 to 67. Starts differ by seed, so that programs fail at different places.
        for (uint64_t allowed = seed % 64; isRefused && !HasFailure(); allowed += allowed / 32 + 1) {
            SCOPED_TRACE(testing::Message() << "program " << seed << ", allocation " << allowed);
            VertexCompile vertex(TestTools::kFamilies[seed % std::size(TestTools::kFamilies)],
                                 COMPILER_CLIENT_TYPE::Direct3D10);
            program.Write(vertex);
            // Holds for seeds 4 to 7, 12 to 15 and so on.
            if (seed / 4 % 2 == 1) // so that values go through memory
                vertex.compiler->hardware.generalRegisters = 40;
            const TestTools::FailAllocation failure(allowed);
            const ErrorCode status = vertex.Compile(OPTIMIZER_LEVEL::Full);
            isRefused = failure.Happened();
            // An error is accepted only if an allocation was refused.
            EXPECT_TRUE(Ok(status) || isRefused);
        }
    }
}

} // namespace
} // namespace OXA
