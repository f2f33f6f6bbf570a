// A driver of OpenGL, as far as geometry shaders need one. It knows the library only by what it exports, and
// runs kernels as the compile's record says. A thread works on two objects, from FamC on on eight:
// primitives, or instances for one primitive.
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

#include "frontend/vertex_client.h"
#include "output_geometry.h"

namespace OXA::TestTools {

struct EmittedVertex
{
    std::vector<Vec4> header; // two rows, or four with distances to planes
    std::vector<Vec4> outputs;
    uint32_t mark = 0; // 1 behind the last of a strip, or the stream
};
using Emitted = std::vector<EmittedVertex>; // by one object

class GeometryClient
{
public:
    using InputState = SCompilerInputStateGeometryShaderOpenGL;

    explicit GeometryClient(RenderCoreFamily family) : GeometryClient(PlatformOf(family)) {}
    explicit GeometryClient(const PLATFORM_STR& platform)
        : family(platform.renderCore), isScalar(family >= RenderCoreFamily::FamC), objects(isScalar ? 8 : 2)
    {
        const SBindingTableLayout layout = PlainLayout();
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
    const bool isScalar;
    const uint32_t objects; // of a thread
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
        if (!isScalar)
            return CompileInto(recordAB_, state, level);
        return family == RenderCoreFamily::FamC ? CompileInto(recordC_, state, level)
                                                : CompileInto(recordD_, state, level);
    }

    // --- Of the next run
    std::vector<Vec4> driverConstants;
    std::map<uint32_t, Vec4> constants;
    uint32_t topology = 0; // of the primitives
    // Instances have the primitive in common.
    Vec4 Input(uint32_t reg, uint32_t vertex, uint32_t object) const
    {
        const float first = static_cast<float>(10 * reg + 100 * vertex + 1000 * (IsShared() ? 0 : object));
        return {first + 1, first + 2, first + 3, first + 4};
    }
    static uint32_t PrimitiveId(uint32_t object) { return 5 + object; }

    std::vector<Emitted> Run()
    {
        const SCompilerOutputGeometryShader_FamA& core = *output->core;
        SharedUnits units;
        const std::span<const uint8_t> code = {
            static_cast<const uint8_t*>(isScalar ? Scalar().code : core.mainKernel),
            isScalar ? Scalar().codeBytes : core.mainBytes};
        NativeThread thread(code, static_cast<Family>(family), units.Target());
        FillRegisters(thread);
        constexpr uint32_t kScratch = 0x5400;
        units.memory[kScratch].resize(core.scratchBytes);
        thread.SetRegister(
            0, std::array<uint32_t, 8>{HandleOf(0), HandleOf(1), topology << 16, 4, 5, kScratch, 7, 8});
        next_ = 1;
        if (isScalar)
            FillScalarHeader(thread, units);
        else if (core.bringsPrimitiveId)
            thread.SetRegister(next_++,
                               std::array<uint32_t, 8>{PrimitiveIdOf(0), 0, 0, 0, PrimitiveIdOf(1), 0, 0, 0});
        EXPECT_EQ(next_, core.payloadStart);
        FillConstants(thread);
        if (!core.pullsInputs)
            FillInputs(thread);
        thread.Run();
        EXPECT_THAT(thread.notes, testing::IsEmpty());
        EXPECT_TRUE(!units.messages.empty() && units.messages.back().endOfThread);
        std::vector<Emitted> emitted(objects);
        for (uint32_t object = 0; object < objects; ++object) {
            const uint32_t handle = HandleOf(object);
            const std::vector<StageRow>& rows = units.stageData[isScalar ? handle : handle & 0x7FFFFFF];
            // Two objects have their numbers of vertices in the header of the last message.
            const uint32_t count = !isScalar ? units.messages.back().Dword(0, 2) >> 16 * object & 0xFFFF
                                   : Scalar().isCounted ? Scalar().emittedVertices
                                                        : rows.at(0)[0];
            emitted[object] = ReadVertices(rows, count);
        }
        return emitted;
    }
    const SCompilerOutputGeometryShader_FamC& Scalar() const
    {
        return static_cast<const SCompilerOutputGeometryShader_FamC&>(*output->core);
    }

private:
    bool IsShared() const { return output->core->instances > 1; }
    uint32_t HandleOf(uint32_t object) const { return (IsShared() ? object << 27 : 0) | (0x100 + object); }
    uint32_t PrimitiveIdOf(uint32_t object) const { return PrimitiveId(IsShared() ? 0 : object); }

