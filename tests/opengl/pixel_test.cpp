// Pixel shaders as OpenGL's driver meets them: from its calls to kernels that run at every width.
#include "frontend/pixel_client.h"
#include "shared/allocation_failure.h"
#include "shared/il_textures.h"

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

// Mixes three ways of interpolating in one sum, o0 = v0 + v2.x + v3, so that an input evaluated in
// the wrong mode spoils the colour. The registers have gaps (0, 2, 3, 5), which keeps register
// numbers apart from positions in the order of declaration.
TEST(OpenGLPixel, InterpolatesInputs)
{
    const auto write = [](PixelClient& client) {
        client.DeclareInput(0, Usage::TextureCoordinate, Mode::Linear);
        client.DeclareInput(2, Usage::None, Mode::LinearNoPerspective, Mask::X);
        client.DeclareInput(3, Usage::None, Mode::Constant);
        client.DeclareInput(5, Usage::None, Mode::Linear); // that nobody reads
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        client.Write(R"(
            AddFloat r0 = v0, v2.xxxx
            AddFloat o0 = r0, v3)");
        client.inputs[0] = {Plane{1, 2, 3}, Plane{4, 5, 6}, Plane{7, 8, 9}, Plane{10, 11, 12}};
        client.inputs[2] = {Plane{0.5f, 0.25f, 16}};
        // The slopes of 5 must have no effect, since the input is constant. A kernel that
        // interpolated it would add them to 100, 200, 300 or 400 and miss the expected colour.
        client.inputs[3] = {Plane{5, 5, 100}, Plane{5, 5, 200}, Plane{5, 5, 300}, Plane{5, 5, 400}};
    };
    ForEachKernel(write, [](PixelClient& client, const std::vector<PixelWrite>& pixels) {
        // What the program reads of each input, in the order of their declarations.
        const std::span read(client.output->core->common.secondInputChannels);
        // The entries stand for v0, v2, v3 and v5, not for registers 0 to 3. Only x of v2 is read,
        // hence 0b0001, and v5 keeps its entry with an empty mask because it is declared but not
        // read.
        EXPECT_THAT(read.first(4), testing::ElementsAre(0b1111, 0b0001, 0b1111, 0));
        // Nothing is discarded here, so a thread of 8, 16 or 32 pixels has to write in full groups
        // of eight.
        EXPECT_EQ(pixels.size() % 8, 0u);
        for (const PixelWrite& pixel : pixels) {
            Vec4 expected;
            // Position kind 0 belongs to the Linear input and kind 3 to the LinearNoPerspective
            // one, whose single plane serves the four channels. In channel 0 the constant parts
            // are 3, 16 and 100.
            for (unsigned i = 0; i < 4; ++i)
                expected[i] = client.inputs[0][i].At(PixelClient::PositionOf(pixel.pixel, 0)) +
                              client.inputs[2][0].At(PixelClient::PositionOf(pixel.pixel, 3)) +
                              client.inputs[3][i].Flat();
            EXPECT_EQ(ColorOf(pixel), expected) << "pixel " << pixel.pixel;
            EXPECT_EQ(pixel.binding, PixelClient::kFirstTarget);
        }
    });
}

// As many as there are, which registers have no room for.
TEST(OpenGLPixel, LoopsReadAllInputsByAnIndex)
{
    // Takes a count of 16, the next one above it, and 32, so that a limit at sixteen inputs would
    // show between the first two.
    for (const uint32_t count : {16u, 17u, 32u}) {
        SCOPED_TRACE(count);
        const auto write = [count](PixelClient& client) {
            for (uint32_t i = 0; i < count; ++i) {
                // Squares give each input its own constant, so that reading one twice and skipping
                // another changes the sum. For 16 inputs the constants of x add up to 0 + 1 + 4 +
                // ... + 225 = 1240. The constant 1 in w counts the passes instead: 16 inputs give
                // 16.
                const auto value = static_cast<float>(i * i);
                client.DeclareInput(i, Usage::None, Mode::Linear);
                client.inputs[i] = {Plane{1, 0, value}, Plane{0, 1, value}, Plane{}, Plane{0, 0, 1}};
            }
            client.servesFewPixels = true;
            // The second number is the last register of the range, not its length: 16 inputs are 0
            // to 15. The range has to cover each value that r0.x takes in v0[r0.x].
            client.program->DeclareIndexedInput(0, count - 1);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegisters(3);
            // r0.x is the index, r1 the sum and r2.x the result of the comparison. The index grows
            // before it is compared, so with a count of 16 the loop leaves when r0.x becomes 16,
            // after v0[15] was added and before v0[16] could be read.
            client.Write(R"(
                Move r0 = 0
                Move r1 = 0
                Loop
                    AddFloat r1 = r1, v0[r0.x]
                    AddInt r0.x = r0.x, 1
                    CompareUInt.GreaterEqual r2.x = r0.x, )" +
                         std::to_string(count) + R"(
                    BreakConditional.NonZero r2.x
                EndLoop
                Move o0 = r1)");
        };
        ForEachKernel(write, [count](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            for (const PixelWrite& pixel : pixels) {
                Vec4 expected = {};
                // Adds from input 0 upwards and starts at zero like the program's loop, because
                // the rounding of floating-point sums depends on their order.
                for (uint32_t i = 0; i < count; ++i)
                    for (unsigned c = 0; c < 4; ++c)
                        expected[c] += client.inputs[i][c].At(PixelClient::PositionOf(pixel.pixel, 0));
                EXPECT_EQ(ColorOf(pixel), expected) << "pixel " << pixel.pixel;
            }
        });
    }
}

