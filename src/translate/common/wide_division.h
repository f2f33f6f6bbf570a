// Quotients and roots of 64-bit floats, exact to the last bit, for both paths. FamC and FamD refine what
// their math unit says in one instruction. Elsewhere a quotient is put together here.
#pragma once

#include "translate/common/wide.h"
#include "translate/translator.h"

#include <limits>

namespace OXA {

// Emits quotients, reciprocals and square roots of 64-bit floats. A division applies the signs of
// its sources and then uses either one macro instruction or WideQuotient, which takes both numbers
// apart, divides the mantissas, scales the quotient and puts in the special cases. WideQuotient
// returns two factors, and ComputeWide makes and stores their product as the last step. A value
// exists as 32-bit halves for integer steps and in joined form for float steps, so a Split or Join
// has to stand between steps of different kinds. Flag 1 is shared by all comparisons and macros
// here.
constexpr uint8_t kLowHalves = SShaderWriteMask::X | SShaderWriteMask::Z;
constexpr uint8_t kHighHalves = SShaderWriteMask::Y | SShaderWriteMask::W;

// For all that is computed.
template <class Operation>
IRValue WideConstant(Operation& op, double value)
{
    // 1.0 gives 0 for the lower halves and 0x3FF00000 for the upper ones. Both pairs of components
    // get the constant, so it serves either value.
    const auto bits = std::bit_cast<uint64_t>(value);
    const uint32_t halves = op.NewValue();
    op.Op(IROpcode::Vec4Move)
        .Dst({halves, kLowHalves, IRDataType::U32})
        .Src(IRValue::Immediate(static_cast<uint32_t>(bits)));
    op.Op(IROpcode::Vec4Move)
        .Dst({halves, kHighHalves, IRDataType::U32})
        .Src(IRValue::Immediate(static_cast<uint32_t>(bits >> 32)));
    return op.Join(halves);
}

// A source with its signs applied.
template <class Operation>
IRValue PlainWideSource(Operation& op, uint32_t source)
{
    // The move leaves the signs in the bits themselves. TakeApart reads them there, and later
    // steps can negate the value without regard to the source's own signs.
    const uint32_t plain = op.JoinedFor(op.NewValue());
    const IRValue value = op.Join(op.Source(source));
    op.Op(IROpcode::Vec4MoveF64).Dst(plain).Src(value);
    return plain;
}

// Divides the mantissas, and gives the quotient its exponent and its sign afterwards.
template <class Operation>
class WideQuotient
{
public:
    // The components are those of the values that are wanted.
    WideQuotient(Operation& op, uint8_t components) : op_(op), components_(components) {}

    // The quotient is the product of these two.
    struct Factors
    {
        // A macro division fills the first one alone, and TranslateWideDivide then passes on a
        // count of 1.
        IRValue values[2] = {0, 0};
    };
    Factors Divide(const IRValue& dividend, const IRValue& divisor)
    {
        const Parts a = TakeApart(dividend), b = TakeApart(divisor);
        const Number quotient = New();
        const IRValue remainder = DivideMantissas(a.mantissa, b.mantissa, quotient);
        const uint32_t exponent = op_.NewValue();
        // The exponents are without bias, so their difference is that of the quotient: 8 / 2 gives
        // 3 - 1 = 2.
        High(Vec4AddS32, exponent, a.exponent, -IRValue(b.exponent));
        return Finish(a, b, Scale(quotient, remainder, exponent));
    }

private:
    using enum IROpcode;

    // JoinedFor ties the joined register to the halves, but a step that writes one form has to be
    // followed by Split or Join before the other is read.
    struct Number // in both forms
    {
        uint32_t halves, joined;
    };
    struct Parts
    {
        IRValue magnitude = 0, mantissa = 0; // from 1 to 2
        uint32_t exponent = 0, sign = 0;     // in the upper halves
    };

