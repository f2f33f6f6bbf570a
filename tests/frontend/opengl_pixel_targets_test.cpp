// OpenGL's pixel shaders that read what their targets hold: in the program itself, and where the kernel
// blends.
#include "frontend/pixel_client.h"

#include <algorithm>
#include <cmath>

namespace OXA {
namespace {

using TestTools::ColorOf;
using TestTools::ForEachKernel;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Plane;
using TestTools::SampleLevel;
using TestTools::SampleOperation;
using TestTools::SampleParameter;
using TestTools::SampleRequest;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

// Colours here are as they are, not multiplied by their alpha.
using Color = std::array<double, 3>;
using OfChannel = double (*)(double s, double d);

// Checks pixel kernels that need the present colour of a render target, either to blend by a
// formula or because the program asks for it. The table here and the colour helpers after it work
// out in double precision what a blend equation should give, and Mix picks among them by number.
// Each test hands ForEachKernel one function that writes the program and sets up the targets, and
// another that compares the written pixels. Expected colours come from the simulated sampler,
// through PixelClient::HeldBy or a request of the test's own, or on FamD from tables that the test
// has filled.
constexpr OfChannel kOfChannels[] = {
    [](double s, double d) { return s * d; },
    [](double s, double d) { return s + d - s * d; },
    [](double s, double d) { return d <= 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); },
    [](double s, double d) { return std::min(s, d); },
    [](double s, double d) { return std::max(s, d); },
    [](double s, double d) { return d <= 0   ? 0
                                    : s >= 1 ? 1
                                             : std::min(1.0, d / (1 - s)); },
    [](double s, double d) { return d >= 1   ? 1
                                    : s <= 0 ? 0
                                             : 1 - std::min(1.0, (1 - d) / s); },
    [](double s, double d) { return s <= 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); },
    [](double s, double d) {
        // The three formulas meet at their borders: with s = 0.5 each gives d, and with d = 0.25
        // the polynomial and the root both come to 0.25 + (2s - 1) * 0.25. For s = 0.25 and d =
        // 0.5 the first one gives 0.5 - 0.5 * 0.5 * 0.5 = 0.375.
        return s <= 0.5    ? d - (1 - 2 * s) * d * (1 - d)
               : d <= 0.25 ? d + (2 * s - 1) * d * ((16 * d - 12) * d + 3)
                           : d + (2 * s - 1) * (std::sqrt(d) - d);
    },
    [](double s, double d) { return std::abs(d - s); },
    [](double s, double d) { return s + d - 2 * s * d; },
};

// The weights add up to 1, so adding an amount to all channels raises the luminosity by just that
// amount. WithLuminosity relies on this.
double LuminosityOf(const Color& c) { return 0.3 * c[0] + 0.59 * c[1] + 0.11 * c[2]; }

Color WithLuminosity(Color color, double wanted)
{
    // The shift alone reaches the wanted luminosity, but may push channels out of 0 to 1. {1, 0,
    // 0} has luminosity 0.3; with 0.5 wanted it becomes {1.2, 0.2, 0.2}.
    const double change = wanted - LuminosityOf(color);
    for (double& c : color)
        c += change;
    // These are copies of the values, so both bounds stay as they are while the loop changes the
    // channels.
    const auto [least, most] = std::ranges::minmax(color);
    // Pulls all channels towards the wanted luminosity by one factor, which keeps that luminosity
    // and puts the outermost channel on 0 or 1. In {1.2, 0.2, 0.2} the first becomes 0.5 + 0.7 *
    // 0.5 / 0.7 = 1, the others 0.5 - 0.3 * 0.5 / 0.7, about 0.286.
    for (double& c : color)
        c = least < 0  ? wanted + (c - wanted) * wanted / (wanted - least)
            : most > 1 ? wanted + (c - wanted) * (1 - wanted) / (most - wanted)
                       : c;
    return color;
}

Color WithSaturation(Color color, const Color& as)
{
    const auto [low, high] = std::ranges::minmax(as);
    const auto [least, most] = std::ranges::minmax(color);
    // The least channel goes to 0, the greatest to the spread of the other colour, and the middle
    // one keeps its proportion: {0.2, 0.5, 0.8} with a spread of 0.3 becomes {0, 0.15, 0.3}. A
    // grey has no spread to divide by and becomes 0 throughout.
    for (double& c : color)
        c = most > least ? (c - least) * (high - low) / (most - least) : 0;
    return color;
}

