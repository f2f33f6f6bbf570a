// What the client's state adds to the programs of Direct3D 9.
#include "frontend/direct3d9_client.h"
#include "profiling_info.h"
#include "shared/environment.h"

#include <cmath>
#include <random>

namespace OXA::TestTools {
namespace {

using P = SampleParameter;

// Compiles short shader programs with one piece of client state changed at a time, runs them on
// simulated vertices or pixels, and compares what comes out with values worked out by hand. A test
// places inputs and state first and compiles next, because the state goes into the compiled
// kernels; then it reads colors, clip distances or the requests made to the samplers. The client
// is shared within a test, so state set in one loop pass stays until something overwrites it. Each
// test and family gets a new fixture.
class Direct3D9State : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    Direct3D9Client client{GetParam()};

    // Register c1 holds ones, so multiplying by it leaves a value unchanged, while the nines in c0
    // spoil the result if the wrong register is read.
    Direct3D9State() { client.vertices.buffers[0] = {{9, 9, 9, 9}, {1, 1, 1, 1}}; }
    // Gives each component only a constant term, so the expected value doesn't depend on the
    // pixel. Tests that need upper and lower pixels to differ write planes of their own.
    void PlaceInput(uint32_t reg, const Vec4& value)
    {
        for (uint32_t c = 0; c < 4; ++c)
            client.pixels.inputs[reg][c] = {.constant = value[c]};
    }
    // What a pixel asks the samplers for.
    std::vector<SampleRequest> Requests(unsigned kernel = 0)
    {
        // Requests pile up over runs, so older ones are dropped before this kernel runs.
        client.pixels.units.samples.clear();
        const size_t pixels = client.RunPixels(kernel).size();
        const std::vector<SampleRequest>& all = client.pixels.units.samples;
        std::vector<SampleRequest> requests;
        // Each sampling instruction leaves one request per pixel, so stepping by the pixel count
        // takes the first pixel's request of each. With 8 pixels and 2 instructions, entries 0 and
        // 8 are kept. The step comes from the written pixels, so it fits only programs that
        // discard none, and the test for zero prevents an endless loop when nothing is written.
        for (size_t i = 0; i < all.size() && pixels; i += pixels)
            requests.push_back(all[i]);
        return requests;
    }
    // Sets up two sets of coordinates and four textures of equal scale. Dividing a request's
    // component, read as a float, by 256 therefore predicts the texel's channel.
    void PlaceTextures()
    {
        // The last component is a power of two, so projection is exact: 0.5 / 4 = 0.125 and 0.25 /
        // 4 = 0.0625. The third, 2, serves as the reference of comparisons.
        PlaceInput(5, {0.5f, 0.25f, 2, 4});
        // Dividing by the third component gives (3, 2), by the fourth (0.375, 0.25), so a result
        // shows which divisor was used.
        PlaceInput(6, {0.75f, 0.5f, 0.25f, 2});
        for (uint32_t i = 0; i < 4; ++i)
            client.pixels.units.textures[kFirstResource + i] = {.scale = 1.0f / 256};
    }
};

// Builds the request a test expects. Resource and sampler both follow from the stage, and
// parameters that aren't listed keep the value a new request starts with.
SampleRequest Ask(SampleOperation operation, uint32_t stage, std::vector<std::pair<P, float>> parameters,
                  SampleLevel level = SampleLevel::Implicit)
{
    SampleRequest request{operation, level, kFirstResource + stage, stage};
    for (const auto& [parameter, value] : parameters)
        request.Set(parameter, value);
    return request;
}

TEST_P(Direct3D9State, PlanesClipWhatTheProgramWrites)
{
    // Planes 0, 2 and 5 are the enabled ones; the others hold nines, so that using a disabled
    // plane changes the distances.
    client.planes = {{1, 0, 0, 0}, {9, 9, 9, 9}, {0, 1, 0, -1}, {9, 9, 9, 9}, {9, 9, 9, 9}, {0.5f, 0, 1, 2}};
    client.vertices.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{5, 6, 7, 1}};
    // Bits 0, 2 and 5. Their distances are packed without gaps into the first three components,
    // hence the mask 0b0111 below.
    client.vertexState.clipPlanes = 0b10'0101;
    // The position is written in the main program, inside a subroutine, and in a model 3 output
    // declared after one with usage index 1. Clipping must take the final value of position 0: the
    // decoy in o0 has its components reversed and would give other distances.
    for (const std::string text :
         {"vs_1_1; dcl_position v0; mul oPos, v0, c1",
          "vs_2_0; dcl_position v0; call l0; ret; label l0; mov oPos, v0; ret",
          "vs_3_0; dcl_position v0; dcl_position1 o0; dcl_position o3; mov o0, v0.wzyx; mov o3, v0"}) {
        SCOPED_TRACE(text);
        ASSERT_TRUE(client.Compile(text));
        EXPECT_EQ(client.clipPlanes->registers, 3);
        EXPECT_EQ(client.VertexRecord().clipDistances, 0b0111);
        const Vertices vertices = client.RunVertices();
        const Vec4 first = vertices.registers[0].at(2), second = vertices.registers[1].at(2);
        // For (1, 2, 3, 4): plane 0 gives 1, plane 2 gives 2 - 4 = -2, and plane 5 gives 0.5 + 3 +
        // 8 = 11.5.
        EXPECT_EQ((std::array{first[0], first[1], first[2]}), (std::array{1.0f, -2.0f, 11.5f}));
        EXPECT_EQ((std::array{second[0], second[1], second[2]}), (std::array{5.0f, 5.0f, 11.5f}));
    }
}

