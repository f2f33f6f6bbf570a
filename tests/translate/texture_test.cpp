// What programs get from their textures, on the scalar path at every width: the sampler of the thread model
// answers with a number that follows from all that it was asked.
#include "il/il_state.h"
#include "shared/il_text.h"
#include "shared/scalar_compile.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;
using P = SampleParameter;
using Type = SHADER_RESOURCE_TYPE;

constexpr uint32_t kFirstTexture = 20; // in the binding table
constexpr uint32_t kTexture = 2, kSampler = 3;

struct Shape
{
    Type type;
    unsigned coordinates;
    bool isArray = false;
};
constexpr Shape kShapes[] = {
    {Type::Texture1D, 1}, {Type::Texture1DArray, 2, true}, {Type::Texture2D, 2},
    {Type::Texture3D, 3}, {Type::Texture2DArray, 3, true},
};

struct Target
{
    RenderCoreFamily family;
    uint32_t channels;
};
constexpr Target kTargets[] = {{FamA, 8}, {FamA, 16}, {FamA, 32}, {FamB, 8}, {FamB, 16}, {FamB, 32},
                               {FamC, 8}, {FamC, 16}, {FamC, 32}, {FamD, 8}, {FamD, 16}, {FamD, 32}};

// An operation on texture 2 with sampler 3 that reads inputs and writes o1.
class TextureProgram
{
public:
    TextureProgram(const Target& target, const Shape& shape, const std::string& text)
        : compile(target.family, COMPILER_CLIENT_TYPE::Direct3D10, target.channels), shape(shape)
    {
        SShaderILState& program = *compile.shader->program;
        compile.shader->bindings.layout.firstResource = kFirstTexture;
        compile.shader->bindings.layout.lastResource = kFirstTexture + 15;
        program.DeclareResource(kTexture, {shape.type, SHADER_RESOURCE_RETURN_TYPE::Float});
        program.DeclareSampler(kSampler, {});
        for (uint32_t input = 0; input < kInputs; ++input) {
            compile.shader->DeclareInput(input, SHADER_USAGE::None, SHADER_MASK::XYZW);
            for (uint32_t object = 0; object < 2; ++object)
                for (uint32_t component = 0; component < 4; ++component)
                    compile.inputs[input][object][component] = Input(object, input, component);
        }
        compile.shader->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW, 0);
        ParseIL(text, *program.mainProgram);
        compile.textures[kFirstTexture + kTexture] = {.coordinates = shape.coordinates,
                                                      .isArray = shape.isArray};
    }

    static constexpr uint32_t kInputs = 5;
    static float Input(uint32_t object, uint32_t input, uint32_t component)
    {
        return static_cast<float>(16 * input + 4 * component + object % 2 + 1) / 8;
    }

    ScalarCompile compile;
    const Shape shape;
};

struct Asked
{
    P parameter;
    uint32_t input;
    uint32_t component = 0;
};

struct Case
{
    const char* text;
    SampleOperation operation;
    SampleLevel level;
    std::vector<Asked> parameters = {}; // beside the coordinates, which are v0
};

constexpr SampleLevel kImplicit = SampleLevel::Implicit, kGiven = SampleLevel::Given;
constexpr Asked kDuDx{P::DuDx, 1, 0}, kDvDx{P::DvDx, 1, 1}, kDrDx{P::DrDx, 1, 2};
constexpr Asked kDuDy{P::DuDy, 2, 0}, kDvDy{P::DvDy, 2, 1}, kDrDy{P::DrDy, 2, 2};

// clang-format off
const Case kSamples[] = {
    {"Sample o0 = v0, t2, s3", SampleOperation::Sample, kImplicit},
    {"SampleClamp o0 = v0, t2, s3, v1.y", SampleOperation::Sample, kImplicit, {{P::Clamp, 1, 1}}},
    {"SampleBias o0 = v0, t2, s3, v1.z", SampleOperation::Sample, SampleLevel::Biased, {{P::Bias, 1, 2}}},
    {"SampleBiasClamp o0 = v0, t2, s3, v1, v2", SampleOperation::Sample, SampleLevel::Biased, {{P::Bias, 1}, {P::Clamp, 2}}},
    {"SampleLevel o0 = v0, t2, s3, v1", SampleOperation::Sample, kGiven, {{P::Level, 1}}},
    {"SampleGradient o0 = v0, t2, s3, v1, v2", SampleOperation::Sample, SampleLevel::Gradients,
     {kDuDx, kDvDx, kDrDx, kDuDy, kDvDy, kDrDy}},
    {"SampleGradientClamp o0 = v0, t2, s3, v1, v2, v3", SampleOperation::Sample, SampleLevel::Gradients,
     {kDuDx, kDvDx, kDrDx, kDuDy, kDvDy, kDrDy, {P::Clamp, 3}}},
    {"SampleCompare o0 = v0, t2, s3, v1", SampleOperation::Compare, kImplicit, {{P::Reference, 1}}},
    {"SampleCompareClamp o0 = v0, t2, s3, v1, v2", SampleOperation::Compare, kImplicit, {{P::Reference, 1}, {P::Clamp, 2}}},
    {"SampleCompareBias o0 = v0, t2, s3, v1", SampleOperation::Compare, SampleLevel::Biased, {{P::Reference, 1}, {P::Bias, 0, 3}}},
    {"SampleCompareLevel o0 = v0, t2, s3, v1", SampleOperation::Compare, kGiven, {{P::Reference, 1}, {P::Level, 0, 3}}},
    {"SampleCompareGradient o0 = v0, t2, s3, v1, v2, v3", SampleOperation::Compare, SampleLevel::Gradients,
     {kDuDx, kDvDx, kDrDx, kDuDy, kDvDy, kDrDy, {P::Reference, 3}}},
};
// clang-format on

