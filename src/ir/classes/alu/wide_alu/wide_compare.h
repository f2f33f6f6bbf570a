// Compares of 64-bit values: Vec4Compare on the vec4 path, ScalarCompare on the scalar one. With the argument
// `writesRegister` a destination receives masks of 32 bits.
#pragma once

#include "ir/classes/alu/scalar_compare.h"

namespace OXA {

// A vertex has two values. The first one decides about the flag and the mask of component x, the second one
// about those of y; masks of z and w repeat them.
class CIRVec4WideCompare : public CIRCompare
{
public:
    CIRVec4WideCompare(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments)
        : CIRCompare(home, IRKind::Vec4Compare, opcode, width), hasResult_(arguments.writesRegister)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override
    {
        return GetComparison() == other.GetComparison();
    }
    bool IsScratchDestination(uint32_t destination) const override
    {
        return destination < DestinationCount() && destination >= hasResult_;
    }
    bool AllowsWriteMaskNarrowing(uint32_t, bool) const override { return false; }
    // Vertices are compared one after the other.
    bool RequiresDistinctDestination() const override { return true; }
    void Emit(EmitContext& code) override;

private:
    bool hasResult_;
};

class CIRScalarWideCompare : public CIRScalarCompare
{
public:
    using CIRScalarCompare::CIRScalarCompare;
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    // The mask is cleared before the sources are read.
    bool RequiresDistinctDestination() const override { return true; }
    bool HasRegisterAccessRecord() const override { return true; }
    void Emit(EmitContext& code) override;
};

} // namespace OXA
