// What moves between flag registers and general ones.
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;
using testing::IsEmpty;

constexpr uint32_t kSomeChannels = 0x5A3C96E7;

// Where in the dispatch an instruction stands. The upper half of it has its flags in the odd registers.
struct Place
{
    uint32_t width;
    uint8_t channelGroup;
    bool writesInHalves = false;

    uint32_t FlagsFurther() const { return channelGroup / 2; }
};
constexpr Place kPlaces[] = {{8, 0}, {8, 1}, {8, 3}, {16, 0}, {16, 2}, {16, 0, true}, {16, 2, true}};

class FlagMoves : public testing::Test
{
protected:
    template <class Body>
    static void ForEachPlace(Body body)
    {
        for (RenderCoreFamily family : kFamilies)
            for (const Place& place : kPlaces) {
                SCOPED_TRACE(testing::Message()
                             << "family " << int(family) << ", width " << place.width << ", group "
                             << int(place.channelGroup) << (place.writesInHalves ? ", in halves" : ""));
                EmitHarness harness(family);
                harness.hardware.workarounds.Set(Workaround::FlagWritesInHalves, place.writesInHalves);
                body(harness, place);
            }
    }
    static RefPtr<CIRInstruction> Create(EmitHarness& harness, IROpcode opcode, const Place& place)
    {
        auto ir = harness.Create(opcode, place.width, {.registers = place.width / 8});
        ir->channelGroup = place.channelGroup;
        for (uint32_t i = 0; i < ir->ExtraSourceCount(); ++i)
            ir->ExtraSource(i).reg += place.FlagsFurther();
        for (uint32_t i = 0; i < ir->ExtraDestinationCount(); ++i)
            ir->ExtraDestination(i).reg += place.FlagsFurther();
        return ir;
    }
    // Bit of a channel of the instruction in its flag register.
    static uint32_t Bit(const Place& place, uint32_t channel)
    {
        return 8 * (place.channelGroup % 2) + channel;
    }
    static bool IsEnabled(const Place& place, uint32_t channel)
    {
        return kSomeChannels >> (8 * place.channelGroup + channel) & 1;
    }
};

TEST_F(FlagMoves, ReachEnabledChannelsAlone)
{
    ForEachPlace([](EmitHarness& harness, const Place& place) {
        const auto copy = Create(harness, FlagCopyPerChannel, place);
        const auto test = Create(harness, NonZeroToFlag, place);
        for (uint32_t channel = 0; channel < place.width; channel += 3)
            harness.registers.general[test->Source(0).reg + channel / 8][channel % 8] = 0;
        const uint32_t from = copy->ExtraSource(0).reg, to = copy->ExtraDestination(0).reg;
        const uint16_t before = harness.registers.flags[to];
        uint16_t copied = before, tested = before;
        for (uint32_t channel = 0; channel < place.width; ++channel) {
            if (!IsEnabled(place, channel))
                continue;
            const uint16_t bit = 1u << Bit(place, channel);
            copied = (copied & ~bit) | (harness.registers.flags[from] & bit);
            tested = channel % 3 == 0 ? tested & ~bit : tested | bit;
        }
        EXPECT_EQ(harness.Run(*copy, kSomeChannels).flags[to], copied);
        EXPECT_EQ(harness.Run(*test, kSomeChannels).flags[to], tested);
    });
}

TEST_F(FlagMoves, BecomeIntegers)
{
    ForEachPlace([](EmitHarness& harness, const Place& place) {
        const auto bits = Create(harness, FlagToInteger, place);
        const uint32_t flags = harness.registers.flags[bits->ExtraSource(0).reg];
        const Registers after = harness.Run(*bits, kSomeChannels);
        for (uint32_t channel = 0; channel < place.width; ++channel)
            EXPECT_EQ(after.Value(bits->Destination(0), channel),
                      IsEnabled(place, channel) ? flags >> Bit(place, channel) & 1
                                                : harness.registers.Value(bits->Destination(0), channel));

        harness.ExpectEachChannel(
            *Create(harness, FlagRead, place), [flags](const auto&) { return flags; }, kSomeChannels);
        const auto masked = Create(harness, FlagAndImmediate, place);
        masked->Source(0).MakeImmediate(0xA5F0);
        harness.ExpectEachChannel(
            *masked, [flags](const auto&) { return flags & 0xA5F0; }, kSomeChannels);
    });
}

TEST_F(FlagMoves, MaskBothRegistersOfWideFlags)
{
    for (RenderCoreFamily family : kFamilies) {
        EmitHarness harness(family);
        const auto masked = harness.Create(FlagAndImmediate, 16, {.registers = 2});
        masked->ExtraSource(0).span = 2;
        masked->Source(0).MakeImmediate(0x00FF00F0);
        const uint32_t both = harness.registers.flags[0] | harness.registers.flags[1] << 16;
        harness.ExpectEachChannel(*masked, [both](const auto&) { return both & 0x00FF00F0; });
    }
}

TEST_F(FlagMoves, TakeWordsOfRegisters)
{
    for (RenderCoreFamily family : kFamilies) {
        EmitHarness harness(family);
        const auto& first = harness.registers.general[50];
        const auto& second = harness.registers.general[51];
        const auto run = [&harness](CIRInstruction& ir) {
            ir.Source(0).element = 13;
            ir.Source(0).elementSelected = true;
            return harness.Run(ir, 0).flags[ir.ExtraDestination(0).reg];
        };
        const auto load = harness.Create(FlagLoadWord, 8);
        EXPECT_EQ(run(*load), first[6] >> 16);
        const auto complement = harness.Create(FlagLoadWordOrNot, 8);
        EXPECT_EQ(run(*complement), first[6] >> 16);
        complement->Source(0).negate = true;
        EXPECT_EQ(run(*complement), first[6] >> 16 ^ 0xFFFF);
        const auto both = harness.Create(FlagAndWords, 8);
        both->Source(1).element = 2;
        EXPECT_EQ(run(*both), first[6] >> 16 & second[1] & 0xFFFF);
    }
}

TEST_F(FlagMoves, TellWhichChannelsAreEnabled)
{
    ForEachPlace([](EmitHarness& harness, const Place& place) {
        for (uint32_t channels : {kSomeChannels, 0xFFFFFFFFu, 0xFFFF0001u, 0x0101FFFFu, 0u}) {
            const auto ir = Create(harness, EnabledChannelsToFlag, place);
            uint32_t expected = (channels >> 16 * place.FlagsFurther()) & 0xFFFF;
            if (place.width == 8)
                expected &= 0xFF << Bit(place, 0);
            EXPECT_EQ(harness.Run(*ir, channels).flags[ir->ExtraDestination(0).reg], expected) << channels;
        }
    });
}

TEST_F(FlagMoves, LeaveOutWhatIsInPlace)
{
    EmitHarness harness(FamA);
    for (IROpcode opcode : {FlagCopy, FlagCopyPerChannel}) {
        const auto copy = harness.Create(opcode, 8);
        copy->ExtraSource(0).reg = copy->ExtraDestination(0).reg;
        EXPECT_THAT(harness.LinesOf(*copy), IsEmpty());
    }
}

} // namespace
} // namespace OXA::TestTools
