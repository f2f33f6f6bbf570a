// What the hardware asks of the operands of an instruction. One that breaks a rule gives another result
// there, though its fields say clearly what was meant.
#pragma once

#include "shared/kernel/decode.h"

namespace OXA::TestTools {

// Says which one, or nothing.
std::string BrokenRule(const Instruction& instruction);

} // namespace OXA::TestTools
