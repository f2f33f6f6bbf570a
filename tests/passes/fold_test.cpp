// Instructions that read constants become simpler, and what programs do stays.
#include "passes/random_arithmetic.h"
#include "passes/transform/fold.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// The true stands for Vec4 programs. Tests with Scalar instructions call TextAfter themselves and
// pass false.
std::string Propagate(const std::string& text) { return TestTools::TextAfter<CFoldPass>(text, true); }

TEST(Folding, KeepsWhatRandomProgramsDo)
{
    // Lengths go from 10 to 59, so seed 73 gives 10 + 23 = 33. The generator and Propagate both
    // have to be told that the program is Vec4.
    for (const uint32_t seed : TestTools::Seeds(300))
        Propagate(TestTools::RandomIRProgram(seed, {.isVec4 = true, .length = 10 + seed % 50}));
}

TEST(Folding, FollowsConstantsThroughTheProgram)
{
    // Constants pass through both branches and meet in a Phi that has no single value. The program
    // also adds a zero that comes from a register, so the pass has to know the constant before it
    // can drop the add.
    const std::string text = Propagate(R"(
        b0 -> b1, b2
          ChannelIndex r1
          Vec4Move r2:u32 = 6
          Vec4And r3 = r2, 3
          Vec4CompareU32 ; r20 = r1.x, 3 {less}
          If = 0, 0; r20
        b1 -> b3
          Vec4AddS32 r4 = r3, r3
        b2 -> b3
          Vec4AddS32 r5 = r2, 1
        b3
          Phi r6 = r4, r5
          Vec4AddS32 r7 = r6, r2
          Vec4Move r10:s32 = 0
          Vec4AddS32 r8 = r1, r10
          Vec4Xor r9 = r8, r7
          KeepAlive = r9)");
    // r3 is 6 & 3 = 2, and r4 = r3 + r3 is 4, so one result has to feed the next.
    EXPECT_THAT(text, testing::HasSubstr("r4:s32 = 0x4\n"));
    // The Phi merges 4 and 6 + 1 = 7, so r6 stays unknown and the add remains. Only its other
    // source, r2, turns into the constant 6.
    EXPECT_THAT(text, testing::HasSubstr("r7:s32 = r6, 0x6\n"));
    // r10 is 0, which makes r8 the same as r1, and the xor reads r1 directly.
    EXPECT_THAT(text, testing::HasSubstr("r9:u32 = r1, r7\n")) << "an operation that changes nothing goes";
}

TEST(Folding, KnowsWhatComparesOfConstantsTell)
{
    // These are 1.0 > 2.0 and its mirror 2.0 < 1.0, with two registers or with an immediate on
    // either side. All six are false, so the select has to take its second source, 7. As r3 isn't
    // constant, a 7 alone shows that the flag was known and had the right value.
    for (const char* compare : {"r1, r2 {greater}", "r1, 2.0 {greater}", "1.0, r2 {greater}", "r2, r1 {less}",
                                "2.0, r1 {less}", "r2, 1.0 {less}"})
        EXPECT_THAT(
            TestTools::TextAfter<CFoldPass>(
                std::string("ChannelIndex r3 \n ScalarMove r1:f32 = 1.0 \n ScalarMove r2:f32 = 2.0 \n "
                            "ScalarCompare ; r5 = ") +
                    compare + "\n ScalarSelect r6:s32 = r3, 7; r5 \n KeepAlive = r6",
                false),
            testing::HasSubstr("= 0x7\n"))
            << compare;
}

// Only arithmetic makes zeros of denormals, and OpenCL asks for none.
TEST(Folding, DropsFactorsOfOneWhereDenormalsMayStay)
{
    // The bits of a small integer such as 1 are a denormal when read as a float. Multiplying r1 by
    // 1.0 may therefore turn it into zero, which a plain copy wouldn't do.
    const std::string text = "ChannelIndex r1 \n ScalarMultiply r2 = r1, 1.0 \n ScalarDivide r3 = r2, 1.0 \n "
                             "KeepAlive = r3";
    // Both operations go, and the last reader gets r1 itself.
    EXPECT_THAT(TestTools::TextAfter<CFoldPass>("opencl " + text, false), testing::HasSubstr("= r1\n"));
    // Without the prefix the chain stays, and the last reader still takes r3.
    EXPECT_THAT(TestTools::TextAfter<CFoldPass>(text, false), testing::HasSubstr("= r3\n"));
}

