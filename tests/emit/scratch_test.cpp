// A value that was spilled and filled again is the same value.
#include "ir/classes/message/scratch.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>
#include <utility>
#include <vector>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;
// From 4094, a value of three registers crosses that end (4094, 4095, 4096), and 9999 lies wholly
// beyond it.
constexpr uint32_t kPlaces[] = {40, 4094, 9999}; // offsets in messages end with 4095
constexpr uint32_t kScratch = 0x5400;            // where the thread's memory lies

// One shape of a spilled value. The register count is in IR registers, which are halves of general
// ones when isPaired is set.
struct Case
{
    IRDataType data;
    uint32_t width;
    uint32_t registers;
    bool isPaired = false;
};

// Counts such as 3, 7 and 12 are no single block of 1, 2, 4 or 8 registers, so these values have
// to be put together from several.
constexpr Case kCases[] = {
    {IRDataType::Bits32, 8, 1},       {IRDataType::Bits32, 8, 7},       {IRDataType::Bits32, 8, 12},
    {IRDataType::Bits32, 16, 2},      {IRDataType::Bits32, 16, 6},      {IRDataType::Bits16, 8, 1},
    {IRDataType::Bits16, 8, 3},       {IRDataType::Bits16, 16, 1},      {IRDataType::Bits16, 16, 3},
    {IRDataType::Bits64, 8, 1},       {IRDataType::Bits64, 8, 2},       {IRDataType::Bits64, 16, 4},
    {IRDataType::Bits32, 4, 1, true}, {IRDataType::Bits32, 4, 3, true}, {IRDataType::Bits32, 8, 2, true},
};

std::string Describe(RenderCoreFamily family, const Case& c)
{
    std::ostringstream text;
    text << "family " << int(family) << ", data " << int(c.data) << ", width " << c.width << ", registers "
         << c.registers << (c.isPaired ? ", pairs" : "");
    return text.str();
}

// Spills and fills one value of the given shape at one place, and takes registers apart by channel
// so that tests can tell which parts a mask covers.
class ScratchHarness : public EmitHarness
{
public:
    ScratchHarness(RenderCoreFamily family, const Case& c, uint32_t place = kPlaces[0])
        : EmitHarness(family), c(c), place(place)
    {
        emitter.SetRegisterLayout(c.isPaired ? RegisterLayout::Pairs : RegisterLayout::Whole);
        // Counts 32 bytes a register and leaves room for the value's length once more behind it:
        // 12 registers at place 40 give (40 + 24) * 32 = 2048.
        units.PutScratch(kScratch, (place + 2 * c.registers) * 32);
    }

    Registers Run(CIRInstruction& ir, uint32_t channels = kAllChannels)
    {
        const uint32_t header = ir.Source(0).reg;
        // Put in again at each run, because FillRandom between two runs overwrites the header. Two
        // IR registers share a general one in pairs, hence the halved number; dword 5 counts from
        // the start of the general register.
        registers.general[c.isPaired ? header / 2 : header][5] = kScratch;
        return EmitHarness::Run(ir, channels);
    }

    RefPtr<CIRInstruction> Create(IROpcode opcode)
    {
        auto ir = EmitHarness::Create(
            opcode, c.width,
            {.registers = c.isPaired ? 2u : 1u, .blockRegisters = c.registers, .data = c.data});
        EXPECT_TRUE(ir);
        ir->Source(ir->SourceCount() - 1).MakeImmediate(place);
        // Fills ignore the channel mask, so they also bring back the parts that a masked spill
        // left alone in memory. KeepsValuesOfAllLayouts relies on this to see the older value
        // there.
        ir->noMask = opcode == ScratchFill;
        // The number is even, so in pairs it starts general register 15 instead of its upper half.
        if (ir->DestinationCount() == 2)
            ir->Destination(1).reg = 30; // whole registers, where two share one
        return ir;
    }
    // The parts of the value, each with the channel that it belongs to.
    std::vector<std::pair<uint32_t, uint32_t>> Parts(const Registers& all, uint32_t reg) const
    {
        std::vector<std::pair<uint32_t, uint32_t>> parts;
        const uint32_t* dwords = all.general[0].data() + (c.isPaired ? 4 : 8) * reg;
        // Sixteen-bit data puts one word per channel into a register, so at width 8 half of the
        // register is unused and isn't compared.
        const uint32_t inRegister = c.isPaired ? 4 : c.data == IRDataType::Bits16 ? c.width : 8;
        for (uint32_t i = 0; i < c.registers * inRegister; ++i) {
            if (c.data == IRDataType::Bits16) {
                // Each row of channels starts a new register. At width 8, part 11 belongs to
                // channel 3 of the second row: dword 1 * 8 + 3 / 2 = 9, upper word.
                const uint32_t dword = dwords[i / c.width * 8 + i % c.width / 2];
                parts.push_back({i % c.width, i % 2 ? dword >> 16 : dword & 0xFFFF});
            } else {
                // A 64-bit value takes two neighbouring dwords, so dwords 4 and 5 both belong to
                // channel 2. In pairs the channels start over with each half register.
                const uint32_t channel = c.data == IRDataType::Bits64 ? i / 2 : i;
                parts.push_back({channel % (c.isPaired ? 4 : c.width), dwords[i]});
            }
        }
        return parts;
    }

