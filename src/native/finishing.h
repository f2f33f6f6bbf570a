// From emitted code to a finished kernel.
#pragma once

#include "native/post_pass/post_pass.h"
#include "native/subroutine_positions.h"

namespace OXA {

class CChunkBuffer;
class CNativeCodeEmitter;
struct SShaderProfilingInfo;

struct FinishingSteps
{
    bool isPixel = false;
    bool isGeometry = false;
    bool schedules = false;
    MemoryOrder order = {};
    bool marksPayloadReuse = false;
    uint32_t variant = 0; // of the dispatch
    const SubroutineDeclarations* subroutines = nullptr;
    const SShaderProfilingInfo* profiling = nullptr;
    uint32_t* cyclesPerQuarter = nullptr; // of scheduled code, for who compares variants
};

// Places branches, reorders and marks the emitter's code, and pads it.
ErrorCode FinishCode(CNativeCodeEmitter& emitter, const FinishingSteps& steps);

// The last step of every kernel. The instruction prefetch reads past its end, so zeros follow it. The buffer
// is in one piece afterwards. Fails for a kernel without code.
ErrorCode AppendCodePadding(CChunkBuffer& code);

} // namespace OXA
