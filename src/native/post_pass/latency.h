// How long results take, as the scheduler sees the hardware. All times are in cycles.
#pragma once

#include "device/hardware_info.h"

#include <array>

namespace OXA {

struct LatencyModel
{
    uint8_t general; // from the write of a register to its read
    uint8_t accumulator;
    uint8_t flag;
    uint8_t architecture;
    uint8_t math;
    uint8_t longMath;         // divisions and powers
    uint8_t accumulatorChain; // what the next step of a chain waits when it needs another result, too
    uint8_t readToWrite;
    uint8_t readToWriteOfSend;
    uint8_t leastSend;
    std::array<uint16_t, 16> sends; // by target
};

constexpr uint32_t kIssueCycles = 2;

constexpr LatencyModel kLatencies[] = {
    {16,
     4,
     16,
     16,
     18,
     18,
     16,
     2,
     40,
     20,
     {2, 75, 300, 200, 400, 2, 50, 50, 200, 60, 400, 50, 200, 200, 200, 2}},
    {15,
     4,
     15,
     15,
     17,
     17,
     15,
     2,
     38,
     19,
     {2, 75, 300, 200, 200, 2, 50, 50, 200, 200, 200, 50, 200, 200, 200, 2}},
    {14,
     4,
     14,
     14,
     22,
     30,
     14,
     2,
     36,
     18,
     {2, 75, 300, 200, 200, 2, 50, 50, 200, 200, 200, 50, 200, 200, 200, 2}},
};

constexpr const LatencyModel& LatenciesOf(Generation generation)
{
    return kLatencies[generation == Generation::FamA ? 0 : generation == Generation::FamB ? 1 : 2];
}

} // namespace OXA
