// What declarations call the data of inputs and outputs, and what the client's records do.
#pragma once

#include "declaration_codes.h"
#include "direct3d9.h"
#include "il/declarations_in_out.h"

#include <optional>

namespace OXA::Tokens {

// By the first token behind a declaration.
struct DeclaredUsage
{
    explicit DeclaredUsage(uint32_t token);

    // Of what a vertex shader hands to a pixel shader. Most names only say there what belongs together. Those
    // that would mean more to the compiler, or nothing, have no usage then: their index tells them apart.
    DeclaredUsage BetweenStages() const;

    uint32_t name; // the runtime's code
    SHADER_USAGE usage;
    uint32_t index;
    // The position arrives on the screen: nothing is left to transform.
    bool isTransformedPosition;
};

template <class Declaration>
bool HasName(const Declaration& declared, uint32_t reg, SHADER_CHANNEL channel)
{
    return declared.GetUsage(reg, channel) != SHADER_USAGE::None || declared.GetUsageIndex(reg, channel) != 0;
}

// A register has the name of its first channel that has one.
template <class Declaration>
SHADER_CHANNEL ChannelWithName(const Declaration& declared, uint32_t reg)
{
    for (const SHADER_CHANNEL channel : kChannels)
        if (HasName(declared, reg, channel))
            return channel;
    return SHADER_CHANNEL::X;
}

struct NamedChannel
{
    uint32_t reg;
    SHADER_CHANNEL channel;
};
// The first one that has a usage.
template <class Declaration>
std::optional<NamedChannel> FindUsage(const Declaration& declared, SHADER_USAGE usage)
{
    for (uint32_t reg = 0; reg <= declared.GetMaxNumber(); ++reg)
        for (const SHADER_CHANNEL channel : kChannels)
            if (declared.IsDeclared(reg) && declared.GetUsage(reg, channel) == usage)
                return {{reg, channel}};
    return {};
}

// For the signature of a shader.
SD3D9SignatureEntry SignatureEntryOf(SHADER_USAGE usage, uint32_t index, uint32_t reg);

// Of a texture that a program declares, by the same token.
SHADER_RESOURCE_TYPE DeclaredTextureType(uint32_t token);

} // namespace OXA::Tokens
