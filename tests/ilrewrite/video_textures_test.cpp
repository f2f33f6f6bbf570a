/*
 * Runs small IL shaders in an interpreter to check that samples of video textures give colors,
 * whether luma and chroma lie in one plane or are spread over two or three. A test declares
 * resources, describes textures and samplers by register in an SVideoTextures, then calls
 * FindPlaneRegisters, which picks free registers for the further planes, and after it
 * ApplyVideoTextures, which rewrites the program. The texture callback of the interpreter answers
 * by the register it is asked for, so a wrong plane or component shows in the result. Loads, full
 * register ranges and samples that must stay as they are have tests of their own.
 */
#include "ilrewrite/video_textures.h"

#include "shared/il_interpreter.h"
#include "shared/il_shader.h"

#include <cmath>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using Planes = SVideoTextures::Planes;
using Color = std::array<float, 4>;

// What the planes of a texture have, by their register: in the order of the message.
using Texels = std::map<uint32_t, Color>;

// One setup of a texture and a sampler, the texels its planes return and the color expected from
// them. A 9 in a texel marks a component that must not be used: it would throw the result far off.
struct Case
{
    const char* name;
    SVideoTextures::Texture texture;
    SVideoTextures::Sampler sampler;
    Texels texels; // registers 0 and 2 are free
    Color result;
    uint32_t samplerType = 0;
};

constexpr float kHalf = 0.5f;
// Chroma is neutral at 0.5. For red, x is 0.75 and so 0.25 above that: red becomes 0.25 + 0.25 *
// 1.402, green 0.25 - 0.25 * 0.7141, and z at 0.5 leaves blue at 0.25. In the case that would be
// too bright, red comes to (1 - 0.0625) * 1.164 = 1.09 and is held at 1. The last case only moves
// components, so its 2 and 3 are not clamped.
const Case kCases[] = {
    {"grey in full range",
     {},
     {true, false, 2},
     {{1, {kHalf, 0.25f, kHalf, 0.75f}}},
     {0.25f, 0.25f, 0.25f, 0.75f}},
    {"black of television", {}, {true, false, 0}, {{1, {kHalf, 0.0625f, kHalf, 1}}}, {0, 0, 0, 1}},
    {"red",
     {},
     {true, false, 2},
     {{1, {0.75f, 0.25f, kHalf, 1}}},
     {0.25f + 0.25f * 1.402f, 0.25f - 0.25f * 0.7141f, 0.25f, 1}},
    {"what would be too bright",
     {},
     {true, false, 1},
     {{1, {kHalf, 1, 1, 1}}},
     {1, 0.9375f * 1.164f - kHalf * 0.213f, 1, 1}},
    {"chroma values in the other order",
     {},
     {true, true, 2},
     {{1, {kHalf, 0.25f, 0.75f, 0}}},
     {0.25f + 0.25f * 1.402f, 0.25f - 0.25f * 0.7141f, 0.25f, 1}},
    {"three planes",
     {Planes::Three},
     {false, false, 2},
     {{1, {9, 0.25f, 9, 9}}, {0, {0.75f, 9, 9, 9}}, {2, {9, 9, kHalf, 9}}},
     {0.25f + 0.25f * 1.402f, 0.25f - 0.25f * 0.7141f, 0.25f, 1}},
    {"two planes",
     {Planes::Two},
     {false, false, 2},
     {{1, {0.25f, 9, 9, 9}}, {0, {kHalf, 0.75f, 9, 9}}},
     {0.25f + 0.25f * 1.402f, 0.25f - 0.25f * 0.7141f, 0.25f, 1}},
    {"two planes with swapped chroma",
     {Planes::TwoWithSwapped},
     {false, false, 2},
     {{1, {0.25f, 9, 9, 9}}, {0, {0.75f, kHalf, 9, 9}}},
     {0.25f + 0.25f * 1.402f, 0.25f - 0.25f * 0.7141f, 0.25f, 1}},
    {"three planes with chroma values in the other order",
     {Planes::Three},
     {false, true, 2},
     {{1, {9, 0.25f, 9, 9}}, {0, {kHalf, 9, 9, 9}}, {2, {9, 9, 0.75f, 9}}},
     {0.25f + 0.25f * 1.402f, 0.25f - 0.25f * 0.7141f, 0.25f, 1}},
    {"colors in another order", {}, {true}, {{1, {1, 2, 3, 4}}}, {2, 3, 1, 1}, 10},
};

