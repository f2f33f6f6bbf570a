/*
 * Checks vec4 comparisons in three ways: against EvaluateComparison lane by lane, by running them
 * before and after a constant source is folded, and as emitted text. Vec4Harness creates the
 * instructions and holds their input in test.registers. Run hands back a separate register state,
 * so results can be held against what was there before. Registers have to be filled before Run,
 * and the reference run has to come before Fold, which rewrites the instruction in place.
 */
#include "ir/classes/alu/vec4_compare.h"

#include "ir/values/folding.h"

#include "shared/vec4_harness.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::Registers;
using TestTools::Vec4Component;
using TestTools::Vec4Harness;
using enum IROpcode;

// One byte per component, the lowest for x: 0x30 is the 1 of x, 0x50 the 4 of w.
constexpr uint32_t kPacked = 0x50484030; // 1, 2, 3, 4

// Works out the expected result. The signed and unsigned opcodes read their sources as integers;
// the two others, packed immediate included, fall through to floats.
bool Holds(IROpcode opcode, Comparison comparison, const Vec4Component& at)
{
    if (opcode == Vec4CompareS32)
        return EvaluateComparison(at.Source<int32_t>(0), at.Source<int32_t>(1), comparison);
    if (opcode == Vec4CompareU32)
        return EvaluateComparison(at.Source(0), at.Source(1), comparison);
    return EvaluateComparison(at.Source<float>(0), at.Source<float>(1), comparison);
}

TEST(Vec4Compare, SetsTheFlagsOfTheComponentsItCompares)
{
    Vec4Harness test(RenderCoreFamily::FamA);
    for (IROpcode opcode : {Vec4ComparePackedImmediate, Vec4Compare, Vec4CompareS32, Vec4CompareU32})
        for (uint32_t code = 1; code <= 6; ++code)
            for (bool writesRegister : {false, true}) {
                const auto comparison = static_cast<Comparison>(code);
                auto ir = test.Create(opcode, 8, {.writesRegister = writesRegister});
                As<CIRVec4Compare>(*ir).SetComparison(comparison);
                SIRDestination& flag = ir->ExtraDestination(0);
                // Compares x, y and w. The flag of z has to come through from the tied source.
                flag.writeMask = 0b1011;
                // Two bits per component, here reversing the vector: x reads component 3. So the
                // 1.0 planted below in element 3 meets element 0 of r51, and lane 0 compares equal
                // values.
                ir->Source(0).swizzle = 0x1B;
                // The flags of z are in another register.
                ir->AddTiedSources();
                ir->ExtraSource(0).reg = 1;
                if (opcode == Vec4ComparePackedImmediate)
                    ir->Source(1).MakeImmediate(kPacked);
                test.FillFloats(0, 6);
                // Some equal pairs.
                test.registers.general[ir->Source(0).reg][3] = test.registers.general[51][0] = 0x3F800000;

                SCOPED_TRACE(testing::PrintToString(test.LinesOf(*ir)));
                const Registers after = test.Run(*ir);
                for (uint32_t lane = 0; lane < 8; ++lane) {
                    const Vec4Component at = test.Read(*ir, lane / 4, lane % 4);
                    // Gives 0 for lanes 2 and 6, the z of both vertices. What is expected there is
                    // the tied flag as it was before the run.
                    const bool isCompared = flag.writeMask >> lane % 4 & 1;
                    const bool expected = isCompared ? Holds(opcode, comparison, at)
                                                     : test.registers.Flag(ir->ExtraSource(0), lane);
                    EXPECT_EQ(after.Flag(flag, lane), expected) << lane;
                    if (writesRegister && isCompared) {
                        EXPECT_EQ(after.general[ir->Destination(0).reg][lane], expected ? 0xFFFFFFFF : 0);
                    }
                }
            }
}

TEST(Vec4Compare, TakesAConstantAsImmediate)
{
    // Tells whether the constant should become an immediate. z is left out because the write mask
    // skips it, so {2, 2, 9, 2} counts as uniform. {1, 2, 9, 4} is expected to fold for the float
    // comparison alone.
    const auto folds = [](IROpcode opcode, const std::array<float, 4>& values) {
        const bool isUniform = values[0] == values[1] && values[0] == values[3];
        return isUniform || opcode == Vec4Compare;
    };
    Vec4Harness test(RenderCoreFamily::FamB);
    for (IROpcode opcode : {Vec4Compare, Vec4CompareS32, Vec4CompareU32})
        for (uint32_t code = 1; code <= 6; ++code)
            for (uint32_t constant : {0, 1})
                for (const std::array<float, 4>& values :
                     {std::array{2.0f, 2.0f, 9.0f, 2.0f}, {1, 2, 9, 4}}) {
                    auto ir = test.Create(opcode, 8);
                    As<CIRVec4Compare>(*ir).SetComparison(static_cast<Comparison>(code));
                    ir->ExtraDestination(0).writeMask = 0b1011;
                    CConstantRegisterTable constants;
                    test.FillFloats(0, 6);
                    for (uint32_t lane = 0; lane < 8; ++lane) {
                        const auto value = std::bit_cast<uint32_t>(values[lane % 4]);
                        test.registers.general[ir->Source(constant).reg][lane] = value;
                        // Lanes 4 to 7 insert the same four components again, so an equal
                        // duplicate has to succeed too.
                        ASSERT_EQ(constants.Insert(ir->Source(constant).reg, lane % 4, {value, true}),
                                  ErrorCode::Success);
                    }
                    SCOPED_TRACE(testing::PrintToString(test.LinesOf(*ir)));
                    const Registers expected = test.Run(*ir);
                    SIRFolding propagation{.constants = constants, .replacement = {}};
                    ASSERT_EQ(ir->Fold(propagation), ErrorCode::Success);
                    // Holds for a constant in source 0 as well: the sources then have to change
                    // places, and an ordered comparison has to turn round with them, or the run
                    // below would differ.
                    EXPECT_EQ(ir->Source(1).isImmediate, folds(opcode, values));
                    SCOPED_TRACE(testing::PrintToString(test.LinesOf(*ir)));
                    EXPECT_EQ(test.Run(*ir).ChangesSince(expected), "");
                }
}

// Where the flag is all there is, some products need a pause before its first use.
TEST(Vec4Compare, WithoutRegisterPausesWhereHardwareNeedsIt)
{
    Vec4Harness test(RenderCoreFamily::FamB);
    test.hardware.workarounds.Set(Workaround::SwitchAfterFlagCompare);
    EXPECT_THAT(
        test.LinesOf(*test.Create(Vec4CompareS32, 4)),
        ElementsAre("compare.not-equal.f1.0(4) null.xyzw:s32, r50.0.xyzw:s32, r51.0.xyzw:s32 {switch}"));
    EXPECT_THAT(test.LinesOf(*test.Create(Vec4CompareS32, 4, {.writesRegister = true})),
                ElementsAre("compare.not-equal.f1.0(4) r10.0.xyzw:s32, r50.0.xyzw:s32, r51.0.xyzw:s32"));
}

} // namespace
} // namespace OXA
