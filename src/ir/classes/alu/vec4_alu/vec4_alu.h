// Vec4Alu: arithmetic, logic and conversions on vectors of four components, in the align16
// form of the native code. A register holds the vectors of two vertices.
//
// An operation is a row in each of these tables: its properties in ir/opcodes/vec4_alu.def, its operands
// in vec4_alu.cpp, its native code in emission.cpp or in the table that both paths share, its value in
// alu/fold. A generation that does an operation another way has a class of its own, whose tables are asked
// first.
#pragma once

#include "ir/classes/alu/alu.h"

namespace OXA {

class CIRVec4Alu : public CIRAlu
{
public:
    CIRVec4Alu(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRAlu(home, IRKind::Vec4Alu, opcode, width)
    {
    }

    bool IsHoistable() const override { return !IsImmediateLoad() && CIRInstruction::IsHoistable(); }
    bool IsOrdinaryComputation() const override;
    bool IsScratchDestination(uint32_t destination) const override;
    bool AllowsWriteMaskNarrowing(uint32_t destination, bool force) const override;
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
};

class CIRVec4AluFamAB : public CIRVec4Alu
{
public:
    using CIRVec4Alu::CIRVec4Alu;
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;
};

// The multiplier reads other types, which takes copies, and moves convert 16-bit floats.
class CIRVec4AluFamC : public CIRVec4AluFamAB
{
public:
    using CIRVec4AluFamAB::CIRVec4AluFamAB;
    ErrorCode Initialize(const SIRArguments& arguments);

    bool RequiresDistinctDestination() const override;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;
};

// Quotients and roots of 64-bit floats have a class of their own.
IRCreateFunction CreateVec4Alu;

} // namespace OXA
