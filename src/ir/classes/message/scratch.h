// Scratch: spills registers to the thread's own memory and fills others from there. The
// translators make them for the register allocators.
//
// A register takes one place of 32 bytes, where every channel has its own 32 bits: so a spill in a
// branch leaves the other channels alone. 16-bit values of 16 channels take two places.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

// How the registers lie in the messages.
enum class ScratchForm : uint8_t
{
    Whole,     // as they are
    Halves,    // vec4 values of one object, which fill half a register each
    Words,     // 16-bit values of 8 channels
    WideWords, // 16-bit values of 16 channels
    Qwords,    // 64-bit values: of eight channels the lower halves, then the upper ones
};

class CIRScratch : public CIRMessage
{
public:
    CIRScratch(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments)
        : CIRMessage(home, IRKind::Scratch, opcode, width), data(arguments.data)
    {
    }
    // Sources: the message header; for a spill the registers; the place, an immediate. The argument
    // `registers` is the size of the header, `blockRegisters` counts what moves.
    ErrorCode Initialize(const SIRArguments& arguments);

    const IRDataType data; // Bits16, Bits32 or Bits64
    ScratchForm form = ScratchForm::Whole;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsWideData() const override { return data == IRDataType::Bits64; }
    IRDataType GetSourceDataType(uint32_t source) const override;
    IRDataType GetDestinationDataType(uint32_t destination) const override;

    // The scratch destination of a fill takes what is still to be unpacked, that of a spill is the
    // message.
    bool IsScratchDestination(uint32_t destination) const override { return IsSpill() || destination != 0; }
    uint32_t GetHeaderRegisterCount() const override { return 1; }
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    bool NeedsTiedSources() const override { return false; }
    bool AcceptsElementSources() const override { return false; }

    // One register of 64-bit values belongs to no channel in particular.
    bool IsLoneQword() const { return data == IRDataType::Bits64 && form == ScratchForm::Whole; }

    // Of the first register that moves; the others follow at these distances.
    uint32_t Place() const { return Source(SourceCount() - 1).Immediate(); }
    uint32_t PlacesPerRegister() const { return form == ScratchForm::WideWords ? 2 : 1; }

    void Emit(EmitContext& code) override;
};

} // namespace OXA
