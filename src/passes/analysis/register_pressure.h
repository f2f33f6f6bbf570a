// How many registers a program needs at a time.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CIRProgram;

struct SRegisterPressure
{
    uint32_t highest = 0;           // registers alive at a time, at most; flags don't count
    uint32_t widestInstruction = 0; // registers that one instruction names, at most
};

// Needs unique names and their lifetimes.
ErrorCode MeasureRegisterPressure(CIRProgram& program, SRegisterPressure& pressure);

} // namespace OXA
