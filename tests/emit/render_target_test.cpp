// What pixel kernels write to render targets, and read from there.
#include "ir/classes/message/render_target_read.h"
#include "ir/classes/message/render_target_write.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// Target 2 is bound at 30 + 2 = 32, so a write that confused the target with its binding, or took
// the first binding, would not match. Sample 11 fits in the four bits that the read test masks out
// of the header.
constexpr uint32_t kFirstBinding = 30, kTarget = 2, kSample = 11;

struct Case
{
    RenderCoreFamily family;
    IROpcode opcode;
    bool hasHeader = true;
    bool predicated = false;
    bool isPerSample = false;
    bool hasHalves = false;
    uint8_t saturated = 0;
    uint32_t inPlace = 0; // sources that lie in the payload already
};

// Creates the instruction of a case and fills the registers it reads; Value then gives Check the
// same numbers decoded. The stage keeps a pointer to the layout member, so a harness must stay
// where it was built. If creation is refused, ir is null and the registers below are left unset.
class TargetHarness : public EmitHarness
{
public:
    explicit TargetHarness(const Case& test)
        : EmitHarness(test.family), values(RenderTargetValuesOf(test.opcode))
    {
        layout.firstRenderTarget = kFirstBinding;
        emitter.stage.layout = &layout;
        emitter.stage.renderTargets = 4;
        units.pixelValues = {.color = values.colors != 0,
                             .coverage = values.mask,
                             .depth = values.depth,
                             .stencil = values.stencil};
        FillFloats(-2, 2);

        const RenderTargetAccess access{.target = kTarget,
                                        .hasHeader = test.hasHeader,
                                        .isPerSample = test.isPerSample,
                                        .hasHalves = test.hasHalves};
        // Relies on the order of RenderTargetForm: forms up to Lanes16Replicated have 16 lanes,
        // later ones 8.
        width = values.form <= RenderTargetForm::Lanes16Replicated ? 16 : 8;
        ir = Create(test.opcode, width, {.predicated = test.predicated, .renderTarget = &access});
        if (!ir)
            return;
        Write().saturated = test.saturated;
        if (values.form == RenderTargetForm::DualSourceHigh)
            ir->channelGroup = 1;
        // Has to come before the register writes below: they look up source.reg, and a source that
        // moved afterwards would leave its value behind.
        ShareRegisters(*ir, test.inPlace);
        // Word sources get two halves per dword, the lower lane in the low bits: 0x30013000, then
        // 0x30033002, so lanes differ. Counting up from 0x3000, which is 0.125, keeps them
        // positive and normal. One register of eight dwords holds the halves of 16 lanes.
        uint32_t half = 0x3000;
        for (const SIRSource& source : ir->Sources())
            if (source.packing == Packing::Word)
                for (uint32_t& dword : registers.general[source.reg])
                    dword = half | (half + 1) << 16, half += 2;
        // The last two sources make up the header. Dword 7 of the last is the mask of live pixels:
        // 0xDEB7 lacks bits 3, 6, 8 and 13, so those pixels must not be written even where their
        // channels are enabled. Without a header pixelMask stays 0xFFFF.
        if (test.hasHeader) {
            pixelMask = 0xDEB7;
            registers.general[ir->Source(ir->SourceCount() - 1).reg][7] = pixelMask;
            registers.general[ir->Source(ir->SourceCount() - 2).reg].fill(0);
            registers.general[ir->Source(ir->SourceCount() - 2).reg][0] = 5 << 6;
        }
        // The sample's source stands right before the two of the header, so this index needs a
        // case with a header. 11 << 6 is 0x2C0.
        if (test.isPerSample)
            registers.general[ir->Source(ir->SourceCount() - 3).reg][0] = kSample << 6;
    }

    CIRRenderTargetWrite& Write() { return As<CIRRenderTargetWrite>(*ir); }

    // What a source has for a pixel, as a 32-bit value that was cut or not.
    uint32_t Value(uint32_t source, uint32_t channel, OutputRole role)
    {
        // A half has its fraction in the low ten bits and its exponent plus 15 above: 0x3001 is (1
        // + 1/1024) * 2^(12 - 15), about 0.1251. The formula holds for positive normal halves,
        // which is what the constructor writes.
        const uint32_t bits = registers.Value(ir->Source(source), channel);
        const bool isHalf = ir->Source(source).packing == Packing::Word;
        const float value = isHalf ? std::ldexp(1 + static_cast<float>(bits & 0x3FF) / 1024,
                                                static_cast<int>(bits >> 10) - 15)
                                   : std::bit_cast<float>(bits);
        const bool isCut = Write().saturated >> static_cast<uint32_t>(role) & 1;
        return std::bit_cast<uint32_t>(isCut ? std::clamp(value, 0.0f, 1.0f) : value);
    }

