#include "ir/values/operand_runs.h"

#include <algorithm>

namespace OXA {

bool HasScalarSource(const CIRInstruction& instruction)
{
    const auto sources = instruction.Sources().first(instruction.GetRegularSourceCount());
    return std::any_of(sources.begin(), sources.end(),
                       [](const SIRSource& source) { return source.elementSelected; });
}

bool ExecuteAlike(const CIRInstruction& a, const CIRInstruction& b)
{
    return a.precise == b.precise && a.secondHalf == b.secondHalf && a.noMask == b.noMask;
}

void SetTiedMask(CIRInstruction& instruction, uint32_t tiedSource, uint8_t components)
{
    SIRSource& source = instruction.TiedSource(tiedSource);
    source.swizzle = source.IsRegister() ? components : 0;
}

} // namespace OXA
