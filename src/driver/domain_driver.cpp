/*
 * Compiles a domain shader into native code, on the vec4 or the scalar path, and on FamD with an
 * optional second kernel whose threads work on two patches. Create picks the path and sets up a
 * driver, the constructor works out what a patch brings, and Initialize builds the kernels and
 * packs the program last. Context, translator and payload layout all read the shared patch
 * description, so it has to be complete before a kernel is built and keep still until that is
 * done.
 */
#include "driver/domain_driver.h"

#include "device/compiler.h"
#include "driver/path_choice.h"
#include "driver/payload_layout.h"
#include "ir/program/scalar_contexts.h"
#include "ir/program/vec4_contexts.h"
#include "shader/domain_shader.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/domain/scalar_translator.h"
#include "translate/stage/domain/vec4_translator.h"

#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kThreadChannels = 8; // on both paths

} // namespace

CDomainCompileDriver::CDomainCompileDriver(CDomainShader& shader, const SVertexCompileState& state,
                                           bool isScalar)
    : CCompileDriver(shader),
      isScalar(isScalar), patch{.points = state.controlPoints ? state.controlPoints
                                                              : shader.properties->inputControlPoints,
                                .inputs = CountRegistersOf(*shader.program->extraInputs),
                                .constants = CountRegistersOf(*shader.properties->patchConstantSignature),
                                .indexesConstants = shader.properties->patchConstants->HasIndexing(),
                                .bringsConstants = shader.properties->patchConstants->GetCount() != 0},
      state_(state)
{
    constexpr uint32_t kMostPairs = 64; // of a payload
    // Decided in the body because it asks the finished patch. Points come into the payload
    // together or not at all: 32 points of two pairs fill the 64 by themselves, and one pair of
    // constants more keeps them out.
    patch.bringsPoints = patch.points * patch.PairsOfPoint() + patch.PairsOfConstants() <= kMostPairs;
}

RefPtr<CDomainCompileDriver> CDomainCompileDriver::Create(CDomainShader& shader,
                                                          const SVertexCompileState& state)
{
    SPathChoice choice = ChoosePath(shader);
    // Without threads for two patches, those for eight points of one come first.
    choice.startsScalar |= GenerationOf(shader.compiler->platform) == Generation::FamD &&
                           shader.compiler->flags.Has(Workaround::NoTwoKernelDomain);
    // A fresh driver for each path that is tried, so that findings and code of a failed one don't
    // reach the next.
    return CompileOnEitherPath(choice, [&](bool isScalar) {
        return Initialized(MakeRef<CDomainCompileDriver>(shader, state, isScalar));
    });
}

ErrorCode CDomainCompileDriver::Initialize()
{
    constexpr uint32_t kMostPoints = 32;
    if (patch.points > kMostPoints)
        return Refused();
    SKernelFigures figures;
    ErrorCode status = BuildKernel({.simdWidth = isScalar ? kThreadChannels : 0}, &figures);
    if (Ok(status) && isScalar && GenerationOf(compiler_.platform) == Generation::FamD &&
        !compiler_.flags.Has(Workaround::NoTwoKernelDomain))
        status = BuildSecondKernel(figures);
    return Ok(status) ? PackProgram() : status;
}

// It takes twice the registers for what belongs to a patch. The client does without it where they don't
// suffice.
ErrorCode CDomainCompileDriver::BuildSecondKernel(const SKernelFigures& first)
{
    constexpr uint32_t kMostRegisters = 110;
    // What the first kernel needed at its peak, plus the patch data once more. A peak of 90 with
    // 20 pairs makes 110 and goes on; with 21 there is no second kernel, which counts as success.
    if (first.pipeline.pressure + patch.DeliveredPairs() > kMostRegisters)
        return ErrorCode::Success;
    // The second layout puts the primitive id in front and writes payloadStart anew, but the
    // output record wants the value of the first kernel.
    const uint32_t start = payloadStart;
    // Changes what CreateContext and LayoutPayloadRegisters do during this build. It is taken back
    // even if the build fails, since the output record asks the patch for the lengths of a single
    // one.
    patch.isOneOfTwo = true;
    SKernelFigures figures;
    const ErrorCode status = BuildKernel(
        {.simdWidth = kThreadChannels, .variant = 1, .isRequired = false, .code = &secondCode}, &figures);
    patch.isOneOfTwo = false;
    payloadStart = start;
    return status;
}

