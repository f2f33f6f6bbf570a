// Moves disappear, and what programs do stays.
#include "passes/random_arithmetic.h"
#include "passes/transform/propagate_moves.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

// Removes moves by letting readers take the original, or by letting the instruction before write
// where the move wrote. Tables of small programs name a piece of the text that must come out,
// including cases where the move has to stay. The random tests throw the text away, so what they
// check happens within TextAfter, which takes each program through the pass. Scalar and Vec4
// programs go separate ways, as only the latter have components to rearrange.
std::string Propagate(const std::string& text, bool isVec4)
{
    return TestTools::TextAfter<CPropagateMovesPass>(text, isVec4);
}

// Odd seeds make Vec4 programs, and only scalar ones have parts in loops. Seed 7 gives a Vec4
// program of length 17 with broadcasts, seed 8 a scalar one of length 18 without.
TEST(MovePropagation, KeepsWhatRandomProgramsDo)
{
    for (const uint32_t seed : TestTools::Seeds(400)) {
        const bool isVec4 = seed % 2;
        Propagate(TestTools::RandomIRProgram(seed, {.isVec4 = isVec4,
                                                    .length = 10 + seed % 50,
                                                    .hasBroadcasts = seed % 4 > 1,
                                                    .hasModifiers = true,
                                                    .partsInLoops = !isVec4}),
                  isVec4);
    }
}

// One program and a piece of what it must become. Unlike a comparison of whole programs, this
// leaves the rest of the output open, but spaces and line breaks within the piece count.
struct Case
{
    const char* what;
    const char* program; // r1 and r9 count
    const char* expected;
};

// Puts definitions of r1 and r9 before each program, so a case can read both without writing them.
void Check(bool isVec4, std::initializer_list<Case> cases)
{
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        EXPECT_THAT(Propagate(std::string("ChannelIndex r1 \n ChannelIndex r9 \n") + c.program, isVec4),
                    testing::HasSubstr(c.expected));
    }
}

TEST(MovePropagation, KeepsWhatRandomIntegersAre)
{
    // Lengths run from 4 to 11 operations.
    for (const uint32_t seed : TestTools::Seeds(1000))
        TestTools::TextAfter<CPropagateMovesPass>(TestTools::RandomIntegers(seed).Program(4 + seed % 8),
                                                  false);
}

// In the first case the definition itself ends up writing r3, and both moves are gone. Signs are
// combined on the way: r2 is -|r1|, so its reader's -r2 becomes |r1|, and |r2| of r2 = -r1 becomes
// |r1| too. A bitwise reader can't take a float's sign along, so there the move stays.
TEST(MovePropagation, LetsScalarsReadTheOriginal)
{
    // Three of the integer cases turn on where bits get lost. 0x18000 stored as a signed word is
    // 0x8000, so reading it back gives -32768 and not 98304. 1 + 0x7fffffff wraps to 0x80000000,
    // and a sum that saturates itself would stop at 0x7fffffff instead. And the bits of 0x3f800000
    // are a float only to the move that converts them, so an integer sum can't write the half.
    Check(false,
          {
              {"chains of them",
               "ScalarMove r2 = r1 \n ScalarMove r3 = r2 \n ScalarAnd r4 = r3, r9 \n KeepAlive = r4",
               "ChannelIndex(8) r3:u32\n  ChannelIndex(8) r9:u32\n  ScalarAnd(8) r4:b32 = r3, r9\n"},
              {"with its modifiers",
               "ScalarMove r2:f32 = -|r1| \n ScalarMaximum r3 = -r2, r9 \n KeepAlive = r3",
               "r3:f32 = |r1|, r9"},
              {"but for a sign that is lost with the reader's",
               "ScalarMove r2:f32 = -r1 \n ScalarMaximum r3:f32 = |r2|, r9 \n KeepAlive = r3",
               "r3:f32 = |r1|, r9"},
              {"not where they mean something else",
               "ScalarMove r2:f32 = -r1 \n ScalarAnd r3 = r2, r9 \n KeepAlive = r3", "r3:b32 = r2, r9"},
              {"the size of a square needs none",
               "ScalarMultiply r2 = r1, r1 \n ScalarMove r3:f32 = |r2| \n ScalarAnd r4 = r3, r9 \n KeepAlive "
               "= r4",
               "r4:b32 = r2, r9"},
              {"nor does that of what is limited by more than 0",
               "ScalarMaximum r2 = r1, 0.5 \n ScalarMove r3:f32 = |r2| \n ScalarAnd r4 = r3, r9 \n KeepAlive "
               "= r4",
               "r4:b32 = r2, r9"},
              {"the size of what may be -0 counts",
               "ScalarMaximum r2 = r1, 0 \n ScalarMove r3:f32 = |r2| \n ScalarAnd r4 = r3, r9 \n KeepAlive "
               "= r4",
               "r4:b32 = r3, r9"},
              {"also behind a denormal number, which may count as 0",
               "ScalarMaximum r2 = r1, 0x10000 \n ScalarMove r3:f32 = |r2| \n ScalarAnd r4 = r3, r9 \n "
               "KeepAlive = r4",
               "r4:b32 = r3, r9"},
              {"the size of what only a NaN limits counts",
               "ScalarMaximum r2 = r1, 0x7fc00000 \n ScalarMove r3:f32 = |r2| \n ScalarAnd r4 = r3, r9 \n "
               "KeepAlive = r4",
               "r4:b32 = r3, r9"},
              {"and that of a limited integer, once it is packed",
               "ScalarMaximumS32 r2:s32/word = r1, 5 \n ScalarMove r3:s32 = |r2/word| \n "
               "ScalarAddS32 r4 = r3, r9 \n KeepAlive = r4",
               "r4:s32 = |r2/word|, r9"},
              {"not what was packed on its way",
               "ScalarAddS32 r2:s32/word = r1, 0x18000 \n ScalarMove r3:s32 = r2/word \n KeepAlive = r3",
               "ScalarMove(8) r3:s32 = r2/word"},
              {"not a sum that wrapped before it saturates",
               "ScalarAddS32 r2 = r1, 0x7fffffff \n ScalarMove r3:s32.sat = r2 \n KeepAlive = r3",
               "ScalarMove(8) r3:s32.sat = r2"},
              {"not bits that become a half",
               "ScalarAddS32 r2 = r1, 0x3f800000 \n ScalarMove r3:f32/word = r2 \n KeepAlive = r3",
               "ScalarMove(8) r3:f32/word = r2"},
              {"not a saturated value",
               "ScalarMove r2:f32.sat = r1 \n ScalarAnd r3 = r2, r9 \n KeepAlive = r3 \n KeepAlive = r1",
               "r3:b32 = r2, r9"},
              {"types of whole registers", "TypedMove r2:f32 = r1 \n TypedMove r3:u32 = r2 \n KeepAlive = r3",
               "r1:u32\n  KeepAlive(8) = r1"},
          });
}

