// What a pixel thread brings: the registers that are filled when it starts.
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_payload.h"
#include "translate/payload_registers.h"
#include "translate/stage/pixel/translator.h"

namespace OXA {
namespace {

// All parts of a value get their numbers in one go, so that the first names it.
template <class Table, class... Place>
uint32_t FirstOf(Table& table, uint32_t parts, Place... place)
{
    const uint32_t first = table(place..., 0u);
    for (uint32_t i = 1; i < parts; ++i)
        table(place..., i);
    return first;
}

bool IsPairDeclared(const CShaderInputDecl& inputs, uint32_t reg, uint32_t pair)
{
    return inputs.IsDeclared(reg) && (static_cast<uint32_t>(inputs.GetMask(reg)) >> 2 * pair & 0b11) != 0;
}

} // namespace

uint32_t CPixelShaderTranslator::PayloadRegister(PayloadKind kind, uint32_t half)
{
    const uint32_t parts = context_.registersPerValue;
    switch (kind) {
    case PayloadKind::PixelHeader:
        return context_.pixelHeader(half);
    case PayloadKind::SourceDepth:
        return FirstOf(context_.sourceDepth, parts, half);
    case PayloadKind::SourceW:
        return FirstOf(context_.sourceW, parts, half);
    case PayloadKind::PositionOffset:
        return context_.positionOffset(half);
    case PayloadKind::SampleCoverage:
        return FirstOf(context_.sampleCoverage, parts, half);
    default:
        break;
    }
    if (payload_.IsPrepared(kind))
        return kind == PayloadKind::SampleInfo ? context_.prepared12() : context_.prepared18();
    const auto number = static_cast<uint32_t>(kind);
    if (number >= SPixelPayload::kFirstSingle)
        return context_.singleValues(number - SPixelPayload::kFirstSingle);
    if (IsInPhase())
        return sampleWeights_[number - SPixelPayload::kFirstBarycentrics][half];
    return FirstOf(context_.barycentrics, 2 * parts, number - SPixelPayload::kFirstBarycentrics, half);
}

ErrorCode CPixelShaderTranslator::DeclarePayloadRegisters()
{
    const SShaderILState& program = *setup.program;
    ErrorCode status = ErrorCode::Success;
    const auto declare = [&](const SPayloadItem& item, uint32_t reg, uint32_t span = 1) {
        context_.DeclareSpecialRegister(status, item, reg, span);
    };
    declare({PayloadKind::ThreadHeader}, context_.threadHeader());
    payload_.ForEachHardwareValue(context_.halves, context_.registersPerValue,
                                  [&](PayloadKind kind, uint32_t half, uint32_t registers) {
                                      declare({kind, half}, PayloadRegister(kind, half), registers);
                                  });
    payload_.ForEachSingleValue([&](PayloadKind kind) { declare({kind}, PayloadRegister(kind, 0)); });

    DeclareScalarConstants(status, context_, *program.constantRegisters, PayloadKind::PixelConstants);
    Merge(status, DeclarePreparedRegisters(context_, GetInputDescriptor(), false));

    const CShaderInputDecl& inputs = *program.inputs;
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        for (uint32_t pair = 0; pair < 2 && NeedsAttribute(shader_, reg); ++pair)
            if (IsPairDeclared(inputs, reg, pair))
                declare({PayloadKind::PixelAttribute, reg, 2 * pair}, context_.attributeSetup(reg, pair));
    if (state_.fog.ReadsInput() && !IsPairDeclared(inputs, state_.fog.input, state_.fog.channel / 2)) {
        const uint32_t pair = state_.fog.channel / 2;
        declare({PayloadKind::PixelAttribute, state_.fog.input, 2 * pair},
                context_.attributeSetup(state_.fog.input, pair));
    }
    return status;
}

} // namespace OXA
