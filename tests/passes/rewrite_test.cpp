// What rewrite rules make of small programs, and that they still do the same.
#include "ir/classes/message/scalar_stage_message.h"
#include "passes/random_arithmetic.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewriting.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using TestTools::kValuesToRewrite;
using TestTools::ProgramOfPath;
using TestTools::Rewritten;

// Both sweeps drop the text that Rewritten returns, so a failure here comes from what Rewritten
// itself checks of a program. Its third argument tells it to read vector code and must agree with
// how the text was generated.
TEST(Rewriting, KeepsWhatRandomProgramsDo)
{
    // Scalar and vector programs take turns, and scalar ones are those with parts in loops. Seed
    // 5, for example, gives a vector program of length 15 without broadcasts, rewritten in round 5
    // % 3 = 2. The cast needs the three rounds to be numbered 0 to 2.
    for (const uint32_t seed : TestTools::Seeds(200))
        Rewritten(TestTools::RandomIRProgram(seed, {.isVec4 = seed % 2 == 1,
                                                    .length = 10 + seed % 50,
                                                    .hasBroadcasts = seed % 4 > 1,
                                                    .hasModifiers = true,
                                                    .partsInLoops = seed % 2 == 0}),
                  static_cast<RewriteRound>(seed % 3), seed % 2);
    // Scalar programs with differing divisors, so that the features combine in many ways. The
    // remainder by 3 decides on wide values and bytes: 0 gives bytes alone, 1 wide values alone, 2
    // both. The round therefore comes from seed / 8 % 3; with seed % 3 a given round would meet
    // one of these mixtures and not the others. Seed 20 has both, predicates, no control flow, and
    // round 2.
    for (const uint32_t seed : TestTools::Seeds(400)) {
        SCOPED_TRACE(seed);
        Rewritten(TestTools::RandomIRProgram(seed, {.length = 10 + seed % 50,
                                                    .hasControlFlow = seed % 4 > 1,
                                                    .hasModifiers = seed % 5 > 2,
                                                    .hasWideValues = seed % 3 != 0,
                                                    .hasBytes = seed % 3 != 1,
                                                    .hasPredicates = seed % 7 > 3}),
                  static_cast<RewriteRound>(seed / 8 % 3));
    }
}

// Behind the loop, the element is that of its very last round.
TEST(Rewriting, ComparesNoElementAgainThatALoopChanges)
{
    // Say r1 is 0 in channel 0 and 7 in channel 7. Channel 0 leaves after the first round, when r4
    // = 1 and r5[7] = 8, so its r6 says that 8 < 12 is true. Channel 7 goes on until r4 = 7, which
    // leaves 14 in r5[7]. If b2 compared r5[7] again instead of testing r6, channel 0 would get
    // the answer for 14, which is false.
    Rewritten(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarMove r2 = 0
          ScalarCompareS32 ; r9 = r1, 8 {less}
        b1 loop 1 -> b2, b1
          Phi r3 = r2, r4
          ScalarAddS32 r4 = r3, 1
          ScalarAddS32 r5 = r1, r4
          ScalarCompareS32 r6; r7 = r5[7], 12 {less}
          ScalarCompareU32 ; r8 = r4, r1 {less}
          LoopEndConditional = 0; r8
        b2
          ScalarCompareS32 r10; r11 = r6, 0; r9 {predicated} {equal}
          ScalarSelect r12:s32 = r1, r2; r11
          KeepAlive = r12)",
              RewriteRound::First);
}

// What else a loop makes of an element, and what is made of that behind it.
TEST(Rewriting, ReadsNoElementAgainThatALoopChanges)
{
    // One way to carry the element out of the loop in r6, with the matching use of r6 behind it.
    struct Case
    {
        // Runs in the loop and copies r5[7] as it is in that round.
        const char* inside;
        // Has to end in r11, which the program around it keeps alive. Two instructions are parted
        // by a line break.
        const char* behind;
    };
    // Both pairs invite a rule to read the source of a conversion instead of its result: the low
    // half of a wide sum can be had from 32 bits, and a packed byte from the register it came
    // from. Here that source is r5[7], which later rounds overwrite while channels that have left
    // still need their older r6.
    for (const Case& c :
         {Case{"ScalarU32ToS64 r6 = r5[7]", "ScalarAddS64 r10 = r6, r6\nScalarUnpack64 r11, r12 = r10"},
          {"UnpackByteLowest r6 = r5[7]", "PackBytes r11 = r6, r1, r6, r2"}})
        Rewritten(std::string(R"(
            b0 -> b1
              ChannelIndex r1
              ScalarMove r2 = 0
            b1 loop 1 -> b2, b1
              Phi r3 = r2, r4
              ScalarAddS32 r4 = r3, 1
              ScalarAddS32 r5 = r1, r4
              )") + c.inside +
                      R"(
              ScalarCompareU32 ; r8 = r4, r1 {less}
              LoopEndConditional = 0; r8
            b2
              )" + c.behind +
                      R"(
              KeepAlive = r11)",
                  RewriteRound::First);
}

// A word of which a byte is left, or read, is no word of its dword any more.
TEST(Rewriting, PacksNoMoreThanWasRead)
{
    // In the first program r3 is a whole word of which the second use reads a byte; in the second
    // r3 is written as a byte. The constant has bits in each byte so that a mistake shows: where
    // r1 is 0, the low word of r2 is 0x5678 but its lowest byte is 0x78. Taking the word of r2 for
    // the byte would bring 0x56 back into r4.
    for (const char* words : {"UnpackWordLow r3 = r2 \n PackWords r4 = r3, r3/byte, 0, 0",
                              "UnpackWordLow r3/byte = r2 \n PackWords r4 = r3/byte, r1, 0, 0"})
        Rewritten(std::string("ChannelIndex r1 \n ScalarXor r2 = r1, 0x12345678 \n ") + words +
                      "\n KeepAlive = r4",
                  RewriteRound::First);
}

// A generated program with the mode it has to be read in. CheckWhatRandomProgramsCompute unpacks
// it by position, so the order of the two fields matters.
struct SRandomProgram
{
    // Stays in use after the program is built, since a failure prints it.
    std::string text;
    // Left out by the generator of integers, whose programs are scalar.
    bool isVec4 = false;
};

// Rules find something in many of the programs, which then compute the same.
template <class Write, class ExpectSame>
void CheckWhatRandomProgramsCompute(Write write, ExpectSame expectSame)
{
    // Counts rounds, not programs: one program can add up to three.
    uint32_t changed = 0;
    // Kept in a variable because the limit at the end depends on how many seeds there were.
    const TestTools::Seeds seeds(8000);
    for (const uint32_t seed : seeds) {
        const auto [text, isVec4] = write(seed);
        // Families take turns by seed % 3, so seed 5 runs on FamD. Some rules apply to one family
        // and not another, as the tables further down show.
        constexpr RenderCoreFamily kFamilies[] = {RenderCoreFamily::FamC, RenderCoreFamily::FamA,
                                                  RenderCoreFamily::FamD};
        const ProgramOfPath program(text, isVec4, kFamilies[seed % 3]);
        // With each option at 1, rules that an option could hold back get their chance. This has
        // to come before the first Behaviour, so that both measurements are made under the same
        // options.
        for (uint32_t& option : program->options.values)
            option = 1;
        // The reference must be taken before the first round, as the pass changes the program in
        // place.
        const std::string before = TestTools::Behaviour(*program);
        // The rounds run one after the other on the same graph, so the second and last one work on
        // what the earlier ones left, and the behaviour is compared after all three.
        for (const RewriteRound round : {RewriteRound::First, RewriteRound::Second, RewriteRound::Last}) {
            // The status comes first: where it isn't ok, && skips the pass.
            EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CRewritePass>(*program, round)));
            changed += program->features.Has(IRFeature::Changed);
        }
        // The new behaviour goes first and the reference second; both callers name their
        // parameters in that order.
        expectSame(TestTools::Behaviour(*program), before);
        // Equal behaviour says nothing about the chains, so they are checked by themselves after
        // the last round.
        TestTools::ExpectTrueChains(*program);
        // HasFailure asks about the whole test and not about this seed. After one failure the
        // later seeds are reported as well, so the first seed printed is the one to look at. The
        // message holds the source text and then the graph as the rounds left it.
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "seed " << seed << "\n" << text << TestTools::ToText(program.Graph());
    }
    // Without this limit the test would pass even if no rule ever applied. If Count() is 8000, at
    // least 500 of the 24000 rounds have to report a change.
    EXPECT_GE(changed, seeds.Count() / 16);
}

// Floats may be off by a little here, since rules that fuse a product with a sum or regroup
// factors change where a result is rounded.
TEST(Rewriting, KeepsWhatRandomArithmeticComputes)
{
    // Turns a seed into a program of length 4 to 11. Of four seeds in a row that start at a
    // multiple of 4, the first two are scalar and the last two vector programs.
    const auto write = [](uint32_t seed) {
        const bool isVec4 = seed % 4 > 1;
        // The third argument can be true for scalar programs alone, and then for two seeds in
        // sixteen: 0 and 1, 16 and 17, and so on. Seed 21 makes a scalar program of length 4 + 5 =
        // 9 without it.
        return SRandomProgram{
            TestTools::RandomArithmetic(seed, isVec4, !isVec4 && seed / 4 % 4 == 0).Program(4 + seed % 8),
            isVec4};
    };
    // A half float has 11 significant bits, so a single rounding can already be wrong by about
    // 5e-4 of the value. An exact comparison would reject rewrites that merely round in another
    // place.
    CheckWhatRandomProgramsCompute(write, [](const std::string& now, const std::string& before) {
        TestTools::ExpectSameNumbers(now, before, 2e-3f); // halves among them
    });
}

// Integer results have no rounding to excuse a difference, so the two behaviours must be equal as
// text.
TEST(Rewriting, KeepsWhatRandomIntegersAre)
{
    // Leaves isVec4 at its default, so these are scalar programs of length 4 to 11.
    const auto write = [](uint32_t seed) {
        return SRandomProgram{TestTools::RandomIntegers(seed, true).Program(4 + seed % 8)};
    };
    CheckWhatRandomProgramsCompute(
        write, [](const std::string& now, const std::string& before) { EXPECT_EQ(now, before); });
}