// Clients that have the choice between two kernels measure all threads.
ErrorCode CDomainCompileDriver::JoinPlainKernel(CCompileDriver& plain)
{
    // With a second kernel at hand, the plain one is left out and nothing is joined.
    return secondCode.Count() != 0 ? ErrorCode::Success : CCompileDriver::JoinPlainKernel(plain);
}

RefPtr<CTranslationContext> CDomainCompileDriver::CreateContext()
{
    SRegisterCounts counts = CountRegisters();
    // Counted for the whole patch: four points with three inputs make twelve.
    counts.inputs = patch.points * (patch.isOneOfTwo ? patch.RowsOfPoint() : patch.inputs);
    if (isScalar)
        return CScalarDomainTranslationContext::Create(counts, patch.RegistersOfConstants());
    return CVec4DomainTranslationContext::Create(counts, patch.PairsOfConstants());
}

RefPtr<CILTranslator> CDomainCompileDriver::CreateTranslator(CTranslationContext& context)
{
    const STranslationSetup setup = DescribeTranslation(context, !isScalar, kThreadChannels);
    if (isScalar)
        return Initialized(MakeRef<CScalarDomainShaderTranslator>(setup, state_, patch));
    return Initialized(MakeRef<CVec4DomainShaderTranslator>(setup, state_, patch));
}

ErrorCode CDomainCompileDriver::LayoutPayloadRegisters(CTranslationContext& context,
                                                       CRegisterClasses* classes)
{
    constexpr PayloadKind kScalarHeader[] = {PayloadKind::ScalarDomainPointX, PayloadKind::ScalarDomainPointY,
                                             PayloadKind::ScalarDomainPointZ,
                                             PayloadKind::ScalarDomainOutputHandle};
    CPayloadLayout payload(context, program_);
    payload.Place({PayloadKind::ThreadHeader});
    if (patch.isOneOfTwo)
        payload.Place({PayloadKind::ScalarDomainPrimitiveId});
    if (!isScalar)
        payload.Place({PayloadKind::DomainHeader});
    for (const PayloadKind kind : kScalarHeader)
        if (isScalar)
            payload.Place({kind});
    // The fixed header ends here, and what follows is what the client has to supply. The output
    // record passes this register on, so an item placed above moves the start and one placed below
    // doesn't.
    payloadStart = context.registers.base;

    // Two planes share a register, so three planes take two.
    payload.PlaceDriverValues(isScalar ? PayloadKind::ScalarDomainClipPlanes : PayloadKind::DomainClipPlanes,
                              (std::popcount(state_.clipPlanes) + 1) / 2);
    payload.PlaceConstants(isScalar ? PayloadKind::ScalarDomainConstants : PayloadKind::DomainConstants);
    payload.PlacePreparedValues(shader_.bindings);
    for (uint32_t i = 0; i < patch.RegistersOfConstants() && patch.bringsConstants; ++i)
        payload.Place(
            {isScalar ? PayloadKind::ScalarDomainPatchConstants : PayloadKind::DomainPatchConstants, i});
    // The scalar path names point and register apart. The vec4 path numbers the pairs through the
    // patch: with two pairs a point, the second pair of point 3 is number 7.
    for (uint32_t point = 0; point < patch.DeliveredPoints(); ++point)
        for (uint32_t i = 0; i < patch.RegistersOfPoint(); ++i)
            payload.Place(
                isScalar ? SPayloadItem{PayloadKind::ScalarDomainControlPoint, point, i}
                         : SPayloadItem{PayloadKind::DomainControlPoint, point * patch.PairsOfPoint() + i});
    // Inputs are marked with all four channels, even if the points stay out of the payload.
    for (uint32_t reg = 0; reg < patch.inputs; ++reg)
        findings.MarkInput(reg, 0xF, 0);

    // The vertex header takes two rows, or four with clip distances. Five outputs with clip
    // distances make nine rows, hence five pairs.
    const uint32_t rows = program_.CountLeavingOutputs() + (program_.hasClipOutputs ? 4 : 2);
    entrySize = (rows + 1) / 2;
    return payload.Finish(classes);
}

} // namespace OXA
