// What pixel shaders learn of their samples, and inputs at places that the program chooses.
#include "device/compiler.h"
#include "frontend/pixel_client.h"
#include "shared/allocation_failure.h"
#include "shared/il_textures.h"
#include "shared/random_programs.h"

#include <bit>

namespace OXA {
namespace {

using TestTools::ForEachKernel;
using TestTools::InterpolationRequest;
using TestTools::PixelClient;
using TestTools::PixelWrite;
using TestTools::Plane;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Mode = SHADER_INTERPOLATION_MODE;
using Usage = SHADER_USAGE;

using Write = std::function<void(PixelClient&)>;
using Expect = std::function<void(PixelClient&, const PixelWrite&)>;

// Programs that write to o0 and have r0.
void ForEachPixel(const Write& write, const Expect& expect, const PixelClient::InputState* state = nullptr,
                  COMPILER_CLIENT_TYPE rules = COMPILER_CLIENT_TYPE::OpenGL)
{
    // The first lambda runs before the kernels are compiled and the second gets the writes of one
    // kernel. A test that must look at a kernel's pixels together, or run the kernel again, calls
    // TestTools::ForEachKernel itself and then declares its own outputs.
    TestTools::ForEachKernel(
        [&](PixelClient& client) {
            // These come before the test's own part, so its text may use o0 and r0 at once.
            // Further registers, such as r1, are declared by the test in its write function.
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            // Small products get kernels for 32 pixels.
            static_cast<CShaderCompiler*>(client.compiler)->hardware.executionUnits = 5;
            write(client);
        },
        [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            // The expectations run once per pixel written, so a kernel that writes nothing would
            // otherwise pass without a single check.
            EXPECT_FALSE(pixels.empty());
            for (const PixelWrite& pixel : pixels)
                expect(client, pixel);
        },
        state, rules);
}

// How the client counts the lines of its window, and the program those of its positions.
struct Sides
{
    // The window's flag reaches the compiler through State(); the program's has to be set by the
    // test with SetIsYPositionInverted. A test that forgets the second call would see only half of
    // the combinations.
    bool isWindowTurned, isProgramTurned;

