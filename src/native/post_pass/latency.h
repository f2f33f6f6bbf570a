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
    {.general = 16,
     .accumulator = 4,
     .flag = 16,
     .architecture = 16,
     .math = 18,
     .longMath = 18,
     .accumulatorChain = 16,
     .readToWrite = 2,
     .readToWriteOfSend = 40,
     .leastSend = 20,
     .sends = {2, 75, 300, 200, 400, 2, 50, 50, 200, 60, 400, 50, 200, 200, 200, 2}},
    {.general = 15,
     .accumulator = 4,
     .flag = 15,
     .architecture = 15,
     .math = 17,
     .longMath = 17,
     .accumulatorChain = 15,
     .readToWrite = 2,
     .readToWriteOfSend = 38,
     .leastSend = 19,
     .sends = {2, 75, 300, 200, 200, 2, 50, 50, 200, 200, 200, 50, 200, 200, 200, 2}},
    {.general = 14,
     .accumulator = 4,
     .flag = 14,
     .architecture = 14,
     .math = 22,
     .longMath = 30,
     .accumulatorChain = 14,
     .readToWrite = 2,
     .readToWriteOfSend = 36,
     .leastSend = 18,
     .sends = {2, 75, 300, 200, 200, 2, 50, 50, 200, 200, 200, 50, 200, 200, 200, 2}},
};

constexpr const LatencyModel& LatenciesOf(Generation generation)
{
    return kLatencies[generation == Generation::FamA ? 0 : generation == Generation::FamB ? 1 : 2];
}

} // namespace OXA
