#include "frontend/d3d9/side_records.h"

#include "frontend/d3d9/usages.h"
#include "shader/shader.h"

#include <algorithm>
#include <bit>

namespace OXA::Tokens {
namespace {

template <class Declaration, size_t kMost>
void ListSignature(const Declaration& declared, bool skipsPosition, SD3D9SignatureEntry (&entries)[kMost])
{
    uint32_t count = 0;
    for (uint32_t reg = 0; reg <= declared.GetMaxNumber() && count < kMost; ++reg) {
        if (!declared.IsDeclared(reg))
            continue;
        const SHADER_CHANNEL channel = ChannelWithUsage(declared, reg);
        const SHADER_USAGE usage = declared.GetUsage(reg, channel);
        if (!skipsPosition || usage != SHADER_USAGE::Position)
            entries[count++] = SignatureEntryOf(usage, declared.GetUsageIndex(reg, channel), reg);
    }
}

} // namespace

void DescribeSignature(const CShader& shader, SD3D9ShaderInfo& info)
{
    const SShaderILState& program = *shader.program;
    ListSignature(*program.inputs, shader.stage == SHADER_TYPE::Pixel, info.inputs);
    ListSignature(*program.outputs, false, info.outputs);
}

SD3D9ClipPlaneInfo ClipPlaneInfoOf(const SD3D9VertexCompileInput& input)
{
    return {(static_cast<uint32_t>(std::bit_width(input.clipPlanes)) + 1) / 2, 0};
}

SD3D9ConstantOffsets ConstantOffsetsOf(const SD3D9PixelCompileInput& input, uint32_t bumpStages)
{
    constexpr uint32_t kNone = SD3D9ConstantOffsets::kNone;
    SD3D9ConstantOffsets offsets = {0, kNone, kNone, kNone, kNone, kNone, {}};
    constexpr uint32_t kFogModes = 5; // others only take the register
    if (input.fogMode != 0)
        offsets.registers = 1;
    if (input.fogMode != 0 && input.fogMode <= kFogModes)
        offsets.fogColor = 0;
    switch (input.fogMode) {
    case 2:
        offsets.fogDensity = 24;
        break;
    case 3:
        offsets.fogSquaredDensity = 28;
        break;
    case 4:
    case 5:
        offsets.fogOffset = 16;
        offsets.fogScale = 20;
        break;
    }
    for (uint32_t i = 0; i < std::size(offsets.stages); ++i) {
        const bool isBumped = bumpStages >> i & 1;
        offsets.stages[i] = isBumped ? SD3D9ConstantOffsets::Stage{96 + 16 * i, 32 + 8 * i, 36 + 8 * i}
                                     : SD3D9ConstantOffsets::Stage{kNone, kNone, kNone};
        if (isBumped)
            offsets.registers = std::max(offsets.registers, 4 + i / 2);
    }
    return offsets;
}

} // namespace OXA::Tokens
