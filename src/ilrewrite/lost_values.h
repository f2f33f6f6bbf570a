// What a program computes in front of a break although nobody reads it behind the loop.
//
// The compiler finds out by itself that such values are dead, but no longer when the loop is cut into
// sections: then they seem to reach all that the next sections read.
#pragma once

#include "il/functions.h"

namespace OXA {

// In the order of the program, which has no other function.
ErrorCode FindLostValues(CShaderILFunction& function, Array<const CShaderInstruction*>& lost);

} // namespace OXA
