// Joins and splits: the same values side by side or apart.
#include "ir/values/folding.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// Runs instructions that join, convert or split runs of registers and compares the register state
// afterwards with the state before. Where values keep their layout, a test lists (to, from) pairs
// of registers and one helper turns them into the expected state, so a stray write shows up as
// well. Where the packing may change or has to be read in a special way, the tests compare channel
// by channel instead. The last test does the same for flags under a channel mask. Expectations are
// read from the harness's registers even after the run, so these have to remain the starting
// state.
struct Case
{
    IROpcode opcode;
    uint32_t width;
    uint32_t registers; // of each part
    uint32_t parts;
};

std::string Describe(RenderCoreFamily family, const Case& c)
{
    return "family " + std::to_string(static_cast<int>(family)) + ": " + TraitsOf(c.opcode).name +
           ", width " + std::to_string(c.width) + ", " + std::to_string(c.parts) + " parts of " +
           std::to_string(c.registers);
}

// Each value is read from the starting state and not from the state being built, so the copies
// count as simultaneous: a register that is both overwritten and read still delivers its old
// value.
void ExpectCopies(EmitHarness& harness, CIRInstruction& ir,
                  std::span<const std::pair<uint32_t, uint32_t>> copies)
{
    Registers expected = harness.registers;
    for (const auto& [to, from] : copies)
        expected.general[to] = harness.registers.general[from];
    EXPECT_EQ(harness.Run(ir).ChangesSince(harness.registers), expected.ChangesSince(harness.registers));
}

TEST(RegisterJoin, PutsItsSourcesSideBySide)
{
    // The row {RegisterJoin, 16, 2, 3} joins three parts of two registers each, six registers in a
    // row.
    constexpr Case kCases[] = {
        {RegisterJoin, 8, 1, 4},         {RegisterJoin, 16, 1, 2},        {RegisterJoin, 16, 2, 3},
        {RegisterJoinPacked, 8, 1, 3},   {RegisterJoinPacked, 16, 2, 2},  {RegisterJoinConvert, 8, 1, 4},
        {RegisterJoinConvert, 16, 1, 2}, {RegisterJoinConvert, 16, 2, 3},
    };
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : kCases)
            for (bool noMask : {false, true}) {
                SCOPED_TRACE(Describe(family, c));
                EmitHarness harness(family);
                const auto ir =
                    harness.Create(c.opcode, c.width, {.registers = c.registers, .parts = c.parts});
                ir->noMask = noMask;
                // With two registers per part this is r12, where part 1 belongs, so its copies go
                // from r12 and r13 to themselves and must show no change.
                ir->Source(1).reg = 10 + c.registers; // in place already
                std::vector<std::pair<uint32_t, uint32_t>> copies;
                // Part 2, register 1 of a join with two registers per part lands in 10 + 2 * 2 + 1
                // = r15.
                for (uint32_t i = 0; i < c.parts; ++i)
                    for (uint32_t k = 0; k < c.registers; ++k)
                        copies.emplace_back(10 + i * c.registers + k, ir->Source(i).reg + k);
                ExpectCopies(harness, *ir, copies);
            }
}

TEST(RegisterSplit, TakesItsSourceApart)
{
    constexpr Case kCases[] = {
        {RegisterSplit, 8, 1, 4},        {RegisterSplit, 16, 2, 3},       {RegisterSplitHalves, 8, 1, 2},
        {RegisterSplitHalves, 16, 1, 2}, {RegisterSplitHalves, 16, 2, 2},
    };
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : kCases) {
            SCOPED_TRACE(Describe(family, c));
            EmitHarness harness(family);
            const auto ir = harness.Create(c.opcode, c.width, {.registers = c.registers, .parts = c.parts});
            // The second part stays where the source at r50 already holds it.
            ir->Destination(1).reg = 50 + c.registers;
            std::vector<std::pair<uint32_t, uint32_t>> copies;
            for (uint32_t i = 0; i < c.parts; ++i)
                for (uint32_t k = 0; k < c.registers; ++k)
                    copies.emplace_back(ir->Destination(i).reg + k, 50 + i * c.registers + k);
            ExpectCopies(harness, *ir, copies);
        }
}

