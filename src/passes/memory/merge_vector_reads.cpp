/*
 * Joins reads of vectors at neighbouring positions into one wider read and points their users at
 * its registers. Two sizes in dwords run through all steps: that of a register, and that of one
 * place in a range. Describe measures how much of a read is in use, and refuses reads whose users
 * couldn't follow the data to another place. Merge relies on this when it hands each read to
 * Redirect, which changes or removes the users and then removes the read. Groups of one read stay
 * as they are.
 */
#include "passes/memory/merge_vector_reads.h"

#include "ir/classes/alu/transfer/transfer.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kNativeDwords = 8; // of a register of the thread
constexpr uint32_t kVectorDwords = 4;

bool ReadsVectors(IROpcode opcode, VectorReads reads)
{
    using enum IROpcode;
    constexpr IROpcode kAtImmediates[] = {BoundBlockRead, AddressBlockRead};
    constexpr IROpcode kAtIndices[] = {BoundPairedOffsetReadVec4, AddressPairedOffsetReadVec4,
                                       SamplerLoadVec4};
    return reads == VectorReads::AtImmediates
               ? std::ranges::find(kAtImmediates, opcode) != std::end(kAtImmediates)
               : std::ranges::find(kAtIndices, opcode) != std::end(kAtIndices);
}

// The source must point into the operands of this very instruction, as the index is the distance
// from their start.
uint32_t IndexOf(const CIRInstruction& ir, const SIRSource* source)
{
    return static_cast<uint32_t>(source - ir.AllSources().data());
}

// The split has to take the whole run, in parts of at most one register. Only then is the part
// with number i also register i of the run, on which CountVectors and Redirect build.
bool Splits(const CIRInstruction& user, const SIROperand& run)
{
    return user.kind == IRKind::RegisterSplit && user.Source(0).span == run.span &&
           std::ranges::all_of(user.Destinations(),
                               [](const SIRDestination& part) { return part.span <= 1; });
}

// Visits the parts of a split, each with its place in the run. Omitted parts have none.
template <class Visit>
void ForEachPart(const CIRInstruction& split, const Visit& visit)
{
    uint32_t next = 0;
    for (const SIRDestination& part : split.Destinations())
        if (part.IsRegister())
            visit(part, next++);
}

} // namespace

// A place is four dwords at immediates and eight at indices. Without half registers, a place at
// immediates is thus half a register, and a vector may start in the middle of one.
CMergeVectorReadsPass::CMergeVectorReadsPass(CIRProgram& program, VectorReads merged, uint32_t mostVectors)
    : CMergeReadsPass(program, mostVectors, {IRKind::Transfer}), merged_(merged),
      registerDwords_(program.path.hasHalfRegisters ? kVectorDwords : kNativeDwords),
      vectorDwords_(merged == VectorReads::AtImmediates ? kVectorDwords : kNativeDwords)
{
}

bool CMergeVectorReadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    if (!ReadsVectors(ir.opcode, merged_))
        return false;
    const auto& read = As<CIRTransfer>(ir);
    const std::optional<uint32_t> vectors = CountVectors(ir);
    const SReadAddress address = read.GetReadAddress();
    if (!vectors || read.access.pairedOffsets || !address.position->isImmediate)
        return false;
    // The position must be in the range before FindBase adds the constants of the offset to it.
    // Position 2 with an offset of x + 3 gives place 5 from base x.
    range = {static_cast<int32_t>(address.position->Immediate()), *vectors};
    key = KeyOf(ir);
    key.resourceSlot = address.resourceSlot;
    // Every kind of operand has its own slot in the key, so an index is never taken for a memory
    // operand that happens to be the same register.
    if (ir.GetHeaderRegisterCount() != 0)
        key.sources[0] = ir.Source(0);
    if (address.offset)
        key.sources[1] = FindBase(ir, *address.offset, range.first);
    if (address.memory)
        key.sources[2] = *address.memory;
    if (address.index)
        key.sources[3] = *address.index;
    return true;
}

// Places below 0 may lie in front of the buffer: no message may read there and from 0 on, too.
bool CMergeVectorReadsPass::Accepts(const Group& group, const CBasicBlock& block,
                                    const SReadRange& range) const
{
    return (group.range.first < 0) == (range.first < 0) && CMergeReadsPass::Accepts(group, block, range);
}

