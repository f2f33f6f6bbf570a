#include "ir/register_numbers.h"

#include "ir/instruction.h"

namespace OXA {

void RenumberDestinations(CIRInstruction& instruction, SRegisterNumbers& numbers)
{
    for (uint32_t i = 0; i < instruction.AllDestinationCount(); ++i) {
        SIRDestination& destination = instruction.Destination(i);
        if (destination.IsRegister() && instruction.IsScratchDestination(i))
            destination.reg = numbers.Take(destination.span);
    }
}

void AssignSharedScratchRegisters(CIRInstruction& instruction, SSharedScratch& shared,
                                  SRegisterNumbers& numbers)
{
    // One block, so that a destination of several registers finds them side by side.
    if (shared.first == kUnassignedRegister)
        shared.first = numbers.Take(shared.count);
    uint32_t used = 0;
    for (uint32_t i = 0; i < instruction.AllDestinationCount(); ++i) {
        SIRDestination& destination = instruction.Destination(i);
        if (!destination.IsRegister() || !instruction.IsScratchDestination(i))
            continue;
        const bool fits = used + destination.span <= shared.count;
        destination.reg = fits ? shared.first + used : numbers.Take(destination.span);
        used += destination.span;
    }
}

} // namespace OXA