bool Matters(P parameter, const Shape& shape)
{
    const unsigned directions = shape.coordinates - shape.isArray;
    return parameter == P::DvDx || parameter == P::DvDy   ? directions > 1
           : parameter == P::DrDx || parameter == P::DrDy ? directions > 2
                                                          : true;
}

TEST(Textures, AreSampled)
{
    for (const Target& target : kTargets)
        for (const Shape& shape : kShapes)
            for (const Case& test : kSamples) {
                SCOPED_TRACE(testing::Message() << test.text << ", type " << int(shape.type) << ", family "
                                                << int(target.family) << ", channels " << target.channels);
                TextureProgram program(target, shape, test.text);
                ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
                for (uint32_t object = 0; object < target.channels; ++object) {
                    SampleRequest expected{test.operation, test.level, kFirstTexture + kTexture, kSampler};
                    for (uint32_t c = 0; c < shape.coordinates; ++c)
                        expected.Set(static_cast<P>(static_cast<uint32_t>(P::U) + c),
                                     program.Input(object, 0, c));
                    for (const Asked& asked : test.parameters)
                        if (Matters(asked.parameter, shape))
                            expected.Set(asked.parameter,
                                         program.Input(object, asked.input, asked.component));
                    ASSERT_EQ(program.compile.samples.at(object), expected) << "object " << object;
                    for (uint32_t c = 0; c < 4; ++c)
                        ASSERT_EQ(objects[object][0][c], expected.Component(c)) << "object " << object;
                }
            }
}

// Sources are read and results written as by any other operation.
TEST(Textures, AnswerAsTheProgramWants)
{
    constexpr float kOld = 3;
    const std::string text = "Move o0 = 3.0\n"
                             "CompareFloat.Greater p0 = v0, 0.125\n" // of odd objects only
                             "(p0.x) Sample sat o0.yw = -|v1.yzxw|, t2.wzyx, s3";
    for (const Target& target : kTargets) {
        SCOPED_TRACE(testing::Message()
                     << "family " << int(target.family) << ", channels " << target.channels);
        TextureProgram program(target, {Type::Texture2D, 2}, text);
        ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
        for (uint32_t object = 0; object < target.channels; ++object) {
            SampleRequest expected{SampleOperation::Sample, kImplicit, kFirstTexture + kTexture, kSampler};
            expected.Set(P::U, -program.Input(object, 1, 1)).Set(P::V, -program.Input(object, 1, 2));
            const auto texel = [&](uint32_t c) {
                return std::bit_cast<uint32_t>(std::min(std::bit_cast<float>(expected.Component(c)), 1.0f));
            };
            const auto old = std::bit_cast<uint32_t>(kOld);
            const std::array<uint32_t, 4> wanted = {old, object % 2 ? texel(2) : old, old,
                                                    object % 2 ? texel(0) : old};
            ASSERT_EQ(program.compile.samples.at(object), expected) << "object " << object;
            ASSERT_EQ(objects[object][0], wanted) << "object " << object;
        }
    }
}

// Whatever components stay away, the others come to their places.
TEST(Textures, ReturnWhatIsRead)
{
    for (const Target& target : kTargets)
        for (uint32_t mask = 1; mask < 15; ++mask)
            for (const Shape& shape : {kShapes[0], kShapes[2], kShapes[4]}) {
                std::string components;
                for (uint32_t c = 0; c < 4; ++c)
                    if (mask >> c & 1)
                        components += "xyzw"[c];
                SCOPED_TRACE(testing::Message() << components << ", family " << int(target.family)
                                                << ", channels " << target.channels);
                const std::string text = "Sample r1 = v0, t2, s3\n Move o0 = 3.0\n Move o0.";
                TextureProgram program(target, shape, text + components + " = r1");
                program.compile.shader->program->temporaries->Declare(1);
                ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
                for (uint32_t object = 0; object < target.channels; ++object)
                    for (uint32_t c = 0; c < 4; ++c)
                        ASSERT_EQ(objects[object][0][c], mask >> c & 1
                                                             ? program.compile.samples.at(object).Component(c)
                                                             : std::bit_cast<uint32_t>(3.0f))
                            << "object " << object;
            }
}

} // namespace
} // namespace OXA::TestTools
