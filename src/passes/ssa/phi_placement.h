// Finds the places where values of a register meet, and merges them there.
#pragma once

#include "support/status.h"

namespace OXA {

class CIRFunction;
class CIRProgram;

// A phi at each block that is reached by several values of a register that it needs. Its sources are
// still empty. Needs the lifetimes of registers.
ErrorCode PlacePhis(CIRFunction& function);

// For registers that one function writes and another one uses. Called functions merge what each of their call
// sites brings along, and get their outputs: registers that they hand back under a name of their own.
ErrorCode ConnectFunctions(CIRProgram& program);

} // namespace OXA
