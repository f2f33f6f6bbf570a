// What a Direct3D 12 pipeline says about the resources of one of its stages.
#pragma once

#include "direct3d10.h"
#include "support/compile_input.h"
#include "support/status.h"

namespace OXA {

// Empty without a description, as Direct3D 10 and 11 have none. Fails when the description makes no sense,
// and where the binding table has no room for what the root signature promises.
ErrorCode DescribePipelineStage(const SPipelineLayoutDesc* description, SHADER_TYPE stage,
                                const CShaderCompiler& compiler, RefPtr<CCompilerInput>& input);

} // namespace OXA
