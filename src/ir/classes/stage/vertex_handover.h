// VertexHandover: names registers that a vertex thread hands over when it ends, so that their
// values stay alive until then. Emits nothing, so that no thread may end with it alone: those of programs
// without instructions send their vertices as all others do. FamA and FamB.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

class CIRVertexHandover : public CIRMessage
{
public:
    CIRVertexHandover(const SIRHome& home, IROpcode opcode, uint32_t, const SIRArguments&)
        : CIRMessage(home, IRKind::VertexHandover, opcode, 8)
    {
    }
    // The argument `sources` counts the registers, at most 15.
    ErrorCode Initialize(const SIRArguments& arguments);

    bool endOfThread = false; // the program's last one

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEndOfThread() const override { return endOfThread; }
    uint32_t GetHeaderRegisterCount() const override { return 1; }
    // Registers that hold one constant in all their components need not stay alive.
    ErrorCode Fold(SIRFolding& propagation) override;
    void Emit(EmitContext&) override {}
};

} // namespace OXA