// The order of components is that of the move, seen through that of the reader: with r2 = r1.wzyx,
// a read of r2.yyzw takes z, z, y and x of r1. When the move writes only xy, a reader of xyxy
// needs nothing else and gets r1.zwzw, while one that reads all four would need r1 and r9 in one
// source, so the move stays.
TEST(MovePropagation, LetsVectorsReadTheOriginal)
{
    Check(
        true,
        {
            {"by the right components", "Vec4Move r2 = r1.wzyx \n Vec4And r3 = r2.yyzw, r9 \n KeepAlive = r3",
             "r3:u32 = r1.zzyx, r9"},
            {"the size of what may be negative counts, for signs of packed constants concern each component",
             "Vec4LoadPackedImmediate r2 = 0x30303030 \n Vec4Maximum r3 = r1, -r2 \n "
             "Vec4Move r4:f32 = |r3.xxxx| \n Vec4And r5 = r4, r9 \n KeepAlive = r5",
             "r5:u32 = r4, r9"},
            {"the size of what has a limit in one component only",
             "Vec4Move r2.x:f32 = 1.0, old r1.yzw \n Vec4Maximum r3 = r1, r2 \n Vec4Move r4:f32 = |r3| \n "
             "Vec4And r5 = r4, r9 \n KeepAlive = r5",
             "r5:u32 = r4, r9"},
            {"those that the move wrote",
             "Vec4Move r2.xy = r1.zwww, old r9.zw \n Vec4And r3 = r2.xyxy, r9 \n KeepAlive = r3",
             "r3:u32 = r1.zwzw, r9"},
            {"not those of two registers",
             "Vec4Move r2.xy = r1.zwww, old r9.zw \n Vec4And r3 = r2, r9 \n KeepAlive = r3",
             "r3:u32 = r2, r9"},
            {"as the old value",
             "Vec4Move r2.xy = r1, old r9.zw \n Vec4And r3.z = r9, r9, old r2.xy \n KeepAlive = r3",
             "r3.z:u32 = r9, r9, old r1.xy"},
            {"copies that messages read", "Vec4Move r2 = r1 \n KeepAlive = r2", "u32\n  KeepAlive(8) = r1"},
        });
}