Color Mix(uint32_t equation, const Color& s, const Color& d)
{
    // From s, equation 12 takes the hue, 13 the saturation, 14 both of them and 15 the luminosity;
    // the rest comes from d. These need all channels at once, so they can't be in the table.
    switch (equation) {
    case 12:
        return WithLuminosity(WithSaturation(s, d), LuminosityOf(d));
    case 13:
        return WithLuminosity(WithSaturation(d, s), LuminosityOf(d));
    case 14:
        return WithLuminosity(s, LuminosityOf(d));
    case 15:
        return WithLuminosity(d, LuminosityOf(s));
    default:
        // Equations 1 to 11 are at indices 0 to 10. Equation 0 would read in front of the table,
        // so callers have to start from 1.
        const OfChannel mix = kOfChannels[equation - 1];
        return {mix(s[0], d[0]), mix(s[1], d[1]), mix(s[2], d[2])};
    }
}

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
                // Each channel has a plane of its own, so that colour and alpha vary between
                // pixels. The colours count as multiplied by alpha already, and alpha must not be
                // 0, as the check divides by it.
                client.inputs[0] = {Plane{0.125f, 0.25f, 0.0625f}, Plane{0.0625f, 0.5f, 0.125f},
                                    Plane{-0.0625f, 0.25f, 0.375f}, Plane{0, 0.125f, 0.8125f}};
                // The check divides by the same 256, because a request's components come without
                // the texture's scale.
                client.units.textures[PixelClient::kFirstTarget] = {.scale = 1.0f / 256};
            },
            [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                EXPECT_EQ(pixels.size(), client.width);
                for (const PixelWrite& write : pixels) {
                    const auto [x, y] = PixelClient::PlaceOf(write.pixel);
                    SampleRequest held{SampleOperation::Load, SampleLevel::Given, PixelClient::kFirstTarget};
                    held.Set(SampleParameter::U, static_cast<int>(x))
                        .Set(SampleParameter::V, static_cast<int>(y));
                    const Vec4 source = client.InputAt(0, write.pixel);
                    const double sa = source[3], da = std::bit_cast<float>(held.Component(3)) / 256;
                    Color s, d;
                    for (unsigned c = 0; c < 3; ++c) {
                        // The equations work on plain colours, so the alpha is taken out of both
                        // before they are mixed.
                        s[c] = source[c] / sa;
                        d[c] = std::bit_cast<float>(held.Component(c)) / 256 / da;
                    }
                    const Color mixed = Mix(equation, s, d);
                    const Vec4 written = ColorOf(write);
                    // Alpha doesn't depend on the equation: 0.5 over 0.5 gives 0.75.
                    EXPECT_NEAR(written[3], sa + da - sa * da, 1e-5);
                    for (unsigned c = 0; c < 3; ++c) {
                        // The mixed colour counts where both cover the pixel, and each plain
                        // colour where it is alone. With equation 1 and 0.5 for all colours and
                        // alphas this is 0.25 * 0.25 + 0.5 * 0.25 + 0.5 * 0.25 = 0.3125.
                        const double expected =
                            mixed[c] * sa * da + s[c] * sa * (1 - da) + d[c] * da * (1 - sa);
                        EXPECT_NEAR(written[c], expected, 1e-4 * std::max(1.0, std::abs(expected)))
                            << "pixel " << write.pixel << ", channel " << c;
                    }
                }
            },
            &state);
    }
}