// Wider ones only save time.
TEST(OpenGLPixel, NarrowKernelsRemainWhereMemoryEndsDuringWiderOnes)
{
    // One client serves for the whole search, so a compilation that ran out of memory must also
    // leave it fit for the next attempt.
    PixelClient client(RenderCoreFamily::FamC);
    client.DeclareInput(0, Usage::TextureCoordinate, Mode::Linear);
    client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
    client.Write("Sine o0 = v0");
    uint32_t remained = 0;
    bool isRefused = true;
    // Moves the failure one allocation further on each pass: the first attempt gets none, the next
    // one, and so on. The search ends with the first compilation that finishes without meeting the
    // failure, so it needs no number of allocations written down here.
    for (uint64_t allowed = 0; isRefused; ++allowed) {
        // Has to exist before Compile and is asked afterwards whether it struck. It lives for one
        // pass only, so that each attempt counts its allocations from the start.
        const TestTools::FailAllocation failure(allowed);
        // Adds one only for a compilation that succeeded with the narrowest kernel but without the
        // next wider one. HasKernel is asked only after success, as && stops at a failed Compile.
        remained += client.Compile() && client.HasKernel(0) && !client.HasKernel(1);
        isRefused = failure.Happened();
    }
    // Asks for more than ten such places, so that one lucky point of failure isn't enough to pass.
    // The last attempt, which had the memory it wanted, adds nothing if it has the wider kernel.
    EXPECT_GT(remained, 10u);
}

// In the hardware, too: the record tells which ones are the same for all pixels.
TEST(OpenGLPixel, InputsWithoutModeGoByTheirUsage)
{
    // Colours and texture coordinates get opposite modes, so that mixing up the two usages changes
    // both the record and the colours.
    PixelClient::InputState state = {};
    state.colorInterpolation = Mode::Constant;
    state.textureInterpolation = Mode::Linear;
    const auto write = [](PixelClient& client) {
        client.DeclareInput(0, Usage::TextureCoordinate, Mode::Default, Mask::Y | Mask::Z);
        client.DeclareInput(1, Usage::Color, Mode::Default, Mask::Y | Mask::Z);
        client.DeclareInput(2, Usage::None, Mode::Constant, Mask::Y);
        client.DeclareInput(3, Usage::None, Mode::Default, Mask::X); // goes by the last one's usage
        client.DeclareInput(3, Usage::TextureCoordinate, Mode::Default, Mask::Y);
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        // The second instruction replaces only r0.x, so r0.y still holds v3.x + v3.y. Thus o0.x
        // tells about v0, v1 and v2, and o0.y about v3.
        client.Write(R"(
            AddFloat r0 = v3.x, v3.y
            MultiplyAddFloat r0.x = v0.y, v1.z, v2.y
            Move o0 = r0)");
        // Only channels that the program reads get planes with numbers. With v1.z = 2 and v2.y =
        // 8, o0.x is 2 * v0.y + 8, so a v0.y of 3 gives 14. The empty plane in v3.y leaves v3.x
        // alone in the sum.
        client.inputs = {{0, {Plane{}, Plane{1, 2, 3}}},
                         {1, {Plane{}, Plane{}, Plane{5, 5, 2}}},
                         {2, {Plane{}, Plane{5, 5, 8}}},
                         {3, {Plane{4, 1, 7}, Plane{}}}};
    };
    const auto expect = [](PixelClient& client, const std::vector<PixelWrite>& pixels) {
        // Bits go by input. Bit 1 is v1, which is constant through the colour state, and bit 2 is
        // v2, which says so itself. v0 and v3 follow the texture state and stay clear, v3 because
        // its second declaration carries that usage.
        EXPECT_EQ(client.output->core->constantAttributes, 0b110u);
        for (const PixelWrite& pixel : pixels) {
            const auto at = [&](const Plane& plane) {
                return plane.At(PixelClient::PositionOf(pixel.pixel, 0));
            };
            // Flat() drops the slopes of 5 in v1.z and v2.y, so interpolating either of them would
            // fail here. Only v0.y is taken at the pixel's position.
            EXPECT_EQ(ColorOf(pixel)[0],
                      client.inputs[1][2].Flat() * at(client.inputs[0][1]) + client.inputs[2][1].Flat());
            EXPECT_EQ(ColorOf(pixel)[1], at(client.inputs[3][0]));
        }
    };
    ForEachKernel(write, expect, &state);
}

