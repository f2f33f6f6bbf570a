// Shader objects of the geometry stage: what clients declare. They aren't compiled yet.
#pragma once

#include "shader/shader.h"
#include "shader/stream_output.h"

namespace OXA {

// What the client declared. Clones have it in common.
struct SGeometryProperties : RefCounted
{
    GSHADER_INPUT_PRIMITIVE_TYPE inputPrimitive = GSHADER_INPUT_PRIMITIVE_TYPE::Point;
    PRIMITIVE_TOPOLOGY_TYPE outputTopology = PRIMITIVE_TOPOLOGY_TYPE::PointList;
    uint32_t mostVertices = 0; // that an invocation emits
    uint32_t invocations = 1;
    bool declaresStream = false;
    uint32_t stream = 0; // the one declared last
    RefPtr<CShaderSignature> streamOutput;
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

    RefPtr<SGeometryProperties> properties;

protected:
    RefPtr<CShader> Copy() const override { return MakeRef<CGeometryShader>(*this); }
};

} // namespace OXA
