// Computes equal values once: an instruction whose value an earlier one left in a register goes, and its
// users read that register. Moves go the same way.
#pragma once

#include "passes/analysis/value_sections.h"
#include "passes/base/pass.h"

namespace OXA {

// Instructions by the hash of their value. Newer ones hide older ones until they are taken back.
class CValueTable
{
public:
    ErrorCode Reset(uint32_t instructions);
    ErrorCode Add(CIRInstruction& instruction, uint32_t hash);
    // The newest one that computes the same, unless it is far away.
    CIRInstruction* Find(const CIRInstruction& instruction, uint32_t hash, bool exactTypes) const;

    uint32_t Size() const { return values_.Size(); }
    void ShrinkTo(uint32_t size);

private:
    struct Value
    {
        CIRInstruction* instruction;
        uint32_t hash;
        uint32_t older; // of the same bucket; counted from 1
    };
    uint32_t& Bucket(uint32_t hash) const { return buckets_[hash & (buckets_.Size() - 1)]; }

    Array<uint32_t> buckets_;
    Array<Value> values_;
};

enum class ValueScope : uint8_t
{
    Program,
    Block, // only constants, and only within their blocks; moves stay
};

class CValueNumberingPass : public CPass
{
public:
    explicit CValueNumberingPass(CIRProgram& program, ValueScope scope = ValueScope::Program);

private:
    void VisitFunction(CIRFunction& function) override;
    bool Visit(CIRInstruction& ir) override;

    bool IsAvailable(const CIRInstruction& earlier, const CIRInstruction& ir) const;
    bool ReplaceMove(CIRInstruction& move);
    bool ReplacePhi(CIRInstruction& phi);
    void ReplacePhisOfLoops(const CFlowGraph& graph);
    bool ReplaceBy(const CIRInstruction& earlier, CIRInstruction& ir);

    ErrorCode MergeCounters(CBasicBlock& header);
    const CIRInstruction* FindStep(const CIRPhi& merge, uint32_t loopDepth) const;
    bool IsComputedBefore(const SIRSource& source, uint32_t loopDepth) const;

    const ValueScope scope_;
    const bool exactTypes_;
    CValueTable values_;
    Array<uint32_t> valuesAtEnd_; // size of the table behind each block, by the block's number
    CValueSections sections_;
};

} // namespace OXA
