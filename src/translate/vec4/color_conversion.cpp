/*
 * Multiplies a color by a matrix of three rows and moves it by three offsets, both looked up for
 * the instruction. Each written component is one dot product with its row. The offsets belong to
 * the YUV side, so they are added after the product on the way there and subtracted before it on
 * the way back.
 */
#include "translate/color_conversion.h"

#include "translate/vec4/handlers.h"

namespace OXA {

using enum IROpcode;

void TranslateColorSpaceConversion(Vec4Operation& op)
{
    // Without a known conversion the instruction is refused before any code is emitted for it.
    const SColorConversion* conversion = FindColorConversion(op.il);
    if (!conversion) {
        op.Refuse();
        return;
    }
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    op.Fetch(1, SShaderWriteMask::XYZ);
    if (destination.writeMask == kAllComponents && !op.il.GetHeader().hasPredicate)
        op.PrepareDestination(); // there is no fourth component in the result

    const bool toLuma = op.il.GetHeader().opcode == ILOpcode::RgbToYuv;
    // Just source 0 is fetched, so the temporary of source 1 is free to hold the working copy.
    const uint32_t color = op.SourceTemporary(1);
    const uint32_t row = op.Scratch(0);
    const uint32_t sum = op.Scratch(1);
    // An immediate is one number for all components it writes, so three different numbers take
    // three moves.
    const auto setComponents = [&](uint32_t reg, const float(&values)[3]) {
        for (uint32_t c = 0; c < 3; ++c)
            op.Op(Vec4Move)
                .Dst({reg, static_cast<uint8_t>(1 << c), IRDataType::F32})
                .Src(IRValue::Immediate(values[c]));
    };
    // The copy applies the source's swizzle and modifiers once; the products below can then read
    // plain x, y and z.
    op.Intermediate(Vec4Move, color, IRDataType::F32).Src(op.Source(0));
    if (!toLuma) {
        setComponents(row, conversion->offsets);
        op.Intermediate(Vec4Add, color).Src(color).Src(-IRValue(row));
    }
    for (uint32_t c = 0; c < 3; ++c) {
        if (!destination.Writes(c))
            continue;
        IRTarget component(op.ResultTemporary(), destination);
        component.writeMask = 1 << c;
        // The row register is filled anew for each component, so the product has to follow before
        // the next round.
        setComponents(row, conversion->rows[c]);
        if (toLuma) {
            op.Intermediate(Vec4Dot3, sum).Src(color).Src(row);
            op.ComputeInto(component, Vec4Add).Src(sum).Src(IRValue::Immediate(conversion->offsets[c]));
        } else {
            op.ComputeInto(component, Vec4Dot3).Src(color).Src(row);
        }
    }
    op.Store();
}

} // namespace OXA
