/*
 * Lets lanes share what they read. If an address grows by a fixed step per lane, a read that lies
 * k steps further on gives a lane what the lane k places higher gets from the first one. Describe
 * admits reads with such a step, which FindStep derives from the definitions of the address. Merge
 * then issues whole reads that follow each other without a gap, and cuts the results of each old
 * read out of two adjacent ones, if that takes fewer messages than CountWithinLanes expects.
 */
#include "passes/memory/combine_strided_loads.h"

#include "ir/classes/control/declaration.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kDwordBytes = 4;
constexpr uint32_t kMostComponents = 4;
constexpr uint32_t kMostDwords = 256; // from the first that lane 0 reads to its last
constexpr uint32_t kLongestSum = 12;  // of operations that an address is traced through

} // namespace

CCombineStridedLoadsPass::CCombineStridedLoadsPass(CIRProgram& program)
    : CCombineLoadsPass(program, kMostDwords)
{
}

// Lanes read for each other, so that all must be there.
bool CCombineStridedLoadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    if (ir.kind != IRKind::SurfaceRead || ir.MayMissChannels() ||
        !CCombineLoadsPass::Describe(ir, key, range))
        return false;
    const SDwordAccess access = *FindDwordAccess(ir);
    // Combined reads go beyond the last place that the program asks for. Only bound buffers allow that.
    if (access.hasWideAddress || access.stride != 0 || ir.GetHeaderRegisterCount() != 0)
        return false;
    const std::optional<uint32_t> step = FindStep(ir.Source(access.addressSource));
    // The step counts bytes, so that 4, 8, 12 and 16 pass. An address that falls by 4 has the step
    // 0xFFFFFFFC, which is far above the limit.
    if (!step || *step == 0 || *step % kDwordBytes != 0 || *step / kDwordBytes > kMostComponents)
        return false;
    // All reads of a group have the same components.
    key.sources.back() = ImmediateSource(access.components >> std::countr_zero(access.components));
    return true;
}

// The local index grows by 1 where dimension 0 is marked. For a local id, the entry of its own
// dimension serves as the step, and an index behind the last dimension gives none.
std::optional<uint32_t> CCombineStridedLoadsPass::FindStepOfPayload(const CIRInstruction& declaration) const
{
    const auto& payload = As<CIRPayloadDeclaration>(declaration);
    const SGroupDimensions& group = program.groupDimensions;
    if (payload.holdsSeveral)
        return {};
    if (payload.payloadKind == PayloadKind::ComputeLocalIndex && group.marked[0])
        return 1;
    if (payload.payloadKind != PayloadKind::ComputeLocalId || payload.index >= std::size(group.marked))
        return {};
    return group.marked[payload.index];
}

// Follows a value back through its definitions and works out the step on the way. Constants and
// single elements are the same for all lanes and give 0, while an operation that isn't listed
// gives none. The depth limits the search, as an addition follows both of its sources.
std::optional<uint32_t> CCombineStridedLoadsPass::FindStep(const SIRSource& value, uint32_t depth) const
{
    if (value.isImmediate || value.elementSelected)
        return 0;
    const CIRInstruction* const ir = DefinitionOf(value);
    if (!ir || value.HasModifier() || depth > kLongestSum || ir->IsPredicated() || ir->TiedSourceCount() != 0)
        return {};
    if (ir->opcode == DeclarePayloadRegister)
        return FindStepOfPayload(*ir);
    if (ir->uniformity == kUniform)
        return 0;
    const auto source = [&](uint32_t index) { return FindStep(ir->Source(index), depth + 1); };
    // A local id with step 1 that is shifted left by 4 gives 1 * 16 + 0 = 16, the largest step
    // that Describe takes. An added value contributes its own step, which is 0 for a constant.
    const auto scaled = [&](uint32_t factor, uint32_t added) -> std::optional<uint32_t> {
        const std::optional<uint32_t> step = source(0), other = added ? source(added) : std::optional(0u);
        return step && other ? std::optional(*step * factor + *other) : std::nullopt;
    };
    switch (ir->opcode) {
    case RegisterMove:
    case ComputeWidenWord:
        return source(0);
    case ComputeScaledIndex:
        return source(1);
    case ComputeScaledIndexWord:
        return source(2);
    case ScalarAddS32:
        return scaled(1, 1);
    case ScalarShiftLeft:
        return ir->Source(1).isImmediate ? scaled(1u << (ir->Source(1).Immediate() & 31), 0) : std::nullopt;
    case ScalarMultiplyAddS32:
    case ScalarMultiplyAddU32:
        return ir->Source(1).isImmediate && ir->Destination(0).IsRegister(value.reg)
                   ? scaled(ir->Source(1).Immediate(), 2)
                   : std::nullopt;
    default:
        return {};
    }
}

