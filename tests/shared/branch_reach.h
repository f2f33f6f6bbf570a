// Short kernels for what only very long ones have: branches that lead farther than their fields say.
#pragma once

#include "client_types.h"
#include "device/hardware_info.h"

namespace OXA::TestTools {

// As if they reached so many instructions.
inline void LimitBranches(SExecutionLimits& limits, RenderCoreFamily family, uint32_t reach)
{
    const uint32_t units = family < RenderCoreFamily::FamC ? 2 : 16; // of an instruction
    limits.maxJumpDistance = static_cast<int32_t>(reach * units);
    limits.minJumpDistance = -limits.maxJumpDistance;
}

} // namespace OXA::TestTools
