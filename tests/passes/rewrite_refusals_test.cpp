// Programs that differ in one thing only from what a rewrite rule looks for. Rewritten, each would compute
// something else, or have a form that the hardware lacks.
#include "passes/rewriting.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// Hands the rewriter small programs that lie just outside what its rules match. Many go in as a
// Refusal through ExpectRefusals, which looks for text that must have stayed and passes the bare
// program on to be compared over its variations. Programs that need loops, vectors or a common
// ending are built within the tests and go to Rewritten directly, without a look at the text it
// returns. Scalar programs without a start of their own take r1 to r4 from kValuesToRewrite, and
// each ends in KeepAlive so that its results stay in use.
struct Refusal
{
    const char* what;
    // May read r1 to r4 without defining them, and names its own values from r5 on so that they
    // don't collide.
    const char* program;   // behind kValuesToRewrite
    // Given where the operation itself has to be found unchanged, in the form in which the program
    // is printed: with its width in parentheses, types, and constants in hexadecimal.
    const char* kept = ""; // in its text
    RenderCoreFamily family = RenderCoreFamily::FamC;
    // Cases fill these fields by position, so one that needs another round also has to give the
    // text and the family ahead of it.
    RewriteRound round = RewriteRound::Second;
};

void ExpectRefusals(std::initializer_list<Refusal> refusals)
{
    for (const Refusal& r : refusals) {
        // All cases fail at the same two statements below, so the trace is what tells which one it
        // was.
        SCOPED_TRACE(r.what);
        // Here the values stand ahead of the program, which makes it complete. The text is what
        // the rewriter left after the round that the case asks for.
        EXPECT_THAT(TestTools::Rewritten(std::string(TestTools::kValuesToRewrite) + r.program, r.round, false,
                                         r.family),
                    testing::HasSubstr(r.kept));
        // This gets the program without the values, unlike the call above, so a case must not
        // define r1 to r4 itself.
        TestTools::ExpectSameOfVariations(r.program, r.round, r.family);
    }
}

