// Fresh register numbers, and the ones that instructions get for their scratch destinations.
#pragma once

#include <cstdint>

namespace OXA {

class CIRInstruction;

constexpr uint32_t kUnassignedRegister = 0xFEFEFEFE;

struct SRegisterNumbers
{
    uint32_t base = 0;
    uint32_t used = 0;

    uint32_t Bound() const { return base + used; }
    uint32_t Take(uint32_t count = 1)
    {
        const uint32_t first = Bound();
        used += count;
        return first;
    }
    // A slot gets its number when somebody asks for it first.
    uint32_t Assign(uint32_t& slot)
    {
        if (slot == kUnassignedRegister)
            slot = Take();
        return slot;
    }
};

// Scratch registers that all instructions of a compile share: no value in them outlives its
// instruction.
struct SSharedScratch
{
    const uint32_t count;
    uint32_t first = kUnassignedRegister;
};

// Every scratch destination gets registers of its own.
void RenumberDestinations(CIRInstruction& instruction, SRegisterNumbers& numbers);
// The same from the shared ones; an instruction that needs more than there are gets fresh ones.
void AssignSharedScratchRegisters(CIRInstruction& instruction, SSharedScratch& shared,
                                  SRegisterNumbers& numbers);

} // namespace OXA