// Here the instruction before the move takes over its destination. What was computed for x from
// r1.w and r9.x must now arrive in z, so the sources become r1.wwww and r9.xxxx. Dot products
// combine their components, hence their sources keep the order. If the old value of the move is
// that same register, both results are written at once, as r3.xz.
TEST(MovePropagation, ComputesWhereTheMoveWrote)
{
    Check(
        true,
        {
            {"one value", "Vec4And r2.x = r1.wxyz, r9 \n Vec4Move r3.z = r2.x, old r9.xyw \n KeepAlive = r3",
             "u32\n  Vec4And(8) r3.z:u32 = r1.wwww, r9.xxxx, old r9.xyw\n  KeepAlive(8) = r3"},
            {"dot products read what they read",
             "Vec4Dot3 r2.x = r1.wxyz, r9 \n Vec4Move r3.yz = r2.x, old r9.xw \n KeepAlive = r3",
             "Vec4Dot3(8) r3.yz:f32 = r1.wxyz, r9, old r9.xw\n  KeepAlive(8) = r3"},
            {"not constants for each component",
             "Vec4LoadPackedImmediate r2.x = 0x30 \n Vec4Move r3.yz = r2.x, old r9.xw \n KeepAlive = r3",
             "r3.yz = r2.xxxx"},
            {"not what knows no components",
             "Vec4S16ToS32 r2.x = r1 \n Vec4Move r3.yz = r2.x, old r9.xw \n KeepAlive = r3",
             "r3.yz = r2.xxxx"},
            {"beside itself",
             "Vec4And r2.x = r1.wxyz, r9, old r9.yzw \n Vec4Move r3.z = r2.x, old r2.xyw \n KeepAlive = r3",
             "Vec4And(8) r3.xz:u32 = r1.wwww, r9.xxxx, old r9.yw\n  KeepAlive(8) = r3"},
            {"not what others read",
             "Vec4And r2.x = r1, r9 \n Vec4Move r3.z = r2.x, old r9.xyw \n Vec4Move r4.y = r2.x, old r9.xzw "
             "\n "
             "KeepAlive = r3 \n KeepAlive = r4",
             "r3.z = r2.xxxx"},
            {"not what is needed unsaturated, too",
             "Vec4Add r2.x = r1, r9 \n Vec4Move r3.y:f32.sat = r2.x, old r2.x \n KeepAlive = r3",
             "old r2.x\n  KeepAlive(8) = r3"},
            {"saturated",
             "Vec4Add r2.x = r1, r9 \n Vec4Multiply r3.y = r1, r9, old r2.x \n Vec4Move r4:f32.sat = r3.xyyy "
             "\n "
             "Vec4And r5 = r4, r9 \n KeepAlive = r5",
             "r5:u32 = r3.xyyy, r9"},
        });
}

// The sum has its limit at 32 bits, and the move then keeps the low word. A sum of 0x10001 must
// give 1, but if the sum wrote the word itself, it would stop at 0xffff.
TEST(MovePropagation, KeepsTheLimitsOfSaturatedIntegers)
{
    Check(false,
          {{"", "ScalarAddU32 r2:u32.sat = r1, r9 \n ScalarMove r3:u32/word = r2 \n KeepAlive = r3/word",
            "r2:u32.sat = r1, r9"}});
}

// Messages take them as 16-bit floats.
TEST(MovePropagation, LeavesColorsSmall)
{
    // Runs the same conversion to a half and the same move with different readers behind them.
    const auto after = [](const char* reader) {
        const TestTools::ProgramOfPath program(
            std::string(
                "ChannelIndex r1 \n ScalarU32ToF32 r2:f32/word = r1 \n ScalarMove r3:f32 = r2/word \n ") +
                reader,
            false, RenderCoreFamily::FamD);
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CPropagateMovesPass>(*program)));
        return TestTools::ToText(program.Graph());
    };
    // An ordinary reader of r3 lets the conversion write the whole float at once, and the move is
    // gone.
    EXPECT_THAT(after("KeepAlive = r3"), testing::HasSubstr("ScalarU32ToF32(8) r3:f32 = r1"));
    // With the narrow write as reader the conversion must still produce the half in r2.
    EXPECT_THAT(after("RenderTargetWriteNarrow r50..53 = r3, r3, r3, r3"),
                testing::HasSubstr("ScalarU32ToF32(8) r2:f32/word = r1"));
}

TEST(MovePropagation, FailsCleanlyWithoutMemory)
{
    // One fixed program for each path, as the two have rules of their own.
    for (const bool isVec4 : {false, true})
        TestTools::ExpectCleanFailures<CPropagateMovesPass>(
            TestTools::RandomIRProgram(5, {.isVec4 = isVec4, .length = 40}), isVec4);
}

} // namespace
} // namespace OXA
