// FieldWrite: a copy of a register in which one field of one dword is new. Stages fill message
// headers with it.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

struct SRegisterField
{
    uint32_t dword = 0;
    uint32_t firstBit = 0;
    uint32_t bits = 32;
    uint32_t value = 0; // of FieldWriteImmediate
    // FieldWriteRegister: the value lies four dwords further, with the second object.
    bool readsSecondHalf = false;

    bool operator==(const SRegisterField&) const = default;
};

class CIRFieldWrite : public CIRInstruction
{
public:
    CIRFieldWrite(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::FieldWrite, opcode, width)
    {
    }
    // Source 0 is the register that changes, and the argument `registers` its size. For FieldWriteRegister
    // the value is the component that source 1's swizzle puts first.
    ErrorCode Initialize(const SIRArguments& arguments);

    SRegisterField field;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    bool NeedsTiedSources() const override { return true; }
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;
    uint32_t GetDestinationFootprint(uint32_t, uint32_t) const override { return Footprint::kWhole; }

    void Emit(EmitContext& code) override;
};

} // namespace OXA
