/*
 * Compares a search for deciding branches that has a limit with one that has none, on 500 random
 * flow graphs. Blocks whose full list reaches the limit must be marked as cut in the limited
 * search, and the others must give the same branches in the same order.
 */
#include "passes/analysis/deciding_branches.h"
#include "passes/random_flow.h"
#include "shared/ir_program_text.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::IRProgramText;

std::vector<const CBasicBlock*> BranchesOf(const CDecidingBranches& deciding, const CBasicBlock& block)
{
    std::vector<const CBasicBlock*> branches;
    deciding.ForEach(block, [&branches](const CBasicBlock& branch) { branches.push_back(&branch); });
    return branches;
}

// The way up the tree leads past blocks that are cut, to those that still need to know.
TEST(DecidingBranches, LoseNothingWhereTheyAreNotCut)
{
    uint32_t cut = 0, whole = 0;
    for (const uint32_t seed : TestTools::Seeds(500)) {
        const IRProgramText program(TestTools::RandomFlowProgram(seed, {.blocks = 5 + seed % 40}));
        CFlowGraph& graph = program.Graph();
        ASSERT_TRUE(Ok(program.status) && Ok(graph.ComputeTrees()));
        const uint32_t cutAt = 1 + seed % 5;
        CDecidingBranches all, some;
        ASSERT_TRUE(Ok(all.Find(graph)) && Ok(some.Find(graph, cutAt)));
        for (const CBasicBlock& block : graph.Blocks()) {
            const std::vector<const CBasicBlock*> expected = BranchesOf(all, block);
            // The limit itself already cuts: with cutAt 3, a block with three branches is cut and
            // one with two keeps its list.
            const bool isCut = expected.size() >= cutAt;
            EXPECT_EQ(some.IsCut(block), isCut) << "seed " << seed << ", block " << block.number;
            EXPECT_TRUE(isCut || BranchesOf(some, block) == expected) << "seed " << seed;
            ++(isCut ? cut : whole);
        }
    }
    // Both kinds must turn up often, or the checks above could pass without comparing much.
    EXPECT_GT(cut, 1000u);
    EXPECT_GT(whole, 1000u);
}

} // namespace
} // namespace OXA
