// Finds the loops that a kernel for pixels has to end by itself.
#pragma once

#include "shader/loop_to_leave.h"
#include "support/arrays.h"

namespace OXA {

class CPixelShader;

// In the order of their addresses, which hold until the program is changed or packed. `losesPixels`: the
// client's state discards some, too.
ErrorCode FindLoopsToLeave(const CPixelShader& shader, bool losesPixels, Array<SLoopToLeave>& loops);

} // namespace OXA
