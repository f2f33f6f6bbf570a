// What CMergeWebs asks about blocks and instructions, for merges of few ways and of very many.
#pragma once

#include "ir/program/ir_program.h"
#include "passes/regalloc/scan/isolate_phis.h"

namespace OXA {

inline bool HasNumber(const CBasicBlock& block) { return block.dominators.first != block.dominators.last; }

inline bool Dominates(const CBasicBlock& above, const CBasicBlock& block)
{
    return block.dominators.first >= above.dominators.first && block.dominators.first < above.dominators.last;
}

// One value for the whole thread is written whatever channels run. Where some wait elsewhere, it would
// overwrite what they need of other values of its web.
inline bool ServesThread(const CIRInstruction& ir)
{
    return ir.noMask && ir.narrowingClass == kNarrowedToOneRun;
}
inline bool MayServeThread(const CBasicBlock& block) { return block.elsewhere == nullptr; }
// Whether the block may write values that share the phi's register.
inline bool MayWriteFor(const CIRPhi& phi, const CBasicBlock& block)
{
    return !phi.noMask || MayServeThread(block);
}

// Whether a value is written for the same channels as its copy for the phi would be.
inline bool IsWrittenLike(const CIRInstruction& definition, const CIRPhi& phi)
{
    const SIRDestination& written = definition.Destination(0);
    const SIRDestination& merged = phi.Destination(0);
    return written.span == merged.span && written.packing == merged.packing &&
           written.halfStride == merged.halfStride && definition.channelGroup == phi.channelGroup &&
           definition.noMask == phi.noMask;
}

inline bool IsPlainComputation(const CIRInstruction& ir)
{
    return ir.kind == IRKind::ScalarAlu && ir.AllDestinationCount() == 1 && !ir.NeedsTiedSources() &&
           !ir.IsWideData() && (!ir.noMask || (ServesThread(ir) && MayServeThread(*ir.block)));
}

// The block where copies for a phi go, when that is a single one.
inline const CBasicBlock& CopyingBlock(const CBasicBlock& predecessor)
{
    return IsBareLoopEnd(predecessor) && predecessor.predecessors.Size() == 1 ? *predecessor.predecessors[0]
                                                                              : predecessor;
}

// The position of a copy at the end of the block.
inline uint32_t EndOf(const CBasicBlock& block)
{
    const CIRInstruction* const place = block.FindEndPlace();
    const CIRInstruction* const last = block.Instructions().Last();
    return place ? place->position - 1 : last ? last->position + 1 : 1;
}

// The registers that are alive at the start of the block, but for the results of its phis.
inline const WordSet& ArrivingIn(const CBasicBlock& block)
{
    const bool hasPhis = block.Phis().begin() != block.Phis().end();
    return hasPhis ? block.registers.behindPhis : block.registers.liveIn;
}

} // namespace OXA