// A common factor can be taken out only if every term has it. In the first case r8 is r2 * r2 * r3
// + r4 * r2 * r3, whose first term lacks r4. Saturation fixes the order as well: with r2 = 2 and
// r3 = 1.5 the factor r12 is 0.25 and the sum is 0.25 * 2.25 = 0.5625, but limiting 2.25 to 1
// before applying the factor would give 0.25.
TEST(RewriteRefusals, Products)
{
    // Near misses differ in single channels. A mask with 1.0 turns a product into a choice of r4
    // or 0, but with 2.0 and r4 = 5 the result is 10. The size of a number is |r4| > 0 ? |r4| : 0,
    // while asking r4 > 0 gives 0 instead of 5 for -5. A quarter of 5 plus its fraction is 1.25 +
    // 0.25 = 1.5, where taking it away would round down to 1. Something divided by zero is
    // infinite or no number, and times 0 it is no number rather than 0.
    ExpectRefusals({
        {"a common factor that one product lacks",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r5, r3 \n ScalarMultiply r7 = r2, r3 \n "
         "ScalarMultiplyAdd r8 = r7, r2, r6 \n ScalarMultiply r9 = r4, r3 \n "
         "ScalarMultiplyAdd r10 = r9, r3, r8 \n KeepAlive = r10"},
        {"one whose sums would read constants",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r5, r3 \n ScalarMultiply r7 = r4, 3.0 \n "
         "ScalarMultiplyAdd r8 = r7, r2, r6 \n ScalarMultiply r9 = r4, r3 \n "
         "ScalarMultiplyAdd r10 = r9, r3, r8 \n KeepAlive = r10",
         "ScalarMultiplyAdd(8) r8:f32 = r7, r2, r6"},
        {"a common factor of a sum that saturates before it would be applied",
         "ScalarExp2 r12 = -r2 \n ScalarMultiply r5 = r12, r2 \n ScalarMultiply r6 = r5, r3 \n "
         "ScalarMultiply r7 = r12, r3 \n ScalarMultiplyAdd r8 = -r7, r2, r6 \n ScalarMultiply r9 = r12, r3 "
         "\n "
         "ScalarMultiplyAdd r10.sat = r9, r3, r8 \n KeepAlive = r10"},
        {"a value and its square",
         "ScalarMultiply r5 = r4, r4 \n ScalarAdd r6 = r4, r5 \n KeepAlive = r6 \n KeepAlive = r5"},
        {"a value and its product with another",
         "ScalarMultiply r5 = r4, r3 \n ScalarAdd r6 = r4, r5 \n KeepAlive = r6 \n KeepAlive = r5"},
        {"a sum of a product and a constant",
         "ScalarMultiply r5 = r2, r3 \n ScalarAdd r6 = r5, 2.0 \n KeepAlive = r6", "ScalarAdd(8) r6"},
        {"an interpolation towards a constant",
         "ScalarAdd r5 = -r3, 2.0 \n ScalarMultiplyAdd r6 = r2, r5, r3 \n KeepAlive = r6",
         "ScalarMultiplyAdd(8) r6"},
        {"a product with 2 or 0",
         "ScalarCompare r5; r9 = r2, 4.0 {less} \n ScalarAnd r6 = r5, 2.0 \n ScalarMultiply r7 = r4, r6 \n "
         "KeepAlive = r7"},
        {"one with some bits of a number",
         "ScalarAnd r6 = r3, 1.0 \n ScalarMultiply r7 = r4, r6 \n KeepAlive = r7"},
        {"a fraction that is added",
         "ScalarMultiply r8 = r4, 0.25 \n ScalarFraction r5 = r8 \n ScalarAdd r6 = r8, r5 \n KeepAlive = r6"},
        {"factors that only limits share",
         "ScalarMultiply r5 = r4, r3 \n ScalarMultiply r6 = r2, r3 \n ScalarMaximum r7 = r5, 5.0 \n "
         "ScalarMaximum r8 = r6, 5.0 \n KeepAlive = r7 \n KeepAlive = r8"},
        {"factors of what is added",
         "ScalarMultiply r5 = r4, r3 \n ScalarMultiply r6 = r2, r3 \n ScalarMultiplyAdd r7 = r2, r2, r5 \n "
         "ScalarMultiplyAdd r8 = r2, r2, r6 \n KeepAlive = r7 \n KeepAlive = r8"},
        {"a precise product",
         "ScalarMultiply r5 = r2, r3 {precise} \n ScalarAdd r6 = r5, r4 \n KeepAlive = r6",
         "ScalarAdd(8) r6"},
        {"the size of a number by another question",
         "ScalarCompare ; r9 = r4, 0 {greater} \n ScalarSelect r5:f32 = |r4|, 0; r9 \n KeepAlive = r5"},
        {"by another limit",
         "ScalarCompare ; r9 = |r4|, 2.0 {greater} \n ScalarSelect r5:f32 = |r4|, 0; r9 \n KeepAlive = r5"},
        {"where it is below",
         "ScalarCompare ; r9 = |r4|, 0 {less} \n ScalarSelect r5:f32 = |r4|, 0; r9 \n KeepAlive = r5"},
        {"or another number",
         "ScalarCompare ; r9 = |r4|, 0 {greater} \n ScalarSelect r5:f32 = |r4|, 2.0; r9 \n KeepAlive = r5"},
        {"an end of an interpolation elsewhere",
         "ScalarCompare ; r9 = r2, 3.0 {equal} \n ScalarInterpolate r5 = r2, r4, r3 \n "
         "ScalarSelect r6:f32 = r4, r5; r9 \n KeepAlive = r6"},
        {"everywhere but there",
         "ScalarCompare ; r9 = r2, 0 {not equal} \n ScalarInterpolate r5 = r2, r4, r3 \n "
         "ScalarSelect r6:f32 = r3, r5; r9 \n KeepAlive = r6"},
        {"a range up to 2", "ScalarMinimum r5 = r4, 2.0 \n ScalarMaximum r6 = r5, 0 \n KeepAlive = r6"},
        {"siblings of which one saturates", "ScalarExp2 r5 = r2[1] \n ScalarExp2 r6.sat = r2[3] \n ScalarAdd "
                                            "r7 = r4, r5 \n ScalarAdd r8 = r7, r6 \n "
                                            "KeepAlive = r8"},
        {"a common factor that the sum takes away",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r5, r3 \n ScalarMultiply r7 = r4, r3 \n "
         "ScalarMultiplyAdd r8 = r7, r2, r6 \n ScalarMultiply r9 = r4, r3 \n ScalarMultiplyAdd r10 = r9, r3, "
         "-r8 \n KeepAlive = r10"},
        {"one of which a term is taken away",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r5, r3 \n ScalarMultiply r7 = r4, r3 \n "
         "ScalarMultiplyAdd r8 = -r7, r2, -r6 \n ScalarMultiply r9 = r4, r3 \n "
         "ScalarMultiplyAdd r10 = r9, r3, r8 \n KeepAlive = r10"},
        {"one that has a sign",
         "ScalarMultiply r5 = -r4, r2 \n ScalarMultiply r6 = r5, r3 \n ScalarMultiply r7 = -r4, r3 \n "
         "ScalarMultiplyAdd r8 = -r7, r2, r6 \n ScalarMultiply r9 = -r4, r3 \n "
         "ScalarMultiplyAdd r10 = r9, r3, r8 \n KeepAlive = r10"},
        {"a product with what divided by zero",
         "ScalarDivide r5 = r4, 0 \n ScalarMultiply r6 = r5, 0 \n KeepAlive = r6"},
        {"a shared factor of which some channels have another product",
         "ScalarCompareS32 ; r9 = r1, 4 {less} \n ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r3, r2, "
         "old r4; r9 {predicated} \n ScalarMultiply r7 = r5, 3.0 \n ScalarMultiply r8 = r6, 3.0 \n KeepAlive "
         "= r7 \n KeepAlive = r8"},
        {"the size of a number that is compared for some channels only",
         "ScalarCompare ; r8 = r2, 3.0 {less} \n ScalarCompare r7; r9 = |r4|, 0; r8 {greater} {predicated} "
         "\n ScalarSelect r5:f32 = |r4|, 0; r9 \n KeepAlive = r5"},
        {"a number with its sign instead of its size",
         "ScalarCompare ; r9 = r4, 0 {greater} \n ScalarSelect r5:f32 = r4, 0; r9 \n KeepAlive = r5"},
        {"the opposite of its size",
         "ScalarCompare ; r9 = -|r4|, 0 {greater} \n ScalarSelect r5:f32 = -|r4|, 0; r9 \n KeepAlive = r5"},
        {"an element that is added to a product",
         "ScalarMultiply r5 = r3[5], r4 \n ScalarMultiply r6 = r2[1], r5 \n ScalarMultiply r7 = r3[5], r2 \n "
         "ScalarAdd r8 = r2[2], r7 \n KeepAlive = r6 \n KeepAlive = r8"},
        {"one that is multiplied with a sum",
         "ScalarAdd r5 = r3[5], r4 \n ScalarAdd r6 = r2[1], r5 \n ScalarAdd r7 = r3[5], r2 \n "
         "ScalarMultiplyAdd r8 = r2[2], r7, r4 \n KeepAlive = r6 \n KeepAlive = r8"},
        {"a weight by the flag of other channels",
         "ScalarCompare ; r9 = r2, 3.0 {less} \n ScalarSelect r7:f32 = 1.0, 0.0; r9 {group 1} \n ScalarAdd "
         "r5 = r4, -r3 \n ScalarMultiplyAdd r6 = r7, r5, r3 \n KeepAlive = r6 \n KeepAlive = r5"},
        {"a range that ends at both zeros",
         "ScalarMaximum r5 = r4, 0 \n ScalarMinimum r6 = r5, 0x80000000 \n KeepAlive = r6"},
        {"a shared factor beside constants, which sums can't read",
         "ScalarMultiply r5 = r3, 2.0 \n ScalarMultiply r6 = r3, 5.0 \n ScalarMultiplyAdd r7 = r5, r2, r4 \n "
         "ScalarMultiplyAdd r8 = r6, r2, r4 \n KeepAlive = r7 \n KeepAlive = r8",
         "ScalarMultiplyAdd(8) r7:f32 = r5, r2, r4"},
        {"a shared summand that is multiplied",
         "ScalarExp2 r12 = -r2 \n ScalarAdd r5 = r4, r3 \n ScalarAdd r6 = r2, r3 \n ScalarMultiplyAdd r7 = "
         "r5, r12, r2 \n ScalarMultiplyAdd r8 = r6, r12, r2 \n KeepAlive = r7 \n KeepAlive = r8"},
        {"siblings that a flag chooses",
         "ScalarCompare ; r9 = r2, 3.0 {less} \n ScalarSelect r5:f32 = r2[1], 7.0; r9 \n ScalarSelect r6:f32 "
         "= r2[2], 7.0; r9 \n ScalarAdd r7 = r5, r6 \n KeepAlive = r7"},
        {"half of a number in a range",
         "ScalarMinimum r5 = r4, 1.0 \n ScalarMaximum r6 = r5/word, 0 \n KeepAlive = r6", "r5/word"},
        {"a constant divided by a number",
         "ScalarReciprocal r5 = r3 \n ScalarMultiply r6 = r5, 3.0 \n KeepAlive = r6", "ScalarMultiply(8) r6",
         RenderCoreFamily::FamA},
        {"the size of an integer that is no number",
         "ScalarCompare ; r9 = |r1|, 0 {greater} \n ScalarSelect r5:s32 = |r1|, 0; r9 \n KeepAlive = r5",
         "ScalarSelect(8) r5"},
        {"a mask that would clear half of a number",
         "ScalarCompare r5; r9 = r2, 4.0 {less} \n ScalarAnd r6 = r5, 1.0 \n ScalarMultiply r7:f32/word = "
         "r4, r6 \n ScalarMove r8:f32 = r7/word \n KeepAlive = r8"},
    });
}

