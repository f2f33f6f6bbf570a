// Textures that hold video, as the client's state tells of them: samplers know neither their planes nor their
// colours, so the program puts them together.
#pragma once

#include <cstdint>

namespace OXA {

struct SVideoTextures
{
    static constexpr uint32_t kRegisters = 32;

    enum class Planes : uint8_t
    {
        One,            // the texture has all
        Three,          // luma, and a plane for each chroma value
        Two,            // luma, and both chroma values in the other
        TwoWithSwapped, // these in the other order
    };
    // By resource register.
    struct Texture
    {
        Planes planes = Planes::One;
        uint8_t further[2] = {}; // resource registers that stand for the other planes
    };
    Texture textures[kRegisters];

    // By sampler register.
    struct Sampler
    {
        bool isConverted = false; // whatever planes there are
        bool isSwapped = false;
        uint8_t standard = 0; // 0 and 2: standard definition, the latter in full range; 1: high definition
    };
    Sampler samplers[kRegisters];

    bool HasAny() const
    {
        for (uint32_t i = 0; i < kRegisters; ++i)
            if (textures[i].planes != Planes::One || samplers[i].isConverted)
                return true;
        return false;
    }
};

} // namespace OXA