    Number New()
    {
        const uint32_t halves = op_.NewValue();
        return {halves, op_.JoinedFor(halves)};
    }
    IRValue Compute(IROpcode opcode, const IRValue& a, const IRValue& b)
    {
        // Precise, like the multiply-adds below, because the refinement depends on each rounding
        // as it is written here.
        const uint32_t result = New().joined;
        op_.Op(opcode).Dst(result).Precise(true).Src(a).Src(b);
        return result;
    }
    void MultiplyAdd(uint32_t into, const IRValue& a, const IRValue& b, const IRValue& c)
    {
        op_.Op(Vec4MultiplyAddF64).Dst(into).Precise(true).Src(a).Src(b).Src(c);
    }
    IRValue MultiplyAdd(const IRValue& a, const IRValue& b, const IRValue& c)
    {
        const uint32_t result = New().joined;
        MultiplyAdd(result, a, b, c);
        return result;
    }
    // `a` where the comparison holds, else `b`.
    IRValue Choose(const IRValue& x, ILComparison comparison, const IRValue& y, const IRValue& a,
                   const IRValue& b)
    {
        const uint32_t chosen = New().joined;
        op_.ForEachWide([&] {
            op_.Compare(Vec4CompareF64, comparison, x, y, 1);
            op_.Op(Vec4SelectF64).Dst(chosen).Src(a).Src(b).ExtraSrc(op_.Flag(1));
        });
        return chosen;
    }

    // --- Steps on upper halves
    static constexpr uint32_t kMantissaBits = 20, kBias = 1023;
    static constexpr uint32_t kExponentField = 0x7FF00000, kSign = 0x80000000;
    static constexpr uint32_t FieldOf(uint32_t exponent) { return exponent << kMantissaBits; }
    static IRValue Immediate(uint32_t value) { return IRValue::Immediate(value); }

    void High(IROpcode opcode, uint32_t into, const IRValue& a, const IRValue& b)
    {
        // Writes y and w alone, so the lower halves of the register keep what they had.
        op_.Op(opcode).Dst({into, kHighHalves}).Src(a).Src(b);
    }
    void MoveHigh(uint32_t into, uint32_t value)
    {
        op_.Op(Vec4Move).Dst({into, kHighHalves, IRDataType::U32}).Src(Immediate(value));
    }
    void ClearLow(uint32_t into)
    {
        op_.Op(Vec4Move).Dst({into, kLowHalves, IRDataType::U32}).Src(Immediate(0));
    }
    // A value stays where the comparison holds.
    struct Replacement
    {
        // The register is both a source and the destination of the select. It must have its value
        // for the case that holds before Replace is called.
        uint32_t value;
        IRValue otherwise;
    };
    void Replace(const IRValue& x, ILComparison comparison, uint32_t y,
                 std::initializer_list<Replacement> rows)
    {
        // The 32-bit comparison is meant for the upper halves, so x and z are left out, as are
        // values that are not wanted.
        op_.WithComponents(components_ & kHighHalves, [&] {
            op_.ForEach([&] {
                op_.Compare(Vec4CompareS32, comparison, x, Immediate(y), 1);
                // All rows use the flag of the one comparison, which is why several registers can
                // be changed together.
                for (const Replacement& row : rows)
                    op_.Select({row.value, kHighHalves, IRDataType::U32}, row.value, row.otherwise, 1);
            });
        });
    }