// Such operations get the very numbers that the program has for them.
TEST(RewriteRefusals, Precise)
{
    // Regrouping changes rounding. Testing r4 + 2.0 < 5.0 as r4 < 3.0 looks equal, but for r4 = 3
    // - 2^-22 the sum rounds to 5.0 under rounding to nearest, so the first fails and the second
    // holds. Likewise (r4 * r2) * 3.0 and r4 * (r2 * 3.0) may differ in the last bit. Where two
    // operations would be rewritten together, one precise mark among them is enough to keep both,
    // so the expected text may be that of the unmarked one, as r5 among the siblings.
    ExpectRefusals({
        {"products whose factor others share",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r3, r2 \n ScalarMultiply r7 = r5, 3.0 {precise} "
         "\n "
         "ScalarMultiply r8 = r6, 3.0 {precise} \n KeepAlive = r7 \n KeepAlive = r8",
         "ScalarMultiply(8) r7:f32 = r5"},
        {"one of two factors of theirs",
         "ScalarMultiply r5 = r4, r2 \n ScalarMultiply r6 = r3, r2 {precise} \n ScalarMultiply r7 = r5, 3.0 "
         "\n "
         "ScalarMultiply r8 = r6, 3.0 \n KeepAlive = r7 \n KeepAlive = r8",
         "ScalarMultiply(8) r8:f32 = r6"},
        {"one of two products with elements",
         "ScalarMultiply r5 = r3[5], r4 \n ScalarMultiply r6 = r2[1], r5 \n ScalarMultiply r7 = r3[5], r2 \n "
         "ScalarMultiply r8 = r2[2], r7 {precise} \n KeepAlive = r6 \n KeepAlive = r8",
         "ScalarMultiply(8) r8:f32 = r2[2], r7"},
        {"one of two siblings",
         "ScalarExp2 r5 = r2[1] \n ScalarExp2 r6 = r2[3] {precise} \n ScalarAdd r7 = r5, r6 \n KeepAlive = "
         "r7",
         "ScalarExp2(8) r5:f32 = r2[1]"},
        {"a comparison of a sum with a constant",
         "ScalarAdd r5 = r4, 2.0 \n ScalarCompare ; r9 = r5, 5.0 {less} {precise} \n "
         "ScalarSelect r7:s32 = r1, 5; r9 \n KeepAlive = r7",
         "r9 = r5"},
        {"and with zero",
         "ScalarAdd r5 = r4, r3 \n ScalarCompare ; r9 = r5, 0 {less} {precise} \n "
         "ScalarSelect r7:s32 = r1, 5; r9 \n KeepAlive = r7",
         "r9 = r5"},
    });
}

