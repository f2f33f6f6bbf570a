// Instructions that read or change the state of the thread.
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gmock/gmock.h>

#include <bit>
#include <set>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;
using testing::ElementsAre;

// Runs instructions that depend on the thread and not on their operands alone: enabled channels,
// rounding and denorm modes, the control register, sample positions and weights. Most tests
// compare the registers that Run returns with harness.registers, which keep the state from before.
// Modes show only in what follows them, so AddUnder places them in front of an addition and
// returns its sum. Where a message is needed, the test acts as its receiver and makes up the
// response.
TEST(ThreadState, TellsTheFirstEnabledChannel)
{
    struct Place
    {
        uint32_t width;
        uint8_t channelGroup;
    };
    for (RenderCoreFamily family : kFamilies)
        for (const Place& place :
             {Place{8, 0}, Place{8, 1}, Place{8, 2}, Place{8, 3}, Place{16, 0}, Place{16, 2}, Place{32, 0}})
            for (uint32_t channels : {0xFFFFFFFFu, 0x80102040u, 0x00400800u, 0x90000000u}) {
                const uint32_t first = 8 * place.channelGroup;
                // The channels of the instruction itself, counted from its own first one. For
                // 0x00400800 with width 8 and group 1 this is 0x4008 & 0xFF = 0x08, so the answer
                // is 3 and not 11. Width 32 stands apart because 1u << 32 is undefined.
                const uint32_t own =
                    place.width == 32 ? channels : channels >> first & ((1u << place.width) - 1);
                // Without an enabled channel there is no first one to compare with.
                if (own == 0)
                    continue;
                SCOPED_TRACE(testing::Message() << "width " << place.width << ", channels from " << first
                                                << ", enabled " << std::hex << channels);
                EmitHarness harness(family);
                const auto ir = harness.Create(FirstEnabledChannel, place.width);
                ir->channelGroup = place.channelGroup;
                const Registers after = harness.Run(*ir, channels);
                EXPECT_EQ(after.general[ir->Destination(0).reg][0],
                          static_cast<uint32_t>(std::countr_zero(own)));
                EXPECT_EQ(after.flags, harness.registers.flags);
            }
}

// Added under the modes that the instructions before set.
float AddUnder(RenderCoreFamily family, std::initializer_list<IROpcode> modes, float a, float b,
               uint32_t precisions = 0)
{
    EmitHarness harness(family);
    LinkedList<CIRInstruction> program;
    for (IROpcode mode : modes) {
        auto ir = harness.Create(mode, 8);
        // The rounding modes have no source. The denorm modes take the set of precisions as an
        // immediate.
        if (ir->SourceCount() != 0)
            ir->Source(0).MakeImmediate(precisions);
        program.Append(std::move(ir));
    }
    program.Append(harness.Create(Vec4Add, 8));
    // Nothing here assigns registers: 50, 51 and 10 are the ones that the harness gives to the
    // sources and the destination of the addition. They hold raw bits, hence the casts.
    harness.registers.general[50].fill(std::bit_cast<uint32_t>(a));
    harness.registers.general[51].fill(std::bit_cast<uint32_t>(b));
    return std::bit_cast<float>(harness.Run(program).general[10][0]);
}

TEST(ThreadState, RoundsAsTold)
{
    // kTiny is far less than half the distance between floats near 1, so rounding to nearest gives
    // 1 again and any other sum shows a directed mode. kAbove and kBelow are the direct neighbours
    // of 1, which are 2^-23 above and 2^-24 below it.
    constexpr float kTiny = 0x1p-30f, kAbove = 1 + 0x1p-23f, kBelow = 1 - 0x1p-24f;
    for (RenderCoreFamily family : kFamilies) {
        EXPECT_EQ(AddUnder(family, {RoundingModeUp}, 1, kTiny), kAbove);
        EXPECT_EQ(AddUnder(family, {RoundingModeUp}, -1, -kTiny), -1);
        EXPECT_EQ(AddUnder(family, {RoundingModeDown}, 1, -kTiny), kBelow);
        EXPECT_EQ(AddUnder(family, {RoundingModeDown}, -1, -kTiny), -kAbove);
        EXPECT_EQ(AddUnder(family, {RoundingModeTowardZero}, 1, -kTiny), kBelow);
        EXPECT_EQ(AddUnder(family, {RoundingModeTowardZero}, -1, -kTiny), -1);
        EXPECT_EQ(AddUnder(family, {RoundingModeTowardZero, RoundingModeUp}, 1, kTiny), kAbove);
        EXPECT_EQ(AddUnder(family, {RoundingModeUp, RoundingModeDefault}, 1, kTiny), 1);
    }
}

TEST(ThreadState, KeepsDenormsOfThePrecisionsNamed)
{
    // The smallest normal float is 2^-126, so both the sources and their sum, 2^-129, are
    // denormal. A flush at either end gives 0.
    constexpr float kDenorm = 0x1p-130f;
    constexpr uint32_t kOthers = 0b101, kSingle = 0b010;
    for (RenderCoreFamily family : kFamilies) {
        EXPECT_EQ(AddUnder(family, {DenormModeKeep}, kDenorm, kDenorm, kOthers), 0);
        EXPECT_EQ(AddUnder(family, {DenormModeKeep}, kDenorm, kDenorm, kSingle), 2 * kDenorm);
        EXPECT_EQ(AddUnder(family, {DenormModeKeep, DenormModeFlush}, kDenorm, kDenorm, kSingle), 0);
    }
    EmitHarness harness(FamA);
    const auto flush = harness.Create(DenormModeFlush, 8);
    flush->Source(0).MakeImmediate(kOthers);
    // The mask clears bits 6 and 10 and nothing else: two bits for the two precisions in 0b101.
    // The modes of single precision and of rounding stay as they are.
    EXPECT_THAT(
        harness.LinesOf(*flush),
        ElementsAre("and(1) control0.0<1>:u32, control0.0<0;1,0>:u32, 0xfffffbbf:u32 {no-mask, switch}"));
}

