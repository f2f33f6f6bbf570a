#pragma once

#include "ilrewrite/jump_labels.h"

namespace OXA {

// Lanes have to be together for what only a group or a thread does as a whole.
bool NeedsAllLanes(const CShaderInstruction& il);

// Of a function without constructs. Calls may lead to something that needs all lanes.
ErrorCode OrderBlocks(SShaderILState& program, CShaderILFunction& function, FreeLabels& labels,
                      bool callsNeedAll);

} // namespace OXA
