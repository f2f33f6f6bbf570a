// Values of sixteen channels that come and go in halves.
#include "passes/transform/split_wide.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

// The body finds r4..5 joined from two values of eight channels, r1 for the first half and r2 for
// the second. Operations on it can therefore use these halves directly.
std::string Split(const std::string& body)
{
    return TestTools::TextAfter<CSplitWidePass>(
        "ChannelIndex r1 \n ScalarAddS32 r2 = r1, 5 \n ScalarMove r20 = r2 \n KeepAlive = r20 \n "
        "RegisterJoin(16) r4..5 = r1, r2 \n" +
            body,
        false);
}

TEST(SplitWide, ComputesInHalvesWhatComesInHalves)
{
    // Here the value comes in halves and is read in halves, so no whole r8..9 is needed any more,
    // and nothing may read it.
    const std::string both =
        Split("ScalarQuotientU32(16) r6..7 = r4..5, 3 \n ScalarXor(16) r8..9 = r6..7, r4..5 \n"
              "RegisterSplitHalves(16) r10, r11 = r8..9 \n KeepAlive = r10 \n KeepAlive = r11");
    EXPECT_THAT(both, HasSubstr("ScalarXor(8)"));
    EXPECT_THAT(both, Not(HasSubstr("ScalarXor(16)")));
    EXPECT_THAT(both, Not(HasSubstr("= r8..9")));

    // One half is enough to ask for.
    EXPECT_THAT(
        Split("ScalarXor(16) r8..9 = r4..5, r4..5 \n RegisterSplit(16) -, r11 = r8..9 \n KeepAlive = r11"),
        HasSubstr("KeepAlive"));
    // Others get the whole result.
    EXPECT_THAT(Split("ScalarXor(16) r8..9 = r4..5, r4..5 \n KeepAlive(16) = r8..9"),
                HasSubstr("RegisterJoin(16) r8..9:b32 ="));
}

// In the first case the joined operand speaks for halves and the whole reader against them. In the
// second it is the operand and the split against two whole readers. Both are ties, and a tie
// leaves the operation whole. A prefix sum can't be split at all like this, because its second
// half depends on the first.
TEST(SplitWide, LeavesOthersWhole)
{
    const char* const cases[] = {
        "ScalarXor(16) r8..9 = r4..5, 3 \n KeepAlive(16) = r8..9", // as many for it as against
        "ScalarXor(16) r8..9 = r4..5, 3 \n RegisterSplitHalves(16) r10, r11 = r8..9 \n KeepAlive(16) = r8..9 "
        "\n"
        "KeepAlive(16) = r8..9 \n KeepAlive = r10 \n KeepAlive = r11",
        "ScalarPrefixSum(16) r8..9 = r4..5 \n RegisterSplitHalves(16) r10, r11 = r8..9 \n KeepAlive = r10 \n"
        "KeepAlive = r11",
    };
    for (const char* body : cases)
        EXPECT_THAT(Split(body), HasSubstr("(16) r8..9")) << body;
}

TEST(SplitWide, FailsCleanlyWithoutMemory)
{
    // r4..5 comes whole from the start here, so only the split at the end asks for halves.
    TestTools::ExpectCleanFailures<CSplitWidePass>("ChannelIndex(16) r4..5 \n ScalarXor(16) r8..9 = r4..5, 3 "
                                                   "\n RegisterSplitHalves(16) r10, r11 = r8..9 \n"
                                                   "KeepAlive = r10 \n KeepAlive = r11",
                                                   false);
}

} // namespace
} // namespace OXA
