// Drivers of OpenGL, as far as hull and domain shaders need one. They know the library only by what it
// exports:
//
//     HullClient client(RenderCoreFamily::FamA);
//     client.program->DeclareInputControlPointCount(3);
//     ...
//     ASSERT_TRUE(client.Compile());
//     const Rows patch = client.Run({.inputs = ...});
#pragma once

#include "frontend/opengl_client.h"
#include "frontend/patches.h"

namespace OXA::TestTools {

// Gives `OpenGLClient` the types and calls of hull shaders under names that `DomainStage` has too,
// so one client template serves both. It has no state: shaders and records are handed in by
// reference.
struct HullStage
{
    using InputState = SCompilerInputStateHullShaderOpenGL;
    using Builder = CHullShaderIfc;
    using Output = SMiddleStageOutputOpenGL<SCompilerOutputHullShader_FamA>;
    using Records = std::tuple<SCompilerOutputHullShaderOpenGL_FamA*, SCompilerOutputHullShaderOpenGL_FamC*,
                               SCompilerOutputHullShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreateHullShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeleteHullShaderOpenGL(shader); }
    // A template over the type of the record: the pointer that is passed decides which form of the
    // exported function is called, and `Records` lists the types meant for it. `DeleteRecord` has
    // to get a pointer of the same type.
    static int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, auto*& record)
    {
        return CompileHullShaderOpenGL(shader, level, state, record);
    }
    static void DeleteRecord(auto*& record) { DeleteCompilerOutputHullShaderOpenGL(record); }
};

// Has the same members as `HullStage`, and must keep them alike, since both are arguments of the
// same template.
struct DomainStage
{
    using InputState = SCompilerInputStateDomainShaderOpenGL;
    using Builder = CDomainShaderIfc;
    using Output = SMiddleStageOutputOpenGL<SCompilerOutputDomainShader_FamA>;
    using Records =
        std::tuple<SCompilerOutputDomainShaderOpenGL_FamA*, SCompilerOutputDomainShaderOpenGL_FamC*,
                   SCompilerOutputDomainShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreateDomainShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeleteDomainShaderOpenGL(shader); }
    static int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, auto*& record)
    {
        return CompileDomainShaderOpenGL(shader, level, state, record);
    }
    static void DeleteRecord(auto*& record) { DeleteCompilerOutputDomainShaderOpenGL(record); }
};

using DomainClient = OpenGLClient<DomainStage>;

// Adds only a way to run the compiled kernel; creating and compiling come from the base.
class HullClient : public OpenGLClient<HullStage>
{
public:
    using OpenGLClient::OpenGLClient;

    // Needs the output of an earlier `Compile`, as it reads the kernel from there. Returns the
    // first entry of what `RunHull` gives.
    Rows Run(const ControlPoints& points)
    {
        // New for each call, so nothing that one run leaves in the units reaches the next.
        SharedUnits units;
        return RunHull(*output->core, family, points, units)[0];
    }
};

} // namespace OXA::TestTools