    template <class ValueOf>
    void Fill(NativeThread& thread, ValueOf valueOf)
    {
        std::array<uint32_t, 8> values;
        for (uint32_t i = 0; i < 8; ++i)
            values[i] = valueOf(i);
        thread.SetRegister(next_++, values);
    }

    void FillScalarHeader(NativeThread& thread, SharedUnits& units)
    {
        const SCompilerOutputGeometryShader_FamC& core = Scalar();
        Fill(thread, [&](uint32_t object) { return HandleOf(object); });
        if (core.bringsPrimitiveId)
            Fill(thread, [&](uint32_t object) { return PrimitiveIdOf(object); });
        for (uint32_t vertex = 0; core.pullsInputs && vertex < core.vertices; ++vertex) {
            const auto handle = [&](uint32_t i) {
                return 0x1000 + (IsShared() ? vertex + i : vertex + 100 * i);
            };
            for (uint32_t i = 0; i < (IsShared() ? 1 : objects); ++i)
                units.stageData[handle(i)] = VertexData(vertex, i);
            if (!IsShared() || vertex % objects == 0)
                Fill(thread, handle);
        }
    }

    void FillConstants(NativeThread& thread)
    {
        std::vector<Vec4> payload = driverConstants;
        payload.resize(output->driverConstantBytes / sizeof(Vec4));
        for (uint32_t pair = 0; pair < 64; ++pair)
            if (output->constantRegisterPairs >> pair & 1)
                payload.insert(payload.end(), {constants[2 * pair], constants[2 * pair + 1]});
        for (size_t i = 0; i < payload.size(); i += 2)
            thread.SetFloats(next_++, {payload[i].data(), 8});
    }

    // Objects that share a primitive have two inputs in a register, two others have one each there, and eight
    // one component.
    void FillInputs(NativeThread& thread)
    {
        for (uint32_t vertex = 0; vertex < vertices_; ++vertex) {
            std::vector<uint32_t> regs = DeclaredInputs();
            regs.resize(2 * output->core->inputReadLength, 99);
            for (size_t i = 0; i < regs.size(); i += IsShared() ? 2 : 1) {
                const Vec4 pair[2] = {Input(regs[i], vertex, 0),
                                      IsShared() ? Input(regs[i + 1], vertex, 0) : Input(regs[i], vertex, 1)};
                if (IsShared() || !isScalar)
                    thread.SetFloats(next_++, {pair[0].data(), 8});
                for (uint32_t c = 0; c < 4 && isScalar && !IsShared(); ++c)
                    Fill(thread, [&](uint32_t object) {
                        return std::bit_cast<uint32_t>(Input(regs[i], vertex, object)[c]);
                    });
            }
        }
    }
    std::vector<uint32_t> DeclaredInputs() const
    {
        std::vector<uint32_t> regs;
        for (uint32_t reg = 0; reg < 32; ++reg)
            if (output->core->common.declaredInputs >> reg & 1)
                regs.push_back(reg);
        return regs;
    }
    std::vector<StageRow> VertexData(uint32_t vertex, uint32_t object) const
    {
        std::vector<StageRow> rows(2 * output->core->inputReadOffset);
        for (const uint32_t reg : DeclaredInputs())
            rows.push_back(std::bit_cast<StageRow>(Input(reg, vertex, object)));
        return rows;
    }

    Emitted ReadVertices(const std::vector<StageRow>& rows, uint32_t count) const
    {
        const SCompilerOutputGeometryShader_FamA& core = *output->core;
        const uint32_t firstMark = isScalar && !Scalar().isCounted ? 2 : 0, bits = core.marksStreams ? 2 : 1;
        const uint32_t rowsOfVertex = isScalar ? Scalar().fullVertexRows : core.vertexRows;
        Emitted vertices(count);
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t bit = i * bits, row = firstMark + bit / 128;
            if (core.markBlocks != 0)
                vertices[i].mark = rows.at(row)[bit / 32 % 4] >> bit % 32 & ((1 << bits) - 1);
            size_t at = firstMark + 2 * core.markBlocks + i * rowsOfVertex;
            const uint32_t headerRows = core.clipDistances || core.cullDistances ? 4 : 2;
            for (uint32_t k = 0; k < headerRows; ++k)
                vertices[i].header.push_back(std::bit_cast<Vec4>(rows.at(at++)));
            for (uint32_t k = 0; k < core.outputCount; ++k)
                vertices[i].outputs.push_back(std::bit_cast<Vec4>(rows.at(at++)));
        }
        EXPECT_LE(rows.size(), 4 * core.outputSize);
        return vertices;
    }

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
    uint32_t next_ = 0;     // register of the payload
};

} // namespace OXA::TestTools