// One row of a table for Check. Several tests declare a struct of their own with this name, which
// hides this one inside them.
struct Case
{
    // Shown when the row fails. Names that begin with "not" or "nor" mark near misses, where a
    // condition of the rule isn't met and the instruction has to stay.
    const char* what;
    // Goes behind kValuesToRewrite and may read r1 to r4 without defining them, so new registers
    // start at r5. A result needs a KeepAlive, or nothing would read it.
    const char* program;
    // Has to occur somewhere in the rewritten text. Numbers appear there as their bits, for
    // example 3.0 as 0x40400000, and the "(8)" is part of the printed name. New registers take the
    // next free number, so a row that adds an instruction depends on how many it had before.
    const char* expected;
    // Named by a row when the rule depends on the hardware; the others run on FamC.
    RenderCoreFamily family = RenderCoreFamily::FamC;
};

// Runs each row twice: once to find the expected text, and once through ExpectSameOfVariations,
// since the right text for one program doesn't show that the rule holds for its relatives. A test
// for another round has to pass it, as the default is the second.
void Check(std::initializer_list<Case> cases, RewriteRound round = RewriteRound::Second)
{
    for (const Case& c : cases) {
        // Needed for both checks below, whose messages wouldn't tell which row of the table they
        // belong to.
        SCOPED_TRACE(c.what);
        EXPECT_THAT(Rewritten(std::string(kValuesToRewrite) + c.program, round, false, c.family),
                    HasSubstr(c.expected));
        // Takes the program of the row alone, without the values that the line above puts in
        // front.
        TestTools::ExpectSameOfVariations(c.program, round, c.family);
    }
}

// Products that can be dropped or shared. A rule must not leave more work than there was: the
// division is expected on FamA and not on FamC, and not where a second KeepAlive means that the
// reciprocal is computed anyway.
TEST(Rewriting, SavesMultiplications)
{
    // The mask r5 is all ones or zero, so r5 & 1.0 is 1.0 or 0 and the product with r4 equals r5 &
    // r4; an And of bits has no place for the float's minus in -r4. In the row with a common
    // factor, r4 is in each term: r4*r2*r3 - r4*r3*r2 + r4*r3*r3 becomes r4 * (r2*r3 - r3*r2 +
    // r3*r3), four instructions instead of six. The squares in the last row hold r4 twice, so that
    // form doesn't fit.
    Check({
        {"by a reciprocal", "ScalarReciprocal r5 = r3 \n ScalarMultiply r6 = r5, r4 \n KeepAlive = r6",
         "ScalarDivide(8) r6:f32 = r4, r3", RenderCoreFamily::FamA},
        {"not on later generations",
         "ScalarReciprocal r5 = r3 \n ScalarMultiply r6 = r5, r4 \n KeepAlive = r6",
         "ScalarMultiply(8) r6:f32 = r5, r4"},
        {"not when the reciprocal is needed anyway",
         "ScalarReciprocal r5 = r3 \n ScalarMultiply r6 = r5, r4 \n KeepAlive = r6 \n KeepAlive = r5",
         "ScalarMultiply(8) r6:f32 = r5, r4", RenderCoreFamily::FamA},
        {"not a value by its own reciprocal",
         "ScalarReciprocal r5 = r3 \n ScalarMultiply r6 = r5, r5 \n KeepAlive = r6",
         "ScalarMultiply(8) r6:f32 = r5, r5", RenderCoreFamily::FamA},
        {"by 1 or 0 after a comparison",
         "ScalarCompare r5; r9 = r2, r3 {less} \n ScalarAnd r6 = r5, 1.0 \n ScalarMultiply r7 = r4, r6 \n "
         "KeepAlive = r7",
         "ScalarAnd(8) r7:b32 = r5, r4"},
        {"not one that changes the sign, too",
         "ScalarCompare r5; r9 = r2, r3 {less} \n ScalarAnd r6 = r5, 1.0 \n ScalarMultiply r7 = -r4, r6 \n "
         "KeepAlive = r7",
         "ScalarMultiply(8) r7:f32 = -r4, r6"},
        {"and an addition", "ScalarMultiply r5 = r4, 2.0 \n ScalarAdd r6 = r4, r5 \n KeepAlive = r6",
         "ScalarMultiply(8) r6:f32 = r4, 0x40400000"},
        {"three times a value", "ScalarAdd r5 = r4, r4 \n ScalarAdd r6 = r5, r4 \n KeepAlive = r6",
         "ScalarMultiply(8) r6:f32 = r4, 0x40400000"},
        {"not where signs differ", "ScalarAdd r5 = r4, -r4 \n ScalarAdd r6 = r5, r4 \n KeepAlive = r6",
         "ScalarAdd(8) r6:f32 = r5, r4"},
        {"by a common factor",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r5, r3 \n ScalarMultiply r7 = r4, r3 \n "
         "ScalarMultiplyAdd r8 = -r7, r2, r6 \n ScalarMultiply r9 = r4, r3 \n "
         "ScalarMultiplyAdd r10 = r9, r3, r8 \n KeepAlive = r10",
         "ScalarMultiply(8) r6:f32 = r2, r3\n  ScalarMultiplyAdd(8) r8:f32 = -r3, r2, r6\n  "
         "ScalarMultiplyAdd(8) r11:f32 = r3, r3, r8\n  ScalarMultiply(8) r10:f32 = r4, r11\n"},
        {"not the square of a product",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r5, r5 \n ScalarMultiply r7 = r4, r3 \n "
         "ScalarMultiplyAdd r8 = r7, r7, r6 \n ScalarMultiply r9 = r4, r3 \n "
         "ScalarMultiplyAdd r10 = r9, r9, r8 \n KeepAlive = r10",
         "ScalarMultiplyAdd(8) r10:f32 = r9, r9, r8"},
    });
}

// Identities of float arithmetic. Rules that fold a value into its reader need it to have no other
// reader, or it would be computed in both places; the second row keeps r5 alive to show that.
TEST(Rewriting, FindsSimplerArithmetic)
{
    // Some rows by numbers: r2 * (r4 - r3) + r3 is an interpolation, and with a weight of 1 or 0
    // it is r4 or r3, hence a select; weights of 2 or 0.5 give neither. Towards 1.0 it is r4*r3 +
    // (1 - r4). The products that share both factors are r2*(r3*r2) and r4*(r3*r2) + r4, so r3*r2
    // is computed once and three instructions replace four. A value less its fraction is rounded
    // down, and the larger of 5 and max(r4, 2) is max(r4, 5).
    Check({
        {"a sum of a product", "ScalarMultiply r5 = r2, r3 \n ScalarAdd r6 = r4, -|r5| \n KeepAlive = r6",
         "ScalarMultiplyAdd(8) r6:f32 = -|r2|, |r3|, r4"},
        {"not of one that others read",
         "ScalarMultiply r5 = r2, r3 \n ScalarAdd r6 = r4, r5 \n KeepAlive = r6 \n KeepAlive = r5",
         "ScalarAdd(8) r6"},
        {"an interpolation", "ScalarAdd r5 = -r3, r4 \n ScalarMultiplyAdd r6 = r2, r5, r3 \n KeepAlive = r6",
         "ScalarInterpolate(8) r6:f32 = r2, r4, r3"},
        {"not of a sum", "ScalarAdd r5 = r3, r4 \n ScalarMultiplyAdd r6 = r2, r5, r3 \n KeepAlive = r6",
         "ScalarMultiplyAdd(8) r6"},
        {"an interpolation by a flag",
         "ScalarCompare ; r9 = r2, r3 {less} \n ScalarSelect r7:f32 = 1.0, 0.0; r9 \n ScalarAdd r5 = r4, -r3 "
         "\n "
         "ScalarMultiplyAdd r6 = r7, r5, r3 \n KeepAlive = r6 \n KeepAlive = r5",
         "ScalarSelect(8) r6:f32 = r4, r3; r9"},
        {"not by a weight other than 1",
         "ScalarCompare ; r9 = r2, r3 {less} \n ScalarSelect r7:f32 = 2.0, 0.0; r9 \n "
         "ScalarAdd r5 = r4, -r3 \n ScalarMultiplyAdd r6 = r7, r5, r3 \n KeepAlive = r6 \n KeepAlive = r5",
         "ScalarMultiplyAdd(8) r6"},
        {"nor other than 0",
         "ScalarCompare ; r9 = r2, r3 {less} \n ScalarSelect r7:f32 = 1.0, 0.5; r9 \n "
         "ScalarAdd r5 = r4, -r3 \n ScalarMultiplyAdd r6 = r7, r5, r3 \n KeepAlive = r6 \n KeepAlive = r5",
         "ScalarMultiplyAdd(8) r6"},
        {"an interpolation between equals", "ScalarInterpolate r5 = r4, r3, r3 \n KeepAlive = r5",
         "ScalarMove(8) r5:f32 = r3"},
        {"an interpolation towards one", "ScalarInterpolate r5 = r4, r3, 1.0 \n KeepAlive = r5",
         "r6:f32 = -r4, 0x3f800000\n  ScalarMultiplyAdd(8) r5:f32 = r4, r3, r6"},
        {"products that share both factors",
         "ScalarMultiply r5 = r2, r3 \n ScalarMultiply r6 = r4, r3 \n ScalarMultiply r7 = r5, r2 \n "
         "ScalarMultiplyAdd r8 = r2, r6, r4 \n KeepAlive = r7 \n KeepAlive = r8",
         "ScalarMultiply(8) r9:f32 = r3, r2\n  ScalarMultiply(8) r7:f32 = r2, r9\n  "
         "ScalarMultiplyAdd(8) r8:f32 = r4, r9, r4"},
        {"not where only some may be short",
         "ScalarMultiply r5 = r2, r3 \n ScalarMultiply r6 = r4, r3 \n ScalarMultiply r7:f32/word = r5, r2 \n "
         "ScalarMultiply r8 = r6, r2 \n KeepAlive = r7/word \n KeepAlive = r8",
         "ScalarMultiply(8) r8:f32 = r6, r2"},
        {"a division undone", "ScalarDivide r5 = r4, 3.0 \n ScalarMultiply r6 = -r5, 3.0 \n KeepAlive = r6",
         "ScalarMove(8) r6:f32 = -r4"},
        {"not of another number",
         "ScalarMultiply r5 = r4, 2.0 \n ScalarDivide r6 = r5, 3.0 \n KeepAlive = r6", "ScalarDivide(8) r6"},
        {"a fraction taken away", "ScalarFraction r5 = r4 \n ScalarAdd r6 = r4, -r5 \n KeepAlive = r6",
         "ScalarRoundDown(8) r6:f32 = r4"},
        {"a reciprocal of a root", "ScalarRsqrt r5 = r3 \n ScalarReciprocal r6 = r5 \n KeepAlive = r6",
         "ScalarSqrt(8) r6:f32 = r3"},
        {"a power by its logarithm",
         "ScalarLog2 r5 = r3 \n ScalarMultiply r6 = 2.25, r5 \n ScalarExp2 r7 = r6 \n KeepAlive = r7",
         "ScalarPower(8) r7:f32 = r3, r8"},
        {"two limits", "ScalarMaximum r5 = r4, 2.0 \n ScalarMaximum r6 = 5.0, r5 \n KeepAlive = r6",
         "ScalarMaximum(8) r6:f32 = r4, 0x40a00000"},
        {"a range",
         "ScalarMinimumS32 r5 = r1, 0x7fffffff \n ScalarMaximumS32 r6 = r5, 0x80000000 \n KeepAlive = r6",
         "TypedMove(8) r6:s32 = r1"},
        {"not a smaller one", "ScalarMinimum r5 = r4, 1.0 \n ScalarMaximum r6 = r5, 0.5 \n KeepAlive = r6",
         "ScalarMaximum(8) r6"},
    });
}