// Parts of a register can be named only at whole bytes and words. A shift by 20 makes the lowest
// byte out of bits 20 to 27, which lie in two bytes, and a shift by 8 makes a word of bits 8 to
// 23. Masks of 0x7f and 0x7fff drop the top bit, which a byte or word operand would bring along. A
// shift count needs no mask that keeps its low five bits, but 3 keeps two: r1 = 5 shifts by 1, not
// by 5.
TEST(RewriteRefusals, Integers)
{
    // Constants can't be joined across a saturation. With r4 = 0 the first sum is 0x7fffffff and
    // the second stays at that limit, while the joined constant wraps to 0xffffffef and gives -17.
    // Wide values fail in their halves: a shift by 40 leaves 0 in the low one, where a shift of 32
    // bits would take 40 & 31 = 8 as its count. And 0x7fffffff shifted left by 2 is 0x1fffffffc,
    // whose low word alone would be read as -4. The opposite of the lowest integer is 2^31, so a
    // limit of 0x7fffffff still matters.
    ExpectRefusals({
        {"a count of which some bits count",
         "ScalarAnd r5 = r1, 3 \n ScalarShiftLeft r6 = r3, r5 \n KeepAlive = r6"},
        {"a part that begins within a byte",
         "ScalarShiftRight r5 = r3, 20 \n UnpackByteLowest r6 = r5 \n KeepAlive = r6"},
        {"the same by a mask", "ScalarShiftRight r5 = r3, 20 \n ScalarAnd r6 = r5, 0xff \n KeepAlive = r6"},
        {"less than a byte", "ScalarU8ToU32 r5 = r3<2> \n ScalarAnd r6 = r5, 0x7f \n KeepAlive = r6"},
        {"a word that begins within one",
         "ScalarShiftRight r5 = r3, 8 \n ScalarAnd r6 = r5, 0xffff \n KeepAlive = r6"},
        {"less than a word", "ScalarShiftRight r5 = r4, 16 \n ScalarAnd r6 = r5, 0x7fff \n KeepAlive = r6"},
        {"half a byte with its sign", "ScalarBitExtractS32 r5 = 4, 24, r3 \n KeepAlive = r5"},
        {"a sum of registers", "ScalarAddS32 r5 = r1, r3 \n ScalarAddS32 r6 = r5, 4 \n KeepAlive = r6", "",
         RenderCoreFamily::FamC, RewriteRound::First},
        {"a sum of registers that is shifted",
         "ScalarAddS32 r5 = r1, r3 \n ScalarShiftLeft r6 = r5, 2 \n KeepAlive = r6"},
        {"both halves of a sum",
         "ScalarPack64 r20..21 = r3, r1 \n ScalarAddS64 r22..23 = r20..21, r20..21 \n "
         "ScalarUnpack64 r24, r25 = r22..23 \n KeepAlive = r24 \n KeepAlive = r25"},
        {"a sum of a product on later generations",
         "ScalarMultiplyWideS32 r20, r5, r21 = r1, r1 \n ScalarAddS32 r6 = r5, r1 \n KeepAlive = r6",
         "ScalarAddS32(8) r6"},
        {"a short number with its sign", "ScalarS16ToS32 r5 = r4 \n KeepAlive = r5"},
        {"a number that would get a sign", "ScalarU32ToS32 r5.sat = r4 \n KeepAlive = r5"},
        {"a wide sum whose constant would be shifted into its sign",
         "ScalarU32ToS64 r5 = r1 \n ScalarAddS64 r6 = r5, 0x7fffffff \n ScalarShiftLeft64 r7 = r6, 2 \n "
         "ScalarUnpack64 r8, r10 = r7 \n KeepAlive = r10"},
        {"a field of a field without bits",
         "ScalarBitExtractS32 r5 = 0, 0, r4 \n ScalarBitExtractS32 r6 = 4, 2, r5 \n KeepAlive = r6"},
        {"a sum that gets too large before it saturates",
         "ScalarAddS32 r5 = r4, 0x7fffffff \n ScalarAddS32 r6:s32.sat = r5, 0x7ffffff0 \n KeepAlive = r6", "",
         RenderCoreFamily::FamC, RewriteRound::First},
        {"one that saturates first",
         "ScalarAddS32 r5.sat = r4, 4 \n ScalarAddS32 r6 = r5, 4 \n KeepAlive = r6", "",
         RenderCoreFamily::FamC, RewriteRound::First},
        {"the low half of a sum of wide sums",
         "ScalarPack64 r20..21 = r1, r1 \n ScalarAddS64 r22..23 = r20..21, r20..21 \n ScalarAddS64 r24..25 = "
         "r22..23, r22..23 \n ScalarUnpack64 r26, r27 = r24..25 \n KeepAlive = r26"},
        {"what a wide shift leaves there",
         "ScalarPack64 r20..21 = r1, r4 \n ScalarShiftLeft64 r22..23 = r20..21, 40 \n ScalarUnpack64 r24, "
         "r25 = r22..23 \n KeepAlive = r24"},
        {"what is added to a value of 64 bits",
         "ScalarPack64 r20..21 = r3, r1 \n ScalarAddS64 r22..23 = r20..21, r20..21 \n ScalarShiftRight64 "
         "r24..25 = r22..23, 3 \n ScalarAddS64 r26..27 = r20..21, r24..25 \n ScalarUnpack64 r28, r29 = "
         "r26..27 \n KeepAlive = r28"},
        {"the low half of a sum of other channels",
         "ScalarPack64 r20..21 = r3, r1 {group 1} \n ScalarAddS64 r22..23 = r20..21, r20..21 \n "
         "ScalarUnpack64 r24, r25 = r22..23 \n KeepAlive = r24"},
        {"a field that each channel inserts elsewhere",
         "ScalarBitInsert r5 = 31, r1, r4, 0 \n ScalarShiftRight r6 = r5, r1 \n KeepAlive = r6"},
        {"what a wide shift by an unknown count leaves there",
         "ScalarShiftLeft r9 = r1, 3 \n ScalarU32ToS64 r20..21 = r3 \n ScalarU32ToS64 r22..23 = r9 \n "
         "ScalarShiftLeft64 r24..25 = r20..21, r22..23 \n ScalarUnpack64 r26, r27 = r24..25 \n KeepAlive = "
         "r26"},
        {"a field of a field's opposite",
         "ScalarBitExtractU32 r5 = 3, 0, r1 \n ScalarBitExtractU32 r6 = 5, 2, -r5 \n KeepAlive = r6"},
        {"a byte of a word",
         "ScalarMove r5:s32/word = r4 \n ScalarShiftRight r6 = r5/word, 16 \n ScalarAnd r7 = r6, 0xff \n "
         "KeepAlive = r7",
         "ScalarShiftRight(8) r6"},
        {"half of a product",
         "ScalarMultiplyWideS32 r20, r5, r21 = r4, r4 \n ScalarAddS32 r6 = r5/word, r1 \n KeepAlive = r6",
         "ScalarAddS32(8) r6", RenderCoreFamily::FamA},
        {"a limit that only floats take for zero",
         "ScalarMaximumU32 r5 = r4, 0x80000000 \n ScalarMinimumU32 r6 = r5, 0xffffffff \n KeepAlive = r6"},
        {"two limits of an opposite, which may be larger than its type",
         "ScalarMaximumS32 r5 = -r4, 5 \n ScalarMaximumS32 r6 = r5, 7 \n KeepAlive = r6",
         "r5:s32 = -r4, 0x5"},
        {"and its whole range",
         "ScalarMinimumS32 r5 = -r4, 0x7fffffff \n ScalarMaximumS32 r6 = r5, 0x80000000 \n KeepAlive = r6",
         "r5:s32 = -r4, 0x7fffffff"},
        {"halves of the opposite", "UnpackWordLow r5 = -r4 \n UnpackWordHigh r6 = -r4 \n PackWords r7 = r5, "
                                   "r6, 0, 0 \n KeepAlive = r7"},
        {"a word of a word",
         "UnpackWordHigh r5 = r4 \n UnpackWordHigh r6 = r4 \n PackWords r7 = r5, r6, 1, 0 \n KeepAlive = r7"},
    });
}

