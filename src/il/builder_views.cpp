/*
 * Answers questions about the register tables without changing them. Lookups go through EntryAt,
 * which gives zero or null for a number beyond the capacity, so callers may ask about any
 * register.
 */
#include "builder_record.h"

#include "il/builder_tables.h"

namespace OXA {

uint32_t CShaderDeclIfc::GetCount() const { return count; }
uint32_t CShaderDeclIfc::GetMaxNumber() const { return highest; }
// The entry is itself the answer: a flag, false where nothing was declared.
bool CShaderDeclIfc::IsDeclared(uint32_t number) const { return EntryAt(*this, number); }

uint32_t CShaderTemporaryDeclIfc::GetCount() const { return count; }

bool CShaderInOutDeclIfc::IsDeclared(uint32_t number) const { return EntryAt(*this, number) != nullptr; }

SHADER_USAGE CShaderInOutDeclIfc::GetUsage(uint32_t number, SHADER_CHANNEL channel) const
{
    const SShaderIfcChannelRecord* record = EntryAt(*this, number);
    const auto index = static_cast<uint32_t>(channel);
    // The index is checked before it is used, and an undeclared channel of an existing record
    // gives None.
    if (!record || index >= kChannelCount || !record->channels[index].declared)
        return SHADER_USAGE::None;
    return record->channels[index].usage;
}

uint32_t CShaderInOutDeclIfc::GetUsageIndex(uint32_t number, SHADER_CHANNEL channel) const
{
    const SShaderIfcChannelRecord* record = EntryAt(*this, number);
    const auto index = static_cast<uint32_t>(channel);
    // Needs no check of `declared`: records start zeroed, and the index is written only together
    // with that flag.
    return record && index < kChannelCount ? record->channels[index].usageIndex : 0;
}

SHADER_MASK CShaderInOutDeclIfc::GetMask(uint32_t number) const
{
    SHADER_MASK mask = SHADER_MASK::None;
    const SShaderIfcChannelRecord* record = EntryAt(*this, number);
    // A missing record leaves the mask at None, and one with x and z declared gives those two
    // bits.
    for (const SHADER_CHANNEL channel : kChannels)
        if (record && record->channels[static_cast<uint32_t>(channel)].declared)
            mask = mask | MaskOf(channel);
    return mask;
}

bool CShaderResourceDeclIfc::IsDeclared(uint32_t number) const { return EntryAt(*this, number) != nullptr; }
bool CShaderViewDeclIfc::IsDeclared(uint32_t number) const { return EntryAt(*this, number) != nullptr; }
bool CShaderSamplerDeclIfc::IsDeclared(uint32_t number) const { return EntryAt(*this, number) != nullptr; }

} // namespace OXA