TEST_P(Direct3D9State, FogHidesTheFirstColor)
{
    const Vec4 fog = client.fogColor = {0.125f, 0.25f, 1, 0};
    // The first two numbers are start and slope of the linear modes, the third is the exponential
    // density, and the fourth is used squared: 0.5 * 0.5 = 0.25 in the third formula.
    client.fogParameters = {1.25f, 0.75f, 1.5f, 0.5f};
    using Factor = float (*)(float distance);
    // Indexed by mode - 1. Modes 4 and 5 share a formula and differ only in where the distance
    // comes from.
    constexpr Factor kFactors[] = {[](float x) { return x; }, [](float x) { return std::exp2(-1.5f * x); },
                                   [](float x) { return std::exp2(-0.25f * x * x); },
                                   [](float x) { return 1.25f - 0.75f * x; },
                                   [](float x) { return 1.25f - 0.75f * x; }};
    constexpr uint32_t kFogInput = 4, kFree = 1; // where the program has another one
    PlaceInput(2, {0.5f, 0.5f, 0.5f, 0.5f});
    for (const std::string text :
         {"ps_1_1; mul r0, v0, c1", "ps_2_0; dcl v0; mov oC0, v0",
          "ps_3_0; dcl_color v0; dcl_fog v2.x; mov oC0, v0",
          "ps_3_0; dcl_color v0; dcl_texcoord v2.xyz; dcl_fog v2.w; mov oC0, v0",
          "ps_3_0; dcl_color v0; dcl_fog1 v2; add r0, v0, v2; sub oC0, r0, v2",
          "ps_3_0; dcl_color v0; dcl_texcoord v2; add r0, v0, v2; sub oC0, r0, v2"}) {
        // Programs with an "add" use v2 for something other than fog, and subtract it again so
        // that the color stays 0.5. The one with ".w" has fog in the last component of a register
        // shared with a texture coordinate.
        const bool isTaken = text.find("add") != std::string::npos,
                   isPacked = text.find(".w") != std::string::npos;
        // The components beside a packed factor are 2, so reading the wrong one shows up as a
        // different blend.
        PlaceInput(isTaken ? kFree : kFogInput, isPacked ? Vec4{2, 2, 2, 0.375f} : Vec4{0.375f, 0, 0, 0});
        // The usual place now belongs to the program's own input. Its 2 would clamp to a factor of
        // 1 in mode 1 and 0 in mode 5 if it were mistaken for fog.
        if (isTaken)
            PlaceInput(kFogInput, {2, 2, 2, 2});
        for (uint32_t mode = 1; mode <= 5; ++mode)
            for (const uint32_t source : {0u, 3u}) {
                SCOPED_TRACE(testing::Message() << text << ", mode " << mode << ", source " << source);
                client.pixelState.fogMode = mode;
                client.pixelState.fogSource = source;
                ASSERT_TRUE(client.Compile(text));
                EXPECT_EQ(client.offsets->registers, 1);
                for (const PixelWrite& write : client.RunPixels(0)) {
                    // Modes 1 and 5 use the interpolated 0.375; modes 2 to 4 measure each pixel,
                    // by w for source 3 and by depth for source 0.
                    const float distance = mode == 1 || mode == 5 ? 0.375f
                                           : source == 3          ? PixelThreads::WOf(write.pixel)
                                                                  : PixelThreads::DepthOf(write.pixel);
                    // The linear formula exceeds 1 for distances below 1/3, so the clamp matters.
                    // With the input 0.375, mode 5 gives 1.25 - 0.28125 = 0.96875, and red becomes
                    // 0.96875 * 0.5 + 0.03125 * 0.125 = 0.48828125.
                    const float factor = std::clamp(kFactors[mode - 1](distance), 0.0f, 1.0f);
                    // Only the three color components are blended with the fog; alpha isn't
                    // compared here.
                    for (uint32_t c = 0; c < 3; ++c)
                        EXPECT_NEAR(ColorOf(write)[c], factor * 0.5f + (1 - factor) * fog[c], 1e-5f);
                }
            }
    }
}

