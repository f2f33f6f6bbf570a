// What rewrite rules make of bytes, words and halves that lie in dwords.
#include "passes/rewriting.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using TestTools::kValuesToRewrite;

// One program and a piece of the text expected after the last round, for each width. The programs
// must leave their result in a KeepAlive, which is what the expected texts lead up to.
struct Case
{
    std::string program; // behind kValuesToRewrite
    const char* eight;   // what it has then, for so many channels
    const char* sixteen;
};

// The values that all cases read come first, then the program of the case. Only the last round
// runs here, so a case can't count on what earlier rounds would have done.
std::string RewrittenLast(const std::string& program, uint32_t width)
{
    const TestTools::ProgramOfPath ir =
        TestTools::ProgramToRewrite(kValuesToRewrite + program, false, RenderCoreFamily::FamC);
    // Programs are written for eight channels and widened afterwards. That is why a source written
    // as r3 is expected as r3..4 in the longer texts.
    if (width == 16)
        TestTools::RunOnSixteen(*ir);
    return TestTools::TextAfter<CRewritePass>(ir, RewriteRound::Last);
}

// Each text only has to occur somewhere. Those that begin with a line break and end in Keep also
// fix that the operation stands right before the KeepAlive, while short ones such as "= -r5" just
// show which register is still read.
void ExpectRewritten(std::initializer_list<Case> cases)
{
    for (const Case& c : cases) {
        EXPECT_THAT(RewrittenLast(c.program, 8), HasSubstr(c.eight));
        EXPECT_THAT(RewrittenLast(c.program, 16), HasSubstr(c.sixteen));
        TestTools::ExpectSameOfVariations(c.program, RewriteRound::Last, RenderCoreFamily::FamC);
    }
}

TEST(DwordParts, AreConvertedWhereTheyLie)
{
    // The upper word of r3 is read in place as r3<1>, the lower one as plain r3, so that the
    // unpacking is no longer needed in between. Where the conversion still reads r5, nothing was
    // joined. Saturation may move from the later move into the conversion, but a half that is
    // saturated itself stays a step of its own.
    ExpectRewritten({
        {"UnpackWordHigh r5 = r3 \n ScalarF16ToF32 r6 = r5 \n KeepAlive = r6",
         "\n  ScalarF16ToF32(8) r6:f32 = r3<1>\n  Keep",
         "\n  ScalarF16ToF32(16) r6..7:f32 = r3..4<1>\n  Keep"},
        {"UnpackWordLow r5 = r3 \n ScalarF16ToF32 r6 = r5 \n KeepAlive = r6",
         "\n  ScalarF16ToF32(8) r6:f32 = r3\n  Keep", "\n  ScalarF16ToF32(16) r6..7:f32 = r3..4\n  Keep"},
        {"ScalarF16ToF32 r5:f32/word/half = r3 \n ScalarMove r6:f32 = r5/word/half \n KeepAlive = r6",
         "\n  ScalarF16ToF32(8) r6:f32 = r3\n  Keep", "\n  ScalarF16ToF32(16) r6..7:f32 = r3..4\n  Keep"},
        // Another value, other channels, and more than the size changes.
        {"UnpackWordHigh r5 = r3 \n ScalarF16ToF32 r6 = -r5 \n KeepAlive = r6", "= -r5\n", "= -r5..6\n"},
        {"UnpackWordHigh r5 = r3[2] \n ScalarF16ToF32 r6 = r5 \n KeepAlive = r6", "= r5\n", "= r5..6\n"},
        {"UnpackByteHighest r5 = r3 \n ScalarF16ToF32 r6 = r5 \n KeepAlive = r6", "= r5\n", "= r5..6\n"},
        {"ScalarF16ToF32 r5:f32/word = r3 \n ScalarMove r6.sat:f32 = r5/word \n KeepAlive = r6",
         "ScalarF16ToF32(8) r6:f32.sat = r3\n", "ScalarF16ToF32(16) r6..7:f32.sat = r3..4\n"},
        {"ScalarF16ToF32 r5.sat:f32/word = r3 \n ScalarMove r6:f32 = r5/word \n KeepAlive = r6",
         "= r5/word\n", "= r5..6/word\n"},
    });
}

// Who reads no more than a half does without the operation that clears what is above it.
TEST(DwordParts, StandBelowWhatNobodyReads)
{
    // This writes a half and clears the upper word. Where no reader sees the upper word, a move to
    // r5:f32/word takes its place, which writes the half alone.
    const std::string half = "ScalarF32ToF16 r5 = -r2 \n ";
    // The mask 0xffff keeps just the sixteen bits of the half, so the move will do. 0x1ffff also
    // keeps bit 16, and a mask in r3 isn't known, so both need the cleared word. PackWords reads
    // the lower word of r5 with a last selector of 0 and the upper one with 1. One more reader of
    // the whole r5 is enough to keep the conversion.
    ExpectRewritten({
        {half + "ScalarF16ToF32 r6 = |r5| \n KeepAlive = r6", "ScalarMove(8) r5:f32/word = -r2\n",
         "ScalarMove(16) r5..6:f32/word = -r2..3\n"},
        {half + "ScalarF16ToF32 r6 = r5<1> \n KeepAlive = r6", "ScalarF32ToF16", "ScalarF32ToF16"},
        {half + "ScalarAnd r6 = r5, 0xffff \n KeepAlive = r6", "r5:f32/word = -r2\n",
         "r5..6:f32/word = -r2..3\n"},
        {half + "ScalarAnd r6 = r5, 0x1ffff \n KeepAlive = r6", "ScalarF32ToF16", "ScalarF32ToF16"},
        {half + "ScalarAnd r6 = r5, r3 \n KeepAlive = r6", "ScalarF32ToF16", "ScalarF32ToF16"},
        {half + "PackWords r6 = r3, r5, 0, 0 \n KeepAlive = r6", "r5:f32/word = -r2\n", "ScalarShiftLeft"},
        {half + "PackWords r6 = r3, r5, 0, 1 \n KeepAlive = r6", "ScalarF32ToF16", "ScalarF32ToF16"},
        {half + "ScalarF16ToF32 r6 = r5 \n KeepAlive = r6 \n KeepAlive = r5", "ScalarF32ToF16",
         "ScalarF32ToF16"},
    });
}

