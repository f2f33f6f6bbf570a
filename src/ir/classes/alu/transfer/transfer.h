// Transfer: copies, broadcasts and repacks registers, moves flags, reads and writes register
// arrays, and sends simple memory messages.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

class CIRTransfer;
class EmitContext;

// Makes the native instructions of an opcode; all of them stand in emitters.h.
using TransferEmitter = void(EmitContext& code, const CIRTransfer& ir);

// What copies and messages have beside their operands.
struct TransferAccess
{
    // Memory messages: what they access, and how.
    uint32_t resourceIndex = 0;
    uint32_t resourceSlot = 0;
    uint32_t component = 0;     // of a scattered read: dwords added to every offset
    uint32_t writesBefore = 0;  // to the arrays in scratch memory that it reads
    bool pairedOffsets = false; // each half of the register has its offset, whatever the mask

    bool readsDeclaredRegisters = false; // sources mean the values that the program starts with

    // Register arrays: one element in the low part of each dword. What is read has zeros above it.
    uint8_t elementBytes = 4;
    uint32_t arrayOffset = 0; // in bytes, from the array's first register

    bool operator==(const TransferAccess&) const = default;
};

// What a memory message reads. Two that agree in all but the position read at a known distance.
struct SReadAddress
{
    uint32_t resourceIndex = 0;
    uint32_t resourceSlot = 0;
    const SIRSource* offset = nullptr; // from a register; null: at the position alone
    const SIRSource* position = nullptr;
    uint32_t component = 0;
    const SIRSource* memory = nullptr; // its address, if it does not go through the binding table
    const SIRSource* index = nullptr;  // added to the entry of the binding table at run time
};

class CIRTransfer : public CIRMessage
{
    // Decides about the operands.
    struct Form
    {
        bool usesBindingTable : 1;
        bool hasDynamicIndex : 1;

        bool operator==(const Form&) const = default;
    };
    Form form_;

public:
    CIRTransfer(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments);
    ErrorCode Initialize(const SIRArguments& arguments);

    TransferAccess access;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    RefPtr<CIRInstruction> Widened() const override;
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    void Emit(EmitContext& code) override;
    ErrorCode Fold(SIRFolding& propagation) override;

    // A value that stays alive up to a place does so only while nothing passes that.
    bool IsFlowBoundary() const override
    {
        return opcode == IROpcode::KeepAlive || CIRMessage::IsFlowBoundary();
    }
    bool IsMovableWhole(bool allowFlagDestination) const override;
    // A copy is as wide as its value.
    bool IsWideData() const override { return DestinationCount() != 0 && Is64Bit(Destination(0).type); }
    bool RequiresDistinctDestination() const override;
    bool ReadsDeclaredRegisters() const override { return access.readsDeclaredRegisters; }
    bool IsScratchDestination(uint32_t destination) const override;
    IRDataType GetSourceDataType(uint32_t source) const override;
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;

    bool NeedsTiedSources() const override;
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;

    // Messages: the last destination is the payload.
    SReadAddress GetReadAddress() const;
    DataPortKind GetDataPort() const;
    bool HasFixedLastSources() const override;
    uint32_t GetHeaderRegisterCount() const override;
    ILRegister GetResourceKind() const override;
    uint32_t GetResourceIndex() const override { return access.resourceIndex; }
    uint32_t GetResourceSlot() const override { return access.resourceSlot; }
    bool UsesNoBindingTable() const override { return !form_.usesBindingTable; }
    uint32_t GetPayloadSourceIndex() const override { return SourceCount() - 1 - form_.hasDynamicIndex; }
    bool HasDynamicDescriptor() const override { return form_.hasDynamicIndex; }

private:
    ErrorCode LayOut(const SIROperandLayout& row, uint32_t registersPerValue = 1);
    ErrorCode LayOutList(const SIROperandLayout& row, uint32_t registersPerValue, uint32_t count);
    ErrorCode LayOutMessage(uint32_t registersPerValue);
    bool SendsOffsetsAsTheyAre() const;
};

} // namespace OXA
