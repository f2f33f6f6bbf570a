/*
 * Changes one field in a dword of a register and keeps the other bits. The old register is first
 * copied to the destination, unless both are the same, which the tie asks for. Then a whole dword
 * is moved, a constant field is set and cleared through masks, or a field from a register is moved
 * as a 16-bit half.
 */
#include "ir/classes/alu/field_write.h"

#include "ir/emit/emit_helpers.h"
#include "ir/operand_layout.h"

namespace OXA {
namespace {

constexpr SIROperandLayout kOperands[] = {
    {IROpcode::FieldWriteImmediate, {kValue}, {kValue}},
    {IROpcode::FieldWriteRegister, {kValue}, {kValue, 1}},
};
static_assert(IsOrdered(kOperands));

// Bits that the value sets, then bits that it clears.
void EmitBits(EmitContext& code, const NativeOperand& dword, const SRegisterField& field)
{
    // Four bits from bit 8 on with value 5 give the mask 0xF00: Or with 0x500, then And with
    // 0xFFFFF5FF. Value 0 needs no Or, value 15 no And. Value bits beyond the field leave its
    // neighbours unchanged.
    const uint32_t ones = (1u << field.bits) - 1;
    const uint32_t mask = ones << field.firstBit;
    const uint32_t bits = field.value << field.firstBit;
    if (field.value != 0)
        code.SetUp(NativeOpcode::Or, NativeType::U32, 1).Dst(dword).Src(dword).Src(Immediate(bits & mask));
    if (field.value != ones)
        code.SetUp(NativeOpcode::And, NativeType::U32, 1).Dst(dword).Src(dword).Src(Immediate(bits | ~mask));
}

void EmitHalf(EmitContext& code, const NativeOperand& dword, const SRegisterField& field,
              const NativeOperand& value)
{
    // A field that is no aligned word gets no instruction. Dword 3 from bit 16 on is word 7.
    if (!code.Require(field.bits == 16 && field.firstBit % 16 == 0))
        return;
    const uint32_t word = 2 * dword.element + field.firstBit / 16;
    code.SetUp(NativeOpcode::Move, NativeType::U16, 1).Dst(GeneralRegister(dword.reg, word)).Src(value);
}

} // namespace

ErrorCode CIRFieldWrite::Initialize(const SIRArguments& arguments)
{
    return LayOutOperands(kOperands, arguments.registers, false);
}

bool CIRFieldWrite::IsEquivalentTo(const CIRInstruction& other) const
{
    const auto& write = As<CIRFieldWrite>(other);
    return field == write.field && Source(0).span == write.Source(0).span;
}

SIRTie CIRFieldWrite::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    // Sharing the old value's register saves the copy in Emit.
    const SIRSource& old = Source(0);
    if (destination == 0 && offset < old.span && !old.quadReplicated)
        return {SIRTie::kOldValue, 0, offset};
    return CIRInstruction::GetTiedSource(destination, offset);
}

void CIRFieldWrite::Emit(EmitContext& code)
{
    const NativeOperand result = code.Destination(0).Plain();
    NativeOperand newValue = Immediate(field.value);
    // A swizzle that starts with y reads dword 1, or dword 5 in the second half.
    if (opcode == IROpcode::FieldWriteRegister)
        newValue = code.Source(1).Plain().Element(SwizzleComponent(Source(1).swizzle, 0) +
                                                  (field.readsSecondHalf ? 4 : 0));

    if (Destination(0).reg != Source(0).reg) {
        if (newValue.file == RegisterFile::General && newValue.reg == result.reg) {
            // The copy would overwrite it.
            code.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(code.Address()).Src(newValue);
            newValue = code.Address();
        }
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(result).Src(0);
    }
    const NativeOperand dword = result.Element(field.dword);
    // This case comes first because EmitBits cannot shift 1u by 32: that is undefined.
    if (field.bits == 32)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(dword).Src(newValue);
    else if (opcode == IROpcode::FieldWriteImmediate)
        EmitBits(code, dword, field);
    else
        EmitHalf(code, dword, field, newValue);
}

} // namespace OXA