// Instructions with three sources read elements of packed registers only on later hardware.
TEST(Rewriting, FusesElementsWhereTheyCanBeRead)
{
    // The same program serves both rows, so that the family alone makes the difference. The
    // multiplication has two sources and may read r5[1]/word on either; the fused instruction
    // would have three.
    const char* program = "ScalarMove r5:f32/word = r4 \n ScalarMultiply r6 = r5[1]/word, r3 \n "
                          "ScalarAdd r7 = r6, r2 \n KeepAlive = r7";
    // The rows have no names because the expected text tells them apart.
    Check({{"", program, "ScalarAdd(8) r7:f32 = r6, r2"},
           {"", program, "ScalarMultiplyAdd(8) r7:f32 = r5[1]/word, r3, r2", RenderCoreFamily::FamD}});
}

// Integer identities, by round: the first table runs in the second round, the sum of constants in
// the first, and the cheaper multiplications in the last. A row moved to another table may find
// its rule not yet or no longer at work.
TEST(Rewriting, FindsSimplerIntegers)
{
    // Bit fields are written as width, offset, value. A field of 12 bits at 16, of which 12 at 4
    // are taken, leaves 8 bits at 20. Inserting 30 bits at 2 over the constant 7 reaches bit 31,
    // so a shift by 2 and an Or with the low bits do; 29 bits leave bit 31 to the constant. Shifts
    // use the low five bits of a count, so a mask of 31 is idle and one of 32 means a shift by 0.
    // 0x7fffffff + 1 would be negative as a 32-bit constant, so those wide sums stay apart.
    Check({
        {"shifts there and back",
         "ScalarShiftRight r5 = r1, 4 \n ScalarShiftLeft r6 = r5, 4 \n KeepAlive = r6",
         "ScalarAnd(8) r6:b32 = r1, 0xfffffff0"},
        {"not by another count",
         "ScalarShiftRight r5 = r1, 4 \n ScalarShiftLeft r6 = r5, 3 \n KeepAlive = r6",
         "ScalarShiftLeft(8) r6"},
        {"a masked count", "ScalarAnd r5 = r1, 31 \n ScalarShiftLeft r6 = r1, r5 \n KeepAlive = r6",
         "ScalarShiftLeft(8) r6:b32 = r1, r1"},
        {"one that is masked to nothing",
         "ScalarAnd r5 = r1, 32 \n ScalarShiftLeft r6 = r1, r5 \n KeepAlive = r6",
         "TypedMove(8) r6:s32 = r1"},
        {"the same for the size of a negative number",
         "ScalarAddS32 r5 = r1, -4 \n ScalarAnd r6 = r1, 32 \n ScalarShiftLeft r7 = |r5|, r6 \n "
         "KeepAlive = r7",
         "ScalarMove(8) r7:s32 = |r5|"},
        {"and for a short one",
         "ScalarAddS32 r5/word = r1, -4 \n ScalarAnd r6 = r1, 32 \n "
         "ScalarShiftRightSigned r7 = r5/word, r6 \n KeepAlive = r7",
         "ScalarMove(8) r7:s32 = r5/word"},
        {"a byte", "ScalarShiftRight r5 = r1, 16 \n ScalarAnd r6 = r5, 255 \n KeepAlive = r6",
         "ScalarU8ToU32(8) r5:u32 = r1<2>\n  TypedMove(8) r6:s32 = r5"},
        {"a byte with its sign", "ScalarBitExtractS32 r5 = 8, 24, r1 \n KeepAlive = r5",
         "ScalarS8ToS32(8) r5:s32 = r1<3>"},
        {"a word with its sign, as a float",
         "ScalarBitExtractS32 r5 = 16, 0, r1 \n ScalarS32ToF32 r6 = r5 \n KeepAlive = r6",
         "ScalarS16ToF32(8) r6:f32 = r1<0>"},
        {"the upper byte, as a float",
         "ScalarShiftRight r5 = r1, 24 \n ScalarU32ToF32 r6 = r5 \n KeepAlive = r6",
         "ScalarU8ToF32(8) r6:f32 = r1<3>"},
        {"not a part of it", "ScalarShiftRight r5 = r1, 16 \n ScalarU32ToF32 r6 = r5/byte \n KeepAlive = r6",
         "ScalarU32ToF32(8) r6:f32 = r5/byte"},
        {"a field up to the highest bit, above a constant",
         "ScalarBitInsert r5 = 30, 2, r1, 7 \n KeepAlive = r5",
         "ScalarShiftLeft(8) r6:b32 = r1, 0x2\n  ScalarOr(8) r5"},
        {"not one that ends below", "ScalarBitInsert r5 = 29, 2, r1, 7 \n KeepAlive = r5",
         "ScalarBitInsert(8) r5"},
        {"not a field across two words", "ScalarBitExtractS32 r5 = 16, 8, r1 \n KeepAlive = r5",
         "ScalarBitExtractS32(8) r5"},
        {"not what an old value needs whole",
         "ScalarShiftRight r5 = r3, 16 \n ScalarCompareU32 ; r10 = r1, 3 {less} \n "
         "ScalarAnd r6 = r5, 255, old r5; r10 {predicated} \n KeepAlive = r6",
         "ScalarShiftRight(8) r5"},
        {"a field of a field",
         "ScalarBitExtractU32 r5 = 12, 16, r4 \n ScalarBitExtractU32 r6 = 12, 4, r5 \n KeepAlive = r6",
         "ScalarBitExtractU32(8) r6:b32 = r7, r8, r4"},
        {"a word", "ScalarShiftRight r5 = r1, 16 \n ScalarAnd r6 = r5, 65535 \n KeepAlive = r6",
         "ScalarU16ToU32(8) r6:u32 = r1<1>"},
        {"an inserted field",
         "ScalarBitInsert r5 = 8, 4, r1, 0 \n ScalarShiftRight r6 = r5, 4 \n KeepAlive = r6",
         "ScalarAnd(8) r6:b32 = r1, 0xff"},
        {"not one inserted elsewhere",
         "ScalarBitInsert r5 = 8, 4, r1, 0 \n ScalarShiftRight r6 = r5, 8 \n KeepAlive = r6",
         "ScalarShiftRight(8) r6"},
        {"not one inserted above a constant",
         "ScalarBitInsert r5 = 8, 4, r1, 0x3000 \n ScalarShiftRight r6 = r5, 4 \n KeepAlive = r6",
         "ScalarShiftRight(8) r6"},
        {"not wide sums whose constant would get a sign",
         "ScalarU32ToS64 r5 = r1 \n ScalarAddS64 r6 = r5, 0x7fffffff \n ScalarAddS64 r7 = r6, 1 \n "
         "ScalarUnpack64 r8, r10 = r7 \n KeepAlive = r10",
         "ScalarAddS64(8) r7:s64 = r6, 0x1"},
        {"not a truth value with another bit",
         "ScalarCompareS32 r5; r9 = r1, 4 {less} \n ScalarOr r6 = r5, 1 \n "
         "ScalarCompareS32 ; r10 = r6, 0 {equal} \n ScalarSelect r7:s32 = r1, 5; r10 \n KeepAlive = r7",
         "r10 = r6, 0x0"},
        {"a low half",
         "ScalarPack64 r20..21 = r1, r1 \n ScalarAddS64 r22..23 = r20..21, r20..21 \n "
         "ScalarUnpack64 r24, r25 = r22..23 \n KeepAlive = r24",
         "ScalarAddS32(8) r24:s32 = r1, r1"},
        {"a sum of a product on early generations",
         "ScalarMultiplyWideS32 r20, r5, r21 = r1, r1 \n ScalarAddS32 r6 = r5, r1 \n KeepAlive = r6",
         "ScalarMultiplyAddS32(8) r6:s32, r22:s32 = r1, r1, r1", RenderCoreFamily::FamA},
    });
    // (r1 + 3 + 4) << 2 equals (r1 << 2) + 28, and 28 is 0x1c. With the constant at the end, a
    // later sum could take it in.
    Check({{"constants that end a sum",
            "ScalarAddS32 r5 = r1, 3 \n ScalarAddS32 r6 = r5, 4 \n ScalarShiftLeft r7 = r6, 2 \n KeepAlive = "
            "r7",
            "ScalarShiftLeft(8) r8:b32 = r1, 0x2\n  ScalarAddS32(8) r7:s32 = r8, 0x1c"}},
          RewriteRound::First);
    // The low 16 bits of a product depend on the low 16 bits of its factors alone, so a factor may
    // be cut to a word when no more than a word or byte of the result is read. Otherwise the
    // factor has to fit a signed word: a shift right by 17 leaves at most 32767, as does a mask of
    // 0x7fff, and -3 fits with its sign. The factor that is a word goes second, whichever side it
    // was on.
    Check(
        {
            {"a product of which a word is read",
             "ScalarMultiplyWideU32 r20, r5, r21 = r3, r4 \n ScalarAnd r6 = r5, 0xffff \n KeepAlive = r6",
             "ScalarMultiplyAddS32ByS16(8) r5:s32 = r3, r4, 0x0"},
            {"and one of which a byte is, as a float",
             "ScalarMultiplyAddU32 r5, r20 = r3, r4, r1 \n ScalarU8ToF32 r6 = r5 \n KeepAlive = r6",
             "ScalarMultiplyAddS32ByS16(8) r5:s32 = r3, r4, r1"},
            {"a factor that is a word",
             "ScalarS16ToS32 r5 = r4 \n ScalarMultiplyAddS32 r6, r20 = r5, r3, 7 \n KeepAlive = r6",
             "ScalarMultiplyAddS32ByS16(8) r6:s32 = r3, r5, 0x7"},
            {"the upper word",
             "ScalarShiftRightSigned r5 = r4, 16 \n ScalarMultiplyWideS32 r20, r6, r21 = r3, r5 \n "
             "KeepAlive = r6",
             "ScalarMultiplyAddS32ByS16(8) r6:s32 = r3, r5, 0x0"},
            {"most of it, which one channel has for all",
             "ScalarShiftRight r5 = r4, 17 \n ScalarMultiplyWideS32 r20, r6, r21 = r3, r5[2] \n "
             "KeepAlive = r6",
             "ScalarMultiplyAddS32ByS16(8) r6:s32 = r3, r5[2], 0x0"},
            {"what a mask leaves of it",
             "ScalarAnd r5 = r4, 0x7fff \n ScalarMultiplyWideU32 r20, r6, r21 = r3, r5 \n KeepAlive = r6",
             "ScalarMultiplyAddS32ByS16(8) r6:s32 = r3, r5, 0x0"},
            {"a negative constant", "ScalarMultiplyWideS32 r20, r6, r21 = r3, -3 \n KeepAlive = r6",
             "ScalarMultiplyAddS32ByS16(8) r6:s32 = r3, 0xfffffffd, 0x0"},
        },
        RewriteRound::Last);
}