TEST_P(Direct3D9State, CoordinatesAreInterpolatedAsTheClientWants)
{
    constexpr uint32_t kFlat = 0, kPerspective = 1, kFirstOfPositions = kPerspective;
    // Indexed by the interpolation minus 1, since 0 is flat and has no position. The order isn't
    // ascending: interpolation 3 reads kind 3, but 5 reads kind 2.
    constexpr uint32_t kKinds[] = {0, 1, 3, 4, 2, 5}; // of positions
    // The slopes along x and y differ, so evaluating at another position of the pixel gives
    // another value.
    const Plane plane = {0.5f, 0.25f, 1};
    client.pixels.inputs[5].fill(plane);
    for (const std::string text : {"ps_1_4; texcrd r0.rgb, t0; mov_d8 r0, r0", "ps_2_0; dcl t0; mov oC0, t0",
                                   "ps_3_0; dcl_texcoord v3; mov oC0, v3"})
        for (const uint32_t interpolation : {0u, 1u, 2u, 3u, 4u, 5u, 6u, 7u, 1000u, ~0u}) {
            SCOPED_TRACE(testing::Message() << text << ", interpolation " << interpolation);
            client.pixelState.textureInterpolation = interpolation;
            ASSERT_TRUE(client.Compile(text));
            // Values 0 to 6 are known. Larger ones, here 7, 1000 and the largest integer, must act
            // like perspective, which also keeps the index into kKinds within its six entries.
            const uint32_t known = interpolation <= std::size(kKinds) ? interpolation : kPerspective;
            for (unsigned kernel = 0; kernel < 3; ++kernel)
                for (const PixelWrite& write :
                     client.HasKernel(kernel) ? client.RunPixels(kernel) : std::vector<PixelWrite>()) {
                    const float value = known == kFlat ? plane.Flat()
                                                       : plane.At(PixelThreads::PositionOf(
                                                             write.pixel, kKinds[known - kFirstOfPositions]));
                    // The model 1 program divides by 8 and its output is clamped to 0 to 1, so the
                    // expected value goes through the same two steps.
                    EXPECT_NEAR(ColorOf(write)[0], text[3] == '1' ? std::clamp(value / 8, 0.0f, 1.0f) : value,
                                1e-5f)
                        << "pixel " << write.pixel;
                }
        }
}

