// Values that messages want exactly as the program computes them.
#pragma once

#include "passes/base/program_walks.h"

namespace OXA {

template <class Visit>
void ForEachExactSource(const CIRProgram& program, Visit visit)
{
    constexpr KindSet kMessages = {IRKind::Vec4StageMessage, IRKind::ScalarStageMessage};
    ForEachBlock(program, [&](const CBasicBlock& block) {
        if (!block.kinds.HasAnyOf(kMessages))
            return;
        for (const CIRInstruction& ir : block.Instructions())
            if (kMessages.Has(ir.kind))
                for (uint32_t i = 0; ir.MustKeep() && i < ir.AllSourceCount(); ++i)
                    if (ir.IsIndexMarked(i))
                        visit(ir.Source(i));
    });
}

} // namespace OXA
