// Pixel shaders of OpenGL whose second part, a phase, runs for each sample of the pixel.
#include "device/compiler.h"
#include "frontend/blend_equations.h"
#include "frontend/pixel_client.h"

namespace OXA {
namespace {

using TestTools::ColorOf;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Plane;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

constexpr uint32_t kSamples = 4, kColors = 7;
constexpr Vec4 kInputs[] = {{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}};

// Both parts have r1.x, which is 0 in the upper row of each square and 1 in the lower, and y the other way
// round. v0 to v2 are the same everywhere.
class PhaseClient : public PixelClient
{
public:
    PhaseClient(const std::string& pixel, const std::string& sample) : PixelClient(RenderCoreFamily::FamD)
    {
        static_cast<CShaderCompiler*>(compiler)->hardware.executionUnits = 5;
        for (CPixelShaderIfc* part : {program, phase}) {
            part->DeclarePixelToSampleRegisters(1);
            for (uint32_t i = 0; i < std::size(kInputs); ++i)
                part->DeclareInput(i, Usage::None, 0, Mask::XYZW, Mode::Constant);
            part->DeclareTemporaryRegister(0);
            part->DeclareTemporaryRegister(1);
        }
        DeclareInput(3, Usage::None, Mode::Linear);
        for (uint32_t i = 0; i < std::size(kInputs); ++i) {
            NoteAttribute(i);
            for (uint32_t c = 0; c < 4; ++c)
                inputs[i][c] = {.constant = kInputs[i][c]};
        }
        inputs[3] = {PlaneOfRows(0.5f, 1.5f), PlaneOfRows(1.5f, 0.5f), Plane{}, Plane{}};
        Write("FloatToUInt r1.xy = v3\nMove pair0 = r1\n" + pixel);
        EXPECT_EQ(TestTools::AddProgram(*phase, "Move r1 = pair0\n" + sample), ErrorCode::Success);
        DeclareColors(*program, pixel);
        DeclareColors(*phase, sample);
        for (uint32_t target = 0; target < kColors; ++target)
            units.textures[kFirstTarget + target] = {.samples = kSamples};
    }
    static uint32_t RowOf(uint32_t pixel) { return pixel / 2 % 2; }

    // Compiles at every level and calls the body with the colours that each kernel writes.
    using Place = std::array<uint32_t, 3>; // target, pixel and sample, which is 0 for whole pixels
    void ForEachKernel(const InputState& state,
                       const std::function<void(const std::map<Place, PixelWrite>&)>& expect)
    {
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            ASSERT_TRUE(Compile(&state, level));
            for (unsigned kernel = 0; kernel < 3; ++kernel) {
                SCOPED_TRACE(testing::Message() << "level " << static_cast<int>(level) << ", " << kernel);
                if (!HasKernel(kernel))
                    continue;
                std::map<Place, PixelWrite> writes;
                for (const PixelWrite& write : Run(kernel))
                    writes[{write.binding - kFirstTarget, write.pixel, write.sample.value_or(0)}] = write;
                expect(writes);
            }
        }
    }

