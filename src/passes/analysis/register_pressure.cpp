#include "passes/analysis/register_pressure.h"

#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {

uint32_t CPressureMeasure::Measure(const CBasicBlock& block)
{
    live_.Clear();
    atStart = 0;
    for (const uint32_t reg : block.registers.liveOut)
        if (const CIRInstruction* definition = program_.chains.Definition(reg))
            if (!program_.extraRegisters.TestBit(reg))
                Begin(definition->Destination(definition->FindRegisterOperand(reg)));
    highest_ = atEnd = atStart;
    for (const CIRInstruction& ir : block.Instructions().Reversed()) {
        if (ir.IsPhi()) // all at once, where the block begins
            break;
        if (!ir.IsCopyWithinClass(nullptr))
            Visit(ir);
    }
    return highest_;
}

void CPressureMeasure::Visit(const CIRInstruction& ir)
{
    ForEachCallResult(program_, ir, [this](uint32_t reg) {
        if (const CIRInstruction* definition = program_.chains.Definition(reg))
            End(definition->Destination(definition->FindRegisterOperand(reg)));
    });
    uint32_t named = 0;
    for (const SIRDestination& destination : ir.Destinations()) {
        named += destination.span;
        if (destination.IsRegister())
            End(destination);
    }
    for (const SIRSource& source : ir.Sources()) {
        named += source.span;
        if (source.IsRegister())
            Begin(source);
    }
    widestInstruction = std::max(widestInstruction, named);
    highest_ = std::max(highest_, atStart);
}

void CPressureMeasure::Begin(const SIROperand& value)
{
    if (!live_.Contains(value.reg)) {
        Merge(status, live_.Insert(value.reg));
        atStart += value.span;
    }
}

void CPressureMeasure::End(const SIROperand& value)
{
    if (live_.Contains(value.reg)) {
        live_.Remove(value.reg);
        atStart -= value.span;
    }
}

ErrorCode MeasureRegisterPressure(CIRProgram& program, SRegisterPressure& pressure)
{
    CPressureMeasure measure(program);
    pressure.highest = 0;
    ForEachBlock(program, [&](const CBasicBlock& block) {
        pressure.highest = std::max(pressure.highest, measure.Measure(block));
    });
    pressure.widestInstruction = measure.widestInstruction;
    return measure.status;
}

} // namespace OXA
