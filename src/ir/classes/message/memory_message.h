// MemoryMessage: what compute programs read, write and change in memory. Translators make general
// forms, which a later step replaces by those that the hardware has; only these have native code.
//
// Sources are the header, if there is one, the binding-table index, the address and the data. Destinations
// are the answer and the payload; a general read has one for each channel instead.
#pragma once

#include "ir/classes/factories.h"
#include "ir/classes/message/surface_forms.h"
#include "ir/message.h"

#include "il_tokens.h"

namespace OXA {

struct MemoryAccess
{
    uint8_t components = kAllComponents; // dwords that each lane reads or writes
    uint8_t elementBytes = 4;            // or one element of 1, 2 or 4 bytes
    bool hasHeader = false;              // where an opcode leaves the choice
    bool isAligned = false;              // the address is a multiple of four for certain
    bool isSingleLane = false;           // one lane acts for all: a pass summed up what they asked for
    // PrivateMemory: arrays that each lane has for itself, and that no other access reaches. SharedMemory:
    // that of the thread group.
    ILRegister memory = ILRegister::Pointer;
    bool isPredicated = false;
    bool isPredicateInverse = false;
    PredicateControl predicate = PredicateControl::Normal;
};

class CIRMemoryMessage : public CIRMessage
{
public:
    CIRMemoryMessage(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments);
    ErrorCode Initialize(const SIRArguments&);

    MemoryAccess access;
    const SurfaceForm& Form() const { return SurfaceFormOf(opcode); }
    // Not yet in the hardware's form.
    bool IsGeneral() const { return IsAlignableAccess(); }
    bool HasHeaderSource() const;
    uint32_t BindingSource() const { return HasHeaderSource(); }
    uint32_t AddressSource() const { return BindingSource() + 1; }
    uint32_t FirstDataSource() const { return AddressSource() + FormOf(Form().address).sources; }
    uint32_t RegistersPerValue() const { return width > 8 ? width / 8 : 1; }
    // Values that are sent behind the address.
    uint32_t DataCount() const;
    // Some messages serve eight lanes at a time, so that wider instructions send several.
    bool IsSentInHalves() const;
    // Whether a message has room for the terms of a composite address, and for bytes that are added to it.
    bool HasRoomForTerms(uint32_t added) const;
    // Whether every lane's address is a multiple of four, if only these registers may hold other values.
    static constexpr uint32_t kAlignment = 4;
    bool IsAligned(const CDynamicBitSet& unaligned) const;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    IRDataType GetSourceDataType(uint32_t source) const override;
    bool IsScratchDestination(uint32_t destination) const override
    {
        return !IsGeneral() && destination + 1 == DestinationCount();
    }
    uint32_t GetElementBytes() const override { return access.elementBytes; }
    uint8_t GetResultChannels() const override;
    void SetResultChannels(uint8_t channels) override { access.components = channels; }

    uint32_t GetHeaderRegisterCount() const override { return !IsGeneral() && HasHeaderSource(); }
    ILRegister GetResourceKind() const override { return ILRegister::Pointer; }
    bool HasDynamicDescriptor() const override { return !Source(BindingSource()).isImmediate; }
    bool IsPredicated() const override { return access.isPredicated; }
    bool GetPredicateInverse() const override { return access.isPredicateInverse; }
    void SetPredicateInverse(bool inverse, uint32_t) override { access.isPredicateInverse = inverse; }
    void RecordFeatures(CIRFeatures& features) const override;
    void NarrowOperands() override;
    // A constant needs no register in the payload.
    ErrorCode Fold(SIRFolding& folding) override;

    bool NeedsTiedSources() const override { return !IsGeneral() || CIRMessage::NeedsTiedSources(); }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;

private:
    void LayOutRegisters();
};

// The header of a message is no value of the channels.
inline uint32_t FirstValueSource(const CIRInstruction& ir)
{
    return ir.kind == IRKind::MemoryMessage ? As<CIRMemoryMessage>(ir).BindingSource() : 0;
}

} // namespace OXA
