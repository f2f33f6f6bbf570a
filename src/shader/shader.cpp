/*
 * Holds what the stages have in common: the program that front ends fill, and the settings of its
 * compiles. Declarations and instructions go to whatever `Current` names, so that a stage with
 * several programs can redirect them. Settings of the client are checked when they arrive and kept
 * apart; `FillOptions` and `FillControls` later lay them over the defaults, and what the program
 * forbids comes on top.
 */
#include "shader/shader.h"

#include "device/compiler.h"

namespace OXA {

CShader::CShader(SHADER_TYPE stage, SHADER_VERSION_TYPE version, CShaderCompiler* compiler,
                 const SShaderInputDescriptor& bindings)
    : stage(stage), version(version), compiler(compiler), bindings(bindings)
{
}

// A phase of a hull shader answers for the program of the whole with settings of its own.
CShader::CShader(const CShader& source)
    : RefCounted(), stage(source.stage), version(source.version), compiler(source.compiler),
      bindings(source.bindings), program(source.program), optimizerLevel(source.optimizerLevel),
      locations(source.locations), profiling(source.profiling), hashCode(source.hashCode),
      needsPrecise(source.needsPrecise)
{
}

CShader::~CShader() = default;

ErrorCode CShader::Initialize()
{
    program = SShaderILState::Create(version, bindings);
    locations = CShaderDebugLocationInfo::Create();
    return SuccessIf(program && locations, ErrorCode::OutOfMemory);
}

void CShader::DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex)
{
    Current().DeclareInput(reg, usage, channels, usageIndex);
}

void CShader::DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex)
{
    Current().DeclareOutput(reg, usage, channels, usageIndex);
}

ErrorCode CShader::AddInstruction(CShaderInstruction& instruction, uint32_t location, uint32_t fileIndex)
{
    if (location) {
        uint32_t index = 0;
        // The location is stored first: if that fails, the instruction is not added, and none is
        // left without the place it was given.
        const ErrorCode status = locations->AddLocation(location, fileIndex, index);
        if (!Ok(status))
            return status;
        instruction.SetILInstructionIndex(index);
        sourceInstructions_ = index;
    }
    return Current().mainProgram->AddInstruction(instruction);
}

ErrorCode CShader::SetCompileOption(uint32_t option, uint32_t value)
{
    return AcceptIf(clientOptions_.Set(option, value));
}

ErrorCode CShader::SetCompileControl(uint32_t control, uint32_t value)
{
    return AcceptIf(clientControls_.Set(control, value));
}

SCompileProperties CShader::DescribeCompile(bool isVec4) const
{
    return {compiler->platform, compiler->flags, compiler->client,           stage,
            optimizerLevel,     isVec4,          program->forbidsRefactoring};
}

void CShader::FillOptions(bool isVec4, SCompileOptions& options) const
{
    SetDefaultCompileOptions(DescribeCompile(isVec4), options);
    clientOptions_.ApplyTo(options);
    // Comes after the client's settings, so that a program that forbids fusing wins over a client
    // that asks for it.
    if (program->forbidsFusing)
        options[CompileOption::FuseMultiplyAdds] = 0;
}

void CShader::FillControls()
{
    SetDefaultCompileControls(DescribeCompile(false), controls);
    // A maximum is a number wherever one of its operands is. The comparison that it stands for may choose the
    // other.
    SCompileOptions options;
    // The controls depend on an option, so the options are worked out first, with the client's
    // choices in them. `IgnoreNonFinite` at 0 turns both rewrites off, but the client's controls
    // are applied later and can turn them on again.
    FillOptions(false, options);
    if (options[CompileOption::IgnoreNonFinite] == 0)
        controls[CompileControl::SelectToMinMax] = controls[CompileControl::MoveToMinMax] = 0;
    clientControls_.ApplyTo(controls);
    if (program->forbidsFusing)
        controls[CompileControl::FuseMultiplyAdds] = 0;
}

} // namespace OXA
