// What only the vec4 path has, or does in its own way.
#include "ir/classes/alu/vec4_alu/emitters.h"

#include "ir/classes/alu/vec4_alu/vec4_alu.h"
#include "ir/type_codes.h"
#include "support/opcode_table.h"

#include <algorithm>

namespace OXA {
namespace {

// The immediate holds four floats of 8 bits, one for each component.
void EmitWithPackedImmediate(EmitContext& code, const AluEmission& row)
{
    // Opcode and type both come from the row, so the load, add, multiply and select share this
    // emitter.
    NativeStep step = code.Vec4Op(row.As<NativeOpcode>(), row.type);
    // A select chooses between its sources by the flag, so its step is predicated even where the
    // instruction is not. The others are predicated only when the instruction is.
    if (code.ir.IsPredicated() || code.ir.opcode == IROpcode::Vec4SelectPackedImmediate)
        step.Predicated();
    step.Dst(0);
    // The loop fits both shapes: a load has its immediate as source 0, the add, multiply and
    // select have theirs as source 1.
    for (uint32_t i = 0; i < code.ir.GetRegularSourceCount(); ++i)
        step.Src(code.Source(i).As(ImmediateType::PackedFloat8));
}

// The creator of the instruction chose the type.
void EmitTypedMove(EmitContext& code, const AluEmission&)
{
    // Hands EmitOperation a temporary row typed after destination 0. The F32 in the table's row
    // for Vec4Move has no effect here.
    EmitOperation(
        code, {code.ir.opcode, EmitOperation, NativeOpcode::Move, ToNativeType(code.ir.Destination(0).type)});
}

using enum IROpcode;
using enum NativeType;
using N = NativeOpcode;
using F = MathFunction;

// A source type is given where the elements read are narrower than those written. A new row must
// go in at its place in opcode order, or the assertion below stops the build.
constexpr AluEmission kEmissions[] = {
    {Vec4LoadPackedImmediate, EmitWithPackedImmediate, N::Move, F32},
    {Vec4S16ToS32, EmitVec4Widening, N::Move, S32, S16},
    {Vec4S8ToS32, EmitVec4Widening, N::Move, S32, S8},
    {Vec4S8ToF32, EmitVec4Widening, N::Move, F32, S8},
    {Vec4U8ToF32, EmitVec4Widening, N::Move, F32, U8},
    {Vec4U8ToU32, EmitVec4Widening, N::Move, U32, U8},
    {Vec4S16ToF32, EmitVec4Widening, N::Move, F32, S16},
    {Vec4U16ToF32, EmitVec4Widening, N::Move, F32, U16},
    {Vec4Move, EmitTypedMove, F32},
    {Vec4ArcCos, EmitVec4ArcCosine, F32},
    {Vec4ArcSin, EmitVec4ArcSine, F32},
    {Vec4ArcTan, EmitVec4ArcTangent, F32},
    {Vec4AddPackedImmediate, EmitWithPackedImmediate, N::Add, F32},
    {Vec4MultiplyPackedImmediate, EmitWithPackedImmediate, N::Multiply, F32},
    {Vec4MultiplyImmediateS32, EmitOperation, N::Multiply, S32},
    {Vec4MultiplyImmediateU32, EmitOperation, N::Multiply, U32},
    {Vec4Dot2, EmitOperation, N::Dot2, F32},
    {Vec4Dot3, EmitOperation, N::Dot3, F32},
    {Vec4Dot4, EmitOperation, N::Dot4, F32},
    {Vec4DotHomogeneous, EmitOperation, N::DotHomogeneous, F32},
    {Vec4MultiplyWideS32, EmitWideMultiply, S32},
    {Vec4MultiplyWideU32, EmitWideMultiply, U32},
    {Vec4MultiplyAddS32, EmitIntegerMultiplyAdd, S32},
    {Vec4MultiplyAddU32, EmitIntegerMultiplyAdd, U32},
    {Vec4SelectPackedImmediate, EmitWithPackedImmediate, N::Select, F32},
    {Vec4ByteExtract, EmitVec4ByteExtract, N::Move, U32, U8},
    {Vec4F32ToF16, EmitOperation, N::F32ToF16, F32},
    {Vec4F16ToF32, EmitOperation, N::F16ToF32, F32},
};
static_assert(IsSortedByOpcode(kEmissions));

} // namespace

void CIRVec4AluFamAB::Emit(EmitContext& code)
{
    // This table is searched before the shared one, so a row here takes precedence. An opcode
    // found in neither fails the emission.
    const AluEmission* row = FindRow<kEmissions>(opcode);
    if (!row)
        row = FindSharedEmission(opcode);
    if (!row)
        return code.Fail();
    WithTiedSourcesVec4(code, [&] {
        // One destination with a live component is enough: a wide multiply of which only the
        // second result is wanted must still run. With all masks empty, no row is emitted.
        if (std::ranges::any_of(Destinations(), [](const SIRDestination& d) { return d.writeMask != 0; }))
            row->emit(code, *row);
    });
}

} // namespace OXA
