// How IR instructions become native ones. An emitter is the list of the instructions it makes:
//
//     // Source 0 and source 1 in vec4 form.
//     void EmitVec4TwoSources(EmitContext& code, NativeOpcode opcode, NativeType type)
//     {
//         code.Vec4Op(opcode, type).Dst(0).Src(0).Src(1);
//     }
//
//     // The multiplier takes 16 bits of source 1 at a time and keeps the sum in the accumulator,
//     // which holds eight channels.
//     void EmitMultiplyAdd32(EmitContext& code, NativeType type)
//     {
//         code.ForEachHalf([&] {
//             code.Op(NativeOpcode::Multiply, type)
//                 .Dst(code.Accumulator()).Src(0).Src(code.Source(1).As(NativeType::U16));
//             code.Op(NativeOpcode::MultiplyHigh, type)
//                 .WriteAccumulator().Dst(code.Null()).Src(0).Src(1);
//             code.Op(NativeOpcode::Add, type).Dst(0).Src(code.Accumulator()).Src(2);
//         });
//     }
//
//     // A header, then one register a value; see emit_message.h.
//     void EmitStageWrite(EmitContext& code, const CIRMessage& message, uint32_t offset)
//     {
//         PayloadWriter payload(code, message);
//         payload.Header(code.Source(0));
//         payload.AddSources(1, message.GetRegularSourceCount());
//         payload.Send(MessageTarget::StageData,
//                      code.Descriptors().BuildStageDataDescriptor(
//                          payload.Shape(), StageDataOperation::Vec4Write, offset))
//             .NoMask(code.emitter.HasRegisterPairs());
//     }
//
// Each statement appends one instruction when it ends. Numbers name operands of the IR instruction.
// From it come the channels, the mask control, the regions and modifiers of the sources, and for a
// destination also the write mask, the saturation and the predicate. The first failure sticks:
// what follows it appends nothing, and Status() tells.
#pragma once

#include "ir/instruction.h"
#include "native/emitter.h"
#include "native/operand.h"

#include <algorithm>
#include <type_traits>

namespace OXA {

class AccessRecord;
class EmitContext;
struct MessageDescriptor;
struct MessagePayload;

// One native instruction in the making. Never keep one while the next is made: all of them use the
// same encoders.
class NativeStep
{
public:
    NativeStep(const NativeStep&) = delete;
    NativeStep& operator=(const NativeStep&) = delete;
    ~NativeStep();

    // Operands, in order. A type replaces the instruction's for this operand.
    NativeStep& Dst(uint32_t index);
    NativeStep& Dst(uint32_t index, NativeType type);
    NativeStep& Dst(const NativeOperand& operand);
    NativeStep& Src(uint32_t index);
    NativeStep& Src(uint32_t index, NativeType type);
    NativeStep& Src(const NativeOperand& operand);

    // Which channels
    NativeStep& NoMask(bool allChannels = true)
    {
        encoder_.SetMaskControl(allChannels ? MaskControl::AllChannels : MaskControl::EnabledChannels);
        return *this;
    }
    NativeStep& Quarter(uint32_t quarter)
    {
        encoder_.SetQuarterControl(quarter);
        return *this;
    }

    // Flags are numbered register * 2 + sub-register, as IR flag registers are.
    // The test sets the IR instruction's flag destination, if it has one.
    NativeStep& Condition(ConditionModifier condition);
    NativeStep& Condition(ConditionModifier condition, uint32_t flag);
    NativeStep& If(uint32_t flag, bool inverse = false, PredicateControl control = PredicateControl::Normal);
    // By the IR instruction's flag source. Results need no such call. In vec4 form a flag of one
    // component decides for all, but not for messages; otherwise the given control holds.
    NativeStep& Predicated(PredicateControl control = PredicateControl::Normal);
    NativeStep& WriteAccumulator()
    {
        encoder_.SetAccWriteControl(true);
        return *this;
    }
    NativeStep& Saturate(bool saturate)
    {
        encoder_.SetSaturate(saturate);
        return *this;
    }
    // A send that first waits for earlier threads.
    NativeStep& Checked();
    NativeStep& Thread(ThreadControl control)
    {
        encoder_.SetThreadControl(control);
        return *this;
    }
    // Labels of the places where a branch lets channels go on: see NativeOpcode. On a move: loads the
    // distance that the branch behind it takes from a register.
    NativeStep& Jump(uint32_t label)
    {
        labels_.jump = label;
        return *this;
    }
    NativeStep& Update(uint32_t label)
    {
        labels_.update = label;
        return *this;
    }

