/*
 * Settles what a surface message looks like before it is emitted: which operands it has, how many
 * registers each spans, and which generations can send it. The constructor takes over the access,
 * then Initialize refuses what no message can do and sizes the operands from the header, address
 * and data counts. The payload runs header, address, data; PayloadRegisters sizes it that way,
 * GetTiedRegister maps its registers back to sources in that order, and the emitters fill it
 * likewise, so a change to one has to reach the others. Emit only picks the emitter for the
 * action.
 */
#include "ir/classes/message/surface_access.h"

#include "ir/emit/emit_helpers.h"
#include "ir/values/folding.h"
#include "ir/values/replacement.h"

#include <bit>

namespace OXA {
namespace {

using enum SurfaceAction;

constexpr uint32_t kLongestMessage = 15;
constexpr SurfaceAddressForm kFirstDword{0, 1};

bool HasOneRegister(const SurfaceForm& form)
{
    return FormOf(form.address).isTyped || form.address == SurfaceAddress::Address64;
}

} // namespace

CIRSurfaceAccess::CIRSurfaceAccess(const SIRHome& home, IROpcode opcode, uint32_t width,
                                   const SIRArguments& arguments)
    : CIRMessage(home, TraitsOf(opcode).kind, opcode, width), registersPerValue_(arguments.registers)
{
    // Without a surface argument the defaults of SurfaceAccess stay. The flag below has to come
    // after this copy, which would overwrite it.
    if (arguments.surface)
        access = *arguments.surface;
    access.isOfCounter |= HasCounterSurface();
    // Typed accesses and 64-bit addresses have one register per value whatever the caller asked
    // for; Initialize then refuses them at 16 channels.
    if (!IsVec4() && HasOneRegister(Form()))
        registersPerValue_ = 1;
}

const SurfaceAddressForm& CIRSurfaceAccess::Address() const
{
    // The counter's own surface takes no address source: its single place is filled with 0 by
    // PutAddress.
    return HasCounterSurface() ? kFirstDword : FormOf(Form().address);
}

uint32_t CIRSurfaceAccess::DataCount() const
{
    const SurfaceForm& form = Form();
    switch (form.action) {
    case Write:
        // On the scalar path each component is a source of its own, so components 0b0111 make
        // three; a vec4 source holds them together.
        return IsVec4() ? 1 : std::popcount(access.components);
    case CounterMessage:
        // The scalar message gets its sum from a source. The vec4 one adds a constant step and
        // needs none.
        return !IsVec4();
    default:
        return form.OperandCount();
    }
}

uint32_t CIRSurfaceAccess::GetHeaderRegisterCount() const
{
    // Counts the header inside the payload that PayloadRegisters lays out. The byte messages
    // return 0 because Initialize lists their headers as operands directly.
    const SurfaceForm& form = Form();
    if (form.address == SurfaceAddress::Address64 || form.action == ByteRead ||
        form.action == ByteCompareWrite)
        return 0;
    if (form.action == CounterMessage) // whose sum leaves out what is no pixel
        return !IsVec4() && HasPixels();
    return FormOf(form.address).isTyped || (form.action == HiddenCounter && !HasCounterSurface()) ||
           access.asksHeader || (HasPixels() && form.action != Read);
}

// Reads serve all pixels: those without a sample have neighbours that ask how values change.
bool CIRSurfaceAccess::HasHeaderSource() const
{
    // A header in the payload doesn't imply a source: a typed read in a compute shader has one
    // that PutHeader makes from constants, unless asksHeader is set.
    if (GetHeaderRegisterCount() == 0)
        return false;
    if (IsVec4())
        return access.asksHeader && !FormOf(Form().address).isTyped;
    return (HasPixels() && Form().action != Read) || access.asksHeader;
}

bool CIRSurfaceAccess::MovesPixelMask() const
{
    // Only the untyped reads of an odd channel group are concerned; PutHeader then shifts the mask
    // down by 8 bits.
    return kind == IRKind::SurfaceRead && ServesUpperPixels() && !FormOf(Form().address).isTyped &&
           home.hardware.Has(Workaround::HeaderMaskShift);
}

bool CIRSurfaceAccess::SendsForEachLane() const
{
    // An access that returns something is never split, so the split path has no answer to gather.
    return FormOf(Form().address).isTyped && !Form().returns && !access.isSingleLane &&
           home.hardware.Has(Workaround::TypedWritesPerLane);
}

uint32_t CIRSurfaceAccess::PayloadRegisters() const
{
    // Sixteen channels that write three components at a one-place address without a header take (1
    // + 3) * 2 = 8 registers. A 64-bit address takes two registers for its 8 channels, so with one
    // operand the payload has 2 + 1 = 3.
    const SurfaceForm& form = Form();
    const uint32_t header = GetHeaderRegisterCount();
    if (IsVec4()) // the address shares a register, and so do two operands
        return (header + (form.address != SurfaceAddress::Nothing) + (DataCount() != 0)) * registersPerValue_;
    const uint32_t address = form.address == SurfaceAddress::Address64 ? 2 : Address().places;
    return header + (address + DataCount()) * registersPerValue_;
}

ErrorCode CIRSurfaceAccess::Initialize(const SIRArguments&)
{
    const SurfaceForm& form = Form();
    const bool isWide = width > 8 && !IsVec4();
    // Vertices of FamA's vec4 path can only read.
    const Generation first = IsVec4() && form.action != Read ? Generation::FamB : Generation::FamA;
    const bool hasMessage =
        form.action != Other && home.generation >= std::max(first, FirstGenerationOf(form));
    // Refusing here is what keeps the one-register forms at 8 channels; Widened asks the same
    // question and doesn't try.
    if (!hasMessage || (isWide && HasOneRegister(form)))
        return Refused();

    struct
    {
        // Collects the spans first, since InitOperands needs the counts before there are operands
        // to size. The twelve places have to hold address, data, index and header together.
        uint32_t count = 0;
        uint8_t spans[12];
        void Add(uint32_t number, uint32_t span)
        {
            for (uint32_t i = 0; i < number; ++i)
                spans[count++] = static_cast<uint8_t>(span);
        }
    } sources, destinations;

    const uint32_t value = IsVec4() ? 1 : registersPerValue_;
    switch (form.action) {
    case ByteRead: // the header and what it returned
        sources.Add(1, 1);
        // The header register and, right behind it, the block that the message answers with.
        destinations.Add(1, 2);
        break;
    case ByteCompareWrite:
        // Source 0 is what ByteRead left, header and block in two registers. Then come the values
        // to compare with and the register whose word 7 is the pixel mask.
        sources.Add(1, 2);
        sources.Add(2, 1);
        // The bytes, the masked bytes and the masked reference, each as wide as the channels; the
        // last destination is the message of header and new block.
        destinations.Add(3, registersPerValue_);
        destinations.Add(1, 2);
        break;
    case CounterMessage:
        sources.Add(DataCount(), registersPerValue_);
        sources.Add(HasHeaderSource(), 1);
        destinations.Add(1, registersPerValue_);
        // For two vertices the second register holds the steps from which each one's result is
        // worked out.
        destinations.Add(1, IsVec4() && width == 8 ? 2 : registersPerValue_);
        break;
    default:
        // Sources are added in the order that FirstDataSource, IndexSource and HeaderSource count
        // on: address, data, index, header last.
        sources.Add(FirstDataSource(), form.address == SurfaceAddress::Address64 ? 2 : value);
        sources.Add(DataCount(), value);
        sources.Add(access.hasIndex, 1);
        sources.Add(HasHeaderSource(), IsVec4() ? registersPerValue_ : 1);
        // A read of components 0b1011 for 16 channels returns 2 * 3 = 6 registers; an atomic
        // operation returns one value.
        if (form.returns)
            destinations.Add(1,
                             registersPerValue_ *
                                 (form.action == Read && !IsVec4() ? std::popcount(access.components) : 1));
        destinations.Add(1, PayloadRegisters());
        break;
    }
    // With a header, seven values of two registers make 15 and fit; eight would not. The vec4
    // count includes the factor registersPerValue_, so the limit is scaled alike.
    if (PayloadRegisters() > kLongestMessage * (IsVec4() ? registersPerValue_ : 1))
        return Refused();

    const ErrorCode status = InitOperands({.sources = static_cast<uint16_t>(sources.count),
                                           .destinations = static_cast<uint8_t>(destinations.count),
                                           .extraSources = access.isPredicated,
                                           .extraDestinations = form.action == ByteCompareWrite});
    if (!Ok(status))
        return status;
    for (uint32_t i = 0; i < sources.count; ++i)
        Source(i).span = sources.spans[i];
    for (uint32_t i = 0; i < destinations.count; ++i)
        Destination(i).span = destinations.spans[i];
    return status;
}

RefPtr<CIRInstruction> CIRSurfaceAccess::Widened() const
{
    if (IsVec4() || HasOneRegister(Form()))
        return {};
    // Creation runs Initialize again, so a payload that gets too long at two registers per value
    // is refused, and the caller gets nothing.
    RefPtr<CIRInstruction> wide = CreateInstruction(home, opcode, 16, {.registers = 2, .surface = &access});
    if (!wide)
        return {};
    RunLike(*wide, *this);
    wide->TakeOperandsOf(*this);
    // IsEquivalentTo compares this version, so the wide access has to carry it on.
    wide->SetAccessVersion(accessVersion);
    return wide;
}

bool CIRSurfaceAccess::IsEquivalentTo(const CIRInstruction& other) const
{
    const auto& message = As<CIRSurfaceAccess>(other);
    // Equal operands are not enough: accesses with different versions must not stand in for each
    // other.
    return access == message.access && accessVersion == message.accessVersion &&
           registersPerValue_ == message.registersPerValue_;
}

// Sums stay as they are: one lane may add for all.
ErrorCode CIRSurfaceAccess::Fold(SIRFolding& folding)
{
    const SurfaceForm& form = Form();
    const bool isSum =
        form.action == HiddenCounter ||
        (form.action == Atomic && form.operation == static_cast<uint8_t>(AtomicOperation::Add));
    if (IsVec4() || isSum || TiedSourceCount() != 0)
        return ErrorCode::Success;
    const uint32_t first = form.address == SurfaceAddress::Address64; // no immediate is as wide
    // The header source is last and is left out, as it has to stay a register.
    for (uint32_t i = first; i < SourceCount() - HasHeaderSource(); ++i)
        FoldSource(*this, i, folding);
    return ErrorCode::Success;
}

IRDataType CIRSurfaceAccess::GetSourceDataType(uint32_t source) const
{
    const SurfaceForm& form = Form();
    if (form.action != Write || !FormOf(form.address).isTyped)
        return IRDataType::None;
    // Coordinates are U32 whatever the texel's type is; PutData and the vec4 emitter take the type
    // of the written value from here.
    return source < FirstDataSource() ? IRDataType::U32 : access.data;
}

bool CIRSurfaceAccess::IsScratchDestination(uint32_t destination) const
{
    // With an answer, destination 0 is kept and those from 1 on are scratch; without one, 0 is
    // scratch too. What ByteRead writes is its result, so it is none.
    return Form().action != ByteRead && destination + 1 >= (Form().returns ? 2u : 1u);
}

// These answer all channels at once.
uint32_t CIRSurfaceAccess::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    const bool isShared = Form().action == ByteRead || (Form().action == CounterMessage && !IsVec4());
    return isShared ? Footprint::kWhole : CIRMessage::GetDestinationFootprint(destination, part);
}

