// Where channels wait while others run a block.
#include "passes/base/program_walks.h"
#include "passes/regalloc/link_blocks.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

namespace OXA {
namespace {

using TestTools::IRProgramText;

// "b1: b3" for every block of a function during which channels may wait at another one.
std::string Waiting(const CFlowGraph& graph)
{
    std::string text;
    for (const CBasicBlock& block : graph.Blocks()) {
        // A block with an empty list gets no line, so a program in which nobody ever waits gives
        // an empty string.
        if (!block.elsewhere)
            continue;
        text += "b" + std::to_string(block.number) + ":";
        // The places are printed in list order, so comparing the text checks their order as well
        // as which ones are there.
        for (const SWaitingPlace* place = block.elsewhere; place; place = place->others)
            text += " b" + std::to_string(place->block->number);
        text += "\n";
    }
    return text;
}

// Each program is linked and its lists are compared as text. In the loop, while b2 runs, channels
// that went the other way wait at b3 and those that left in an earlier round at b4, hence "b2: b3
// b4". In the last program b2 calls the subroutine b4 to b6 while others may have gone from b1 to
// b3, so all its blocks list b3. The one at b7 is called from b0, where nobody waits, and has no
// lines.
TEST(BlockLinking, FindsWhereOthersWait)
{
    struct Case
    {
        const char* what;
        const char* program;
        const char* waiting;
    };
    for (const Case& c : {
             // b1 runs first while the other channels wait at b2; then b2 runs while those from b1
             // wait at b3. At b3 all have met, so it has no line.
             Case{"the arms of a branch, and what follows them", "b0 -> b1, b2\nb1 -> b3\nb2 -> b3\nb3\n",
                  "b1: b2\nb2: b3\n"},
             Case{"behind a loop, and behind the values that one takes out of it",
                  "b0 -> b1\nb1 -> b2, b3\nb2 -> b4\nb3 -> b1, b4\nb4\n", "b1: b4\nb2: b3 b4\nb3: b4\n"},
             Case{"jumps back to where others lead further back",
                  "b0 -> b1\nb1 -> b2\nb2 -> b1, b3\nb3 -> b2, b4\nb4\n", "b1: b3 b4\nb2: b3 b4\nb3: b4\n"},
             Case{"a straight way", "b0 -> b1\nb1 -> b2\nb2\n", ""},
             Case{"behind a call, for all of the subroutine and for no other one", R"(
                  b0 -> b7
                    SubroutineCall = 8, 1, r61
                  b1 -> b2, b3
                  b2 -> b4
                    SubroutineCall = 7, 0, r60
                  b3
                  b4 -> b5
                    SubroutineEntry = 0
                  b5 -> b6
                  b6 -> b3
                    SubroutineReturn = 0, r60
                  b7 -> b8
                    SubroutineEntry = 1
                  b8 -> b1
                    SubroutineReturn = 1, r61)",
                  "b2: b3\nb4: b3\nb5: b3\nb6: b3\n"},
         }) {
        SCOPED_TRACE(c.what);
        const IRProgramText program(c.program);
        EXPECT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
        EXPECT_EQ(Waiting(program.Graph()), c.waiting);
    }
}

// Though all channels of the thread leave at once, what lies between runs for none of them.
TEST(BlockLinking, KnowsWhatRunsForNobody)
{
    struct Case
    {
        const char* text;
        const char* waiting;
    };
    // The break in the first program names labels 3 and 4. If it is taken, b3 is still passed with
    // everyone waiting at b4, but b2 is not, so only b3 has a line.
    for (const auto& [text, waiting] : {Case{R"(
             b0 -> b1
             b1 -> b2, b4
               LoopBreak = 3, 4
             b2 -> b3
             b3 -> b1
               Label = 3
             b4
               Label = 4)",
                                             "b3: b4\n"},
                                        Case{R"(
             b0 -> b1
             b1 -> b2, b4
               GotoConditional = 3, 4
             b2 -> b1, b3
               GotoConditional = 3, 1
             b3 -> b4
               Label = 3
             b4
               Label = 4)",
                                             "b3: b4\n"},
                                        Case{R"(
             b0 -> b1, b2
               If = 2, 2; r9
             b1 -> b6
               LoopBreak = 2, 6
             b2 -> b3, b4
               Label = 2
               If = 4, 5; r8
             b3 -> b5
               Else = 5
             b4 -> b5
               Label = 4
             b5 -> b6
               Label = 5
             b6
               Label = 6)",
                                             "b2: b6\nb4: b5 b6\nb5: b6\n"}}) {
        SCOPED_TRACE(text);
        const IRProgramText program(text);
        // This has to be set before the pass runs, as the expected lists hold for branches that
        // all channels take together.
        for (CBasicBlock& block : program.Graph().Blocks())
            block.controlLevel = kUniform;
        EXPECT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
        EXPECT_EQ(Waiting(program.Graph()), waiting);
    }
}

// A thousand jumps ahead, to as many places in the same order: each needs its place in the lists of all
// blocks in between, and lists of their own would take the square of their number.
TEST(BlockLinking, SharesListsWhereManyWait)
{
    constexpr uint32_t kJumps = 1000;
    std::string text;
    // Block i below 1000 also jumps to block i + 1000: b0 to b1000, b999 to b1999. The later
    // blocks only lead on to the next one.
    for (uint32_t i = 0; i < 2 * kJumps; ++i)
        text += "b" + std::to_string(i) + " -> b" + std::to_string(i + 1) +
                (i < kJumps ? ", b" + std::to_string(i + kJumps) : "") + "\n";
    const IRProgramText program(text + "b" + std::to_string(2 * kJumps) + "\n");
    ASSERT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
    std::set<const SWaitingPlace*> places;
    for (const CBasicBlock& block : program.Graph().Blocks()) {
        // For b5 this is b1000, the nearest target of a jump over it; for b1500 it is b1501. From
        // there the numbers must rise by one.
        uint32_t expected = std::max(block.number + 1, kJumps); // the next place that is reached
        for (const SWaitingPlace* at = block.elsewhere; at; at = at->others) {
            // Places are told apart by address, so a tail shared by several blocks is walked and
            // counted once.
            if (!places.insert(at).second)
                break; // what follows was looked at
            EXPECT_EQ(at->block->number, expected++);
        }
        if (block.number != 0 && block.number < kJumps) {
            // The jumps from b0 to b(n-1) pass over block n, so at least n places wait there, five
            // for b5. A missing list counts as zero.
            EXPECT_GE(block.elsewhere ? block.elsewhere->count : 0, block.number);
        }
    }
    // Separate lists would take 0 + 1 + ... + 999 = 499500 places for the first thousand blocks
    // alone, far above this limit of 100000.
    EXPECT_LT(places.size(), kJumps * kJumps / 10);
}

// While b1 calls function 4, channels that skipped b1 wait at b2 of the caller. That also holds in
// function 5, which is reached only through function 4. Both callees have just a b0, so the b2 in
// their lists is the caller's block.
TEST(BlockLinking, FollowsCalls)
{
    const IRProgramText program(R"(
        b0 -> b1, b2
        b1 -> b2
          FunctionCall = 4, 0, r90
        b2
        function 4
        b0
          FunctionCall = 5, 0, r91
        function 5
        b0
          KeepAlive = r1
    )");
    EXPECT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
    // Graphs are picked by their position in the program, not by the function numbers 4 and 5.
    EXPECT_EQ(Waiting(program.Graph(1)), "b0: b2\n");
    EXPECT_EQ(Waiting(program.Graph(2)), "b0: b2\n");
}

} // namespace
} // namespace OXA