// Whether the program declares its input or not.
TEST(OpenGLPixel, FogVariesAsTheStateSays)
{
    // Goes through the four combinations of declared or not with constant or linear. The state
    // asks for fog in each of them, so the record must describe the fog input even where the
    // program doesn't mention it.
    for (const bool isDeclared : {false, true})
        for (const Mode mode : {Mode::Constant, Mode::Linear}) {
            PixelClient client(RenderCoreFamily::FamC);
            client.DeclareInput(0, Usage::TextureCoordinate, Mode::Linear);
            // The default mode leaves the choice to the state. A mode given here would be the
            // program's own, and the test is about fogInterpolation.
            if (isDeclared)
                client.DeclareInput(1, Usage::FogCoordinate, Mode::Default, Mask::X);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.Write("Move o0 = v0");
            PixelClient::InputState state = {};
            state.appliesFog = true;
            state.fogInput = 1;
            state.fogInterpolation = mode;
            ASSERT_TRUE(client.Compile(&state));
            // One attribute is the texture coordinate and the other is fog, the same number
            // whether the program declared fog or left it to the state.
            EXPECT_EQ(client.output->core->attributes, 2u);
            // Fog is attribute 1, so a constant mode sets bit 1 and gives 0b10. Bit 0 stays clear
            // in both modes, as the texture coordinate is Linear.
            EXPECT_EQ(client.output->core->constantAttributes, mode == Mode::Constant ? 0b10u : 0u);
        }
}

// Programs may ask for positions from the other side than the window has them.
TEST(OpenGLPixel, KnowsWhereItIs)
{
    // Captured by reference and changed in the loop below, so it must have its value before
    // ForEachKernel calls write.
    bool isInverted = false;
    const auto write = [&](PixelClient& client) {
        client.program->SetIsYPositionInverted(isInverted);
        client.DeclareInput(1, Usage::Position, Mode::LinearNoPerspective);
        client.DeclareInput(4, Usage::FrontFacing, Mode::Constant, Mask::X);
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
        client.Write(R"(
            Move o0 = v1
            Move o1 = v4.xxxx)");
    };
    // Bit 0 is the side the state asks for and bit 1 the one the program asks for, which makes
    // four combinations.
    for (const uint32_t sides : {0, 1, 2, 3}) {
        PixelClient::InputState state = {};
        state.negatesDerivativesY = (sides & 1) != 0;
        isInverted = (sides & 2) != 0;
        // Two inversions cancel out. For sides = 3 both are set and the lines count as they do for
        // sides = 0; only 1 and 2 turn them round.
        const bool isUpsideDown = state.negatesDerivativesY != isInverted;
        // Ignores the pixels it is given and runs the kernels again, because the facing and the
        // driver's constants are set here and have to be in place before a run.
        const auto expect = [&](PixelClient& client, const std::vector<PixelWrite>&) {
            for (const bool isFront : {true, false}) {
                client.isFrontFacing = isFront;
                client.driverConstants = {Vec4{480}, Vec4{}};
                for (unsigned kernel = 0; kernel < 3; ++kernel) {
                    if (!client.HasKernel(kernel))
                        continue;
                    for (const PixelWrite& pixel : client.Run(kernel)) {
                        const auto [x, y] = PixelClient::PlaceOf(pixel.pixel);
                        const float line = static_cast<float>(y);
                        if (pixel.target == 0)
                            EXPECT_EQ(
                                ColorOf(pixel),
                                (Vec4{static_cast<float>(x) + 0.5f, (isUpsideDown ? 480 - line : line) + 0.5f,
                                      PixelClient::DepthOf(pixel.pixel), 1 / PixelClient::WOf(pixel.pixel)}));
                        else
                            EXPECT_EQ(pixel.color[3], isFront ? ~0u : 0u);
                    }
                }
            }
        };
        ForEachKernel(write, expect, &state);
    }
}

