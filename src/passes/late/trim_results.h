// Drops results of scalar instructions that nothing reads.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

class CIRSample;

// Surface reads change in the first round only: later passes count on the layout of their results. Samples
// keep the layout of theirs until the last round.
enum class TrimRound : uint8_t
{
    First,
    Second,
    Last,
};

// Reads of four channels whose splits use fewer ask for just those. Instructions with several
// destinations lose the unused ones.
class CTrimResultsPass : public CPass
{
public:
    CTrimResultsPass(CIRProgram& program, TrimRound round) : CPass(program), round_(round) {}

private:
    BlockOrder Order() const override { return BlockOrder::Backward; }
    bool Visit(CIRInstruction& ir) override;

    bool IsUnused(const SIRDestination& destination) const
    {
        return destination.IsRegister() && !chains.HasUses(destination.reg);
    }
    void DropDestination(CIRInstruction& ir, uint32_t index);
    bool DropUnusedDestinations(CIRInstruction& ir, uint32_t first, uint32_t end);
    bool TrimWideMultiply(CIRInstruction& ir);
    bool TrimMultiplyAdd(CIRInstruction& ir);
    bool TrimSeparateChannels(CIRInstruction& ir);

    // For instructions with one result, in which the channels lie one behind the other.
    bool TrimChannels(CIRInstruction& ir);
    bool TrimSample(CIRSample& sample);
    bool TrimSplits(CIRInstruction& ir, uint8_t read);
    uint8_t ChannelsRead(const CIRInstruction& ir) const;
    bool RemoveWithSplits(CIRInstruction& ir);
    bool WriteWithoutSplit(CIRInstruction& ir, CIRInstruction& split, uint32_t channel);

    const TrimRound round_;
};

} // namespace OXA
