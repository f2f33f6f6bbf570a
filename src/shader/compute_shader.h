// Shader objects of the compute stage, for all clients.
#pragma once

#include "output_compute.h"
#include "shader/shader.h"

namespace OXA {

struct SComputeCompileState;

// How many threads work together, as x, y and z. OpenCL may leave it to the dispatch.
struct SThreadGroupSize
{
    static constexpr uint32_t kMostThreads = 1024;

    bool isDeclared = false;
    bool isVariable = false;
    uint32_t size[3] = {};

    uint32_t Product() const { return size[0] * size[1] * size[2]; }
};

// What the program's instructions need of the stage.
struct SComputeUse
{
    bool hasBarrier = false;
    bool sharesResults = false;  // a barrier hands values from one hardware thread to another
    bool countsAccesses = false; // in the hidden counters of UAVs
    bool needsWidth16 = false;
    bool sharesRequests = false;    // one for 16 lanes: threads of other widths work, but not as well
    bool accessesAnyMemory = false; // through pointers whose memory is only known at run time
    // Operations that 32 lanes in one thread can't do.
    bool excludesWidth32 = false;
};

// What the client declared, and what the program does.
struct SComputeProperties : RefCounted
{
    ErrorCode Initialize();

    SThreadGroupSize group;
    uint32_t requiredWidth = 0; // of OpenCL's kernels: 8, 16 or 32

    // Channels of inputs that carry each of the system values.
    uint32_t threadId = 0;
    uint32_t groupCount = 0;
    uint32_t localId = 0;
    uint32_t localIndex = 0;
    // The three numbers within the group that the thread brings: one bit for each dimension.
    uint32_t BroughtIds() const { return (threadId | localId) & 0b111; }

    SComputeUse use;

    // Of the thread group, and of OpenCL's work items.
    OwnedDeclaration<CShaderResourceDecl> sharedMemory;
    OwnedDeclaration<CShaderResourceDecl> privateMemory;
    uint32_t sharedBytes = 0;
    uint32_t privateBytes = 0;
    OwnedDeclaration<CShaderDecl> pointers;
    OwnedDeclaration<CShaderDecl> carriedRegisters; // without a meaning to the compiler

    // The constant register where a rewrite of the program expects the print buffer.
    bool hasPrintConstant = false;
    uint32_t printConstant = 0;
};

class CComputeShader : public CShader
{
public:
    static constexpr uint32_t kInputs = 32; // as other stages have

    // Empty without memory.
    static RefPtr<CComputeShader> Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                         SHADER_VERSION_TYPE version);
    CComputeShader(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                   SHADER_VERSION_TYPE version)
        : CShader(SHADER_TYPE::Compute, version, compiler, bindings)
    {
    }

    ErrorCode Initialize() override;

    RefPtr<SComputeProperties> properties;

    // --- The first declaration of a size or a width holds.
    void DeclareGroupSize(uint32_t x, uint32_t y, uint32_t z);
    void DeclareVariableGroupSize();
    void RequireWidth(uint32_t width);
    // Raw memory counts bytes and has no stride.
    void DeclareSharedMemory(uint32_t reg, SHADER_RESOURCE_RETURN_TYPE form, uint32_t stride, uint32_t count,
                             uint32_t alignment = sizeof(uint32_t));
    void DeclarePrivateMemory(uint32_t reg, uint32_t bytes, uint32_t alignment);

    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                      uint32_t usageIndex = 0) override;
    ErrorCode PrepareStage() override;
    void RecordInstructionUsage(const CShaderInstruction& instruction) override;
    ErrorCode FinishCompile() override;
    ErrorCode CheckDeclarations() const;
    const CShaderDecl* FindDeclaration(ILRegister kind) const override;
    bool HasStageRegister(ILRegister kind, uint32_t number, bool isIndexed) const override;

    // compute_compile.cpp. The record serves every generation. It belongs to the caller, even when a later
    // step fails.
    ErrorCode Compile(OPTIMIZER_LEVEL level, const SComputeCompileState& state,
                      SCompilerOutputComputeShader_FamA*& output);

private:
    ErrorCode CheckInputs() const;
};

} // namespace OXA