// A comparison can write a mask and a flag at once. Code that tests the mask later makes a second
// flag, which the first one can replace.
TEST(Rewriting, ReadsFlagsOfFormerCompares)
{
    // Writes both forms of r4 < r3: r5 is all ones or zero, and r9 is the flag. Each case below
    // tests r5 or something made from it.
    const std::string mask = "ScalarCompare r5; r9 = r4, r3 {less} \n ";
    // Testing r5 for not equal to 0 gives r9 back, and for equal its inverse. ~r5 & 1 is 0 where
    // r9 is set and 1 elsewhere, so it asks for the inverse, too. r5 & r1 can be 0 although r9 is
    // set, wherever r1 has no bits, so r10 stays.
    const struct
    {
        // Printed when the expected text isn't found.
        const char* what;
        // Has to define r6, which the loop below keeps alive.
        const char* program;
        // In the first case it ends with a line break, so that a select with "{inverse}" behind r9
        // doesn't match by accident.
        const char* expected;
    } cases[] = {
        {"tested again", "ScalarCompareS32 ; r10 = r5, 0 {not equal} \n ScalarSelect r6:f32 = r2, r3; r10",
         "ScalarSelect(8) r6:f32 = r2, r3; r9\n"},
        {"for the opposite", "ScalarCompareS32 ; r10 = r5, 0 {equal} \n ScalarSelect r6:f32 = r2, r3; r10",
         "ScalarSelect(8) r6:f32 = r2, r3; r9 {inverse}"},
        {"behind a negation and a mask",
         "ScalarNot r7 = r5 \n ScalarAnd r8 = r7, 1 \n ScalarCompareS32 ; r10 = r8, 0 {not equal} \n "
         "ScalarSelect r6:f32 = r2, r3; r10",
         "ScalarSelect(8) r6:f32 = r2, r3; r9 {inverse}"},
        {"not where nothing is left",
         "ScalarAnd r8 = r5, r1 \n ScalarCompareS32 ; r10 = r8, 0 {not equal} \n "
         "ScalarSelect r6:f32 = r2, r3; r10",
         "r2, r3; r10"},
    };
    for (const auto& c : cases)
        EXPECT_THAT(
            Rewritten(kValuesToRewrite + mask + c.program + "\n KeepAlive = r6", RewriteRound::Second),
            HasSubstr(c.expected))
            << c.what;
}

// Vector instructions that write some components each and could be one.
TEST(Rewriting, JoinsWritesOfComponents)
{
    // r2 is a float vector on which the programs below build, so their registers start at r3.
    const char* start = "ChannelIndex r1 \n Vec4U32ToF32 r2 = r1 \n ";
    // Passes true for vector code and runs the second round.
    const auto check = [start](const char* program, const char* expected) {
        EXPECT_THAT(Rewritten(std::string(start) + program, RewriteRound::Second, true), HasSubstr(expected));
    };
    // The second write takes z and w of r2.wzyx, which are y and x. Together with x and y from the
    // first, the joined source is r2.xyyx.
    check("Vec4Multiply r3.xy = r2, r2 \n Vec4Multiply r4.zw = r2.wzyx, r2, old r3.xy \n KeepAlive = r4",
          "Vec4Multiply(8) r4:f32 = r2.xyyx, r2");
    // A product and a sum can't be one instruction, so the second one still writes z and w alone.
    check("Vec4Multiply r3.xy = r2, r2 \n Vec4Add r4.zw = r2, r2, old r3.xy \n KeepAlive = r4",
          "Vec4Add(8) r4.zw");
    // max(max(r2, 2), 5) is max(r2, 5), for the two components that are read; 0x40a00000 is 5.0.
    check("Vec4Maximum r3 = r2, 2.0 \n Vec4Maximum r4.xy = r3.xy, 5.0 \n KeepAlive = r4.xy",
          "Vec4Maximum(8) r4.xy:f32 = r2.xyyy, 0x40a00000");
    // Two of the constant's four bytes are 0 and their products add nothing, so a dot product of
    // two components is enough.
    check("Vec4LoadPackedImmediate r3 = 0x30003000 \n Vec4Dot4 r4 = r2, r3 \n KeepAlive = r4",
          "Vec4Dot2(8) r4");
}

// They stand behind registers in native instructions, and the last component of source 0 isn't read.
TEST(Rewriting, KeepsConstantsBehindVectors)
{
    // The same start as in the test above; r2 is the one float vector at hand.
    const char* start = "ChannelIndex r1 \n Vec4U32ToF32 r2 = r1 \n ";
    // Vector code in the second round again.
    const auto check = [start](const char* program, const char* expected) {
        EXPECT_THAT(Rewritten(std::string(start) + program, RewriteRound::Second, true), HasSubstr(expected));
    };
    // With 1.0 as source 0 the homogeneous form would give the same sum, as it takes that source's
    // last component for 1. But the constant would then stand in front of the register, so the
    // instruction stays as it is.
    check("Vec4Dot4 r4 = r2, 1.0 \n KeepAlive = r4", "Vec4Dot4(8) r4:f32 = r2, 0x3f800000");
    // The sum adds r2.w, so r2 would have to be source 1 and the constant 2.0 source 0, which
    // isn't possible. The addition remains.
    check("Vec4Dot3 r3.x = r2, 2.0 \n Vec4Add r4.x = r3.x, r2.w \n KeepAlive = r4.x",
          "Vec4Add(8) r4.x:f32 = r3.xxxx, r2.wwww");
    // x*x + y*y + z*z + w is what the homogeneous form computes when both of its sources are r2.
    check("Vec4Dot3 r3.x = r2, r2 \n Vec4Add r4.x = r3.x, r2.w \n KeepAlive = r4.x",
          "Vec4DotHomogeneous(8) r4.x:f32 = r2, r2");
    // The same with three components written, each of which adds w.
    check("Vec4Dot3 r3 = r2, r2 \n Vec4Add r4.xyz = r3, r2.wwww \n KeepAlive = r4.xyz",
          "Vec4DotHomogeneous(8) r4.xyz:f32 = r2, r2");
    // Here y adds r2.z where x and z add r2.w. The homogeneous form adds one value to all
    // components, so it can't replace this sum.
    check("Vec4Dot3 r3 = r2, r2 \n Vec4Add r4.xyz = r3, r2.wzww \n KeepAlive = r4.xyz",
          "Vec4Add(8) r4.xyz:f32 = r3, r2.wzww");
}

// What the scalar path does to each element of a register it does once to all.
TEST(Rewriting, GathersSiblings)
{
    // One ScalarExp2 of the whole of r2 replaces those of its elements 1 and 3, which are then
    // read from r9. It carries {no-mask} because the elements are needed whichever channels are
    // running.
    EXPECT_THAT(Rewritten(std::string(kValuesToRewrite) + R"(
                    ScalarExp2 r5 = r2[1]
                    ScalarExp2 r6 = r2[3]
                    ScalarAdd r7 = r4, r5
                    ScalarAdd r8 = r7, r6
                    KeepAlive = r8)",
                          RewriteRound::Second),
                HasSubstr("ScalarExp2(8) r9:f32 = r2 {no-mask}\n  ScalarAdd(8) r7:f32 = r4, r9[1]"));
    // v * (a, b) * c multiplies the constants, whichever comes first.
    for (const char* program : {R"(
                    ScalarMultiply r5 = r3[5], r4
                    ScalarMultiply r6 = r2[1], r5
                    ScalarMultiply r7 = r3[5], r2
                    ScalarMultiply r8 = r2[2], r7
                    KeepAlive = r6
                    KeepAlive = r8)",
                                R"(
                    ScalarMultiply r5 = r2[1], r4
                    ScalarMultiply r6 = r3[5], r5
                    ScalarMultiply r7 = r2[2], r2
                    ScalarMultiply r8 = r3[5], r7
                    KeepAlive = r6
                    KeepAlive = r8)"})
        EXPECT_THAT(Rewritten(std::string(kValuesToRewrite) + program, RewriteRound::Second),
                    HasSubstr("ScalarMultiply(8) r9:f32 = r2, r3[5] {no-mask}\n  "
                              "ScalarMultiply(8) r6:f32 = r9[1], r4"));
    // Precise instructions stay, so that one more would save nothing.
    EXPECT_THAT(Rewritten(std::string(kValuesToRewrite) + R"(
                    ScalarExp2 r5 = r2[1] {precise}
                    ScalarExp2 r6 = r2[3] {precise}
                    ScalarAdd r7 = r5, r6
                    KeepAlive = r7)",
                          RewriteRound::Second),
                HasSubstr("ScalarAdd(8) r7:f32 = r5, r6"));
}

