// A kernel of OpenCL while its runtime writes it: what it declares, then its instructions in their order.
//
//     CComputeShaderIfc* shader;
//     CreateComputeShaderOpenCL(SHADER_VERSION_TYPE::V4, shader);
//     COpenCLKernelIfc& kernel = KernelOf(shader);
//     kernel.DeclareThreadGroupSize(64, 1, 1);
//     kernel.DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
//     kernel.DeclareUAVRaw(0, false);
//     status = kernel.AddInstruction(store);
//
// Declaring reports nothing; the compile checks the whole. The order of the operations is part of the binary
// interface.
#pragma once

#include "declaration_codes.h"
#include "error_code.h"
#include "il_tokens.h"

#include <cstdint>

namespace OXA {

class CComputeShaderIfc;
class CShaderCompiler;
class CShaderDebugLocationInfo;
class CShaderDecl;
class CShaderFunctionBodyDecl;
class CShaderFunctionTableDecl;
class CShaderInstruction;
class CShaderInterfaceDecl;
struct SShaderProfilingInfo;

class COpenCLKernelIfc
{
public:
    virtual ~COpenCLKernelIfc() = default;

    // --- Registers
    // Threads don't learn how many groups there are: kernels that declare ThreadGroupCount don't compile.
    virtual void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels) = 0;
    virtual void DeclareIndexedInputs(uint32_t first, uint32_t last) = 0;
    virtual void DeclareIndexedOutputs(uint32_t first, uint32_t last) = 0;
    virtual void DeclareOutput(uint32_t reg, SHADER_USAGE usage, uint32_t usageIndex,
                               SHADER_MASK channels) = 0;
    virtual void DeclareTemporaryRegister(uint32_t reg) = 0;
    virtual void DeclareTemporaryRegisters(uint32_t count) = 0;
    virtual void DeclareIndexedTemporaryArray(uint32_t reg, uint32_t size) = 0;
    virtual void DeclareConstantRegister(uint32_t reg) = 0;
    virtual void AllowCycleCounter() = 0;

    // --- Memory. Images are declared with any type of texels, Float to SignedInteger: their surface has the
    // format that counts. The surface of a constant buffer goes on for 16 bytes behind its last row, for
    // threads read two rows of 16 at once.
    virtual void DeclareConstantBuffer(uint32_t reg) = 0;
    virtual void Reserved11() = 0;
    virtual void DeclareSampler(uint32_t reg, SHADER_SAMPLER_TYPE type) = 0;
    virtual void DeclareUAVTyped(uint32_t reg, SHADER_RESOURCE_TYPE type,
                                 SHADER_RESOURCE_RETURN_TYPE returnType, bool coherent) = 0;
    virtual void DeclareUAVRaw(uint32_t reg, bool coherent) = 0;
    virtual void DeclareUAVStructured(uint32_t reg, uint32_t stride, bool coherent) = 0;
    virtual void DeclareSharedBlock(uint32_t reg, uint32_t bytes) = 0;
    virtual void DeclareResource(uint32_t reg, SHADER_RESOURCE_TYPE type,
                                 SHADER_RESOURCE_RETURN_TYPE returnType) = 0;
    virtual void DeclareRawResource(uint32_t reg) = 0;
    virtual void DeclareStructuredResource(uint32_t reg, uint32_t stride) = 0;

    // --- The thread group. The first size and the first width hold. Threads that wait for each other at
    // barriers run together. If the chip has too few, kernels compile only with a required width.
    virtual void DeclareThreadGroupSize(uint32_t x, uint32_t y, uint32_t z) = 0;
    virtual void DeclareVariableThreadGroupSize() = 0;     // the dispatch gives it
    virtual void SetRequiredSimdWidth(uint32_t lanes) = 0; // 8, 16 or 32; 0 leaves it to the library
    virtual void DeclareRawSharedMemory(uint32_t reg, uint32_t bytes, uint32_t alignment) = 0;
    virtual void DeclareStructuredSharedMemory(uint32_t reg, uint32_t stride, uint32_t count) = 0;
    virtual void DeclareVariableSharedMemory(uint32_t reg, uint32_t alignment) = 0; // likewise
    virtual void DeclareRawPrivateMemory(uint32_t reg, uint32_t bytes, uint32_t alignment) = 0;
    virtual void DeclarePointer(uint32_t reg) = 0; // has a whole address, as two channels of temporaries do
    virtual void DeclareRegister28(uint32_t reg) = 0; // carried, without a meaning to the compiler

