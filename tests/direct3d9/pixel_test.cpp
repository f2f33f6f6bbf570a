// Pixel shaders of Direct3D 9: what their kernels compute is what the documentation of each instruction says.
#include "frontend/direct3d9_client.h"

#include <cmath>

namespace OXA::TestTools {
namespace {

using P = SampleParameter;

// The fixture gives this scale to its textures and Question::Answer multiplies by it, so both
// sides must keep using the same one.
constexpr float kTexelScale = 1.0f / 256;

constexpr Vec4 kColors[] = {{0.25f, 0.5f, 0.75f, 1}, {0.5f, 0.125f, 0.25f, 0.375f}};
// These go to inputs 5 to 8, which programs read as t0 to t3. The last channels are powers of two,
// so that projecting is exact: 0.5 / 4 is 0.125.
constexpr Vec4 kCoordinates[] = {
    {0.5f, 0.25f, 2, 4}, {0.75f, 0.5f, 0.25f, 2}, {0.25f, 0.125f, 0.5f, 8}, {0.5f, 1, 0.25f, 1}};
const std::vector<Vec4> kConstants = {{0.5f, 0.25f, 0.125f, 1}, {1, 2, 3, 4}, {-1, 0.5f, 2, 1}, {0, 1, 0, 2}};

// GoogleTest builds the fixture anew for each test and family, so a test may change inputs,
// constants and client state without putting them back. Within one test, such a change stays for
// the cases that follow.
class Direct3D9Pixel : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    Direct3D9Client client{GetParam()};

    Direct3D9Pixel()
    {
        // Sets just the constant part of a plane. Its slopes stay zero, so all pixels read the
        // same value, and Expect relies on that.
        const auto place = [&](uint32_t reg, const Vec4& value) {
            for (uint32_t c = 0; c < 4; ++c)
                client.pixels.inputs[reg][c] = {.constant = value[c]};
        };
        place(2, kColors[0]);
        place(3, kColors[1]);
        for (uint32_t i = 0; i < 4; ++i)
            place(5 + i, kCoordinates[i]);
        for (uint32_t i = 0; i < 4; ++i)
            client.pixels.units.textures[kFirstResource + i] = {.scale = kTexelScale};
        std::vector<Vec4>& buffer = client.vertices.buffers[0] = kConstants;
        // Has to come before the writes below, which lie far behind c0 to c3. Tests that set i0 at
        // 256 need the room as well.
        buffer.resize(320);
        buffer[272] = buffer[288] = {0, 1, 0, 0}; // b1
    }

    // Each kernel gives all of its pixels the same colour.
    void Expect(const std::string& text, const Vec4& expected)
    {
        SCOPED_TRACE(text);
        // A refused program ends just this call, so a loop over a table goes on with its next
        // case.
        if (!client.Compile(text)) {
            ADD_FAILURE() << "refused";
            return;
        }
        // Kernel 0 must exist. The other two may be absent and are then skipped.
        EXPECT_TRUE(client.HasKernel(0));
        for (unsigned kernel = 0; kernel < 3; ++kernel) {
            if (!client.HasKernel(kernel))
                continue;
            SCOPED_TRACE(testing::Message() << "kernel " << kernel);
            const std::vector<PixelWrite> writes = client.RunPixels(kernel);
            // One write for each pixel of the kernel's width: a discarded pixel or a second target
            // would change the number. A failure here leaves Expect, so the front and back used
            // below do exist.
            ASSERT_EQ(writes.size(), PixelThreads::kWidths[kernel]);
            // If a channel is wrong, this adds the last request in the sampler's record to the
            // message, or nothing where the record is empty.
            const testing::ScopedTrace trace(
                __FILE__, __LINE__,
                client.pixels.units.samples.empty()
                    ? ""
                    : testing::PrintToString(client.pixels.units.samples.back()));
            // As the pixels share one colour, the first and the last stand for the rest. The
            // tolerance is 0.001 for values up to 1 and grows with larger ones: 16 may be off by
            // 0.016.
            for (const Vec4& color : {ColorOf(writes.front()), ColorOf(writes.back())})
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_NEAR(color[c], expected[c], 1e-3f * std::max(1.0f, std::abs(expected[c])))
                        << "channel " << c;
        }
    }
};

// One body runs under each of the versions listed with it. ProgramOf puts around it what a version
// needs.
struct Case
{
    std::vector<std::string> versions;
    std::string body; // leaves its result in r0
    // Holds the value before models 1.x cut it. For dp3 of v0 and v1, 0.125 + 0.0625 + 0.1875
    // gives 0.375 in each channel. For rep with a count of 3, r0 starts as c1 and gets c1 three
    // times more, which makes 4 * c1. With break_ge, r0.x goes from 1 to 4 in three passes and
    // leaves there, well before the count of 9.
    Vec4 expected;
};

// c0 to c3 are the client's.
const Case kArithmetic[] = {
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"}, "mov r0, v0", {0.25f, 0.5f, 0.75f, 1}},
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"}, "add r0, v0, v1", {0.75f, 0.625f, 1, 1.375f}},
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"}, "sub r0, v0, v1", {-0.25f, 0.375f, 0.5f, 0.625f}},
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"}, "mul r0, v0, v1", {0.125f, 0.0625f, 0.1875f, 0.375f}},
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"}, "mad r0, v0, v1, c0", {0.625f, 0.3125f, 0.3125f, 1.375f}},
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"},
     "mov r1, v1; lrp r0, v0, r1, c0",
     {0.5f, 0.1875f, 0.21875f, 0.375f}},
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"}, "dp3 r0, v0, v1", {0.375f, 0.375f, 0.375f, 0.375f}},
    {{"ps_1_2", "ps_1_4", "ps_2_0", "ps_3_0"}, "dp4 r0, v0, v1", {0.75f, 0.75f, 0.75f, 0.75f}},
    {{"ps_1_2", "ps_1_4", "ps_2_0", "ps_3_0"}, "mov r1, c2; cmp r0, r1, v0, v1", {0.5f, 0.5f, 0.75f, 1}},
    {{"ps_1_1", "ps_1_4", "ps_2_0", "ps_3_0"}, "def c4, 0.5, -0.25, 1, 0; mov r0, c4", {0.5f, -0.25f, 1, 0}},
    {{"ps_1_4"}, "cnd r0, v0, c0, v1", {0.5f, 0.125f, 0.125f, 1}},
    {{"ps_1_1"}, "mov r0, v1; cnd r0, r0.a, c0, v0", {0.25f, 0.5f, 0.75f, 1}},

