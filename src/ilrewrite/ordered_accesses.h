// Memory accesses for which pixels at one position take turns.
#pragma once

#include "support/status.h"

#include <cstdint>
#include <optional>

namespace OXA {

class CShaderInstructionList;
struct SShaderILState;

// Marks the accesses from an instruction to the end of its block, or only those to one UAV.
ErrorCode MarkMemoryAccesses(CShaderInstructionList& program, uint32_t begin, std::optional<uint32_t> uav);

// Marks the accesses behind each ILOpcode::OrderedAccessBegin, to the end of its block.
ErrorCode MarkAccessesAfterOrderingBegin(SShaderILState& program);
// Marks the accesses to UAVs that are declared so.
ErrorCode MarkRasterizerOrderedAccesses(SShaderILState& program);

} // namespace OXA