    // Two turns cancel each other: {true, true} gives false, as {false, false} does, and y is then
    // expected unchanged. Only a single turn mirrors it.
    bool AreOther() const { return isWindowTurned != isProgramTurned; }
    PixelClient::InputState State() const
    {
        // ForEachPixel takes the address of this state, so callers keep the result in a local
        // variable that outlives the call.
        PixelClient::InputState state = {};
        state.negatesDerivativesY = isWindowTurned;
        return state;
    }
};
// All four combinations, so that the pair in which both sides are turned is tried as well; a
// compiler that looked at one flag alone would fail there.
constexpr Sides kSides[] = {{false, false}, {true, false}, {false, true}, {true, true}};

// Colours are kept as raw bits, and the cast reads them as a float without converting. Tests that
// want the very bits of an answer compare pixel.color directly instead.
float Component(const PixelWrite& pixel, unsigned i) { return std::bit_cast<float>(pixel.color[i]); }

TEST(OpenGLPixelSamples, KnowsTheSampleOfItsThread)
{
    // The flag belongs to the program and must be set before it is compiled, which is why it is
    // part of the write function and not of the state.
    const auto write = [](PixelClient& client, const Sides& sides) {
        client.program->SetIsYPositionInverted(sides.isProgramTurned);
        client.DeclareInput(0, Usage::SampleIndex, Mode::Constant, Mask::X);
        client.DeclareInput(3, Usage::SamplePosition, Mode::Constant, Mask::X | Mask::Y);
        // The three values share one colour: the sample's number goes to x, its position to y and
        // z. With v3.xxyy the y of the destination reads v3.x and its z reads v3.y.
        client.Write(R"(
            UIntToFloat r0.x = v0.xxxx
            Move r0.yz = v3.xxyy
            Move r0.w = 1.0
            Move o0 = r0)");
    };
    for (const Sides& sides : kSides) {
        const PixelClient::InputState state = sides.State();
        const auto expect = [&](PixelClient& client, const PixelWrite& pixel) {
            const unsigned sample = client.SampleOf(pixel.pixel);
            const auto [x, y] = PixelClient::PositionOfSample(sample);
            EXPECT_EQ(Component(pixel, 0), static_cast<float>(sample));
            EXPECT_EQ(Component(pixel, 1), x);
            // Positions count from the pixel's edge, from 0 to 1, so turning the lines round gives
            // 1 - y: 0.25 becomes 0.75. Offsets from the centre, as textures have them further
            // down, change their sign instead.
            EXPECT_EQ(Component(pixel, 2), sides.AreOther() ? 1 - y : y);
            // Both inputs differ between the samples of a pixel, so the compiler must report that
            // the kernel has to run for each of them.
            EXPECT_TRUE(client.output->core->runsPerSample);
        };
        ForEachPixel([&](PixelClient& client) { write(client, sides); }, expect, &state);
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
        // Squares of four pixels alternate between 15, all covered, and 5, where only the left
        // column is. In the second kind the right column runs just for the derivatives.
        client.covered = 0x5F5F5F5F;
    };
    ForEachPixel(write, [](PixelClient& client, const PixelWrite& pixel) {
        // The shift binds tighter than the mask, so this takes the four bits of the pixel's own
        // square: for pixel 6 it shifts by 4 and gets 5.
        const unsigned square = client.covered >> (pixel.pixel & ~3u) & 15;
        const auto uncovered = [&](unsigned i) { return (square >> i & 1) != 0 ? 0.0f : 1.0f; };
        const unsigned row = pixel.pixel & 2;
        // DerivativeX takes one difference for the whole square, that of its pixels 1 and 0. In a
        // square of 5, pixels 0 and 2 both expect 1 - 0 + 0 = 1; in a full square the result is 0.
        // The row is only shown on failure.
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
                // A run for one sample sees just that sample, unless the driver asks for the whole
                // coverage and the family isn't FamA. There the request changes nothing, so both
                // values of seesWhole have the same expectation.
                const bool isLimited =
                    runsPerSample && !(seesWhole && client.family != RenderCoreFamily::FamA);
                // For sample 2 the mask is 1 << 2 = 4, so a coverage of 6 is seen as 4 and one of
                // 3 as 0. Without the limit all bits pass.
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
        // FamA is expected to give 1 whatever the client covers, as the single sample of a running
        // pixel. The other families take no notice of the flag and still show the coverage of the
        // client.
        const uint32_t seen =
            client.family == RenderCoreFamily::FamA ? 1 : PixelClient::SamplesCovered(pixel.pixel);
        EXPECT_EQ(Component(pixel, 0), static_cast<float>(seen));
    });
}

// One way to evaluate an input: the instruction, and a function that tells which interpolation
// request the hardware should get from a pixel in a given column.
struct Evaluation
{
    const char* text; // r1 holds column - 8, 7 - column and the column
    // A plain function pointer, so the lambdas in the table can't capture. Whether the
    // interpolation is linear and which pixel asks is filled in by the test afterwards.
    InterpolationRequest (*request)(int column, bool isUpsideDown);
};

TEST(OpenGLPixelSamples, EvaluatesInputsAnywhere)
{
    // Constant offsets are packed as two signed numbers of four bits, x in the lower ones. (3, -2)
    // becomes 3 | 14 << 4 = 227, as -2 is 14 in four bits; upside down y is 2 and the result 3 | 2
    // << 4 = 35.
    const Evaluation cases[] = {
        {"EvaluateAtOffset r0 = v0, (3, -2, 0, 0)",
         [](int, bool flips) { return InterpolationRequest{.position = 3u | (flips ? 2u : 14u) << 4}; }},
        {"EvaluateAtOffset r0 = v0, r1",
         [](int column, bool flips) {
             // Offsets reach from -8 to 7, so turning -8 round would leave the range. In column 15
             // y is 7 - 15 = -8, and its opposite 8 is limited to 7; in column 0 y is 7 and turns
             // to -7.
             const int y = 7 - column;
             return InterpolationRequest{.mode = 3,
                                         .offset = {static_cast<uint32_t>(column - 8),
                                                    static_cast<uint32_t>(flips ? std::min(-y, 7) : y)}};
         }},
        {"EvaluateAtSample r0 = v0, 5",
         [](int, bool) { return InterpolationRequest{.mode = 1, .position = 5}; }},
        {"EvaluateAtSample r0 = v0, r1.zzzz", // differs from pixel to pixel
         [](int column, bool) {
             // Each column asks for another sample, so a kernel that used the number of its first
             // pixel for all of them would be found out.
             return InterpolationRequest{.mode = 1, .position = static_cast<unsigned>(column)};
         }},
        {"Loop \n If.NonZero r1.z \n EvaluateAtSample r0 = v0, r1.zzzz \n Break \n EndIf \n"
         "EvaluateAtSample r0 = v0, 0 \n Break \n EndLoop",
         [](int column, bool) {
             // Pixels leave the loop at different places: those with a column other than 0 through
             // the If, column 0 after it with sample 0. Both ways end at the sample of the pixel's
             // column, so the expectation equals that without a loop.
             return InterpolationRequest{.mode = 1, .position = static_cast<unsigned>(column)};
         }},
        {"EvaluateAtCentroid r0 = v0", [](int, bool) { return InterpolationRequest{.mode = 2}; }},
    };
    for (const Evaluation& test : cases)
        for (const Mode mode : {Mode::Linear, Mode::LinearNoPerspectiveCentroid, Mode::Constant})
            for (const Sides& sides : kSides) {
                // Only the relation of the two flags matters for the sign of y offsets, so the
                // request functions get this one value and not the sides themselves.
                const bool isUpsideDown = sides.AreOther();
                SCOPED_TRACE(testing::Message() << test.text << ", mode " << static_cast<int>(mode)
                                                << (isUpsideDown ? ", upside down" : ""));
                const auto write = [&](PixelClient& client) {
                    client.program->SetIsYPositionInverted(sides.isProgramTurned);
                    client.DeclareInput(0, Usage::None, mode);
                    client.DeclareInput(1, Usage::Position, Mode::Default);
                    client.program->DeclareTemporaryRegister(1);
                    // A position of 100.5 is cut to 100, from which r1.z gets the column 0 and
                    // r1.x gets -8. Not gives -r1.x - 1, here 7. The numbers -108 and -100 have to
                    // agree with PixelClient::kFirstX, which the expectation subtracts.
                    client.Write(std::string(R"(
                        FloatToInt r1 = v1.xxxx
                        AddInt r1 = r1, (-108, 0, -100, 0)
                        Not r1.y = r1.xxxx)") +
                                 "\n" + test.text + "\nMove o0 = r0");
                    // The components get planes that differ in their first number, from 1 to 4, so
                    // that an answer put into the wrong component can be noticed.
                    for (unsigned i = 0; i < 4; ++i)
                        client.inputs[0][i] = Plane{1.0f + static_cast<float>(i), 0.5f, 4};
                };
                const PixelClient::InputState state = sides.State();
                const auto expect = [&](PixelClient& client, const PixelWrite& pixel) {
                    const unsigned column = PixelClient::PlaceOf(pixel.pixel)[0] - PixelClient::kFirstX;
                    // The table's function gives the place; the rest depends on the mode and the
                    // pixel. Only LinearNoPerspectiveCentroid asks for linear weights, while
                    // Linear keeps its perspective.
                    InterpolationRequest request = test.request(static_cast<int>(column), isUpsideDown);
                    request.isLinear = mode == Mode::LinearNoPerspectiveCentroid;
                    request.pixel = pixel.pixel;
                    for (unsigned i = 0; i < 4; ++i) {
                        const Plane& plane = client.inputs[0][i];
                        const std::array at = {std::bit_cast<float>(request.Weight(0)),
                                               std::bit_cast<float>(request.Weight(1))};
                        // An input of constant interpolation has the same value everywhere, so
                        // each of the instructions must give its flat value and ignore the place
                        // it names.
                        EXPECT_EQ(Component(pixel, i), mode == Mode::Constant ? plane.Flat() : plane.At(at))
                            << "pixel " << pixel.pixel;
                    }
                };
                ForEachPixel(write, expect, &state);
            }
}

TEST(OpenGLPixelSamples, FindsTheSamplesOfTextures)
{
    using Positions = std::vector<std::array<float, 2>>;
    // These are offsets from the pixel's centre and lie between -0.5 and 0.5. The order counts, as
    // the index is the sample's number.
    const Positions two = {{0.25f, 0.25f}, {-0.25f, -0.25f}};
    const Positions four = {{-0.125f, -0.375f}, {0.375f, -0.125f}, {-0.375f, 0.125f}, {0.125f, 0.375f}};
    Positions eight;
    for (unsigned i = 0; i < 8; ++i) {
        // The client's own samples count from the pixel's edge, so half a pixel is taken off to
        // match the tables above: 0.75 becomes 0.25.
        const auto [x, y] = PixelClient::PositionOfSample(i);
        eight.push_back({x - 0.5f, y - 0.5f});
    }
    for (const Positions& positions : {Positions{{0, 0}}, two, four, eight})
        for (const Sides& sides : kSides) {
            const PixelClient::InputState state = sides.State();
            const auto write = [&](PixelClient& client) {
                client.program->SetIsYPositionInverted(sides.isProgramTurned);
                client.DeclareInput(1, Usage::Position, Mode::Default);
                client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                                SHADER_RESOURCE_RETURN_TYPE::Float);
                // The column serves as the sample's number, so one kernel asks for several
                // samples. The resource's swizzle yxzw puts y before x in the answer, which shows
                // whether the swizzle is still applied to a result that is not a texel.
                client.Write(R"(
                    FloatToInt r0.x = v1.x
                    AddInt r0.x = r0.x, -100
                    SamplePosition r0 = t0.yxzw, r0.x
                    Move o0 = r0)");
                client.units.textures[32].SetSamples(static_cast<TestTools::Family>(client.family),
                                                     static_cast<unsigned>(positions.size()));
            };
            const auto expect = [&](PixelClient& client, const PixelWrite& pixel) {
                // Here the program's flag must have no effect, unlike for the positions of its own
                // samples. The window's counts from FamC on; for earlier families the offsets are
                // expected unturned.
                const bool isTurned = sides.isWindowTurned && client.family >= RenderCoreFamily::FamC;
                const unsigned sample = PixelClient::PlaceOf(pixel.pixel)[0] - PixelClient::kFirstX;
                // Numbers beyond the texture's samples give the centre: with two samples, column 2
                // and all later ones expect 0, 0.
                const auto [x, y] = sample < positions.size() ? positions[sample] : std::array{0.0f, 0.0f};
                // Where y is 0 the turned value is -0.0, which still compares equal to 0.
                EXPECT_EQ(Component(pixel, 0), isTurned ? -y : y) << sample;
                EXPECT_EQ(Component(pixel, 1), x);
                EXPECT_EQ(Component(pixel, 2), 0);
            };
            ForEachPixel(write, expect, &state);
        }
}

// Luma lies in the texture itself, both chroma values in a plane that gets the free resource register, or all
// in one texture.
struct Video
{
    static constexpr unsigned kTexture = 32; // in the binding table
    // Bind gives this factor to the textures and ExpectColor applies it to the components it
    // computes. Both must use the same one, or the colours no longer match.
    static constexpr float kScale = 1.0f / 256;
    // The operands after the destination, shared by the tests of video. ExpectColor repeats the
    // coordinates 0.25 and 0.5 and the sampler 3, so a change here needs one there.
    static constexpr const char* kSample = "(0.25, 0.5, 0, 0), t0, s3, 0";

