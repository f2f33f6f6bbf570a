// What pixel kernels make of their payload.
#include "ir/classes/stage/pixel_auxiliary.h"
#include "ir/classes/stage/sample_positions.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// Each group of four has some channels on and some off, and channel 0 is off.
constexpr uint32_t kChannels = 0xB6DA;

// Calls the body for both widths of the families from the given one on. A return or a failed
// assertion in the body ends just that combination.
template <class Body>
void ForEachWidth(Body body, RenderCoreFamily first = FamA)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", width " << width);
            if (family >= first)
                body(family, width);
        }
}

RefPtr<CIRInstruction> Create(EmitHarness& harness, IROpcode opcode, uint32_t width)
{
    // The result gets one register per eight channels.
    return harness.Create(opcode, width, {.registers = width / 8});
}

// Words count from the low half: word 5 is the upper half of dword 2.
uint32_t WordOf(const std::array<uint32_t, 8>& reg, uint32_t word)
{
    return reg[word / 2] >> 16 * (word % 2) & 0xFFFF;
}
float FloatOf(const Registers& registers, const CIRInstruction& ir, uint32_t channel)
{
    return std::bit_cast<float>(registers.Value(ir.Destination(0), channel));
}

// Also those of waiting pixels, whose neighbours look at them.
TEST(PixelAuxiliary, KnowsWhereEachPixelIs)
{
    ForEachWidth([](RenderCoreFamily family, uint32_t width) {
        for (bool isY : {false, true}) {
            EmitHarness harness(family);
            const auto ir = Create(harness, isY ? PixelPositionY : PixelPositionX, width);
            // Clears the top two bits of both halves of each dword, so that a coordinate stays
            // below 16384: adding 1 can't overflow the word, and the float is exact.
            auto& payload = harness.registers.general[ir->Source(0).reg];
            for (uint32_t& dword : payload)
                dword &= 0x3FFF3FFF;
            const Registers after = harness.Run(*ir, kChannels);
            // Each four pixels share a corner, with x at word 4 + 2 * quad and y right behind.
            // Channel 6 is the third pixel of quad 1, so it adds 0 to word 6 for x and 1 to word 7
            // for y. The mask isn't consulted, since pixels that are off need a position too.
            for (uint32_t c = 0; c < width; ++c)
                EXPECT_EQ(FloatOf(after, *ir, c),
                          WordOf(payload, 4 + c / 4 * 2 + isY) + (isY ? c / 2 % 2 : c % 2));
        }
    });
}

TEST(PixelAuxiliary, ReadsSampleOffsets)
{
    ForEachWidth([](RenderCoreFamily family, uint32_t width) {
        for (bool isY : {false, true}) {
            EmitHarness harness(family);
            const auto ir = Create(harness, isY ? PixelSampleOffsetY : PixelSampleOffsetX, width);
            const auto payload = harness.registers.general[ir->Source(0).reg];
            // The counter lives in the lambda, so it relies on being called once per channel in
            // rising order. The low byte of a word is x and the high byte y, both signed
            // sixteenths: 0xF8 is -8 and gives -0.5.
            harness.ExpectEachChannel(*ir, [&, c = 0u](const auto&) mutable {
                const auto byte = static_cast<int8_t>(WordOf(payload, c++) >> (isY ? 8 : 0));
                return std::bit_cast<uint32_t>(static_cast<float>(byte) / 16);
            });
        }
    });
}

TEST(PixelAuxiliary, CoversFarPixelsWithFog)
{
    ForEachWidth([](RenderCoreFamily family, uint32_t width) {
        for (IROpcode opcode : {PixelFogLinear, PixelFogExponential, PixelFogExponentialSquared}) {
            EmitHarness harness(family);
            // Must come before the fog register is set, which it would overwrite. The range
            // includes negative depths, whose sign has to be dropped.
            harness.FillFloats(-2, 2);
            const auto ir = Create(harness, opcode, width);
            auto& fog = harness.registers.general[ir->Source(1).reg];
            fog = {0,
                   0,
                   0,
                   0,
                   std::bit_cast<uint32_t>(1.25f),
                   std::bit_cast<uint32_t>(0.75f),
                   std::bit_cast<uint32_t>(1.5f),
                   std::bit_cast<uint32_t>(0.5f)};
            const Registers after = harness.Run(*ir, kChannels);
            for (uint32_t c = 0; c < width; ++c) {
                const float depth =
                    std::fabs(std::bit_cast<float>(harness.registers.Value(ir->Source(0), c)));
                // At depth 1 the three factors are 0.5, about 0.354 and about 0.841. The linear
                // one leaves the range at both ends, 1.25 at depth 0 and -0.25 at depth 2, so
                // clamping is exercised. The 0.25 is the density 0.5 squared.
                const float factor = opcode == PixelFogLinear        ? 1.25f - 0.75f * depth
                                     : opcode == PixelFogExponential ? std::exp2(-1.5f * depth)
                                                                     : std::exp2(-0.25f * depth * depth);
                // Computed values may differ in the last digits, but a channel that is off must
                // keep its exact bits.
                if (kChannels >> c & 1)
                    EXPECT_NEAR(FloatOf(after, *ir, c), std::clamp(factor, 0.0f, 1.0f), 1e-6);
                else
                    EXPECT_EQ(after.Value(ir->Destination(0), c),
                              harness.registers.Value(ir->Destination(0), c));
            }
        }
    });
}

