// Textures of random programs: the first one has two coordinates, the second three. They lie in the binding
// table from a fixed place on.
#pragma once

#include "declaration_codes.h"
#include "shared/il_interpreter.h"

namespace OXA::TestTools {

constexpr uint32_t kFirstTexture = 32;
SHADER_RESOURCE_TYPE TypeOfTexture(uint32_t number);
// As the sampler of the thread model answers, or as it would for another texture of this shape.
ILInterpreter::Vector SampleTexture(const CShaderInstruction& il,
                                    const std::vector<ILInterpreter::Vector>& sources);
ILInterpreter::Vector SampleTextureAt(uint32_t number, const CShaderInstruction& il,
                                      const std::vector<ILInterpreter::Vector>& sources);

} // namespace OXA::TestTools