// Each power by its products, roots and reciprocals, within what it may cost.
TEST(Rewriting, ExpandsPowers)
{
    // Each exponent runs alone, and the numbers must match whether or not the power was expanded.
    // With squarings, x^7 takes a handful of products and x^5.5 is x^5 times a root, whereas 2000
    // needs ten squarings before its other products.
    for (const float exponent : {0.0f, 1.0f, -1.0f, 0.5f, -0.5f, 2.0f, 5.5f, -3.0f, 7.0f, 0.25f, 2000.0f}) {
        SCOPED_TRACE(exponent);
        // std::to_string writes six decimals, which is exact for these exponents: 0.25 becomes
        // 0.250000.
        const ProgramOfPath program(std::string(kValuesToRewrite) + "ScalarPower r5 = r3, " +
                                        std::to_string(exponent) + " \n KeepAlive = r5",
                                    false);
        // Sets the budget to 1 as well, which is why its own value has to follow this loop.
        for (uint32_t& option : program->options.values)
            option = 1;
        // The limit for which the outcome below is stated. Another value could move exponents from
        // one side to the other.
        program->options[CompileOption::PowerBudget] = 6;
        // Taken before the pass, which replaces the power in place.
        const std::string before = TestTools::Behaviour(*program);
        // An ASSERT, as comparing numbers after a failed pass would only add noise.
        ASSERT_TRUE(Ok(RunPass<CRewritePass>(*program, RewriteRound::Second)));
        TestTools::ExpectSameNumbers(TestTools::Behaviour(*program), before);
        // Looks for any instruction with Power in its printed name, so a power that was moved or
        // renumbered still counts as not expanded.
        const bool isExpanded = TestTools::ToText(program.Graph()).find("Power") == std::string::npos;
        // Of these exponents, 0.25 and 2000 keep their power. Both directions are checked: an
        // expansion that goes missing fails as much as one too many.
        EXPECT_EQ(isExpanded, exponent != 0.25f && exponent != 2000.0f);
    }
}

// Multiply-adds read no constants.
TEST(Rewriting, JoinsProductsOfElements)
{
    // Builds r2[1] * (r3[5] * 2) with a second chain that starts as r3[5] * 3. The argument is the
    // last step of that chain; it reads r7 and has to define r8.
    const auto products = [](const std::string& second) {
        return Rewritten(std::string(kValuesToRewrite) +
                             "ScalarMultiply r5 = r3[5], 2.0 \n ScalarMultiply r6 = r2[1], r5 \n "
                             "ScalarMultiply r7 = r3[5], 3.0 \n " +
                             second + " \n KeepAlive = r6 \n KeepAlive = r8",
                         RewriteRound::Second);
    };
    // r9 holds r2 * r3[5] for both chains, so each is left with a product of one element and its
    // constant: 0x40000000 is 2.0 and 0x40400000 is 3.0.
    EXPECT_THAT(products("ScalarMultiply r8 = r2[2], r7"),
                HasSubstr("ScalarMultiply(8) r6:f32 = r9[1], 0x40000000\n  "
                          "ScalarMultiply(8) r8:f32 = r9[2], 0x40400000"));
    // To use r9 here, the multiply-add would have to read the constant 3.0 itself, so it keeps r7.
    EXPECT_THAT(products("ScalarMultiplyAdd r8 = r2[2], r7, r4"),
                HasSubstr("ScalarMultiplyAdd(8) r8:f32 = r2[2], r7, r4"));
}

// What a loop doesn't change comes together.
TEST(Rewriting, JoinsInvariants)
{
    // r4 changes from round to round, while r2 and r3 come from before the loop. In each case the
    // two of them, or one and a constant, meet in r10, and r4 is used just once.
    const struct
    {
        const char* steps; // from r4 to r6
        // Signs have to come out right, too: r3 - (2 + r4) becomes -r4 + (r3 - 2), where
        // 0xc0000000 is -2.0.
        const char* expected;
    } cases[] = {
        {"ScalarAdd r5 = r4, r3 \n ScalarAdd r6 = -r2, r5",
         "ScalarAdd(8) r10:f32 = r3, -r2\n  ScalarAdd(8) r6:f32 = r4, r10"},
        {"ScalarAdd r5 = r4, r3 \n ScalarAdd r6 = r2, -r5",
         "ScalarAdd(8) r10:f32 = -r3, r2\n  ScalarAdd(8) r6:f32 = -r4, r10"},
        {"ScalarAdd r5 = 2.0, r4 \n ScalarAdd r6 = -r5, r3",
         "ScalarAdd(8) r10:f32 = r3, 0xc0000000\n  ScalarAdd(8) r6:f32 = -r4, r10"},
        {"ScalarMultiply r5 = -r3, r4 \n ScalarMultiply r6 = -r5, r2",
         "ScalarMultiply(8) r10:f32 = -r3, r2\n  ScalarMultiply(8) r6:f32 = -r4, r10"},
    };
    // A counter in r7 and r8 ends the loop, apart from the values under test. r6 feeds the Phi and
    // is read behind the loop, so it can't be dropped.
    for (const auto& c : cases)
        EXPECT_THAT(Rewritten(R"(
        b0 -> b1
          ChannelIndex r1
          ScalarU32ToF32 r2 = r1
          ScalarExp2 r3 = r2
        b1 loop 1 -> b1, b2
          Phi r4 = r2, r6
          Phi r7 = r1, r8
          )" + std::string(c.steps) +
                                  R"(
          ScalarAddS32 r8 = r7, 1
          ScalarCompareS32 ; r9 = r8, 9 {less}
          LoopEndConditional = 0; r9
        b2
          KeepAlive = r6)",
                              RewriteRound::First),
                    HasSubstr(c.expected));
}

// Comparisons that can look at an earlier value, be joined with the select that reads them, or be
// dropped because the outcome is the same either way.
TEST(Rewriting, SimplifiesCompares)
{
    // r4 * r4 > 0 asks whether |r4| > 0, and r1 + 0xfffffffd, which is r1 - 3, is 0 just where r1
    // is 3. r1 + 3 = 8 becomes r1 = 5, if nobody else needs the sum. An interpolation by r2 = 0 is
    // r3, so a select that picks r3 there changes nothing. r1 holds integers, so a float select of
    // it needs a reader that takes it as a float, such as the sum with r4. A predicate can be
    // inverted, but not on a comparison, and not while something else reads r10 as well.
    Check({
        {"of a square",
         "ScalarMultiply r5 = r4, r4 \n ScalarCompare ; r9 = r5, 0 {greater} \n FlagToInteger r10 = ; r9 \n "
         "KeepAlive = r10",
         "r9 = |r4|, 0x0 {greater}"},
        {"on the other side",
         "ScalarMultiply r5 = r4, r4 \n ScalarCompare ; r9 = 0, -r5 {less} \n FlagToInteger r10 = ; r9 \n "
         "KeepAlive = r10",
         "r9 = -|r4|, 0x0 {greater}"},
        {"with its opposite",
         "ScalarMultiply r5 = r4, r4 \n ScalarCompare ; r9 = r5, -r5 {greater} \n FlagToInteger r10 = ; r9 "
         "\n "
         "KeepAlive = r10",
         "r9 = |r4|, 0x0 {greater}"},
        {"of one channel's square",
         "ScalarMultiply r5 = r4, r4 \n ScalarCompare ; r9 = r5[3], 0 {greater} \n FlagToInteger r10 = ; r9 "
         "\n "
         "KeepAlive = r10",
         "r9 = |r4[3]|, 0x0 {greater}"},
        {"of an unsigned sum",
         "ScalarAddU32 r5 = r1, 0xfffffffd \n ScalarCompareU32 ; r9 = r5, 0 {greater} \n "
         "FlagToInteger r10 = ; r9 \n KeepAlive = r10",
         "r9 = r1, 0x3 {not equal}"},
        {"of one that can't be below zero",
         "ScalarAddU32 r5 = r1, r1 \n ScalarCompareU32 ; r9 = r5, 0 {greater or equal} \n "
         "FlagToInteger r10 = ; r9 \n KeepAlive = r10",
         "r9 = r1, 0x0 {greater or equal}"},
        {"not of other products",
         "ScalarMultiply r5 = r4, r3 \n ScalarCompare ; r9 = r5, 0 {greater} \n FlagToInteger r10 = ; r9 \n "
         "KeepAlive = r10",
         "r9 = r5, 0x0 {greater}"},
        {"that only select",
         "ScalarCompare ; r9 = 0, r4 {greater} \n ScalarSelect r10:f32 = r3, r2; r9 \n KeepAlive = r10",
         "ScalarSelectByZeroCompare(8) r10:f32 = r3, r2, r4 {less}"},
        {"that select for a sum",
         "ScalarCompare ; r9 = 0, r4 {greater} \n ScalarSelect r10:f32 = r1, r2; r9 \n "
         "ScalarAdd r11 = r10, r4 \n KeepAlive = r11",
         "ScalarSelectByZeroCompare(8) r10:f32 = r1, r2, r4 {less}"},
        {"not that select what may be an integer",
         "ScalarCompare ; r9 = 0, r4 {greater} \n ScalarSelect r10:f32 = r1, r2; r9 \n KeepAlive = r10",
         "ScalarSelect(8) r10"},
        {"of a sum with a constant",
         "ScalarAdd r5 = r4, 3.0 \n ScalarCompare ; r9 = r5, 0 {equal} \n FlagToInteger r10 = ; r9 \n "
         "KeepAlive = r10",
         "r9 = r4, 0xc0400000 {equal}"},
        {"with the difference of constants",
         "ScalarAddS32 r5 = r1, 3 \n ScalarCompareS32 ; r9 = r5, 8 {equal} \n FlagToInteger r10 = ; r9 \n "
         "KeepAlive = r10",
         "r9 = r1, 0x5 {equal}"},
        {"not where the sum stays",
         "ScalarAddS32 r5 = r1, 3 \n ScalarCompareS32 ; r9 = r5, 8 {equal} \n FlagToInteger r10 = ; r9 \n "
         "KeepAlive = r10 \n KeepAlive = r5",
         "r9 = r5, 0x8 {equal}"},
        {"beside an interpolation",
         "ScalarCompare ; r9 = r2, 0 {equal} \n ScalarInterpolate r5 = r2, r4, r3 \n "
         "ScalarSelect r6:f32 = r3, r5; r9 \n KeepAlive = r6",
         "ScalarMove(8) r6:f32 = r5"},
        {"that asks for the opposite, for a predicate",
         "ScalarCompare r5; r9 = r2, r3 {less} \n ScalarCompareU32 ; r10 = r5, 0 {equal} \n "
         "ScalarAdd r6 = r2, r3, old r4; r10 {predicated} \n KeepAlive = r6",
         "ScalarAdd(8) r6:f32 = r2, r3, old r4; r9 {inversely predicated}"},
        {"not for a comparison, which has no opposite predicate",
         "ScalarCompare r5; r9 = r2, r3 {less} \n ScalarCompareU32 ; r10 = r5, 0 {equal} \n "
         "ScalarCompare r6; r11 = r2, r4; r10 {predicated} {less} \n KeepAlive = r6",
         "r2, r4; r10 {predicated}"},
        {"not for what reads the flag itself, too",
         "ScalarCompare r5; r9 = r2, r3 {less} \n ScalarCompareU32 ; r10 = r5, 0 {equal} \n "
         "ScalarAdd r6 = r2, r3, old r4; r10 {predicated} \n FlagToInteger r11 = ; r10 \n KeepAlive = r6 \n "
         "KeepAlive = r11",
         "ScalarAdd(8) r6:f32 = r2, r3, old r4; r10 {predicated}"},
        {"not with other numbers",
         "ScalarCompare ; r9 = 0.5, r4 {greater} \n ScalarSelect r10:f32 = r3, r2; r9 \n KeepAlive = r10",
         "ScalarSelect(8) r10"},
    });
}

