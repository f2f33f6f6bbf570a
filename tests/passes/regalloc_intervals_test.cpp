// Registers whose values live from one position of the code to another.
#include "passes/regalloc/interval_groups.h"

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

} // namespace
} // namespace OXA
