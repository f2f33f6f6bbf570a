// Constants in 64-bit operations. Of a register that holds such a value only the lower half can be known, and
// only where the upper one is 0. So nothing is recorded of negative numbers.
#include "ir/values/folding.h"
#include "ir/classes/alu/fold/fold.h"
#include "ir/classes/alu/wide_alu/pack_wide.h"
#include "ir/classes/alu/wide_alu/scalar_wide_alu.h"
#include "ir/values/replacement.h"
#include "support/bit_set.h"

#include <bit>
#include <utility>

namespace OXA {
namespace {

using enum IROpcode;

bool IsInteger(IRDataType type) { return IsSigned(type) || IsUnsigned(type); }

// With modifiers the upper half would change.
std::optional<uint32_t> FindWideConstant(const SIRSource& source, const CConstantRegisterTable& constants)
{
    // The result is the lower half, and a value that is found has an upper half of 0. Nothing is
    // returned for a register that is not in the table.
    if (source.isImmediate)
        return source.Immediate();
    const SIRConstant* known =
        source.IsRegister() && !source.HasModifier() ? constants.Find(source.reg) : nullptr;
    return known ? std::optional(known->value) : std::nullopt;
}

// Operations where x op 0 is x, with the 0 as second source; for shifts it is the count. And and
// the unsigned minimum give 0 instead, and the signed minimum and maximum depend on the sign: the
// maximum of -5 and 0 is 0.
bool KeepsValueWithZero(IROpcode opcode)
{
    switch (opcode) {
    case ScalarAddS64:
    case ScalarAddU64:
    case ScalarSubtractU64:
    case ScalarMaximumU64:
    case ScalarOr64:
    case ScalarXor64:
    case ScalarShiftLeft64:
    case ScalarShiftRight64:
    case ScalarShiftRightSigned64:
        return true;
    default:
        return false;
    }
}

// Handles exactly one constant source. Either the operation does nothing and its other source is
// forwarded, or the constant becomes an immediate in the last place.
ErrorCode FoldTwoSources(CIRInstruction& ir, SIRFolding& folding)
{
    const std::optional<uint32_t> first = FindWideConstant(ir.Source(0), folding.constants);
    const std::optional<uint32_t> second = FindWideConstant(ir.Source(1), folding.constants);
    // With two constants or none there is nothing to do here. A constant in front of a
    // non-commutative operation, as in 8 - x, cannot move to the end and stays in its register.
    if (first.has_value() == second.has_value() || (first && !ir.IsCommutative()))
        return ErrorCode::Success;
    const uint32_t known = second ? 1 : 0;
    const uint32_t constant = first ? *first : *second;
    const SIRSource& value = ir.Source(1 - known);
    const SIRDestination& result = ir.Destination(0);
    // A modifier, saturation or a predicate could make the result differ from the source, so such
    // an instruction is not replaced by its source.
    const bool isPlain = !value.HasModifier() && !result.saturate && !ir.IsPredicated();
    if (constant == 0 && KeepsValueWithZero(ir.opcode) && isPlain && IsOwnValue(value, result) &&
        folding.chains)
        return ForwardSource(ir, value, result, folding);
    if (!ir.Source(known).isImmediate) {
        ir.SetSourceImmediate(known, constant, folding.chains);
        ++folding.changes;
    }
    // The constant goes last, where native instructions take it. The swap follows
    // SetSourceImmediate because the index still refers to the old order; only commutative
    // operations get here with a constant in front.
    if (known == 0)
        std::swap(ir.Source(0), ir.Source(1));
    return ErrorCode::Success;
}

// Whether the result is a multiple of a power of two.
bool IsMultiple(const CIRInstruction& ir, uint32_t divisor, const CDynamicBitSet& registers)
{
    // The set holds registers that may not be multiples of the divisor, so a source free of it is
    // a multiple. The divisor is a power of two here, and the question is whether the low bits of
    // the result are 0.
    const auto isFree = [&](uint32_t source) { return ir.IsSourceFreeOfSet(source, divisor, registers); };
    const SIRSource& last = ir.Source(ir.GetRegularSourceCount() - 1);
    switch (ir.opcode) {
    case ScalarAddS64:
    case ScalarMaximumS64:
    case ScalarMinimumS64:
    case ScalarAddU64:
    case ScalarSubtractU64:
    case ScalarMaximumU64:
    case ScalarMinimumU64:
    case ScalarOr64:
        return isFree(0) && isFree(1);
    case ScalarAnd64:
        // A bit that is 0 in one source is 0 in the result, so one multiple is enough.
        return isFree(0) || isFree(1);
    case ScalarShiftLeft64:
        // A shift by n makes any value a multiple of 2^n. For divisor 16, a count of 4 leaves 16
        // >> 4 = 1 and passes, while 3 leaves 2 and fails.
        return isFree(0) || (last.isImmediate && uint64_t{divisor} >> (last.Immediate() & 63) <= 1);
    case ScalarMoveS64:
    case ScalarLoadImmediate64:
        return isFree(0);
    default:
        // What remains are conversions between integers, which keep the low bits. Not is excluded,
        // as it turns the zeros at the bottom into ones.
        return ir.GetRegularSourceCount() == 1 && ir.opcode != ScalarNot64 &&
               IsInteger(ir.GetSourceDataType(0)) && IsInteger(ir.GetDestinationDataType(0)) && isFree(0);
    }
}

} // namespace

ErrorCode CIRScalarWideAlu::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers,
                                                 bool& changed) const
{
    constexpr uint32_t kMostInByte = 64; // that all narrow results can be multiples of
    // A saturated result may be a limit such as 255, which is odd, and a predicated one keeps old
    // contents in some channels. In both cases the multiple is lost.
    const bool isMultiple = std::has_single_bit(divisor) && divisor <= kMostInByte &&
                            !Destination(0).saturate && !IsPredicated() &&
                            IsMultiple(*this, divisor, registers);
    return isMultiple ? ErrorCode::Success
                      : CIRInstruction::AddDestinationsToSet(divisor, registers, changed);
}

