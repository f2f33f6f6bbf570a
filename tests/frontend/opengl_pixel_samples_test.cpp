// What pixel shaders learn of their samples, and inputs at places that the program chooses.
#include "frontend/pixel_client.h"

#include <bit>

namespace OXA {
namespace {

using TestTools::InterpolationRequest;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Plane;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

using Write = std::function<void(PixelClient&)>;
using Expect = std::function<void(PixelClient&, const PixelWrite&)>;

// Programs that write to o0 and have r0.
void ForEachPixel(const Write& write, const Expect& expect, const PixelClient::InputState* state = nullptr,
                  COMPILER_CLIENT_TYPE rules = COMPILER_CLIENT_TYPE::OpenGL)
{
    TestTools::ForEachKernel(
        [&](PixelClient& client) {
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            write(client);
        },
        [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            EXPECT_FALSE(pixels.empty());
            for (const PixelWrite& pixel : pixels)
                expect(client, pixel);
        },
        state, rules);
}

float Component(const PixelWrite& pixel, unsigned i) { return std::bit_cast<float>(pixel.color[i]); }

TEST(OpenGLPixelSamples, KnowsTheSampleOfItsThread)
{
    const auto write = [](PixelClient& client) {
        client.DeclareInput(0, Usage::SampleIndex, Mode::Constant, Mask::X);
        client.DeclareInput(3, Usage::SamplePosition, Mode::Constant, Mask::X | Mask::Y);
        client.Write(R"(
            UIntToFloat r0.x = v0.xxxx
            Move r0.yz = v3.xxyy
            Move r0.w = 1.0
            Move o0 = r0)");
    };
    for (const bool isUpsideDown : {false, true}) {
        PixelClient::InputState state = {};
        state.negatesDerivativesY = isUpsideDown;
        const auto expect = [&](PixelClient& client, const PixelWrite& pixel) {
            const unsigned sample = client.SampleOf(pixel.pixel);
            const auto [x, y] = PixelClient::PositionOfSample(sample);
            EXPECT_EQ(Component(pixel, 0), static_cast<float>(sample));
            EXPECT_EQ(Component(pixel, 1), x);
            EXPECT_EQ(Component(pixel, 2), isUpsideDown ? 1 - y : y);
            EXPECT_TRUE(client.output->core->runsPerSample);
        };
        ForEachPixel(write, expect, &state);
    }
}

TEST(OpenGLPixelSamples, KnowsWhetherThePrimitiveCoversIt)
{
    const auto write = [](PixelClient& client) {
        client.DeclareInput(0, Usage::PixelHeaderValue, Mode::Constant, Mask::X);
        client.DeclareInput(1, Usage::None, Mode::Constant, Mask::X);
        client.program->DeclareTemporaryRegister(1);
        // Only a neighbour tells of what isn't written.
        client.Write(R"(
            UIntToFloat r0.x = v0.xxxx
            DerivativeX r1.x = r0.xxxx
            AddFloat o0 = r1.xxxx, r0.xxxx)");
        client.covered = 0x5F5F5F5F;
    };
    ForEachPixel(write, [](PixelClient& client, const PixelWrite& pixel) {
        const unsigned square = client.covered >> (pixel.pixel & ~3u) & 15;
        const auto uncovered = [&](unsigned i) { return (square >> i & 1) != 0 ? 0.0f : 1.0f; };
        const unsigned row = pixel.pixel & 2;
        EXPECT_EQ(Component(pixel, 0), uncovered(1) - uncovered(0) + uncovered(pixel.pixel & 3)) << row;
    });
}

TEST(OpenGLPixelSamples, SeesTheSamplesThatAreCovered)
{
    const auto write = [](PixelClient& client) {
        client.DeclareInput(0, Usage::None, Mode::Constant, Mask::X);
        client.Write("UIntToFloat o0 = coverage0.xxxx");
    };
    for (const bool runsPerSample : {false, true})
        for (const bool seesWhole : {false, true}) {
            PixelClient::InputState state = {};
            state.runsPerSample = runsPerSample;
            state.seesWholeCoverage = seesWhole;
            const auto expect = [&](PixelClient& client, const PixelWrite& pixel) {
                const bool isLimited =
                    runsPerSample && !(seesWhole && client.family != RenderCoreFamily::FamA);
                const uint32_t seen = isLimited ? 1u << client.SampleOf(pixel.pixel) : ~0u;
                EXPECT_EQ(Component(pixel, 0),
                          static_cast<float>(PixelClient::SamplesCovered(pixel.pixel) & seen));
            };
            ForEachPixel(write, expect, &state);
        }

    // FamA's driver tells when there is one sample.
    const auto writeOne = [&](PixelClient& client) {
        write(client);
        client.hasOneSample = true;
    };
    ForEachPixel(writeOne, [](PixelClient& client, const PixelWrite& pixel) {
        const uint32_t seen =
            client.family == RenderCoreFamily::FamA ? 1 : PixelClient::SamplesCovered(pixel.pixel);
        EXPECT_EQ(Component(pixel, 0), static_cast<float>(seen));
    });
}

struct Evaluation
{
    const char* text; // r1 holds column - 8, 7 - column and the column
    InterpolationRequest (*request)(int column, bool isUpsideDown);
};

TEST(OpenGLPixelSamples, EvaluatesInputsAnywhere)
{
    const Evaluation cases[] = {
        {"EvaluateAtOffset r0 = v0, (3, -2, 0, 0)",
         [](int, bool flips) { return InterpolationRequest{.position = 3u | (flips ? 2u : 14u) << 4}; }},
        {"EvaluateAtOffset r0 = v0, r1",
         [](int column, bool flips) {
             const int y = 7 - column;
             return InterpolationRequest{.mode = 3,
                                         .offset = {static_cast<uint32_t>(column - 8),
                                                    static_cast<uint32_t>(flips ? std::min(-y, 7) : y)}};
         }},
        {"EvaluateAtSample r0 = v0, 5",
         [](int, bool) { return InterpolationRequest{.mode = 1, .position = 5}; }},
        {"EvaluateAtSample r0 = v0, r1.zzzz", // differs from pixel to pixel
         [](int column, bool) {
             return InterpolationRequest{.mode = 1, .position = static_cast<unsigned>(column)};
         }},
        {"EvaluateAtCentroid r0 = v0", [](int, bool) { return InterpolationRequest{.mode = 2}; }},
    };
    for (const Evaluation& test : cases)
        for (const Mode mode : {Mode::Linear, Mode::LinearNoPerspectiveCentroid, Mode::Constant})
            for (const bool isUpsideDown : {false, true}) {
                SCOPED_TRACE(testing::Message() << test.text << ", mode " << static_cast<int>(mode)
                                                << (isUpsideDown ? ", upside down" : ""));
                const auto write = [&](PixelClient& client) {
                    client.DeclareInput(0, Usage::None, mode);
                    client.DeclareInput(1, Usage::Position, Mode::Default);
                    client.program->DeclareTemporaryRegister(1);
                    client.Write(std::string(R"(
                        FloatToInt r1 = v1.xxxx
                        AddInt r1 = r1, (-108, 0, -100, 0)
                        Not r1.y = r1.xxxx)") +
                                 "\n" + test.text + "\nMove o0 = r0");
                    for (unsigned i = 0; i < 4; ++i)
                        client.inputs[0][i] = Plane{1.0f + static_cast<float>(i), 0.5f, 4};
                };
                PixelClient::InputState state = {};
                state.negatesDerivativesY = isUpsideDown;
                const auto expect = [&](PixelClient& client, const PixelWrite& pixel) {
                    const unsigned column = PixelClient::PlaceOf(pixel.pixel)[0] - PixelClient::kFirstX;
                    InterpolationRequest request = test.request(static_cast<int>(column), isUpsideDown);
                    request.isLinear = mode == Mode::LinearNoPerspectiveCentroid;
                    request.pixel = pixel.pixel;
                    for (unsigned i = 0; i < 4; ++i) {
                        const Plane& plane = client.inputs[0][i];
                        const std::array at = {std::bit_cast<float>(request.Weight(0)),
                                               std::bit_cast<float>(request.Weight(1))};
                        EXPECT_EQ(Component(pixel, i), mode == Mode::Constant ? plane.constant : plane.At(at))
                            << "pixel " << pixel.pixel;
                    }
                };
                ForEachPixel(write, expect, &state);
            }
}

} // namespace
} // namespace OXA
