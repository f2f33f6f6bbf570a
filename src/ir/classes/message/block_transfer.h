// BlockTransfer: moves a block of memory to registers or back, whatever channels run. Linear blocks
// are values one after the other, each with an element for every channel; two-dimensional ones are rows of
// a surface.
//
// Sources are the offset in bytes (of a linear write: in 16 bytes), or x in bytes and y, or a 64-bit address;
// what is written; the entry of the binding table; and the thread's header. Reads return their values to
// destination 0. The last destination is the payload.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

#include "il_tokens.h"

#include <algorithm>
#include <bit>

namespace OXA {

class CIRBlockTransfer : public CIRMessage
{
public:
    CIRBlockTransfer(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments)
        : CIRMessage(home, IRKind::BlockTransfer, opcode, width), registersPerValue(arguments.registers)
    {
    }
    // The argument `blockRegisters` counts those of all values together. Elements of fewer bits than 32,
    // which `data` tells, have the low part of a dword there, and no gaps in memory.
    ErrorCode Initialize(const SIRArguments& arguments);

    const uint32_t registersPerValue;
    struct Block
    {
        // Of a two-dimensional one.
        uint16_t rowBytes = 0;
        uint16_t rows = 0;
        bool usesReadPort = false; // a read, on FamA and FamB

        // That a message has for it: rows begin where the next power of two allows.
        uint32_t Bytes() const { return std::max(std::bit_ceil(uint32_t{rowBytes}), 4u) * rows; }
    };
    Block block;

    uint32_t AddressCount() const;
    bool IsRead() const { return DestinationCount() == 2; }

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    // The entry of the binding table.
    ErrorCode Fold(SIRFolding& folding) override;
    bool IsScratchDestination(uint32_t destination) const override
    {
        return destination + 1 == DestinationCount();
    }
    uint32_t GetHeaderRegisterCount() const override { return 1; }
    // The entry of the binding table may be any.
    ILRegister GetResourceKind() const override { return ILRegister::Pointer; }
    // Answers fill whole registers, those of waiting channels too.
    uint32_t GetDestinationFootprint(uint32_t, uint32_t) const override { return Footprint::kWhole; }

    void Emit(EmitContext& code) override;
};

} // namespace OXA
