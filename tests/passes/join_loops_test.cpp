#include "passes/late/join_loops.h"

#include "shared/ir_program_text.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// Channels that wait at the end of an outer loop join the others in front of its code. Where a label only
// tells where execution without channels goes on, it passes by.
TEST(JoinLoops, ChannelsRunTheCodeAtTheEndOfTheirRound)
{
    struct Case
    {
        const char* name;
        const char* jump; // within an inner loop
        const char* end;  // of the outer one
    };
    constexpr const char* kJoined = "  L1:\n  EndIf(8) = ";
    for (const Case& c : {
             Case{"leaves the inner loop", "LoopBreakConditional = L1, L1; r2", kJoined},
             Case{"begins the next round", "LoopContinueConditional = L1, L1; r2", kJoined},
             Case{"leaves both", "LoopBreakConditional = L1, L2; r2", "r1, 0x1\n  L1:\n  LoopEnd"},
         }) {
        SCOPED_TRACE(c.name);
        const std::string text = R"(
            b0 -> b1
              ChannelIndex r1
              LoopStart
            b1 loop 1 -> b2
              LoopStart
            b2 loop 2 -> b3, b4, b5
              ScalarCompareU32 ; r2 = r1, 3 {less}
              )" + std::string(c.jump) +
                                 R"(
            b3 loop 2 -> b2, b4
              LoopEndConditional = 0; r2
            b4 loop 1 -> b1, b5
              L1:
              ScalarAddS32 r1 = r1, 1
              LoopEndConditional = 0; r2
            b5
              L2:
              KeepAlive = r1)";
        const TestTools::IRProgramText program(text);
        EXPECT_TRUE(Ok(RunPass<CJoinLoopsPass>(*program)));
        EXPECT_THAT(TestTools::ToText(program.Graph()), testing::HasSubstr(c.end));
    }
}

} // namespace
} // namespace OXA
