// What the common table of meanings doesn't reach: flags that share a register, and products that write them
// eight at a time.
#include "shared/operation_harness.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {

using enum IROpcode;
using enum RenderCoreFamily;

constexpr uint32_t kSomeChannels = 0x5A3C96E7;

// A predicate that ends with the compare may give its register to the result. Channels of other groups, and
// those that wait, keep their flags there.
TEST(ScalarCompare, ObeysAPredicateInAnyRegister)
{
    for (const RenderCoreFamily family : {FamA, FamB, FamC, FamD})
        for (const bool inHalves : {false, true}) {
            OperationHarness harness(family);
            harness.hardware.workarounds.Set(Workaround::FlagWritesInHalves, inHalves);
            for (const IROpcode opcode : {ScalarCompare, ScalarCompareS32})
                for (uint32_t round = 0; round < 64; ++round) {
                    const uint32_t width = round & 1 ? 8 : 16;
                    const auto ir = harness.CreateFor(opcode, width, true);
                    ir->channelGroup = static_cast<uint8_t>(round / 2 % (32 / width) * (width / 8));
                    harness.ChooseOperands(*ir);
                    if (ir->IsPredicated() && round & 8)
                        ir->ExtraDestination(0).reg = ir->ExtraSource(0).reg;
                    harness.FillSources(*ir, round);
                    ASSERT_TRUE(harness.ExpectMeaning(*ir, kSomeChannels));
                }
        }
}

// Some products take eight channels at a time where narrow values become masks of 32 bits.
TEST(ScalarCompare, WritesMasksOfNarrowValuesInHalves)
{
    for (const bool isMixedApart : {false, true})
        for (const bool hasResult : {false, true}) {
            EmitHarness harness(FamD);
            harness.hardware.workarounds.Set(Workaround::MixedPackingInHalves, isMixedApart);
            const auto ir = harness.Create(ScalarCompare, 16, {.registers = 2, .writesRegister = hasResult});
            for (SIRSource& source : ir->Sources())
                source.packing = Packing::Word;
            harness.Run(*ir);
            EXPECT_EQ(harness.emittedInstructions, isMixedApart && hasResult ? 2u : 1u);
        }
}

} // namespace
} // namespace OXA::TestTools
