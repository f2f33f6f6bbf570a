// What programs ask of textures beside their texels: sizes, samples and where these lie.
#include "translate/texture_program.h"

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;
using Type = SHADER_RESOURCE_TYPE;
using Values = std::array<uint32_t, 4>;

// Results are compared as raw bits, so floats must match exactly, and one array can hold integers
// and floats together.
uint32_t Bits(float value) { return std::bit_cast<uint32_t>(value); }

// A failed compile is recorded without ending the test. The result then has two objects with one
// output each, so callers that index [1][0] stay in range.
std::vector<ObjectOutputs> Compute(TextureProgram& program)
{
    const bool isCompiled = Ok(program.compile.Compile(OPTIMIZER_LEVEL::Default));
    EXPECT_TRUE(isCompiled);
    return isCompiled ? program.compile.RunObjects() : std::vector(2, ObjectOutputs(1));
}

TEST(TextureQueries, TellSizesOfALevel)
{
    struct Case
    {
        Type type;
        unsigned coordinates;
        bool isArray;
        Values sizes; // of level 1
        // Counts the leading components that are lengths: these halve with the level and have
        // reciprocals. Layers do neither, so from a size of 64, 24, 6 a 1D array keeps 24 at level
        // 1, while a 3D texture gets 32, 12, 3.
        uint32_t directions;
    };
    constexpr Case kCases[] = {
        {Type::Texture1D, 1, false, {32, 0, 0, 5}, 1},
        {Type::Texture1DArray, 2, true, {32, 24, 0, 5}, 1},
        {Type::Texture2D, 2, false, {32, 12, 0, 5}, 2},
        {Type::Texture2DArray, 3, true, {32, 12, 6, 5}, 2},
        {Type::Texture3D, 3, false, {32, 12, 3, 5}, 3},
        {Type::TextureCubeArray, 3, true, {32, 12, 6, 5}, 2},
        {Type::Texture2DAlternate, 2, false, {32, 12, 0, 5}, 2},
    };
    for (const Target& target : kTargets)
        for (const Case& test : kCases) {
            SCOPED_TRACE(testing::Message() << "type " << int(test.type) << ", family " << int(target.family)
                                            << ", channels " << target.channels);
            // The added vector makes r0.y the truncated v0.y plus 1, so the first query gets its
            // level at run time and the other two get it as a literal. The 7 in o0 shows which
            // components a query leaves alone.
            const auto ask = [&](const std::string& text) {
                TextureProgram program(target, {test.type, test.coordinates, test.isArray},
                                       "Move o0 = 7\nFloatToInt r0 = v0.y\nAddInt r0 = r0, (0, 1, 2, 3)\n" +
                                           text);
                Texture& texture = program.compile.textures.begin()->second;
                texture.size = {64, 24, 6};
                texture.levels = 5;
                return Compute(program)[1][0];
            };
            const auto [x, y, z, levels] = test.sizes;
            // The swizzle wzyx reverses the answer, so the level count comes first.
            EXPECT_EQ(ask("ResourceInfoUInt o0 = r0.y, t2.wzyx"), (Values{levels, z, y, x}));
            EXPECT_EQ(ask("ResourceInfoFloat o0.xy = 1, t2"), (Values{Bits(float(x)), Bits(float(y)), 7, 7}));
            // For a 2D array this gives 1/32, 1/12 and then 6.0, the plain layer count. A
            // component that the type lacks is 0 and lies beyond the directions, so it is never
            // divided by.
            const auto part = [&](uint32_t size, uint32_t direction) {
                return Bits(direction < test.directions ? 1 / float(size) : float(size));
            };
            EXPECT_EQ(ask("ResourceInfoReciprocal o0 = 1, t2"),
                      (Values{part(x, 0), part(y, 1), part(z, 2), Bits(float(levels))}));
        }
}

TEST(TextureQueries, KnowNoReciprocalOfABuffer)
{
    for (const Target& target : kTargets)
        for (const char* opcode : {"ResourceInfoFloat", "ResourceInfoReciprocal"}) {
            TextureProgram program(target, {Type::Buffer, 1}, std::string(opcode) + " o0 = 0, t2");
            // Character 12 is the first one behind "ResourceInfo": 'F' for Float, which must
            // compile, and 'R' for Reciprocal, which must be refused.
            EXPECT_EQ(Ok(program.compile.Compile(OPTIMIZER_LEVEL::Default)), opcode[12] == 'F')
                << opcode << ", family " << int(target.family) << ", channels " << target.channels;
        }
}

