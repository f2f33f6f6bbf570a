// What a compute thread brings: the registers that are filled when it starts.
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/compute_shader.h"
#include "translate/payload_registers.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/translator.h"

#include <iterator>

namespace OXA {

// All parts of a number get their registers in one go, so that the first names it.
uint32_t CComputeShaderTranslator::NumberRegister(LaneNumber number, uint32_t half)
{
    const uint32_t mapped = context_.MapHalf(half), dimension = static_cast<uint32_t>(number);
    const auto reg = [&](uint32_t part) {
        return number == LaneNumber::Index ? context_.localIndex(mapped, part)
                                           : context_.localId(dimension, mapped, part);
    };
    const uint32_t first = reg(0);
    for (uint32_t part = 1; part < context_.registersPerValue; ++part)
        reg(part);
    return first;
}

ErrorCode CComputeShaderTranslator::DeclarePayloadRegisters()
{
    ErrorCode status = ErrorCode::Success;
    context_.DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, context_.threadHeader());
    Merge(status, DeclarePreparedRegisters(context_, GetInputDescriptor(), false));
    if (properties_.groupCount != 0)
        context_.DeclareSpecialRegister(status, {PayloadKind::ComputeGroupCount}, context_.groupCount());
    DeclareScalarConstants(status, context_, *setup.program->constantRegisters,
                           PayloadKind::ComputeConstants);

    const uint32_t lanes = scalar_->DispatchedChannels();
    numbers_.ForEachRun(lanes, [&](uint32_t first, uint32_t numbers, uint32_t half, uint32_t registers) {
        const bool isPacked = numbers_.IsPacked(first, lanes);
        const uint32_t reg =
            isPacked ? context_.translated.Take(registers) : NumberRegister(numbers_[first], half);
        if (isPacked && packedCount_ < std::size(packed_))
            packed_[packedCount_++] = {first, numbers, half, reg};
        context_.DeclareSpecialRegister(status, ItemOf(numbers_[first], half), reg, registers);
    });
    return status;
}

} // namespace OXA
