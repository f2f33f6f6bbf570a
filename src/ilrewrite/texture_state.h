// What OpenGL lets a draw say about its textures, for GPUs whose samplers can't do it: the program does it.
#pragma once

#include "il_tokens.h"
#include "support/status.h"

namespace OXA {

class CShader;

struct STextureState
{
    static constexpr uint32_t kTextures = 32;

    // What a channel of a texture's values becomes. The first four are the texture's own channels.
    enum Select : uint8_t
    {
        kZero = 4,
        kOne = 5,
    };
    enum class Wrap : uint32_t
    {
        Repeat = 0,
        MirroredRepeat = 1,
        ClampToEdge = 2,
        ClampToBorder = 3,
    };

    // By resource register.
    struct Selects
    {
        bool isPresent = false;
        uint8_t channels[kChannelCount] = {0, 1, 2, 3};
    };
    Selects selects[kTextures];

    // By sampler register. Only gathers from integer textures, which the hardware lacks as well, need them.
    struct Sampler
    {
        Wrap wrap[3] = {}; // along each axis
        uint32_t border[kChannelCount] = {};
        bool operator==(const Sampler&) const = default;
    };
    Sampler samplers[kTextures];
};

// Writes anew the program that the shader has so far.
ErrorCode ApplyTextureState(CShader& shader, const STextureState& state);

} // namespace OXA