// Kernels write samples into layers of their own.
TEST(TextureQueries, TellLayersFromSamplesWhereTheProgramWrites)
{
    constexpr uint32_t kFirstUAV = 40, kLayers = 3;
    for (const Target& target : kTargets)
        for (const unsigned logarithm : {0, 1, 2, 3}) {
            if (target.IsVec4() && target.family == FamA) // its vertices have no views
                continue;
            SCOPED_TRACE(testing::Message() << (1 << logarithm) << " samples, family " << int(target.family)
                                            << ", channels " << target.channels);
            // The swizzle xywz exchanges the last two components, so the sample count is expected
            // before the layers.
            TextureProgram program(target, k2D, "ResourceInfoMultisample o0 = 0, u1.xywz");
            program.compile.shader->bindings.layout.firstUAV = kFirstUAV;
            program.compile.shader->bindings.layout.lastUAV = kFirstUAV + 7;
            program.compile.shader->program->DeclareUAV(
                1, {.type = Type::Texture2DArray, .returnType = SHADER_RESOURCE_RETURN_TYPE::Float});
            // Where messages name the sample, surfaces have real ones.
            const bool isReal = target.family == FamD && !target.IsVec4();
            // With 4 samples, a surface without real samples has 3 << 2 = 12 layers and a sample
            // count of 1, and the query must still tell 4 samples and 3 layers. A real one has 3
            // layers and 4 samples. The entry belongs to u1, one behind the first UAV.
            program.compile.textures[kFirstUAV + 1] = {
                .coordinates = 3,
                .isArray = true,
                .size = {64, 24, isReal ? kLayers : kLayers << logarithm},
                .samples = isReal ? 1u << logarithm : 1,
                .layout = isReal ? 3 : logarithm + 1};
            EXPECT_EQ(Compute(program)[1][0], (Values{64, 24, 1u << logarithm, kLayers}));
        }
}

struct SamplePlace
{
    int x, y; // in sixteenths of a pixel, from its centre
};
// One list for each tested count, whose size is the number of samples: 1, 2, 4, 8 and 16. The
// order within a list is the sample index. Coordinates run from -8 to 7, so results lie between
// -0.5 and 0.4375.
const std::vector<SamplePlace> kPlaces[] = {
    {{0, 0}},
    {{4, 4}, {-4, -4}},
    {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}},
    {{1, -3}, {-1, 3}, {5, 1}, {-3, -5}, {-5, 5}, {-7, -1}, {3, 7}, {7, -7}},
    {{1, 1},
     {-1, -3},
     {-3, 2},
     {4, -1},
     {-5, -2},
     {2, 5},
     {5, 3},
     {3, -5},
     {-2, 6},
     {0, -7},
     {-4, -6},
     {-6, 4},
     {-8, 0},
     {7, -4},
     {6, 7},
     {-7, -8}},
};

TEST(TextureQueries, TellHowManySamplesThereAreAndWhere)
{
    for (const Target& target : kTargets)
        for (const std::vector<SamplePlace>& places : kPlaces) {
            const auto samples = static_cast<uint32_t>(places.size());
            // Sixteen samples are asked for from FamC on; the comparison relies on the order of
            // the enumerators.
            if (samples == 16 && target.family < FamC)
                continue;
            SCOPED_TRACE(testing::Message() << samples << " samples, family " << int(target.family)
                                            << ", channels " << target.channels);
            const auto make = [&](const std::string& text) {
                auto program = std::make_unique<TextureProgram>(target, k2D, text);
                program->compile.textures.begin()->second.SetSamples(static_cast<Family>(target.family),
                                                                     samples);
                return program;
            };
            EXPECT_EQ(Compute(*make("SampleInfoUInt o0 = t2"))[0][0], (Values{samples, 0, 0, 0}));
            // The swizzle yxzw brings the count from x to y, and z is 0. The mask leaves x and w
            // at the 7 written before.
            EXPECT_EQ(Compute(*make("Move o0 = 7\nSampleInfoFloat o0.yz = t2.yxzw"))[0][0],
                      (Values{7, Bits(float(samples)), 0, 7}));

            // The program is compiled once and run for several indices, which arrive through v0.z.
            // An assertion is used here because the runs below need the compiled code.
            const auto program = make("SamplePosition o0 = t2.yxzw, v0.z");
            ASSERT_EQ(program->compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            // Two objects ask for two neighbouring samples in each run. The loop includes first ==
            // samples, so with 4 samples the indices 4 and 5 are asked for as well.
            for (uint32_t first = 0; first <= samples; first += 2) {
                // The index is an integer whose bits travel through a float input; a conversion to
                // float would ask for another sample.
                for (uint32_t i : {0, 1})
                    program->compile.inputs[0][i][2] = std::bit_cast<float>(first + i);
                const std::vector<ObjectOutputs> objects = program->compile.RunObjects();
                for (uint32_t i : {0, 1}) {
                    // Indices behind the last sample must give the centre, 0 and 0.
                    const SamplePlace place = first + i < samples ? places[first + i] : SamplePlace{};
                    // The swizzle puts y first: sample 0 of 4 lies at (-2, -6), so -0.375 and then
                    // -0.125 are expected.
                    EXPECT_EQ(objects[i][0],
                              (Values{Bits(float(place.y) / 16), Bits(float(place.x) / 16), 0, 0}))
                        << "sample " << first + i;
                }
            }
        }
}

} // namespace
} // namespace OXA::TestTools
