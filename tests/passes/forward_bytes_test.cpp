// Conversions that read bytes where they are.
#include "passes/transform/forward_bytes.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

// The program is built here and not within TextAfter, because the render core family has to be
// given along with the text.
std::string Forward(const std::string& text)
{
    return TestTools::TextAfter<CForwardBytesPass>(
        TestTools::ProgramOfPath(text, false, RenderCoreFamily::FamC));
}

TEST(ForwardedBytes, AreReadWhereTheyAre)
{
    struct Case
    {
        // Has to define r5 from r3, as the text around it defines the one and keeps the other.
        const char* program;
        const char* expected;
    };
    // For r1 = 0, r3 is 0xfedcba98, so its four bytes differ and each has its top bit set. The
    // second byte, 0xba, is 186 unsigned but -70 signed, so the conversion has to keep the
    // signedness of its reader. A mask of 511 leaves nine bits, which are more than a byte, and a
    // negated byte isn't what lies in the register. In both cases the old conversion stays.
    const Case cases[] = {
        {"UnpackByteThird r4 = r3 \n ScalarU32ToF32 r5 = r4", "ScalarU8ToF32(8) r5:f32 = r3<2>"},
        {"ScalarAnd r4 = r3, 255 \n ScalarS32ToF32 r5 = r4", "ScalarU8ToF32(8) r5:f32 = r3<0>"},
        {"UnpackByteSecond r4 = r3 \n ScalarS8ToF32 r5 = r4", "ScalarS8ToF32(8) r5:f32 = r3<1>"},
        {"ScalarU8ToU32 r4 = r3<1> \n TypedMove r6:s32 = r4 \n ScalarS32ToF32 r5 = r6", "r5:f32 = r3<1>"},
        {"ScalarAnd r4 = r3, 511 \n ScalarS32ToF32 r5 = r4", "ScalarS32ToF32(8) r5:f32 = r4"},
        {"UnpackByteThird r4 = r3 \n ScalarU32ToF32 r5 = -r4", "ScalarU32ToF32"},
    };
    for (const Case& c : cases)
        EXPECT_THAT(Forward("ChannelIndex r1 \n ScalarMultiplyAddS32ByS16 r2 = r1, 0x1357, 0 \n"
                            "ScalarXor r3 = r2, 0xfedcba98 \n" +
                            std::string(c.program) + "\n KeepAlive = r5"),
                    HasSubstr(c.expected))
            << c.program;
}

// Puts two pieces of code into the branches of an if and converts what they merge to. The first
// has to define r4 and the second r5, because the Phi reads these. The text in "after" lands at
// the end of the last block, where it can add readers of r6 or a second Phi.
std::string Merge(const std::string& first, const std::string& second, const std::string& after = "")
{
    return Forward(R"(
        b0 -> b1, b2
          ChannelIndex r1
          ScalarMultiplyAddS32ByS16 r2 = r1, 0x1357, 0
          ScalarXor r3 = r2, 0xfedcba98
          ScalarCompareU32 ; r9 = r1, 4 {less}
          If = 0, 0; r9
        b1 -> b3
          )" + first +
                   R"(
        b2 -> b3
          )" + second +
                   R"(
        b3
          Phi r6 = r4, r5
          ScalarU32ToF32 r7 = r6
          KeepAlive = r7
          )" + after);
}

TEST(ForwardedBytes, MergeAsDwords)
{
    // Both sides take the same byte, so the dwords r3 and r2 can merge instead, and one conversion
    // reads the third byte of the result.
    EXPECT_THAT(Merge("UnpackByteThird r4 = r3", "UnpackByteThird r5 = r2"), Not(HasSubstr("Unpack")));
    // A dword of zeros has a zero in each byte, so the constant fits whichever byte the other side
    // takes.
    EXPECT_THAT(Merge("UnpackByteThird r4 = r3", "ScalarMove r5 = 0"), HasSubstr("<2>"));
    // KeepAlive wants the byte as a number of its own, so r6 is unpacked once after the merge.
    EXPECT_THAT(Merge("UnpackByteThird r4 = r3", "UnpackByteThird r5 = r2", "KeepAlive = r6"),
                HasSubstr("UnpackByteThird(8) r6"))
        << "for others";
    // Two bytes of the same pair of dwords merge here. One merged dword can serve both
    // conversions, each reading its own byte.
    const std::string both = Merge("UnpackByteThird r4 = r3 \n UnpackByteLowest r10 = r3",
                                   "UnpackByteThird r5 = r2 \n UnpackByteLowest r11 = r2",
                                   "Phi r12 = r10, r11 \n ScalarU32ToF32 r13 = r12 \n KeepAlive = r13");
    // The first and the last find agree only if there is no second Phi.
    EXPECT_EQ(both.find("Phi"), both.rfind("Phi")) << "of one dword";
    // The third byte on one side and the second on the other leave no single byte to read after
    // the merge.
    EXPECT_THAT(Merge("UnpackByteThird r4 = r3", "UnpackByteSecond r5 = r2"), HasSubstr("ScalarU32ToF32"));
    // All ones are no byte.
    EXPECT_THAT(Merge("UnpackByteThird r4 = r3", "ScalarMove r5 = 0xffffffff"), HasSubstr("ScalarU32ToF32"));
}

