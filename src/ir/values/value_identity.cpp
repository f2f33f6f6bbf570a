#include "ir/values/value_identity.h"

#include "ir/graph/basic_block.h"
#include "ir/type_codes.h"
#include "ir/values/operand_edits.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

// Their factors may change places, the third source may not. Not so the one that reads 16 bits of its
// second factor.
constexpr OpcodeSet kMultiplyAdds = {
    IROpcode::Vec4MultiplyAdd,      IROpcode::Vec4MultiplyAddS32,   IROpcode::Vec4MultiplyAddU32,
    IROpcode::Vec4MultiplyAddF64,   IROpcode::ScalarMultiplyAdd,    IROpcode::ScalarMultiplyAddS32,
    IROpcode::ScalarMultiplyAddU32, IROpcode::ScalarMultiplyAddF64,
};

// Exchanging their sources changes the condition.
constexpr OpcodeSet kSelects = {IROpcode::Vec4Select, IROpcode::Vec4SelectF64, IROpcode::ScalarSelect,
                                IROpcode::ScalarSelectF64};

// They copy bits, whatever type the result is said to have.
constexpr OpcodeSet kCopies = {IROpcode::ScalarSelect, IROpcode::Vec4Select, IROpcode::ScalarMove,
                               IROpcode::Vec4Move, IROpcode::TypedMove};

// The order that an instruction and its mirror image share.
bool IsSwapped(const CIRInstruction& instruction)
{
    if (!IsOrderFree(instruction))
        return false;
    const SIRSource& first = instruction.Source(0);
    const SIRSource& second = instruction.Source(1);
    if (first.isImmediate || second.isImmediate)
        return first.isImmediate && !second.isImmediate;
    return first.reg > second.reg;
}

const SIRSource& SourceInOrder(const CIRInstruction& instruction, bool isSwapped, uint32_t index)
{
    return instruction.Source(isSwapped && index < 2 ? 1 - index : index);
}

bool IsUsed(const SIRSource& source) { return source.IsRegister() || source.isImmediate; }
uint64_t BitsOf(const SIRSource& source) { return std::bit_cast<uint64_t>(source); }

void Mix(uint64_t& hash, uint64_t value)
{
    hash = (hash ^ value) * 0x9E3779B97F4A7C15;
    hash ^= hash >> 32;
}

// Whether it matters which channels run it. Without a mask it does for flags, where each channel has its
// place, and for one that looks at the mask of its own, though it writes for all.
bool CountsChannels(const CIRInstruction& instruction)
{
    return !instruction.noMask || instruction.ExtraSourceCount() != 0 ||
           instruction.ExtraDestinationCount() != 0 || instruction.opcode == IROpcode::FirstEnabledChannel;
}

bool HasSameShape(const CIRInstruction& a, const CIRInstruction& b)
{
    return a.opcode == b.opcode && a.kind == b.kind && a.width == b.width && a.precise == b.precise &&
           a.noMask == b.noMask && a.secondHalf == b.secondHalf &&
           (!CountsChannels(a) || a.channelGroup == b.channelGroup) && a.SourceCount() == b.SourceCount() &&
           a.ExtraSourceCount() == b.ExtraSourceCount() && a.TiedSourceCount() == b.TiedSourceCount() &&
           a.DestinationCount() == b.DestinationCount() &&
           a.ExtraDestinationCount() == b.ExtraDestinationCount();
}

bool HasSameSources(const CIRInstruction& a, const CIRInstruction& b)
{
    const bool aSwapped = IsSwapped(a);
    const bool bSwapped = IsSwapped(b);
    for (uint32_t i = 0; i < a.AllSourceCount(); ++i) {
        const SIRSource& fromA = SourceInOrder(a, aSwapped, i);
        const SIRSource& fromB = SourceInOrder(b, bSwapped, i);
        if (BitsOf(fromA) != BitsOf(fromB) && (IsUsed(fromA) || IsUsed(fromB)))
            return false;
    }
    return true;
}

// A copy keeps the bits, unless the type says how to change them on the way.
bool NeedsExactTypes(const CIRInstruction& instruction, const SIdentityRules& rules)
{
    return kCopies.Has(instruction.opcode) &&
           (rules.exactTypes || HasSourceModifiers(instruction) || instruction.HasTypedOperand() ||
            std::ranges::any_of(instruction.AllDestinations(),
                                [](const SIRDestination& d) { return d.saturate; }));
}

} // namespace

bool RunOnSameChannels(const CIRInstruction& a, const CIRInstruction& b)
{
    return a.width == b.width && a.channelGroup == b.channelGroup && a.secondHalf == b.secondHalf &&
           a.noMask == b.noMask;
}

bool MayShareChannels(const CIRInstruction& a, const CIRInstruction& b)
{
    const bool isSamePart = a.channelGroup == b.channelGroup && a.secondHalf == b.secondHalf;
    return a.block && b.block && a.block->graph == b.block->graph &&
           (a.IsPhi() || b.IsPhi() ? isSamePart : RunOnSameChannels(a, b));
}

bool IsOrderFree(const CIRInstruction& instruction)
{
    if (instruction.kind != IRKind::ScalarAlu && instruction.kind != IRKind::Vec4Alu)
        return false;
    return kMultiplyAdds.Has(instruction.opcode) ||
           (instruction.IsCommutative() && !kSelects.Has(instruction.opcode));
}

uint32_t ComputeValueHash(const CIRInstruction& instruction)
{
    uint64_t hash = static_cast<uint64_t>(instruction.opcode) | uint64_t{instruction.width} << 16 |
                    uint64_t{instruction.AllSourceCount()} << 24;
    Mix(hash, instruction.noMask ? 1 : instruction.channelGroup * 2);
    if (instruction.AllDestinationCount() != 0) {
        const SIRDestination& result = instruction.Destination(0);
        Mix(hash, result.span | static_cast<uint32_t>(result.packing) << 8 | result.saturate << 10 |
                      result.writeMask << 11);
    }
    const bool isSwapped = IsSwapped(instruction);
    for (uint32_t i = 0; i < instruction.AllSourceCount(); ++i)
        if (const SIRSource& source = SourceInOrder(instruction, isSwapped, i); IsUsed(source))
            Mix(hash, BitsOf(source));
    return static_cast<uint32_t>(hash);
}

bool IsSameComputation(const CIRInstruction& a, const CIRInstruction& b, const SIdentityRules& rules)
{
    if (!HasSameShape(a, b) || !HasSameSources(a, b))
        return false;
    const auto mayDifferInType = [&](const SIRDestination& fromA, const SIRDestination& fromB) {
        return GetDataTypeBytes(fromA.type) == GetDataTypeBytes(fromB.type) && !NeedsExactTypes(a, rules) &&
               !NeedsExactTypes(b, rules);
    };
    for (uint32_t i = 0; i < a.AllDestinationCount(); ++i) {
        if (i < a.DestinationCount() && a.IsScratchDestination(i))
            continue;
        const SIRDestination& fromA = a.Destination(i);
        const SIRDestination& fromB = b.Destination(i);
        const bool sameStorage = fromA.span == fromB.span && fromA.packing == fromB.packing &&
                                 fromA.halfStride == fromB.halfStride &&
                                 fromA.halfPrecision == fromB.halfPrecision;
        const bool sameType = fromA.type == fromB.type || mayDifferInType(fromA, fromB);
        if (!sameStorage || !sameType || fromA.saturate != fromB.saturate ||
            (rules.writeMasks && fromA.writeMask != fromB.writeMask))
            return false;
    }
    return a.IsEquivalentTo(b);
}

} // namespace OXA
