// Values that are no negative numbers.
#include "passes/transform/propagate_moves.h"

#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kLeastNormal = 0x00800000;
constexpr uint32_t kInfinity = 0x7F800000; // what lies above is no number, and limits nothing

// A number times itself.
bool IsSquare(const CIRInstruction& product)
{
    return !product.Source(0).isImmediate && product.Source(0) == product.Source(1) &&
           !product.IsPredicated();
}

} // namespace

bool CPropagateMovesPass::IsNeverNegative(const CIRInstruction& move) const
{
    const SIRSource& moved = move.Source(0);
    const CIRInstruction* value = chains.Definition(moved.reg);
    if (!value || value->IsPredicated() || value->AllDestinationCount() == 0)
        return false;
    const uint32_t components = GetSourceChannelsRead(move, 0);
    const bool isVec4 = value->kind == IRKind::Vec4Alu;
    if (isVec4 && (components & ~value->Destination(0).writeMask) != 0)
        return false;
    if (value->IsDotProduct())
        return value->opcode != Vec4DotHomogeneous && IsSquare(*value);
    return IsSumOfSquares(*value) || IsPositiveMaximum(*value, components);
}

bool CPropagateMovesPass::IsPositiveMaximum(const CIRInstruction& maximum, uint32_t components) const
{
    // The maximum of unsigned numbers may be negative for a reader of signed ones.
    switch (maximum.opcode) {
    case ScalarMaximum:
    case ScalarMaximumS32:
    case Vec4Maximum:
    case Vec4MaximumS32:
        break;
    default:
        return false;
    }
    if (maximum.Destination(0).IsPacked() && !IsFloat(maximum.GetSourceDataType(0)))
        return false; // a packed integer may have its sign in a lower bit
    for (uint32_t source = 0; source < 2; ++source) {
        bool isPacked = false;
        const std::optional<uint32_t> value = GetConstantSourceValue(maximum, source, &isPacked);
        if (!value)
            continue;
        const bool isFloat = IsFloat(maximum.GetSourceDataType(source));
        // Of -0 and 0 either may be the larger one, and denormal numbers may count as 0.
        const bool isAboveZero = isFloat && program.options[CompileOption::IgnoreZeroSign] == 0;
        if (!isPacked && *value >= (isAboveZero ? kLeastNormal : 0) &&
            *value <= (isFloat ? kInfinity : INT32_MAX))
            return true;
        // Packed floats have their signs in the highest bits of the bytes.
        const auto isAbove = [&](uint32_t c) {
            const uint32_t byte = *value >> 8 * SwizzleComponent(maximum.Source(source).swizzle, c) & 0xFF;
            return (components >> c & 1) == 0 || (byte >= uint32_t{isAboveZero} && byte < 0x80);
        };
        if (isPacked && isAbove(0) && isAbove(1) && isAbove(2) && isAbove(3))
            return true;
    }
    return false;
}

// a * a + (b * b + c * c), or fewer
bool CPropagateMovesPass::IsSumOfSquares(const CIRInstruction& sum) const
{
    const CIRInstruction* link = &sum;
    while (link && link->opcode == ScalarMultiplyAdd && IsSquare(*link) && !link->Source(2).negate) {
        const CIRInstruction* next =
            link->Source(2).IsRegister() ? chains.Definition(link->Source(2).reg) : nullptr;
        if (next && !RunOnSameChannels(*next, *link))
            return false;
        link = next;
    }
    return link && link->opcode == ScalarMultiply && IsSquare(*link);
}

} // namespace OXA
