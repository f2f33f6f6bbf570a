// Blend equations that the hardware doesn't have. The kernel reads what the render target holds and writes
// the mixed colour. Both colours are multiplied by their alpha.
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_compile_state.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/outputs.h"

namespace OXA {
namespace {

// Alpha is left out, as it has a formula of its own that the equations share.
constexpr uint8_t kColor = SShaderWriteMask::XYZ;

IRValue Number(float value) { return IRValue::Immediate(value); }

// Formulas over some components of values. Each step has a value of its own.
class Formula
{
public:
    // The components are fixed for the object's life, so Blending keeps one object for colours and
    // one for single numbers.
    Formula(ScalarOperation& op, uint8_t components) : op_(op), components_(components) {}

    IRValue Sum(const IRValue& a, const IRValue& b) { return Step(IROpcode::ScalarAdd, a, b); }
    IRValue Product(const IRValue& a, const IRValue& b) { return Step(IROpcode::ScalarMultiply, a, b); }
    IRValue ProductPlus(const IRValue& a, const IRValue& b, const IRValue& c)
    {
        // Gives a * b + c. Constants are moved to registers for b and c but not for a, so a caller
        // must put a constant in one of the other two places.
        return Step(IROpcode::ScalarMultiplyAdd, a, InRegister(b), InRegister(c));
    }
    IRValue Quotient(const IRValue& a, const IRValue& b) { return Step(IROpcode::ScalarDivide, a, b); }
    IRValue Larger(const IRValue& a, const IRValue& b) { return Step(IROpcode::ScalarMaximum, a, b); }
    IRValue Smaller(const IRValue& a, const IRValue& b) { return Step(IROpcode::ScalarMinimum, a, b); }
    IRValue Root(const IRValue& a) { return Step(IROpcode::ScalarSqrt, a); }
    IRValue Reciprocal(const IRValue& a) { return Step(IROpcode::ScalarReciprocal, a); }
    // The first value where the comparison holds.
    IRValue Choose(const IRValue& a, ILComparison comparison, const IRValue& b, const IRValue& first,
                   const IRValue& second)
    {
        // Both values have been computed by the time this runs, and no branch is made. The result
        // starts as the first value, and the select puts the second where the comparison fails.
        // This lets callers divide by 0 as long as the choice drops that result.
        const uint32_t result = op_.context.TakeValue();
        const IRTarget target(result, components_, IRDataType::F32);
        op_.WithComponents(components_, [&] {
            op_.ForEach([&] {
                op_.Op(IROpcode::ScalarMove).Dst(target).Src(first);
                op_.Compare(IROpcode::Vec4Compare, comparison, a, b);
                op_.Select(target, result, second, op_.Flag());
            });
        });
        return Result(result);
    }

private:
    // A single component stands for all.
    IRValue Result(uint32_t reg) const
    {
        // Channel 0 is repeated, so that a single number can be combined with each component of a
        // colour.
        return components_ == SShaderWriteMask::X ? IRValue(reg).Channel(0) : IRValue(reg);
    }
    template <class... Sources>
    IRValue Step(IROpcode opcode, const Sources&... sources)
    {
        const uint32_t result = op_.context.TakeValue();
        ScalarStep step = op_.Op(opcode);
        step.Dst({result, components_});
        (step.Src(sources), ...);
        return Result(result);
    }
    // Instructions with three sources take no constants.
    IRValue InRegister(const IRValue& value)
    {
        if (!value.isImmediate)
            return value;
        const uint32_t result = op_.context.TakeValue();
        op_.Op(IROpcode::ScalarMove).Dst({result, components_, IRDataType::F32}).Src(value);
        return Result(result);
    }

    ScalarOperation& op_;
    const uint8_t components_;
};

// The source is the program's colour, the target that of the render target.
class Blending
{
public:
    // The last two members already add instructions to the program, by means of one_. They must
    // stay declared after it and after the alphas.
    Blending(ScalarOperation& op, const IRValue& source, const IRValue& target)
        : color_(op, kColor), one_(op, SShaderWriteMask::X), s_(source), d_(target), sa_(source.Channel(3)),
          da_(target.Channel(3)), withoutS_(one_.Sum(-sa_, Number(1))), withoutD_(one_.Sum(-da_, Number(1)))
    {
    }