    {{"ps_2_0", "ps_3_0"}, "rcp r0, c1.y", {0.5f, 0.5f, 0.5f, 0.5f}},
    {{"ps_2_0", "ps_3_0"}, "rsq r0, -c1.w", {0.5f, 0.5f, 0.5f, 0.5f}},
    {{"ps_2_0", "ps_3_0"}, "min r0, v0, v1", {0.25f, 0.125f, 0.25f, 0.375f}},
    {{"ps_2_0", "ps_3_0"}, "max r0, v0, v1", {0.5f, 0.5f, 0.75f, 1}},
    {{"ps_2_0", "ps_3_0"}, "exp r0, c1.z", {8, 8, 8, 8}},
    {{"ps_2_0", "ps_3_0"}, "log r0, -c1.w", {2, 2, 2, 2}},
    {{"ps_2_0", "ps_3_0"}, "add r0, c1, v0; frc r0, r0", {0.25f, 0.5f, 0.75f, 0}},
    {{"ps_2_0", "ps_3_0"}, "pow r0, c1.z, c1.y", {9, 9, 9, 9}},
    {{"ps_2_0", "ps_3_0"}, "mov r0, c1; crs r0.xyz, v0, v1", {0.03125f, 0.3125f, -0.21875f, 4}},
    {{"ps_2_0", "ps_3_0"}, "sgn r0, c2, r1, r2", {-1, 1, 1, 1}},
    {{"ps_2_0", "ps_3_0"}, "abs r0, c2", {1, 0.5f, 2, 1}},
    {{"ps_2_0", "ps_3_0"}, "nrm r0, c3.yxzw", {1, 0, 0, 2}},
    {{"ps_2_0", "ps_3_0"}, "nrm r0, c3.xxxx", {0, 0, 0, 0}},
    {{"ps_2_0", "ps_3_0"}, "dp2add r0, v0, v1, c1.x", {1.1875f, 1.1875f, 1.1875f, 1.1875f}},
    {{"ps_2_0", "ps_3_0"}, "m4x4 r0, v0, c0", {1.34375f, 7.5f, 2.5f, 2.5f}},
    {{"ps_2_0", "ps_3_0"}, "mov r0, v0; m4x3 r0.xyz, r0, c0", {1.34375f, 7.5f, 2.5f, 1}},
    {{"ps_2_0", "ps_3_0"}, "m3x4 r0, v0, c0", {0.34375f, 3.5f, 1.5f, 0.5f}},
    {{"ps_2_0", "ps_3_0"}, "mov r0, v0; m3x3 r0.xyz, r0, c0", {0.34375f, 3.5f, 1.5f, 1}},
    {{"ps_2_0", "ps_3_0"}, "mov r0, v0; m3x2 r0.xy, r0, c0", {0.34375f, 3.5f, 0.75f, 1}},
    {{"ps_2_0"}, "mov r0, c1; sincos r0.xy, v0.x, c0, c1", {std::cos(0.25f), std::sin(0.25f), 3, 4}},
    {{"ps_3_0"}, "mov r0, c1; sincos r0.xy, v0.x", {std::cos(0.25f), std::sin(0.25f), 3, 4}},
    {{"ps_2_0", "ps_3_0"}, "mul_sat r0, c1, v0", {0.25f, 1, 1, 1}},
    {{"ps_2_0", "ps_3_0"}, "add_pp r0, v0, v1", {0.75f, 0.625f, 1, 1.375f}},