// The vector side of ReadsFlagsOfFormerCompares. Flags have components here, so it matters which
// ones were compared and which one is read.
TEST(Rewriting, ReadsFlagsOfFormerVectorCompares)
{
    // The branch reads r10.z. It may use r9.z when the whole of r5 is tested, and r9.y when the
    // test reads r5.y for all components. Where r10 writes x alone, its z is still that of r8, so
    // r9 can't stand in.
    const struct
    {
        // Added to the message when a case fails.
        const char* what;
        // Leaves a mask in r5 and flags in r9. In the third case r5 takes its y from r4, and the
        // rule has to look through the write of x to find the comparison.
        const char* compare;
        // Has to define r10, whose z decides the branch.
        const char* test;
        // Names the flag that the branch reads in the end, with the component spread over all four
        // places.
        const char* expected;
    } cases[] = {
        {"all components", "Vec4CompareU32 r5; r9 = r1, r2 {less}",
         "Vec4CompareS32 ; r10 = r5, 0 {not equal}", "If(8) = 0x0, 0x0; r9.zzzz"},
        {"one for all", "Vec4CompareU32 r5; r9 = r1, r2 {less}", "Vec4CompareS32 ; r10 = r5.y, 0 {not equal}",
         "If(8) = 0x0, 0x0; r9.yyyy"},
        {"behind the write of another component",
         "Vec4CompareU32 r4.y; r9.y = r1, r2 {less} \n Vec4AddS32 r5.x = r1, r2, old r4.y",
         "Vec4CompareS32 ; r10 = r5.y, 0 {not equal}", "If(8) = 0x0, 0x0; r9.yyyy"},
        {"not where they ask for the opposite", "Vec4CompareU32 r5; r9 = r1, r2 {less}",
         "Vec4CompareS32 ; r10 = r5, 0 {equal}", "If(8) = 0x0, 0x0; r10.zzzz"},
        {"not of a component that wasn't compared", "Vec4CompareU32 r5.y; r9.y = r1, r2 {less}",
         "Vec4CompareS32 ; r10 = r5, 0 {not equal}", "If(8) = 0x0, 0x0; r10.zzzz"},
        {"not where other flags stay", "Vec4CompareU32 r5; r9 = r1, r2 {less}",
         "Vec4CompareU32 ; r8 = r1, 2 {less} \n Vec4CompareS32 ; r10.x = r5, 0; old r8.yzw {not equal}",
         "If(8) = 0x0, 0x0; r10.zzzz"},
    };
    // The branch is what reads the flag. Both ways meet in b2, so the rest of the program doesn't
    // depend on the choice.
    for (const auto& c : cases)
        EXPECT_THAT(Rewritten("b0 -> b1, b2 \n ChannelIndex r1 \n Vec4ShiftRight r2 = r1, 1 \n " +
                                  std::string(c.compare) + "\n" + c.test +
                                  "\n If = 0, 0; r10.z \n b1 -> b2 \n KeepAlive = r1 \n b2 \n KeepAlive = r2",
                              RewriteRound::Second, true),
                    HasSubstr(c.expected))
            << c.what;
}

// Moves, conversions and indexed reads whose result is already there in a register.
TEST(Rewriting, FindsMovesThatChangeNothing)
{
    // An offset counts bytes: 12 / 4 is element 3. In the run r20..21 an offset of 36 passes the
    // 32 bytes of the first register and reaches byte 4, element 1, of the second. A channel that
    // others read as a register becomes BroadcastElement rather than an operand. Taking the lowest
    // byte twice is once enough, unless a predicate lets r4 through with its upper bytes, as in
    // the row with an old value.
    Check({
        {"conversions", "ScalarU32ToS32 r5 = r1 \n KeepAlive = r5", "TypedMove(8) r5"},
        {"integers", "ScalarMove r5:s32 = r1 \n KeepAlive = r5", "TypedMove(8) r5:s32 = r1"},
        {"not floats", "ScalarMove r5:f32 = r1 \n KeepAlive = r5", "ScalarMove(8) r5:f32 = r1"},
        {"bytes", "UnpackByteLowest r5 = r1 \n UnpackByteLowest r6 = r5 \n KeepAlive = r6",
         "UnpackByteLowest(8) r5 = r1\n  KeepAlive(8) = r5"},
        {"not bytes beside an old value",
         "ScalarCompareU32 ; r10 = r1, 3 {less} \n ScalarAnd r5 = r3, 0xff, old r4; r10 {predicated} \n "
         "UnpackByteLowest r6 = r5 \n KeepAlive = r6",
         "UnpackByteLowest(8) r6 = r5"},
        {"a known channel", "ChannelRead r5 = r1[3], 0 \n ScalarAdd r6 = r5, r4 \n KeepAlive = r6",
         "r6:f32 = r1[3], r4"},
        {"a known channel of sixteen that others need",
         "ChannelRead(16) r5 = r1[3], 0 \n RegisterMove r6 = r5 \n KeepAlive = r6",
         "BroadcastElement(8) r5 = r1[3]"},
        {"a known offset", "ScalarIndexedRead r5 = r1, 12 \n ScalarAdd r6 = r5, r4 \n KeepAlive = r6",
         "r6:f32 = r1[3], r4"},
        {"a copy that others need", "ScalarIndexedRead r5 = r1, 12 \n RegisterMove r6 = r5 \n KeepAlive = r6",
         "BroadcastElement(8) r5:u32 = r1[3]"},
        {"a run of registers",
         "RegisterJoin r20..21 = r1, r2 \n ScalarIndexedRead r5 = r20..21, 36 \n ScalarAdd r6 = r5, r4 \n "
         "KeepAlive = r6",
         "r6:f32 = r22[1], r4"},
    });
}

// A merge that unpacks a byte stays: others may read the dword as a float.
TEST(Rewriting, DropsMergesOfOneValue)
{
    // Two ways lead to b2, one of them through b1, and both bring the same register to the Phi. r3
    // is stored as a byte, so that a merge into a dword has to widen it.
    constexpr const char* kBranch = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarMove r3:u32/byte = r1
          ScalarCompareU32 ; r20 = r1, 3 {less}
          If = 0, 0; r20
        b1 -> b2
          KeepAlive = r1
        b2
          )";
    // The first merge goes and its reader takes r1. In the second the expected text shows that
    // something still reads r2, the merge's own result.
    for (const auto& [merge, expected] :
         {std::pair("Phi r2 = r1, r1 \n KeepAlive = r2", "b2\n  KeepAlive(8) = r1"),
          {"Phi r2:u32 = r3/byte, r3/byte \n ScalarF32ToS32 r4 = r2 \n KeepAlive = r4", "= r2\n"}})
        EXPECT_THAT(Rewritten(std::string(kBranch) + merge, RewriteRound::Last), HasSubstr(expected));
}

// Two word constants can share a dword when their readers take one element each and may start at
// the second word.
TEST(Rewriting, KeepsTwoNarrowConstantsInOneRegister)
{
    // As half floats 0.5 is 0x3800 and 0.3 is 0x34cd. With the first in the low word the shared
    // register holds 0x34cd3800.
    const std::string moves = std::string(kValuesToRewrite) + "ScalarMove r5:f32/word = 0.5 {no-mask} \n "
                                                              "ScalarMove r6:f32/word = 0.3 {no-mask} \n ";
    // The same with integers: 5 below and 6 above make 0x60005.
    const std::string integers = std::string(kValuesToRewrite) + "ScalarMove r5:s32/word = 5 {no-mask} \n "
                                                                 "ScalarMove r6:s32/word = 6 {no-mask} \n ";
    // Where the constants are joined, both are read from r8, as r8<0> and r8<1>. The other cases
    // still show the move of r5.
    const struct
    {
        const char* what;
        // Starts with one pair of moves and ends in the definition of r7, which the loop keeps
        // alive.
        std::string program;
        const char* expected;
        // FamD by default, unlike in the tables for Check; cases for FamC say so.
        RenderCoreFamily family = RenderCoreFamily::FamD;
    } cases[] = {
        {"", moves + "ScalarMultiplyAdd r7 = r4, r5[0]/word, r6[0]/word",
         "ScalarLoadRawImmediate(8) r8:u32 = 0x34cd3800 {no-mask}\n"
         "  ScalarMultiplyAdd(8) r7:f32 = r4, r8<0>[0]/word, r8<1>[0]/word"},
        {"not what somebody reads whole", moves + "ScalarMultiplyAdd r7 = r4, r5[0]/word, r6/word",
         "ScalarMove(8) r5"},
        {"not floats where they are rare", moves + "ScalarMultiply r7 = r5[0]/word, r6[0]/word",
         "ScalarMove(8) r5", RenderCoreFamily::FamC},
        {"integers everywhere", integers + "ScalarAddS32 r7 = r5[0]/word, r6[0]/word",
         "ScalarLoadRawImmediate(8) r8:u32 = 0x60005 {no-mask}", RenderCoreFamily::FamC},
        {"not where three sources can't start at the second",
         integers + "ScalarBitExtractS32 r7 = r5[0]/word, r6[0]/word, r1", "ScalarMove(8) r5",
         RenderCoreFamily::FamC},
    };
    // Scalar code, hence the false before the family.
    for (const auto& c : cases)
        EXPECT_THAT(Rewritten(c.program + "\n KeepAlive = r7", RewriteRound::Second, false, c.family),
                    HasSubstr(c.expected))
            << c.what;
}

