// Modes of the thread: rounding, denormal numbers, and the channel that chooses resources.
#include "declaration_codes.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {

void CVec4Translator::TranslateHalfConversion(IL il, IR ir, Operation operation)
{
    ir.Op(operation.opcode);
    TranslateOperation(il, ir, {IROpcode::Vec4F32ToF16});
    ir.Op(IROpcode::RoundingModeDefault);
}

void CVec4Translator::EmitDenormModeSetup(IR ir)
{
    // Bit n for OXA_FLOAT_PRECISION n: whether the generation has a choice there.
    constexpr uint32_t kChoices[] = {0, 0b100, 0b100, 0b110, 0b111};
    const uint32_t choices = kChoices[static_cast<uint32_t>(setup.generation)];
    const auto set = [&](IROpcode opcode, OXA_FLOAT_DENORM_MODE mode) {
        if (const uint32_t precisions = stage.GetPrecisionsOfDenormMode(mode) & choices)
            ir.Op(opcode).NoMask().Src(IRValue::Immediate(precisions));
    };
    set(IROpcode::DenormModeFlush, OXA_FLOAT_DENORM_MODE::Flush);
    set(IROpcode::DenormModeKeep, OXA_FLOAT_DENORM_MODE::Keep);
}

// Message descriptors take one index: that of the first channel that is enabled here.
void CVec4Translator::EmitBindingTableBase(IR ir)
{
    if (stage.UsesIndexedResourceAccess())
        ir.Op(IROpcode::FirstEnabledChannel).Dst(context.bindingTableBase());
}

} // namespace OXA
