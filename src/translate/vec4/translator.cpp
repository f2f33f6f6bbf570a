/*
 * Hands an instruction to the table row found for its opcode and the setup's generation, adding a
 * server that takes lanes in turn when LanesPart says so and nullptr otherwise; Create gives
 * nothing for an unknown generation.
 */
#include "translate/vec4/translator.h"

#include "ir/program/vec4_contexts.h"
#include "translate/common/lanes_in_turn.h"
#include "translate/vec4/handlers.h"
#include "translate/vec4/operands.h"

namespace OXA {

// setup.context must really be a CVec4TranslationContext, since the static_cast checks nothing.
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
                                         block,
                                         LanesPart(stage, il) ? ServeLanesInTurn<Vec4Operation> : nullptr);
}

} // namespace OXA