// An instruction can read one byte of a dword itself, which saves the conversion in front of it.
TEST(Rewriting, ReadsBytesWhereTheyLie)
{
    // Byte 2 is bits 16 to 23, written r1<2>. A mask of 0xff is byte 0, but 0x1ff covers nine bits
    // and needs its And. The float addition goes on reading r5.
    Check(
        {
            {"of a byte's conversion",
             "ScalarU8ToU32 r5 = r1<2> \n ScalarAddS32 r6 = r5, r1 \n KeepAlive = r6",
             "b0\n  ChannelIndex(8) r1:u32\n  ScalarAddS32(8) r6:s32 = r1<2>"},
            {"of a mask", "ScalarAnd r5 = r1, 0xff \n ScalarXor r6 = r1, r5 \n KeepAlive = r6",
             "ScalarXor(8) r6:b32 = r1, r1<0>"},
            {"of one byte of four",
             "UnpackByteThird r5 = r1 \n ScalarCompareU32 ; r6 = r5, 7 {less} \n "
             "ScalarSelect r7 = r1, 3; r6 \n KeepAlive = r7",
             "ScalarCompareU32(8); r6 = r1<2>"},
            {"not of a wider mask", "ScalarAnd r5 = r1, 0x1ff \n ScalarXor r6 = r1, r5 \n KeepAlive = r6",
             "ScalarXor(8) r6:b32 = r1, r5"},
            {"not for numbers with a fraction",
             "ScalarU8ToU32 r5 = r1<2> \n ScalarAdd r6 = r5, r4 \n KeepAlive = r6",
             "ScalarAdd(8) r6:f32 = r5, r4"},
        },
        RewriteRound::Last);
}

// Saturation, packing and signs make something else of a value on its way. Each program does what it did.
TEST(Rewriting, SeesWhatBecameOfAValue)
{
    // r5 is all ones or zero as a dword. Cases that start with it take bits of r5 and test them
    // into r11.
    const std::string truth = "ScalarCompareS32 r5; r9 = r1, 3 {less} \n ";
    // The same truth value kept in a word.
    const std::string shortTruth = "ScalarCompareS32 r5/word; r9 = r1, 3 {less} \n ";
    // Makes the flag r11 visible in a number: r2 where it is set and r3 elsewhere.
    const std::string select = "\n ScalarSelect r7:f32 = r2, r3; r11 \n KeepAlive = r7";
    // No text is expected, since several rewrites would be right. Some traps in numbers: 0x12345
    // read as a word is 0x2345; the sign bit of a mask is -0.0 as a float and so equals 0; bit 16
    // of a result is lost when a word is stored; and the byte kept from r3 >> 16 has none of the
    // bits above it.
    const struct
    {
        // Goes into the trace, as Rewritten's own messages don't know the case.
        const char* what;
        std::string program;
        // FamA for the sum behind a product, as early generations fuse the two; a saturating sum
        // is the trap there.
        RenderCoreFamily family = RenderCoreFamily::FamC;
    } cases[] = {
        {"a move that saturates, read by element",
         "ScalarMove r5:f32/word.sat = r3 {no-mask} \n BroadcastElement r6/word = r5[3]/word \n "
         "RegisterMove r7 = r6 \n KeepAlive = r7"},
        {"a short move, read by element",
         "ScalarMove r5:f32/word = r3 {no-mask} \n BroadcastElement r6:f32/word = r5[3]/word \n "
         "RegisterMove r7/word = r6/word \n KeepAlive = r7/word"},
        {"a short move of a word, read by element",
         "ScalarMove r5:s32/word = r3<1>/word {no-mask} \n BroadcastElement r6:s32/word = r5[3]/word \n "
         "RegisterMove r7/word = r6/word \n KeepAlive = r7/word"},
        {"a short move whose element becomes long",
         "ScalarMove r5:f32/word = r3 {no-mask} \n BroadcastElement r6 = r5[3]/word \n "
         "RegisterMove r7 = r6 \n KeepAlive = r7"},
        {"a constant that saturates as an integer",
         "ScalarMove r5:s32.sat = 0x40000000 \n ScalarMaximumS32 r6 = r1, r5 \n ScalarMaximumS32 r7 = r6, 5 "
         "\n KeepAlive = r7"},
        {"a constant of which only a word is read",
         "ScalarMove r5:s32 = 0x12345 \n ScalarMaximumS32 r6 = r1, 3 \n ScalarMaximumS32 r7 = r6, r5/word \n "
         "KeepAlive = r7"},
        {"a sum that saturates behind a product",
         "ScalarMultiplyWideS32 r20, r5 = r1, 0x7fffffff \n ScalarAddS32 r6:s32.sat = r5, r1 \n "
         "KeepAlive = r6",
         RenderCoreFamily::FamA},
        {"the opposite of a byte", "ScalarU8ToU32 r5 = r1<0> \n ScalarAnd r6 = -r5, 255 \n KeepAlive = r6"},
        {"a shifted value of which a byte is kept",
         "ScalarShiftRight r5:u32/byte = r3, 16 \n ScalarAnd r6 = r5/byte, 0xffff \n KeepAlive = r6"},
        {"the sign of a truth value, which is a zero as a float",
         truth + "ScalarAnd r6 = r5, 0x80000000 \n ScalarCompare ; r11 = r6, 0 {not equal}" + select},
        {"a bit that a short truth value hasn't",
         shortTruth + "ScalarAnd r6 = r5/word, 0x10000 \n ScalarCompareU32 ; r11 = r6, 0 {not equal}" +
             select},
        {"a bit of a truth value that isn't kept",
         truth + "ScalarAnd r6:u32/word = r5, 0x10000 \n ScalarCompareU32 ; r11 = r6/word, 0 {not equal}" +
             select},
    };
    // The returned text isn't looked at; Rewritten's own checks decide.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Rewritten(kValuesToRewrite + c.program, RewriteRound::Second, false, c.family);
    }
    // Stands outside the loop, so it covers the vector program that follows.
    SCOPED_TRACE("a zero beside older components");
    // r5 has a zero in x and values of r1 in y, z and w. Comparing r6 with it is a test against
    // zero in x alone, so flags r9 can't be taken for the whole of r11.
    Rewritten("ChannelIndex r1 \n Vec4ShiftRight r3 = r1, 1 \n Vec4Move r5.x:s32 = 0, old r1.yzw \n "
              "Vec4CompareU32 r6; r9 = r1, r3 {less} \n Vec4CompareS32 ; r11 = r6, r5 {not equal} \n "
              "Vec4Select r7 = r1, r3; r11 \n KeepAlive = r7",
              RewriteRound::Second, true);
}

TEST(Rewriting, LeavesExactComputationsAlone)
{
    // Twice r4 and once more, which SavesMultiplications expects to become one product with 3.0.
    // The {precise} on the second sum is the difference.
    const std::string text = std::string(kValuesToRewrite) +
                             "ScalarAdd r5 = r4, r4 \n ScalarAdd r6 = r5, r4 {precise} \n KeepAlive = r6";
    // The sum may not be regrouped, so it is still there as an addition.
    EXPECT_THAT(Rewritten(text, RewriteRound::Second), HasSubstr("ScalarAdd(8) r6"));
}

// What is no number is neither less nor more: where the opposite is asked for, pixels would be discarded that
// fail neither comparison. Only OpenGL lets them.
TEST(Rewriting, ComparesAtOnceWherePixelsAreDiscarded)
{
    using enum COMPILER_CLIENT_TYPE;
    // Two comparisons in a row, the second of which tests the mask of the first, with the client
    // that the program is compiled for.
    struct Case
    {
        // The condition of r3 against 2.0 and the condition of its mask r5 against 0. Either text
        // may start with {precise}.
        std::string comparison, test;
        COMPILER_CLIENT_TYPE client;
        // Either the single comparison of r3 with 2.0, whose bits are 0x40000000, or the text in
        // both.
        std::string found;
    };
    // The second comparison still reads r5, so both of them remain.
    const std::string both = " = r5, 0x0; r9";
    // Testing for {equal} asks for the opposite. If r3 is no number, r3 < 2 is false and its
    // opposite true, but r3 >= 2 is false as well. Equal and not equal are true opposites even
    // then, so the first case folds for either client. Testing for {not equal} asks for the same
    // condition again and loses nothing, which is why {precise} doesn't prevent it.
    for (const Case& c :
         {Case{"{equal}", "{equal}", Direct3D10, " = r3, 0x40000000; r9 {predicated} {not equal}"},
          {"{less}", "{equal}", Direct3D10, both},
          {"{less}", "{equal}", OpenGL, " = r3, 0x40000000; r9 {predicated} {greater or equal}"},
          {"{precise} {less}", "{equal}", OpenGL, both},
          {"{less}", "{not equal}", Direct3D10, " = r3, 0x40000000; r9 {predicated} {less}"},
          {"{precise} {less}", "{not equal}", Direct3D10,
           " = r3, 0x40000000; r9 {precise} {predicated} {less}"}}) {
        // Built by hand instead of through Rewritten, because the client has to be set between
        // reading the program and running the pass. r9 predicates the second comparison.
        TestTools::ProgramOfPath program = TestTools::ProgramToRewrite(
            std::string(kValuesToRewrite) +
                "ScalarCompareU32 ; r9 = r1, 5 {less} \n ScalarCompare r5; r10 = r3, 2.0 " + c.comparison +
                " \n ScalarCompareS32 r6; r11 = r5, 0; r9 {predicated} " + c.test +
                " \n ScalarSelect r7:f32 = r2, r3; r11 \n KeepAlive = r7",
            false, RenderCoreFamily::FamC);
        // Has to happen before TextAfter, which runs the pass.
        program->subject.client = c.client;
        EXPECT_THAT(TestTools::TextAfter<CRewritePass>(program, RewriteRound::Second), HasSubstr(c.found));
    }
}