    {{"ps_2_1", "ps_3_0"}, "mov r0, v0; if b1; mov r0, v1; endif", {0.5f, 0.125f, 0.25f, 0.375f}},
    {{"ps_2_1", "ps_3_0"}, "if !b1; mov r0, v1; else; mov r0, v0; endif", {0.25f, 0.5f, 0.75f, 1}},
    {{"ps_2_1", "ps_3_0"}, "mov r0, v0; if_gt v0.x, v1.x; mov r0, v1; endif", {0.25f, 0.5f, 0.75f, 1}},
    {{"ps_2_1", "ps_3_0"}, "defi i0, 3, 0, 0, 0; mov r0, c1; rep i0; add r0, r0, c1; endrep", {4, 8, 12, 16}},
    {{"ps_2_1", "ps_3_0"},
     "defi i0, 9, 0, 0, 0; mov r0, c1; rep i0; add r0, r0, c1.x; break_ge r0.x, c1.w; endrep",
     {4, 5, 6, 7}},
    {{"ps_2_1", "ps_3_0"}, "setp_gt p0, v0, v1; mov r0, c1; (p0) mov r0, v0", {1, 0.5f, 0.75f, 1}},
    {{"ps_2_1", "ps_3_0"},
     "setp_gt p0, v0, v1; (!p0) setp_ge p0, v1, c0; mov r0, c1; (p0) mov r0, v0",
     {0.25f, 0.5f, 0.75f, 1}},
    {{"ps_2_1", "ps_3_0"},
     "setp_gt p0, v0, v1; mov r0, c1; (!p0.x) min r0, v0, v1",
     {0.25f, 0.125f, 0.25f, 0.375f}},
    {{"ps_2_1", "ps_3_0"},
     "defi i0, 9, 0, 0, 0; mov r0, c1; rep i0; add r0, r0, c1.x; setp_ge p0, r0, c1.w; breakp p0.x; endrep",
     {4, 5, 6, 7}},
    {{"ps_3_0"}, "defi i0, 3, 1, 2, 0; mov r0, c1; loop aL, i0; add r0.x, r0, c1.x; endloop", {4, 2, 3, 4}},
};

// Models 1.x take their colour from r0, and the bodies need no declarations there. Later models
// get declared inputs and a last move from r0 to oC0, so a body must leave its result in r0 in
// either case.
std::string ProgramOf(const std::string& version, const std::string& body)
{
    // Compares as text: "ps_1_4" sorts before "ps_2", while "ps_2_0" is longer than this prefix
    // and sorts after it.
    if (version < "ps_2")
        return version + ";" + body;
    // In ps_3_0 the declaration says what a register means, so v3 and v4 become the coordinates
    // that 2.x calls t0 and t1.
    const std::string inputs = version == "ps_3_0"
                                   ? "dcl_color0 v0; dcl_color1 v1; dcl_texcoord0 v3; dcl_texcoord1 v4;"
                                   : "dcl v0; dcl v1; dcl t0; dcl t1; dcl t2;";
    return version + ";" + inputs + body + "; mov oC0, r0";
}

TEST_P(Direct3D9Pixel, ComputesWhatTheDocumentationSays)
{
    for (const Case& c : kArithmetic)
        for (const std::string& version : c.versions) {
            // A copy, because the same entry serves other versions without the cut: alpha of v0 +
            // v1 is 1 in ps_1_1 but 1.375 in ps_2_0.
            Vec4 expected = c.expected;
            for (float& channel : expected)
                if (version < "ps_2") // colours leave between 0 and 1
                    channel = std::clamp(channel, 0.0f, 1.0f);
            Expect(ProgramOf(version, c.body), expected);
        }
}

// Of models 1.x.
TEST_P(Direct3D9Pixel, ModifiersAndPairsOfTheFirstModels)
{
    const struct
    {
        // For the first pair, r0 is v0 beforehand. The mul takes the old blue, 0.75, times the old
        // alpha, 1, and gives 0.75; with the blue that the mov writes it would be 0.25.
        std::string body;
        // Already cut to between 0 and 1. A modifier whose result is negative would show nothing
        // but 0, so v1 is tried with a minus in front: 0.125 - 0.5 is -0.375 and leaves as 0.375.
        Vec4 expected;
    } kCases[] = {
        {"mov r0, v0_bias", {0, 0, 0.25f, 0.5f}},
        {"mov r0, -v1_bias", {0, 0.375f, 0.25f, 0.125f}},
        {"mov r0, v0_bx2", {0, 0, 0.5f, 1}},
        {"mov r0, -v1_bx2", {0, 0.75f, 0.5f, 0.25f}},
        {"mov r0, 1-v0", {0.75f, 0.5f, 0.25f, 0}},
        {"mov r0, v1.wwww", {0.375f, 0.375f, 0.375f, 0.375f}},
        {"mov_x2 r0, v1", {1, 0.25f, 0.5f, 0.75f}},
        {"mul_x4 r0, v0, v1", {0.5f, 0.25f, 0.75f, 1}},
        {"mov_d2 r0, v0", {0.125f, 0.25f, 0.375f, 0.5f}},
        // 0.9 + 0.9 halved is below 1.
        {"def c4, 0.9, 0.9, 0.9, 0.9; add_d2_sat r0, c4, c4", {0.9f, 0.9f, 0.9f, 0.9f}},
        {"def c4, 1, 2, -2, 0; mov_d2 r0, c4", {0.5f, 0.5f, 0, 0}}, // constants end at 1, too
        {"mul r0, c1, c2; mad r0, c0, r0, c3", {0, 1, 0.75f, 1}},
        // The second of a pair reads what was there before the first.
        {"mov r0, v0; mov r1, v1; mov r0.rgb, r1; + mul r0.a, r0.b, r0.a", {0.5f, 0.125f, 0.25f, 0.75f}},
        {"mov r0, v0; mul_x2 r0.rgb, r0, v1; + add r0.a, r0.r, v1.a", {0.25f, 0.125f, 0.375f, 0.625f}},
        {"mov r0, v0; + nop; add r0, r0, v1", {0.75f, 0.625f, 1, 1}},
        {"mov r1, v0; add r0, r1_bias, v0; mov r1.rgb, v1; mul r0.a, r0.a, r1_bias.a; add r0, r0, r1_bias",
         {0, 0.125f, 0.75f, 1}},
    };
    for (const auto& c : kCases)
        for (const std::string version : {"ps_1_1", "ps_1_4"})
            Expect(version + ";" + c.body, c.expected);
}

