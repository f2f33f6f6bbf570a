// Operations on some of a value's bits.
#include "il_instruction.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {

using enum IROpcode;

void CVec4Translator::TranslateTrailingZeroCount(IL il, IR ir)
{
    FetchOperands(il, ir, 1);
    const IRValue value = SourceFor(Vec4ReverseBits, il, ir, 0);
    Intermediate(il, ir, Vec4ReverseBits, value.reg).Src(value);
    Compute(il, ir, Vec4LeadingZeros).Src(value.reg);
    StoreDestinationOperand(il, ir, 0);
}

// The hardware looks at five bits of the width. OpenGL allows a field of 32 bits.
void CVec4Translator::TranslateBitFieldExtract(IL il, IR ir, Operation operation)
{
    if (setup.client != COMPILER_CLIENT_TYPE::OpenGL) {
        TranslateOperation(il, ir, operation);
        return;
    }
    FetchOperands(il, ir, 3);
    const IRValue width = SourceFor(operation.opcode, il, ir, 0);
    const IRValue offset = SourceFor(operation.opcode, il, ir, 1);
    const IRValue value = SourceFor(operation.opcode, il, ir, 2);
    const IRTarget field = UnpredicatedResult(il, operation.type);
    const IROpcode shift = operation.opcode == Vec4BitExtractS32 ? Vec4ShiftRightSigned : Vec4ShiftRight;

    Compare(ir, Vec4CompareU32, ILComparison::Less, width, IRValue::Immediate(32u), 1);
    ir.Op(shift).Dst(field).Src(value).Src(offset);
    ir.Op(operation.opcode, {.predicated = true})
        .Dst(field)
        .Src(width)
        .Src(offset)
        .Src(value)
        .Predicate(FlagRegister(1));
    StoreFrom(il, ir, field);
}

void CVec4Translator::TranslateBitFieldInsert(IL il, IR ir, Operation operation)
{
    if (setup.client != COMPILER_CLIENT_TYPE::OpenGL) {
        TranslateOperation(il, ir, operation);
        return;
    }
    FetchOperands(il, ir, 4);
    const IRValue width = SourceFor(operation.opcode, il, ir, 0);
    const IRValue offset = SourceFor(operation.opcode, il, ir, 1);
    const IRValue inserted = SourceFor(operation.opcode, il, ir, 2);
    const IRValue base = SourceFor(operation.opcode, il, ir, 3);
    // All ones above the field, or nothing where the width is 32 or more; the opposite is the field.
    const uint32_t mask = AddressRegister(0);
    Compare(ir, Vec4CompareU32, ILComparison::Less, width, IRValue::Immediate(32u), 1);
    ir.Op(Vec4Move).Dst({mask, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(~0u));
    Select(ir, {mask, kAllComponents, IRDataType::U32}, mask, IRValue::Immediate(0u), 1);
    Intermediate(il, ir, Vec4ShiftLeft, mask).Src(mask).Src(width);
    Intermediate(il, ir, Vec4Not, mask).Src(mask);
    Intermediate(il, ir, Vec4ShiftLeft, mask).Src(mask).Src(offset);
    Compute(il, ir, Vec4BitMerge).Src(mask).Src(inserted).Src(base);
    StoreDestinationOperand(il, ir, 0);
}

// Adds up how far the four bytes of sources 0 and 1 are apart, and source 2. Bytes that are zero in
// source 0 don't count.
void CVec4Translator::TranslateMaskedSad(IL il, IR ir)
{
    FetchOperands(il, ir, 3);
    const uint32_t reference = AddressRegister(0);
    const uint32_t other = AddressRegister(1);
    const uint32_t total = SourceTemporary(2);
    const IRValue packed[] = {SourceFor(Vec4ShiftRight, il, ir, 0), SourceFor(Vec4ShiftRight, il, ir, 1)};
    const auto takeByte = [&](uint32_t reg, const IRValue& from, uint32_t byte) {
        Intermediate(il, ir, Vec4ShiftRight, reg).Src(from).Src(IRValue::Immediate(8 * byte));
        Intermediate(il, ir, Vec4And, reg).Src(reg).Src(IRValue::Immediate(0xFFu));
    };
    IRValue sum = Source(il, 2);
    for (uint32_t byte = 0; byte < 4; ++byte) {
        takeByte(reference, packed[0], byte);
        takeByte(other, packed[1], byte);
        Compare(ir, Vec4CompareS32, ILComparison::NotEqual, reference, IRValue::Immediate(0u), 1);
        Select(ir, {other, kAllComponents, IRDataType::U32}, other, IRValue::Immediate(0u), 1);
        Intermediate(il, ir, Vec4AddS32, other).Src(reference).Src(-IRValue(other));
        Intermediate(il, ir, Vec4AddS32, total).Src(sum).Src(IRValue(other).Absolute());
        sum = total;
    }
    Compute(il, ir, Vec4Move, IRDataType::U32).Src(total);
    StoreDestinationOperand(il, ir, 0);
}

} // namespace OXA
