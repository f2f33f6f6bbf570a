// Hull shaders of OpenGL, from the driver's program to the record that it gets. One program works for the
// control points, and writes what belongs to the patch as well.
#include "builder_record.h"
#include "device/compiler.h"
#include "driver/hull_output.h"
#include "frontend/glcl/constant_registers.h"
#include "frontend/glcl/program_replay.h"
#include "frontend/glcl/stage_entry.h"
#include "frontend/glcl/texture_input.h"
#include "il/declare_registers.h"
#include "opengl.h"
#include "shader/hull_compile_state.h"
#include "shader/hull_shader.h"

namespace OXA {
namespace {

using InputState = SCompilerInputStateHullShaderOpenGL;

// Declares channel by channel, since each channel of a register has its own usage. A register with
// x and z declared leads to two calls, each with a mask of one channel. The inner loop's condition
// tests the entry before the body reads it, so an unused register is passed over.
template <class Declaration>
void DeclareChannels(const CShaderInOutDeclIfc& table, Declaration& declared)
{
    for (uint32_t reg = 0; reg < table.capacity; ++reg)
        for (uint32_t i = 0; table.entries[reg] && i < kChannelCount; ++i)
            if (const SShaderIfcChannel& channel = table.entries[reg]->channels[i]; channel.declared)
                DeclareRegister(declared, reg, channel.usage, OXA::MaskOf(kChannels[i]));
}

ErrorCode Declare(const s_shader& from, CHullShader& shader)
{
    SHullProperties& properties = *shader.properties;
    properties.inputControlPoints = from.hull.inputControlPointCount;
    properties.outputControlPoints = from.hull.outputControlPointCount;
    properties.partitioning = from.hull.partitioning;
    DeclareChannels(from.hullPatchConstantSignature, *properties.patchConstantSignature);
    // The phase must have begun before CurrentPhase() is dereferenced below. On failure the shader
    // is left half declared, and Fill gives up on it.
    const ErrorCode status = shader.BeginPhase(SHullPhase::Kind::ControlPoints);
    if (!Ok(status))
        return status;
    SHullPhase& phase = *shader.CurrentPhase();
    // The signature above belongs to the whole shader, whereas these outputs belong to the phase
    // that writes them. The flags for IDs go to the phase as well.
    DeclareChannels(from.patchConstants, *phase.patchOutputs);
    phase.program->usesPrimitiveId = from.hull.usesPrimitiveID;
    phase.readsInstance = from.hull.usesOutputControlPointID;
    return status;
}

// The options are told apart only by their position in the array, so these indices must agree with
// the order in which the driver fills it. Fields that aren't named here keep their defaults.
SHullCompileState ReadState(const InputState& state)
{
    SHullCompileState read;
    read.controlPoints = state.controlPoints;
    read.clampsColors = state.options[0];
    read.insideForEdge = state.options[1];
    read.exchangesEdges = state.options[2];
    read.raisesInside = state.options[3];
    read.hasDefaultLevels = state.hasDefaultLevels;
    return read;
}

constexpr auto kDeleteCore = [](auto*& core) { DeleteHullOutput(core); };

// Each step runs only if those before it succeeded: declarations, replay, textures, then the
// compile that puts the core into the record.
template <class Output>
ErrorCode Fill(const SOpenGLShaderHandle& handle, OPTIMIZER_LEVEL level, const InputState* state,
               Output& output)
{
    constexpr uint32_t kLevelBytes = 32;
    const RefPtr<CHullShader> shader = CHullShader::Create(
        handle.compiler, {true, handle.compiler->layout[handle.stage]}, handle.program->version);
    if (!shader)
        return ErrorCode::OutOfMemory;
    ErrorCode status = Declare(*handle.program, *shader);
    if (Ok(status))
        status = ReplayProgram(*handle.program, *shader);
    // The state is optional. Without it, textures get a null input, and the compile uses a default
    // SHullCompileState.
    if (Ok(status))
        status = EmulateTextures(*shader, state ? &state->common : nullptr);
    const SHullCompileState compileState = state ? ReadState(*state) : SHullCompileState{};
    if (Ok(status))
        status = shader->Compile(level, compileState, output.core);
    if (!Ok(status))
        return status;
    // Default levels take one block of 32 bytes, which DescribeConstantRegisters counts as one
    // driver block; without them it counts 0.
    output.driverConstantBytes = compileState.hasDefaultLevels ? kLevelBytes : 0;
    // Has to come last, because it reads both the driver's bytes and output.core. If constant
    // registers 0 and 5 are declared, it counts pairs 0 and 2: 64 bytes and a mask of binary 101.
    DescribeConstantRegisters(*shader->program, output);
    return status;
}

template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    return CompileRecord(shader, SHADER_TYPE::Hull, output, kDeleteCore,
                         [&](const SOpenGLShaderHandle& handle, Output& record) {
                             return Fill(handle, level, state, record);
                         });
}

} // namespace

OXA_STAGE_ENTRIES(Hull, FamA)
OXA_STAGE_ENTRIES(Hull, FamC)
OXA_STAGE_ENTRIES(Hull, FamD)

} // namespace OXA
