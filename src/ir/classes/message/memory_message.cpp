/*
 * Keeps the operands of a memory message in step with its opcode, width and address form. The
 * access taken over by the constructor decides whether there is a header, and all later source
 * numbers follow from that. Initialize checks the form, makes the operands and has LayOutRegisters
 * set their spans, which must run again whenever the width or the opcode changes, as
 * NarrowOperands and Fold do. GetTiedRegister describes the payload that the emission builds, so
 * that sources can be placed there beforehand.
 */
#include "ir/classes/message/memory_message.h"

#include "ir/graph/feature_flags.h"
#include "ir/values/def_use.h"
#include "ir/values/folding.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum SurfaceAction;

// In registers, with header and addresses; Initialize refuses a longer payload.
constexpr uint32_t kLongestMessage = 15;

} // namespace

CIRMemoryMessage::CIRMemoryMessage(const SIRHome& home, IROpcode opcode, uint32_t width,
                                   const SIRArguments& arguments)
    : CIRMessage(home, IRKind::MemoryMessage, opcode, width)
{
    if (arguments.memory)
        access = *arguments.memory;
    access.isPredicated |= arguments.predicated;
    // A block belongs to no lane, so it is loaded whatever channels run.
    noMask = Form().action == BlockRead;
}

// BindingSource uses the answer as a number: with a header the sources are header, index, address;
// without one the index is source 0. A change of opcode or of access.hasHeader that alters the
// answer must therefore move the sources, too.
bool CIRMemoryMessage::HasHeaderSource() const
{
    const SurfaceForm& form = Form();
    switch (form.address) {
    case SurfaceAddress::CompositeAddress64:
        return true;
    case SurfaceAddress::Composite:
        return access.hasHeader;
    default:
        if (IsGeneral() || form.action == SizeQuery || form.action == BlockRead)
            return true;
        return access.hasHeader && form.address != SurfaceAddress::Address64;
    }
}

// Counts what is sent, not the sources there are: an increment has an operand as a source but 0
// here.
uint32_t CIRMemoryMessage::DataCount() const
{
    switch (Form().action) {
    case Write:
        return std::popcount(access.components);
    case ElementWrite:
        return 1;
    default:
        return Form().OperandCount();
    }
}

// True for eight lanes as well, which then make one part. Writes go out whole, and reads are split
// on FamC alone.
bool CIRMemoryMessage::IsSentInHalves() const
{
    const SurfaceForm& form = Form();
    if (form.address != SurfaceAddress::Address64 || access.isSingleLane)
        return false;
    const bool isRead = form.action == Read || form.action == ElementRead;
    return form.IsAtomic() || (isRead && home.generation == Generation::FamC);
}

bool CIRMemoryMessage::HasRoomForTerms(uint32_t added) const
{
    const uint32_t first = AddressSource();
    const SIRSource &base = Source(first), &stride = Source(first + 2), &offset = Source(first + 3);
    const bool hasHeader = HasHeaderSource();
    // In a register, the base needs a header to stand in; stride and offset have to be known in
    // either case.
    if (!stride.isImmediate || !offset.isImmediate || !(hasHeader || base.isImmediate))
        return false;
    // Without a header the base is an offset, too.
    const uint64_t sum = uint64_t{offset.Immediate()} + (hasHeader ? 0 : base.Immediate()) + added;
    const uint32_t largestStride = hasHeader ? 0x10000 : 0x80;
    // A stride of 0 wraps around to the largest number and is refused. The sum has 64 bits so that
    // large terms cannot wrap to a small one that would pass.
    return stride.Immediate() - 1 < largestStride && sum <= UINT16_MAX;
}

