// Operations on some of a value's bits; for both paths.
#pragma once

#include "translate/common/arithmetic.h"
#include "translate/operand_location.h"
#include "translate/translator.h"

namespace OXA {

// Counts from the other end after turning the bits around: 8 has only bit 3 set, reversed it has
// only bit 28, and three zeros lead.
template <class Operation>
void TranslateTrailingZeroCount(Operation& op)
{
    op.Fetch(1);
    const IRValue value = op.SourceFor(IROpcode::Vec4ReverseBits, 0);
    const uint32_t reversed = op.SourceTemporary(0);
    op.Intermediate(IROpcode::Vec4ReverseBits, reversed).Src(value);
    op.Compute(IROpcode::Vec4LeadingZeros).Src(reversed);
    op.Store();
}

// The hardware looks at five bits of the width. OpenGL allows a field of 32 bits.
template <class Operation>
bool MayHaveAllBits(const Operation& op)
{
    if (op.setup.client != COMPILER_CLIENT_TYPE::OpenGL)
        return false;
    // Only components that are written count. A width that isn't an immediate is taken as 32, so
    // it needs the longer way, while an immediate 8 doesn't.
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (op.il.GetDestinationRegister(0).Writes(c) && FindImmediate(op.il, 0, c).value_or(32) >= 32)
            return true;
    return false;
}

template <class Operation>
void TranslateBitFieldExtract(Operation& op)
{
    if (!MayHaveAllBits(op)) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(3);
    const IRValue width = op.SourceFor(op.row.opcode, 0);
    const IRValue offset = op.SourceFor(op.row.opcode, 1);
    const IRValue value = op.SourceFor(op.row.opcode, 2);
    const IRTarget field = op.UnpredicatedResult(op.row.type);
    const IROpcode shift = op.row.opcode == IROpcode::Vec4BitExtractS32 ? IROpcode::Vec4ShiftRightSigned
                                                                        : IROpcode::Vec4ShiftRight;

    // The shift writes all channels, then the extraction replaces the result where the width is
    // below 32. A width of 32 at offset 0 thus keeps the whole value, where five bits of the width
    // would read as 0. The field must not overlap the sources, which are read again after the
    // shift has written it.
    op.ForEach([&] {
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::Less, width, IRValue::Immediate(32u), 1);
        op.Op(shift).Dst(field).Src(value).Src(offset);
        op.Op(op.row.opcode, {.predicated = true})
            .Dst(field)
            .Src(width)
            .Src(offset)
            .Src(value)
            .Predicate(op.Flag(1));
    });
    op.StoreFrom(field);
}

template <class Operation>
void TranslateBitFieldInsert(Operation& op)
{
    if (!MayHaveAllBits(op)) {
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
    // Width 8 at offset 4 goes from ~0 to 0xFFFFFF00, to 0xFF and then to 0xFF0. At width 32 the
    // shift would leave ~0 as it is and the opposite would be an empty field; starting from 0
    // makes it all ones.
    op.ForEach([&] {
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::Less, width, IRValue::Immediate(32u), 1);
        op.Op(IROpcode::Vec4Move).Dst({mask, kAllComponents, IRDataType::U32}).Src(IRValue::Immediate(~0u));
        op.Select({mask, kAllComponents, IRDataType::U32}, mask, IRValue::Immediate(0u), 1);
    });
    op.Intermediate(IROpcode::Vec4ShiftLeft, mask).Src(mask).Src(width);
    op.Intermediate(IROpcode::Vec4Not, mask).Src(mask);
    op.Intermediate(IROpcode::Vec4ShiftLeft, mask).Src(mask).Src(offset);
    // The inserted value goes in unshifted; only the mask carries the offset.
    op.Compute(IROpcode::Vec4BitMerge).Src(mask).Src(inserted).Src(base);
    op.Store();
}

// Adds up how far the four bytes of sources 0 and 1 are apart, and source 2. Bytes that are zero in
// source 0 don't count.
template <class Operation>
void TranslateMaskedSad(Operation& op)
{
    op.Fetch(3);
    const uint32_t reference = op.Scratch(0);
    const uint32_t other = op.Scratch(1);
    const uint32_t total = op.SourceTemporary(2);
    const IRValue packed[] = {op.SourceFor(IROpcode::Vec4ShiftRight, 0),
                              op.SourceFor(IROpcode::Vec4ShiftRight, 1)};
    // Leaves one byte alone in a dword: byte 2 of 0xAABBCCDD is 0xAABB after the shift and 0xBB
    // after the mask. The packed source stays whole for the next rounds.
    const auto takeByte = [&](uint32_t reg, const IRValue& from, uint32_t byte) {
        op.Intermediate(IROpcode::Vec4ShiftRight, reg).Src(from).Src(IRValue::Immediate(8 * byte));
        op.Intermediate(IROpcode::Vec4And, reg).Src(reg).Src(IRValue::Immediate(0xFFu));
    };
    // The first round reads source 2 itself, the later ones the temporary that holds the total so
    // far.
    IRValue sum = op.Source(2);
    for (uint32_t byte = 0; byte < 4; ++byte) {
        takeByte(reference, packed[0], byte);
        takeByte(other, packed[1], byte);
        op.ForEach([&] {
            op.Compare(IROpcode::Vec4CompareS32, ILComparison::NotEqual, reference, IRValue::Immediate(0u),
                       1);
            // Where the reference byte is zero, the other becomes zero too, so their difference
            // adds nothing.
            op.Select({other, kAllComponents, IRDataType::U32}, other, IRValue::Immediate(0u), 1);
        });
        // Both are within 0 to 255, so the signed difference fits easily. For 0x10 and 0x14 it is
        // -4, of which the next addition takes the absolute value 4.
        op.Intermediate(IROpcode::Vec4AddS32, other).Src(reference).Src(-IRValue(other));
        op.Intermediate(IROpcode::Vec4AddS32, total).Src(sum).Src(IRValue(other).Absolute());
        sum = total;
    }
    op.Compute(IROpcode::Vec4Move, IRDataType::U32).Src(total);
    op.Store();
}

} // namespace OXA
