#include "ir/values/operand_edits.h"

#include <algorithm>

namespace OXA {
namespace {

SIROperand& OperandAt(CIRInstruction& instruction, SIROperandRef ref)
{
    if (ref.isSource)
        return instruction.Source(ref.index);
    return instruction.Destination(ref.index);
}

// Sources that supply one value to all channels lie in no channel order.
bool IsOneValue(const CIRInstruction& instruction, SIROperandRef ref)
{
    if (!ref.isSource)
        return false;
    const SIRSource& source = instruction.Source(ref.index);
    return source.elementSelected || source.isImmediate;
}

} // namespace

bool HasSourceModifiers(const CIRInstruction& instruction)
{
    return std::ranges::any_of(instruction.Sources(), &SIRSource::HasModifier);
}

bool IsSourceTiedToDestination(const CIRInstruction& instruction, uint32_t source)
{
    if (!instruction.NeedsTiedSources())
        return false;
    for (uint32_t i = 0; i < instruction.AllDestinationCount(); ++i)
        for (uint32_t part = 0; part < instruction.Destination(i).span; ++part)
            if (const SIRTie tie = instruction.GetTiedSource(i, part); tie && tie.source == source)
                return true;
    return false;
}

void MarkTiedSources(CIRInstruction& instruction)
{
    for (uint32_t i = 0; i < instruction.TiedSourceCount(); ++i) {
        instruction.TiedSource(i).packing = kUnconstrained;
        instruction.TiedSource(i).halfStride = true;
    }
}

void SetOperandPacking(CIRInstruction& instruction, SIROperandRef ref, Packing packing, bool halfStride)
{
    SIROperand& operand = OperandAt(instruction, ref);
    if (packing == kUnconstrained) {
        operand.packing = packing;
        operand.halfStride = halfStride;
        return;
    }
    packing = std::min(operand.packing, packing);
    if (ref.isSource && instruction.Source(ref.index).isImmediate && packing != Packing::Dword)
        packing = Packing::Word;
    operand.packing = packing;
    operand.halfStride = packing != Packing::Dword && (halfStride || IsOneValue(instruction, ref));
}

bool CanTakePacking(const CIRInstruction& instruction, SIROperandRef ref, PackedFormat wanted)
{
    const SIROperand& operand = OperandAt(const_cast<CIRInstruction&>(instruction), ref);
    const bool oneValue = IsOneValue(instruction, ref);
    if (operand.packing == wanted.packing &&
        (oneValue || (operand.halfStride == wanted.halfStride && !wanted.unitStride)))
        return false;
    if (!instruction.IsPackedHalfForm())
        return false;
    return wanted.packing == Packing::Dword || (!wanted.halfStride && !oneValue);
}

void NegateImmediateSource(CIRInstruction& instruction, uint32_t index)
{
    SIRSource& source = instruction.Source(index);
    uint32_t value = source.Immediate();
    switch (const IRDataType type = instruction.GetSourceDataType(index)) {
    case IRDataType::F16:
        value = (value ^ 0x8000) & 0xFFFF;
        break;
    case IRDataType::F32:
        value ^= 0x80000000;
        break;
    default:
        if (IsSigned(type) || type >= IRDataType::Bits8)
            value = -value;
    }
    source.MakeImmediate(value);
}

void NarrowToSimd8(CIRInstruction& instruction)
{
    instruction.NarrowOperands();
    instruction.noMask = true;
    instruction.width = 8;
    instruction.narrowingClass = kNarrowedToOneRun;
    if (instruction.ExtraSourceCount() == 0 && instruction.ExtraDestinationCount() == 0)
        instruction.channelGroup = 0;
}

} // namespace OXA