// Multipliers take a word with its sign, behind a register.
TEST(RewriteRefusals, ProductsByAWord)
{
    // The low word of a product depends on the low words of its factors alone, but bit 16 doesn't:
    // 1 * 0x10000 has it set, and a factor cut to a word would make the product 0. A mask of
    // 0x1ffff still asks for that bit. A word without a sign is no better as a factor, since
    // 0xffff means 65535 there and -1 to the multiplier: times 2 that is 131070 or -2. Old values,
    // packed results and saturation need the whole product or a form of it that the short one
    // lacks.
    for (Refusal refusal : {
             // This first element names its type because the type of the list is deduced from it.
             // The plain braces behind it couldn't give one.
             Refusal{
                 "the upper word of a product",
                 "ScalarMultiplyWideU32 r20, r5, r21 = r3, r4 \n ScalarU16ToU32 r6 = r5<1> \n KeepAlive = r6",
                 "ScalarMultiplyWideU32(8)"},
             {"more than a word",
              "ScalarMultiplyWideU32 r20, r5, r21 = r3, r4 \n ScalarAnd r6 = r5, 0x1ffff \n KeepAlive = r6",
              "ScalarMultiplyWideU32(8)"},
             {"its high half",
              "ScalarMultiplyWideU32 r20, r5, r21 = r3, r4 \n ScalarAnd r6 = r5, 255 \n KeepAlive = r6 \n "
              "KeepAlive = r20",
              "ScalarMultiplyWideU32(8)"},
             {"one with a word that has no sign",
              "ScalarU16ToU32 r5 = r4 \n ScalarMultiplyWideU32 r20, r6, r21 = r3, r5 \n KeepAlive = r6",
              "ScalarMultiplyWideU32(8)"},
             {"or that a shift leaves",
              "ScalarShiftRight r5 = r4, 16 \n ScalarMultiplyWideU32 r20, r6, r21 = r3, r5 \n KeepAlive = r6",
              "ScalarMultiplyWideU32(8)"},
             {"or a mask",
              "ScalarAnd r5 = r4, 0xffff \n ScalarMultiplyWideU32 r20, r6, r21 = r3, r5 \n KeepAlive = r6",
              "ScalarMultiplyWideU32(8)"},
             {"a constant that would come first",
              "ScalarS16ToS32 r5 = r4 \n ScalarMultiplyWideS32 r20, r6, r21 = r5, 0x12345 \n KeepAlive = r6",
              "ScalarMultiplyWideS32(8)"},
             {"a short one, which is no longer as it is",
              "ScalarMultiplyWideU32 r20, r6, r21 = r3, 100 \n KeepAlive = r6", "ScalarMultiplyWideU32(8)"},
             {"a product that saturates",
              "ScalarS16ToS32 r5 = r4 \n ScalarMultiplyWideS32 r20, r6.sat, r21 = r3, r5 \n KeepAlive = r6",
              "ScalarMultiplyWideS32(8)"},
             {"one that is an old value",
              "ScalarMultiplyWideU32 r20, r5, r21 = r3, r4 \n ScalarCompareS32 ; r10 = r1, 6 {less} \n "
              "ScalarS16ToS32 r6 = r3, old r5; r10 {predicated} \n KeepAlive = r6",
              "ScalarMultiplyWideU32(8)"},
             {"one for some channels",
              "ScalarCompareS32 ; r10 = r1, 6 {less} \n ScalarS16ToS32 r5 = r4 \n ScalarMultiplyAddS32 r6, "
              "r20 = r3, r5, r1, old r3; r10 {predicated} \n KeepAlive = r6",
              "ScalarMultiplyAddS32(8)"},
             {"a packed one",
              "ScalarS16ToS32 r5 = r4 \n ScalarMultiplyAddS32 r6/word, r20 = r3, r5, r1 \n ScalarMove r7:s32 "
              "= r6/word \n KeepAlive = r7",
              "ScalarMultiplyAddS32(8)"},
             {"a packed factor",
              "ScalarMove r5:s32/word = r4 \n ScalarMultiplyWideS32 r20, r6, r21 = r3, r5/word \n ScalarAnd "
              "r7 = r6, 255 \n KeepAlive = r7",
              "ScalarMultiplyWideS32(8)"},
         }) {
        // The elements of the list are constant, so the loop takes a copy and sets the round
        // there. This also spares each case the family that stands ahead of the round.
        refusal.round = RewriteRound::Last;
        ExpectRefusals({refusal});
    }
}

