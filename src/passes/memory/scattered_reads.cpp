/*
 * Merges reads of constant buffers at computed indices in three ways. Each pass describes a read
 * by a key, which holds what must agree, and by a constant place, which may differ; the base class
 * forms groups from these, and Merge puts one message before the first read of a group. The first
 * pass loads a whole vector where channels have their own indices and takes it apart. The second
 * joins two such loads of eight channels into one of sixteen. The third serves uniform reads with
 * one message for up to two vectors and broadcasts single elements from it.
 */
#include "passes/memory/scattered_reads.h"

#include "ir/classes/alu/transfer/transfer.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kVectorDwords = 4;
constexpr uint32_t kEightChannels = 8; // that fill a register

// The shift rounds down, also below zero: dword -1 is component 3 of vector -1, which agrees with
// ComponentOf.
int32_t VectorOf(int32_t dword) { return dword >> 2; }
// Counts without a sign, for programs may name any place: addresses begin again behind the last one.
int32_t DwordAt(uint32_t vector, int32_t dwords, int32_t bytes = 0)
{
    // Vector 2 with 5 dwords and 8 bytes gives 8 + 5 + 2 = 15.
    return static_cast<int32_t>(kVectorDwords * vector + static_cast<uint32_t>(dwords) +
                                static_cast<uint32_t>(bytes / 4));
}
uint32_t ComponentOf(int32_t dword) { return static_cast<uint32_t>(dword) % kVectorDwords; }

} // namespace

// Splits the offset into a variable index, left in the key, and constants at two levels: dwords
// added after the shift and vectors added before it. Yields nothing for a read of another form.
std::optional<int32_t> CScatteredReadsPass::FindPlace(const CIRInstruction& ir, SReadKey& key) const
{
    if (ir.opcode != IROpcode::BoundScatteredRead || ir.Destination(0).IsPacked())
        return {};
    const SReadAddress address = As<CIRTransfer>(ir).GetReadAddress();
    if (address.memory || !address.position->isImmediate)
        return {};
    // For component 2, the offset ((i + 3) << 2) + 1 and position 10, dwords becomes 3 and vectors
    // 3, so the result is 4 * 13 + 3 = 55, counted from vector i.
    int32_t dwords = static_cast<int32_t>(address.component), vectors = 0;
    const std::optional<SIRSource> index = FindShifted(FindBase(ir, *address.offset, dwords), 2);
    if (!index)
        return {};
    key = KeyOf(ir);
    key.resourceSlot = address.resourceSlot;
    key.sources[0] = FindBase(ir, *index, vectors);
    // A descriptor chosen at run time must agree as well, or reads of different buffers would
    // share a group.
    if (address.index)
        key.sources[1] = *address.index;
    return DwordAt(static_cast<uint32_t>(vectors) + address.position->Immediate(), dwords);
}

// --- An index for each channel

bool CMergeScatteredReadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    const std::optional<int32_t> dword = ir.IsComponentRead() ? FindPlace(ir, key) : std::nullopt;
    if (!dword || key.sources[0].elementSelected)
        return false;
    // The vector belongs to the key and only the component to the range, so a group never leaves
    // its vector: dword 55 becomes vector 13, component 3.
    key.further = static_cast<uint32_t>(VectorOf(*dword));
    range.first = static_cast<int32_t>(ComponentOf(*dword));
    return true;
}

// A group with several components reads all of them, so that any other may join.
bool CMergeScatteredReadsPass::Accepts(const Group& group, const CBasicBlock& block,
                                       const SReadRange& range) const
{
    return group.range.count > 1 || CScatteredReadsPass::Accepts(group, block, range);
}

