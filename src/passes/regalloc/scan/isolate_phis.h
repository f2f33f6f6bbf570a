// Takes phis apart from the rest of the program: each gets registers of its own, which copies fill at
// the ends of its predecessors and read behind it. None of them is alive while another one of the same merge
// is, so an allocator may give them one register; most copies then become idle. There is none where a value
// plainly meets no other one of its merge.
#pragma once

#include "passes/base/pass.h"
#include "passes/regalloc/scan/merge_webs.h"

namespace OXA {

class CIRSubroutine;
class CIRPhi;

// Jumps that start the next round of a loop land on its end, past whatever would stand in front of that.
bool IsBareLoopEnd(const CBasicBlock& block);

// The block that all channels come from; null where they have several ways.
const CBasicBlock* FindOnlyPredecessor(const CBasicBlock& block);

// How many channels the copies for a merge write.
uint32_t CopyWidth(const CIRProgram& program, const CIRInstruction& phi);

class CIsolatePhisPass : public CPass
{
public:
    using CPass::CPass;

private:
    struct SCopy
    {
        CBasicBlock* block;
        uint32_t to;
        uint32_t from;
    };

    // A source of a phi that needs a copy.
    struct SValueApart
    {
        const CIRPhi* phi;
        uint32_t source;
        uint32_t value;
        uint32_t copy; // the register that the phi reads instead
    };

    SValidAnalyses Keeps() const override
    {
        // Functions kept results for callers that may not want them.
        const bool isAllNeeded = program.functions.Size() == 1 && !passesMergesBy_;
        return {.dominators = true, .regions = true, .allNeeded = isAllNeeded};
    }
    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
    void NoteInstructions(CBasicBlock& block);
    CBasicBlock* FindBlockAhead(const CIRPhi& phi, uint32_t value) const;
    bool CopyAheadOf(CBasicBlock& block);
    static bool HoldsSharedData(const CIRInstruction& ir);
    void MarkArgumentsForAll(const CIRFunction& function);
    void MarkMergesOf(const CIRInstruction& value);
    bool LeavesLoopInParts(const CIRInstruction& ir) const;
    void CopyFlags(CIRInstruction& ir);
    void FindValuesApart(CIRPhi& phi, CMergeWebs& webs);
    static bool LeavesBehind(const SValueApart& before, const SValueApart& value);
    static bool KeepsPlace(const CIRPhi& phi, const CMergeWebs& webs);
    void Isolate(CIRPhi& phi, std::span<SValueApart> apart, const CMergeWebs& webs);
    void VisitCalls(const CIRFunction& function);
    // The values that a call brings to the merges where its function starts.
    void IsolateArguments(CIRSubroutine& call, const CIRFunction& callee);
    void CopyResults(const CIRSubroutine& call, const CIRFunction& callee);
    void CopyAtEnd(const CIRPhi& phi, const SCopy& copy);
    void MergeAtPhi(const CIRPhi& phi, const SCopy& copy);
    // The new register holds what the old one does, or the other way round.
    void InsertCopy(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                    uint32_t from);
    CIRInstruction* FindPlaceBehindPhis(const CBasicBlock& block);

    CMergeWebs::SReads reads_;
    Array<CIRInstruction*> flagWriters_; // that keep the flags of some channels; without copies
    const CIRInstruction* copiedPhi_ = nullptr;
    const CIRInstruction* lastCopy_ = nullptr; // for it
    CIRInstruction* behindPhis_ = nullptr;     // of the block where somebody asked last
    Array<SCopy> copies_;                      // that are still to come
    Array<SValueApart> apart_;                 // in the order of their phis
    bool passesMergesBy_ = false; // copies read what others merge, which may have no other reader
};

} // namespace OXA
