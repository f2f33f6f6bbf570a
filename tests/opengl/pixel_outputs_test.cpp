// What OpenGL's pixel shaders leave behind: colours, depth, stencil and coverage, as the client's state has
// them changed on their way.
#include "device/compiler.h"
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
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

// Bits 1, 4, 18, 22, 25 and 29 are clear, so kernels of each width meet pixels that must stay
// unwritten. Of the lowest 8 pixels, 0xED leaves six, of the lowest 16, 0xFFED leaves fourteen,
// and of all 32 there are 26.
constexpr uint32_t kSomePixels = 0xDDBBFFED;
// Alpha lies above 1, so that clamping shows: Clamped() turns 1.5 into 1 and leaves the other
// channels alone.
constexpr Vec4 kFirstColor = {0.25f, 0.5f, 0.75f, 1.5f};

// The pixels that each target receives, in the order of the messages.
std::map<unsigned, std::vector<PixelWrite>> ByTarget(const std::vector<PixelWrite>& pixels)
{
    // A target that receives nothing has no entry, so the size of the map tells how many were
    // written. Writes to the null surface have an entry too, under kNullSurface - kFirstTarget.
    std::map<unsigned, std::vector<PixelWrite>> targets;
    for (const PixelWrite& pixel : pixels)
        targets[pixel.binding - PixelClient::kFirstTarget].push_back(pixel);
    return targets;
}

// Gathers the pixel numbers of the writes as a mask: pixels 0, 2 and 3 give 0b1101. A pixel may
// occur once, so callers pass the writes of one target, and of one sample where samples are
// written separately. Pixel numbers have to be below 32.
uint32_t PixelsOf(const std::vector<PixelWrite>& writes)
{
    uint32_t pixels = 0;
    for (const PixelWrite& write : writes) {
        // The shift binds more tightly than the mask, so this looks at the pixel's own bit before
        // the next line sets it. A duplicate fails the test but doesn't end the loop.
        EXPECT_EQ(pixels >> write.pixel & 1, 0u) << "pixel " << write.pixel << " is written twice";
        pixels |= 1u << write.pixel;
    }
    return pixels;
}

// --- All values beside each other

struct Values
{
    // At most 3, because WriteProgram() gives inputs 0 to colors - 1 to the colours and keeps
    // input 3 for everything else.
    unsigned colors;
    // None declares no depth output at all. The other usages also decide what DepthOf() expects to
    // arrive.
    Usage depth = Usage::None;
    bool hasCoverage = false;
    bool hasStencil = false;
    bool discards = false;
};

// Declares and writes a program that has just the outputs that the values ask for. Each output is
// a plain function of an interpolated input, which lets ExpectValues() work out the results again
// from the same planes. Both functions must agree on the channels of input 3: depth, coverage,
// stencil and the value that decides about discarding.
void WriteProgram(PixelClient& client, const Values& values)
{
    // The discard comes first in the text, so the outputs after it belong to pixels that may be
    // gone already.
    std::string text = values.discards ? "DiscardCompareFloat.Less v3.w, 2.0\n" : "";
    for (uint32_t i = 0; i < values.colors; ++i) {
        client.DeclareInput(i, Usage::None, Mode::Linear);
        client.program->DeclareOutput(i, Usage::Color, i, Mask::XYZW);
        text += "Move o" + std::to_string(i) + " = v" + std::to_string(i) + "\n";
        // Slopes and offset depend on channel and colour, so mixed-up channels or targets give
        // other numbers. Channel 3 of colour 2, for example, has the plane {1, 3, 20}.
        for (unsigned c = 0; c < 4; ++c)
            client.inputs[i][c] = {1, static_cast<float>(c), static_cast<float>(10 * i)};
    }
    // Declared even if no output needs it, so that the layout of the inputs is the same in all
    // cases.
    client.DeclareInput(3, Usage::None, Mode::Linear);
    client.inputs[3] = {Plane{0, 0.25f, 0.5f}, Plane{8, 4, 1}, Plane{4, 2, 7}, Plane{4, 0, 0}};
    if (values.depth != Usage::None) {
        // The depth sits in the second channel of its register, so a compiler that takes the first
        // one for granted fails here.
        client.program->DeclareOutput(4, values.depth, 0, Mask::Y);
        text += "Move o4.y = v3.x\n";
    }
    if (values.hasCoverage) {
        client.program->DeclareOutput(5, Usage::CoverageMask, 0, Mask::X);
        text += "FloatToUInt o5.x = v3.y\n";
    }
    if (values.hasStencil) {
        client.program->DeclareOutput(6, Usage::Stencil, 0, Mask::X);
        // The text names the stencil by a register of its own, not as o6, although output 6
        // declares it.
        text += "FloatToUInt stencil0.x = v3.z\n";
        // A program with stencil gets kernel 0 alone, as StencilGoesOutOnTheLastGeneration checks.
        // The other programs leave this setting as it was.
        client.servesFewPixels = true;
    }
    client.covered = kSomePixels;
    client.Write(text);
}

// The depth that should arrive for what the program wrote. With a usage that promises a direction,
// the pixel's own depth is the limit: if that is 0.5 and the program writes 0.25,
// DepthGreaterEqual gives 0.5, while DepthLessEqual and Depth give 0.25.
float DepthOf(Usage usage, float written, uint32_t pixel)
{
    const float own = PixelClient::DepthOf(pixel);
    return usage == Usage::DepthGreaterEqual ? std::max(written, own)
           : usage == Usage::DepthLessEqual  ? std::min(written, own)
                                             : written;
}

// Compares the messages of one kernel with what WriteProgram() put into the program. The width is
// that of the kernel that ran, and bits of the covered mask beyond it don't count.
void ExpectValues(PixelClient& client, const std::vector<PixelWrite>& pixels, const Values& values,
                  unsigned width)
{
    // A pixel is expected if it is covered and not discarded. The program discards where v3.w is
    // less than 2, so exactly 2 survives.
    uint32_t expected = 0;
    for (uint32_t i = 0; i < width; ++i)
        if (!values.discards || client.InputAt(3, i)[3] >= 2)
            expected |= client.covered & 1u << i;
    auto targets = ByTarget(pixels);
    // Without colours there is still one destination, the null surface, because depth, coverage
    // and the end of the thread have to travel with some message.
    EXPECT_EQ(targets.size(), std::max(values.colors, 1u));
    // The key under which ByTarget() files the last destination: 2 for three colours, and that of
    // the null surface if there are none.
    const unsigned last =
        values.colors != 0 ? values.colors - 1 : PixelClient::kNullSurface - PixelClient::kFirstTarget;
    for (const auto& [target, writes] : targets) {
        // Discarding and coverage hold for all targets alike, so each gets the same pixels, and
        // each pixel once.
        EXPECT_EQ(PixelsOf(writes), expected) << "target " << target;
        for (const PixelWrite& write : writes) {
            const Vec4 others = client.InputAt(3, write.pixel);
            // The mark for the last target belongs to the messages of the highest target and must
            // be missing from the ones before.
            EXPECT_EQ(write.isLastTarget, target == last);
            if (values.colors != 0) {
                EXPECT_EQ(ColorOf(write), client.InputAt(target, write.pixel));
            }
            // With exactly two colours, the messages to the first target bring the second colour
            // along, as blending with two sources needs it. The second target still gets its own
            // messages.
            if (values.colors == 2 && target == 0) {
                EXPECT_EQ(ColorOf(write.secondColor), client.InputAt(1, write.pixel));
            }
            // Messages to further targets carry the alpha of colour 0 besides their own colour.
            // The field holds raw bits, hence the cast.
            if (values.colors != 0 && target != 0) {
                EXPECT_EQ(std::bit_cast<float>(write.sourceAlpha), client.InputAt(0, write.pixel)[3]);
            }
            // Depth, coverage and stencil are repeated in the messages of every target, so these
            // checks stand inside the loop over targets and don't depend on the number of colours.
            if (values.depth != Usage::None) {
                EXPECT_EQ(std::bit_cast<float>(write.depth), DepthOf(values.depth, others[0], write.pixel));
            }
            if (values.hasCoverage) {
                // Both FloatToUInt and the cast drop the fraction, so the two sides agree for
                // values that are not whole.
                EXPECT_EQ(write.coverage, static_cast<uint32_t>(others[1]));
            }
            if (values.hasStencil) {
                EXPECT_EQ(write.stencil, static_cast<uint32_t>(others[2]));
            }
        }
    }
}

