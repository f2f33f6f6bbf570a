// Pairs of words that are one value.
#include "passes/transform/combine_word_pairs.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// r5..6 holds a value of 64 bits, of which r7 and r8 are the words; the program packs another into r20..21.
std::string Combine(const std::string& words, bool isOpenCL = true)
{
    // The low word takes both signs: 0x7ffffffd plus channel 2 is still positive, while channel 3
    // gives 0x80000000. Widening with the wrong sign would therefore show in some channels. The
    // frame unpacks r20..21 at the end, so each case has to define that pair.
    const TestTools::ProgramOfPath program(R"(
        ChannelIndex r1
        ScalarAddS32 r2 = r1, 0x7ffffffd
        ScalarPack64 r5..6 = r2, r1
        ScalarUnpack64 r7, r8 = r5..6
        )" + words + R"(
        ScalarUnpack64 r30, r31 = r20..21
        KeepAlive = r30
        KeepAlive = r31)",
                                           false, RenderCoreFamily::FamC);
    program->isOpenCL = isOpenCL;
    return TestTools::TextAfter<CCombineWordPairsPass>(program);
}

TEST(WordPairs, BecomeOneValue)
{
    struct Case
    {
        const char* what;
        const char* words;
        // A part of the text after the pass. Where no combination is allowed, this is the pack
        // itself, which must still be there.
        const char* expected;
    };
    // A high word of zero makes an unsigned widening, and the low word shifted right by 31 with
    // its sign makes a signed one. The sign may come from a second register if that was computed
    // alike: r9 and r10 are both r1 + r7, but with r8 in one of them they differ. In a shift by 5,
    // the high word takes the top 5 bits of the low one, which is a right shift by 32 - 5 = 27;
    // with 26 the parts don't fit. For the signed word, the widening of r2 has to stand directly
    // in front of the shift.
    const Case cases[] = {
        {"both words of a value", "ScalarPack64 r20..21 = r7, r8", "r30:b32, r31:b32 = r5..6\n"},
        {"an unsigned word", "ScalarPack64 r20..21 = r7, 0", "ScalarU32ToS64(8) r20..21:s64 = r7\n"},
        {"a signed word", "ScalarShiftRightSigned r10 = r7, 31 \n ScalarPack64 r20..21 = r7, r10",
         "ScalarS32ToS64(8) r20..21:s64 = r7\n"},
        {"one that is computed twice",
         "ScalarAddS32 r9 = r1, r7 \n ScalarAddS32 r10 = r1, r7 \n ScalarShiftRightSigned r11 = r10, 31 \n "
         "ScalarPack64 r20..21 = r9, r11",
         "ScalarS32ToS64(8) r20..21:s64 = r9\n"},
        {"not another one",
         "ScalarAddS32 r9 = r1, r7 \n ScalarAddS32 r10 = r1, r8 \n ScalarShiftRightSigned r11 = r10, 31 \n "
         "ScalarPack64 r20..21 = r9, r11",
         "ScalarPack64(8) r20..21"},
        {"a shift",
         "ScalarShiftLeft r10 = r7, 5 \n ScalarShiftLeft r11 = r8, 5 \n ScalarShiftRight r12 = r7, 27 \n "
         "ScalarOr r13 = r11, r12 \n ScalarPack64 r20..21 = r10, r13",
         "ScalarShiftLeft64(8) r20..21:s64 = r5..6, 0x5\n"},
        {"a shift of a signed word",
         "ScalarShiftLeft r10 = r2, 5 \n ScalarShiftRightSigned r14 = r2, 31 \n ScalarShiftLeft r11 = r14, 5 "
         "\n "
         "ScalarShiftRight r12 = r2, 27 \n ScalarOr r13 = r11, r12 \n ScalarPack64 r20..21 = r10, r13",
         "r2\n  ScalarShiftLeft64(8) r20..21"},
        {"not a shift by another count",
         "ScalarShiftLeft r10 = r7, 5 \n ScalarShiftLeft r11 = r8, 5 \n ScalarShiftRight r12 = r7, 26 \n "
         "ScalarOr r13 = r11, r12 \n ScalarPack64 r20..21 = r10, r13",
         "ScalarPack64(8) r20..21"},
        {"a product with one bit",
         "ScalarMultiplyWideU32 r10, r11 = r7, 4 \n ScalarMultiplyWideS32 r12, r13 = r8, 4 \n "
         "ScalarAddS32 r14 = r10, r13 \n ScalarPack64 r20..21 = r11, r14",
         "ScalarShiftLeft64(8) r20..21:s64 = r5..6, 0x2\n"},
        {"not with a word that is cut off",
         "ScalarMultiplyWideU32 r10, r11.sat = r7, 4 \n ScalarMultiplyWideS32 r12, r13 = r8, 4 \n "
         "ScalarAddS32 r14 = r10, r13 \n ScalarPack64 r20..21 = r11, r14",
         "ScalarPack64(8) r20..21"},
        {"with two bits",
         "ScalarMultiplyWideU32 r10, r11 = r7, 10 \n ScalarMultiplyWideS32 r12, r13 = r8, 10 \n "
         "ScalarAddS32 r14 = r10, r13 \n ScalarPack64 r20..21 = r11, r14",
         "ScalarAddS64(8) r20..21"},
        {"not with three",
         "ScalarMultiplyWideU32 r10, r11 = r7, 14 \n ScalarMultiplyWideS32 r12, r13 = r8, 14 \n "
         "ScalarAddS32 r14 = r10, r13 \n ScalarPack64 r20..21 = r11, r14",
         "ScalarPack64(8) r20..21"},
    };
    // In the products, r11 is the low half and r10 what carries over from it into the high word,
    // to which r13 is added. The factor 4 has one bit and becomes a shift by 2. 10 is 8 + 2, so
    // two shifts and a sum do. 14 is 8 + 4 + 2 and stays a product. A saturated low half is no
    // longer the low word of the product, so the match must fail.
    for (const Case& c : cases)
        EXPECT_THAT(Combine(c.words), testing::HasSubstr(c.expected)) << c.what;
    // The same words as in the unsigned case stay packed when the program isn't OpenCL.
    EXPECT_THAT(Combine("ScalarPack64 r20..21 = r7, 0", false),
                testing::HasSubstr("ScalarPack64(8) r20..21"));
}

} // namespace
} // namespace OXA