    // The plane's place is the first binding behind the program's own textures: 33 if there is
    // just t0. A program that also declares t1 must pass 34.
    explicit Video(bool hasPlanes, unsigned plane = kTexture + 1) : hasPlanes(hasPlanes), plane(plane)
    {
        // Exactly one of two ways is switched on: a further plane for t0, or conversion of what
        // sampler s3 reads from a single texture. The entries at 3 belong to that sampler, so
        // Declare must keep using s3.
        state.videoPlanes[0] = hasPlanes ? 2 : 0;
        state.videoStandards[3] = 2;
        state.convertsVideo[3] = !hasPlanes;
        state.swapsChroma[3] = !hasPlanes;
    }
    // Takes a program instead of the client, so that a phase can be given the same declarations as
    // the main part.
    static void Declare(CPixelShaderIfc& program)
    {
        program.DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
        program.DeclareSampler(3, {});
    }
    void Bind(PixelClient& client) const
    {
        // The assignment replaces the whole texture and puts its other fields back to their
        // defaults. Changes such as isMapped = false therefore have to come after Bind.
        for (unsigned binding : {kTexture, plane})
            client.units.textures[binding] = {.scale = kScale};
    }
    void ExpectColor(const PixelWrite& pixel) const
    {
        // Recreates the answer the client's texture gives to the expected request. The level is
        // given but left at its default, in line with the level 0 in kSample.
        const auto sampled = [&](unsigned binding, unsigned component) {
            TestTools::SampleRequest request{TestTools::SampleOperation::Sample,
                                             TestTools::SampleLevel::Given, binding, 3};
            request.Set(TestTools::SampleParameter::U, 0.25f).Set(TestTools::SampleParameter::V, 0.5f);
            return std::bit_cast<float>(request.Component(component)) * kScale;
        };
        // With planes, luma is the first component of the texture and the chroma values are the
        // first two of the plane. In a single texture luma is the second component, with u in the
        // first and v in the third.
        const float luma = sampled(kTexture, hasPlanes ? 0 : 1);
        const float u = (hasPlanes ? sampled(plane, 0) : sampled(kTexture, 0)) - 0.5f;
        const float v = (hasPlanes ? sampled(plane, 1) : sampled(kTexture, 2)) - 0.5f;
        // The usual BT.601 conversion for the full range, with chroma centred on 0.5. A luma of
        // 0.5 and a v of 0.75 give a red of 0.5 + 1.402 * 0.25 = 0.8505; chroma of 0.5 leaves all
        // three at luma. Alpha is 1.
        const float colors[] = {luma + 1.402f * v, luma - 0.3441f * u - 0.7141f * v, luma + 1.772f * u, 1};
        // Results outside 0 to 1 are limited as the shader has to limit them. The small tolerance
        // is for rounding, since the shader may do the sums in another order.
        for (unsigned i = 0; i < 4; ++i)
            EXPECT_NEAR(Component(pixel, i), std::clamp(colors[i], 0.0f, 1.0f), 1e-6f) << "component " << i;
    }