TEST_P(Direct3D9State, StagesDivideTheirCoordinates)
{
    PlaceTextures();
    const struct
    {
        // Transform 0x40 divides by the third coordinate and 0x60 by the fourth. In the ps_0_0
        // programs the modifiers in the text do this while the transform stays 0.
        std::string text;
        uint32_t transform;
        std::vector<std::pair<P, float>> expected; // of stage 1
    } kCases[] = {
        {"ps_1_1; tex t1; mov r0, t1", 0, {{P::U, 0.75f}, {P::V, 0.5f}}},
        {"ps_1_1; tex t1; mov r0, t1", 0x40, {{P::U, 3}, {P::V, 2}}},
        {"ps_1_1; tex t1; mov r0, t1", 0x60, {{P::U, 0.375f}, {P::V, 0.25f}}},
        {"ps_1_1; tex t1; mov r0, t1", 0x30, {{P::U, 0.75f}, {P::V, 0.5f}}}, // means nothing
        // With the matrix of 1, 0, 0, 1, the value (0.5, 0.25) is added to what was divided.
        {"ps_1_1; texcoord t0; texbem t1, t0; mov r0, t1", 0x40, {{P::U, 3.5f}, {P::V, 2.25f}}},
        {"ps_1_1; texcoord t0; texbem t1, t0; mov r0, t1", 0x60, {{P::U, 0.875f}, {P::V, 0.5f}}},
        // Programs made from stages say it themselves, and have the matrix of the stage before.
        {"ps_0_0; texldp t1; mov r0, t1", 0, {{P::U, 0.375f}, {P::V, 0.25f}}},
        {"ps_0_0; texldp t1.xyz; mov r0, t1", 0, {{P::U, 3}, {P::V, 2}}},
        {"ps_0_0; tex t1.xy; mov r0, t1", 0, {{P::U, 0.75f}, {P::V, 0.5f}}},
        {"ps_0_0; texcoord t0; texbem t1, t0; mov r0, t1", 0, {{P::U, 1.75f}, {P::V, 1}}},
        {"ps_0_0; texcoord t0; texbem t1, t0_dw; mov r0, t1", 0, {{P::U, 1.375f}, {P::V, 0.75f}}},
        {"ps_0_0; texcoord t0; texbem t1, t0_dz; mov r0, t1", 0, {{P::U, 4}, {P::V, 2.5f}}},
    };
    // The two matrices differ so that the sum tells whose was used. Stage 1's adds (0.5, 0.25) to
    // the divided place, giving 3 + 0.5 = 3.5; stage 0's adds (1, 0.5), giving 0.75 + 1 = 1.75.
    client.bumpStages[0].matrix = {2, 0, 0, 2};
    client.bumpStages[1].matrix = {1, 0, 0, 1};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text + ", " + std::to_string(c.transform));
        client.pixelState.textureTransforms[1] = c.transform;
        ASSERT_TRUE(client.Compile(c.text));
        const SampleRequest request = Ask(SampleOperation::Sample, 1, c.expected);
        // Texcoord makes no request, so the last one belongs to stage 1 in each case.
        EXPECT_EQ(Requests().back(), request);
        // Masks choose coordinates: the texel is whole.
        for (const PixelWrite& write : client.RunPixels(0))
            for (uint32_t channel = 0; channel < 4; ++channel)
                EXPECT_NEAR(ColorOf(write)[channel], std::bit_cast<float>(request.Component(channel)) / 256,
                            1e-5f);
    }
    // Division also applies without a sampler, and to all four components: (0.75, 0.5, 0.25, 2) /
    // 0.25 = (3, 2, 1, 8). The shift by 8 then brings them into the range of the output.
    client.pixelState.textureTransforms[1] = 0x40;
    ASSERT_TRUE(client.Compile("ps_1_1; texcoord t1; mov_d8 r0, t1"));
    EXPECT_EQ(ColorOf(client.RunPixels(0)[0]), (Vec4{0.375f, 0.25f, 0.125f, 1}));
}

