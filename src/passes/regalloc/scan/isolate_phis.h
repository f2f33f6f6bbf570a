// Takes phis apart from the rest of the program: each gets registers of its own, which copies fill at
// the ends of its predecessors and read behind it. No two registers of a phi are alive at the same time, so
// an allocator may make them one; most copies then become idle. Values that can share a register with the phi
// anyway (see CMergeWebs) get no copy.
#pragma once

#include "passes/base/pass.h"
#include "passes/regalloc/scan/copy_room.h"
#include "passes/regalloc/scan/merge_webs.h"
#include "support/hash_map.h"

namespace OXA {

class CIRSubroutine;
class CIRPhi;

// Whether a loop's end has no place for copies: jumps to the next round would land behind them.
bool IsBareLoopEnd(const CBasicBlock& block);

// The block that all channels come from; null where they have several ways.
const CBasicBlock* FindOnlyPredecessor(const CBasicBlock& block);

// How many channels the copies for a phi write.
uint32_t CopyWidth(const CIRProgram& program, const CIRInstruction& phi);

class CIsolatePhisPass : public CPass
{
public:
    // A thread has so many registers.
    CIsolatePhisPass(CIRProgram& program, uint32_t registers) : CPass(program), room_(program, registers) {}

private:
    struct SCopy
    {
        CBasicBlock* block;
        uint32_t to;
        uint32_t from;
    };

    // A way on which a phi needs a copy, and those behind it that the same copy serves.
    struct SValueApart
    {
        const CIRPhi* phi;
        uint32_t way;
        uint32_t last;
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
    CIRPhi* FindMergedArm(const CIRPhi& phi, const SIRSource& source, const CBasicBlock& ahead) const;
    void ReadCopy(CIRPhi& phi, uint32_t value, uint32_t copy);
    static bool HoldsSharedData(const CIRInstruction& ir);
    static bool IsNeededElsewhere(const CIRInstruction& phi);
    bool ReadsWaitingChannels(const CIRInstruction& user, uint32_t reg) const;
    void MarkArgumentsForAll(const CIRFunction& function);
    void MarkMergesOf(const CIRInstruction& value);
    bool LeavesLoopInParts(const CIRInstruction& ir) const;
    void CopyFlags(CIRInstruction& ir);
    void FindValuesApart(CIRPhi& phi, CMergeWebs& webs);
    static bool SharesCopy(const SValueApart& before, const SValueApart& value);
    static bool KeepsPlace(const CIRPhi& phi, const CMergeWebs& webs);
    void Isolate(CIRPhi& phi, std::span<SValueApart> apart, const CMergeWebs& webs);
    // Inserts the copies that a phi needs on these ways, and lets it read them.
    void CopyOnWays(CIRPhi& phi, std::span<SValueApart> apart, const CMergeWebs& webs);
    void VisitCalls(const CIRFunction& function);
    // Copies the arguments of a call for the phis at the start of its function.
    void IsolateArguments(CIRSubroutine& call, const CIRFunction& callee);
    void CopyResults(const CIRSubroutine& call, const CIRFunction& callee);
    void CopyAtEnd(const CIRPhi& phi, const SCopy& copy);
    void MergeAtPhi(const CIRPhi& phi, const SCopy& copy);
    bool OnlyFeedsPhis(uint32_t constant);
    void LoadForPhi(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                    uint32_t constant);
    void DeclareForPhi(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                       IROpcode opcode);
    // Copies a value to a register of the phi, or from there.
    void InsertCopy(const CIRInstruction& phi, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                    uint32_t from);
    CIRInstruction* FindPlaceBehindPhis(const CBasicBlock& block);

    CMergeWebs::SReads reads_;
    CCopyRoom room_;
    Array<CIRInstruction*> flagWriters_; // that keep the flags of some channels; no copies among them
    const CIRInstruction* copiedPhi_ = nullptr;
    const CIRInstruction* lastCopy_ = nullptr; // for that phi
    CIRInstruction* behindPhis_ = nullptr;     // where FindPlaceBehindPhis found its last place
    Array<uint32_t> constants_;                // registers whose loads the copies repeat
    HashMap<uint32_t, bool> onlyFeedPhis_;     // by the registers of constants
    Array<SCopy> copies_;                      // still to be inserted
    Array<SValueApart> apart_;                 // in the order of their phis
    Array<SIRSource> ways_;                    // of the phi at hand
    bool passesMergesBy_ = false; // copies read a phi's sources, not its result, which may lose its readers
};

} // namespace OXA
