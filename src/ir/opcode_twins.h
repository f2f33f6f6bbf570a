// Operations that both paths have. What works for both names them as the vec4 path does.
#pragma once

#include "ir/opcodes.h"

namespace OXA {

// The opcode itself where it has no twin.
IROpcode ScalarTwinOf(IROpcode opcode);
IROpcode Vec4TwinOf(IROpcode opcode);

} // namespace OXA
