// Textures, as the sampler answers for them: each component is a made-up number that follows from all that
// was asked, so that a wrong coordinate, level or resource shows in it.
//
//     SampleRequest expected{SampleOperation::Sample, SampleLevel::Given, 5, 2}; // texture 5, sampler 2
//     expected.Set(SampleParameter::U, 0.25f).Set(SampleParameter::Level, 3.0f);
//     EXPECT_EQ(thread.Register(10)[lane], expected.Component(0));
//
// Parameters that nobody sets are 0, in the request as in the message.
#pragma once

#include "shared/kernel/thread.h"

namespace OXA::TestTools {

enum class SampleOperation : uint8_t
{
    Sample,
    Compare,
    Instrumented, // tells which texels lack the colour of the sampler's key
    Gather,
    GatherCompare,
    Load,
    LoadSample,        // of a multisampled texture
    LoadSampleControl, // where its samples lie
    QueryLevel,
    Size, // of the texture: width, height, depth or layers, levels
    Info, // number of samples, 0, 0, bits of this number
    Fence,
    Media,
};

enum class SampleLevel : uint8_t
{
    Implicit, // follows from the neighbours' coordinates
    Biased,
    Given,
    Gradients,
};

enum class SampleParameter : uint8_t
{
    None,
    U,
    V,
    R,
    A, // layer of a cube array
    Level,
    Bias,
    Clamp, // smallest level
    Reference,
    DuDx,
    DuDy,
    DvDx,
    DvDy,
    DrDx,
    DrDy,
    OffsetU, // in texels
    OffsetV,
    OffsetR,
    Sample,
    Control, // two words of it on FamD
    ControlHigh,
    Count,
};

struct SampleRequest
{
    SampleOperation operation = SampleOperation::Sample;
    SampleLevel level = SampleLevel::Implicit;
    unsigned texture = 0; // its entry in the binding table
    unsigned sampler = 0;
    unsigned gatheredChannel = 0;
    std::array<uint32_t, static_cast<size_t>(SampleParameter::Count)> parameters{};

    bool operator==(const SampleRequest&) const = default;

    uint32_t& operator[](SampleParameter parameter) { return parameters[static_cast<size_t>(parameter)]; }
    uint32_t operator[](SampleParameter parameter) const
    {
        return parameters[static_cast<size_t>(parameter)];
    }
    SampleRequest& Set(SampleParameter parameter, float value);
    SampleRequest& Set(SampleParameter parameter, int value);

    // Gradients of one coordinate, along x and along y.
    void SetMoves(unsigned direction, const std::array<float, 2>& moves);

    // The bits of a 32-bit float between 0 and 256 that a 16-bit float holds, too.
    uint32_t Component(unsigned component) const;
    std::array<uint32_t, 4> Components() const
    {
        return {Component(0), Component(1), Component(2), Component(3)};
    }
};
void PrintTo(const SampleRequest& request, std::ostream* out);

struct Texture
{
    unsigned coordinates = 2; // with the layer of an array
    bool isArray = false;
    std::array<unsigned, 3> size = {64, 32, 1}; // the last of an array is the number of layers
    unsigned levels = 1;                        // 0 for a buffer, where nobody asks for one
    unsigned samples = 1;
    // What the unit tells of their layout. Of views that kernels write, which have samples in layers, it is
    // the logarithm of their number, and one more.
    std::optional<unsigned> layout = std::nullopt;
    float scale = 1;      // of its contents: for colours that stay below 1
    bool isMapped = true; // what the mapping status tells
    // One word says where samples lie, though units of FamD return two.
    bool hasShortControl = false;
    // Bits of the first coordinate where there is no memory even so.
    std::optional<uint32_t> hole = std::nullopt;
    // And where the texel has the colour of the sampler's key.
    std::optional<uint32_t> keyed = std::nullopt;

    // Units of FamA and FamB know surfaces of two samples by their layout only.
    void SetSamples(Family family, unsigned count)
    {
        const bool isEarly = !IsNew(family);
        samples = isEarly && count == 2 ? 4 : count;
        layout = !isEarly ? 3 : count == 2 ? 4 : count > 2 ? 2 : 1;
    }
};

} // namespace OXA::TestTools
