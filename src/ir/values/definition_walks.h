// What an instruction asks of the definitions above it.
#pragma once

#include "support/status.h"

namespace OXA {

class CDefUseChains;
class CIRInstruction;

// Lets an instruction that reads more channels than execute, and everything that computes its operands, run
// on all channels.
ErrorCode PropagateNoMask(CIRInstruction& instruction, const CDefUseChains& chains);

} // namespace OXA
