#include "ir/values/operand_queries.h"

namespace OXA {
namespace {

uint32_t WrittenComponents(const CIRInstruction& instruction)
{
    uint32_t written = 0;
    for (const SIRDestination& destination : instruction.Destinations())
        written |= destination.IsRegister() ? destination.writeMask : 0u;
    return written;
}

// Dot products read as many components whatever they write.
uint32_t ComputedComponents(const CIRInstruction& instruction, uint32_t source)
{
    switch (instruction.opcode) {
    case IROpcode::Vec4Dot2:
        return 0b0011;
    case IROpcode::Vec4Dot3:
        return 0b0111;
    case IROpcode::Vec4Dot4:
        return 0b1111;
    case IROpcode::Vec4DotHomogeneous: // takes 1 for the last component of source 0
        return source == 0 ? 0b0111 : 0b1111;
    default:
        return WrittenComponents(instruction);
    }
}

// The components of a source that supply the given ones of the result. Messages and instructions with
// effects read all that the swizzle names, as do 64-bit operations, whose values take two components.
uint32_t ReadThrough(const CIRInstruction& instruction, const SIRSource& source, uint32_t computed)
{
    if (instruction.DestinationCount() == 0 || instruction.MustKeep() ||
        !instruction.Has(IRTrait::WriteMask) || instruction.IsWideData())
        computed = kAllComponents;
    if (source.elementSelected)
        return 1u << source.element % 4;
    uint32_t read = 0;
    for (uint32_t component = 0; component < 4; ++component)
        if (computed >> component & 1)
            read |= 1u << SwizzleComponent(source.swizzle, component);
    return read;
}

} // namespace

uint32_t GetSourceChannelsRead(const CIRInstruction& instruction, uint32_t index)
{
    const SIRSource& source = instruction.Source(index);
    if (!source.IsRegister())
        return 0;
    if (index - instruction.GetRegularSourceCount() < instruction.TiedSourceCount())
        return source.TiedMask();
    return ReadThrough(instruction, source, ComputedComponents(instruction, index));
}

uint32_t GetExtraSourceChannelsRead(const CIRInstruction& instruction, uint32_t index)
{
    const SIRSource& source = instruction.ExtraSource(index);
    if (!source.IsRegister())
        return 0;
    if (index >= instruction.ExtraSourceCount() - instruction.TiedExtraSourceCount())
        return source.TiedMask();
    if (!instruction.AllowsSourceSwizzle())
        return kAllComponents;
    return ReadThrough(instruction, source, WrittenComponents(instruction));
}

} // namespace OXA
