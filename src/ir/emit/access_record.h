// Which registers the native code of an instruction reads and writes, step by step. An emitter tells by
// running without code to append to: see EmitContext.
#pragma once

#include "ir/values/access_collector.h"
#include "native/encoder.h"

#include <array>

namespace OXA {

class AccessRecord
{
public:
    AccessRecord(const CIRInstruction& ir, CChannelAccessCollector& accesses) : ir_(ir), accesses_(accesses)
    {
    }

    // The elements of an operand: from a byte of the register file on, as the region says, so many bytes
    // each.
    struct Elements
    {
        uint32_t first = 0;
        SourceRegion region = kScalarRegion;
        uint32_t bytes = 4;
        bool isWritten = false;
    };
    void Add(const Elements& elements);
    void AddFlag(uint32_t flag, bool isWritten);
    // A step touches registers that nobody can tell.
    void GiveUp() { isKnown_ = false; }
    void EndStep(uint32_t lanes);

    // Whether everything was told: each result has been written, and each source read.
    bool IsComplete() const;

private:
    static constexpr uint32_t kMostOperands = 5;

    void RecordElements(const Elements& elements, uint32_t firstLane, uint32_t lanes);
    void Record(uint32_t reg, bool isExtra, bool isWritten);

    const CIRInstruction& ir_;
    CChannelAccessCollector& accesses_;
    std::array<Elements, kMostOperands> operands_;
    uint32_t operandCount_ = 0;
    std::array<uint32_t, 2> flags_{}; // read, written
    std::array<bool, 2> hasFlag_{};
    uint64_t read_ = 0; // a bit for each register of the sources
    uint64_t written_ = 0;
    bool isKnown_ = true;
};

} // namespace OXA
