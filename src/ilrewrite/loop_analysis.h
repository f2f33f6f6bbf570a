// Finds the loops of a program whose rounds it tells by itself.
#pragma once

#include "il/loop_trip_count.h"
#include "il/program.h"

namespace OXA {

constexpr bool HasLoopRecord(ILOpcode opcode)
{
    return opcode == ILOpcode::Loop || opcode == ILOpcode::CountedLoop;
}

// One record for each of these, in the order of their begins. Empty for programs whose records would take too
// much memory, and for those that jump about. Calls may write all temporaries, or the components that are
// given.
ErrorCode AnalyzeLoops(const CShaderInstructionList& program, uint32_t temporaries,
                       Array<CILLoopAnalysis>& loops, const CDynamicBitSet* writtenByCalls = nullptr);

} // namespace OXA
