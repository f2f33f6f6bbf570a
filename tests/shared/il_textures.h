// Textures of random programs, one of each shape. They lie in the binding table from a fixed place on.
#pragma once

#include "declaration_codes.h"
#include "shared/il_interpreter.h"
#include "shared/kernel/samples.h"

namespace OXA::TestTools {

constexpr uint32_t kFirstTexture = 32;
struct SampledShape
{
    SHADER_RESOURCE_TYPE type;
    const char* name; // in programs
    uint32_t coordinates;
    bool isArray = false;

    uint32_t Directions() const { return coordinates - isArray; }
    Texture Describe() const { return {.coordinates = coordinates, .isArray = isArray}; }
};
inline constexpr SampledShape kTextureShapes[] = {
    {SHADER_RESOURCE_TYPE::Texture2D, "2D", 2},
    {SHADER_RESOURCE_TYPE::Texture3D, "3D", 3},
    {SHADER_RESOURCE_TYPE::Texture1D, "1D", 1},
    {SHADER_RESOURCE_TYPE::Texture2DArray, "2DArray", 3, true},
    {SHADER_RESOURCE_TYPE::Texture1DArray, "1DArray", 2, true},
};
// As the sampler of the thread model answers, or as it would for another texture of this shape.
ILInterpreter::Vector SampleTexture(const CShaderInstruction& il,
                                    const std::vector<ILInterpreter::Vector>& sources);
ILInterpreter::Vector SampleTextureAt(uint32_t number, const CShaderInstruction& il,
                                      const std::vector<ILInterpreter::Vector>& sources);

} // namespace OXA::TestTools
