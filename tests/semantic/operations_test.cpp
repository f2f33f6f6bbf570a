// Every operation, with any operands that it may have, computes the same in a kernel as in the program.
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/environment.h"

#include <gtest/gtest.h>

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

void ExpectSoundOperations(SHADER_TYPE stage,
                           const std::vector<Operation>& operations = TestTools::kOperations)
{
    const TestTools::ProgramRange rounds(3);
    uint32_t number = 0, variants = 0;
    for (const Operation& operation : operations) {
        ++number;
        for (uint32_t round = rounds.first; round < rounds.end; ++round) {
            const uint32_t seed = number + 1000 * round;
            TestTools::ProgramGenerator generator(seed);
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
                const std::string fault = program.Fault(target, operation.steps);
                EXPECT_TRUE(fault.empty()) << fault;
            }
        }
    }
}

TEST(Operations, ComputeWhatTheProgramSays) { ExpectSoundOperations(SHADER_TYPE::Vertex); }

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
