// Shader objects of the geometry stage.
#pragma once

#include "output_geometry.h"
#include "shader/shader.h"

namespace OXA {

struct SVertexCompileState;

// What the client declared.
struct SGeometryProperties : RefCounted
{
    GSHADER_INPUT_PRIMITIVE_TYPE inputPrimitive = GSHADER_INPUT_PRIMITIVE_TYPE::Point;
    PRIMITIVE_TOPOLOGY_TYPE outputTopology = PRIMITIVE_TOPOLOGY_TYPE::PointList;
    uint32_t mostVertices = 0; // that an invocation emits
    uint32_t invocations = 1;
    uint32_t rasterizedStream = 0; // the hardware reads no vertices of others
};

// Beside each vertex the thread says something of it.
enum class VertexMark : uint32_t
{
    None,
    Cut,    // a bit: it is the last of its strip
    Stream, // two bits: where it goes
};

// What a program emits, as far as that is known before it runs.
struct SGeometryEmits
{
    bool isCounted = true;  // every emit runs once, in the order of the program
    bool isDropped = false; // with the whole program: it completes no primitive and writes no memory
    uint32_t vertices = 0;  // if not, at most
    VertexMark mark = VertexMark::None;
    uint32_t stream = 0;                               // of all vertices
    Array<const CShaderInstruction*> endingLoops = {}; // with the last vertex: where they begin, by address

    uint32_t BitsOfMark() const { return static_cast<uint32_t>(mark); }
    uint32_t MarkDwords() const { return (vertices * BitsOfMark() + 31) / 32; }
    // In pairs of rows, as the hardware counts the data of the stage.
    uint32_t MarkBlocks() const { return (MarkDwords() + 7) / 8; }
};

class CGeometryShader : public CShader
{
public:
    static constexpr uint32_t kOutputs = 32;

    // Empty without memory.
    static RefPtr<CGeometryShader> Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                          SHADER_VERSION_TYPE version);
    CGeometryShader(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                    SHADER_VERSION_TYPE version)
        : CShader(SHADER_TYPE::Geometry, version, compiler, bindings)
    {
    }

    ErrorCode Initialize() override;
    ErrorCode PrepareStage() override;
    bool CheckStageLimits() override;

    RefPtr<SGeometryProperties> properties;

    uint32_t VerticesOfInput() const;
    // OpenGL: every other triangle of a strip arrives with its vertices in another order than the client's.
    bool RotatesInputs() const;
    // Of the prepared program.
    ErrorCode AnalyseEmits(bool isScalar, SGeometryEmits& emits) const; // geometry_emits.cpp

    // geometry_compile.cpp. The record is that of the compiler's generation. It belongs to the caller, even
    // when a later step fails.
    template <class Output>
    ErrorCode Compile(OPTIMIZER_LEVEL level, const SVertexCompileState& state, Output*& output);

private:
    ErrorCode EmitOneVertex();
};

} // namespace OXA
