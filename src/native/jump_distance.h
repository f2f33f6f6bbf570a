// How each generation writes down the distance from a branch to where it lands.
#pragma once

#include "device/hardware_info.h"
#include "native/opcodes.h"

namespace OXA {

struct DistanceForm
{
    static constexpr int64_t kInstructionBytes = 16;

    bool isNarrow;  // both distances share word 3
    bool isBounded; // the limits of the hardware hold
    int32_t unit;   // in bytes
    int32_t origin; // instructions behind the branch from which the distance counts

    // Between two instructions.
    int64_t Distance(uint32_t from, uint32_t to) const
    {
        return (int64_t{to} - from - origin) * kInstructionBytes / unit;
    }
    bool Reaches(uint32_t from, uint32_t to, const SExecutionLimits& limits) const
    {
        return Holds(Distance(from, to), limits);
    }
    bool Holds(int64_t distance, const SExecutionLimits& limits) const
    {
        if (isBounded)
            return distance >= limits.minJumpDistance && distance <= limits.maxJumpDistance;
        return isNarrow ? distance >= INT16_MIN && distance <= INT16_MAX
                        : distance >= INT32_MIN && distance <= INT32_MAX;
    }
};

DistanceForm DistanceFormOf(NativeOpcode branch, Generation generation);

// How many instructions lie between a branch of a block or loop and the farthest place where it may land.
inline uint32_t ReachOfBranches(Generation generation, const SExecutionLimits& limits)
{
    const int64_t unit = DistanceFormOf(NativeOpcode::If, generation).unit;
    return static_cast<uint32_t>(limits.maxJumpDistance * unit / DistanceForm::kInstructionBytes);
}

} // namespace OXA
