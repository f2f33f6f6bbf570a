// Random IR programs, for tests that compare what a program does before and after a pass. Read them with
// IRProgramText and run them with IRInterpreter.
#pragma once

#include <cstdint>
#include <string>

namespace OXA::TestTools {

struct RandomIROptions
{
    bool isVec4 = false;        // write masks, swizzles and partial writes
    uint32_t length = 20;       // instructions, about
    bool hasControlFlow = true; // branches and loops
    // With phis, as most passes see the program. Otherwise as translators leave it: a few registers
    // that are written again and again.
    bool hasUniqueNames = true;
    bool hasBroadcasts = false; // of elements and quads
    bool hasModifiers = false;  // moves and additions that negate their last source
    // Half of the first values are the same in all channels, and these leave loops one after the other. Only
    // with unique names.
    bool partsInLoops = false;
    // Every second operation works on values of 64 bits. Only on the scalar path.
    bool hasWideValues = false;
    // Every third one extracts bytes or makes floats of them. Likewise.
    bool hasBytes = false;
    // Some operations leave an old value where a flag says no. On the scalar path, with unique names.
    bool hasPredicates = false;
    // Some values are sent, mostly in two messages that have them in different places. Likewise.
    bool hasMessages = false;
    // Of registers that the thread starts with: the first names, which the test declares.
    uint32_t inputs = 0;
    // Some threads end with one message, some with another one of another length. Likewise.
    bool endsInBranches = false;
};

std::string RandomIRProgram(uint32_t seed, const RandomIROptions& options = {});

} // namespace OXA::TestTools
