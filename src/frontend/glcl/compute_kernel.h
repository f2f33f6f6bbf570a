// What stands behind the kernels of OpenCL's runtime.
#pragma once

#include "device/workarounds.h"
#include "opencl_kernel.h"
#include "shader/compute_shader.h"

namespace OXA {

// Puts the interface that the runtime calls on top of one CComputeShader, to which the kernel
// holds a reference for its whole life. The runtime's declarations, instructions and queries
// arrive through the overrides, and Program() reaches the program state behind the shader. Attach
// comes before a compile: it joins a compiler to the kernel and refuses one whose GPU differs from
// the one that the program was prepared for. Because device_ keeps that description by value, one
// kernel can be compiled repeatedly, each time with another compiler object. The mark and the two
// words are plain state of the kernel itself.
class COpenCLKernel final : public COpenCLKernelIfc, public HeapAllocated
{
public:
    // Takes over the caller's reference. The pointer isn't tested here or in Program(), so it must
    // not be null; CreateComputeShaderOpenCL checks it before it makes a kernel.
    explicit COpenCLKernel(RefPtr<CComputeShader> shader) : shader(std::move(shader)) {}

    // Const fixes which shader this is, not what is in it: CompileKernel still changes its
    // bindings and options through this pointer. The reference is dropped when the kernel is
    // deleted.
    const RefPtr<CComputeShader> shader;

