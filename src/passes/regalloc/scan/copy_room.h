// Finds registers for copies that wait in front of many ways until these meet.
#pragma once

#include "passes/analysis/register_pressure.h"
#include "passes/regalloc/scan/merge_limits.h"

namespace OXA {

class CCopyRoom
{
public:
    // Needs the lifetimes of the program's registers.
    CCopyRoom(const CIRProgram& program, uint32_t registers) : measure_(program), registers_(registers) {}

    // Takes registers for a value from the end of one block until another begins, which so many ways lead to.
    // False where the value would be the first that has to go through memory: copies on all ways are better
    // then, unless they become thousands.
    bool Take(const CBasicBlock& from, const CBasicBlock& to, uint32_t span, uint32_t ways);
    ErrorCode Status() const { return measure_.status; }

private:
    void GoTo(const CBasicBlock& from, const CBasicBlock& to);

    CPressureMeasure measure_;
    const uint32_t registers_;
    Array<uint32_t> pressures_; // by the numbers of blocks, as far as they are known
    // Where the last copies wait.
    const CBasicBlock* from_ = nullptr;
    const CBasicBlock* to_ = nullptr;
    uint32_t needed_ = 0; // registers, without the copies
    uint32_t merged_ = 0; // registers that are needed behind them
    uint32_t taken_ = 0;  // by the copies
    uint32_t copiesLeft_ = SMergeLimits::MostOnWays();
};

} // namespace OXA
