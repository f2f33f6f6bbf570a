// What the driver learns from a compile beside the output record.
#pragma once

#include "direct3d9.h"

namespace OXA {

class CShader;

namespace Tokens {

// The signature, once the shader is compiled. Its constants are the caller's.
void DescribeSignature(const CShader& shader, SD3D9ShaderInfo& info);
SD3D9ClipPlaneInfo ClipPlaneInfoOf(const SD3D9VertexCompileInput& input);
// Other modes hide nothing, but take the constants.
inline bool HasFog(const SD3D9PixelCompileInput& input) { return input.fogMode >= 1 && input.fogMode <= 5; }
// `bumpStages` has a bit for each whose matrix the kernel reads.
SD3D9ConstantOffsets ConstantOffsetsOf(const SD3D9PixelCompileInput& input, uint32_t bumpStages);

} // namespace Tokens
} // namespace OXA
