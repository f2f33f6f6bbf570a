// How many registers a program needs at a time.
#pragma once

#include "support/arrays.h"
#include "support/status.h"
#include "support/word_set.h"

#include <cstdint>

namespace OXA {

class CBasicBlock;
class CIRFunction;
class CIRInstruction;
class CIRProgram;
struct SIROperand;

struct SRegisterPressure
{
    // Stands for any more: a thread has far fewer registers.
    static constexpr uint32_t kMost = 1 << 13;

    uint32_t highest = 0;           // registers alive at a time, at most; flags don't count
    uint32_t widestInstruction = 0; // registers that one instruction names, at most
};

// Measures one block after the other, each from its end up to its phis.
class CPressureMeasure
{
public:
    explicit CPressureMeasure(const CIRProgram& program) : program_(program) {}

    uint32_t Measure(const CBasicBlock& block); // registers alive at a time, at most

    // Registers alive where the block begins and ends that was measured last.
    uint32_t atStart = 0;
    uint32_t atEnd = 0;

    struct SCall
    {
        const CIRFunction* function;
        uint32_t alive; // registers in front of the call
    };
    Array<SCall> calls; // of all blocks that were measured

    uint32_t widestInstruction = 0;
    ErrorCode status = ErrorCode::Success;

private:
    void EnterEnd(const WordSet& liveOut);
    void Visit(const CIRInstruction& ir);
    uint32_t SharedSpan(const CIRInstruction& ir);
    // Registers that a value takes. 0 for flags, and where nothing defines it.
    uint32_t SpanOf(uint32_t reg)
    {
        const uint32_t known = spans_.Get(reg);
        return known != 0 ? known - 1 : FindSpan(reg);
    }
    uint32_t FindSpan(uint32_t reg);
    void Begin(uint32_t reg, uint32_t span)
    {
        alive_.SetBit(reg);
        atStart += span;
    }
    void End(uint32_t reg, uint32_t span)
    {
        if (alive_.TakeBit(reg))
            atStart -= span;
    }

    const CIRProgram& program_;
    WorkingSet alive_;      // at the instruction at hand
    Array<SetWord> behind_; // at the end of the block
    WorkingSet uncounted_;  // registers that take none
    Array<uint32_t> spans_; // by register, counted from 1
    uint32_t highest_ = 0;
};

// Needs unique names and their lifetimes. What a function keeps for its callers counts for one of them: only
// one waits at a time.
ErrorCode MeasureRegisterPressure(CIRProgram& program, SRegisterPressure& pressure);

} // namespace OXA
