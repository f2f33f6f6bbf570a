// How many registers a program needs at a time.
#pragma once

#include "support/sparse_set.h"
#include "support/status.h"

#include <cstdint>

namespace OXA {

class CBasicBlock;
class CIRInstruction;
class CIRProgram;
struct SIROperand;

struct SRegisterPressure
{
    uint32_t highest = 0;           // registers alive at a time, at most; flags don't count
    uint32_t widestInstruction = 0; // registers that one instruction names, at most
};

// Block by block, from its end to where the merges end.
class CPressureMeasure
{
public:
    explicit CPressureMeasure(const CIRProgram& program) : program_(program) {}

    uint32_t Measure(const CBasicBlock& block); // at most

    // Of the block that was measured last.
    uint32_t atStart = 0;
    uint32_t atEnd = 0;

    uint32_t widestInstruction = 0;
    ErrorCode status = ErrorCode::Success;

private:
    void Visit(const CIRInstruction& ir);
    void Begin(const SIROperand& value);
    void End(const SIROperand& value);

    const CIRProgram& program_;
    CSparseSet live_;
    uint32_t highest_ = 0;
};

// Needs unique names and their lifetimes.
ErrorCode MeasureRegisterPressure(CIRProgram& program, SRegisterPressure& pressure);

} // namespace OXA
