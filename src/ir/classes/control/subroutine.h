// Subroutine: calls and returns, and jumps whose target no structure gives. A return address
// takes two dwords: the address and the channels that called. It lies in a register that the program
// set aside for the function, or on the return stack.
#pragma once

#include "ir/classes/factories.h"
#include "ir/operand_layout.h"

namespace OXA {

class EmitContext;
struct NativeOperand;

// The run of registers that holds the return stack and, in its first word, where the stack ends.
constexpr SIRSpan kReturnStack = Values(9);
// What LayOutOperands must take for a value, because at width 4 a register holds two IR registers.
constexpr uint32_t ReturnStackUnits(uint32_t width) { return width == 4 ? 2 : 1; }

// Stands where calls and returns name the element of the register that holds the return address.
constexpr uint32_t kOnReturnStack = 0xFFFFFFFF;

class CIRSubroutine : public CIRInstruction
{
public:
    CIRSubroutine(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::Subroutine, opcode, width)
    {
    }
    // The argument `registers` is the size of the address that an interface call reads.
    ErrorCode Initialize(const SIRArguments& arguments);

    uint32_t function = 0;     // its number in the input program
    uint32_t site = 0;         // among the calls of the function: the source of its phis
    uint32_t firstResult = 0;  // of the registers that take the function's outputs
    uint32_t jumpDistance = 0; // instructions that the return of an interface body skips
    // The function table of each body that an interface call may reach. They stay the caller's, too.
    const uint32_t* tables = nullptr;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsScratchDestination(uint32_t destination) const override;
    // The bodies that an interface call may reach. They stay the caller's.
    ErrorCode SetJumpTable(uint32_t count, const uint32_t* callees) override;
    std::span<const uint32_t> GetJumpTable() const override { return callees_; }
    void SetJumpDistance(uint32_t instructions) override { jumpDistance = instructions; }
    ErrorCode Fold(SIRFolding& propagation) override;
    void Emit(EmitContext& code) override;

private:
    void EmitCall(EmitContext& code) const;
    void EmitReturn(EmitContext& code) const;
    void EmitInterfaceCall(EmitContext& code) const;
    void EmitBodyJumps(EmitContext& code) const;
    void EmitInterfaceBody(EmitContext& code) const;
    void EmitInterfaceReturn(EmitContext& code) const;

    std::span<const uint32_t> callees_;
};

// Where the channels of a call come together again, and where a function starts.
void EmitReturnPoint(EmitContext& code);
// The label is the function's.
void EmitCallThroughRegister(EmitContext& code, const NativeOperand& returnAddress, uint32_t label);

} // namespace OXA
