// Vertex shaders made at random: their kernels do what the programs say. A failure shows the smallest program
// that still fails, which then makes a good row of programs_test.cpp.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "semantic/random_program.h"
#include "semantic/vertex_program.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::ProgramGenerator;
using TestTools::Statement;
using TestTools::VertexProgram;

VertexProgram Complete(const std::vector<Statement>& statements, uint32_t seed)
{
    return VertexProgram(ToText(statements), [seed](const ILInterpreter::Register& reg, uint32_t vertex) {
        return TestTools::RandomValues(TestTools::kOperations[0], reg, {seed, vertex});
    });
}

// Only arithmetic that is exact is the same in every order.
VertexProgram WithoutRounding(std::vector<Statement>& statements, uint32_t seed)
{
    VertexProgram program = Complete(statements, seed);
    while (program.inexactLine && RemoveLine(statements, *program.inexactLine))
        program = Complete(statements, seed);
    EXPECT_TRUE(program.IsSound()) << program.mistakes << ToText(statements);
    return program;
}

std::string FaultOfSmallest(std::vector<Statement> statements, uint32_t seed,
                            const TestTools::CompileTarget& target)
{
    // Without its functions a program does not compile, which is another fault.
    const auto isWrong = [](const std::string& fault) {
        return fault.find("instead of") != std::string::npos;
    };
    std::string fault = Complete(statements, seed).Fault(target);
    Shrink(statements, [&] {
        const VertexProgram smaller = Complete(statements, seed);
        const std::string found = smaller.IsSound() ? smaller.Fault(target) : "";
        const bool isSame = !found.empty() && isWrong(found) == isWrong(fault);
        fault = isSame ? found : fault;
        return isSame;
    });
    return fault;
}

uint32_t NumberFrom(const char* variable, uint32_t otherwise)
{
    const char* text = std::getenv(variable);
    return text ? static_cast<uint32_t>(std::atoi(text)) : otherwise;
}

void ExpectSoundKernels(uint32_t programs, bool hasFewRegisters)
{
    const uint32_t first = NumberFrom("FIRST", 0), last = first + NumberFrom("PROGRAMS", programs);
    for (uint32_t seed = first, failures = 0; seed < last && failures < 3; ++seed) {
        std::vector<Statement> statements = ProgramGenerator(seed).Program();
        const VertexProgram program = WithoutRounding(statements, seed);
        for (TestTools::CompileTarget target : TestTools::kCompileTargets) {
            target.hasFewRegisters = hasFewRegisters;
            target.arraySize = seed % 2 ? TestTools::kTooLargeForRegisters : TestTools::kArraySize;
            if (!program.Fault(target).empty()) {
                ADD_FAILURE() << "program " << seed << "\n" << FaultOfSmallest(statements, seed, target);
                ++failures;
                break;
            }
        }
    }
}

TEST(RandomPrograms, ComputeWhatTheySay) { ExpectSoundKernels(200, false); }

// Most of their values go through memory.
TEST(RandomPrograms, ComputeWhatTheySayInFewRegisters) { ExpectSoundKernels(80, true); }

} // namespace
} // namespace OXA
