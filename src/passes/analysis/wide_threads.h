// Whether threads of 32 lanes pay.
#pragma once

#include <cstdint>

namespace OXA {

class CIRProgram;

// Whether a program runs better in threads with fewer lanes: 32 take twice the registers, and go through
// loops as long as one of them does. Options of the program choose what counts. Needs regions and
// definition-use chains. The pressure and the budget are counted in registers.
bool IsBetterNarrow(const CIRProgram& program, uint32_t pressure, uint32_t budget);

} // namespace OXA
