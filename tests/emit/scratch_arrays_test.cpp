// Arrays that lie in the thread's memory hold what the program wrote.
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// Runs array reads and writes against a small memory with known contents, so that a test can
// predict all of it. Width 4 stands for the thread with one vertex, where an IR register is half
// of a general one; other widths use whole registers.
class ScratchArrays : public EmitHarness
{
public:
    ScratchArrays(RenderCoreFamily family, uint32_t width) : EmitHarness(family), width(width)
    {
        emitter.SetRegisterLayout(width == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
        std::vector<uint8_t>& bytes = units.memory[kScratch];
        bytes.resize(4096);
        // The factor 7 makes the bytes within a stretch of 256 differ, and i / 256 shifts the
        // pattern from one stretch to the next: byte 0 is 0, byte 256 is 1. An access that is off
        // by a whole stretch is noticed too.
        for (size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<uint8_t>(i * 7 + i / 256);
    }
    RefPtr<CIRInstruction> Create(IROpcode opcode, uint32_t registers = 1)
    {
        auto ir = EmitHarness::Create(opcode, width, {.registers = registers});
        // The immediate offset is the last source, with or without an offset register before it,
        // so it is found by the count.
        ir->Source(ir->SourceCount() - 1).MakeImmediate(kElement);
        // Written after the instruction exists, since its header register is known only then. At
        // width 4, dword 5 lies in the IR register that follows the named one.
        uint32_t* header = Dwords(this->registers, ir->Source(0).reg);
        header[2] = 0;
        header[5] = kScratch;
        return ir;
    }
    uint32_t* Dwords(Registers& all, uint32_t reg) const
    {
        // Treats the general registers as one run of dwords: register 3 starts at dword 12 for
        // width 4, in the upper half of general register 1, and at dword 24 otherwise.
        return all.general[0].data() + (width == 4 ? 4 : 8) * reg;
    }
    std::vector<uint32_t> Memory() const
    {
        // Takes the first entry of the map, so kScratch has to be the one that comes first.
        const std::vector<uint8_t>& bytes = units.memory.begin()->second;
        std::vector<uint32_t> dwords(bytes.size() / 4);
        std::memcpy(dwords.data(), bytes.data(), bytes.size());
        return dwords;
    }

    static constexpr uint32_t kElement = 5;
    static constexpr uint32_t kScratch = 0x5400; // where the thread's memory lies
    const uint32_t width;
};

// Offsets count dwords, immediate ones registers.
TEST(ScratchArray, KeepsAValueForEachChannel)
{
    // At width 8 the low byte 0xC3 counts: channels 0, 1, 6 and 7 write, and the dwords of the
    // others must stay as they were.
    constexpr uint32_t kChannels = 0xA5C3;
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << width);
            ScratchArrays harness(family, width);
            const auto write = harness.Create(ScratchScatteredWrite, width / 8);
            // Adding the channel number keeps the offsets distinct. Channel 7 at width 8 gets 1 *
            // 64 + 7 = 71, which the immediate offset of 5 registers moves to dword 111. The
            // largest is 270 + 40 at width 16, well within the 1024 dwords.
            for (uint32_t channel = 0; channel < width; ++channel)
                harness.Dwords(harness.registers, write->Source(1).reg)[channel] =
                    channel % 3 * 8 * width + channel;
            // Copied before the run and compared as a whole, so that a stray write fails the test
            // just as a missing one does.
            std::vector<uint32_t> expected = harness.Memory();
            for (uint32_t channel = 0; channel < width; ++channel)
                if (kChannels >> channel & 1)
                    expected[8 * ScratchArrays::kElement +
                             harness.registers.Value(write->Source(1), channel)] =
                        harness.registers.Value(write->Source(2), channel);
            harness.Run(*write, kChannels);
            EXPECT_EQ(harness.Memory(), expected);

            // Reads what the write left in memory. s[1] goes into the index unchecked, so 40 +
            // s[1] must stay below 1024.
            const auto read = harness.Create(ScratchScatteredRead, width / 8);
            harness.ExpectEachChannel(
                *read, [&](const auto& s) { return expected[8 * ScratchArrays::kElement + s[1]]; },
                kChannels);
        }
}

// Offsets count halves of registers, immediate ones registers. A thread that serves one vertex has only
// halves.
TEST(ScratchArray, KeepsAVec4ForEachVertex)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {4, 8})
            for (bool isIndexed : {false, true})
                for (uint32_t channels : {0xFFu, 0x0Fu, 0xF0u}) {
                    // Four channels leave one sensible mask, so the other two are skipped.
                    if (width == 4 && channels != 0x0F)
                        continue;
                    SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << width
                                                    << ", indexed " << isIndexed);
                    ScratchArrays harness(family, width);
                    const auto write = harness.Create(isIndexed ? ScratchPairedOffsetWrite
                                                                : ScratchPairedOffsetWriteImmediate);
                    // Gives the dword in memory for one component. At width 8 the immediate offset
                    // is 2 * 5 = 10 halves, so component 5 with index 10 lies at 4 * (10 + 1 + 10)
                    // + 1 = 85.
                    const auto place = [&](uint32_t component, const CIRInstruction& ir) {
                        const uint32_t vertex = component / 4;
                        const uint32_t index =
                            isIndexed ? harness.Dwords(harness.registers, ir.Source(1).reg)[4 * vertex] : 0;
                        return 4 * (width / 4 * ScratchArrays::kElement + vertex + index) + component % 4;
                    };
                    const auto setIndex = [&](CIRInstruction& ir) {
                        // Without an index, Source(1) is something else, such as the value to
                        // write, and must not be touched. The two vertices get different indices,
                        // 6 and 10, so that mixing them up shows.
                        for (uint32_t i = 0; isIndexed && i < width; ++i)
                            harness.Dwords(harness.registers, ir.Source(1).reg)[i] = i < 4 ? 6 : 10;
                    };
                    setIndex(*write);
                    std::vector<uint32_t> expected = harness.Memory();
                    for (uint32_t i = 0; i < width; ++i)
                        if (channels >> i & 1)
                            expected[place(i, *write)] =
                                harness.Dwords(harness.registers, write->Source(isIndexed ? 2 : 1).reg)[i];
                    harness.Run(*write, channels);
                    EXPECT_EQ(harness.Memory(), expected);

                    // Asks for two registers at width 4 and one at width 8, which is 32 bytes in
                    // both cases.
                    const auto read = harness.Create(
                        isIndexed ? ScratchPairedOffsetReadIndexed : ScratchPairedOffsetRead, 8 / width);
                    setIndex(*read);
                    Registers after = harness.Run(*read, channels);
                    // Disabled channels have to keep what the destination held before the read.
                    for (uint32_t i = 0; i < width; ++i)
                        EXPECT_EQ(harness.Dwords(after, read->Destination(0).reg)[i],
                                  channels >> i & 1
                                      ? expected[place(i, *read)]
                                      : harness.Dwords(harness.registers, read->Destination(0).reg)[i]);
                }
}

} // namespace
} // namespace OXA::TestTools
