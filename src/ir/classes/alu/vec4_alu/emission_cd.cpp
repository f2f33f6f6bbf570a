// 16-bit floats on FamC and FamD: moves convert them.
#include "ir/classes/alu/vec4_alu/emission.h"
#include "ir/classes/alu/vec4_alu/vec4_alu.h"

namespace OXA {
namespace {

// Vec4 operands of later chips have their 16-bit floats side by side. There the conversion works on single
// channels of a copy.
bool ConvertsInCopy(const CIRInstruction& ir) { return ir.DestinationCount() == 2; }

void ToHalf(EmitContext& code)
{
    // The upper half of each component becomes 0.
    if (!ConvertsInCopy(code.ir)) {
        code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(0).Saturate(false).Src(Immediate(0));
        code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(0, NativeType::F16).Src(0);
        return;
    }
    const NativeOperand copy = code.Destination(1).Plain();
    code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(copy).Saturate(code.Destination(0).saturate).Src(0);
    code.Op(NativeOpcode::Move, NativeType::F32).Dst(copy.As(NativeType::F16)).Src(copy);
    code.Op(NativeOpcode::And, NativeType::U32).Dst(copy).Src(copy).Src(Immediate(0xFFFF));
    code.Vec4Op(NativeOpcode::Move, NativeType::U32).Dst(0).Saturate(false).Src(copy);
}

void FromHalf(EmitContext& code)
{
    if (!ConvertsInCopy(code.ir)) {
        code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(0).Src(0, NativeType::F16);
        return;
    }
    const NativeOperand copy = code.Destination(1).Plain();
    NativeOperand half = code.Source(0);
    half.negate = half.absolute = false;
    code.Vec4Op(NativeOpcode::Move, NativeType::U32).Dst(copy).Src(half);
    code.Op(NativeOpcode::Move, NativeType::F32).Dst(copy).Src(copy.As(NativeType::F16));
    NativeOperand value = copy;
    value.negate = code.Source(0).negate;
    value.absolute = code.Source(0).absolute;
    code.Vec4Op(NativeOpcode::Move, NativeType::F32).Dst(0).Src(value);
}

} // namespace

ErrorCode CIRKind9InstructionFamC::EmitNativeCode(CNativeCodeEmitter& emitter)
{
    const bool toHalf = opcode == IROpcode::Vec4F32ToF16;
    if (!toHalf && opcode != IROpcode::Vec4F16ToF32)
        return CIRKind9InstructionFamAB::EmitNativeCode(emitter);
    EmitContext code(emitter, *this);
    WithTiedSourcesVec4(code, [&] { toHalf ? ToHalf(code) : FromHalf(code); });
    return code.Status();
}

} // namespace OXA