// Sixteen packed channels fill a register, eight leave half of it.
TEST(RegisterJoin, ChangesThePacking)
{
    struct Side
    {
        Packing packing;
        bool halfStride;
        // Sixteen channels need two registers unless words are packed at half stride. Words
        // without it are spaced like dwords and need as many.
        uint8_t Registers(uint32_t width) const { return halfStride || width == 8 ? 1 : 2; }
    };
    constexpr Side kSides[] = {{Packing::Dword, false}, {Packing::Word, false}, {Packing::Word, true}};
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16})
            for (const Side& from : kSides)
                for (const Side& to : kSides) {
                    SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << width
                                                    << ", packing " << int(from.packing) << from.halfStride
                                                    << " to " << int(to.packing) << to.halfStride);
                    EmitHarness harness(family);
                    const auto ir = harness.Create(RegisterJoinConvert, width,
                                                   {.registers = from.Registers(width), .parts = 3});
                    for (SIRSource& source : ir->Sources()) {
                        source.packing = from.packing;
                        source.halfStride = from.halfStride;
                    }
                    // A copy, because the loop below moves its register on from part to part after
                    // the run.
                    SIRDestination whole = ir->Destination(0);
                    whole.packing = to.packing;
                    whole.halfStride = to.halfStride;
                    // At width 16, three parts take six registers as dwords but three as packed
                    // words, so the span must follow the new layout.
                    whole.span = 3 * to.Registers(width);
                    ir->Destination(0) = whole;
                    const Registers after = harness.Run(*ir);
                    // Words keep the low 16 bits of what they are given, so the expected value is
                    // cut to 0xFFFF there. For dwords all 32 bits count.
                    for (uint32_t i = 0; i < 3; ++i, whole.reg += to.Registers(width))
                        for (uint32_t channel = 0; channel < width; ++channel)
                            EXPECT_EQ(after.Value(whole, channel),
                                      harness.registers.Value(ir->Source(i), channel) &
                                          (to.packing == Packing::Word ? 0xFFFF : ~0u))
                                << "part " << i << ", channel " << channel;
                }
}

TEST(RegisterSplit, TakesPackedHalvesApart)
{
    // Group 2 stands for channels 16 to 31. The values expected are the same, since channels are
    // counted from the instruction's first one.
    for (uint32_t group : {0, 2}) {
        EmitHarness harness(FamC);
        const auto ir = harness.Create(RegisterSplitHalves, 16);
        ir->channelGroup = static_cast<uint8_t>(group);
        ir->Source(0).packing = Packing::Word;
        ir->Source(0).halfStride = true;
        const Registers after = harness.Run(*ir);
        for (uint32_t channel = 0; channel < 16; ++channel) {
            // Channel 11 is channel 3 of half 1.
            SIRDestination half = ir->Destination(channel / 8);
            half.packing = Packing::Word;
            half.halfStride = true;
            EXPECT_EQ(after.Value(half, channel % 8), harness.registers.Value(ir->Source(0), channel));
        }
    }
}

TEST(RegisterJoin, JoinsFlagsOfEnabledChannels)
{
    for (RenderCoreFamily family : kFamilies) {
        EmitHarness harness(family);
        const auto ir = harness.Create(FlagJoin, 16);
        // The lower sixteen channels are all on, so flag 2 is replaced as a whole. Of the upper
        // ones 0x0FF0 are on: bits 4 to 11 of flag 3 come from flag 1 and the others keep their
        // old value.
        const Registers after = harness.Run(*ir, 0x0FF0FFFF);
        EXPECT_EQ(after.flags[2], harness.registers.flags[0]);
        EXPECT_EQ(after.flags[3],
                  (harness.registers.flags[1] & 0x0FF0) | (harness.registers.flags[3] & 0xF00F));
    }
}

} // namespace
} // namespace OXA::TestTools
