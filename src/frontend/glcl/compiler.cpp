// What the drivers of OpenGL and OpenCL create before they compile.
#include "device/compiler.h"

#include "opencl.h"
#include "opengl.h"

namespace OXA {

// Gives 1 for success. On failure compiler keeps its old value, while the function for OpenCL
// clears it first.
int CreateShaderCompilerOpenGL(const PLATFORM_STR* platform, const SBindingTableLayout* layout,
                               const _SOxaAdapterInfo* adapter, void*& compiler)
{
    if (!platform || !layout || !adapter)
        return 0;
    RefPtr<CShaderCompiler> created =
        CShaderCompiler::Create(COMPILER_CLIENT_TYPE::OpenGL, *platform, *adapter, layout);
    if (!created)
        return 0;
    // The caller gets the reference and gives it back through DeleteShaderCompilerOpenGL.
    compiler = created.Detach();
    return 1;
}

void DeleteShaderCompilerOpenGL(void*& compiler)
{
    // The pointer is cleared before the adopted reference goes at the end of the statement, so the
    // driver doesn't keep a stale one.
    RefPtr<CShaderCompiler>::Adopt(static_cast<CShaderCompiler*>(std::exchange(compiler, nullptr)));
}

int CreateShaderCompilerOpenCL(const PLATFORM_STR& platform, const SBindingTableLayout& layout,
                               const _SOxaAdapterInfo* adapter, const SCompilerDebugState*,
                               CShaderCompiler*& compiler)
{
    // Null is also the answer without an adapter, and makes the result 0.
    compiler = nullptr;
    if (adapter)
        compiler =
            CShaderCompiler::Create(COMPILER_CLIENT_TYPE::OpenCL, platform, *adapter, &layout).Detach();
    return compiler != nullptr;
}

void DeleteShaderCompilerOpenCL(CShaderCompiler*& compiler)
{
    RefPtr<CShaderCompiler>::Adopt(std::exchange(compiler, nullptr));
}

} // namespace OXA
