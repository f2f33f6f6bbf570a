// Counters in kernels that are measured with marks: the program has none, and the finished kernel
// gets them here, at native instructions.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CNativeCodeEmitter;
struct SShaderProfilingInfo;

// What a kernel says of itself by moving these values.
namespace ProfilingMark {
constexpr uint32_t kRecord = 0xDEADBEE0; // into the record's first register; those behind it count up
constexpr uint32_t kStart = 0xDEADBEE3;
constexpr uint32_t kEnd = 0xDEADBEE4;
} // namespace ProfilingMark

// Nothing in other modes, nor in a kernel without the marks that name the record's registers and the part
// to measure.
ErrorCode InsertMarkedCounters(CNativeCodeEmitter& emitter, const SShaderProfilingInfo& profiling);

} // namespace OXA
