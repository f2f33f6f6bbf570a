// From blocks to native code, and what neighbouring messages of a block mean for it.
#include "ir/graph/flow_graph.h"
#include "ir/message.h"
#include "native/emitter.h"
#include "native/instruction_map.h"
#include "support/bit_set.h"

namespace OXA {
namespace {

// Charges the native instructions emitted since firstNative to one source index, so it has to run
// before the next instruction emits. With a count of 40 before and 43 now, it records a length of
// 3; an instruction that emitted nothing records 0.
ErrorCode RecordSource(CNativeCodeEmitter& emitter, const CIRInstruction& instruction, uint32_t firstNative)
{
    if (!emitter.sourceMap)
        return ErrorCode::Success;
    const uint32_t source = instruction.kind == IRKind::Profiling ? CInstructionMapRecorder::kInstrumentation
                                                                  : instruction.sourceIndex;
    return emitter.sourceMap->Record(emitter.Code()->Count() - firstNative, source);
}

} // namespace

ErrorCode CBasicBlock::EmitNativeCode(CNativeCodeEmitter& emitter) const
{
    CNativeCode* code = emitter.Code();
    if (!code)
        return Refused();
    const bool callsEndBlocks = emitter.Hardware().Has(Workaround::CallsEndNativeBlocks);
    for (CIRInstruction& instruction : instructions_) {
        const uint32_t firstNative = code->Count();
        ErrorCode status = instruction.EmitNativeCode(emitter);
        if (Ok(status) && callsEndBlocks && (instruction.IsCall() || instruction.IsReturnPoint()))
            status = code->IsolateLastInstruction();
        // The map serves debuggers: without memory for it, the kernel is as good.
        (void)RecordSource(emitter, instruction, firstNative);
        if (!Ok(status))
            return status;
    }
    return code->EndBlock();
}

ErrorCode CFlowGraph::EmitNativeCode(CNativeCodeEmitter& emitter) const
{
    ErrorCode status = ErrorCode::Success;
    // After the first failure the remaining blocks are passed over, and that first error is
    // returned.
    for (const CBasicBlock& block : blocks_)
        if (Ok(status))
            status = block.EmitNativeCode(emitter);
    return status;
}

// Finds runs of neighbours with the same kind and the same nonzero BatchOf value, and sets batched
// on all members of a run or on none. A single instruction counts as a run.
ErrorCode CBasicBlock::MarkBatches()
{
    CDynamicBitSet written;
    // With batch values 1 1 2 2, the first run stops with end on the first 2, and the search
    // resumes at the second 2, which is then a run alone.
    for (CIRInstruction *first = instructions_.First(), *end; first; first = end ? end->next : nullptr) {
        // What ends a batch does not open the next one.
        end = first;
        const uint32_t batch = BatchOf(*first);
        if (batch == 0)
            continue;
        bool isClean = true; // no register is written twice
        written.ClearAll();
        for (; end && end->kind == first->kind && BatchOf(*end) == batch; end = end->next) {
            for (const SIRDestination& destination : end->Destinations()) {
                // Reg 10 with span 4 covers registers 10 to 13. One register already in the set
                // spoils the whole run, but the scan goes on to find its end.
                for (uint32_t reg = destination.reg; reg < destination.reg + destination.span; ++reg) {
                    isClean &= !written.Test(reg);
                    if (!Ok(written.Set(reg)))
                        return ErrorCode::OutOfMemory;
                }
            }
        }
        for (CIRInstruction* member = first; isClean && member != end; member = member->next)
            As<CIRMessage>(member)->batched = true;
    }
    return ErrorCode::Success;
}

} // namespace OXA