// Each case leaves the answer to "is v0.x less than 1" in p0.x by comparing in another type, and a
// predicated Move turns it into a colour. The types need different instructions but must give the
// same picture.
TEST(OpenGLPixel, KeepsAnyComparisonInThePredicate)
{
    struct Case
    {
        const char* compare; // of v0.x, which is 0.5 or 1.5, with 1
        // Families ordered before this one skip the case.
        RenderCoreFamily first = RenderCoreFamily::FamA;
    };
    // The 64-bit integers are pairs with the low half in x and zero in y. Conversion cuts 0.5 to 0
    // and 1.5 to 1, so 0 < 1 holds and 1 < 1 doesn't, as with the floats. In the last case 1.5
    // also differs from 1, so without its predicate the second comparison would turn that row
    // true.
    const Case cases[] = {
        {"FloatToDouble r1.xy = v0.x\nFloatToDouble r2.xy = r3.x\nCompareDouble.Less p0.x = r1, r2"},
        {"FloatToUInt r1.x = v0.x\nMove r1.y = 0\nMove r2 = (1, 0, 0, 0)\nCompareInt64.Less p0.x = r1, r2"},
        {"FloatToUInt r1.x = v0.x\nMove r1.y = 0\nMove r2 = (1, 0, 0, 0)\nCompareUInt64.Less p0.x = r1, r2"},
        {"FloatToHalf r1.x = v0.x\nFloatToHalf r2.x = r3.x\nCompareHalfPair.Less p0.x = r1.x, r2.x",
         RenderCoreFamily::FamC},
        // The predicate stays false where it was.
        {"FloatToDouble r1.xy = v0.x\nFloatToDouble r2.xy = r3.x\nCompareFloat.Less p0.x = v0, r3\n"
         "(p0.x) CompareDouble.NotEqual p0.x = r1, r2"},
    };
    for (const Case& test : cases)
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            SCOPED_TRACE(testing::Message() << test.compare << ", generation " << static_cast<int>(family));
            if (family < test.first)
                continue;
            PixelClient client(family);
            client.DeclareInput(0, Usage::None, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            for (uint32_t i = 1; i < 4; ++i)
                client.program->DeclareTemporaryRegister(i);
            // r3 = 1.0 comes first because several cases use it as the other operand. o0 starts at
            // 0, which is the colour that remains where the predicate is false.
            client.Write("Move r3 = 1.0\nMove o0 = 0\n" + std::string(test.compare) +
                         "\n(p0.x) Move o0 = 1.0");
            client.inputs[0][0] = PixelClient::PlaneOfRows(0.5f, 1.5f);
            ASSERT_TRUE(client.Compile());
            for (unsigned kernel = 0; kernel < 3; ++kernel) {
                if (!client.HasKernel(kernel))
                    continue;
                // Pixels are numbered in blocks of two by two, so number / 2 % 2 is the row within
                // the block. Pixels 0, 1, 4 and 5 lie in the first row with 0.5 and give 1; pixels
                // 2, 3, 6 and 7 have 1.5 and give 0.
                for (const PixelWrite& pixel : client.Run(kernel))
                    EXPECT_EQ(ColorOf(pixel)[0], pixel.pixel / 2 % 2 == 0 ? 1 : 0) << pixel.pixel;
            }
        }
}

// The kernel for sixteen pixels may go on from what the one for eight became, and the widest has no place for
// questions to single pixels.
TEST(OpenGLPixel, KnowsTheOthersOfItsThread)
{
    // Zero stands for the question of how many pixels there are. Pixel 5 exists at every width,
    // while pixel 12 exists only from sixteen pixels on.
    for (const uint32_t other : {0, 5, 12}) {
        const auto write = [&](PixelClient& client) {
            client.DeclareInput(0, Usage::TextureCoordinate, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.Write(other ? "Move o0 = 2.0\nLaneRead o0.x = v0, " + std::to_string(other)
                               : "LaneCount r0 =\nUIntToFloat o0 = r0");
            // Different slopes in x and y keep the values of the pixels apart, so that an answer
            // from the wrong pixel is noticed.
            client.inputs[0][0] = {.x = 1, .y = 64, .constant = 3};
        };
        ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            // With LaneRead only o0.x comes from the other pixel, and the remaining channels keep
            // the 2.0 written before. With LaneCount the four channels hold the width, for example
            // 16.
            const auto count = other ? 2 : static_cast<float>(client.width);
            // A kernel for eight pixels has no pixel 12, so there is no value to expect from it.
            // For the count, other is 0 and the check goes ahead at each width.
            if (other >= client.width)
                return;
            const float first = other ? client.InputAt(0, other)[0] : count;
            for (const PixelWrite& pixel : pixels)
                EXPECT_EQ(ColorOf(pixel), (Vec4{first, count, count, count}));
        });
    }
}