    using Equation = IRValue (Blending::*)();
    // The product of the two colours already contains both alphas, as WithRest expects.
    IRValue Multiply() { return WithRest(color_.Product(s_, d_)); }
    IRValue Screen() { return color_.ProductPlus(-s_, d_, color_.Sum(s_, d_)); }
    IRValue Overlay() { return TwoSided(d_, da_); }
    IRValue HardLight() { return TwoSided(s_, sa_); }
    IRValue Darken()
    {
        // The smaller product plus the uncovered parts, shortened: s * da and d * sa cancel
        // against the rest, which leaves the sum less the larger product.
        return color_.Sum(color_.Sum(s_, d_),
                          -color_.Larger(color_.Product(s_, da_), color_.Product(d_, sa_)));
    }
    IRValue Lighten()
    {
        return color_.Sum(color_.Sum(s_, d_),
                          -color_.Smaller(color_.Product(s_, da_), color_.Product(d_, sa_)));
    }
    IRValue Difference()
    {
        // The absolute value makes the order of the two products irrelevant.
        return WithRest(color_.ProductPlus(-s_, da_, color_.Product(d_, sa_)).Absolute());
    }
    IRValue Exclusion() { return color_.ProductPlus(-color_.Product(s_, d_), Number(2), color_.Sum(s_, d_)); }

    IRValue ColorDodge()
    {
        // With alphas of 1, a source of 0.5 and a target of 0.25, this is 0.25 / 0.5 = 0.5. The
        // limit da_ stands for full brightness, as the target's alpha is still contained.
        const IRValue brighter =
            color_.Smaller(color_.Quotient(color_.Product(d_, sa_), color_.Sum(sa_, -s_)), da_);
        const IRValue brightest = color_.Choose(d_, ILComparison::LessEqual, Number(0), Number(0), da_);
        // A source as large as its alpha makes the divisor 0, and then the quotient is dropped for
        // brightest.
        const IRValue result = color_.Choose(s_, ILComparison::Less, sa_, brighter, brightest);
        return WithRest(color_.Product(result, sa_));
    }

    IRValue ColorBurn()
    {
        // With alphas of 1, a source of 0.5 and a target of 0.75, 0.25 / 0.5 = 0.5 is missing, and
        // 0.5 is left. A source of 0 divides by 0 here, but the choice below doesn't take that
        // result.
        const IRValue missing = color_.Product(color_.Quotient(color_.Sum(da_, -d_), s_), sa_);
        const IRValue darker = color_.Larger(color_.Product(sa_, color_.Sum(da_, -missing)), Number(0));
        const IRValue result = color_.Choose(s_, ILComparison::Greater, Number(0), darker, Number(0));
        // Chosen last, so a full target stays full even where the source is 0.
        return WithRest(color_.Choose(d_, ILComparison::GreaterEqual, da_, one_.Product(sa_, da_), result));
    }

    IRValue SoftLight()
    {
        // ratio is the target's colour without its alpha, or 0 where the target is not there.
        const IRValue scale = Inverse(da_), ratio = color_.Product(d_, scale);
        const IRValue darker = color_.Product(d_, color_.Sum(-ratio, Number(1)));
        const IRValue polynomial =
            color_.ProductPlus(color_.ProductPlus(ratio, Number(16), Number(-12)), ratio, Number(3));
        // The two curves meet at a quarter. With da 1 and d 0.25 the polynomial is (4 - 12) * 0.25
        // + 3 = 1, which gives 0.25, and the root gives 0.5 - 0.25 = 0.25.
        const IRValue brighter = color_.Choose(d_, ILComparison::LessEqual, one_.Product(da_, Number(0.25f)),
                                               color_.Product(polynomial, d_),
                                               color_.Sum(color_.Root(color_.Product(da_, d_)), -d_));
        const IRValue change =
            color_.Choose(s_, ILComparison::LessEqual, one_.Product(sa_, Number(0.5f)), darker, brighter);
        // Below 0 for a source under half of its alpha, so that change darkens there and brightens
        // above.
        const IRValue weight = color_.ProductPlus(s_, Number(2), -sa_);
        return color_.Sum(color_.ProductPlus(s_, withoutD_, color_.Product(weight, change)), d_);
    }

