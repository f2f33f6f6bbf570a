// 16-bit floats on FamC and FamD: moves convert them.
#include "ir/classes/alu/vec4_alu/emitters.h"
#include "ir/classes/alu/vec4_alu/vec4_alu.h"

namespace OXA {
namespace {

// Vec4 operands of later chips have their 16-bit floats side by side. There the conversion works on single
// channels, which know no write mask: where components of the result stay as they are, it takes a copy.
bool ConvertsSingleChannels(const CIRInstruction& ir) { return ir.DestinationCount() == 2; }
bool WritesAll(const CIRInstruction& ir)
{
    return ir.Destination(0).writeMask == NativeOperand::kAllWritten && !ir.IsPredicated();
}

// Calls the body with the register to convert in.
template <class Body>
void InWholeRegister(EmitContext& code, Body body)
{
    const bool writesAll = WritesAll(code.ir);
    const NativeOperand whole = code.Destination(writesAll ? 0 : 1).Plain();
    body(whole);
    if (!writesAll)
        code.Vec4Op(NativeOpcode::Move, NativeType::U32).Dst(0).Saturate(false).Src(whole);
}

void ToHalf(EmitContext& code)
{
    // The upper half of each component becomes 0.
    if (!ConvertsSingleChannels(code.ir)) {
        code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(0).Saturate(false).Src(Immediate(0));
        code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(0, NativeType::F16).Src(0);
        return;
    }
    InWholeRegister(code, [&](const NativeOperand& whole) {
        code.Vec4Op(NativeOpcode::Move, NativeType::F32)
            .Dst(whole)
            .Saturate(code.Destination(0).saturate)
            .Src(0);
        code.Op(NativeOpcode::Move, NativeType::F32).Dst(whole.As(NativeType::F16)).Src(whole);
        code.Op(NativeOpcode::And, NativeType::U32).Dst(whole).Src(whole).Src(Immediate(0xFFFF));
    });
}

void FromHalf(EmitContext& code)
{
    if (!ConvertsSingleChannels(code.ir)) {
        code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(0).Src(0, NativeType::F16);
        return;
    }
    InWholeRegister(code, [&](const NativeOperand& whole) {
        NativeOperand half = code.Source(0);
        if (!half.HasPlainOrder()) {
            code.Vec4Op(NativeOpcode::Move, NativeType::U32).Dst(whole).Src(half.WithSignOf({}));
            half = whole.WithSignOf(half);
        }
        code.Op(NativeOpcode::Move, NativeType::F32)
            .Dst(whole)
            .Saturate(code.Destination(0).saturate)
            .Src(half.As(NativeType::F16));
    });
}

} // namespace

void CIRVec4AluFamC::Emit(EmitContext& code)
{
    const bool toHalf = opcode == IROpcode::Vec4F32ToF16;
    if (!toHalf && opcode != IROpcode::Vec4F16ToF32)
        return CIRVec4AluFamAB::Emit(code);
    WithTiedSourcesVec4(code, [&] { toHalf ? ToHalf(code) : FromHalf(code); });
}

} // namespace OXA
