// Loops that pixels without an effect may never leave by themselves: those that the program discarded, and
// those that run only because their neighbours need their values.
#pragma once

namespace OXA {

class CShaderInstruction;

struct SLoopToLeave
{
    const CShaderInstruction* begin = nullptr;
    // Neighbours may need its results, so that pixels which the program hasn't discarded stay in it.
    bool servesNeighbours = false;
};

} // namespace OXA