    const bool hasPlanes;
    const unsigned plane;
    // Tests hand its address to the compiler, so the Video object has to live until the last
    // kernel is compiled.
    PixelClient::InputState state = {};
};

TEST(OpenGLPixelSamples, HaveTheColorsOfVideo)
{
    for (const bool hasPlanes : {true, false}) {
        const Video video(hasPlanes);
        const auto write = [&](PixelClient& client) {
            Video::Declare(*client.program);
            client.Write(std::string("SampleLevel o0 = ") + Video::kSample);
            video.Bind(client);
        };
        ForEachPixel(
            write, [&](PixelClient&, const PixelWrite& pixel) { video.ExpectColor(pixel); }, &video.state);
    }
}

// Of all planes, and only to pixels that ask. The colour replaces what chooses the answer's place.
TEST(OpenGLPixelSamples, TellWhetherVideoIsMapped)
{
    // What x0[0] holds before the sample. Pixels that don't ask must still show it, so it has to
    // equal the 7 in the program's text.
    constexpr uint32_t kOld = 7;
    // The value changes its sign across the pixels, so some of them ask and others don't within
    // the same kernel.
    const Plane value{1, -1, 0};
    for (const bool hasPlanes : {true, false})
        for (const unsigned unmapped : {0u, Video::kTexture, Video::kTexture + 1}) {
            const Video video(hasPlanes);
            PixelClient client(RenderCoreFamily::FamD);
            Video::Declare(*client.program);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.program->DeclareTemporaryRegister(1);
            client.program->DeclareIndexedTemporaryArray(0, 2);
            client.DeclareInput(0, Usage::None, Mode::Linear);
            // r1 is both the colour's destination and the index of the status's. It is 0 on entry,
            // so the status belongs in x0[0].y; an index read after the colour arrived would point
            // elsewhere. The mask turns a status with all bits set into 255 and leaves the old 7
            // as it is.
            client.Write(R"(
                Move r1 = 0
                MoveInt x0[0] = 7
                CompareFloat.Less p0 = v0.x, 0
                (p0) SampleLevel.status r1, x0[r1.x].y = )" +
                         std::string(Video::kSample) + R"(
                And r0.y = x0[0].y, 255
                UIntToFloat o0 = r0.y)");
            ASSERT_TRUE(client.Compile(&video.state));
            client.inputs[0] = {value, Plane{}, Plane{}, Plane{}};
            video.Bind(client);
            // Zero means that every texture is mapped, which can't be mistaken for a binding as
            // those used here start at 32.
            if (unmapped != 0)
                client.units.textures[unmapped].isMapped = false;
            // With planes, either missing texture makes the answer 0. Without them binding 33
            // isn't read, so unmapping it must still give 255, and only 32 counts.
            const bool isMapped = unmapped == 0 || (!hasPlanes && unmapped != Video::kTexture);
            for (unsigned kernel = 0; kernel < 3 && client.HasKernel(kernel); ++kernel)
                for (const PixelWrite& pixel : client.Run(kernel)) {
                    // The same test as the program's comparison, made with the weights of the
                    // pixel's position, tells which pixels were to replace the 7.
                    const bool asks = value.At(PixelClient::PositionOf(pixel.pixel, 0)) < 0;
                    EXPECT_EQ(Component(pixel, 0), asks ? 255 * isMapped : kOld);
                }
        }
}

TEST(OpenGLPixelSamples, DriversMayAskWhichTexturesAreCompared)
{
    for (const bool isAsked : {false, true}) {
        TestTools::Device device{TestTools::PlatformOf(RenderCoreFamily::FamC)};
        device.adapter.workaroundOverrides = isAsked;
        PixelClient client(device);
        // Textures 2 and 40 are compared and fall into different words of the report, while 3 is
        // only sampled and must stay out of it.
        for (const uint32_t texture : {2, 3, 40})
            client.program->DeclareResource(texture, SHADER_RESOURCE_TYPE::Texture2D,
                                            SHADER_RESOURCE_RETURN_TYPE::Float);
        client.program->DeclareSampler(0, {});
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        // All three use the same sampler, so the report has to follow from the instruction and
        // can't be derived from which sampler is used.
        client.Write(R"(
            SampleCompare o0.x = 0, t2, s0, 0
            Sample o0.y = 0, t3, s0
            GatherCompare o0.zw = 0, t40, s0, 0)");
        ASSERT_TRUE(client.Compile());
        const SCompilerOutputCommon& common = client.output->core->common;
        // One bit per texture, 32 to a word: t2 is bit 2 of the first, value 4, and t40 is bit 8
        // of the second, value 256. If the driver doesn't ask, both words must stay 0.
        EXPECT_EQ(common.comparedResources[0], isAsked ? 1u << 2 : 0);
        EXPECT_EQ(common.comparedResources[1], isAsked ? 1u << (40 - 32) : 0);
    }
}

