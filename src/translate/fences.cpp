#include "translate/fences.h"

#include "il/il_state.h"

namespace OXA {
namespace {

bool IsTyped(SHADER_RESOURCE_RETURN_TYPE type)
{
    return type != SHADER_RESOURCE_RETURN_TYPE::None && type < SHADER_RESOURCE_RETURN_TYPE::Raw;
}

} // namespace

void CoverUAVs(const CShaderResourceDecl& uavs, Generation generation, Fence& fence)
{
    if (generation > Generation::FamA) {
        fence.coversMemory = true;
        return;
    }
    for (uint32_t uav = uavs.GetMinNumber(); uav <= uavs.GetMaxNumber(); ++uav) {
        if (!uavs.IsDeclared(uav))
            continue;
        fence.coversTexels |= IsTyped(uavs.GetReturnType(uav));
        fence.coversMemory |= !IsTyped(uavs.GetReturnType(uav));
    }
}

} // namespace OXA