// Another shader computes them, too, and both must come to the same bits. So does what decides how they are
// computed.
TEST(Rewriting, KeepsWhatInvariantOutputsComeFrom)
{
    // r8 comes from r2 or r7, and which of them it is depends on r10 and so on r5. r12 goes to
    // other places of the same message and has nothing to do with that choice. All three sums
    // could be fused with the product in front of them.
    const char* text = R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarU32ToF32 r2 = r1
          ScalarExp2 r3 = r2
          ScalarMultiply r4 = r2, r3
          ScalarAdd r5 = r4, r2
          ScalarCompare ; r10 = r5, 9.0 {less}
          If = 0, 0; r10
        b1 -> b2
          ScalarMultiply r6 = r3, r3
          ScalarAdd r7 = r6, r2
        b2
          Phi r8 = r2, r7
          ScalarMultiply r11 = r2, r2
          ScalarAdd r12 = r11, r3
          ScalarStageWrite r20..28 = r1, r8, r8, r8, r8, r12, r12, r12, r12)";
    // The same program both ways, so that the mark alone explains the difference.
    for (const bool isInvariant : {false, true}) {
        // Read anew for each turn, as the pass changes the graph.
        const ProgramOfPath program(text, false, RenderCoreFamily::FamC);
        // Turns on the rules that depend on an option, so that the fusions could happen at all.
        for (uint32_t& option : program->options.values)
            option = 1;
        // The bits count the sources of the message: bits 1 to 4 are the four uses of r8, while r1
        // is source 0 and r12 fills 5 to 8. Register 20 is the first of the run that the message
        // defines, and so leads to it.
        As<CIRScalarStageMessage>(*program->chains.Definition(20)).unfoldedSources =
            isInvariant ? 0b11110 : 0;
        const std::string after = TestTools::TextAfter<CRewritePass>(program, RewriteRound::Second);
        // r12 isn't marked, so its product is fused in both turns.
        EXPECT_THAT(after, HasSubstr("ScalarMultiplyAdd(8) r12"));
        // r5 decides the branch and through it which value r8 gets, so it must stay a plain sum
        // when r8 is marked.
        EXPECT_EQ(after.find("ScalarAdd(8) r5") != std::string::npos, isInvariant);
        // r7 is one of the two values of r8 and has to stay for the same reason. Without the mark
        // both are fused.
        EXPECT_EQ(after.find("ScalarAdd(8) r7") != std::string::npos, isInvariant);
    }
}

// Folding a minimum or maximum of two constants, and finding the number behind a source.
TEST(Rewriting, ComparesConstants)
{
    // One call of FoldMinMax with its outcome.
    struct Constants
    {
        IROpcode opcode;
        // Bits, which the opcode reads as integers or floats. That matters below, where 0x80000000
        // is the smallest integer in one case and -0.0 in the other.
        uint32_t a, b, result;
    };
    using enum IROpcode;
    // As a signed integer 0x80000000 is less than 1. As a float it equals 0, and a plain
    // comparison couldn't choose between them; the minimum has to be the one with the sign.
    const Constants cases[] = {
        {Vec4MinimumS32, 0x80000000, 1, 0x80000000},
        {ScalarMinimum, 0x80000000, 0, 0x80000000},
    };
    for (const Constants& c : cases)
        EXPECT_EQ(FoldMinMax(c.opcode, c.a, c.b), c.result) << TraitsOf(c.opcode).name;
    // Opcodes that are no minimum or maximum give nothing, not a wrong number.
    EXPECT_EQ(FoldMinMax(ScalarAdd, 1, 2), std::nullopt);

    // r2 holds its number in the instruction, while r6 reads it through a move and with a sign.
    const ProgramOfPath program("ScalarAdd r2 = 1.5, 0.0 \n Vec4Move r5 = 2.0 \n Vec4Add r6.x = -r5, r5",
                                false);
    // No round is run; the pass is here because FindNumber asks for it.
    const CRewritePass pass(*program, RewriteRound::First);
    // Source 0 is the constant itself.
    EXPECT_EQ(FindNumber(pass, *program->chains.Definition(2), 0), 1.5f);
    // Source 0 is -r5 and r5 is a move of 2.0, so the sign of the reader has to be applied to what
    // lies behind it.
    EXPECT_EQ(FindNumber(pass, *program->chains.Definition(6), 0), -2.0f);
}

// Whoever reads a move may as well read what is behind it.
TEST(Rewriting, ReadsBehindOperations)
{
    // Sums up over all seeds how many sources could be replaced, for the limit at the end.
    uint32_t found = 0;
    const TestTools::Seeds seeds(400);
    for (const uint32_t seed : seeds) {
        // Decides both how the text is generated and how it is read.
        const bool isVec4 = seed % 2 == 1;
        const std::string text = TestTools::RandomIRProgram(seed, {.isVec4 = isVec4, .hasBroadcasts = true});
        const ProgramOfPath program(text, isVec4);
        // Measured before sources are replaced in the graph.
        const std::string before = TestTools::Behaviour(*program);
        // Used for its helpers: this test replaces the sources itself instead of running a round,
        // so nothing else can change the program.
        CRewritePass pass(*program, RewriteRound::First);
        // A Phi is left out, because its sources belong to the ways into the block and not to a
        // place within it.
        ForEachBlock(*program, [&](CBasicBlock& block) {
            for (CIRInstruction& reader : block.Instructions())
                for (uint32_t i = 0; !reader.IsPhi() && i < reader.GetRegularSourceCount(); ++i) {
                    // The move has to be of the reader's kind, as scalar and vector code have
                    // opcodes of their own.
                    const IROpcode move = isVec4 ? IROpcode::Vec4Move : IROpcode::ScalarMove;
                    // Gives null where the source doesn't come from such a move, hence the test in
                    // the next statement.
                    const CIRInstruction* operation = FindOperation(pass, reader, i, move);
                    // Can be empty even when there is a move, if the reader can't take what is
                    // behind it in this place.
                    const std::optional<SIRSource> behind =
                        operation ? ReadBehind(reader, i, *operation, 0) : std::nullopt;
                    // Readers other than scalar and vector arithmetic are asked but not changed.
                    // The result of SetSource is added up, so a source that it doesn't replace
                    // adds nothing.
                    if (behind && (reader.kind == IRKind::ScalarAlu || reader.kind == IRKind::Vec4Alu))
                        found += pass.SetSource(reader, i, *behind);
                }
        });
        // One comparison for the whole program, after all of its replacements.
        EXPECT_EQ(TestTools::Behaviour(*program), before) << text << TestTools::ToText(program.Graph());
    }
    // Keeps the test from passing without a single replacement: on average one is needed for two
    // programs.
    EXPECT_GE(found, seeds.Count() / 2);
}

// Reads of the same four channels should share one BroadcastQuad when an existing copy comes early
// enough.
TEST(Rewriting, CopiesAQuadOnce)
{
    // r3 already copies the quad that starts at r1[0], which r5 reads as r1[0..3]. The quad
    // r1[4..7] is read three times and has no copy yet: by r2 and r4 in b0, and by r6 in b1.
    const ProgramOfPath program(R"(
        b0 -> b1
          ChannelIndex r1
          Vec4AddS32 r2 = r1[4..7], r1
          BroadcastQuad r3 = r1[0]
          Vec4AddS32 r4 = r1[4..7], r2
        b1
          Vec4AddS32 r5 = r1[0..3], r4
          Vec4AddS32 r6 = r1[4..7], r5
          KeepAlive = r6)",
                                true);
    // Taken before the first copy is made.
    const std::string before = TestTools::Behaviour(*program);
    CRewritePass pass(*program, RewriteRound::First);
    // The order is the point of the test. r4 comes first and makes the copy r7, which r6 can use
    // later, and r5 finds r3. r2 is last although it stands above r4, where r7 isn't defined yet.
    for (const uint32_t reg : {4u, 5u, 6u, 2u}) {
        // Looked up by register each time, since copies are put in between the instructions.
        CIRInstruction& ir = *program->chains.Definition(reg);
        // Asks for source 0, with the reader itself as the place that the copy has to come before.
        EXPECT_TRUE(HoistQuad(pass, ir, 0, ir));
    }
    EXPECT_EQ(TestTools::Behaviour(*program), before);
    TestTools::ExpectTrueChains(*program);
    // r7 serves both r4 and r6 across the block's end, and r5 reads r3, so b1 gets no copy of its
    // own.
    EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr("r4:s32 = r7, r2\nb1\n"
                                                              "  Vec4AddS32(8) r5:s32 = r3, r4\n"
                                                              "  Vec4AddS32(8) r6:s32 = r7, r5\n"));
    // Taking r7 here would read a register before it is written, so r2 gets a second copy directly
    // in front of it.
    EXPECT_EQ(program->chains.Definition(2)->previous->opcode, IROpcode::BroadcastQuad)
        << "the others come later";
}

// Has the pass fail for want of memory and checks what it leaves behind.
TEST(Rewriting, FailsCleanlyWithoutMemory)
{
    // The program gives the second round something to do: r5 is a move that becomes a TypedMove,
    // and r4 + r4 + r4 becomes a product with 3.0. With nothing to rewrite, there would be fewer
    // places to fail in.
    TestTools::ExpectCleanFailures<CRewritePass>(
        std::string(kValuesToRewrite) +
            "ScalarMove r5:s32 = r1 \n ScalarAdd r6 = r4, r4 \n ScalarAdd r7 = r6, r4 \n "
            "KeepAlive = r7 \n KeepAlive = r5",
        false, RewriteRound::Second);
}

} // namespace
} // namespace OXA
