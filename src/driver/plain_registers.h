// Stands in for the passes until they can give values their registers.
#pragma once

#include "support/status.h"

namespace OXA {

class CIRProgram;

// Every register of the program gets a place of its own, behind the payload. Fails when there are too few.
ErrorCode AssignPlainRegisters(CIRProgram& program);

} // namespace OXA
