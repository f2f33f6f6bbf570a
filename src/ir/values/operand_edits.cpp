#include "ir/values/operand_edits.h"

#include "ir/values/def_use.h"

#include <algorithm>

namespace OXA {

bool HasSourceModifiers(const CIRInstruction& instruction)
{
    return std::ranges::any_of(instruction.Sources(), &SIRSource::HasModifier);
}

bool IsSourceTiedToDestination(const CIRInstruction& instruction, uint32_t source)
{
    if (!instruction.NeedsTiedSources())
        return false;
    for (uint32_t i = 0; i < instruction.AllDestinationCount(); ++i)
        for (uint32_t part = 0; part < instruction.Destination(i).span; ++part)
            if (const SIRTie tie = instruction.GetTiedSource(i, part); tie && tie.source == source)
                return true;
    return false;
}

bool InvertPredicates(const CDefUseChains& chains, uint32_t flag)
{
    const auto isPredicate = [](const CIRInstruction& reader, uint32_t source) {
        const bool mayInvert = reader.IsPredicated()
                                   ? !reader.IsCompare()
                                   : reader.IsControlFlow() || reader.opcode == IROpcode::ScalarSelect;
        return mayInvert && source == reader.SourceCount();
    };
    if (!chains.AllReads(flag, isPredicate))
        return false;
    for (CIRInstruction& reader : chains.UsersOf(flag))
        reader.SetPredicateInverse(!reader.GetPredicateInverse(), reader.SourceCount());
    return true;
}

void NarrowToSimd8(CIRInstruction& instruction)
{
    instruction.NarrowOperands();
    instruction.noMask = true;
    instruction.width = 8;
    instruction.narrowingClass = kNarrowedToOneRun;
    if (instruction.ExtraSourceCount() == 0 && instruction.ExtraDestinationCount() == 0)
        instruction.channelGroup = 0;
}

} // namespace OXA