ILInterpreter::Vector Bits(const Color& color) { return std::bit_cast<ILInterpreter::Vector>(color); }

// Of some components, where a predicate says so, and by indices of the texture and the sampler.
void ExpectColor(const Case& test, bool isPredicated, bool isChosen, bool choosesSampler)
{
    TestTools::ILShader source("", {});
    SShaderILState& state = source.Program();
    state.DeclareResource(1, {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float});
    state.DeclareSampler(2, SHADER_SAMPLER_TYPE::Default);
    state.DeclareSampler(3, static_cast<SHADER_SAMPLER_TYPE>(test.samplerType));
    // Nothing writes r0 and r4, and the expectations count on zeros there. Then p0 is true for x
    // alone (0 < 1, but not 0 < 0), and t0[r4.x+1] and s0[r4.y+3] reach registers 1 and 3, the
    // same as the direct forms.
    TestTools::ParseIL(
        "CompareFloat.Less p0 = r0, (1.0, 0, 0, 0)\n" + std::string(isPredicated ? "(p0) " : "") +
            (isChosen ? "SampleLevel.2D r1.xyz = r0, t0[r4.x+1].zyxw" : "SampleLevel r1.xyz = r0, t1.zyxw") +
            (choosesSampler ? ", s0[r4.y+3]" : ", s3") + ", r0.x\nMove r2 = r1",
        *state.mainProgram);
    SVideoTextures video;
    video.textures[1] = test.texture;
    video.samplers[3] = test.sampler;
    ASSERT_EQ(FindPlaneRegisters({source.shader.Get()}, video), ErrorCode::Success);
    ASSERT_EQ(ApplyVideoTextures(source, video), ErrorCode::Success);

    ILInterpreter interpreter(*source.Program().mainProgram);
    // The first component of source 1 is the texture register after indexing. A register without
    // texels makes at() throw, so a read from an unexpected plane cannot pass unnoticed.
    interpreter.texture = [&](const CShaderInstruction&, const auto& sources) {
        return Bits(test.texels.at(sources[1][0]));
    };
    interpreter.Run();
    const auto found = std::bit_cast<Color>(interpreter.registers[{ILRegister::Temporary, 2}]);
    // The swizzle .zyxw turns the color round, so component 0 is compared with result[2] and
    // component 2 with result[0]. Under the predicate only x is written, and y and z keep their
    // zeros.
    for (uint32_t i = 0; i < 3; ++i)
        EXPECT_NEAR(found[i], isPredicated && i != 0 ? 0 : test.result[2 - i], 1e-6f) << "component " << i;
    // The write mask has to survive the rewriting: w of r1 is not written.
    EXPECT_EQ(found[3], 0);
    // Only register 1 was declared by hand. The planes in registers 0 and 2 must have been
    // declared on the way.
    for (const auto& [plane, texel] : test.texels)
        EXPECT_TRUE(state.resources->IsDeclared(plane));
}

TEST(VideoTextures, HaveTheirColors)
{
    // Each case runs in eight forms, because predicate and indices have to hold for the samples of
    // all planes.
    for (const Case& test : kCases)
        for (const bool isPredicated : {false, true})
            for (const bool isChosen : {false, true})
                for (const bool choosesSampler : {false, true}) {
                    SCOPED_TRACE(testing::Message() << test.name << (isPredicated ? ", predicated" : "")
                                                    << (isChosen ? ", chosen" : "")
                                                    << (choosesSampler ? ", by a chosen sampler" : ""));
                    ExpectColor(test, isPredicated, isChosen, choosesSampler);
                }
}

