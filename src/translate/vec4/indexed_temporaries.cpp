// Arrays of temporaries at byte addresses: every component has an address of its own.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/vec4_contexts.h"
#include "translate/translator.h"
#include "translate/vec4/handlers.h"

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

// Source 0, which has been fetched, from bytes of the array to dwords of scratch memory. There each element
// of one object has that of the other beside it, if the kernel has two.
uint32_t LoadDwordAddresses(Vec4Operation& op, uint8_t mask, const SIndexedArray& array)
{
    const uint32_t address = op.Scratch(1), part = op.Scratch(0);
    const auto compute = [&](IROpcode opcode, uint32_t into, const IRValue& a, const IRValue& b) {
        op.Op(opcode).Dst(into).Src(a).Src(b);
    };
    compute(IROpcode::Vec4ShiftRight, address,
            InPlaceOfOthers(op.SourceFor(IROpcode::Vec4ShiftRight, 0), mask), IRValue::Immediate(2u));
    compute(IROpcode::Vec4MinimumU32, address, address,
            IRValue::Immediate(kChannelCount * array.registers - 1)); // nothing belongs to it behind that
    if (op.setup.HasHalfRegisters())
        return address;
    compute(IROpcode::Vec4And, part, address, IRValue::Immediate(3u));
    compute(IROpcode::Vec4ShiftLeft, address, address, IRValue::Immediate(1u));
    compute(IROpcode::Vec4AddS32, address, address, -IRValue(part));
    op.Op(IROpcode::ChannelIndex).Dst(part);
    compute(IROpcode::Vec4And, part, part, IRValue::Immediate(kChannelCount));
    compute(IROpcode::Vec4AddS32, address, address, part);
    return address;
}

// Arrays whose addresses are known only at run time stay in memory.
SIndexedArray FindArray(Vec4Operation& op, uint32_t array)
{
    const SIndexedArray found = op.context.arrays.Get(array);
    if (found.registers == 0 || found.isInRegisters)
        op.Refuse();
    return found;
}

void ReadElements(Vec4Operation& op, uint32_t into, uint32_t addresses, const SIndexedArray& array)
{
    op.JoinParts(addresses);
    op.Op(IROpcode::ScratchScatteredRead, {.registers = op.RegistersPerValue()})
        .Set(&CIRTransfer::access, {.writesBefore = op.stage.counters.indexedTemporaryWrites})
        .Dst(into)
        .Src(op.context.threadHeader())
        .Src(addresses)
        .Src(IRValue::Immediate(array.scratchOffset));
    op.SplitParts(into);
}

} // namespace

void TranslateAddressedLoad(Vec4Operation& op)
{
    const uint8_t mask = op.il.GetDestinationRegister(0).writeMask;
    const SIndexedArray array = FindArray(op, op.il.GetSourceRegister(1).number);
    if (mask == 0)
        return;
    op.Fetch(1, kAllComponents);
    const uint32_t addresses = LoadDwordAddresses(op, mask, array);
    ReadElements(op, addresses, addresses, array);
    op.Compute(IROpcode::Vec4Move).Src(addresses);
    op.Store();
}

void TranslateAddressedStore(Vec4Operation& op)
{
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    const uint8_t mask = destination.writeMask;
    const SIndexedArray array = FindArray(op, destination.number);
    if (mask == 0)
        return;
    op.FetchSource(0);
    op.FetchSource(1);
    const uint32_t addresses = LoadDwordAddresses(op, mask, array);
    const uint32_t value = op.ResultTemporary();
    if (op.il.GetHeader().hasPredicate) { // the message knows none, so it writes the old value again
        ReadElements(op, value, addresses, array);
        op.LoadPredicate();
    }
    op.Compute(IROpcode::Vec4Move, destination.saturate ? IRDataType::F32 : IRDataType::None)
        .Src(op.Source(1));
    if (mask != kAllComponents)
        op.Op(IROpcode::Vec4Move).Dst(value).Src(InPlaceOfOthers(value, mask));
    op.JoinParts(addresses);
    op.JoinParts(value);
    op.Op(IROpcode::ScratchScatteredWrite, {.registers = op.RegistersPerValue()})
        .Src(op.context.threadHeader())
        .Src(addresses)
        .Src(value)
        .Src(IRValue::Immediate(array.scratchOffset));
    ++op.stage.counters.indexedTemporaryWrites;
}

} // namespace OXA
