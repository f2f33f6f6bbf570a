// The shapes that functions collapse to, and how many loops are around a block.
#include "shared/allocation_failure.h"
#include "shared/ir_program_text.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace OXA {
namespace {

using TestTools::IRProgramText;

// Writes a region tree as one string, so that a single comparison covers kinds, nesting and order.
// A region with a block ends the recursion and gives its number; the others put their members in
// parentheses, as in sequence(b0 if(b1 b2) b3). A missing tree gives "none".
std::string Shape(const SRegion* region)
{
    // Indexed by the number of the region's kind, so the names must stand in the order of its
    // enumerators. A kind added in between without its name here would shift the later ones.
    static constexpr const char* kNames[] = {"b",      "sequence", "if",    "if-else", "condition", "if-exit",
                                             "switch", "loop",     "while", "until",   "endless"};
    if (!region)
        return "none";
    const std::string name = kNames[static_cast<uint32_t>(region->kind)];
    if (region->block)
        return name + std::to_string(region->block->number);
    std::string members;
    for (const SRegion& member : region->Members())
        members += (members.empty() ? "" : " ") + Shape(&member);
    return name + "(" + members + ")";
}

TEST(RegionTree, FindsTheShapesOfPrograms)
{
    struct Case
    {
        const char* what;
        const char* program;
        const char* shape;
        // One depth for each block, in the order of graph.Blocks(). An empty list leaves the
        // depths unchecked.
        std::vector<uint32_t> loopDepths;
    };
    // In the loop shapes the block where a round begins comes last: while(b2 b1) starts with the
    // test in b1. For loops in loops, b2 is inside loop and until and has depth 2, b1 and b3 are
    // only in until and have 1, and b0 and b4 have 0.
    const Case cases[] = {
        {"one block", "b0", "b0", {0}},
        {"a chain", "b0 -> b1 \n b1 -> b2 \n b2", "sequence(b0 b1 b2)", {0, 0, 0}},
        {"one arm", "b0 -> b1, b2 \n b1 -> b2 \n b2", "sequence(if(b0 b1) b2)", {0, 0, 0}},
        {"two arms",
         "b0 -> b1, b2 \n b1 -> b3 \n b2 -> b3 \n b3",
         "sequence(if-else(b0 b1 b2) b3)",
         {0, 0, 0, 0}},
        {"arms of several blocks",
         "b0 -> b1, b3 \n b1 -> b2 \n b2 -> b4 \n b3 -> b4 \n b4",
         "sequence(if-else(b0 sequence(b1 b2) b3) b4)",
         {0, 0, 0, 0, 0}},
        {"a switch",
         "b0 -> b1, b2, b3 \n b1 -> b4 \n b2 -> b4 \n b3 -> b4 \n b4",
         "sequence(switch(b0 b1 b2 b3) b4)",
         {0, 0, 0, 0, 0}},
        {"a block that repeats itself",
         "b0 -> b1 \n b1 -> b2, b1 \n b2",
         "sequence(b0 loop(b1) b2)",
         {0, 1, 0}},
        {"a test before each round",
         "b0 -> b1 \n b1 -> b2, b3 \n b2 -> b1 \n b3",
         "sequence(b0 while(b2 b1) b3)",
         {0, 1, 1, 0}},
        {"loops in loops",
         "b0 -> b1 \n b1 -> b2 \n b2 -> b3, b2 \n b3 -> b4, b1 \n b4",
         "sequence(b0 until(sequence(loop(b2) b3) b1) b4)",
         {0, 1, 2, 1, 0}},
        {"a loop with two entries", "b0 -> b1, b2 \n b1 -> b2 \n b2 -> b3, b1 \n b3", "none", {0, 0, 0, 0}},
        {"arms that meet in front of their branch",
         "b0 -> b1 \n b1 -> b2, b3 \n b2 -> b1 \n b3 -> b1",
         "none",
         {}},
        {"a jump in front of the end of another loop, which nothing reaches",
         "b0 -> b1 \n b1 -> b7 \n b2 -> b3 \n b3 -> b5 \n b4 -> b6 \n LoopBreak = 0, 0 \n b5 -> b3 \n b6 \n "
         "b7 -> b1, b7, b4",
         "none",
         {}},
        {"code that nothing reaches", "b0 -> b2 \n b1 -> b2 \n b2", "none", {0, 0, 0}},
        {"a jump out of a loop",
         R"(
            ScalarMove r1 = 1
            LoopStart
          L1:
            LoopBreakConditional = L2, L3; r9
            ScalarMove r1 = 2
          L2:
            LoopEnd = L1
          L3:
            ScalarMove r1 = 3)",
         "sequence(b0 endless(sequence(b2 b3) b1) b4)",
         {0, 1, 1, 1, 0}},
    };
    for (const Case& c : cases) {
        const IRProgramText program(c.program);
        CFlowGraph& graph = program.Graph();
        // Build has to succeed for graphs that do not collapse, too. Their result is a missing
        // root, not an error status.
        ASSERT_TRUE(Ok(program.status) && Ok(graph.regions.Build(graph))) << c.what;
        EXPECT_EQ(Shape(graph.regions.Root()), c.shape) << c.what << TestTools::ToText(graph);
        std::vector<uint32_t> depths;
        for (const CBasicBlock& block : graph.Blocks())
            depths.push_back(block.regionLoopDepth);
        EXPECT_TRUE(c.loopDepths.empty() || depths == c.loopDepths)
            << c.what << ": " << testing::PrintToString(depths);
    }
}

