// Finds the blocks where several values of a register meet, and puts phis there.
#pragma once

#include "support/status.h"

namespace OXA {

class CIRFunction;
class CIRProgram;

// Puts a phi into each block that several values of a register reach, where the register is alive. The
// sources of the phis are still empty, and where very many ways meet there are none yet. Needs the lifetimes
// of registers.
ErrorCode PlacePhis(CIRFunction& function);

// Passes on registers that one function writes and another one uses. Called functions get phis, with a source
// for each call site, and their outputs: registers that they hand back under a name of their own.
ErrorCode ConnectFunctions(CIRProgram& program);

} // namespace OXA