// Random stages beside each other: each divides by its own coordinate, samples or not, and has its own key.
TEST_P(Direct3D9State, StagesHaveTransformsAndKeysOfTheirOwn)
{
    // Divisors are component indices that run parallel to the transforms. Entry 0 is never used,
    // because transform 0 doesn't divide.
    constexpr uint32_t kStages = 4, kTransforms[] = {0, 0x20, 0x40, 0x60}, kDivisors[] = {0, 3, 2, 3};
    constexpr float kKeyedPlace = 0.25f;
    // Only the first coordinate differs. Undivided, the upper row hits the keyed 0.25; divided by
    // the fourth component, the lower row does, as 0.5 / 2 = 0.25; divided by the third, neither
    // does.
    constexpr Vec4 kPlaces[] = {{0.25f, 0.125f, 0.5f, 2}, {0.5f, 0.125f, 0.5f, 2}}; // upper and lower pixels
    PlaceTextures();
    for (uint32_t i = 0; i < kStages; ++i) {
        client.pixels.units.textures[kFirstResource + i].keyed = std::bit_cast<uint32_t>(kKeyedPlace);
        for (uint32_t c = 0; c < 4; ++c)
            client.pixels.inputs[5 + i][c] = PixelThreads::PlaneOfRows(kPlaces[0][c], kPlaces[1][c]);
    }
    // The fixed seed repeats the same programs on each run. Adding or reordering draws below
    // changes all programs that follow.
    std::mt19937 random(1);
    for (uint32_t program = NumberFrom("PROGRAMS", 60); program > 0 && !HasFailure(); --program) {
        std::string text = "ps_1_3";
        Vec4 expected[2] = {};
        bool isDiscarded[2] = {}, readsKeyed = false;
        for (uint32_t i = 0; i < kStages; ++i) {
            // About three quarters of the stages get no key; otherwise too few pixels would
            // survive to have their colors checked.
            const uint32_t transform = random() % 4, key = random() % 3 ? 0 : random() % 4;
            const bool samples = random() % 4 != 0;
            client.pixelState.textureTransforms[i] = kTransforms[transform];
            client.pixelState.colorKeys[i] = key;
            text += (samples ? "; tex t" : "; texcoord t") + std::to_string(i);
            for (uint32_t row = 0; row < 2; ++row) {
                Vec4 place = kPlaces[row];
                // The divisor is read from kPlaces, not from the copy being changed: once the
                // third coordinate has been divided by itself it is 1, and the fourth would then
                // stay undivided.
                for (float& coordinate : place)
                    coordinate /= transform ? kPlaces[row][kDivisors[transform]] : 1;
                if (samples) {
                    const SampleRequest request =
                        Ask(key ? SampleOperation::Instrumented : SampleOperation::Sample, i,
                            {{P::U, place[0]}, {P::V, place[1]}});
                    // Keys 1 and 3 discard texels that match, key 2 those that don't. One
                    // discarding stage is enough to lose the row.
                    isDiscarded[row] |= key && (place[0] == kKeyedPlace) == (key != 2);
                    // A stage that only passes coordinates on never reads its texture, so its key
                    // must not make the program discard.
                    readsKeyed |= key != 0;
                    for (uint32_t c = 0; c < 4; ++c)
                        place[c] = std::bit_cast<float>(request.Component(c)) / 256;
                } else if (!transform) {
                    // An undivided texcoord yields 1 in the last component instead of the
                    // coordinate; a divided one keeps its quotient.
                    place[3] = 1;
                }
                for (uint32_t c = 0; c < 4; ++c)
                    expected[row][c] += place[c] / 8;
            }
        }
        text += "; add r0, t0, t1; add r1, t2, t3; add_d8 r0, r0, r1";
        SCOPED_TRACE(text);
        ASSERT_TRUE(client.Compile(text));
        EXPECT_EQ(client.PixelRecord().discards, readsKeyed); // or the early depth test would be lost
        for (unsigned kernel = 0; kernel < 3; ++kernel) {
            if (!client.HasKernel(kernel))
                continue;
            const std::vector<PixelWrite> writes = client.RunPixels(kernel);
            // Each row holds half of a kernel's pixels, so the count is zero, half or all of the
            // width.
            EXPECT_EQ(writes.size(), PixelThreads::kWidths[kernel] / 2 * (!isDiscarded[0] + !isDiscarded[1]));
            for (const PixelWrite& write : writes) {
                // Pixels come in blocks of 2 * 2, the upper pair first: pixel 5 gives 2 % 2 = 0,
                // upper, and pixel 6 gives 3 % 2 = 1, lower.
                const uint32_t row = write.pixel / 2 % 2;
                EXPECT_FALSE(isDiscarded[row]) << "pixel " << write.pixel;
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_NEAR(ColorOf(write)[c], std::min(expected[row][c], 1.0f), 1e-5f);
            }
        }
    }
}