// The inner merge has nothing but zeros, and stays no source of itself.
TEST(ForwardedBytes, MergeWithZerosThatMerge)
{
    // r13 merges two zeros, and r15 merges r13 with the second byte of r2. To see that r13 fits
    // any byte, the pass has to look through the inner Phi at both of its sources.
    const std::string text = Forward(R"(
        b0 -> b1, b4
          ChannelIndex r1
          ScalarMultiplyAddS32ByS16 r2 = r1, 0x1357, 0
          ScalarCompareU32 ; r9 = r1, 4 {less}
          If = 0, 0; r9
        b1 -> b2, b3
          ScalarMove r10 = 0
          ScalarCompareU32 ; r11 = r1, 2 {less}
          If = 0, 0; r11
        b2 -> b3
          ScalarMove r12 = 0
        b3 -> b5
          Phi r13 = r10, r12
          EndIf = 0
        b4 -> b5
          UnpackByteSecond r14 = r2
        b5
          EndIf = 0
          Phi r15 = r13, r14
          ScalarU32ToF32 r16 = r15
          KeepAlive = r16)");
    EXPECT_THAT(text, HasSubstr("ScalarU8ToF32"));
    // Two different positions mean that at least two Phis are left, the inner one among them.
    EXPECT_NE(text.find("Phi"), text.rfind("Phi")) << text;
}

// One source of the merge, r20, has no instruction that defines it. Nothing tells that it holds a
// byte, so the merge has to stay as it is.
TEST(ForwardedBytes, MergeWithoutThePayload)
{
    const TestTools::ProgramOfPath program(R"(
        b0 -> b1, b2
          ChannelIndex r1
          UnpackByteThird r4 = r1
          ScalarCompareU32 ; r9 = r1, 4 {less}
          If = 0, 0; r9
        b1 -> b2
        b2
          Phi r6 = r4, r20
          ScalarU32ToF32 r7 = r6
          KeepAlive = r7)",
                                           false, RenderCoreFamily::FamC);
    // A copy, because the declaration reports through a reference and the program is const.
    ErrorCode status = program.status;
    program.context->DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, 20);
    // The declaration has to succeed before First is read, and the chains have to know r20 before
    // the pass follows the Phi to it. ASSERT ends the test if either fails.
    ASSERT_TRUE(Ok(status) && Ok(program->chains.Register(*program->declarations.First())));
    EXPECT_THAT(TestTools::TextAfter<CForwardBytesPass>(program), HasSubstr("ScalarU32ToF32"));
}

TEST(ForwardedBytes, KeepWhatRandomProgramsDo)
{
    // The remainders by 3 and by 4 vary independently, so twelve seeds in a row cover all eight
    // mixtures of the three options. Seed 12 has broadcasts and parts in loops but no predicates,
    // seed 7 only predicates.
    for (const uint32_t seed : TestTools::Seeds(400))
        Forward(TestTools::RandomIRProgram(seed, {.length = 40,
                                                  .hasBroadcasts = seed % 3 == 0,
                                                  .partsInLoops = seed % 4 < 2,
                                                  .hasBytes = true,
                                                  .hasPredicates = seed % 2 != 0}));
}

TEST(ForwardedBytes, SurviveFailedAllocations)
{
    // The family is the one that Forward uses, so allocations fail on the same kind of program as
    // the other tests have.
    for (uint32_t seed : {1, 2, 3})
        TestTools::ExpectCleanFailuresOn<CForwardBytesPass>(
            RenderCoreFamily::FamC, TestTools::RandomIRProgram(seed, {.length = 30, .hasBytes = true}),
            false);
}

} // namespace
} // namespace OXA
