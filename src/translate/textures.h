// How operations of the program name textures and samplers, and what they ask for, for both paths.
#pragma once

#include "ir/classes/message/sampling.h"
#include "translate/memory_operand.h"

#include <span>

namespace OXA {

// What a texture takes, by its type.
struct TextureShape
{
    uint8_t coordinates = 0; // with the layer of an array; 0 for a type that has no texels
    bool isArray = false;
    uint8_t offsets = 0; // coordinates that the instruction can move by texels
    bool isCube = false; // coordinates are a direction

    uint8_t Directions() const { return coordinates - isArray; }
};
TextureShape ShapeOf(SHADER_RESOURCE_TYPE type);

// How a message names a texture of that shape. The second form has the offsets of the instruction, which are
// for its texels and not for questions about the texture.
Sampling DescribeSampling(const STranslationSetup& setup, const MemoryOperand& texture,
                          const TextureShape& shape);
Sampling DescribeSampling(const STranslationSetup& setup, const MemoryOperand& texture,
                          const TextureShape& shape, const CShaderInstruction& il);

struct SamplerOperand
{
    SRegisterBinding location;
    std::optional<RegisterIndex> index; // adds to the number at run time
};
SamplerOperand FindSampler(CIRBuilder& ir, const IStageServices& stage, const CShaderInstruction& il,
                           uint32_t source);

// The sources of a sampling operation beside coordinates, texture and sampler.
struct SampledSource
{
    SamplerParameter parameter;
    uint8_t source;
    uint8_t component = 0;
};
struct SampleOperands
{
    std::span<const SampledSource> sources = {};
    bool isProjected = false; // component w of the coordinates divides them, and the reference
};
SampleOperands OperandsOfSample(ILOpcode operation);

} // namespace OXA
