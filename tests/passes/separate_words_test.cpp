// Words of 64-bit values that need not be together.
#include "passes/transform/separate_words.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using enum CompileOption;
using testing::HasSubstr;
using testing::Not;

// Runs the pass with the listed options set to 1 and returns the text of the program afterwards.
// Options that aren't listed keep the value they were built with. EachOptionAllowsSome passes one
// option at a time and depends on that.
std::string Separate(const std::string& text, WordRound round = WordRound::All,
                     std::initializer_list<CompileOption> options = {IntegerWidthWide, IntegerWidthHalves,
                                                                     IntegerWidthSplits})
{
    const TestTools::ProgramOfPath program(text, false, RenderCoreFamily::FamC);
    for (const CompileOption option : options)
        program->options[option] = 1;
    return TestTools::TextAfter<CSeparateWordsPass>(program, round);
}

// r5..6 and r7..8 hold any value, r10..11 a word without sign.
const std::string kValues = R"(
    ChannelIndex r1
    ScalarMultiplyAddS32ByS16 r2 = r1, 0x1357, 0
    ScalarXor r3 = r2, 0xfedcba98
    ScalarPack64 r5..6 = r2, r3
    ScalarPack64 r7..8 = r3, r1
    ScalarU32ToS64 r10..11 = r3
)";
// Both endings split r20..21, so each program under test has to leave its result there. Here r31
// gets the high word but has no reader, which is what makes that word unread.
const std::string kReadLow = "\n ScalarUnpack64 r30, r31 = r20..21 \n KeepAlive = r30";
const std::string kReadBoth = kReadLow + "\n KeepAlive = r31";

TEST(SeparateWords, ComputesWhatIsRead)
{
    struct Case
    {
        const char* what;
        std::string program;
        const char* expected;
    };
    // Some numbers behind the expected texts: a shift right by 40 leaves r3 >> 8 in the low word,
    // because 40 - 32 = 8 and r3 is the high word of r5..6. 0x7f0000 << 1 gives 0xfe0000 at once.
    // Or with 5 leaves 0 | 0 in the high word, so r33 becomes a plain 0. A signed maximum may
    // become one of words without sign because both high words are 0. In the last case a 64-bit
    // operation reads r12..13 whole, so a pack has to put the words together again.
    const Case cases[] = {
        {"the low word of a sum", "ScalarAddS64 r20..21 = r5..6, r7..8" + kReadLow, "ScalarAddS32"},
        {"a word that only the second one reaches", "ScalarShiftRight64 r20..21 = r5..6, 40" + kReadLow,
         "ScalarShiftRight(8) r32:b32 = r3, 0x8"},
        {"a difference from a low word of zeros",
         "ScalarShiftLeft64 r22..23 = r5..6, 32 \n ScalarSubtractU64 r20..21 = r22..23, r7..8" + kReadLow,
         "= 0x0\n  ScalarSubtractU32(8)"},
        {"a low word of zeros with another one",
         "ScalarShiftLeft64 r22..23 = r5..6, 32 \n ScalarOr64 r20..21 = r22..23, r7..8" + kReadLow,
         "r3, 0x0"},
        {"low words that are known",
         "ScalarPack64 r22..23 = 0x7f, r1 \n ScalarAddS64 r20..21 = r22..23, 5" + kReadLow,
         "= 0x7f\n  ScalarAddS32(8)"},
        {"a known word that moves",
         "ScalarPack64 r22..23 = 0x7f0000, r1 \n ScalarShiftLeft64 r20..21 = r22..23, 1" + kReadLow,
         "= 0xfe0000"},
        {"a pair", "ScalarXor64 r20..21 = r5..6, r7..8" + kReadBoth, "ScalarXor(8)"},
        {"a sum that doesn't carry", "ScalarAddU64 r20..21 = r10..11, 0" + kReadBoth, "ScalarAddU32(8)"},
        {"a word and zeros", "ScalarOr64 r20..21 = r10..11, 5" + kReadBoth, "ScalarMove(8) r33:u32 = 0x0"},
        {"a limit of words without sign", "ScalarMaximumS64 r20..21 = r10..11, 1" + kReadBoth,
         "ScalarMaximumU32"},
        {"and for one who reads the whole",
         "ScalarAnd64 r12..13 = r10..11, 0xff \n ScalarMultiplyAddF64 r20..21 = r12..13, r5..6, r7..8" +
             kReadLow,
         "ScalarPack64(8) r12..13"},
    };
    for (const Case& c : cases) {
        const std::string text = Separate(kValues + c.program);
        EXPECT_THAT(text, HasSubstr(c.expected)) << c.what;
    }
}

