#include "driver/geometry_driver.h"

#include "device/compiler.h"
#include "driver/payload_layout.h"
#include "ir/program/scalar_contexts.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/geometry/scalar_translator.h"
#include "translate/stage/geometry/translator.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {
namespace {

constexpr uint32_t kThreadChannels = 8; // of a thread, on both paths

// How the payload calls what it brings.
struct PayloadNames
{
    PayloadKind primitiveId;
    PayloadKind clipPlanes;
    PayloadKind constants;
    PayloadKind inputs;
};
constexpr PayloadNames kVec4Names = {PayloadKind::GeometryPrimitiveId, PayloadKind::GeometryClipPlanes,
                                     PayloadKind::GeometryConstants, PayloadKind::GeometryInput};
constexpr PayloadNames kScalarNames = {
    PayloadKind::ScalarGeometryPrimitiveId, PayloadKind::ScalarGeometryClipPlanes,
    PayloadKind::ScalarGeometryConstants, PayloadKind::ScalarGeometryInput};

} // namespace

CGeometryCompileDriver::CGeometryCompileDriver(CGeometryShader& shader, const SVertexCompileState& state)
    : CCompileDriver(shader), geometryShader_(shader), state_(state),
      isScalar_(GenerationOf(shader.compiler->platform) >= Generation::FamC)
{
}

RefPtr<CGeometryCompileDriver> CGeometryCompileDriver::Create(CGeometryShader& shader,
                                                              const SVertexCompileState& state)
{
    return Initialized(MakeRef<CGeometryCompileDriver>(shader, state));
}

ErrorCode CGeometryCompileDriver::Initialize()
{
    constexpr uint32_t kMostInputRegisters = 96; // of a payload
    ErrorCode status = geometryShader_.AnalyseEmits(dispatch.emits);
    dispatch.vertices = geometryShader_.VerticesOfInput();
    dispatch.sharesPrimitive = geometryShader_.properties->invocations > 1;
    dispatch.rotatesInputs = geometryShader_.RotatesInputs();
    dispatch.hasAdjacency =
        geometryShader_.properties->inputPrimitive == GSHADER_INPUT_PRIMITIVE_TYPE::TriangleAdjacency;
    const uint32_t inputs = (program_.inputs->GetCount() + 1) & ~1u;
    const uint32_t registers =
        dispatch.sharesPrimitive ? inputs / 2 : inputs * (isScalar_ ? kChannelCount : 1);
    dispatch.pullsInputs = dispatch.vertices * registers > kMostInputRegisters;
    if (!isScalar_ && (dispatch.pullsInputs || NeedsThreadOfItsOwn()))
        return ErrorCode::Failure;
    SKernelFigures figures;
    if (Ok(status))
        status = BuildKernel({.simdWidth = isScalar_ ? kThreadChannels : 0}, &figures);
    isSingleBlock = figures.isSingleBlock;
    if (Ok(status) && !isScalar_ && compiler_.client != COMPILER_CLIENT_TYPE::OpenGL)
        status = BuildFirstProgram();
    if (Ok(status))
        status = program_.mainProgram->Pack();
    return Ok(status) ? program_.PackFunctions() : status;
}

// There are no kernels for one primitive, nor for two that fetch their inputs, yet.
bool CGeometryCompileDriver::NeedsThreadOfItsOwn() const
{
    constexpr uint32_t kMostVertices = 16;
    return dispatch.vertices > kMostVertices ||
           (program_.usesPrimitiveId && compiler_.flags.Has(Workaround::SingleObjectForPrimitiveId)) ||
           (dispatch.hasAdjacency && compiler_.flags.Has(Workaround::SingleAdjacencyPrimitive));
}

ErrorCode CGeometryCompileDriver::BuildFirstProgram()
{
    const uint32_t rows = rowsOfVertex;
    dispatch.leavesOutPosition = true;
    const ErrorCode status = BuildKernel({.variant = 1, .code = &firstCode});
    dispatch.leavesOutPosition = false;
    firstRowsOfVertex = std::exchange(rowsOfVertex, rows);
    return status;
}

