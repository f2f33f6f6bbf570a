// Pixel shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/constant_registers.h"
#include "frontend/glcl/pixel_state.h"
#include "frontend/glcl/program_replay.h"
#include "frontend/glcl/stage_entry.h"
#include "frontend/glcl/texture_input.h"
#include "frontend/pixel_phases.h"

#include "builder_record.h"
#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "driver/pixel_output.h"
#include "ilrewrite/video_textures.h"
#include "opengl.h"
#include "shader/pixel_payload.h"
#include "shader/pixel_shader.h"

#include <optional>

namespace OXA {
namespace {

using InputState = SCompilerInputStatePixelShaderOpenGL;
using Mode = SHADER_INTERPOLATION_MODE;

// Only the two linear modes have a counterpart at samples in this mapping. Other modes come back
// unchanged, so a register that isn't linear is read as before even when the client asks for
// interpolation at samples.
Mode AtEachSample(Mode mode)
{
    return mode == Mode::Linear                ? Mode::LinearSample
           : mode == Mode::LinearNoPerspective ? Mode::LinearNoPerspectiveSample
                                               : mode;
}

// A register has the mode of its last channel.
void SetInterpolationModes(const s_shader& from, bool atEachSample, CShaderInputDecl& inputs)
{
    // Walks the driver's table rather than the shader's own declarations, since the modes are held
    // only in the driver's channel records.
    for (uint32_t reg = 0; reg < from.inputs.capacity; ++reg) {
        const SShaderIfcChannelRecord* const record = from.inputs.entries[reg];
        // Empty entries of the table are null. A mode is set only on a register that the shader
        // has declared, so the replay has to come first.
        if (!record || !inputs.IsDeclared(reg))
            continue;
        for (const SShaderIfcChannel& channel : record->channels)
            if (channel.declared)
                inputs.SetInterpolationMode(reg, atEachSample ? AtEachSample(channel.interpolationMode)
                                                              : channel.interpolationMode);
    }
}

// Fills a new shader from the driver's program: first the properties that only pixel shaders have,
// then what ReplayProgram does for any stage, then the modes of the inputs. It serves both the
// main program and the phase, and a null state is allowed for either.
ErrorCode BuildShader(const s_shader& from, const InputState* state, CPixelShader& shader)
{
    SPixelProperties& properties = *shader.properties;
    properties.isPositionCenter = from.pixel.positionIsPixelCenter;
    properties.countsLinesFromBelow = from.pixel.yPositionInverted;
    properties.clearType = from.pixel.clearShaderType;
    properties.writesStencil = from.pixel.writesStencil;
    properties.earlyDepthStencil = static_cast<uint32_t>(from.earlyDepthStencilTestMode);
    properties.shadingRate = from.pixel.shadingRate;
    properties.pairedValues = from.pixelToSampleRegisters.GetCount();
    // Codes 0, 1 and 2 are accepted. The value is unsigned here, so a negative code would become a
    // large number and be refused as well.
    if (properties.earlyDepthStencil > 2)
        return Refused();
    const ErrorCode status = ReplayProgram(from, shader);
    // This has to follow the replay, which declares the inputs; before it, SetInterpolationModes
    // would find no register to change. Without a state the modes stay as the program declared
    // them. The status returned is that of the replay.
    SetInterpolationModes(from, state && state->interpolatesPerSample, *shader.program->inputs);
    return status;
}

// The layout is looked up by stage in the compiler of the handle, and the version comes from the
// program passed in, so a phase is created with its own version. The callers treat a null result
// as lack of memory.
RefPtr<CPixelShader> CreateShader(const SOpenGLShaderHandle& handle, const s_shader& program)
{
    return CPixelShader::Create(handle.compiler, {true, handle.compiler->layout[SHADER_TYPE::Pixel]},
                                program.version);
}

// A part of the program with a rate of its own; empty where there is none.
ErrorCode BuildPhase(const SOpenGLShaderHandle& handle, const InputState* state, RefPtr<CPixelShader>& phase)
{
    const SPixelShaderIfcProperties& from = handle.program->pixel;
    // Success with a null phase means that the program has only one rate. CompileProgram tests the
    // pointer, not the status, to decide whether there is a phase to handle.
    if (!from.multiRate || from.shadingPhaseCount == 0)
        return ErrorCode::Success;
    // A phase is accepted only for FamD, and only the first entry of the table is read, so that
    // one has to be there.
    if (GenerationOf(handle.compiler->platform) != Generation::FamD || !from.shadingPhases[0])
        return Refused();
    phase = CreateShader(handle, *from.shadingPhases[0]);
    const ErrorCode status =
        phase ? BuildShader(*from.shadingPhases[0], state, *phase) : ErrorCode::OutOfMemory;
    // The program of the phase is closed only after it has been built without an error; otherwise
    // the first error goes back to the caller.
    return Ok(status) ? CloseEmptyProgram(*phase) : status;
}

ErrorCode ApplyVideo(const SVideoTextures& video, CPixelShader& shader)
{
    return video.HasAny() ? ApplyVideoTextures(shader, video) : ErrorCode::Success;
}

// Prepares a phase before it is added to the main shader. It also changes the compile state that
// the main shader is compiled with later, so it must run before Compile.
ErrorCode ApplyStateToPhase(SPixelCompileState& state, CPixelShader& main, CPixelShader& phase)
{
    // These three modes belong to the compile state and not to a shader, so changing them here
    // holds for the whole compile as soon as there is a phase.
    for (Mode* mode : {&state.colorInterpolation, &state.textureInterpolation, &state.fog.interpolation})
        *mode = AtPixels(*mode);
    const ErrorCode status = ApplyVideo(state.video, phase);
    return Ok(status) ? PreparePhase(main, phase) : status;
}

// Round points ask where the pixel lies, also when the program reads only its depth, or nothing of it. The
// client has its own values in some registers that the program doesn't declare.
void DeclareWholePlace(CPixelShader& shader, uint32_t center, const SPixelFog& fog)
{
    // The register for the centre isn't declared yet when this runs, so it has to be kept out of
    // the search by number. The fog's register counts only if the fog reads an input at all.
    const auto isTaken = [&](uint32_t reg) {
        return reg == center || (fog.ReadsInput() && reg == fog.input);
    };
    const CShaderInputDecl& inputs = *shader.program->inputs;
    std::optional<uint32_t> declared, free;
    // The search runs downwards and overwrites what it found, so the lowest register wins. With 0
    // and 1 declared, the centre in 2 and no fog input, free ends as 3. A taken register that
    // isn't declared reaches the else branch, but the test there passes over it.
    for (uint32_t reg = CPixelShader::kInputs; reg-- > 0;)
        if (!inputs.IsDeclared(reg) && !isTaken(reg))
            free = reg;
        else
            for (const SHADER_CHANNEL channel : kChannels)
                if (inputs.IsDeclared(reg) && inputs.GetUsage(reg, channel) == SHADER_USAGE::Position)
                    declared = reg;
    // A position that the program has already declared is preferred and keeps its mode; X and Y
    // are declared on it in case the program reads only other channels. If there is neither a
    // position nor a free register, nothing is declared.
    if (const std::optional<uint32_t> place = declared ? declared : free)
        shader.DeclareInput(*place, SHADER_USAGE::Position, SHADER_MASK::X | SHADER_MASK::Y, 0,
                            declared ? inputs.GetInterpolationMode(*place) : Mode::LinearNoPerspective);
}

void DeclareScreenPosition(const InputState& state, const SPixelFog& fog, CPixelShader& shader)
{
    DeclareWholePlace(shader, state.screenPositionInput, fog);
    // The centre is declared as a texture coordinate with index 1, and its register is noted in
    // the program as well.
    shader.DeclareInput(state.screenPositionInput, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, 1);
    shader.program->extraAttributeOutput = state.screenPositionInput;
}

// Takes a program through the whole compile: build the shader and its phase, translate the state,
// adapt textures, prepare, join the phase, analyse the payload, compile, describe. The steps share
// one status, and the build steps after a failure are passed over.
template <class Output>
ErrorCode CompileProgram(const SOpenGLShaderHandle& handle, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                         const InputState* state, Output& output)
{
    const RefPtr<CPixelShader> shader = CreateShader(handle, *handle.program);
    RefPtr<CPixelShader> phase;
    if (!shader)
        return ErrorCode::OutOfMemory;
    SPixelCompileState compileState;
    ErrorCode status = BuildShader(*handle.program, state, *shader);
    if (Ok(status))
        status = BuildPhase(handle, state, phase);
    // Without a state the compile state keeps its defaults, and the steps below run with those.
    if (Ok(status) && state)
        status = TranslatePixelState(*state, compileState);
    // Needs the video settings that the state has just filled in, and completes them for the steps
    // that rewrite video textures. It looks at both shaders together, and the pointer to the phase
    // may be null.
    if (Ok(status))
        status = FindPlaneRegisters({shader.Get(), phase.Get()}, compileState.video);
    if (Ok(status) && phase)
        status = ApplyStateToPhase(compileState, *shader, *phase);
    if (Ok(status))
        status = EmulateTextures(*shader, state ? &state->common : nullptr);
    // The main shader gets its video textures here, the phase has got them in ApplyStateToPhase;
    // both work from the same settings.
    if (Ok(status))
        status = ApplyVideo(compileState.video, *shader);
    if (state && state->readsScreenPosition)
        DeclareScreenPosition(*state, compileState.fog, *shader);
    if (Ok(status))
        status = handle.compiler->PrepareShader(*shader);
    // Both shaders have to be complete by now: the phase was prepared above and the main one by
    // the compiler just before.
    if (Ok(status) && phase)
        status = AddPhase(*shader, *phase);
    // The compile drops inputs that the program doesn't read, after it has laid out the payload.
    SPixelPayload payload;
    if (Ok(status))
        status = AnalysePixelPayload(*shader, compileState, payload);
    if (Ok(status))
        status = shader->Compile(level, widths, compileState, output.core);
    if (!Ok(status))
        return status;
    // The offsets come from the payload as it was analysed before the compile, and the returned
    // size tells the driver how many bytes to send.
    output.driverConstantBytes = PlacePixelDriverConstants(payload, output.driverConstants);
    DescribeConstantRegisters(*shader->program, output);
    output.corePixelByte = output.core->isWorthWidening;
    return status;
}

// Shared by Compile and Delete, so that a core is released in the same way on both paths.
constexpr auto kDeleteCore = [](auto*& core) { DeletePixelOutput(core); };

template <class Output>
void Delete(Output*& output)
{
    DeleteRecord(output, kDeleteCore);
}

// Common body of the entry points below, which differ only in the type of their record.
// CompileRecord gets the stage, the function that deletes a core, and the callback that fills a
// record from the handle.
template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL widths, const InputState* state, Output*& output)
{
    return CompileRecord(shader, SHADER_TYPE::Pixel, output, kDeleteCore,
                         [&](const SOpenGLShaderHandle& handle, Output& record) {
                             return CompileProgram(handle, level, widths, state, record);
                         });
}

} // namespace

int CompilePixelShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL simd, const InputState* state,
                             SCompilerOutputPixelShaderOpenGL_FamB*& output)
{
    return Compile(shader, level, simd, state, output);
}
int CompilePixelShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL simd, const InputState* state,
                             SCompilerOutputPixelShaderOpenGL_FamC*& output)
{
    return Compile(shader, level, simd, state, output);
}
int CompilePixelShaderOpenGL(void* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL simd, const InputState* state,
                             SCompilerOutputPixelShaderOpenGL_FamD*& output)
{
    return Compile(shader, level, simd, state, output);
}

void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamA*& output) { Delete(output); }
void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamB*& output) { Delete(output); }
void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamC*& output) { Delete(output); }
void DeleteCompilerOutputPixelShaderOpenGL(SCompilerOutputPixelShaderOpenGL_FamD*& output) { Delete(output); }

template <class Output>
void DeleteCompilerOutputPixelShaderOpenGL_impl(Output*& output)
{
    Delete(output);
}
// The template is defined only in this source file, so callers elsewhere can link to it just for
// the record types instantiated here.
template void DeleteCompilerOutputPixelShaderOpenGL_impl(SCompilerOutputPixelShaderOpenGL_FamA*& output);
template void DeleteCompilerOutputPixelShaderOpenGL_impl(SCompilerOutputPixelShaderOpenGL_FamC*& output);
template void DeleteCompilerOutputPixelShaderOpenGL_impl(SCompilerOutputPixelShaderOpenGL_FamD*& output);

} // namespace OXA
