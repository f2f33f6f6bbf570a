// Orders and dominator trees against the definition: a block dominates another when no path reaches
// that one without it.
#include "shared/ir_program_text.h"
#include "shared/random_programs.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>

namespace OXA {
namespace {

using TestTools::IRProgramText;

using Edges = BlockEdges CBasicBlock::*;

// Compares the trees with a slow but simple answer: take one block out, walk the graph again, and
// see which blocks can no longer be reached. MakeRandom has to run first, then FindHanging for a
// direction, and only then Reach with a closed block, because Reach starts from the hanging blocks
// as well.
class Dominators : public testing::Test
{
protected:
    // A graph with the shape of a program: mostly forward edges, some loops, a few dead ends.
    void MakeRandom(uint32_t seed, uint32_t blockCount)
    {
        // The same seed gives the same graph, so the traced seed is enough to repeat a failure.
        std::mt19937 random(seed);
        program = IRProgramText("b0");
        std::vector<CBasicBlock*> blocks{&program.Block(0)};
        while (blocks.size() < blockCount)
            blocks.push_back(Graph().CreateBlockBefore(nullptr, {}));
        Graph().exit = blocks.back();
        // The last block is the exit and gets no edges of its own. Leaving it out also keeps the
        // range of forward targets below from becoming empty.
        for (uint32_t i = 0; i + 1 < blockCount; ++i) {
            const uint32_t edges = random() % 4; // with none, the thread ends here or loops for good
            for (uint32_t e = 0; e < edges; ++e) {
                const bool isLoop = random() % 4 == 0;
                // A loop edge goes to any block up to and including this one. A forward edge skips
                // at most four blocks: with 10 blocks and i = 7, min(5, 2) leaves b8 or b9. The
                // same edge may be drawn twice.
                const uint32_t to =
                    isLoop ? random() % (i + 1) : i + 1 + random() % std::min(5u, blockCount - i - 1);
                ASSERT_TRUE(Ok(CFlowGraph::Connect(*blocks[i], *blocks[to])));
            }
        }
        // The trees describe the finished graph, so they are computed after the last edge.
        ASSERT_TRUE(Ok(Graph().ComputeTrees()));
    }

    CFlowGraph& Graph() const { return program.Graph(); }

    // What a walk from the root and from everything that hangs on it finds without one block.
    std::vector<bool> Reach(CBasicBlock* root, Edges ahead, const CBasicBlock* closed) const
    {
        std::vector<bool> reached(Graph().BlockNumberLimit());
        std::vector<CBasicBlock*> open;
        // Marks a block when it is put on the list and not when it is taken off, so none is listed
        // twice and loops come to an end. The closed block is neither marked nor listed.
        const auto enter = [&](CBasicBlock* block) {
            if (block != closed && !reached[block->number])
                open.push_back(block);
            reached[block->number] = reached[block->number] || block != closed;
        };
        enter(root);
        // With the root closed nothing is reached at all, because the hanging blocks count as
        // hanging on the root. It therefore dominates every block.
        if (closed != root)
            std::ranges::for_each(hanging, enter);
        while (!open.empty()) {
            const CBasicBlock* block = open.back();
            open.pop_back();
            std::ranges::for_each(block->*ahead, enter);
        }
        return reached;
    }

    // Other ends of the graph, and then loops that no path from the root leads to.
    void FindHanging(CBasicBlock* root, Edges ahead, Edges back)
    {
        hanging.clear();
        for (CBasicBlock& block : Graph().Blocks())
            if (&block != root && (block.*back).Empty())
                hanging.push_back(&block);
        // This walk already uses the blocks collected above. What it still misses lies in or
        // behind loops without an entrance. All of those blocks are added, not one for each loop,
        // so none of them comes to dominate another.
        const std::vector<bool> reached = Reach(root, ahead, nullptr);
        for (CBasicBlock& block : Graph().Blocks())
            if (!reached[block.number])
                hanging.push_back(&block);
    }

