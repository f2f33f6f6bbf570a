// The last reordering of a kernel: within each block, what takes long starts early.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CNativeCodeEmitter;

// Reads the labels as bound and the independent writes as marked. On success, `cyclesPerQuarter` is
// what four channels of an instruction take on average.
ErrorCode ScheduleCode(CNativeCodeEmitter& emitter, bool isGeometry, uint32_t& cyclesPerQuarter);

} // namespace OXA
