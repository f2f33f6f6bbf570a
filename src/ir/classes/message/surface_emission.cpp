// Builds the payload of a surface access and sends it to the port that the generation has for it.
#include "ir/classes/message/surface_access.h"

#include "ir/emit/emit_message.h"
#include "ir/type_codes.h"
#include "support/binding_resolution.h"

#include <bit>

namespace OXA {
namespace {

using enum SurfaceAction;

DataPortKind PortOf(const CIRSurfaceAccess& ir) { return PortOf(ir.Form(), ir.home.generation); }

// The two control bits that choose channels.
uint32_t LanesOf(const CIRSurfaceAccess& ir)
{
    const SurfaceForm& form = ir.Form();
    if (ir.IsVec4())
        return 0;
    // Atomics use only bit 4. For typed ones it picks the upper half, for others it says 8
    // channels instead of 16. A single lane counts as one of the lower half, even when it acts for
    // upper pixels.
    if (form.IsAtomic()) {
        if (form.address == SurfaceAddress::Address64)
            return 0;
        const bool selects = FormOf(form.address).isTyped ? ir.ServesUpperPixels() && !ir.access.isSingleLane
                                                          : ir.width == 8 || ir.access.isSingleLane;
        return selects ? 16 : 0;
    }
    if (!FormOf(form.address).isTyped)
        return static_cast<uint32_t>(ir.width == 16 ? SurfaceLanes::Lanes16 : SurfaceLanes::Lanes8) << 4;
    // Typed reads and writes name the half they serve: 32 for the upper one, 16 for the lower one,
    // which FamA leaves at 0.
    if (ir.ServesUpperPixels())
        return 32;
    return ir.home.generation == Generation::FamA ? 0 : 16;
}

uint32_t ControlOf(const CIRSurfaceAccess& ir)
{
    const SurfaceForm& form = ir.Form();
    // Bits 0 to 3 name the components to leave out, so 0b0011 becomes 0b1100. The lanes follow in
    // bits 4 and 5, and the stride begins at bit 6: a stride of 16 adds 16 << 6 = 0x400.
    if (!form.IsAtomic()) {
        // The vec4 emitter moves a typed value with its four components, so none is left out here.
        const bool isWholeTexel = ir.IsVec4() && FormOf(form.address).isTyped;
        // A vec4 read follows the destination's write mask instead of access.components, so that
        // the message returns just what the instruction writes.
        const uint32_t components =
            ir.IsVec4() && form.action == Read ? ir.Destination(0).writeMask : ir.access.components;
        const uint32_t leftOut = isWholeTexel ? 0 : ~components & kAllComponents;
        const uint32_t stride =
            form.address == SurfaceAddress::SharedStrided ? uint32_t{ir.access.stride} << 6 : 0;
        return leftOut | LanesOf(ir) | stride;
    }
    // Here the low bits hold the operation, not a component mask. The returning bit has to agree
    // with the response length that the emitters pass to Describe.
    return form.operation | LanesOf(ir) | (form.returns ? kAtomicReturns : 0);
}

NativeType TypeOf(const CIRSurfaceAccess& ir, uint32_t channels)
{
    const bool isSigned = ir.Form().IsSigned();
    // Sixteen channels are sent with a 16-bit type though their values take two registers each.
    // The length of the answer stands in the descriptor, so this doesn't narrow it.
    if (channels == 16)
        return isSigned ? NativeType::S16 : NativeType::U16;
    return isSigned ? NativeType::S32 : NativeType::U32;
}

ResourceBinding FindSurface(EmitContext& code, const CIRSurfaceAccess& ir)
{
    const SStageBindingLayout* const layout = code.emitter.stage.layout;
    // The counter's surface lies at the buffer's number behind firstSecondaryUAV. This path
    // bypasses FindResource, so it checks the range and notes the binding itself. Without a layout
    // the ordinary lookup below serves.
    if (ir.access.isOfCounter && layout) {
        const uint32_t index = layout->firstSecondaryUAV + ir.access.number;
        code.Require(index < kBindingTableEnd);
        code.emitter.NoteBinding(index);
        return {index};
    }
    // A typed read of a UAV may have to go by another number, which the stage's resources know.
    // Only the number is replaced; the slot stays.
    const bool readsTexels = ir.Form().action == Read && FormOf(ir.Form().address).isTyped;
    uint32_t number = ir.access.number;
    if (readsTexels && ir.access.resource == ILRegister::UAV && code.emitter.stage.resources)
        number = code.emitter.stage.resources->FindReadableUAV(number);
    return FindResource(code, ir.access.resource, number, ir.access.slot);
}

// The descriptor, and the address register loaded where the run time completes it.
MessageDescriptor Describe(EmitContext& code, const CIRSurfaceAccess& ir, const PayloadWriter& payload,
                           uint32_t response)
{
    const SurfaceForm& form = ir.Form();
    // An address needs no surface, so FindSurface isn't called and no binding is noted for it.
    const ResourceBinding binding =
        form.address == SurfaceAddress::Address64 ? ResourceBinding{0xFF} : FindSurface(code, ir);
    const uint32_t control = ControlOf(ir);
    const uint32_t descriptor =
        form.action == Read
            ? code.Descriptors().BuildReadDescriptor(payload.Shape(response), PortOf(ir), ReadMessageOf(form),
                                                     control, binding.index)
            : code.Descriptors().BuildWriteDescriptor(payload.Shape(response), PortOf(ir),
                                                      WriteMessageOf(form, ir.home.generation, ir.IsVec4()),
                                                      control, binding.index);
    // Shared memory returns before the index is looked at. The offset inside the element travels
    // beside the descriptor, whose control bits already hold the stride.
    if (form.address == SurfaceAddress::SharedStrided)
        return {descriptor, ir.access.offset};
    if (!ir.access.hasIndex)
        return descriptor;
    // An address says all; there is no table to index.
    code.Require(form.address != SurfaceAddress::Address64);
    // Only element 0 of the index is read: one message reaches one surface, whatever the other
    // channels hold there.
    return DynamicDescriptor(code, descriptor, code.Source(ir.IndexSource()).Plain().Element(0),
                             binding.further);
}

// Pixels, or lanes, that the access is for: dword 7 of the header.
constexpr uint32_t kMaskElement = 7;

void PutHeader(EmitContext& code, const CIRSurfaceAccess& ir, PayloadWriter& payload)
{
    // A header source is copied, except where a single lane has it just for the pixel mask; that
    // mask is replaced anyway, so the header is made below.
    const bool isSingle = ir.access.isSingleLane;
    if (ir.HasHeaderSource() && (!isSingle || ir.access.asksHeader)) {
        payload.Header(code.Source(ir.HeaderSource()));
        if (isSingle) {
            // The copy is wanted for its part of the address. Its mask could have the one acting
            // lane switched off, so it is overwritten.
            payload.HeaderField(kMaskElement, Immediate(0xFF));
        } else if (ir.MovesPixelMask()) {
            // Bits 8 to 15 belong to the upper pixels: a mask of 0xA500 becomes 0xA5. This changes
            // the copy in the payload, not the source.
            const NativeOperand mask = payload.HeaderElement(kMaskElement);
            code.SetUp(NativeOpcode::ShiftRight, NativeType::U32, 1).Dst(mask).Src(mask).Src(Immediate(8));
        }
        return;
    }
    // Sixteen channels, or the upper eight, need bits above the lowest 8; a single lane sits in
    // the lower half and doesn't.
    const bool reachesUpper = (ir.width == 16 || ir.ServesUpperPixels()) && !isSingle;
    payload.LeaveHeader();
    payload.HeaderField(kMaskElement, Immediate(reachesUpper ? 0xFFFF : 0xFF));
}

void PutAddress(EmitContext& code, const CIRSurfaceAccess& ir, PayloadWriter& payload)
{
    // The order of places has to match what GetTiedRegister works out, or a source tied to the
    // payload would lie in the wrong register.
    const SurfaceAddressForm& address = ir.Address();
    if (ir.Form().address == SurfaceAddress::Address64) {
        payload.Add(code.Source(0), NativeType::U64);
        return;
    }
    const uint32_t inOrder = address.sources - address.endsWithLast;
    for (uint32_t i = 0; i < inOrder; ++i)
        payload.Add(code.Source(i));
    // Places between the sources in order and the last one must hold 0, as the message reads them
    // as part of the address.
    for (uint32_t i = address.sources; i < address.places; ++i)
        payload.Add(Immediate(0));
    if (address.endsWithLast)
        payload.Add(code.Source(inOrder));
}

void PutData(EmitContext& code, const CIRSurfaceAccess& ir, PayloadWriter& payload)
{
    const uint32_t first = ir.FirstDataSource();
    // One lane sends a single sum for all channels, so the operand isn't added channel by channel.
    if (ir.access.isSingleLane)
        return payload.AddSum(first);
    for (uint32_t i = 0; i < ir.DataCount(); ++i)
        payload.Add(code.Source(first + i), ToNativeType(ir.GetSourceDataType(first + i)));
}

void PutConditions(NativeStep& send, const CIRSurfaceAccess& ir)
{
    // Shared by the whole send and the one for each lane, so that split messages wait and are
    // predicated like an unsplit one.
    if (ir.access.isChecked)
        send.Checked();
    if (ir.access.isPredicated)
        send.Predicated();
}

void SendForEachLane(EmitContext& code, const CIRSurfaceAccess& ir, PayloadWriter& payload,
                     const MessageDescriptor& descriptor)
{
    // Eight messages reuse one payload and differ only in dword 7 of the header. Eight are enough,
    // since typed accesses never have 16 channels.
    for (uint32_t lane = 0; lane < 8 && Ok(code.Status()); ++lane) {
        // Lane 3 gives 1 << 3 = 0x8 for the lower pixels and 0x800 for the upper ones.
        const uint32_t mask = 1u << lane << (ir.ServesUpperPixels() ? 8 : 0);
        // The mask is taken from the source each time: the payload's copy holds only the bit of
        // the previous lane, and an And with that would give 0. A pixel that is off leaves a mask
        // of 0.
        if (ir.HasHeaderSource())
            code.SetUp(NativeOpcode::And, NativeType::U32, 1)
                .Dst(payload.HeaderElement(kMaskElement))
                .Src(code.Source(ir.HeaderSource()).Plain().Element(kMaskElement))
                .Src(Immediate(mask));
        else
            payload.HeaderField(kMaskElement, Immediate(mask));
        NativeStep send = payload.Send(PortOf(ir), descriptor, 8);
        PutConditions(send, ir);
    }
}

} // namespace

void EmitSurfaceMessage(EmitContext& code, const CIRSurfaceAccess& ir)
{
    const SurfaceForm& form = ir.Form();
    const bool isSplit = ir.SendsForEachLane();
    const uint32_t channels = ir.access.isSingleLane ? 8 : ir.width;

    PayloadWriter payload(code, ir);
    // Only room is left for the header here; SendForEachLane writes its mask before each message.
    if (isSplit)
        payload.LeaveHeader();
    else if (ir.GetHeaderRegisterCount() != 0)
        PutHeader(code, ir, payload);
    code.ForEachPart(channels, [&](uint32_t part) { // a single lane is in the first
        if (part == 0)
            PutAddress(code, ir, payload);
    });
    PutData(code, ir, payload);

    // The answer of a single lane is one register, although destination 0 may span more; otherwise
    // the span that Initialize set is the length.
    const uint32_t response = !form.returns ? 0 : ir.access.isSingleLane ? 1 : ir.Destination(0).span;
    // Comes after the address and data are put, because the descriptor carries the payload's
    // shape.
    const MessageDescriptor descriptor = Describe(code, ir, payload, response);
    if (isSplit)
        return SendForEachLane(code, ir, payload, descriptor);
    const MessageTarget target = code.emitter.Encoder(AccessMode::Align1).TargetOf(PortOf(ir));
    NativeStep send =
        payload.Send(target, descriptor, TypeOf(ir, channels), ir.access.isSingleLane ? 1 : channels);
    // The acting lane may be switched off itself while others asked for something, so the message
    // must go out regardless of the channel mask.
    send.NoMask(ir.noMask || ir.access.isSingleLane);
    PutConditions(send, ir);
    if (form.returns)
        send.Dst(code.Destination(0).Plain());
}

// Vec4 code keeps the values of a vertex side by side: coordinates and operands are components.
void EmitVec4SurfaceMessage(EmitContext& code, const CIRSurfaceAccess& ir)
{
    // Puts at most one place each for header, address and data, in that order, which is what
    // PayloadRegisters counts for vec4. Each place is filled by masked moves, a component per
    // value.
    const SurfaceForm& form = ir.Form();
    const SurfaceAddressForm& address = FormOf(form.address);
    PayloadWriter payload(code, ir);
    const auto put = [&code](const NativeOperand& place, uint32_t components, const NativeOperand& value,
                             NativeType type = NativeType::U32) {
        code.Vec4SetUp(NativeOpcode::Move, type, code.ir.width)
            .Dst(place.Masked(static_cast<uint8_t>(components)))
            .Src(value);
    };

    if (address.isTyped)
        payload.Header(Immediate(0));
    else if (ir.HasHeaderSource())
        payload.Header(code.Source(ir.HeaderSource()));
    else if (form.action == HiddenCounter) {
        // Initialize admits vec4 counters only from FamB on, so the header is needed here and
        // FamA's counter surface doesn't arise.
        payload.LeaveHeader();
        payload.HeaderField(kMaskElement, Immediate(0xFF));
    }

    if (form.address != SurfaceAddress::Nothing) {
        const NativeOperand place = payload.Take();
        if (address.isTyped) {
            // Clears the place first, because coordinates cover only part of it. With two, the
            // mask is (1 << 2) - 1 = 0b11, and the other components stay 0. In the opposite order
            // the coordinates would be lost.
            put(place, kAllComponents, Immediate(0));
            put(place, (1u << address.sources) - 1, code.Source(0));
        } else if (form.address == SurfaceAddress::Address64) {
            // The two halves of the 64-bit address are the first two components of one source.
            put(place, 0b11, code.Source(0));
        } else {
            for (uint32_t i = 0; i < address.sources; ++i)
                put(place, 1u << i, code.Source(i));
        }
    }
    const uint32_t first = ir.FirstDataSource();
    if (ir.DataCount() != 0) {
        const NativeOperand place = payload.Take();
        // A written value is one source with its components in place, moved with its own type.
        // Atomic operands are separate sources: the first goes to component 0, the second to
        // component 1.
        if (form.action == Write)
            put(place, kAllComponents, code.Source(first), ToNativeType(ir.GetSourceDataType(first)));
        else
            for (uint32_t i = 0; i < ir.DataCount(); ++i)
                put(place, 1u << i, code.Source(first + i));
    }

    // Components that the message leaves out keep their old values.
    if (form.returns)
        MoveTiedSourceVec4(code, 0);
    // An answer is one register per value here, so the bool serves as the response length.
    const MessageDescriptor descriptor = Describe(code, ir, payload, form.returns);
    const MessageTarget target = code.emitter.Encoder(AccessMode::Align16).TargetOf(PortOf(ir));
    NativeStep send = code.Vec4Send(target, descriptor, payload.Registers(), ir.width);
    if (ir.access.isPredicated)
        send.Predicated();
    if (form.returns)
        send.Dst(code.Destination(0).Plain());
}

} // namespace OXA
