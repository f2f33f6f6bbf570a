// Every operation, with any operands that it may have, computes the same in a kernel as in the program.
#include "semantic/random_program.h"
#include "semantic/vertex_program.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::Operation;
using TestTools::VertexProgram;

bool UsesBitFields(ILOpcode opcode)
{
    return opcode == ILOpcode::BitFieldExtractInt || opcode == ILOpcode::BitFieldExtractUInt ||
           opcode == ILOpcode::BitFieldInsert;
}

TEST(Operations, ComputeWhatTheProgramSays)
{
    constexpr uint32_t kRounds = 3;
    uint32_t seed = 0;
    for (const Operation& operation : TestTools::kOperations) {
        for (uint32_t round = 0; round < kRounds; ++round) {
            TestTools::ProgramGenerator generator(++seed);
            const VertexProgram program(generator.Instruction(operation),
                                        [&](const ILInterpreter::Register& reg, uint32_t vertex) {
                                            return RandomValues(operation, reg, {seed, vertex});
                                        });
            EXPECT_EQ(program.mistakes, "");
            for (const TestTools::CompileTarget& target : TestTools::kCompileTargets) {
                // OpenGL has fields of 32 bits and more.
                if (target.client == COMPILER_CLIENT_TYPE::OpenGL && UsesBitFields(operation.opcode))
                    continue;
                const std::string fault = program.Fault(target, operation.steps);
                EXPECT_TRUE(fault.empty()) << fault;
            }
        }
    }
}

} // namespace
} // namespace OXA
