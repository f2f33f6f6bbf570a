// Finds out which values are the same in all channels of a thread.
#pragma once

#include "ir/graph/instruction_index.h"
#include "passes/analysis/deciding_branches.h"
#include "passes/base/pass.h"

namespace OXA {

// A level says where a value, or the set of running channels, is the same for all: kUniform everywhere,
// kVarying nowhere, any other only as long as control flow stays with the block that has this place in
// reverse postorder. Fills the uniformity of instructions and the controlLevel of blocks, and marks in
// narrowingClass what might as well be computed for one channel only.
class CUniformValuesPass : public CPass
{
public:
    // Without marksClasses only what is uniform everywhere gets a mark.
    CUniformValuesPass(CIRProgram& program, bool marksClasses);

private:
    // As unsigned numbers: whatever constrains a value more is the larger one.
    using Level = uint32_t;
    static constexpr Level kEverywhere = static_cast<Level>(kUniform);
    static constexpr Level kNowhere = static_cast<Level>(kVarying);

    void VisitFunction(CIRFunction& function) override;
    void VisitBlock(CBasicBlock& block) override;
    bool Visit(CIRInstruction& ir) override;

    struct Loop
    {
        const CBasicBlock* header = nullptr; // of the innermost loop; null outside of loops
        const CBasicBlock* around = nullptr; // the header of the next loop outwards
        const CBasicBlock* start = nullptr;  // FindStart at the depth of the block
        bool isApart = false; // some loop around the block JumpsBackApart or has several entries
    };
    const CBasicBlock* BlockBefore(const CBasicBlock& block) const;
    void FindLoop(const CBasicBlock& block);
    ErrorCode FindLoopsWithSeveralEntries();
    Loop& LoopOf(const CBasicBlock& block) const { return loops_[block.order]; }
    // The block by which control entered the loop of this depth around the block: the last one that isn't
    // less deep, from each to the one before.
    const CBasicBlock& FindStart(const CBasicBlock& block, uint32_t depth) const;
    // Whether the innermost loop around `as` is around the block, too.
    bool IsInSameLoop(const CBasicBlock& block, const CBasicBlock& as) const;

    Level Settle(Level before, Level now);
    void SettleAsVarying(const CIRInstruction& ir);
    CBasicBlock& BlockOf(Level level) const { return *graph_->ForwardOrder()[level]; }
    bool Holds(Level level, const CBasicBlock& block) const;
    // Whether a subroutine has returned between the blocks. Channels that then miss a later call keep what an
    // earlier one computed.
    bool IsBehindReturn(const CBasicBlock& from, const CBasicBlock& block) const;
    Level Meet(Level a, Level b) const;
    Level MeetIn(const CBasicBlock& block, Level a, Level b) const;

    bool JumpsBackApart(const CBasicBlock& header) const;
    void FindIfApart(const CBasicBlock& block);
    Level FindControlLevel(const CBasicBlock& block) const;
    Level MeetBranches(const CBasicBlock& block, Level level) const;
    const CBasicBlock* FindLoopThatEnds(const CBasicBlock& block) const;

    bool IsVaryingByNature(const CIRInstruction& ir) const;
    bool IsSharedRead(const SIRSource& source) const;
    Level LevelOf(const CIRInstruction& definition, const CBasicBlock& user) const;
    Level MeetSources(const CIRInstruction& ir) const;
    Level MeetWays(const CIRPhi& head) const;
    uint8_t ChooseClass(const CIRInstruction& ir, Level level, Level ways) const;
    bool IsCarriedByLoop(const CIRInstruction& ir, Level ways) const;
    bool HoldsForUsers(const CIRInstruction& ir) const;

    const bool marksClasses_;
    const bool isVec4_;
    const uint32_t simdMode_;

    const CFlowGraph* graph_ = nullptr;
    CInstructionIndex open_; // instructions that don't vary by now: only these may change in further rounds
    CDecidingBranches decidingBranches_;
    Array<Level> branchLevels_; // by the place of the block in reverse postorder
    Array<Loop> loops_;         // by the same place
    // Where blocks stand, by their numbers, close together: the predecessors of a block may lie far apart.
    struct Place
    {
        uint32_t order = kNotNumbered; // until FindLoop comes to the block
        uint32_t depth = 0;            // of loops
    };
    Array<Place> places_;
    Array<const CBasicBlock*> returns_; // the last blocks of subroutines
    bool hasLoops_ = false;
    bool followsCode_ = false; // see BlockBefore
    uint32_t rounds_ = 0;
    bool isStable_ = false;
};

} // namespace OXA
