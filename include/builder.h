// Builders: the way in which OpenGL and OpenCL drivers hand programs over.
//
// Create a builder for the stage, declare what the program uses, add its instructions in order, and
// pass the builder to the create entry of the stage. The driver keeps the builder as long as it
// uses the shader and frees it with FreeShaderOpenGL.
//
// Declaring reports nothing. When a declaration is lost for want of memory, the program no longer compiles.
// Each instruction is checked by itself when it is added. Whether its registers are declared, and whether
// blocks are closed, only the compile tells, by failing.
#pragma once

#include "builder_record.h"
#include "declaration_codes.h"
#include "error_code.h"
#include "export.h"

#include <cstdint>

namespace OXA {

class CShaderInstruction;

// What the builders of all stages share.
class OXA_EXPORT CShaderIfc : public s_shader
{
public:
    SHADER_TYPE GetType() const;

    // Inputs and outputs. The mask names the channels that the usage belongs to; a register may be declared
    // in several calls. Inputs of pixel shaders need a mode: compiles fail without.
    void DeclareInput(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask);
    void DeclareInput(uint32_t number, SHADER_USAGE usage, uint32_t usageIndex, SHADER_MASK mask,
                      SHADER_INTERPOLATION_MODE mode);
    // Signatures name what a patch has between hull and domain shader beyond what this program declares: both
    // must know the highest registers, by which they find their places. No other stage needs them.
    void DeclareInputSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask);
    // An output register has one usage: that of its last channel which is declared. So have inputs of hull,
    // domain and geometry shaders; other inputs may have several.
    void DeclareOutput(uint32_t number, SHADER_USAGE usage, uint32_t usageIndex, SHADER_MASK mask);
    void DeclareOutputSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask);
    // The program indexes the registers from first to last at run time. Declare them before.
    void DeclareIndexedInput(uint32_t first, uint32_t last);
    void DeclareIndexedOutput(uint32_t first, uint32_t last);
    void SetOutputInvariant(uint32_t number);

    void DeclareTemporaryRegisters(uint32_t count); // from 0 on
    void DeclareTemporaryRegister(uint32_t number);
    // So many registers in a row, which the program indexes at run time. Arrays have numbers of their own: a
    // temporary operand with an indirect register or offset names one.
    void DeclareIndexedTemporaryArray(uint32_t number, uint32_t size);

    void DeclareConstantRegister(uint32_t number); // 0 to 95: programs that read others fail
    void DeclareConstantBuffer(uint32_t number);
    // Constants that belong to the program, which reads them as constant buffer immediateConstantSlot of the
    // layout. It has one such buffer: later calls change nothing.
    void DeclareImmConstantBuffer(uint32_t count, const uint32_t* values);

    void DeclareResource(uint32_t number, SHADER_RESOURCE_TYPE type, SHADER_RESOURCE_RETURN_TYPE returnType);
    void DeclareUAVTyped(uint32_t number, SHADER_RESOURCE_TYPE type, SURFACE_FORMAT format,
                         SHADER_UAV_ACCESS_MODE access, SHADER_RESOURCE_RETURN_TYPE returnType,
                         bool coherent);
    void DeclareUAVRaw(uint32_t number, bool coherent);
    void DeclareSampler(uint32_t number, SHADER_SAMPLER_TYPE type);

    // Subroutines: a function table lists the bodies that implement the methods of an interface,
    // an interface the tables that may be bound to it.
    void DeclareFunctionBody(uint32_t number);
    void DeclareFunctionTable(uint32_t number, uint32_t count, const uint32_t* bodies);
    void DeclareInterface(uint32_t number, uint32_t arraySize, uint32_t methodCount, uint32_t tableCount,
                          const uint32_t* tables);

    void DeclareFloatDenormMode(OXA_FLOAT_PRECISION precision, OXA_FLOAT_DENORM_MODE mode);
    void DeclareEarlyDepthStencilTestMode(OXA_EARLY_DEPTH_STENCIL_TEST_MODE mode);
    // No optimisation may change the rounding of the program's results.
    void SetNeedsPrecise(bool needsPrecise);

    // Checks the instruction for the builder's version and appends a copy.
    ErrorCode AddInstruction(CShaderInstruction& instruction);
    uint32_t GetInstructionCount() const;
    // Kept for clients that call it: the compile entries do the work.
    ErrorCode Compile();

    // Identifies the program's instructions. Computed once, when it is first asked for; the driver
    // may store a code of its own instead.
    uint64_t HashCode() const;
    void SetHashCode(uint64_t code);

    bool HasClipCullDistances() const;

    // Views of what was declared; they live as long as the builder.
    const CShaderInOutDeclIfc* GetInputRegisterDeclarations() const;
    const CShaderInOutDeclIfc* GetOutputRegisterDeclarations() const;
    const CShaderTemporaryDeclIfc* GetTemporaryRegisterDeclarations() const;
    const CShaderDeclIfc* GetConstantRegisterDeclarations() const;
    const CShaderDeclIfc* GetConstantBufferDeclarations() const;
    const CShaderResourceDeclIfc* GetResourceDeclarations() const;
    const CShaderViewDeclIfc* GetViewDeclarations() const;
    const CShaderSamplerDeclIfc* GetSamplerDeclarations() const;
};

class OXA_EXPORT CVertexShaderIfc : public CShaderIfc
{
public:
    static ErrorCode Create(SHADER_VERSION_TYPE version, CVertexShaderIfc*& builder);
};

