// Other formats for UAVs whose own the hardware can't read.
#include "shader/shader.h"

#include "shader/surface_formats.h"
#include "support/binding_resolution.h"

#include <algorithm>
#include <optional>

namespace OXA {
namespace {

// Whether a stage has other surfaces there. The range of UAVs may end with those that programs have.
bool IsOfOthers(const SStageBindingLayout& layout, SHADER_TYPE stage, uint32_t entry)
{
    using Entry = uint32_t SStageBindingLayout::*;
    constexpr Entry kRanges[][2] = {
        {&SStageBindingLayout::firstResource, &SStageBindingLayout::lastResource},
        {&SStageBindingLayout::firstConstantBuffer, &SStageBindingLayout::lastConstantBuffer},
        {&SStageBindingLayout::firstSecondaryUAV, &SStageBindingLayout::lastSecondaryUAV},
        {&SStageBindingLayout::baseA, &SStageBindingLayout::baseA},
        {&SStageBindingLayout::baseB, &SStageBindingLayout::baseB},
        {&SStageBindingLayout::defaultIndex, &SStageBindingLayout::defaultIndex},
        {&SStageBindingLayout::systemRoutine, &SStageBindingLayout::systemRoutine},
    };
    const auto isIn = [&](uint32_t first, uint32_t last) { return entry >= first && entry <= last; };
    return std::ranges::any_of(
               kRanges, [&](const Entry(&range)[2]) { return isIn(layout.*range[0], layout.*range[1]); }) ||
           (stage == SHADER_TYPE::Pixel && isIn(layout.firstRenderTarget, layout.lastRenderTarget));
}

// The register of the first one. An index that chooses among UAVs chooses among these, too, so all are as far
// from their own. Nothing where there is no room for them.
std::optional<uint32_t> FindRoom(const CShader& shader, uint32_t firstReplaced)
{
    const uint32_t behindAll = shader.uavSubstitutes.Size();
    if (!shader.bindings.hasLayout)
        return behindAll;
    const SStageBindingLayout& layout = shader.bindings.layout;
    const uint32_t last = std::min(layout.lastUAV - layout.firstUAV, kBindingTableEnd - 1);
    const auto isFree = [&](uint32_t reg) {
        return reg <= last ? !shader.program->uavs->IsDeclared(reg)
                           : !IsOfOthers(layout, shader.stage, layout.firstUAV + reg);
    };
    const auto haveRoom = [&](uint32_t first) {
        for (uint32_t uav = firstReplaced; uav < shader.uavSubstitutes.Size(); ++uav)
            if (shader.uavSubstitutes[uav].isValid && !isFree(first + uav - firstReplaced))
                return false;
        return true;
    };
    if (haveRoom(behindAll))
        return behindAll;
    for (uint32_t first = 0; first <= last; ++first)
        if (haveRoom(first))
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

    uint32_t firstReplaced = count;
    for (uint32_t uav = 0; uav < count; ++uav) {
        const std::optional<SurfaceFormat> format =
            FindSurfaceFormat(uavs.GetSurfaceFormat(uav), Generation::FamA);
        if (!uavs.IsDeclared(uav) || !format || format->readable == format->code)
            continue;
        firstReplaced = std::min(firstReplaced, uav);
        SUAVSubstitute& substitute = uavSubstitutes[uav];
        substitute.isValid = 1;
        substitute.isWide = format->fields == TexelFields::Wide;
        substitute.format = format->readable;
    }
    if (firstReplaced == count)
        return ErrorCode::Success;
    const std::optional<uint32_t> first = FindRoom(*this, firstReplaced);
    for (uint32_t uav = firstReplaced; uav < count && first; ++uav)
        if (uavSubstitutes[uav].isValid)
            uavSubstitutes[uav].binding = *first + uav - firstReplaced;
    return SuccessIf(first.has_value(), ErrorCode::Failure);
}

} // namespace OXA
