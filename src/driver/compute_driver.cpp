/*
 * Builds the one kernel of a compute shader by trying widths from wide to narrow until one is
 * accepted. Initialize picks the widths, and Build compiles each into a code buffer of its own and
 * either keeps it by setting width or takes back what it left in the findings and the source map.
 * During a build, lanes_ tells CreateContext and CreateTranslator which width they serve;
 * afterwards width selects the buffer that Code returns.
 */
#include "driver/compute_driver.h"

#include "device/compiler.h"
#include "ir/program/scalar_contexts.h"
#include "native/kernel_join.h"
#include "shader/compute_compile_state.h"
#include "shader/compute_shader.h"
#include "translate/stage/compute/translator.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

// Size of a table that is indexed by declared number, with gaps: numbers 0 and 3 give 4. An empty
// declaration gives 0, not 1.
template <class Declaration>
uint32_t BoundOf(const Declaration& declaration)
{
    return declaration.GetCount() != 0 ? declaration.GetMaxNumber() + 1 : 0;
}

} // namespace

CComputeCompileDriver::CComputeCompileDriver(CComputeShader& shader, const SComputeCompileState& state)
    : CCompileDriver(shader), laneNumbers(shader), computeShader_(shader), properties_(*shader.properties),
      state_(state)
{
}

RefPtr<CComputeCompileDriver>
CComputeCompileDriver::Create(CComputeShader& shader, const SComputeCompileState& state, uint32_t onlyWidth)
{
    return Initialized(MakeRef<CComputeCompileDriver>(shader, state), onlyWidth);
}

// Widths 8, 16 and 32 select buffers 0, 1 and 2. Valid only once a kernel was accepted, as a width
// of 0 has no buffer.
CChunkBuffer& CComputeCompileDriver::Code() { return codes_[std::countr_zero(width / 8)].Bytes(); }

ErrorCode CComputeCompileDriver::Initialize(uint32_t onlyWidth)
{
    const auto [needed, first] = onlyWidth != 0 ? WidthChoice{onlyWidth, onlyWidth} : ChooseWidth();
    if (needed == 32 && properties_.use.excludesWidth32)
        return Refused();
    ErrorCode status = ListRuntimeValues(computeShader_, state_.addressBytes, runtimeValues);
    // Halves the width until a kernel is accepted. With 32 first and 8 needed, 32 and 16 are
    // optional, and 8 has to work.
    for (uint32_t lanes = first; Ok(status) && lanes >= 8 && width == 0 && HasRoom(lanes); lanes /= 2) {
        const bool isRequired = lanes == needed || lanes == 8;
        if (!isRequired && !AllowsWidth(lanes))
            continue;
        status = Build(lanes, isRequired);
        // Running out of memory at an optional width only means that a narrower one gets its turn.
        // Other failures end the loop.
        if (status == ErrorCode::OutOfMemory && !isRequired)
            status = ErrorCode::Success;
    }
    if (Ok(status) && width == 0)
        return Refused();
    return Ok(status) ? PackProgram() : status;
}

ErrorCode CComputeCompileDriver::JoinPlainKernel(CCompileDriver& plain)
{
    // The base class would join its own code member, but compute kernels lie in codes_. The other
    // driver must be a compute driver, too, as the cast doesn't check.
    scratchBytes = std::max(scratchBytes, plain.scratchBytes);
    return JoinKernels(Code(), static_cast<CComputeCompileDriver&>(plain).Code(), compiler_.platform);
}

ErrorCode CComputeCompileDriver::Build(uint32_t lanes, bool isRequired)
{
    // Kept to undo what a rejected kernel adds, or the record would report things that the
    // accepted one doesn't do.
    const SCompileFindings before = findings;
    const uint32_t kernel = std::countr_zero(lanes / 8);
    const SThreadGroupSize& size = properties_.group;
    SThreadGroup group = {.isDeclared = size.isDeclared,
                          .size = {size.size[0], size.size[1], size.size[2]},
                          .keepsOrder = properties_.localIndex != 0};
    lanes_ = lanes;
    const ErrorCode status = BuildKernel({.simdWidth = lanes,
                                          .channels = lanes,
                                          .variant = kernel,
                                          .isRequired = isRequired,
                                          .code = &codes_[kernel],
                                          .threadGroup = &group,
                                          .privateBytes = properties_.privateBytes},
                                         &figures);
    // An optional kernel of 32 lanes that spills registers to memory is dropped in favour of a
    // narrower one.
    const bool isSlow = !isRequired && lanes == 32 && figures.scratchRegisters != 0;
    const bool lacksMessages = lanes > 8 && figures.pipeline.wantsOtherMessages;
    if (Ok(status) && !figures.isGivenUp && !isSlow && !lacksMessages) {
        width = lanes;
        swapsGroups = group.swapsXAndY;
    } else {
        findings = before;
        scratchBytes = 0;
        sourceMap.Drop(kernel);
    }
    // Success doesn't mean that the kernel was accepted. Initialize looks at width for that.
    return status;
}

RefPtr<CTranslationContext> CComputeCompileDriver::CreateContext()
{
    SRegisterCounts counts = CountRegisters();
    counts.temporaries += BoundOf(*properties_.pointers);
    return CComputeTranslationContext::Create({.counts = counts,
                                               .halves = lanes_ == 32 ? 2u : 1u,
                                               .registersPerValue = lanes_ == 8 ? 1u : 2u,
                                               .sharedVariables = BoundOf(*properties_.sharedMemory),
                                               .resources = BoundOf(*program_.resources),
                                               .unorderedAccessViews = BoundOf(*program_.uavs),
                                               .constantBuffers = BoundOf(*program_.constantBuffers)});
}

RefPtr<CILTranslator> CComputeCompileDriver::CreateTranslator(CTranslationContext& context)
{
    SCompileOptions options; // the program that is to have them comes later
    FillOptions(false, options);
    return Initialized(MakeRef<CComputeShaderTranslator>(
        DescribeTranslation(context, false, std::min(lanes_, 16u)),
        SComputeTranslation{computeShader_, state_, laneNumbers, runtimeValues,
                            options[CompileOption::LegacyMemoryLowering] != 0}));
}

} // namespace OXA