TEST(OpenGLPixelTargets, ProgramsReadTargetsBack)
{
    struct Case
    {
        const char* read;
        unsigned (*target)(unsigned pixel);
        // Without a value, a pixel reads the sample that its own thread works on.
        std::optional<unsigned> sample = {};
    };
    // The third case reads one target in two parts by write masks, then adds min(v0, 0), which has
    // to be 0 for the result to match. The last takes the target from an input, so that pixels of
    // one thread differ: 0 and 1 read target 0, 2 and 3 read target 1.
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
                client.Write(std::string(test.read) + "\n Move o0 = r0 \n Move o1 = r0");
                for (unsigned target = 0; target < 2; ++target) {
                    client.units.textures[PixelClient::kFirstTarget + target] = {.samples = 4};
                    // On FamD the expected colours come from here. Red tells the target and alpha
                    // the pixel, so pixel 5 of target 1 holds {10, 1, 2, 5}.
                    for (unsigned pixel = 0; pixel < 32; ++pixel)
                        client.held[{target, pixel}] = {10.0f * static_cast<float>(target), 1, 2,
                                                        static_cast<float>(pixel)};
                }
            },
            [&](PixelClient& client, const std::vector<PixelWrite>&) {
                client.inputs[0][0] = {0, 2, 0.5f}; // 0 or 1, by turns
                // The first run came before the input was set, so its pixels are ignored.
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
        // Pixels with number 0 then skip the read and keep what r0 had before it.
        bool isInBranch = false;
    };
    const Case cases[] = {
        {"ReadRenderTargetSample r0 = 0, r1.x", [](unsigned number) { return number; }},
        {"If.NonZero r1.x \n ReadRenderTargetSample r0 = 0, r1.x \n EndIf",
         [](unsigned number) { return number; }, true},
        {"If.NonZero r1.x \n ReadRenderTargetSample r0 = 0, 3 \n EndIf", [](unsigned) { return 3u; }, true},
    };
    // Has to agree with what the program's FloatToUInt makes of the input plane. Pixels 0 to 3 get
    // 0, 1, 0, 1, and pixel 31 gets (1 + 7 + 1) / 2 = 4, still below the 8 samples.
    const auto numberOf = [](unsigned pixel) { return (pixel % 2 + pixel / 4 + 1) / 2; };
    for (const Case& test : cases)
        ForEachKernel(
            [&](PixelClient& client) {
                client.DeclareInput(0, Usage::None, Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareTemporaryRegister(0);
                client.program->DeclareTemporaryRegister(1);
                // r0 is cleared first, since pixels that don't enter the branch write it too.
                client.Write("FloatToUInt r1.x = v0.x \n Move r0 = 0 \n" + std::string(test.read) +
                             "\n Move o0 = r0");
                client.inputs[0][0] = {.x = 2, .constant = 0.5f};
                client.units.textures[PixelClient::kFirstTarget] = {.samples = 8};
                // Each entry names its own pixel and sample, so a read from the wrong place shows
                // in the result. They are integers, which is why the check compares against their
                // bits as a colour.
                for (unsigned pixel = 0; pixel < 32; ++pixel)
                    for (unsigned sample = 0; sample < 8; ++sample)
                        client.units.targetSamples[{{PixelClient::kFirstTarget, pixel}, sample}] = {pixel,
                                                                                                    sample};
            },
            [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                EXPECT_EQ(pixels.size(), client.width);
                for (const PixelWrite& write : pixels) {
                    const unsigned sample = test.sample(numberOf(write.pixel));
                    Vec4 expected = client.HeldBy(0, write.pixel, sample);
                    if (client.family == RenderCoreFamily::FamD)
                        expected = ColorOf(std::array<uint32_t, 4>{write.pixel, sample});
                    // Comes last, as it replaces the expected colour of either kind of generation.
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
        // For this equation S + D - S * D holds even for colours multiplied by alpha, and for
        // alpha as well. So the check needs no division and treats all four channels alike.
        state.blendEquation = 2;
        state.runsPerSample = !isForInput;
        ForEachKernel(
            [&](PixelClient& client) {
                client.DeclareInput(0, Usage::None, isForInput ? Mode::LinearSample : Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.Write("Move o0 = v0");
                // All channels share one plane, so that a single source value serves for the four
                // of them.
                client.inputs[0].fill({0.25f, 0.5f, 0.125f});
                client.units.textures[PixelClient::kFirstTarget] = {.samples = 4};
            },
            [&](PixelClient& client, const std::vector<PixelWrite>&) {
                for (const PixelWrite& write : client.RunAgain()) {
                    // Only a LinearSample input moves with the sample. A Linear one is taken at
                    // the pixel's centre even if threads run for each sample.
                    const float source =
                        client.inputs[0][0].At(PixelClient::PositionOf(write.pixel, isForInput ? 2 : 0));
                    const Vec4 color = ColorOf(write),
                               held = client.HeldBy(0, write.pixel, client.SampleOf(write.pixel));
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
