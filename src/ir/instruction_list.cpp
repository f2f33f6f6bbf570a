#include "ir/instruction_list.h"

namespace OXA {

void CIRInstructionList::InsertBefore(CIRInstruction* place, RefPtr<CIRInstruction> instruction)
{
    CIRInstruction* added = instruction.Detach();
    CIRInstruction* before = place ? place->previous : last_;
    assert(!added->previous && !added->next && added != first_);
    added->previous = before;
    added->next = place;
    (before ? before->next : first_) = added;
    (place ? place->previous : last_) = added;
    ++count_;
}

RefPtr<CIRInstruction> CIRInstructionList::Remove(CIRInstruction& instruction)
{
    (instruction.previous ? instruction.previous->next : first_) = instruction.next;
    (instruction.next ? instruction.next->previous : last_) = instruction.previous;
    instruction.previous = instruction.next = nullptr;
    --count_;
    return RefPtr<CIRInstruction>::Adopt(&instruction);
}

void CIRInstructionList::Clear()
{
    while (first_)
        Remove(*first_);
}

} // namespace OXA
