// Registers, bytes and channels that an index names, one for each channel or one for all.
#include "ir/classes/alu/transfer/transfer.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

constexpr uint32_t kSomeChannels = 0x5A3C96E7;
constexpr uint32_t kElements = 5;

struct Place
{
    uint32_t width;
    uint8_t channelGroup;
};
constexpr Place kPlaces[] = {{8, 0}, {8, 1}, {8, 2}, {16, 0}, {16, 2}};

struct ArrayHarness : EmitHarness
{
    ArrayHarness(RenderCoreFamily family, const Place& place) : EmitHarness(family), place(place) {}

    RefPtr<CIRInstruction> Create(IROpcode opcode, SIRArguments arguments = {})
    {
        arguments.registers = place.width / 8;
        arguments.arrayRegisters = kElements * arguments.registers;
        auto ir = EmitHarness::Create(opcode, place.width, arguments);
        ir->channelGroup = place.channelGroup;
        return ir;
    }
    bool IsEnabled(uint32_t channel) const { return kSomeChannels >> (8 * place.channelGroup + channel) & 1; }
    // The offset of a channel's own part of an element.
    uint32_t Offset(uint32_t element, uint32_t channel) const
    {
        return 4 * (element * place.width + channel);
    }
    uint32_t& Dword(Registers& all, uint32_t reg, uint32_t byteOffset) const
    {
        return all.general[0].data()[8 * reg + byteOffset / 4];
    }

    const Place place;
};

TEST(ChannelArrays, AreReadAtTheIndexOfEachChannel)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Place& place : kPlaces)
            for (uint32_t bytes : {1, 2, 4})
                for (bool isSpaced : {false, family >= FamC}) {
                    SCOPED_TRACE(testing::Message()
                                 << "family " << int(family) << ", width " << place.width << ", group "
                                 << int(place.channelGroup) << ", bytes " << bytes);
                    ArrayHarness harness(family, place);
                    harness.hardware.workarounds.Set(Workaround::SpacesIndirectReads, isSpaced);
                    const auto ir = harness.Create(RegisterArrayRead);
                    auto& read = As<CIRTransfer>(*ir);
                    read.access.elementBytes = bytes;
                    read.access.arrayOffset = 64;
                    for (uint32_t channel = 0; channel < place.width; ++channel)
                        harness.Dword(harness.registers, ir->Source(0).reg, 4 * channel) =
                            0xABCD0000 | harness.Offset(channel * 3 % kElements, channel);
                    for (bool isImmediate : {false, true}) { // which counts elements
                        if (isImmediate)
                            ir->Source(0).MakeImmediate(3);
                        const Registers after = harness.Run(*ir, kSomeChannels);
                        for (uint32_t channel = 0; channel < place.width; ++channel) {
                            const uint32_t element = isImmediate ? 3 : channel * 3 % kElements;
                            const uint32_t value = harness.Dword(harness.registers, ir->Source(1).reg + 2,
                                                                 harness.Offset(element, channel));
                            EXPECT_EQ(after.Value(ir->Destination(0), channel),
                                      harness.IsEnabled(channel)
                                          ? value & 0xFFFFFFFF >> 8 * (4 - bytes)
                                          : harness.registers.Value(ir->Destination(0), channel));
                        }
                    }
                }
}

TEST(ChannelArrays, ReadOneElementForAll)
{
    ArrayHarness harness(FamB, {16, 0});
    const auto ir = harness.Create(RegisterArrayRead, {.arrayRegisters = 6});
    ir->SetSourceElement(0, 40, 5);
    harness.registers.general[40][5] = 100;
    harness.ExpectEachChannel(
        *ir, [&](const auto&) { return harness.Dword(harness.registers, ir->Source(1).reg, 100); });
}