    // The source goes in with its alpha, because WithSaturation divides by the colour's own range
    // and the alpha cancels. What is taken from the other colour needs the scale.
    IRValue Hue() { return WithHsl(WithLuminosity(WithSaturation(s_, d_, Inverse(da_)), d_, Inverse(da_))); }
    IRValue Saturation()
    {
        return WithHsl(WithLuminosity(WithSaturation(d_, s_, Inverse(sa_)), d_, Inverse(da_)));
    }
    // Here the source's saturation is kept, so its alpha has to be divided out first.
    IRValue Color() { return WithHsl(WithLuminosity(color_.Product(s_, Inverse(sa_)), d_, Inverse(da_))); }
    IRValue Luminosity()
    {
        return WithHsl(WithLuminosity(color_.Product(d_, Inverse(da_)), s_, Inverse(sa_)));
    }

    // Two alphas of 0.5 give 1 - 0.25 = 0.75.
    IRValue Alpha() { return one_.ProductPlus(-sa_, da_, one_.Sum(sa_, da_)); }

private:
    // Each colour shows where the other isn't.
    IRValue WithRest(const IRValue& mixed)
    {
        // Expects a mixed colour that is already multiplied by both alphas. Where the target's
        // alpha is 0 and its colour too, the source is left as it was.
        return color_.ProductPlus(d_, withoutS_, color_.ProductPlus(s_, withoutD_, mixed));
    }
    IRValue WithHsl(const IRValue& mixed)
    {
        // Takes a colour without alpha, unlike WithRest, and brings in both alphas first.
        return WithRest(color_.Product(color_.Product(mixed, da_), sa_));
    }

    // Darkens or brightens, as one of the colours is below or above the middle.
    IRValue TwoSided(const IRValue& color, const IRValue& alpha)
    {
        // With alphas of 1 and a target of 0.5, a deciding source of 0.25 gives 2 * 0.125 = 0.25,
        // and one of 0.75 gives 1 - 2 * 0.5 * 0.25 = 0.75. At 0.5 both ways give 0.5, so there is
        // no step between them.
        const IRValue both = one_.Product(sa_, da_);
        const IRValue dark = color_.Product(color_.Product(s_, d_), Number(2));
        const IRValue bright =
            color_.ProductPlus(color_.Sum(da_, -d_), color_.Product(color_.Sum(sa_, -s_), Number(-2)), both);
        return WithRest(
            color_.Choose(color, ILComparison::LessEqual, one_.Product(alpha, Number(0.5f)), dark, bright));
    }

    // 0 for a colour that is not there.
    IRValue Inverse(const IRValue& alpha)
    {
        // The reciprocal is computed for 0 too, and the choice discards it.
        return one_.Choose(alpha, ILComparison::LessEqual, Number(0), Number(0), one_.Reciprocal(alpha));
    }

    IRValue LuminosityOf(const IRValue& color)
    {
        // The three weights add up to 1, so adding a number to each component raises the
        // luminosity by just that number. WithLuminosity relies on this.
        const IRValue red = one_.Product(color.Channel(0), Number(0.3f));
        const IRValue green = one_.ProductPlus(color.Channel(1), Number(0.59f), red);
        return one_.ProductPlus(color.Channel(2), Number(0.11f), green);
    }
    IRValue Least(const IRValue& color)
    {
        return one_.Smaller(one_.Smaller(color.Channel(0), color.Channel(1)), color.Channel(2));
    }
    IRValue Most(const IRValue& color)
    {
        return one_.Larger(one_.Larger(color.Channel(0), color.Channel(1)), color.Channel(2));
    }

