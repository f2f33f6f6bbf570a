// What the program's operands name, as translators need to know it: where resources are bound, and constants.
#pragma once

#include "translate/translator.h"

#include <optional>

namespace OXA {

// What source i of an instruction names: a register, or the request that finds a resource. Fails for
// a resource that is not declared and for a constant beyond its buffer.
ErrorCode GetSourceOperandLocation(const IStageServices& stage, const CShaderInstruction& il, uint32_t source,
                                   SRegisterBinding& location);

// Where a request leads. Payload positions come as the registers that translation uses for them.
// Nothing is found for registers that are no resources.
SResourceBinding ResolveRegisterLocation(const STranslationSetup& setup, const IStageServices& stage,
                                         const SRegisterBinding& location);

// Whether each source that must be a texture or a sampler is one. These are found by their numbers, which
// other registers have, too.
bool HasItsBindings(const CShaderInstruction& il);

// What a component of source i is for all objects. None for registers, and for immediates with a sign.
std::optional<uint32_t> FindImmediate(const CShaderInstruction& il, uint32_t source, uint32_t component);

} // namespace OXA
