// Replaces instructions by fewer or cheaper ones that compute the same. The rules stand in files by what they
// look at, see rules.h.
#pragma once

#include "passes/analysis/remove_dead_code.h"
#include "support/bit_set.h"

namespace OXA {

struct RewriteRule;

// The pipeline rewrites three times. Some rules wait until others have seen the program.
enum class RewriteRound : uint8_t
{
    First,
    Second,
    Last, // what the precision of registers allows
};

class CRewritePass : public CTidyPass
{
public:
    CRewritePass(CIRProgram& program, RewriteRound round, bool mayUseSampleAsColor = false)
        : CTidyPass(program), mayUseSampleAsColor(mayUseSampleAsColor), round_(round)
    {
    }

    using CPass::Check;

    // In a pixel shader that is little more than one sample, the sampler may write to the target itself.
    const bool mayUseSampleAsColor;

    // Set where a rule may have made computations the same as others.
    bool foundEqualValues = false;

    // Whether an instruction's result may differ in the last bits. Never where the program asks for exact
    // results, nor where a message depends on them.
    bool MayRound(const CIRInstruction& ir) const;

private:
    void VisitProgram() override;
    void VisitBlock(CBasicBlock& block) override;
    bool Visit(CIRInstruction& ir) override;

    bool IsOn(const RewriteRule& rule) const;
    ErrorCode IndexRules();
    bool ApplyRules(CIRInstruction& ir);
    ErrorCode PinDefinitions();

    struct IndexedRule
    {
        const RewriteRule* rule;
        uint32_t next; // for the same opcode, counted from 1
    };
    const RewriteRound round_;
    Array<IndexedRule> rules_;
    Array<uint32_t> firstRules_; // by opcode, counted from 1
    CDynamicBitSet pinned_;      // registers that keep their values to the bit
    uint32_t rewritesLeft_ = 0;  // in this block
};

} // namespace OXA
