// Where the resources of the program's operands are bound, as translators need to know it.
#pragma once

#include "translate/translator.h"

namespace OXA {

// What source i of an instruction names: a register, or the request that finds a resource. Fails for
// a resource that is not declared and for a constant beyond its buffer.
ErrorCode GetSourceOperandLocation(const IStageServices& stage, const CShaderInstruction& il, uint32_t source,
                                   SRegisterBinding& location);

// Where a request leads. Payload positions come as the registers that translation uses for them.
// Nothing is found for registers that are no resources.
SResourceBinding ResolveRegisterLocation(const STranslationSetup& setup, const IStageServices& stage,
                                         const SRegisterBinding& location);

} // namespace OXA
