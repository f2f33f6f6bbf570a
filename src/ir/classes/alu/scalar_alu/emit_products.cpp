// Integer products. The multiplier takes 16 bits of a factor at a time, so one native instruction is enough
// where a factor has no more than those.
#include "ir/classes/alu/scalar_alu/emitters.h"

#include "device/products.h"

#include <utility>

namespace OXA {
namespace {

bool IsImmediate(const NativeOperand& operand) { return operand.file == RegisterFile::Immediate; }
bool IsPacked(const NativeOperand& operand) { return operand.format.packing != Packing::Dword; }

// The factors with a narrow one behind; without one the answer is false.
bool FindNarrowFactor(EmitContext& code, NativeOperand& first, NativeOperand& second)
{
    first = code.Source(0);
    second = code.Source(1);
    if (IsImmediate(first))
        std::swap(first, second);
    if (IsImmediate(second)) {
        const bool isNarrow = second.reg <= 0xFFFF;
        if (isNarrow)
            second = second.As(ImmediateType::U16);
        return isNarrow;
    }
    if (!IsPacked(second) && IsPacked(first))
        std::swap(first, second);
    return IsPacked(second);
}

// Operands of unequal density do not go together on sixteen channels.
uint32_t ChannelsAtATime(const EmitContext& code) { return code.ir.HasTypedOperand() ? 8 : 16; }

void MultiplyThenAdd(EmitContext& code, NativeType type, const NativeOperand& first,
                     const NativeOperand& second)
{
    const NativeOperand addend = code.Source(2);
    const bool addsNothing = IsImmediate(addend) && addend.reg == 0;
    code.Op(NativeOpcode::Multiply, type)
        .Dst(0)
        .Saturate(addsNothing && code.Destination(0).saturate)
        .Src(first)
        .Src(second);
    if (!addsNothing)
        code.Op(NativeOpcode::Add, type).Dst(0).Src(code.Destination(0).Plain()).Src(addend);
}

} // namespace

void EmitNarrowMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    MultiplyThenAdd(code, row.type, code.Source(0), code.Source(1).As(row.sourceType));
}

void EmitScalarMultiplyAdd(EmitContext& code, const AluEmission& row)
{
    NativeOperand first, second;
    const bool isInOrder = FindNarrowFactor(code, first, second);
    if (!isInOrder && !IsPacked(first))
        return EmitIntegerMultiplyAdd(code, row);
    code.ForEachPart(ChannelsAtATime(code), [&] {
        FindNarrowFactor(code, first, second);
        if (!isInOrder) {
            // A large constant is behind the narrow factor, and can't stand in front as it is.
            const NativeOperand constant = code.Destination(1).Plain();
            code.Op(NativeOpcode::Move, row.type).Dst(constant).Src(second);
            second = std::exchange(first, constant);
        }
        MultiplyThenAdd(code, row.type, first, second);
    });
}

// Only the accumulator has the high half.
void EmitScalarWideMultiply(EmitContext& code, const AluEmission& row)
{
    const CIRInstruction& ir = code.ir;
    NativeOperand first, second;
    const bool isNarrow = FindNarrowFactor(code, first, second);
    const bool hasWholeMultiplier = code.emitter.GetGeneration() >= Generation::FamC &&
                                    !code.emitter.Hardware().Has(Workaround::NoNarrowMultiplyHigh) &&
                                    !SplitsMultiplies(ir.home.platform);
    if (ir.Destination(0).IsRegister() || ir.Destination(1).saturate || (!isNarrow && !hasWholeMultiplier))
        return EmitWideMultiply(code, row);
    code.ForEachPart(ChannelsAtATime(code), [&] {
        FindNarrowFactor(code, first, second);
        code.Op(NativeOpcode::Multiply, row.type).Dst(1).Src(first).Src(second);
    });
}

} // namespace OXA
