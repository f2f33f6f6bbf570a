// OpenGL's pixel shaders that read what their targets hold: in the program itself, and where the kernel
// blends.
#include "frontend/blend_equations.h"
#include "frontend/pixel_client.h"

namespace OXA {
namespace {

using TestTools::ColorOf;
using TestTools::ForEachKernel;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Plane;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

// Each equation gets its own run on all kernels: the program only copies its input to the target,
// so any blending in the written color comes from the state and not from the program. The expected
// color is worked out anew for each pixel.
TEST(OpenGLPixelTargets, KernelsBlendByFurtherEquations)
{
    for (uint32_t equation = 1; equation <= 15; ++equation) {
        SCOPED_TRACE(testing::Message() << "equation " << equation);
        PixelClient::InputState state = {};
        state.blendEquation = equation;
        ForEachKernel(
            [](PixelClient& client) {
                client.DeclareInput(0, Usage::None, Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.Write("Move o0 = v0");
                // The four planes have different slopes and constants, so pixels and channels get
                // differing colors, and a swap of either would show in the comparison.
                client.inputs[0] = {Plane{0.125f, 0.25f, 0.0625f}, Plane{0.0625f, 0.5f, 0.125f},
                                    Plane{-0.0625f, 0.25f, 0.375f}, Plane{0, 0.125f, 0.8125f}};
                client.units.textures[PixelClient::kFirstTarget] = {.scale = 1.0f / 256};
            },
            [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                // One write for each pixel of the kernel's width is required, as the loop below
                // would pass without any.
                EXPECT_EQ(pixels.size(), client.width);
                for (const PixelWrite& write : pixels) {
                    const Vec4 written = ColorOf(write),
                               expected = TestTools::Blend(equation, client.InputAt(0, write.pixel),
                                                           client.HeldBy(0, write.pixel, {}));
                    // The tolerance is absolute up to 1 and relative above it: an expected 0.01
                    // may be off by 1e-4, an expected 4 by 4e-4.
                    for (unsigned c = 0; c < 4; ++c)
                        EXPECT_NEAR(written[c], expected[c], 1e-4f * std::max(1.0f, std::abs(expected[c])))
                            << "pixel " << write.pixel << ", channel " << c;
                }
            },
            &state);
    }
}

// The luminosity of white rounds to more than 1 for this alpha.
TEST(OpenGLPixelTargets, WhiteStaysAColorOnClearedTargets)
{
    constexpr float kAlpha = 6917.0f / 65535;
    PixelClient::InputState state = {};
    state.blendEquation = 15;
    ForEachKernel(
        [](PixelClient& client) {
            client.DeclareInput(0, Usage::None, Mode::Constant);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.Write("Move o0 = v0");
            // All four channels get the same value. With color already multiplied by alpha, that
            // is white: each color channel divided by alpha gives 1, or slightly more or less
            // after rounding.
            client.inputs[0].fill({.constant = kAlpha});
            client.units.textures[PixelClient::kFirstTarget] = {.scale = 0};
        },
        [](PixelClient&, const std::vector<PixelWrite>& pixels) {
            // With nothing held by the target, blending must give back the source. EXPECT_FLOAT_EQ
            // allows 4 units in the last place, so even a small excess from the luminosity step
            // would fail.
            for (const PixelWrite& write : pixels)
                for (const float channel : ColorOf(write))
                    EXPECT_FLOAT_EQ(channel, kAlpha);
        },
        &state);
}

TEST(OpenGLPixelTargets, ProgramsReadTargetsBack)
{
    struct Case
    {
        // The snippet must leave its result in r0, since the moves to both outputs are appended to
        // it.
        const char* read;
        unsigned (*target)(unsigned pixel);
        // Set only if the instruction names a sample. Without it, the check takes the sample that
        // SampleOf gives for the pixel.
        std::optional<unsigned> sample = {};
    };
    // The third case reads the same target twice, for w and then for xyz, and adds the minimum of
    // the input and 0, which is 0 here, so the color must come through unchanged. The fourth takes
    // the target's number from a register: pixels 0 and 1 read target 0, pixels 2 and 3 read
    // target 1, and so on.
    const Case cases[] = {
        {"ReadRenderTarget r0 = 1", [](unsigned) { return 1u; }},
        {"ReadRenderTargetSample r0 = 0, 2", [](unsigned) { return 0u; }, 2},
        {"MinimumFloat r1 = v0, 0.0 \n ReadRenderTarget r0.w = 1 \n ReadRenderTarget r0.xyz = 1 \n "
         "AddFloat r0 = r0, r1",
         [](unsigned) { return 1u; }},
        {"FloatToUInt r1.x = v0.x \n ReadRenderTarget r0 = r1.x",
         [](unsigned pixel) { return pixel / 2 % 2; }},
    };
    for (const Case& test : cases)
        ForEachKernel(
            [&](PixelClient& client) {
                client.DeclareInput(0, Usage::None, Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
                client.program->DeclareTemporaryRegister(0);
                client.program->DeclareTemporaryRegister(1);
                // Both outputs get the same r0, so the check needn't know which target a write
                // went to.
                client.Write(std::string(test.read) + "\n Move o0 = r0 \n Move o1 = r0");
                for (unsigned target = 0; target < 2; ++target) {
                    client.units.textures[PixelClient::kFirstTarget + target] = {.samples = 4};
                    // The first channel tells the target (0 or 10) and the last one the pixel, so
                    // a read from the wrong place can't match. FamD is checked against these
                    // entries, the other families against HeldBy.
                    for (unsigned pixel = 0; pixel < 32; ++pixel)
                        client.held[{target, pixel}] = {10.0f * static_cast<float>(target), 1, 2,
                                                        static_cast<float>(pixel)};
                }
            },
            [&](PixelClient& client, const std::vector<PixelWrite>&) {
                // This is set after the first run, so only the writes of RunAgain are checked.
                // FloatToUInt drops the fraction: 0.5 names target 0.
                client.inputs[0][0] = {0, 2, 0.5f}; // 0 or 1, by turns
                for (const PixelWrite& write : client.RunAgain()) {
                    const unsigned target = test.target(write.pixel);
                    const unsigned sample = test.sample.value_or(client.SampleOf(write.pixel));
                    const Vec4 expected = client.family == RenderCoreFamily::FamD
                                              ? client.held.at({target, write.pixel})
                                              : client.HeldBy(target, write.pixel, sample);
                    EXPECT_EQ(ColorOf(write), expected) << test.read << ", pixel " << write.pixel;
                }
            });
}

// Messages of FamD have one sample for all pixels. The first pixel isn't in the branch.
TEST(OpenGLPixelTargets, EachPixelReadsTheSampleThatItNames)
{
    struct Case
    {
        const char* read;
        unsigned (*sample)(unsigned number);
        // Pixels whose number is 0 then skip the read and keep the zeros that r0 was given before
        // it.
        bool isInBranch = false;
    };
    const Case cases[] = {
        {"ReadRenderTargetSample r0 = 0, r1.x", [](unsigned number) { return number; }},
        {"If.NonZero r1.x \n ReadRenderTargetSample r0 = 0, r1.x \n EndIf",
         [](unsigned number) { return number; }, true},
        {"If.NonZero r1.x \n ReadRenderTargetSample r0 = 0, 3 \n EndIf", [](unsigned) { return 3u; }, true},
    };
    // This mirrors the plane given to v0.x below, after truncation, so the two must change
    // together. Pixel 0 gives (0 + 0 + 1) / 2 = 0, pixel 1 gives 1, pixel 9 gives (1 + 2 + 1) / 2
    // = 2 and pixel 31 gives 4, which stays below the 8 samples.
    const auto numberOf = [](unsigned pixel) { return (pixel % 2 + pixel / 4 + 1) / 2; };
    for (const Case& test : cases)
        ForEachKernel(
            [&](PixelClient& client) {
                client.DeclareInput(0, Usage::None, Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareTemporaryRegister(0);
                client.program->DeclareTemporaryRegister(1);
                // r0 is cleared ahead of the snippet because the branch may leave it unwritten,
                // and r1.x must be ready before the snippet uses it as condition or sample.
                client.Write("FloatToUInt r1.x = v0.x \n Move r0 = 0 \n" + std::string(test.read) +
                             "\n Move o0 = r0");
                client.inputs[0][0] = {.x = 2, .constant = 0.5f};
                client.units.textures[PixelClient::kFirstTarget] = {.samples = 8};
                // Each sample holds its own pixel and sample number, so the color read back tells
                // exactly which one was fetched.
                for (unsigned pixel = 0; pixel < 32; ++pixel)
                    for (unsigned sample = 0; sample < 8; ++sample)
                        client.units.targetSamples[{{PixelClient::kFirstTarget, pixel}, sample}] = {pixel,
                                                                                                    sample};
            },
            [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                // Pixels that skip the branch must still write their color.
                EXPECT_EQ(pixels.size(), client.width);
                for (const PixelWrite& write : pixels) {
                    const unsigned sample = test.sample(numberOf(write.pixel));
                    Vec4 expected = client.HeldBy(0, write.pixel, sample);
                    if (client.family == RenderCoreFamily::FamD)
                        expected = ColorOf(std::array<uint32_t, 4>{write.pixel, sample});
                    // This comes last since it holds for all families: pixel 2 has number 0 as
                    // well as pixel 0, so both expect zeros.
                    if (test.isInBranch && numberOf(write.pixel) == 0)
                        expected = {};
                    EXPECT_EQ(ColorOf(write), expected) << test.read << ", pixel " << write.pixel;
                }
            });
}

TEST(OpenGLPixelTargets, BlendingFindsTheColorOfItsSample)
{
    // The client or an input may want a thread for each sample.
    for (const bool isForInput : {false, true}) {
        PixelClient::InputState state = {};
        state.blendEquation = 2;
        // Exactly one of the two asks for samples in each pass: the state, or the input's
        // LinearSample mode.
        state.runsPerSample = !isForInput;
        ForEachKernel(
            [&](PixelClient& client) {
                client.DeclareInput(0, Usage::None, isForInput ? Mode::LinearSample : Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.Write("Move o0 = v0");
                // The channels share one plane, so a single source value serves all four in the
                // check.
                client.inputs[0].fill({0.25f, 0.5f, 0.125f});
                client.units.textures[PixelClient::kFirstTarget] = {.samples = 4};
            },
            [&](PixelClient& client, const std::vector<PixelWrite>&) {
                for (const PixelWrite& write : client.RunAgain()) {
                    // The input's position depends on the mode, whereas the held color is looked
                    // up by the pixel's sample in both passes.
                    const float source =
                        client.inputs[0][0].At(PixelClient::PositionOf(write.pixel, isForInput ? 2 : 0));
                    const Vec4 color = ColorOf(write),
                               held = client.HeldBy(0, write.pixel, client.SampleOf(write.pixel));
                    // Equation 2 gives s + d - s * d: a source of 0.5 over a held 0.25 becomes
                    // 0.625.
                    for (unsigned c = 0; c < 4; ++c)
                        EXPECT_NEAR(color[c], source + held[c] - source * held[c], 1e-3)
                            << "pixel " << write.pixel << ", channel " << c;
                }
            },
            &state);
    }
}

} // namespace
} // namespace OXA
