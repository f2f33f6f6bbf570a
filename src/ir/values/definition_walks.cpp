/*
 * Walks from an instruction through its register sources to their definitions, with a worklist in
 * place of recursion, and marks each one reached.
 */
#include "ir/values/definition_walks.h"

#include "ir/instruction.h"
#include "ir/values/def_use.h"

namespace OXA {

ErrorCode PropagateNoMask(CIRInstruction& instruction, const CDefUseChains& chains)
{
    instruction.noMask = false; // its creator may have marked it, but not its operands
    Array<CIRInstruction*> worklist;
    ErrorCode status = worklist.PushBack(&instruction);
    while (Ok(status) && !worklist.Empty()) {
        CIRInstruction& marked = *worklist.Back();
        worklist.PopBack();
        // Skips what is marked already, so shared operands are expanded once and cycles through
        // phis come to an end.
        if (marked.noMask)
            continue;
        marked.noMask = true;
        for (const SIRSource& source : marked.AllSources())
            if (CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr)
                Merge(status, worklist.PushBack(definition));
    }
    return status;
}

} // namespace OXA