// Bits have no range between 0 and 1. What becomes of them doesn't depend on whether the compiler knows them.
TEST(Folding, LeavesBitsThatSaturate)
{
    // Each name lacks its "Scalar", which the text before it ends with. The source has to remain
    // r1 although r1 is a known constant: neither the result nor the operand may be folded while
    // the destination saturates.
    for (const char* operation : {"And r2:b32.sat = r1, 0x40000010", "Xor r2:b32.sat = r1, 0x4000000a",
                                  "ShiftRight r2:b32.sat = r1, 0x0", "Not r2:b32.sat = r1",
                                  "ShiftLeftAlternate r2:s32.sat = r1, 0x4"})
        EXPECT_THAT(TestTools::TextAfter<CFoldPass>(std::string("ScalarMove r1:b32 = 0x4000001a \n Scalar") +
                                                        operation + " \n KeepAlive = r2",
                                                    false),
                    testing::HasSubstr(".sat = r1"))
            << operation;
}

// Two reads of a register may take different parts of it.
TEST(Folding, TellsPartsFromTheWhole)
{
    // With r1 = 1, r2 is 0x4000 and its lowest byte is 0. The xor is then 0x4000, not the 0 of a
    // value with itself, and the and is 0, not r2. For the word r1 = 4 shows the same, as r2 is
    // 0x10000 and its low word is 0. Comparing only register numbers would take both sources for
    // equal.
    for (const char* operation :
         {"ScalarXor r3 = r2, r2<0>/byte", "ScalarAnd r3 = r2, r2<0>/byte", "ScalarAnd r3 = r2, r2/word"})
        TestTools::TextAfter<CFoldPass>(std::string("ChannelIndex r1 \n ScalarShiftLeft r2 = r1, 14 \n ") +
                                            operation + "\n KeepAlive = r3",
                                        false);
}

TEST(Folding, KeepsWhatRandomIntegersAre)
{
    // Programs have 4 to 11 as their length argument, so seed 13 gives 4 + 5 = 9. The text is
    // dropped, and only TextAfter can report a failure.
    for (const uint32_t seed : TestTools::Seeds(2000))
        TestTools::TextAfter<CFoldPass>(TestTools::RandomIntegers(seed).Program(4 + seed % 8), false);
}

TEST(Folding, ComparesWhatIsLeftOfPackedConstants)
{
    // The low word of 0x10000 is 0, whether the move or the compare cuts it off. "Not equal" is
    // false in the first case and the select gives 7, while "equal" is true in the second and it
    // gives r1. Folding with the whole constant would turn both around.
    for (const char* compare :
         {"ScalarMove r2:s32 = 0x10000 \n ScalarCompareS32 ; r9 = r2/word, 0 {not equal}",
          "ScalarMove r2:s32/word = 0x10000 \n ScalarCompareS32 ; r9 = r2/word, 0 {equal}",
          "ScalarMove r2:f32/word = 0.1 \n ScalarCompare ; r9 = r2/word, 0.1 {equal}"})
        TestTools::TextAfter<CFoldPass>(std::string("ChannelIndex r1 \n ") + compare +
                                            "\n ScalarSelect r3:s32 = r1, 7; r9 \n KeepAlive = r3",
                                        false);
}

TEST(Folding, TakesShortNumbersForWhatTheirReaderDoes)
{
    // A signed byte 0xff is -1, so |r2/byte| is 1 and not 255, and a signed word 0xfffe is -2, so
    // -r2/word times 3 is 6. With r1 = 0 the word 0x8000 is -32768 for a signed reader, but 32768
    // for an unsigned one, which gets 32768 * 1 + 5 = 32773. The bits of 0.1 are 0x3dcccccd: their
    // low word is 52429 unsigned, and their low byte is -51 signed, so the last sum is 51 + 8 =
    // 59.
    for (const char* text : {
             "ScalarMove r2:s32/byte = 0xff \n ScalarMultiplyAddS32 r3, r4 = |r2/byte|, 0xff, 0",
             "ScalarMove r2:s32/word = 0xfffe \n ScalarMultiplyAddS32 r3, r4 = -r2/word, 3, 0",
             "ScalarOr r2:b32/word = r1, 0x8000 \n ScalarMultiplyAddS32 r3, r4 = r2/word, 32, 0",
             "ScalarOr r2:b32/word = r1, 0x8000 \n ScalarMultiplyAddU32 r3, r4 = r2/word, 1, 5",
             "ScalarOr r2:b32/word = r1, 0x8000 \n ScalarAddS32 r3 = r2[1]/word, 0",
             "ScalarMove r2:f32 = 0.1 \n ScalarAddU32 r3 = r2/word, 8",
             "ScalarMove r2:f32 = 0.1 \n ScalarAddS32 r3 = |r2/byte|, 8",
         })
        TestTools::TextAfter<CFoldPass>(std::string("ChannelIndex r1 \n ") + text + "\n KeepAlive = r3",
                                        false);
    // What stays a product reads its constants all the same.
    for (const auto& [product, constants] : {std::pair("S32 r3, r4 = r2/word, r5, r6", ", 0x20, 0x0"),
                                             {"U32 r3, r4 = r2/word, r7, r6", ", 0x1, 0x0"},
                                             {"S32ByS16 r3 = r2, 100, r6", ", 0x64, 0x0"}})
        EXPECT_THAT(TestTools::TextAfter<CFoldPass>(
                        std::string("ChannelIndex r1 \n ScalarOr r2:b32/word = r1, 0x8000 \n "
                                    "ScalarMove r5:u32 = 32 \n ScalarMove r6:u32 = 0 \n "
                                    "ScalarMove r7:u32 = 1 \n ScalarMultiplyAdd") +
                            product + " \n KeepAlive = r3",
                        false),
                    testing::HasSubstr(constants));
}

