// Reads neighbouring dwords of memory by one message, which takes the place of the first of them.
#pragma once

#include "passes/memory/dword_access.h"

namespace OXA {

class CCombineLoadsPass : public CMergeReadsPass
{
public:
    explicit CCombineLoadsPass(CIRProgram& program);

    // One value for all channels was read at the width of half a dispatch.
    bool combinedNarrowLoads = false;

private:
    void VisitProgram() override;
    SValidAnalyses Keeps() const override
    {
        return {.dominators = true, .regions = true, .accessVersions = true};
    }
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override
    {
        return ir.GetResultChannels() != 0 && DescribeDwordAccess(*this, ir, key, range);
    }
    void Merge(const Group& group) override;

    // Its address, that many bytes further on.
    SIRSource MoveAddress(CIRInstruction& read, const SDwordAccess& access, int32_t bytes);
    SIRSource Compute(CIRInstruction& reader, IROpcode opcode, std::initializer_list<SIRSource> sources);
    void HandOver(CIRInstruction& read, std::span<const uint32_t> values);
};

} // namespace OXA
