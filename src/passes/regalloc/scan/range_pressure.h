// How many registers a program needs at a time, by the live ranges of its values.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CConstantDefinitions;
class CLiveRanges;
class CTranslationContext;

// The most ordinary registers that are needed at any place.
struct SRangePressure
{
    uint32_t highest = 0;
    uint32_t ofAllCallers = 0; // as if all callers of a function waited at the same time
};

// Leaves out the registers of some constants. Flags beyond the given number of flag registers take ordinary
// ones.
SRangePressure MeasurePressure(const CLiveRanges& ranges, const CTranslationContext& context,
                               uint32_t flagRegisters, const CConstantDefinitions* leftOut,
                               ErrorCode& status);

} // namespace OXA
