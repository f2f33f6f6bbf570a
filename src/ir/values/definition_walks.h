// Questions that the definitions above an instruction answer.
#pragma once

#include "support/status.h"

#include <cstdint>
#include <optional>

namespace OXA {

class CDefUseChains;
class CIRInstruction;

// The constant that reaches a source through moves and phis, if it is one on every path.
std::optional<uint32_t> ResolveSourceConstant(const CIRInstruction& instruction, uint32_t source,
                                              const CDefUseChains& chains);

// Lets an instruction and everything that computes its operands run on all channels. Stops where a
// value differs from channel to channel.
ErrorCode MarkUniformOperandTree(CIRInstruction& instruction, const CDefUseChains& chains);

// The same without stopping, for an instruction that reads more channels than execute.
ErrorCode PropagateNoMask(CIRInstruction& instruction, const CDefUseChains& chains);

} // namespace OXA
