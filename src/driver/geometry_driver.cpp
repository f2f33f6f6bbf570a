#include "driver/geometry_driver.h"

#include "device/compiler.h"
#include "driver/payload_layout.h"
#include "ir/program/scalar_contexts.h"
#include "shader/vertex_compile_state.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kMostInputRegisters = 96; // of a payload
constexpr uint32_t kObjects = 8;             // of a thread

} // namespace

CGeometryCompileDriver::CGeometryCompileDriver(CGeometryShader& shader, const SVertexCompileState& state)
    : CCompileDriver(shader), geometryShader_(shader), state_(state)
{
}

RefPtr<CGeometryCompileDriver> CGeometryCompileDriver::Create(CGeometryShader& shader,
                                                              const SVertexCompileState& state)
{
    return Initialized(MakeRef<CGeometryCompileDriver>(shader, state));
}

ErrorCode CGeometryCompileDriver::Initialize()
{
    ErrorCode status = geometryShader_.AnalyseEmits(dispatch.emits);
    dispatch.vertices = geometryShader_.VerticesOfInput();
    dispatch.sharesPrimitive = geometryShader_.properties->invocations > 1;
    dispatch.rotatesInputs = geometryShader_.RotatesInputs();
    dispatch.hasAdjacency =
        geometryShader_.properties->inputPrimitive == GSHADER_INPUT_PRIMITIVE_TYPE::TriangleAdjacency;
    uint32_t registers = kChannelCount * ((program_.inputs->GetCount() + 1) & ~1u);
    if (dispatch.sharesPrimitive)
        registers /= kObjects;
    dispatch.pullsInputs = dispatch.vertices * registers > kMostInputRegisters;
    if (Ok(status))
        status = BuildKernel({.simdWidth = kObjects});
    if (Ok(status))
        status = program_.mainProgram->Pack();
    return Ok(status) ? program_.PackFunctions() : status;
}

RefPtr<CTranslationContext> CGeometryCompileDriver::CreateContext()
{
    return CScalarGeometryTranslationContext::Create(CountRegisters(), dispatch.vertices,
                                                     dispatch.HandleRegisters());
}

RefPtr<CILTranslator> CGeometryCompileDriver::CreateTranslator(CTranslationContext& context)
{
    RefPtr<CScalarGeometryShaderTranslator> translator = CScalarGeometryShaderTranslator::Create(
        DescribeTranslation(context, false, kObjects), state_, dispatch);
    if (translator)
        rowsOfVertex = translator->RowsOfVertex();
    return translator;
}

ErrorCode CGeometryCompileDriver::LayoutPayloadRegisters(CTranslationContext& context,
                                                         CRegisterClasses* classes)
{
    CPayloadLayout payload(context, program_);
    payload.Place({PayloadKind::ThreadHeader});
    payload.Place({PayloadKind::ScalarGeometryOutputHandle});
    if (dispatch.BringsPrimitiveId(program_))
        payload.Place({PayloadKind::ScalarGeometryPrimitiveId});
    for (uint32_t i = 0; i < dispatch.HandleRegisters(); ++i)
        payload.Place({PayloadKind::ScalarGeometryInputHandle, i});
    payloadStart = context.registers.base;

    payload.PlaceDriverValues(PayloadKind::ScalarGeometryClipPlanes,
                              (std::popcount(state_.clipPlanes) + 1) / 2);
    payload.PlaceConstants(PayloadKind::ScalarGeometryConstants);
    payload.PlacePreparedValues(shader_.bindings, false);
    PlaceInputs(payload);
    return payload.Finish(classes);
}

// The hardware delivers pairs of inputs, and at least one for each vertex.
void CGeometryCompileDriver::PlaceInputs(CPayloadLayout& payload)
{
    constexpr uint32_t kAllChannels = 0xF;
    const CShaderInputDecl& inputs = *program_.inputs;
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        if (inputs.IsDeclared(reg))
            findings.MarkInput(reg, kAllChannels, 0);
    const uint32_t pairs = std::max((inputs.GetCount() + 1) / 2, 1u);
    inputReadLength = dispatch.pullsInputs ? 0 : pairs;
    const uint32_t declared =
        dispatch.sharesPrimitive ? (inputs.GetCount() + 1) / 2 : kChannelCount * inputs.GetCount();
    const uint32_t delivered = dispatch.sharesPrimitive ? pairs : 2 * kChannelCount * pairs;
    uint32_t place = 0;
    for (uint32_t vertex = 0; vertex < dispatch.vertices && !dispatch.pullsInputs; ++vertex) {
        for (uint32_t i = 0; i < declared; ++i)
            payload.Place({PayloadKind::ScalarGeometryInput, vertex, place++});
        payload.Skip(delivered - declared);
    }
}

} // namespace OXA
