#include "passes/transform/sink_planes.h"

namespace OXA {
namespace {

bool IsPlane(const CIRInstruction& ir)
{
    return ir.opcode == IROpcode::ScalarPlane && ir.Destination(0).IsRegister();
}

// Setting the denormal mode ends the entry block, so that the inputs stand in the next one. Only conversions
// of what arrives with the thread may have come behind it.
bool SetsMode(const CBasicBlock& block)
{
    for (const CIRInstruction& ir : block.Instructions())
        if (ir.opcode == IROpcode::DenormModeFlush || ir.opcode == IROpcode::DenormModeKeep)
            return true;
    return false;
}

} // namespace

void CSinkPlanesPass::VisitFunction(CIRFunction& function)
{
    chosen_.ClearAll();
    chosenCount_ = 0;
    targets_.Clear();
    const CBasicBlock* from = function.flowGraph->entry;
    if (!from)
        return;
    if (!Choose(*from) && SetsMode(*from) && from->successors.Size() == 1)
        Choose(*from->successors[0]);
    for (CBasicBlock* target : targets_)
        SinkInto(*target);
}

// Returns whether some plane of the block has found a place.
bool CSinkPlanesPass::Choose(const CBasicBlock& from)
{
    CDynamicBitSet known; // targets, by their number
    for (const CIRInstruction& ir : from.Instructions()) {
        CBasicBlock* target = IsPlane(ir) ? FindTarget(from, ir.Destination(0).reg) : nullptr;
        if (!target)
            continue;
        Check(chosen_.Set(ir.Destination(0).reg));
        ++chosenCount_;
        if (!known.Test(target->number) && Check(known.Set(target->number)))
            Check(targets_.PushBack(target));
    }
    return !targets_.Empty();
}

// The only block that reads the register, if it may go there.
CBasicBlock* CSinkPlanesPass::FindTarget(const CBasicBlock& from, uint32_t reg) const
{
    CBasicBlock* target = nullptr;
    for (const CIRInstruction& user : chains.UsersOf(reg)) {
        CBasicBlock& block = *user.block;
        const bool isTogether = neighbours_ == Neighbours::AsKnown && block.controlLevel == kUniform;
        if ((target && target != &block) || user.IsPhi() || (user.BlocksSinkingIntoUse() && !isTogether))
            return nullptr;
        target = &block;
    }
    // A loop would compute it in each round.
    return target && GetBlockLoopDepth(*target) <= GetBlockLoopDepth(from) ? target : nullptr;
}

void CSinkPlanesPass::SinkInto(CBasicBlock& block)
{
    for (CIRInstruction* ir = block.Instructions().First(); ir && chosenCount_ != 0 && Ok(Status());
         ir = ir->next)
        for (uint32_t i = 0; i < ir->AllSourceCount(); ++i) {
            const SIRSource& source = ir->Source(i);
            if (!source.IsRegister() || !chosen_.Test(source.reg))
                continue;
            Check(chosen_.ClearBit(source.reg));
            --chosenCount_;
            CIRInstruction& plane = *chains.Definition(source.reg);
            if (plane.next == ir)
                continue;
            block.MoveInstructionHere(plane, ir);
            CountChange();
        }
}

} // namespace OXA