// The program runs for each control point that leaves. Output has the point's own values, PatchOutput those
// of the patch. Behind a barrier (Synchronise with ThreadsInGroup) it may read PatchOutput, whichever point
// wrote it, and Output of other points, which it names as it does for inputs.
// The tessellator finds its factors by their usage, in any register.
class OXA_EXPORT CHullShaderIfc : public CShaderIfc
{
public:
    static ErrorCode Create(SHADER_VERSION_TYPE version, CHullShaderIfc*& builder);

    void DeclareInputControlPointCount(uint32_t count);
    void DeclareOutputControlPointCount(uint32_t count);
    void DeclareTessellatorPartitioning(TESSELLATOR_PARTITIONING_TYPE partitioning);
    void DeclarePatchConstant(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask);
    void DeclarePatchConstantSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask);
    void DeclarePrimitiveID();
    void DeclareOutputControlPointID();

    const CShaderInOutDeclIfc* GetPatchConstantInputDeclarations() const;
    const CShaderInOutDeclIfc* GetOutputControlPointInputDeclarations() const;
};

class OXA_EXPORT CDomainShaderIfc : public CShaderIfc
{
public:
    static ErrorCode Create(SHADER_VERSION_TYPE version, CDomainShaderIfc*& builder);

    void DeclareInputControlPointCount(uint32_t count);
    void DeclareTessellatorDomain(TESSELLATOR_DOMAIN_TYPE domain);
    void DeclareDomain(SHADER_MASK mask); // the coordinates that the program reads
    void DeclareTessellatorPartitioning(TESSELLATOR_PARTITIONING_TYPE partitioning);
    void DeclareTessellatorOutputPrimitive(TESSELLATOR_OUTPUT_PRIMITIVE_TYPE primitive);
    void DeclarePatchConstantInput(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask);
    void DeclareIndexedPatchConstantInput(uint32_t first, uint32_t last);
    void DeclarePatchConstantSignature(uint32_t number, SHADER_USAGE usage, SHADER_MASK mask);
    void DeclarePrimitiveID();

    const CShaderInOutDeclIfc* GetPatchConstantInputDeclarations() const;
};

class OXA_EXPORT CGeometryShaderIfc : public CShaderIfc
{
public:
    static ErrorCode Create(SHADER_VERSION_TYPE version, CGeometryShaderIfc*& builder);

    void DeclareInputPrimitive(GSHADER_INPUT_PRIMITIVE_TYPE primitive);
    void DeclareOutputTopology(PRIMITIVE_TOPOLOGY_TYPE topology);
    void DeclareMaxOutputVertexCount(uint32_t count);
    void DeclareInvocationCount(uint32_t count);
    void DeclarePrimitiveID();
    void DeclareInvocationID();
};

class OXA_EXPORT CPixelShaderIfc : public CShaderIfc
{
public:
    static ErrorCode Create(SHADER_VERSION_TYPE version, CPixelShaderIfc*& builder);

    void SetIsPositionCenter(bool isCenter); // a new builder has it set
    void SetIsYPositionInverted(bool isInverted);
    void SetClearShaderType(CLEAR_PS type);

    // A multi-rate shader has, beside its own program, which runs per pixel, a phase that runs per
    // sample. The phase is a builder of its own; the shader owns it.
    ErrorCode SetIsMultiRateShader();
    bool IsMultiRateShader() const;
    void SetShadingRate(OXA_SHADING_RATE rate);
    // Refused when the shader has its phase already.
    ErrorCode CreateShadingPhase(OXA_SHADING_RATE rate, CPixelShaderIfc*& phase);
    ErrorCode GetShadingPhase(OXA_SHADING_RATE rate, CPixelShaderIfc*& phase) const;
    bool HasShadingPhase(OXA_SHADING_RATE rate) const;
    uint32_t GetNumShadingPhases() const;
    // The first registers hand values from the program that runs per pixel to the one per sample.
    void DeclarePixelToSampleRegisters(uint32_t count);

    bool DeclaresInputPosition() const;
    // Whether some input leaves its interpolation to the client's state.
    bool UsesDefaultColorInterpolation() const;
    bool UsesDefaultFogInterpolation() const;
    bool UsesDefaultTextureCoordinateInterpolation() const;
    // The same for each input. Bit 0 is the first one with channel x that is neither the position nor the
    // sample index. Attributes of a kernel's record are others where the program has a front face or sample
    // positions, or inputs that it doesn't read: go by constantAttributes there.
    uint32_t GetConstantInterpolationMask() const;
    uint32_t GetDefaultColorInterpolationMask() const;
    uint32_t GetDefaultTextureInterpolationMask() const;
    uint32_t GetDefaultFogInterpolationMask() const;

    uint32_t GetRenderTargetCount() const;
    bool GetRenderTargetActive(uint32_t index) const;
    uint32_t GetMaxRenderTargetIndex() const;
};

class OXA_EXPORT CComputeShaderIfc : public CShaderIfc
{
public:
    static ErrorCode Create(SHADER_VERSION_TYPE version, CComputeShaderIfc*& builder);

    void DeclareThreadGroupSize(uint32_t x, uint32_t y, uint32_t z);
    void DeclareTGSMRaw(uint32_t number, uint32_t byteCount, uint32_t alignment);
};

// Programs that only write vertex streams are not supported: creating one always fails.
class OXA_EXPORT CStreamOutputIfc : public CShaderIfc
{
public:
    static ErrorCode Create(SHADER_VERSION_TYPE version, CStreamOutputIfc*& builder);
};

// Frees a builder with everything it owns, and clears the pointer. Null is fine.
OXA_EXPORT void FreeShaderOpenGL(s_shader*& shader);

} // namespace OXA
