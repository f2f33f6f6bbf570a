// Sends requests to memory and samplers as early as their operands allow, so that the answers are there when
// they are needed. Registers set the limit.
#pragma once

#include "passes/base/pass.h"
#include "support/hash_map.h"
#include "support/sparse_set.h"

namespace OXA {

// Needs the lifetimes of registers.
class CHoistLatencyPass : public CPass
{
public:
    // Messages that leave as a batch stay together where the program sends batches.
    CHoistLatencyPass(CIRProgram& program, uint32_t registers, bool keepsBatches)
        : CPass(program), registers_(registers), keepsBatches_(keepsBatches)
    {
    }

private:
    // The registers that are alive where blocks begin and end stay the same.
    SValidAnalyses Keeps() const override { return {.dominators = true, .regions = true, .liveness = true}; }
    void VisitBlock(CBasicBlock& block) override;
    // False where there is nothing to hoist, or no register left for it.
    bool MeasurePressure(const CBasicBlock& block);
    CIRInstruction* FindPlace(const CIRInstruction& first, uint32_t count,
                              const CIRInstruction* barrier) const;
    bool FitsAt(const CIRInstruction& first, uint32_t count, const CIRInstruction* place);
    uint32_t CountBatch(const CIRInstruction& first) const;

    const uint32_t registers_;
    const bool keepsBatches_;

    bool isTight_ = false;              // in this block registers may run out
    HashMap<uint64_t, uint32_t> alive_; // registers at an instruction, by its address
    CSparseSet counted_;                // registers: those alive, or those that moved instructions read last
};

} // namespace OXA