// Also those of a part that runs for each sample, which has a texture that the rest doesn't know.
TEST(OpenGLPixelSamples, HaveTheColorsOfVideoInPhases)
{
    for (const bool hasPlanes : {true, false}) {
        // The phase's t1 takes binding 33, so the chroma plane moves to 34 for both parts,
        // although the main part never declares t1.
        const Video video(hasPlanes, Video::kTexture + 2);
        PixelClient client(RenderCoreFamily::FamD);
        CPixelShaderIfc* const phase = client.AddPhase();
        phase->DeclareResource(1, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
        for (CPixelShaderIfc* part : {client.program, phase}) {
            // The main part writes o0 and the phase o1, so neither overwrites the other's colour.
            const uint32_t target = part == phase;
            Video::Declare(*part);
            part->DeclareOutput(target, Usage::Color, target, SHADER_MASK::XYZW);
            EXPECT_EQ(TestTools::AddProgram(*part, "SampleLevel o" + std::to_string(target) + " = " +
                                                       Video::kSample),
                      ErrorCode::Success);
        }
        ASSERT_TRUE(client.Compile(&video.state));
        video.Bind(client);
        // Four samples in the target make the phase run four times for every pixel.
        client.units.textures[PixelClient::kFirstTarget] = {.samples = 4};
        for (unsigned kernel = 0; kernel < 3 && client.HasKernel(kernel); ++kernel) {
            const std::vector<PixelWrite> pixels = client.Run(kernel);
            // The main part writes each pixel once and the phase once per sample, so there are 1 +
            // 4 writes for each: a kernel for 16 pixels makes 80. Without this count, a phase that
            // ran too rarely would go unnoticed.
            EXPECT_EQ(pixels.size(), 5 * client.width);
            for (const PixelWrite& pixel : pixels)
                video.ExpectColor(pixel);
        }
    }
}

// The sampler compares the colour, here that of the coordinate, with one of its state.
TEST(OpenGLPixelSamples, KeepTheirPixelForItsColor)
{
    constexpr unsigned kTexture = 32; // in the binding table
    // The first coordinate at the pixel's centre, which is also the first component of the colour
    // the sampler compares here.
    const auto colorOf = [](PixelClient& client, unsigned pixel) {
        return client.inputs[0][0].At(PixelClient::PositionOf(pixel, 0));
    };
    const auto write = [&](PixelClient& client) {
        client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
        client.program->DeclareSampler(3, {});
        client.DeclareInput(0, SHADER_USAGE::None, SHADER_INTERPOLATION_MODE::Linear);
        for (uint32_t target : {0, 1})
            client.program->DeclareOutput(target, SHADER_USAGE::Color, target, SHADER_MASK::XYZW);
        client.Write("SampleInstrumented o0 = v0, t0, s3\nMove o1 = 1.0");
        // The inputs have to be set before the key, because colorOf reads them. The key is the
        // colour of pixel 3, so at least this pixel matches it.
        client.inputs[0] = {Plane{1, -1, 0}, Plane{1, 0, 0}, Plane{}, Plane{}};
        client.units.textures[kTexture].keyed = std::bit_cast<uint32_t>(colorOf(client, 3));
    };
    // The check needs the kernel's pixels as a set: a pixel that was dropped has no write of its
    // own that could be looked at.
    ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
        EXPECT_TRUE(client.output->core->discards);
        uint32_t written = 0, expected = 0, last = 0;
        for (const PixelWrite& pixel : pixels) {
            // The second target tells which pixels survive, as its colour doesn't depend on the
            // sample. Every write counts for the last pixel, whatever its target.
            if (pixel.binding != PixelClient::kFirstTarget)
                written |= 1u << pixel.pixel;
            last = std::max(last, pixel.pixel);
        }
        // The bound is rounded up to a full group of eight, so a last pixel of 12 checks up to 15.
        // Matching pixels behind the last one written are then still expected, and their loss is
        // found.
        for (unsigned i = 0; i <= (last | 7); ++i)
            if (colorOf(client, i) == colorOf(client, 3))
                expected |= 1u << i;
        EXPECT_EQ(written, expected);
    });
}

// Samplers of later products hand it to the target themselves. Pixels that only run for the derivatives of
// their neighbours get no colour.
TEST(OpenGLPixelSamples, BecomeTheColor)
{
    using enum TestTools::SampleParameter;
    using TestTools::SampleLevel;
    using TestTools::SampleOperation;
    using TestTools::SampleRequest;
    constexpr unsigned kTexture = 32; // in the binding table
    struct Case
    {
        const char* program;
        SampleRequest request;
    };
    // The cases differ in how the level is chosen and in how much a message carries. The
    // comparison with gradients has the most operands and so runs out of room first.
    const Case cases[] = {
        {"SampleLevel o0 = (0.25, 0.5, 0, 0), t0, s3, 0",
         {SampleOperation::Sample, SampleLevel::Given, kTexture, 3}},
        {"Sample o0 = (0.25, 0.5, 0, 0), t0, s3",
         {SampleOperation::Sample, SampleLevel::Implicit, kTexture, 3}},
        {"SampleCompareGradient o0 = (0.25, 0.5, 0, 0), t0, s3, (0, 0, 0, 0), (0, 0, 0, 0), 0.75",
         SampleRequest{SampleOperation::Compare, SampleLevel::Gradients, kTexture, 3}.Set(Reference, 0.75f)},
    };
    for (const Case& c : cases) {
        const auto write = [&](PixelClient& client) {
            // Chips of the first steps do this for eight pixels only.
            static_cast<CShaderCompiler*>(client.compiler)
                ->flags.workarounds.Set(Workaround::OnlyPackedAtSimd16, false);
            client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                            SHADER_RESOURCE_RETURN_TYPE::Float);
            client.program->DeclareSampler(3, {});
            client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
            client.Write(c.program);
            client.units.textures[kTexture] = {};
            // Pixel 3 alone isn't covered, so it runs only to give its neighbours their
            // derivatives.
            client.covered = 0xFFFFFFF7;
        };
        const auto expect = [&](PixelClient& client, const PixelWrite& pixel) {
            const bool hasGradients = c.request.level == SampleLevel::Gradients;
            if (hasGradients && client.family == RenderCoreFamily::FamA) // which knows no such comparison
                return;
            SampleRequest request = c.request;
            request.Set(U, 0.25f).Set(V, 0.5f);
            // Bits are compared and not floats, because the sampler's answer must reach the target
            // without any change.
            for (unsigned i = 0; i < 4; ++i)
                EXPECT_EQ(pixel.color[i], request.Component(i));
            EXPECT_TRUE(pixel.isLastTarget);
            if (hasGradients && client.width != 8) // for more, messages have no room
                return;
            const ProductFamily product = static_cast<CShaderCompiler*>(client.compiler)->platform.product;
            // A direct answer takes one message for sampling and writing together. Otherwise there
            // is one for each, two in all, and kernels for 32 pixels do both in halves, which
            // makes four.
            const bool isDirect = product >= ProductFamily::TUL && client.width != 32;
            EXPECT_EQ(client.units.messages.size(), isDirect ? 1u : client.width == 32 ? 4u : 2u);
        };
        ForEachPixel(write, expect);
    }
}

