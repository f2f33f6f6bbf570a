// Who takes values of other channels than its own. Some of these may wait elsewhere (CBasicBlock::elsewhere),
// so that what such an instruction reads must be computed where they run, too, and keep its register while
// they wait.
#pragma once

#include "ir/classes/message/sampling.h"
#include "ir/graph/basic_block.h"

namespace OXA {

// One element for all channels, or one for those of each quad.
inline bool CrossesChannels(const SIRSource& source)
{
    return source.elementSelected || source.quadReplicated;
}

// Whatever its sources look like.
inline bool ReadsDisabledChannels(const CIRInstruction& ir)
{
    return ir.noMask || (ir.block->elsewhere && ir.Has(IRTrait::ReadsAnyChannel)) ||
           (ir.kind == IRKind::Sample && As<CIRSample>(ir).sampling.servesNeighbours);
}

inline bool ReadsOtherChannels(const CIRInstruction& ir, const SIRSource& source)
{
    return CrossesChannels(source) || ReadsDisabledChannels(ir);
}

} // namespace OXA
