// The last reordering of a kernel: within each block, what takes long starts early.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CNativeCodeEmitter;

// What else stays in order beside the reads and writes of views.
struct MemoryOrder
{
    bool joinsBindings = false; // the program may write what it reads by way of a binding for reading
    bool joinsReads = false;    // others write meanwhile: no read may be older than an earlier one
};

// Reads the labels as bound and the independent writes as marked. On success, `cyclesPerQuarter` is
// what four channels of an instruction take on average.
ErrorCode ScheduleCode(CNativeCodeEmitter& emitter, bool isGeometry, uint32_t& cyclesPerQuarter,
                       MemoryOrder order = {});

} // namespace OXA