// Discarded pixels and those beside the primitive run on, for their neighbours' sake.
TEST(OpenGLPixel, ChangesMemoryOnlyWhereItCounts)
{
    // The mask leaves out pixels 1, 6, 7 and 27. Of these only pixel 1 would survive the discard,
    // so it is the one that shows whether coverage is respected; the others are outside for both
    // reasons.
    constexpr uint32_t kBinding = PixelClient::kFirstUAV, kFirstDword = 4, kStored = 7, kCovered = 0xF7FFFF3D;
    const auto write = [&](PixelClient& client) {
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        client.program->DeclareTemporaryRegister(1);
        client.program->DeclareUAVRaw(0, false);
        // The discard comes before both changes to memory and hits pixels with bit 1 set: 2, 3, 6,
        // 7 and so on. The survivors add 1 at byte 0 and store 7 at byte 16 + 4 * index. Pixel 5
        // stores at byte 36, which is dword 9 = kFirstDword + 5.
        client.Write(R"(
            LaneIndex r0 =
            And r1 = r0, 2
            DiscardCompareInt.Equal r1.x, 2
            AtomicAdd u0 = 0, 1
            ShiftLeft r1 = r0, 2
            AddInt r1 = r1, 16
            StoreRaw u0.x = r1.x, 7
            Move o0 = 1.0)");
        client.covered = kCovered;
        // 64 dwords of zero have room for the counter and for the stores of the widest kernel,
        // which end at dword 4 + 31 = 35.
        client.units.surfaces[kBinding] = TestTools::Surface::Buffer(std::vector<uint32_t>(64));
    };
    ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>&) {
        TestTools::Surface& memory = client.units.surfaces[kBinding];
        uint32_t count = 0;
        for (uint32_t pixel = 0; pixel < client.width; ++pixel) {
            // Both conditions have to hold. Eight pixels leave 0, 4 and 5, so the counter is 3;
            // sixteen give 7 and thirty-two give 15.
            const bool counts = (kCovered >> pixel & 1) && !(pixel & 2);
            count += counts;
            EXPECT_EQ(memory.Dword(kFirstDword + pixel), counts ? kStored : 0) << "pixel " << pixel;
        }
        EXPECT_EQ(memory.Dword(0), count);
        // Clears the counter and the stored values, so that a later run on this client doesn't
        // count on from this one.
        memory = TestTools::Surface::Buffer(std::vector<uint32_t>(64));
    });
}

