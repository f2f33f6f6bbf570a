// What the compiles of domain and geometry shaders have in common with each other, and their records with
// those of vertex shaders.
#pragma once

#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/measured_kernels.h"
#include "driver/output_record.h"
#include "driver/resource_bindings.h"
#include "shader/vertex_compile_state.h"

#include <utility>

namespace OXA {

// The records are those of FamA, FamC and FamD.
template <class Driver, class FamA, class FamC, class FamD, class Shader, class Output, class Fill>
ErrorCode CompileVertexStage(Shader& shader, OPTIMIZER_LEVEL level, const SVertexCompileState& state,
                             Output*& output, Fill fill)
{
    RefPtr<Driver> driver;
    const auto compile = [&] {
        // Each point of a patch becomes a vertex, whatever its program says. Others have to emit them.
        const bool hasVertices =
            shader.stage == SHADER_TYPE::Domain || shader.program->mainProgram->GetInstructionCount() != 0;
        const ErrorCode status =
            hasVertices ? PrepareFor<Output, FamA, FamC, FamD>(shader, PrepareProgram) : Refused();
        if (!Ok(status))
            return status;
        shader.optimizerLevel = level;
        shader.program->hasClipOutputs |= state.clipPlanes != 0;
        driver =
            CompileMeasured<Driver>(shader, [&](const Driver*) { return Driver::Create(shader, state); });
        return driver ? ErrorCode::Success : ErrorCode::Failure;
    };
    return HideReason(
        CompileToRecord(shader, output, compile, [&](Output& record) { return fill(*driver, record); }));
}

template <class Output>
void DeleteStageRecord(Output*& output)
{
    if (!output)
        return;
    ReleaseCommonOutput(output->common);
    FreeOutputBlock(output->kernel);
    FreeBytes(std::exchange(output, nullptr));
}

template <class Output>
void DescribeBindings(const CShader& shader, uint32_t scratchBytes, Output& output)
{
    const uint32_t group = shader.compiler->hardware.samplersPerGroup;
    const SBindingTableUse table = MeasureBindingTable(shader);
    output.samplerGroups = (shader.program->samplers->GetCount() + group - 1) / group;
    output.bindingTableEntries = table.entries;
    if (GenerationOf(shader.compiler->platform) >= Generation::FamB)
        output.bindingTableGroups = table.groups;
    output.scratchBytes = scratchBytes;
}

// Of hull and domain shaders. Clients of later generations find memory for all threads.
inline uint32_t CountTessellationThreads(const CShader& shader, uint32_t least, uint32_t most,
                                         uint32_t scratchBytes)
{
    const bool isLimited = GenerationOf(shader.compiler->platform) <= Generation::FamB;
    return CountThreads(shader.compiler->hardware, least, most, isLimited ? scratchBytes : 0);
}

// What leaves of a vertex beside its outputs.
template <class Output>
void DescribeHeader(const SShaderILState& program, const SVertexCompileState& state, Output& output)
{
    output.clipDistances = state.clipPlanes ? state.clipPlanes : program.clipDistanceChannels;
    output.cullDistances = state.clipPlanes ? 0 : program.cullDistanceChannels; // which the planes replace
    output.writesViewportIndex = program.hasViewportIndexOutput;
    output.writesRenderTargetIndex = program.hasRenderTargetIndexOutput;
}

} // namespace OXA
