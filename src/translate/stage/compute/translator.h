// The compute stage, where a thread works on 8, 16 or 32 lanes of a thread group.
//
// Operations that every stage has are the scalar back translator's. The stage adds its own (operations.h),
// and surrounds the program: it declares what the thread brings (payload.cpp), tells each lane its place
// (inputs.cpp) and ends the thread.
#pragma once

#include "ir/payload_kinds.h"
#include "shader/compute_payload.h"
#include "translate/ir_building.h"
#include "translate/translator.h"

#include <optional>

namespace OXA {

class CComputeShader;
class CComputeTranslationContext;
class CScalarTranslator;
struct ScalarOperation;
struct SComputeCompileState;
struct SComputeProperties;

struct SComputeTranslation
{
    const CComputeShader& shader;
    const SComputeCompileState& state;
    const CLaneNumbers& numbers;
    const Array<SRuntimeValue>& runtimeValues;
    bool usesEarlyAddresses = false; // those of FamA, on later generations
};

// Where the thread finds what a window of the address space is: its begin, of 32 bits or 64, and its size.
struct ComputeWindow
{
    SRegisterPart begin;
    SRegisterPart bytes;
};

class CComputeShaderTranslator : public CILTranslator
{
public:
    // What the translation names outlives it.
    CComputeShaderTranslator(const STranslationSetup& setup, const SComputeTranslation& translation);
    ~CComputeShaderTranslator() override;

    ErrorCode Initialize() override;
    ErrorCode DeclarePayloadRegisters() override;
    ErrorCode PrepareInputRegisters() override;
    CNamedLabels* GetProgramLabels() override { return &programLabels_; }
    bool KnowsMemoryAt(uint32_t binding) const override;
    SharedPlace FindSharedVariable(uint32_t number) const override;

    // Whether threads of the group have to wait for each other.
    bool HasSeveralThreads() const;
    const SComputeProperties& Properties() const { return properties_; }

    // --- For pointers.
    bool UsesEarlyAddresses() const { return usesEarlyAddresses_; }
    uint32_t AddressBytes() const;
    ComputeWindow WindowOf(ILRegister memory) const;
    // The buffer's place in the binding table. Nothing for one that isn't bound.
    std::optional<uint32_t> FindBinding(ILRegister memory, uint32_t number) const;
    const SStageBindingLayout& Layout() const;
    uint32_t EmptyBinding() const; // of no bytes

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override;
    ErrorCode EmitPrologue(CIRBlock& block) override;
    ErrorCode EmitEpilogue(CIRBlock& block) override;
    const CShaderResourceDecl* FindResources(ILRegister kind) const override;

private:
    // A register of the payload with numbers of 16 bits.
    struct PackedRun
    {
        uint32_t number;
        uint32_t numbers;
        uint32_t half;
        uint32_t reg;
    };

    // --- payload.cpp
    bool IsAligned(const SRuntimeValue& value) const;
    void DeclareRuntimeValues(ErrorCode& status);
    uint32_t NumberRegister(LaneNumber number, uint32_t half);

    // --- inputs.cpp
    void WidenNumbers(ScalarOperation& op);
    void LoadGroupCount(ScalarOperation& op);
    void SetUpInputs(ScalarOperation& op);
    void SetUpThreadId(ScalarOperation& op, uint32_t into, uint32_t dimension, uint32_t half);
    void SetUpChannel(ScalarOperation& op, uint32_t into, uint32_t channel, SHADER_USAGE usage);
    // Where OpenCL's payload has the number, in words.
    uint32_t PackedRegister(LaneNumber number, uint32_t half) const;

    bool KeepsMemoryState() const;
    // pointer_registers.cpp
    ErrorCode ReplacePointers(const CShaderInstruction& il, CShaderInstruction& replaced) const;

    const CComputeShader& shader_;
    const SComputeProperties& properties_;
    const SComputeCompileState& state_;
    const CLaneNumbers& numbers_;
    const Array<SRuntimeValue>& runtimeValues_;
    CComputeTranslationContext& context_;
    RefPtr<CScalarTranslator> scalar_;
    CNamedLabels programLabels_;
    const bool usesEarlyAddresses_;
    SRegisterPart windows_[4] = {}; // in the order of RuntimeValue::Window
    PackedRun packed_[8] = {};
    uint32_t packedCount_ = 0;
};

} // namespace OXA