// The programs of the first table end by writing the flag r11, and one common ending makes it
// visible. The second group has endings of its own, because there the choice itself is what must
// stay.
TEST(RewriteRefusals, Compares)
{
    // Leaves the same truth twice: as a flag in r9 and in r5 as all ones, which is -1, or 0. The
    // cases below work on r5.
    const std::string truth = "ScalarCompareS32 r5; r9 = r1, 4 {less} \n ";
    // Turns the flag into a value: r1 where r11 holds and r3 elsewhere. A comparison that was
    // rewritten wrongly thus shows in the channels where those two differ.
    const std::string select = " \n ScalarSelect r7:s32 = r1, r3; r11 \n KeepAlive = r7";
    // Each comparison has an answer that a neighbouring rule would get wrong. With r1 = 1 the sum
    // with 0x7fffffff wraps to the lowest integer and is below 0, while r1 < -0x7fffffff doesn't
    // hold. A truth value is -1 or 0 and so never equals 1. Two of them add up to -2 or 0, whose
    // lowest bit is 0 either way. For r1 = 2 that bit is 0 as well, although r1 is not. Both
    // 0x80000000 and 0 equal zero as floats, and 0xffffffff as a float equals nothing, not even
    // itself.
    const std::pair<const char*, std::string> programs[] = {
        {"a square with another number",
         "ScalarMultiply r5 = r4, r4 \n ScalarCompare ; r11 = r5, r2 {greater}"},
        {"with the opposite of another number",
         "ScalarMultiply r5 = r4, r4 \n ScalarCompare ; r11 = r5, -r2 {greater}"},
        {"the size of a sum", "ScalarAdd r5 = r4, -2.0 \n ScalarCompare ; r11 = |r5|, 0 {greater}"},
        {"a signed sum that gets too large",
         "ScalarAddS32 r5 = r1, 0x7fffffff \n ScalarCompareS32 ; r11 = r5, 0 {less}"},
        {"or larger than a constant",
         "ScalarAddS32 r5 = r1, 0x7fffffff \n ScalarCompareS32 ; r11 = r5, 5 {less}"},
        {"a choice of two constants with a third",
         "ScalarCompareS32 ; r9 = r1, 4 {less} \n ScalarSelect r5:s32 = 3, 4; r9 \n "
         "ScalarCompareS32 ; r11 = r5, 7 {equal}"},
        {"both zeros", "ScalarCompareS32 ; r9 = r1, 4 {less} \n ScalarSelect r5:f32 = 0x80000000, 0; r9 \n "
                       "ScalarCompare ; r11 = r5, 0 {equal}"},
        {"a truth value with 1, for some channels",
         truth + "ScalarCompareS32 ; r10 = r1, 6 {less} \n "
                 "ScalarCompareS32 r12; r11 = r5, 1; r10 {predicated} {equal}"},
        {"the same for what holds, for some channels",
         truth + "ScalarCompareS32 ; r10 = r1, 6 {less} \n "
                 "ScalarCompareS32 r12; r11 = r5, 0; r10 {predicated} {not equal}"},
        {"the lowest bit of a number", "ScalarAnd r6 = r1, 1 \n ScalarCompareS32 ; r11 = r6, 0 {equal}"},
        {"of a number that a truth value cuts",
         truth + "ScalarAnd r8 = r5, r1 \n ScalarAnd r6 = r8, 1 \n ScalarCompareS32 ; r11 = r6, 0 {equal}"},
        {"the other way round",
         truth + "ScalarAnd r8 = r1, r5 \n ScalarAnd r6 = r8, 1 \n ScalarCompareS32 ; r11 = r6, 0 {equal}"},
        {"of two truth values' sum",
         truth +
             "ScalarAddS32 r8 = r5, r5 \n ScalarAnd r6 = r8, 1 \n ScalarCompareS32 ; r11 = r6, 0 {equal}"},
        {"of a truth value that some channels lack",
         "ScalarCompareS32 ; r10 = r1, 6 {less} \n "
         "ScalarCompareS32 r5; r9 = r1, 4, old r1; r10 {predicated} {less} \n ScalarAnd r6 = r5, 1 \n "
         "ScalarCompareS32 ; r11 = r6, 0 {equal}"},
        {"a truth value with all ones, as a float", truth + "ScalarCompare ; r11 = r5, 0xffffffff {equal}"},
        {"some of its bits with all",
         truth + "ScalarAnd r6 = r5, 3 \n ScalarCompareS32 ; r11 = r6, 0xffffffff {not equal}"},
        {"a choice that saturates", "ScalarCompareS32 ; r9 = r1, 4 {less} \n ScalarSelect r5:f32.sat = 2.0, "
                                    "0.5; r9 \n ScalarCompareS32 ; r11 = r5, 2.0 {equal}"},
        {"with the count of channels",
         truth + "ScalarAnd r6 = r5, 1 \n ScalarCompareS32 ; r11 = r6, r1 {equal}"},
        {"with 2", truth + "ScalarAnd r6 = r5, 1 \n ScalarCompareS32 ; r11 = r6, 2 {equal}"},
        {"for being larger", truth + "ScalarAnd r6 = r5, 1 \n ScalarCompareS32 ; r11 = r6, 0 {greater}"},
    };
    for (const auto& [what, program] : programs) {
        SCOPED_TRACE(what);
        // The text isn't looked at, since some of these comparisons may well become simpler in
        // another way. The call after it takes the same program without the values.
        TestTools::Rewritten(TestTools::kValuesToRewrite + program + select, RewriteRound::Second);
        TestTools::ExpectSameOfVariations(program + select, RewriteRound::Second, RenderCoreFamily::FamC);
    }
    // 0 > r4 holds for negative numbers, so r10 is r3 there and r2 elsewhere. Only the family
    // stands in the way of a choice by sign here.
    const char* const byZero =
        "ScalarCompare ; r9 = 0, r4 {greater} \n ScalarSelect r10:f32 = r3, r2; r9 \n KeepAlive = r10";
    // The choices by a sign keep their select where an operand is a constant or the integer r1.
    // The sums are about wrapping: with r1 and r3 both 0x80000000, r1 + r3 is 0 in 32 bits, but r1
    // == -r3 fails, because that opposite is 2^31 and r1 is -2^31. The comparison of pairs leaves
    // one truth value in each half, so asking whether all of r5 is 0 is a question about both
    // halves, and its opposite is not the answer of either.
    ExpectRefusals({
        {"a choice by a sign before FamC", byZero, "ScalarSelect(8) r10", RenderCoreFamily::FamB},
        {"one of a constant",
         "ScalarCompare ; r9 = 0, r4 {greater} \n ScalarSelect r10:f32 = r3, 2.0; r9 \n KeepAlive = r10",
         "ScalarSelect(8) r10"},
        {"or with one first",
         "ScalarCompare ; r9 = 0, r4 {greater} \n ScalarSelect r10:f32 = 2.0, r3; r9 \n KeepAlive = r10",
         "ScalarSelect(8) r10"},
        {"one whose second value may be an integer",
         "ScalarCompare ; r9 = 0, r4 {greater} \n ScalarSelect r10:f32 = r2, r1; r9 \n KeepAlive = r10",
         "ScalarSelect(8) r10"},
        {"two halves at once",
         "ScalarCompareF16Pair r5; r9 = r2, r3 {less} \n ScalarCompareS32 ; r10 = r5, 0 {equal} \n "
         "ScalarSelect r7:s32 = r1, r3; r10 \n KeepAlive = r7",
         "", RenderCoreFamily::FamD},
        // The opposite of the lowest integer is larger than all others, and so is its size.
        {"two integers whose sum is zero",
         "ScalarAddS32 r5 = r1, r3 \n ScalarCompareS32 ; r9 = r5, 0 {equal} \n ScalarSelect r7:s32 = r1, r3; "
         "r9 \n KeepAlive = r7",
         "r9 = r5, 0x0"},
        {"the size of one in a sum",
         "ScalarAddS32 r5 = |r1|, 5 \n ScalarCompareS32 ; r9 = r5, 0 {equal} \n ScalarSelect r7:s32 = r1, "
         "r3; r9 \n KeepAlive = r7",
         "r9 = r5, 0x0"},
        {"with another constant",
         "ScalarAddS32 r5 = |r1|, 3 \n ScalarCompareS32 ; r9 = r5, 5 {equal} \n ScalarSelect r7:s32 = r1, "
         "r3; r9 \n KeepAlive = r7",
         "r9 = r5, 0x5"},
    });
}

