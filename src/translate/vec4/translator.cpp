#include "translate/vec4/translator.h"

#include "declaration_codes.h"
#include "ir/program/vec4_contexts.h"
#include "translate/profiling.h"
#include "translate/vec4/handlers.h"

namespace OXA {

CVec4Translator::CVec4Translator(const STranslationSetup& setup, IStageServices& stage)
    : setup(setup), context(static_cast<CVec4TranslationContext&>(setup.context)), stage(stage)
{
}

RefPtr<CVec4Translator> CVec4Translator::Create(const STranslationSetup& setup, IStageServices& stage)
{
    return setup.generation == Generation::Unknown ? nullptr : MakeRef<CVec4Translator>(setup, stage);
}

ErrorCode CVec4Translator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    return TranslateByRow<Vec4Operation>(*this, FindVec4Row(setup.generation, il.GetHeader().opcode), il,
                                         block);
}

void TranslateProfiling(Vec4Operation& op) { TranslateProfiling(op.setup, op.stage, op.il, op.ir); }
void TranslateNothing(Vec4Operation&) {}

void EmitDenormModeSetup(Vec4Operation& op)
{
    // Bit n for OXA_FLOAT_PRECISION n: whether the generation has a choice there.
    constexpr uint32_t kChoices[] = {0, 0b100, 0b100, 0b110, 0b111};
    const uint32_t choices = kChoices[static_cast<uint32_t>(op.setup.generation)];
    const auto set = [&](IROpcode opcode, OXA_FLOAT_DENORM_MODE mode) {
        if (const uint32_t precisions = op.stage.GetPrecisionsOfDenormMode(mode) & choices)
            op.Op(opcode).NoMask().Src(IRValue::Immediate(precisions));
    };
    set(IROpcode::DenormModeFlush, OXA_FLOAT_DENORM_MODE::Flush);
    set(IROpcode::DenormModeKeep, OXA_FLOAT_DENORM_MODE::Keep);
}

} // namespace OXA