TEST(ChannelArrays, AreWrittenAtTheIndexOfEachChannel)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Place& place : kPlaces)
            for (uint32_t bytes : {1, 2, 4}) {
                if (place.width != 8)
                    continue;
                SCOPED_TRACE(testing::Message() << "family " << int(family) << ", group "
                                                << int(place.channelGroup) << ", bytes " << bytes);
                ArrayHarness harness(family, place);
                const auto ir = harness.Create(RegisterArrayWrite);
                As<CIRTransfer>(*ir).access.elementBytes = bytes;
                for (uint32_t channel = 0; channel < 8; ++channel)
                    harness.Dword(harness.registers, ir->Source(1).reg, 4 * channel) =
                        harness.Offset(channel * 3 % kElements, channel);

                Registers expected = harness.registers;
                for (uint32_t channel = 0; channel < 8; ++channel)
                    if (harness.IsEnabled(channel))
                        std::memcpy(&harness.Dword(expected, ir->Source(0).reg,
                                                   harness.Offset(channel * 3 % kElements, channel)),
                                    &harness.registers.general[ir->Source(2).reg][channel], bytes);
                Registers after = harness.Run(*ir, kSomeChannels);
                after.general[ir->Destination(0).reg] = expected.general[ir->Destination(0).reg];
                EXPECT_EQ(after.ChangesSince(harness.registers), expected.ChangesSince(harness.registers));
            }
}

TEST(ChannelArrays, HaveOneElementReplaced)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Place& place : kPlaces)
            for (const bool isIndexed : {false, family >= FamC})
                for (uint32_t oldArray : {50u, 12u, 8u, 10u}) {
                    SCOPED_TRACE(testing::Message()
                                 << "family " << int(family) << ", width " << place.width << ", group "
                                 << int(place.channelGroup) << ", old array in " << oldArray << ", index "
                                 << isIndexed);
                    ArrayHarness harness(family, place);
                    const auto ir = harness.Create(RegisterArrayReplace);
                    ir->Source(0).reg = oldArray;
                    const auto elementOf = [&](uint32_t channel) {
                        return isIndexed ? channel * 3 % kElements : 2;
                    };
                    for (uint32_t channel = 0; channel < place.width; ++channel)
                        harness.Dword(harness.registers, ir->Source(1).reg, 4 * channel) =
                            harness.Offset(elementOf(channel), 0);
                    if (!isIndexed)
                        ir->Source(1).MakeImmediate(2);

                    Registers expected = harness.registers;
                    for (uint32_t channel = 0; channel < place.width; ++channel) {
                        if (!harness.IsEnabled(channel))
                            continue;
                        for (uint32_t element = 0; element < kElements; ++element) {
                            const uint32_t offset = harness.Offset(element, channel);
                            harness.Dword(expected, ir->Destination(0).reg, offset) =
                                harness.Dword(harness.registers, oldArray, offset);
                        }
                        harness.Dword(expected, ir->Destination(0).reg,
                                      harness.Offset(elementOf(channel), channel)) =
                            harness.registers.Value(ir->Source(2), channel);
                    }
                    Registers after = harness.Run(*ir, kSomeChannels);
                    EXPECT_EQ(after.ChangesSince(harness.registers),
                              expected.ChangesSince(harness.registers));
                }
}

TEST(ChannelRead, FindsTheChannelOfAnyValue)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16, 32})
            for (uint32_t reg : {3, 70})
                for (uint32_t upperHalf : {2, 9})
                    for (uint32_t channel : {0u, 6u, width - 1}) {
                        SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << width
                                                        << ", r" << reg << ", channel " << channel);
                        EmitHarness harness(family);
                        const auto ir =
                            harness.Create(ChannelRead, width, {.registers = std::min(width / 8, 2u)});
                        ir->Source(0).reg = reg;
                        if (width == 32)
                            ir->Source(1).reg = reg + upperHalf;
                        harness.registers.general[ir->Source(ir->SourceCount() - 1).reg][0] = channel;
                        const uint32_t expected =
                            harness.registers.Value(ir->Source(channel / 16), channel % 16);
                        EXPECT_EQ(harness.Run(*ir, 0).general[ir->Destination(0).reg][0], expected);
                        ir->Destination(0).reg = reg; // which nobody reads behind it
                        EXPECT_EQ(harness.Run(*ir, 0).general[reg][0], expected);
                    }
}

TEST(ChannelRead, NeedsNoIndexWhereAllAreEqual)
{
    EmitHarness harness(FamA);
    const auto ir = harness.Create(ChannelRead, 16, {.registers = 2});
    ir->SetSourceElement(0, 50, 3);
    EXPECT_EQ(harness.Run(*ir).general[10][0], harness.registers.general[50][3]);
    ir->Source(0).elementSelected = false;
    ir->SetSourceQuad(0, 50, 6, true);
    EXPECT_EQ(harness.Run(*ir).general[10][0], harness.registers.general[50][6]);
}

} // namespace
} // namespace OXA::TestTools