    // The next step writes this dword of the result.
    NativeStep& Except(uint32_t element)
    {
        replacedElement_ = static_cast<uint8_t>(element);
        return *this;
    }

    // For the rare field that has no word here.
    CNativeEncoder& Encoder() { return encoder_; }

private:
    friend EmitContext;
    enum class Form : uint8_t
    {
        Operation,
        SetUp,
        Send,
    };

    NativeStep(EmitContext& code, Form form, AccessMode mode, NativeOpcode opcode, NativeType type,
               uint32_t channels);
    NativeStep(EmitContext& code, AccessMode mode, MathFunction function, NativeType type, uint32_t channels);
    NativeStep(EmitContext& code, AccessMode mode, MessageTarget target, const MessageDescriptor& descriptor,
               const MessagePayload& payload, NativeType type, uint32_t channels);

    NativeType TypeOf(const NativeOperand& operand) const
    {
        return operand.type == NativeOperand::kOwnType ? type_ : static_cast<NativeType>(operand.type);
    }
    bool CountsHalves(NativeType type) const;
    struct Place;
    Place Locate(const NativeOperand& operand, bool isWritten);
    Place PlaceOf(const NativeOperand& operand, NativeType type) const;
    void PutImmediate(uint32_t source, const NativeOperand& operand);
    void PutSource(uint32_t source, const NativeOperand& operand);
    void PutThreeSource(uint32_t source, const NativeOperand& operand);
    uint32_t DwordOf(const SIROperand& operand) const;
    bool PutFloatSource(uint32_t index);
    bool PutFloatResult(uint32_t index);
    template <class Operand>
    void PutThreeSourceModifiers(uint32_t source, const Operand& operand, bool isScalar);
    void SetFlag(uint32_t flag, bool isWritten);
    void RecordElements(const NativeOperand& operand, const Place& place, bool isWritten);

    EmitContext& code_;
    CNativeEncoder& encoder_;
    const Form form_;
    const AccessMode mode_;
    const NativeType type_;
    const uint8_t channels_;
    const bool takesFloats_; // three of them, for all channels of the IR instruction
    uint8_t sources_ = 0;
    bool hasImmediate_ = false;
    bool isPredicated_ = false;
    uint8_t replacedElement_ = kNoElement;
    JumpLabels labels_;
};

// The descriptor of a message: a number, or address register 0 when the run time completes it.
struct MessageDescriptor
{
    uint32_t value = 0;
    uint16_t extended = 0; // FamD
    bool inAddressRegister = false;

    MessageDescriptor(uint32_t value, uint16_t extended = 0) : value(value), extended(extended) {}
    static MessageDescriptor InAddressRegister()
    {
        MessageDescriptor descriptor(0);
        descriptor.inAddressRegister = true;
        return descriptor;
    }
};

// General registers that a message sends.
struct MessagePayload
{
    uint32_t reg = 0;
    uint32_t length = 0;
};

class EmitContext
{
public:
    EmitContext(CNativeCodeEmitter& emitter, const CIRInstruction& ir)
        : emitter(emitter), ir(ir), partWidth_(ir.width)
    {
    }

    // Appends nothing: the record takes down which registers the instructions would use.
    EmitContext(CNativeCodeEmitter& emitter, const CIRInstruction& ir, AccessRecord& record)
        : EmitContext(emitter, ir)
    {
        record_ = &record;
    }

    CNativeCodeEmitter& emitter;
    const CIRInstruction& ir;

    ErrorCode Status() const { return status_; }
    void Fail(ErrorCode reason = Refused()) { Merge(status_, reason); }
    void Check(ErrorCode result) { Merge(status_, result); }
    // For what the emitter cannot do without: `if (!code.Require(ir.width == 8)) return;`
    bool Require(bool condition)
    {
        if (!condition)
            Fail();
        return condition;
    }

    // --- Instructions on the channels of the IR instruction, or on the given number of them. The
    // opcode decides whether it is a three-source instruction.
    NativeStep Op(NativeOpcode opcode, NativeType type, uint32_t channels = 0);
    NativeStep Vec4Op(NativeOpcode opcode, NativeType type, uint32_t channels = 0);
    NativeStep Math(MathFunction function, NativeType type);
    NativeStep Vec4Math(MathFunction function, NativeType type, uint32_t channels = 0);
    // On the given number of lanes, whatever the program enables: headers, addresses, flags.
    NativeStep SetUp(NativeOpcode opcode, NativeType type, uint32_t channels);
    NativeStep Vec4SetUp(NativeOpcode opcode, NativeType type, uint32_t channels);
    // Without Dst the message returns nothing.
    NativeStep Send(MessageTarget target, const MessageDescriptor& descriptor, const MessagePayload& payload,
                    NativeType type = NativeType::U32, uint32_t channels = 0);
    NativeStep Vec4Send(MessageTarget target, const MessageDescriptor& descriptor,
                        const MessagePayload& payload, uint32_t channels = 0);

