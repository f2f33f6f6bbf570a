/*
 * Checks that a list of operands can be read as one run of registers, whatever the span of each
 * operand.
 */
#include "ir/values/operand_runs.h"

#include "shared/ir_home.h"
#include "shared/plain_instruction.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

TEST(OperandRuns, CountRegistersAcrossOperands)
{
    TestTools::IRHome home;
    auto ir = MakePooled<TestTools::PlainInstruction>(home.pool, home, IROpcode::Vec4Add);
    ASSERT_EQ(ir->InitOperands({.sources = 3}), ErrorCode::Success);
    // Each pair is a first register and a span: 2 + 0 + 3 makes 5.
    constexpr SIROperand kOperands[] = {{10, 2}, {20, 0}, {30, 3}};
    for (uint32_t i = 0; i < 3; ++i)
        static_cast<SIROperand&>(ir->Source(i)) = kOperands[i];
    const std::span<const SIRSource> sources = ir->AllSources();
    EXPECT_EQ(CountRegisters(sources), 5u);
    // Position 2 skips the empty operand and lands on r30; position 5 is past the end and gives 0.
    constexpr uint32_t kExpected[] = {10, 11, 30, 31, 32, 0};
    for (uint32_t i = 0; i < std::size(kExpected); ++i)
        EXPECT_EQ(RegisterAt(sources, i), kExpected[i]);
}

} // namespace
} // namespace OXA
