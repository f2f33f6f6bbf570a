// Divisions and square roots of 32-bit floats that are exact to the last bit. The math unit says where a
// result is finished: zeros, infinities and the like. For the others, multiply-adds refine its approximation.
#include "ir/classes/alu/scalar_alu/scalar_alu.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/handlers.h"
#include "translate/translator.h"

#include <span>

namespace OXA {
namespace {

using enum IROpcode;

// What the steps compute with. Further values have no name.
enum Value : uint8_t
{
    // The steps use it as 1/B, or as 1 over the root of A. Where the flag is set it is the
    // finished result instead.
    Approximation,
    A, // the dividend, or what the root is of
    B, // the divisor
    Zero,
    Constant, // 1 in quotients, 1/2 in roots
    V5,
    V6,
    V7,
    V8,
    V9,
    ValueCount,
};

// result = addend + a * b. Each is a value and the place beside the registers that keeps the rest of it.
struct Operand
{
    Value value;
    uint8_t place = kNotExact;
};
struct Step
{
    Operand result, addend, a, b;
    bool subtracts = false;
};
// With y for the approximation of 1/B: q = A*y, then a better y from the error 1 - B*y, then twice
// the remainder A - B*q, which corrects q. For 1/3 with y = 0.33, q is 0.33, y becomes 0.3333, q
// becomes 0.333333, and the last step gives 0.3333333333. An operand must name the place that its
// value was last written with: V5 has 1 at first and 5 later.
constexpr Step kQuotient[] = {
    {{V5, 1}, {Zero}, {A}, {Approximation, 0}},
    {{V6, 2}, {Constant}, {B}, {Approximation, 0}, true},
    {{V7, 3}, {Approximation, 0}, {V6, 2}, {Approximation, 0}},
    {{V8, 4}, {A}, {B}, {V5, 1}, true},
    {{V5, 5}, {V5, 1}, {V8, 4}, {V7, 3}},
    {{V9, 6}, {A}, {B}, {V5, 5}, true},
    {{V8}, {V5, 5}, {V9, 6}, {V7, 3}},
};
// V5 starts as half the approximation and V6 as A times it, so their product should be 1/2; V7 is
// what it lacks and improves both. The last two steps correct the root by the remainder A - V8*V8.
// For 4 with an approximation of 0.49, V5 is 0.245, V6 1.96, V7 0.0198, V8 1.998808, and V9 comes
// to about 1.999999.
constexpr Step kRoot[] = {
    {{V5, 1}, {Zero}, {Constant}, {Approximation, 0}},
    {{V6, 2}, {Zero}, {A}, {Approximation, 0}},
    {{V7, 3}, {Constant}, {V6, 2}, {V5, 1}, true},
    {{V5, 4}, {V5, 1}, {V7, 3}, {V5, 1}},
    {{V8, 5}, {V6, 2}, {V7, 3}, {V6, 2}},
    {{V7, 6}, {A}, {V8, 5}, {V8, 5}, true},
    {{V9}, {V8, 5}, {V5, 4}, {V7, 6}},
};

// Eight channels at once: there are no more places.
class Sequence
{
public:
    Sequence(ScalarOperation& op, uint8_t group, uint32_t flag) : op_(op), group_(group), flag_(flag)
    {
        for (uint32_t& value : values_)
            value = op.context.translated.Take(1);
    }