ErrorCode CIRMemoryMessage::Initialize(const SIRArguments&)
{
    const SurfaceForm& form = Form();
    const bool isBlock = form.action == BlockRead;
    const bool hasWidth = width == 8 || width == 16 || (isBlock && width == 4);
    // An element size of 0 has no single bit and is refused along with 3 and those above 4.
    if (form.action == Other || home.generation < FirstGenerationOf(form) || !hasWidth ||
        !std::has_single_bit(access.elementBytes) || access.elementBytes > 4 ||
        (IsGeneral() && form.IsAtomic() && access.isPredicated && !access.isSingleLane))
        return Refused();

    // An increment keeps the place of its operand, for the sum of many.
    const uint32_t data = form.IsAtomic() ? std::max(DataCount(), 1u) : DataCount();
    const uint32_t sources = form.action == SizeQuery ? (IsGeneral() ? 2 : 3) : FirstDataSource() + data;
    // Channels that a general read leaves out have a destination without a register.
    const uint32_t results =
        form.returns && IsGeneral() && form.action == Read ? std::bit_width(access.components) : form.returns;
    // Forms of the hardware have one destination more, for the payload. A general read of the
    // third component alone has the mask 100 in binary and so three destinations. The predicate is
    // an extra source, which a block read does without.
    const ErrorCode status = InitOperands({.sources = static_cast<uint16_t>(sources),
                                           .destinations = static_cast<uint8_t>(results + !IsGeneral()),
                                           .extraSources = access.isPredicated && !isBlock});
    if (!Ok(status))
        return status;
    // PutData goes by DataCount and passes this operand over; it is there for a single lane that
    // adds up the lanes' operands.
    if (form.IsAtomic() && DataCount() == 0)
        Source(FirstDataSource()).MakeImmediate(1);
    LayOutRegisters();
    // The length is known only after the layout. Destination(results) is the last one, the
    // payload; general forms have none.
    return IsGeneral() || Destination(results).span <= kLongestMessage ? status : Refused();
}

// By the width, which passes may change.
void CIRMemoryMessage::LayOutRegisters()
{
    const SurfaceForm& form = Form();
    const uint32_t value = RegistersPerValue();
    const bool hasWideAddress =
        form.address == SurfaceAddress::Address64 || form.address == SurfaceAddress::CompositeAddress64;
    // For 16 lanes a value has 2 registers and a 64-bit address or base 4, while stride and offset
    // of a composite address take 1.
    const auto spanOf = [&](uint32_t source) -> uint32_t {
        if (source < BindingSource())
            return 1;
        if (source == AddressSource() && hasWideAddress)
            return 2 * value;
        // Base and offsets differ from lane to lane, the rest does not.
        const bool isElement = source == AddressSource() || source == AddressSource() + 1;
        return IsComposite(form.address) && source < FirstDataSource() && !isElement ? 1 : value;
    };
    // Immediates need no registers, and a source with a selected element keeps the span it has.
    for (uint32_t i = 0; i < GetRegularSourceCount(); ++i)
        if (!Source(i).isImmediate && !Source(i).elementSelected)
            Source(i).span = static_cast<uint8_t>(spanOf(i));

    const auto channels = static_cast<uint32_t>(std::popcount(access.components));
    // Passes drop results that nothing reads.
    if (IsGeneral()) {
        for (uint32_t i = 0; i < DestinationCount(); ++i) {
            const bool isAsked = form.action != Read || access.components >> i & 1;
            Destination(i).span = static_cast<uint8_t>(Destination(i).IsRegister() && isAsked ? value : 0);
        }
        return;
    }
    if (form.returns && Destination(0).IsRegister())
        Destination(0).span = static_cast<uint8_t>(form.action == Read ? channels * value : value);
    // The offset of a block read stands in the header and adds nothing. A single lane is counted
    // here like a full set of lanes, though it fills less; GetTiedRegister gives the rest no
    // source.
    uint32_t payload = GetHeaderRegisterCount() + DataCount() * value;
    if (form.action != BlockRead)
        payload += form.address == SurfaceAddress::Address64 ? 2 * value : value;
    Destination(DestinationCount() - 1).span = static_cast<uint8_t>(payload);
}

// The width must change before the layout, which reads it. The header stays as it is, being one
// register at both widths.
void CIRMemoryMessage::NarrowOperands()
{
    width = 8;
    LayOutRegisters();
    for (uint32_t i = BindingSource(); i < GetRegularSourceCount() && AcceptsElementSources(); ++i)
        if (Source(i).IsRegister())
            SetSourceElement(i, Source(i).reg, Source(i).element);
}

// The address source is the address itself or, in a composite one, the base. Fold relies on this
// to leave 64-bit sources in their registers.
IRDataType CIRMemoryMessage::GetSourceDataType(uint32_t source) const
{
    const SurfaceAddress address = Form().address;
    if (address == SurfaceAddress::Address64 || address == SurfaceAddress::CompositeAddress64)
        return source == AddressSource() ? IRDataType::Bits64 : IRDataType::Bits32;
    return IRDataType::None;
}