// What the sampler is asked, and the colour that it answers.
struct Question
{
    // Gives the sampler's number and, on top of kFirstResource, the texture's.
    uint32_t stage;
    // Just what the program should send. Answer leaves the other parameters as a new request has
    // them.
    std::vector<std::pair<P, float>> parameters;
    SampleOperation operation = SampleOperation::Sample;
    SampleLevel level = SampleLevel::Implicit;
    // Differs from 1 where the program scales the texel after sampling, as texbeml does: 1 * 0.25
    // + 0.125 is 0.375.
    float factor = 1; // of the answer

    // Builds the request that the kernel should send and computes the texel from it. Expect then
    // compares requests by way of the colours that they lead to.
    Vec4 Answer() const
    {
        SampleRequest request{operation, level, kFirstResource + stage, stage};
        for (const auto& [parameter, value] : parameters)
            request.Set(parameter, value);
        Vec4 color;
        // Components are the bits of floats, so they are cast and not converted before scaling.
        for (uint32_t c = 0; c < 4; ++c)
            color[c] = std::bit_cast<float>(request.Component(c)) * kTexelScale * factor;
        return color;
    }
};

// Holds whole programs, without ProgramOf, as the declarations are part of what is tested.
struct TextureCase
{
    std::string text;
    Question question;
};

TEST_P(Direct3D9Pixel, SamplesWhereTheProgramSays)
{
    using enum SampleOperation;
    using enum SampleLevel;
    // The client's t0 is (0.5, 0.25, 2, 4). Projecting divides by 4 and gives (0.125, 0.0625), _dz
    // divides by 2 and gives (0.25, 0.125), and texldb sends the 4 as its bias. After texcoord, t0
    // holds (0.5, 0.25, 1, 1), so the matrix row in t1, (0.75, 0.5, 0.25), gives 0.375 + 0.125 +
    // 0.25 = 0.75.
    const TextureCase kCases[] = {
        {"ps_2_0; dcl t0.xy; dcl_2d s1; texld r0, t0, s1; mov oC0, r0", {1, {{P::U, 0.5f}, {P::V, 0.25f}}}},
        {"ps_2_0; dcl t0; dcl_2d s1; texldp r0, t0, s1; mov oC0, r0", {1, {{P::U, 0.125f}, {P::V, 0.0625f}}}},
        {"ps_2_0; dcl t0; dcl_2d s1; texldb r0, t0, s1; mov oC0, r0",
         {1, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Bias, 4}}, Sample, Biased}},
        // All channels arrive, whichever are declared.
        {"ps_2_0; dcl t0.xy; dcl_2d s1; texldp r0, t0, s1; mov oC0, r0",
         {1, {{P::U, 0.125f}, {P::V, 0.0625f}}}},
        {"ps_2_0; dcl t0.xy; dcl_2d s1; mov r0, t0; texldb r0, r0.xyzw, s1; mov oC0, r0",
         {1, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Bias, 4}}, Sample, Biased}},
        {"ps_2_1; dcl t0; dcl t1; dcl t2; dcl_2d s1; texldd r0, t0, s1, t1, t2; mov oC0, r0",
         {1,
          {{P::U, 0.5f},
           {P::V, 0.25f},
           {P::DuDx, 0.75f},
           {P::DvDx, 0.5f},
           {P::DuDy, 0.25f},
           {P::DvDy, 0.125f}},
          Sample,
          Gradients}},
        {"ps_3_0; dcl_texcoord v3; dcl_2d s2; texldl r0, v3, s2; mov oC0, r0",
         {2, {{P::U, 0.5f}, {P::V, 0.25f}, {P::Level, 4}}, Sample, Given}},
        {"ps_3_0; dcl_texcoord v3.xy; dcl_2d s2; texld r0, v3, s2; mov oC0, r0",
         {2, {{P::U, 0.5f}, {P::V, 0.25f}}}},

        {"ps_1_1; tex t0; mov r0, t0", {0, {{P::U, 0.5f}, {P::V, 0.25f}}}},
        {"ps_1_4; texld r1, t0; mov r0, r1", {1, {{P::U, 0.5f}, {P::V, 0.25f}}}},
        {"ps_1_4; texld r1, t0_dw.xyw; mov r0, r1", {1, {{P::U, 0.125f}, {P::V, 0.0625f}}}},
        {"ps_1_4; texld r1, t0_dz; mov r0, r1", {1, {{P::U, 0.25f}, {P::V, 0.125f}}}},
        {"ps_1_4; texcrd r2.rgb, t1; phase; texld r2, r2; mov r0, r2", {2, {{P::U, 0.75f}, {P::V, 0.5f}}}},

        {"ps_1_4; mov r1, c3; phase; texld r2, r1_dz; mov r0, r2", {2, {{P::U, 1}, {P::V, 1}}}}, // by 0

        // From here on, t0 has a value that is easy to compute with: its coordinates, cut to 1.
        {"ps_1_1; texcoord t0; texreg2ar t1, t0; mov r0, t1", {1, {{P::U, 1}, {P::V, 0.5f}}}},
        {"ps_1_1; texcoord t0; texreg2gb t1, t0; mov r0, t1", {1, {{P::U, 0.25f}, {P::V, 1}}}},
        {"ps_1_2; texcoord t0; texreg2rgb t1, t0; mov r0, t1", {1, {{P::U, 0.5f}, {P::V, 0.25f}}}},
        // 0.75 + 0.5 * 1 + 0.25 * 2, and 0.5 + 0.5 * 3 + 0.25 * 4
        {"ps_1_1; texcoord t0; texbem t1, t0; mov r0, t1", {1, {{P::U, 1.75f}, {P::V, 3}}}},
        // The value's blue is 1: scaled by 0.25, with 0.125 added.
        {"ps_1_1; texcoord t0; texbeml t1, t0; mov r0, t1",
         {1, {{P::U, 1.75f}, {P::V, 3}}, Sample, Implicit, 0.375f}},
        // Rows are 0.5 * x + 0.25 * y + z.
        {"ps_1_1; texcoord t0; texm3x2pad t1, t0; texm3x2tex t2, t0; mov r0, t2",
         {2, {{P::U, 0.75f}, {P::V, 0.65625f}}}},
        {"ps_1_1; texcoord t0; texm3x3pad t1, t0; texm3x3pad t2, t0; texm3x3tex t3, t0; mov r0, t3",
         {3, {{P::U, 0.75f}, {P::V, 0.65625f}}}},
        {"ps_1_2; texcoord t0; texdp3tex t1, t0; mov r0, t1", {1, {{P::U, 0.75f}}}},
    };
    // Stage 1, because t1 is the destination of texbem and texbeml. The first two values of the
    // matrix go into u and the last two into v. The scale and the offset behind them matter to
    // texbeml alone.
    client.bumpStages[1] = {{1, 2, 3, 4}, 0.25f, 0.125f};
    for (const TextureCase& c : kCases)
        Expect(c.text, c.question.Answer());
}

