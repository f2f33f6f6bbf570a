/*
 * Groups texel reads that agree in slot, offsets and coordinates, then lets the first stand in for
 * those of the group that are fully equivalent to it. Accesses are numbered before that, and
 * without the numbers nothing is merged.
 */
#include "passes/memory/share_texel_reads.h"

#include "ir/classes/message/sampling.h"

namespace OXA {

void CShareTexelReadsPass::VisitProgram()
{
    if (NumberAccesses())
        CMergeReadsPass::VisitProgram();
}

bool CShareTexelReadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    if (!ir.IsCombinableLoad() || ir.IsPredicated() || ir.TiedSourceCount() != 0 || ir.HasPartialWriteMask())
        return false;
    const Sampling& sampling = As<CIRSample>(ir).sampling;
    key = KeyOf(ir);
    key.resourceSlot = sampling.slot;
    // The cast keeps a negative offset from overwriting its predecessors: 1 followed by -1 gives
    // 0x01FF.
    for (const int8_t offset : sampling.offsets)
        key.further = key.further << 8 | static_cast<uint8_t>(offset);
    key.sources[0] = FindBase(ir, ir.Source(0), range.first);
    for (uint32_t i = 1; i < key.sources.size() && i < ir.SourceCount(); ++i)
        key.sources[i] = ir.Source(i);
    // Sources beyond the key would go uncompared.
    return ir.SourceCount() <= key.sources.size();
}

void CShareTexelReadsPass::Merge(const Group& group)
{
    const CIRInstruction& first = *group.reads[0].ir;
    for (uint32_t i = 1; i < group.reads.Size(); ++i) {
        CIRInstruction& read = *group.reads[i].ir;
        // The key does not cover the whole instruction, so a read that differs elsewhere stays.
        if (!first.IsEquivalentTo(read) || first.Destination(0).type != read.Destination(0).type ||
            first.Destination(0).saturate != read.Destination(0).saturate)
            continue;
        if (!Rename(read.Destination(0).reg, first.Destination(0).reg))
            return;
        Remove(read);
    }
}

} // namespace OXA
