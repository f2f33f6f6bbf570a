#include "passes/transform/fold.h"

#include "ir/values/folding.h"
#include "translate/translator.h"

namespace OXA {

void CFoldPass::VisitFunction(CIRFunction& function)
{
    const CILTranslator* translator = program.translator;
    const uint32_t keepsDenormals = translator && translator->setup.program
                                        ? translator->GetPrecisionsOfDenormMode(OXA_FLOAT_DENORM_MODE::Keep)
                                        : 0;
    const auto keeps = [keepsDenormals](OXA_FLOAT_PRECISION precision) {
        return (keepsDenormals >> static_cast<uint32_t>(precision) & 1) != 0;
    };
    CConstantRegisterTable constants;
    SIRFolding propagation{
        .constants = constants,
        .chains = &chains,
        .ignoresZeroSign = program.options[CompileOption::IgnoreZeroSign] != 0,
        .ignoresNonFinite = program.options[CompileOption::IgnoreNonFinite] != 0,
        .changesRounding = program.options[CompileOption::ChangeRounding] != 0,
        .keepsDenormals16 = keeps(OXA_FLOAT_PRECISION::Partial),
        .keepsDenormals32 = keeps(OXA_FLOAT_PRECISION::Single),
    };
    propagation_ = &propagation;
    CPass::VisitFunction(function);
    CountChange(propagation.changes);
    constantCompares += propagation.constantCompares;
}

bool CFoldPass::Visit(CIRInstruction& ir)
{
    propagation_->replacement = {};
    if (!Check(ir.Fold(*propagation_)))
        return false;
    const bool isReplaced = static_cast<bool>(propagation_->replacement);
    if (isReplaced && !Check(ir.block->InsertInstructionBefore(&ir, std::move(propagation_->replacement))))
        return false;
    if (isReplaced || ir.removed)
        ir.block->RemoveInstruction(ir);
    return isReplaced;
}

} // namespace OXA