TEST(RegionTree, IsTheSameWhereEdgesFollowChannels)
{
    // A std::string, so that edges + code below joins the two. The literal opens with a line
    // break, which puts "linked" on a line of its own in front of LoopStart.
    const std::string code = R"(
        LoopStart
      L1:
        If = L2, L2; r9
        ScalarMove r1 = 1
        LoopBreak = L2, L4
      L2:
        EndIf = L3
        ScalarMove r1 = 2
      L3:
        LoopEndConditional = L1; r8
      L4:
        EndOfThread)";
    for (const char* edges : {"", "linked"}) {
        const IRProgramText program(edges + code);
        ASSERT_TRUE(Ok(program.status) && Ok(program.Graph().regions.Build(program.Graph())));
        // The arm b2 ends in a LoopBreak that names L4, yet the tree has it as the arm of a plain
        // if and not as an exit.
        EXPECT_EQ(Shape(program.Graph().regions.Root()), "sequence(b0 until(b4 b3 if(b1 b2)) b5)") << edges;
    }
}

// Branches and loops within one another, as the front ends write them.
class RandomProgram
{
public:
    // Writes the whole program at once. The same seed gives the same text, so the seed in a
    // failure message is enough to repeat it.
    explicit RandomProgram(uint32_t seed) : random_(seed) { Add(0); }
    std::string text;

private:
    void Line(const std::string& line) { text += line + "\n"; }
    void Add(uint32_t depth)
    {
        for (uint32_t i = random_() % 4; i-- > 0;) {
            // Three new labels in each round, whether used or not, so a nested body cannot repeat
            // a label of the code around it. The first round takes 1, 2 and 3.
            const std::string a = std::to_string(++labels_);
            const std::string b = std::to_string(++labels_);
            const std::string c = std::to_string(++labels_);
            Line("ScalarMove r1 = " + a);
            // Ends the recursion: at depth 6 only moves are written, so at most six branches and
            // loops are nested.
            if (depth > 5)
                continue;
            switch (random_() % 3) {
            case 0:
                // Without an Else both targets are the EndIf.
                Line("If = L" + a + ", L" + a + "; r9");
                Add(depth + 1);
                Line("L" + a + ":\nEndIf = L" + a);
                break;
            case 1:
                Line("If = L" + a + ", L" + b + "; r9");
                Add(depth + 1);
                Line("Else = L" + b + "\nL" + a + ":");
                Add(depth + 1);
                Line("L" + b + ":\nEndIf = L" + b);
                break;
            case 2:
                Line("LoopStart\nL" + a + ":");
                Add(depth + 1);
                // Names the LoopEnd of this loop first and the place behind the loop second. With
                // a = 1, b = 2 and c = 3 the text is LoopStart, L1:, a body, LoopBreakConditional
                // = L2, L3, another body, L2:, LoopEnd = L1, L3:.
                Line("LoopBreakConditional = L" + b + ", L" + c + "; r9");
                Add(depth + 1);
                Line("L" + b + ":\nLoopEnd = L" + a + "\nL" + c + ":");
                break;
            }
        }
        // Gives an empty body an instruction, and gives a label at the end of a body, such as the
        // one behind a loop, something to stand in front of.
        Line("ScalarMove r1 = 1");
    }

