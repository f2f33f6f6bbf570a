// Programs with a texture, on both paths and at every width:
//
//     TextureProgram program(target, k2D, "SampleLevel o0 = v0, t2, s3, v1");
//     ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
//     const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
//     EXPECT_EQ(program.compile.samples.at(0), ...);
#pragma once

#include "il/il_state.h"
#include "shared/il_text.h"
#include "shared/path_compile.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {

// Texture 2 therefore has entry 22, and that is where the constructor describes it.
inline constexpr uint32_t kFirstTexture = 20; // in the binding table
inline constexpr uint32_t kTexture = 2, kSampler = 3;

// The coordinates include the index into an array: a 2D array has three and a cube array four.
struct Shape
{
    SHADER_RESOURCE_TYPE type;
    unsigned coordinates;
    bool isArray = false;
};
inline constexpr Shape k2D{SHADER_RESOURCE_TYPE::Texture2D, 2},
    k2DArray{SHADER_RESOURCE_TYPE::Texture2DArray, 3, true}, k3D{SHADER_RESOURCE_TYPE::Texture3D, 3};
inline const std::vector<Shape> kFlat = {
    {SHADER_RESOURCE_TYPE::Texture1D, 1}, {SHADER_RESOURCE_TYPE::Texture1DArray, 2, true}, k2D, k3D, k2DArray,
};
inline const std::vector<Shape> kCubes = {{SHADER_RESOURCE_TYPE::TextureCube, 3},
                                          {SHADER_RESOURCE_TYPE::TextureCubeArray, 4, true}};

// Channels of the scalar path, or threads of two vertices.
struct Target
{
    RenderCoreFamily family;
    uint32_t channels;

    bool IsVec4() const { return channels == kVec4Path; }
    // A thread of the vec4 path runs two vertices, while on the scalar path each channel is an
    // object.
    uint32_t Objects() const { return IsVec4() ? 2 : channels; }
};
// Four families with four ways to run each make 16 targets.
inline const std::vector<Target> kTargets = [] {
    std::vector<Target> targets;
    for (RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t channels : {kVec4Path, 8u, 16u, 32u})
            targets.push_back({family, channels});
    return targets;
}();

// Inputs of one object: v(1, 2) is v1.z. All can be divided by the last component without a rest.
struct Inputs
{
    uint32_t object;
    float operator()(uint32_t input, uint32_t component) const
    {
        // Only odd and even objects differ, so two sets of inputs serve every width. For object 0,
        // v1.z is (16 + 8 + 0 + 1) / 8 = 3.125 and v1.w is 2 << 1 = 4; for object 1 they are 3.25
        // and 8. The last component is a power of two, so dividing by it is exact in a float.
        const uint32_t odd = object % 2;
        return component == 3 ? static_cast<float>(2 << (input + odd))
                              : static_cast<float>(16 * input + 4 * component + odd + 1) / 8;
    }
};

// An operation on texture 2 with sampler 3 that reads inputs and writes o0.
class TextureProgram
{
public:
    TextureProgram(const Target& target, const Shape& shape, const std::string& text, uint32_t outputs = 1)
        : owner(CompileOnPath(target.family, target.channels, COMPILER_CLIENT_TYPE::Direct3D10)),
          compile(*owner)
    {
        SShaderILState& program = *compile.shader->program;
        // The range has 16 entries, 20 to 35, and has to contain the one whose shape is set at the
        // end.
        compile.shader->bindings.layout.firstResource = kFirstTexture;
        compile.shader->bindings.layout.lastResource = kFirstTexture + 15;
        program.DeclareResource(kTexture, {shape.type, SHADER_RESOURCE_RETURN_TYPE::Float});
        program.DeclareSampler(kSampler, {});
        // The text may use r0 and r1 without declaring them.
        program.temporaries->Declare(0);
        program.temporaries->Declare(1);
        // Declares and fills all four inputs, whether the text reads them or not, with the values
        // that a test can compute again through Inputs.
        for (uint32_t input = 0; input < kInputs; ++input) {
            program.DeclareInput(input, SHADER_USAGE::None, SHADER_MASK::XYZW);
            for (uint32_t object = 0; object < 2; ++object)
                for (uint32_t component = 0; component < 4; ++component)
                    compile.inputs[input][object][component] = Inputs{object}(input, component);
        }
        // The text has to keep to the outputs declared here, o0 alone by default.
        for (uint32_t output = 0; output < outputs; ++output)
            program.DeclareOutput(output, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, output);
        ParseIL(text, *program.mainProgram);
        compile.textures[kFirstTexture + kTexture] = {.coordinates = shape.coordinates,
                                                      .isArray = shape.isArray};
    }

    // Lets a test change the instruction that was parsed last, before it compiles. The text must
    // have held at least one, or the index would wrap around.
    CShaderInstruction& Last()
    {
        CShaderInstructionList& program = *compile.shader->program->mainProgram;
        return *program.GetInstruction(program.GetInstructionCount() - 1);
    }

    static constexpr uint32_t kInputs = 4;
    // Must stay before compile, which refers to the object it owns and is initialized from it.
    const std::unique_ptr<ProgramCompile> owner;
    ProgramCompile& compile;
};

} // namespace OXA::TestTools
