/*
 * Narrows what instructions deliver to what later code uses. Visit picks a trim by opcode and
 * kind: instructions with several destinations lose single ones, while for a four-channel result
 * the channels in use are found through its splits, the result shrinks and the splits are adapted
 * to it. Blocks are visited backward, so a reader that was removed further down no longer counts
 * when the instruction that feeds it comes up. The round decides whether buffer loads and samples
 * take part.
 */
#include "passes/late/trim_results.h"

#include "device/products.h"
#include "ir/classes/message/sampling.h"

#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kChannels = 4;
constexpr uint8_t kAllChannels = 0xF;

bool FitsWord(const SIRSource& source) { return source.isImmediate && source.Immediate() <= 0xFFFF; }

} // namespace

bool CTrimResultsPass::Visit(CIRInstruction& ir)
{
    using enum IROpcode;
    switch (ir.opcode) {
    case ScalarMultiplyWideS32:
    case ScalarMultiplyWideU32:
        return TrimWideMultiply(ir);
    case ScalarMultiplyAddS32:
    case ScalarMultiplyAddU32:
        return TrimMultiplyAdd(ir);
    case ScalarAddCarryToFlag:
    case ScalarSubtractBorrowToFlag:
        // The range starts behind the ordinary destinations, so only the extra ones can go and the
        // sum or difference itself stays.
        return DropUnusedDestinations(ir, ir.DestinationCount(), ir.AllDestinationCount());
    default:
        break;
    }
    if (ir.kind == IRKind::ScalarAlu || ir.IsPhi())
        return false;
    if (ir.IsAlignableLoad())
        return TrimSeparateChannels(ir);
    // Lowered reads are trimmed in every round, buffer loads only in the first.
    if (ir.IsLoweredRead() || (round_ == TrimRound::First && ir.IsBufferLoad() && !ir.MustKeep()))
        return TrimChannels(ir);
    if (round_ == TrimRound::Last && ir.kind == IRKind::Sample && ir.GetResultChannels() == kAllChannels)
        return TrimSample(As<CIRSample>(ir));
    // An atomic operation may do without its answer.
    if (ir.kind == IRKind::MemoryMessage && ir.DestinationCount() == 2)
        return DropUnusedDestinations(ir, 0, 1);
    return false;
}

// The destination keeps its place with a span of zero, so the others keep their indexes and
// callers can go on counting through them.
void CTrimResultsPass::DropDestination(CIRInstruction& ir, uint32_t index)
{
    chains.ClearDefinitionOf(ir, index);
    ir.Destination(index).span = 0;
}

bool CTrimResultsPass::DropUnusedDestinations(CIRInstruction& ir, uint32_t first, uint32_t end)
{
    bool changed = false;
    for (uint32_t i = first; i < end; ++i) {
        // Scratch destinations have no readers by nature, so a lack of uses says nothing about
        // whether they are needed.
        const bool isScratch = i < ir.DestinationCount() && ir.IsScratchDestination(i);
        if (isScratch || !IsUnused(ir.Destination(i)))
            continue;
        DropDestination(ir, i);
        changed = true;
    }
    return changed;
}

// Most products write an intermediate result to the scratch destination. Where one factor is short and only
// the low half is read, they need none.
bool CTrimResultsPass::TrimWideMultiply(CIRInstruction& ir)
{
    // A precise product stays though nothing reads it, and has to write somewhere.
    if (!chains.HasUses(ir.Destination(0).reg) && !chains.HasUses(ir.Destination(1).reg))
        return false;
    // Destination 0 takes the high half and destination 1 the low one. Any one of the three
    // conditions below is enough to keep the scratch destination.
    const bool hasHighHalf = ir.Destination(0).IsRegister() && !IsUnused(ir.Destination(0));
    const bool needsScratch = !FitsWord(ir.Source(1)) || hasHighHalf || SplitsMultiplies(program.platform);
    bool changed = false;
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i) {
        if (!IsUnused(ir.Destination(i)) || (ir.IsScratchDestination(i) && needsScratch))
            continue;
        DropDestination(ir, i);
        changed = true;
    }
    return changed;
}

bool CTrimResultsPass::TrimMultiplyAdd(CIRInstruction& ir)
{
    // One immediate factor of at most 0xFFFF is enough to do without destination 1, but for source
    // 1 the result must also be packed as dwords.
    const bool isShort =
        (FitsWord(ir.Source(1)) && ir.Destination(0).packing == Packing::Dword) || FitsWord(ir.Source(0));
    if (!isShort || ir.DestinationCount() < 2 || !ir.Destination(1).IsRegister())
        return false;
    DropDestination(ir, 1);
    return true;
}