    CPixelShaderIfc* const phase = AddPhase();

private:
    static void DeclareColors(CPixelShaderIfc& part, const std::string& text)
    {
        for (uint32_t i = 0; i < kColors; ++i) {
            const std::string name = " o" + std::to_string(i);
            const bool isIndexed = text.find(name + "[") != std::string::npos;
            for (uint32_t reg = i; reg < i + 1 + isIndexed; ++reg)
                if (isIndexed || text.find(name) != std::string::npos)
                    part.DeclareOutput(reg, Usage::Color, reg, Mask::XYZW);
            if (isIndexed)
                part.DeclareIndexedOutput(i, i + 1);
        }
    }
};

Vec4 All(float value) { return {value, value, value, value}; }

TEST(OpenGLPixelPhases, ReachRegistersByIndex)
{
    struct Case
    {
        const char *pixel, *sample;
        // What goes to each target; nothing for none. The index is 0 or 1.
        std::vector<std::optional<Vec4> (*)(uint32_t index)> pixels, samples;
        void (*declare)(CPixelShaderIfc& pixel, CPixelShaderIfc& sample) = [](auto&, auto&) {};
    };
    constexpr auto kNone = [](uint32_t) -> std::optional<Vec4> { return {}; };
    constexpr auto kFirst = [](uint32_t index) -> std::optional<Vec4> {
        return index == 0 ? kInputs[0] : All(7);
    };
    constexpr auto kSecond = [](uint32_t index) -> std::optional<Vec4> {
        return index == 1 ? kInputs[0] : All(7);
    };
    constexpr auto kOne = [](uint32_t) -> std::optional<Vec4> { return All(1); };
    constexpr auto kChosen = [](uint32_t index) -> std::optional<Vec4> { return kInputs[1 + index]; };
    const Case cases[] = {
        {"Move o0 = 1.0",
         "Move o2 = 7.0\nMove o3 = 7.0\nMove o2[r1.x] = v0",
         {kOne, kNone, kNone, kNone},
         {kNone, kNone, kFirst, kSecond}},
        {"Move o0 = 1.0",
         "Move o2[r1.x] = v0\nMove o2[r1.y] = 7.0",
         {kOne, kNone, kNone, kNone},
         {kNone, kNone, kFirst, kSecond}},
        {"Move o2[r1.x] = v0\nMove o2[r1.y] = 7.0",
         "Move o0 = 1.0",
         {kNone, kNone, kFirst, kSecond},
         {kOne, kNone, kNone, kNone}},
        {"Move o0[r1.x] = v0\nMove o0[r1.y] = 7.0",
         "Move o3[r1.y] = 7.0\nMove o3[r1.x] = v0",
         {kFirst, kSecond, kNone, kNone, kNone},
         {kNone, kNone, kNone, kFirst, kSecond}},
        // Indices that are known become parts of the number.
        {"Move o0 = 1.0",
         "Move r0.x = 1\nMove o2[r0.x] = v0",
         {kOne, kNone, kNone, kNone},
         {kNone, kNone, kNone, [](uint32_t) -> std::optional<Vec4> { return kInputs[0]; }}},
        {"Move o0[1] = 1.0", "Move o2[1] = 1.0", {kNone, kOne, kNone, kNone}, {kNone, kNone, kNone, kOne}},
        // A function that calls itself stays. Nobody calls the other one.
        {"Call #1\nReturn\nLabel #1\nMove o0 = 1.0\nIf.NonZero r1.z\nCall #1\nEndIf\nReturn\n"
         "Label #2\nMove o2 = 1.0\nReturn",
         "Move o1 = 1.0",
         {kOne, kNone, kNone},
         {kNone, kOne, kNone}},
        {"Move o0 = v1[r1.x]",
         "Move o1 = 1.0",
         {kChosen, kNone},
         {kNone, kOne},
         [](CPixelShaderIfc& pixel, CPixelShaderIfc&) { pixel.DeclareIndexedInput(1, 2); }},
        {"Move o0 = 1.0",
         "Move o1 = v1[r1.x]",
         {kOne, kNone},
         {kNone, kChosen},
         [](CPixelShaderIfc&, CPixelShaderIfc& sample) { sample.DeclareIndexedInput(1, 2); }},
        {"Move o0 = 1.0",
         "Move x0[0] = v1\nMove x0[1] = v2\nMove o1 = x0[r1.x]",
         {kOne, kNone},
         {kNone, kChosen},
         [](CPixelShaderIfc&, CPixelShaderIfc& sample) { sample.DeclareIndexedTemporaryArray(0, 2); }},
        {"Move x0[r1.x].x = v0\nMove x0[r1.y].x = 7.0\nMove o0 = x0[0].xxxx",
         "Move x0[2] = v1\nMove x0[3] = v2\nMove x1[r1.x] = x0[r1.x+2]\nMove o1 = x1[r1.x]",
         {[](uint32_t index) -> std::optional<Vec4> { return All(index == 0 ? 1 : 7); }, kNone},
         {kNone, kChosen},
         [](CPixelShaderIfc& pixel, CPixelShaderIfc& sample) {
             pixel.DeclareIndexedTemporaryArray(0, 2);
             sample.DeclareIndexedTemporaryArray(0, 30);
             sample.DeclareIndexedTemporaryArray(1, 2);
         }},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(std::string(test.pixel) + "\n--- for each sample\n" + test.sample);
        PhaseClient client(test.pixel, test.sample);
        test.declare(*client.program, *client.phase);
        client.ForEachKernel({}, [&](const auto& writes) {
            size_t expected = 0;
            for (uint32_t target = 0; target < test.pixels.size(); ++target)
                for (uint32_t pixel = 0; pixel < client.width; ++pixel)
                    for (uint32_t sample = 0; sample < kSamples; ++sample) {
                        const uint32_t index = PhaseClient::RowOf(pixel);
                        std::optional<Vec4> color = test.samples[target](index);
                        if (!color && sample == 0)
                            color = test.pixels[target](index);
                        if (!color)
                            continue;
                        ++expected;
                        const auto found = writes.find({target, pixel, sample});
                        ASSERT_TRUE(found != writes.end()) << "target " << target << ", pixel " << pixel;
                        EXPECT_EQ(ColorOf(found->second), *color)
                            << "target " << target << ", pixel " << pixel;
                    }
            EXPECT_EQ(writes.size(), expected);
        });
    }
}

TEST(OpenGLPixelPhases, FindTheirSamplesInTargets)
{
    constexpr uint32_t kScreen = 2; // a + b - a * b
    for (const bool runsPerSample : {false, true})
        for (const bool blends : {false, true}) {
            SCOPED_TRACE(testing::Message() << (blends ? "blends" : "reads") << runsPerSample);
            PixelClient::InputState state = {};
            state.runsPerSample = runsPerSample;
            state.blendEquation = blends ? kScreen : 0;
            PhaseClient client("Move o1 = v0",
                               blends ? "Move o0 = 0.5" : "ReadRenderTarget r0 = 0\nMove o0 = r0");
            for (uint32_t pixel = 0; pixel < 32; ++pixel)
                for (uint32_t sample = 0; sample < kSamples; ++sample)
                    client.units.targetSamples[{{PixelClient::kFirstTarget, pixel}, sample}] = {pixel,
                                                                                                sample};
            client.ForEachKernel(state, [&](const auto& writes) {
                EXPECT_EQ(writes.size(), (kSamples + 1) * client.width);
                for (const auto& [place, write] : writes) {
                    const auto& [target, pixel, sample] = place;
                    if (target != 0)
                        continue;
                    const Vec4 expected =
                        blends ? TestTools::Blend(kScreen, All(0.5f), client.HeldBy(0, pixel, sample))
                               : ColorOf(std::array<uint32_t, 4>{pixel, sample});
                    EXPECT_EQ(ColorOf(write), expected) << "pixel " << pixel << ", sample " << sample;
                }
            });
        }
}

// Phases see one sample of the coverage, like threads that run for one.
TEST(OpenGLPixelPhases, SeeTheCoverageOfTheirSample)
{
    for (const bool runsPerSample : {false, true})
        for (const bool seesWhole : {false, true}) {
            PixelClient::InputState state = {};
            state.runsPerSample = runsPerSample;
            state.seesWholeCoverage = seesWhole;
            PhaseClient client("UIntToFloat o1 = coverage0.xxxx", "UIntToFloat o0 = coverage0.xxxx");
            client.ForEachKernel(state, [&](const auto& writes) {
                for (const auto& [place, write] : writes) {
                    const auto& [target, pixel, sample] = place;
                    const uint32_t seen = seesWhole       ? ~0u
                                          : target == 0   ? 1u << sample
                                          : runsPerSample ? 1u << client.SampleOf(pixel)
                                                          : ~0u;
                    EXPECT_EQ(ColorOf(write)[0],
                              static_cast<float>(PixelClient::SamplesCovered(pixel) & seen))
                        << "target " << target << ", pixel " << pixel << ", sample " << sample;
                }
            });
        }
}

// Those that the primitive covers, and that neither part discards. Loops don't wait for others.
TEST(OpenGLPixelPhases, ChangeMemoryForTheirSamples)
{
    const auto zeros = TestTools::Surface::Zeros(32 * sizeof(uint32_t));
    for (const char* change : {"AtomicAdd u0 = r0.x, 1",
                               "Loop\nLoadRaw r0.y = r0.x, u0.x\nAddInt r0.z = r0.y, 1\n"
                               "AtomicReturnCompareExchange r0.w, u0 = r0.x, r0.y, r0.z\n"
                               "CompareInt.Equal r0.w = r0.w, r0.y\nBreakConditional.NonZero r0.w\nEndLoop"})
        for (const uint32_t situation : {0, 1, 2, 3, 4, 5, 6, 7}) {
            const bool discardsPixels = (situation & 4) != 0;
            PixelClient::InputState state = {};
            state.runsPerSample = (situation & 1) != 0;
            state.seesWholeCoverage = (situation & 2) != 0;
            SCOPED_TRACE(testing::Message() << change << ", situation " << situation);
            PhaseClient client(std::string(discardsPixels ? "Discard.NonZero r1.x\n" : "") + "Move o1 = v0",
                               std::string("LaneIndex r0.x =\nShiftLeft r0.x = r0.x, 2\n") + change +
                                   "\nMove o0 = v0");
            client.phase->DeclareUAVRaw(0, false);
            TestTools::Surface& memory = client.units.surfaces[PixelClient::kFirstUAV];
            memory = zeros;
            client.ForEachKernel(state, [&](const auto&) {
                for (uint32_t pixel = 0; pixel < client.width; ++pixel) {
                    const uint32_t covered = PixelClient::SamplesCovered(pixel) & ((1 << kSamples) - 1);
                    const bool isDiscarded = discardsPixels && PhaseClient::RowOf(pixel) == 1;
                    EXPECT_EQ(memory.Dword(pixel), isDiscarded ? 0u : std::popcount(covered))
                        << "pixel " << pixel;
                }
                memory = zeros;
            });
        }
}

// A pixel that lost its first sample is there for the others, also in loops that ask which pixels are needed.
TEST(OpenGLPixelPhases, LoopForAllSamplesThatAreLeft)
{
    PhaseClient client("Move o1 = v0", R"(
        CompareInt.Equal r0.x = v4.x, 0
        And r0.x = r0.x, r1.x
        Discard.NonZero r0.x
        Move r0.x = 1.0
        Loop
            MultiplyFloat r0.x = r0.x, 2.0
            CompareFloat.Greater r0.y = r0.x, v0.w
            BreakConditional.NonZero r0.y
        EndLoop
        DerivativeX r0.y = v0.x
        AddFloat o0 = r0.x, r0.y)");
    client.phase->DeclareInput(4, Usage::SampleIndex, 0, Mask::X, Mode::Constant);
    client.ForEachKernel({}, [&](const auto& writes) {
        EXPECT_EQ(writes.size(), (kSamples + 1) * client.width - client.width / 2);
        for (const auto& [place, write] : writes)
            if (place[0] == 0) {
                EXPECT_EQ(ColorOf(write), All(8)) << "pixel " << place[1] << ", sample " << place[2];
            }
    });
}

// Positions are those of the sample, also where the pixel's own place would be that of its centroid.
TEST(OpenGLPixelPhases, LieWhereTheirSampleIs)
{
    constexpr float kHeight = 480,
                    kPlaces[kSamples][2] = {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}}; // in sixteenths
    for (const Mode mode : {Mode::LinearNoPerspective, Mode::LinearNoPerspectiveCentroid})
        for (const uint32_t sides : {0, 1, 2, 3}) {
            PixelClient::InputState state = {};
            state.negatesDerivativesY = (sides & 1) != 0;
            const bool isProgramTurned = (sides & 2) != 0;
            PhaseClient client("Move o1 = v0", "Move o0.xy = v4\nMove o0.zw = v5.xxxy");
            client.program->SetIsYPositionInverted(isProgramTurned);
            client.phase->DeclareInput(4, Usage::Position, 0, Mask::XYZW, mode);
            client.phase->DeclareInput(5, Usage::SamplePosition, 0, Mask::X | Mask::Y, Mode::Constant);
            client.ForEachKernel(state, [&](const auto&) {
                client.driverConstants = {Vec4{kHeight}, Vec4{}};
                for (const PixelWrite& write : client.RunAgain()) {
                    if (write.binding != PixelClient::kFirstTarget)
                        continue;
                    const auto [x, y] = PixelClient::PlaceOf(write.pixel);
                    const auto& [right, down] = kPlaces[*write.sample];
                    const bool isTurned = state.negatesDerivativesY != isProgramTurned;
                    const float inX = 0.5f + right / 16, inY = 0.5f + (isTurned ? -down : down) / 16;
                    const auto line = static_cast<float>(y);
                    EXPECT_EQ(ColorOf(write), (Vec4{static_cast<float>(x) + inX,
                                                    (isTurned ? kHeight - line : line) + inY, inX, inY}));
                }
            });
        }
}

