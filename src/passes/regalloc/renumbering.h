// The numbers under which allocators know the registers of a program.
#pragma once

#include "support/status.h"

namespace OXA {

class CIRProgram;

// Numbers the registers densely: those of the payload get the places where they arrive, every other
// value as many numbers as it takes registers. From here on an operand names a run of consecutive
// registers. The values that meet in a phi become one register, and the phis are gone. Does nothing when an
// allocator that gave up did it before.
ErrorCode RenumberRegisters(CIRProgram& program);

} // namespace OXA
