// From what a Direct3D driver hands over to the shader object that is compiled.
#pragma once

#include "direct3d10.h"
#include "shader/shader.h"

namespace OXA {

// What all stages and interfaces have. Newer interfaces and Direct3D 12 have long signature elements.
struct SD3D10Request
{
    CShaderCompiler* compiler;
    const uint32_t* bytecode;
    const SD3D10SignatureSet* signatures;
    bool hasLongElements;
    const SShaderProfilingInfo* profiling;
    const SPipelineLayoutDesc* pipeline = nullptr; // of Direct3D 12
    bool hasEitherForm = false;                    // of elements: nobody knows which
};

struct SD3D10StreamOutputRequest
{
    // One of the two, and null without stream output.
    const SD3D10StreamOutputEntry* entries = nullptr;
    const SD3D10StreamOutputEntryEx* longEntries = nullptr;
    uint32_t entryCount = 0;
    uint32_t strideCount = 0;
    uint32_t rasterizedStream = 0;
};

// A shader object of the stage with the translated program. Empty when the request makes no sense.
template <class Shader>
RefPtr<Shader> BuildShader(const SD3D10Request& request);
class CGeometryShader;
RefPtr<CGeometryShader> BuildStreamOutputShader(const SD3D10Request& request,
                                                const SD3D10StreamOutputRequest& streamOutput);

} // namespace OXA
