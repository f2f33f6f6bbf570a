// Loops that pixels without an effect may never leave by themselves: those that the program discarded, and
// those that run only because their neighbours need their values.
#pragma once

#include <cstdint>

namespace OXA {

class CShaderInstruction;

// Rounds that such a pixel takes part in, and messages that it sends there, from the begin of the outermost
// loop or the call of a function on. Its neighbours find the right values where the program takes fewer, and
// no loop waits there before.
constexpr uint32_t kPatience = 1024;

struct SLoopToLeave
{
    const CShaderInstruction* begin = nullptr; // or a call outside of loops, whose function has some
    uint32_t price = 0; // that a round takes of the patience; 0: there are only others within
    bool startsPatience = false;
    uint32_t reserve = 0; // of the patience, which the loop leaves to others
};

} // namespace OXA
