/*
 * Checks when two instructions count as the same computation, which channels of a source an
 * instruction reads, and how operands are edited in place. Instructions are parsed from text, and
 * edited ones are compared as text again, so a case reads like the program it stands for. Two
 * rules tie identity and hash together: identity is the same in both directions, and identical
 * instructions have equal hashes.
 */
#include "ir/values/value_identity.h"

#include "ir/values/operand_edits.h"
#include "ir/values/operand_queries.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRProgramText;
using TestTools::ParseInstruction;

// The program of one empty block is there only for its home, in which the instructions are parsed.
class ValueIdentity : public testing::Test
{
protected:
    RefPtr<CIRInstruction> Parse(const char* text) { return ParseInstruction(program->home, text); }
    IRProgramText program{"b0"};
};

// Instructions of a class that compares nothing of its own.
struct Pair
{
    const char* a;
    const char* b;
    bool isSame;
};

TEST_F(ValueIdentity, FindsComputationsThatDifferInNothingThatCounts)
{
    // The destination register does not count, so r1 and r9 may differ. Sources may trade places
    // where the operation allows it: both of an add, only the first two of a multiply-add, none of
    // a shift.
    for (const Pair& pair : {
             Pair{"Vec4Add r1 = r2, r3", "Vec4Add r9 = r2, r3", true},
             Pair{"Vec4Add r1 = r2, r3", "Vec4Add r9 = r3, r2", true},
             Pair{"Vec4Add r1 = r2, 5", "Vec4Add r9 = 5, r2", true},
             Pair{"Vec4Add r1 = r2, r3", "Vec4Add r9 = r2, -r3", false},
             Pair{"Vec4Add r1 = r2, r3", "Vec4Add r9.sat = r2, r3", false},
             Pair{"Vec4Add r1 = r2, r3", "Vec4Add(16) r9 = r2, r3", false},
             Pair{"Vec4Add r1 = r2, r3", "Vec4Add r9 = r2, r3 {group 1}", false},
             Pair{"Vec4Add r1 = r2, r3 {no-mask}", "Vec4Add r9 = r2, r3 {group 1} {no-mask}", true},
             // Flags have a place for each channel.
             Pair{"Vec4CompareU32 r1; r7 = r2, r3 {no-mask}",
                  "Vec4CompareU32 r9; r8 = r2, r3 {group 1} {no-mask}", false},
             Pair{"Vec4Select r1 = r2, r3; r7 {no-mask}", "Vec4Select r9 = r2, r3; r7 {group 1} {no-mask}",
                  false},
             Pair{"Vec4Add r1 = r2, r3", "Vec4Multiply r9 = r2, r3", false},
             Pair{"Vec4ShiftLeft r1 = r2, r3", "Vec4ShiftLeft r9 = r3, r2", false},
             Pair{"Vec4MultiplyAdd r1 = r2, r3, r4", "Vec4MultiplyAdd r9 = r3, r2, r4", true},
             Pair{"Vec4MultiplyAdd r1 = r2, r3, r4", "Vec4MultiplyAdd r9 = r2, r4, r3", false},
             // A copy keeps the bits whatever the type, unless something is done to them.
             Pair{"Vec4Move r1:f32 = r2", "Vec4Move r9:u32 = r2", true},
             Pair{"Vec4Move r1:f32 = -r2", "Vec4Move r9:s32 = -r2", false},
         }) {
        SCOPED_TRACE(std::string(pair.a) + " | " + pair.b);
        const auto a = Parse(pair.a);
        const auto b = Parse(pair.b);
        EXPECT_EQ(IsSameComputation(*a, *b, {}), pair.isSame);
        EXPECT_EQ(IsSameComputation(*b, *a, {}), pair.isSame);
        // Hashes are compared for equal computations only, since different ones may share a hash
        // by chance.
        if (pair.isSame) {
            EXPECT_EQ(ComputeValueHash(*a), ComputeValueHash(*b));
        }
    }
    const auto a = Parse("Vec4Move r1.xy:f32 = r2");
    // With exactTypes even a plain copy has to agree in type, while the channels written still do
    // not matter. They count only with writeMasks, as the last line shows.
    EXPECT_FALSE(IsSameComputation(*a, *Parse("Vec4Move r1.xy:u32 = r2"), {.exactTypes = true}));
    EXPECT_TRUE(IsSameComputation(*a, *Parse("Vec4Move r1.zw:f32 = r2"), {.exactTypes = true}));
    EXPECT_FALSE(IsSameComputation(*a, *Parse("Vec4Move r1.zw:f32 = r2"), {.writeMasks = true}));
}

TEST_F(ValueIdentity, KnowsTheComponentsThatASourceSupplies)
{
    struct Case
    {
        const char* instruction;
        uint32_t source, read;
    };
    // Bit 0 stands for x and bit 3 for w. Dot2 uses the first two places of its swizzle, so
    // r2.yzwx supplies y and z, 0b0110. The homogeneous product leaves out w of source 0 only, an
    // immediate reads nothing, and the old value of r1.zw counts as source 2.
    for (const Case& c : {
             Case{"Vec4Add r1.xy = r2.x, r3", 0, 0b0001},
             Case{"Vec4Add r1.xy = r2.x, r3", 1, 0b0011},
             Case{"Vec4Add r1.xy = 5, r3", 0, 0},
             Case{"Vec4Dot2 r1.x = r2.yzwx, r3", 0, 0b0110},
             Case{"Vec4DotHomogeneous r1.x = r2, r3", 0, 0b0111},
             Case{"Vec4DotHomogeneous r1.x = r2, r3", 1, 0b1111},
             Case{"Vec4Add r1.xy = r2, r3, old r1.zw", 2, 0b1100},
         }) {
        SCOPED_TRACE(c.instruction);
        EXPECT_EQ(GetSourceChannelsRead(*Parse(c.instruction), c.source), c.read);
    }
}

TEST_F(ValueIdentity, EditsOperandsInPlace)
{
    const auto flagged = Parse("ScalarAdd r1 = r2, r3");
    // The extra destination has to be appended before ExtraDestination(0) can be given its
    // register.
    ASSERT_TRUE(Ok(flagged->AppendExtraDestination()));
    flagged->ExtraDestination(0).reg = 7;
    EXPECT_EQ(TestTools::ToText(*flagged), TestTools::ToText(*Parse("ScalarAdd r1; r7 = r2, r3")));

    const auto wide = Parse("ScalarAdd(16) r1..2 = r3..4, r5..6 {group 2}");
    // Keeps the first register of each pair, so r3..4 becomes r3 and r5..6 becomes r5. The group
    // is dropped and the result runs without the mask.
    NarrowToSimd8(*wide);
    EXPECT_EQ(TestTools::ToText(*wide), TestTools::ToText(*Parse("ScalarAdd(8) r1 = r3, r5 {no-mask}")));
}

} // namespace
} // namespace OXA
