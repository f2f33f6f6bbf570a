// Random programs of the input language, with all that rewrites look for: branches, loops of each sort,
// switches, subroutines, early returns, arrays, and the short sequences that there are rules for.
#pragma once

#include "shared/branching_program.h"

#include <random>
#include <string>

namespace OXA {
struct SShaderILState;
}

namespace OXA::TestTools {

struct RandomILSetup
{
    bool hasSubroutines = true;
    bool hasRecursion = false;
    bool readsOutputs = false;
    uint32_t depth = 3;
};

// Declares what it uses, and fills the main program.
void WriteRandomProgram(SShaderILState& program, uint32_t seed, const RandomILSetup& setup = {});

} // namespace OXA::TestTools
