// Loops that pixels without an effect may never leave by themselves: those that the program discarded, and
// those that run only because their neighbours need their values.
#pragma once

namespace OXA {

class CShaderInstruction;

struct SLoopToLeave
{
    const CShaderInstruction* begin = nullptr;
    // For what memory answers, and others may do there: all stay until none is left that has an effect. Other
    // loops lose each pixel by itself, once nobody needs its values.
    bool waitsForMemory = false;
};

} // namespace OXA