TEST_P(Direct3D9Pixel, TextureInstructionsComputeValues)
{
    const struct
    {
        std::string text;
        // texcrd leaves the channels outside its mask as the mov from c3 set them: blue is 0, and
        // alpha is 2, which ends at 1.
        Vec4 expected;
    } kCases[] = {
        {"ps_1_1; texcoord t0; mov r0, t0", {0.5f, 0.25f, 1, 1}},
        {"ps_1_2; texcoord t0; texdp3 t1, t0; mov r0, t1", {0.75f, 0.75f, 0.75f, 0.75f}},
        {"ps_1_2; texcoord t0; texm3x3pad t1, t0; texm3x3pad t2, t0; texm3x3 t3, t0; mov r0, t3",
         {0.75f, 0.65625f, 0.75f, 1}},
        {"ps_1_4; mov r0, c3; texcrd r0.rgb, t1", {0.75f, 0.5f, 0.25f, 1}},
        {"ps_1_4; mov r0, c3; texcrd r0.rg, t0_dw.xyw", {0.125f, 0.0625f, 0, 1}},
        {"ps_1_4; mov r0, c3; texcrd r0.rgb, t0_dz", {0.25f, 0.125f, 1, 1}},
        {"ps_1_4; mov r0, c3; texcrd r0.rg, t4_dw.xyw", {1, 1, 0, 1}}, // by 0
        // The first channels of v1, turned by the matrix, on top of those of c0.
        {"ps_1_4; mov r1, v1; mov r0, c0; bem r0.rg, c0, r1", {0.5625f, 0.65625f, 0.125f, 1}},
    };
    // bem writes r0 and so takes the matrix of stage 0. Red is 0.5 - 0.125 * 0.5 + 1 * 0.125 =
    // 0.5625, and green is 0.25 + 0.75 * 0.5 + 0.25 * 0.125 = 0.65625.
    client.bumpStages[0].matrix = {-0.125f, 1, 0.75f, 0.25f};
    for (const auto& c : kCases)
        Expect(c.text, c.expected);
}

