#include "passes/analysis/register_pressure.h"

#include "passes/analysis/block_worklist.h"
#include "passes/base/program_walks.h"
#include "support/hash_map.h"

#include <algorithm>
#include <utility>

namespace OXA {

uint32_t CPressureMeasure::Measure(const CBasicBlock& block)
{
    EnterEnd(block.registers.liveOut);
    atStart = highest_ = atEnd;
    // Copies for the phis of later blocks stand at the end. Each shares its register with the value that it
    // copies, though other blocks still need that.
    uint32_t shared = 0;
    bool isAtEnd = true;
    for (const CIRInstruction& ir : block.Instructions().Reversed()) {
        if (ir.IsPhi()) // which are computed all at once, where the block begins
            break;
        if (ir.IsCopyWithinClass(nullptr))
            continue;
        isAtEnd &= ir.IsMove() || ir.opcode == IROpcode::ScalarLoadImmediate || ir.IsControlFlow();
        if (isAtEnd)
            shared += SharedSpan(ir);
        Visit(ir);
        if (isAtEnd)
            highest_ = atStart;
    }
    Merge(status, alive_.Status());
    Merge(status, uncounted_.Status());
    return std::max(highest_, atEnd - shared);
}

// Neighbouring blocks mostly have the same registers alive: only what differs between their ends is counted.
void CPressureMeasure::EnterEnd(const WordSet& liveOut)
{
    const std::span<const SetWord> words = liveOut.Words();
    if (!std::ranges::equal(words, behind_)) {
        const WordSet before({behind_.begin(), behind_.end()}, liveOut.Size());
        before.ForEachBeside(liveOut, [this](uint32_t reg) { atEnd -= SpanOf(reg); });
        liveOut.ForEachBeside(before, [this](uint32_t reg) { atEnd += SpanOf(reg); });
        Merge(status, behind_.Resize(static_cast<uint32_t>(words.size())));
        std::copy_n(words.begin(), behind_.Size(), behind_.begin());
    }
    alive_.ClearAll();
    alive_.UnionWith(liveOut);
    uncounted_.ForEachCommon(liveOut, [this](uint32_t reg) { alive_.ClearBit(reg); });
}

// Registers of a copy whose value lives on beside it.
uint32_t CPressureMeasure::SharedSpan(const CIRInstruction& ir)
{
    if (ir.opcode != IROpcode::RegisterMove || !ir.Source(0).IsRegister() ||
        !alive_.TestBit(ir.Source(0).reg) || !alive_.TestBit(ir.Destination(0).reg))
        return 0;
    return SpanOf(ir.Destination(0).reg);
}

void CPressureMeasure::Visit(const CIRInstruction& ir)
{
    const CIRFunction* const callee = FindCallee(program_, ir);
    if (callee)
        for (const uint32_t result : callee->registers.results)
            End(result, SpanOf(result));
    uint32_t named = 0;
    for (const SIRDestination& destination : ir.Destinations()) {
        named += destination.span;
        if (destination.IsRegister())
            End(destination.reg, destination.span);
    }
    for (const SIRSource& source : ir.Sources()) {
        named += source.span;
        if (source.IsRegister() && !alive_.TestBit(source.reg))
            Begin(source.reg, std::max(SpanOf(source.reg), uint32_t{source.span})); // may read a part
    }
    if (callee) {
        for (const uint32_t input : callee->registers.liveIn)
            if (!alive_.TestBit(input))
                Begin(input, SpanOf(input));
        Merge(status, calls.PushBack({callee, atStart}));
    }
    widestInstruction = std::max(widestInstruction, named);
    highest_ = std::max(highest_, atStart);
}

uint32_t CPressureMeasure::FindSpan(uint32_t reg)
{
    const CIRInstruction* definition = program_.chains.Definition(reg);
    const uint32_t result = definition ? definition->FindRegisterOperand(reg) : 0;
    const bool isValue = definition && result < definition->DestinationCount(); // flags come behind these
    const uint32_t span = isValue ? definition->Destination(result).span : 0;
    Merge(status, spans_.SetAt(reg, span + 1));
    if (span == 0)
        uncounted_.SetBit(reg);
    return span;
}

ErrorCode MeasureRegisterPressure(CIRProgram& program, SRegisterPressure& pressure)
{
    CPressureMeasure measure(program);
    pressure.highest = 0;
    Array<CIRFunction*> functions;
    Merge(measure.status, CBlockWorklist::SortByCalls(program, functions));
    HashMap<const CIRFunction*, uint32_t> callers; // registers alive where a function is called, at most
    for (const CIRFunction* function : functions) {
        const CFlowGraph& graph = *function->flowGraph;
        uint32_t idle = 0; // registers that the function keeps for callers that don't wait
        if (const uint32_t* const needed = callers.Find(function)) {
            measure.Measure(*graph.entry);
            idle = measure.atStart - std::min(measure.atStart, *needed);
        }
        // From its end on, for memory that is read in order comes early.
        for (const CBasicBlock& block : graph.Blocks().Reversed()) {
            if (pressure.highest >= SRegisterPressure::kMost)
                break;
            const uint32_t alive = measure.Measure(block);
            pressure.highest = std::max(pressure.highest, alive - std::min(alive, idle));
        }
        while (!measure.calls.Empty()) {
            const CPressureMeasure::SCall call = measure.calls.PopBack();
            const uint32_t alive = call.alive - std::min(call.alive, idle);
            if (uint32_t* const most = callers.Find(call.function))
                *most = std::max(*most, alive);
            else
                Merge(measure.status, callers.Insert(call.function, alive));
        }
    }
    pressure.highest = std::min(pressure.highest, SRegisterPressure::kMost);
    pressure.widestInstruction = measure.widestInstruction;
    return measure.status;
}

} // namespace OXA
