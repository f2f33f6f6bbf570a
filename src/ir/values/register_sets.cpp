// How instructions change the sets of registers that analyses keep.
#include "ir/instruction.h"
#include "support/bit_set.h"
#include "support/union_find.h"

#include <algorithm>

namespace OXA {

bool CIRInstruction::IsSourceFreeOfSet(uint32_t index, uint32_t divisor,
                                       const CDynamicBitSet& registers) const
{
    if (index >= SourceCount())
        return false;
    const SIRSource& source = Source(index);
    if (source.isImmediate)
        return source.Immediate() % divisor == 0;
    // Of a part of it nothing is known.
    return !source.IsRegister() || (!source.elementScaled && !registers.Test(source.reg));
}

ErrorCode CIRInstruction::MarkDestinationInSet(uint32_t index, CDynamicBitSet& registers, bool& added) const
{
    if (index >= DestinationCount() || !Destination(index).IsRegister() ||
        registers.Test(Destination(index).reg))
        return ErrorCode::Success;
    const ErrorCode status = registers.Set(Destination(index).reg);
    added |= Ok(status);
    return status;
}

ErrorCode CIRInstruction::AddDestinationsToSet(uint32_t, CDynamicBitSet& registers, bool& changed) const
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < DestinationCount(); ++i)
        Merge(status, MarkDestinationInSet(i, registers, changed));
    return status;
}

bool CIRInstruction::IsCopyWithinClass(const UnionFind* classes) const
{
    const bool isSplit = kind == IRKind::RegisterSplit;
    if (!IsMove() && !isSplit && kind != IRKind::RegisterJoin)
        return false;
    const auto isSame = [classes](uint32_t a, uint32_t b) { return classes ? classes->Same(a, b) : a == b; };
    // A join of flags has its result among the extra destinations, behind a scratch register.
    const SIRDestination& firstResult = ExtraDestinationCount() != 0 ? ExtraDestination(0) : Destination(0);
    const SIRSource& firstSource = Source(0);
    if (firstResult.halfStride != firstSource.halfStride || (!IsMove() && firstResult.halfStride))
        return false;

    // One side is the whole, the other its parts in order.
    const uint32_t parts =
        isSplit ? AllDestinationCount() : AllSourceCount() - TiedSourceCount() - TiedExtraSourceCount();
    const SIROperand& whole = isSplit ? static_cast<const SIROperand&>(firstSource) : firstResult;
    const uint32_t step = whole.span / parts;
    for (uint32_t i = 0; i < parts; ++i) {
        const SIROperand& part = isSplit ? static_cast<const SIROperand&>(Destination(i)) : Source(i);
        if (!part.IsRegister() && !isSplit)
            return false;
        for (uint32_t k = 0; k < part.span; ++k)
            if (!isSame(whole.reg + i * step + k, part.reg + k))
                return false;
    }
    return true;
}

} // namespace OXA
