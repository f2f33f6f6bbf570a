/*
 * Fills the register tables and the instruction stream of a builder record. Declarations reserve
 * room in a table that grows by powers of two, then write an entry: a channel in a per-register
 * record, a flag, or a list copied to the heap. Memory is obtained before an entry is changed, so
 * a failed call leaves earlier declarations usable. Tables and stream share GrowEntries, which
 * hands over a zeroed, larger array and frees the old one.
 */
#include "il/builder_tables.h"

#include "il_instruction.h"
#include "support/status.h"

#include <bit>
#include <cstring>
#include <utility>

namespace OXA {

namespace {

constexpr uint32_t kHighestPowerOfTwo = 0x80000000;

SShaderIfcChannel* FindOrAddChannel(CShaderInOutDeclIfc& table, uint32_t number, SHADER_CHANNEL channel)
{
    if (static_cast<uint32_t>(channel) >= kChannelCount)
        return nullptr;
    // Has to be read before the record is made, as afterwards the entry always exists. It makes
    // the count one of registers: declaring x and then y of register 3 adds 1.
    const bool isNew = !EntryAt(table, number);
    SShaderIfcChannelRecord* record = FindOrAddRecord(table, number);
    if (!record)
        return nullptr;
    table.count += isNew;
    return &record->channels[static_cast<uint32_t>(channel)];
}

// Installs a list in the entry of a table, in place of an earlier one.
template <class Entry>
bool DeclareList(SShaderIfcRegisterTable<Entry>& table, uint32_t number, uint32_t* Entry::*list,
                 uint32_t count, const uint32_t* words, Entry entry)
{
    if (count != 0 && !words)
        return false;
    // The copy is made before the earlier list is freed, so `words` may even point into that list.
    entry.*list = CopyWords(words, count);
    // CopyWords returns a list even for a count of zero, so null here means that memory ran out.
    if (!(entry.*list) || !Reserve(table, number)) {
        FreeBytes(entry.*list);
        return false;
    }
    // A non-null list marks a number as declared, so only its first declaration raises the count.
    uint32_t* earlier = table.entries[number].*list;
    table.count += !earlier;
    FreeBytes(earlier);
    table.entries[number] = entry;
    return true;
}

SShaderIfcChannel* DeclareChannel(CShaderInOutDeclIfc& table, uint32_t number, SHADER_CHANNEL channel,
                                  SHADER_USAGE usage, uint32_t usageIndex)
{
    SShaderIfcChannel* entry = FindOrAddChannel(table, number, channel);
    if (entry) {
        entry->declared = true;
        entry->usage = usage;
        entry->usageIndex = usageIndex;
    }
    return entry;
}

} // namespace

bool GrowEntries(void*& entries, uint32_t& capacity, uint32_t number, size_t entrySize)
{
    // Keeps the capacity within 32 bits: 0x7FFFFFFF still rounds to 0x80000000, but the next power
    // of two would not fit.
    if (number >= kHighestPowerOfTwo)
        return false;
    // The capacity must exceed `number`, as that is an index: 3 gives 4, and 4 gives 8.
    const uint32_t size = std::bit_ceil(number + 1);
    void* grown = AllocateZeroedBytes(size * entrySize);
    if (!grown)
        return false;
    // `capacity` still holds the old size here and may only be updated after the copy. Callers
    // come only when `number` is at or above it, so the new array is larger.
    if (entries)
        std::memcpy(grown, entries, capacity * entrySize);
    FreeBytes(std::exchange(entries, grown));
    capacity = size;
    return true;
}

uint32_t* CopyWords(const uint32_t* words, uint32_t count)
{
    const size_t bytes = size_t{count} * sizeof(uint32_t);
    // Asks for at least one word, so that an empty list differs from a failed allocation.
    auto* copy = static_cast<uint32_t*>(AllocateBytes(std::max(bytes, sizeof(uint32_t))));
    if (copy && count != 0)
        std::memcpy(copy, words, bytes);
    return copy;
}

bool DeclareInputChannel(CShaderInOutDeclIfc& table, uint32_t number, SHADER_CHANNEL channel,
                         SHADER_INTERPOLATION_MODE mode, SHADER_USAGE usage, uint32_t usageIndex)
{
    SShaderIfcChannel* entry = DeclareChannel(table, number, channel, usage, usageIndex);
    if (entry)
        entry->interpolationMode = mode;
    return entry != nullptr;
}

bool DeclareOutputChannel(CShaderInOutDeclIfc& table, uint32_t number, SHADER_CHANNEL channel,
                          SHADER_USAGE usage, uint32_t usageIndex)
{
    return DeclareChannel(table, number, channel, usage, usageIndex) != nullptr;
}

bool DeclareInputChannels(CShaderInOutDeclIfc& table, uint32_t number, SHADER_MASK mask, SHADER_USAGE usage,
                          uint32_t usageIndex, SHADER_INTERPOLATION_MODE mode)
{
    // Stops at the first failure. Only the first channel of the mask needs memory, since the
    // others find the record it made, so no register is left half declared. An empty mask succeeds
    // and declares nothing.
    return std::ranges::all_of(kChannels, [&](SHADER_CHANNEL channel) {
        return !Contains(mask, channel) ||
               DeclareInputChannel(table, number, channel, mode, usage, usageIndex);
    });
}

bool DeclareOutputChannels(CShaderInOutDeclIfc& table, uint32_t number, SHADER_MASK mask, SHADER_USAGE usage,
                           uint32_t usageIndex)
{
    return std::ranges::all_of(kChannels, [&](SHADER_CHANNEL channel) {
        return !Contains(mask, channel) || DeclareOutputChannel(table, number, channel, usage, usageIndex);
    });
}

void MarkIndexed(CShaderInOutDeclIfc& table, uint32_t first, uint32_t last)
{
    // Clipping to the highest number keeps a huge `last` from running on. The flag in channel 0
    // stands for the whole register, even if x itself isn't declared.
    for (uint32_t number = first; number <= std::min(last, table.highest); ++number)
        if (SShaderIfcChannelRecord* record = EntryAt(table, number))
            record->channels[0].indexed = true;
}

bool DeclareFirstFlags(SShaderIfcRegisterTable<bool>& table, uint32_t count)
{
    // Without this, count - 1 would wrap around to 0xFFFFFFFF.
    if (count == 0)
        return true;
    if (!Reserve(table, count - 1))
        return false;
    std::fill_n(table.entries, count, true);
    table.count += count;
    return true;
}

bool DeclareFunctionTableEntry(SShaderIfcRegisterTable<SShaderIfcFunctionTable>& table, uint32_t number,
                               uint32_t count, const uint32_t* bodies)
{
    // The null is a placeholder that DeclareList replaces by its copy.
    return DeclareList(table, number, &SShaderIfcFunctionTable::bodies, count, bodies, {count, nullptr});
}

bool DeclareInterfaceEntry(SShaderIfcRegisterTable<SShaderIfcInterface>& table, uint32_t number,
                           uint32_t arraySize, uint32_t methodCount, uint32_t count, const uint32_t* tables)
{
    return DeclareList(table, number, &SShaderIfcInterface::tables, count, tables,
                       {arraySize, methodCount, count, nullptr});
}

bool AppendInstructionToStream(s_shader* shader, const CShaderInstruction* instruction)
{
    if (!shader || !instruction)
        return false;
    const uint32_t used = shader->streamBytes;
    const uint32_t length = instruction->GetLength();
    // Written as a subtraction because used + length could wrap and then pass the capacity test
    // below.
    if (length > UINT32_MAX - used)
        return false;
    // With entries of one byte, the needed size serves as the number, so the stream grows to a
    // power of two above it: 60 bytes used and 68 more ask for 128 and get 256.
    if (used + length > shader->streamCapacity) {
        void* stream = shader->stream;
        if (!GrowEntries(stream, shader->streamCapacity, used + length, 1))
            return false;
        shader->stream = static_cast<uint8_t*>(stream);
    }
    // What a failed write leaves behind the used bytes is overwritten by the next one.
    if (!Ok(instruction->WriteToStream(shader->stream + used, shader->streamCapacity - used)))
        return false;
    // Both counters move only after a successful write, so a failed one leaves the stream's
    // contents as they were, though perhaps in a larger buffer.
    shader->streamBytes += length;
    ++shader->instructionCount;
    return true;
}

} // namespace OXA
