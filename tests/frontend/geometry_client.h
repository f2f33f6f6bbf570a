// A driver of OpenGL, as far as geometry shaders need one. It knows the library only by what it exports, and
// runs kernels as the compile's record says.
//
//     GeometryClient client(RenderCoreFamily::FamC);
//     client.program->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
//     client.program->DeclareOutput(0, SHADER_USAGE::Position, 0, SHADER_MASK::XYZW);
//     client.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Triangle, PRIMITIVE_TOPOLOGY_TYPE::TriangleStrip, 3);
//     client.Write("Move o0 = v0@[1]");
//     client.Write("EmitVertex");
//     ASSERT_TRUE(client.Compile());
//     const std::vector<Emitted> objects = client.Run();  // outputs[0] of each first vertex: Input(0, 1,
//     object)
#pragma once

#include "frontend/geometry_thread.h"
#include "frontend/vertex_client.h"

namespace OXA::TestTools {

class GeometryClient
{
public:
    using InputState = SCompilerInputStateGeometryShaderOpenGL;

    // The first chips of FamA and FamB run some programs for one primitive at a time.
    struct Chip
    {
        RenderCoreFamily family;
        uint16_t revision = family >= RenderCoreFamily::FamC ? 0 : 5;
    };
    explicit GeometryClient(RenderCoreFamily family) : GeometryClient(Chip{family}) {}
    explicit GeometryClient(const Chip& chip) : GeometryClient(PlatformOf(chip.family), chip.revision) {}
    GeometryClient(PLATFORM_STR platform, uint16_t revision) : family(platform.renderCore)
    {
        platform.revision = revision;
        SBindingTableLayout layout = PlainLayout();
        for (SStageBindingLayout& stage : layout.stages)
            stage.lastUAV = 7;
        const _SOxaAdapterInfo adapter = {};
        isCreated = CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler) &&
                    Ok(CGeometryShaderIfc::Create(SHADER_VERSION_TYPE::V4, program)) &&
                    CreateGeometryShaderOpenGL(program, nullptr, compiler, shader);
    }
    ~GeometryClient()
    {
        DeleteOutput();
        DeleteGeometryShaderOpenGL(shader);
        s_shader* builder = program;
        FreeShaderOpenGL(builder);
        DeleteShaderCompilerOpenGL(compiler);
    }
    GeometryClient(const GeometryClient&) = delete;

    const RenderCoreFamily family;
    bool IsScalar() const { return output->core->dispatchCode == 3; }
    void* compiler = nullptr;
    CGeometryShaderIfc* program = nullptr;
    void* shader = nullptr;
    bool isCreated = false;
    const SMiddleStageOutputOpenGL<SCompilerOutputGeometryShader_FamA>* output = nullptr;

    void Declare(GSHADER_INPUT_PRIMITIVE_TYPE input, PRIMITIVE_TOPOLOGY_TYPE topology, uint32_t maxVertices)
    {
        program->DeclareInputPrimitive(input);
        program->DeclareOutputTopology(topology);
        program->DeclareMaxOutputVertexCount(maxVertices);
        constexpr uint32_t kVertices[] = {1, 2, 3, 4, 6, 4, 3};
        const auto code = static_cast<uint32_t>(input);
        vertices_ = code < std::size(kVertices) ? kVertices[code] : code - 6;
    }
    void Write(const std::string& text) { EXPECT_EQ(AddProgram(*program, text), ErrorCode::Success); }
    bool Compile(const InputState* state = nullptr, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        DeleteOutput();
        if (family <= RenderCoreFamily::FamB)
            return CompileInto(recordAB_, state, level);
        return family == RenderCoreFamily::FamC ? CompileInto(recordC_, state, level)
                                                : CompileInto(recordD_, state, level);
    }

    // --- Of the next run
    std::vector<Vec4> driverConstants;
    std::map<uint32_t, Vec4> constants;
    std::map<uint32_t, std::vector<Vec4>> buffers;
    uint32_t topology = 0; // of the primitives
    uint32_t finishedThreads = 0;
    // By their place in the binding table.
    std::map<unsigned, Texture> textures;
    std::map<unsigned, Surface> surfaces;

    std::vector<Emitted> Run()
    {
        std::vector<Vec4> payload = driverConstants;
        payload.resize(output->driverConstantBytes / sizeof(Vec4));
        const std::vector<Vec4> registers = ConstantRegistersOf(*output, constants, buffers);
        payload.insert(payload.end(), registers.begin(), registers.end());
        GeometryThread thread(family, *output->core, vertices_);
        thread.constants = payload;
        thread.topology = topology;
        thread.textures = textures;
        thread.finishedThreads = finishedThreads;
        thread.surfaces = surfaces;
        std::vector<Emitted> emitted = thread.Run();
        surfaces = thread.surfaces;
        return emitted;
    }
    Vec4 Input(uint32_t reg, uint32_t vertex, uint32_t object) const
    {
        return GeometryThread(family, *output->core, vertices_).Input(reg, vertex, object);
    }

private:
    template <class Record>
    bool CompileInto(Record*& record, const InputState* state, OPTIMIZER_LEVEL level)
    {
        const bool isCompiled = CompileGeometryShaderOpenGL(shader, level, state, record) == 1;
        EXPECT_EQ(isCompiled, record != nullptr);
        if (!record)
            return false;
        view_ = {record->core,
                 record->driverConstantBytes,
                 record->driverConstants,
                 record->constantRegisterBytes,
                 record->constantRegisterPairs,
                 record->driverConstantBlocks,
                 record->remainingRegisterBlocks};
        output = &view_;
        return isCompiled;
    }
    void DeleteOutput()
    {
        output = nullptr;
        DeleteCompilerOutputGeometryShaderOpenGL(recordAB_);
        DeleteCompilerOutputGeometryShaderOpenGL(recordC_);
        DeleteCompilerOutputGeometryShaderOpenGL(recordD_);
    }

    SMiddleStageOutputOpenGL<SCompilerOutputGeometryShader_FamA> view_ = {};
    SCompilerOutputGeometryShaderOpenGL_FamA* recordAB_ = nullptr;
    SCompilerOutputGeometryShaderOpenGL_FamC* recordC_ = nullptr;
    SCompilerOutputGeometryShaderOpenGL_FamD* recordD_ = nullptr;
    uint32_t vertices_ = 0; // of a primitive
};

} // namespace OXA::TestTools
