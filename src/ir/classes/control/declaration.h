// Declaration: names a register that the program receives or defines outside the
// instruction stream, so that passes see a definition for it. Emits nothing.
#pragma once

#include "ir/classes/factories.h"
#include "ir/payload_kinds.h"

namespace OXA {

class CIRDeclaration : public CIRInstruction
{
public:
    CIRDeclaration(const SIRHome& home, IROpcode opcode, uint32_t, const SIRArguments&)
        : CIRInstruction(home, IRKind::Declaration, opcode, 0)
    {
    }
    // The argument `registers` is the size of what is declared.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext&) override {}
    // Nothing is written, so that the register may become any other one.
    uint32_t GetDestinationFootprint(uint32_t, uint32_t) const override { return Footprint::kNone; }
    ErrorCode AddDestinationsToSet(uint32_t, CDynamicBitSet&, bool&) const override
    {
        return ErrorCode::Success;
    }
};

IRCreateFunction CreateDeclaration;

// A register of the thread's payload.
class CIRPayloadDeclaration : public CIRDeclaration
{
public:
    using CIRDeclaration::CIRDeclaration;

    PayloadKind payloadKind = PayloadKind::None;
    uint32_t index = 0; // among the registers of that kind
    uint32_t argument = 0;
    bool holdsSeveral = false; // of which the index names the first
    uint8_t multiples = 0;     // a bit for each dword that is surely a multiple of four

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
};

} // namespace OXA