RefPtr<CTranslationContext> CGeometryCompileDriver::CreateContext()
{
    if (isScalar_)
        return CScalarGeometryTranslationContext::Create(CountRegisters(), dispatch.vertices,
                                                         dispatch.HandleRegisters());
    return CGeometryTranslationContext::Create({.counts = CountRegisters(),
                                                .vertices = dispatch.vertices,
                                                .dispatch = dispatch.sharesPrimitive
                                                                ? GeometryDispatch::TwoInstances
                                                                : GeometryDispatch::TwoPrimitives});
}

template <class Translator>
RefPtr<CILTranslator> CGeometryCompileDriver::CreateTranslatorOf(CTranslationContext& context)
{
    RefPtr<Translator> translator =
        Translator::Create(DescribeTranslation(context, !isScalar_, kThreadChannels), state_, dispatch);
    if (translator)
        rowsOfVertex = translator->RowsOfVertex();
    return translator;
}

RefPtr<CILTranslator> CGeometryCompileDriver::CreateTranslator(CTranslationContext& context)
{
    return isScalar_ ? CreateTranslatorOf<CScalarGeometryShaderTranslator>(context)
                     : CreateTranslatorOf<CGeometryShaderTranslator>(context);
}

ErrorCode CGeometryCompileDriver::LayoutPayloadRegisters(CTranslationContext& context,
                                                         CRegisterClasses* classes)
{
    const PayloadNames& names = isScalar_ ? kScalarNames : kVec4Names;
    CPayloadLayout payload(context, program_);
    payload.Place({PayloadKind::ThreadHeader});
    if (isScalar_)
        payload.Place({PayloadKind::ScalarGeometryOutputHandle});
    if (dispatch.BringsPrimitiveId(program_))
        payload.Place({names.primitiveId});
    for (uint32_t i = 0; i < dispatch.HandleRegisters(); ++i)
        payload.Place({PayloadKind::ScalarGeometryInputHandle, i});
    payloadStart = context.registers.base;

    payload.PlaceDriverValues(names.clipPlanes, (std::popcount(state_.clipPlanes) + 1) / 2);
    payload.PlaceConstants(names.constants);
    payload.PlacePreparedValues(shader_.bindings, false);
    PlaceInputs(payload);
    return payload.Finish(classes);
}

// The hardware delivers pairs of inputs, and at least one for each vertex. Objects that share a primitive
// have one pair in a register; others have a register for each input, or for each of its components.
void CGeometryCompileDriver::PlaceInputs(CPayloadLayout& payload)
{
    constexpr uint32_t kAllChannels = 0xF;
    const CShaderInputDecl& inputs = *program_.inputs;
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        if (inputs.IsDeclared(reg))
            findings.MarkInput(reg, kAllChannels, 0);
    const uint32_t pairs = std::max((inputs.GetCount() + 1) / 2, 1u);
    inputReadLength = dispatch.pullsInputs ? 0 : pairs;
    const uint32_t ofInput = isScalar_ ? kChannelCount : 1;
    const uint32_t declared =
        dispatch.sharesPrimitive ? (inputs.GetCount() + 1) / 2 : ofInput * inputs.GetCount();
    const uint32_t delivered = dispatch.sharesPrimitive ? pairs : 2 * ofInput * pairs;
    // On the vec4 path the places of a vertex are counted with those that stay empty.
    uint32_t place = 0;
    for (uint32_t vertex = 0; vertex < dispatch.vertices && !dispatch.pullsInputs; ++vertex) {
        for (uint32_t i = 0; i < declared; ++i)
            payload.Place({isScalar_ ? kScalarNames.inputs : kVec4Names.inputs, vertex, place++});
        payload.Skip(delivered - declared);
        place += isScalar_ ? 0 : delivered - declared;
    }
}

} // namespace OXA
