/*
 * Calls Fold on the instructions of a function with one shared SIRFolding, which holds the known
 * constants and the rules for floats, and carries out what Fold asks for: a replacement, a removal
 * or neither.
 */
#include "passes/transform/fold.h"

#include "ir/values/folding.h"

namespace OXA {

void CFoldPass::VisitFunction(CIRFunction& function)
{
    CConstantRegisterTable constants;
    SIRFolding propagation{
        .constants = constants,
        .chains = &chains,
        .ignoresZeroSign = program.options[CompileOption::IgnoreZeroSign] != 0,
        .ignoresNonFinite = program.options[CompileOption::IgnoreNonFinite] != 0,
        .changesRounding = program.options[CompileOption::ChangeRounding] != 0,
        .keepsDenormals16 = program.path.KeepsDenormals(OXA_FLOAT_PRECISION::Partial),
        .keepsDenormals32 = program.path.KeepsDenormals(OXA_FLOAT_PRECISION::Single),
        .mayKeepDenormals = program.isOpenCL,
        .hasInfinities = program.path.hasInfinities,
    };
    // Points to a local of this call, so Visit may use it only while the function is being
    // visited.
    propagation_ = &propagation;
    CPass::VisitFunction(function);
    CountChange(propagation.changes);
    constantCompares += propagation.constantCompares;
}

bool CFoldPass::Visit(CIRInstruction& ir)
{
    // The state is shared, so a replacement left by an earlier instruction would otherwise be
    // inserted again here.
    propagation_->replacement = {};
    if (!Check(ir.Fold(*propagation_)))
        return false;
    const bool isReplaced = static_cast<bool>(propagation_->replacement);
    if (isReplaced && !InsertBefore(ir, std::move(propagation_->replacement)))
        return false;
    if (isReplaced || ir.removed)
        Remove(ir);
    return isReplaced;
}

} // namespace OXA
