#include "passes/memory/scattered_reads.h"

#include "ir/classes/alu/transfer/transfer.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kVectorDwords = 4;

int32_t VectorOf(int32_t dword) { return dword >> 2; }
uint32_t ComponentOf(int32_t dword) { return static_cast<uint32_t>(dword) % kVectorDwords; }

SIRSource ValueIn(const SIRDestination& result)
{
    SIRSource value;
    static_cast<SIROperand&>(value) = result;
    return value;
}

SIRSource ElementOf(uint32_t reg, uint32_t element)
{
    SIRSource value;
    value.reg = reg;
    value.span = 1;
    value.element = element;
    value.elementSelected = true;
    return value;
}

} // namespace

std::optional<int32_t> CScatteredReadsPass::FindPlace(const CIRInstruction& ir, SReadKey& key) const
{
    if (ir.opcode != IROpcode::BoundScatteredRead || ir.Destination(0).IsPacked())
        return {};
    const SReadAddress address = static_cast<const CIRTransfer&>(ir).GetReadAddress();
    if (address.memory || !address.position->isImmediate)
        return {};
    int32_t dwords = static_cast<int32_t>(address.component), vectors = 0;
    const std::optional<SIRSource> index = FindShifted(FindBase(ir, *address.offset, dwords), 2);
    if (!index)
        return {};
    key = KeyOf(ir);
    key.resourceSlot = address.resourceSlot;
    key.sources[0] = FindBase(ir, *index, vectors);
    if (address.index)
        key.sources[1] = *address.index;
    return dwords + static_cast<int32_t>(kVectorDwords *
                                         (static_cast<uint32_t>(vectors) + address.position->Immediate()));
}

// --- An index for each channel

bool CMergeScatteredReadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    const std::optional<int32_t> dword = ir.IsComponentRead() ? FindPlace(ir, key) : std::nullopt;
    if (!dword || key.sources[0].elementSelected)
        return false;
    key.further = static_cast<uint32_t>(VectorOf(*dword));
    range.first = static_cast<int32_t>(ComponentOf(*dword));
    return true;
}

// Once it reads several components, it reads all.
bool CMergeScatteredReadsPass::Accepts(const Group& group, const CBasicBlock& block,
                                       const SReadRange& range) const
{
    return group.range.count > 1 || CScatteredReadsPass::Accepts(group, block, range);
}

void CMergeScatteredReadsPass::Merge(const Group& group)
{
    if (group.range.count == 1)
        return;
    auto& first = static_cast<CIRTransfer&>(*group.reads[0].ir);
    const SIRDestination value = first.Destination(0);
    const SIRSource sources[] = {group.key.sources[0], ImmediateSource(group.key.further),
                                 group.key.sources[1]};
    RefPtr<CIRInstruction> wide =
        CreateFor(first, IROpcode::SamplerLoad,
                  {.registers = kVectorDwords * value.span, .dynamicIndex = first.HasDynamicDescriptor()},
                  std::span(sources).first(first.HasDynamicDescriptor() ? 3 : 2));
    if (!wide)
        return;
    static_cast<CIRTransfer&>(*wide).access = first.access;
    static_cast<CIRTransfer&>(*wide).access.component = 0;
    wide->Destination(0).type = value.type;
    const SIRDestination run = wide->Destination(0);
    if (!InsertBefore(first, std::move(wide)))
        return;
    const uint32_t components = TakeApart(first, run, kVectorDwords);
    for (const Read& read : group.reads) {
        if (!Ok(Status()))
            return;
        Rename(read.ir->Destination(0).reg,
               components + static_cast<uint32_t>(read.range.first) * value.span);
        Remove(*read.ir);
    }
}

// --- One index for all

bool CShareScatteredReadsPass::Describe(CIRInstruction& ir, SReadKey& key, SReadRange& range)
{
    const std::optional<int32_t> dword = ir.uniformity == kUniform ? FindPlace(ir, key) : std::nullopt;
    if (!dword)
        return false;
    range.first = *dword;
    return true;
}

// A message has two addresses.
bool CShareScatteredReadsPass::Accepts(const Group& group, const CBasicBlock& block,
                                       const SReadRange& range) const
{
    const int32_t low = VectorOf(group.range.first), high = VectorOf(group.range.End() - 1);
    const int32_t vector = VectorOf(range.first);
    const bool isHere = group.reads[0].ir->block == &block;
    if (!isHere && (freedom_ == 1 || freedom_ == 2))
        return false;
    if (low == high)
        return vector == low || freedom_ >= 5 || (isHere && freedom_ != 1);
    return (vector == low || vector == high) && (isHere || freedom_ >= 4);
}

void CShareScatteredReadsPass::Merge(const Group& group)
{
    constexpr uint32_t kRegister = 8; // channels: four for each address
    auto& first = static_cast<CIRTransfer&>(*group.reads[0].ir);
    const std::optional<SIRSource> index = ReadIndexOnce(first, group.key.sources[0]);
    if (!index)
        return;
    const int32_t low = VectorOf(group.range.first), high = VectorOf(group.range.End() - 1);
    const SIRSource sources[] = {*index, ImmediateSource(static_cast<uint32_t>(low)),
                                 ImmediateSource(static_cast<uint32_t>(high)), group.key.sources[1]};
    RefPtr<CIRInstruction> both =
        CreateFor(first, IROpcode::BoundPairedOffsetReadVec4, {.dynamicIndex = first.HasDynamicDescriptor()},
                  std::span(sources).first(first.HasDynamicDescriptor() ? 4 : 3));
    if (!both)
        return;
    both->width = kRegister;
    both->noMask = true;
    static_cast<CIRTransfer&>(*both).access = first.access;
    static_cast<CIRTransfer&>(*both).access.component = 0;
    static_cast<CIRTransfer&>(*both).access.pairedOffsets = true;
    const uint32_t vectors = both->Destination(0).reg;
    if (!InsertBefore(first, std::move(both)))
        return;
    for (const Read& read : group.reads) {
        const uint32_t half = VectorOf(read.range.first) == low ? 0 : kVectorDwords;
        if (!Replace(*read.ir, IROpcode::BroadcastElement,
                     {ElementOf(vectors, half + ComponentOf(read.range.first))}))
            return;
    }
}

// From a channel that has it.
std::optional<SIRSource> CShareScatteredReadsPass::ReadIndexOnce(CIRInstruction& read, const SIRSource& index)
{
    if (index.elementSelected)
        return index;
    if (!read.MayMissChannels() && program.subject.stage != SHADER_TYPE::Pixel)
        return ElementOf(index.reg, 0);
    if (read.channelGroup != 0 || read.width != program.path.simdMode)
        return {}; // half of the thread may have no channel left
    RefPtr<CIRInstruction> enabled = CreateFor(read, IROpcode::FirstEnabledChannel, {}, {});
    if (!enabled)
        return {};
    const SIRSource sources[] = {index, ValueIn(enabled->Destination(0))};
    RefPtr<CIRInstruction> value = CreateFor(read, IROpcode::ChannelRead, {.registers = index.span}, sources);
    if (!value || !InsertBefore(read, std::move(enabled)))
        return {};
    const uint32_t reg = value->Destination(0).reg;
    return InsertBefore(read, std::move(value)) ? std::optional(ElementOf(reg, 0)) : std::nullopt;
}

} // namespace OXA
