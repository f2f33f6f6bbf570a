/*
 * Finds where something that a shader names by register lies: in an entry of the binding table or
 * at a place in the payload. ResolveBindingTableRange handles resources, constant buffers and
 * UAVs, from the records of a compiler input if there is one, otherwise from a layout.
 * ResolveSampler does the same for samplers, and FindRangeEnd tells how far the range around a
 * register goes. The functions only read what they are given and keep no state. A default
 * SResourceBinding means that nothing was found.
 */
#include "support/binding_resolution.h"

#include <algorithm>

namespace OXA {
namespace {

using Kind = SResourceBinding::Kind;
using Use = SRegisterBinding::Use;

// That the application has at a time.
constexpr uint32_t kMostSamplers = 2048;

// Splits a dword position into a payload block and the dword within it. If a block had 8 dwords,
// dword 19 would be dword 3 of block 2.
SResourceBinding AtPayloadDword(Kind kind, uint32_t dword)
{
    return {kind, dword / CCompilerInput::kBlockDwords, dword % CCompilerInput::kBlockDwords};
}

// The index has 64 bits so that a large register plus an offset can't wrap around to a valid
// entry. `behind` is the number of entries of the range that follow this one.
SResourceBinding TableEntry(uint64_t index, uint32_t behind)
{
    return index < kBindingTableEnd ? SResourceBinding{Kind::TableEntry, static_cast<uint32_t>(index), behind}
                                    : SResourceBinding{};
}

// The client counts a range in one of two ways; a matching count includes the first entry.
uint32_t RangeCount(uint32_t first, uint32_t last, uint32_t count)
{
    // For entries 4 to 7, a count of 4 gives 4, and any other count gives 3.
    return count == last - first + 1 ? count : last - first;
}

SResourceBinding ResolveInLayout(const SStageBindingLayout& layout, const SRegisterBinding& wanted)
{
    const uint64_t number = wanted.number;
    switch (wanted.kind) {
    case ILRegister::Resource:
        return TableEntry(number + layout.firstResource,
                          RangeCount(layout.firstResource, layout.lastResource, layout.resourceCount));
    case ILRegister::ConstantBuffer:
        return TableEntry(
            number + layout.firstConstantBuffer,
            RangeCount(layout.firstConstantBuffer, layout.lastConstantBuffer, layout.constantBufferCount));
    case ILRegister::UAV:
        return TableEntry(number + layout.firstUAV, layout.lastUAV - layout.firstUAV);
    default:
        return {Kind::TableEntry};
    }
}

// Null for kinds without records, which FindRangeEnd takes as the sign to search the samplers.
const Array<SBindingRecord>* RecordsOf(const CCompilerInput& input, ILRegister kind)
{
    switch (kind) {
    case ILRegister::Resource:
        return &input.resources;
    case ILRegister::ConstantBuffer:
        return &input.constantBuffers;
    case ILRegister::UAV:
        return &input.uavs;
    default:
        return nullptr;
    }
}

// A record whose entry would lie beyond the table is passed over.
SResourceBinding FindInRecords(const CCompilerInput& input, const SRegisterBinding& wanted)
{
    const Array<SBindingRecord>* records = RecordsOf(input, wanted.kind);
    if (!records)
        return {};
    for (const SBindingRecord& record : *records) {
        if (!record.Covers(wanted.number, wanted.space))
            continue;
        // Here the count is no length but the position among the root descriptors: a count of 3
        // with 2 dwords for each gives dword 6.
        if (record.kind == SBindingRecord::Kind::RootDescriptor)
            return AtPayloadDword(Kind::RootDescriptor, record.count * input.rootDescriptorDwords);
        // For a range of 6 registers from 4 on at table offset 10, register 7 has position 3, so
        // it is entry 13 with 2 entries behind it.
        const uint32_t position = wanted.number - record.firstRegister;
        const auto entry = TableEntry(uint64_t{record.tableOffset} + position, record.count - 1 - position);
        if (entry)
            return entry;
    }
    return {};
}

SResourceBinding FindDriverConstants(const CCompilerInput& input)
{
    // The block's offset is in bytes, while payload places count dwords.
    if (input.constantsInRegisters)
        return AtPayloadDword(Kind::ConstantBlock, input.GetConstantBlock(0).offset / sizeof(uint32_t));

    uint32_t firstOffset = 256; // beyond every table
    // The driver's buffer is counted from the lowest table offset among the ranges in space 0:
    // offsets 12 and 5 with a first driver buffer of 14 give entry 19.
    for (const SBindingRecord& record : input.constantBuffers)
        if (record.kind == SBindingRecord::Kind::TableRange && record.space == 0)
            firstOffset = std::min(firstOffset, record.tableOffset);
    return TableEntry(uint64_t{input.firstDriverConstantBuffer} + firstOffset, 0);
}

// Where the pointer to a sampler table lies in the payload, and the sampler within that table.
SResourceBinding InSamplerTable(const CCompilerInput& input, uint32_t table, uint32_t index)
{
    // If a block had 8 dwords and a pointer took 2, 4 pointers would fit, and table 5 would be at
    // place 1 of block 1. A pointer must take at least one dword and no more than a block.
    const uint32_t perBlock = CCompilerInput::kBlockDwords / input.samplerTableDwords;
    return {Kind::Sampler, table / perBlock, table % perBlock, index};
}

bool IsAt(const SStaticSampler& sampler, const SRegisterBinding& wanted)
{
    return sampler.reg == wanted.number && sampler.space == wanted.space;
}

} // namespace

SResourceBinding ResolveBindingTableRange(const SShaderInputDescriptor& descriptor,
                                          const SRegisterBinding& wanted)
{
    // Constant buffers are the only kind for which a use other than Ordinary is resolved here.
    // Other such requests get an empty binding.
    const bool isDriverBuffer =
        wanted.kind == ILRegister::ConstantBuffer && wanted.use == Use::DriverConstants;
    if (wanted.kind == ILRegister::None || (wanted.use != Use::Ordinary && !isDriverBuffer))
        return {};
    // An input takes precedence: its layout counterpart isn't consulted even when the records have
    // no match.
    if (descriptor.input)
        return isDriverBuffer ? FindDriverConstants(*descriptor.input)
                              : FindInRecords(*descriptor.input, wanted);
    return descriptor.hasLayout ? ResolveInLayout(descriptor.layout, wanted) : SResourceBinding{};
}

// Ranges don't all say where they start in their table, so the walk keeps count of the places
// taken. Ranges of one table must follow each other, because the count starts over whenever the
// table changes.
SResourceBinding ResolveSampler(const CCompilerInput& input, const SRegisterBinding& wanted)
{
    uint32_t table = CCompilerInput::kUnset;
    uint32_t next = 0; // free place behind the ranges of the table so far
    for (const SSamplerRange& range : input.samplers) {
        if (range.table != table)
            next = 0;
        table = range.table;
        // If a table starts with 4 samplers at offset 0, an appended range begins at 4, and its
        // second register is sampler 5.
        const uint32_t start = range.tableOffset == SSamplerRange::kAppend ? next : range.tableOffset;
        if (range.Covers(wanted.number, wanted.space))
            return InSamplerTable(input, table, wanted.number - range.firstRegister + start);
        // Also follows a range with an offset of its own, so a later appended range goes behind
        // that one.
        next = start + range.count;
    }
    // Searched last, so a range that covers the same register wins.
    for (const SStaticSampler& sampler : input.staticSamplers)
        if (IsAt(sampler, wanted))
            return InSamplerTable(input, input.samplers.Size(), sampler.index);
    return {};
}

// Sets `last` only on success. A register that nothing covers is refused.
ErrorCode FindRangeEnd(const CCompilerInput& input, const SRegisterBinding& wanted, uint32_t& last)
{
    // Root constants are tested ahead of the constant buffer records, and they take just the one
    // register.
    if (wanted.kind == ILRegister::ConstantBuffer && input.FindRootConstants(wanted.number, wanted.space)) {
        last = wanted.number;
        return ErrorCode::Success;
    }
    if (const Array<SBindingRecord>* records = RecordsOf(input, wanted.kind)) {
        for (const SBindingRecord& record : *records) {
            if (!record.Covers(wanted.number, wanted.space))
                continue;
            last = record.Registers().Last();
            return ErrorCode::Success;
        }
        // Kinds with records end here and never reach the sampler search below.
        return Refused();
    }
    for (const SSamplerRange& range : input.samplers) {
        if (range.Covers(wanted.number, wanted.space)) {
            // A range may be far larger than the samplers that can exist, so the end is capped:
            // from register 10, it is at most 2057.
            last = std::min(range.Registers().Last(), SRegisterRun{wanted.number, kMostSamplers}.Last());
            return ErrorCode::Success;
        }
    }
    for (const SStaticSampler& sampler : input.staticSamplers) {
        if (IsAt(sampler, wanted)) {
            last = wanted.number;
            return ErrorCode::Success;
        }
    }
    return Refused();
}

} // namespace OXA