    std::mt19937 random_;
    uint32_t labels_ = 0;
};

TEST(RegionTree, CollapsesWhateverIsNestedProperly)
{
    uint32_t blocks = 0;
    const TestTools::Seeds seeds(40);
    for (const uint32_t seed : seeds) {
        const RandomProgram source(seed);
        const IRProgramText program(source.text);
        CFlowGraph& graph = program.Graph();
        ASSERT_TRUE(Ok(program.status) && Ok(graph.regions.Build(graph)));
        EXPECT_TRUE(graph.regions.IsStructured()) << source.text << Shape(graph.regions.Root());
        for (const CBasicBlock& block : graph.Blocks())
            EXPECT_EQ(block.regionLoopDepth, block.depths.loop) << seed << ": block " << block.number;
        blocks += graph.BlockCount();
    }
    // Guards against a generator that writes next to nothing: the programs must have more than 25
    // blocks on average.
    EXPECT_GT(blocks, 25 * seeds.Count());
}

// Jumps anywhere, also into loops and from code that nobody gets to.
std::string RandomJumps(uint32_t seed)
{
    std::mt19937 random(seed);
    const uint32_t blocks = 2 + random() % 14;
    std::string text;
    for (uint32_t block = 0; block < blocks; ++block) {
        // A set drops a target that is drawn twice and sorts the rest, so the text names each
        // successor once.
        std::set<uint32_t> next;
        // The last block gets no successor, because this draw and the next both ask for a block
        // behind the current one.
        if (block + 1 < blocks && random() % 3 != 0)
            next.insert(block + 1);
        // Targets run from 1 to blocks - 1, so nothing jumps back to b0.
        for (uint32_t i = random() % 3; i > 0 && block + 1 < blocks; --i)
            next.insert(1 + random() % (blocks - 1));
        text += "b" + std::to_string(block);
        for (const uint32_t to : next)
            text += (to == *next.begin() ? " -> b" : ", b") + std::to_string(to);
        // Only a block with exactly one successor can end in a LoopBreak, and about half of those
        // do.
        text += next.size() == 1 && random() % 2 ? "\nLoopBreak = 0, 0\n" : "\n";
    }
    return text;
}

TEST(RegionTree, EndsWhateverJumpsLeadTo)
{
    uint32_t structured = 0;
    const TestTools::Seeds seeds(20000);
    for (const uint32_t seed : seeds) {
        const IRProgramText program(RandomJumps(seed));
        CFlowGraph& graph = program.Graph();
        ASSERT_TRUE(Ok(program.status) && Ok(graph.regions.Build(graph)));
        // Adds 1 for a graph that collapsed. The two bounds below show that the generator makes
        // graphs of both sorts.
        structured += graph.regions.IsStructured();
    }
    EXPECT_GT(structured, 0u);
    EXPECT_LT(structured, seeds.Count());
}

TEST(RegionTree, IsNoneWithoutMemory)
{
    const IRProgramText program(RandomProgram(3).text);
    // Parsed before the failures begin, so that only Build runs short of memory.
    CFlowGraph& graph = program.Graph();
    TestTools::ForEachAllocationFailure([&graph] {
        // Drops the tree of the round before, which could otherwise pass for the result of a Build
        // that failed.
        graph.regions = {};
        const ErrorCode status = graph.regions.Build(graph);
        EXPECT_TRUE(status == ErrorCode::OutOfMemory || graph.regions.IsStructured());
        // Together the two checks leave two outcomes: success with a structured tree, or
        // OutOfMemory without one.
        EXPECT_EQ(Ok(status), graph.regions.IsStructured());
    });
}

} // namespace
} // namespace OXA
