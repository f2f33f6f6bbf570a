#include "passes/analysis/aligned_accesses.h"

#include "ir/classes/message/memory_message.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {

void CAlignedAccessesPass::VisitProgram()
{
    MarkReceivedValues();
    while (MarkComputedValues())
        ;
    CPass::VisitProgram();
}

// Values that come from outside may be no multiples of four.
void CAlignedAccessesPass::MarkReceivedValues()
{
    const auto mark = [this](const CIRInstruction& declaration) {
        bool added = false;
        for (uint32_t i = 0; i < declaration.DestinationCount(); ++i)
            Check(declaration.MarkDestinationInSet(i, unaligned_, added));
    };
    std::ranges::for_each(program.declarations, mark);
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions()) {
            if (ir.kind == IRKind::Declaration)
                mark(ir);
            for (const SIRSource& source : ir.Sources())
                if (source.IsRegister() && !chains.Definition(source.reg))
                    Check(unaligned_.Set(source.reg));
        }
    });
}

bool CAlignedAccessesPass::MarkComputedValues()
{
    bool changed = false;
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            Check(ir.AddDestinationsToSet(CIRMemoryMessage::kAlignment, unaligned_, changed));
    });
    return changed && Ok(Status());
}

bool CAlignedAccessesPass::Visit(CIRInstruction& ir)
{
    const auto& options = program.options;
    const CompileOption option =
        ir.IsAlignableLoad() ? CompileOption::AlignLoads : CompileOption::AlignStores;
    if ((!ir.IsAlignableLoad() && !ir.IsAlignableStore()) ||
        (!options[option] && !options[CompileOption::AlignAccesses]))
        return false;
    auto& access = As<CIRMemoryMessage>(ir).access;
    access.isAligned |= As<CIRMemoryMessage>(ir).IsAligned(unaligned_);
    return false;
}

} // namespace OXA