    uint32_t Compute(uint32_t a, std::optional<uint32_t> b)
    {
        constexpr uint32_t kFloats = 0b10; // of the precisions
        const uint32_t before = op_.context.translated.Take(1), exact = op_.context.translated.Take(1);
        values_[A] = a;
        values_[B] = b.value_or(a);
        Load(Zero, 0.0f);
        Load(Constant, b ? 1.0f : 0.5f);
        Mode(ControlRegisterRead).Dst(before);
        Mode(DenormModeKeep).Src(IRValue::Immediate(kFloats));
        // Read after the denormal mode has changed but before the rounding does, so it holds kept
        // denormals together with the program's own rounding.
        Mode(ControlRegisterRead).Dst(exact);
        Mode(RoundingModeDefault);
        CIRStep approximation = Make(b ? ScalarMacroDivide : ScalarMacroRsqrt);
        approximation.Dst(values_[Approximation]).Src(a);
        if (b)
            approximation.Src(*b);
        approximation.ExtraDst(flag_);

        const std::span<const Step> steps = b ? std::span<const Step>(kQuotient) : kRoot;
        for (const Step& step : steps.first(steps.size() - 1))
            Refine(step);
        Mode(ControlRegisterWrite).Src(exact); // the last step rounds as the program wants
        Refine(steps.back());
        const uint32_t result = op_.context.translated.Take(1);
        IRTarget target(result, kAllComponents, IRDataType::F32);
        Make(ScalarSelect)
            .Dst(target)
            .Src(values_[Approximation])
            .Src(values_[steps.back().result.value])
            .ExtraSrc(flag_);
        target.saturate = op_.il.GetDestinationRegister(0).saturate;
        // Clamping waits until after the select, so that it reaches finished and refined results
        // alike.
        if (target.saturate)
            Make(ScalarMove).Dst(target).Src(result);
        Mode(ControlRegisterWrite).Src(before);
        return result;
    }

private:
    CIRStep Make(IROpcode opcode)
    {
        CIRStep step = op_.ir.Op(opcode, 8);
        step.ChannelGroup(group_);
        return step;
    }
    // The modes belong to the thread and not to a channel, so these run unmasked, even where no
    // channel of the group is enabled.
    CIRStep Mode(IROpcode opcode)
    {
        CIRStep step = op_.ir.Op(opcode, 8);
        step.NoMask();
        return step;
    }
    void Load(Value value, float number)
    {
        Make(ScalarMove)
            .Dst({values_[value], kAllComponents, IRDataType::F32})
            .Src(IRValue::Immediate(number));
    }
    void Refine(const Step& step)
    {
        const IRValue a = values_[step.a.value];
        Make(ScalarMacroMultiplyAdd)
            .Set(&CIRScalarAlu::details,
                 {.exactPlaces = {step.result.place, step.addend.place, step.a.place, step.b.place}})
            .Dst(values_[step.result.value])
            .Src(values_[step.addend.value])
            .Src(step.subtracts ? -a : a)
            .Src(values_[step.b.value]);
    }

    ScalarOperation& op_;
    const uint8_t group_;
    const uint32_t flag_;
    uint32_t values_[ValueCount];
};

// The steps take no signs, and a move of floats may lose denormal ones.
IRValue ApplySigns(ScalarOperation& op, uint32_t source)
{
    constexpr uint32_t kSign = 0x80000000;
    const IRValue value = op.Source(source);
    const IRValue plain(value.reg, value.swizzle);
    if (!value.absolute && !value.negate)
        return plain;
    const uint32_t into = op.SourceTemporary(source);
    // Integer operations leave denormals alone. The And drops the sign for an absolute value or
    // else copies the bits, and the Xor flips it afterwards, which gives -|x| when both are asked
    // for: for x = -2, 0xC0000000 becomes 0x40000000 and then 0xC0000000 again.
    op.Op(Vec4And).Dst(into).Src(plain).Src(IRValue::Immediate(value.absolute ? ~kSign : ~0u));
    if (value.negate)
        op.Op(Vec4Xor).Dst(into).Src(into).Src(IRValue::Immediate(kSign));
    return into;
}

} // namespace

void TranslateFloatMacro(ScalarOperation& op)
{
    if (op.setup.hardware.Has(Workaround::NoMacroDivide))
        return op.Refuse();
    const uint32_t sources = op.SourceCount();
    op.Fetch(sources);
    IRValue values[] = {0, 0};
    for (uint32_t i = 0; i < sources; ++i)
        values[i] = ApplySigns(op, i);
    const uint32_t into = op.Scratch(0);
    const bool isWide = op.context.registersPerValue > 1;
    op.ForEachRegister(op.il.GetDestinationRegister(0).writeMask, [&](uint32_t component, uint32_t half) {
        const uint8_t group = op.ChannelGroup(half);
        const uint32_t flag = op.context.flags(op.Flag(1), 0, half),
                       result = op.RegisterOf(into, component, half);
        std::array<uint32_t, 2> parts[2] = {};
        for (uint32_t i = 0; i < sources; ++i) {
            const uint32_t source =
                op.RegisterOf(values[i].reg, SwizzleComponent(values[i].swizzle, component), half);
            // Sequence takes eight channels, so a wide register is split. A narrow one is entered
            // twice just to fill the array; only the first entry is then computed with.
            parts[i] = isWide ? op.SplitEighths(source, group) : std::array{source, source};
        }
        const auto compute = [&](uint8_t eighth) {
            return Sequence(op, static_cast<uint8_t>(group + eighth), flag)
                .Compute(parts[0][eighth], sources == 2 ? std::optional(parts[1][eighth]) : std::nullopt);
        };
        const uint32_t first = compute(0);
        if (isWide)
            op.JoinEighths(result, {first, compute(1)}, group);
        else
            op.One(RegisterMove, half).Dst(result).Src(first);
    });
    // Moved as U32 to keep the bits of denormals. Such a move can't clamp to the range of floats,
    // so Sequence has to have done it before.
    op.ComputeInto({op.ResultTemporary(), op.il.GetDestinationRegister(0).WriteMask(), IRDataType::U32},
                   Vec4Move)
        .Src(into);
    op.Store();
}

} // namespace OXA
