// Computes what a loop doesn't change once, in front of it, as long as there are registers for the results.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

// Needs the versions of accesses to memory.
class CHoistFromLoopsPass : public CPass
{
public:
    // The spare registers are those that the program leaves free anyway.
    CHoistFromLoopsPass(CIRProgram& program, uint32_t spareRegisters)
        : CPass(program), spareRegisters_(spareRegisters)
    {
    }

private:
    struct Loop
    {
        uint32_t before = 0;    // the block that opens it: an index into the code
        uint32_t registers = 0; // that hoisted values take in it
        bool isMarked = false;  // what it computes can depend on a mode that it sets
    };

    SValidAnalyses Keeps() const override
    {
        return {.dominators = true, .regions = true, .accessVersions = true, .allNeeded = true};
    }
    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
    void HoistFrom(const Loop& loop, uint32_t last);
    void HoistFrom(CBasicBlock& block, const Loop& loop, uint32_t last);
    void NumberAnew(CIRInstruction& ir, uint32_t index);
    uint32_t CountAdded(const CIRInstruction& ir, const Loop& loop, uint32_t last) const;
    bool OnlyFeedsMerges(const CIRInstruction& ir) const;
    bool MayHoist(const CIRInstruction& ir, const Loop& loop, uint32_t last) const;
    const CIRInstruction* DefinitionInside(uint32_t reg, const Loop& loop, uint32_t last) const;
    std::optional<uint32_t> FindInFront(const CIRInstruction& reader, uint32_t reg, const Loop& loop,
                                        uint32_t last) const;

    const uint32_t spareRegisters_;
    std::span<CBasicBlock* const> blocks_; // by number, in the order of the code
    Array<uint32_t> ends_;                 // last block of a finished loop, by the one that opens it; 0: none
    Array<Loop> loops_;                    // those around the block at hand
    CDynamicBitSet hoisted_;               // results that the loops around them count already
};

} // namespace OXA
