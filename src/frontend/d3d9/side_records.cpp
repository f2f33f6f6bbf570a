/*
 * Fills the records that a driver gets beside a compiled kernel. The signature is read from the
 * declarations of a finished shader, while clip planes and the places of fog and bump constants
 * follow from the compile's input alone.
 */
#include "frontend/d3d9/side_records.h"

#include "frontend/d3d9/usages.h"
#include "shader/shader.h"

#include <algorithm>
#include <bit>

namespace OXA::Tokens {
namespace {

// Channels of a register may have usages of their own, and the other stage may know it by any of them. Each
// is an entry, as long as there is room for the registers behind it. No stage looks for distances, which come
// last.
template <class Declaration, size_t kMost>
void ListSignature(const Declaration& declared, uint32_t unlisted, bool skipsPosition,
                   SD3D9SignatureEntry (&entries)[kMost])
{
    const uint32_t end = declared.GetMaxNumber() + 1;
    // `unlisted` covers the first 32 registers only; a shift by more would be undefined.
    const auto isListed = [&](uint32_t reg) {
        return declared.IsDeclared(reg) && (reg >= 32 || !(unlisted >> reg & 1));
    };
    size_t waiting = 0, count = 0;
    const auto isWaiting = [&](uint32_t reg) {
        return isListed(reg) && declared.GetUsage(reg, SHADER_CHANNEL::X) != SHADER_USAGE::ClipDistance;
    };
    // Counts the registers that must still get an entry. The loop below takes each off again by
    // the same test before it lists it, so the count can't fall below zero.
    for (uint32_t reg = 0; reg < end; ++reg)
        waiting += isWaiting(reg);
    for (uint32_t reg = 0; reg < end && count < kMost; ++reg) {
        if (!isListed(reg))
            continue;
        waiting -= isWaiting(reg);
        const size_t first = count;
        const SHADER_CHANNEL named = ChannelWithName(declared, reg);
        for (const SHADER_CHANNEL channel : kChannels) {
            const SHADER_USAGE usage = declared.GetUsage(reg, channel);
            const SD3D9SignatureEntry entry =
                SignatureEntryOf(usage, declared.GetUsageIndex(reg, channel), reg);
            // Compares only with entries of the same register, so two registers with the same
            // usage both appear.
            const bool isKnown = std::any_of(entries + first, entries + count, [&](const auto& known) {
                return known.usage == entry.usage && known.usageIndex == entry.usageIndex;
            });
            const bool hasName = HasName(declared, reg, channel) || channel == named;
            // The first entry of a register needs just a free place, which the outer loop has
            // checked. Others must leave one for each register that waits: with 4 places, 2 filled
            // and 2 waiting, a second name is dropped.
            const bool hasRoom = count == first || count + waiting < kMost;
            if (hasName && hasRoom && !isKnown && !(skipsPosition && usage == SHADER_USAGE::Position))
                entries[count++] = entry;
        }
    }
}

} // namespace

void DescribeSignature(const CShader& shader, SD3D9ShaderInfo& info)
{
    const SShaderILState& program = *shader.program;
    ListSignature(*program.inputs, 0, shader.stage == SHADER_TYPE::Pixel, info.inputs);
    ListSignature(*program.outputs, program.internalOutputs, false, info.outputs);
}

SD3D9ClipPlaneInfo ClipPlaneInfoOf(const SD3D9VertexCompileInput& input)
{
    // Half the number of the highest plane, counted from one and rounded up, whichever lower ones
    // are set: 0 gives 0, 0b1 gives 1, 0b100 gives 2 and 0b111111 gives 3.
    return {(static_cast<uint32_t>(std::bit_width(input.clipPlanes)) + 1) / 2, 0};
}

SD3D9ConstantOffsets ConstantOffsetsOf(const SD3D9PixelCompileInput& input, uint32_t bumpStages)
{
    constexpr uint32_t kNone = SD3D9ConstantOffsets::kNone;
    SD3D9ConstantOffsets offsets = {0, kNone, kNone, kNone, kNone, kNone, {}};
    // All fog values lie below byte 32, in the first register. Modes that HasFog doesn't know take
    // it too, but their offsets stay kNone.
    if (input.fogMode != 0)
        offsets.registers = 1;
    if (HasFog(input))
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
        // Stage 3 gets the offsets 144, 56 and 60. Its 16 bytes from 144 on end at 160, which
        // makes 5 registers of 32 bytes, and 4 + 3 / 2 is 5 as well.
        offsets.stages[i] = isBumped ? SD3D9ConstantOffsets::Stage{96 + 16 * i, 32 + 8 * i, 36 + 8 * i}
                                     : SD3D9ConstantOffsets::Stage{kNone, kNone, kNone};
        if (isBumped)
            offsets.registers = std::max(offsets.registers, 4 + i / 2);
    }
    return offsets;
}

} // namespace OXA::Tokens