// Samplers can't turn it round.
TEST(OpenGLPixelSamples, BecomeTheColorInAnotherOrder)
{
    static constexpr unsigned kTexture = 32; // in the binding table
    const auto write = [](PixelClient& client) {
        client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
        client.program->DeclareSampler(3, {});
        // The move reverses all four components, so red must come from the sampler's alpha. If the
        // sampler wrote to the target itself, the order would be lost, and the check against
        // component 3 - i would fail.
        client.Write("Sample r0 = (0.25, 0.5, 0, 0), t0, s3 \n Move o0 = r0.wzyx");
        client.units.textures[kTexture] = {};
    };
    const auto expect = [](PixelClient&, const PixelWrite& pixel) {
        TestTools::SampleRequest request{TestTools::SampleOperation::Sample, TestTools::SampleLevel::Implicit,
                                         kTexture, 3};
        request.Set(TestTools::SampleParameter::U, 0.25f).Set(TestTools::SampleParameter::V, 0.5f);
        for (unsigned i = 0; i < 4; ++i)
            EXPECT_EQ(pixel.color[i], request.Component(3 - i));
    };
    ForEachPixel(write, expect);
}

// A target of integers would take them for numbers.
TEST(OpenGLPixelColors, AreHalvesOnlyWhereTheProgramWritesSuch)
{
    constexpr unsigned kHasHalves = 30; // bit of the message's descriptor
    // The last of several may have another output's number, and an offset.
    const std::pair<std::string, uint32_t> outputs[] = {{"o0", 0}, {"o1[1]", 2}};
    for (const auto& [name, last] : outputs)
        for (const bool isHalf : {true, false}) {
            const auto write = [&](PixelClient& client) {
                client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                                SHADER_RESOURCE_RETURN_TYPE::Float);
                client.program->DeclareSampler(3, {});
                for (uint32_t i = 0; i <= last; ++i)
                    client.program->DeclareOutput(i, SHADER_USAGE::Color, i, SHADER_MASK::XYZW);
                client.program->DeclareTemporaryRegister(0);
                client.program->DeclareTemporaryRegister(1);
                client.Write("SampleLevel r0 = (0.25, 0.5, 0, 0), t0, s3, 0");
                // The sum lies between the sampler and the outputs, so the colours come from a
                // register of halves and not straight from a sample.
                client.Write("AddFloat half r1 = half r0, half r0");
                // The earlier outputs are halves in both variants. The last message must therefore
                // be judged by its own output and can't borrow the answer from the others.
                for (uint32_t i = 0; i < last; ++i)
                    client.Write("Move half o" + std::to_string(i) + " = half r1");
                client.Write((isHalf ? "Move half " : "Move ") + name + " = half r1");
                client.units.textures[32] = {};
            };
            ForEachPixel(write, [&](PixelClient& client, const PixelWrite&) {
                // The last message of the thread is the write of the last target, the one whose
                // kind the loop varies.
                const auto& message = client.units.messages.back();
                // The bit is set only if the program writes halves, the family is FamC or later
                // and the client has halfSpacing 2. In every other case it must be clear, even if
                // the value came from a register of halves.
                EXPECT_EQ(message.Field(kHasHalves, kHasHalves),
                          isHalf && client.family >= RenderCoreFamily::FamC && client.halfSpacing == 2);
            });
        }
}

// --- Centroids that the hardware gets wrong. Direct3D's drivers want them right.

float Evaluate(const PixelClient& client, const std::array<float, 2>& weights)
{
    // Only the first component of input 0 is looked at, so the tests of centroids set no more than
    // that plane.
    return client.inputs.at(0)[0].At(weights);
}
std::array<float, 2> WeightsAtSample(unsigned pixel, unsigned sample, bool isLinear)
{
    // Mode 1 names a sample by its number, as in the test of EvaluateAtSample. The weights come as
    // bits and are turned into floats for Plane::At.
    const InterpolationRequest request{.mode = 1, .isLinear = isLinear, .position = sample, .pixel = pixel};
    return {std::bit_cast<float>(request.Weight(0)), std::bit_cast<float>(request.Weight(1))};
}

