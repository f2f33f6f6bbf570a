// A kernel that measures its threads, and behind it the plain one for threads that are not measured.
#pragma once

#include "client_types.h"
#include "native/instruction_format.h"
#include "support/status.h"

namespace OXA {

class CChunkBuffer;
class CNativeEncoder;

// Where flag f0.0 is set, the thread goes on with the plain kernel. Has no effect until that one is joined.
SNativeInstruction MakeKernelSwitch(CNativeEncoder& align1, const PLATFORM_STR& platform);

// Appends the second kernel, and lets the switches of the first one lead there.
ErrorCode JoinKernels(CChunkBuffer& first, CChunkBuffer& second, const PLATFORM_STR& platform);

} // namespace OXA
