// Code behind conditions that are known goes.
#include "passes/transform/remove_unreachable.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

// Runs the pass that removes unreachable code on small programs and looks in the resulting text
// for what stayed and what went. The first test puts known and unknown conditions ahead of an If,
// whose two arms add 1 and 2 so that the text tells them apart. The next two share a start whose
// second block can't be entered, and check what has to outlive it. The last hands random programs
// to the pass and looks at no text itself.
TEST(UnreachableCode, IsRemoved)
{
    const auto check = [](const std::string& condition, const char* kept, const char* gone) {
        const std::string text = TestTools::TextAfter<CRemoveUnreachablePass>(
            TestTools::ProgramOfPath("ChannelIndex r1 \n " + condition + R"(
            If = L1, L1; r9
            ScalarAddS32 r2 = r1, 1
            KeepAlive = r2
            Else = L2
          L1:
            ScalarAddS32 r3 = r1, 2
            KeepAlive = r3
          L2:
            EndIf = L3
          L3:
            KeepAlive = r1)",
                                     false, RenderCoreFamily::FamC));
        EXPECT_THAT(text, HasSubstr(kept)) << condition;
        // The end of the branch stays in each case, also where just one arm is left.
        EXPECT_THAT(text, HasSubstr("EndIf")) << condition;
        // A null means that the condition isn't known, so both arms have to be there: kept finds
        // the first, and this looks for the second. The doubles 1.0 and 2.0 in the last case count
        // as unknown too. Their low words are both 0, and a comparison of those alone would remove
        // the arm that runs.
        if (gone)
            EXPECT_THAT(text, Not(HasSubstr(gone))) << condition;
        else
            EXPECT_THAT(text, HasSubstr("r1, 0x2")) << condition;
    };
    check("ScalarCompareS32 ; r9 = 3, 4 {less}", "r1, 0x1", "r1, 0x2");
    // As a signed number 0xfffffffc is -4, so 3 is not less and the second arm stays. The unsigned
    // comparison after it reads 4294967292 and keeps the first.
    check("ScalarCompareS32 ; r9 = 3, 0xfffffffc {less}", "r1, 0x2", "r1, 0x1");
    check("ScalarCompareU32 ; r9 = 3, 0xfffffffc {less}", "r1, 0x1", "r1, 0x2");
    check("ScalarCompare ; r9 = 1.5, 1.5 {not equal}", "r1, 0x2", "r1, 0x1");
    check("ScalarCompareS32 ; r9 = r1, 4 {less}", "r1, 0x1", nullptr);
    // The low words alone are equal.
    check("ScalarLoadImmediate64 r4..5 = 0, 0x3ff00000 \n ScalarLoadImmediate64 r6..7 = 0, 0x40000000 \n"
          "ScalarCompareF64 ; r9 = r4..5, r6..7 {less}",
          "r1, 0x1", nullptr);
}

// Of two blocks; no channel runs the second one.
const std::string kWithUnreachable = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarCompareS32 ; r9 = 3, 4 {greater}
          If = L1, L1; r9
        b1 -> b2)";

// Merges behind the code still name what it wrote.
TEST(UnreachableCode, StaysDeclaredForMerges)
{
    const std::string text = TestTools::TextAfter<CRemoveUnreachablePass>(kWithUnreachable + R"(
          ScalarAddS32 r2 = r1, 1
        b2
          L1:
          EndIf = L2
          Phi r3 = r1, r2
          KeepAlive = r3)",
                                                                          false);
    // The phi still reads r2, whose sum is gone, so a declaration without a value has to take its
    // place.
    EXPECT_THAT(text, HasSubstr("DeclareRegister"));
    EXPECT_THAT(text, Not(HasSubstr("ScalarAddS32")));
}

// An interface's table has a place for each body, whether or not a channel can call it.
TEST(UnreachableCode, KeepsBodiesOfCalls)
{
    const std::string text = TestTools::TextAfter<CRemoveUnreachablePass>(kWithUnreachable + R"(
          InterfaceCall = r1, 0, 0 {calls 7}
          InterfaceBody
          ScalarAddS32 r2 = r1, 1
          KeepAlive = r2
        b2
          L1:
          EndIf = L2
          KeepAlive = r1)",
                                                                          false);
    // The mark of the body stays and keeps its place in the table, while the sum within it goes
    // like other code that no channel reaches.
    EXPECT_THAT(text, HasSubstr("InterfaceBody"));
    EXPECT_THAT(text, Not(HasSubstr("ScalarAddS32")));
}

TEST(UnreachableCode, KeepsWhatRandomProgramsDo)
{
    // The remainders by 3, 4 and 2 vary independently enough that any twelve seeds in a row cover
    // all eight combinations of the three settings.
    for (const uint32_t seed : TestTools::Seeds(200))
        TestTools::TextAfter<CRemoveUnreachablePass>(
            TestTools::RandomIRProgram(seed, {.length = 30,
                                              .hasBroadcasts = seed % 3 == 0,
                                              .partsInLoops = seed % 4 < 2,
                                              .hasPredicates = seed % 2 != 0}),
            false);
}

} // namespace
} // namespace OXA