// An element is one lane that all channels read. What wrote it matters as much as its number,
// since a lane may hold an old value, be one half of a register or have been computed from other
// lanes.
TEST(RewriteRefusals, Elements)
{
    // Both forms leave packed halves in r5, of which lane 3 is then spread and copied. In the
    // second form that lane is r3 where r2 is below 3.0 there, and otherwise what r8 had, so the
    // flag can't be dropped on the way to the copy.
    for (const char* value : {"ScalarSqrt r5:f32/word = r3 {no-mask}",
                              "ScalarMove r8:f32/word = r2 \n ScalarCompare ; r9 = r2, 3.0 {less} \n "
                              "ScalarMove r5:f32/word = r3, old r8/word; r9 {predicated} {no-mask}"})
        TestTools::Rewritten(
            std::string(TestTools::kValuesToRewrite) + value +
                " \n BroadcastElement r6:f32/word = r5[3]/word \n RegisterMove r7/word = r6/word \n "
                "KeepAlive = r7/word",
            RewriteRound::Second);
    // Derivatives compare lanes: r2[1] is the same in all of them, so its derivative is 0, but
    // side by side with r2[2] in one register it would be their difference. The constants in pairs
    // look like 5 + 7, yet where r10 is false in lane 0, r6[0] is the old 9 and the sum is 14, not
    // 12. In the last case just the low byte of 0x5678 is read, so the sum is 0x1234 + 0x78 =
    // 0x12ac and not 0x68ac.
    ExpectRefusals({
        {"one whose place is unknown", "ScalarShiftLeft r8 = r1, 2 \n ScalarIndexedRead r5 = r3, r8 \n "
                                       "ScalarAdd r6 = r5, r4 \n KeepAlive = r6"},
        {"siblings that look at their neighbours",
         "ScalarDerivativeXCoarse r5 = r2[1] \n ScalarDerivativeXCoarse r6 = r2[2] \n ScalarAdd r7 = r5, r6 "
         "\n KeepAlive = r7"},
        {"siblings that are halves", "ScalarExp2 r5:f32/word = r2[1] \n ScalarExp2 r6:f32/word = r2[2] \n "
                                     "ScalarAdd r7 = r5/word, r6/word \n KeepAlive = r7"},
        {"a constant in pairs that some channels lack",
         "ScalarCompareS32 ; r10 = r1, 6 {greater} \n ScalarMove r5:s32/word = 5 {no-mask} \n ScalarMove "
         "r8:s32/word = 9 {no-mask} \n ScalarMove r6:s32/word = 7, old r8/word; r10 {predicated} {no-mask} "
         "\n ScalarAddS32 r7 = r5[0]/word, r6[0]/word \n KeepAlive = r7",
         "", RenderCoreFamily::FamD},
        {"a byte of a constant in pairs",
         "ScalarMove r5:s32/word = 0x1234 {no-mask} \n ScalarMove r6:s32/word = 0x5678 {no-mask} \n "
         "ScalarAddS32 r7 = r5[0]/word, r6[0]/byte \n KeepAlive = r7",
         "", RenderCoreFamily::FamD},
    });
    // What a pair of constants could be taken from, too.
    for (const char* second :
         {"ScalarNot r6:b32/word = 6 {no-mask}", "ScalarMove r6:s32/word = r1[2] {no-mask}",
          "ScalarMove r6:f32 = 3.0 {no-mask}", "ScalarMove r6:f32/word.sat = 3.0 {no-mask}"}) {
        // Each second value misses being a plain word constant by one thing: its bits are
        // inverted, it comes from a register, it takes 32 bits where a word of it is read, or it
        // saturates from 3.0 to 1.0.
        SCOPED_TRACE(second);
        TestTools::Rewritten(std::string(TestTools::kValuesToRewrite) +
                                 "ScalarMove r5:s32/word = 5 {no-mask} \n " + second +
                                 " \n ScalarAddS32 r7 = r5[0]/word, r6[0]/word \n KeepAlive = r7",
                             RewriteRound::Second, false, RenderCoreFamily::FamD);
    }
}

