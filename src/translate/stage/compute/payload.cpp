// What a compute thread brings: the registers that are filled when it starts.
#include "il/il_state.h"
#include "ir/program/scalar_contexts.h"
#include "shader/compute_shader.h"
#include "translate/payload_registers.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/translator.h"

#include <iterator>

namespace OXA {
namespace {

// Keeps a place in two halves, the register and the element within it, both under the number of
// the resource. A reader needs the two together, as several addresses can share a register.
void Note(SBufferAddresses& addresses, uint32_t number, const SRegisterPart& place)
{
    addresses.registers.Set(place.reg, number);
    addresses.offsets[number] = place.element;
}

} // namespace

// Buffers and windows begin at multiples of four, and so do variables that ask for it. Others may lie
// anywhere behind them.
bool CComputeShaderTranslator::IsAligned(const SRuntimeValue& value) const
{
    const uint32_t alignment = properties_.sharedMemory->GetAlignment(value.number);
    // Zero is tested by itself because 0 % 4 is 0 too and would pass for aligned. A shared
    // variable with 8 passes, one with 6 or 0 does not.
    return value.what != RuntimeValue::SharedVariable || (alignment != 0 && alignment % 4 == 0);
}

void CComputeShaderTranslator::DeclareRuntimeValues(ErrorCode& status)
{
    // Both outlive a turn of the loop: values after one that opens a register lie in that same
    // register. The order of runtimeValues_ therefore matters.
    uint32_t reg = 0;
    CIRPayloadDeclaration* declared = nullptr;
    for (const SRuntimeValue& value : runtimeValues_) {
        if (value.opensRegister) {
            reg = context_.translated.Take(1);
            declared = context_.DeclareSpecialRegister(status, value.item, reg);
        }
        // One bit for each dword that has a multiple of four. Aligned values in dwords 0 and 2
        // give 0b101. Without a declaration the places are still noted below.
        if (declared && IsAligned(value))
            declared->multiples |= 1 << value.dword;
        const SRegisterPart place = {reg, value.dword};
        switch (value.what) {
        case RuntimeValue::UAV:
            Note(context_.unorderedAccessViews, value.number, place);
            break;
        case RuntimeValue::Resource:
            Note(context_.resources, value.number, place);
            break;
        case RuntimeValue::ConstantBuffer:
            Note(context_.constantBuffers, value.number, place);
            break;
        case RuntimeValue::SharedVariable:
            Note(context_.sharedVariables, value.number, place);
            break;
        case RuntimeValue::Window:
            windows_[value.number] = place;
            break;
        }
    }
}

// All parts of a number get their registers in one go, so that the first names it.
uint32_t CComputeShaderTranslator::NumberRegister(LaneNumber number, uint32_t half)
{
    const uint32_t dimension = static_cast<uint32_t>(number);
    const auto reg = [&](uint32_t part) {
        return number == LaneNumber::Index ? context_.localIndex(half, part)
                                           : context_.localId(dimension, half, part);
    };
    const uint32_t first = reg(0);
    // Called only so that the other parts get their registers now. With two registers for a value
    // this asks for part 1 right after part 0.
    for (uint32_t part = 1; part < context_.registersPerValue; ++part)
        reg(part);
    return first;
}

ErrorCode CComputeShaderTranslator::DeclarePayloadRegisters()
{
    // Errors gather here while the declarations go on, and the caller gets them at the end.
    ErrorCode status = ErrorCode::Success;
    context_.DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, context_.threadHeader());
    Merge(status, DeclarePreparedRegisters(context_, GetInputDescriptor(), false));
    if (setup.client == COMPILER_CLIENT_TYPE::OpenCL) {
        context_.DeclareSpecialRegister(status, {PayloadKind::ComputeDispatch}, context_.dispatch());
        DeclareRuntimeValues(status);
    }
    if (properties_.groupCount != 0)
        context_.DeclareSpecialRegister(status, {PayloadKind::ComputeGroupCount}, context_.groupCount());
    DeclareScalarConstants(status, context_, *setup.program->constantRegisters,
                           PayloadKind::ComputeConstants);

    const uint32_t lanes = scalar_->DispatchedChannels();
    numbers_.ForEachRun(lanes, [&](uint32_t first, uint32_t numbers, uint32_t half, uint32_t registers) {
        const bool isPacked = numbers_.IsPacked(first, lanes);
        // Packed words go to fresh registers, since the number's own register is to have the 32
        // bits that WidenNumbers makes from them. Wide numbers arrive where they are read.
        const uint32_t reg =
            isPacked ? context_.translated.Take(registers) : NumberRegister(numbers_[first], half);
        // Noted for WidenNumbers and PackedRegister, which know of packed numbers only through
        // this list.
        if (isPacked && packedCount_ < std::size(packed_))
            packed_[packedCount_++] = {first, numbers, half, reg};
        if (CIRPayloadDeclaration* const declared =
                context_.DeclareSpecialRegister(status, ItemOf(numbers_[first], half), reg, registers))
            declared->holdsSeveral = numbers > 1;
    });
    return status;
}

} // namespace OXA
