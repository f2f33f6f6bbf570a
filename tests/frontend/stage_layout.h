// Binding tables in which stages have their resources in places of their own.
#pragma once

#include "client_types.h"

#include <utility>

namespace OXA::TestTools {

// Kernels that look where another stage has its resources find none.
inline SBindingTableLayout OnlyFor(SHADER_TYPE own, SBindingTableLayout layout)
{
    constexpr uint32_t kElsewhere = 110, kTable = 240;
    for (uint32_t i = 0; i < kShaderTypeCount; ++i) {
        SStageBindingLayout& stage = layout.stages[i];
        if (static_cast<SHADER_TYPE>(i) == own)
            continue;
        for (uint32_t* const entry :
             {&stage.firstConstantBuffer, &stage.lastConstantBuffer, &stage.firstUAV, &stage.lastUAV,
              &stage.firstSecondaryUAV, &stage.lastSecondaryUAV, &stage.baseA, &stage.baseB,
              &stage.firstRenderTarget, &stage.lastRenderTarget, &stage.firstResource, &stage.lastResource,
              &stage.defaultIndex, &stage.renderTargetBaseOpenGL, &stage.registerKind21Memory})
            *entry = (*entry + kElsewhere) % kTable;
        std::swap(stage.immediateConstantSlot, stage.interfaceCallSlot);
    }
    return layout;
}

} // namespace OXA::TestTools
