// Combines reads whose address grows by the same step from each lane to the next: what one lane reads,
// another one reads a few places further on. Two reads by all lanes then have the results of many.
#pragma once

#include "passes/memory/combine_loads.h"

namespace OXA {

// Wants to know along which dimension of its group a thread lies.
class CCombineStridedLoadsPass : public CCombineLoadsPass
{
public:
    explicit CCombineStridedLoadsPass(CIRProgram& program);

private:
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const override
    {
        return CMergeReadsPass::Accepts(group, block, range);
    }
    void Merge(const Group& group) override;
    uint32_t CountWithinLanes(const Group& group);

    // By how much a value grows from each lane to the next; none where that is not always the same.
    std::optional<uint32_t> FindStep(const SIRSource& value, uint32_t depth = 0) const;
    std::optional<uint32_t> FindStepOfPayload(const CIRInstruction& payload) const;
};

} // namespace OXA
