#include "ir/classes/message/render_target_write.h"

namespace OXA {
namespace {

// Groups of opcodes that differ in what stands beside the colours: one bit of the place in the group for
// each such value.
struct Group
{
    IROpcode first;
    uint8_t values; // how many of them
    uint8_t colors;
    bool stencil = false;
    int8_t half = 0; // of a message with two sets of colours: -1 low, 1 high
};

constexpr Group kGroups[] = {
    {IROpcode::RenderTargetWriteWide, 3, 4},
    {IROpcode::RenderTargetWriteClear, 1, 1},
    {IROpcode::RenderTargetWriteDualLow, 2, 8, false, -1},
    {IROpcode::RenderTargetWriteDualHigh, 2, 8, false, 1},
    {IROpcode::RenderTargetWriteNarrow, 3, 4},
    {IROpcode::RenderTargetWriteDualLowStencil, 2, 8, true, -1},
    {IROpcode::RenderTargetWriteDualHighStencil, 2, 8, true, 1},
    {IROpcode::RenderTargetWriteNarrowStencil, 3, 4, true},
    {IROpcode::RenderTargetWriteClearChannel, 0, 1},
    {IROpcode::RenderTargetWriteWideNoColor, 3, 0},
    {IROpcode::RenderTargetWriteClearNoColor, 1, 0},
    {IROpcode::RenderTargetWriteNarrowNoColor, 3, 0},
    {IROpcode::RenderTargetWriteNarrowNoColorStencil, 3, 0, true},
};

} // namespace

SRenderTargetValues RenderTargetValuesOf(IROpcode opcode)
{
    for (const Group& group : kGroups) {
        const uint32_t place = static_cast<uint32_t>(opcode) - static_cast<uint32_t>(group.first);
        if (place >> group.values != 0)
            continue;
        // The bits stand for source alpha, depth and mask; smaller groups lack the first ones.
        const uint32_t beside = place << (3 - group.values);
        return {.sourceAlpha = (beside & 1) != 0,
                .mask = (beside & 4) != 0,
                .colors = group.colors,
                .depth = (beside & 2) != 0,
                .stencil = group.stencil,
                .lowChannels = group.half<0, .highChannels = group.half> 0};
    }
    return {};
}

} // namespace OXA