    // For the next compile. False where the program was prepared for another GPU.
    bool Attach(CShaderCompiler& compiler);

    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels) override;
    void DeclareIndexedInputs(uint32_t first, uint32_t last) override;
    void DeclareIndexedOutputs(uint32_t first, uint32_t last) override;
    void DeclareOutput(uint32_t reg, SHADER_USAGE usage, uint32_t usageIndex, SHADER_MASK channels) override;
    void DeclareTemporaryRegister(uint32_t reg) override;
    void DeclareTemporaryRegisters(uint32_t count) override;
    void DeclareIndexedTemporaryArray(uint32_t reg, uint32_t size) override;
    void DeclareConstantRegister(uint32_t reg) override;
    void AllowCycleCounter() override;
    void DeclareConstantBuffer(uint32_t reg) override;
    void Reserved11() override {}
    void DeclareSampler(uint32_t reg, SHADER_SAMPLER_TYPE type) override;
    void DeclareUAVTyped(uint32_t reg, SHADER_RESOURCE_TYPE type, SHADER_RESOURCE_RETURN_TYPE returnType,
                         bool coherent) override;
    void DeclareUAVRaw(uint32_t reg, bool coherent) override;
    void DeclareUAVStructured(uint32_t reg, uint32_t stride, bool coherent) override;
    void DeclareSharedBlock(uint32_t reg, uint32_t bytes) override;
    void DeclareResource(uint32_t reg, SHADER_RESOURCE_TYPE type,
                         SHADER_RESOURCE_RETURN_TYPE returnType) override;
    void DeclareRawResource(uint32_t reg) override;
    void DeclareStructuredResource(uint32_t reg, uint32_t stride) override;
    void DeclareThreadGroupSize(uint32_t x, uint32_t y, uint32_t z) override;
    void DeclareVariableThreadGroupSize() override;
    void SetRequiredSimdWidth(uint32_t lanes) override;
    void DeclareRawSharedMemory(uint32_t reg, uint32_t bytes, uint32_t alignment) override;
    void DeclareStructuredSharedMemory(uint32_t reg, uint32_t stride, uint32_t count) override;
    void DeclareVariableSharedMemory(uint32_t reg, uint32_t alignment) override;
    void DeclareRawPrivateMemory(uint32_t reg, uint32_t bytes, uint32_t alignment) override;
    void DeclarePointer(uint32_t reg) override;
    void DeclareRegister28(uint32_t reg) override;
    void DeclareFloatDenormModeAlias(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode) override;
    void DeclareFloatDenormMode(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode) override;
    void Reserved31() override {}
    bool HasThreadGroupSize() const override;
    bool HasVariableThreadGroupSize() const override;
    const uint32_t* GetThreadGroupSize() const override;
    ErrorCode AddInstruction(CShaderInstruction& instruction, uint32_t location, uint32_t fileIndex) override;
    ErrorCode CopyInstructionTo(uint32_t index, CShaderInstruction& target) override;
    ErrorCode GetInstruction(uint32_t index, CShaderInstruction*& instruction) override;
    bool SetCompiler(CShaderCompiler* compiler) override;
    bool IsPacked() const override;
    bool AccessesAnyMemory() const override;
    // Starts false. Mark() takes no value, so a caller can set the mark with it but can't take it
    // back.
    bool IsMarked() const override { return isMarked_; }
    void Mark() override { isMarked_ = true; }
    bool HasPrintConstant() const override;
    // Const covers the kernel object and not its program: the declarations come back through a
    // pointer by which the caller can still change them.
    CShaderDecl* GetSharedMemoryDeclarations() const override;
    CShaderDecl* GetPrivateMemoryDeclarations() const override;
    void SetProfiling(const char* name, uint32_t count, const SShaderProfilingInfo* records) override;
    void Reserved47() override {}
    void SetClientFlag(bool flag) override;
    void SetHashCode(uint64_t code) override;
    void Reserved50() override {}
    void Reserved51() override {}
    // A fixed answer, whatever has been declared or added.
    uint32_t Reserved52() const override { return 0; }
    CShaderInterfaceDecl* GetInterfaceDeclarations() const override;
    CShaderFunctionTableDecl* GetFunctionTableDeclarations() const override;
    CShaderFunctionBodyDecl* GetFunctionBodyDeclarations() const override;
    CShaderDecl* GetInputDeclarations() const override;
    CShaderDecl* GetOutputDeclarations() const override;
    CShaderDecl* GetTemporaryDeclarations() const override;
    CShaderDecl* GetIndexedTemporaryDeclarations() const override;
    CShaderDecl* GetResourceDeclarations() const override;
    CShaderDecl* GetSamplerDeclarations() const override;
    CShaderDecl* GetUAVDeclarations() const override;
    CShaderDecl* GetSharedBlockDeclarations() const override;
    CShaderDecl* GetConstantRegisterDeclarations() const override;
    CShaderDecl* GetConstantBufferDeclarations() const override;
    CShaderDecl* GetDeclarations28() const override;
    uint32_t GetPrintConstant() const override;
    CShaderDebugLocationInfo* GetLocations() const override;
    void GetLocation(uint32_t index, uint32_t& location, uint32_t& fileIndex) const override;
    void GetSourcePosition(uint32_t index, uint32_t& line, uint32_t& column,
                           uint32_t& fileIndex) const override;
    ErrorCode FinishLocations() override;
    // Both words are stored as given and read back unchanged; until they are set, they read as 0.
    void SetFirstWord(uint32_t value) override { words_[0] = value; }
    uint32_t GetFirstWord() const override { return words_[0]; }
    void SetSecondWord(uint32_t value) override { words_[1] = value; }
    uint32_t GetSecondWord() const override { return words_[1]; }

private:
    // Usable from the const queries and still gives a changeable program, since the constness of
    // the kernel doesn't pass through the shader pointer. The result is a reference into the
    // shader and must not outlive it.
    SShaderILState& Program() const { return *shader->program; }

    // All that a program is prepared for. The compiler itself may be gone by the next compile.
    struct Device
    {
        // The initializers give a fresh Device defined contents, so that comparing one that was
        // never filled is still meaningful.
        ProductFamily product = {};
        RenderCoreFamily renderCore = {};
        uint32_t adapterFeatures = 0;
        WorkaroundTable workarounds;
        // Compares all four members, so a field added above takes part by itself, provided that
        // its type has an equality operator. Two GPUs of the same product and render core still
        // differ if adapterFeatures is 1 for one and 3 for the other, or if their workarounds
        // differ.
        friend bool operator==(const Device&, const Device&) = default;
    };

    // A copy rather than a pointer to the compiler, so it stays valid between compiles.
    Device device_;
    uint32_t words_[2] = {};
    bool isMarked_ = false;
};

} // namespace OXA
