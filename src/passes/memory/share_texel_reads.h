// Reads a texel once where several instructions of a block want it.
#pragma once

#include "passes/memory/merge_reads.h"

namespace OXA {

// No message returns several texels for the vec4 path, so neighbours stay apart.
class CShareTexelReadsPass : public CMergeReadsPass
{
public:
    explicit CShareTexelReadsPass(CIRProgram& program) : CMergeReadsPass(program, 1, {IRKind::Vec4Sample}) {}

private:
    void VisitProgram() override;
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange&) const override
    {
        return group.reads[0].ir->block == &block;
    }
    void Merge(const Group& group) override;
};

} // namespace OXA
