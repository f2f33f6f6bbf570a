// Pairs of words that merge as whole values.
#include "passes/transform/merge_word_pairs.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

// Runs programs written as IR text through the pass and searches the printed result for a pack of
// two merged words. Branch splices given merges into a fixed diamond of blocks, while the loop and
// random tests bring whole programs; all of these go through MergeWords.
std::string MergeWords(const std::string& text)
{
    return TestTools::TextAfter<CMergeWordPairsPass>(
        TestTools::ProgramOfPath(text, false, RenderCoreFamily::FamC));
}

// Either value, or (with two conditions) a word of the one and a word of the other.
std::string Branch(const std::string& merges)
{
    // The merges open b3, since Phis stand in front of a block's other instructions. Their first
    // operand comes from b1, the second from b2.
    return MergeWords(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarAddS32 r2 = r1, 7
          ScalarS32ToS64 r5..6 = r1
          ScalarU32ToS64 r7..8 = r2
          ScalarUnpack64 r9, r10 = r5..6
          ScalarUnpack64 r11, r12 = r7..8
          ScalarCompareU32 ; r3 = r1, 4 {less}
          If = 0, 0; r3
        b1 -> b3
          ScalarMove r4 = 0
        b2 -> b3
        b3
          )" + merges +
                      R"(
          ScalarPack64 r20..21 = r13, r14
          ScalarAddS64 r22..23 = r20..21, 1
          ScalarUnpack64 r24, r25 = r22..23
          KeepAlive = r24
          KeepAlive = r25)");
}

TEST(MergedWordPairs, BecomeWhole)
{
    const std::string text = Branch("Phi r13 = r9, r11 \n Phi r14 = r10, r12");
    EXPECT_THAT(text, HasSubstr(":s64 = r5..6, r7..8"));
    // The capital P matters: it finds ScalarPack64 but passes over ScalarUnpack64, which may stay.
    EXPECT_THAT(text, Not(HasSubstr("Pack64")));
    // Coming from b1, this joins r9 with r12, the first word of r5..6 with the second of r7..8,
    // and no 64-bit value here holds that pair.
    EXPECT_THAT(Branch("Phi r13 = r9, r11 \n Phi r14 = r12, r10"), HasSubstr("ScalarPack64")) << "mixed";
    EXPECT_THAT(Branch("Phi r13 = r10, r12 \n Phi r14 = r9, r11"), HasSubstr("ScalarPack64")) << "swapped";
    EXPECT_THAT(Branch("Phi r13 = r9, r11 \n ScalarMove r14 = r2"), HasSubstr("ScalarPack64"));
}

TEST(MergedWordPairs, GoRoundLoops)
{
    const std::string text = MergeWords(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
          ScalarS32ToS64 r5..6 = r1
          ScalarUnpack64 r9, r10 = r5..6
        b1 loop 1 -> b2, b1
          Phi r3 = r2, r4
          Phi r13 = r9, r15
          Phi r14 = r10, r16
          ScalarPack64 r20..21 = r13, r14
          ScalarAddS64 r22..23 = r20..21, 1
          ScalarUnpack64 r15, r16 = r22..23
          ScalarAddS32 r4 = r3, 1
          ScalarCompareU32 ; r7 = r4, 3 {less}
          LoopEndConditional = 0; r7
        b2
          ScalarPack64 r24..25 = r15, r16
          ScalarUnpack64 r26, r27 = r24..25
          KeepAlive = r26
          KeepAlive = r27)");
    // The pack in b1 reads words of r22..23, the sum computed from that same pack a round earlier,
    // so the whole Phi needs an operand that is defined below it. The pack in b2 only rebuilds
    // r22..23.
    EXPECT_THAT(text, Not(HasSubstr("Pack64")));
    EXPECT_THAT(text, Not(HasSubstr("Phi(0) r13")));
}

TEST(MergedWordPairs, KeepWhatRandomProgramsDo)
{
    // The remainders mix the switches: seed 5 has parts in loops and predicates but no broadcasts,
    // seed 6 has broadcasts and neither of the others.
    for (const uint32_t seed : TestTools::Seeds(400))
        MergeWords(TestTools::RandomIRProgram(seed, {.length = 40,
                                                     .hasBroadcasts = seed % 3 == 0,
                                                     .partsInLoops = seed % 4 < 2,
                                                     .hasWideValues = true,
                                                     .hasPredicates = seed % 2 != 0}));
}

TEST(MergedWordPairs, SurviveFailedAllocations)
{
    for (uint32_t seed : {1, 2, 3})
        TestTools::ExpectCleanFailuresOn<CMergeWordPairsPass>(
            RenderCoreFamily::FamC, TestTools::RandomIRProgram(seed, {.length = 30, .hasWideValues = true}),
            false);
}

} // namespace
} // namespace OXA
