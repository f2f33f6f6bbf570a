// Arrays that lie in consecutive registers. The elements of one that all channels index alike, or one
// object of a vec4 program; where every channel has its own index, the transfer kind reads and writes.
//
// RegisterBlockCopy: a run of registers at a constant offset.
// ArrayElementRead: dwords of an array of handles, into a message header.
// IndexedArray: a vec4 element at a run-time index.
#pragma once

#include "ir/classes/factories.h"

namespace OXA {

class CIRRegisterBlockCopy : public CIRInstruction
{
public:
    CIRRegisterBlockCopy(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::RegisterBlockCopy, opcode, width)
    {
    }
    // Sources: the offset in bytes, an immediate; the array. Of `arrayRegisters` it copies `blockRegisters`.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction&) const override { return true; }
    bool NeedsTiedSources() const override { return Source(0).isImmediate; }
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;
    void Emit(EmitContext& code) override;

private:
    uint32_t FirstRegister() const { return Source(0).Immediate() / 32; }
};

class CIRArrayElementRead : public CIRInstruction
{
public:
    CIRArrayElementRead(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::ArrayElementRead, opcode, width)
    {
    }
    // Sources: a message header of `registers`, whose first dwords get the handle of each object that the
    // thread serves; the array of `arrayRegisters`; for the indexed form also the index. Destination 1 is
    // then a register to compute in.
    ErrorCode Initialize(const SIRArguments& arguments);

    struct Handle
    {
        uint32_t element = 0; // added to the index
        // Of two objects each has its own handles, four in its half of every register. Otherwise the array is
        // one handle a dword, for both.
        bool isPerObject = false;

        bool operator==(const Handle&) const = default;
    };
    Handle handle;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    uint32_t GetDestinationFootprint(uint32_t, uint32_t) const override { return Footprint::kWhole; }
    void Emit(EmitContext& code) override;
};

// An element holds a vec4 for each of the two objects in a register. Where it holds one for both, the opcode
// named after half registers finds it: elements lie 16 bytes apart.
class CIRIndexedArray : public CIRInstruction
{
public:
    CIRIndexedArray(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRInstruction(home, IRKind::IndexedArray, opcode, width)
    {
    }
    // Sources: the array of `arrayRegisters`, the index, for a write the value, then, but not for bytes,
    // an immediate that adds to the index. A write makes a new array.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    // Where writes for disabled objects go.
    bool IsScratchDestination(uint32_t destination) const override { return destination == 1; }
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    bool NeedsTiedSources() const override { return IsWrite(); }
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;
    void Emit(EmitContext& code) override;

private:
    bool IsWrite() const { return opcode == IROpcode::IndexedArrayWrite; }
};

} // namespace OXA