// What depends on more than the constants, or has no value that only compilers know.
TEST(Folding, LeavesWhatConstantsDontTell)
{
    // The trace adds the program to the message of a failure, which otherwise wouldn't tell which
    // of the texts it belongs to.
    const auto fold = [](const char* text, bool isVec4) {
        SCOPED_TRACE(text);
        TestTools::TextAfter<CFoldPass>(text, isVec4);
    };
    // 0x10000 * 0x10000 + 5 is 2^32 + 5, whose low 32 bits are 5, so a saturating result can't be
    // taken from them. Likewise 1 * r1 + 0x7fffffff leaves the signed range from r1 = 1 on.
    // Division by 0, and 0x80000000 by -1, have no 32-bit quotient, and computing them in C++
    // would be undefined. In the wide product of -r1 and 1 the high half depends on the sign: it
    // is 0 for r1 = 0 but all ones for r1 = 1.
    for (const char* text :
         {"ScalarMultiplyAddS32 r2.sat, r4 = r1, 1, 0x7fffffff",
          "ScalarMultiplyAddS32 r2.sat, r4 = 0x10000, 0x10000, 5", "ScalarQuotientS32 r2 = 8, 0",
          "ScalarQuotientU32 r2 = 8, r1", "ScalarRemainderU32 r2 = 8, r1", "ScalarAddS32 r2 = r1, 0x80000000",
          "ScalarQuotientS32 r2 = 0x80000000, 0xffffffff", "ScalarPower r2 = -2.0, 3.0",
          "ScalarMultiplyWideS32 r3, r2, r4 = -r1, 1 \n KeepAlive = r3"})
        fold((std::string("ChannelIndex r1 \n ") + text + " \n KeepAlive = r2").c_str(), false);
    // Short products take factors of 16 bits.
    fold("ChannelIndex r1 \n Vec4MultiplyWideS32 r3, r2 = r1, 0x12345 \n KeepAlive = r2", true);
    // Packed constants are floats.
    fold("ChannelIndex r1 \n Vec4U32ToF32 r2 = r1 \n Vec4CompareU32 ; r9 = r1, 3 {less} \n "
         "Vec4LoadPackedImmediate r3 = 0x30004000 \n Vec4Select r4:s32 = r2, r3; r9 \n KeepAlive = r4",
         true);
}

// A conversion rounds as the program chose to.
TEST(Folding, ConvertsOnlyWhatFitsAHalf)
{
    // A half keeps 10 bits of the fraction where a float has 23, so the lowest 13 have to be zero
    // for an exact conversion. 0x3f802000 has only bit 13 set and fits. 0x3f802001 has bit 0 as
    // well, and its result depends on the rounding mode.
    const TestTools::ProgramOfPath program(R"(
        RoundingModeUp
        Vec4F32ToF16 r1 = 0x3f802001
        Vec4F32ToF16 r2 = 0x3f802000
        KeepAlive = r1
        KeepAlive = r2)",
                                           true);
    // The program is needed after the pass, so the pass runs directly. The && keeps it from
    // running on a program that couldn't be read.
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CFoldPass>(*program)));
    // The inexact one stays an instruction and is rounded when the program runs.
    EXPECT_EQ(program->chains.Definition(1)->opcode, IROpcode::Vec4F32ToF16);
    // 0x3c01 is the half for 1 + 2^-10, the same number as 0x3f802000.
    EXPECT_EQ(program->chains.Definition(2)->Source(0), ImmediateSource(0x3c01));
}

TEST(Folding, FailsCleanlyWithoutMemory)
{
    // A fixed seed gives the same text to each attempt. The isVec4 of the generator has to agree
    // with the last argument.
    TestTools::ExpectCleanFailures<CFoldPass>(TestTools::RandomIRProgram(5, {.isVec4 = true, .length = 40}),
                                              true);
}

} // namespace
} // namespace OXA
