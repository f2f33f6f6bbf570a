#include "passes/analysis/register_pressure.h"

#include "passes/analysis/block_worklist.h"
#include "passes/base/program_walks.h"
#include "support/hash_map.h"

#include <algorithm>
#include <utility>

namespace OXA {

uint32_t CPressureMeasure::Measure(const CBasicBlock& block)
{
    if (alive_.Empty()) {
        Merge(status, alive_.Resize(program_.chains.DefinitionCount()));
        Merge(status, spans_.Resize(program_.chains.DefinitionCount()));
    }
    ++measure_;
    atStart = 0;
    for (const uint32_t reg : block.registers.liveOut)
        if (const uint32_t span = SpanOf(reg))
            Begin(reg, span);
    highest_ = atEnd = atStart;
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
    return std::max(highest_, atEnd - shared);
}

// Registers of a copy whose value lives on beside it.
uint32_t CPressureMeasure::SharedSpan(const CIRInstruction& ir)
{
    if (ir.opcode != IROpcode::RegisterMove || !ir.Source(0).IsRegister() ||
        alive_.Get(ir.Source(0).reg) != measure_ || alive_.Get(ir.Destination(0).reg) != measure_)
        return 0;
    return SpanOf(ir.Destination(0).reg);
}

void CPressureMeasure::Visit(const CIRInstruction& ir)
{
    const CIRFunction* const callee = FindCallee(program_, ir);
    ForEachCallResult(program_, ir, [this](uint32_t reg) { End(reg, SpanOf(reg)); });
    uint32_t named = 0;
    for (const SIRDestination& destination : ir.Destinations()) {
        named += destination.span;
        if (destination.IsRegister())
            End(destination.reg, destination.span);
    }
    for (const SIRSource& source : ir.Sources()) {
        named += source.span;
        if (source.IsRegister())
            Begin(source.reg, std::max(SpanOf(source.reg), uint32_t{source.span})); // may read a part
    }
    if (callee) {
        for (const uint32_t input : callee->registers.liveIn)
            Begin(input, SpanOf(input));
        Merge(status, calls.PushBack({callee, atStart}));
    }
    widestInstruction = std::max(widestInstruction, named);
    highest_ = std::max(highest_, atStart);
}

uint32_t CPressureMeasure::FindSpan(uint32_t reg)
{
    const CIRInstruction* definition = program_.chains.Definition(reg);
    const uint32_t span = definition && !program_.extraRegisters.TestBit(reg)
                              ? definition->Destination(definition->FindRegisterOperand(reg)).span
                              : 0;
    Merge(status, spans_.SetAt(reg, span + 1));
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