// Cubes find the same texel for all lengths of a direction.
TEST_P(Direct3D9Pixel, ReflectsTheEyeInANormal)
{
    // Programs of ps_1_1 don't declare the kind of a texture. The client's state has to name the
    // cubes, and the textures must take three coordinates to match.
    for (uint32_t i = 0; i < 4; ++i) {
        client.pixelState.isCube[i] = 1;
        client.pixels.units.textures[kFirstResource + i].coordinates = 3;
    }
    // Stages 1 to 3 are the rows of a matrix that leaves t0's value as it is, and beside them is the eye.
    const Vec4 rows[] = {{1, 0, 0, 0.5f}, {0, 1, 0, -1}, {0, 0, 1, 2}};
    // The rows go to inputs 6 to 8, which are t1 to t3. Their last channels together are the eye
    // (0.5, -1, 2) that texm3x3vspec uses.
    for (uint32_t row = 0; row < 3; ++row)
        for (uint32_t c = 0; c < 4; ++c)
            client.pixels.inputs[6 + row][c] = {.constant = rows[row][c]};
    // Around the normal (0.5, 0.25, 1), (0.5, -1, 2) becomes 2 * 2 * normal - 1.3125 * eye.
    const Vec4 reflected = {2 - 0.65625f, 1 + 1.3125f, 4 - 2.625f};
    // Normal times eye is 0.25 - 0.25 + 2 = 2, and normal times normal is 0.25 + 0.0625 + 1 =
    // 1.3125. That makes the reflected vector (1.34375, 2.3125, 1.375), whose second channel is
    // the longest. The requests are expected to be divided by it.
    const float longest = reflected[1];
    // The eye in c4 is half of the one beside the rows. This halves the reflected vector, too, but
    // dividing by the longest channel removes the length again, so both instructions share one
    // expectation.
    for (const std::string last : {"texm3x3spec t3, t0, c4", "texm3x3vspec t3, t0"}) {
        ASSERT_TRUE(client.Compile("ps_1_1; def c4, 0.25, -0.5, 1, 0; texcoord t0; texm3x3pad t1, t0; "
                                   "texm3x3pad t2, t0;" +
                                   last + "; mov r0, t3"));
        client.RunPixels(0);
        // The last request is the lookup of stage 3. Its three coordinates stand from index 1 on.
        const SampleRequest& request = client.pixels.units.samples.back();
        EXPECT_EQ(request.texture, kFirstResource + 3);
        for (uint32_t c = 0; c < 3; ++c)
            EXPECT_NEAR(std::bit_cast<float>(request.parameters[1 + c]), reflected[c] / longest, 1e-5f)
                << last;
    }
}

// A negative divisor turns a direction round. Volumes have a place for it.
TEST_P(Direct3D9Pixel, CubesAreProjectedInto)
{
    client.pixelState.isCube[1] = 1;
    // In ps_1_1, tex can't name a divisor, so the division there has to come from the client's
    // state. The other programs ask for it in their text.
    client.pixelState.textureTransforms[1] = 0x60;
    client.pixels.units.textures[kFirstResource + 1].coordinates = 3;
    // The longest channel of the direction is 0.5, as large as w in size. For -0.5 the quotients
    // are (-0.5, 0.25, -1), whose longest already has size 1, so dividing a cube's direction by it
    // changes nothing more. That is why cubes and volumes can share one expectation.
    for (const float w : {-0.5f, 0.5f}) {
        const Vec4 direction = {0.25f, -0.125f, 0.5f, w};
        for (uint32_t c = 0; c < 4; ++c)
            client.pixels.inputs[6][c] = {.constant = direction[c]};
        for (const std::string text :
             {"ps_1_1; tex t1; mov r0, t1", "ps_1_4; texld r1, t1_dw.xyw; mov r0, r1",
              "ps_2_0; dcl t1; dcl_cube s1; texldp r0, t1, s1; mov oC0, r0",
              "ps_2_0; dcl t1; dcl_volume s1; texldp r0, t1, s1; mov oC0, r0"}) {
            SCOPED_TRACE(text);
            ASSERT_TRUE(client.Compile(text));
            // Unlike Expect, this doesn't ask HasKernel first, so the programs have to be ones
            // that get kernel 1.
            for (unsigned kernel = 0; kernel < 2; ++kernel) {
                client.RunPixels(kernel);
                const SampleRequest& request = client.pixels.units.samples.back();
                for (uint32_t c = 0; c < 3; ++c)
                    EXPECT_NEAR(std::bit_cast<float>(request.parameters[1 + c]), direction[c] / w, 1e-5f);
            }
        }
    }
}

TEST_P(Direct3D9Pixel, DepthIsAQuotient)
{
    const struct
    {
        std::string text;
        // Results end at 1, and a divisor of 0 gives 1, too. texdepth divides red by green: v0 has
        // 0.25 / 0.5 = 0.5. For texm3x2depth the row of the pad is divided by the second row: with
        // t1 first that is 0.75 / 0.65625, which is cut, and with t2 first it is 0.875.
        float expected;
    } kCases[] = {
        {"ps_2_0; dcl t0; mov oC0, t0; mov oDepth, t0.y", 0.25f},
        {"ps_1_4; texcrd r5.rgb, t0; phase; texdepth r5; mov r0, r5", 1}, // 2, which is too far
        {"ps_1_4; texcrd r5.rgb, t1; phase; mov r5.rg, r5.b; texdepth r5; mov r0, r5", 1},
        {"ps_1_4; mov r5, v1; phase; mov r5.r, v0; texdepth r5; mov r0, r5", 1},
        {"ps_1_4; mov r5, v0; phase; texdepth r5; mov r0, r5", 0.5f},
        {"ps_1_4; mov r5, c3; phase; mov r5.g, c3.r; texdepth r5; mov r0, r5", 1}, // by 0
        {"ps_1_3; texcoord t0; texm3x2pad t1, t0; texm3x2depth t2, t0; mov r0, t0", 1},
        {"ps_1_3; texcoord t0; texm3x2pad t2, t0; texm3x2depth t1, t0; mov r0, t0", 0.65625f / 0.75f},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        ASSERT_TRUE(client.Compile(c.text));
        // Apart from the values themselves, the record must announce that the kernel writes depth.
        EXPECT_EQ(client.PixelRecord().depthOutput, 1);
        for (const PixelWrite& write : client.RunPixels(0))
            EXPECT_NEAR(std::bit_cast<float>(write.depth), c.expected, 1e-5f);
    }
}

