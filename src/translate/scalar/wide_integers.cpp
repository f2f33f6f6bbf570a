// 64-bit integers where the hardware has none: FamA and FamB compute with their halves.
#include "ir/program/scalar_contexts.h"
#include "translate/common/wide.h"
#include "translate/scalar/handlers.h"

#include <bit>
#include <initializer_list>

namespace OXA {
namespace {

using enum ILComparison;

// The upper halves decide, unless they are equal.
constexpr ILComparison WithoutEqual(ILComparison comparison)
{
    // A strict test leaves a tie of the upper halves to the lower ones. For 0x1_00000005 >=
    // 0x1_00000007, testing 1 >= 1 would already say true; 1 > 1 says false, and 5 >= 7 then
    // settles it.
    return comparison == GreaterEqual ? Greater : comparison == LessEqual ? Less : comparison;
}

// The lower halves leave a carry for the upper ones.
void Combine(ScalarOperation& op, uint32_t into, bool subtracts, const IRValue& a, const IRValue& b,
             uint8_t components)
{
    const IROpcode opcodes[] = {
        subtracts ? IROpcode::ScalarSubtractBorrowToFlag : IROpcode::ScalarAddCarryToFlag,
        subtracts ? IROpcode::ScalarSubtractBorrowFromFlag : IROpcode::ScalarAddCarryFromFlag};
    // A lower half (x or z) has to come before its upper one, and both must be in the components,
    // or the upper half reads a carry that does not belong to it.
    op.ForEachRegister(components, [&](uint32_t c, uint32_t half) {
        const bool isUpper = c % 2 != 0;
        CIRStep step = op.One(opcodes[isUpper], half);
        step.Dst(op.RegisterOf(into, c, half));
        // Only register and swizzle are taken, so callers must have dealt with signs before,
        // through WithoutSign or the choice to subtract.
        for (const IRValue& value : {a, b})
            step.Src(op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, c), half));
        const uint32_t carry = op.context.flags(op.Flag(1), 0, half);
        isUpper ? step.ExtraSrc(carry) : step.ExtraDst(carry);
    });
}

constexpr SShaderSwizzle kLowerHalves = SShaderSwizzle::Of(0, 0, 2, 2),
                         kUpperHalves = SShaderSwizzle::Of(1, 1, 3, 3);
constexpr uint8_t kUpperComponents = SShaderWriteMask::Y | SShaderWriteMask::W;

// Applies the sign, which reaches from one half to the other.
IRValue WithoutSign(ScalarOperation& op, const IRValue& value, uint8_t components)
{
    using enum IROpcode;
    if (!value.negate && !value.absolute)
        return value;
    const IRValue plain(value.reg, value.swizzle);
    const uint32_t result = op.NewValue(), sign = op.NewValue(), flipped = op.NewValue();
    // Here sign is merely a zero of 64 bits. 0 - 5 gives 0xFFFFFFFB with a borrow, then 0 - 0 - 1
    // = 0xFFFFFFFF above it.
    if (!value.absolute) {
        op.WithComponents(components, [&] {
            op.Op(Vec4Move).Dst({sign, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(0u));
        });
        Combine(op, result, true, sign, plain, components);
        return result;
    }
    // With all bits flipped, a negative number is one less than its opposite.
    op.WithComponents(components, [&] {
        // The copy resolves the value's own swizzle, so that kUpperHalves can pick from it. For -5
        // the sign is -1 and the flipped value 4: 4 - -1 = 5 is the absolute value, and -1 - 4 =
        // -5 its opposite. For 5 they are 0 and 5.
        op.Op(Vec4Move).Dst({flipped, kAllComponents, IRDataType::U32}).Src(plain);
        op.Op(Vec4ShiftRightSigned).Dst(sign).Src({flipped, kUpperHalves}).Src(IRValue::Immediate(31u));
        op.Op(Vec4Xor).Dst(flipped).Src(flipped).Src(sign);
    });
    if (value.negate)
        Combine(op, result, true, sign, flipped, components);
    else
        Combine(op, result, true, flipped, sign, components);
    return result;
}

// Where a result leaves its 64 bits, which the signs tell, the nearest number takes its place.
void Saturate(ScalarOperation& op, const IRValue& wrapped, bool subtracts, const IRValue& a, const IRValue& b,
              uint8_t components)
{
    using enum IROpcode;
    const bool isSigned = op.il.GetHeader().opcode == ILOpcode::AddInt64;
    const IRValue plainB(b.reg, b.swizzle);
    const uint32_t left = op.Scratch(0), other = op.Scratch(1), change = op.Scratch(2);
    op.WithComponents(components, [&] {
        // A signed sum overflows where both operands differ in sign from the result; a signed
        // difference, where a differs from both b and the result. The top bit of the AND tells.
        op.Op(Vec4Xor).Dst(left).Src(isSigned ? a : plainB).Src(wrapped);
        op.Op(Vec4Xor).Dst(other).Src(plainB).Src(subtracts ? a : wrapped);
        op.Op(Vec4And).Dst(left).Src(left).Src(other);
        // For an unsigned difference this makes the top bit the borrow: that of b where a and b
        // differ there, else that of the result. 3 - 5 wraps to a set top bit, so the mask is all
        // ones and the last XOR yields 0.
        if (!isSigned)
            op.Op(Vec4Xor).Dst(left).Src(left).Src(wrapped);
        op.Op(Vec4ShiftRightSigned).Dst(left).Src({left, kUpperHalves}).Src(IRValue::Immediate(31u));
        if (isSigned) {
            op.Op(Vec4ShiftRightSigned)
                .Dst(change)
                .Src({wrapped.reg, kUpperHalves})
                .Src(IRValue::Immediate(31u));
            op.Op(Vec4Xor).Dst(change).Src(change).Src(wrapped);
        }
    });
    // The last XOR turns the wrapped value into its spread sign with the top bit flipped. A sum
    // that wrapped to a negative number thus becomes 0x7FFFFFFF_FFFFFFFF, and one that wrapped to
    // a positive number 0x80000000_00000000.
    if (isSigned)
        op.WithComponents(components & kUpperComponents, [&] {
            op.Op(Vec4Xor).Dst(change).Src(change).Src(IRValue::Immediate(0x80000000));
        });
    op.WithComponents(components,
                      [&] { op.Op(Vec4And).Dst(left).Src(left).Src(isSigned ? IRValue(change) : wrapped); });
    op.ComputeInto({op.ResultTemporary(), op.il.GetDestinationRegister(0).WriteMask()}, Vec4Xor)
        .Src(wrapped)
        .Src(left);
}

} // namespace

