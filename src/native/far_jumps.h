// Branches that land beyond the reach of their distance fields.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CNativeCodeEmitter;

// A run of straight code that moved behind the rest of the kernel. In its old place stands a jump to
// it, and behind it one back.
struct MovedCode
{
    uint32_t first; // instruction, before the move
    uint32_t count;
    uint32_t jump; // instruction, after the move
    uint32_t start;
};

// Branches of FamA and FamB reach some 16,000 instructions, but a jump of the instruction pointer
// reaches any. So straight code between a far branch and its target moves out of the way, the longest
// runs first, until everything that branches lies close enough together.
ErrorCode ReachFarTargets(CNativeCodeEmitter& emitter);

} // namespace OXA
