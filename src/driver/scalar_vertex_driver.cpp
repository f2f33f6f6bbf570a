#include "driver/scalar_vertex_driver.h"

#include "device/compiler.h"
#include "driver/payload_layout.h"
#include "ir/program/scalar_contexts.h"
#include "shader/shader.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/vertex/scalar_translator.h"

#include <bit>

namespace OXA {

RefPtr<CTranslationContext> CScalarVertexCompileDriver::CreateContext()
{
    return CScalarVertexTranslationContext::Create(CountRegisters());
}

RefPtr<CILTranslator> CScalarVertexCompileDriver::CreateTranslator(CTranslationContext& context)
{
    RefPtr<CScalarVertexShaderTranslator> translator =
        Initialized(MakeRef<CScalarVertexShaderTranslator>(DescribeTranslation(context, false, 8), state_));
    rows_ = translator ? translator->CountRows() : 0;
    freeRows_ = translator ? translator->RowsBehindHeader() : 0;
    return translator;
}

ErrorCode CScalarVertexCompileDriver::LayoutPayloadRegisters(CTranslationContext& context,
                                                             CRegisterClasses* classes)
{
    constexpr uint32_t kHeaderRows = 2, kDistanceRows = 2;
    constexpr uint32_t kMatrixRegisters = 2;
    constexpr uint32_t kChannelsInPair = 8; // of registers, as the entry counts them

    CPayloadLayout payload(context, program_);
    payload.Place({PayloadKind::ThreadHeader});
    payload.Place({PayloadKind::ScalarVertexOutputHandle});
    payloadStart = context.registers.base;

    payload.PlaceDriverValues(PayloadKind::ScalarVertexClipPlanes,
                              (std::popcount(state_.clipPlanes) + 1) / 2);
    payload.PlaceDriverValues(PayloadKind::ScalarVertexMarkedInput,
                              state_.addsVertexId && program_.vertexId.isDeclared);
    payload.PlaceDriverValues(PayloadKind::ScalarVertexTransform,
                              state_.transformsPosition ? kMatrixRegisters : 0);
    payload.PlaceDriverValues(PayloadKind::ScalarVertexPlanePosition,
                              state_.transformsForPlanes ? kMatrixRegisters : 0);
    payload.PlaceConstants(PayloadKind::ScalarVertexConstants);
    payload.PlacePreparedValues(shader_.bindings);

    const uint32_t channels = PlaceInputs(context, payload);
    const uint32_t inputPairs = (channels + kChannelsInPair - 1) / kChannelsInPair;
    fetchesInputs = program_.inputs->GetCount() > CScalarVertexShaderTranslator::kMostInputsInPayload;
    inputReadLength = fetchesInputs ? 0 : inputPairs;
    const uint32_t headerRows = kHeaderRows + (program_.hasClipOutputs ? kDistanceRows : 0);
    headerPairs = (headerRows + freeRows_) / 2;
    outputPairs = (rows_ - headerRows + 1) / 2;
    entrySize = std::max(headerPairs + outputPairs, inputPairs);
    return payload.Finish(classes);
}

// Returns the channels that the entry of a vertex has.
uint32_t CScalarVertexCompileDriver::PlaceInputs(CTranslationContext& context, CPayloadLayout& payload)
{
    MarkDeclaredInputs(context, findings);
    const CShaderInputDecl& declared = *program_.inputs;
    const bool isInPayload = declared.GetCount() <= CScalarVertexShaderTranslator::kMostInputsInPayload;
    const bool leavesOut = options_[CompileOption::PruneInputs] && isInPayload;
    const bool leavesOutChannels = options_[CompileOption::PruneInputChannels] && isInPayload;
    uint32_t channels = 0;
    for (uint32_t reg = 0; reg <= declared.GetMaxNumber(); ++reg) {
        if (!declared.IsDeclared(reg) || (leavesOut && !findings.ReadsInput(reg)))
            continue;
        for (uint32_t channel = 0; channel < kChannelCount; ++channel) {
            const bool isRead = reg >= SCompileFindings::kInputs || ArrivesWhole(declared, reg) ||
                                (findings.inputChannels[channel] >> reg & 1) != 0;
            if (leavesOutChannels && !isRead)
                continue;
            ++channels;
            if (isInPayload)
                payload.Place({PayloadKind::ScalarVertexInput, reg, channel});
        }
        if (!leavesOutChannels)
            findings.MarkInput(reg, 0xF, 0);
    }
    return channels;
}

} // namespace OXA
