// No-operations that some products need between two instructions. Distances are written afterwards.
#pragma once

#include "support/status.h"

namespace OXA {

class CNativeCodeEmitter;

// In front of an operand that is addressed by a register, right behind a branch. The code must not be
// reordered afterwards.
ErrorCode InsertNopsBehindBranches(CNativeCodeEmitter& emitter);

// Between a division or a power and an instruction that writes several registers.
ErrorCode InsertNopsBehindMath(CNativeCodeEmitter& emitter);

} // namespace OXA