// Loads all four components for each channel and renames the results of the reads to the matching
// registers.
void CMergeScatteredReadsPass::Merge(const Group& group)
{
    // Reads of a single component stay as they are, even if there are several.
    if (group.range.count == 1)
        return;
    auto& first = As<CIRTransfer>(*group.reads[0].ir);
    const SIRDestination value = first.Destination(0);
    const SIRSource sources[] = {group.key.sources[0], ImmediateSource(group.key.further),
                                 group.key.sources[1]};
    const RefPtr<CIRInstruction> wide =
        CreateFor(first, IROpcode::SamplerLoad,
                  {.registers = kVectorDwords * value.span, .dynamicIndex = first.HasDynamicDescriptor()},
                  std::span(sources).first(first.HasDynamicDescriptor() ? 3 : 2));
    if (!wide)
        return;
    As<CIRTransfer>(*wide).access = first.access;
    // The load returns the vector from its beginning, whichever component the first read wanted.
    As<CIRTransfer>(*wide).access.component = 0;
    wide->Destination(0).type = value.type;
    if (!InsertBefore(first, wide))
        return;
    const uint32_t components = TakeApart(*wide, kVectorDwords);
    for (const Read& read : group.reads) {
        if (!Ok(Status()))
            return;
        // Each component takes span registers: with a span of 2, component 3 begins 6 registers
        // behind the first.
        Rename(read.ir->Destination(0).reg,
               components + static_cast<uint32_t>(read.range.first) * value.span);
        Remove(*read.ir);
    }
}

// --- Pairs of vector loads

bool CPairVectorLoadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    const auto& load = As<CIRTransfer>(ir);
    if (ir.opcode != IROpcode::SamplerLoad || ir.width != kEightChannels || ir.noMask ||
        ir.Destination(0).IsPacked() || load.UsesNoBindingTable() || load.HasDynamicDescriptor())
        return false;
    // Merge removes the split together with the load, so nothing else may use the loaded value.
    const CIRInstruction* split = chains.OnlyUser(ir.Destination(0).reg);
    if (!split || split->opcode != IROpcode::RegisterSplit || split->DestinationCount() != kVectorDwords)
        return false;
    const SReadAddress address = load.GetReadAddress();
    key = KeyOf(ir);
    key.resourceSlot = address.resourceSlot;
    key.sources[0] = *address.offset;
    // Here places count vectors, not dwords.
    range.first = static_cast<int32_t>(address.position->Immediate());
    return true;
}

bool CPairVectorLoadsPass::Accepts(const Group& group, const CBasicBlock& block,
                                   const SReadRange& range) const
{
    // Two loads fill a message, so a group that has its second one is closed. Loads of the same
    // vector are no pair, as the distance between them would be zero.
    return group.reads.Size() == 1 && group.reads[0].ir->block == &block && range != group.range;
}

// The lower eight channels read the lower vector and the upper eight the higher one, at the same
// channel indices.
void CPairVectorLoadsPass::Merge(const Group& group)
{
    if (group.reads.Size() == 1)
        return;
    // The number of the read with the lower vector, 0 or 1, as the group need not be in order of
    // place.
    const uint32_t lower = group.reads[1].range.first < group.reads[0].range.first;
    CIRInstruction& first = *group.reads[0].ir;
    const SIRSource index = group.key.sources[0];
    const auto insert = [&](IROpcode opcode, const SIRArguments& arguments,
                            std::initializer_list<SIRSource> sources) {
        SIRSource result;
        RefPtr<CIRInstruction> ir = CreateFor(first, opcode, arguments, {sources.begin(), sources.size()});
        if (ir) {
            // Taken before the instruction is handed over in the next line.
            static_cast<SIROperand&>(result) = ir->Destination(0);
            InsertBefore(first, std::move(ir));
        }
        return result;
    };
    // The message has one constant position, so the distance goes into the index. For vectors 13
    // and 16 the range counts 4: the upper channels get index + 3, and with position 13 they reach
    // vector 16.
    const SIRSource higher =
        insert(IROpcode::ScalarAddS32, {}, {index, ImmediateSource(group.range.count - 1)});
    const SIRSource both = insert(IROpcode::RegisterJoin, {.parts = 2}, {index, higher});
    const SIRSource sources[] = {both, ImmediateSource(static_cast<uint32_t>(group.range.first))};
    const RefPtr<CIRInstruction> wide =
        CreateFor(first, IROpcode::SamplerLoad, {.registers = 2 * kVectorDwords}, sources);
    if (!wide)
        return;
    wide->width = 2 * kEightChannels;
    wide->noMask = true; // the upper channels have no mask of their own
    As<CIRTransfer>(*wide).access = As<CIRTransfer>(first).access;
    wide->Destination(0).type = first.Destination(0).type;
    if (!InsertBefore(first, wide))
        return;
    const uint32_t components = TakeApart(*wide, 2 * kVectorDwords);
    for (uint32_t i = 0; i < 2 && Ok(Status()); ++i) {
        CIRInstruction& load = *group.reads[i].ir;
        CIRInstruction& split = *chains.OnlyUser(load.Destination(0).reg);
        // Both halves of a component lie next to each other, so component 2 of the higher vector
        // is in register 2 * 2 + 1 = 5 behind the first. Parts of the split without a register
        // have no users to rename.
        for (uint32_t component = 0; component < kVectorDwords; ++component)
            if (split.Destination(component).IsRegister())
                Rename(split.Destination(component).reg, components + 2 * component + (i != lower));
        Remove(split);
        Remove(load);
    }
}