TEST(OpenGLPixelPhases, KnowTheirNumber)
{
    PhaseClient client("UIntToFloat o1 = stage0.x", "UIntToFloat o0 = stage0.x");
    client.ForEachKernel({}, [&](const auto& writes) {
        for (const auto& [place, write] : writes)
            EXPECT_EQ(ColorOf(write)[0], place[0] == 0 ? 2 : 1);
    });
}

TEST(OpenGLPixelPhases, BlendByTwoColors)
{
    for (const bool isOfPixels : {true, false}) {
        const char *colors = "Move o0 = v1\nMove o1 = v2", *none = "Move r0 = v0";
        PhaseClient client(isOfPixels ? colors : none, isOfPixels ? none : colors);
        client.ForEachKernel({}, [&](const auto& writes) {
            EXPECT_EQ(writes.size(), 2 * (isOfPixels ? 1 : kSamples) * client.width);
            for (const auto& [place, write] : writes) {
                EXPECT_EQ(ColorOf(write), kInputs[1 + place[0]]);
                if (place[0] == 0) {
                    EXPECT_EQ(ColorOf(write.secondColor), kInputs[2]);
                }
            }
        });
    }
}

// Whichever part writes the first colour: fog changes it, and its alpha goes out with the others of that
// part.
TEST(OpenGLPixelPhases, HaveOneFirstColor)
{
    constexpr Vec4 kFog = {0.125f, 0.25f, 0.5f, 8};
    PixelClient::InputState state = {};
    state.appliesFog = true;
    state.fogInput = 3;
    state.fogVariant = 2; // 0 everywhere: nothing but fog
    state.fogInterpolation = Mode::Linear;
    for (const bool isOfPixels : {true, false}) {
        const char *first = "Move o0 = v0\nMove o1 = v1\nMove o2 = v2",
                   *others = "Move o3 = v0\nMove o4 = v1";
        PhaseClient client(isOfPixels ? first : others, isOfPixels ? others : first);
        client.ForEachKernel(state, [&](const auto&) {
            client.driverConstants = {kFog, Vec4{}};
            for (const PixelWrite& write : client.RunAgain()) {
                const uint32_t target = write.binding - PixelClient::kFirstTarget;
                Vec4 expected = kInputs[target % 3];
                if (target == 0)
                    std::copy_n(kFog.begin(), 3, expected.begin());
                EXPECT_EQ(ColorOf(write), expected) << "target " << target;
                EXPECT_EQ(std::bit_cast<float>(write.sourceAlpha),
                          target == 1 || target == 2 ? kInputs[0][3] : 0.0f)
                    << "target " << target;
            }
        });
    }
}