TEST_P(Direct3D9Pixel, NegativeChannelsDiscard)
{
    // Programs read input 5 as t0 or v3. It starts positive in all channels, so that below just
    // the channel under test can discard.
    for (uint32_t c = 0; c < 4; ++c)
        client.pixels.inputs[5][c] = {.constant = 1};
    const struct
    {
        std::string text;
        // One bit for each channel, with x lowest. In the last case v0 < 0.75 holds for x and y,
        // while texkill looks at y and z, so y alone remains: 0b0010.
        uint32_t channels; // that discard
    } kCases[] = {
        {"ps_1_1; texkill t0; mov r0, v0", 0b0111},
        {"ps_1_4; texkill t0; phase; mov r0, v0", 0b0111},
        {"ps_1_4; texcrd r1.rgb, t0; phase; texkill r1; mov r0, v0", 0b0111},
        {"ps_2_0; dcl t0; dcl v0; texkill t0; mov oC0, v0", 0b1111},
        {"ps_2_0; dcl t0; dcl v0; mov r0, t0; texkill r0.xw; mov oC0, v0", 0b1001},
        {"ps_2_1; dcl t0; dcl v0; setp_gt p0, v0.x, v0.y; (p0) texkill t0; mov oC0, v0", 0},
        {"ps_3_0; dcl_texcoord v3; dcl_color v0; setp_lt p0, v0.x, v0.y; (p0) texkill v3; mov oC0, v0",
         0b1111},
        {"ps_2_1; dcl t0; dcl v0; mov r0, t0; setp_lt p0, v0, v0.z; (p0) texkill r0.yz; mov oC0, v0", 0b0010},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        ASSERT_TRUE(client.Compile(c.text));
        for (uint32_t channel = 0; channel < 4; ++channel) {
            Plane& plane = client.pixels.inputs[5][channel];
            // Half of the eight pixels get -1 and the others 1. A channel that counts leaves 4
            // writes, and one that doesn't leaves 8.
            plane = PixelThreads::PlaneOfRows(1, -1);
            const size_t expected = c.channels >> channel & 1 ? 4 : 8;
            EXPECT_EQ(client.RunPixels(0).size(), expected) << "channel " << channel;
            // Makes the channel positive again, or it would go on discarding while the next one is
            // tested.
            plane = {.constant = 1};
        }
    }
}

// The client says how often, and the break never comes to discarded pixels.
TEST_P(Direct3D9Pixel, DiscardedPixelsLeaveNestedLoops)
{
    // Integer constants are read as integers, so the count goes in as bits. Three nested loops of
    // 255 passes make more than 16 million if nothing ends them early.
    client.vertices.buffers[0].at(256) = {std::bit_cast<float>(255)};
    for (uint32_t c = 0; c < 4; ++c)
        client.pixels.inputs[5][c] = PixelThreads::PlaneOfRows(1, -1);
    // Kept pixels have 1 in v3.x, which is at least the 0 in c10.y, so they leave each loop in its
    // first pass. Discarded pixels have -1 and fail this comparison each time.
    const std::string leave = "break_ge v3.x, c10.y; endrep; ";
    ASSERT_TRUE(
        client.Compile("ps_3_0; dcl_texcoord v3; def c10, 1, 0, 0, 0; texkill v3; mov r0, c10.y; rep i0; "
                       "rep i0; rep i0; add r0, r0, c10.x; " +
                       leave + leave + leave + "mov oC0, r0"));
    const std::vector<PixelWrite> writes = client.RunPixels(0);
    // Four pixels are kept, and each has gone through the innermost addition once, so the colour
    // is 1.
    EXPECT_EQ(writes.size(), 4);
    for (const PixelWrite& write : writes)
        EXPECT_EQ(ColorOf(write)[0], 1);
}

