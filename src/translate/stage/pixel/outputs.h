// What a pixel program leaves behind, by the messages that take it away.
#pragma once

#include "shader/pixel_shader.h"
#include "translate/stage/pixel/translator.h"

#include <array>
#include <optional>

namespace OXA {

struct OutputChannel
{
    uint32_t reg;
    uint32_t channel;
    SHADER_USAGE usage;
};

struct CPixelShaderTranslator::Target
{
    uint32_t number = 0;
    std::optional<uint32_t> color; // a value, as ScalarOperation has them
    bool isLast = false;
    bool needsAllBits = false; // the program doesn't write 16-bit floats
};

struct CPixelShaderTranslator::Outputs
{
    std::array<Target, CPixelShader::kOutputs> targets;
    uint32_t targetCount = 0;
    std::optional<OutputChannel> depth;
    std::optional<OutputChannel> coverage;
    bool hasValues = true;       // false before the program has come to them
    bool hasFirstColor = false;  // of all parts of the program, in the first target
    bool hasSecondColor = false; // the first target may be blended by the colour of the second, too
};

} // namespace OXA