TEST(OpenGLPixelOutputs, GoOutTogether)
{
    // No case asks for stencil, which would keep all families but one from compiling. It has a
    // test of its own below.
    const Values cases[] = {
        {.colors = 0},
        {.colors = 0, .depth = Usage::Depth},
        {.colors = 0, .depth = Usage::DepthLessEqual, .hasCoverage = true, .discards = true},
        {.colors = 1, .depth = Usage::DepthGreaterEqual},
        {.colors = 1, .hasCoverage = true, .discards = true},
        {.colors = 2},
        {.colors = 2, .depth = Usage::Depth, .hasCoverage = true},
        {.colors = 2, .hasCoverage = true, .discards = true},
        {.colors = 3, .depth = Usage::DepthLessEqual, .discards = true},
        {.colors = 3, .depth = Usage::Depth, .hasCoverage = true},
    };
    for (const Values& values : cases) {
        // The number of the case. The loop has to take the values by reference, or the subtraction
        // would not point into the array.
        SCOPED_TRACE(&values - cases);
        // The first function sets up the program before it is compiled, the second one looks at
        // what a kernel of it wrote. The width therefore comes from the client when the check
        // runs.
        ForEachKernel([&](PixelClient& client) { WriteProgram(client, values); },
                      [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                          ExpectValues(client, pixels, values, client.width);
                      });
    }
}

// Older generations have no message for it.
TEST(OpenGLPixelOutputs, StencilGoesOutOnTheLastGeneration)
{
    // Each number of colours occurs with stencil once, with the other outputs in varying company.
    const Values cases[] = {
        {.colors = 0, .hasStencil = true},
        {.colors = 1, .depth = Usage::Depth, .hasStencil = true, .discards = true},
        {.colors = 2, .hasCoverage = true, .hasStencil = true},
        {.colors = 3, .depth = Usage::Depth, .hasCoverage = true, .hasStencil = true, .discards = true},
    };
    for (const Values& values : cases)
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            SCOPED_TRACE(&values - cases);
            PixelClient client(family);
            WriteProgram(client, values);
            // Compilation has to fail on the other families, not drop the stencil silently. After
            // that expected failure there is nothing to run.
            ASSERT_EQ(client.Compile(), family == RenderCoreFamily::FamD);
            if (family != RenderCoreFamily::FamD)
                continue;
            // There is no room for wider kernels, so the check below is for 8 pixels: of
            // kSomePixels, the bits 0xED count.
            EXPECT_TRUE(client.HasKernel(0) && !client.HasKernel(1) && !client.HasKernel(2));
            ExpectValues(client, client.Run(0), values, 8);
        }
}

TEST(OpenGLPixelOutputs, DriversLearnWhatGoesOut)
{
    struct Case
    {
        Values values;
        // What the driver should read: 0 without a depth output, 1 for any depth, 2 for one that
        // is greater or equal, 3 for one that is less or equal.
        uint32_t depthOutput;
    };
    const Case cases[] = {
        {{.colors = 0}, 0},
        {{.colors = 0, .depth = Usage::Depth}, 1},
        {{.colors = 1, .depth = Usage::DepthGreaterEqual, .discards = true}, 2},
        {{.colors = 3, .depth = Usage::DepthLessEqual, .hasCoverage = true}, 3},
    };
    for (const auto& [values, depthOutput] : cases)
        for (const bool ignoresCoverage : {false, true})
            for (const RenderCoreFamily family : TestTools::kFamilies) {
                SCOPED_TRACE(testing::Message()
                             << values.colors << " colors, generation " << static_cast<int>(family));
                PixelClient::InputState state = {};
                // Makes a difference in the last case, the one that has a coverage output: the
                // program writes it, but the driver must be told that none goes out.
                state.ignoresCoverageOutput = ignoresCoverage;
                state.videoPlanes[2] = 1; // two registers
                state.videoPlanes[5] = 3; // one
                PixelClient client(family);
                // Takes register 1, in the midst of those that the video planes need. The
                // declaration alone is enough, as no instruction reads the texture.
                client.program->DeclareResource(1, SHADER_RESOURCE_TYPE::Texture2D,
                                                SHADER_RESOURCE_RETURN_TYPE::Float);
                WriteProgram(client, values);
                ASSERT_TRUE(client.Compile(&state));
                const SCompilerOutputPixelShader_FamA& core = *client.output->core;
                EXPECT_EQ(core.depthOutput, depthOutput);
                EXPECT_EQ(core.writesCoverage, values.hasCoverage && !ignoresCoverage);
                EXPECT_EQ(core.discards, values.discards);
                // This follows the colours alone. It holds in the second case, too, although that
                // one writes depth.
                EXPECT_EQ(core.hasNoEffect, values.colors == 0);
                // True for the two usages that are compared with the pixel's own depth, not for
                // plain Depth.
                EXPECT_EQ(core.bringsDepth, depthOutput > 1);
                const auto hasPlanes = [&](uint32_t texture, uint32_t first, uint32_t second) {
                    const SPlaneRegisters& planes = core.planeRegisters[texture];
                    return planes.first == first && planes.second == second;
                };
                // The program's texture keeps register 1 for both of its planes. Texture 2 needs
                // two registers and gets 0 and 2, the free ones around it. Texture 5 needs one and
                // gets 3, the next free one, for both planes.
                EXPECT_TRUE(hasPlanes(1, 1, 1) && hasPlanes(2, 0, 2) && hasPlanes(5, 3, 3));
                // Families without such a record skip these checks.
                if (const auto* record = client.FamDRecord()) {
                    EXPECT_EQ(record->hasNoColors, values.colors == 0);
                    // Four bits for each output, one for a channel. With three colours, the
                    // entries 0 to 2 are 0b1111 and the rest are 0.
                    for (uint32_t i = 0; i < std::size(record->outputChannels); ++i)
                        EXPECT_EQ(record->outputChannels[i], i < values.colors ? 0b1111u : 0u);
                }
            }
}

