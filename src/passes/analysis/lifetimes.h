// Where the values of a program are alive, and which of its functions read and write what. Instructions whose
// results nothing reads go on the way.
#pragma once

#include "passes/analysis/operand_registers.h"
#include "support/status.h"

namespace OXA {

class CIRProgram;

// Fills the SBlockRegisters of the program and its extraRegisters, and the SFunctionRegisters but for `own`
// and `all`. Costs about as much as reading the program two or three times.
ErrorCode FindLifetimes(CIRProgram& program, const SOperandRegisters& registers);

// Declares registers that nothing defines, though they are alive where a block of the main program without
// predecessors begins. At its entry, those below the given number come with the payload.
ErrorCode DeclareEntryRegisters(CIRProgram& program, uint32_t payloadRegisters);

// --- The steps of FindLifetimes, in their order.

// Which blocks call each function.
ErrorCode FindCallers(CIRProgram& program);
// What a function writes on every path: values that its callers had there end at the call. What is written
// only in front of a loop is missed.
ErrorCode FindWrittenRegisters(CIRProgram& program, const SOperandRegisters& registers);
// Alive registers of blocks and functions. Takes out dead instructions, also those that only feed one
// another around a loop.
ErrorCode FindLiveRegisters(CIRProgram& program, const SOperandRegisters& registers);

// What functions read and write, by themselves and with all that they call. Needs FindCallers.
ErrorCode FindFunctionRegisters(CIRProgram& program, const SOperandRegisters& registers);

} // namespace OXA
