// Which bytes of the register file an operand covers.
#pragma once

#include "shared/kernel/decode.h"

#include <algorithm>

namespace OXA::TestTools {

constexpr unsigned kRegisterBytes = 32;

struct OperandPlace
{
    unsigned first, lowerEnd, upperFirst, end; // of both halves of the lanes
    unsigned bytes;                            // of an element
    bool isShared;                             // all lanes read the same

    unsigned Registers() const { return (end - 1) / kRegisterBytes - first / kRegisterBytes + 1; }
    bool HasHalfInEach() const
    {
        return (lowerEnd - 1) / kRegisterBytes == first / kRegisterBytes &&
               upperFirst / kRegisterBytes == (end - 1) / kRegisterBytes;
    }
};

// Operand 0 is the destination, the sources follow. None where it lies in no general register, or where only
// the run time knows.
std::optional<OperandPlace> PlaceOf(const Instruction& instruction, unsigned operand);

// Lanes of 64 bits count twice where the format thinks in 32 bits.
bool CountsHalves(const Instruction& instruction);

} // namespace OXA::TestTools