// Where a value was computed, the lanes that it reads may have been others.
TEST(RewriteRefusals, Loops)
{
    // Each case is cut in two, so that the value is written within the loop and used after it. A
    // rule that joins both parts would move reads of r7 out of the loop.
    const struct
    {
        const char* what;
        const char* inLoop; // r7 counts
        const char* behind; // from r20 to r22
    } cases[] = {
        {"a sum behind the loop", "ScalarU32ToF32 r19 = r7 \n ScalarMultiply r20 = r19[0], r2",
         "ScalarAdd r22 = r20, r2"},
        {"the low half of one", "ScalarPack64 r10..11 = r7[0], r1 \n ScalarAddS64 r20..21 = r10..11, r10..11",
         "ScalarUnpack64 r22, r23 = r20..21"},
        {"one channel of a copy", "ScalarU32ToF32 r19 = r7[0] {no-mask} \n ScalarMove r20:f32/word = r19",
         "BroadcastElement r21:f32/word = r20[7]/word \n RegisterMove r22/word = r21/word"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The loop goes on while r8 < 9, and r7 starts at the number of the channel, so channels
        // leave at different times. Channel 7 runs for r7 = 7 and 8 and leaves in the second
        // round, when r7[0] is 1. Channel 0 runs nine rounds and ends with 8. A read of r7[0] that
        // was moved behind the loop would give channel 7 that 8 in place of its 1.
        const std::string text = "b0 -> b1 \n ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n "
                                 "b1 loop 1 -> b1, b2 \n Phi r7 = r1, r8 \n " +
                                 std::string(c.inLoop) +
                                 " \n ScalarAddS32 r8 = r7, 1 \n ScalarCompareS32 ; r9 = r8, 9 {less} \n "
                                 "LoopEndConditional = 0; r9 \n b2 \n " +
                                 c.behind + " \n KeepAlive = r22";
        // First and second values would be the same if all channels left together, so the
        // different starts from r1 are what gives this program its point.
        TestTools::Rewritten(text, RewriteRound::Second, false, RenderCoreFamily::FamC);
    }
    // A size is that of the sum, not of its parts.
    TestTools::Rewritten("b0 -> b1 \n ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n ScalarExp2 r3 = r2 \n "
                         "b1 loop 1 -> b1, b2 \n Phi r4 = r2, r6 \n Phi r7 = r1, r8 \n "
                         "ScalarAdd r5 = r4, -r3 \n ScalarAdd r6 = r2, |r5| \n ScalarAddS32 r8 = r7, 1 \n "
                         "ScalarCompareS32 ; r9 = r8, 9 {less} \n LoopEndConditional = 0; r9 \n b2 \n "
                         "KeepAlive = r6",
                         RewriteRound::First);
}

// Components bring their own ways to miss a rule: which of them an instruction writes, in what
// order it reads them, and what the others keep from the old value.
TEST(RewriteRefusals, Vectors)
{
    // The first takes the dot product away before it adds w: for r2 = (1, 2, 3, 4) that is -14 + 4
    // = -10, while a product with w added would be 18. The next four write a value in two steps
    // that can't become one, because one step saturates, reads in another order, covers other
    // components or is packed. Then come limits behind two different orders of components, and an
    // interpolation whose end r3.yxwz is not the r3 that was subtracted.
    for (const char* program :
         {"Vec4Dot3 r3 = r2, r2 \n Vec4Add r4.xyz = -r3, r2.wwww \n KeepAlive = r4.xyz",
          "Vec4Multiply r3.xy = r2, r2 \n Vec4Multiply r4.zw:f32.sat = r2, r2, old r3.xy \n KeepAlive = r4",
          "Vec4Multiply r3.xy = r2, r2 \n Vec4Multiply r4.yzw = r2.xxyz, r2.wzyx, old r3.x \n KeepAlive = r4",
          "Vec4Dot3 r3.xy = r2, r2 \n Vec4Dot3 r4.zw = r2.wzyx, r2, old r3.xy \n KeepAlive = r4",
          "Vec4Multiply r3.xy:f32/word = r2, r2 \n Vec4Multiply r4.zw = r2, r2, old r3.xy \n KeepAlive = r4",
          "Vec4LoadPackedImmediate r5 = 0x30405060 \n Vec4Maximum r3 = r2.wzyx, r5 \n "
          "Vec4Maximum r4 = r3.yxwz, 1.0 \n KeepAlive = r4",
          "Vec4Exp2 r3 = r2 \n Vec4Add r5 = r2, -r3 \n Vec4MultiplyAdd r4 = r2, r5, r3.yxwz \n KeepAlive = "
          "r4"}) {
        // The program serves as its own name here, as these cases have no description.
        SCOPED_TRACE(program);
        TestTools::Rewritten("ChannelIndex r1 \n Vec4U32ToF32 r2 = r1 \n " + std::string(program),
                             RewriteRound::Second, true);
    }
}

// Four elements that all vertices read: other ones, or the same in another way.
TEST(RewriteRefusals, Quads)
{
    // With r3 already holding r2[4..7], a move of just those elements could read r3 again. Here
    // the move negates, saturates or reorders them, reads r2[0..3], or reads a different register
    // such as r5, made from r1.wzyx. Where xy is written, zw comes from the old operand, so it has
    // to be the very value that the move repeats. The pair of shifts clears the lowest bit of what
    // it reads, so 5 becomes 4, and can't be left out.
    for (const char* operation :
         {"Vec4Move r4.xy:f32 = -r2[4..7], old r3", "Vec4Move r4.xy:f32.sat = r2[4..7], old r3",
          "Vec4Move r4.xy:f32 = r2[4..7].yxzw, old r3", "Vec4Move r4.xy:f32 = r2[0..3], old r3",
          "Vec4U32ToF32 r5 = r1.wzyx \n Vec4Move r4.xy:f32 = r5[4..7], old r3",
          "Vec4Add r5 = r2, r2 \n Vec4Move r4.xy:f32 = r2[0..3], old r5",
          "BroadcastQuad r5:f32 = r2[0] \n Vec4Move r4.xy:f32 = r5, old r3",
          "BroadcastQuad r5:f32 = r2 \n Vec4Exp2 r6 = r2 \n Vec4Move r4.xy:f32 = r5, old r6",
          "Vec4ShiftRight r5 = r1, 1 \n Vec4ShiftLeft r4 = r5[0..3], 1",
          "Vec4Dot3 r5 = r2, r2 \n Vec4Add r4 = r5[0..3], r2.wwww"}) {
        SCOPED_TRACE(operation);
        // The spread elements in r3 come ahead of each operation, so that there is always an
        // earlier value to confuse with the new one. The last argument asks for programs of
        // vectors, as above.
        TestTools::Rewritten("ChannelIndex r1 \n Vec4U32ToF32 r2 = r1 \n BroadcastQuad r3:f32 = r2[4] \n " +
                                 std::string(operation) + " \n KeepAlive = r4",
                             RewriteRound::Second, true);
    }
}

} // namespace
} // namespace OXA
