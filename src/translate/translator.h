// Turns the input program of one stage into IR.
//
// A stage translator stands for the shader: it declares the thread's payload, writes the prologue
// and the epilogue around the program, and handles the operations that only its stage has. It owns
// one back translator (vec4/ or scalar/) for all others. That one asks the stage for labels,
// declarations and options: stage_services.h.
#pragma once

#include "device/hardware_info.h"
#include "support/ref_ptr.h"
#include "translate/stage_services.h"

namespace OXA {

class CIRBlock;
class CIRInstruction;
class CShaderILFunction;
class CShaderInstruction;
class CShaderResourceDecl;
class CTranslationContext;
struct SShaderILState;

// What every translator of one compile attempt works with.
struct STranslationSetup
{
    CTranslationContext& context; // register numbers
    const SHardwareFlags& hardware;
    PLATFORM_STR platform;
    COMPILER_CLIENT_TYPE client;
    SHADER_TYPE stage;
    // Instructions carry four channels of one object, instead of one channel of many objects.
    bool isVec4;
    uint32_t simdMode; // 4, 8 or 16 channels
    Generation generation = GenerationOf(platform);
    bool fastDivide = false; // CompileOption::FastDivide: by the reciprocal

    // The shader. Stage translators have all but the last; a back translator asks its stage instead.
    SShaderILState* program = nullptr;
    const SShaderInputDescriptor* bindings = nullptr;
    const SShaderProfilingInfo* profiling = nullptr; // null when the client does not measure the kernel
    bool startsThread = true;                        // no other program of the kernel runs before this one

    // The component of the client's choices that calls through interfaces read.
    uint32_t callVariant = 0;

    bool ignoresNonFinite = false; // CompileOption::IgnoreNonFinite

    // The counters of buffers lie in the data of the stages, where one message counts for all channels.
    bool sharesCounters = false;
    // Passes may find equal reads, so that the translation needs to make only one of them: see CKnownReads.
    bool sharesReads = false;

    // A register of the thread serves two objects, four channels for each.
    bool HasHalfRegisters() const { return isVec4 && simdMode == 4; }
};

// The root of the stage translators. It lives for one compile attempt, on one thread.
class CILTranslator : public RefCounted, public IStageServices
{
public:
    const STranslationSetup setup;

    explicit CILTranslator(const STranslationSetup& setup) : setup(setup) {}

    CTranslationContext& Context() const { return setup.context; }
    uint32_t GetSimdMode() const { return setup.simdMode; }
    bool IsVec4() const { return setup.isVec4; }

    // --- The steps of a translation, in their order.
    virtual ErrorCode Initialize() = 0;
    virtual ErrorCode DeclarePayloadRegisters() = 0;
    virtual ErrorCode PrepareInputRegisters() = 0;
    // Appends the IR of a function, for the main program with prologue and epilogue.
    virtual ErrorCode TranslateFunction(CShaderILFunction& function, CIRBlock& block);

    bool IsMainFunction() const override;
    uint32_t GetCurrentFunctionId() const override;

    // --- declaration_answers.cpp: what the back translator asks about the shader. A stage overrides what it
    // declares elsewhere.
    const SShaderProfilingInfo* GetProfilingInfo() const override { return setup.profiling; }
    uint32_t GetPrecisionsOfDenormMode(OXA_FLOAT_DENORM_MODE mode) const override;
    ErrorCode ResolveResourceBinding(const SResourceOperand& operand,
                                     SRegisterBinding& binding) const override;
    const SShaderInputDescriptor& GetInputDescriptor() const override;
    uint32_t GetConstantBufferSize(uint32_t buffer) const override;
    SHADER_RESOURCE_TYPE GetResourceType(ILRegister kind, uint32_t number) const override;
    SHADER_RESOURCE_RETURN_TYPE GetReturnType(ILRegister kind, uint32_t number) const override;
    uint32_t GetResourceStride(ILRegister kind, uint32_t number) const override;
    SURFACE_FORMAT GetSurfaceFormat(uint32_t uav) const override;
    bool HasSampledUAV(uint32_t uav) const override;
    SharedPlace FindSharedVariable(uint32_t number) const override;
    uint32_t GetInputCount() const override;
    uint32_t GetMaxInputRegister() const override;
    bool IsInputDeclared(uint32_t input) const override;
    bool IsInputIndexed(uint32_t input) const override;
    bool IsOutputDeclared(uint32_t output) const override;
    bool IsOutputIndexed(uint32_t output) const override;
    const CShaderInterfaceDecl* GetInterfaces() const override;
    bool UsesIndexedResourceAccess() const override;
    bool HasIndexedHighSamplers() const override;

    // Whether the driver can tell what memory has this place in the binding table: a constant buffer, a UAV,
    // or variables that the program declares.
    virtual bool KnowsMemoryAt(uint32_t) const { return false; }

protected:
    // The declaration of a kind of register; null for kinds that are no resources.
    virtual const CShaderResourceDecl* FindResources(ILRegister kind) const;

    // An operation of the stage's own, or one for the back translator.
    virtual ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) = 0;
    virtual ErrorCode EmitPrologue(CIRBlock& block) = 0;
    virtual ErrorCode EmitEpilogue(CIRBlock& block) = 0;

    ErrorCode TranslateInstructions(CShaderILFunction& function, CIRBlock& block);
    // Gives every instruction what it gets when its operands are complete, and hands it on.
    ErrorCode CompleteInstructions(CIRBlock& block);
    ErrorCode DeclareNewValues(CIRInstruction& instruction, CIRBlock& block);

    CShaderILFunction* currentFunction_ = nullptr;
};

// Bit n: the program asks for this treatment of its denormal numbers of OXA_FLOAT_PRECISION n, and the
// hardware has a choice there.
uint32_t FindDenormModes(const STranslationSetup& setup, const IStageServices& stage,
                         OXA_FLOAT_DENORM_MODE mode);
// In front of the program: how the thread treats floats that are nearly zero.
void EmitDenormModeSetup(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir);

} // namespace OXA