// A power of two of 32 bits divides a wide value if it divides the lower half.
ErrorCode CIRPackWide::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const
{
    // Other divisors go to the base class, since the upper half matters to them: halves 0 and 1
    // make 2^32, which is no multiple of 3.
    return std::has_single_bit(divisor) && IsSourceFreeOfSet(0, divisor, registers)
               ? ErrorCode::Success
               : CIRInstruction::AddDestinationsToSet(divisor, registers, changed);
}

ErrorCode CIRUnpackWide::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers,
                                              bool& changed) const
{
    // Starts at 1 if the source is a multiple, which spares the lower half. The upper half is
    // marked in either case: 2^32 is a multiple of 4, but its upper half is 1.
    const uint32_t first = std::has_single_bit(divisor) && IsSourceFreeOfSet(0, divisor, registers);
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = first; i < DestinationCount(); ++i)
        Merge(status, MarkDestinationInSet(i, registers, changed));
    return status;
}

ErrorCode CIRScalarWideAlu::Fold(SIRFolding& folding)
{
    const SIRDestination& result = Destination(0);
    // A predicate leaves some channels unwritten and saturation may change the number, so neither
    // result counts as a known constant.
    const bool isRecorded = !result.saturate && !IsPredicated();
    // The table keeps 32 bits and takes the upper half to be 0, so a constant with anything in its
    // upper half is not recorded.
    if (opcode == ScalarLoadImmediate64)
        return isRecorded && Source(1).Immediate() == 0
                   ? folding.constants.Insert(result.reg, {Source(0).Immediate()})
                   : ErrorCode::Success;
    const IRDataType type = GetSourceDataType(0);
    if (GetRegularSourceCount() == 2 && IsInteger(type))
        return FoldTwoSources(*this, folding);
    const bool widens = GetRegularSourceCount() == 1 && !Is64Bit(type);
    if (!widens)
        return ErrorCode::Success;
    const std::optional<Vec4Constant> source = FindScalarConstant(*this, 0, folding.constants);
    FoldSource(*this, 0, folding);
    const bool isWhole = IsInteger(type) && IsInteger(GetDestinationDataType(0));
    // A negative number is extended with ones: -1 would be recorded as 0xFFFFFFFF and read back as
    // 4294967295. Conversions from or to floats change the bits and are not recorded either.
    if (!source || !isWhole || !isRecorded || (IsSigned(type) && source->values[0] >> 31))
        return ErrorCode::Success;
    return folding.constants.Insert(result.reg, {source->values[0]});
}

ErrorCode CIRPackWide::Fold(SIRFolding& folding)
{
    FoldSource(*this, 0, folding);
    FoldSource(*this, 1, folding);
    if (!Source(0).isImmediate || !Source(1).isImmediate)
        return ErrorCode::Success;
    // Before FamB there is no load of a 64-bit constant, so the packing stays, with immediates as
    // sources. The load takes the lower half first, in the same order as here.
    if (home.generation >= Generation::FamB) {
        folding.replacement = CreateReplacement(*this, ScalarLoadImmediate64, 0);
        if (!folding.replacement)
            return ErrorCode::OutOfMemory;
        for (uint32_t i = 0; i < 2; ++i)
            folding.replacement->Source(i) = Source(i);
    }
    return Source(1).Immediate() == 0 ? folding.constants.Insert(Destination(0).reg, {Source(0).Immediate()})
                                      : ErrorCode::Success;
}

// The instruction stays, but what reads its halves can fold: a known value has itself as lower
// half and 0 as upper half.
ErrorCode CIRUnpackWide::Fold(SIRFolding& folding)
{
    const std::optional<uint32_t> value = FindWideConstant(Source(0), folding.constants);
    if (!value)
        return ErrorCode::Success;
    ErrorCode status = folding.constants.Insert(Destination(0).reg, {*value});
    Merge(status, folding.constants.Insert(Destination(1).reg, {0}));
    return status;
}

} // namespace OXA
