// How a thread treats floats that are nearly zero.
#include "declaration_codes.h"
#include "translate/ir_building.h"
#include "translate/translator.h"

namespace OXA {

void EmitDenormModeSetup(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir)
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

} // namespace OXA