    const SRenderTargetValues values;
    uint32_t width = 8;
    uint32_t pixelMask = 0xFFFF;
    SStageBindingLayout layout{};
    RefPtr<CIRInstruction> ir;
};

void Check(const Case& test)
{
    // Lacks bits 2, 5 and 11. With the header's mask, 0xF7DB & 0xDEB7 = 0xD693 leaves pixels 0, 1,
    // 4, 7, 9, 10, 12, 14 and 15, so both masks have pixels to stop.
    constexpr uint32_t kChannels = 0xF7DB;
    SCOPED_TRACE(testing::Message() << TraitsOf(test.opcode).name << " family " << int(test.family)
                                    << " header " << test.hasHeader << " predicated " << test.predicated
                                    << " sample " << test.isPerSample << " halves " << test.hasHalves
                                    << " saturated " << int(test.saturated) << " in place " << std::hex
                                    << test.inPlace);
    TargetHarness harness(test);
    ASSERT_TRUE(harness.ir);
    harness.Write().isLastTarget = true;

    std::vector<PixelWrite> expected;
    const uint32_t first = 8 * harness.ir->channelGroup;
    for (uint32_t channel = 0; channel < harness.width; ++channel) {
        // Flags and masks are numbered by pixel, not by lane: with channelGroup 1, lane 0 looks at
        // bit 8.
        const bool isChosen = !test.predicated || harness.registers.flags[0] >> (first + channel) & 1;
        if (!isChosen || !(kChannels & harness.pixelMask & 1u << (first + channel)))
            continue;
        // The binding is 32 either way, but the target's number travels in the header: without one
        // the write is expected as target 0.
        PixelWrite write{.binding = kFirstBinding + kTarget,
                         .target = test.hasHeader ? kTarget : 0,
                         .pixel = first + channel,
                         .isLastTarget = true};
        if (test.isPerSample)
            write.sample = kSample;
        // Walks the sources in the order the instruction has to have them: source alpha, mask,
        // colours, depth, stencil, with the header's behind. With a mask, four colours and depth,
        // the mask is source 0, the colours are 1 to 4 and depth is 5. A new kind of value must
        // take its proper place in this chain.
        uint32_t source = 0;
        if (harness.values.sourceAlpha)
            write.sourceAlpha = harness.Value(source++, channel, OutputRole::SourceAlpha);
        if (harness.values.mask)
            write.coverage = harness.registers.Value(harness.ir->Source(source++), channel) & 0xFFFF;
        for (uint32_t i = 0; i < harness.values.colors; ++i, ++source)
            (i < 4 ? write.color[i] : write.secondColor[i - 4]) =
                harness.Value(source, channel, i < 4 ? OutputRole::Color : OutputRole::SecondColor);
        if (harness.values.depth)
            write.depth = harness.Value(source++, channel, OutputRole::Depth);
        if (harness.values.stencil)
            write.stencil = harness.registers.Value(harness.ir->Source(source++), channel) & 0xFF;
        expected.push_back(write);
    }
    harness.Run(*harness.ir, kChannels);
    EXPECT_EQ(harness.units.pixels, expected);
}

// Clearing writes send one colour for their 16 lanes, while Check expects a colour per channel, so
// they are kept out of it and have a test of their own.
bool IsClear(IROpcode opcode)
{
    return RenderTargetValuesOf(opcode).form == RenderTargetForm::Lanes16Replicated;
}