// --- What the client's state changes

void WriteTwoColors(PixelClient& client)
{
    // Writes outputs 1 and 3, so that the first colour is not at target 0 and there is a gap
    // between the two. A test that mistakes the number of a colour for that of its target fails.
    client.DeclareInput(0, Usage::None, Mode::Linear);
    client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
    client.program->DeclareOutput(3, Usage::Color, 3, Mask::XYZW);
    // The second colour is four times the first, alpha included, which tells them apart in what
    // arrives. Tests repeat this factor in their expectations.
    client.Write("Move o1 = v0 \n MultiplyFloat o3 = v0, 4.0");
    // All channels have the same plane, with a negative offset, so that values can fall on either
    // side of the range from 0 to 1.
    for (unsigned c = 0; c < 4; ++c)
        client.inputs[0][c] = {1, 0.25f, -0.5f};
}

// Works on its own copy and limits alpha like the other channels: {-0.5, 0.25, 1, 1.5} becomes {0,
// 0.25, 1, 1}.
Vec4 Clamped(Vec4 color)
{
    for (float& value : color)
        value = std::clamp(value, 0.0f, 1.0f);
    return color;
}
// Scales alpha as well, as the multiplication in WriteTwoColors() does.
Vec4 Times(float factor, Vec4 color)
{
    for (float& value : color)
        value *= factor;
    return color;
}

