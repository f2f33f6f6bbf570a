// What each IR instruction does to memory, as its row says.
#pragma once

#include "ir/opcodes.h"
#include "native/memory_effect.h"

namespace OXA {

MemoryEffect EffectOf(IROpcode opcode);

} // namespace OXA
