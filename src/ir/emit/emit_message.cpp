/*
 * Fills the payload registers of a message and makes the descriptor that goes with it. A position
 * counted in IR registers runs through the payload: a header sets where values begin, and each
 * value moves it on, even one that lies in place already and needs no copy. The length comes from
 * that position, so a message is sent after its last value. The functions behind the class find
 * binding table entries, report them to the emitter and load descriptors into the address
 * register.
 */
#include "ir/emit/emit_message.h"

#include "support/binding_resolution.h"

namespace OXA {

NativeOperand PayloadWriter::Place(uint32_t position) const
{
    NativeOperand place = code_.Register(message_.GetPayloadElementRegister(position));
    place.format = format_;
    return place;
}

// Sets the position rather than adding to it, so this must come before the first value; later it
// would place new values over those already written.
void PayloadWriter::LeaveHeader()
{
    hasHeader_ = true;
    position_ = code_.emitter.GetIndicesPerRegister();
}

void PayloadWriter::Header(const NativeOperand& value, uint32_t replacedElement)
{
    if (!hasHeader_)
        LeaveHeader();
    if (message_.NeedsPayloadCopy(0, code_.emitter.GetIndicesPerRegister()))
        code_.SetUp(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(HeaderPlace())
            .Src(value)
            .Except(replacedElement);
}

void PayloadWriter::HeaderField(uint32_t element, const NativeOperand& value)
{
    code_.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(HeaderPlace().At(element)).Src(value);
}

void PayloadWriter::Add(const NativeOperand& value, NativeType type)
{
    // At least one register for each value: 16 channels of U32 take 16 / 8 = 2, of a 64-bit type
    // 16 / 4 = 4, with half stride 16 / 16 = 1.
    const uint32_t channelsInRegister = format_.halfStride ? 16 : Is64Bit(type) ? 4 : 8;
    const uint32_t registers =
        code_.emitter.HasRegisterPairs() ? 1 : std::max(code_.Width() / channelsInRegister, 1u);
    if (NeedsCopy(registers)) {
        if (code_.emitter.HasRegisterPairs())
            code_.SetUp(NativeOpcode::Move, type, 4).Dst(Place(position_)).Src(value);
        else
            code_.Op(NativeOpcode::Move, type)
                .NoMask(servesAllChannels || message_.noMask)
                .Dst(Place(position_))
                .Src(value);
    }
    position_ += registers;
}

void PayloadWriter::AddSum(uint32_t source)
{
    // The last lane is element 7 of the last register: a span of 2 reads the register at offset 1.
    // Counting a span of 0 as 1 keeps the subtraction below from wrapping.
    const uint32_t registers = std::max<uint32_t>(message_.Source(source).span, 1);
    const NativeOperand sum = code_.Source(source, registers - 1);
    code_.SetUp(NativeOpcode::Move, NativeType::U32, 1)
        .Dst(Take())
        .Src(sum.file == RegisterFile::Immediate || sum.isScalar ? sum : sum.Element(7));
}

void PayloadWriter::AddSources(uint32_t first, uint32_t end)
{
    for (uint32_t i = first; i < end && Ok(code_.Status()); ++i) {
        if (i + 1 < end && AddPair(i))
            ++i;
        else
            Add(code_.Source(i));
    }
}

// Two values that share a register already, or one value twice.
bool PayloadWriter::AddPair(uint32_t source)
{
    // The move writes a whole register, so it must begin at an even position, and neither half may
    // be one that the allocator has filled.
    if (!code_.emitter.HasRegisterPairs() || position_ % 2 != 0 || !NeedsCopy(1) ||
        !message_.NeedsPayloadCopy(position_ + 1, 1))
        return false;
    const NativeOperand lower = code_.Source(source);
    const NativeOperand upper = code_.Source(source + 1);
    const bool isTwice = lower.element == upper.element;
    if (lower.file != RegisterFile::General || upper.file != lower.file || lower.reg != upper.reg ||
        !(isTwice || (lower.element == 0 && upper.element == 4)))
        return false;
    // A row step of 4 reads elements 0 to 7; a step of 0 reads the same four twice.
    code_.SetUp(NativeOpcode::Move, NativeType::U32, 8)
        .Dst(Place(position_))
        .Src(lower.Rows(isTwice ? 0 : 4, 4, 1));
    position_ += 2;
    return true;
}

NativeOperand PayloadWriter::Take(uint32_t registers)
{
    const NativeOperand place = Place(position_);
    position_ += registers * code_.emitter.GetIndicesPerRegister();
    return place;
}

uint32_t PayloadWriter::Length() const
{
    const uint32_t inRegister = code_.emitter.GetIndicesPerRegister();
    // Rounds up, so a partly filled register is sent: with two IR registers in each, position 3
    // gives (3 + 1) / 2 = 2.
    return (position_ + inRegister - 1) / inRegister;
}

MessagePayload PayloadWriter::Registers() const { return {Place(0).reg, Length()}; }

ResourceBinding FindResource(EmitContext& code, ILRegister kind, uint32_t number, uint32_t slot)
{
    const SEmittedStage& stage = code.emitter.stage;
    std::optional<ResourceBinding> binding;
    if (kind == ILRegister::SharedMemory && stage.layout)
        binding = ResourceBinding{stage.layout->threadGroupMemory};
    else if (stage.resources)
        binding = stage.resources->Find(kind, number, slot);
    code.Require(binding.has_value());
    if (binding && binding->index < kBindingTableEnd)
        code.emitter.NoteBinding(binding->index);
    return binding.value_or(ResourceBinding{});
}

MessageDescriptor DescriptorInRegister(EmitContext& code, uint32_t descriptor)
{
    code.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(code.Address()).Src(Immediate(descriptor));
    return MessageDescriptor::InAddressRegister();
}

namespace {

// Adds to the bits of one field, and changes no other.
uint32_t AddToField(uint32_t descriptor, uint32_t field, uint32_t value)
{
    // A carry out of the field is cut off: in field 0xFF, 0xF0 + 0x20 leaves 0x10.
    return (descriptor & ~field) | (((descriptor & field) + value) & field);
}

} // namespace

MessageDescriptor DynamicDescriptor(EmitContext& code, uint32_t descriptor, const NativeOperand& index,
                                    uint32_t bound, const NativeOperand& sampler)
{
    constexpr uint32_t kBindingIndex = 0xFF, kSampler = 0xF00;
    const bool knowsIndex = index.file == RegisterFile::Immediate;
    // Notes the highest entry within reach: with base 10 and bound 3, an immediate index of 7
    // notes 13, and so does an unknown one.
    code.emitter.NoteBinding((descriptor & kBindingIndex) +
                             (knowsIndex ? std::min(index.reg, bound) : bound));
    const bool knowsSampler = sampler.file == RegisterFile::Immediate;
    if (knowsIndex)
        descriptor = AddToField(descriptor, kBindingIndex, std::min(index.reg, bound));
    if (knowsSampler)
        descriptor = AddToField(descriptor, kSampler, sampler.reg);
    if (knowsIndex && knowsSampler)
        return DescriptorInRegister(code, descriptor);

    NativeOperand sum = sampler;
    // The low byte can't exceed 255, so no comparison is needed.
    if (!knowsIndex && bound >= kBindingIndex) { // any place in the table
        sum = index.As(NativeType::U8);
    } else if (!knowsIndex) {
        sum = code.Accumulator();
        code.SetUp(NativeOpcode::Select, NativeType::U32, 1)
            .Condition(ConditionModifier::Less, 0) // the smaller one
            .Dst(sum)
            .Src(index)
            .Src(Immediate(bound));
    }
    // Known parts are in the descriptor already; only when both are unknown must they be added to
    // each other first.
    if (!knowsIndex && !knowsSampler) {
        code.SetUp(NativeOpcode::Add, NativeType::U32, 1).Dst(code.Accumulator()).Src(sum).Src(sampler);
        sum = code.Accumulator();
    }
    code.SetUp(NativeOpcode::Add, NativeType::U32, 1).Dst(code.Address()).Src(sum).Src(Immediate(descriptor));
    return MessageDescriptor::InAddressRegister();
}

} // namespace OXA
