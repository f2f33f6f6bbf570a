// Registers whose values live from one position of the code to another.
#include "ir/program/translation_context.h"
#include "passes/regalloc/copy_coalescing.h"
#include "passes/regalloc/interval_groups.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

TEST(IntervalGroups, ShareRegistersOneAfterTheOther)
{
    CIntervalGroups groups(8);
    ASSERT_TRUE(Ok(groups.Initialize()));
    ASSERT_TRUE(Ok(groups.AddRange(0, 2, RegisterSpace::Ordinary)));
    ASSERT_TRUE(Ok(groups.AddRange(4, 4, RegisterSpace::Ordinary)));
    groups.IntervalOf(0) = {3, 7};
    groups.IntervalOf(1) = {3, 5};
    groups.IntervalOf(5) = {8, 9};
    groups.IntervalOf(6) = {6, 6};
    EXPECT_FALSE(groups.Interferes(0, 5));
    EXPECT_TRUE(groups.Interferes(0, 6));
    EXPECT_TRUE(groups.Interferes(5, 5));

    // The shared registers are in use as long as any of their values.
    groups.JoinGroups(groups.GroupOf(0), groups.GroupOf(4), 1);
    EXPECT_EQ(groups.GroupOf(1), groups.GroupOf(6));
    groups.IntervalOf(7) = {4, 4};
    EXPECT_TRUE(groups.Interferes(0, 7)) << "3 to 9";
    EXPECT_TRUE(groups.Interferes(1, 7)) << "3 to 6";
    groups.IntervalOf(7) = {7, 7};
    EXPECT_TRUE(groups.Interferes(5, 7));
    EXPECT_FALSE(groups.Interferes(6, 7));
}

// An instruction reads at an even position and writes at the next one, so that a value may end where another
// one takes its register.
TEST(IntervalGroups, TakeOverOldValuesWhereTheyEnd)
{
    const TestTools::IRProgramText program(R"(
        b0
          ChannelIndex r1
          ChannelIndex r2
          Vec4Move r3.x = r2, old r1.yzw
          Vec4Move r4.y = r2, old r3.xzw
          KeepAlive = r3
          KeepAlive = r4)");
    CIntervalGroups groups(5);
    ASSERT_TRUE(Ok(program.status) && Ok(groups.Initialize()));
    const CIntervalGroups::Interval intervals[] = {{1, 4}, {3, 6}, {5, 8}, {7, 10}};
    for (uint32_t reg = 1; reg < 5; ++reg) {
        ASSERT_TRUE(Ok(groups.AddRange(reg, 1, RegisterSpace::Ordinary)));
        groups.IntervalOf(reg) = intervals[reg - 1];
    }
    CTranslationContext context({}, 1);
    SCompileOptions options;
    bool changed = false;
    ASSERT_TRUE(Ok(CCopyCoalescer(context, groups, nullptr, options).Run(*program, changed)));
    EXPECT_TRUE(changed);
    EXPECT_TRUE(groups.classes.Same(1, 3));
    EXPECT_FALSE(groups.classes.Same(3, 4)) << "r3 is read later";
}

} // namespace
} // namespace OXA
