// Finds registers for copies that wait in front of many ways until these meet.
#pragma once

#include "passes/analysis/register_pressure.h"
#include "passes/base/merge_limits.h"

namespace OXA {

class CIRPhi;

class CCopyRoom
{
public:
    // Needs the lifetimes of the program's registers.
    CCopyRoom(const CIRProgram& program, uint32_t registers) : measure_(program), registers_(registers) {}

    // Takes registers for a copy of the value, from the end of a block until the phi reads it on its ways.
    // False where the copy would be the first that has to go through memory: copies on all ways are better
    // then, unless they become thousands.
    bool Take(const CBasicBlock& from, const CIRPhi& phi, uint32_t value);
    ErrorCode Status() const { return measure_.status; }

private:
    // Blocks lead to one way into the phi's block, to several, or to none. Where they lead to one, only the
    // copies that arrive on it are alive.
    enum : uint32_t
    {
        kNoWay,
        kManyWays,
        kFirstWay
    };
    struct SBlock
    {
        uint32_t pressure = 0; // registers, with the copies of earlier places; 0: not known yet
        uint32_t leadsTo = kNoWay;
    };
    // Registers in all blocks that lead to the same.
    struct SWay
    {
        uint32_t needed = 0; // without the copies
        uint32_t taken = 0;  // by them
    };

    void GoTo(const CBasicBlock& from, const CBasicBlock& to);
    void Leave();
    void FindWays(const CBasicBlock& last);
    uint32_t AddOnWays(const CIRPhi& phi, uint32_t value, uint32_t span);

    CPressureMeasure measure_;
    const uint32_t registers_;
    Array<SBlock> blocks_; // by their numbers
    // Where the last copies wait.
    const CBasicBlock* from_ = nullptr;
    const CBasicBlock* to_ = nullptr;
    Array<SWay> ways_;    // by kNoWay to kFirstWay and further; empty where there is no room anyway
    uint32_t needed_ = 0; // registers there, without the copies
    uint32_t merged_ = 0; // registers behind them
    uint32_t copiesLeft_ = SMergeLimits::MostOnWays();
};

} // namespace OXA
