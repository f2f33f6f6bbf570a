#include "ir/values/operand_queries.h"

#include <algorithm>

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

bool TiedSourceOverlapsDestination(const CIRInstruction& instruction)
{
    const uint32_t written = WrittenComponents(instruction);
    const auto overlaps = [written](const SIRSource& source) {
        return source.IsRegister() && (source.TiedMask() & written) != 0;
    };
    const auto extra = instruction.AllSources().last(instruction.TiedExtraSourceCount());
    const auto tied =
        instruction.Sources().subspan(instruction.GetRegularSourceCount(), instruction.TiedSourceCount());
    return std::ranges::any_of(tied, overlaps) || std::ranges::any_of(extra, overlaps);
}

bool IsAddition(const CIRInstruction& instruction)
{
    using enum IROpcode;
    constexpr IROpcode kAdditions[] = {
        Vec4Add,      Vec4AddS32,   Vec4AddF64,     Vec4AddCarry,         Vec4AddS64,
        Vec4AddU64,   ScalarAdd,    ScalarAddS32,   ScalarAddU32,         ScalarAddS16,
        ScalarAddU16, ScalarAddS8,  ScalarAddU8,    ScalarAddCarryToFlag, ScalarAddCarryFromFlag,
        ScalarAddF64, ScalarAddS64, ScalarAddCarry, ScalarAddU64,
    };
    return std::ranges::find(kAdditions, instruction.opcode) != std::end(kAdditions);
}

bool IsMultiplication(const CIRInstruction& instruction)
{
    using enum IROpcode;
    constexpr IROpcode kMultiplications[] = {
        Vec4Multiply,     Vec4MultiplyWideS32, Vec4MultiplyWideU32,   Vec4MultiplyF64,
        ScalarMultiply,   ScalarMultiplyS16,   ScalarMultiplyU16,     ScalarMultiplyS8,
        ScalarMultiplyU8, ScalarMultiplyF64,   ScalarMultiplyWideS32, ScalarMultiplyWideU32,
    };
    return std::ranges::find(kMultiplications, instruction.opcode) != std::end(kMultiplications);
}

} // namespace OXA
