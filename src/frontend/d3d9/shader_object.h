// What the driver holds: a program, and the records of all compiles that were made of it.
#pragma once

#include "direct3d9.h"
#include "frontend/d3d9/constants.h"
#include "support/ref_ptr.h"

namespace OXA {

class CShaderCompiler;

struct SD3D9CompilerHandle : HeapAllocated
{
    RefPtr<CShaderCompiler> compiler;
    uint32_t clientMode = 0;

    // Otherwise they read all constants from the client's buffer.
    bool HasFixedConstants() const { return clientMode >= 2; }
};

namespace Tokens {

// The records of one compile. Those beside the output record are parts of it.
struct CompileResult : RefCounted
{
    virtual SCompilerOutputCommon* Output() const = 0;

    ConstantLists constants; // that `info` names
    SD3D9ShaderInfo info = {};
    SD3D9ClipPlaneInfo clipPlanes = {};
    SD3D9ConstantOffsets offsets = {};
};

template <class Stage>
struct ResultOf : CompileResult
{
    ~ResultOf() override { Stage::Delete(record); }
    SCompilerOutputCommon* Output() const override
    {
        return reinterpret_cast<SCompilerOutputCommon*>(record);
    }

    typename Stage::Output* record = nullptr;
};

} // namespace Tokens

class CD3D9Shader : public HeapAllocated
{
public:
    explicit CD3D9Shader(const SD3D9CompilerHandle& owner) : owner(owner) {}

    ErrorCode Initialize(std::span<const uint8_t> tokens);
    // Of the constants it has those that the client may rely on before any compile.
    ErrorCode Summarize(SD3D9ShaderSummary& summary, bool isPixel);

    std::span<const uint32_t> Program() const { return {tokens.Data(), byteSize / sizeof(uint32_t)}; }
    Tokens::Version GetVersion() const { return {tokens[0]}; }

    const SD3D9CompilerHandle& owner; // outlives it
    Array<uint32_t> tokens;
    uint32_t byteSize = 0;
    Tokens::ConstantLists constants;
    Array<RefPtr<Tokens::CompileResult>> results;
    RefPtr<Tokens::CompileResult> cached; // copies are made of this one
};

} // namespace OXA