TEST_P(Direct3D9Pixel, InputsOfTheLastModelHaveNames)
{
    // The loop counts through v0 and v1.
    Expect("ps_3_0; dcl_color v0; dcl_color1 v1; defi i0, 2, 0, 1, 0; def c4, 0, 0, 0, 0; mov r0, c4; loop "
           "aL, i0; add r0, r0, "
           "v[aL]; endloop; mov oC0, r0",
           {0.75f, 0.625f, 1, 1.375f});
    // How often is the client's to say, and v2 doesn't exist.
    client.vertices.buffers[0].at(256) = {std::bit_cast<float>(2), 0, std::bit_cast<float>(3), 0};
    // aL is 0 and then 3, so the sum is c1 + v0 + v3, and v3 has the values of the first
    // coordinate. In the third channel that is 3 + 0.75 + 2 = 5.75.
    Expect(
        "ps_3_0; dcl_color v0; dcl_color1 v1; dcl_texcoord v3; mov r0, c1; loop aL, i0; add r0, r0, v[aL]; "
        "endloop; mov oC0, r0",
        {1.75f, 2.75f, 5.75f, 9});
    for (const bool isFront : {true, false}) {
        client.pixels.isFrontFacing = isFront;
        const float sign = isFront ? 1.0f : -1.0f;
        Expect("ps_3_0; dcl vFace; mov oC0, vFace", {sign, sign, sign, sign});
    }
    // r0 has x in its first channel and y in its last. Eight pixels write to two targets, oC0 and,
    // with the sign turned, oC2, which makes 16 writes.
    ASSERT_TRUE(client.Compile("ps_3_0; dcl vPos.xy; mov r0, vPos.xyxy; mov oC0, r0; mov oC2, -r0"));
    const std::vector<PixelWrite> writes = client.RunPixels(0);
    ASSERT_EQ(writes.size(), 16);
    for (const PixelWrite& write : writes) {
        const auto [x, y] = PixelThreads::PlaceOf(write.pixel);
        const float sign = write.binding == PixelThreads::kFirstTarget ? 1.0f : -1.0f;
        EXPECT_EQ(ColorOf(write)[0], sign * static_cast<float>(x));
        EXPECT_EQ(ColorOf(write)[3], sign * static_cast<float>(y));
    }
}

TEST_P(Direct3D9Pixel, DerivativesFollowTheWindow)
{
    // p0 is v0 > 0.5 and holds in the last two channels. dsx_sat cuts the negative slopes to 0,
    // and the dsx under p0 then fills z and w of r0. As p0.z holds, the dsy under !p0.z must leave
    // r1.x alone.
    ASSERT_TRUE(
        client.Compile("ps_2_1; dcl t0; dcl v0; setp_gt p0, v0, v0.y; dsx_sat r0, t0; dsy r1, -t0.yxwz;"
                       "(p0) dsx r0, t0_abs; (!p0.z) dsy r1.x, t0; add r0, r0, r1; mov oC0, r0"));
    // Columns lie a quarter apart, and rows a half.
    for (uint32_t c = 0; c < 4; ++c) {
        const auto number = static_cast<float>(c);
        // The factors cancel the spacing, so from one pixel to the next, channel c changes by
        // -(0.5 + c) along a row and by 2 + c down a column. The constant keeps t0 negative at
        // these pixels, so t0_abs is -t0 and its slopes have the opposite sign.
        client.pixels.inputs[5][c] = {.x = -4 * (0.5f + number), .y = 2 * (2 + number), .constant = -4000};
    }
    // r0 is (0, 0, 2.5, 3.5). r1 takes the slopes (2, 3, 4, 5) in the order yxwz with a minus,
    // which is (-3, -2, -5, -4). Floats hold these numbers exactly, so equality is a fair test.
    for (const PixelWrite& pixel : client.RunPixels(0))
        EXPECT_EQ(ColorOf(pixel), (Vec4{-3, -2, 2.5f - 5, 3.5f - 4}));
}

// Where the client's state has texture coordinates of the pixel itself.
TEST_P(Direct3D9Pixel, ProgramsAskForCentroids)
{
    // Passed to PositionOf as a number, so the order of the two names matters.
    enum Kind : unsigned
    {
        Pixel,
        Centroid,
    };
    const struct
    {
        std::string text;
        // Where the register's data arrives: 2 for the first colour, and 5 for the first
        // coordinate as well as for the normal declared as v3.
        uint32_t input;
        // In ps_2_0, v0 is expected at the centroid without asking. The other inputs here move
        // there by their declaration.
        Kind kind;
    } kCases[] = {
        {"ps_2_0; dcl t0; mov oC0, t0", 5, Pixel},
        {"ps_2_0; dcl_centroid t0; mov oC0, t0", 5, Centroid},
        {"ps_2_0; dcl v0; mov oC0, v0", 2, Centroid},
        {"ps_3_0; dcl_texcoord v3; mov oC0, v3", 5, Pixel},
        {"ps_3_0; dcl_texcoord_centroid v3; mov oC0, v3", 5, Centroid},
        {"ps_3_0; dcl_normal v3; mov oC0, v3", 5, Pixel},
        {"ps_3_0; dcl_normal_centroid v3; mov oC0, v3", 5, Centroid},
    };
    // Has a slope in both directions, so a value evaluated at the other place within the pixel
    // comes out different wherever the two places give different sums.
    const Plane plane = {.x = 2, .y = 3, .constant = 1};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        client.pixels.inputs[c.input].fill(plane);
        ASSERT_TRUE(client.Compile(c.text));
        // One channel is enough, as fill gave all of them the same plane.
        for (const PixelWrite& write : client.RunPixels(0))
            EXPECT_FLOAT_EQ(ColorOf(write)[1], plane.At(PixelThreads::PositionOf(write.pixel, c.kind)));
    }
}

// Runs the tests of the fixture for each of kFamilies. GetParam hands the family to the client.
INSTANTIATE_TEST_SUITE_P(Generations, Direct3D9Pixel, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