TEST(ThreadState, LoadsTheStateOfSharedMemory)
{
    EmitHarness harness(FamB);
    EXPECT_THAT(harness.LinesOf(*harness.Create(SharedMemoryStateLoad, 8)),
                ElementsAre("move(1) state0.2<1>:u16, r0.1<0;1,0>:u16 {no-mask, switch}"));
}

TEST(ThreadState, MovesTheControlRegister)
{
    for (RenderCoreFamily family : {FamC, FamD}) {
        EmitHarness harness(family);
        const auto read = harness.Create(ControlRegisterRead, 8);
        EXPECT_EQ(harness.Run(*read).general[read->Destination(0).reg][0], harness.registers.control[0]);
        const auto write = harness.Create(ControlRegisterWrite, 8);
        EXPECT_EQ(harness.Run(*write).control[0], harness.registers.general[write->Source(0).reg][0]);
    }
}

// In sixteenths of a pixel: two unused words, then the positions of 2, 4, 8 and 16 samples.
TEST(ThreadState, KnowsWhereSamplesLie)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (bool isY : {false, true}) {
            EmitHarness harness(family);
            const auto ir = harness.Create(isY ? SamplePatternY : SamplePatternX, 8);
            // Run with no channel enabled: the positions belong to no channel and must be written
            // all the same.
            const Registers after = harness.Run(*ir, 0);
            std::vector<int> words;
            // Two words share a dword, the even one in the low half. Word 21 lies in the second
            // register, dword 5 / 2 = 2, upper half. The cast to int16_t brings back the sign, so
            // 0xFFFC reads as -4.
            for (uint32_t i = 0; i < 32; ++i)
                words.push_back(static_cast<int16_t>(
                    after.general[ir->Destination(0).reg + i / 16][i % 16 / 2] >> 16 * (i % 2)));
            EXPECT_EQ(std::vector(words.begin() + 2, words.begin() + 8),
                      isY ? std::vector({4, -4, -6, -2, 2, 6}) : std::vector({4, -4, -2, 6, -6, 2}));
            // Each sample of 8 or 16 has a row and a column of its own.
            for (uint32_t first : {8, 16}) {
                // The positions of n samples start at word n, so 8 samples take words 8 to 15 and
                // 16 samples words 16 to 31. A set as large as the range means that no value
                // occurs twice.
                const std::set<int> different(words.begin() + first, words.begin() + 2 * first);
                EXPECT_EQ(different.size(), first);
            }
        }
}

TEST(ThreadState, AsksForTheWeightsAtASample)
{
    struct Case
    {
        IROpcode opcode;
        uint32_t width;
        uint8_t channelGroup;
        uint32_t descriptor;
    };
    constexpr uint32_t kSample = 5 << 4, kChannels = 0x0FF0C3A5;
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : {Case{BarycentricsAtSampleNonPerspective, 8, 0, 0x02205000},
                              Case{BarycentricsAtSampleNonPerspective, 8, 3, 0x02205800},
                              Case{BarycentricsAtSamplePerspective, 16, 0, 0x02411000},
                              Case{BarycentricsAtSamplePerspective, 16, 2, 0x02411800}}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << c.width << ", group "
                                            << int(c.channelGroup));
            EmitHarness harness(family);
            const auto ir = harness.Create(c.opcode, c.width, {.registers = c.width / 8});
            ir->channelGroup = c.channelGroup;
            ir->Source(0).element = 2;
            harness.registers.general[ir->Source(0).reg][2] = kSample;
            const uint32_t served = kChannels >> 8 * c.channelGroup & ((1u << c.width) - 1);
            harness.target = [&](const Message& message) -> std::optional<Response> {
                EXPECT_EQ(message.target, 11u);
                EXPECT_EQ(message.descriptor, c.descriptor | kSample);
                EXPECT_EQ(message.lanes, served);
                Response response;
                // Two weights for each channel: two registers at width 8, four at width 16.
                // Registers 0 and 1 serve channels 0 to 7, registers 2 and 3 channels 8 to 15. The
                // written mask has a bit for each byte, so a served lane sets four.
                for (uint32_t i = 0; i < 2 * c.width / 8; ++i) {
                    ResponseRegister reg{{}, 0};
                    reg.bytes.fill(0x77);
                    for (uint32_t lane = 0; lane < 8; ++lane)
                        if (served >> (i / 2 * 8 + lane) & 1)
                            reg.written |= 15u << 4 * lane;
                    response.push_back(reg);
                }
                return response;
            };
            const Registers after = harness.Run(*ir, kChannels);
            for (uint32_t i = 0; i < 2 * c.width; ++i) {
                const uint32_t reg = ir->Destination(0).reg + i / 8;
                // Dword 27 lies in the fourth register and belongs to channel 27 / 16 * 8 + 27 % 8
                // = 11. Channels that were not served must keep their old value.
                const uint32_t channel = i / 16 * 8 + i % 8;
                EXPECT_EQ(after.general[reg][i % 8],
                          served >> channel & 1 ? 0x77777777 : harness.registers.general[reg][i % 8]);
            }
        }
}

} // namespace
} // namespace OXA::TestTools
