// Multiply-add, interpolation and bit fields of which some sources are known constants.
#include "ir/classes/alu/fold/fold.h"
#include "ir/values/value_fold.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {
namespace {

using enum IROpcode;

// Simplifies operations with three sources by treating the constant ones as special cases: a
// factor of zero or one, an addend of zero, a weight at either end, a field that touches an end of
// its value. Each function tries the cases that remove the most work first and ends by leaving a
// replacement, or by leaving the instruction in place. Float rewrites ask the folding object
// whether signs of zeros, non-finite values or rounding may change, while the integer ones are
// exact modulo 2^32 and need no such leave. Scalar integer multiply-adds that nothing simplifies
// still get their constants as immediates.
bool IsZero(std::optional<uint32_t> value) { return value && (*value & ~kFloatSign) == 0; }
// True for -1 as well, so the caller has to look at the sign itself.
bool IsOne(std::optional<uint32_t> value) { return value && (*value & ~kFloatSign) == kFloatOne; }

Vec4Constant Product(const Vec4Constant& a, const Vec4Constant& b, bool keepsDenormals)
{
    Vec4Constant product{a.mask};
    for (uint32_t c = 0; c < 4; ++c)
        product.values[c] = std::bit_cast<uint32_t>(FoldFloatMultiply(
            std::bit_cast<float>(a.values[c]), std::bit_cast<float>(b.values[c]), keepsDenormals));
    return product;
}

// Both factors are constant.
ErrorCode SimplifyConstantProduct(AluFolding& folding)
{
    const bool isZero = IsZero(folding.UniformConstant(0)) || IsZero(folding.UniformConstant(1));
    if (isZero && folding.IgnoresZeroSign() && folding.IgnoresNonFinite())
        return folding.BecomeSource(2);
    // The product is rounded here, before the addition, which may give another last bit than the
    // instruction would. Where that is allowed, 2 * 3 + c becomes c + 6.
    if (!folding.ChangesRounding())
        return ErrorCode::Success;
    return folding.BecomeOperationOnConstant(
        Vec4Add, 2, Product(*folding.Constant(0), *folding.Constant(1), folding.KeepsDenormals()));
}

// x * 1 + c, or with -1.
ErrorCode SimplifyUnitFactor(AluFolding& folding, uint32_t other, bool negate)
{
    const Vec4Constant* addend = folding.Constant(2);
    if (!addend)
        return folding.BecomeOperation(Vec4Add, std::array{other, 2u}, negate);
    if (IsZero(folding.UniformConstant(2)) && folding.IgnoresZeroSign())
        return folding.BecomeSource(other, negate);
    return folding.BecomeOperationOnConstant(Vec4Add, other, *addend, negate);
}

// Shorter by far where a factor has 16 bits. The first source has to be a register.
ErrorCode PutImmediatesBehind(AluFolding& folding, uint32_t factorSource)
{
    CIRInstruction& ir = folding.ir;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < 3; ++i)
        Merge(status, folding.MakeImmediate(i));
    // Callers come here with at most one known factor, so the swap brings a register to the front:
    // 5 * x + y turns into x * 5 + y. The product doesn't depend on the order of its factors.
    if (factorSource == 0)
        std::swap(ir.Source(0), ir.Source(1));
    return status;
}

} // namespace

// Handles two known factors first, then none, so that from there on exactly one factor is constant
// and the other is found as 1 - factorSource.
ErrorCode SimplifyMultiplyAdd(AluFolding& folding)
{
    if (folding.Constant(0) && folding.Constant(1))
        return SimplifyConstantProduct(folding);
    const Vec4Constant* addend = folding.Constant(2);
    const bool addsNothing = IsZero(folding.UniformConstant(2)) && folding.IgnoresZeroSign();
    if (!folding.Constant(0) && !folding.Constant(1))
        return addsNothing ? folding.BecomeOperation(Vec4Multiply, std::array{0u, 1u}) : ErrorCode::Success;

    const uint32_t factorSource = folding.Constant(0) ? 0 : 1;
    const uint32_t other = 1 - factorSource;
    const std::optional<uint32_t> factor = folding.UniformConstant(factorSource);
    if (IsOne(factor))
        return SimplifyUnitFactor(folding, other, *factor == kFloatMinusOne);
    // Zero times infinity or NaN would be NaN, and the sign of a zero product can show in the sum,
    // hence both conditions. The addend may differ between components, as BecomeConstant takes all
    // four.
    if (IsZero(factor) && folding.IgnoresZeroSign() && folding.IgnoresNonFinite())
        return addend ? folding.BecomeConstant(*addend) : folding.BecomeSource(2);
    if (addsNothing)
        return folding.BecomeOperationOnConstant(Vec4Multiply, other, *folding.Constant(factorSource));
    return ErrorCode::Success;
}

