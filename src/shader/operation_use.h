// What a stage wants to know of its program: whether it has operations of some sort.
#pragma once

#include "il_opcodes.h"

#include <cstddef>

namespace OXA {

template <class Use>
struct OperationUse
{
    ILOpcode first;
    ILOpcode last;
    bool Use::*isUsed;
};

template <class Use, size_t rows>
void NoteUse(const OperationUse<Use> (&table)[rows], ILOpcode opcode, Use& use)
{
    for (const OperationUse<Use>& row : table)
        if (opcode >= row.first && opcode <= row.last)
            use.*row.isUsed = true;
}

} // namespace OXA
