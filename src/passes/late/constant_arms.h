// Where one arm of a branch only loads constants or copies registers, all channels do so in front of it:
// those of the other arm write over the results. That arm then stands alone. Branches without any code go,
// and where they only leave a loop, that is done under their flag.
//
//     if; ...; r1 = a; else; r1 = 1; end-if
//     r1 = 1; if; ...; r1 = a; end-if
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// Runs when registers have their places: the chains are off.
class CConstantArmsPass : public CPass
{
public:
    using CPass::CPass;

private:
    static constexpr uint32_t kMostMoves = 2;

    // A register that a move fills, which the other arm has to write before it reads it.
    struct Filled
    {
        uint32_t reg;
        uint32_t footprint;
        bool isWritten;
    };
    struct Branch
    {
        uint32_t start;     // the block that it ends
        uint32_t otherwise; // the first one of the second arm; 0 as long as there is none
    };
    // Blocks by their place in the code.
    struct Arm
    {
        uint32_t first;
        uint32_t end;
    };

    void VisitFunction(CIRFunction& function) override;
    void Close(const Branch& branch, uint32_t end, CIRInstruction& endIf);
    bool Dissolve(const Branch& branch, CIRInstruction& endIf);
    void RunUnderFlag(CIRInstruction& ir, IROpcode opcode, const CIRInstruction& branch);
    void RemoveLast(uint32_t block);
    bool FindMoves(const Arm& arm);
    bool IsWrittenIn(const Arm& arm);
    bool Follow(const CIRInstruction& ir, bool isInBranch);
    void PutInFront(CBasicBlock& before);

    Array<CBasicBlock*> blocks_;
    Array<Branch> open_;
    Array<CIRInstruction*> moves_;   // of the arm that FindMoves looked at
    CIRInstruction* jump_ = nullptr; // behind them
    Array<Filled> filled_;           // by the moves
};

} // namespace OXA
