// Arrays of temporaries at byte addresses: every component has an address of its own.
#include "il_instruction.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

#include <bit>

namespace OXA {
namespace {

// Messages serve four components. Those that the program leaves alone do the same as its first one.
IRValue InPlaceOfOthers(IRValue value, uint8_t mask)
{
    const auto first = static_cast<uint32_t>(std::countr_zero(mask));
    uint8_t swizzle = 0;
    for (uint32_t i = 0; i < kChannelCount; ++i)
        swizzle |= SwizzleComponent(value.swizzle, mask >> i & 1 ? i : first) << 2 * i;
    return value.Swizzled(swizzle);
}

} // namespace

// From bytes of the array to dwords of scratch memory, where each element of one object has that of the
// other beside it.
uint32_t CVec4Translator::LoadDwordAddresses(IL il, IR ir, uint8_t mask)
{
    const uint32_t address = AddressRegister(1), part = AddressRegister(0);
    const auto compute = [&](IROpcode opcode, uint32_t into, const IRValue& a, const IRValue& b) {
        ir.Op(opcode).Dst(into).Src(a).Src(b);
    };
    FetchSourceOperand(il, ir, 0);
    compute(IROpcode::Vec4ShiftRight, address,
            InPlaceOfOthers(SourceFor(IROpcode::Vec4ShiftRight, il, ir, 0), mask), IRValue::Immediate(2u));
    compute(IROpcode::Vec4And, part, address, IRValue::Immediate(3u));
    compute(IROpcode::Vec4ShiftLeft, address, address, IRValue::Immediate(1u));
    compute(IROpcode::Vec4AddS32, address, address, -IRValue(part));
    ir.Op(IROpcode::ChannelIndex).Dst(part);
    compute(IROpcode::Vec4And, part, part, IRValue::Immediate(kChannelCount));
    compute(IROpcode::Vec4AddS32, address, address, part);
    return address;
}

// Arrays whose addresses are known only at run time stay in memory.
IRValue CVec4Translator::FirstElement(IR ir, uint32_t array) const
{
    const SIndexedArray found = context.arrays.Get(array);
    if (found.registers == 0 || found.isInRegisters || setup.HasHalfRegisters())
        ir.Refuse();
    return IRValue::Immediate(found.scratchOffset);
}

void CVec4Translator::TranslateAddressedLoad(IL il, IR ir)
{
    const uint8_t mask = il.GetDestinationRegister(0).writeMask;
    const IRValue array = FirstElement(ir, il.GetSourceRegister(1).number);
    if (mask == 0)
        return;
    const uint32_t addresses = LoadDwordAddresses(il, ir, mask);
    ir.Op(IROpcode::ScratchScatteredRead)
        .Set(&CIRTransfer::writesBefore, stage.counters.indexedTemporaryWrites)
        .Dst(addresses)
        .Src(context.threadHeader())
        .Src(addresses)
        .Src(array);
    if (mask != kAllComponents)
        PrepareDestinationOperand(il, ir, 0);
    Compute(il, ir, IROpcode::Vec4Move).Src(addresses);
    StoreDestinationOperand(il, ir, 0);
}

void CVec4Translator::TranslateAddressedStore(IL il, IR ir)
{
    const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
    const uint8_t mask = destination.writeMask;
    const IRValue array = FirstElement(ir, destination.number);
    if (mask == 0)
        return;
    const uint32_t addresses = LoadDwordAddresses(il, ir, mask);
    const uint32_t value = AddressRegister(0);
    FetchSourceOperand(il, ir, 1);
    CIRStep move = ir.Op(IROpcode::Vec4Move);
    move.Dst({value, kAllComponents, destination.saturate ? IRDataType::F32 : IRDataType::None})
        .Src(InPlaceOfOthers(Source(il, 1), mask));
    if (move.Get())
        move.Get()->Destination(0).saturate = destination.saturate;
    ir.Op(IROpcode::ScratchScatteredWrite).Src(context.threadHeader()).Src(addresses).Src(value).Src(array);
    ++stage.counters.indexedTemporaryWrites;
}

} // namespace OXA