TEST_P(Direct3D9State, SamplersCompareAndGather)
{
    using enum SampleOperation;
    PlaceTextures();
    // Samplers 1, 2 and 3 each get one kind of state, and sampler 0 stays plain for contrast.
    client.pixelState.compares[1] = client.pixelState.gathers[2] = client.pixelState.ignoresLevels[3] = 1;
    const struct
    {
        // Projection divides the reference too, 2 / 4 = 0.5. A gather adds its half texel after
        // that division, 0.125 + 1 / 128 = 0.1328125, and drops the bias, as does the sampler that
        // ignores levels.
        std::string instruction;
        SampleRequest expected;
    } kCases[] = {
        {"texld r0, t0, s1", Ask(Compare, 1, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Reference, 2}})},
        {"texldp r0, t0, s1", Ask(Compare, 1, {{P::U, 0.125f}, {P::V, 0.0625f}, {P::Reference, 0.5f}})},
        {"texldb r0, t0, s1", Ask(Compare, 1, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Reference, 2}, {P::Bias, 4}},
                                  SampleLevel::Biased)},
        // Textures have 64 * 32 texels: half of one is added.
        {"texld r0, t0, s2", Ask(Gather, 2, {{P::U, 0.5078125f}, {P::V, 0.265625f}})},
        {"texldp r0, t0, s2", Ask(Gather, 2, {{P::U, 0.1328125f}, {P::V, 0.078125f}})},
        {"texldb r0, t0, s2", Ask(Gather, 2, {{P::U, 0.5078125f}, {P::V, 0.265625f}})},
        {"texldb r0, t0, s3", Ask(Sample, 3, {{P::U, 0.5f}, {P::V, 0.25f}})},
        {"texldb r0, t0, s0",
         Ask(Sample, 0, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Bias, 4}}, SampleLevel::Biased)},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.instruction);
        ASSERT_TRUE(client.Compile("ps_2_0; dcl t0; dcl_2d s0; dcl_2d s1; dcl_2d s2; dcl_2d s3;" +
                                   c.instruction + "; mov oC0, r0"));
        EXPECT_EQ(Requests().back(), c.expected);
    }
    // Expects instead of asserting, because a fatal assertion can't return from a lambda that
    // yields a value.
    const auto gathered = [&](const std::string& swizzle) {
        EXPECT_TRUE(
            client.Compile("ps_2_0; dcl t0; dcl_2d s2; texld r0, t0, s2" + swizzle + "; mov oC0, r0"));
        return ColorOf(client.RunPixels(0)[0]);
    };
    const auto [x, y, z, w] = gathered("");
    // The swizzle on the sampler must also reorder the four gathered values.
    EXPECT_EQ(gathered(".wzyx"), (Vec4{w, z, y, x}));
    // Here r2 selects stage 2, whose gather state is still set; the request must be a plain one
    // without the half texel.
    ASSERT_TRUE(client.Compile("ps_1_4; texld r2, t0; mov r0, r2"));
    EXPECT_EQ(Requests().back(), Ask(Sample, 2, {{P::U, 0.5f}, {P::V, 0.25f}})) << "older models don't";
}

// The reference lies behind the coordinates, whichever the program declares.
TEST_P(Direct3D9State, ReferencesNeedNoDeclaration)
{
    PlaceTextures();
    for (const std::string text : {"ps_2_0; dcl t0.xy; dcl_2d s1; texld r0, t0, s1; mov oC0, r0",
                                   "ps_3_0; dcl_texcoord v3.xy; dcl_2d s1; texld r0, v3, s1; mov oC0, r0"})
        for (const bool isCached : {false, true}) {
            SCOPED_TRACE(testing::Message() << text << ", cached: " << isCached);
            // The comparison comes either from the state at compile time or, for a cached kernel,
            // from the modes given to the copy, never from both.
            client.pixelState.compares[1] = !isCached;
            client.pixelState.isCached = isCached;
            ASSERT_TRUE(client.Compile(text));
            if (isCached) {
                const uint32_t modes[16] = {0, 1};
                // The copy replaces output, info and offsets, so the run that follows uses the
                // copied kernel.
                ASSERT_EQ(client.functions.copyCachedPixelShader(client.shader, modes, &client.output,
                                                                 &client.info, &client.offsets),
                          1);
            }
            EXPECT_EQ(Requests().back(),
                      Ask(SampleOperation::Compare, 1, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Reference, 2}}));
        }
}