TEST(OpenGLPixel, DiscardedPixelsWriteNothing)
{
    struct Case
    {
        const char* discard;
        bool (*isDiscarded)(float value);
    };
    // Integer comparisons work on the bits of the floats. Bits of positive floats are ordered like
    // their values, and a negative one has the top bit set: it is less than 1.0 for a signed
    // comparison but huge for an unsigned one, so that case discards only from 0 to 1. In the
    // predicates, p0.x means below 1 and p0.y below 0.5.
    const Case cases[] = {
        {"DiscardCompareFloat.Less v0.x, 1.0", [](float x) { return x < 1; }},
        {"If.Zero v0.x\nDiscard.NonZero -1\nEndIf", [](float x) { return x == 0; }},
        {"DiscardCompareFloat.NotEqual v0.x, 0.0", [](float x) { return x != 0; }},
        {"DiscardCompareInt.Greater v0.x, 0", [](float x) { return x > 0; }},
        {"Discard.Zero v0.x", [](float x) { return x == 0; }},
        {"DiscardCompareInt.GreaterEqual v0.x, 1.0", [](float x) { return x >= 1; }},
        {"DiscardCompareInt.Less v0.x, 1.0", [](float x) { return x < 1; }},
        {"DiscardCompareUInt.LessEqual v0.x, 1.0", [](float x) { return x >= 0 && x <= 1; }},
        {"CompareFloat.Less p0.xy = v0.x, (1.0, 0.5, 0, 0)\nDiscard.NonZero p0.y",
         [](float x) { return x < 0.5f; }},
        {"CompareFloat.Less p0.xy = v0.x, (1.0, 0.5, 0, 0)\nDiscard.Zero p0.x",
         [](float x) { return x >= 1; }},
        {"CompareFloat.Less p0.xy = v0.x, (1.0, 0.5, 0, 0)\n(p0.y) DiscardCompareFloat.Greater v0.x, 0.0",
         [](float x) { return x < 0.5f && x > 0; }},
        {"CompareFloat.Less p0.xy = v0.x, (1.0, 0.5, 0, 0)\n(!p0.y) Discard.NonZero p0.x",
         [](float x) { return x >= 0.5f && x < 1; }},
    };
    for (const Case& test : cases) {
        const auto write = [&](PixelClient& client) {
            client.DeclareInput(0, Usage::None, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareOutput(1, Usage::Color, 1, Mask::XYZW);
            client.Write(std::string(test.discard) + "\nMove o0 = v0\nMove o1 = v0");
            // Opposite slopes and no constant make v0.x a difference of two coordinates, which can
            // be negative, zero or positive, as the cases need.
            client.inputs[0] = {Plane{1, -1, 0}, Plane{1, 0, 0}, Plane{}, Plane{}};
            // Leaves out pixels 1, 4, 18, 22, 25 and 29, so that coverage and discards have to be
            // combined in each half of a wide thread.
            client.covered = 0xDDBBFFED;
        };
        ForEachKernel(write, [&](PixelClient& client, const std::vector<PixelWrite>& pixels) {
            // The masks have one bit for each pixel, and written has one mask for each target.
            uint32_t written[2] = {}, expected = 0, last = 0;
            for (const PixelWrite& pixel : pixels) {
                written[pixel.binding - PixelClient::kFirstTarget] |= 1u << pixel.pixel;
                last = std::max(last, pixel.pixel);
            }
            // The highest pixel written tells how far the thread reached, and | 7 rounds that up
            // to the end of its group of eight: 13 becomes 15. Pixels up to there are expected if
            // they are covered and the case doesn't discard them.
            for (unsigned i = 0; i <= (last | 7); ++i)
                if (!test.isDiscarded(client.inputs[0][0].At(PixelClient::PositionOf(i, 0))))
                    expected |= client.covered & 1u << i;
            // For the first target only missing pixels fail the test. The second has to match
            // exactly, so an extra write fails there as well.
            EXPECT_EQ(written[0] & expected, expected) << test.discard;
            EXPECT_EQ(written[1], expected) << test.discard;
        });
    }
}

// The first generation changes them in the program, for each texture in its own way.
TEST(OpenGLPixel, ChosenTexturesKeepTheirChannels)
{
    // Each field of three bits names the source of one channel, from the lowest up 2, 1, 0 and 3,
    // so the first and the third channel change places.
    constexpr uint32_t kBackwards = 1 << 12 | 3 << 9 | 0 << 6 | 1 << 3 | 2;
    const struct
    {
        std::string operation, further;
        SHADER_RESOURCE_RETURN_TYPE data;
        SHADER_RESOURCE_TYPE type = SHADER_RESOURCE_TYPE::Texture2D;
        std::string name = ".2D";
    } reads[] = {{"SampleLevel", ", s0, 0", SHADER_RESOURCE_RETURN_TYPE::Float},
                 {"Gather", ", s0.y", SHADER_RESOURCE_RETURN_TYPE::Float},
                 {"Gather", ", s0.y", SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger},
                 {"Gather", ", s0.y", SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger,
                  SHADER_RESOURCE_TYPE::TextureCube, ".Cube"}};
    for (const auto& read : reads)
        for (const RenderCoreFamily family : TestTools::kFamilies)
            for (const uint32_t chosen : {0, 1, 2}) {
                SCOPED_TRACE(testing::Message()
                             << read.operation << " " << static_cast<int>(read.data) << ", "
                             << static_cast<int>(family) << ", texture " << chosen);
                PixelClient client(family);
                for (const uint32_t texture : {0, 1, 2}) {
                    client.program->DeclareResource(texture, read.type, read.data);
                    // The sizes are 64x32, 32x16 and 16x8, so that the textures can be told apart.
                    client.units.textures[TestTools::kFirstTexture + texture] = {
                        .size = {64u >> texture, 32u >> texture, 1}};
                }
                client.program->DeclareSampler(0, {});
                client.program->DeclareConstantRegister(0);
                client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
                for (const uint32_t temporary : {0, 1})
                    client.program->DeclareTemporaryRegister(temporary);
                // Reads the same place twice, first through the index in r0.x and then by the
                // texture's own number. ExclusiveOr gives 0 in a channel only if both reads agree
                // in every bit, so the test needs no expected colours.
                client.Write("Move r0 = c0\n" + read.operation + read.name + " r0 = c0.yzyz, t0[r0.x]" +
                             read.further + "\n" + read.operation + " r1 = c0.yzyz, t" +
                             std::to_string(chosen) + read.further + "\nExclusiveOr o0 = r0, r1");
                PixelClient::InputState state;
                // Only texture 1 has its channels moved. An indexed read that applied this to
                // textures 0 and 2, or forgot it for 1, would differ from the direct one.
                state.common.textureSwizzles[1] = kBackwards;
                ASSERT_TRUE(client.Compile(&state));
                // The index travels as raw bits, since the program uses r0.x as an integer and the
                // constants are floats. The coordinates are in y and z, and c0.yzyz also supplies
                // the third one that a cube needs.
                client.constants[0] = {std::bit_cast<float>(chosen), 0.25f, 0.5f, 0};
                for (const PixelWrite& write : client.Run(0))
                    EXPECT_THAT(write.color, testing::Each(0)) << write.pixel;
            }
}

// Each sampler says how coordinates leave the texture, and an index chooses one.
TEST(OpenGLPixel, GathersOfIntegersGoByTheChosenSampler)
{
    constexpr uint32_t kSamplers = 4;
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (uint32_t chosen = 0; chosen < kSamplers; ++chosen)
            for (const std::string texture : {"t1", "t0[r0.y]"}) {
                SCOPED_TRACE(testing::Message()
                             << static_cast<int>(family) << ", " << texture << ", sampler " << chosen);
                PixelClient client(family);
                PixelClient::InputState state;
                for (uint32_t i = 0; i < kSamplers; ++i) {
                    client.program->DeclareResource(i, SHADER_RESOURCE_TYPE::Texture2D,
                                                    SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger);
                    client.units.textures[TestTools::kFirstTexture + i] = {.size = {64u >> i, 32u >> i, 1}};
                    client.program->DeclareSampler(i, {});
                    // Sampler i gets mode i in both directions, so choosing a wrong sampler means
                    // leaving the texture by another rule.
                    state.common.wrapModes[0][i] = state.common.wrapModes[1][i] = i;
                }
                client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
                for (const uint32_t reg : {0, 1}) {
                    client.program->DeclareConstantRegister(reg);
                    client.program->DeclareTemporaryRegister(reg);
                }
                // As the texture is the same in both reads, only the way the sampler is chosen
                // differs: by r0.x in the first and by number in the second. Equal bits leave 0
                // after ExclusiveOr.
                client.Write("Move r0 = c0\nGather.2D r0 = c1, " + texture +
                             ", s0[r0.x].y\nGather.2D r1 = c1, t1, s" + std::to_string(chosen) +
                             ".y\nExclusiveOr o0 = r0, r1");
                ASSERT_TRUE(client.Compile(&state));
                client.constants[0] = {std::bit_cast<float>(chosen), std::bit_cast<float>(1)};
                // One coordinate lies just beyond 1 and the other just below 0. Inside the texture
                // the wrap modes would make no difference and the test would pass with any
                // sampler.
                client.constants[1] = {1.01f, -0.02f};
                for (const PixelWrite& write : client.Run(0))
                    EXPECT_THAT(write.color, testing::Each(0)) << write.pixel;
            }
}

// The first generation's kernels write it themselves.
TEST(OpenGLPixel, ChannelsThatAreOneHaveTheTypeOfTheTexture)
{
    constexpr uint32_t kOnes = 1 << 12 | 5 << 9 | 5 << 6 | 5 << 3 | 5;
    // The expected value is in bits: 0x3F800000 is 1.0 as a float, while the integer types need a
    // plain 1.
    for (const auto& [data, one] : {std::pair{SHADER_RESOURCE_RETURN_TYPE::Float, 0x3F800000u},
                                    {SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, 1},
                                    {SHADER_RESOURCE_RETURN_TYPE::SignedInteger, 1}})
        for (const char* read : {"LoadTexel.2D r0 = r0, t0", "Gather.2D r0 = r0, t0, s0.x"}) {
            PixelClient client(RenderCoreFamily::FamA);
            client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D, data);
            client.program->DeclareSampler(0, {});
            client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.Write(std::string("Move r0 = 0\n") + read + "\nMove o0 = r0");
            PixelClient::InputState state;
            state.common.textureSwizzles[0] = kOnes;
            ASSERT_TRUE(client.Compile(&state));
            // The contents don't matter, as the state replaces each of the four channels by one.
            client.units.textures[TestTools::kFirstTexture] = {};
            for (const PixelWrite& write : client.Run(0))
                EXPECT_THAT(write.color, testing::Each(one)) << read;
        }
}