uint8_t CIRMemoryMessage::GetResultChannels() const { return Form().action == Read ? access.components : 0; }

void CIRMemoryMessage::RecordFeatures(CIRFeatures& features) const
{
    if ((IsAlignableLoad() || IsAlignableStore()) && !access.isAligned)
        features.Set(IRFeature::UnalignedAccess);
    if (access.memory == ILRegister::PrivateMemory)
        features.Set(IRFeature::PrivateMemoryAccess);
}

// Judges base + index * stride + offset term by term. With a stride of 12 the index may be
// anything, as 5 * 12 = 60; with 6 it must be a multiple of four itself. Base 2 and offset 2 are
// turned down although they add up to 4.
bool CIRMemoryMessage::IsAligned(const CDynamicBitSet& unaligned) const
{
    const auto isFree = [&](uint32_t source) {
        return IsSourceFreeOfSet(AddressSource() + source, kAlignment, unaligned);
    };
    const auto isMultiple = [this](uint32_t source) {
        const SIRSource& term = Source(AddressSource() + source);
        return term.isImmediate && term.Immediate() % kAlignment == 0;
    };
    if (!IsComposite(Form().address))
        return isFree(0);
    return isFree(0) && (isFree(1) || isMultiple(2)) && isMultiple(3);
}

ErrorCode CIRMemoryMessage::Fold(SIRFolding& folding)
{
    for (uint32_t i = BindingSource(); i < GetRegularSourceCount(); ++i)
        if (GetSourceDataType(i) != IRDataType::Bits64)
            FoldSource(*this, i, folding);
    const SurfaceForm& form = Form();
    const bool isAddition =
        form.action == Atomic && form.operation == static_cast<uint8_t>(AtomicOperation::Add);
    // A single lane is left out because its operand is a sum over the lanes, for which 1 is just
    // what one lane adds.
    if (!isAddition || access.isSingleLane || !Source(FirstDataSource()).isImmediate ||
        Source(FirstDataSource()).Immediate() != 1)
        return ErrorCode::Success;
    // MemoryAtomicIncrement and its like, which have a shorter payload.
    if (folding.chains)
        folding.chains->Unregister(*this);
    // Each add must be followed directly by its increment in IROpcode. The chains are taken off
    // before and put back after, since the layout changes the spans they were recorded with. For
    // 16 lanes with 32-bit addresses and no header, the payload shrinks from 4 registers to 2.
    opcode = static_cast<IROpcode>(static_cast<uint32_t>(opcode) + 1);
    LayOutRegisters();
    ++folding.changes;
    return folding.chains ? folding.chains->Register(*this) : ErrorCode::Success;
}

SIRTie CIRMemoryMessage::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    const SurfaceForm& form = Form();
    if (!IsScratchDestination(destination) || form.action == SizeQuery || form.action == BlockRead)
        return {};
    const uint32_t header = GetHeaderRegisterCount();
    if (offset < header) // one with a base address in it is no copy
        return IsComposite(form.address) ? SIRTie{} : TieToWhole(0, 0);
    offset -= header;

    // For 16 lanes in halves with one operand, value is 1, address 2 and partLength 3. Offset 4 is
    // then part 1, rest 1: register 1 * 2 + 1 = 3 of the address. Offset 5 is the operand's
    // register 1.
    const uint32_t parts = IsSentInHalves() ? RegistersPerValue() : 1;
    const uint32_t value = access.isSingleLane ? 1 : RegistersPerValue() / parts;
    const uint32_t address = form.address == SurfaceAddress::Address64 ? 2 * value : value;
    const uint32_t partLength = address + DataCount() * value;
    const uint32_t part = offset / partLength;
    offset %= partLength;
    // Reached by a single lane, whose payload has registers behind the one part it sends.
    if (part >= parts)
        return {};
    if (offset < address)
        return TieToWhole(AddressSource() + IsComposite(form.address), part * address + offset);
    offset -= address;
    // The sum of all lanes is one element of its register.
    return access.isSingleLane
               ? SIRTie{}
               : TieToWhole(FirstDataSource() + offset / value, part * value + offset % value);
}

} // namespace OXA
