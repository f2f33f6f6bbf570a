// What emitters of messages share: filling the payload, and descriptors that the run time completes.
// How emitters read is told in ir/emit/emit_helpers.h.
#pragma once

#include "ir/emit/emit_helpers.h"
#include "ir/message.h"

namespace OXA {

// Fills the registers that a message sends, in their order, and counts them. The register allocator
// lays values into the payload where it can; those are not moved again.
class PayloadWriter
{
public:
    // Values lie in the payload in the given format.
    PayloadWriter(EmitContext& code, const CIRMessage& message, PackedFormat format = {})
        : code_(code), message_(message), format_(format)
    {
    }

    // Values of disabled channels go with the message, too.
    bool servesAllChannels = false;

    // The first register, which belongs to no channel: a copy of another, or an immediate in all of
    // its elements. Some messages want it written last; they leave it free at first.
    void LeaveHeader();
    // A field that is written next may be told.
    void Header(const NativeOperand& value, uint32_t replacedElement = kNoElement);
    void HeaderField(uint32_t element, const NativeOperand& value);
    NativeOperand HeaderElement(uint32_t element) const { return HeaderPlace().At(element).Element(0); }

    // One value for each channel.
    void Add(const NativeOperand& value, NativeType type = NativeType::U32);
    // What one lane sends for all: a pass left the sum of a source in its last lane.
    void AddSum(uint32_t source);
    // The values of some sources of the message. In the layout of register pairs two of them fill a
    // register, by one move where they can.
    void AddSources(uint32_t first, uint32_t end);
    // The next whole registers, for values that the emitter computes in their place.
    NativeOperand Take(uint32_t registers = 1);

    uint32_t Length() const; // in registers
    MessagePayload Registers() const;
    // What the descriptor says of the payload.
    MessageShape Shape(uint32_t response = 0, bool endOfThread = false) const
    {
        return {Registers().length, response, hasHeader_, endOfThread};
    }

    NativeStep Send(MessageTarget target, const MessageDescriptor& descriptor,
                    NativeType type = NativeType::U32, uint32_t channels = 0)
    {
        return code_.Send(target, descriptor, Registers(), type, channels);
    }
    // To a data port: eight channels, or sixteen.
    NativeStep Send(DataPortKind port, const MessageDescriptor& descriptor, uint32_t channels)
    {
        const MessageTarget target = code_.emitter.Encoder(AccessMode::Align1).TargetOf(port);
        return Send(target, descriptor, channels == 16 ? NativeType::U16 : NativeType::U32, channels);
    }

private:
    bool NeedsCopy(uint32_t count) const { return message_.NeedsPayloadCopy(position_, count); }
    NativeOperand Place(uint32_t position) const;
    NativeOperand HeaderPlace() const { return Place(0).In({}); } // always whole dwords
    bool AddPair(uint32_t source);

    EmitContext& code_;
    const CIRMessage& message_;
    const PackedFormat format_;
    uint32_t position_ = 0; // counted in IR registers
    bool hasHeader_ = false;
};

// Where a resource register lies in the binding table. The emission fails when the client's layout
// does not cover it.
ResourceBinding FindResource(EmitContext& code, ILRegister kind, uint32_t number, uint32_t slot = 0);

// Adds an index into the binding table, at most `bound`, to a descriptor, and one into the table of samplers,
// which stands in its own bits already. An index that only the run time knows makes it a descriptor in the
// address register.
MessageDescriptor DynamicDescriptor(EmitContext& code, uint32_t descriptor, const NativeOperand& index,
                                    uint32_t bound, const NativeOperand& sampler = Immediate(0));
// Loads the descriptor into the address register, for messages that always take it from there.
MessageDescriptor DescriptorInRegister(EmitContext& code, uint32_t descriptor);

} // namespace OXA
