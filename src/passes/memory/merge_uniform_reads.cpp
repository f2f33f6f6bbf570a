/*
 * Turns buffer reads that give all channels the same into eight-channel messages, and copies the
 * wanted elements back to every channel. Describe tells the reads apart by resource, access
 * version and address, with the constant offset as a range of dwords. Merge gives each lane of one
 * message a share of the group's range; a read without partners is only narrowed, if it is wider
 * than eight channels. Both ways go through ReadOnEightChannels, which issues the message, and
 * SpreadElements, which replaces the old read. A failure before that replacement leaves the old
 * read in place.
 */
#include "passes/memory/merge_uniform_reads.h"

#include "ir/classes/message/surface_access.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kChannels = SLaneShares::kLanes;
constexpr uint32_t kComponents = 4;
constexpr int32_t kDwordBytes = 4;

// Merge removes the read and issues a new one with another width and other offsets. Reads that
// must stay, or that carry a predicate, a check, a header or tied sources, are therefore left
// alone.
bool IsPlainRead(const CIRSurfaceAccess& read)
{
    const SurfaceAccess& access = read.access;
    const SurfaceAddress address = read.Form().address;
    return (address == SurfaceAddress::Raw || address == SurfaceAddress::Structured) &&
           read.Form().action == SurfaceAction::Read && !read.MustKeep() && !access.isPredicated &&
           !access.isChecked && !read.HasHeaderSource() && read.TiedSourceCount() == 0 &&
           !read.Destination(0).IsPacked();
}

// The offset is the last part of the address.
uint32_t OffsetSource(const CIRSurfaceAccess& read) { return read.Address().sources - 1u; }

} // namespace

// Eight lanes with four components each make 32 dwords the most for a group. SLaneShares then
// gives four places to a lane, which still fit the component mask.
CMergeUniformReadsPass::CMergeUniformReadsPass(CIRProgram& program)
    : CMergeReadsPass(program, kChannels * kComponents, {IRKind::SurfaceRead})
{
}

void CMergeUniformReadsPass::VisitProgram()
{
    // The keys hold access versions, so these have to be there before the first Describe. Without
    // them nothing is merged.
    if (NumberAccesses())
        CMergeReadsPass::VisitProgram();
}

bool CMergeUniformReadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    if (ir.uniformity != kUniform)
        return false;
    const auto& read = As<CIRSurfaceAccess>(ir);
    if (!IsPlainRead(read))
        return false;
    key = KeyOf(ir);
    key.resourceSlot = read.access.slot;
    const SIRSource& offset = read.Source(OffsetSource(read));
    const auto bytes = static_cast<int32_t>(offset.Immediate());
    // Such a read has no place in dwords, so its range stays at the default. Merge doesn't look at
    // the range of a group with one read, and can still narrow it.
    if (!offset.isImmediate || bytes % kDwordBytes != 0) {
        static_cast<SIROperand&>(key.sources[2]) = read.Destination(0); // so that no other read joins it
        return true;
    }
    // The range goes from the lowest to the highest component in use, holes included. Mask 1010 at
    // byte 16 gives first = 4 + 1 = 5 and count = 4 - 1 = 3, although dword 6 isn't wanted.
    const uint32_t components = read.access.components;
    const auto first = static_cast<uint32_t>(std::countr_zero(components));
    range = {bytes / kDwordBytes + static_cast<int32_t>(first),
             static_cast<uint32_t>(std::bit_width(components)) - first};
    if (OffsetSource(read) != 0)
        key.sources[0] = read.Source(0);
    if (read.access.hasIndex)
        key.sources[1] = read.Source(read.IndexSource());
    return true;
}

