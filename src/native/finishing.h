// From emitted code to a finished kernel.
#pragma once

#include "native/subroutine_positions.h"

namespace OXA {

class CNativeCodeEmitter;
struct SShaderProfilingInfo;

struct FinishingSteps
{
    bool isPixel = false;
    bool isGeometry = false;
    bool schedules = false;
    bool marksPayloadReuse = false;
    uint32_t variant = 0; // of the dispatch
    const SubroutineDeclarations* subroutines = nullptr;
    const SShaderProfilingInfo* profiling = nullptr;
    uint32_t* cyclesPerQuarter = nullptr; // of scheduled code, for who compares variants
};

// Places branches, reorders and marks the emitter's code, and pads it.
ErrorCode FinishCode(CNativeCodeEmitter& emitter, const FinishingSteps& steps);

} // namespace OXA