    // Denormal numbers are made larger first.
    Parts TakeApart(const IRValue& value)
    {
        // Enough for the smallest denormal number: 2^-1074 becomes 2^-1022, which is normal.
        constexpr uint32_t kLarger = 52;
        Parts parts;
        const Number number = New();
        // Works on a copy, because the sign is cleared and the caller's value has to stay whole.
        op_.Op(Vec4MoveF64).Dst(number.joined).Src(value);
        op_.Split(number.joined, number.halves);
        parts.sign = op_.NewValue();
        High(Vec4And, parts.sign, number.halves, Immediate(kSign));
        High(Vec4And, number.halves, number.halves, Immediate(~kSign));
        parts.magnitude = op_.Join(number.halves);

        const uint32_t field = op_.NewValue(), factor = op_.NewValue();
        High(Vec4And, field, number.halves, Immediate(kExponentField));
        MoveHigh(factor, FieldOf(kBias + kLarger));
        ClearLow(factor);
        // The factor remains 2^52 where the exponent field is 0, and becomes 1.0 elsewhere, so
        // that normal numbers are not changed by the multiplication.
        Replace(field, ILComparison::Equal, 0, {{factor, Immediate(FieldOf(kBias))}});
        const Number larger = New();
        op_.Op(Vec4MultiplyF64).Dst(larger.joined).Precise(true).Src(parts.magnitude).Src(op_.Join(factor));
        op_.Split(larger.joined, larger.halves);

        parts.exponent = op_.NewValue();
        // Takes the exponent of the factor off again, bias included. For 8.0 this is 1026 - 1023 =
        // 3, and for 2^-1074 it is 1 - 1075 = -1074.
        High(Vec4ShiftRight, parts.exponent, larger.halves, Immediate(kMantissaBits));
        High(Vec4ShiftRight, field, factor, Immediate(kMantissaBits));
        High(Vec4AddS32, parts.exponent, parts.exponent, -IRValue(field));
        // With the exponent of 1.0 the number lies from 1 up to 2. Zeros and infinities come out
        // as 1.0 here, which does no harm as Finish goes by the magnitudes.
        High(Vec4And, larger.halves, larger.halves, Immediate(~kExponentField));
        High(Vec4Or, larger.halves, larger.halves, Immediate(FieldOf(kBias)));
        parts.mantissa = op_.Join(larger.halves);
        return parts;
    }

    // Returns what remains, which is exact.
    IRValue DivideMantissas(const IRValue& a, const IRValue& b, const Number& quotient)
    {
        const IRValue one = WideConstant(op_, 1.0);
        const uint32_t approximation = op_.NewValue(), first = New().joined;
        // The approximations are 32-bit floats and stand side by side in x and y, one for each
        // 64-bit value. y is needed only if the second value is wanted.
        const uint8_t narrow = components_ & kSecondWide ? SShaderWriteMask::XY : SShaderWriteMask::X;
        op_.WithComponents(narrow, [&] {
            const IRTarget target(approximation, narrow);
            op_.Op(Vec4F64ToF32).Dst(target).Src(b);
            op_.Op(Vec4Reciprocal).Dst(target).Src(approximation);
            // Slightly too large, or the last step would miss quotients by the largest mantissa.
            op_.Op(Vec4AddS32).Dst(target).Src(approximation).Src(Immediate(2));
        });
        op_.Op(Vec4F32ToF64).Dst(first).Src(approximation);

        // Each e is 1 - b * y for a reciprocal y, and each r is a - b * q for a quotient q. These
        // differences are useful only if a multiply-add rounds once, at its end.
        const IRValue q0 = Compute(Vec4MultiplyF64, a, first);
        const IRValue e0 = MultiplyAdd(-b, first, one);
        const IRValue r0 = MultiplyAdd(-b, q0, a);
        // The error is squared: with b = 1.25 and a first reciprocal of 0.75, e0 is 0.0625, y1 is
        // 0.796875 and e1 is 0.00390625, the square of e0.
        const IRValue y1 = MultiplyAdd(e0, first, first);
        const IRValue e1 = MultiplyAdd(-b, y1, one);
        const IRValue y2 = MultiplyAdd(e0, y1, first);
        const IRValue q1 = MultiplyAdd(r0, y1, q0);
        const IRValue y3 = MultiplyAdd(e1, y2, y1);
        const IRValue r1 = MultiplyAdd(-b, q1, a);
        // The only rounding that counts for the quotient is this last one, which corrects q1 by
        // its remainder.
        MultiplyAdd(quotient.joined, r1, y3, q1);
        // Positive where the true quotient is above the rounded one, negative where it is below,
        // and 0 where they are equal. Scale needs the sign alone.
        return MultiplyAdd(-b, quotient.joined, a);
    }

