// Counters in kernels that are measured with marks: the program has none, and the finished kernel
// gets them here, at native instructions.
#pragma once

#include "support/status.h"

namespace OXA {

class CNativeCodeEmitter;
struct SShaderProfilingInfo;

// Nothing in other modes, nor in a kernel without the marks that name the record's registers and the part
// to measure.
ErrorCode InsertMarkedCounters(CNativeCodeEmitter& emitter, const SShaderProfilingInfo& profiling);

} // namespace OXA