    // A colour as light as another one, pulled towards grey where it would leave the range.
    IRValue WithLuminosity(const IRValue& color, const IRValue& as, const IRValue& scale)
    {
        // Of the scales, this one belongs to the colour that lends its luminosity; the first
        // colour must come without alpha.
        const IRValue wanted = one_.Product(LuminosityOf(as), scale);
        const IRValue moved = color_.Sum(color, one_.Sum(wanted, -LuminosityOf(color)));
        const IRValue least = Least(moved), most = Most(moved), distance = color_.Sum(moved, -wanted);
        const auto pulled = [&](const IRValue& room, const IRValue& taken) {
            // Shrinks the distance from grey and keeps the luminosity. Red (1, 0, 0) wanted at 0.6
            // moves to (1.3, 0.3, 0.3); the factor 0.4 / 0.7 then gives about (1, 0.43, 0.43).
            return color_.ProductPlus(distance, one_.Quotient(room, taken), wanted);
        };
        const IRValue fromBelow = pulled(wanted, one_.Sum(wanted, -least));
        const IRValue fromAbove = pulled(one_.Sum(-wanted, Number(1)), one_.Sum(most, -wanted));
        // White may be wanted brighter than 1 by rounding, and then has nothing to be pulled by.
        const IRValue brightest = one_.Larger(wanted, Number(1));
        return color_.Choose(least, ILComparison::Less, Number(0), fromBelow,
                             color_.Choose(most, ILComparison::Greater, brightest, fromAbove, moved));
    }
    IRValue WithSaturation(const IRValue& color, const IRValue& as, const IRValue& scale)
    {
        const IRValue wanted = one_.Product(one_.Sum(Most(as), -Least(as)), scale);
        const IRValue least = Least(color), range = one_.Sum(Most(color), -least);
        // Moves the least component to 0 and the largest to the wanted range. From (0.2, 0.4, 0.6)
        // with 0.8 wanted comes (0, 0.4, 0.8).
        const IRValue scaled = color_.Product(color_.Sum(color, -least), one_.Quotient(wanted, range));
        // A grey has no range to stretch and becomes 0, which also drops the division by 0.
        // WithLuminosity then makes it a grey of the right lightness.
        return color_.Choose(range, ILComparison::Greater, Number(0), scaled, Number(0));
    }

    Formula color_, one_;
    const IRValue s_, d_, sa_, da_;
    const IRValue withoutS_, withoutD_;
};

// The state's number is the index, so the order is fixed. Entry 0 means no equation, and Blend
// returns before it could be called.
constexpr Blending::Equation kEquations[] = {
    nullptr,
    &Blending::Multiply,
    &Blending::Screen,
    &Blending::Overlay,
    &Blending::Darken,
    &Blending::Lighten,
    &Blending::ColorDodge,
    &Blending::ColorBurn,
    &Blending::HardLight,
    &Blending::SoftLight,
    &Blending::Difference,
    &Blending::Exclusion,
    &Blending::Hue,
    &Blending::Saturation,
    &Blending::Color,
    &Blending::Luminosity,
};

} // namespace

// Into a value of its own: several targets may have got the same colour.
void CPixelShaderTranslator::Blend(ScalarOperation& op, Target& target)
{
    if (state_.blendEquation == 0 || !target.color)
        return;
    // Numbers from 16 on have no entry and are refused before the table is read.
    if (state_.blendEquation >= std::size(kEquations))
        return op.Refuse();
    Blending blending(op, *target.color, ReadTarget(op, target.number, {}));
    // The equation's instructions come first and then those of the alpha, which doesn't depend on
    // the equation.
    const IRValue color = (blending.*kEquations[state_.blendEquation])(), alpha = blending.Alpha();
    const uint32_t blended = context_.TakeValue();
    op.Op(IROpcode::ScalarMove).Dst({blended, kColor}).Src(color);
    op.Op(IROpcode::ScalarMove).Dst({blended, SShaderWriteMask::W}).Src(alpha);
    target.color = blended;
}

} // namespace OXA
