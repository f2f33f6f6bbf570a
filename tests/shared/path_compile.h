// A vertex program on the path that a test asks for, with the bindings that it declares.
#pragma once

#include "shared/scalar_compile.h"
#include "shared/vertex_compile.h"

namespace OXA::TestTools {

// In place of channels: threads of two vertices on the vec4 path.
constexpr uint32_t kVec4Path = 0;

inline std::unique_ptr<ProgramCompile> CompileOnPath(RenderCoreFamily family, uint32_t channels,
                                                     COMPILER_CLIENT_TYPE client,
                                                     SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4)
{
    if (channels != kVec4Path)
        return std::make_unique<ScalarCompile>(family, client, channels, version);
    auto vertex = std::make_unique<VertexCompile>(family, client, version);
    vertex->KeepOnVec4Path();
    vertex->shader->bindings.hasLayout = true;
    return vertex;
}

} // namespace OXA::TestTools
