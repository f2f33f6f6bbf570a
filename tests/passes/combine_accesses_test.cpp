// Accesses to memory that become one: what reads their results, and what happens without memory.
#include "passes/memory/combine_loads.h"
#include "passes/memory/combine_stores.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// Both reads use the address r2, and so do both writes. The first read is kept alive as a whole
// run, the second is split into words. The second write stores the same four words in reverse
// order, which shows whose values survive.
constexpr const char* kProgram = R"(
    ChannelIndex r1
    ScalarShiftLeft r2 = r1, 5
    SurfaceReadRaw r10..13, r14 = r2
    SurfaceReadRaw r20..23, r24 = r2
    KeepAlive = r10..13
    RegisterSplit r30, r31, r32, r33 = r20..23
    KeepAlive = r31
    SurfaceWriteRaw r40..44 = r2, r30, r31, r32, r33
    SurfaceWriteRaw r50..54 = r2, r33, r32, r31, r30)";

template <class Pass>
std::string After()
{
    const TestTools::ProgramOfPath program(kProgram, false);
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<Pass>(*program)));
    TestTools::ExpectTrueChains(*program);
    return TestTools::ToText(program.Graph());
}

TEST(CombineAccesses, KeepsRunsForThoseWhoReadThemWhole)
{
    const std::string text = After<CCombineLoadsPass>();
    // The reader of r10..13 needs its words in one run, so they must be joined again right before
    // it.
    EXPECT_THAT(text, testing::ContainsRegex("RegisterJoin.*\n.*KeepAlive")) << text;
    // First and last occurrence are the same, so no second read is left.
    EXPECT_EQ(text.find("SurfaceReadRaw"), text.rfind("SurfaceReadRaw")) << text;
}

TEST(CombineAccesses, WritesWhatIsWrittenLast)
{
    const std::string text = After<CCombineStoresPass>();
    EXPECT_EQ(text.find("SurfaceWriteRaw"), text.rfind("SurfaceWriteRaw")) << text;
    // These are the values of the second write, which would have replaced those of the first.
    EXPECT_THAT(text, testing::ContainsRegex("SurfaceWriteRaw.* = r2, r33, r32, r31, r30"));
}

TEST(CombineAccesses, FailsCleanlyWithoutMemory)
{
    TestTools::ExpectCleanFailures<CCombineLoadsPass>(kProgram, false);
    // The further argument selects the late round of the same pass, whose failures are tried
    // separately.
    TestTools::ExpectCleanFailures<CCombineLoadsPass>(kProgram, false, LoadRound::Late);
    TestTools::ExpectCleanFailures<CCombineStoresPass>(kProgram, false);
}

} // namespace
} // namespace OXA