TEST(OpenGLPixelOutputs, ColorsAreCopiedAndClamped)
{
    PixelClient::InputState state = {};
    // Targets 0, 1, 3 and 5 are bound, but the program writes just 1 and 3. The first colour, that
    // of output 1, also goes to 0 and 5.
    state.renderTargets = 0b10'1011;
    // Permits clamping. Which targets it applies to is up to the mask below, here targets 0 and 3.
    state.clampsColors = true;
    state.clampedTargets = 0b00'1001;
    ForEachKernel(
        WriteTwoColors,
        [](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            auto targets = ByTarget(pixels);
            EXPECT_EQ(targets.size(), 4u);
            EXPECT_EQ(client.output->core->renderTargets, 0b10'1011u);
            for (const PixelWrite& write : pixels) {
                const Vec4 color = client.InputAt(0, write.pixel);
                const unsigned target = write.binding - PixelClient::kFirstTarget;
                // Clamping belongs to the target, not to the colour: where v0 is 1.5, target 0
                // gets 1, while 1 and 5 get 1.5 from the same output. For target 3 the factor
                // comes before the clamping, so 0.5 arrives as 1.
                EXPECT_EQ(ColorOf(write), target == 0   ? Clamped(color)
                                          : target == 3 ? Clamped(Times(4, color))
                                                        : color)
                    << "target " << target;
                // The alpha of the first colour is clamped in this message, although target 1
                // receives that colour unclamped.
                if (target == 3) {
                    EXPECT_EQ(std::bit_cast<float>(write.sourceAlpha), Clamped(color)[3]);
                }
            }
        },
        &state);
}

TEST(OpenGLPixelOutputs, FirstColorDisappearsInFog)
{
    // The fog's colour and the numbers of its formulas. The first two parameters are offset and
    // slope of formula 3, the third is the factor in the exponent of formula 1, and the last is
    // squared for formula 2, which makes 0.25. The alpha of 8 is far from any blend, so it shows
    // if fog reaches alpha.
    constexpr Vec4 kFog = {0.125f, 0.25f, 1, 8}, kParameters = {1.25f, 0.75f, 1.5f, 0.5f};
    // Well beyond the inputs of the program, so the compiler has to bring in an input that the
    // program never declared.
    constexpr uint32_t kFogInput = 9;
    using Factor = float (*)(float distance);
    // In the order of the fogMode numbers. The first takes its input as the finished factor, the
    // others turn a distance into one.
    constexpr Factor kFactors[] = {[](float x) { return x; }, [](float x) { return std::exp2(-1.5f * x); },
                                   [](float x) { return std::exp2(-0.25f * x * x); },
                                   [](float x) { return 1.25f - 0.75f * x; }};
    for (uint32_t formula = 0; formula < 4; ++formula)
        for (uint32_t coordinate = 0; coordinate < 3; ++coordinate) {
            SCOPED_TRACE(testing::Message() << "formula " << formula << ", coordinate " << coordinate);
            PixelClient::InputState state = {};
            state.appliesFog = true;
            state.fogMode = formula;
            state.fogSource = coordinate;
            state.fogInput = kFogInput;
            state.fogVariant = 2;
            state.fogInterpolation = Mode::Linear;
            // Formula 0 reads the factor from the input whatever the source says. The others do so
            // for source 2, and use the pixel's depth for 0 or its W for 1.
            const bool isInput = formula == 0 || coordinate == 2;
            ForEachKernel(
                [&](PixelClient& client) {
                    WriteTwoColors(client);
                    // The input counts as an attribute where fog reads it. In the other cases the
                    // thread has to come without it.
                    if (isInput)
                        client.lastAttribute = kFogInput;
                    // Fog uses the third channel. The others are 0, so reading a wrong one gives a
                    // wrong factor.
                    client.inputs[kFogInput] = {Plane{}, Plane{}, Plane{0.5f, 0.25f, 0.125f}, Plane{}};
                },
                [&](PixelClient& client, const std::vector<PixelWrite>&) {
                    // The constants are set after the first run, so its pixels are ignored and the
                    // kernel runs again with them.
                    client.driverConstants = {kFog, kParameters};
                    for (const PixelWrite& write : client.RunAgain()) {
                        const Vec4 color = client.InputAt(0, write.pixel);
                        const float distance = isInput           ? client.InputAt(kFogInput, write.pixel)[2]
                                               : coordinate == 0 ? PixelClient::DepthOf(write.pixel)
                                                                 : PixelClient::WOf(write.pixel);
                        // Limited to the range from 0 to 1: formula 3 gives 1.25 at distance 0,
                        // which counts as 1 and leaves the colour as it is. Distance 1 gives 0.5,
                        // and distance 2 gives -0.25, which counts as 0 and leaves pure fog.
                        const float factor = std::clamp(kFactors[formula](distance), 0.0f, 1.0f);
                        const Vec4 written = ColorOf(write);
                        // The first colour is the one at target 1. Only that one is fogged.
                        const bool isFirst = write.binding == PixelClient::kFirstTarget + 1;
                        // With a factor of 0.5, a red of 1 becomes 0.5 + 0.5 * 0.125 = 0.5625.
                        // Alpha and the other colour stay as written. The comparison has a
                        // tolerance, since exponentials and blending round.
                        for (unsigned c = 0; c < 4; ++c)
                            EXPECT_NEAR(written[c],
                                        !isFirst ? 4 * color[c]
                                        : c == 3 ? color[c]
                                                 : factor * color[c] + (1 - factor) * kFog[c],
                                        1e-5)
                                << "pixel " << write.pixel << ", channel " << c;
                    }
                },
                &state);
        }
}

// Without a colour, nobody reads its input: the thread checks how many it has.
TEST(OpenGLPixelOutputs, FogNeedsAColor)
{
    // The state asks for fog from input 2, and the program declares the same input without reading
    // it. With depth as the only output, there is nothing to blend.
    PixelClient::InputState state = {};
    state.appliesFog = true;
    state.fogInput = 2;
    ForEachKernel(
        [](PixelClient& client) {
            client.DeclareInput(2, Usage::None, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Depth, 0, Mask::X);
            client.Write("Move o0.x = 0.5");
        },
        [](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            // Depth still goes out, once for each pixel of the kernel.
            EXPECT_EQ(pixels.size(), client.width);
            // Neither the declaration nor the state may make the input count, or the thread would
            // expect data that the driver doesn't send.
            EXPECT_EQ(client.output->core->attributes, 0u);
        },
        &state);
}

TEST(OpenGLPixelOutputs, PointsAreRound)
{
    // The first flag says that the point's measures are not in the constants, the second that the
    // program declares the position's depth as well, so that both uses of the position have to get
    // along.
    for (const auto& [isInput, readsDepth] : {std::pair{false, true}, {true, true}, {true, false}}) {
        PixelClient::InputState state = {};
        state.readsScreenPosition = true;
        state.screenPositionInput = 5;
        state.hasNoScreenConstants = isInput;
        // Radius 2.5, and an edge that is one pixel wide: see the driver's constants.
        constexpr float kWidth = 2, kRadius = 6.25f;
        // The squared radius and half the width, then the limits of the steps at the edge: 1.75,
        // -2.25, -1.0625 and 0.9375. They are in the unit of squared distances, as in the function
        // below.
        const Vec4 edge[2] = {{kRadius, 0, 0, kWidth / 2},
                              {kWidth - 0.25f, -kWidth - 0.25f, -kWidth / 2 - 0.0625f, kWidth / 2 - 0.0625f}};
        // The share of a pixel that the point covers, worked out from how far the pixel's centre
        // is inside the circle: positive inside, negative outside, 0 on the line. Differences of
        // squares do without a square root.
        const auto coverage = [&](unsigned pixel) {
            const auto [x, y] = PixelClient::PlaceOf(pixel);
            // Half a pixel leads from the corner to the centre. The point itself has its centre at
            // 103, 40.5.
            const float dx = static_cast<float>(x) + 0.5f - 103, dy = static_cast<float>(y) + 0.5f - 40.5f;
            const float depth = kRadius - dx * dx - dy * dy;
            // The order of the tests matters, as each relies on the ones before. An offset of 0.5,
            // 2 leaves 2 and is covered fully, 1.5, 2 leaves exactly 0 and gives 0.5, and 2.5, 1
            // leaves -1 and gives 0.375. All these numbers are exact in binary, so comparing with
            // 0 works.
            return depth >= edge[1][0]  ? 1.0f
                   : depth < edge[1][1] ? 0.0f
                   : depth < edge[1][2] ? 0.125f
                   : depth < 0          ? 0.375f
                   : depth == 0         ? 0.5f
                   : depth < edge[1][3] ? 0.625f
                                        : 0.875f;
        };
        ForEachKernel(
            [&](PixelClient& client) {
                WriteTwoColors(client);
                if (readsDepth)
                    client.DeclareInput(2, Usage::Position, Mode::LinearNoPerspective, Mask::Z);
                client.NoteAttribute(5);
                // The point's centre, width and squared radius. The slopes are 0, so all pixels
                // see the same point.
                client.inputs[5] = {Plane{0, 0, 103}, Plane{0, 0, 40.5f}, Plane{0, 0, kWidth},
                                    Plane{0, 0, kRadius}};
                client.covered = kSomePixels;
            },
            [&](PixelClient& client, const std::vector<PixelWrite>&) {
                // The edge takes the third and fourth row, after the two that fog uses. Only the
                // second run has these values.
                client.driverConstants = {Vec4{}, Vec4{}, edge[0], edge[1]};
                auto targets = ByTarget(client.RunAgain());
                // Pixels that the point doesn't touch must go, not merely get an alpha of 0.
                uint32_t expected = 0;
                for (unsigned i = 0; i < client.width; ++i)
                    if (coverage(i) != 0)
                        expected |= client.covered & 1u << i;
                // The shape holds for all targets, also for those whose colour it doesn't change.
                for (const uint32_t target : {1, 3})
                    EXPECT_EQ(PixelsOf(targets[target]), expected);
                // The first colour has its alpha scaled by the coverage. The shares are multiples
                // of an eighth, so the products can be compared exactly.
                for (const PixelWrite& write : targets[1]) {
                    Vec4 color = client.InputAt(0, write.pixel);
                    color[3] *= coverage(write.pixel);
                    EXPECT_EQ(ColorOf(write), color) << "pixel " << write.pixel;
                }
            },
            &state);
    }
}

TEST(OpenGLPixelOutputs, ClearingHasOneColorForAllPixels)
{
    PixelClient::InputState state = {};
    state.clampsColors = true;
    // Each form goes once without clamping and once with it, for one of the two targets: mask 2 is
    // target 1, mask 1 is target 0.
    for (const auto& [form, clamped] : {std::pair{CLEAR_PS::Form1, 0u},
                                        {CLEAR_PS::Form1, 2u},
                                        {CLEAR_PS::Form2, 0u},
                                        {CLEAR_PS::Form2, 1u}}) {
        SCOPED_TRACE(testing::Message() << "form " << static_cast<int>(form) << ", clamped " << clamped);
        // The second form reads its colour from pixels 0 to 3, so these have to be covered: the
        // lowest byte 0xED becomes 0xEF.
        const uint32_t covered = kSomePixels | (form == CLEAR_PS::Form2 ? 0xF : 0);
        // Set before the kernels are compiled, since the state is shared by all rounds of the
        // loop.
        state.clampedTargets = clamped;
        ForEachKernel(
            [&](PixelClient& client) {
                client.program->SetClearShaderType(form);
                // The first form has its colour in the constant part of the input, equal for all
                // pixels. The second one needs values that differ from pixel to pixel.
                client.DeclareInput(0, Usage::Color, form == CLEAR_PS::Form1 ? Mode::Constant : Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
                client.Write("Move o0 = v0 \n Move o1 = v0");
                // The second form has the channels side by side, in pixels 0 to 3.
                for (unsigned c = 0; c < 4; ++c)
                    client.inputs[0][c] =
                        form == CLEAR_PS::Form1 ? Plane{0, 0, kFirstColor[c]} : Plane{1, 1, 2};
                client.covered = covered;
                client.servesFewPixels = true;
            },
            [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                // What all pixels should get. For the second form, channel i is the first channel
                // of the input at pixel i, so red comes from pixel 0 and alpha from pixel 3.
                Vec4 color = kFirstColor;
                for (unsigned i = 0; i < 4 && form == CLEAR_PS::Form2; ++i)
                    color[i] = client.InputAt(0, i)[0];
                auto targets = ByTarget(pixels);
                // The mask is made with 64 bits, because shifting a 32-bit 1 by a width of 32 is
                // undefined.
                for (const unsigned target : {0, 1})
                    EXPECT_EQ(PixelsOf(targets[target]), covered & ((1ull << client.width) - 1));
                for (const PixelWrite& write : pixels) {
                    const unsigned target = write.binding - PixelClient::kFirstTarget;
                    // With mask 2, target 0 keeps an alpha of 1.5 and target 1 gets 1, although
                    // both outputs come from the same input.
                    EXPECT_EQ(ColorOf(write), clamped >> target & 1 ? Clamped(color) : color);
                }
            },
            &state);
    }
}

// What clears depths, too, writes the colours of its program.
TEST(OpenGLPixelOutputs, ClearingDepthsIsLikeDrawing)
{
    ForEachKernel(
        [&](PixelClient& client) {
            client.program->SetClearShaderType(CLEAR_PS::Form1);
            // The colour is interpolated, unlike that of the first form above, which was the same
            // everywhere.
            client.DeclareInput(0, Usage::Color, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareOutput(1, Usage::Depth, 0, Mask::X);
            client.Write("Move o0 = v0 \n Move o1.x = 0.25");
            // Each channel changes across the pixels, so one colour for all of them would fail the
            // comparison below.
            client.inputs[0] = {Plane{1, 1, 2}, Plane{1, 2, 3}, Plane{2, 1, 4}, Plane{0, 0, 1}};
            client.covered = kSomePixels;
            client.servesFewPixels = true;
        },
        [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            // There is one target, so the writes need no sorting: a pixel that occurs twice would
            // be an error here, too.
            EXPECT_EQ(PixelsOf(pixels), kSomePixels & ((1ull << client.width) - 1));
            for (const PixelWrite& write : pixels) {
                EXPECT_EQ(ColorOf(write), client.InputAt(0, write.pixel));
                EXPECT_EQ(std::bit_cast<float>(write.depth), 0.25f);
            }
        });
}

// No colour comes in, and none is made up.
TEST(OpenGLPixelOutputs, ClearingWithoutAColorLeavesTargetsAsTheyAre)
{
    ForEachKernel(
        [](PixelClient& client) {
            client.program->SetClearShaderType(CLEAR_PS::Form1);
            // The input has a usage other than Color, so the clear finds no colour to spread, even
            // though both outputs copy this input.
            client.DeclareInput(0, Usage::TextureCoordinate, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
            client.Write("Move o0 = v0 \n Move o1 = v0");
            client.covered = kSomePixels;
            client.servesFewPixels = true;
        },
        [](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            // Whatever is sent must go to the null surface. Having no writes at all is fine as
            // well.
            for (const PixelWrite& write : pixels)
                EXPECT_EQ(write.binding, PixelClient::kNullSurface);
            // A thread has to end even if it writes nothing.
            EXPECT_TRUE(client.units.messages.back().endOfThread);
        });
}

// Not where the client's driver says that its targets need none.
TEST(OpenGLPixelOutputs, HeadersAreLeftOut)
{
    PixelClient::InputState state = {};
    state.sampleOptions[0] = 0xFF;
    state.sampleOptions[1] = 1;
    ForEachKernel(
        WriteTwoColors,
        [](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            // Holds for every message of the kernel, not just for the last one.
            for (const TestTools::Message& message : client.units.messages)
                EXPECT_FALSE(message.HasHeader());
            // Leaving out the header must not change the colours: target 1 gets the input, target
            // 3 four times as much.
            for (const PixelWrite& write : pixels)
                EXPECT_EQ(ColorOf(write), Times(write.binding == PixelClient::kFirstTarget + 1 ? 1 : 4,
                                                client.InputAt(0, write.pixel)));
        },
        &state);
}

// --- Threads without pixels

TEST(OpenGLPixelOutputs, ThreadsEndWhenNoPixelIsLeft)
{
    // In the first text, a block of its own follows the discard. In the second, the discard is
    // inside a block, so the end of the thread can't simply be decided in the middle of it.
    const char* const discards[] = {
        "DiscardCompareFloat.Less v0.x, 2.0 \n If.NonZero v0.x \n Move r0 = v0.x \n EndIf",
        "If.NonZero v0.x \n DiscardCompareFloat.Less v0.x, 2.0 \n EndIf",
    };
    for (const char* discard : discards)
        for (const Usage depth : {Usage::None, Usage::DepthLessEqual})
            ForEachKernel(
                [&](PixelClient& client) {
                    client.DeclareInput(0, Usage::None, Mode::Linear);
                    // The long chain after the discard is work that a thread without pixels has to
                    // skip. The outputs depend on it.
                    std::string text = std::string(discard) + "\n Move r0 = v0";
                    for (uint32_t i = 0; i < 12; ++i)
                        text += "\n MultiplyAddFloat r0 = r0, v0, v0.yzwx";
                    for (uint32_t i = 0; i < 3; ++i) {
                        client.program->DeclareOutput(i, Usage::Color, i, Mask::XYZW);
                        text += "\n Move o" + std::to_string(i) + " = r0";
                    }
                    // With depth, each message has more to carry, but the number of messages
                    // expected below stays the same.
                    if (depth != Usage::None) {
                        client.program->DeclareOutput(3, depth, 0, Mask::X);
                        text += "\n Move o3.x = r0.x";
                    }
                    client.program->DeclareTemporaryRegister(0);
                    client.Write(text);
                    client.covered = kSomePixels;
                },
                [&](PixelClient& client, const std::vector<PixelWrite>&) {
                    // A kernel for 32 pixels sends its messages in two halves of 16, so all counts
                    // double.
                    const size_t halves = client.width == 32 ? 2 : 1;
                    // The first channel is 1 for all pixels, less than the 2 that they need, so
                    // all of them are discarded.
                    client.inputs[0] = {Plane{0, 0, 1}, Plane{}, Plane{}, Plane{}};
                    EXPECT_EQ(client.RunAgain().size(), 0u);
                    // One message for each half is left, without pixels: something has to end the
                    // thread.
                    EXPECT_EQ(client.units.messages.size(), halves);
                    // One pixel is enough to go on.
                    client.inputs[0][0] = {1, 1, 1.25f};
                    const auto targets = ByTarget(client.RunAgain());
                    // The survivors are those that are covered and whose first channel reaches 2.
                    uint32_t expected = 0;
                    for (unsigned i = 0; i < client.width; ++i)
                        if (client.InputAt(0, i)[0] >= 2)
                            expected |= client.covered & 1u << i;
                    // One message for each of the three targets and each half: 3, or 6 for 32
                    // pixels. The empty message from before must not come on top.
                    EXPECT_EQ(client.units.messages.size(), 3 * halves);
                    for (const auto& [target, writes] : targets)
                        EXPECT_EQ(PixelsOf(writes), expected) << "target " << target;
                });
}

// Both textures are read at once, although the first one may leave no pixel.
TEST(OpenGLPixelOutputs, ThreadsAskForTexturesBeforeTheyEnd)
{
    // The second read stands either in the open or in a block that depends on the first texel.
    for (const char* const second :
         {"Sample r1 = v0, t1, s0", "If.NonZero r0.w \n Sample r1 = v0, t1, s0 \n EndIf"})
        ForEachKernel(
            [&](PixelClient& client) {
                client.DeclareInput(0, Usage::None, Mode::Linear);
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.program->DeclareSampler(0, {});
                for (const uint32_t i : {0, 1}) {
                    client.program->DeclareTemporaryRegister(i);
                    client.program->DeclareResource(i, SHADER_RESOURCE_TYPE::Texture2D,
                                                    SHADER_RESOURCE_RETURN_TYPE::Float);
                    // Texels are all 0, so the comparison with 0.5 discards every pixel.
                    client.units.textures[32 + i] = {.scale = 0};
                }
                std::string text = "Sample r0 = v0, t0, s0 \n DiscardCompareFloat.Less r0.x, 0.5 \n";
                text += second;
                // Work that depends on both texels and is left to do after the discard.
                for (uint32_t i = 0; i < 20; ++i)
                    text += "\n MultiplyAddFloat r0 = r0, r1, v0.yzwx";
                client.Write(text + "\n Move o0 = r0");
            },
            [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                const size_t halves = client.width == 32 ? 2 : 1;
                EXPECT_TRUE(pixels.empty());
                // The first letter tells the texts apart. In the open, both reads and the end of
                // the thread make 3 messages for each half. In the block, the second read has to
                // wait for the first texel, by which time no pixel is left, so 2 remain.
                EXPECT_EQ(client.units.messages.size(), (*second == 'S' ? 3 : 2) * halves) << second;
            });
}

// --- Parts with a rate of their own

TEST(OpenGLPixelOutputs, PhasesRunForEachSample)
{
    constexpr unsigned kSamples = 4;
    // Offsets from the pixel's centre, x before y. They must match the places that the client
    // gives to its samples.
    constexpr float kPlaces[kSamples][2] = {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}}; // in sixteenths
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            PixelClient client(family);
            // The register pair0 hands a value from the part that runs for pixels to the part that
            // runs for samples. Both have to declare it.
            client.program->DeclarePixelToSampleRegisters(1);
            client.DeclareInput(0, Usage::None, Mode::Linear);
            client.program->DeclareOutput(2, Usage::Color, 2, Mask::XYZW);
            client.program->DeclareConstantBuffer(1);
            // The first part reads row 0 and the phase reads row 2, both of them ones that change
            // nothing. The rows between are 0, so a wrong row wipes out the colour.
            client.buffers[1] = {{1, 1, 1, 1}, {}, {1, 1, 1, 1}, {}};
            client.Write("Move pair0 = v0 \n MultiplyFloat o2 = v0, cb1[0]");

            CPixelShaderIfc* const phase = client.AddPhase();
            phase->DeclareConstantBuffer(1);
            phase->DeclarePixelToSampleRegisters(1);
            phase->DeclareInput(1, Usage::None, 0, Mask::XYZW, Mode::LinearNoPerspective);
            phase->DeclareInput(3, Usage::Position, 0, Mask::XYZW, Mode::LinearNoPerspective);
            phase->DeclareInput(4, Usage::SampleIndex, 0, Mask::X, Mode::Constant);
            phase->DeclareInput(5, Usage::SamplePosition, 0, Mask::X | Mask::Y, Mode::Constant);
            phase->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            phase->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
            // Samples to the left of x = 101 are discarded. Output 0 adds what came through pair0
            // to an input at the sample, and output 1 shows the sample's position, its number and
            // its place within the pixel.
            EXPECT_EQ(TestTools::AddProgram(
                          *phase,
                          "DiscardCompareFloat.Less v3.x, 101.0 \n MultiplyAddFloat o0 = v1, cb1[2], pair0 \n"
                          "Move o1.xy = v3 \n UIntToFloat o1.z = v4.x \n Move o1.w = v5.y"),
                      ErrorCode::Success);
            // The main program doesn't declare input 1, so the client has to be told that the
            // thread needs it.
            client.NoteAttribute(1);
            ASSERT_EQ(client.Compile(nullptr, level), family == RenderCoreFamily::FamD);
            if (family != RenderCoreFamily::FamD)
                continue;
            // The second kernel is built only when the compiler optimizes.
            EXPECT_EQ(client.HasKernel(1), level != OPTIMIZER_LEVEL::None);
            for (unsigned c = 0; c < 4; ++c) {
                client.inputs[0][c] = {1, 2, static_cast<float>(c)};
                client.inputs[1][c] = {4, 8, static_cast<float>(c)};
            }
            client.units.textures[PixelClient::kFirstTarget] = {.samples = kSamples};
            client.covered = kSomePixels;
            for (unsigned kernel = 0; kernel < 3; ++kernel) {
                if (!client.HasKernel(kernel))
                    continue;
                auto targets = ByTarget(client.Run(kernel));
                // The colour of the first part goes out once for each covered pixel, and the
                // discard in the phase doesn't take it away.
                EXPECT_EQ(PixelsOf(targets[2]), kSomePixels & ((1ull << client.width) - 1));
                for (const PixelWrite& write : targets[2])
                    EXPECT_EQ(ColorOf(write), client.InputAt(0, write.pixel));
                // Where a sample is on the screen: the pixel's corner, half a pixel, and the
                // offset. In column 100, samples reach at most 100.875 and are discarded. Those of
                // column 101 start at 101.125 and stay.
                const auto placeOf = [&](unsigned pixel, unsigned sample, unsigned axis) {
                    return static_cast<float>(PixelClient::PlaceOf(pixel)[axis]) + 0.5f +
                           kPlaces[sample][axis] / 16;
                };
                for (unsigned sample = 0; sample < kSamples; ++sample) {
                    uint32_t expected = 0;
                    for (unsigned pixel = 0; pixel < client.width; ++pixel)
                        if (placeOf(pixel, sample, 0) >= 101)
                            expected |= kSomePixels & 1u << pixel;
                    for (const unsigned target : {0, 1}) {
                        std::vector<PixelWrite> writes;
                        // A pixel has up to four writes to the same target here, one for each
                        // sample. PixelsOf() accepts just one, so the samples are checked
                        // separately.
                        std::ranges::copy_if(targets[target], std::back_inserter(writes),
                                             [&](const PixelWrite& write) { return write.sample == sample; });
                        EXPECT_EQ(PixelsOf(writes), expected)
                            << "sample " << sample << " of target " << target;
                        for (const PixelWrite& write : writes) {
                            // Asks the client for the weights at this sample, so that the expected
                            // value of input 1 is taken there and not at the pixel's centre.
                            const TestTools::InterpolationRequest weights{
                                .mode = 1, .isLinear = true, .position = sample, .pixel = write.pixel};
                            const std::array place = {std::bit_cast<float>(weights.Weight(0)),
                                                      std::bit_cast<float>(weights.Weight(1))};
                            const Vec4 color = ColorOf(write);
                            // Target 0 holds the sum of both parts: input 0 at the pixel and input
                            // 1 at the sample. Target 1 holds the position, whose other channels
                            // follow below.
                            for (unsigned c = 0; c < 2; ++c)
                                EXPECT_EQ(color[c], target == 1 ? placeOf(write.pixel, sample, c)
                                                                : client.InputAt(0, write.pixel)[c] +
                                                                      client.inputs[1][c].At(place));
                            if (target == 1) {
                                EXPECT_EQ(color[2], static_cast<float>(sample));
                                // The place within the pixel, from its corner: sample 0 has an
                                // offset of -6 sixteenths, which gives 0.125.
                                EXPECT_EQ(color[3], 0.5f + kPlaces[sample][1] / 16);
                            }
                        }
                    }
                }
            }
        }
}

// Depth, stencil and coverage go out with the colours of all phases. It is enough that one of them says so.
TEST(OpenGLPixelOutputs, PhasesShareWhatBelongsToPixels)
{
    constexpr unsigned kSamples = 4;
    enum class Writer
    {
        Pixels,
        Samples,
        SamplesAlone, // only they have colours
    };
    for (const Writer writer : {Writer::Pixels, Writer::Samples, Writer::SamplesAlone})
        for (const uint32_t situation : {0, 1, 2, 3}) {
            // The four situations are two independent bits: 1 adds stencil, 2 leaves the
            // declarations to the part that writes the values.
            const bool hasStencil = (situation & 1) != 0, isDeclaredOnce = (situation & 2) != 0;
            SCOPED_TRACE(testing::Message() << static_cast<int>(writer) << (hasStencil ? ", stencil" : "")
                                            << (isDeclaredOnce ? ", declared once" : ""));
            PixelClient client(RenderCoreFamily::FamD);
            static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
            client.DeclareInput(0, Usage::None, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            // Goes into the text of whichever part is the writer. Inputs and registers therefore
            // have the same numbers in both parts.
            const std::string shared = std::string("Move o4.y = v0.x \n FloatToUInt o5.x = v0.y \n") +
                                       (hasStencil ? "FloatToUInt stencil0.x = v0.z \n" : "");
            CPixelShaderIfc* const phase = client.AddPhase();
            phase->DeclareInput(0, Usage::None, 0, Mask::XYZW, Mode::Constant);
            phase->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
            for (CPixelShaderIfc* part : {client.program, phase}) {
                // Skips the part that doesn't write: the phase if pixels are the writer, otherwise
                // the main program.
                if (isDeclaredOnce && (part == phase) == (writer == Writer::Pixels))
                    continue;
                part->DeclareEarlyDepthStencilTestMode(static_cast<OXA_EARLY_DEPTH_STENCIL_TEST_MODE>(2));
                part->DeclareOutput(4, Usage::Depth, 0, Mask::Y);
                part->DeclareOutput(5, Usage::CoverageMask, 0, Mask::X);
                if (hasStencil)
                    part->DeclareOutput(6, Usage::Stencil, 0, Mask::X);
            }
            // When only the samples have colours, the first part still computes something but
            // leaves its declared output 0 unwritten.
            client.Write((writer == Writer::Pixels ? shared : "") +
                         (writer == Writer::SamplesAlone ? "Move r0 = v0" : "Move o0 = v0"));
            EXPECT_EQ(
                TestTools::AddProgram(*phase, (writer == Writer::Pixels ? "" : shared) + "Move o1 = v0"),
                ErrorCode::Success);
            // Samples can't provide these values while the first part sends colours of its own, so
            // that combination has to be refused.
            ASSERT_EQ(client.Compile(), writer != Writer::Samples);
            if (!client.output)
                continue;
            EXPECT_EQ(client.output->core->earlyDepthStencil, 2u);
            // Without slopes, every pixel and sample gets depth 3, coverage 7 and stencil 9, no
            // matter how the input is interpolated.
            client.inputs[0] = {Plane{0, 0, 3}, Plane{0, 0, 7}, Plane{0, 0, 9}, Plane{0, 0, 0}};
            client.units.textures[PixelClient::kFirstTarget] = {.samples = kSamples};
            client.covered = kSomePixels;
            for (unsigned kernel = 0; kernel < 3; ++kernel) {
                if (!client.HasKernel(kernel))
                    continue;
                auto targets = ByTarget(client.Run(kernel));
                // 6, 14 or 26 pixels for the three widths. The phase writes four times as many,
                // 24, 56 or 104.
                const auto pixels = std::popcount(kSomePixels & ((1ull << client.width) - 1));
                EXPECT_EQ(targets[0].size(), writer == Writer::SamplesAlone ? 0 : pixels);
                EXPECT_EQ(targets[1].size(), pixels * kSamples);
                // Every message must carry the shared values, whichever part sent it. An empty
                // entry that the lookups above may have made does no harm.
                for (const auto& [target, writes] : targets)
                    for (const PixelWrite& write : writes) {
                        const Vec4 value = client.InputAt(0, write.pixel);
                        EXPECT_EQ(std::bit_cast<float>(write.depth), value[0]);
                        EXPECT_EQ(write.coverage, static_cast<uint32_t>(value[1]));
                        if (hasStencil) {
                            EXPECT_EQ(write.stencil, static_cast<uint32_t>(value[2]));
                        }
                    }
            }
        }
}

// Of the two tables of constants that parts may bring, a kernel has room for one.
TEST(OpenGLPixelOutputs, PhasesBringWhatOnlyTheyDeclare)
{
    constexpr uint32_t kSlot = 14; // of the program's own constants
    constexpr unsigned kSamples = 4;
    // The missing four numbers are 0. The tables differ in all of the first four entries, so a
    // mix-up would show.
    const std::array<uint32_t, 8> numbers = {1, 2, 3, 4}, others = {5, 6, 7, 8}; // reads take two rows
    for (const bool hasOthers : {false, true}) {
        PixelClient client(RenderCoreFamily::FamD);
        client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
        if (hasOthers)
            client.program->DeclareImmConstantBuffer(8, others.data());
        client.Write("Move o1 = 1.0");
        CPixelShaderIfc* const phase = client.AddPhase();
        phase->DeclareImmConstantBuffer(8, numbers.data());
        phase->DeclareUAVRaw(2, false);
        phase->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        phase->DeclareTemporaryRegister(0);
        // Constant and memory are used inside a subroutine, so what the phase declares has to
        // reach that far. The address 4 is in bytes and r0.y is 2, the second number of the table.
        EXPECT_EQ(TestTools::AddProgram(*phase,
                                        "Call #1\nUIntToFloat o0 = r0\nReturn\n"
                                        "Label #1\nMove r0 = cb14[0]\nAtomicAdd u2 = 4, r0.y\nReturn"),
                  ErrorCode::Success);
        // Two different tables must be refused, not merged or overwritten.
        ASSERT_EQ(client.Compile(), !hasOthers);
        if (!client.output)
            continue;
        const SCompilerOutputCommon& common = client.output->core->common;
        // The copy below relies on this size, 32 bytes or two rows.
        ASSERT_EQ(common.immediateConstantBytes, sizeof numbers);
        client.buffers[kSlot].resize(2);
        // The buffer is filled from the compiler's output, as a driver would do it, so the table
        // has to survive compilation.
        std::memcpy(client.buffers[kSlot].data(), common.immediateConstants, sizeof numbers);
        client.units.textures[PixelClient::kFirstTarget] = {.samples = kSamples};
        for (unsigned kernel = 0; kernel < 3 && client.HasKernel(kernel); ++kernel) {
            TestTools::Surface& memory = client.units.surfaces[PixelClient::kFirstUAV + 2];
            // New for each kernel, otherwise the sums would pile up.
            memory = TestTools::Surface::Zeros(8);
            auto targets = ByTarget(client.Run(kernel));
            // Counts the covered samples of all pixels, since the phase runs once for each of
            // them.
            uint32_t covered = 0;
            for (unsigned pixel = 0; pixel < client.width; ++pixel)
                covered += std::popcount(PixelClient::SamplesCovered(pixel) & ((1u << kSamples) - 1));
            EXPECT_EQ(targets[0].size(), covered);
            for (const PixelWrite& write : targets[0])
                EXPECT_EQ(ColorOf(write), (Vec4{1, 2, 3, 4}));
            // Each covered sample adds 2, exactly once: 10 samples would leave 20. Dword 1 is at
            // byte 4.
            EXPECT_EQ(memory.Dword(1), numbers[1] * covered);
        }
    }
}

// --- What faulty chips need

TEST(OpenGLPixelOutputs, HeadersGoAroundFaults)
{
    const Workaround faults[] = {Workaround::HeaderForDepthOutput, Workaround::HeaderForDiscard,
                                 Workaround::HeaderForDualSource, Workaround::KeepsHeaderToThreadEnd};
    // Two colours, depth and a discard together give each of the first three faults its occasion.
    const Values values = {.colors = 2, .depth = Usage::Depth, .discards = true};
    for (const Workaround fault : faults)
        ForEachKernel(
            [&](PixelClient& client) {
                // Set before the program is compiled, as the compiler decides about headers then.
                static_cast<CShaderCompiler*>(client.compiler)->flags.workarounds.Set(fault);
                WriteProgram(client, values);
            },
            [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                ExpectValues(client, pixels, values, client.width);
                const bool hasHeader = client.units.messages.front().HasHeader();
                // Three of the faults force a header on the first message. The last one alone
                // gives no reason for it.
                EXPECT_EQ(hasHeader, fault != Workaround::KeepsHeaderToThreadEnd);
            });
}

TEST(OpenGLPixelOutputs, ConstantsFillPairsOfRegisters)
{
    // Declares one, two or three constants, with gaps between their numbers, so the registers
    // needed are not simply the numbers in the program.
    for (const uint32_t last : {0, 2, 4})
        ForEachKernel(
            [last](PixelClient& client) {
                static_cast<CShaderCompiler*>(client.compiler)
                    ->flags.workarounds.Set(Workaround::EvenConstantRegisters);
                client.constantsAtATime = 4;
                for (uint32_t constant = 0; constant <= last; constant += 2)
                    client.program->DeclareConstantRegister(constant);
                // Only the last constant has values, and the program reads just that one. A shift
                // by a register would change the sum.
                client.constants[last] = {1, 2, 3, 4};
                client.DeclareInput(1, Usage::None, Mode::Linear);
                client.inputs[1] = {Plane{0, 0.25f, 0.5f}, Plane{8, 4, 1}, Plane{4, 2, 7}, Plane{4, 0, 0}};
                client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                client.Write("AddFloat o0 = v1, c" + std::to_string(last));
            },
            [](PixelClient& client, const std::vector<PixelWrite>& pixels) {
                // Channel c has to be the input plus c + 1, which also shows channels that changed
                // places.
                for (const PixelWrite& write : pixels)
                    for (uint32_t c = 0; c < 4; ++c)
                        EXPECT_EQ(ColorOf(write)[c], client.InputAt(1, write.pixel)[c] + float(c + 1));
            });
}

TEST(OpenGLPixelOutputs, FurtherTargetsGetTheLeastAlpha)
{
    ForEachKernel(
        [](PixelClient& client) {
            static_cast<CShaderCompiler*>(client.compiler)
                ->flags.workarounds.Set(Workaround::AdjustsAlphaForOpenGL);
            WriteTwoColors(client);
        },
        [](PixelClient& client, const std::vector<PixelWrite>&) {
            // The first number is the least alpha that further targets may have.
            client.driverConstants = {Vec4{1.5f}, Vec4{}};
            for (const PixelWrite& write : client.RunAgain()) {
                const float alpha = client.InputAt(0, write.pixel)[3];
                const bool isFirst = write.binding == PixelClient::kFirstTarget + 1;
                // The colour at target 1 is the first and keeps its alpha. At target 3, an input
                // of 0.25 would give 1 and is raised to 1.5, while 0.5 gives 2 and stays.
                EXPECT_EQ(ColorOf(write)[3], isFirst ? alpha : std::max(4 * alpha, 1.5f));
            }
        });

    // Copies of one colour are as they are. The driver has no value for them.
    PixelClient::InputState state = {};
    // Output 0 goes to targets 0 and 1, so the second one is a copy and not a colour of its own.
    state.renderTargets = 0b11;
    state.blendEquation = 1;
    ForEachKernel(
        [](PixelClient& client) {
            static_cast<CShaderCompiler*>(client.compiler)
                ->flags.workarounds.Set(Workaround::AdjustsAlphaForOpenGL);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            // Raising alpha to a limit of 0 or more would change this value, so an adjustment that
            // slips in is noticed.
            client.Write("Move o0 = -1.0");
            for (const unsigned target : {0, 1})
                client.units.textures[PixelClient::kFirstTarget + target] = {.scale = 0};
        },
        [](PixelClient&, const std::vector<PixelWrite>& pixels) {
            for (const PixelWrite& write : pixels)
                EXPECT_EQ(ColorOf(write)[3], -1);
        },
        &state);
}

// A component of a texel that leaves as it is takes one copy at most. In place, it would bring the rest of
// the texel along, and other colours would need copies.
TEST(OpenGLPixelOutputs, TexelsLeaveRoomForOtherColors)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamD}) {
        PixelClient client(family);
        client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
        client.program->DeclareSampler(0, {});
        client.DeclareInput(0, Usage::TextureCoordinate, Mode::Linear);
        client.DeclareInput(1, Usage::Color, Mode::Linear);
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        for (const uint32_t reg : {0, 1, 2})
            client.program->DeclareTemporaryRegister(reg);
        // The green of the first texel goes straight to the output. The other channels come from a
        // block that may be skipped, so they have to be kept in registers until the end.
        client.Write(R"(
            Sample.2D r0 = v0, t0, s0
            Sample.2D r1 = v1, t0, s0
            IfCompareFloat.Less r1.x, 0.5
                MultiplyFloat r2.x = r0.w, r0.w
                MultiplyFloat r2.y = r0.z, r0.z
                MultiplyFloat r2.z = r0.z, r0.w
            EndIf
            Move o0.x = r2.x
            Move o0.y = r0.y
            Move o0.z = r2.y
            Move o0.w = r2.z)");
        ASSERT_TRUE(client.Compile());
        for (const unsigned kernel : {0, 1}) {
            // Counts instructions in the finished code. The cast relies on both enumerations
            // numbering their families alike.
            const auto code =
                TestTools::DecodeAll(client.Kernel(kernel), static_cast<TestTools::Family>(family));
            constexpr unsigned kMove = 1;
            EXPECT_LE(std::ranges::count(code, kMove, &TestTools::Instruction::opcode), 1)
                << static_cast<int>(family);
        }
    }
}

} // namespace
} // namespace OXA
