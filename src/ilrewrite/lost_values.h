// What a program computes in front of a break although nobody reads it behind the loop.
//
// The compiler finds out by itself that such values are dead, but no longer when the loop is cut into
// sections: then they seem to reach all that the next sections read.
#pragma once

#include "il/functions.h"

namespace OXA {

// In the order of the program. It has no other function, switches are loops by now, and no jump leads back
// into a loop: functions with jumps have no loops but those of others that they took in.
ErrorCode FindLostValues(CShaderILFunction& function, Array<const CShaderInstruction*>& lost);

} // namespace OXA
