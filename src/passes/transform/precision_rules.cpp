#include "passes/transform/precision_rules.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

using enum IROpcode;

struct OpcodeRange
{
    IROpcode first;
    IROpcode last;
};

// Arithmetic that reads and writes narrow values wherever it does the same with dwords, by opcode.
constexpr OpcodeRange kNarrowArithmetic[] = {
    {ScalarMove, ScalarMove},
    {ScalarFraction, ScalarFraction},
    {ScalarReciprocal, ScalarRoundDown},
    {ScalarSqrt, ScalarSqrt},
    {ScalarNot, ScalarNot},
    {ScalarCompare, ScalarCompareU32},
    {ScalarAnd, ScalarAnd},
    {ScalarOr, ScalarSubtractU32},
    {ScalarMultiplyAdd, ScalarMultiplyAddS32},
    {ScalarMultiplyAddU32, ScalarMultiplyAddU32},
    {ScalarSelect, ScalarSelect},
    {ScalarDivide, ScalarMaximumU32},
    {ScalarMinimum, ScalarMinimumU32},
    {ScalarInterpolate, ScalarInterpolate},
};

bool IsNarrowArithmetic(IROpcode opcode)
{
    const auto range = std::ranges::lower_bound(kNarrowArithmetic, opcode, {}, &OpcodeRange::last);
    return range != std::end(kNarrowArithmetic) && range->first <= opcode;
}

PrecisionUse UseOf(const CIRInstruction& ir)
{
    switch (ir.kind) {
    case IRKind::BlockTransfer:
    case IRKind::RenderTargetWrite:
    case IRKind::VertexHandover:
    case IRKind::Scratch:
    case IRKind::Declaration:
        return PrecisionUse::Prescribed;
    case IRKind::RegisterJoin:
    case IRKind::RegisterSplit:
        return PrecisionUse::Spread;
    default:
        if (ir.opcode == Phi || ir.opcode == RegisterMove || ir.opcode == BroadcastElement ||
            ir.opcode == BroadcastElementAligned)
            return PrecisionUse::Carried;
        return IsNarrowArithmetic(ir.opcode) || ir.opcode == KeepAlive ? PrecisionUse::Any
                                                                       : PrecisionUse::Whole;
    }
}

} // namespace

PrecisionUse UseOfResult(const CIRInstruction& ir)
{
    return ir.IsCompare() ? PrecisionUse::Whole : UseOf(ir);
}

PrecisionUse UseOfSource(const CIRInstruction& ir, uint32_t source)
{
    // A part of each dword, and an old value that stays where nothing new comes.
    if (ir.Source(source).elementScaled)
        return PrecisionUse::Prescribed;
    return source >= ir.GetRegularSourceCount() && source < ir.SourceCount() && ir.TiedSourceCount() != 0
               ? PrecisionUse::Carried
               : UseOf(ir);
}

} // namespace OXA