// The client's state may ask for values at each sample, which whole pixels don't have.
TEST(OpenGLPixelPhases, InterpolateWhatTheirStateDecides)
{
    constexpr uint32_t kInput = 4, kFogInput = 3, kFogChannel = 2;
    for (const Usage usage : {Usage::Color, Usage::TextureCoordinate, Usage::FogFactor})
        for (const Mode mode : {Mode::Linear, Mode::LinearSample, Mode::LinearNoPerspectiveSample}) {
            SCOPED_TRACE(testing::Message()
                         << "usage " << static_cast<int>(usage) << ", mode " << static_cast<int>(mode));
            PixelClient::InputState state = {};
            state.colorInterpolation = state.textureInterpolation = state.fogInterpolation = mode;
            state.appliesFog = usage == Usage::FogFactor;
            state.fogInput = kFogInput;
            state.fogVariant = kFogChannel;
            PhaseClient client("Move o1 = v4", "Move o0 = v4");
            for (CPixelShaderIfc* part : {client.program, client.phase})
                part->DeclareInput(kInput, usage, 0, Mask::XYZW, Mode::Default);
            client.NoteAttribute(kInput);
            client.inputs[kInput] = {Plane{1, 0, 0}, Plane{0, 1, 0}, Plane{1, 1, 1}, Plane{2, 1, 3}};
            client.inputs[kFogInput][kFogChannel] = {.constant = 1}; // leaves colours as they are
            const bool isLinear = mode == Mode::LinearNoPerspectiveSample;
            client.ForEachKernel(state, [&](const auto& writes) {
                EXPECT_FALSE(client.output->core->runsPerSample);
                for (const auto& [place, write] : writes) {
                    const auto& [target, pixel, sample] = place;
                    const TestTools::InterpolationRequest weights{
                        .mode = 1, .isLinear = isLinear, .position = sample, .pixel = pixel};
                    const std::array<float, 2> at = target == 0
                                                        ? std::array{std::bit_cast<float>(weights.Weight(0)),
                                                                     std::bit_cast<float>(weights.Weight(1))}
                                                        : PixelClient::PositionOf(pixel, isLinear ? 3 : 0);
                    for (uint32_t c = 0; c < 4; ++c)
                        EXPECT_EQ(ColorOf(write)[c], client.inputs[kInput][c].At(at))
                            << "target " << target << ", pixel " << pixel << ", sample " << sample;
                }
            });
        }
}

} // namespace
} // namespace OXA
