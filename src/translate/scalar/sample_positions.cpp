/*
 * Turns a table place for each channel into the x and y of a sample position. Each axis has its
 * own table of 16-bit numbers, and these end in the upper half of their component.
 */
#include "translate/common/sample_positions.h"

#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/operation.h"

namespace OXA {

void ReadPositionTable(ScalarOperation& op, uint32_t place, uint32_t into)
{
    constexpr uint32_t kTableRegisters = 2, kWordBytes = 2;
    // The place becomes an offset in bytes, as an element has two: place 3 gives 6. The caller's
    // value is overwritten.
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4ShiftLeft).Dst(place).Src(place).Src(IRValue::Immediate(1u));
    });
    for (const uint32_t axis : {0, 1}) {
        const uint32_t table = op.context.translated.Take(kTableRegisters);
        op.ir.Op(axis == 0 ? IROpcode::SamplePatternX : IROpcode::SamplePatternY).NoMask().Dst(table);
        for (uint32_t half = 0; half < op.HalfCount(); ++half)
            op.One(IROpcode::RegisterArrayRead, half, {.arrayRegisters = kTableRegisters})
                .Dst(op.RegisterOf(into, axis, half))
                .Src(op.RegisterOf(place, 0, half))
                .Src(table)
                .Set(&CIRTransfer::access, {.elementBytes = kWordBytes});
    }
    // The sign to the upper end.
    op.WithComponents(SShaderWriteMask::XY, [&] {
        // So 0xFFF8 becomes 0xFFF80000, which is negative as a 32-bit integer.
        op.Op(IROpcode::Vec4ShiftLeft).Dst(into).Src(into).Src(IRValue::Immediate(16u));
    });
}

} // namespace OXA