    IRProgramText program{"b0"};
    std::vector<CBasicBlock*> hanging;
};

TEST_F(Dominators, AgreeWithTheirDefinition)
{
    for (const uint32_t seed : TestTools::Seeds(200)) {
        SCOPED_TRACE(seed);
        // Gives graphs of 2 to 25 blocks; seed 30, for example, makes 8.
        MakeRandom(seed, 2 + seed % 24);
        // One check serves both directions: post-dominance is dominance from the exit along the
        // predecessors.
        struct Way
        {
            CBasicBlock* root;
            Edges ahead, back;
            bool (*dominates)(const CBasicBlock&, const CBasicBlock&);
            SDominance CBasicBlock::*tree;
        };
        for (const Way& way : {Way{Graph().entry, &CBasicBlock::successors, &CBasicBlock::predecessors,
                                   CFlowGraph::Dominates, &CBasicBlock::dominators},
                               Way{Graph().exit, &CBasicBlock::predecessors, &CBasicBlock::successors,
                                   CFlowGraph::PostDominates, &CBasicBlock::postDominators}}) {
            FindHanging(way.root, way.ahead, way.back);
            for (CBasicBlock& a : Graph().Blocks()) {
                const std::vector<bool> reached = Reach(way.root, way.ahead, &a);
                // For a == b the closed block is never reached, so each block is expected to
                // dominate itself.
                for (CBasicBlock& b : Graph().Blocks())
                    EXPECT_EQ(way.dominates(a, b), !reached[b.number]) << a.number << " over " << b.number;
            }
        }
    }
}

TEST_F(Dominators, StandBeforeWhatTheyDominate)
{
    for (const uint32_t seed : TestTools::Seeds(100)) {
        SCOPED_TRACE(seed);
        MakeRandom(seed, 2 + seed % 24);
        const auto order = Graph().ForwardOrder();
        ASSERT_EQ(order.size(), Graph().BlockCount());
        EXPECT_EQ(order[0], Graph().entry);
        for (CBasicBlock& block : Graph().Blocks()) {
            EXPECT_EQ(order[block.order], &block);
            // Equality is needed for the entry: its order is 0, so its immediate dominator can
            // only be the entry itself.
            EXPECT_LE(block.dominators.immediate->order, block.order);
        }
        uint32_t visited = 0;
        // The links must lead through every block, including those that no path from the entry
        // reaches.
        for (const CBasicBlock* at = Graph().entry; at; at = at->NextInDominatorTree())
            ++visited;
        EXPECT_EQ(visited, Graph().BlockCount());
    }
}

// Deep nests and long chains of joins are where quadratic algorithms and recursion show.
TEST_F(Dominators, StayFastOnLongPrograms)
{
    // The first half jumps into the second like nested brackets: b0 to b59999, b1 to b59998, and
    // at last b29999 to b30000, which repeats the edge of the chain.
    constexpr uint32_t kBlocks = 60'000;
    program = IRProgramText("b0");
    std::vector<CBasicBlock*> blocks{&program.Block(0)};
    while (blocks.size() < kBlocks)
        blocks.push_back(Graph().CreateBlockBefore(nullptr, {}));
    Graph().exit = blocks.back();
    for (uint32_t i = 0; i + 1 < kBlocks; ++i) {
        ASSERT_TRUE(Ok(CFlowGraph::Connect(*blocks[i], *blocks[i + 1])));
        if (i < kBlocks / 2) { // constructs that the second half closes
            ASSERT_TRUE(Ok(CFlowGraph::Connect(*blocks[i], *blocks[kBlocks - 1 - i])));
        }
    }
    ASSERT_TRUE(Ok(Graph().ComputeTrees()));
    // Only b29999 leads to b30000, so it dominates it. b1 does not dominate the last block,
    // because b0 jumps straight there.
    EXPECT_TRUE(CFlowGraph::Dominates(*blocks[kBlocks / 2 - 1], *blocks[kBlocks / 2]));
    EXPECT_FALSE(CFlowGraph::Dominates(*blocks[1], *blocks.back()));
    EXPECT_TRUE(CFlowGraph::PostDominates(*blocks.back(), *blocks[0]));
}

} // namespace
} // namespace OXA
