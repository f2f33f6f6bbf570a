// Copies of single elements, and those who read them.
#include "passes/transform/forward_components.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using TestTools::ProgramOfPath;

// isVec4 has to match the instructions in the text, which are either Vec4 or Scalar ones.
std::string Forward(const std::string& text, bool isVec4)
{
    return TestTools::TextAfter<CForwardComponentsPass>(text, isVec4);
}

TEST(ComponentForwarding, KeepsWhatRandomProgramsDo)
{
    for (const uint32_t seed : TestTools::Seeds(200)) {
        // Odd seeds make Vec4 programs and even ones scalar programs. Only the scalar ones get
        // parts in loops.
        const bool isVec4 = seed % 2;
        Forward(
            TestTools::RandomIRProgram(
                seed,
                {.isVec4 = isVec4, .length = 10 + seed % 50, .hasBroadcasts = true, .partsInLoops = !isVec4}),
            isVec4);
    }
}

TEST(ComponentForwarding, LetsUsersReadTheElement)
{
    struct Case
    {
        const char* what;
        bool isVec4;
        const char* program;
        const char* expected;
    };
    // Elements 4 to 7 are one group of four, and r1[6] is its third, z. A reader of that single
    // element gets .zzzz whatever swizzle it had, while a reader of the whole group keeps its
    // .yxwz. A copy that saturates has to stay, since reading r1 would skip the clamp. In the last
    // case the copy stays for RegisterMove, but the add still reads r1[6] for the one source it
    // can.
    const Case cases[] = {
        {"four constants for both vertices", true,
         "BroadcastQuad r2 = r1[4] \n Vec4Add r3 = r9, r2.yxwz \n KeepAlive = r3",
         "r1:u32\n  Vec4Add(8) r3:f32 = r9, r1[4..7].yxwz\n"},
        {"one for all components", true,
         "BroadcastElement r2 = r1[6] \n Vec4AddS32 r3 = r9, r2.yxwz \n KeepAlive = r3",
         "r3:s32 = r9, r1[4..7].zzzz\n"},
        {"scalars", false, "BroadcastElement r2 = r1[6] \n ScalarAddS32 r3 = r9, r2 \n KeepAlive = r3",
         "r3:s32 = r9, r1[6]\n"},
        {"not where a copy saturates", false,
         "BroadcastElement r2:f32.sat = r1[6] \n ScalarAdd r3 = r2, r2 \n KeepAlive = r3",
         "r3:f32 = r2, r2\n"},
        {"a copy that nobody reads", false, "BroadcastElement r2 = r1[6] \n KeepAlive = r1",
         "r1:u32\n  KeepAlive(8) = r1"},
        {"a user that needs the whole register", false,
         "BroadcastElement r2 = r1[6] \n RegisterMove r4 = r2 \n ScalarAddS32 r3 = r2, r4 \n KeepAlive = r3",
         "BroadcastElement(8) r2 = r1[6]\n  RegisterMove(8) r4 = r2\n  ScalarAddS32(8) r3:s32 = r1[6], r4"},
    };
    // Several expected texts begin with the end of the line before, so they also tell that no copy
    // is left in between.
    for (const Case& c : cases)
        EXPECT_THAT(Forward(std::string("ChannelIndex r1 \n") + c.program, c.isVec4),
                    testing::HasSubstr(c.expected))
            << c.what;
}

TEST(ComponentForwarding, TellsLaterRoundsWhetherSomethingIsLeft)
{
    // Answers from the feature flag and not from the text, since the flag is what has to be right
    // after the pass.
    const auto leavesCopies = [](const char* reader) {
        const ProgramOfPath program(std::string("BroadcastElement r2 = r1[6] \n ") + reader, false);
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CForwardComponentsPass>(*program)));
        return program->features.Has(IRFeature::Broadcast);
    };
    // The only reader takes r1[6] itself, so the copy goes and the flag with it.
    EXPECT_FALSE(leavesCopies("ScalarAddS32 r3 = r9, r2"));
    // RegisterMove needs the whole register, so the copy and the flag stay.
    EXPECT_TRUE(leavesCopies("RegisterMove r3 = r2"));
}

TEST(ComponentForwarding, JoinsHalvesThatLieSideBySide)
{
    // Tells whether the pack is gone, which shows as r2 having no definition any more.
    const auto joins = [](const char* halves, bool joinsPairs = true) {
        const ProgramOfPath program(std::string("ScalarPack64 r2..3:u64 = ") + halves +
                                        "\n ScalarAddS64 r5..6 = r9..10, r2..3 \n",
                                    false, RenderCoreFamily::FamC);
        // Has to be set before the pass runs, which reads the option.
        program->options[CompileOption::ForwardElementPairs] = joinsPairs;
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CForwardComponentsPass>(*program)));
        return !program->chains.Definition(2);
    };
    EXPECT_TRUE(joins("r1[2], r1[3]"));
    EXPECT_FALSE(joins("r1[2], r1[3]", false));
    // Elements 3 and 4 are neighbours, but a 64-bit element starts at an even one: 2 and 3 form
    // one, 4 and 5 the next.
    EXPECT_FALSE(joins("r1[3], r1[4]"));
    // The numbers fit, but the halves are in different registers.
    EXPECT_FALSE(joins("r1[2], r4[3]"));
    EXPECT_FALSE(joins("r1[2], 7"));
}

TEST(ComponentForwarding, FailsCleanlyWithoutMemory)
{
    // Without broadcasts the program would give this pass little to forward, and few allocations
    // to fail.
    TestTools::ExpectCleanFailures<CForwardComponentsPass>(
        TestTools::RandomIRProgram(5, {.length = 40, .hasBroadcasts = true}), false);
}

} // namespace
} // namespace OXA
