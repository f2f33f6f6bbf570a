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
    {Vec4ConditionalMoveF64, kOneValue, SIRSpans::Same(3, kValue), PredicateSource::Never, {}, {1}},
    {Vec4SelectF64, kOneValue, kTwoValues, PredicateSource::Always},
    // Conversions pass through the second destination.
    {{Vec4F64ToF32, Vec4S32ToF64}, kTwoValues, kOneValue},
    {{Vec4U32ToS64, Vec4U32ToU64}, kTwoValues, kOneValue},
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

// Puts the 32-bit values as far apart as wide ones.
void SpreadSource(EmitContext& code, NativeType type)
{
    NativeOperand source = code.Source(0);
    const uint8_t first = source.swizzle & 3, second = source.swizzle >> 2 & 3;
    source.swizzle = static_cast<uint8_t>(first * 0b0101 | second * 0b01010000);
    code.Vec4Op(NativeOpcode::Move, type).NoMask().Dst(code.Destination(1).Plain()).Src(source);
}

void EmitWidening(EmitContext& code, const AluEmission& row)
{
    SpreadSource(code, row.sourceType);
    ForEachWidePart(code, [&] {
        WideStep(code, NativeOpcode::Move, row.type)
            .Dst(WideResult(code))
            .Src(Scratch(code).As(row.sourceType));
    });
}

// 64-bit integers have no vec4 form: an instruction serves both values where they lie in their order, or the
// same value of each vertex. The body receives the first of them and their number.
template <class Body>
void ForEachRun(EmitContext& code, bool isOrdered, Body body)
{
    const uint8_t mask = WideResult(code).writeMask;
    ForEachWidePart(code, [&] {
        if (isOrdered && mask == kAllComponents)
            return body(0u, 2u);
        for (const uint32_t value : {0u, 1u})
            if (mask >> 2 * value & 1)
                body(value, 1u);
    });
}
NativeOperand RunOf(const NativeOperand& result, uint32_t first, uint32_t count)
{
    return result.At(2 * first).Rows(0, 1, count == 2 ? 1 : 2);
}

void EmitIntegerAdd(EmitContext& code, const AluEmission& row)
{
    const auto isOrdered = [&code](uint32_t source) {
        return (code.ir.Source(source).swizzle & 0b00110011) == (kIdentitySwizzle & 0b00110011);
    };
    ForEachRun(code, isOrdered(0) && isOrdered(1), [&](uint32_t first, uint32_t count) {
        const auto value = [&](uint32_t source) {
            const SIRSource& read = code.ir.Source(source);
            const bool isOne = code.Width() == 4 && count == 1;
            return WideSource(code, source, row.type)
                .At(SwizzleComponent(read.swizzle, 2 * first))
                .Rows(isOne || read.quadReplicated ? 0 : 2, count, count - 1);
        };
        code.Op(row.As<NativeOpcode>(), row.type, code.Width() / 4 * count)
            .Dst(RunOf(WideResult(code), first, count))
            .Src(value(0))
            .Src(value(1));
    });
}

void EmitIntegerWidening(EmitContext& code, const AluEmission& row)
{
    SpreadSource(code, row.sourceType);
    ForEachRun(code, true, [&](uint32_t first, uint32_t count) {
        code.Op(NativeOpcode::Move, row.type, code.Width() / 4 * count)
            .Dst(RunOf(WideResult(code), first, count))
            .Src(Scratch(code)
                     .At(2 * first)
                     .Rows(code.Width() / 4 * count == 1 ? 0 : 4, count, count == 2 ? 2 : 0)
                     .As(row.sourceType));
    });
}

using enum NativeType;
using N = NativeOpcode;

// clang-format off
constexpr AluEmission kEmissions[] = {
    {Vec4F64ToF32, EmitNarrowing, N::Move, F32, F64},
    {Vec4F64ToU32, EmitNarrowing, N::Move, U32, F64},
    {Vec4F64ToS32, EmitNarrowing, N::Move, S32, F64},
    {Vec4F32ToF64, EmitWidening, N::Move, F64, F32},
    {Vec4U32ToF64, EmitWidening, N::Move, F64, U32},
    {Vec4S32ToF64, EmitWidening, N::Move, F64, S32},
    {Vec4AddS64,   EmitIntegerAdd, N::Add, S64},
    {Vec4AddU64,   EmitIntegerAdd, N::Add, U64},
    {Vec4U32ToS64, EmitIntegerWidening, N::Move, S64, U32},
    {Vec4U32ToU64, EmitIntegerWidening, N::Move, U64, U32},
};
// clang-format on
static_assert(IsSortedByOpcode(kEmissions));

const AluEmission* FindEmission(IROpcode opcode)
{
    const AluEmission* row = FindRow<kEmissions>(opcode);
    return row ? row : FindSharedWideEmission(opcode);
}

} // namespace

ErrorCode CIRVec4WideAlu::Initialize(const SIRArguments& arguments)
{
    SetPredicated(false);
    return FindEmission(opcode) && HasWideOperation(home.generation, opcode)
               ? LayOutOperands(kLayouts, arguments.registers, false)
               : Refused();
}

bool CIRVec4WideAlu::RequiresDistinctDestination() const
{
    return IsInteger64(GetDestinationDataType(0)) ||
           std::ranges::any_of(Sources(), [](const SIRSource& source) { return source.quadReplicated; });
}

void CIRVec4WideAlu::Emit(EmitContext& code)
{
    const AluEmission& row = *FindEmission(opcode);
    WithTiedSourcesVec4(code, [&] { row.emit(code, row); });
}

} // namespace OXA
