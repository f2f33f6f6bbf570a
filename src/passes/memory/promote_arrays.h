// Moves the arrays of a work item from memory to registers, where they fit and much is read at once. The
// copies of all lanes then lie there as they did in the memory of their thread.
#pragma once

#include "passes/memory/merge_reads.h"
#include "support/hash_map.h"

namespace OXA {

class CIRBuilder;
class CIRMemoryMessage;

struct SArrayRoom
{
    uint32_t bytes = 0; // that the arrays of one lane have
    uint32_t lanes = 0;
    uint32_t registers = 0; // that the arrays of all lanes may take

    bool FitsWith(uint32_t count) const;
};

class CPromoteArraysPass : public CPass
{
public:
    CPromoteArraysPass(CIRProgram& program, const SArrayRoom& room) : CPass(program), room_(room) {}

    bool wantsNarrowDispatch = false; // fewer lanes would find room

private:
    // Bytes from the beginning of the thread's arrays, for each lane.
    struct Distance
    {
        const CIRInstruction* sum = nullptr;
        uint32_t halves[2] = {}; // registers with eight channels of the sum each, once something writes
    };

    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
    void VisitBlock(CBasicBlock& block) override;
    bool Visit(CIRInstruction& instruction) override;

    bool PaysOff() const;
    bool MayMove(const CIRMemoryMessage& access) const;
    SIRSource FindBase(const CIRMemoryMessage& access, uint32_t& added);
    Distance* FindDistance(const CIRMemoryMessage& access, const SIRSource& base, CIRBuilder& ir);
    void Read(const CIRMemoryMessage& access, const Distance& distance, uint32_t added, CIRBuilder& ir);
    void Write(const CIRMemoryMessage& access, Distance& distance, uint32_t added, CIRBuilder& ir);
    void Halve(const CIRMemoryMessage& access, uint32_t reg, uint32_t (&halves)[2], CIRBuilder& ir);

    const SArrayRoom room_;
    uint32_t array_ = 0;     // the first register
    uint32_t registers_ = 0; // and how many there are
    uint32_t start_ = 0;     // holds the address where the thread's arrays begin, in the function at hand
    KnownBases bases_;
    HashMap<uint32_t, Distance> distances_; // in the block at hand, by the register that they come from
};

} // namespace OXA