// In each of these a word of the result depends on both words of an operand. The sum may carry
// into the high word and the difference may borrow from it. The minimum is decided by the high
// words even where only the low one is read. A shift by 8 brings the lowest 8 bits of r6 into the
// top of the low word.
TEST(SeparateWords, LeavesWhatNeedsBoth)
{
    const std::string programs[] = {
        "ScalarAddS64 r20..21 = r5..6, r7..8" + kReadBoth,
        "ScalarSubtractU64 r20..21 = r10..11, r7..8" + kReadBoth,
        "ScalarMinimumS64 r20..21 = r5..6, 100" + kReadLow,
        "ScalarShiftRight64 r20..21 = r5..6, 8" + kReadLow,
    };
    // The searched text is the end of a 64-bit operation's name, its width and its destination, so
    // it shows that r20..21 is still written by one such operation.
    for (const std::string& program : programs)
        EXPECT_THAT(Separate(kValues + program), HasSubstr("64(8) r20..21")) << program;
}

// The phi r7..8 reads r9..10, which is computed from that phi further down. The words can be
// separated only if the pass deals with this circle as a whole. The comparison turns false when r4
// reaches 3.
TEST(SeparateWords, FollowsLoops)
{
    const std::string loop = R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
          ScalarU32ToS64 r5..6 = r1
        b1 loop 1 -> b2, b1
          Phi r3 = r2, r4
          Phi r7..8 = r5..6, r9..10
          ScalarAddS32 r4 = r3, 1
          ScalarOr64 r9..10 = r7..8, 6
          ScalarCompareU32 ; r11 = r4, 3 {less}
          LoopEndConditional = 0; r11
        b2
          ScalarUnpack64 r12, r13 = r9..10
          KeepAlive = r12
          KeepAlive = r13)";
    const std::string text = Separate(loop);
    // Not even a pack, an unpack or a widening may be left, since each has 64 in its name.
    EXPECT_THAT(text, Not(HasSubstr("64")));
    EXPECT_THAT(text, HasSubstr("ScalarOr(8)"));
}

// Each program is one that a single option is responsible for: an unread high word needs
// IntegerWidthHalves, a high word of zeros IntegerWidthWide, and two independent words that are
// both read IntegerWidthSplits.
TEST(SeparateWords, EachOptionAllowsSome)
{
    const std::string unread = kValues + "ScalarAddS64 r20..21 = r5..6, r7..8" + kReadLow;
    const std::string zero = kValues + "ScalarOr64 r20..21 = r10..11, 5" + kReadBoth;
    const std::string pair = kValues + "ScalarXor64 r20..21 = r5..6, r7..8" + kReadBoth;
    // The unpack at the end also has 64 in its name but writes r30, so the r20 in the search keeps
    // it from counting.
    const auto isGone = [](const std::string& text) { return text.find("64(8) r20") == text.npos; };
    const auto separates = [&](const std::string& text, CompileOption option) {
        return isGone(Separate(text, WordRound::All, {option}));
    };
    for (const CompileOption option : {IntegerWidthWide, IntegerWidthHalves, IntegerWidthSplits}) {
        EXPECT_EQ(separates(unread, option), option == IntegerWidthHalves);
        EXPECT_EQ(separates(zero, option), option == IntegerWidthWide);
        EXPECT_EQ(separates(pair, option), option == IntegerWidthSplits);
    }
    // All three options are on here, so what stays whole does so because of the round: Unread
    // deals only with the first program.
    EXPECT_TRUE(isGone(Separate(unread, WordRound::Unread)));
    EXPECT_FALSE(isGone(Separate(zero, WordRound::Unread)));
    EXPECT_FALSE(isGone(Separate(pair, WordRound::Unread)));
}

// The returned text is dropped, so a seed can fail only inside Separate. Multiples of four take
// the Unread round, and those seeds have parts in loops and no predicates.
TEST(SeparateWords, KeepsWhatRandomProgramsDo)
{
    for (const uint32_t seed : TestTools::Seeds(400))
        Separate(TestTools::RandomIRProgram(seed, {.length = 40,
                                                   .hasBroadcasts = seed % 3 == 0,
                                                   .partsInLoops = seed % 4 < 2,
                                                   .hasWideValues = true,
                                                   .hasPredicates = seed % 2 != 0}),
                 seed % 4 ? WordRound::All : WordRound::Unread);
}

TEST(SeparateWords, SurvivesFailedAllocations)
{
    for (uint32_t seed : {1, 2, 3})
        TestTools::ExpectCleanFailuresOn<CSeparateWordsPass>(
            RenderCoreFamily::FamC, TestTools::RandomIRProgram(seed, {.length = 30, .hasWideValues = true}),
            false, WordRound::All);
}

} // namespace
} // namespace OXA
