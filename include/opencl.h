// The OpenCL runtime's way into the library. Operations that return an int answer 1 for success and 0 for
// failure. Deleting clears the caller's pointer; null is fine.
#pragma once

#include "client_types.h"
#include "export.h"
#include "il_tokens.h"

namespace OXA {

class CComputeShaderIfc;
class CShaderCompiler;

// Once for a device. Fails for hardware that the library doesn't know and for a layout whose ranges make no
// sense. The debug state may be null.
OXA_EXPORT int CreateShaderCompilerOpenCL(const PLATFORM_STR& platform, const SBindingTableLayout& layout,
                                          const _SOxaAdapterInfo* adapter,
                                          const SCompilerDebugState* debugState, CShaderCompiler*& compiler);
OXA_EXPORT void DeleteShaderCompilerOpenCL(CShaderCompiler*& compiler);

// A kernel, for the runtime to fill. The library has no compute shaders yet: creating one fails.
OXA_EXPORT int CreateComputeShaderOpenCL(SHADER_VERSION_TYPE version, CComputeShaderIfc*& shader);
OXA_EXPORT void DeleteComputeShaderOpenCL(CComputeShaderIfc*& shader);

} // namespace OXA