// What was a half before its bits were taken.
TEST(DwordParts, AreTheHalvesThatTheyCameFrom)
{
    // The two beginnings differ only in how the halves lie in r5. Taking their bits into r6 and
    // converting these back is a detour if r5 can be read directly.
    const std::string apart = "ScalarMove r5:f32/word = r2 \n ScalarF32ToF16 r6 = ",
                      dense = "ScalarMove r5:f32/word/half = r2 \n ScalarF32ToF16 r6 = ",
                      whole = " \n ScalarF16ToF32 r7 = r6 \n KeepAlive = r7";
    // Without a sign, the last conversion reads r5 itself. With one, taking the bits becomes a
    // float move that carries the sign. In the last case both conversions cancel, and the
    // KeepAlive reads r5 as it was first written.
    ExpectRewritten({
        {apart + "r5/word" + whole, "r7:f32 = r5\n", "r7..8:f32 = r5..6\n"},
        {apart + "-r5/word" + whole, "r6:f32/word = -r5/word\n", "r6..7:f32/word = -r5..6/word\n"},
        {dense + "r5/word/half" + whole, "ScalarF16ToF32", "ScalarF16ToF32"}, // which lies otherwise
        {dense + "r5/word/half \n ScalarF16ToF32 r7:f32/word/half = r6 \n KeepAlive = r7/word/half",
         "KeepAlive(8) = r5/word/half\n", "KeepAlive(16) = r5..6/word/half\n"},
    });
}

// Whatever stands above the lower word.
TEST(DwordParts, ArePackedFromFloats)
{
    // In the first case the half passes through r6 and r7, and the pack then reads r5/word
    // directly, right behind the move from r2. With a selector of 1 the pack wants the upper word,
    // which r5/word doesn't stand for, so r7 stays its source.
    ExpectRewritten({
        {"ScalarMove r5:f32/word = r2 \n ScalarMove r6:f32/word/half = r5/word \n "
         "ScalarF32ToF16 r7 = r6/word/half \n PackWords r8 = r7, r1, 0, 0 \n KeepAlive = r8",
         "= r2\n  PackWords(8) r8 = r5/word, r1, 0x0, 0x0",
         "= r2..3\n  PackWords(16) r8..9 = r5..6/word, r1..2, 0x0, 0x0"},
        {"ScalarMove r5:f32/word = r2 \n ScalarF32ToF16 r7 = r5/word \n PackWords r8 = r1, r7, 0, 1 \n "
         "KeepAlive = r8",
         "= r1, r7, 0x0, 0x1", "= r1..2, r7..8, 0x0, 0x1"},
        {"ScalarMove r5:f32/word = r2 \n ScalarF32ToF16 r7 = -r5/word \n PackWords r8 = r1, r7, 0, 0 \n "
         "KeepAlive = r8",
         "= r1, r7, 0x0, 0x0", "= -r5..6/word"},
    });
}

// Eight channels take one operation for each part already.
TEST(DwordParts, OfSixteenChannelsTakeMasksAndShifts)
{
    // A lower part needs just a mask, 0xffff or 0xff, and an upper one just a shift, by 16 for a
    // word or 24 for a byte. Packing two lower words is a shift by 16 and an or; r2 needs a mask
    // before that, while a converted half has nothing above it to clear. Other selectors, or one
    // channel picked from r3, leave the pack as it is.
    ExpectRewritten({
        {"UnpackWordLow r5 = r3 \n KeepAlive = r5", "UnpackWordLow",
         "ScalarAnd(16) r5..6:b32 = r3..4, 0xffff"},
        {"UnpackWordHigh r5 = r3 \n KeepAlive = r5", "UnpackWordHigh",
         "ScalarShiftRight(16) r5..6:b32 = r3..4, 0x10"},
        {"UnpackByteLowest r5 = r3 \n KeepAlive = r5", "UnpackByteLowest",
         "ScalarAnd(16) r5..6:b32 = r3..4, 0xff"},
        {"UnpackByteHighest r5 = r3 \n KeepAlive = r5", "UnpackByteHighest",
         "ScalarShiftRight(16) r5..6:b32 = r3..4, 0x18"},
        {"UnpackByteThird r5 = r3 \n KeepAlive = r5", "UnpackByteThird",
         "UnpackByteThird"}, // would take both
        {"ScalarF32ToF16 r5 = r2 \n PackWords r6 = r5, r3, 0, 0 \n KeepAlive = r6", "PackWords",
         "ScalarShiftLeft(16) r7..8:b32 = r3..4, 0x10\n  ScalarOr(16) r6..7:b32 = r5..6, r7..8"},
        {"PackWords r6 = r2, r3, 0, 0 \n KeepAlive = r6", "PackWords",
         "ScalarAnd(16) r7..8:b32 = r2..3, 0xffff"},
        {"PackWords r6 = r2, r3, 1, 0 \n KeepAlive = r6", "PackWords", "PackWords"},
        {"PackWords r6 = r2, r3, 0, 1 \n KeepAlive = r6", "PackWords", "PackWords"},
        {"PackWords r6 = r2, r3[1], 0, 0 \n KeepAlive = r6", "PackWords", "PackWords"},
    });
}

} // namespace
} // namespace OXA
