// Other formats for UAVs whose own the hardware can't read.
#include "shader/shader.h"

#include "shader/surface_formats.h"

#include <algorithm>

namespace OXA {

ErrorCode CShader::FindUavSubstitutes()
{
    uavSubstitutes.Clear();
    const CShaderResourceDecl& uavs = *program->uavs;
    if (uavs.GetCount() == 0)
        return ErrorCode::Success;
    const uint32_t count = uavs.GetMaxNumber() + 1;
    if (!Ok(uavSubstitutes.Resize(count)))
        return ErrorCode::OutOfMemory;

    // The driver binds them again behind all other UAVs.
    uint32_t firstReplaced = count;
    for (uint32_t uav = 0; uav < count; ++uav) {
        const std::optional<SurfaceFormat> format =
            FindSurfaceFormat(uavs.GetSurfaceFormat(uav), Generation::FamA);
        if (!uavs.IsDeclared(uav) || !format || format->readable == format->code)
            continue;
        firstReplaced = std::min(firstReplaced, uav);
        uavSubstitutes[uav] = {1, format->fields == TexelFields::Wide, format->readable,
                               count - firstReplaced + uav};
    }
    return ErrorCode::Success;
}

} // namespace OXA
