// Takes head merges apart from the rest of the program: each gets registers of its own, which copies fill at
// the ends of its predecessors and read behind it. None of them is alive while another one of the same merge
// is, so an allocator may give them one register; most copies then become idle.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRKind5Instruction;

class CIsolateHeadsPass : public CPass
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

    void VisitFunction(CIRFunction& function) override;
    bool HoldsSharedData(const CIRInstruction& head) const;
    bool LeavesLoopInParts(const CIRInstruction& ir) const;
    void CopyFlags(CIRInstruction& ir);
    void Isolate(CIRKind36Instruction& head);
    // The values that a call brings to the merges where its function starts.
    void IsolateArguments(CIRKind5Instruction& call, const CIRFunction& callee);
    void CopyResults(const CIRKind5Instruction& call, const CIRFunction& callee);
    void CopyAtEnd(const CIRKind36Instruction& head, const SCopy& copy);
    void MergeAtHead(const CIRKind36Instruction& head, const SCopy& copy);
    uint32_t CopyWidth(const CIRInstruction& head) const;
    // The new register holds what the old one does, or the other way round.
    void InsertCopy(const CIRInstruction& head, CBasicBlock& block, CIRInstruction* place, uint32_t to,
                    uint32_t from);

    Array<SCopy> copies_; // that are still to come
};

} // namespace OXA