    // Denormal results are rounded a second time. Where the first rounding has put them in the middle between
    // two numbers, what remained tells on which side they are.
    IRValue Scale(const Number& quotient, const IRValue& remainder, uint32_t exponent)
    {
        constexpr uint32_t kSmallest = 1; // exponent of a normal number
        constexpr double kMiddle = 0x1p-53;
        op_.Split(quotient.joined, quotient.halves);
        const uint32_t biased = op_.NewValue(), shift = op_.NewValue();
        const uint32_t scale = op_.NewValue(), inverse = op_.NewValue();
        // The quotient of two mantissas is above 0.5 and below 2, so its own exponent field may be
        // 1022 or 1023. Adding the exponent gives the field of the final result, which decides
        // between the cases below.
        High(Vec4ShiftRight, biased, quotient.halves, Immediate(kMantissaBits));
        High(Vec4AddS32, biased, biased, exponent);
        // Starts with the denormal case: the quotient is moved up by 1022 and multiplied by
        // 2^-1022 in the end, so that rounding happens in that multiplication.
        High(Vec4AddS32, shift, exponent, Immediate(kBias - kSmallest));
        MoveHigh(scale, FieldOf(kSmallest));
        Replace(biased, ILComparison::LessEqual, 0, {{scale, Immediate(FieldOf(kBias))}, {shift, exponent}});
        // Results too large for the exponent are multiplied by infinity instead. This has to
        // follow the line above, which would otherwise replace both registers again.
        Replace(biased, ILComparison::Less, 0x7FF,
                {{scale, Immediate(kExponentField)}, {shift, Immediate(0)}});
        High(Vec4ShiftLeft, shift, shift, Immediate(kMantissaBits));
        // Adding to the exponent field scales by a power of two without rounding.
        High(Vec4AddS32, quotient.halves, quotient.halves, shift);
        // For the tiniest results the exponent field would fall below 0 and run into the sign.
        // Such an upper half becomes 0, and the final multiplication makes the number 0.
        High(Vec4MaximumS32, quotient.halves, quotient.halves, Immediate(0));
        // Gives the reciprocal of the scale: the field 1, for 2^-1022, becomes 2045, for 2^1022,
        // and 1.0 stays 1.0.
        High(Vec4AddS32, inverse, -IRValue(scale), Immediate(FieldOf(2 * kBias)));
        ClearLow(scale);
        ClearLow(inverse);

        const IRValue exact = op_.Join(quotient.halves), factor = op_.Join(scale);
        const IRValue zero = WideConstant(op_, 0.0);
        // A trial run of the last multiplication, scaled back. What is lost shows how it rounds;
        // normal results lose nothing and pass unchanged.
        const IRValue rounded =
            Compute(Vec4MultiplyF64, Compute(Vec4MultiplyF64, exact, factor), op_.Join(inverse));
        const IRValue lost = Compute(Vec4AddF64, exact, -rounded);
        // Denormal numbers are 2^-1074 apart, or 2^-52 before the scale, so a loss of 2^-53 means
        // the middle. With 1.5 * 2^-52 the trial goes up to 2^-51 and loses -2^-53. If the
        // remainder is negative too, the true quotient is below the middle, and adding the change
        // gives 2^-52, which rounds as it should.
        IRValue change = Choose(lost.Absolute(), ILComparison::Equal, WideConstant(op_, kMiddle), lost, zero);
        const IRValue sameSide = Compute(Vec4MultiplyF64, change, remainder);
        change = Choose(sameSide, ILComparison::Greater, zero, change, zero);
        return Compute(Vec4MultiplyF64, Compute(Vec4AddF64, exact, change), factor);
    }