TEST(RenderTargetWrite, BringsEachPixelItsValues)
{
    // 0x155 has bits 0, 2, 4, 6 and 8, so sources that lie in the payload alternate with ones that
    // still have to be moved there.
    constexpr uint32_t kAll = ~0u, kSome = 0x155;
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t number = 0; number < kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number);
            if (TraitsOf(opcode).kind != IRKind::RenderTargetWrite || IsClear(opcode))
                continue;
            const bool hasAlpha = RenderTargetValuesOf(opcode).sourceAlpha;
            for (uint32_t inPlace : {0u, kSome, kAll}) {
                Check({.family = family, .opcode = opcode, .inPlace = inPlace});
                // Source alpha needs a header, and creation refuses it without one, so such
                // opcodes skip the case that has none.
                if (!hasAlpha)
                    Check({.family = family,
                           .opcode = opcode,
                           .hasHeader = false,
                           .predicated = true,
                           .inPlace = inPlace});
                // Bits are numbered by OutputRole: roles 0 and 2 are clamped first, then 3 and 4,
                // then these four together with 5. Role 1 stays unclamped.
                for (uint8_t saturated : {0b000101, 0b011000, 0b111101})
                    Check({.family = family, .opcode = opcode, .saturated = saturated, .inPlace = inPlace});
                // Relies on the order of the families: halves are refused for FamB. Writes per
                // sample are left to FamD, as FamC refuses them even with a header.
                if (family >= FamC)
                    Check({.family = family, .opcode = opcode, .hasHalves = true, .inPlace = inPlace});
                if (family == FamD)
                    Check({.family = family, .opcode = opcode, .isPerSample = true, .inPlace = inPlace});
            }
            if (HasFailure())
                return;
        }
}

// A shader that clears has one colour for all pixels: the constant terms of an input, or four channels.
TEST(RenderTargetWrite, ClearsWithOneColor)
{
    for (RenderCoreFamily family : kFamilies)
        for (IROpcode opcode :
             {RenderTargetWriteClear, RenderTargetWriteClearMask, RenderTargetWriteClearChannel,
              RenderTargetWriteClearNoColor, RenderTargetWriteClearNoColorMask})
            for (bool hasHeader : {false, true}) {
                SCOPED_TRACE(testing::Message() << TraitsOf(opcode).name << int(family) << hasHeader);
                TargetHarness harness({.family = family, .opcode = opcode, .hasHeader = hasHeader});
                // Enables pixel 15 alone. That bit is set in 0xDEB7 too, so the pixel survives the
                // header's mask, and the single write must carry the colour that was sent for the
                // whole group.
                harness.Run(*harness.ir, 0x8000);
                ASSERT_EQ(harness.units.pixels.size(), 1u);
                const PixelWrite& write = harness.units.pixels[0];
                if (harness.values.mask) {
                    EXPECT_EQ(write.coverage, harness.registers.Value(harness.ir->Source(0), 15) & 0xFFFF);
                }
                if (harness.values.colors == 0)
                    continue;
                const SIRSource& color = harness.ir->Source(harness.values.mask);
                // A clear by channels has component i in channel i. The other clears read the
                // terms of an input in fours with the constant one last, so their components are
                // in channels 3, 7, 11 and 15.
                for (uint32_t i = 0; i < 4; ++i)
                    EXPECT_EQ(write.color[i],
                              harness.registers.Value(
                                  color, opcode == RenderTargetWriteClearChannel ? i : 4 * i + 3));
            }
}

// Some chips can't round whole floats into halves that lie side by side.
TEST(RenderTargetWrite, PutsConstantsAmongHalvesAsHalves)
{
    TargetHarness harness({.family = FamC, .opcode = RenderTargetWriteWide, .hasHalves = true});
    // As a half, 1.5 is 0x3E00: exponent 15 in the upper bits and 0x200 for the fraction. The
    // constant must be converted before it is emitted, so no f32 may be left in the printed
    // instructions.
    harness.ir->SetSourceImmediate(0, std::bit_cast<uint32_t>(1.5f));
    const std::string lines = testing::PrintToString(harness.LinesOf(*harness.ir));
    EXPECT_THAT(lines, testing::HasSubstr("0x3e00:f16"));
    EXPECT_THAT(lines, testing::Not(testing::HasSubstr("f32")));
}

TEST(RenderTargetWrite, EndsTheThreadOfTheUpperHalf)
{
    for (RenderCoreFamily family : kFamilies) {
        TargetHarness harness({.family = family, .opcode = RenderTargetWriteWide});
        // Group 2 starts at channel 8 * 2 = 16, so the run enables bit 16, and lane 0 has to
        // arrive as pixel 16.
        harness.ir->channelGroup = 2;
        harness.Write().isHighHalf = true;
        harness.Write().endsThread = true;
        harness.Write().batched = true;
        harness.Run(*harness.ir, 0x10000);
        ASSERT_EQ(harness.units.pixels.size(), 1u);
        EXPECT_EQ(harness.units.pixels[0].pixel, 16u);
        EXPECT_EQ(harness.units.pixels[0].binding, kFirstBinding + kTarget);
        EXPECT_TRUE(harness.units.messages[0].endOfThread);
    }
}

