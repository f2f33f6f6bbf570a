// Operations on some of a value's bits.
#include "translate/translator.h"
#include "translate/vec4/handlers.h"

namespace OXA {

using enum IROpcode;

// Zeros at the low end become zeros at the high end once the bits are reversed, and those can be
// counted. For 8 the reversed value has only bit 28 set, so the count is 3. The reversed bits
// overwrite the register of the fetched source, which must not be read as the source afterwards.
void TranslateTrailingZeroCount(Vec4Operation& op)
{
    op.Fetch(1);
    const IRValue value = op.SourceFor(Vec4ReverseBits, 0);
    op.Intermediate(Vec4ReverseBits, value.reg).Src(value);
    op.Compute(Vec4LeadingZeros).Src(value.reg);
    op.Store();
}

// The hardware looks at five bits of the width. OpenGL allows a field of 32 bits.
void TranslateBitFieldExtract(Vec4Operation& op)
{
    // Other clients take the plain operation, where the width counts by its low five bits.
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenGL) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(3);
    const IRValue width = op.SourceFor(op.row.opcode, 0);
    const IRValue offset = op.SourceFor(op.row.opcode, 1);
    const IRValue value = op.SourceFor(op.row.opcode, 2);
    const IRTarget field = op.UnpredicatedResult(op.row.type);
    const IROpcode shift = op.row.opcode == Vec4BitExtractS32 ? Vec4ShiftRightSigned : Vec4ShiftRight;

    // Flag 1 marks the components whose width is below 32, which the extract can handle.
    op.Compare(Vec4CompareU32, ILComparison::Less, width, IRValue::Immediate(32u), 1);
    // This is the answer for a width of 32 or more: with offset 0 all 32 bits stay. The signed
    // form shifts in copies of the sign. It must come before the extract, which replaces it
    // component by component.
    op.Op(shift).Dst(field).Src(value).Src(offset);
    // Runs only where flag 1 is set. A width of 32 would look like 0 in five bits, so those
    // components keep the shifted value.
    op.Op(op.row.opcode, {.predicated = true})
        .Dst(field)
        .Src(width)
        .Src(offset)
        .Src(value)
        .Predicate(op.Flag(1));
    op.StoreFrom(field);
}

// Builds the mask of the field step by step, so that a width of 32 is not cut to five bits. For
// width 8 and offset 4 the mask goes from 0xFFFFFF00 over 0xFF to 0xFF0.
void TranslateBitFieldInsert(Vec4Operation& op)
{
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenGL) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(4);
    const IRValue width = op.SourceFor(op.row.opcode, 0);
    const IRValue offset = op.SourceFor(op.row.opcode, 1);
    const IRValue inserted = op.SourceFor(op.row.opcode, 2);
    const IRValue base = op.SourceFor(op.row.opcode, 3);
    // All ones above the field, or nothing where the width is 32 or more; the opposite is the field.
    const uint32_t mask = op.Scratch(0);
    op.Compare(Vec4CompareU32, ILComparison::Less, width, IRValue::Immediate(32u), 1);
    op.Op(Vec4Move).Dst({mask, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(~0u));
    // Where the width is 32, the mask starts as 0. Shifting leaves it 0, and the inversion makes
    // it all ones, the whole register.
    op.Select({mask, kAllComponents, IRDataType::U32}, mask, IRValue::Immediate(0u), 1);
    op.Intermediate(Vec4ShiftLeft, mask).Src(mask).Src(width);
    op.Intermediate(Vec4Not, mask).Src(mask);
    op.Intermediate(Vec4ShiftLeft, mask).Src(mask).Src(offset);
    op.Compute(Vec4BitMerge).Src(mask).Src(inserted).Src(base);
    op.Store();
}

// Adds up how far the four bytes of sources 0 and 1 are apart, and source 2. Bytes that are zero in
// source 0 don't count.
void TranslateMaskedSad(Vec4Operation& op)
{
    op.Fetch(3);
    const uint32_t reference = op.Scratch(0);
    const uint32_t other = op.Scratch(1);
    // The running total takes the place of the fetched source 2. Source 2 is read in the first
    // round alone, before the total is written; from then on sum names the total.
    const uint32_t total = op.SourceTemporary(2);
    const IRValue packed[] = {op.SourceFor(Vec4ShiftRight, 0), op.SourceFor(Vec4ShiftRight, 1)};
    const auto takeByte = [&](uint32_t reg, const IRValue& from, uint32_t byte) {
        op.Intermediate(Vec4ShiftRight, reg).Src(from).Src(IRValue::Immediate(8 * byte));
        op.Intermediate(Vec4And, reg).Src(reg).Src(IRValue::Immediate(0xFFu));
    };
    IRValue sum = op.Source(2);
    for (uint32_t byte = 0; byte < 4; ++byte) {
        takeByte(reference, packed[0], byte);
        takeByte(other, packed[1], byte);
        // A zero byte in the reference also clears the other byte, so the difference is 0. With 5
        // in source 0, 0x0903 in source 1 and 10 in source 2, byte 0 adds 2, byte 1 adds nothing
        // and the result is 12.
        op.Compare(Vec4CompareS32, ILComparison::NotEqual, reference, IRValue::Immediate(0u), 1);
        op.Select({other, kAllComponents, IRDataType::U32}, other, IRValue::Immediate(0u), 1);
        // Both bytes lie in 0 to 255, so the signed difference cannot overflow and its absolute
        // value is the distance.
        op.Intermediate(Vec4AddS32, other).Src(reference).Src(-IRValue(other));
        op.Intermediate(Vec4AddS32, total).Src(sum).Src(IRValue(other).Absolute());
        sum = total;
    }
    op.Compute(Vec4Move, IRDataType::U32).Src(total);
    op.Store();
}

} // namespace OXA