// --- One index for all

bool CShareScatteredReadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    // The merged message takes one index for all channels, so each of them must want the same
    // value.
    if (ir.uniformity != kUniform)
        return false;
    const std::optional<int32_t> dword =
        ir.opcode == IROpcode::AddressScatteredRead ? FindWidePlace(ir, key) : FindPlace(ir, key);
    const auto isThere = [&](const SIRSource& source) { return IsThereWithoutChannels(source); };
    // The merged read runs without a mask. A source computed under the mask of upper channels may
    // not have been written when these are off.
    if (!dword || (ir.channelGroup != 0 && !std::ranges::all_of(key.sources, isThere)))
        return false;
    // The whole dword, vector included, since a group may span two vectors.
    range.first = *dword;
    return true;
}

// Whether a source has its value even when all upper channels of a thread are off.
bool CShareScatteredReadsPass::IsThereWithoutChannels(const SIRSource& source) const
{
    const CIRInstruction* definition = DefinitionOf(source);
    // Anything not computed by an instruction in a block counts as present; a computed value does
    // if it is written without a mask.
    return !definition || !definition->block || definition->noMask;
}

// Recognises a buffer address packed from two dwords plus an extended offset in bytes, and gathers
// the constants of the offset at three levels.
std::optional<int32_t> CShareScatteredReadsPass::FindWidePlace(const CIRInstruction& ir, SReadKey& key) const
{
    const auto find = [this](const SIRSource& source, IROpcode opcode) {
        const CIRInstruction* definition = DefinitionOf(source);
        return definition && definition->opcode == opcode && HasPlainResult(*definition, source) ? definition
                                                                                                 : nullptr;
    };
    const CIRInstruction* sum = find(ir.Source(0), IROpcode::ScalarAddU64);
    const CIRInstruction* buffer = sum ? find(sum->Source(0), IROpcode::ScalarPack64) : nullptr;
    const CIRInstruction* offset = sum ? find(sum->Source(1), IROpcode::ScalarU32ToU64) : nullptr;
    // Both halves must be neighbouring elements of one register, so that the first alone
    // identifies the buffer in the key.
    if (!buffer || !offset || !buffer->Source(0).elementSelected ||
        !buffer->Source(1).IsRegister(buffer->Source(0).reg) ||
        buffer->Source(1).element != buffer->Source(0).element + 1)
        return {};
    // For (((i + 1) << 2) + 3 << 2) + 8, bytes is 8, dwords 3 and vectors 1: dword 4 + 3 + 2 = 9
    // from vector i. A single shift by 4 leaves dwords at 0.
    int32_t bytes = 0, dwords = 0, vectors = 0;
    const SIRSource scaled = FindBase(*offset, offset->Source(0), bytes);
    std::optional<SIRSource> index = FindShifted(scaled, 4);
    if (const std::optional<SIRSource> inDwords = index ? std::nullopt : FindShifted(scaled, 2))
        index = FindShifted(FindBase(*offset, *inDwords, dwords), 2);
    // A rest of single bytes could not be expressed in dwords.
    if (!index || bytes % 4 != 0)
        return {};
    key = KeyOf(ir);
    key.sources[0] = FindBase(*offset, *index, vectors);
    key.sources[2] = buffer->Source(0);
    return DwordAt(static_cast<uint32_t>(vectors), dwords, bytes);
}

