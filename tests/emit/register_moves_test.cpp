// What copies, broadcasts and repacking leave in the registers.
#include "ir/classes/alu/transfer/transfer.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;
using testing::ElementsAre;
using testing::IsEmpty;

// Runs moves, broadcasts, unpacking and packing and compares what they leave with values worked
// out on the CPU. Where a result depends only on the sources of its own channel, a small function
// gives the expected value and the harness checks each channel with it, using this mask of mixed
// channels. Where whole registers or halves move, the test builds the expected registers or dwords
// itself from the state before the run. The last test looks at the emitted lines instead.
constexpr uint32_t kSomeChannels = 0x5A3C96E7;

struct Case
{
    IROpcode opcode;
    uint32_t width;
    uint32_t registers;
    // Gives a channel's expected result from the values of its sources. Lambdas without captures
    // convert to this pointer, so the table can hold them inline.
    uint32_t (*meaning)(const EmitHarness::Sources&);
};

uint32_t Source0(const EmitHarness::Sources& s) { return s[0]; }

// Registers follow from the width, one for each eight channels of 32 bits. For a source of
// 0x12345678, the unpacked bytes from lowest to highest are 0x78, 0x56, 0x34 and 0x12. The highest
// byte and word need no mask, as an unsigned shift fills with zeros.
constexpr Case kCases[] = {
    {RegisterMove, 8, 1, Source0},
    {RegisterMove, 16, 2, Source0},
    {TypedMove, 16, 2, Source0},
    {BroadcastElement, 8, 1, Source0},
    {BroadcastElement, 16, 2, Source0},
    {BroadcastQuad, 8, 1, Source0},
    {UnpackByteLowest, 8, 1, [](const auto& s) { return s[0] & 0xFF; }},
    {UnpackByteSecond, 16, 2, [](const auto& s) { return s[0] >> 8 & 0xFF; }},
    {UnpackByteThird, 16, 2, [](const auto& s) { return s[0] >> 16 & 0xFF; }},
    {UnpackByteHighest, 8, 1, [](const auto& s) { return s[0] >> 24; }},
    {UnpackWordLow, 16, 2, [](const auto& s) { return s[0] & 0xFFFF; }},
    {UnpackWordHigh, 16, 2, [](const auto& s) { return s[0] >> 16; }},
};

TEST(RegisterMoves, GiveEachChannelItsValue)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : kCases)
            for (uint32_t group : {0, 2}) {
                SCOPED_TRACE(testing::Message() << "family " << int(family) << ", group " << group);
                EmitHarness harness(family);
                const auto ir = harness.Create(c.opcode, c.width, {.registers = c.registers});
                ASSERT_TRUE(ir);
                ir->channelGroup = static_cast<uint8_t>(group);
                // Opcodes whose source is one element or a quad get a position other than the
                // first, so that reading from the start of the register would show.
                if (ir->Source(0).elementSelected || ir->Source(0).quadReplicated)
                    ir->Source(0).element = 3;
                harness.ExpectEachChannel(*ir, c.meaning, kSomeChannels);
                // The setting stays on the instruction, so the run that obeys the mask has to come
                // first.
                ir->noMask = true;
                harness.ExpectEachChannel(*ir, c.meaning, kSomeChannels);
            }
}

struct Format
{
    Packing packing;
    bool halfStride;
};

TEST(RegisterMoves, KeepPackedElementsInTheirPlaces)
{
    constexpr Format kFormats[] = {
        {Packing::Word, false}, {Packing::Word, true}, {Packing::Byte, false}, {Packing::Byte, true}};
    for (const Format& to : kFormats)
        for (const Format& from : kFormats)
            for (uint32_t width : {8, 16}) {
                // Only the stride may differ between the two sides. Of the sixteen combinations,
                // eight remain, four for each packing.
                if (to.packing != from.packing)
                    continue;
                SCOPED_TRACE(testing::Message() << "packing " << int(to.packing) << ", half stride "
                                                << from.halfStride << " to " << to.halfStride);
                EmitHarness harness(FamC);
                const auto ir = harness.Create(RegisterMove, width, {.registers = width / 8});
                const auto setFormat = [width](SIROperand& operand, const Format& format) {
                    operand.packing = format.packing;
                    operand.halfStride = format.halfStride;
                    // At half stride, sixteen channels fit into one register, where the full
                    // stride takes two.
                    operand.span = static_cast<uint8_t>(format.halfStride ? 1 : width / 8);
                };
                setFormat(ir->Source(0), from);
                setFormat(ir->Destination(0), to);
                harness.ExpectEachChannel(*ir, Source0, kSomeChannels);
                // The same instruction is checked three times, with a plain source, then one
                // element, then a quad. The destination keeps its format throughout.
                ir->SetSourceElement(0, 50, 3);
                harness.ExpectEachChannel(*ir, Source0, kSomeChannels);
                // The element selection has to go before a quad is chosen, or the source would be
                // marked as both.
                ir->Source(0).elementSelected = false;
                ir->SetSourceQuad(0, 50, 2, false);
                harness.ExpectEachChannel(*ir, Source0, kSomeChannels);
            }
}