// Some chips write a colour right where the sample finds it. Its header leads to samplers behind the first
// ones.
TEST(OpenGLPixel, ColorsOfTexelsComeByTheirOwnSampler)
{
    // High enough to lie behind the first samplers, and used for the texture as well, so that t20
    // and s20 go together.
    constexpr uint32_t kLate = 20;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const PLATFORM_STR& chip : TestTools::SortsOfChips(family)) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", product "
                                            << static_cast<int>(chip.product) << "." << chip.revision);
            PixelClient client(TestTools::Device{chip});
            client.program->DeclareResource(kLate, SHADER_RESOURCE_TYPE::Texture2D,
                                            SHADER_RESOURCE_RETURN_TYPE::Float);
            client.program->DeclareSampler(kLate, {});
            client.units.textures[TestTools::kFirstTexture + kLate] = {};
            client.units.samplerStates = TestTools::kSamplerStates;
            client.DeclareInput(0, Usage::TextureCoordinate, Mode::Linear);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.Write("Sample.2D r0 = v0, t20, s20\nMove o0 = r0");
            ASSERT_TRUE(client.Compile());
            for (unsigned kernel = 0; kernel < 3; ++kernel)
                if (client.HasKernel(kernel))
                    client.Run(kernel);
            // Without any sample the loop below would check nothing and pass.
            EXPECT_FALSE(client.units.samples.empty());
            for (const TestTools::SampleRequest& sample : client.units.samples)
                EXPECT_EQ(sample.sampler, kLate);
        }
}

