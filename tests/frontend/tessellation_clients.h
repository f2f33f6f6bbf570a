// Drivers of OpenGL, as far as hull and domain shaders need one. They know the library only by what it
// exports:
//
//     HullClient client(RenderCoreFamily::FamA);
//     client.program->DeclareInputControlPointCount(3);
//     ...
//     ASSERT_TRUE(client.Compile());
//     const Rows patch = client.Run({.inputs = ...});
#pragma once

#include "frontend/patches.h"
#include "frontend/vertex_client.h"

#include <tuple>

namespace OXA::TestTools {

struct HullStage
{
    using InputState = SCompilerInputStateHullShaderOpenGL;
    using Builder = CHullShaderIfc;
    using Record = SCompilerOutputHullShader_FamA;
    using Outputs = std::tuple<SCompilerOutputHullShaderOpenGL_FamA*, SCompilerOutputHullShaderOpenGL_FamC*,
                               SCompilerOutputHullShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreateHullShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeleteHullShaderOpenGL(shader); }
    static int Compile(void* shader, const InputState* state, OPTIMIZER_LEVEL level, auto*& output)
    {
        return CompileHullShaderOpenGL(shader, level, state, output);
    }
    static void DeleteOutput(auto*& output) { DeleteCompilerOutputHullShaderOpenGL(output); }
};

struct DomainStage
{
    using InputState = SCompilerInputStateDomainShaderOpenGL;
    using Builder = CDomainShaderIfc;
    using Record = SCompilerOutputDomainShader_FamA;
    using Outputs =
        std::tuple<SCompilerOutputDomainShaderOpenGL_FamA*, SCompilerOutputDomainShaderOpenGL_FamC*,
                   SCompilerOutputDomainShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreateDomainShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeleteDomainShaderOpenGL(shader); }
    static int Compile(void* shader, const InputState* state, OPTIMIZER_LEVEL level, auto*& output)
    {
        return CompileDomainShaderOpenGL(shader, level, state, output);
    }
    static void DeleteOutput(auto*& output) { DeleteCompilerOutputDomainShaderOpenGL(output); }
};

template <class Stage>
class StageClient
{
public:
    explicit StageClient(RenderCoreFamily family) : family(family)
    {
        const PLATFORM_STR platform = PlatformOf(family);
        const SBindingTableLayout layout = PlainLayout();
        const _SOxaAdapterInfo adapter = {};
        EXPECT_TRUE(CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler) &&
                    Ok(Stage::Builder::Create(SHADER_VERSION_TYPE::V4, program)) &&
                    Stage::Create(program, compiler, shader));
    }
    ~StageClient()
    {
        DeleteOutputs();
        Stage::Delete(shader);
        s_shader* builder = program;
        FreeShaderOpenGL(builder);
        DeleteShaderCompilerOpenGL(compiler);
    }
    StageClient(const StageClient&) = delete;

    const RenderCoreFamily family;
    void* compiler = nullptr;
    typename Stage::Builder* program = nullptr;
    void* shader = nullptr;
    const typename Stage::Record* record = nullptr;
    uint32_t driverConstantBytes = 0;

    void Write(const std::string& text) { EXPECT_EQ(AddProgram(*program, text), ErrorCode::Success); }
    bool Compile(const typename Stage::InputState* state = nullptr,
                 OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        DeleteOutputs();
        const auto compile = [&](auto*& output) {
            const bool isCompiled = Stage::Compile(shader, state, level, output) == 1;
            EXPECT_EQ(isCompiled, output != nullptr);
            record = output ? output->core : nullptr;
            driverConstantBytes = output ? output->driverConstantBytes : 0;
            return isCompiled;
        };
        return family <= RenderCoreFamily::FamB   ? compile(std::get<0>(outputs_))
               : family == RenderCoreFamily::FamC ? compile(std::get<1>(outputs_))
                                                  : compile(std::get<2>(outputs_));
    }

private:
    void DeleteOutputs()
    {
        record = nullptr;
        std::apply([](auto*&... outputs) { (Stage::DeleteOutput(outputs), ...); }, outputs_);
    }

    typename Stage::Outputs outputs_ = {};
};

using DomainClient = StageClient<DomainStage>;

class HullClient : public StageClient<HullStage>
{
public:
    using StageClient::StageClient;

    Rows Run(const ControlPoints& points)
    {
        SharedUnits units;
        return RunHull(*record, family, points, units)[0];
    }
};

} // namespace OXA::TestTools