// Only x and y are declared, yet a negative z must still discard.
TEST_P(Direct3D9State, PixelsAreDiscardedByWholeCoordinates)
{
    for (const float z : {0.25f, -0.25f}) {
        PlaceInput(5, {1, 1, z, 1});
        ASSERT_TRUE(client.Compile("ps_2_0; dcl t0.xy; dcl v0; texkill t0; mov oC0, v0"));
        EXPECT_EQ(client.RunPixels(0).empty(), z < 0);
    }
}

TEST_P(Direct3D9State, TexelsOfTheKeysColorDiscard)
{
    PlaceTextures();
    // Upper pixels read at 0.25 and lower ones at 0.5, which is the keyed value. Keys 1 and 3
    // therefore leave the upper pixels, key 2 the lower ones.
    client.pixels.inputs[5][0] = PixelThreads::PlaneOfRows(0.25f, 0.5f);
    client.pixels.units.textures[kFirstResource + 1].keyed = std::bit_cast<uint32_t>(0.5f);
    for (const std::string text :
         {"ps_1_4; texld r1, t0; mov r0, r1", "ps_2_0; dcl t0; dcl_2d s1; texld r0, t0, s1; mov oC0, r0"})
        for (uint32_t key = 0; key < 4; ++key) {
            // The key belongs to stage 1, though both programs take their coordinates from set 0.
            client.pixelState.colorKeys[1] = key;
            ASSERT_TRUE(client.Compile(text));
            EXPECT_EQ(client.PixelRecord().discards, key != 0);
            for (unsigned kernel = 0; kernel < 2; ++kernel) {
                const std::vector<PixelWrite> writes = client.RunPixels(kernel);
                EXPECT_EQ(writes.size(), PixelThreads::kWidths[kernel] / (key ? 2 : 1));
                for (const PixelWrite& write : writes) {
                    const bool isLower = write.pixel / 2 % 2 != 0;
                    EXPECT_TRUE(key == 0 || isLower == (key == 2)) << text << ", key " << key;
                    SampleRequest request = Ask(key ? SampleOperation::Instrumented : SampleOperation::Sample,
                                                1, {{P::U, isLower ? 0.5f : 0.25f}, {P::V, 0.25f}});
                    EXPECT_EQ(ColorOf(write)[2], std::bit_cast<float>(request.Component(2)) / 256);
                }
            }
        }
}

// One compile serves all states of the samplers.
TEST_P(Direct3D9State, CachedKernelsAreCopiedForOtherSamplers)
{
    using enum SampleOperation;
    PlaceTextures();
    // The final mad depends on all three texels, so none of the samples can be dropped as unused.
    const std::string text = "ps_2_0; dcl t0; dcl t1; dcl_2d s0; dcl_2d s1; dcl_2d s2; texld r0, t0, s0; "
                             "texldb r1, t1, s1; texld r2, t1, s2; mad r0, r0, r1, r2; mov oC0, r0";
    ASSERT_TRUE(client.Compile(text));
    const std::vector<PixelWrite> plain = client.RunPixels(0);

    client.pixelState.isCached = 1;
    ASSERT_TRUE(client.Compile(text));
    for (unsigned kernel = 0; kernel < 2; ++kernel) {
        ASSERT_TRUE(client.HasKernel(kernel));
        const std::vector<PixelWrite> writes = client.RunPixels(kernel);
        // Only as many pixels as the narrow run wrote are compared; a wider kernel may write more.
        for (size_t i = 0; i < plain.size(); ++i)
            EXPECT_EQ(ColorOf(writes.at(i)), ColorOf(plain[i]));
    }
    EXPECT_FALSE(client.Compile()) << "only one compile is cached";

    // One entry per sampler: 0 samples plainly, 1 compares and 2 gathers. Entries not listed are
    // 0.
    const uint32_t modes[16] = {1, 0, 2};
    SCompilerOutputCommon* const before = client.output;
    ASSERT_EQ(client.functions.copyCachedPixelShader(client.shader, modes, &client.output, &client.info,
                                                     &client.offsets),
              1);
    EXPECT_NE(client.output, before);
    EXPECT_EQ(client.info->majorVersion, 2);
    for (unsigned kernel = 0; kernel < 2; ++kernel) {
        std::vector<SampleRequest> requests = Requests(kernel);
        // Requests arrive in the order the kernel makes them, which needn't be that of the
        // program, so they are sorted before being matched.
        std::ranges::sort(requests, {}, &SampleRequest::sampler);
        ASSERT_EQ(requests.size(), 3);
        EXPECT_EQ(requests[0], Ask(Compare, 0, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Reference, 2}}));
        EXPECT_EQ(requests[1],
                  Ask(Sample, 1, {{P::U, 0.75f}, {P::V, 0.5f}, {P::Bias, 2}}, SampleLevel::Biased));
        // Unlike a gather compiled from state, the copied one is expected at the unshifted place,
        // without half a texel.
        EXPECT_EQ(requests[2], Ask(Gather, 2, {{P::U, 0.75f}, {P::V, 0.5f}}));
    }
}

