// What the scheduler must know of a finished instruction.
#pragma once

#include "native/decoder.h"
#include "native/post_pass/latency.h"
#include "native/post_pass/post_pass.h"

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

// Some runs, and no more than there are.
template <uint32_t kMost>
class UnitRuns
{
public:
    void Add(UnitRun run) { runs_[count_++] = run; }
    const UnitRun* begin() const { return runs_.data(); }
    const UnitRun* end() const { return runs_.data() + count_; }
    // Empty behind the last one. What an instruction reads beside its sources takes the place of missing
    // ones.
    UnitRun operator[](uint32_t index) const { return runs_[index]; }
    UnitRun& operator[](uint32_t index) { return runs_[index]; }

    bool Contain(uint32_t unit) const
    {
        return std::any_of(begin(), end(), [&](UnitRun run) {
            return run.Overlaps({static_cast<uint8_t>(unit), 1});
        });
    }

private:
    std::array<UnitRun, kMost> runs_{};
    uint8_t count_ = 0;
};

template <uint32_t kMost, class Visit>
void ForEachUnit(const UnitRuns<kMost>& runs, Visit visit)
{
    for (const UnitRun run : runs)
        for (uint32_t unit = run.first; unit < uint32_t{run.first} + run.count; ++unit)
            visit(unit);
}

struct InstructionFacts
{
    UnitRuns<7> reads; // the sources in order, then what else it reads
    UnitRuns<5> writes;
    uint16_t sendLatency = 0;
    uint16_t mathLatency = 0;
    uint16_t cycles = 0; // until the next one can start
    bool isSend = false;
    bool isIrregular = false; // touches registers that only the run time knows
    bool isBarrier = false;   // nothing may cross it
    bool isLoose = false;     // only sends may have to stay right behind it

    bool Reads(uint32_t unit) const { return reads.Contain(unit); }
    bool Writes(uint32_t unit) const { return writes.Contain(unit); }
    // From this instruction to a later one that needs the unit.
    uint32_t LatencyOfWrite(const LatencyModel& model, uint32_t unit) const;
    uint32_t LatencyOfRead(const LatencyModel& model, uint32_t unit) const
    {
        if (unit == Unit::kMemory)
            return 0;
        return isSend ? model.readToWriteOfSend : model.readToWrite;
    }
};

// Of one instruction after the other, all of one generation.
class CFactsReader
{
public:
    void Read(const SNativeInstruction& instruction, CNativeDecoder& decoder, const LatencyModel& model,
              MemoryOrder order, InstructionFacts& facts);

private:
    // An instruction without what says nothing but which general registers it uses, and these.
    struct Form
    {
        static constexpr int16_t kNone = -1;

        SNativeInstruction bits;
        std::array<int16_t, 3> sources = {kNone, kNone, kNone};
        int16_t destination = kNone;
    };
    static Form FormOf(const SNativeInstruction& instruction, const NativeLayout& layout);
    static bool IsComplete(const Form& form, const InstructionFacts& facts);

    // Most instructions of a kernel are of few forms.
    struct Known
    {
        bool isSet = false;
        SNativeInstruction bits;
        InstructionFacts facts;
    };
    std::array<Known, 32> known_;
    const NativeLayout* layout_ = nullptr;
};

} // namespace OXA
