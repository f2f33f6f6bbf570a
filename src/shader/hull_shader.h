// Shader objects of the hull stage.
//
// A hull shader is several programs: one runs for each control point, and any number of further ones compute
// the constants of the patch. Each has inputs, outputs and temporaries of its own; resources, functions and
// interfaces belong to the whole.
#pragma once

#include "shader/hull_phase.h"

namespace OXA {

struct SHullCompileState;

// What the client declared.
struct SHullProperties : RefCounted
{
    ErrorCode Initialize(SHADER_VERSION_TYPE version);

    uint32_t inputControlPoints = 0;
    uint32_t outputControlPoints = 0;
    TESSELLATOR_DOMAIN_TYPE domain = TESSELLATOR_DOMAIN_TYPE::Quad;
    TESSELLATOR_PARTITIONING_TYPE partitioning = TESSELLATOR_PARTITIONING_TYPE::Integer;
    TESSELLATOR_OUTPUT_PRIMITIVE_TYPE outputPrimitive = TESSELLATOR_OUTPUT_PRIMITIVE_TYPE::Point;
    float mostTessellation = 64;
    OwnedDeclaration<CShaderInOutDecl> patchConstantSignature;

    Array<RefPtr<SHullPhase>> phases; // in the client's order
    RefPtr<CShaderInstructionList> subroutines;

    // What they become, in the order in which the kernel runs them. Empty until the first compile.
    Array<RefPtr<CHullPhase>> programs;
};

class CHullShader : public CShader
{
public:
    static constexpr uint32_t kRegisters = 32; // of each sort

    // Empty without memory.
    static RefPtr<CHullShader> Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                      SHADER_VERSION_TYPE version);
    CHullShader(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                SHADER_VERSION_TYPE version)
        : CShader(SHADER_TYPE::Hull, version, compiler, bindings)
    {
    }

    ErrorCode Initialize() override;

    RefPtr<SHullProperties> properties;

    // What is declared and added from now on belongs to the new phase.
    ErrorCode BeginPhase(SHullPhase::Kind kind);
    SHullPhase* CurrentPhase() const
    {
        return properties->phases.Empty() ? nullptr : properties->phases.Back().Get();
    }
    SShaderILState& Current() override { return CurrentPhase() ? *CurrentPhase()->program : *program; }

    // Bodies of subroutines go to a place that all phases share.
    ErrorCode AddInstruction(CShaderInstruction& instruction, uint32_t location = 0,
                             uint32_t fileIndex = 0) override;

    // hull_phases.cpp: makes the programs of the kernel, and prepares them for all compiles.
    ErrorCode PreparePhases();
    // A single thread does all that a patch needs, and soon enough.
    bool FitsOneThread() const;

    // hull_compile.cpp. The record is that of the compiler's generation. It belongs to the caller, even when
    // a later step fails.
    template <class Output>
    ErrorCode Compile(OPTIMIZER_LEVEL level, const SHullCompileState& state, Output*& output);

private:
    bool isInSubroutine_ = false;
    int32_t openConstructs_ = 0;
};

} // namespace OXA