TEST(PixelCentroids, AreTheFirstCoveredSample)
{
    for (const Mode mode :
         {Mode::LinearCentroid, Mode::LinearNoPerspectiveCentroid, Mode::Linear, Mode::LinearNoPerspective})
        for (const bool isOn : {true, false}) {
            // Inputs that are already centroids are simply moved; the others reach their centroid
            // through the instruction. Both ways must lead to the same sample where the shader
            // computes it.
            const bool isEvaluated = mode == Mode::Linear || mode == Mode::LinearNoPerspective;
            const auto write = [&](PixelClient& client) {
                client.DeclareInput(0, Usage::None, mode);
                client.Write(isEvaluated ? "EvaluateAtCentroid o0 = v0" : "Move o0 = v0");
                client.inputs[0][0] = Plane{1, 0.5f, 4};
            };
            const auto expect = [&](PixelClient& client, const std::vector<PixelWrite>&) {
                const bool isComputed = client.family == RenderCoreFamily::FamB;
                const bool isLinear =
                    mode == Mode::LinearNoPerspectiveCentroid || mode == Mode::LinearNoPerspective;
                // The kernel is compiled once and the driver decides by a constant whether it
                // corrects centroids. The constants are set here and take effect with RunAgain, so
                // the writes of the first run are ignored.
                client.driverConstants = {Vec4{std::bit_cast<float>(isOn ? 0xFFFFu : 0u)}, Vec4{}};
                for (const PixelWrite& pixel : client.RunAgain()) {
                    const uint32_t samples = PixelClient::SamplesCovered(pixel.pixel);
                    // The starting point is the centroid that the hardware delivers with the
                    // thread. It remains the expected value when FamB's correction is off or no
                    // sample is covered.
                    std::array<float, 2> weights = PixelClient::PositionOf(pixel.pixel, isLinear ? 4 : 1);
                    // The lowest set bit is the first covered sample: a coverage of 6 gives sample
                    // 1. For 0 there is no such sample, and countr_zero would return 32, so that
                    // case is kept out.
                    if (isComputed && isOn && samples != 0)
                        weights = WeightsAtSample(pixel.pixel, std::countr_zero(samples), isLinear);
                    else if (!isComputed && isEvaluated) {
                        // Families other than FamB leave the instruction to the hardware, as a
                        // request of mode 2. Whether the driver's constant is on makes no
                        // difference to them.
                        const InterpolationRequest request{
                            .mode = 2, .isLinear = isLinear, .pixel = pixel.pixel};
                        weights = {std::bit_cast<float>(request.Weight(0)),
                                   std::bit_cast<float>(request.Weight(1))};
                    }
                    EXPECT_EQ(Component(pixel, 0), Evaluate(client, weights)) << "pixel " << pixel.pixel;
                }
            };
            TestTools::ForEachKernel(
                [&](PixelClient& client) {
                    client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                    write(client);
                },
                expect, nullptr, COMPILER_CLIENT_TYPE::Direct3D10);
        }
}

// Of a pixel that only runs for its neighbours there is none.
TEST(PixelCentroids, AreReplacedWhereNothingIsCovered)
{
    constexpr unsigned kSample = 6;
    for (const Mode mode : {Mode::LinearCentroid, Mode::LinearNoPerspectiveCentroid})
        for (const bool takesCentre : {true, false}) {
            const bool isLinear = mode == Mode::LinearNoPerspectiveCentroid;
            const auto expect = [&](PixelClient& client, const std::vector<PixelWrite>&) {
                // Only FamA replaces these centroids. The kernels of the others are still compiled
                // and run once, but nothing is expected of them here.
                if (client.family != RenderCoreFamily::FamA)
                    return;
                // Every other square has pixels that aren't covered: 4 and 7 in the second square,
                // with bits 6, and 13 and 15 in the fourth, with bits 5. Both the left and the
                // right pixel of a pair get to be the missing one.
                client.covered = 0x5F6F5F6F;
                // One of the first two masks is on and the other off: the first chooses the
                // pixel's centre, the second the sample whose number stands in the third constant
                // from bit 4 on, here 6 << 4 = 96.
                client.driverConstants = {Vec4{std::bit_cast<float>(takesCentre ? 0xFFFFu : 0u),
                                               std::bit_cast<float>(takesCentre ? 0u : 0xFFFFu),
                                               std::bit_cast<float>(kSample << 4)},
                                          Vec4{}};
                const auto valueOf = [&](unsigned pixel) {
                    // The kinds of position come in groups: 0 and 3 are the centre with and
                    // without perspective, and the next number is the centroid of the same group.
                    const unsigned kind = isLinear ? 3 : 0;
                    return Evaluate(client, client.covered >> pixel & 1
                                                ? PixelClient::PositionOf(pixel, kind + 1)
                                            : takesCentre ? PixelClient::PositionOf(pixel, kind)
                                                          : WeightsAtSample(pixel, kSample, isLinear));
                };
                // Uncovered pixels write nothing, so their value is seen through the fine
                // derivative of the pair. Pixel 5 expects its own centroid value less the replaced
                // value of pixel 4.
                for (const PixelWrite& pixel : client.RunAgain())
                    EXPECT_EQ(Component(pixel, 0), valueOf(pixel.pixel | 1) - valueOf(pixel.pixel & ~1u))
                        << "pixel " << pixel.pixel;
            };
            TestTools::ForEachKernel(
                [&](PixelClient& client) {
                    client.DeclareInput(0, Usage::None, mode);
                    client.DeclareInput(1, Usage::None, Mode::LinearSample);
                    client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
                    client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
                    client.Write("DerivativeXFine o0 = v0.x \n DerivativeXFine o1 = v0.x");
                    client.inputs[0][0] = Plane{1, 0.5f, 4};
                },
                expect, nullptr, COMPILER_CLIENT_TYPE::Direct3D10);
        }
}

// --- Waiting for memory

// The fences among the messages of a thread; a star for those that answer.
std::string FencesOf(const PixelClient& client)
{
    // Names are added in the order the messages were sent, each with a space behind it, so an
    // expected text such as "memory* sampler " checks order and number as well as kind.
    std::string fences;
    for (const TestTools::Message& message : client.units.messages) {
        const bool isPortFence = message.Field(14, 17) == 7;
        if (message.target == 2 && message.Field(12, 16) == 31)
            fences += "sampler ";
        else if (isPortFence && (message.target == 10 || message.target == 5))
            fences += std::string(message.target == 10 ? "memory" : "texels") +
                      (message.ResponseLength() ? "* " : " ");
    }
    return fences;
}

