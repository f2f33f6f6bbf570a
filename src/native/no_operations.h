// No-operations that some products need between two instructions.
#pragma once

#include "support/status.h"

namespace OXA {

class CNativeCodeEmitter;

// In front of an operand that is addressed by a register, right behind a branch. Comes before the
// distances are written. Says whether there was such a place: the code must not be reordered then.
ErrorCode InsertNopsBehindBranches(CNativeCodeEmitter& emitter, bool& inserted);

// Between a division or a power and an instruction that writes several registers. The distances are
// wrong afterwards.
ErrorCode InsertNopsBehindMath(CNativeCodeEmitter& emitter, bool& inserted);

} // namespace OXA