// A read with a destination for each channel.
bool CTrimResultsPass::TrimSeparateChannels(CIRInstruction& ir)
{
    // If channels 0, 1 and 3 are asked for (0b1011) and only 0 and 1 have uses, destination 3 is
    // dropped and the mask becomes 0b0011. A load without any reader is left as it is.
    const uint8_t asked = ir.GetResultChannels();
    uint8_t needed = 0;
    for (uint32_t i = 0; i < kChannels; ++i)
        if (asked >> i & 1 && chains.HasUses(ir.Destination(i).reg))
            needed |= static_cast<uint8_t>(1u << i);
    if (needed == 0 || needed == asked)
        return false;
    for (uint32_t i = 0; i < kChannels; ++i)
        if ((asked & ~needed) >> i & 1)
            DropDestination(ir, i);
    ir.SetResultChannels(needed);
    return true;
}

// The channels that something reads: all of them, unless only splits into channels read the result.
uint8_t CTrimResultsPass::ChannelsRead(const CIRInstruction& ir) const
{
    // Stays 0 when there are no users, or when no split has a destination in use. Callers have to
    // treat that case apart, since an empty channel mask is no valid request.
    uint8_t read = 0;
    for (const CIRInstruction& user : chains.UsersOf(ir.Destination(0).reg)) {
        if (user.opcode != IROpcode::RegisterSplit || user.DestinationCount() != kChannels)
            return kAllChannels;
        for (uint32_t i = 0; i < kChannels; ++i)
            if (user.Destination(i).IsRegister() && chains.HasUses(user.Destination(i).reg))
                read |= static_cast<uint8_t>(1u << i);
    }
    return read;
}

bool CTrimResultsPass::RemoveWithSplits(CIRInstruction& ir)
{
    // ChannelsRead returned 0, so every user is a split whose own results are unread. They go
    // before the instruction whose result they read.
    for (CIRInstruction& split : chains.UsersOf(ir.Destination(0).reg))
        Remove(split);
    Remove(ir);
    return true;
}

// If only one channel is left, the instruction writes it right where the split would put it.
bool CTrimResultsPass::WriteWithoutSplit(CIRInstruction& ir, CIRInstruction& split, uint32_t channel)
{
    // Copied, because the split is gone by the time it is needed. The split also has to go first,
    // or its register would have two definitions.
    const SIRDestination destination = split.Destination(channel);
    Remove(split);
    return SetDestination(ir, 0, destination);
}

bool CTrimResultsPass::TrimChannels(CIRInstruction& ir)
{
    if (ir.GetResultChannels() != kAllChannels)
        return false;
    const uint8_t read = ChannelsRead(ir);
    if (read == kAllChannels)
        return false;
    if (read == 0)
        return RemoveWithSplits(ir);

    ir.SetResultChannels(read);
    SIRDestination& result = ir.Destination(0);
    // A span of 8 means two registers for each channel. If channels 0 and 2 are read (0b0101), the
    // span becomes 4.
    const auto registers = static_cast<uint8_t>(result.span / kChannels);
    result.span = static_cast<uint8_t>(std::popcount(read) * registers);
    return TrimSplits(ir, read);
}

bool CTrimResultsPass::TrimSample(CIRSample& sample)
{
    const uint8_t read = ChannelsRead(sample);
    // Asking for fewer components must pay off: when the sample would return all four anyway, it
    // stays. An unread sample isn't removed here either.
    if (read == 0 || sample.ComponentsWorthAsking(read) == kAllChannels)
        return false;
    const RefPtr<CIRInstruction> smaller = sample.WithComponents(read);
    // The smaller message may need a header that the old one did without. Its last source then
    // takes the thread header, and without one the sample stays whole.
    if (smaller && smaller->GetHeaderRegisterCount() > sample.GetHeaderRegisterCount()) {
        const std::optional<uint32_t> header = FindThreadHeader();
        if (!header)
            return false;
        smaller->Source(smaller->SourceCount() - 1).reg = *header;
    }
    // The splits are adapted only after the replacement succeeded, as they are looked up as users
    // of the smaller sample's result.
    return Replace(sample, smaller) && TrimSplits(*smaller, read);
}

// Adapts the splits to a result that has only these channels left.
bool CTrimResultsPass::TrimSplits(CIRInstruction& ir, uint8_t read)
{
    const SIRDestination& result = ir.Destination(0);
    CIRInstruction* onlySplit = chains.OnlyUser(result.reg);
    // One register left means one channel left: a mask of 0b0100 gives channel 2, whose split
    // destination the instruction takes over. With a second split or a wider result the splits
    // stay and only shrink.
    if (result.span == 1 && onlySplit)
        return WriteWithoutSplit(ir, *onlySplit, static_cast<uint32_t>(std::countr_zero(read)));
    for (CIRInstruction& split : chains.UsersOf(result.reg)) {
        split.Source(0).span = result.span;
        for (uint32_t i = 0; i < kChannels; ++i)
            if (!(read >> i & 1))
                DropDestination(split, i);
    }
    return true;
}

} // namespace OXA
