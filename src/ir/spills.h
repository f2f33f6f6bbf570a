// Registers that move to the thread's scratch memory and back, for the register allocators.
#pragma once

#include "ir/operand.h"
#include "support/ref_ptr.h"

namespace OXA {

class CIRInstruction;
class CIRProgram;

struct SScratchMove
{
    uint32_t reg = 0;
    uint32_t registers = 1;
    uint32_t place = 0; // in scratch memory, in registers
    uint32_t width = 8;
    IRDataType data = IRDataType::Bits32; // Bits16 and Bits64 lie differently in memory
    uint8_t channelGroup = 0;
    bool noMask = false;
};

// What all these messages begin with.
struct SScratchHeader
{
    uint32_t first;
    uint32_t registers;
};
SScratchHeader ScratchHeaderOf(const CIRProgram& program);

// Whether values go to memory whose place the thread's header tells wrong, and nothing has corrected that
// yet.
bool LacksScratchHeader(const CIRProgram& program);
// A corrected copy, for all messages that are created from now on. It stands where the program begins. Empty
// without memory.
RefPtr<CIRInstruction> CreateScratchHeader(CIRProgram& program);

// The instruction is in no block yet, and its scratch destinations have no numbers. Empty without
// memory, or when the data can't move at that width.
RefPtr<CIRInstruction> CreateSpill(CIRProgram& program, const SScratchMove& move);
RefPtr<CIRInstruction> CreateFill(CIRProgram& program, const SScratchMove& move);

} // namespace OXA
