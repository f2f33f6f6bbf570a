/*
 * Collects what the client declares of a hull shader until its phases are prepared. Creation sets
 * up the declarations and a separate list for subroutines, and BeginPhase adds a phase to the
 * properties. AddInstruction sorts what comes in: bodies of subroutines go to the list that all
 * phases share, the rest goes the way of the base class.
 */
#include "shader/hull_shader.h"

#include "il/nesting.h"
#include "il/opcode_table.h"

namespace OXA {

ErrorCode SHullProperties::Initialize(SHADER_VERSION_TYPE version)
{
    subroutines = CShaderInstructionList::Create(version);
    return subroutines ? patchConstantSignature.Create(CHullShader::kRegisters) : ErrorCode::OutOfMemory;
}

RefPtr<CHullShader> CHullShader::Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                        SHADER_VERSION_TYPE version)
{
    return Initialized(MakeRef<CHullShader>(compiler, bindings, version));
}

ErrorCode CHullShader::Initialize()
{
    const ErrorCode status = CShader::Initialize();
    properties = Initialized(MakeRef<SHullProperties>(), version);
    if (!properties)
        return ErrorCode::OutOfMemory;
    return Ok(status) ? program->CreateStageDeclarations(kRegisters, kRegisters) : status;
}

ErrorCode CHullShader::BeginPhase(SHullPhase::Kind kind)
{
    RefPtr<SHullPhase> phase = Initialized(MakeRef<SHullPhase>(kind), version, bindings);
    return phase ? properties->phases.PushBack(std::move(phase)) : ErrorCode::OutOfMemory;
}

ErrorCode CHullShader::AddInstruction(CShaderInstruction& instruction, uint32_t location, uint32_t fileIndex)
{
    const ILOpcode opcode = instruction.GetHeader().opcode;
    // Counted before any return from here, so that the depth stays right for every opcode.
    openConstructs_ += NestingOf(opcode).All();
    // Each phase gets its own when they are compiled.
    if (opcode == ILOpcode::EndProgram)
        return ErrorCode::Success;
    isInSubroutine_ |= IsFunctionLabel(opcode);
    if (!isInSubroutine_)
        return CShader::AddInstruction(instruction, location, fileIndex);
    // Only a return outside all constructs ends a body; one within a condition leaves it open. The
    // ending return itself still goes to the subroutines.
    if (openConstructs_ == 0 && (opcode == ILOpcode::Return || opcode == ILOpcode::InterfaceBodyReturn))
        isInSubroutine_ = false;
    return properties->subroutines->AddInstruction(instruction);
}

} // namespace OXA
