// Reads buffers once for all channels, where these want the same.
#pragma once

#include "passes/memory/merge_reads.h"

namespace OXA {

class CIRSurfaceAccess;

// Reads at neighbouring constant offsets become one, of which each channel reads a part. Others still shrink
// to eight channels. Wants the uniformity of instructions.
class CMergeUniformReadsPass : public CMergeReadsPass
{
public:
    explicit CMergeUniformReadsPass(CIRProgram& program);

private:
    void VisitProgram() override;
    bool Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range) override;
    // All blocks that the first read dominates may join, for one message reads for all channels.
    bool Accepts(const Group&, const CBasicBlock&, const SReadRange&) const override { return true; }
    void Merge(const Group& group) override;

    // Reads at the given offsets, or at the read's own. Returns the first register; each component has one.
    std::optional<uint32_t> ReadOnEightChannels(CIRSurfaceAccess& read, const SIRSource* offsets,
                                                uint8_t components);
    SIRSource SpreadOffsets(CIRSurfaceAccess& read, int32_t firstDword, const SLaneShares& shares);
    // Replaces a read by copies of these elements for all channels, one for each component.
    void SpreadElements(CIRSurfaceAccess& read, std::span<const SIRSource> values);
};

} // namespace OXA
