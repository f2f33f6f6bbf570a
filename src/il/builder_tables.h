// Writing the register tables of a builder record. The builder classes and the reader of stored
// programs declare through these; on failure a declaration leaves its table as it was.
#pragma once

#include "builder_record.h"
#include "il/declarations_in_out.h"
#include "support/heap.h"
#include "support/status.h"

#include <algorithm>
#include <atomic>

namespace OXA {

class CShaderInstruction;

// A program without one of its declarations must not compile.
inline void Note(s_shader& program, bool isDeclared) { program.isIncomplete |= !Ok(AcceptIf(isDeclared)); }

// Threads that compile a program may ask for its code while another one computes it.
inline std::atomic_ref<uint64_t> HashCodeOf(const s_shader& program)
{
    return std::atomic_ref(program.hashCode);
}

// Replaces `entries` by a zeroed array with room for `number`: its capacity is the next power of
// two above it.
bool GrowEntries(void*& entries, uint32_t& capacity, uint32_t number, size_t entrySize);

// The tables of a shader end at the same number: each compile walks through them.
template <class Entry>
bool Reserve(SShaderIfcRegisterTable<Entry>& table, uint32_t number)
{
    if (number >= CShaderFiniteDecl::kMostRegisters)
        return false;
    if (number >= table.capacity) {
        void* entries = table.entries;
        if (!GrowEntries(entries, table.capacity, number, sizeof(Entry)))
            return false;
        table.entries = static_cast<Entry*>(entries);
    }
    table.highest = std::max(table.highest, number);
    return true;
}

// The entry of a register, zero when it has none.
template <class Entry>
Entry EntryAt(const SShaderIfcRegisterTable<Entry>& table, uint32_t number)
{
    return number < table.capacity ? table.entries[number] : Entry{};
}

// Flags and array sizes. They count every declaration, repeated ones too.
template <class Entry>
bool DeclareValue(SShaderIfcRegisterTable<Entry>& table, uint32_t number, Entry value)
{
    if (!Reserve(table, number))
        return false;
    table.entries[number] = value;
    ++table.count;
    return true;
}

// The record of a register, made on its first declaration. Null without memory.
template <class Record>
Record* FindOrAddRecord(SShaderIfcRegisterTable<Record*>& table, uint32_t number)
{
    if (Record* record = EntryAt(table, number))
        return record;
    auto* record = static_cast<Record*>(AllocateZeroedBytes(sizeof(Record)));
    if (!record || !Reserve(table, number)) {
        FreeBytes(record);
        return nullptr;
    }
    return table.entries[number] = record;
}

// Resources, views, samplers and shared memory: the last declaration holds, each one counts.
template <class Record>
bool DeclareRecord(SShaderIfcRegisterTable<Record*>& table, uint32_t number, const Record& value)
{
    Record* record = FindOrAddRecord(table, number);
    if (!record)
        return false;
    *record = value;
    ++table.count;
    return true;
}

// One channel of an input or output. Only a register's first channel counts.
bool DeclareInputChannel(CShaderInOutDeclIfc& table, uint32_t number, SHADER_CHANNEL channel,
                         SHADER_INTERPOLATION_MODE mode, SHADER_USAGE usage, uint32_t usageIndex);
bool DeclareOutputChannel(CShaderInOutDeclIfc& table, uint32_t number, SHADER_CHANNEL channel,
                          SHADER_USAGE usage, uint32_t usageIndex);

// The same for every channel of a mask.
bool DeclareInputChannels(CShaderInOutDeclIfc& table, uint32_t number, SHADER_MASK mask, SHADER_USAGE usage,
                          uint32_t usageIndex = 0,
                          SHADER_INTERPOLATION_MODE mode = SHADER_INTERPOLATION_MODE::None);
bool DeclareOutputChannels(CShaderInOutDeclIfc& table, uint32_t number, SHADER_MASK mask, SHADER_USAGE usage,
                           uint32_t usageIndex = 0);
// Marks the declared registers of a range as indexed at run time.
void MarkIndexed(CShaderInOutDeclIfc& table, uint32_t first, uint32_t last);

// Flags of the registers 0 to count - 1: all of them or, without memory, none.
bool DeclareFirstFlags(SShaderIfcRegisterTable<bool>& table, uint32_t count);

// Whether a declared channel answers `matches` (channel, entry) with true.
template <class Predicate>
bool AnyChannel(const SShaderIfcChannelRecord& record, Predicate&& matches)
{
    for (const SHADER_CHANNEL channel : kChannels) {
        const SShaderIfcChannel& entry = record.channels[static_cast<uint32_t>(channel)];
        if (entry.declared && matches(channel, entry))
            return true;
    }
    return false;
}

template <class Predicate>
bool AnyChannel(const CShaderInOutDeclIfc& table, Predicate&& matches)
{
    for (uint32_t number = 0; number <= table.highest; ++number)
        if (const SShaderIfcChannelRecord* record = EntryAt(table, number))
            if (AnyChannel(*record, matches))
                return true;
    return false;
}

// Both copy the list. Only a number's first declaration counts.
bool DeclareFunctionTableEntry(SShaderIfcRegisterTable<SShaderIfcFunctionTable>& table, uint32_t number,
                               uint32_t count, const uint32_t* bodies);
bool DeclareInterfaceEntry(SShaderIfcRegisterTable<SShaderIfcInterface>& table, uint32_t number,
                           uint32_t arraySize, uint32_t methodCount, uint32_t count, const uint32_t* tables);

// A copy on the heap, never null for lack of words.
uint32_t* CopyWords(const uint32_t* words, uint32_t count);

// A zeroed record, or null.
s_shader* AllocateShaderIfc();
// Appends the stored form of a compiled instruction.
bool AppendInstructionToStream(s_shader* shader, const CShaderInstruction* instruction);

} // namespace OXA
