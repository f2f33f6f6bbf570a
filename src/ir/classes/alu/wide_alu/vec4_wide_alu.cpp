#include "ir/classes/alu/wide_alu/vec4_wide_alu.h"

#include "ir/classes/alu/wide_alu/emission.h"
#include "ir/operand_layout.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr SIRSpans kOneValue{kValue};
constexpr SIRSpans kTwoValues = SIRSpans::Same(2, kValue);

constexpr SIROperandLayout kLayouts[] = {
    {Vec4ConditionalMoveF64,
     Vec4ConditionalMoveF64,
     kOneValue,
     SIRSpans::Same(3, kValue),
     PredicateSource::Never,
     {},
     {1}},
    {Vec4SelectF64, Vec4SelectF64, kOneValue, kTwoValues, PredicateSource::Always},
    // Conversions pass through the second destination.
    {Vec4F64ToF32, Vec4S32ToF64, kTwoValues, kOneValue},
};
static_assert(IsOrdered(kLayouts));

NativeOperand Scratch(const EmitContext& code) { return InComponents(code.Destination(1).Plain()); }

// Converted values lie as far apart as the wide ones. The first component that is written receives the first
// of them, the others the second.
void EmitNarrowing(EmitContext& code, const AluEmission& row)
{
    ForEachWidePart(code, [&] {
        WideStep(code, NativeOpcode::Move, row.sourceType)
            .Dst(Scratch(code).As(row.type))
            .Src(WideSource(code, 0, row.sourceType));
    });
    const uint32_t mask = code.ir.Destination(0).writeMask;
    NativeOperand converted = code.Destination(1).Plain();
    converted.swizzle = 0;
    for (uint32_t c = 1; c < 4; ++c)
        if (mask & ((1u << c) - 1))
            converted.swizzle |= 2 << 2 * c;
    code.Vec4Op(NativeOpcode::Move, row.type).Dst(0).Src(converted);
}

void EmitWidening(EmitContext& code, const AluEmission& row)
{
    NativeOperand source = code.Source(0);
    const uint8_t first = source.swizzle & 3, second = source.swizzle >> 2 & 3;
    source.swizzle = static_cast<uint8_t>(first * 0b0101 | second * 0b01010000);
    code.Vec4Op(NativeOpcode::Move, row.sourceType).NoMask().Dst(code.Destination(1).Plain()).Src(source);
    ForEachWidePart(code, [&] {
        WideStep(code, NativeOpcode::Move, row.type)
            .Dst(WideResult(code))
            .Src(Scratch(code).As(row.sourceType));
    });
}

using enum NativeType;
using N = NativeOpcode;

constexpr AluEmission kEmissions[] = {
    {Vec4F64ToF32, EmitNarrowing, N::Move, F32, F64}, {Vec4F64ToU32, EmitNarrowing, N::Move, U32, F64},
    {Vec4F64ToS32, EmitNarrowing, N::Move, S32, F64}, {Vec4F32ToF64, EmitWidening, N::Move, F64, F32},
    {Vec4U32ToF64, EmitWidening, N::Move, F64, U32},  {Vec4S32ToF64, EmitWidening, N::Move, F64, S32},
};
static_assert(IsSortedByOpcode(kEmissions));

const AluEmission* FindEmission(IROpcode opcode)
{
    const AluEmission* row = FindRow(kEmissions, opcode);
    return row ? row : FindSharedWideEmission(opcode);
}

} // namespace

ErrorCode CIRVec4WideAlu::Initialize(const SIRArguments& arguments)
{
    SetPredicated(false);
    return FindEmission(opcode) ? LayOutOperands(kLayouts, arguments.registers, false) : ErrorCode::Failure;
}

bool CIRVec4WideAlu::RequiresDistinctDestination() const
{
    return std::ranges::any_of(Sources(), [](const SIRSource& source) { return source.quadReplicated; });
}

void CIRVec4WideAlu::Emit(EmitContext& code)
{
    const AluEmission& row = *FindEmission(opcode);
    WithTiedSourcesVec4(code, [&] { row.emit(code, row); });
}

} // namespace OXA
