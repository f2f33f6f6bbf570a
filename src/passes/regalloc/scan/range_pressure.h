// How many registers a program needs at a time, by the live ranges of its values.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CConstantDefinitions;
class CLiveRanges;
class CTranslationContext;

// The most ordinary registers that are needed at any place, without those of constants that are left out.
// Flags beyond the given number of flag registers take ordinary ones.
uint32_t MeasurePressure(const CLiveRanges& ranges, const CTranslationContext& context,
                         uint32_t flagRegisters, const CConstantDefinitions* leftOut, ErrorCode& status);

} // namespace OXA