// Whole registers, whatever lies in them, on either side of an overlap.
TEST(RegisterMoves, CopyRunsOfRegisters)
{
    struct Run
    {
        uint32_t width;
        uint8_t registers;
        // Set on the destination only. The expected registers are the same for each type, since
        // the copy must not alter the bits.
        IRDataType type = IRDataType::None;
    };
    for (RenderCoreFamily family : kFamilies)
        for (const Run& run : {Run{8, 2}, Run{8, 5}, Run{16, 3}, Run{16, 4}, Run{8, 2, IRDataType::F64},
                               Run{16, 4, IRDataType::F64}})
            for (uint32_t source : {50, 11, 9}) {
                SCOPED_TRACE(testing::Message() << "width " << run.width << ", " << int(run.registers)
                                                << " registers from " << source);
                EmitHarness harness(family);
                const auto ir = harness.Create(RegisterMove, run.width, {.registers = run.registers});
                ir->Destination(0).type = run.type;
                ir->Source(0).reg = source;
                Registers expected = harness.registers;
                // The 10 has to match the destination register that Create assigns. Five registers
                // from 9 overlap it from below, so copying upwards one at a time would overwrite
                // register 10 before it is read. From 11 the same holds for copying downwards.
                for (uint32_t i = 0; i < run.registers; ++i)
                    expected.general[10 + i] = harness.registers.general[source + i];
                EXPECT_EQ(harness.Run(*ir).ChangesSince(harness.registers),
                          expected.ChangesSince(harness.registers));
            }
}

TEST(RegisterMoves, CopyVerticesInPairs)
{
    for (uint8_t registers : {1, 2, 3, 4})
        for (uint32_t destination : {10, 11}) {
            EmitHarness harness(FamB);
            harness.emitter.SetRegisterLayout(RegisterLayout::Pairs);
            const auto ir = harness.Create(RegisterMove, 4, {.registers = registers});
            ir->Destination(0).reg = destination;
            Registers expected = harness.registers;
            // In pairs, register n is the half of general[n / 2] that starts at dword n % 2 * 4.
            // Copying register 50 to 11 thus moves dwords 0 to 3 of general[25] to dwords 4 to 7
            // of general[5], so an odd destination crosses halves.
            for (uint32_t i = 0; i < registers; ++i)
                std::copy_n(harness.registers.general[(50 + i) / 2].begin() + i % 2 * 4, 4,
                            expected.general[(destination + i) / 2].begin() + (destination + i) % 2 * 4);
            EXPECT_EQ(harness.Run(*ir).ChangesSince(harness.registers),
                      expected.ChangesSince(harness.registers))
                << int(registers) << " registers";
        }
}

TEST(RegisterMoves, BroadcastWideElements)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16}) {
            EmitHarness harness(family);
            // A 64-bit value for each channel takes twice the registers of a 32-bit one, so 8
            // channels need two and 16 need four.
            const auto ir = harness.Create(BroadcastElement, width, {.registers = width / 4});
            ir->Destination(0).type = IRDataType::Bits64;
            ir->Source(0).element = 2;
            const Registers after = harness.Run(*ir);
            // One element serves all channels, so the source is read at channel 0 for each of
            // them.
            for (uint32_t channel = 0; channel < width; ++channel)
                EXPECT_EQ(after.Value64(ir->Destination(0), channel),
                          harness.registers.Value64(ir->Source(0), 0));
        }
}

TEST(RegisterMoves, NumberTheChannels)
{
    for (RenderCoreFamily family : kFamilies)
        for (bool noMask : {false, true})
            for (uint32_t group = 0; group < 4; ++group) {
                SCOPED_TRACE(group);
                EmitHarness harness(family);
                // Sixteen channels start at an even group only; an odd group begins in the middle
                // of sixteen and covers the eight that are left.
                const uint32_t width = group % 2 == 0 ? 16 : 8;
                const auto ir = harness.Create(ChannelIndex, width, {.registers = width / 8});
                ir->noMask = noMask;
                ir->channelGroup = static_cast<uint8_t>(group);
                const Registers after = harness.Run(*ir);
                // Numbers start again after each sixteen channels, so groups 1 and 3 both give 8
                // to 15, and group 2 gives 0 to 15 like group 0.
                for (uint32_t channel = 0; channel < width; ++channel)
                    EXPECT_EQ(after.Value(ir->Destination(0), channel), channel + 8 * (group % 2));
            }
}

