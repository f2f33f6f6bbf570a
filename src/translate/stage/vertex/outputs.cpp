/*
 * Finds which outputs the vertex header repeats and puts the rows of a vertex in the order in
 * which they leave. The constructor of SVertexOutputs scans the declaration once, by register and
 * then by channel. ListVertexRows builds on its result: header rows come first, then the registers
 * that leave the stage, and a row may point back into the header instead of to an output.
 */
#include "translate/stage/vertex/outputs.h"

#include "il/il_state.h"
#include "shader/vertex_compile_state.h"
#include "translate/translator.h"

namespace OXA {

SVertexOutputs::SVertexOutputs(const CShaderInOutDecl& outputs)
{
    for (uint32_t reg = 0; reg <= outputs.GetMaxNumber(); ++reg) {
        if (!outputs.IsDeclared(reg))
            continue;
        // A register counts as the position only if all four of its channels have that usage,
        // because the header takes it as a whole.
        uint32_t positionChannels = 0;
        std::optional<SOutputChannel> size;
        for (uint32_t i = 0; i < kChannelCount; ++i) {
            if (!Contains(outputs.GetMask(reg), kChannels[i]))
                continue;
            const SHADER_USAGE usage = outputs.GetUsage(reg, kChannels[i]);
            positionChannels += usage == SHADER_USAGE::Position;
            // Within a register the first channel with a point size counts; across registers the
            // last one does.
            if (usage == SHADER_USAGE::PointSize && !size)
                size = {reg, i};
            else if (usage == SHADER_USAGE::RenderTargetArrayIndex)
                renderTargetIndex = {reg, i};
            else if (usage == SHADER_USAGE::ViewportArrayIndex)
                viewportIndex = {reg, i};
            else if (IsDistance(usage) && distanceCount < kDistances)
                distances[distanceCount++] = {reg, i};
        }
        if (positionChannels == kChannelCount)
            position = reg;
        if (size)
            pointSize = size;
    }
}

ErrorCode ListVertexRows(const STranslationSetup& setup, const SVertexCompileState& state,
                         const SVertexOutputs& outputs, bool planesReplaceDistances, Array<SVertexRow>& rows)
{
    const SShaderILState& program = *setup.program;
    ErrorCode status = ErrorCode::Success;
    const uint32_t headerRows = program.hasClipOutputs ? 4 : 2;
    for (uint32_t i = 0; i < headerRows; ++i)
        Merge(status, rows.PushBack({true, i}));

    // Header row 1 already has the position. Its own row can be dropped only at the very end,
    // where no later row would move up.
    const bool keepsPositionInHeader =
        setup.client == COMPILER_CLIENT_TYPE::Direct3D9 ||
        (setup.client == COMPILER_CLIENT_TYPE::OpenGL && state.keepsPositionInHeader);
    uint32_t last = program.outputs->GetMaxNumber();
    while (last != 0 && !program.LeavesStage(last))
        --last;
    // The first replaced register takes header row 2, those after it row 3. With planes enabled, a
    // position in o0 and clip distances in o1 and o2 give header rows 0 to 3, output 0, header row
    // 2, header row 3.
    uint32_t distances = 2;
    for (uint32_t i = 0; i <= last; ++i) {
        if (!program.LeavesStage(i) || (i == last && outputs.position == last && keepsPositionInHeader))
            continue;
        const bool isReplaced = planesReplaceDistances && state.clipPlanes != 0 &&
                                program.outputs->GetUsage(i, SHADER_CHANNEL::X) == SHADER_USAGE::ClipDistance;
        Merge(status,
              rows.PushBack({isReplaced, isReplaced ? distances : i, program.outputs->IsInvariant(i)}));
        if (isReplaced)
            distances = 3;
    }
    return status;
}

} // namespace OXA
