// The last step of every kernel.
#pragma once

#include "support/status.h"

namespace OXA {

class CChunkBuffer;

// The instruction prefetch reads past the end of a kernel, so zeros follow it. The buffer is in one
// piece afterwards. Fails for a kernel without code.
ErrorCode AppendCodePadding(CChunkBuffer& code);

} // namespace OXA