void CMergeUniformReadsPass::Merge(const Group& group)
{
    auto& first = As<CIRSurfaceAccess>(*group.reads[0].ir);
    SIRSource values[kComponents];
    if (group.reads.Size() == 1) {
        const auto count = static_cast<uint32_t>(std::popcount(first.access.components));
        const std::optional<uint32_t> registers =
            first.width > kChannels ? ReadOnEightChannels(first, nullptr, first.access.components)
                                    : std::nullopt;
        for (uint32_t i = 0; registers && i < count; ++i)
            values[i] = ElementOf(*registers + i, 0);
        if (registers)
            SpreadElements(first, {values, count});
        return;
    }
    // Ten dwords give size 2 and lastStart 8: the lanes start at 0, 2, 4, 6, 8, 8, 8, 8. Dword 9
    // is then found in lane 4, in the second register.
    const SLaneShares shares(group.range.count);
    const SIRSource offsets = SpreadOffsets(first, group.range.first, shares);
    const std::optional<uint32_t> registers =
        ReadOnEightChannels(first, &offsets, static_cast<uint8_t>((1u << shares.size) - 1));
    for (const Read& member : group.reads) {
        if (!registers || !Ok(Status()))
            return;
        auto& read = As<CIRSurfaceAccess>(*member.ir);
        auto dword = static_cast<uint32_t>(member.range.first - group.range.first);
        uint32_t count = 0;
        // The shifted mask starts at the member's first dword. Holes advance dword but not count,
        // so values stays dense, in the order of the components.
        for (uint32_t left = read.access.components >> std::countr_zero(read.access.components); left != 0;
             left >>= 1, ++dword)
            if (left & 1) {
                const uint32_t lane = shares.LaneOf(dword);
                values[count++] = ElementOf(*registers + dword - shares.StartOf(lane), lane);
            }
        SpreadElements(read, {values, count});
    }
}

std::optional<uint32_t> CMergeUniformReadsPass::ReadOnEightChannels(CIRSurfaceAccess& read,
                                                                    const SIRSource* offsets,
                                                                    uint8_t components)
{
    SurfaceAccess access = read.access;
    access.components = components;
    Array<SIRSource> sources;
    // Address parts other than replaced offsets come from one element each, as the eight lanes no
    // longer stand for the channels of the read.
    for (uint32_t i = 0; i < read.SourceCount(); ++i) {
        const std::optional<SIRSource> source =
            offsets && i == OffsetSource(read) ? *offsets : ReadOnce(read, read.Source(i));
        if (!source || !Check(sources.PushBack(*source)))
            return {};
    }
    const RefPtr<CIRInstruction> narrow =
        CreateFor(read, read.opcode, {.surface = &access}, {sources.Data(), sources.Size()});
    if (!narrow)
        return {};
    // A lane fetches its share for everyone, so it has to run even where the channel of the same
    // number is disabled.
    narrow->width = kChannels;
    narrow->noMask = true;
    narrow->widthPlan = WidthPlan::Keep;
    narrow->SetAccessVersion(read.GetAccessVersion());
    narrow->Destination(0).type = read.Destination(0).type;
    if (!InsertBefore(read, narrow))
        return {};
    // Needs the message in its block. Eight channels of a dword fill one register, so there are as
    // many parts as components.
    const uint32_t registers = TakeApart(*narrow, static_cast<uint32_t>(std::popcount(components)));
    return Ok(Status()) ? std::optional(registers) : std::nullopt;
}

void CMergeUniformReadsPass::SpreadElements(CIRSurfaceAccess& read, std::span<const SIRSource> values)
{
    uint32_t copies[kComponents];
    for (uint32_t i = 0; i < values.size(); ++i) {
        RefPtr<CIRInstruction> copy = CreateFor(read, IROpcode::BroadcastElement,
                                                {.registers = read.RegistersPerValue()}, {&values[i], 1});
        if (!copy)
            return;
        copy->Destination(0).type = read.Destination(0).type;
        copies[i] = copy->Destination(0).reg;
        if (!InsertBefore(read, std::move(copy)))
            return;
    }
    // Comes last, since it removes the read before which the copies were inserted.
    HandOver(read, {copies, values.size()});
}

SIRSource CMergeUniformReadsPass::SpreadOffsets(CIRSurfaceAccess& read, int32_t firstDword,
                                                const SLaneShares& shares)
{
    SIRSource sources[kChannels];
    // Unsigned arithmetic lets negative dwords wrap to the right bytes. With firstDword 5 and ten
    // places, the offsets are 20, 28, 36, 44 and then 52 four times.
    for (uint32_t i = 0; i < kChannels; ++i)
        sources[i].MakeImmediate(kDwordBytes * (static_cast<uint32_t>(firstDword) + shares.StartOf(i)));
    RefPtr<CIRInstruction> offsets =
        CreateFor(read, IROpcode::ScalarConstantVector, {.sources = kChannels}, sources);
    SIRSource result;
    if (!offsets)
        return result;
    offsets->width = kChannels;
    offsets->noMask = true;
    offsets->widthPlan = WidthPlan::Keep;
    // Has to be taken before the instruction is moved away.
    static_cast<SIROperand&>(result) = offsets->Destination(0);
    InsertBefore(read, std::move(offsets));
    return result;
}

} // namespace OXA
