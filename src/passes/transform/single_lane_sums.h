// Lets one lane add to memory for all.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRMemoryMessage;
class CIRSurfaceAccess;

// Channels that add to one place in memory wait for each other there. So one message adds their sum, and each
// channel computes from its answer what an addition of its own would have returned. Counters beside buffers
// can't be changed in any other way. Wants the uniformity of instructions.
class CSingleLaneSumsPass : public CPass
{
public:
    // A thread has all channels of the dispatch, which may take several messages.
    CSingleLaneSumsPass(CIRProgram& program, uint32_t dispatchedChannels)
        : CPass(program), dispatchedChannels_(dispatchedChannels)
    {
        VisitOnly({IRKind::SurfaceRead, IRKind::SurfaceWrite, IRKind::MemoryMessage});
    }

private:
    // What surface and memory accesses that add have in common.
    struct Addition
    {
        CIRInstruction& ir;
        uint32_t firstPlace; // sources from here to the data name the place
        uint32_t data;
        uint32_t registersPerValue;
        bool hasPixels = false; // the header says which of them count
        bool subtracts = false;
        bool returnsChanged = false; // the answer is what the subtraction left in memory
    };

    bool Visit(CIRInstruction& ir) override;
    bool SumUpSurface(CIRSurfaceAccess& access);
    bool SumUpMemory(CIRMemoryMessage& message);

    bool HasOnePlace(const Addition& addition) const;
    RefPtr<CIRInstruction> Create(const Addition& addition, IROpcode opcode);
    // An operation in front of the access, on the same channels. Null when the pass has failed.
    const CIRInstruction* Insert(const Addition& addition, IROpcode opcode,
                                 std::initializer_list<SIRSource> sources, bool noMask = false);
    SIRSource Compute(const Addition& addition, IROpcode opcode, std::initializer_list<SIRSource> sources,
                      bool noMask = false);
    void ReadPlaceInOneChannel(const Addition& addition);
    SIRSource ReadInChannel(const Addition& addition, const SIRSource& place, const SIRSource& channel);
    // Replaces the data by the sum. The answer goes to a register of its own.
    void SumUp(const Addition& addition);
    void TellChannels(const Addition& addition, const SIRSource& sum, const SIRSource& data);

    const uint32_t dispatchedChannels_;
};

} // namespace OXA
