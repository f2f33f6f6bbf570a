/*
 * Compiles Direct3D 9 shaders for the driver and copies cached pixel shaders. Each function is a
 * template over the generation, which selects the type of the output record, and SetCompiles puts
 * the right instances into the driver's table. A compile makes a new shader object, has a
 * translator fill it from the token program, compiles it into the record, and keeps the result in
 * the client's shader object, which owns what the returned pointers refer to. A cached pixel
 * compile is stored unpatched, and the client gets copies of it whose sampler messages are
 * patched.
 */
#include "frontend/d3d9/compiles.h"

#include "device/compiler.h"
#include "driver/compile_entry.h"
#include "frontend/d3d9/legacy_pixel_translator.h"
#include "frontend/d3d9/sampler_patches.h"
#include "frontend/d3d9/shader_object.h"
#include "frontend/d3d9/side_records.h"
#include "frontend/d3d9/usages.h"
#include "frontend/d3d9/vertex_translator.h"
#include "frontend/stage_compiles.h"
#include "ilrewrite/rewrites.h"
#include "shader/pixel_compile_state.h"
#include "support/float_mode.h"

#include <algorithm>

namespace OXA::Tokens {
namespace {

// Sampler i sets bit i if its byte is anything but 0, so that samplers 0 and 3 give 0b1001.
uint32_t BitsOf(const uint8_t (&samplers)[SD3D9PixelCompileInput::kSamplers])
{
    uint32_t bits = 0, bit = 1;
    for (const uint8_t sampler : samplers) {
        bits |= sampler ? bit : 0;
        bit <<= 1;
    }
    return bits;
}

// What the driver's words ask of the program, and of its kernel. What it means by some of them is a reading.
PixelSettings SettingsOf(const SD3D9PixelCompileInput& input, SPixelCompileState& state)
{
    PixelSettings settings;
    state.hasReplaceableComparisons = input.isCached != 0;
    // A cached compile doesn't read the driver's words for color keys, compares, gathers and
    // ignored levels: all samplers count as comparing, and the others keep their defaults.
    if (input.isCached) {
        settings.compares = ~0u;
    } else {
        using enum ColorKey;
        // Indexed by the driver's number: 1 and 3 both discard, 2 keeps, and a number past the
        // table counts as None.
        constexpr ColorKey kKeys[] = {None, Discards, Keeps, Discards};
        for (uint32_t i = 0; i < SD3D9PixelCompileInput::kSamplers; ++i)
            state.colorKeys[i] = input.colorKeys[i] < std::size(kKeys) ? kKeys[input.colorKeys[i]] : None;
        settings.compares = BitsOf(input.compares);
        settings.gathers = BitsOf(input.gathers);
        settings.ignoresLevels = BitsOf(input.ignoresLevels);
    }
    settings.cubes = BitsOf(input.isCube);

    uint8_t* projected = settings.projected;
    for (const uint32_t transform : input.textureTransforms) {
        // Known are the multiples of kOneCoordinate up to kMost, and the entry is one more than
        // the multiple: 0x20 gives 2 and 0x60 gives 4. For 0, 0x30 and 0x80 the entry is 0.
        constexpr uint32_t kOneCoordinate = 0x20, kMost = 3;
        const bool isKnown = transform % kOneCoordinate == 0 && transform <= kMost * kOneCoordinate;
        *projected++ = isKnown && transform ? static_cast<uint8_t>(transform / kOneCoordinate + 1) : 0;
    }
    settings.hasFogConstants = input.fogMode != 0;
    // The translator has to know about the fog input before it runs, while DescribeFog looks for
    // that input only afterwards.
    settings.hasFogInput = input.fogMode == 1 || input.fogMode == 5;
    return settings;
}

SHADER_INTERPOLATION_MODE ModeOf(uint32_t interpolation)
{
    constexpr auto kModes = static_cast<uint32_t>(SHADER_INTERPOLATION_MODE::LinearNoPerspectiveSample);
    constexpr auto kFlat = static_cast<uint32_t>(SHADER_INTERPOLATION_MODE::Constant);
    // The driver counts from Constant, so 0 is Constant. A very large number wraps to a mode below
    // kFlat, which the first test catches, and becomes Linear like other unknown ones.
    const uint32_t mode = interpolation + kFlat;
    return mode >= kFlat && mode <= kModes ? static_cast<SHADER_INTERPOLATION_MODE>(mode)
                                           : SHADER_INTERPOLATION_MODE::Linear;
}

// The input with the factor, or the distance, is the first one that the program has for fog.
ErrorCode DescribeFog(const SD3D9PixelCompileInput& input, const CPixelShader& shader, SPixelFog& fog)
{
    using enum SPixelFog::Coordinate;
    constexpr uint32_t kLinearInInput = 5, kByW = 3;
    fog.isApplied = true;
    // Formulas are numbered one below the driver's modes, so mode 2 is formula 1. Mode 5 has no
    // number of its own there: it is the linear formula with its coordinate from an input. The
    // subtraction counts on a mode other than 0, and CompilePixel comes here only where HasFog
    // holds.
    fog.formula = input.fogMode == kLinearInInput ? SPixelFog::Formula::Linear
                                                  : static_cast<SPixelFog::Formula>(input.fogMode - 1);
    fog.coordinate = input.fogMode == kLinearInInput ? Input : input.fogSource == kByW ? W : Depth;
    if (!fog.ReadsInput())
        return ErrorCode::Success;
    // The shader object is new for each compile and gets its inputs from the translator, so this
    // search has to follow the translation.
    const std::optional<NamedChannel> found = FindUsage(*shader.program->inputs, SHADER_USAGE::FogFactor);
    if (!found)
        return Refused();
    fog.input = found->reg;
    fog.channel = static_cast<uint32_t>(found->channel);
    return ErrorCode::Success;
}

// A new shader object for one compile.
template <class Shader>
RefPtr<Shader> CreateShader(const CD3D9Shader& from, SHADER_TYPE stage, const SShaderProfilingInfo* profiling)
{
    CShaderCompiler* const compiler = from.owner.compiler.Get();
    RefPtr<Shader> shader =
        Shader::Create(compiler, {true, compiler->layout[stage]}, SHADER_VERSION_TYPE::V3);
    // Null is passed on, and both callers give up on it.
    if (shader) {
        shader->clientFlag = true;
        if (profiling)
            shader->profiling = *profiling;
    }
    return shader;
}

void ApplySlotFlags(const SD3D9SlotFlagRecord* record, CShader& shader)
{
    // Only bit 0 of isPresent counts. Without a record, or without that bit, the program stays as
    // it is.
    if (record && record->isPresent & 1)
        SetConsumedOutputs(*shader.program, record->slots, record->values);
}

// What both stages do around the compile itself, which fills the stage's record.
template <class Stage, class Translate, class Compile>
RefPtr<ResultOf<Stage>> MakeResult(const CD3D9Shader& from, CShader& shader, Translate translate,
                                   Compile compile)
{
    const StandardFloats floats; // the first models limit constants
    RefPtr<ResultOf<Stage>> result = MakeRef<ResultOf<Stage>>();
    if (!result)
        return nullptr;
    const Version version = from.GetVersion();
    DefinedConstants constants;
    // The flag is set for the first models, whose float constants are held between -1 and 1. The
    // collected constants serve both the lists in the result and the translator, so they come
    // before either.
    CollectConstants(from.Program(), version.GetModel() & (Ps1 | Ps14), constants);
    ErrorCode status = result->constants.Fill(constants);
    if (Ok(status))
        status = translate(ProgramConstants{constants, from.owner.HasFixedConstants()}, *result);
    if (Ok(status))
        status = compile(result->record);
    // A compile that reports success but leaves no record counts as failed too. The result is
    // released on return, as nothing else holds it yet.
    if (!Ok(status) || !result->record)
        return nullptr;
    // The descriptions come last, because the signature is read from the shader that the two
    // callbacks have filled.
    result->record->isOfDirect3D9 = 1;
    result->constants.Describe(result->info);
    result->info.majorVersion = version.Major();
    result->info.minorVersion = version.Minor();
    DescribeSignature(shader, result->info);
    return result;
}

// The shader keeps it. Null without memory.
CompileResult* Keep(CD3D9Shader& shader, const RefPtr<CompileResult>& result)
{
    // A null result passes through, so that callers need one test for a failed compile and a
    // failed PushBack. The pointer owns nothing; it is valid as long as shader.results holds the
    // result.
    return result && Ok(shader.results.PushBack(result)) ? result.Get() : nullptr;
}

template <class Record>
RefPtr<CompileResult> CompilePixel(const CD3D9Shader& from, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                                   const SD3D9PixelCompileInput& input, const SShaderProfilingInfo* profiling,
                                   const SD3D9SlotFlagRecord* slotFlags)
{
    const RefPtr<CPixelShader> shader = CreateShader<CPixelShader>(from, SHADER_TYPE::Pixel, profiling);
    if (!shader)
        return nullptr;
    shader->properties->isPositionCenter = false; // pixels are counted
    // A message that reads another one's payload again stands for both, until a copy of the kernel leaves out
    // its reference.
    if (input.isCached)
        (void)shader->SetCompileOption(static_cast<uint32_t>(CompileOption::MarkPayloadReuse), 0);
    // Both callbacks use this state by reference: the translation adds the fog, and the compile,
    // which MakeResult runs after it, reads the whole.
    SPixelCompileState state;
    PixelSettings settings = SettingsOf(input, state);
    state.textureInterpolation = ModeOf(input.textureInterpolation);
    return MakeResult<PixelStage<Record>>(
        from, *shader,
        [&](const ProgramConstants& constants, CompileResult& result) {
            ErrorCode status;
            uint32_t bumpStages = 0;
            if (from.GetVersion().GetModel() & (Ps1 | Ps14)) {
                // The first models compile without gathers, whatever the driver asked for. This
                // has to come before the translator is given the settings.
                settings.gathers = 0;
                LegacyPixelTranslator translator(from.Program(), constants, settings, *shader);
                status = translator.Run();
                // Asked for after Run, which goes through the program. For later models it stays
                // 0, and ConstantOffsetsOf gets no bump stages.
                bumpStages = translator.BumpStages();
            } else {
                status = PixelTranslator(from.Program(), constants, settings, *shader).Run();
            }
            result.offsets = ConstantOffsetsOf(input, bumpStages);
            ApplySlotFlags(slotFlags, *shader);
            return Ok(status) && HasFog(input) ? DescribeFog(input, *shader, state.fog) : status;
        },
        [&](Record*& record) { return shader->Compile(level, widths, state, record); });
}

// FamB has the records of FamA.
template <Generation generation>
struct RecordsOf;
// The general template has no body, so using a generation without a specialization here is an
// error at compile time.
template <>
struct RecordsOf<Generation::FamA>
{
    using Vertex = SCompilerOutputVertexShader_FamA;
    using Pixel = SCompilerOutputPixelShader_FamA;
};
template <>
struct RecordsOf<Generation::FamC>
{
    using Vertex = SCompilerOutputVertexShader_FamC;
    using Pixel = SCompilerOutputPixelShader_FamC;
};
template <>
struct RecordsOf<Generation::FamD>
{
    using Vertex = SCompilerOutputVertexShader_FamD;
    using Pixel = SCompilerOutputPixelShader_FamD;
};

// The next generation gets a table, and no kernels.
template <Generation generation>
bool IsServedBy(const CD3D9Shader& shader, bool isPixel)
{
    const RenderCoreFamily family = shader.owner.compiler->platform.renderCore;
    // The test for the kind of shader keeps a vertex shader out of the pixel functions and the
    // reverse. A FamB shader passes in the functions made for FamA, and other shaders only in
    // those of their own generation.
    const Generation own = GenerationOf(family);
    return family != RenderCoreFamily::Next && shader.GetVersion().IsPixel() == isPixel &&
           (own == generation || (own == Generation::FamB && generation == Generation::FamA));
}

// Empties the client's records, so that nothing is left of a failed compile. False where one is missing.
template <class... Records>
bool Clear(Records**... places)
{
    // All places are tested before the first is written, so a missing one leaves the others
    // untouched.
    if ((!places || ...))
        return false;
    ((*places = nullptr), ...);
    return true;
}

template <Generation generation>
int CompileVertexShader(CD3D9Shader* shader, OPTIMIZER_LEVEL level, uint8_t forbidsFusing,
                        const SD3D9VertexCompileInput* input, const SShaderProfilingInfo* profiling,
                        const SD3D9SlotFlagRecord* slotFlags, SCompilerOutputCommon** output,
                        SD3D9ShaderInfo** info, SD3D9ClipPlaneInfo** clipPlanes)
{
    using Record = typename RecordsOf<generation>::Vertex;
    // Clear stands first in the chain, so that the client's records are emptied even when a later
    // test refuses. Ok turns the refusal into the 0 that tells the client of a failure.
    if (!Clear(output, info, clipPlanes) || !shader || !input || !IsServedBy<generation>(*shader, false))
        return Ok(Refused());
    const RefPtr<CVertexShader> il = CreateShader<CVertexShader>(*shader, SHADER_TYPE::Vertex, profiling);
    if (!il)
        return 0;
    const VertexSettings settings = {input->clipPlanes, !shader->owner.HasFixedConstants()};
    CompileResult* const result =
        Keep(*shader, MakeResult<VertexStage<Record>>(
                          *shader, *il,
                          [&](const ProgramConstants& constants, CompileResult& made) {
                              made.clipPlanes = ClipPlaneInfoOf(*input);
                              // Set in the translation callback, which MakeResult runs before the
                              // compile.
                              il->program->forbidsFusing = forbidsFusing != 0;
                              const ErrorCode status =
                                  VertexTranslator(shader->Program(), constants, settings, *il).Run();
                              ApplySlotFlags(slotFlags, *il);
                              return status;
                          },
                          [&](Record*& record) { return VertexStage<Record>::Compile(*il, level, record); }));
    // From here on the client gets pointers into the result itself. They stay valid through the
    // reference in shader->results, and the client's records are written only when everything has
    // succeeded.
    if (!result)
        return 0;
    *output = result->Output();
    *info = &result->info;
    *clipPlanes = &result->clipPlanes;
    return 1;
}

template <Generation generation>
int CopyCachedPixelShader(CD3D9Shader* shader, const uint32_t* samplerModes, SCompilerOutputCommon** output,
                          SD3D9ShaderInfo** info, SD3D9ConstantOffsets** offsets)
{
    using Result = ResultOf<PixelStage<typename RecordsOf<generation>::Pixel>>;
    if (!Clear(output, info, offsets) || !shader || !IsServedBy<generation>(*shader, true) ||
        !shader->cached || !samplerModes)
        return Ok(Refused());
    // The cast needs a cached result of the same generation. That holds because
    // CompilePixelShader, which stores it, applies the same IsServedBy test, and only one of the
    // instances in the table passes it for a given family.
    const auto& cached = static_cast<const Result&>(*shader->cached);
    const RefPtr<Result> result = MakeRef<Result>();
    if (!result || !Ok(result->constants.CopyFrom(cached.constants)))
        return 0;
    result->record = CopyPixelOutput(*cached.record);
    if (!result->record)
        return 0;
    result->info = cached.info;
    // Has to follow the copy of info, which would overwrite what Describe sets for this result's
    // own lists.
    result->constants.Describe(result->info);
    result->offsets = cached.offsets;
    const SCompilerOutputPixelKernels& code = result->record->code;
    // The patches go into the copied record, not the cached one, so that later copies can start
    // from the same kernels with other modes. Kernels that are not present are skipped, and one
    // that can't be patched fails the whole copy.
    for (uint32_t i = 0; i < std::size(code.kernels); ++i)
        if (code.isPresent[i] &&
            !PatchSamplerMessages({static_cast<uint8_t*>(code.kernels[i]), code.kernelBytes[i]}, samplerModes,
                                  shader->owner.compiler->platform))
            return 0;
    // Kept only once all kernels are patched; a copy that fails before this is released on return.
    if (!Keep(*shader, result))
        return 0;
    *output = result->Output();
    *info = &result->info;
    *offsets = &result->offsets;
    return 1;
}

template <Generation generation>
int CompilePixelShader(CD3D9Shader* shader, OPTIMIZER_LEVEL level, SIMD_LEVEL widths,
                       const SD3D9PixelCompileInput* input, const SShaderProfilingInfo* profiling,
                       const SD3D9SlotFlagRecord* slotFlags, SCompilerOutputCommon** output,
                       SD3D9ShaderInfo** info, SD3D9ConstantOffsets** offsets)
{
    // A shader holds at most one cached compile, so a second request for one is refused. Compiles
    // that are not cached can be repeated, and each adds a result.
    if (!Clear(output, info, offsets) || !shader || !input || !IsServedBy<generation>(*shader, true) ||
        (input->isCached && shader->cached))
        return Ok(Refused());
    const RefPtr<CompileResult> result = CompilePixel<typename RecordsOf<generation>::Pixel>(
        *shader, level, widths, *input, profiling, slotFlags);
    if (!Keep(*shader, result))
        return 0;
    // The client never gets the cached result, only a copy of it made with a sampler mode of 0 for
    // each sampler. After success shader->results holds both.
    if (input->isCached) {
        constexpr uint32_t kPlainSamples[SD3D9PixelCompileInput::kSamplers] = {};
        shader->cached = result;
        const int isCopied = CopyCachedPixelShader<generation>(shader, kPlainSamples, output, info, offsets);
        // If cached stayed set, the test at the top would refuse a new attempt, although the
        // client got nothing from this one.
        if (!isCopied)
            shader->cached.Reset();
        return isCopied;
    }
    *output = result->Output();
    *info = &result->info;
    *offsets = &result->offsets;
    return 1;
}

template <Generation generation>
void Set(SD3D9CompilerFunctions& functions)
{
    functions.compileVertexShader = CompileVertexShader<generation>;
    functions.compilePixelShader = CompilePixelShader<generation>;
    functions.copyCachedPixelShader = CopyCachedPixelShader<generation>;
}

} // namespace

bool SetCompiles(RenderCoreFamily renderCore, SD3D9CompilerFunctions& functions)
{
    // FamB shares the functions of FamA. Next gets those of FamC, whose calls IsServedBy then
    // refuses. A family without a row leaves the table as it was.
    constexpr struct
    {
        RenderCoreFamily renderCore;
        void (*set)(SD3D9CompilerFunctions& functions);
    } kRows[] = {
        {RenderCoreFamily::FamA, Set<Generation::FamA>}, {RenderCoreFamily::FamB, Set<Generation::FamA>},
        {RenderCoreFamily::FamC, Set<Generation::FamC>}, {RenderCoreFamily::Next, Set<Generation::FamC>},
        {RenderCoreFamily::FamD, Set<Generation::FamD>},
    };
    for (const auto& row : kRows) {
        if (row.renderCore != renderCore)
            continue;
        row.set(functions);
        return true;
    }
    return false;
}

} // namespace OXA::Tokens
