#include "driver/pixel_driver.h"

#include "device/compiler.h"
#include "device/products.h"
#include "il/declarations_indexed_temp.h"
#include "ir/program/scalar_contexts.h"
#include "native/kernel_join.h"
#include "shader/pixel_shader.h"
#include "translate/stage/pixel/translator.h"

#include <algorithm>
#include <cassert>

namespace OXA {

namespace {

// Longer programs of Direct3D get no second kernel, and no program of such length a third one.
constexpr uint32_t kMostInstructions = 8192;

// How a kernel handles its pixels.
struct Width
{
    uint32_t pixels;
    uint32_t halves;
    uint32_t registersPerValue;
    uint32_t simdMode; // channels of an instruction
};

constexpr Width kWidths[CPixelCompileDriver::kKernels] = {{8, 1, 1, 8}, {16, 1, 2, 16}, {32, 2, 2, 16}};

} // namespace

CPixelCompileDriver::CPixelCompileDriver(CPixelShader& shader, const SPixelCompileState& state,
                                         SIMD_LEVEL widths)
    : CCompileDriver(shader), pixelShader_(shader), state_(state), widths_(widths)
{
}

RefPtr<CPixelCompileDriver> CPixelCompileDriver::Create(CPixelShader& shader, const SPixelCompileState& state,
                                                        SIMD_LEVEL widths)
{
    return Initialized(MakeRef<CPixelCompileDriver>(shader, state, widths));
}

ErrorCode CPixelCompileDriver::Initialize()
{
    ErrorCode status = AnalysePixelPayload(pixelShader_, state_, payload);
    if (payload.arePrepared) {
        bool* const blocks = shader_.bindings.input->hasConstantBlock;
        blocks[1] = payload.HasSingle(PayloadKind::SampleInfo);
        blocks[2] = payload.HasSingle(PayloadKind::UnpackSelect);
    }
    const SPixelProperties& properties = *pixelShader_.properties;
    // Messages with stencil values serve eight pixels, and those that clear a target sixteen.
    const bool needsNarrow = properties.writesStencil, needsWide = properties.clearType != CLEAR_PS::None;
    if (needsNarrow && (needsWide || widths_ == SIMD_LEVEL::NoSimd8))
        return Refused();
    const bool buildsWide = widths_ != SIMD_LEVEL::Simd8Only && !needsNarrow;
    const bool buildsNarrow = widths_ != SIMD_LEVEL::NoSimd8 && !(needsWide && buildsWide);

    if (Ok(status) && buildsNarrow)
        status = Build(0, true, buildsWide && FitsWidth(1));
    if (Ok(status) && buildsWide && TriesWidth16())
        status = Build(1, !buildsNarrow && widths_ == SIMD_LEVEL::All);
    if (Ok(status) && buildsWide && !needsWide && TriesWidth32())
        status = Build(2, false);
    return status;
}

// Each width has a plain kernel of its own.
ErrorCode CPixelCompileDriver::JoinPlainKernel(CCompileDriver& plain)
{
    scratchBytes = std::max(scratchBytes, plain.scratchBytes);
    for (uint32_t i = 0; i < kKernels; ++i) {
        SPixelKernel& second = static_cast<CPixelCompileDriver&>(plain).kernels[i];
        kernels[i].isBuilt &= second.isBuilt;
        if (!kernels[i].isBuilt) {
            sourceMap.Drop(i);
            continue;
        }
        assert(plain.findings.ReadsInputsOf(findings));
        if (!Ok(JoinKernels(kernels[i].code.Bytes(), second.code.Bytes(), compiler_.platform)))
            return ErrorCode::Failure;
    }
    return ErrorCode::Success;
}

ErrorCode CPixelCompileDriver::Build(uint32_t kernel, bool isRequired, bool isWidenedNext)
{
    const Width& width = kWidths[kernel];
    SPixelKernel& built = kernels[kernel];
    const SCompileFindings before = findings;
    const uint32_t scratchBefore = scratchBytes;
    const bool isFirst = !kernels[0].isBuilt && !kernels[1].isBuilt;
    kernel_ = kernel;
    const ErrorCode status = BuildKernel({.simdWidth = width.pixels,
                                          .channels = width.pixels,
                                          .variant = kernel,
                                          .isRequired = isRequired,
                                          .isWidenedNext = isWidenedNext,
                                          .code = &built.code,
                                          .renderTargets = CountPlacesOfTargets(),
                                          .isPlainPixelShader = IsPlain()},
                                         &built.figures);
    // All kernels find the same inputs set up.
    const bool fitsOthers = isFirst || findings.ReadsInputsOf(before);
    // Memory makes up for more than what so wide a kernel saves.
    const bool isSlow = width.pixels == 32 && built.figures.scratchRegisters != 0;
    built.isBuilt = Ok(status) && !built.figures.isGivenUp && fitsOthers && !isSlow;
    if (!built.isBuilt) {
        findings = before;
        scratchBytes = scratchBefore;
        sourceMap.Drop(kernel);
    }
    // Without memory for a wider kernel, those that there are will do.
    return status == ErrorCode::OutOfMemory && !isFirst ? ErrorCode::Success : status;
}

// In the binding table. What the kernel writes to others, or without a colour, goes to the null surface.
uint32_t CPixelCompileDriver::CountPlacesOfTargets() const
{
    const CCompilerInput* const input = shader_.bindings.input.Get();
    if (pixelShader_.CountRenderTargets() == 0)
        return 0;
    return input ? input->renderTargets : CPixelShader::kOutputs;
}

// That the program writes, and that have such a place.
uint32_t CPixelCompileDriver::CountBoundTargets() const
{
    const CCompilerInput* const input = shader_.bindings.input.Get();
    const uint32_t targets = pixelShader_.CountRenderTargets();
    return input ? std::min(targets, input->renderTargets) : targets;
}

// Clients that change samples in the finished kernel look for their answers.
bool CPixelCompileDriver::IsPlain() const
{
    return CountBoundTargets() == 1 && state_.clampedTargets == 0 && !state_.hasReplaceableComparisons;
}

uint32_t CPixelCompileDriver::InstructionCount() const { return program_.mainProgram->GetInstructionCount(); }

bool CPixelCompileDriver::FitsWidth(uint32_t kernel) const
{
    constexpr uint32_t kFewIndexedInputs = 16;
    const CShaderInputDecl& inputs = *program_.inputs;
    const CShaderIndexedTempDecl& arrays = *program_.indexedTemporaries;
    // Arrays that find registers in the narrow kernel only would go to memory here.
    for (uint32_t narrower = 0; narrower < kernel; ++narrower)
        if (arrays.GetMarkedCount(kernel) < arrays.GetMarkedCount(narrower))
            return false;
    return (!inputs.HasIndexing() || inputs.GetMaxIndexedInputRegisterNum() >= kFewIndexedInputs) &&
           !program_.HasReachableSubroutines();
}

bool CPixelCompileDriver::TriesWidth16()
{
    const SKernelFigures& narrow = kernels[0].figures;
    const bool isDirect3D = compiler_.client == COMPILER_CLIENT_TYPE::Direct3D10 ||
                            compiler_.client == COMPILER_CLIENT_TYPE::Direct3D12;
    if (!FitsWidth(1) || narrow.scratchRegisters != 0 ||
        (isDirect3D && (InstructionCount() > kMostInstructions || IsAlive(narrow, 85))))
        return false;
    // It will just fit, unless something makes values live longer.
    if (isDirect3D && IsAlive(narrow, 75))
        LeaveOut({CompileOption::HoistFromLoops, CompileOption::HoistLatency,
                  CompileOption::PromoteRegisterArrays});
    return true;
}

bool CPixelCompileDriver::TriesWidth32() const
{
    const SExecutionLimits& limits = compiler_.hardware;
    const SPixelUse& use = pixelShader_.properties->use;
    const uint32_t alive = kernels[1].figures.pipeline.pressure;
    return kernels[1].isBuilt && FitsWidth(2) && InstructionCount() <= kMostInstructions &&
           limits.threadsPerUnit * limits.executionUnits * 128 <= limits.pixelThreadBudget &&
           alive + alive / 2 <= limits.generalRegisters && WaitsLong(kernels[1].figures) &&
           !use.queriesSamplePositions && !use.checksMapping && !use.readsLanes;
}

// Whether more than so many percent of the registers are in use at some place.
bool CPixelCompileDriver::IsAlive(const SKernelFigures& figures, uint32_t percent) const
{
    return figures.pipeline.pressure > compiler_.hardware.generalRegisters * percent / 100;
}

// While all threads of a unit wait, wider ones get more done. Small chips have threads to spare.
bool CPixelCompileDriver::WaitsLong(const SKernelFigures& figures) const
{
    constexpr uint32_t kFewUnits = 6;
    const SExecutionLimits& limits = compiler_.hardware;
    if (limits.executionUnits < kFewUnits || PrefersWidePixels(compiler_.platform))
        return true;
    return limits.threadsPerUnit * 3 <= figures.cyclesPerQuarter * 2;
}

bool CPixelCompileDriver::IsWorthWidening() const
{
    const SKernelFigures& narrow = kernels[0].figures;
    return widths_ == SIMD_LEVEL::Simd8Only && narrow.scratchRegisters == 0 && !IsAlive(narrow, 75) &&
           InstructionCount() <= kMostInstructions && FitsWidth(1);
}

RefPtr<CTranslationContext> CPixelCompileDriver::CreateContext()
{
    const Width& width = kWidths[kernel_];
    return CPixelTranslationContext::Create(CountRegisters(), width.halves, width.registersPerValue);
}

RefPtr<CILTranslator> CPixelCompileDriver::CreateTranslator(CTranslationContext& context)
{
    if (!Ok(FindLoopsToLeave(pixelShader_, state_.Discards(program_.use.samplers), loopsToLeave_)))
        return {};
    return Initialized(
        MakeRef<CPixelShaderTranslator>(DescribeTranslation(context, false, kWidths[kernel_].simdMode),
                                        SPixelTranslation{pixelShader_, state_, payload, loopsToLeave_}));
}

} // namespace OXA