void TranslateWideSum(ScalarOperation& op)
{
    const uint8_t components = WideComponentsRead(op.il, IROpcode::ScalarAddS64);
    op.Fetch(2, components);
    IRValue a = op.Source(0), b = op.Source(1);
    for (IRValue* value : {&a, &b})
        if (value->absolute)
            *value = WithoutSign(op, *value, components);
    // -a + b becomes b - a, which takes one subtraction. If both are negated, a gets its sign
    // applied below and b is subtracted.
    if (a.negate && !b.negate) // signed ones only, which are added
        std::swap(a, b);
    const bool subtracts = b.negate || op.il.GetHeader().opcode == ILOpcode::SubtractUInt64;
    const bool saturates = op.il.GetDestinationRegister(0).saturate;
    a = WithoutSign(op, a, components);
    const uint32_t result = saturates ? op.NewValue() : op.ResultTemporary();
    Combine(op, result, subtracts, a, b, components);
    if (saturates)
        Saturate(op, result, subtracts, a, b, components);
    op.Store();
}

// The result of a value goes to both of its components, so that it may choose among such values. Two
// components alone have the results of two values, as on chips that compute with 64 bits.
void TranslateWideCompare(ScalarOperation& op)
{
    const ILComparison comparison = op.il.GetHeader().comparison;
    const uint8_t written = op.il.GetDestinationRegister(0).WriteMask();
    const bool isPair = std::popcount(written) == 2;
    const uint8_t components = isPair ? kAllComponents : WideComponentsRead(op.il, IROpcode::ScalarAddS64);
    op.Fetch(2, components);
    const IRValue a = WithoutSign(op, op.Source(0), components),
                  b = WithoutSign(op, op.Source(1), components);
    const uint32_t lower = op.Scratch(0), equal = op.Scratch(1), upper = op.Scratch(2);
    op.WithComponents(components, [&] {
        op.CompareInto(lower, IROpcode::Vec4CompareU32, comparison, a, b, 1);
        op.CompareInto(equal, IROpcode::Vec4CompareU32, Equal, a, b, 1);
        // The sign sits in the upper half, so the row's own opcode compares there, while lower
        // halves compare as unsigned for either type.
        op.CompareInto(upper, op.row.opcode, WithoutEqual(comparison), a, b, 1);
        // The lower result counts where the upper halves are equal. Both components of a pair
        // receive it.
        op.Op(IROpcode::Vec4And)
            .Dst(lower)
            .Src(IRValue(lower, kLowerHalves))
            .Src(IRValue(equal, kUpperHalves));
    });
    constexpr uint8_t kNextComponents = SShaderSwizzle::Of(1, 1, 1, 1);
    // Doubling the packed swizzle turns the indices 0 and 1 into 0 and 2, the lower components of
    // the two values. All indices are then even, so OR with 1 below selects the upper neighbour, 1
    // or 3.
    const uint8_t values = isPair ? 2 * NarrowResults(written) : uint8_t{kLowerHalves};
    if (comparison == Equal)
        op.Compute(IROpcode::Vec4Move, IRDataType::U32).Src({lower, values});
    else
        op.Compute(IROpcode::Vec4Or)
            .Src({lower, values})
            .Src({upper, static_cast<uint8_t>(values | kNextComponents)});
    op.StoreMasks();
}

} // namespace OXA
