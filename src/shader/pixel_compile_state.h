// What the client's state asks of a pixel shader's kernels. The front end fills it for each compile; the
// translator and the payload layout read it.
#pragma once

#include "declaration_codes.h"
#include "shader/video_textures.h"

#include <cstdint>

namespace OXA {

// Mixes a colour into the first output, by the distance of the pixel.
struct SPixelFog
{
    enum class Formula : uint8_t
    {
        None, // the input has the factor
        Exponential,
        ExponentialSquared,
        Linear,
    };
    enum class Coordinate : uint8_t
    {
        Depth,
        W,
        Input,
    };

    bool isApplied = false;
    Formula formula = Formula::None;
    Coordinate coordinate = Coordinate::Depth;
    uint32_t input = 0;
    uint32_t channel = 0;
    SHADER_INTERPOLATION_MODE interpolation = SHADER_INTERPOLATION_MODE::None;

    bool ReadsInput() const
    {
        return isApplied && (formula == Formula::None || coordinate == Coordinate::Input);
    }
};

// Tests and changes a byte for each pixel: see translate/stage/pixel/byte_test.cpp.
struct SPixelByteTest
{
    struct Face
    {
        uint32_t function = 0;      // between the reference and the byte, as the client numbers them
        bool changesPassed = false; // or the pixels that fail
        bool operator==(const Face&) const = default;
    };

    bool isWanted = false;
    Face faces[2]; // front and back
};

// What becomes of a pixel whose sample has the colour that the sampler's state names.
enum class ColorKey : uint8_t
{
    None,
    Discards,
    Keeps, // and discards the others
};

struct SPixelCompileState
{
    static constexpr uint32_t kKeyedSamplers = 16;

    // For inputs that the program declares with the default mode.
    SHADER_INTERPOLATION_MODE colorInterpolation = SHADER_INTERPOLATION_MODE::None;
    SHADER_INTERPOLATION_MODE textureInterpolation = SHADER_INTERPOLATION_MODE::None;
    SPixelFog fog;
    SPixelByteTest byteTest;

    bool halvesPrimitiveId = false;     // primitives were cut in two
    bool countsLinesFromBelow = false;  // in the render target
    uint8_t clampedTargets = 0;         // whose colours are cut to 0..1
    uint8_t copiedTargets = 0;          // further ones, which get the first colour
    bool ignoresCoverageOutput = false; // the target has one sample
    bool seesWholeCoverage = false;     // also in a thread that runs for one sample

    // A point covers a circle: the kernel computes which samples.
    bool roundsPoints = false;
    bool hasPointSizeInInput = false;

    // The client turns comparisons into plain samples within the finished kernel.
    bool hasReplaceableComparisons = false;
    ColorKey colorKeys[kKeyedSamplers] = {};

    uint32_t blendEquation = 0; // that the kernel computes: see the client's state
    bool runsPerSample = false;
    bool needsSampleInfo = false;
    uint8_t headerlessTargets = 0;
    bool ignoresSourceAlpha = false;
    SVideoTextures video;

    // Pixels go that the program does not discard. It reads samplers that have a bit.
    bool Discards(uint32_t samplers) const
    {
        bool isKeyed = false;
        for (uint32_t i = 0; i < kKeyedSamplers; ++i)
            isKeyed |= (samplers >> i & 1) != 0 && colorKeys[i] != ColorKey::None;
        return roundsPoints || isKeyed;
    }
};

} // namespace OXA
