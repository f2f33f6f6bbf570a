/*
 * Derives the native type and condition from the opcode and the stored comparison, and counts a
 * folding change only if the source was not yet immediate.
 */
#include "ir/classes/alu/compare.h"

#include "ir/values/folding.h"

#include <utility>

namespace OXA {

CIRCompare::Form CIRCompare::GetForm() const
{
    return {ToNativeType(TraitsOf(opcode).sourceType), ToNativeConditionModifier(comparison_)};
}

void CIRCompare::CompareWithImmediate(uint32_t source, uint32_t value, SIRFolding& folding)
{
    if (!Source(source).isImmediate) {
        SetSourceImmediate(source, value, folding.chains);
        ++folding.changes;
    }
    // Swapping turns 5 < x into x > 5.
    if (source == 0) {
        std::swap(Source(0), Source(1));
        comparison_ = SwapComparisonOperands(comparison_);
    }
}

} // namespace OXA