TEST(PixelAuxiliary, TurnsThePayloadIntoFlags)
{
    ForEachWidth([](RenderCoreFamily family, uint32_t width) {
        const uint32_t channels = (1u << width) - 1;
        for (uint32_t sign : {0u, 0x8000u}) {
            EmitHarness harness(family);
            // Even with this workaround set, the flag must be written by one instruction, as the
            // count below checks.
            harness.hardware.workarounds.Set(Workaround::FlagWritesInHalves);
            const auto ir = Create(harness, PixelFrontFacing, width);
            // Bit 15 alone decides, and a set bit means not front facing. The bits around it are
            // set to see that they aren't taken for it.
            harness.registers.general[ir->Source(0).reg][0] = sign | 0x7FFF0123;
            const uint32_t flag = harness.Run(*ir).flags[ir->ExtraDestination(0).reg];
            // At width 8 the upper half of the flag isn't compared.
            EXPECT_EQ(flag & channels, sign ? 0 : channels);
            EXPECT_EQ(harness.emittedInstructions, 1u);
        }
        EmitHarness harness(family);
        const auto ir = Create(harness, PixelMaskOrToFlag, width);
        // A flag register and an element other than the first show that both choices reach the
        // program. Run then gets an empty mask, because the flag must be written even if no
        // channel is on.
        ir->ExtraDestination(0).reg = 3;
        ir->Source(1).element = 3;
        const uint32_t expected =
            harness.registers.general[ir->Source(0).reg][7] | harness.registers.general[ir->Source(1).reg][3];
        EXPECT_EQ(harness.Run(*ir, 0).flags[3], expected & 0xFFFF);
    });
}

TEST(PixelAuxiliary, CountsSamplesFromTheFirstOfTheThread)
{
    ForEachWidth([](RenderCoreFamily family, uint32_t width) {
        for (bool coversAll : {false, true}) {
            EmitHarness harness(family);
            const auto ir = Create(harness, PixelSampleIndex, width);
            As<CIRPixelAuxiliary>(*ir).samples.areAll = coversAll;
            // Numbering goes by quads of the thread: group 2 starts at channel 16, so its first
            // quad has sample 4 and its last sample 7.
            ir->channelGroup = coversAll && width == 16 ? 2 : 0;
            harness.registers.general[ir->Source(0).reg][0] = 0x03020100;
            harness.registers.general[ir->Source(0).reg][1] = 0x07060504;
            // Sets a two-bit field at bit 6 to 2 and all other bits to one, so that a missing mask
            // would show. The field counts pairs of samples, hence the start at 4.
            harness.registers.general[ir->Source(1).reg][0] = 0xFFFFFF3F | 2 << 6;
            const Registers after = harness.Run(*ir);
            for (uint32_t c = 0; c < width; ++c)
                EXPECT_EQ(after.Value(ir->Destination(0), c), c / 4 + (coversAll ? 2 * ir->channelGroup : 4));
        }
        // Leaves the lambda for this family alone; the opcode below is tried from FamC on.
        if (family < FamC)
            return;
        EmitHarness harness(family);
        const auto ir = Create(harness, PixelSampleIndexFromHeader, width);
        const uint32_t header = harness.registers.general[ir->Source(0).reg][0];
        const Registers after = harness.Run(*ir, kChannels);
        for (uint32_t c = 0; c < width; ++c)
            EXPECT_EQ(after.Value(ir->Destination(0), c), header >> c / 4 * 4 & 15);
    });
}