ErrorCode SimplifyIntegerMultiplyAdd(AluFolding& folding)
{
    const std::optional<uint32_t> a = folding.UniformConstant(0), b = folding.UniformConstant(1);
    // The product wraps at 32 bits just as the low half of the hardware's does, for either
    // signedness: 0xFFFFFFFF * 2 is 0xFFFFFFFE, or -2. A product can also wrap to zero, as 0x10000
    // * 0x10000 does, and then only the addend is left.
    if (a && b)
        return *a * *b == 0 ? folding.BecomeSource(2)
                            : folding.BecomeOperationOnConstant(Vec4AddS32, 2, *a * *b);
    if (!a && !b)
        return folding.isVec4 ? ErrorCode::Success : PutImmediatesBehind(folding, 1);
    const uint32_t other = a ? 1 : 0;
    const uint32_t factor = a ? *a : *b;
    const std::optional<uint32_t> addend = folding.UniformConstant(2);
    if (factor == 0)
        return addend ? folding.BecomeConstant(*addend) : folding.BecomeSource(2);
    ErrorCode status = ErrorCode::Success;
    if (factor == 1)
        status = addend ? folding.BecomeOperationOnConstant(Vec4AddS32, other, *addend)
                        : folding.BecomeOperation(Vec4AddS32, std::array{other, 2u});
    // A shift works on bits, which know no size.
    else if (addend == 0 && std::has_single_bit(factor) && !folding.ir.Source(other).absolute)
        status = folding.BecomeOperationOnConstant(Vec4ShiftLeft, other, std::countr_zero(factor));
    // The attempts above may decline without an error. The scalar form then still has its
    // constants moved into the instruction.
    const bool isDone = !Ok(status) || folding.propagation.replacement;
    return isDone || folding.isVec4 ? status : PutImmediatesBehind(folding, 1 - other);
}

ErrorCode SimplifyInterpolate(AluFolding& folding)
{
    const std::optional<uint32_t> weight = folding.UniformConstant(0);
    const bool isAll = folding.Result().writeMask == kAllComponents;
    if (!weight || !isAll || folding.Constant(1) || folding.Constant(2) || !folding.IgnoresZeroSign() ||
        !folding.IgnoresNonFinite())
        return ErrorCode::Success;
    // The weight belongs to source 1 and its complement to source 2, so weight 0 leaves source 2
    // and weight 1 leaves source 1. A zero of either sign will do, but -1 is no end of the range
    // and must not match.
    if (IsZero(weight))
        return folding.BecomeSource(2);
    return *weight == kFloatOne ? folding.BecomeSource(1) : ErrorCode::Success;
}

// Fields at an end of the value need no registers for their width and offset.
ErrorCode SimplifyBitExtract(AluFolding& folding)
{
    const std::optional<uint32_t> width = folding.UniformConstant(0), offset = folding.UniformConstant(1);
    // Only the low five bits of the width count, so a width of 32 acts as 0 and gives an empty
    // field, wherever the offset is.
    if (width && *width % 32 == 0)
        return folding.BecomeConstant(0);
    if (!width || !offset)
        return ErrorCode::Success;
    const bool isSigned = folding.operation == Vec4BitExtractS32;
    const uint32_t bits = *width % 32, first = *offset % 32;
    // A shift reads a short value with its sign, a field without.
    if (bits + first >= 32 && isSigned && folding.ir.Source(2).IsPacked())
        return ErrorCode::Success;
    // The field reaches the top bit, so shifting out what lies below is enough: 8 bits from 24
    // become a shift right by 24, signed or not as the field is.
    if (bits + first >= 32)
        return folding.BecomeOperationOnConstant(isSigned ? Vec4ShiftRightSigned : Vec4ShiftRight, 2, first);
    // The width is 1 to 31 here, so the mask can't overflow: 8 bits from 0 become a bitwise and
    // with 0xFF. A signed field needs its top bit spread upwards, which a mask can't do.
    return first == 0 && !isSigned ? folding.BecomeOperationOnConstant(Vec4And, 2, (1u << bits) - 1)
                                   : ErrorCode::Success;
}

} // namespace OXA