// A message reads at two addresses, so that a group has at most two vectors.
bool CShareScatteredReadsPass::Accepts(const Group& group, const CBasicBlock& block,
                                       const SReadRange& range) const
{
    // No third vector gets in, so the ends of the range name both. With dwords 9 and 30 these are
    // vectors 2 and 7, and dword 17 in vector 4 is refused although it lies between them.
    const int32_t low = VectorOf(group.range.first), high = VectorOf(group.range.End() - 1);
    const int32_t vector = VectorOf(range.first);
    const bool isHere = group.reads[0].ir->block == &block;
    if (!isHere && (freedom_ == 1 || freedom_ == 2))
        return false;
    if (low == high)
        return vector == low || freedom_ >= 5 || (isHere && freedom_ != 1);
    return (vector == low || vector == high) && (isHere || freedom_ >= 4);
}

// Reads both vectors into eight elements, then turns each read into a broadcast of its element.
void CShareScatteredReadsPass::Merge(const Group& group)
{
    auto& first = As<CIRTransfer>(*group.reads[0].ir);
    const std::optional<SIRSource> index = ReadOnce(first, group.key.sources[0]);
    if (!index)
        return;
    const int32_t low = VectorOf(group.range.first), high = VectorOf(group.range.End() - 1);
    const bool isWide = first.opcode == IROpcode::AddressScatteredRead;
    const SIRSource header; // the message makes its own
    // The order counts: the bound form leaves out the header and takes index, low and high, plus
    // the descriptor index if there is one; the wide form takes all five, ending with the buffer
    // address.
    const SIRSource sources[] = {header, *index, ImmediateSource(static_cast<uint32_t>(low)),
                                 ImmediateSource(static_cast<uint32_t>(high)),
                                 isWide ? group.key.sources[2] : group.key.sources[1]};
    const bool hasIndex = !isWide && first.HasDynamicDescriptor();
    const RefPtr<CIRInstruction> both =
        CreateFor(first, isWide ? IROpcode::AddressPairedOffsetReadVec4 : IROpcode::BoundPairedOffsetReadVec4,
                  {.usesBindingTable = !isWide, .dynamicIndex = hasIndex},
                  std::span(sources).subspan(!isWide, 3u + 2u * isWide + hasIndex));
    if (!both)
        return;
    both->width = kEightChannels; // four for each address
    both->noMask = true;
    As<CIRTransfer>(*both).access = first.access;
    As<CIRTransfer>(*both).access.component = 0;
    As<CIRTransfer>(*both).access.pairedOffsets = true;
    const uint32_t vectors = both->Destination(0).reg;
    if (!InsertBefore(first, both))
        return;
    for (const Read& read : group.reads) {
        // With vectors 2 and 7, dword 9 is element 1 and dword 30 is element 4 + 2 = 6. If the
        // group has one vector, everything comes from the first half.
        const uint32_t half = VectorOf(read.range.first) == low ? 0 : kVectorDwords;
        if (!Replace(*read.ir, IROpcode::BroadcastElement,
                     {ElementOf(vectors, half + ComponentOf(read.range.first))}))
            return;
    }
}

} // namespace OXA
