/*
 * Starts the translation of one instruction: it finds the row of the opcode for this generation
 * and lets the shared code run the row's handler, with lanes served in turn where they part.
 */
#include "translate/scalar/translator.h"

#include "ir/program/scalar_contexts.h"
#include "translate/common/lanes_in_turn.h"
#include "translate/scalar/operands.h"

namespace OXA {

// The cast is unchecked, so the setup must come with a scalar context.
CScalarTranslator::CScalarTranslator(const STranslationSetup& setup, IStageServices& stage)
    : setup(setup), context(static_cast<CScalarTranslationContext&>(setup.context)), stage(stage)
{
}

RefPtr<CScalarTranslator> CScalarTranslator::Create(const STranslationSetup& setup, IStageServices& stage)
{
    return setup.generation == Generation::Unknown ? nullptr : MakeRef<CScalarTranslator>(setup, stage);
}

// Two halves of 16 make 32.
uint32_t CScalarTranslator::DispatchedChannels() const { return setup.simdMode * context.halves; }

ErrorCode CScalarTranslator::TranslateInstruction(const CShaderInstruction& il, CIRBlock& block)
{
    return TranslateByRow<ScalarOperation>(
        *this, FindScalarRow(setup.generation, il.GetHeader().opcode), il, block,
        LanesPart(stage, il) ? ServeLanesInTurn<ScalarOperation> : nullptr);
}

} // namespace OXA
