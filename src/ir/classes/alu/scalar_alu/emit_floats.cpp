// Floats in other forms than one a channel: pairs of 16 bits, planes, and the steps of divisions and roots.
#include "ir/classes/alu/exact_places.h"
#include "ir/classes/alu/scalar_alu/emitters.h"
#include "ir/classes/alu/scalar_alu/scalar_alu.h"

#include <algorithm>

namespace OXA {
namespace {

// Both halves of all channels, side by side.
NativeOperand Halves(const NativeOperand& pairs)
{
    NativeOperand halves = pairs.As(NativeType::F16);
    halves.hasLanes = false;
    halves.element = static_cast<uint8_t>(2 * pairs.element);
    return pairs.isScalar ? halves.Rows(0, 2, 1) : halves;
}

} // namespace

// The halves of waiting channels change, too: no mask has a bit for each.
void EmitOnHalfPairs(EmitContext& code, const AluEmission& row)
{
    code.ForEachHalf([&] {
        NativeStep step = code.SetUp(row.As<NativeOpcode>(), NativeType::F16, 16);
        step.Dst(Halves(code.Destination(0)));
        // The addend comes first in the native instruction.
        if (code.ir.GetRegularSourceCount() == 3)
            step.Src(Halves(code.Source(2)));
        step.Src(Halves(code.Source(0))).Src(Halves(code.Source(1)));
    });
}

// Source 0 has the plane's coefficients c0, c1 and c3; source 1 alternates between x and y of eight channels.
void EmitPlane(EmitContext& code, const AluEmission& row)
{
    NativeStep step = code.Op(NativeOpcode::Plane, row.type);
    PutCondition(code, step);
    step.Dst(0).Src(code.Source(0).Element(0)).Src(1);
}

// The native instruction for planes has no operands of 16 bits. Where positions lie close together, those of
// all channels in x come before those in y.
void EmitPlaneInSteps(EmitContext& code, const AluEmission& row)
{
    const CIRInstruction& ir = code.ir;
    if (!ir.Destination(0).IsPacked() && !ir.Source(0).IsPacked() && !ir.Source(1).IsPacked())
        return EmitPlane(code, row);
    const bool isDense = ir.Source(1).halfStride;
    const NativeOperand plane = code.Source(0);
    code.ForEachPart(isDense && ir.Destination(0).IsPacked() ? 16 : 8, [&](uint32_t part) {
        const uint32_t x = isDense ? 0 : part;
        code.Op(NativeOpcode::MultiplyAdd, row.type)
            .Dst(0)
            .Saturate(false)
            .Src(plane.Element(3))
            .Src(plane.Element(0))
            .Src(code.Source(1, x));
        NativeStep step = code.Op(NativeOpcode::MultiplyAdd, row.type);
        PutCondition(code, step);
        step.Dst(0).Src(code.Destination(0).Plain()).Src(plane.Element(1)).Src(code.Source(1, x + 1));
    });
}

// Channels whose flag is set have their result already.
void EmitMathMacro(EmitContext& code, const AluEmission& row)
{
    if (!code.Require(!code.ir.noMask))
        return;
    const auto source = [&](uint32_t index) { return AtExactPlace(code.Source(index), kNotExact); };
    code.Vec4Math(row.As<MathFunction>(), row.type)
        .Dst(AtExactPlace(code.Destination(0), 0))
        .Src(source(0))
        .Src(code.ir.GetRegularSourceCount() == 2 ? source(1) : code.Null())
        .Encoder()
        .SetFlagRegister(code.ir.ExtraDestination(0).reg);
}

void EmitMacroMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    const auto& places = As<CIRScalarAlu>(code.ir).details.exactPlaces;
    const bool isSimple =
        std::ranges::none_of(code.ir.Sources(), [](const SIRSource& source) { return source.absolute; });
    if (!code.Require(isSimple && !code.ir.Destination(0).saturate))
        return;
    NativeStep step = code.Vec4Op(NativeOpcode::MultiplyAddMacro, row.type);
    step.NoMask(false).Dst(AtExactPlace(code.Destination(0), places[0]));
    for (uint32_t i = 0; i < 3; ++i)
        step.Src(AtExactPlace(code.Source(i), places[i + 1]));
}

} // namespace OXA
