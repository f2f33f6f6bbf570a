// Messages to memory. An object has its coordinates, its data and the answer as components of one value each.
#include "translate/common/memory_access.h"

#include "ir/classes/alu/field_write.h"
#include "ir/program/vec4_contexts.h"
#include "translate/common/buffers.h"
#include "translate/vec4/operands.h"

#include <span>

namespace OXA {
namespace {

// The first value goes to the first component of the mask, the next one to its next.
IRValue Gather(Vec4Operation& op, std::span<const IRValue> values, uint8_t mask)
{
    // A mask of yw with two values puts the first into y and the second into w. The loop ends when
    // the values or the components run out, and the rest stay empty.
    std::array<std::optional<IRValue>, kChannelCount> components;
    for (uint32_t c = 0, i = 0; c < kChannelCount && i < values.size(); ++c)
        if (mask >> c & 1)
            components[c] = values[i++];
    return PutTogether(op, components);
}

// Of buffers that are in no table.
uint32_t HeaderWithAddress(Vec4Operation& op, const SResourceBinding& address)
{
    constexpr SRegisterField kBase = {.dword = 5};
    const uint32_t base = op.NewValue(), empty = op.NewValue(), header = op.NewValue();
    // Clears the bits below the address unit, which works because the unit is a power of two. The
    // steps here ignore the channel mask, since the message needs its header whichever channels
    // are enabled.
    op.Op(IROpcode::Vec4And)
        .NoMask()
        .Dst(base)
        .Src(DwordOf(op, address.first, address.second))
        .Src(IRValue::Immediate(~(kAddressUnit - 1)));
    for (uint32_t part = 0; part < op.RegistersPerValue(); ++part)
        op.Op(IROpcode::Vec4Move)
            .NoMask()
            .Dst({empty + part, kAllComponents, IRDataType::U32})
            .Src(IRValue::Immediate(0u));
    // The field is written into a header that is one run of registers, so the zeroed parts are
    // joined first.
    op.JoinParts(empty);
    op.Op(IROpcode::FieldWriteRegister, {.registers = op.RegistersPerValue()})
        .NoMask()
        .Dst(header)
        .Src(empty)
        .Src(base)
        .Set(&CIRFieldWrite::field, kBase);
    return header;
}

// In components x and y.
IRValue WideAddress(Vec4Operation& op, const SResourceBinding& address, const IRValue& distance)
{
    // With two bits for each component, lowest first, 0x44 reads as xyxy and 0xEE as zwzw.
    constexpr uint8_t kFirst = 0x44, kSecond = 0xEE; // numbers of 64 bits in a register
    const uint32_t wide = op.NewValue(), sum = op.NewValue();
    // A 64-bit address fills either xy or zw of its register: dwords 0 and 4 of a binding lead to
    // xy, 2 and 6 to zw. It must therefore begin at an even dword.
    const bool isSecond = address.second % kChannelCount != 0;
    // The distance is widened first so that the sum can carry into the upper half: 0xFFFFFFF0 +
    // 0x20 has to become 0x100000010.
    op.Op(IROpcode::Vec4U32ToU64).Dst({wide, SShaderWriteMask::XY}).Src(distance.Channel(0));
    op.Op(IROpcode::Vec4AddU64)
        .Dst({sum, SShaderWriteMask::XY})
        .Src(IRValue(wide, kFirst))
        .Src(DwordOf(op, address.first, address.second).Swizzled(isSecond ? kSecond : kFirst));
    return sum;
}

} // namespace

// Empty if the resource has no index of its own, in which case the message gets no index source.
std::optional<uint32_t> LoadMemoryIndex(Vec4Operation& op, const MemoryOperand& memory)
{
    if (!memory.index)
        return {};
    const uint32_t index = op.NewValue();
    ReadTableIndex(op, memory.kind, *memory.index, index);
    return index;
}

// Splits the sources of the request into coordinates and data, gives each the form that the
// message expects, and then emits the message. Everything it reads is prepared before its step is
// begun, because steps stand in the order in which they are emitted.
void SendMemoryRequest(Vec4Operation& op, const MemoryOperand& memory, const MemoryRequest& request,
                       std::optional<uint32_t> predicate, uint32_t into)
{
    if (!op.ir || request.opcode == IROpcode::None)
        return op.Refuse();
    const SurfaceForm& form = SurfaceFormOf(request.opcode);
    const std::span<const IRValue> sources(request.sources, request.sourceCount);
    const uint32_t addresses = FormOf(form.address).sources;
    const bool isTyped = FormOf(form.address).isTyped;
    const bool hasWideAddress = form.address == SurfaceAddress::Address64;
    // The request must bring at least as many sources as the form has addresses. Those behind them
    // are data.
    const std::span<const IRValue> data = sources.subspan(addresses);
    // Three coordinates give the mask 0b111, that is xyz.
    const uint8_t coordinates = static_cast<uint8_t>((1 << addresses) - 1);
    const IRValue place = isTyped          ? Gather(op, sources.first(addresses), coordinates)
                          : hasWideAddress ? WideAddress(op, memory.address, sources[0])
                                           : IRValue(0);
    const bool writes = form.action == SurfaceAction::Write;
    const IRValue value = writes ? Gather(op, data, request.components) : IRValue(0);
    const std::optional<uint32_t> index = LoadMemoryIndex(op, memory);

    // The 64-bit form carries the address in its operand, so a header is made just for the other
    // forms of a buffer with an address.
    const bool hasHeader = memory.HasAddress() && !hasWideAddress;
    const uint32_t header = hasHeader ? HeaderWithAddress(op, memory.address) : 0;
    SurfaceAccess access = DescribeAccess(op.setup, op.il, memory, request);
    access.isPredicated = predicate.has_value();
    CIRStep step = op.Op(request.opcode, {.registers = op.RegistersPerValue(), .surface = &access});
    if (form.returns)
        step.Dst({into, request.components});
    // The sources follow in a fixed order: place, data, index, header. The place is one gathered
    // value for typed and 64-bit forms, and otherwise one source for each address.
    const bool isOne = isTyped || hasWideAddress;
    if (isOne)
        step.Src(place);
    for (uint32_t i = 0; i < addresses && !isOne; ++i)
        step.Src(sources[i].Channel(0));
    if (writes)
        step.Src(value);
    // Data of requests that do not write, such as operands of an atomic operation, stay separate
    // sources. Written data went in above as one value.
    for (uint32_t i = 0; i < data.size() && !writes; ++i)
        step.Src(data[i].Channel(0));
    // One element is read, so a single index serves the whole message.
    if (index)
        step.Src(IRValue(*index).Element(0));
    if (hasHeader)
        step.Src(header);
    if (predicate) {
        const SShaderSourceRegisterToken& flag = op.il.GetPredicateRegister();
        if (flag.number != 0)
            op.Refuse();
        // The predicate register is read directly, and one component of it decides for the
        // message.
        step.Predicate(IRValue(op.context.predicate(), flag.Swizzle()).Channel(*predicate), flag.negate);
    }
    // The answer arrives as one run, while later steps expect separate parts.
    if (form.returns)
        op.SplitParts(into);
}

} // namespace OXA
