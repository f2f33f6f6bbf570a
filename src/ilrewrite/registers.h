// What instructions do with the registers that they name.
#pragma once

#include "il/instruction_fields.h"

namespace OXA {

constexpr bool IsChosenAtRunTime(const SShaderSourceRegisterToken& token)
{
    return token.hasIndirect || token.hasAccess;
}
constexpr bool IsChosenAtRunTime(const SShaderDestinationRegisterToken& token) { return token.hasIndirect; }

// The components that an operand reads for some channels of its instruction.
constexpr SShaderWriteMask ComponentsRead(const SShaderSourceRegisterToken& token, SShaderWriteMask channels)
{
    uint32_t components = 0;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (channels[c])
            components |= 1u << token.Selector(c);
    return components;
}

// The channels whose operands count. Some operations mix the components of what they read.
inline SShaderWriteMask ChannelsRead(const CShaderInstruction& il)
{
    const ILOpcodeInfo& info = InfoOf(il.GetHeader());
    const bool isComponentwise = info.Has(ILOpcodeInfo::Predicable) || info.Has(ILOpcodeInfo::CarriesTest) ||
                                 info.Has(ILOpcodeInfo::CarriesComparison);
    if (!isComponentwise || info.destinations == 0 || info.data.mixesChannels)
        return {};
    uint32_t channels = 0;
    for (uint32_t d = 0; d < info.destinations; ++d)
        channels |= il.GetDestinationRegister(d).writeMask;
    return ChannelsOfSources(il.GetHeader().opcode, channels);
}

// Reads what was an operand's register from a temporary, which has 32 bits of everything.
constexpr SShaderSourceRegisterToken InPlaceOf(const SShaderSourceRegisterToken& token, uint32_t temporary)
{
    SShaderSourceRegisterToken kept(ILRegister::Temporary, temporary, token.swizzle);
    kept.negate = token.negate;
    kept.absolute = token.absolute;
    return kept;
}

// Of two components, whose order the register gives: numbers of 64 bits.
inline bool TakesPairs(const CShaderInstruction& il, uint32_t source)
{
    return Is64Bit(GetOpcodeSourceDataType(il.GetHeader(), source));
}

// Whether a source reads any of the components, or is addressed by them.
inline bool ReadsTemporary(const CShaderInstruction& il, uint32_t source, SShaderWriteMask channels,
                           uint32_t temporary, SShaderWriteMask components)
{
    const auto overlaps = [&](const SShaderSourceRegisterToken& token, SShaderWriteMask read) {
        return token.kind == ILRegister::Temporary && token.number == temporary && !token.hasIndirectOffset &&
               (ComponentsRead(token, read) & components) != 0;
    };
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    return (!token.hasIndirect && overlaps(token, channels)) ||
           (token.hasIndirect && overlaps(il.GetSourceIndirectRegister(source), SShaderWriteMask::X)) ||
           (token.hasAccess && overlaps(il.GetSourceAccessRegister(source), SShaderWriteMask::X));
}

// Two reads of the same value. Addressed operands count as different.
inline bool IsSameSource(const CShaderInstruction& a, uint32_t i, const CShaderInstruction& b, uint32_t j)
{
    const SShaderSourceRegisterToken& token = a.GetSourceRegister(i);
    if (token != b.GetSourceRegister(j) || IsChosenAtRunTime(token) || token.hasIndirectOffset ||
        token.hasAccessOffset)
        return false;
    for (uint32_t c = 0; token.kind == ILRegister::Immediate && c < token.number; ++c)
        if (a.GetSourceImmediateValue(i, c) != b.GetSourceImmediateValue(j, c))
            return false;
    return true;
}

// Two operations reach a whole array of temporaries as memory. Null for all others.
inline const uint32_t* FindArrayAccessedAsMemory(const CShaderInstruction& il)
{
    if (il.GetHeader().opcode == ILOpcode::LoadIndexedTemporary)
        return &il.GetSourceRegister(1).number;
    if (il.GetHeader().opcode == ILOpcode::StoreIndexedTemporary)
        return &il.GetDestinationRegister(0).number;
    return nullptr;
}

} // namespace OXA
