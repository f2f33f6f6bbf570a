/*
 * Builds a pixel shader's declarations and collects what its instructions ask of the stage. Front
 * ends declare registers first; inputs that don't arrive in a register are dropped here, and
 * stencil becomes a flag. When the program is prepared, `PrepareStage` clears `SPixelUse` and
 * `RecordInstructionUsage` then adds to it instruction by instruction, through the same table that
 * answers `UseOf` for a single opcode. The render target queries read the declared outputs.
 */
#include "shader/pixel_shader.h"

#include "il/instruction_fields.h"
#include "il/opcode_table.h"
#include "shader/operation_use.h"

namespace OXA {
namespace {

using enum ILOpcode;

// Rows give the first and the last opcode of a range, so they depend on the order of `ILOpcode`.
// Ranges may overlap: `EvaluateAtCentroid` lies in two.
constexpr OperationUse<SPixelUse> kOperations[] = {
    {SampleInstrumented, SampleInstrumented, &SPixelUse::discards},
    {CounterIncrement, CounterDecrement, &SPixelUse::countsAccesses},
    {EvaluateAtOffset, EvaluateAtCentroid, &SPixelUse::evaluatesInputs},
    {EvaluateAtCentroid, EvaluateAtCentroid, &SPixelUse::evaluatesCentroid},
    {ReadRenderTarget, ReadRenderTargetSample, &SPixelUse::readsRenderTargets},
    {SamplePosition, SamplePosition, &SPixelUse::queriesSamplePositions},
    {CheckFullyMapped, CheckFullyMapped, &SPixelUse::checksMapping},
    {LaneRead, LaneReadRelative8, &SPixelUse::readsLanes},
};

void NoteOperation(ILOpcode opcode, SPixelUse& use)
{
    NoteUse(kOperations, opcode, use);
    use.needsDerivatives |= InfoOf(opcode).Has(ILOpcodeInfo::ReadsNeighbours);
    use.discards |= InfoOf(opcode).Has(ILOpcodeInfo::Discards);
    use.accessesMemory |= WritesMemory(opcode);
}

// Others belong to other stages, or are registers of their own kind.
bool ArrivesAsInput(SHADER_USAGE usage)
{
    using enum SHADER_USAGE;
    // Both comparisons rely on the order of the enumerators: a usage placed between these two
    // counts as one of other stages.
    const bool isOfOtherStages = usage >= CoverageMask && usage <= FlattenedThreadIDInGroup;
    return usage <= PixelHeaderValue && !isOfOtherStages && usage != ClipVertex && usage != VertexID &&
           usage != InstanceID && usage != Stencil;
}

} // namespace

RefPtr<CPixelShader> CPixelShader::Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                          SHADER_VERSION_TYPE version)
{
    return Initialized(MakeRef<CPixelShader>(compiler, bindings, version));
}

SPixelUse CPixelShader::UseOf(ILOpcode opcode)
{
    SPixelUse use;
    NoteOperation(opcode, use);
    return use;
}

ErrorCode CPixelShader::Initialize()
{
    const ErrorCode status = CShader::Initialize();
    properties = MakeRef<SPixelProperties>();
    if (!properties)
        return ErrorCode::OutOfMemory;
    // The declarations belong to the program, which can be relied on only if the base class
    // succeeded.
    return Ok(status) ? program->CreateStageDeclarations(kInputs, kOutputs) : status;
}

void CPixelShader::DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex)
{
    DeclareInput(reg, usage, channels, usageIndex, SHADER_INTERPOLATION_MODE::Default);
}

void CPixelShader::DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex,
                                SHADER_INTERPOLATION_MODE mode)
{
    if (!ArrivesAsInput(usage))
        return;
    CShader::DeclareInput(reg, usage, channels, usageIndex);
    Current().inputs->SetInterpolationMode(reg, mode);
}

void CPixelShader::DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex)
{
    if (usage == SHADER_USAGE::Stencil)
        properties->writesStencil = true;
    else
        CShader::DeclareOutput(reg, usage, channels, usageIndex);
}

ErrorCode CPixelShader::PrepareStage()
{
    // A shader can be compiled repeatedly and recording only sets flags, so they start anew before
    // the base class goes through the instructions.
    properties->use = {};
    return CShader::PrepareStage();
}

void CPixelShader::RecordInstructionUsage(const CShaderInstruction& instruction)
{
    SPixelUse& use = properties->use;
    NoteOperation(instruction.GetHeader().opcode, use);
    // Coverage is read as an operand, which the opcode alone doesn't show; `UseOf` therefore can't
    // report it.
    for (uint32_t i = 0, count = ILInstructionFields::NumSources(instruction); i < count; ++i)
        use.readsCoverage |= instruction.GetSourceRegister(i).kind == ILRegister::CoverageMask;
    CShader::RecordInstructionUsage(instruction);
}

bool CPixelShader::IsRenderTarget(uint32_t output) const
{
    const CShaderInOutDecl& outputs = *program->outputs;
    for (const SHADER_CHANNEL channel : kChannels)
        if (outputs.IsDeclared(output) && outputs.GetUsage(output, channel) == SHADER_USAGE::Color)
            return true;
    return false;
}

uint32_t CPixelShader::CountRenderTargets() const
{
    uint32_t count = 0;
    for (uint32_t i = 0; i <= program->outputs->GetMaxNumber(); ++i)
        count += IsRenderTarget(i);
    return count;
}

uint32_t CPixelShader::TestedBytesBinding() const
{
    // What counts is the highest target, not their number: with colours in outputs 0 and 3 this
    // becomes 4, while `CountRenderTargets` answers 2. Without colours, one place is still left
    // free.
    uint32_t targets = 1;
    for (uint32_t i = 0; i <= program->outputs->GetMaxNumber(); ++i)
        if (IsRenderTarget(i))
            targets = i + 1;
    return bindings.Layout().firstRenderTarget + targets;
}

} // namespace OXA
