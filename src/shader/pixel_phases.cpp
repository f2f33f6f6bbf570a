// Parts of a pixel shader that run for each sample. They come as shaders of their own and become functions of
// the main one, which declares all that they use.
#include "shader/pixel_shader.h"

#include "il/declarations_indexed_temp.h"
#include "il/functions.h"
#include "shader/pixel_payload.h"

#include <algorithm>

namespace OXA {
namespace {

// Calls `copy` with the numbers that `from` declares and `to` lacks, in ascending order. With 0
// and 3 in `from` and 3 in `to`, that is 0 alone. Where both declare a number, the entry in `to`
// stands and the two are not compared. `copy` may declare into `to` while the loop runs, since no
// number is visited twice.
template <class Declaration, class Copy>
void ForEachMissing(const Declaration& from, const Declaration& to, Copy copy)
{
    for (uint32_t reg = 0; from.GetCount() != 0 && reg <= from.GetMaxNumber(); ++reg)
        if (from.IsDeclared(reg) && !to.IsDeclared(reg))
            copy(reg);
}

template <class Declaration>
bool HasChannel(const Declaration& registers, uint32_t reg, SHADER_CHANNEL channel)
{
    return registers.IsDeclared(reg) && Contains(registers.GetMask(reg), channel);
}

// The parts run one after the other, and leave nothing in their arrays. Which of these fit into registers has
// to be found anew.
ErrorCode ShareArrays(const CShaderIndexedTempDecl& from, OwnedDeclaration<CShaderIndexedTempDecl>& to)
{
    // Both declarations are read into a list of their own first, because `Create` below starts the
    // target anew and what the second pointer leads to can't be used after that.
    const CShaderIndexedTempDecl* const parts[] = {&from, to.Get()};
    Array<SShaderIndexedTempDeclType> shared;
    ErrorCode status = shared.Resize(std::max(from.GetMaxNumber(), to->GetMaxNumber()) + 1);
    for (uint32_t i = 0; i < shared.Size(); ++i)
        for (const CShaderIndexedTempDecl* part : parts) {
            SShaderIndexedTempDeclType& array = shared[i];
            // The larger size serves both parts, and the channels add up: 16 elements of xy and 8
            // of zw become 16 of xyzw.
            array.arraySize = std::max(array.arraySize, part->GetArraySize(i));
            array.channelMask = array.channelMask | part->GetChannelMask(i);
            array.kindFlag |= part->GetKindFlag(i);
            array.excluded |= part->IsExcluded(i);
        }
    if (Ok(status))
        status = to.Create(0u); // a packed one has no room for more
    for (uint32_t i = 0; i < shared.Size() && Ok(status); ++i) {
        if (shared[i].arraySize == 0)
            continue;
        to->Declare(i);
        to->SetArraySize(i, shared[i].arraySize);
        to->AddChannelMask(i, shared[i].channelMask);
        if (shared[i].kindFlag)
            to->SetKindFlag(i);
        if (shared[i].excluded)
            to->SetExcluded(i);
        // `SetArraySize` reports nothing itself, so the size is read back: 0 here means that it
        // wasn't stored.
        status = SuccessIf(to->GetArraySize(i) != 0, ErrorCode::OutOfMemory);
    }
    return status;
}

} // namespace

bool CPixelShader::HasPhaseWithEffects() const
{
    // An entry function appears once `AddPhase` has succeeded. By then `use` covers the
    // instructions of both programs, so a write in either one counts.
    return program->FunctionsOf(ILFunctionKind::Entry) && properties->use.ChangesMemory();
}

void CPixelShader::DeclareInputsOf(const CPixelShader& phase)
{
    CShaderInputDecl& own = *program->inputs;
    const CShaderInputDecl& inputs = *phase.program->inputs;
    for (uint32_t reg = 0; reg < kInputs; ++reg) {
        if (own.IsDeclared(reg))
            own.SetInterpolationMode(reg, AtPixels(own.GetInterpolationMode(reg)));
        // Channels are compared one by one, as a register may hold several values. If the phase
        // reads xyzw and this program declares xy, then z and w are added with the phase's usage,
        // while x and y keep their own.
        for (const SHADER_CHANNEL channel : kChannels) {
            if (!HasChannel(inputs, reg, channel) || HasChannel(own, reg, channel))
                continue;
            DeclareInput(reg, inputs.GetUsage(reg, channel), MaskOf(channel),
                         inputs.GetUsageIndex(reg, channel), AtPixels(inputs.GetInterpolationMode(reg)));
        }
    }
}

// Fills up this shader's declarations so that the phase's instructions find their registers here.
// Indexed temporaries are left to `ShareIndexedRegisters`, which `AddPhase` calls.
ErrorCode CPixelShader::DeclareRegistersOf(const CPixelShader& phase)
{
    const SShaderILState& from = *phase.program;
    SShaderILState& to = *program;
    DeclareInputsOf(phase);
    for (uint32_t reg = 0; reg < kOutputs; ++reg)
        for (const SHADER_CHANNEL channel : kChannels)
            if (HasChannel(*from.outputs, reg, channel) && !HasChannel(*to.outputs, reg, channel))
                DeclareOutput(reg, from.outputs->GetUsage(reg, channel), MaskOf(channel),
                              from.outputs->GetUsageIndex(reg, channel));
    ForEachMissing<CShaderDecl>(*from.constantBuffers, *to.constantBuffers,
                                [&](uint32_t reg) { to.DeclareConstantBuffer(reg); });
    ForEachMissing<CShaderDecl>(*from.constantRegisters, *to.constantRegisters,
                                [&](uint32_t reg) { to.constantRegisters->Declare(reg); });
    ForEachMissing(*from.resources, *to.resources, [&](uint32_t reg) {
        to.DeclareResource(reg, PropertiesOf(from.resources->GetResourceDeclElement(reg)));
    });
    ForEachMissing(*from.uavs, *to.uavs, [&](uint32_t reg) {
        to.DeclareUAV(reg, PropertiesOf(from.uavs->GetResourceDeclElement(reg)));
    });
    ForEachMissing(*from.samplers, *to.samplers,
                   [&](uint32_t reg) { to.DeclareSampler(reg, from.samplers->GetSamplerType(reg)); });
    ForEachMissing(*from.temporaries, *to.temporaries, [&](uint32_t reg) { to.temporaries->Declare(reg); });
    // Both programs number these from 0, so the larger count covers both: 2 and 3 give 3, not 5.
    properties->pairedValues = std::max(properties->pairedValues, phase.properties->pairedValues);
    properties->writesStencil |= phase.properties->writesStencil;
    properties->earlyDepthStencil =
        std::max(properties->earlyDepthStencil, phase.properties->earlyDepthStencil);

    // The kernel has one table of them.
    const Array<uint32_t>& constants = from.immediateConstants;
    // Equal tables are shared, and an empty one here takes over the phase's. Two different ones
    // are refused, since the indices of one program would then reach the numbers of the other.
    if (constants.Size() == 0 || std::ranges::equal(constants, to.immediateConstants))
        return ErrorCode::Success;
    return to.immediateConstants.Size() != 0
               ? Refused()
               : to.DeclareImmediateConstants(bindings, constants.Size(), constants.Data());
}

// The main program's preparation dropped what only the phase reaches by an index.
ErrorCode CPixelShader::ShareIndexedRegisters(const CPixelShader& phase)
{
    const SShaderILState* const parts[] = {program.Get(), phase.program.Get()};
    // The two masks have to be taken before the phase's ranges are merged below, while the
    // declarations still tell the programs apart. If just the phase indexes output 2,
    // `indexedOutputs[1]` gets the value 4 and `indexedOutputs[0]` doesn't change.
    for (uint32_t part = 0; part < std::size(parts); ++part)
        for (uint32_t reg = 0; reg < kOutputs; ++reg)
            properties->indexedOutputs[part] |= uint32_t{parts[part]->outputs->IsIndexed(reg)} << reg;
    for (uint32_t reg = 0; reg < kInputs; ++reg)
        if (phase.program->inputs->IsIndexed(reg))
            program->DeclareIndexedInputs(reg, reg);
    for (uint32_t reg = 0; reg < kOutputs; ++reg)
        if (phase.program->outputs->IsIndexed(reg))
            program->DeclareIndexedOutputs(reg, reg);
    const CShaderIndexedTempDecl& arrays = *phase.program->indexedTemporaries;
    return arrays.GetCount() == 0 ? ErrorCode::Success : ShareArrays(arrays, program->indexedTemporaries);
}

// Takes the phase's program as a further function of this one. This shader has to be prepared
// before: `PrepareStage` clears `use`, which would lose what is recorded here. The checks precede
// all changes, so a refusal leaves this shader as it was.
ErrorCode CPixelShader::AddPhase(CPixelShader& phase)
{
    const OXA_SHADING_RATE rate = phase.properties->shadingRate;
    CShaderILFunction* const source = phase.program->GetMainFunction();
    // Of all rates, only that of samples can follow: once, and without calling subroutines.
    if (rate != OXA_SHADING_RATE::Sample || properties->shadingRate >= rate ||
        program->FunctionsOf(ILFunctionKind::Entry) || !source || phase.program->HasReachableSubroutines())
        return Refused();
    const auto number = static_cast<uint32_t>(rate);
    const RefPtr<CShaderILFunction> function =
        CShaderILFunction::CreateVariant(version, number, number, source->Locations());
    CShaderInstructionList* const instructions = source->GetInstructions();
    if (!function || !instructions)
        return ErrorCode::OutOfMemory;
    for (uint32_t i = 0; i < instructions->GetInstructionCount(); ++i)
        if (const CShaderInstruction* il = instructions->GetInstruction(i))
            RecordInstructionUsage(*il);
    // The function holds the phase's own list and not a copy, so later changes to it would show in
    // both.
    function->SetInstructions(RefPtr(instructions));
    const ErrorCode status = ShareIndexedRegisters(phase);
    return Ok(status) ? program->AddFunction(function) : status;
}

} // namespace OXA
