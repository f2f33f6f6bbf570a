// Operations that both paths have. Handlers name them as the vec4 path does.
#pragma once

#include "ir/opcodes.h"

namespace OXA {

// The opcode itself where it has no twin.
IROpcode ScalarTwinOf(IROpcode opcode);

} // namespace OXA