// How many messages the group takes when every lane reads for itself, which the next pass sees to.
uint32_t CCombineStridedLoadsPass::CountWithinLanes(const Group& group)
{
    // Fills messages in rising order, up to four dwords each: single dwords at 0, 1, 2, 3 and 6
    // make two. Without memory the result is 0, which makes Merge leave the group alone.
    Array<SReadRange> ranges;
    for (const Read& read : group.reads)
        if (!Check(ranges.PushBack(read.range)))
            return 0;
    std::ranges::sort(ranges, {}, &SReadRange::first);
    uint32_t messages = 0;
    SReadRange message;
    for (const SReadRange& range : ranges) {
        const bool joins = messages != 0 && message.With(range).count <= kMostComponents;
        message = joins ? message.With(range) : range;
        messages += !joins;
    }
    return messages;
}

void CCombineStridedLoadsPass::Merge(const Group& group)
{
    CIRInstruction& first = *group.reads[0].ir;
    const SDwordAccess access = *FindDwordAccess(first);
    const uint32_t shift = std::countr_zero(access.components), components = access.components >> shift;
    const auto count = static_cast<uint32_t>(std::popcount(components));
    const uint32_t lanes = first.width, step = *FindStep(first.Source(access.addressSource)) / kDwordBytes;

    // The lane that reads now what lane 0 did.
    const auto laneOf = [&](const Read& read) {
        return static_cast<uint32_t>(read.range.first - group.range.first) / step;
    };
    const auto isInStep = [&](const Read& read) {
        return static_cast<uint32_t>(read.range.first - group.range.first) % step == 0;
    };
    uint32_t lastLane = 0;
    for (const Read& read : group.reads)
        lastLane = std::max(lastLane, laneOf(read));
    // The reads need the places of lanes 0 to lastLane + lanes - 1. With 8 lanes, a lastLane of 0
    // takes one whole read, 3 takes two and 9 takes three.
    const uint32_t wholes = (lastLane + 2 * lanes - 1) / lanes;
    if (!std::ranges::all_of(group.reads, isInStep) || wholes >= CountWithinLanes(group))
        return;

    Array<uint32_t> values; // the first register of each whole read
    // The dword at the first read's own address. For a mask of 0b0110 that is one below its range,
    // and the whole reads, whose mask becomes 0b0011, must make up for it.
    const int32_t start = group.reads[0].range.first - static_cast<int32_t>(shift);
    for (uint32_t i = 0; i < wholes; ++i) {
        const RefPtr<CIRInstruction> whole =
            CreateDwordAccess(*this, first, static_cast<uint8_t>(components));
        if (!Check(SuccessIf(static_cast<bool>(whole), ErrorCode::OutOfMemory)))
            return;
        // With 8 lanes and a step of 2 dwords, the second whole read begins 16 dwords behind the
        // first.
        const int32_t place = group.range.first + static_cast<int32_t>(i * lanes * step);
        whole->Source(access.addressSource) =
            MoveAddress(first, access, static_cast<int32_t>(kDwordBytes) * (place - start));
        if (!InsertBefore(first, whole) || !Check(values.PushBack(TakeApart(*whole, count))))
            return;
    }
    for (const Read& read : group.reads) {
        const uint32_t lane = laneOf(read);
        uint32_t parts[kMostComponents];
        for (uint32_t c = 0; c < count; ++c) {
            const uint32_t offset = c * access.registersPerValue;
            parts[c] = values[lane / lanes] + offset;
            // Such a read matches a whole read lane for lane. Any other also needs the next whole
            // read, which the rounding up of wholes provides.
            if (lane % lanes == 0)
                continue;
            SIRSource window[2];
            for (uint32_t i = 0; i < 2; ++i) {
                window[i].reg = values[lane / lanes + i] + offset;
                window[i].span = access.registersPerValue;
            }
            // For lane 3 of 8, the window takes lanes 3 to 7 of the first whole read and lanes 0
            // to 2 of the second.
            parts[c] = Compute(*read.ir, ScalarRegisterWindowMove,
                               {window[0], window[1], ImmediateSource(lane % lanes)})
                           .reg;
        }
        if (Ok(Status()))
            HandOver(*read.ir, {parts, count});
    }
}

} // namespace OXA