TEST(RegisterMoves, PackPartsOfTheirSources)
{
    for (RenderCoreFamily family : kFamilies)
        for (const auto& [opcode, count, bits] :
             {std::tuple{PackBytes, 4u, 8u}, std::tuple{PackWords, 2u, 16u}})
            for (uint32_t width : {8, 16}) {
                EmitHarness harness(family);
                const auto ir = harness.Create(opcode, width, {.registers = width / 8});
                // The first count sources hold values and the next count say which part of each to
                // take. The parts run backwards, 3, 2, 1, 0 for bytes and 1, 0 for words, so no
                // value simply gives the part at its own position except by fault.
                for (uint32_t i = 0; i < count; ++i)
                    ir->Source(count + i).MakeImmediate(count - 1 - i);
                ir->Source(1).elementSelected = true;
                // Mixes an immediate and a selected element with ordinary sources. Part 3 of this
                // value puts 0x12 into the lowest byte, and part 1 puts 0x1234 into the low word.
                ir->Source(0).MakeImmediate(0x12345678);
                harness.ExpectEachChannel(
                    *ir,
                    [count, bits](const auto& s) {
                        uint32_t packed = 0;
                        for (uint32_t i = 0; i < count; ++i)
                            packed |= (s[i] >> s[count + i] * bits & ((1u << bits) - 1)) << i * bits;
                        return packed;
                    },
                    kSomeChannels);
            }
}

// Each half of a register belongs to one of two patches.
TEST(HalfRegisterMoves, ServeThePatchesApart)
{
    using Value = uint32_t(const std::array<uint32_t, 8>& from, uint32_t dword);
    // Each meaning maps the eight dwords before the move to one dword after it. For dword 6, the
    // broadcast gives from[1], as each half repeats one of the first two dwords, while the
    // replicate gives from[6], the third dword of its own half.
    const struct
    {
        IROpcode opcode;
        Value* meaning;
    } kMoves[] = {
        {HalfRegisterBroadcast, [](const auto& from, uint32_t dword) { return from[dword / 4]; }},
        {HalfRegisterReplicate, [](const auto& from, uint32_t dword) { return from[dword / 4 * 4 + 2]; }},
    };
    for (RenderCoreFamily family : kFamilies)
        for (const auto& move : kMoves)
            for (bool isInPlace : {false, true}) {
                SCOPED_TRACE(testing::Message() << int(family) << TraitsOf(move.opcode).name << isInPlace);
                EmitHarness harness(family);
                const auto ir = harness.Create(move.opcode, 8);
                ir->Source(0).elementSelected = move.opcode == HalfRegisterReplicate;
                ir->Source(0).element = ir->Source(0).elementSelected ? 2 : 0;
                const uint32_t from = ir->Source(0).reg;
                // With source and destination the same, a move that writes one half before reading
                // for the other would give wrong values.
                if (isInPlace)
                    ir->Destination(0).reg = from;
                std::array<uint32_t, 8> value;
                // Distinct numbers tell the dwords apart: the broadcast must leave 1000 four
                // times, then 1001 four times. The separate copy in value is what the results are
                // held against.
                for (uint32_t i = 0; i < 8; ++i)
                    value[i] = harness.registers.general[from][i] = 1000 + i;
                const Registers after = harness.Run(*ir);
                for (uint32_t i = 0; i < 8; ++i)
                    EXPECT_EQ(after.general[ir->Destination(0).reg][i], move.meaning(value, i)) << i;
            }
}

TEST(RegisterMoves, LeaveOutWhatIsInPlace)
{
    EmitHarness harness(FamA);
    const auto move = harness.Create(RegisterMove, 16, {.registers = 2});
    move->Source(0).reg = move->Destination(0).reg;
    // Looks at the emitted lines, because a copy of registers onto themselves would leave no trace
    // in the register values.
    EXPECT_THAT(harness.LinesOf(*move), IsEmpty());
    EXPECT_THAT(harness.LinesOf(*harness.Create(KeepAlive, 8)), IsEmpty());
}

} // namespace
} // namespace OXA::TestTools
