// Which temporaries need a value before the program runs.
#pragma once

#include "support/arrays.h"
#include "support/status.h"

namespace OXA {

struct SShaderILState;

// For each temporary the components, a bit for each, that the program may read where it has not written them
// on every way there. Functions besides the main program may read all that they name.
ErrorCode FindInitialValues(const SShaderILState& program, Array<uint8_t>& components);

} // namespace OXA
