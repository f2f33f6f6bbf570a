// Finds out from where to where each register of a program holds a value.
#pragma once

#include "passes/regalloc/joined_registers.h"
#include "passes/regalloc/live_ranges.h"
#include "passes/regalloc/waiting_registers.h"
#include "support/hash_map.h"
#include "support/word_set.h"

namespace OXA {

class CBasicBlock;
class CIRFunction;

// Whether some code may find what it wrote the last time: in loops, behind jumps back and in functions.
bool RunsAgain(const CIRProgram& program);

class CRangeBuilder
{
public:
    // Where channels wait, also notes how long they need their registers, so that other code spares these.
    CRangeBuilder(const CIRProgram& program, CLiveRanges& ranges, bool channelsWait)
        : program_(program), ranges_(ranges), channelsWait_(channelsWait)
    {
    }

    // Needs the live registers, unless there is only one block. Numbers the instructions. What callers
    // keep across a call is alive in all that it runs.
    ErrorCode Run();

private:
    static constexpr uint32_t kNone = CLiveRanges::kNone;

    uint32_t ClassOf(uint32_t reg) const { return joined_.ClassOf(reg); }
    // A call whose function is being visited.
    struct SOpenCall
    {
        CIRInstruction* ir;
        Array<SetWord> live; // behind it
    };

    void VisitFunction(const CIRFunction& function);
    void NoteCode(const CIRFunction& function);
    const CBasicBlock* Enter(const CIRFunction& function);
    void LeaveCallee(const CIRFunction& callee, const WordSet& behind);
    CIRInstruction* VisitUpToCall(const CBasicBlock& block, CIRInstruction* last);
    void MoveTo(const SWaitingPlace* places);
    void EnterBlock(const CBasicBlock& block);
    void Arrive();
    void Visit(CIRInstruction& ir);
    template <bool isCopy>
    void VisitSimple(const CIRInstruction& ir);
    bool VisitSteps(const CIRInstruction& ir);
    void NoteFillings(const CIRInstruction& message);
    void VisitDestinations(const CIRInstruction& ir, int32_t start, bool hasTies);
    void VisitCall(const CIRInstruction& ir, const CIRFunction& callee, int32_t start);
    void VisitSources(const CIRInstruction& ir, int32_t start, bool hasTies, bool writesFlagsOnly);
    uint32_t TieOf(const CIRInstruction& ir, const SIRTie& tie, uint32_t destination, uint32_t part) const;

    const CIRProgram& program_;
    CLiveRanges& ranges_;
    const bool channelsWait_;
    ErrorCode status_ = ErrorCode::Success;

    HashMap<const CIRFunction*, bool> visited_;
    int32_t position_ = 0; // behind the instruction at hand
    WorkingSet live_;      // there, by the register that stands for a class
    WorkingSet arriving_;
    CJoinedRegisters joined_;
    CWaitingRegisters waiting_;
    Array<int32_t> waitsUntil_; // by register
};

} // namespace OXA
