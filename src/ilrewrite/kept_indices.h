#pragma once

#include "ilrewrite/emitter.h"

namespace OXA {

struct SShaderILState;

// Indices come from before an instruction. One that becomes several steps may replace them with the first, so
// those that its results reach are copied in front of it.
void KeepIndices(SShaderILState& program, CShaderInstruction& il, CILEmitter& emit);

} // namespace OXA
