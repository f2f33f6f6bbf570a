#include "passes/transform/precision_rules.h"

#include "ir/type_codes.h"
#include "passes/base/program_walks.h"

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
    const SIRSource& operand = ir.Source(source);
    if (operand.elementScaled) // a part of each dword
        return PrecisionUse::Prescribed;
    // An old value stays where nothing new comes.
    if (source >= ir.GetRegularSourceCount() && source < ir.SourceCount() && ir.TiedSourceCount() != 0)
        return PrecisionUse::Carried;
    // Some messages have a payload of halves.
    const PrecisionUse use = UseOf(ir);
    return use == PrecisionUse::Whole && operand.halfStride ? PrecisionUse::Prescribed : use;
}

ErrorCode FindFloats(const CIRProgram& program, CDynamicBitSet& floats)
{
    Array<uint32_t> found;
    ErrorCode status = ErrorCode::Success;
    const auto add = [&](const CIRInstruction& ir) {
        for (const SIRDestination& result : ir.Destinations())
            if (result.IsRegister() && !floats.Test(result.reg)) {
                Merge(status, floats.Set(result.reg));
                Merge(status, found.PushBack(result.reg));
            }
    };
    ForEachBlock(program, [&](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            if (ir.DestinationCount() != 0 &&
                (IsFloat(ir.Destination(0).type) || IsFloat(ir.GetDestinationDataType(0))))
                add(ir);
    });
    while (!found.Empty() && Ok(status))
        for (const CIRInstruction& reader : program.chains.UsersOf(found.PopBack())) {
            const PrecisionUse use = UseOfResult(reader);
            if (use == PrecisionUse::Carried || use == PrecisionUse::Spread || reader.opcode == ScalarMove ||
                reader.opcode == ScalarSelect)
                add(reader);
        }
    return status;
}

} // namespace OXA
