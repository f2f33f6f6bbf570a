// Reads neighbouring vectors of constant buffers at once.
#pragma once

#include "passes/memory/merge_reads.h"

namespace OXA {

enum class VectorReads : uint8_t
{
    AtImmediates,
    AtIndices, // each object of the vec4 path reads at its own
};

class CMergeVectorReadsPass : public CMergeReadsPass
{
public:
    CMergeVectorReadsPass(CIRProgram& program, VectorReads merged, uint32_t mostVectors);

private:
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    bool Accepts(const Group& group, const CBasicBlock& block, const SReadRange& range) const override;
    void Merge(const Group& group) override;

    std::optional<uint32_t> CountVectors(const CIRInstruction& read) const;
    void Redirect(const Read& read, uint32_t registers, uint32_t dword);

    const VectorReads merged_;
    const uint32_t registerDwords_; // as the program counts registers
    const uint32_t vectorDwords_;   // from one vector to the next, in registers
};

} // namespace OXA
