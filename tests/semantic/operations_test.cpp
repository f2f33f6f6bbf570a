// Every operation, with any operands that it may have, computes the same in a kernel as in the program.
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::Operation;
using TestTools::ShaderProgram;

bool UsesBitFields(ILOpcode opcode)
{
    return opcode == ILOpcode::BitFieldExtractInt || opcode == ILOpcode::BitFieldExtractUInt ||
           opcode == ILOpcode::BitFieldInsert;
}

constexpr uint32_t kHalfStep = 1 << 13; // between neighbours of 16 bits

void ExpectSoundOperations(SHADER_TYPE stage,
                           const std::vector<Operation>& operations = TestTools::kOperations,
                           bool hasHalves = false)
{
    const TestTools::Seeds rounds(3);
    uint32_t number = 0, variants = 0;
    for (const Operation& operation : operations) {
        ++number;
        const bool givesHalves = hasHalves && operation.gives == TestTools::Numbers::Floats;
        const uint32_t steps = operation.steps * (givesHalves ? kHalfStep : 1);
        for (const uint32_t round : rounds) {
            const uint32_t seed = number + 1000 * round;
            TestTools::ProgramGenerator generator(seed, hasHalves);
            const ShaderProgram program(
                generator.Instruction(operation),
                [&](const ILInterpreter::Register& reg, uint32_t vertex) {
                    return RandomValues(operation, reg, {seed, vertex});
                },
                stage);
            EXPECT_EQ(program.mistakes, "");
            if (operation.opcode == ILOpcode::DivideInt && !program.IsSound())
                continue; // by 0, for which each generation has its own answer
            for (TestTools::CompileTarget target : TestTools::TargetsOf(stage)) {
                target.variant = round % 2 * (seed + variants++); // of another chip
                // OpenGL has fields of 32 bits and more.
                if (target.client == COMPILER_CLIENT_TYPE::OpenGL && UsesBitFields(operation.opcode))
                    continue;
                const std::string fault = program.Fault(target, steps);
                EXPECT_TRUE(fault.empty()) << fault;
            }
        }
    }
}

TEST(Operations, ComputeWhatTheProgramSays) { ExpectSoundOperations(SHADER_TYPE::Vertex); }

// Random programs have halves, too, but only where results are exact.
TEST(Operations, ComputeInHalvesWhatIsRounded)
{
    std::vector<Operation> rounded;
    std::ranges::copy_if(TestTools::kOperations, std::back_inserter(rounded),
                         [](const Operation& operation) { return operation.steps != 0; });
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        ExpectSoundOperations(stage, rounded, true);
}

TEST(Operations, ComputeWhatTheProgramSaysForPixels) { ExpectSoundOperations(SHADER_TYPE::Pixel); }

// Their results are rounded, so that random programs can't have them.
TEST(Operations, DivideWideNumbers)
{
    for (SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        ExpectSoundOperations(stage,
                              {{ILOpcode::DivideDouble, TestTools::Numbers::Doubles, 1},
                               {ILOpcode::ReciprocalDouble, TestTools::Numbers::Doubles, 1},
                               {ILOpcode::ReciprocalSquareRootDouble, TestTools::Numbers::Doubles, 1, 0.5f},
                               {ILOpcode::CompareDouble, TestTools::Numbers::Integers}});
}

} // namespace
} // namespace OXA
