// Which results are multiples of a power of two when sources are. Memory accesses at such offsets are faster.
#include "ir/classes/alu/scalar_alu/scalar_alu.h"
#include "support/bit_set.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

// Values that only whole numbers of 32 bits can give: nothing narrower, no limit, no old value.
bool KeepsLowBits(const CIRInstruction& ir)
{
    return !ir.IsPredicated() && !ir.HasTypedOperand() &&
           std::ranges::none_of(ir.Destinations(), [](const SIRDestination& d) { return d.saturate; });
}

bool GivesMultiple(const CIRInstruction& ir, uint32_t divisor, const CDynamicBitSet& others)
{
    const auto isMultiple = [&](uint32_t source) { return ir.IsSourceFreeOfSet(source, divisor, others); };
    switch (ir.opcode) {
    case ScalarLoadImmediate:
    case ScalarConstantVector:
    case ScalarOr:
    case ScalarAddS32:
    case ScalarAddU32:
    case ScalarSubtractU32:
    case ScalarAddCarryToFlag:
    case ScalarSubtractBorrowToFlag:
    case ScalarMaximumS32:
    case ScalarMaximumU32:
    case ScalarMinimumS32:
    case ScalarMinimumU32:
    // Of floats, these change all of a denormal or nothing of the low bits.
    case ScalarMove:
    case ScalarSelect:
        break;
    case ScalarAnd:
    case ScalarMultiplyWideS32:
    case ScalarMultiplyWideU32:
        return isMultiple(0) || isMultiple(1);
    case ScalarMultiplyAddS32:
    case ScalarMultiplyAddU32:
        return (isMultiple(0) || isMultiple(1)) && isMultiple(2);
    case ScalarShiftLeft:
        return isMultiple(0) ||
               (ir.Source(1).isImmediate && ir.Source(1).Immediate() % 32 >= std::bit_width(divisor) - 1u);
    default:
        return false;
    }
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        if (!isMultiple(i))
            return false;
    return true;
}

} // namespace

ErrorCode CIRScalarAlu::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const
{
    // Of a wide product only the low half is known.
    const bool isWide = opcode == ScalarMultiplyWideS32 || opcode == ScalarMultiplyWideU32;
    const bool isKnown =
        std::has_single_bit(divisor) && KeepsLowBits(*this) && GivesMultiple(*this, divisor, registers);
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < DestinationCount(); ++i)
        if (!isKnown || i != isWide)
            Merge(status, MarkDestinationInSet(i, registers, changed));
    return status;
}

} // namespace OXA
