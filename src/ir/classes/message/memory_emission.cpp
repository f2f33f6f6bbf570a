// Builds the payload of a memory message and sends it.
#include "ir/classes/message/memory_message.h"

#include "ir/emit/emit_message.h"

#include <bit>

namespace OXA {
namespace {

using enum SurfaceAction;

constexpr uint32_t kAnyBinding = 0xFF; // an index at run time may name each place of the table

// Only element 0 of the register is read, so an index found at run time has to be the same in the
// lanes that run. BindingOf leaves 0 in its place in that case, and both must ask the same
// question, or the index would be put in twice or not at all.
MessageDescriptor Complete(EmitContext& code, const CIRMemoryMessage& ir, uint32_t descriptor)
{
    if (!ir.HasDynamicDescriptor())
        return descriptor;
    return DynamicDescriptor(code, descriptor, code.Source(ir.BindingSource()).Plain().Element(0),
                             kAnyBinding);
}
uint32_t BindingOf(const CIRMemoryMessage& ir)
{
    return ir.HasDynamicDescriptor() ? 0 : ir.Source(ir.BindingSource()).Immediate();
}

// What the descriptor says of channels and data, for messages of 8 or 16 channels.
uint32_t ControlOf(const CIRMemoryMessage& ir, uint32_t channels, uint32_t components)
{
    const SurfaceForm& form = ir.Form();
    const bool isWide = channels == 16;
    // Atomics by 64-bit address go out for eight channels at a time or for a single lane, so they
    // have no bit for the number of channels. Elsewhere 16 marks eight channels. A result that was
    // dropped clears kAtomicReturns, in step with the empty response that Send asks for.
    if (form.IsAtomic()) {
        const bool tellsChannels = form.address != SurfaceAddress::Address64;
        return form.operation | (tellsChannels && !isWide ? 16 : 0) |
               (ir.Destination(0).IsRegister() ? kAtomicReturns : 0);
    }
    // The mask names the components that are left out: a read of the first two of four has 1100 in
    // binary, with the lanes from bit 4 on.
    if (form.action == Read || form.action == Write)
        return (~components & kAllComponents) |
               static_cast<uint32_t>(isWide ? SurfaceLanes::Lanes16 : SurfaceLanes::Lanes8) << 4;
    const uint32_t sixteen =
        form.address == SurfaceAddress::Raw || form.address == SurfaceAddress::Composite ? 1 : 16;
    // The size goes in as its power of two, so elementBytes must have a single bit, as Initialize
    // checks. Two bytes on 16 channels give 4 * 1 + 1 = 5 for a raw address, and 4 * 1 + 16 = 20
    // for forms that mark the channels higher up.
    return 4 * static_cast<uint32_t>(std::countr_zero(ir.access.elementBytes)) + (isWide ? sixteen : 0);
}

// Base, stride and the offset within an element are the same for all lanes: they stand in the header and in
// the descriptor.
struct CompositeTerms
{
    // The stride from bit 6 on, which Send joins to the control bits; 0 if the header has it.
    uint32_t countInControl = 0;
    uint16_t offset = 0;
};

// With a header, the stride less one goes to dword 0 and the base to dword 5, or to 4 and 5 if it
// has 64 bits. Without one, a stride of 16 becomes 16 << 6 = 1024 in the control bits, and the
// base is added to the offset. HasRoomForTerms must agree first: it makes sure that the terms read
// here as immediates are such, and that the sum fits 16 bits.
CompositeTerms PutCompositeTerms(EmitContext& code, const CIRMemoryMessage& ir, PayloadWriter& payload)
{
    const uint32_t first = ir.AddressSource();
    const SIRSource &base = ir.Source(first), &stride = ir.Source(first + 2), &offset = ir.Source(first + 3);
    const bool hasHeader = ir.HasHeaderSource();
    if (!code.Require(ir.HasRoomForTerms(0)))
        return {};
    if (hasHeader) {
        payload.HeaderField(0, Immediate(stride.Immediate() - 1));
        const NativeOperand value = code.Source(first).Plain();
        const bool isWide = ir.Form().address == SurfaceAddress::CompositeAddress64;
        if (isWide)
            payload.HeaderField(4, base.isImmediate ? value : value.Element(0));
        // For a wide base, isWide doubles as the index of the upper dword. An immediate has 32
        // bits, so its upper half is 0.
        payload.HeaderField(5, base.isImmediate ? Immediate(isWide ? 0 : base.Immediate())
                                                : value.Element(isWide));
    }
    return {hasHeader ? 0 : stride.Immediate() << 6,
            static_cast<uint16_t>(offset.Immediate() + (hasHeader ? 0 : base.Immediate()))};
}

// Behind a composite address's base stands the index, which is what the lanes send; it has 32 bits
// even when the base has 64.
void PutAddress(EmitContext& code, const CIRMemoryMessage& ir, PayloadWriter& payload)
{
    const bool isWide = ir.Form().address == SurfaceAddress::Address64;
    payload.Add(code.Source(ir.AddressSource() + IsComposite(ir.Form().address)),
                isWide ? NativeType::U64 : NativeType::U32);
}

void PutData(EmitContext& code, const CIRMemoryMessage& ir, PayloadWriter& payload)
{
    for (uint32_t i = 0; i < ir.DataCount(); ++i)
        payload.Add(code.Source(ir.FirstDataSource() + i));
}

// The order here is the one that GetTiedRegister works out from an offset, so the two must change
// together. Otherwise sources would be taken as already in place in registers where the message
// expects something else.
void PutPayload(EmitContext& code, const CIRMemoryMessage& ir, PayloadWriter& payload)
{
    if (ir.access.isSingleLane) { // which is in the first half
        code.ForEachHalf([&](uint32_t half) {
            if (half == 0)
                PutAddress(code, ir, payload);
        });
        payload.AddSum(ir.FirstDataSource());
        return;
    }
    // Each half is a message of its own, so its data must follow its own addresses: address 0,
    // data 0, address 1, data 1. Send then cuts the payload into equal parts.
    if (ir.IsSentInHalves()) {
        code.ForEachHalf([&] {
            PutAddress(code, ir, payload);
            PutData(code, ir, payload);
        });
        return;
    }
    // One message for all lanes: the 64-bit addresses are still laid down by halves, but the data
    // follows whole behind both.
    if (ir.Form().address == SurfaceAddress::Address64)
        code.ForEachHalf([&] { PutAddress(code, ir, payload); });
    else
        PutAddress(code, ir, payload);
    PutData(code, ir, payload);
}

// Sends all lanes, or eight at a time. The answers go to the given register of the result and those behind
// it.
void Send(EmitContext& code, const CIRMemoryMessage& ir, const PayloadWriter& payload,
          const CompositeTerms& terms, uint32_t components, uint32_t result)
{
    const SurfaceForm& form = ir.Form();
    const bool isInHalves = ir.IsSentInHalves();
    const uint32_t parts = isInHalves ? ir.width / 8 : 1;
    const uint32_t channels = isInHalves || ir.access.isSingleLane ? 8 : ir.width;
    const MessagePayload whole = payload.Registers();
    const bool returns = form.returns && ir.Destination(0).IsRegister();
    const uint32_t values = form.action == Read ? std::popcount(components) : 1;

    // Shape tells the whole payload, of which a part takes its share. An atomic with one operand
    // for 16 lanes by 64-bit address has 4 + 2 = 6 registers, so two messages of 3, the second
    // from register 3 on. Messages in halves have no header, which keeps the division even.
    MessageShape shape = payload.Shape(returns ? values * channels / 8 : 0);
    shape.payload /= parts;
    const DataPortKind port = PortOf(form, ir.home.generation);
    const uint32_t control = ControlOf(ir, channels, components) | terms.countInControl;
    const CMessageDescriptorBuilder& builder = code.Descriptors();
    MessageDescriptor descriptor = Complete(
        code, ir,
        form.action == Read || form.action == ElementRead
            ? builder.BuildReadDescriptor(shape, port, ReadMessageOf(form), control, BindingOf(ir))
            : builder.BuildWriteDescriptor(shape, port, WriteMessageOf(form, ir.home.generation, false),
                                           control, BindingOf(ir)));
    descriptor.extended = terms.offset;

    const MessageTarget target = code.emitter.Encoder(AccessMode::Align1).TargetOf(port);
    const NativeType type = channels == 16 ? NativeType::U16 : NativeType::U32;
    // One lane that acts for 16 has channels 8 but a single part. Without this check a second
    // message would go out, and the atomic would act twice.
    code.ForEachPart(channels, [&](uint32_t part) {
        if (part >= parts)
            return;
        NativeStep step = code.Send(target, descriptor, {whole.reg + part * shape.payload, shape.payload},
                                    type, ir.access.isSingleLane ? 1 : channels);
        if (ir.access.isPredicated)
            step.Predicated(ir.access.predicate);
        if (returns)
            step.Dst(code.Destination(0, result + part).Plain());
    });
}

void EmitAccess(EmitContext& code, const CIRMemoryMessage& ir)
{
    MoveTiedSources(code);
    PayloadWriter payload(code, ir);
    CompositeTerms terms;
    // The header is copied before the composite terms are put in, as these replace some of its
    // dwords.
    if (ir.HasHeaderSource())
        payload.Header(code.Source(0));
    if (IsComposite(ir.Form().address))
        terms = PutCompositeTerms(code, ir, payload);
    PutPayload(code, ir, payload);

    if (ir.Form().action != Read || !ir.IsSentInHalves() || ir.width == 8)
        return Send(code, ir, payload, terms, ir.access.components, 0);
    // Halves of several components would come back in the wrong order: each component comes alone.
    for (uint32_t component = 0, result = 0; component < 4; ++component)
        if (ir.access.components >> component & 1) {
            // The same payload serves again for the next component. For x and z on 16 lanes, x
            // goes to registers 0 and 1 and z to 2 and 3, without a gap for y. Both at once would
            // give x and z of the first half before x of the second.
            Send(code, ir, payload, terms, 1u << component, result);
            result += ir.RegistersPerValue();
        }
}

// The unit for textures knows how large a buffer is.
void EmitSizeQuery(EmitContext& code, const CIRMemoryMessage& ir)
{
    constexpr uint32_t kFirstComponentOnly = 0xE000; // in dword 2
    PayloadWriter payload(code, ir);
    payload.Header(code.Source(0));
    payload.HeaderField(2, Immediate(kFirstComponentOnly));
    payload.Add(code.Source(2));
    const SamplerLanes lanes = ir.width == 16 ? SamplerLanes::Lanes16 : SamplerLanes::Lanes8;
    const uint32_t descriptor = code.Descriptors().BuildSamplerDescriptor(
        payload.Shape(ir.Destination(0).span), lanes, SamplerMessage::ResourceSize, 0, BindingOf(ir));
    const MessageDescriptor complete = Complete(code, ir, descriptor);
    payload.Send(MessageTarget::Sampler, complete, ir.width == 16 ? NativeType::U16 : NativeType::U32).Dst(0);
}

// Four, eight or sixteen dwords from one place on.
void EmitBlockRead(EmitContext& code, const CIRMemoryMessage& ir)
{
    // An immediate offset of 32 is sent as 2 units. One of 40, or one in a register whose value is
    // not known here, stays in bytes and takes the unaligned message.
    constexpr uint32_t kUnit = 16;
    const SIRSource& offset = ir.Source(ir.AddressSource());
    const bool isInUnits = offset.isImmediate && offset.Immediate() % kUnit == 0;
    PayloadWriter payload(code, ir);
    payload.Header(code.Source(0));
    payload.HeaderField(2, isInUnits ? Immediate(offset.Immediate() / kUnit)
                                     : code.Source(ir.AddressSource()).Plain().Element(0));
    const uint32_t response = ir.Destination(0).span;
    // Four dwords and eight both have a span of one register, so the width must tell them apart.
    const BlockSize size = ir.width == 4 ? BlockSize::Bytes16 : BlockSizeOf(response);
    const uint32_t descriptor =
        code.Descriptors().BuildReadDescriptor(payload.Shape(response), DataPortKind::Memory,
                                               isInUnits ? ReadMessage::Block : ReadMessage::BlockUnaligned,
                                               static_cast<uint32_t>(size), BindingOf(ir));
    // The block is the same whatever channels run, hence no mask, and a read of four dwords is
    // still sent with eight channels.
    payload.Send(DataPortKind::Memory, Complete(code, ir, descriptor), std::max<uint32_t>(ir.width, 8))
        .NoMask()
        .Dst(0);
}

} // namespace

void CIRMemoryMessage::Emit(EmitContext& code)
{
    if (!code.Require(!IsGeneral()))
        return;
    switch (Form().action) {
    case SizeQuery:
        return EmitSizeQuery(code, *this);
    case BlockRead:
        return EmitBlockRead(code, *this);
    default:
        return EmitAccess(code, *this);
    }
}

} // namespace OXA
