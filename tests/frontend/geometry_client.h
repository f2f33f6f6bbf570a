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

#include "frontend/gathered_constants.h"
#include "frontend/geometry_thread.h"
#include "frontend/opengl_client.h"

namespace OXA::TestTools {

struct GeometryStage
{
    using InputState = SCompilerInputStateGeometryShaderOpenGL;
    using Builder = CGeometryShaderIfc;
    using Output = SMiddleStageOutputOpenGL<SCompilerOutputGeometryShader_FamA>;
    using Records =
        std::tuple<SCompilerOutputGeometryShaderOpenGL_FamA*, SCompilerOutputGeometryShaderOpenGL_FamC*,
                   SCompilerOutputGeometryShaderOpenGL_FamD*>;
    static int Create(Builder* program, void* compiler, void*& shader)
    {
        return CreateGeometryShaderOpenGL(program, nullptr, compiler, shader);
    }
    static void Delete(void*& shader) { DeleteGeometryShaderOpenGL(shader); }
    static int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, auto*& record)
    {
        return CompileGeometryShaderOpenGL(shader, level, state, record);
    }
    static void DeleteRecord(auto*& record) { DeleteCompilerOutputGeometryShaderOpenGL(record); }
};

class GeometryClient : public OpenGLClient<GeometryStage>
{
public:
    // The first chips of FamA and FamB run some programs for one primitive at a time.
    struct Chip
    {
        RenderCoreFamily family;
        uint16_t revision = family >= RenderCoreFamily::FamC ? 0 : 5;
    };
    explicit GeometryClient(RenderCoreFamily family) : GeometryClient(Chip{family}) {}
    explicit GeometryClient(const Chip& chip) : GeometryClient(PlatformOf(chip.family), chip.revision) {}
    GeometryClient(PLATFORM_STR platform, uint16_t revision)
        : OpenGLClient((platform.revision = revision, platform),
                       PlainLayout([](SStageBindingLayout& stage) { stage.lastUAV = 7; }))
    {
    }

    bool IsScalar() const { return output->core->dispatchCode == 3; }

    void Declare(GSHADER_INPUT_PRIMITIVE_TYPE input, PRIMITIVE_TOPOLOGY_TYPE topology, uint32_t maxVertices)
    {
        program->DeclareInputPrimitive(input);
        program->DeclareOutputTopology(topology);
        program->DeclareMaxOutputVertexCount(maxVertices);
        constexpr uint32_t kVertices[] = {1, 2, 3, 4, 6, 4, 3};
        const auto code = static_cast<uint32_t>(input);
        vertices_ = code < std::size(kVertices) ? kVertices[code] : code - 6;
    }

    // --- Of the next run
    std::vector<Vec4> driverConstants;
    std::map<uint32_t, Vec4> constants;
    std::map<uint32_t, std::vector<Vec4>> buffers;
    uint32_t topology = 0; // of the primitives
    uint32_t finishedThreads = 0;
    uint32_t mostObjects = kMostVertices; // of a thread
    // By their place in the binding table.
    std::map<unsigned, Texture> textures;
    std::map<unsigned, Surface> surfaces;

    std::vector<Emitted> Run()
    {
        std::vector<Vec4> payload = driverConstants;
        payload.resize(output->driverConstantBytes / sizeof(Vec4));
        const std::vector<Vec4> registers = ConstantRegistersOf(*output, constants, buffers);
        payload.insert(payload.end(), registers.begin(), registers.end());
        GeometryThread thread(family, *output->core, vertices_, mostObjects);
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
    uint32_t vertices_ = 0; // of a primitive
};

} // namespace OXA::TestTools
