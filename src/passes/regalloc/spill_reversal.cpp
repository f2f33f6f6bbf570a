#include "passes/regalloc/spill_reversal.h"

#include "ir/classes/message/scratch.h"
#include "passes/base/program_walks.h"

namespace OXA {

void CRevertSpillsPass::VisitProgram()
{
    ForEachBlock(program, [this](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            NoteStore(ir);
    });
    ForEachBlock(program, [this](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions())
            if (NoteLoad(ir) || IsSpill(ir)) {
                block.RemoveInstruction(ir);
                CountChange();
            }
    });
    ForEachRegisterOperand(program, [this](SIROperand& operand) { operand.reg = OriginalOf(operand.reg); });
}

bool CRevertSpillsPass::IsSpill(const CIRInstruction& ir) const
{
    return ir.IsSpill() && static_cast<const CIRScratch&>(ir).Place() >= firstPlace_;
}

void CRevertSpillsPass::NoteStore(const CIRInstruction& ir)
{
    if (ir.opcode == IROpcode::FlagToInteger)
        Check(flags_.SetAt(ir.Destination(0).reg, ir.ExtraSource(0).reg));
    if (!IsSpill(ir))
        return;
    const auto& spill = static_cast<const CIRScratch&>(ir);
    for (uint32_t i = 0; i < ir.Source(1).span; ++i)
        Check(stored_.SetAt(spill.Place() + i * spill.PlacesPerRegister(), ir.Source(1).reg + i));
}

// True for a load that nobody needs any more.
bool CRevertSpillsPass::NoteLoad(const CIRInstruction& ir)
{
    if (ir.opcode == IROpcode::NonZeroToFlag) {
        const uint32_t flag = flags_.Get(OriginalOf(ir.Source(0).reg));
        return flag != 0 && Check(originals_.SetAt(ir.ExtraDestination(0).reg, flag));
    }
    if (!ir.IsFill())
        return false;
    const auto& fill = static_cast<const CIRScratch&>(ir);
    for (uint32_t i = 0; i < ir.Destination(0).span && fill.Place() >= firstPlace_; ++i)
        Check(originals_.SetAt(ir.Destination(0).reg + i,
                               stored_.Get(fill.Place() + i * fill.PlacesPerRegister())));
    return fill.Place() >= firstPlace_;
}

} // namespace OXA