// Channels that return all together run nothing behind the loop, and nothing at its end.
TEST(OpenGLPixel, ReturnsFromLoops)
{
    // Each loop returns in its first pass because c0.y is 1. In the second one, c0.x is 0, so the
    // Continue is never taken, but it gives the loop another way to its end that the return has to
    // get along with.
    const char* loops[] = {
        R"(
            RepeatLoop
                AddInt r3.x = r3.x, -1
                If.NonZero c0.y
                    Move o0 = 1.0
                    Return
                EndIf
            EndRepeatLoop.Zero r3.x)",
        R"(
            RepeatLoop
                AddInt r3.x = r3.x, -1
                If.NonZero c0.x
                    Continue
                EndIf
                If.NonZero c0.y
                    Move o0 = 1.0
                    Return
                EndIf
            EndRepeatLoop.Zero r3.x)",
        R"(
            Loop
                Move o0 = 1.0
                ReturnConditional.NonZero c0.y
                AddInt r3.x = r3.x, -1
                BreakConditional.Zero r3.x
            EndLoop)",
    };
    for (const char* loop : loops) {
        SCOPED_TRACE(loop);
        const auto write = [&](PixelClient& client) {
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            client.program->DeclareTemporaryRegister(3);
            client.program->DeclareConstantRegister(0);
            client.constants[0] = {0, 1};
            // The last Move would replace the 1.0 by 2.0, so a channel that only left the loop and
            // didn't return is seen in the colour.
            client.Write("Move r3 = 1" + std::string(loop) + "\nMove o0 = 2.0");
        };
        ForEachKernel(write, [](PixelClient&, const std::vector<PixelWrite>& pixels) {
            for (const PixelWrite& pixel : pixels)
                EXPECT_EQ(ColorOf(pixel)[0], 1.0f);
        });
    }
}

// One product does so with 16 bits from the start, for sixteen pixels at a time.
TEST(OpenGLPixel, InterpolatesHalves)
{
    for (const OPTIMIZER_LEVEL level :
         {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full}) {
        PixelClient client({TestTools::Platform(RenderCoreFamily::FamD, ProductFamily::Product19)});
        ASSERT_TRUE(client.isCreated);
        for (const uint32_t i : {0, 1, 2}) {
            client.DeclareInput(i, Usage::None, Mode::Linear);
            client.program->DeclareTemporaryRegister(i);
            // Gives rows that are easy to add up. In the first row the inputs are 0.25, 0.5 and
            // 0.75, together 1.5; in the second each is c + 1, so the channels sum to 3, 6, 9 and
            // 12.
            for (uint32_t c = 0; c < 4; ++c)
                client.inputs[i][c] =
                    PixelClient::PlaneOfRows(0.25f * static_cast<float>(i + 1), static_cast<float>(c + 1));
        }
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.Write(R"(
            Move half r0 = v0
            Move half r1 = v1
            Move half r2 = v2
            AddFloat half r0 = half r0, half r1
            AddFloat half r0 = half r0, half r2
            Move o0 = half r0)");
        ASSERT_TRUE(client.Compile(nullptr, level));
        for (unsigned kernel = 0; kernel < 3; ++kernel) {
            if (!client.HasKernel(kernel))
                continue;
            SCOPED_TRACE(testing::Message() << "kernel " << kernel);
            for (const PixelWrite& pixel : client.Run(kernel))
                for (uint32_t c = 0; c < 4; ++c) {
                    float sum = 0;
                    for (const uint32_t i : {0, 1, 2})
                        sum += client.InputAt(i, pixel.pixel)[c];
                    // Halves round at each step, so the sum is only close to the one in full
                    // floats. The allowance is relative with a small fixed part for sums near
                    // zero: 0.025 for 1.5 and 0.13 for 12.
                    EXPECT_NEAR(ColorOf(pixel)[c], sum, 0.01f * std::fabs(sum) + 0.01f)
                        << "pixel " << pixel.pixel;
                }
        }
    }
}

// Targets take them as they are, also beside constants, unless one of these has more digits.
TEST(OpenGLPixel, WritesHalvesBesideConstants)
{
    size_t longest = 0;
    // 0.1 has to come first. A half can't hold it exactly, so its kernel is the longest, and the
    // kernels for 0.5 and 0.0 are measured against it.
    for (const float constant : {0.1f, 0.5f, 0.0f}) {
        SCOPED_TRACE(constant);
        PixelClient client(RenderCoreFamily::FamD);
        client.DeclareInput(0, Usage::None, Mode::Linear);
        client.inputs[0][0].constant = 3;
        client.inputs[0][1].constant = 2;
        client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        // With constants of 3 and 2 the first two channels are 3 * 3 + 3 = 12 and 2 * 2 + 2 = 6,
        // which halves hold exactly.
        client.Write("MultiplyAddFloat half r0 = v0, v0, v0\nMove half o0.xy = half r0\nMove half o0.zw = " +
                     std::to_string(constant));
        ASSERT_TRUE(client.Compile());
        longest = std::max(longest, client.Kernel(1).size());
        // Includes the current kernel in longest before comparing, so the one for 0.1 equals the
        // maximum and isn't shorter, while the other two have to be.
        EXPECT_EQ(client.Kernel(1).size() < longest, constant != 0.1f);
        for (const unsigned kernel : {0, 1})
            for (const PixelWrite& pixel : client.Run(kernel))
                EXPECT_THAT(ColorOf(pixel), testing::ElementsAre(12, 6, constant, constant));
    }
}

} // namespace
} // namespace OXA