    virtual void DeclareFloatDenormModeAlias(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode) = 0;
    virtual void DeclareFloatDenormMode(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode) = 0;
    virtual void Reserved31() = 0;

    virtual bool HasThreadGroupSize() const = 0;
    virtual bool HasVariableThreadGroupSize() const = 0;
    virtual const uint32_t* GetThreadGroupSize() const = 0; // x, y and z

    // --- Instructions. A location has the line in its low 24 bits and the column above; 0 for none. None can
    // be added once the program has been compiled. Jumps may lead anywhere, but where lanes enter a loop at
    // several places, they may reach barriers one by one. Lanes that leave a loop through blocks in its
    // midst, while others leave it at its end, see those of their round there, and at barriers all.
    virtual ErrorCode AddInstruction(CShaderInstruction& instruction, uint32_t location,
                                     uint32_t fileIndex) = 0;
    virtual ErrorCode CopyInstructionTo(uint32_t index, CShaderInstruction& target) = 0;
    virtual ErrorCode GetInstruction(uint32_t index, CShaderInstruction*& instruction) = 0;

    // False once the program has been compiled.
    virtual bool SetCompiler(CShaderCompiler* compiler) = 0;
    virtual bool IsPacked() const = 0;
    // Through pointers whose memory is only known at run time. False until the kernel has been compiled.
    virtual bool AccessesAnyMemory() const = 0;
    virtual bool IsMarked() const = 0; // the runtime's own flag
    virtual void Mark() = 0;
    virtual bool HasPrintConstant() const = 0; // for the size of the print buffer, see output_opencl.h
    virtual CShaderDecl* GetSharedMemoryDeclarations() const = 0;
    virtual CShaderDecl* GetPrivateMemoryDeclarations() const = 0;

    // Has the kernel of this name measured as its record says, if there is one. Counters find their places in
    // the program only before its first compile.
    virtual void SetProfiling(const char* name, uint32_t count, const SShaderProfilingInfo* records) = 0;
    virtual void Reserved47() = 0;
    virtual void SetClientFlag(bool flag) = 0;
    virtual void SetHashCode(uint64_t code) = 0;
    virtual void Reserved50() = 0;
    virtual void Reserved51() = 0;
    virtual uint32_t Reserved52() const = 0;

    // --- What was declared
    virtual CShaderInterfaceDecl* GetInterfaceDeclarations() const = 0;
    virtual CShaderFunctionTableDecl* GetFunctionTableDeclarations() const = 0;
    virtual CShaderFunctionBodyDecl* GetFunctionBodyDeclarations() const = 0;
    virtual CShaderDecl* GetInputDeclarations() const = 0;
    virtual CShaderDecl* GetOutputDeclarations() const = 0;
    virtual CShaderDecl* GetTemporaryDeclarations() const = 0;
    virtual CShaderDecl* GetIndexedTemporaryDeclarations() const = 0;
    virtual CShaderDecl* GetResourceDeclarations() const = 0;
    virtual CShaderDecl* GetSamplerDeclarations() const = 0;
    virtual CShaderDecl* GetUAVDeclarations() const = 0;
    virtual CShaderDecl* GetSharedBlockDeclarations() const = 0;
    virtual CShaderDecl* GetConstantRegisterDeclarations() const = 0;
    virtual CShaderDecl* GetConstantBufferDeclarations() const = 0;
    virtual CShaderDecl* GetDeclarations28() const = 0;
    virtual uint32_t GetPrintConstant() const = 0;

    // --- Where instructions stand in the client's text
    virtual CShaderDebugLocationInfo* GetLocations() const = 0;
    virtual void GetLocation(uint32_t index, uint32_t& location, uint32_t& fileIndex) const = 0;
    virtual void GetSourcePosition(uint32_t index, uint32_t& line, uint32_t& column,
                                   uint32_t& fileIndex) const = 0;
    virtual ErrorCode FinishLocations() = 0; // before it, the two above answer 0

    // Two words that the runtime keeps here.
    virtual void SetFirstWord(uint32_t value) = 0;
    virtual uint32_t GetFirstWord() const = 0;
    virtual void SetSecondWord(uint32_t value) = 0;
    virtual uint32_t GetSecondWord() const = 0;
};

// The kernel behind the pointer that the entry points take.
inline COpenCLKernelIfc& KernelOf(CComputeShaderIfc* shader)
{
    return *reinterpret_cast<COpenCLKernelIfc*>(shader);
}

} // namespace OXA
