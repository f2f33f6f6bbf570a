#include "translate/fences.h"

#include "il/il_state.h"

namespace OXA {

void CoverUAVs(const CShaderResourceDecl& uavs, Generation generation, Fence& fence)
{
    if (generation > Generation::FamA) {
        fence.coversMemory = true;
        return;
    }
    for (uint32_t uav = uavs.GetMinNumber(); uav <= uavs.GetMaxNumber(); ++uav) {
        if (!uavs.IsDeclared(uav))
            continue;
        fence.coversTexels |= HasTexels(uavs.GetReturnType(uav));
        fence.coversMemory |= !HasTexels(uavs.GetReturnType(uav));
    }
}

} // namespace OXA
