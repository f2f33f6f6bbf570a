// RegisterSplit: takes values apart that lie side by side in one run of registers.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class EmitContext;

// Adds no fields to the base class: opcode, width and operands decide how a split is emitted,
// which is why IsEquivalentTo has nothing further to compare.
class CIRRegisterSplit : public CIRInstruction
{
public:
    CIRRegisterSplit(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::RegisterSplit, opcode, width)
    {
    }
    // Has to succeed before the other methods are used, since the constructor ignores the
    // arguments and the operands they index are set up here. After a failure the spans are not
    // set.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsReorderable() const override { return !precise; }
    bool IsEquivalentTo(const CIRInstruction&) const override { return true; }
    void Emit(EmitContext& code) override;
    ErrorCode Fold(SIRFolding& propagation) override;

    bool IsMovableWhole(bool allowFlagDestination) const override;
    IRDataType GetSourceDataType(uint32_t source) const override;
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;

    bool NeedsTiedSources() const override;
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;

private:
    // The two halves share each register: sixteen channels side by side.
    bool SplitsPackedHalves() const
    {
        return opcode == IROpcode::RegisterSplitHalves && Source(0).halfStride;
    }
    void EmitPackedHalves(EmitContext& code) const;
    void EmitWideHalves(EmitContext& code) const;
    // The offset counts registers from the start of the source: with halves of two registers, part
    // 1 has offset 2.
    bool NeedsMove(uint32_t part, uint32_t offset) const;
    void EmitParts(EmitContext& code) const;
};

} // namespace OXA