TEST(RenderTargetWrite, IsRefusedWhereItCannotBeSent)
{
    const auto exists = [](RenderCoreFamily family, IROpcode opcode, uint32_t width,
                           const RenderTargetAccess& access) {
        const Emission emission(family);
        return static_cast<bool>(CreateInstruction(emission, opcode, width, {.renderTarget = &access}));
    };
    // An opcode fixes its width, so Narrow is refused for 16 lanes and Wide for 8. The others run
    // into limits of a family or carry values that need a header.
    EXPECT_FALSE(exists(FamD, RenderTargetWriteNarrow, 16, {}));
    EXPECT_FALSE(exists(FamD, RenderTargetWriteWide, 8, {}));
    EXPECT_FALSE(exists(FamB, RenderTargetWriteWide, 16, {.hasHalves = true}));
    EXPECT_FALSE(exists(FamC, RenderTargetWriteWide, 16, {.hasHeader = true, .isPerSample = true}));
    EXPECT_FALSE(exists(FamD, RenderTargetWriteWide, 16, {.isPerSample = true}))
        << "the header names the sample";
    EXPECT_FALSE(exists(FamD, RenderTargetWriteWideSourceAlpha, 16, {})) << "the header tells of the alpha";
}

// Pixels that wait keep what the registers of the answer held.
TEST(RenderTargetRead, ReturnsWhatThePixelsHave)
{
    constexpr uint32_t kChannels = 0xB56DB7DB;
    for (const bool isPerSample : {false, true})
        for (const bool hasWorkaround : {false, true})
            for (const uint32_t sources : {0u, ~0u})
                for (const uint8_t group : {0, 2})
                    for (const uint32_t width : {8, 16}) {
                        if (width == 8 && group != 0)
                            continue;
                        SCOPED_TRACE(testing::Message() << isPerSample << hasWorkaround << " width " << width
                                                        << " group " << int(group));
                        EmitHarness harness(FamD);
                        SStageBindingLayout layout{};
                        layout.firstRenderTarget = kFirstBinding;
                        harness.emitter.stage.layout = &layout;
                        harness.emitter.stage.renderTargets = 4;
                        if (hasWorkaround)
                            harness.hardware.workarounds.Set(Workaround::SendWithConditionSequence);
                        const RenderTargetAccess access{.target = kTarget, .isPerSample = isPerSample};
                        const auto ir =
                            harness.Create(width == 16 ? RenderTargetReadWide : RenderTargetReadNarrow, width,
                                           {.renderTarget = &access});
                        ASSERT_TRUE(ir);
                        ir->channelGroup = group;
                        EmitHarness::ShareRegisters(*ir, sources);
                        // Comes after ShareRegisters, which may give the source another register.
                        // It is set for both kinds of access, and the message must name sample 11
                        // in either.
                        harness.registers.general[ir->Source(0).reg][0] = kSample << 6;
                        for (uint32_t pixel = 0; pixel < 32; ++pixel)
                            harness.units.targets[{kFirstBinding + kTarget, pixel}] = {
                                pixel, 100 + pixel, 200 + pixel, 300 + pixel};
                        const Registers after = harness.Run(*ir, kChannels);
                        EXPECT_EQ(harness.units.messages.at(0).Dword(0, 0) >> 6 & 15, kSample);
                        // Components follow one another, width lanes each, and component c of
                        // pixel p is 100 * c + p. With width 16 and group 2, i = 37 is component 2
                        // of pixel 21, so dword 5 of the fifth register must be 221. For i = 33,
                        // pixel 17 is disabled and the old dword stays.
                        for (uint32_t i = 0; i < 4 * width; ++i) {
                            const uint32_t pixel = 8 * group + i % width,
                                           reg = ir->Destination(0).reg + i / 8;
                            EXPECT_EQ(after.general[reg][i % 8], kChannels >> pixel & 1
                                                                     ? 100 * (i / width) + pixel
                                                                     : harness.registers.general[reg][i % 8]);
                        }
                    }
    const Emission early(FamC);
    EXPECT_FALSE(CreateInstruction(early, RenderTargetReadNarrow, 8, {}));
}

} // namespace
} // namespace OXA::TestTools