    // --- Places to jump to
    uint32_t NewLabel() { return emitter.Code() && !record_ ? emitter.Code()->NewLabel() : kNoLabel; }
    // The label names the next instruction.
    void MarkLabel(uint32_t label)
    {
        if (Ok(status_) && !record_)
            status_ = emitter.Code() ? emitter.Code()->MarkLabel(label) : Refused();
    }

    // --- Operands. One that spans several registers begins at its first, or so many further.
    NativeOperand Source(uint32_t index, uint32_t registersFurther = 0) const;
    NativeOperand Destination(uint32_t index, uint32_t registersFurther = 0) const;
    // A general register by its IR number.
    NativeOperand Register(uint32_t irRegister) const;
    NativeOperand Architecture(ArchitectureRegister kind, uint32_t index = 0, uint32_t element = 0) const;
    NativeOperand Null() const { return Architecture(ArchitectureRegister::Null); }
    NativeOperand Accumulator(uint32_t index = 0) const
    {
        return Architecture(ArchitectureRegister::Accumulator, index);
    }
    NativeOperand Address(uint32_t element = 0) const
    {
        return Architecture(ArchitectureRegister::Address, 0, element);
    }
    // The 16 bits of an IR flag register.
    NativeOperand Flag(uint32_t flag) const
    {
        return Architecture(ArchitectureRegister::Flag, flag >> 1, flag & 1).As(NativeType::U16).Element(0);
    }

    const CMessageDescriptorBuilder& Descriptors() const { return emitter.Descriptors(); }

    // --- Parts of a wide instruction. Inside, Op and the operands of the IR instruction mean the
    // part's channels alone.
    enum class Order : uint8_t
    {
        LowerFirst,
        UpperFirst, // where the lower part would overwrite what the upper one reads
    };
    template <class Body>
    void ForEachPart(uint32_t channels, Body body, Order order = Order::LowerFirst)
    {
        const uint32_t whole = partWidth_;
        const uint32_t start = partStart_;
        const uint32_t count = std::max(whole / channels, 1u);
        for (uint32_t i = 0; i < count && Ok(status_); ++i) {
            const uint32_t part = order == Order::LowerFirst ? i : count - 1 - i;
            partWidth_ = std::min(channels, whole);
            partStart_ = start + part * channels;
            if constexpr (std::is_invocable_v<Body, uint32_t>)
                body(part);
            else
                body();
        }
        partWidth_ = whole;
        partStart_ = start;
    }
    // Sixteen channels as two halves, eight as one.
    template <class Body>
    void ForEachHalf(Body body, Order order = Order::LowerFirst)
    {
        ForEachPart(8, body, order);
    }
    // As many channels as one instruction takes of 64-bit values.
    template <class Body>
    void ForEachWidePart(Body body, Order order = Order::LowerFirst)
    {
        ForEachPart(emitter.GetGeneration() <= Generation::FamB ? 4 : 8, body, order);
    }
    uint32_t Width() const { return partWidth_; }

private:
    friend NativeStep;

    uint32_t QuarterOfPart(uint32_t channels) const;

    uint32_t partWidth_;
    uint32_t partStart_ = 0;
    ErrorCode status_ = ErrorCode::Success;
    bool isBuilding_ = false;
    AccessRecord* record_ = nullptr;
};

// One of the bytes or words of each channel's dword.
NativeOperand PartOf(const NativeOperand& value, NativeType type, uint32_t part);

// Channels that a predicate or a write mask leaves out keep what the destination held before. The IR
// names that old value in a tied source; these copy it where it lies in another register.
void MoveTiedSources(EmitContext& code);                          // before a predicated operation
void MoveTiedSourceVec4(EmitContext& code, uint32_t destination); // under the source's own mask

// Runs a vec4 emitter between them: a predicated one after the copies, any other before.
template <class Body>
void WithTiedSourcesVec4(EmitContext& code, Body body)
{
    const auto move = [&] {
        for (uint32_t i = 0; i < code.ir.TiedSourceCount(); ++i)
            MoveTiedSourceVec4(code, i);
    };
    const bool isPredicated = code.ir.IsPredicated();
    if (isPredicated)
        move();
    body();
    if (!isPredicated)
        move();
}

} // namespace OXA
