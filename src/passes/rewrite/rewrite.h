// Replaces instructions by fewer or cheaper ones that compute the same. The rules stand in the table of
// constant_folding.cpp, one row each; rules.h tells how to write one.
#pragma once

#include "passes/analysis/remove_dead_code.h"
#include "support/bit_set.h"

namespace OXA {

struct SFoldingRule;

// The pipeline folds three times. Some rules wait until others have seen the program.
enum class FoldingRound : uint8_t
{
    First,
    Second,
    Last, // what the precision of registers allows
};

class CRewritePass : public CTidyPass
{
public:
    CRewritePass(CIRProgram& program, FoldingRound round) : CTidyPass(program), round_(round) {}

    // --- For the rules. Whatever they change counts as changes of the pass.
    using CPass::Check;

    // Not so for instructions that must stay exact, and for those whose results somebody wants as they are.
    bool MayRewrite(const CIRInstruction& ir) const;

    // The new instruction takes the place of the old one, and is looked at next. Like all that take an
    // instruction, this reports an empty one as a lack of memory.
    bool Replace(CIRInstruction& ir, RefPtr<CIRInstruction> replacement);
    bool InsertBefore(CIRInstruction& place, RefPtr<CIRInstruction> added);
    bool InsertAfter(CIRInstruction& place, RefPtr<CIRInstruction> added);
    void Remove(CIRInstruction& ir);
    // Every user reads the other register instead.
    bool Rename(uint32_t oldRegister, uint32_t newRegister);
    void SetSource(CIRInstruction& ir, uint32_t index, const SIRSource& source);
    uint32_t NewRegister(uint32_t count = 1);

    // For a rule that changed instructions in front of the one it was given.
    void RevisitBlock() { revisitsBlock_ = true; }

private:
    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
    void VisitBlock(CBasicBlock& block) override;
    void FoldBlock(CBasicBlock& block);
    bool Visit(CIRInstruction& ir) override;

    void SelectRules();
    ErrorCode PinDefinitions(const CFlowGraph& graph);

    const FoldingRound round_;
    Array<const SFoldingRule*> rules_; // that apply in this round of this compile
    CDynamicBitSet pinned_;            // registers that keep their values
    CBasicBlock* block_ = nullptr;     // that is visited
    bool revisitsBlock_ = false;
};

} // namespace OXA