uint8_t CIRSurfaceAccess::GetResultChannels() const
{
    return Form().action == Read && !IsVec4() ? access.components : 0;
}

SIRTie CIRSurfaceAccess::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    const SurfaceForm& form = Form();
    // The comparison relies on the order of SurfaceAction: the actions from CounterMessage on
    // build their payloads in their own way.
    if (IsVec4() || !NeedsTiedSources() || destination + 1 != DestinationCount() ||
        form.action >= CounterMessage)
        return {};
    const uint32_t header = GetHeaderRegisterCount();
    if (offset < header) {
        // Each lane's message reads the source once more, when the header has that of the lane before.
        const bool isReadLate = MovesPixelMask() || SendsForEachLane();
        return HasHeaderSource() && !isReadLate ? SIRTie{SIRTie::kOverlaps, HeaderSource(), 0} : SIRTie{};
    }
    offset -= header;

    const SurfaceAddressForm& address = Address();
    const uint32_t registers = form.address == SurfaceAddress::Address64 ? 2 : registersPerValue_;
    // Traced for 16 channels, no header, a one-place address: offset 3 gives 3 / 2 = 1, past the
    // address. Less its 2 registers, offset 1 remains, the second register of the first data
    // source.
    uint32_t source = offset / registers;
    if (source < address.places) {
        offset %= registers;
        // With two sources, four places and endsWithLast, place 0 is source 0, places 1 and 2 are
        // gaps that PutAddress fills with 0, and place 3 is source 1.
        if (address.endsWithLast && source + 1 == address.places)
            source = address.sources - 1u;
        else if (source >= address.sources - uint32_t{address.endsWithLast})
            return {}; // a gap
    } else {
        offset -= address.places * registers;
        source = address.sources + offset / registersPerValue_;
        offset %= registersPerValue_;
        if (source >= address.sources + DataCount())
            return {};
    }
    return TieToWhole(source, offset);
}

void CIRSurfaceAccess::Emit(EmitContext& code)
{
    switch (Form().action) {
    case CounterMessage:
        return IsVec4() ? EmitVec4CounterMessage(code, *this) : EmitCounterMessage(code, *this);
    case ByteRead:
        return EmitSurfaceByteRead(code, *this);
    case ByteCompareWrite:
        return EmitSurfaceByteCompareWrite(code, *this);
    case Other:
        return code.Fail();
    default:
        return IsVec4() ? EmitVec4SurfaceMessage(code, *this) : EmitSurfaceMessage(code, *this);
    }
}

} // namespace OXA