    // Zeros, infinities and what is no number.
    Factors Finish(const Parts& a, const Parts& b, IRValue result)
    {
        const IRValue zero = WideConstant(op_, 0.0), one = WideConstant(op_, 1.0);
        const IRValue infinity = WideConstant(op_, std::numeric_limits<double>::infinity());
        // The infinity for a divisor of 0 comes first, so that the next line can still replace it
        // with a dividend that is infinite or no number.
        result = Choose(b.magnitude, ILComparison::Equal, zero, infinity, result);
        // A comparison with what is no number does not hold, so infinity and NaN both take the
        // second choice and pass on as they are.
        result = Choose(a.magnitude, ILComparison::Less, infinity, result, a.magnitude);
        IRValue factor = Choose(a.magnitude, ILComparison::NotEqual, zero, one, zero);
        factor = Choose(b.magnitude, ILComparison::Less, infinity, factor, b.magnitude);
        // The second factor settles the rest when the two are multiplied: 0 / 0 and infinity /
        // infinity both become infinity * 0, which is no number, while 1 / infinity becomes a
        // finite number times 0.
        factor = Choose(b.magnitude, ILComparison::Equal, infinity, zero, factor);

        const Number number = New();
        op_.Op(Vec4MoveF64).Dst(number.joined).Src(result);
        op_.Split(number.joined, number.halves);
        // Overwrites the register with the sign of the dividend, so that part is spent after this.
        High(Vec4Xor, a.sign, a.sign, b.sign);
        High(Vec4Or, number.halves, number.halves, a.sign);
        return {{op_.Join(number.halves), factor}};
    }

    Operation& op_;
    // Used where steps have 32-bit components, in Replace and for the approximations. It has to
    // agree with the components that the caller has set around Divide.
    const uint8_t components_;
};

// A reciprocal has the divisor alone.
template <class Operation>
void TranslateWideDivide(Operation& op)
{
    const uint32_t sources = op.SourceCount();
    const bool isReciprocal = sources == 1;
    const bool hasMacro =
        op.setup.generation >= Generation::FamC && !op.setup.hardware.Has(Workaround::DoubleMathExpanded);
    // The first value is computed even if the program writes the second alone, so x and y are
    // fetched as well.
    const uint8_t components = WideComponentsRead(op.il, IROpcode::Vec4MoveF64) | kFirstWide;
    op.Fetch(sources, components);
    typename WideQuotient<Operation>::Factors factors;
    op.WithComponents(components, [&] {
        const IRValue one = WideConstant(op, 1.0);
        const IRValue dividend = isReciprocal ? one : PlainWideSource(op, 0);
        // The last source is the divisor in both forms: source 1 of a division, source 0 of a
        // reciprocal.
        const IRValue divisor = PlainWideSource(op, sources - 1);
        if (!hasMacro) {
            factors = WideQuotient<Operation>(op, components).Divide(dividend, divisor);
            return;
        }
        const uint32_t quotient = op.JoinedFor(op.NewValue());
        const IRValue zero = WideConstant(op, 0.0);
        op.Op(IROpcode::Vec4MacroDivideF64, {.dividesOne = isReciprocal})
            .Dst(quotient)
            .Src(dividend)
            .Src(divisor)
            .Src(zero)
            .Src(one)
            .ExtraDst(op.Flag(1));
        factors.values[0] = quotient;
    });
    // The macro's quotient is complete and is just moved. The other way still needs its product,
    // which also produces the zeros and NaNs that Finish has prepared.
    ComputeWide(op, hasMacro ? IROpcode::Vec4MoveF64 : IROpcode::Vec4MultiplyF64,
                {factors.values, hasMacro ? 1u : 2u});
}

template <class Operation>
void TranslateWideSquareRoot(Operation& op)
{
    const uint8_t components = WideComponentsRead(op.il, IROpcode::Vec4MoveF64) | kFirstWide;
    op.Fetch(1, components);
    // Declared outside, because ComputeWide reads it after the steps for the chosen components
    // have ended.
    IRValue root = 0;
    op.WithComponents(components, [&] {
        // The root gets a register of its own, and ComputeWide then moves it to the result, so the
        // macro itself never writes what the program sees.
        root = op.JoinedFor(op.NewValue());
        const IRValue value = PlainWideSource(op, 0);
        const IRValue zero = WideConstant(op, 0.0), one = WideConstant(op, 1.0), half = WideConstant(op, 0.5);
        op.Op(IROpcode::Vec4MacroSqrtF64)
            .Dst(root.reg)
            .Src(value)
            .Src(zero)
            .Src(one)
            .Src(half)
            .ExtraDst(op.Flag(1));
    });
    ComputeWide(op, IROpcode::Vec4MoveF64, {&root, 1});
}

} // namespace OXA
