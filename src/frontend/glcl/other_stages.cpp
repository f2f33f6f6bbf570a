// OpenGL's other stages. Their shaders can be created and kept, but not compiled yet.
#include "opengl.h"

namespace OXA {
namespace {

template <class Output>
int Refuse(Output*& output)
{
    output = nullptr;
    return 0;
}

// There are no records of a stage that can't be compiled.
template <class Output>
void Delete(Output*& output)
{
    output = nullptr;
}

} // namespace

int CompileHullShaderOpenGL(void*, OPTIMIZER_LEVEL, const SCompilerInputStateHullShaderOpenGL*,
                            SCompilerOutputHullShaderOpenGL_FamA*& output)
{
    return Refuse(output);
}
int CompileHullShaderOpenGL(void*, OPTIMIZER_LEVEL, const SCompilerInputStateHullShaderOpenGL*,
                            SCompilerOutputHullShaderOpenGL_FamC*& output)
{
    return Refuse(output);
}
int CompileHullShaderOpenGL(void*, OPTIMIZER_LEVEL, const SCompilerInputStateHullShaderOpenGL*,
                            SCompilerOutputHullShaderOpenGL_FamD*& output)
{
    return Refuse(output);
}
void DeleteCompilerOutputHullShaderOpenGL(SCompilerOutputHullShaderOpenGL_FamA*& output) { Delete(output); }
void DeleteCompilerOutputHullShaderOpenGL(SCompilerOutputHullShaderOpenGL_FamC*& output) { Delete(output); }
void DeleteCompilerOutputHullShaderOpenGL(SCompilerOutputHullShaderOpenGL_FamD*& output) { Delete(output); }

} // namespace OXA
