// Blocks of memory that all lanes access together. Each has as many elements as lanes for every value; rows
// of a texture lie one below the other, and runs of a buffer one behind the other. The address is that of
// lane 0.
#include "il/opcode_table.h"
#include "ir/classes/message/block_transfer.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/memory_access.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/pointers.h"
#include "translate/stage/compute/translator.h"

#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kMostValues = 8;

// Values up to the last one that the program names. Those behind the fourth have an operand of their own.
uint32_t CountValues(ScalarOperation& op, uint32_t mask, uint32_t furtherMask)
{
    const uint32_t count =
        furtherMask != 0 ? kChannelCount + std::bit_width(furtherMask) : std::bit_width(mask);
    if (count == 0 || op.HalfCount() != 1 || op.il.GetHeader().hasPredicate)
        op.Refuse();
    return count;
}

uint32_t CountRead(ScalarOperation& op)
{
    const bool isWide = GetOpcodeNumDestinations(op.il.GetHeader()) == 2;
    return CountValues(op, op.il.GetDestinationRegister(0).writeMask,
                       isWide && op.IsWanted(1) ? op.il.GetDestinationRegister(1).writeMask : 0);
}

uint32_t CountWritten(ScalarOperation& op)
{
    const uint32_t mask = op.il.GetDestinationRegister(0).writeMask;
    return op.SourceCount() == 3 ? CountValues(op, kAllComponents, mask) : CountValues(op, mask, 0);
}

uint32_t ResultOf(ScalarOperation& op, uint32_t value)
{
    return op.RegisterOf(op.ResultTemporary(value / kChannelCount), value % kChannelCount, 0);
}

void StoreValues(ScalarOperation& op, uint32_t count)
{
    for (uint32_t i = 0; i < (count + kChannelCount - 1) / kChannelCount; ++i)
        if (op.IsWanted(i))
            op.Store(i);
}

struct BlockData
{
    uint32_t registers[kMostValues];

    BlockData(ScalarOperation& op, uint32_t count)
    {
        IRValue values[2] = {ReadMemorySource(op, 1, kAllComponents), 0};
        if (count > kChannelCount)
            values[1] = ReadMemorySource(op, 2, kAllComponents);
        for (uint32_t i = 0; i < kMostValues; ++i) {
            const IRValue& value = values[i / kChannelCount];
            registers[i] = op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, i % kChannelCount), 0);
        }
    }
};

// --- Buffers

struct BufferBlock
{
    PointedPlace place;
    uint32_t address; // its register

    BufferBlock(ScalarOperation& op, ILRegister memory, bool isRead)
        : place(FindPlace(op, memory, ReadMemorySource(op, 0, SShaderWriteMask::XY), isRead))
    {
        if (memory != ILRegister::UAV && memory != ILRegister::Resource &&
            memory != ILRegister::ConstantBuffer)
            op.Refuse();
        address = op.RegisterOf(place.address.reg, SwizzleComponent(place.address.swizzle, 0), 0);
        if (place.isWide)
            op.WithComponents(SShaderWriteMask::XY,
                              [&] { address = op.context.WideRegisterOf(op.Join(place.address).reg, 0, 0); });
    }
    void AddPlace(ScalarOperation& op, CIRStep& step) const
    {
        const uint32_t entry =
            op.RegisterOf(place.address.reg, SwizzleComponent(place.address.swizzle, 1), 0);
        step.Src(place.binding ? IRValue::Immediate(*place.binding) : IRValue(entry).Element(0))
            .Src(place.header);
    }
};

} // namespace

void TranslateBufferBlockRead(ScalarOperation& op)
{
    const uint32_t count = CountRead(op), registers = op.context.registersPerValue;
    const BufferBlock block(op, op.il.GetSourceRegister(1).kind, true);
    const uint32_t values = op.context.translated.Take(count * registers);
    CIRStep read = op.One(block.place.isWide ? BlockReadAddress64 : BlockReadLinear, 0,
                          {.blockRegisters = count * registers});
    read.Dst(values).Src(block.address);
    block.AddPlace(op, read);
    CIRStep split = op.One(RegisterSplit, 0, {.parts = count});
    split.Src(values);
    for (uint32_t i = 0; i < count; ++i)
        split.Dst(ResultOf(op, i));
    StoreValues(op, count);
}

void TranslateBufferBlockWrite(ScalarOperation& op)
{
    constexpr uint32_t kUnit = 4; // 16 bytes
    const uint32_t count = CountWritten(op);
    const BlockData data(op, count);
    const BufferBlock block(op, op.il.GetDestinationRegister(0).kind, false);
    uint32_t address = block.address;
    if (!block.place.isWide) {
        address = op.context.translated.Take(op.context.registersPerValue);
        op.One(ScalarShiftRight, 0).Dst(address).Src(block.address).Src(IRValue::Immediate(kUnit));
    }
    CIRStep write = op.One(block.place.isWide ? BlockWriteAddress64 : BlockWriteLinear, 0,
                           {.blockRegisters = count * op.context.registersPerValue});
    write.Src(address);
    for (uint32_t i = 0; i < count; ++i)
        write.Src(data.registers[i]);
    block.AddPlace(op, write);
}

} // namespace OXA
