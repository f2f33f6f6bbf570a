// Other formats for UAVs whose own the hardware can't read.
#include "device/compiler.h"
#include "shader/pixel_shader.h"
#include "shader/surface_formats.h"
#include "support/binding_resolution.h"

#include <algorithm>
#include <optional>

namespace OXA {
namespace {

// Whether other surfaces lie there. The range of UAVs may end with those that programs have. Where room is
// short, textures and buffers that the program doesn't reach leave theirs: nobody binds them.
bool IsOfOthers(const CShader& shader, uint32_t entry, bool isShort)
{
    const SStageBindingLayout& layout = shader.bindings.layout;
    const bool takesAll = !isShort || shader.program->use.choosesSurfaces;
    const auto isIn = [&](uint32_t first, uint32_t last) { return entry >= first && entry <= last; };
    const auto isTaken = [&](uint32_t first, uint32_t last, const CShaderDecl& declared) {
        return (takesAll && isIn(first, last)) || (entry >= first && declared.IsDeclared(entry - first));
    };
    // Where kernels ask about the targets' samples, and what they need to test a byte for each pixel.
    const bool isOfTargets = isIn(layout.firstRenderTarget, layout.lastRenderTarget) ||
                             (shader.compiler->client == COMPILER_CLIENT_TYPE::OpenGL
                                  ? entry == layout.renderTargetBaseOpenGL
                                  : entry == layout.lastRenderTarget + 1 ||
                                        entry == layout.firstConstantBuffer + CPixelShader::kByteTestBuffer);
    const uint32_t single[] = {layout.baseA,
                               layout.baseB,
                               layout.defaultIndex,
                               layout.systemRoutine,
                               layout.firstConstantBuffer + layout.immediateConstantSlot,
                               layout.firstConstantBuffer + layout.interfaceCallSlot};
    return entry >= kBindingTableEnd ||
           isTaken(layout.firstResource, layout.lastResource, *shader.program->resources) ||
           isTaken(layout.firstConstantBuffer, layout.lastConstantBuffer, *shader.program->constantBuffers) ||
           isIn(layout.firstSecondaryUAV, layout.lastSecondaryUAV) ||
           std::ranges::find(single, entry) != std::end(single) ||
           (shader.stage == SHADER_TYPE::Pixel && isOfTargets);
}

uint32_t FindFirstReplaced(const CShader& shader)
{
    const Array<SUAVSubstitute>& substitutes = shader.uavSubstitutes;
    const auto isReplaced = [](const SUAVSubstitute& substitute) { return substitute.isValid != 0; };
    return static_cast<uint32_t>(std::ranges::find_if(substitutes, isReplaced) - substitutes.begin());
}

// The register of the first one. An index that chooses among UAVs chooses among these, too, so all are as far
// from their own. Nothing where there is no room for them.
std::optional<uint32_t> FindRoom(const CShader& shader, bool isShort)
{
    const uint32_t behindAll = shader.uavSubstitutes.Size(), firstReplaced = FindFirstReplaced(shader);
    if (!shader.bindings.hasLayout || firstReplaced == behindAll)
        return behindAll;
    const SStageBindingLayout& layout = shader.bindings.layout;
    const uint32_t last = std::min(layout.lastUAV - layout.firstUAV, kBindingTableEnd - 1);
    const auto hasRoom = [&](uint32_t first) {
        const auto isFree = [&](uint32_t reg) {
            return reg <= last ? !shader.program->uavs->IsDeclared(reg)
                               : !IsOfOthers(shader, layout.firstUAV + reg, isShort);
        };
        for (uint32_t uav = firstReplaced; uav < behindAll; ++uav)
            if (shader.uavSubstitutes[uav].isValid && !isFree(first + uav - firstReplaced))
                return false;
        return true;
    };
    if (hasRoom(behindAll))
        return behindAll;
    const uint32_t lastOfOthers =
        std::min(std::max(layout.lastResource, layout.lastConstantBuffer), kBindingTableEnd - 1);
    for (uint32_t first = 0; first <= last || (isShort && layout.firstUAV + first <= lastOfOthers); ++first)
        if (hasRoom(first))
            return first;
    return {};
}

} // namespace

ErrorCode CShader::FindUavSubstitutes()
{
    uavSubstitutes.Clear();
    const CShaderResourceDecl& uavs = *program->uavs;
    if (uavs.GetCount() == 0)
        return ErrorCode::Success;
    const uint32_t count = uavs.GetMaxNumber() + 1;
    if (!Ok(uavSubstitutes.Resize(count)))
        return ErrorCode::OutOfMemory;

    for (uint32_t uav = 0; uav < count; ++uav) {
        const std::optional<SurfaceFormat> format =
            FindSurfaceFormat(uavs.GetSurfaceFormat(uav), Generation::FamA);
        if (!uavs.IsDeclared(uav) || !format || format->readable == format->code)
            continue;
        SUAVSubstitute& substitute = uavSubstitutes[uav];
        substitute.isValid = 1;
        substitute.isWide = format->fields == TexelFields::Wide;
        substitute.format = format->readable;
    }
    std::optional<uint32_t> first = FindRoom(*this, false);
    if (!first) {
        // Drivers may expect a second one of all, but kernels only read through it.
        for (uint32_t uav = 0; uav < count; ++uav)
            if (!program->use.readUAVs.Contains(uav))
                uavSubstitutes[uav] = {};
        for (const bool isShort : {false, true})
            first = first ? first : FindRoom(*this, isShort);
    }
    const uint32_t firstReplaced = FindFirstReplaced(*this);
    for (uint32_t uav = firstReplaced; uav < count && first; ++uav)
        if (uavSubstitutes[uav].isValid)
            uavSubstitutes[uav].binding = *first + uav - firstReplaced;
    return AcceptIf(first.has_value());
}

} // namespace OXA