TEST(PixelAuxiliary, AsksForWeightsElsewhere)
{
    struct Case
    {
        IROpcode opcode;
        InterpolationRequest request;
        // Passed on to ShareRegisters, to let the result lie where the sources are.
        uint32_t inPlace = 0;
    };
    const Case cases[] = {
        {PixelEvaluateOffset, {.mode = 3}},
        {PixelEvaluateOffset, {.mode = 3}, ~0u},
        {PixelEvaluateOffset, {.mode = 3}, 2},
        {PixelEvaluateOffsetImmediate, {.mode = 0, .position = 0x5A}},
        {PixelEvaluateSample, {.mode = 1, .position = 6}},
        {PixelEvaluateCentroid, {.mode = 2}},
    };
    ForEachWidth([&](RenderCoreFamily family, uint32_t width) {
        for (const Case& c : cases)
            for (uint8_t group : {0, 2}) {
                SCOPED_TRACE(testing::Message() << TraitsOf(c.opcode).name << " group " << int(group)
                                                << " in place " << c.inPlace);
                EmitHarness harness(family);
                const auto ir = Create(harness, c.opcode, width);
                ir->channelGroup = group;
                EmitHarness::ShareRegisters(*ir, c.inPlace);
                // A sample number goes into the upper four bits, so 6 becomes 0x60. An offset
                // already fills the byte.
                const uint32_t position = c.request.position << (c.request.mode == 1 ? 4 : 0);
                As<CIRPixelAuxiliary>(*ir).samples.position = static_cast<uint8_t>(position);
                // The mask is moved to the group, and the group's first channel is switched on in
                // addition, which kChannels leaves off. The expectation below repeats this with
                // kChannels | 1.
                const Registers after = harness.Run(*ir, kChannels << 8 * group | 1u << 8 * group);
                for (uint32_t channel = 0; channel < width; ++channel) {
                    const bool isEnabled = (kChannels | 1) >> channel & 1;
                    InterpolationRequest request = c.request;
                    request.pixel = 8 * group + channel;
                    // Offsets are taken from the registers as they were before Run, since a result
                    // in place overwrites them.
                    for (uint32_t i = 0; i < 2 && c.request.mode == 3; ++i)
                        request.offset[i] = harness.registers.Value(ir->Source(i), channel);
                    for (uint32_t i = 0; i < 2; ++i) {
                        // Both weights of eight channels lie in neighbouring registers before
                        // those of the next eight: the second weight of channel 9 is in register 2
                        // + 1 of the result.
                        const uint32_t reg = ir->Destination(0).reg + channel / 8 * 2 + i;
                        EXPECT_EQ(after.general[reg][channel % 8],
                                  isEnabled ? request.Weight(i)
                                            : harness.registers.general[reg][channel % 8]);
                    }
                }
            }
    });
}

// An allocator lets a result have the register of a source that ends there, unless the instruction forbids
// it.
TEST(PixelAuxiliary, MayOverwriteItsSources)
{
    uint32_t checked = 0;
    ForEachWidth([&](RenderCoreFamily family, uint32_t width) {
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            EmitHarness harness(family);
            // A first attempt finds out whether this family and width have the opcode at all; the
            // harness is asked just for those that do.
            if (TraitsOf(opcode).kind != IRKind::PixelAuxiliary ||
                !CreateInstruction(harness, opcode, width, {.registers = width / 8}))
                continue;
            harness.FillFloats(0, 1);
            const auto ir = Create(harness, opcode, width);
            if (ir->RequiresDistinctDestination() || ir->DestinationCount() == 0 || ir->SourceCount() == 0 ||
                !ir->Source(0).IsRegister())
                continue;
            SCOPED_TRACE(TraitsOf(opcode).name);
            const Registers apart = harness.Run(*ir);
            const SIRDestination result = ir->Destination(0);
            // Lets the result end where the source ends: a source in registers 10 and 11 and a
            // result of one register share 11. The destination was copied first, because the
            // earlier run must be read at the old place.
            ir->Destination(0).reg = ir->Source(0).reg + ir->Source(0).span - result.span;
            // Starts from the same registers as the first run, so a difference can only come from
            // the result overwriting a source too early.
            const Registers shared = harness.Run(*ir);
            for (uint32_t channel = 0; channel < width; ++channel)
                EXPECT_EQ(shared.Value(ir->Destination(0), channel), apart.Value(result, channel));
            ++checked;
        }
    });
    // Keeps the test from passing without having compared anything, should the conditions above
    // skip too much.
    EXPECT_GT(checked, 30u);
}

} // namespace
} // namespace OXA::TestTools
