/*
 * Checks how labels for jumps are numbered and kept. Loops, branches, functions and named labels
 * draw from one counter in CLabelStacks, which starts at 0 and ends at a limit. Loops and branches
 * are kept on separate stacks, and releasing from an empty one fails. Functions and named labels
 * are found again by their number.
 */
#include "translate/label_stacks.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

TEST(LabelStacks, LoopsAndBranchesNest)
{
    CLabelStacks labels;
    ASSERT_TRUE(Ok(labels.AllocateLoopLabels()));
    ASSERT_TRUE(Ok(labels.PushBranchLabel()));
    ASSERT_TRUE(Ok(labels.AllocateLoopLabels()));
    // A loop takes three labels and a branch one: the outer loop has 0 to 2, the branch 3 and the
    // inner loop 4 to 6.
    EXPECT_EQ(labels.GetLoopHeadLabel(), 4u);
    EXPECT_EQ(labels.GetContinueLabel(), 5u);
    EXPECT_EQ(labels.GetBreakLabel(), 6u);
    EXPECT_EQ(labels.GetBranchLabel(), 3u);

    ASSERT_TRUE(Ok(labels.ReleaseLoopLabels()));
    EXPECT_EQ(labels.GetBreakLabel(), 2u);
    ASSERT_TRUE(Ok(labels.ReleaseLoopLabels()));
    EXPECT_FALSE(Ok(labels.ReleaseLoopLabels()));
    ASSERT_TRUE(Ok(labels.PopBranchLabel()));
    EXPECT_FALSE(Ok(labels.PopBranchLabel()));
    EXPECT_TRUE(labels.IsBranchLabelStackEmpty());
}

TEST(LabelStacks, FunctionsKeepTheirLabel)
{
    CLabelStacks labels;
    uint32_t called = 0, defined = 0, other = 0;
    // The number does not fit into 16 bits, so cutting it short would show here.
    ASSERT_TRUE(Ok(labels.GetFunctionLabel(70000, called)));
    ASSERT_TRUE(Ok(labels.GetFunctionLabel(3, other)));
    ASSERT_TRUE(Ok(labels.GetFunctionLabel(70000, defined)));
    EXPECT_EQ(called, defined);
    EXPECT_NE(called, other);
}

// The labels of a kernel's next program begin at the limit: sharing one would send a jump astray.
TEST(LabelStacks, EveryKindOfLabelStopsAtTheLimit)
{
    CLabelStacks labels;
    uint32_t label = 0;
    uint32_t count = 0;
    while (Ok(labels.AllocateLabel(label)))
        ++count;
    // The call that fails leaves label as it was, at the last number given out.
    EXPECT_EQ(label, count - 1);
    EXPECT_LT(label, kMostLabels);
    EXPECT_GE(count, kMostLabels - 1);

    CNamedLabels named;
    EXPECT_FALSE(Ok(labels.PushBranchLabel()));
    EXPECT_FALSE(Ok(labels.AllocateLoopLabels()));
    EXPECT_FALSE(Ok(labels.GetFunctionLabel(1, label)));
    EXPECT_FALSE(Ok(named.GetLabel(labels, 1, true, label)));
    // A push that fails must leave no entry behind.
    EXPECT_TRUE(labels.IsBranchLabelStackEmpty());
}

TEST(NamedLabels, OnePlaceDefinesALabel)
{
    CLabelStacks labels;
    CNamedLabels named;
    uint32_t jump = 0, place = 0, again = 0;
    // A jump may ask before the place is known; only the calls with true define it.
    ASSERT_TRUE(Ok(named.GetLabel(labels, 9, false, jump)));
    EXPECT_FALSE(named.IsDefined(9));
    ASSERT_TRUE(Ok(named.GetLabel(labels, 9, true, place)));
    EXPECT_EQ(jump, place);
    EXPECT_TRUE(named.IsDefined(9));
    EXPECT_FALSE(Ok(named.GetLabel(labels, 9, true, again)));
    ASSERT_TRUE(Ok(named.GetLabel(labels, 9, false, again)));
    EXPECT_EQ(again, place);
}

} // namespace
} // namespace OXA