// With the map from its instructions to those of the program.
TEST_P(Direct3D9State, CachedKernelsAreCopiedAsTheyWereMeasured)
{
    SShaderProfilingInfo profiling = {};
    profiling.mode = ProfilingMode::Threads;
    client.profiling = &profiling;
    // Returns the maps by value, because the next compile replaces the output they are read from.
    // Their sizes are in bytes and are converted to counts of words.
    const auto maps = [&](uint8_t isCached) {
        client.pixelState.isCached = isCached;
        EXPECT_TRUE(client.Compile("ps_2_0; dcl t0; add r0, t0, t0; mov oC0, r0"));
        std::vector<std::vector<uint32_t>> all;
        for (uint32_t i = 0; i < std::size(client.output->instructionMaps); ++i) {
            const uint32_t* const map = client.output->instructionMaps[i];
            all.emplace_back(map, map + client.output->instructionMapBytes[i] / sizeof *map);
        }
        return all;
    };
    const std::vector<std::vector<uint32_t>> plain = maps(0);
    // From FamC on, both of the first two maps must be empty; on earlier families at least one has
    // entries. The comparison relies on the order of the enumeration.
    EXPECT_EQ(plain[0].empty() && plain[1].empty(), GetParam() >= RenderCoreFamily::FamC);
    EXPECT_EQ(maps(1), plain);
}

// Whatever the optimizer knows of a place, the message keeps what copies need.
TEST_P(Direct3D9State, CachedKernelsAreCopiedWithConstantPlaces)
{
    using enum SampleOperation;
    PlaceTextures();
    client.pixelState.isCached = 1;
    for (const std::string sample : {"texld", "texldb", "texldl"})
        for (const uint32_t mode : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message() << sample << ", mode " << mode);
            // All but the reference and what comes last is 0.
            ASSERT_TRUE(client.Compile("ps_3_0; def c0, 0, 0, 2, 3; dcl_2d s0; " + sample +
                                       " r0, c0, s0; mov oC0, r0.xzxz")); // two of its components
            const uint32_t modes[16] = {mode};
            ASSERT_EQ(client.functions.copyCachedPixelShader(client.shader, modes, &client.output,
                                                             &client.info, &client.offsets),
                      1);
            // The constant (0, 0, 2, 3) supplies a place of zeros, a reference of 2 and a bias or
            // level of 3. Only mode 1 uses the reference, and a gather takes neither bias nor
            // level, so its request stays at the initial values.
            SampleRequest expected = Ask(mode == 0 ? Sample : mode == 1 ? Compare : Gather, 0, {});
            if (mode != 2 && sample == "texldb") {
                expected.level = SampleLevel::Biased;
                expected.Set(P::Bias, 3.0f);
            }
            if (mode != 2 && sample == "texldl") {
                expected.level = SampleLevel::Given;
                expected.Set(P::Level, 3.0f);
            }
            if (mode == 1)
                expected.Set(P::Reference, 2.0f);
            for (unsigned kernel = 0; kernel < 2; ++kernel)
                if (client.HasKernel(kernel)) {
                    EXPECT_EQ(Requests(kernel).back(), expected);
                }
        }
}

// Repeats each test for each entry of kFamilies, which the fixture receives through GetParam.
INSTANTIATE_TEST_SUITE_P(Generations, Direct3D9State, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
