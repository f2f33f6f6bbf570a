// Which registers hold values that are still read, for operands that name runs of registers.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CIRProgram;

// Fills the live-in and live-out sets of blocks and functions, and removes instructions whose results
// nobody reads.
ErrorCode FindLiveRegisters(CIRProgram& program, uint32_t registers);

} // namespace OXA
