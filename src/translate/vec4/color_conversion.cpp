#include "translate/color_conversion.h"

#include "il_instruction.h"
#include "translate/vec4/translator.h"

namespace OXA {

using enum IROpcode;

void CVec4Translator::TranslateColorSpaceConversion(IL il, IR ir)
{
    const SColorConversion* conversion = FindColorConversion(il);
    if (!conversion) {
        ir.Refuse();
        return;
    }
    const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
    FetchOperands(il, ir, 1, SShaderWriteMask::XYZ);
    if (destination.writeMask == kAllComponents && !il.GetHeader().hasPredicate)
        PrepareDestinationOperand(il, ir, 0); // there is no fourth component in the result

    const bool toLuma = il.GetHeader().opcode == ILOpcode::RgbToYuv;
    const uint32_t color = SourceTemporary(1);
    const uint32_t row = AddressRegister(0);
    const uint32_t sum = AddressRegister(1);
    const auto setComponents = [&](uint32_t reg, const float(&values)[3]) {
        for (uint32_t c = 0; c < 3; ++c)
            ir.Op(Vec4Move)
                .Dst({reg, static_cast<uint8_t>(1 << c), IRDataType::F32})
                .Src(IRValue::Immediate(values[c]));
    };
    Intermediate(il, ir, Vec4Move, color, IRDataType::F32).Src(Source(il, 0));
    if (!toLuma) {
        setComponents(row, conversion->offsets);
        Intermediate(il, ir, Vec4Add, color).Src(color).Src(-IRValue(row));
    }
    for (uint32_t c = 0; c < 3; ++c) {
        if (!destination.Writes(c))
            continue;
        IRTarget component(ResultTemporary(), destination);
        component.writeMask = 1 << c;
        setComponents(row, conversion->rows[c]);
        if (toLuma) {
            Intermediate(il, ir, Vec4Dot3, sum).Src(color).Src(row);
            ComputeInto(component, il, ir, Vec4Add).Src(sum).Src(IRValue::Immediate(conversion->offsets[c]));
        } else {
            ComputeInto(component, il, ir, Vec4Dot3).Src(color).Src(row);
        }
    }
    StoreDestinationOperand(il, ir, 0);
}

} // namespace OXA
