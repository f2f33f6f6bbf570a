// Integer operations whose full result exists in the accumulator only.
#include "ir/classes/alu/vec4_alu/emitters.h"

namespace OXA {
namespace {

// The accumulator beside destination 0: vec4 operands work on the same half of their registers.
NativeOperand AccumulatorOfResult(const EmitContext& code)
{
    return code.Accumulator().At(code.Destination(0).element);
}

// The first operand of destination 2 that lies in the same half as the given one.
NativeOperand BounceRegister(const EmitContext& code, const NativeOperand& like)
{
    const uint32_t first = code.ir.Destination(2).reg;
    const NativeOperand bounce = code.Register(first);
    return bounce.element == like.element ? bounce : code.Register(first + 1);
}

// Both results of an operation that leaves the second one in the accumulator. The accumulator
// receives what is written, so components that only the second result wants are computed apart.
void PutBothResults(EmitContext& code, NativeOpcode opcode, NativeType type, const NativeOperand& factor)
{
    const NativeOperand accumulator = AccumulatorOfResult(code);
    const NativeOperand first = code.Destination(0);
    const NativeOperand second = code.Destination(1);
    const uint8_t onlySecond = second.writeMask & ~first.writeMask;
    if (onlySecond)
        code.Vec4Op(opcode, type)
            .WriteAccumulator()
            .Dst(code.Null().At(first.element).Masked(onlySecond))
            .Src(0)
            .Src(factor);
    if (first.writeMask)
        code.Vec4Op(opcode, type).WriteAccumulator().Dst(0).Saturate(false).Src(0).Src(factor);
    if (!second.writeMask)
        return;
    if (first.element == second.element) {
        code.Vec4Op(NativeOpcode::Move, type).Dst(1).Src(accumulator);
        return;
    }
    const NativeOperand bounce = BounceRegister(code, first);
    code.Op(NativeOpcode::Move, type).Dst(bounce).Src(accumulator);
    code.Vec4Op(NativeOpcode::Move, type).Dst(1).Src(bounce);
}

// The last two destinations are for copies of the factors.
NativeOperand CopyOfFactor(EmitContext& code, uint32_t source, NativeType type)
{
    const NativeOperand copy = code.Destination(code.ir.DestinationCount() - 2 + source).Plain();
    code.Vec4Op(NativeOpcode::Move, type).Dst(copy).Src(source);
    return copy;
}

// The multiplier takes 16 bits of source 1 at a time: first the lower ones, into the accumulator.
// Returns what to multiply by in the second step.
NativeOperand MultiplyLowerHalf(EmitContext& code, NativeType type)
{
    const NativeOperand product = AccumulatorOfResult(code);
    const NativeOperand factor = code.Source(1);
    if (code.emitter.GetGeneration() < Generation::FamC) {
        code.Vec4Op(NativeOpcode::Multiply, type).Dst(product).Src(0).Src(factor);
        return factor;
    }
    if (factor.file == RegisterFile::Immediate) {
        code.Vec4Op(NativeOpcode::Multiply, type).Dst(product).Src(0).Src(factor.As(ImmediateType::U16));
        return factor;
    }

    // Halves of a value have no sign that could be changed.
    const bool isModified = factor.negate || factor.absolute;
    if (!code.emitter.Hardware().Has(Workaround::AccumulatorProductAlign1)) {
        const NativeOperand second = isModified ? CopyOfFactor(code, 1, type) : factor;
        code.Vec4Op(NativeOpcode::Multiply, type).Dst(product).Src(0).Src(second.As(NativeType::U16));
        return second;
    }
    // Single channels know no swizzle.
    const NativeOperand first = code.Source(0).HasPlainOrder() ? code.Source(0) : CopyOfFactor(code, 0, type);
    const NativeOperand second = isModified || !factor.HasPlainOrder() ? CopyOfFactor(code, 1, type) : factor;
    code.Op(NativeOpcode::Multiply, type).Dst(product).Src(first).Src(second.As(NativeType::U16));
    return second;
}

} // namespace

void EmitVec4IntegerMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    const NativeOperand factor = MultiplyLowerHalf(code, row.type);
    const NativeOperand product = AccumulatorOfResult(code);
    code.Vec4Op(NativeOpcode::MultiplyHigh, row.type)
        .WriteAccumulator()
        .Dst(code.Null().At(product.element))
        .Src(0)
        .Src(factor);
    code.Vec4Op(NativeOpcode::Add, row.type).Dst(0).Src(product).Src(2);
}

void EmitVec4WideMultiply(EmitContext& code, const AluEmission& row)
{
    const NativeOperand factor = MultiplyLowerHalf(code, row.type);
    PutBothResults(code, NativeOpcode::MultiplyHigh, row.type, factor);
}

void EmitVec4WithCarry(EmitContext& code, const AluEmission& row)
{
    PutBothResults(code, row.As<NativeOpcode>(), row.type, code.Source(1));
}

} // namespace OXA