TEST(OpenGLPixelSamples, WaitsForItsMemoryAccesses)
{
    struct Case
    {
        const char* scope;
        bool hasTexels;
        // The index is the family's distance from FamA, so the order of the entries must be that
        // of the enumeration, and a fifth family needs a fifth entry.
        const char* fences[4]; // by generation
    };
    // Waiting for views needs a fence for texels only on FamA, and only if the program has a typed
    // view. The scope "shared" must send nothing at all.
    const Case cases[] = {
        {"allUavs", false, {"memory ", "memory ", "memory ", "memory "}},
        {"allUavs", true, {"memory* texels* ", "memory ", "memory ", "memory "}},
        {"fence", true, {"", "memory* ", "memory* sampler ", "memory* sampler "}},
        {"shared", true, {"", "", "", ""}},
    };
    for (const Case& test : cases) {
        // Other chips of a generation wait in other ways.
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            PixelClient client(TestTools::Device{TestTools::UsualPlatformOf(family)});
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareUAVRaw(0, false);
            if (test.hasTexels)
                client.program->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D, {}, {},
                                                SHADER_RESOURCE_RETURN_TYPE::Float, false);
            client.Write(std::string("Synchronise.") + test.scope + "\n Move o0 = 1.0");
            ASSERT_TRUE(client.Compile());
            // The messages are recorded while the kernel runs, so FencesOf would find none after
            // compiling alone.
            client.Run(0);
            const int generation = static_cast<int>(family) - static_cast<int>(RenderCoreFamily::FamA);
            EXPECT_EQ(FencesOf(client), test.fences[generation]) << test.scope;
        }
    }
}

// Where pixels choose textures one by one, all of them have the coordinates. Those that missed the call keep
// what an earlier one was given.
TEST(Direct3DPixelSamples, LeavePixelsAloneThatMissACall)
{
    const TestTools::KeptCalls kept(TestTools::KeptCalls::kAll);
    const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    // Pixels with a negative input sample once and end at 100, as a value limited to 50 and then
    // raised to 100 is 100 for any texel. The others skip the If and must return r0.x as the first
    // line set it, untouched by the second call.
    TestTools::ParseIL(R"(
        Move r0.xyz = v0.xxxx
        Call #1
        If.NonZero r1.x
        Sample r2 = r0, t0, s0
        MinimumFloat r2.x = r2.x, 50.0
        MaximumFloat r0.x = r2.x, 100.0
        Call #1
        EndIf
        Move o0 = r0.x
        Return
        Label #1
        CompareFloat.Less r1.x = v0.x, 0.0
        Return)",
                       *list);
    uint32_t kernels = 0, missed = 0;
    for (const RenderCoreFamily family : TestTools::kFamilies) {
        PixelClient client(family, COMPILER_CLIENT_TYPE::Direct3D12);
        client.DeclareInput(0, Usage::None, Mode::Linear);
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::TextureCube,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
        client.program->DeclareSampler(0, {});
        for (const uint32_t reg : {0, 1, 2})
            client.program->DeclareTemporaryRegister(reg);
        for (uint32_t i = 0; i < list->GetInstructionCount(); ++i) {
            CShaderInstruction& il = *list->GetInstruction(i);
            // The parsed text has a plain t0, so its index is marked as differing between pixels
            // here. The token is a copy and has to be set back into the instruction to take
            // effect.
            if (il.GetHeader().opcode == ILOpcode::Sample) {
                SShaderSourceRegisterToken texture = il.GetSourceRegister(1);
                texture.nonUniformIndex = true;
                il.SetSourceRegister(1, texture);
            }
            ASSERT_EQ(client.program->AddInstruction(il), ErrorCode::Success);
        }
        client.inputs[0] = {Plane{1, -1, 0}, Plane{1, 0, 0}, Plane{}, Plane{}};
        client.units.textures[TestTools::kFirstTexture] = {.size = {64, 64, 1}};
        ASSERT_TRUE(client.Compile());
        for (const uint32_t kernel : {0, 1}) {
            kernels += client.HasKernel(kernel);
            if (client.HasKernel(kernel))
                for (const PixelWrite& pixel : client.Run(kernel)) {
                    const float input = client.InputAt(0, pixel.pixel)[0];
                    // An input of -2 gives 100 and one of 3 gives 3. Any other value for the
                    // second kind means that the call or the sample changed a pixel that took no
                    // part.
                    EXPECT_EQ(std::bit_cast<float>(pixel.color[0]), input < 0 ? 100 : input)
                        << "family " << int(family) << ", kernel " << kernel;
                    missed += input >= 0;
                }
        }
    }
    // These two counts keep the test from passing for nothing: there must be as many kernels as
    // families at least, and some pixel must have skipped the branch.
    EXPECT_GE(kernels, std::size(TestTools::kFamilies));
    EXPECT_NE(missed, 0u);
}

TEST(OpenGLPixelSamples, CompilesEndCleanlyWithoutMemory)
{
    // These two families have centroids that the shader itself corrects under the rules of
    // Direct3D, as the tests above show, so their compiles go through that extra work too.
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamB}) {
        bool isRefused = true;
        // Each round lets one more allocation succeed, until a compile gets through without
        // meeting the failure. HasFailure ends the loop early, as a broken round would otherwise
        // be repeated with every further count.
        for (uint64_t allowed = 0; isRefused && !HasFailure(); ++allowed) {
            SCOPED_TRACE(allowed);
            PixelClient client(family, COMPILER_CLIENT_TYPE::Direct3D10);
            client.DeclareInput(0, Usage::None, Mode::LinearCentroid);
            client.DeclareInput(1, Usage::None, Mode::LinearSample);
            client.DeclareInput(2, Usage::SamplePosition, Mode::Constant, Mask::X | Mask::Y);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.Write(R"(
                EvaluateAtSample r0 = v0, coverage0.x
                AddFloat r0 = r0, v2
                AddFloat o0 = r0, v1)");
            // Created after the client and its program are ready, so the count starts with the
            // compile and failures don't strike the test's own setup.
            const TestTools::FailAllocation failure(allowed);
            const bool isCompiled = client.Compile(nullptr, OPTIMIZER_LEVEL::Default, SIMD_LEVEL::Simd8Only);
            isRefused = failure.Happened();
            // A compile may succeed although an allocation failed, if it can do without that
            // memory. What it may not do is fail when none was refused.
            EXPECT_TRUE(isCompiled || isRefused);
        }
    }
}

} // namespace
} // namespace OXA
