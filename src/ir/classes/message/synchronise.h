// Synchronise: waits until the thread's memory accesses are done, or until all threads of its group
// are there.
//
// Source 0 is the register that the barrier's message sends, with the number of the barrier in it.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

// What MemoryFence does. Several of these may be asked for, or none.
struct Fence
{
    bool coversMemory = false;
    bool coversTexels = false; // FamA has them behind a port of their own, and FamB keeps to that
    bool awaitsMemory = false; // goes on when the accesses are done, not only in order
    bool awaitsGroup = false;  // then waits for the other threads of the group
    bool awaitsPixels = false; // first waits until earlier threads are done with these pixels
    uint8_t caches = 0;        // that it empties: 2, 4, 8 or 16; FamC and FamD
};

class CIRSynchronise : public CIRMessage
{
public:
    CIRSynchronise(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRMessage(home, IRKind::Synchronise, opcode, width)
    {
        fence.awaitsMemory = home.generation >= Generation::FamC;
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    Fence fence;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    // All but the count of channels that a barrier returns.
    bool IsScratchDestination(uint32_t destination) const override
    {
        return opcode != IROpcode::ThreadGroupBarrierWithFlag || destination != 0;
    }
    uint32_t GetDestinationFootprint(uint32_t, uint32_t) const override { return Footprint::kWhole; }

    void Emit(EmitContext& code) override;
};

} // namespace OXA
