#include "passes/transform/forward_components.h"

namespace OXA {
namespace {

struct SpreadElement
{
    const SIRSource* source = nullptr;
    bool isOne = true; // for all channels; otherwise the first of four
};

// Two halves of a 64-bit value that lie side by side.
bool ReadsPair(const SIRSource& low, const SIRSource& high)
{
    return low.IsRegister() && high.IsRegister(low.reg) && low.elementSelected && high.elementSelected &&
           low.element % 2 == 0 && high.element == low.element + 1;
}

SpreadElement FindSpreadElement(const CIRInstruction& ir, const CIRProgram& program)
{
    using enum IROpcode;
    switch (ir.opcode) {
    case BroadcastElement:
        return {&ir.Source(0)};
    // Channels of the scalar path read one element, or each its own. Those of a vector find four where they
    // begin at element 0 or 4; root constants may lie anywhere.
    case BroadcastQuad:
        return {program.path.isVec4 && ir.Source(0).element % 4 == 0 ? &ir.Source(0) : nullptr, false};
    case ScalarPack64:
        if (program.options[CompileOption::ForwardElementPairs] && ReadsPair(ir.Source(0), ir.Source(1)))
            return {&ir.Source(0)};
        return {};
    default:
        return {};
    }
}

} // namespace

void CForwardComponentsPass::VisitProgram()
{
    // Mostly all such copies go, and no later round has to look for any.
    program.features.Set(IRFeature::Broadcast, false);
    program.features.Set(IRFeature::WidePair, false);
    CPass::VisitProgram();
}

bool CForwardComponentsPass::Visit(CIRInstruction& ir)
{
    const SpreadElement spread = FindSpreadElement(ir, program);
    bool allReplaced = false;
    if (spread.source && spread.source->IsRegister() && !spread.source->HasModifier() && !ir.IsPredicated() &&
        !ir.Destination(0).saturate)
        Check(PropagateRegisterIntoUses(ir.Destination(0).reg, spread.source->reg, spread.source->element,
                                        spread.isOne, allReplaced));
    if (!allReplaced || !Ok(Status())) {
        program.features.Record(ir);
        return false;
    }
    Remove(ir);
    return true;
}

} // namespace OXA
