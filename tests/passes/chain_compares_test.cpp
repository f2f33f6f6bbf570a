// Conditions of several compares become a chain of them.
#include "passes/late/chain_compares.h"
#include "passes/random_arithmetic.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;
using TestTools::ProgramOfPath;

// Some channels have no number in r3. Fails if the pass changes what channels compute.
std::string Chain(const std::string& conditions, const char* reader = "")
{
    // Channels 0 and 1 are below 2.0 and get a NaN in r3, while channel 2 gets 2.0. The conditions
    // have to leave their answer in r20 and a custom reader has to write r30, because the frame
    // reads these two.
    const ProgramOfPath program("ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n "
                                "ScalarCompare ; r9 = r2, 2.0 {less} \n "
                                "ScalarSelect r3:f32 = 0x7fc00000, r2; r9 \n " +
                                    conditions + " \n " +
                                    (*reader ? reader : "ScalarSelect r30:s32 = 1, 2; r20") +
                                    " \n KeepAlive = r30",
                                false);
    // This is set so that the cases with NaN in r3 also hold when the program allows arithmetic to
    // disregard such values.
    program->options[CompileOption::IgnoreNonFinite] = 1;
    return TestTools::TextAfter<CChainComparesPass>(program);
}

// Each compare writes both a mask in a register and a flag. The joins read the masks r10 and r11,
// while a chain can use the flags r21 and r22.
constexpr const char* kCompares = "ScalarCompare r10; r21 = r2, 5.0 {less} \n "
                                  "ScalarCompareS32 r11; r22 = r1, 1 {greater} \n ";

TEST(ChainCompares, LeaveTheFlagWhereAllOrAnyHold)
{
    struct Case
    {
        const char* test;
        const char* predicate; // of the last compare
        const char* reader;    // of its flag
    };
    // With And, the second compare matters only where the first holds, so it is predicated by r21.
    // With Or, it matters only where the first fails, so the predicate is inverse. Testing for
    // equal to zero asks the opposite question: the chain stays the same and the reader of r20
    // inverts it. In channel 0, 0 < 5.0 holds but 0 > 1 does not, so And gives zero and Or does
    // not.
    for (const Case& c : {
             Case{"ScalarAnd r12 = r10, r11 \n ScalarCompareS32 ; r20 = r12, 0 {not equal}", "{predicated}",
                  "; r20\n"},
             Case{"ScalarAnd r12 = r10, r11 \n ScalarCompareS32 ; r20 = r12, 0 {equal}", "{predicated}",
                  "; r20 {inverse}"},
             Case{"ScalarOr r12 = r10, r11 \n ScalarCompareS32 ; r20 = r12, 0 {not equal}",
                  "{inversely predicated}", "; r20\n"},
             Case{"ScalarOr r12 = r10, r11 \n ScalarCompareS32 ; r20 = r12, 0 {equal}",
                  "{inversely predicated}", "; r20 {inverse}"},
         }) {
        const std::string text = Chain(std::string(kCompares) + c.test);
        // 0x40a00000 is how the text shows the bits of 5.0.
        EXPECT_THAT(text, HasSubstr("r21 = r2, 0x40a00000 {less}"));
        EXPECT_THAT(text, HasSubstr(std::string("r20 = r1, 0x1; r21 ") + c.predicate + " {greater}"));
        EXPECT_THAT(text, HasSubstr(c.reader));
        // Once the flag holds the answer, the joined mask has no reader left and must be gone.
        EXPECT_THAT(text, Not(HasSubstr("r12")));
    }
}

// What isn't a number is neither smaller nor larger, whatever else arithmetic may do with it.
TEST(ChainCompares, AnswerWithoutANumber)
{
    for (const char* comparison : {"less", "greater or equal", "equal", "not equal"})
        for (const char* join : {"ScalarOr", "ScalarAnd"})
            for (const char* test : {"equal", "not equal"}) {
                // Three compares are joined in two steps, and the outer join names the last of
                // them first. For a NaN, "less" and "greater or equal" are both false, so neither
                // may replace the inverse of the other. In channel 0 a swap of that kind would
                // change the answer.
                const std::string text = Chain(
                    std::string(
                        "ScalarCompareS32 r10; r21 = r1, 6 {less} \n ScalarCompare r11; r22 = r3, 4.0 {") +
                    comparison + "} \n ScalarCompare r13; r23 = 3.0, r3 {greater} \n " + join +
                    " r12 = r10, r11 \n " + join + " r14 = r13, r12 \n ScalarCompareS32 ; r20 = r14, 0 {" +
                    test + "}");
                // Equal behaviour alone would also be met by a pass that does nothing, so the
                // outer join has to disappear as well.
                EXPECT_THAT(text, Not(HasSubstr("r14"))) << text;
            }
}

TEST(ChainCompares, LeaveOtherMasksAlone)
{
    const std::string join = "ScalarAnd r12 = r10, r11 \n ", test = "ScalarCompareS32 ; r20 = r12, 0 {equal}";
    std::string others; // as many as may stand between
    // These write r40 to r79, which nothing else here uses, so only the distance between join and
    // test can matter.
    for (uint32_t i = 0; i < 40; ++i)
        others += "ScalarAddS32 r" + std::to_string(40 + i) + " = r1, " + std::to_string(i) + " \n ";
    // In turn: a test against something other than zero, a compare whose mask has another reader,
    // a join with another reader, a test too far from its join, and an And whose inputs are an Xor
    // and a plain number instead of masks of compares.
    for (const std::string& program :
         {join + "ScalarCompareS32 ; r20 = r12, 1 {equal}", join + "KeepAlive = r10 \n " + test,
          join + "KeepAlive = r12 \n " + test, join + others + test,
          "ScalarXor r13 = r10, r11 \n ScalarAnd r12 = r13, r1 \n " + test})
        EXPECT_THAT(Chain(kCompares + program), HasSubstr("r12")) << program;
    // Only a predicate can be inverted.
    EXPECT_THAT(Chain(kCompares + join + test, "FlagToInteger r30 = ; r20"), HasSubstr("r12"));
}

TEST(ChainCompares, KeepWhatRandomArithmeticComputes)
{
    for (const uint32_t seed : TestTools::Seeds(1000)) {
        const ProgramOfPath program(TestTools::RandomIntegers(seed, true).Program(8), false);
        // Every third seed also covers the program at a width of sixteen.
        if (seed % 3 == 0)
            TestTools::RunOnSixteen(*program);
        // The text is not needed. The call is made for its check that the channels still compute
        // the same.
        TestTools::TextAfter<CChainComparesPass>(program);
    }
}

TEST(ChainCompares, FailCleanlyWithoutMemory)
{
    // Two joins over three compares give the pass a chain of more than one step to build, so that
    // memory can run out at more points on the way.
    TestTools::ExpectCleanFailures<CChainComparesPass>(
        std::string("ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n ") + kCompares +
            "ScalarCompareS32 r13; r23 = r1, 6 {less} \n ScalarOr r12 = r10, r11 \n ScalarOr r14 = r12, r13 "
            "\n "
            "ScalarCompareS32 ; r20 = r14, 0 {equal} \n FlagToInteger r3 = ; r20 \n KeepAlive = r3",
        false);
}

} // namespace
} // namespace OXA
