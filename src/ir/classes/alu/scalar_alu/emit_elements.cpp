// Single elements of registers.
#include "ir/classes/alu/indirect_read.h"
#include "ir/classes/alu/scalar_alu/emitters.h"

namespace OXA {

// From a run of registers, at an offset in bytes.
void EmitIndexedRead(EmitContext& code, const AluEmission& row)
{
    constexpr uint32_t kRegisterBytes = 32;
    const SIRSource& run = code.ir.Source(0);
    const SIRSource& offset = code.ir.Source(1);
    const auto copy = [&](const NativeOperand& value) {
        code.Op(NativeOpcode::Move, row.type).Dst(0).Src(value);
    };
    if (run.isImmediate)
        return copy(code.Source(0));
    if (offset.isImmediate) {
        NativeOperand element = code.Source(0, offset.Immediate() / kRegisterBytes).Plain();
        element.firstChannel = 0;
        return copy(element.Element(offset.Immediate() % kRegisterBytes / 4));
    }
    const uint32_t address = ByteAddress(code.Source(0));
    const NativeType type = run.packing == Packing::Dword  ? NativeType::U32
                            : run.packing == Packing::Word ? NativeType::U16
                                                           : NativeType::U8;
    if (!offset.elementSelected)
        return ReadPerChannel(code, type, address, 1);
    code.SetUp(NativeOpcode::Add, NativeType::U16, 1).Dst(code.Address()).Src(1).Src(Immediate(address));
    copy(Indirect(0).As(type).Element(0));
}

// The sources are its elements.
void EmitConstantVector(EmitContext& code, const AluEmission& row)
{
    const NativeOperand vector = code.Register(code.ir.Destination(0).reg);
    for (uint32_t i = 0; i < code.ir.CountImmediateSources(); ++i)
        code.SetUp(NativeOpcode::Move, row.type, 1).Dst(vector.At(i)).Src(i);
}

} // namespace OXA
