// What the scheduler must know of a finished instruction.
#pragma once

#include "native/decoder.h"
#include "native/post_pass/latency.h"

namespace OXA {

// Everything that one instruction writes and another reads has a number.
namespace Unit {

constexpr uint32_t kGeneral = 0;        // registers
constexpr uint32_t kArchitecture = 128; // by class; all accumulators are one
constexpr uint32_t kAccumulator = kArchitecture + 2;
constexpr uint32_t kFlags = 144; // eight channels each
constexpr uint32_t kMemory = 152;
constexpr uint32_t kExactPlaces = 153; // where steps of divisions and roots keep exact values
constexpr uint32_t kCount = 154;

} // namespace Unit

struct UnitRun
{
    uint8_t first = 0;
    uint8_t count = 0;

    bool Overlaps(UnitRun other) const
    {
        return first < other.first + other.count && other.first < first + count;
    }
};

template <size_t Size, class Visit>
void ForEachUnit(const std::array<UnitRun, Size>& runs, Visit visit)
{
    for (const UnitRun run : runs)
        for (uint32_t unit = run.first; unit < uint32_t{run.first} + run.count; ++unit)
            visit(unit);
}

struct InstructionFacts
{
    // The first three are the operands; what else it reads follows.
    std::array<UnitRun, 8> reads{};
    std::array<UnitRun, 5> writes{};
    uint16_t sendLatency = 0;
    uint16_t mathLatency = 0;
    uint16_t cycles = 0; // until the next one can start
    uint8_t quarters = 0;
    bool isSend = false;
    bool isIrregular = false; // touches registers that only the run time knows
    bool isBarrier = false;   // nothing may cross it

    bool Reads(uint32_t unit) const { return Has(reads, unit); }
    bool Writes(uint32_t unit) const { return Has(writes, unit); }
    // From this instruction to a later one that needs the unit.
    uint32_t LatencyOfWrite(const LatencyModel& model, uint32_t unit) const;
    uint32_t LatencyOfRead(const LatencyModel& model, uint32_t unit) const
    {
        if (unit == Unit::kMemory)
            return 0;
        return isSend ? model.readToWriteOfSend : model.readToWrite;
    }

private:
    template <size_t Size>
    static bool Has(const std::array<UnitRun, Size>& runs, uint32_t unit)
    {
        return std::ranges::any_of(runs, [&](UnitRun run) {
            return run.Overlaps({static_cast<uint8_t>(unit), 1});
        });
    }
};

// Of the instruction that the decoder looks at.
InstructionFacts ReadFacts(const CNativeDecoder& instruction, const LatencyModel& model);

} // namespace OXA
