// Integer operations whose full result exists in the accumulator only, which holds eight channels.
#include "ir/classes/alu/emission.h"

namespace OXA {
namespace {

bool IsVec4(const EmitContext& code) { return code.ir.kind == IRKind::Vec4Alu; }

// The accumulator beside destination 0: vec4 operands work on the same half of their registers.
NativeOperand AccumulatorOfResult(const EmitContext& code)
{
    return code.Accumulator().At(IsVec4(code) ? code.Destination(0).element : 0);
}

// FamA and FamB reach the accumulator from the lower eight channels of a pair only. Others compute as those,
// all of them, and the results get into their channels by moves from the scratch register, the last
// destination.
bool WorksApart(const EmitContext& code, uint32_t half)
{
    return !IsVec4(code) && code.emitter.GetGeneration() < Generation::FamC &&
           (code.ir.channelGroup + half) % 2 != 0;
}
NativeOperand Scratch(const EmitContext& code)
{
    return code.Destination(code.ir.DestinationCount() - 1).Plain();
}

void Step(EmitContext& code, NativeOpcode opcode, NativeType type, bool isApart, const NativeOperand& result,
          const NativeOperand& first, const NativeOperand& second)
{
    NativeStep step = AluStep(code, opcode, type);
    if (isApart)
        step.NoMask().Quarter(0);
    if (opcode != NativeOpcode::Multiply)
        step.WriteAccumulator();
    step.Dst(result).Saturate(false).Src(first).Src(second);
}

// The first operand of destination 2 that lies in the same half as the given one.
NativeOperand BounceRegister(const EmitContext& code, const NativeOperand& like)
{
    const uint32_t first = code.ir.Destination(2).reg;
    const NativeOperand bounce = code.Register(first);
    return bounce.element == like.element ? bounce : code.Register(first + 1);
}

// A result that nothing reads has no component to write.
NativeOperand Result(const EmitContext& code, uint32_t index)
{
    const NativeOperand result = code.Destination(index);
    return code.ir.Destination(index).IsRegister() ? result : result.Masked(0);
}

// Both results of an operation that leaves the second one in the accumulator. The accumulator
// receives what is written, so components that only the second result wants are computed apart.
void PutBothResults(EmitContext& code, NativeOpcode opcode, NativeType type, const NativeOperand& factor)
{
    const NativeOperand accumulator = AccumulatorOfResult(code);
    const NativeOperand first = Result(code, 0);
    const NativeOperand second = Result(code, 1);
    const uint8_t onlySecond = second.writeMask & ~first.writeMask;
    if (onlySecond)
        Step(code, opcode, type, false, code.Null().At(accumulator.element).Masked(onlySecond),
             code.Source(0), factor);
    if (first.writeMask)
        Step(code, opcode, type, false, first, code.Source(0), factor);
    if (!second.writeMask)
        return;
    if (!IsVec4(code) || first.element == second.element) {
        AluStep(code, NativeOpcode::Move, type).Dst(1).Src(accumulator);
        return;
    }
    const NativeOperand bounce = BounceRegister(code, first);
    code.Op(NativeOpcode::Move, type).Dst(bounce).Src(accumulator);
    code.Vec4Op(NativeOpcode::Move, type).Dst(1).Src(bounce);
}

void PutBothResultsApart(EmitContext& code, NativeOpcode opcode, NativeType type, const NativeOperand& factor)
{
    const NativeOperand scratch = Scratch(code);
    Step(code, opcode, type, true, scratch, code.Source(0), factor);
    if (code.ir.Destination(0).IsRegister())
        code.Op(NativeOpcode::Move, type).Dst(0).Src(scratch);
    if (!code.ir.Destination(1).IsRegister())
        return;
    code.Op(NativeOpcode::Move, type).NoMask().Quarter(0).Dst(scratch).Src(code.Accumulator());
    code.Op(NativeOpcode::Move, type).Dst(1).Src(scratch);
}

// The last two destinations are for copies of the factors; the scalar path copies only the second one.
NativeOperand CopyOfFactor(EmitContext& code, uint32_t source, const NativeOperand& factor, NativeType type,
                           bool isApart = false)
{
    const NativeOperand copy = code.Destination(code.ir.DestinationCount() - 2 + source).Plain();
    NativeStep step = AluStep(code, NativeOpcode::Move, type);
    if (isApart)
        step.NoMask().Quarter(0);
    step.Dst(copy).Src(factor);
    return copy;
}

// The multiplier takes 16 bits of source 1 at a time: first the lower ones, into the accumulator.
// Returns what to multiply by in the second step.
NativeOperand MultiplyLowerHalf(EmitContext& code, NativeType type, bool isApart)
{
    const NativeOperand product = AccumulatorOfResult(code);
    NativeOperand first = code.Source(0);
    NativeOperand second = code.Source(1);
    const bool isPacked = second.file != RegisterFile::Immediate && second.format.packing != Packing::Dword;
    if (code.emitter.GetGeneration() < Generation::FamC) {
        if (isPacked)
            second = CopyOfFactor(code, 1, second, type, isApart);
        Step(code, NativeOpcode::Multiply, type, isApart, product, first, second);
        return second;
    }
    if (second.file == RegisterFile::Immediate) {
        Step(code, NativeOpcode::Multiply, type, isApart, product, first, second.As(ImmediateType::U16));
        return second;
    }

    // Halves of a value have no sign that could be changed.
    bool needsCopy = second.negate || second.absolute || isPacked;
    const bool isAlign1 = IsVec4(code) && code.emitter.Hardware().Has(Workaround::AccumulatorProductAlign1);
    // Single channels know no swizzle. The sign changes behind the copy, as in the second step: the lowest
    // integer has no opposite of 32 bits.
    if (isAlign1 && !first.HasPlainOrder())
        first = CopyOfFactor(code, 0, first.WithSignOf({}), type).WithSignOf(first);
    needsCopy |= isAlign1 && !second.HasPlainOrder();
    if (needsCopy)
        second = CopyOfFactor(code, 1, second, type);
    if (isAlign1)
        code.Op(NativeOpcode::Multiply, type).Dst(product).Src(first).Src(second.As(NativeType::U16));
    else
        Step(code, NativeOpcode::Multiply, type, isApart, product, first, second.As(NativeType::U16));
    return second;
}

} // namespace

void EmitIntegerMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    code.ForEachHalf([&](uint32_t half) {
        const bool isApart = WorksApart(code, half);
        const NativeOperand factor = MultiplyLowerHalf(code, row.type, isApart);
        const NativeOperand product = AccumulatorOfResult(code);
        Step(code, NativeOpcode::MultiplyHigh, row.type, isApart, code.Null().At(product.element),
             code.Source(0), factor);
        if (!isApart) {
            AluStep(code, NativeOpcode::Add, row.type).Dst(0).Src(product).Src(2);
            return;
        }
        const NativeOperand scratch = Scratch(code);
        code.Op(NativeOpcode::Add, row.type)
            .NoMask()
            .Quarter(0)
            .Dst(scratch)
            .Saturate(code.Destination(0).saturate)
            .Src(product)
            .Src(2);
        code.Op(NativeOpcode::Move, row.type).Dst(0).Src(scratch);
    });
}

void EmitWideMultiply(EmitContext& code, const AluEmission& row)
{
    code.ForEachHalf([&](uint32_t half) {
        const bool isApart = WorksApart(code, half);
        const NativeOperand factor = MultiplyLowerHalf(code, row.type, isApart);
        (isApart ? PutBothResultsApart : PutBothResults)(code, NativeOpcode::MultiplyHigh, row.type, factor);
    });
}

void EmitWithCarry(EmitContext& code, const AluEmission& row)
{
    code.ForEachHalf([&](uint32_t half) {
        (WorksApart(code, half) ? PutBothResultsApart : PutBothResults)(code, row.As<NativeOpcode>(),
                                                                        row.type, code.Source(1));
    });
}

} // namespace OXA