    const Case c;
    const uint32_t place;
};

TEST(Scratch, KeepsValuesOfAllLayouts)
{
    std::vector<std::pair<uint32_t, uint32_t>> uses;
    for (const uint32_t place : kPlaces)
        for (const uint32_t channels : {0xFFFFu, 0xA5C3u})
            uses.emplace_back(place, channels);
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : kCases)
            for (const auto& [place, channels] : uses) {
                SCOPED_TRACE(Describe(family, c) + ", place " + std::to_string(place));
                ScratchHarness harness(family, c, place);
                const auto spill = harness.Create(ScratchSpill);
                const uint32_t reg = spill->Source(1).reg;
                // All channels once, then some of them a second time.
                harness.Run(*spill);
                // Run returns the registers afterwards as a separate set, so harness.registers
                // still holds the value that was spilled. FillRandom then replaces it, and the
                // same instruction spills the new value over the old one.
                const auto first = harness.Parts(harness.registers, reg);
                harness.FillRandom();
                const auto second = harness.Parts(harness.registers, reg);
                Registers after = harness.Run(*spill, channels);
                EXPECT_EQ(harness.Parts(after, reg), second) << "the spill changed its source";

                const auto fill = harness.Create(ScratchFill);
                after = harness.Run(*fill, channels);
                const auto filled = harness.Parts(after, fill->Destination(0).reg);
                // One register holds only four 64-bit values, and its spill is expected to store
                // all of them whatever the mask says.
                const bool isLone = c.data == IRDataType::Bits64 && c.registers == 1;
                for (uint32_t i = 0; i < filled.size(); ++i) {
                    // With mask 0xA5C3, channel 2 is off, so its part must still come from the
                    // first spill, while channel 6 must show the second.
                    const auto& expected = isLone || channels >> first[i].first & 1 ? second[i] : first[i];
                    EXPECT_EQ(filled[i], expected) << i;
                }
            }
}

// Except for those that the instruction names as its own.
TEST(Scratch, LeavesOtherRegistersAlone)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : kCases)
            for (IROpcode opcode : {ScratchSpill, ScratchFill}) {
                SCOPED_TRACE(testing::Message() << TraitsOf(opcode).name << " " << Describe(family, c));
                // Spreads the cases over the places without running each at all three: 12
                // registers go to 40, 7 to 4094 and 2 to 9999.
                ScratchHarness harness(family, c, kPlaces[c.registers % 3]);
                const auto ir = harness.Create(opcode);
                Registers after = harness.Run(*ir);
                uint32_t* now = after.general[0].data();
                // Run writes the scratch address into harness.registers as well, so that dword is
                // the same on both sides and doesn't count as a change.
                const uint32_t* before = harness.registers.general[0].data();
                const uint32_t size = c.isPaired ? 4 : 8;
                // Puts the old contents back into the registers that the instruction may write,
                // its temporaries included. Any difference that remains is in a register it
                // doesn't own.
                for (const SIRDestination& own : ir->Destinations())
                    std::copy_n(before + own.reg * size, own.span * size, now + own.reg * size);
                for (uint32_t reg = 0; reg < after.general.size(); ++reg)
                    EXPECT_EQ(after.general[reg], harness.registers.general[reg]) << reg;
            }
}

TEST(Scratch, FillsInTheLargestBlocks)
{
    for (RenderCoreFamily family : kFamilies) {
        ScratchHarness harness(family, {IRDataType::Bits32, 8, 15});
        harness.Run(*harness.Create(ScratchFill));
        std::vector<uint32_t> sizes;
        for (const Message& message : harness.units.messages)
            sizes.push_back(message.ResponseLength());
        // Both lists add up to 15 with the larger blocks first. Families up to FamB stop at 4
        // registers a message, later ones at 8; the comparison depends on the order of the
        // enumerators.
        EXPECT_EQ(sizes, family <= FamB ? (std::vector<uint32_t>{4, 4, 4, 2, 1})
                                        : (std::vector<uint32_t>{8, 4, 2, 1}));
    }
}

// Sixteen channels of 32 bits fill two registers, so three would end in the middle of a value. The
// refusal shows as a null instruction at creation, before anything is emitted.
TEST(Scratch, RefusesWhatItCannotKeep)
{
    ScratchHarness harness(FamC, {IRDataType::Bits32, 8, 2});
    EXPECT_FALSE(CreateInstruction(harness, ScratchFill, 16, {.blockRegisters = 3}));
}

} // namespace
} // namespace OXA::TestTools
