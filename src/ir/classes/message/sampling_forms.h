// What each sampler message asks for, by its opcode. Its class reads here in which order the unit takes the
// parameters; translators name them and never count.
#pragma once

#include "device/hardware_info.h"
#include "ir/opcodes.h"
#include "native/message_codes.h"

#include <span>
#include <string_view>

namespace OXA {

// A value for each channel. Texel loads take integers, all others floats, but for offsets.
enum class SamplerParameter : uint8_t
{
    Nothing, // a place that stays 0
    U,       // coordinates in their order; the last one of an array is the layer
    V,
    R,
    Q,
    Level,
    Bias,
    Clamp, // the smallest level
    Reference,
    DuDx,
    DuDy,
    DvDx,
    DvDy,
    DrDx,
    DrDy,
    OffsetU, // in texels
    OffsetV,
    SampleIndex,
    Control, // tells where the samples of a texel lie
    ControlHigh,
    Count,
};
constexpr size_t kSamplerParameterCount = static_cast<size_t>(SamplerParameter::Count);

enum class SampledSurface : uint8_t
{
    Resource,
    RenderTarget, // that the kernel writes
    Rasterizer,   // the first of them, for its samples
};

struct SamplerForm
{
    SamplerMessage message = {};
    std::span<const SamplerParameter> parameters; // in the order of the payload
    SampledSurface surface = SampledSurface::Resource;
    uint8_t fewest = 1; // parameters that are sent even when they are 0

    bool TakesInteger(SamplerParameter parameter) const;
};

constexpr uint32_t kVec4Letters = 8; // of a register in Vec4SamplerForm::payload

// Vec4 code keeps the parameters of an object in components of its sources.
struct Vec4SamplerForm
{
    SamplerMessage message = {};
    uint8_t sources = 0;
    // Two letters for each component of the payload: its source and the component there. "00" is a zero.
    std::string_view payload;
    std::span<const SamplerParameter> parameters; // what these components are
    // Sources 1 and 2 have a component for each direction.
    bool hasGradients = false;

    bool IsZero(uint32_t i) const { return payload[2 * i + 1] == '0'; }
    uint32_t SourceAt(uint32_t i) const { return static_cast<uint32_t>(payload[2 * i] - '0'); }
    uint32_t ComponentAt(uint32_t i) const
    {
        return static_cast<uint32_t>(std::string_view("xyzw").find(payload[2 * i + 1]));
    }
};

// Null for an opcode that the generation has no message for.
const SamplerForm* FindSamplerForm(IROpcode opcode, Generation generation);
const Vec4SamplerForm* FindVec4SamplerForm(IROpcode opcode, Generation generation);

} // namespace OXA