// How many vectors of a read its users need. None when one of them needs the registers as they lie.
std::optional<uint32_t> CMergeVectorReadsPass::CountVectors(const CIRInstruction& read) const
{
    const SIRDestination& result = read.Destination(0);
    // False only for four-dword vectors in eight-dword registers. Moved data may then begin at
    // dword 4 of a register, where a user that wants the whole register can't find it; one that
    // picks an element can.
    const bool isAligned = vectorDwords_ % registerDwords_ == 0;
    // Exactly eight dwords are handled: one full register or two half ones.
    if (result.span * registerDwords_ != kNativeDwords || result.IsPacked())
        return {};
    // Starting from 1 keeps the range from being empty when nothing uses the result.
    uint32_t dwords = 1;
    for (const CIRInstruction& user : chains.UsersOf(result.reg)) {
        if (Splits(user, result)) {
            ForEachPart(user, [&](const SIRDestination& part, uint32_t i) {
                if (chains.HasUses(part.reg))
                    dwords = std::max(dwords, (i + 1) * registerDwords_);
            });
            continue;
        }
        for (const SIRSource& source : user.AllSources()) {
            if (!source.IsRegister(result.reg))
                continue;
            const bool readsElements = source.elementSelected || source.quadReplicated;
            if (source.span != 1 || source.IsPacked() || source.halfStride || source.elementScaled ||
                (!readsElements && !isAligned))
                return {};
            dwords = std::max(dwords, source.element + 1u);
        }
    }
    // Rounds up to whole vectors. With vectors of four dwords, element 5 needs six dwords and so
    // two vectors, while element 3 needs just one.
    return (dwords + vectorDwords_ - 1) / vectorDwords_;
}

void CMergeVectorReadsPass::Merge(const Group& group)
{
    if (group.reads.Size() < 2)
        return;
    auto& first = As<CIRTransfer>(*group.reads[0].ir);
    // Three vectors of four dwords are 12 dwords and take two native registers, which count as
    // four where registers are halved.
    uint32_t natives = (group.range.count * vectorDwords_ + kNativeDwords - 1) / kNativeDwords;
    // The data port returns four vectors rather than three. The sampler returns their components apart.
    if (merged_ == VectorReads::AtIndices && natives == 3 && first.opcode != IROpcode::SamplerLoadVec4)
        natives = 4;
    const uint32_t registers = natives * kNativeDwords / registerDwords_;

    const RefPtr<CIRInstruction> wide = CreateFor(first, first.opcode,
                                                  {.registers = registers,
                                                   .usesBindingTable = !first.UsesNoBindingTable(),
                                                   .dynamicIndex = first.HasDynamicDescriptor()},
                                                  first.AllSources());
    if (!wide)
        return;
    As<CIRTransfer>(*wide).access = first.access;
    const SReadAddress address = first.GetReadAddress();
    // The wide read keeps the first read's operands, so only the distance to the start of the
    // group is added. That is never positive: if the first read is at 5 and the group starts at 3,
    // the unsigned sum wraps and lowers the position by 2.
    wide->Source(IndexOf(first, address.position))
        .MakeImmediate(address.position->Immediate() +
                       static_cast<uint32_t>(group.range.first - group.reads[0].range.first));
    wide->Destination(0).type = first.Destination(0).type;
    wide->noMask |= merged_ == VectorReads::AtImmediates; // any channel reads any element
    if (!InsertBefore(first, wide))
        return;
    // The parts lie in consecutive registers, so Redirect can find a dword by division alone.
    const uint32_t result = TakeApart(*wide, registers);
    if (!Ok(Status()))
        return;
    for (const Read& read : group.reads)
        Redirect(read, result, static_cast<uint32_t>(read.range.first - group.range.first) * vectorDwords_);
}

// Lets the users of a read find its result in these registers, from the given dword on.
void CMergeVectorReadsPass::Redirect(const Read& read, uint32_t registers, uint32_t dword)
{
    const SIRDestination& result = read.ir->Destination(0);
    for (CIRInstruction& user : chains.UsersOf(result.reg)) {
        // The wide result is already in single registers, so the split has no work left: its parts
        // take their names and it goes.
        if (Splits(user, result)) {
            ForEachPart(user, [&](const SIRDestination& part, uint32_t i) {
                if (chains.HasUses(part.reg))
                    Rename(part.reg, registers + dword / registerDwords_ + i);
            });
            Remove(user);
            continue;
        }
        for (uint32_t i = 0; i < user.AllSourceCount(); ++i) {
            SIRSource source = user.Source(i);
            if (!source.IsRegister(result.reg))
                continue;
            // From dword 12 on, element 2 is at place 14: register 1, element 6 with eight dwords
            // to a register, or register 3, element 2 with four. Readers of whole registers get
            // element 0, as CountVectors admits them only where vectors start at registers.
            const uint32_t place = dword + source.element;
            source.reg = registers + place / registerDwords_;
            source.element = place % registerDwords_;
            if (!SetSource(user, i, source))
                return;
        }
    }
    // Only now has the result no users left. A failed SetSource returns earlier and keeps the read
    // for those that remain.
    Remove(*read.ir);
}

} // namespace OXA
