// An instruction with whatever operands a test wants, for code that asks only the root's questions.
#pragma once

#include "ir/classes/factories.h"
#include "ir/type_codes.h"

namespace OXA::TestTools {

class PlainInstruction : public CIRInstruction
{
public:
    PlainInstruction(const SIRHome& home, IROpcode opcode, uint32_t width = 8)
        : CIRInstruction(home, TraitsOf(opcode).kind, opcode, width)
    {
    }

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override
    {
        return predicated == other.IsPredicated() && inverse == other.GetPredicateInverse() &&
               comparison == other.GetComparison();
    }
    bool IsPredicated() const override { return predicated; }
    void SetPredicated(bool present) override { predicated = present; }
    bool GetPredicateInverse() const override { return inverse; }
    void SetPredicateInverse(bool isInverse, uint32_t) override { inverse = isInverse; }
    Comparison GetComparison() const override { return comparison; }
    void SetComparison(Comparison wanted) override { comparison = wanted; }
    bool IsWideData() const override { return wide; }
    bool IsScratchDestination(uint32_t index) const override { return index == scratchDestination; }
    IRDataType GetDestinationDataType(uint32_t) const override { return type; }
    uint8_t GetResultChannels() const override { return resultChannels; }
    void SetResultChannels(uint8_t channels) override { resultChannels = channels; }

    bool predicated = false;
    bool inverse = false;
    Comparison comparison = Comparison::None;
    bool wide = false;
    uint32_t scratchDestination = ~0u;
    uint8_t resultChannels = 0;
    IRDataType type = IRDataType::None;
};

} // namespace OXA::TestTools