// They have no sampler that could tell of a standard.
TEST(VideoTextures, LoadsSeeAllPlanes)
{
    // t1 has two planes, and t4 has no entry and stays an ordinary texture. The sample uses s0,
    // for which no settings are given, so the load from t1 must arrive at the same color.
    TestTools::ILShader source("SampleLevel r1 = r0, t1, s0, 0\nLoadTexel r2 = r0, t1\nLoadTexel r3 = r0, t4",
                               {});
    SShaderILState& state = source.Program();
    for (const uint32_t texture : {1, 4})
        state.DeclareResource(texture, {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float});
    SVideoTextures video;
    video.textures[1].planes = Planes::Two;
    ASSERT_EQ(FindPlaneRegisters({source.shader.Get()}, video), ErrorCode::Success);
    ASSERT_EQ(ApplyVideoTextures(source, video), ErrorCode::Success);
    ILInterpreter interpreter(*state.mainProgram);
    // Register 0 is the first free one and thus holds the chroma plane, while register 1 keeps the
    // luma.
    interpreter.texture = [](const CShaderInstruction&, const auto& sources) {
        return Bits(sources[1][0] == 0 ? Color{0.5f, 0.75f, 9, 9} : Color{0.25f, 9, 9, 9});
    };
    interpreter.Run();
    const auto temporary = [&](uint32_t reg) {
        return std::bit_cast<Color>(interpreter.registers[{ILRegister::Temporary, reg}]);
    };
    EXPECT_EQ(temporary(2), temporary(1));
    // Neither plane has a usable alpha, as both return 9 there, so it must be set to one.
    EXPECT_EQ(temporary(2)[3], 1);
    EXPECT_EQ(temporary(3), (Color{0.25f, 9, 9, 9}));
}

TEST(VideoTextures, PlanesStayInTheRangeOfTheClient)
{
    // Registers 32 to 63 give the stage 32 of them. Textures 0 to 30 leave one free: enough for
    // the second plane of Planes::Two, but not for the two further planes of Planes::Three.
    SStageBindingLayout layout = {};
    layout.firstResource = 32;
    layout.lastResource = 63;
    TestTools::ILShader source("", {.bindings = {true, layout}});
    for (uint32_t texture = 0; texture < 31; ++texture)
        source.Program().DeclareResource(
            texture, {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float});
    SVideoTextures video;
    video.textures[0].planes = Planes::Two;
    EXPECT_EQ(FindPlaneRegisters({source.shader.Get()}, video), ErrorCode::Success);
    video.textures[0].planes = Planes::Three;
    EXPECT_EQ(FindPlaneRegisters({source.shader.Get()}, video), ErrorCode::Failure);
}

TEST(VideoTextures, LeaveOtherSamplesAlone)
{
    // t0 is sampled but is no video texture; t1 has three planes but is only compared and
    // gathered. Neither gives a reason to change the text.
    const char* const text = R"(Sample r1 = r0, t0, s0
                                SampleCompare r1 = r0, t1, s0, r0
                                Gather r1 = r0, t1, s0)";
    TestTools::ILShader source(text, {});
    for (uint32_t i : {0, 1})
        source.Program().DeclareResource(
            i, {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float});
    SVideoTextures video;
    video.textures[1].planes = Planes::Three;
    ASSERT_EQ(FindPlaneRegisters({source.shader.Get()}, video), ErrorCode::Success);
    ASSERT_EQ(ApplyVideoTextures(source, video), ErrorCode::Success);
    EXPECT_EQ(TestTools::TextOf(*source.Program().mainProgram), TestTools::Lines(text));

    // With 0 to 126 taken, the two further planes of t1 find no room. That is reported even though
    // no instruction here would read them.
    for (uint32_t i = 0; i < 127; ++i)
        source.Program().DeclareResource(
            i, {SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float});
    EXPECT_NE(FindPlaneRegisters({source.shader.Get()}, video), ErrorCode::Success);
}

} // namespace
} // namespace OXA
