// Whether threads of 32 lanes pay.
#pragma once

#include <cstdint>

namespace OXA {

class CIRProgram;

// They take twice the registers, and all lanes go through loops as long as one does. Options of the program
// choose what counts. Wants its regions and definition-use chains. The pressure and the budget are counted in
// registers.
bool IsBetterNarrow(const CIRProgram& program, uint32_t pressure, uint32_t budget);

} // namespace OXA
